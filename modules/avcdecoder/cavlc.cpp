// The syntax elements of slice data in Exp-Golomb codes and CAVLC (clauses 9.1 and 9.2).
#include "avcdecoder/cavlc_blocks.h"
#include "avcdecoder/slice_data.h"
#include "syntax/macroblock/cavlc_tables.h"

namespace h264::avcdecoder {
namespace {

// coded_block_pattern by its codeNum. [0] intra, [1] inter.
constexpr auto kPatterns = [] {
  // kCbpCodes gives the codeNum of each pattern. Storing the pattern at that codeNum turns the
  // table round at compile time, so that reading takes one lookup.
  std::array<std::array<u8, 48>, 2> patterns{};
  for (int inter = 0; inter < 2; ++inter)
    for (u8 cbp = 0; cbp < 48; ++cbp) patterns[inter][kCbpCodes.with_chroma[inter][cbp]] = cbp;
  return patterns;
}();

class CavlcCode {
 public:
  CavlcCode(const Slice& slice, const MbNeighbourhood& around)
      : bits_(slice.bits), around_(around), slice_type_(slice.header.slice_type) {}

  bool mb_skip_flag() {
    // A run of 2 answers true, true and then false, which leaves -1, so the next call reads a new
    // run.
    if (skip_run_ < 0) skip_run_ = bits_.ue(INT32_MAX);
    return skip_run_-- > 0;
  }
  // Some encoders leave bytes of an older picture behind the last macroblock and its stop bit.
  bool end_of_slice(bool end_of_picture) {
    require(bits_.ok());
    // Macroblocks left in the run take no bits, so the slice goes on even when its data has ended.
    if (skip_run_ > 0) return false;
    return !bits_.more_rbsp_data() || (end_of_picture && at_trailing_bits());
  }
  bool mb_field_decoding_flag() { return bits_.flag(); }
  int mb_type() { return bits_.ue(kFirstIntraType[slice_type_] + kTypePcm); }
  int sub_mb_type() {
    return bits_.ue(slice_type_ == kSliceB ? std::ssize(kSubMbTypesOfB) - 1 : int{kSub4x4});
  }
  bool transform_size_8x8_flag() { return bits_.flag(); }
  IntraModeCode intra_mode_code() {
    // The flag and the three bits behind it are taken in one look. With 0101 all four bits are
    // used and the mode is 5; with a leading 1 only that bit is, and the rest belongs to what
    // follows.
    const u32 code = bits_.peek() >> 28;
    const bool predicted = code >> 3;
    bits_.skip(predicted ? 1 : 4);
    return {predicted, code & 7};
  }
  int intra_chroma_pred_mode() { return bits_.ue(kIChromaPlane); }
  int ref_idx(int, int, int count) { return count == 2 ? !bits_.flag() : bits_.ue(count - 1); }
  // Braces fix the order of the two calls: x is read before y.
  Mv mvd(int, int) { return {mvd_component(), mvd_component()}; }
  void read_coded_block_pattern() { mb().cbp = kPatterns[!(mb().flags & kMbIntra)][bits_.ue(47)]; }
  int mb_qp_delta(int, int limit) { return bits_.se(-limit, limit - 1); }
  void leave_for_samples() {}
  void resume() {}

  bool luma_dc(const u8* scan, i16* levels) {
    return read_cavlc_block<16>(bits_, neighbours().predicted_total(&MbRecord::luma_total, {0, 0}, 4, 4),
                                scan, 1, levels);
  }
  template <int Count>
  bool luma_block(BlockPlace b, const u8* scan, i16* levels) {
    return counted_block<Count>(&MbRecord::luma_total, b, {4, 4}, scan, 1, levels);
  }
  // Four blocks, which take the scan's places in turn.
  bool luma_8x8(int quarter, const u8* scan, i16* levels) {
    bool coded = false;
    // Level k of block i goes to place 4k + i of the scan: level 2 of block 1 to place 9. Blocks
    // are read even after one was coded, as their bits must be consumed.
    for (int i = 0; i < 4; ++i)
      coded |=
          counted_block<16>(&MbRecord::luma_total, kLumaBlocks[4 * quarter + i], {4, 4}, scan + i, 4, levels);
    return coded;
  }
  template <int Count>
  bool chroma_dc(int, const u8* scan, i16* levels) {
    // nC has no effect here: with a Count of 4 or 8, read_token() chooses its table by Count
    // alone.
    return read_cavlc_block<Count>(bits_, 0, scan, 1, levels);
  }
  bool chroma_ac(int plane, BlockPlace b, u8 rows, const u8* scan, i16* levels) {
    return counted_block<15>(plane ? &MbRecord::cr_total : &MbRecord::cb_total, b, {2, rows}, scan, 1,
                             levels);
  }

 private:
  MbRecord& mb() const { return *around_.cur_rec; }
  CodedNeighbours neighbours() const { return CodedNeighbours(mb()); }
  // The stop bit, and zeroes up to the end of its byte.
  bool at_trailing_bits() const {
    // Three bits into a byte, five are left and must be 10000. At the start of a byte the whole
    // byte must be 0x80.
    const size_t count = 8 - bits_.position() % 8;
    return bits_.peek() >> (32 - count) == 1u << (count - 1);
  }
  i16 mvd_component() { return static_cast<i16>(bits_.se(INT16_MIN, INT16_MAX)); }

  template <int Count>
  bool counted_block(BlockTotals totals, BlockPlace b, PartitionSize grid, const u8* scan, int step,
                     i16* levels) {
    // nC comes from the totals of neighbouring blocks, so this total must be stored before the
    // blocks that follow are read. Storage runs by columns: column 2, row 1 is at 9.
    const int nc = neighbours().predicted_total(totals, b, grid.columns, grid.rows);
    const int total = read_cavlc_block<Count>(bits_, nc, scan, step, levels);
    (mb().*totals)[4 * b.column + b.row] = static_cast<u8>(total);
    return total;
  }

  RbspReader& bits_;
  const MbNeighbourhood& around_;
  const int slice_type_;
  i32 skip_run_ = -1;  // what is left of it; -1: the next one is still to be read
};

}  // namespace

int read_cavlc_slice(const Slice& slice) { return SliceDataReader<CavlcCode>(slice).read(); }

}  // namespace h264::avcdecoder
