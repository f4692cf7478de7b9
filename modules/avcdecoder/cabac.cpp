// The syntax elements of slice data in CABAC: the binarisations of clause 9.3.2, read with the contexts that
// the encoder writes them with.
#include "avcdecoder/cabac_decoder.h"
#include "avcdecoder/slice_data.h"
#include "syntax/macroblock/cabac_contexts.h"

namespace h264::avcdecoder {
namespace {

// Significance map and levels of a block that has some.
template <BlockKind Kind>
[[gnu::noinline]] void read_levels(CabacDecoder& shared, u8* states, bool field, const u8* scan,
                                   i16* levels) {
  // Scan positions are gathered first, because the levels follow in the reverse order, from the
  // last significant position back to the first. The caller must already know that the block has a
  // level: at least one is stored.
  constexpr KindTraits kind = kKinds[Kind];
  const BlockStates c = block_states<Kind>(states, field);
  // Bins are read from a local copy, so it has to be written back at the end, or the next element
  // would start from the old place.
  CabacDecoder decoder = shared;
  u8 places[kind.levels];
  int count = 0, i = 0;
  // The last position has no bins of its own. With 16 levels, running through to i = 15 without a
  // last flag means that scan[15] is significant; a break leaves i at the position flagged as
  // last.
  for (; i < kind.levels - 1; ++i) {
    if (!decoder.decision(c.significant[significant_position<Kind>(i, field)])) continue;
    if (decoder.decision(c.last[last_position<Kind>(i)])) break;
    places[count++] = scan[i];
  }
  places[count++] = scan[i];

  constexpr i32 kEscape = CabacLevelCosts::kEscape;
  // `ones` is one more than the number of magnitudes of 1 so far, at most 4. Once a larger one has
  // come, `large` is non-zero and first_bin[0] serves for the rest of the block.
  int ones = 1, large = 0;
  while (count) {
    i32 magnitude = 1;
    if (decoder.decision(c.first_bin[large ? 0 : ones])) {
      // Each 1 adds one to the magnitude until a 0 or the escape value, which has no closing 0 and
      // gets a suffix added.
      for (magnitude = 2; magnitude < kEscape && decoder.decision(c.rest[large]);) ++magnitude;
      if (magnitude == kEscape) magnitude += decoder.suffix(0);
      large = std::min(large + 1, kind.max_large);
    } else {
      ones = std::min(ones + 1, 4);
    }
    levels[places[--count]] = decoder.with_sign(magnitude);
  }
  shared = decoder;
}

// Turns bins into syntax elements for SliceDataReader. Only the coded block pattern and the coded
// block flags are stored in the macroblock's record here; other values are just returned.
class CabacCode {
 public:
  CabacCode(const Slice& slice, const MbNeighbourhood& around)
      : bits_(slice.bits), around_(around), slice_type_(slice.header.slice_type) {
    init_cabac_states(states_, slice_type_ == kSliceI, slice.header.cabac_init_idc,
                      std::max(slice.header.slice_qp(), 0));
    // Moves up to the next byte boundary, where the arithmetic decoder must start: position 13
    // skips 3 bits, position 16 none.
    bits_.skip(-bits_.position() % 8);
    resume();
  }

  bool mb_skip_flag() { return bin(contexts().skip_flag(slice_type_)); }
  bool end_of_slice(bool) {
    const bool end = decoder_.terminate();
    // Reading past the data yields zeroes rather than an error, so an overrun shows up here, by
    // the position.
    require(decoder_.position() <= bits_.stop_bit() + 1);
    return end;
  }
  bool mb_field_decoding_flag() { return bin(contexts().field_flag(around_.mb_width)); }

  int mb_type() {
    if (slice_type_ == kSliceI) return intra_type(contexts().i_type(), kIntraSliceTypes);
    return slice_type_ == kSliceP ? p_type() : b_type();
  }
  int sub_mb_type() { return slice_type_ == kSliceP ? p_sub_type() : b_sub_type(); }
  bool transform_size_8x8_flag() { return bin(contexts().transform_flag()); }

  IntraModeCode intra_mode_code() {
    IntraModeCode code = {bin(kCtxPrevIntraMode) != 0, 0};
    // The remaining mode comes lowest bit first, and only without the predicted flag: bins 1, 1, 0
    // give 3.
    for (int i = 0; i < 3 && !code.predicted; ++i) code.rem |= bin(kCtxRemIntraMode) << i;
    return code;
  }
  int intra_chroma_pred_mode() {
    // Truncated unary: the largest mode, kIChromaPlane, has no closing 0.
    int mode = bin(contexts().chroma_pred());
    while (mode && mode < kIChromaPlane && bin(kCtxChromaPred + 3)) ++mode;
    return mode;
  }

  int ref_idx(int list, int quarter, int count) {
    return unary(contexts().ref_idx(list, quarter), kCtxRefIdx + 4, count - 1);
  }
  Mv mvd(int list, int block) {
    const auto [x, y] = contexts().mvd(list, block);
    // Braces evaluate from left to right, which keeps the horizontal component's bins ahead of the
    // vertical one's.
    return {mvd_component(x, kCtxMvdRest), mvd_component(y, kCtxMvdRest + kCtxMvdVertical)};
  }

  // Later bins take their contexts from the earlier ones in the record.
  void read_coded_block_pattern() {
    const CabacContexts<true> c = contexts();
    for (int q = 0; q < 4; ++q) mb().cbp |= bin(c.cbp_luma(q)) << q;
    // The second bin picks 0x10 or 0x20, so both bits are never set together. As bins are or-ed
    // in, the pattern must be clear beforehand.
    if (bin(c.cbp_chroma(0))) mb().cbp |= 0x10 << bin(c.cbp_chroma(1));
  }

  int mb_qp_delta(int previous, int limit) {
    const int code = unary(kCtxQpDelta + (previous != 0), kCtxQpDelta + 2, 2 * limit);
    // Codes 1, 2, 3, 4 stand for 1, -1, 2, -2. With a limit of 26, code 52 is -26 and valid, while
    // code 51 would be 26 and is refused below.
    const int delta = code % 2 ? (code + 1) / 2 : -code / 2;
    require(delta < limit);
    return delta;
  }

  // Round the samples of I_PCM, which the reader of bits takes.
  void leave_for_samples() { bits_.skip(decoder_.position() - bits_.position()); }
  // Restarts only the arithmetic decoder, at the reader's position, which must be a byte boundary;
  // the context states carry on.
  void resume() {
    require(bits_.ok());
    decoder_.start(bits_);
  }

  bool luma_dc(const u8* scan, i16* levels) { return dc_block<kLuma16Dc>(&MbRecord::luma_cbf, scan, levels); }
  template <int Count>
  bool luma_block(BlockPlace b, const u8* scan, i16* levels) {
    return grid_block<(Count == 16 ? kLuma4x4 : kLuma16Ac)>(&MbRecord::luma_cbf, b, 4, 4, scan, levels);
  }
  // It has no coded_block_flag: the pattern's bit stands for those of its four blocks.
  bool luma_8x8(int quarter, const u8* scan, i16* levels) {
    // 2u << n is bit 1 + n, the place that grid_block uses for block n, since bit 0 belongs to the
    // DC block.
    for (int offset : kSubPartitions[kSub4x4].offset)
      mb().luma_cbf |= 2u << (first_block_of(quarter) + offset);
    read_levels<kLuma8x8>(decoder_, states_, around_.field_mb, scan, levels);
    return true;
  }
  template <int Count>
  bool chroma_dc(int plane, const u8* scan, i16* levels) {
    return dc_block<(Count == 4 ? kChromaDc420 : kChromaDc422)>(kChromaFlags[plane], scan, levels);
  }
  bool chroma_ac(int plane, BlockPlace b, int rows, const u8* scan, i16* levels) {
    return grid_block<kChromaAc>(kChromaFlags[plane], b, 2, rows, scan, levels);
  }

 private:
  MbRecord& mb() const { return *around_.cur_rec; }
  CabacContexts<true> contexts() const { return CabacContexts<true>(mb()); }
  int bin(int context) { return static_cast<int>(decoder_.decision(states_[context])); }
  int append_bins(int value, int context, int count) {
    while (count--) value = 2 * value + bin(context);
    return value;
  }

  // The second bin has the context `second`, all later ones the next.
  int unary(int first, int second, int max) {
    // The limit also ends the loop on damaged data that keeps giving ones. A value equal to it
    // still has its closing 0 read.
    int value = bin(first);
    while (value && bin(second + (value > 1))) require(++value <= max);
    return value;
  }

  // Table 9-36.
  int intra_type(int first, const IntraTypeContexts& c) {
    if (!bin(first)) return kTypeIntraNxN;
    if (decoder_.terminate()) return kTypePcm;
    // The type is 1 + 12 * luma + 4 * chroma + mode: luma 1, chroma bins 1 and 0, mode bins 1 and
    // 0 give 1 + 12 + 4 + 2 = 19.
    int type = 1 + 12 * bin(c.luma);
    if (bin(c.chroma)) type += 4 << bin(c.chroma_ac);
    type += 2 * bin(c.mode_high);
    return type + bin(c.mode_low);
  }

  // Table 9-37.
  int p_type() {
    if (bin(kCtxMbTypeP)) return kFirstIntraType[kSliceP] + intra_type(kCtxMbTypeP + 3, kInterSliceTypes);
    if (bin(kCtxMbTypeP + 1)) return bin(kCtxMbTypeP + 3) ? kPart16x8 : kPart8x16;
    return bin(kCtxMbTypeP + 2) ? kPart8x8 : kPart16x16;
  }
  int b_type() {
    constexpr int kLater = kCtxMbTypeB + 6;
    if (!bin(contexts().b_type())) return kTypeBDirect;
    if (!bin(kCtxMbTypeB + 4)) return 1 + bin(kLater);
    // Four bins, highest first, decide: 0101 is type 8, and 1000 to 1100 need a fifth bin. So 1010
    // followed by 1 gives 12 + 2 * 2 + 1 = 17.
    const int bins = append_bins(bin(kCtxMbTypeB + 5), kLater, 3);
    if (bins < 0b1000) return 3 + bins;
    if (bins == 0b1101) return kFirstIntraType[kSliceB] + intra_type(kLater, kInterSliceTypes);
    if (bins == 0b1110) return 11;
    if (bins == 0b1111) return kTypeB8x8;
    return 12 + append_bins(bins - 0b1000, kLater, 1);
  }

  // Table 9-38.
  int p_sub_type() {
    if (bin(kCtxSubMbTypeP)) return kSub8x8;
    if (!bin(kCtxSubMbTypeP + 2)) return kSub8x4;
    return bin(kCtxSubMbTypeP + 3) ? kSub4x8 : kSub4x4;
  }
  int b_sub_type() {
    constexpr int kLater = kCtxSubMbTypeB + 3;
    if (!bin(kCtxSubMbTypeB)) return 0;
    if (!bin(kCtxSubMbTypeB + 1)) return 1 + bin(kLater);
    if (!bin(kCtxSubMbTypeB + 2)) return 3 + append_bins(0, kLater, 2);
    // After three ones, a further 1 leads to types 11 and 12, a 0 to types 7 to 10: 0, 1, 0 gives
    // 7 + 2 = 9.
    return bin(kLater) ? 11 + bin(kLater) : 7 + append_bins(0, kLater, 2);
  }

  i16 mvd_component(int first, int rest) {
    constexpr i32 kEscape = 9;
    if (!bin(first)) return 0;
    i32 magnitude = 1;
    while (magnitude < kEscape && bin(rest + std::min(magnitude - 1, 3))) ++magnitude;
    // Magnitudes up to 8 end with a 0 bin; 9 is the escape, to which a third-order suffix is
    // added, so a suffix of 0 means 9 itself.
    if (magnitude == kEscape) magnitude += decoder_.suffix(3);
    return decoder_.with_sign(magnitude);
  }

  template <BlockKind Kind>
  bool block(u32 increment, u32& flags, int bit, const u8* scan, i16* levels) {
    // A 0 here leaves both flag and levels untouched, so the flags must start clear for each
    // macroblock.
    if (!bin(coded_block_context(Kind, increment))) return false;
    flags |= 1u << bit;
    read_levels<Kind>(decoder_, states_, around_.field_mb, scan, levels);
    return true;
  }
  template <BlockKind Kind>
  bool dc_block(BlockFlags flags, const u8* scan, i16* levels) {
    return block<Kind>(contexts().dc_increment(flags), mb().*flags, 0, scan, levels);
  }
  // Blocks are numbered row by row behind the DC bit: with 2 columns, column 1 of row 2 has bit 1
  // + 1 + 4 = 6.
  template <BlockKind Kind>
  bool grid_block(BlockFlags flags, BlockPlace b, int columns, int rows, const u8* scan, i16* levels) {
    return block<Kind>(contexts().block_increment(flags, b, columns, rows), mb().*flags,
                       1 + b.column + columns * b.row, scan, levels);
  }

  // Stays where the decoder last started while bins are read; leave_for_samples() brings it up to
  // the decoder's position.
  RbspReader& bits_;
  const MbNeighbourhood& around_;
  const int slice_type_;
  CabacDecoder decoder_;
  u8 states_[kCabacStates];
};

}  // namespace

int read_cabac_slice(const Slice& slice) { return SliceDataReader<CabacCode>(slice).read(); }

}  // namespace h264::avcdecoder
