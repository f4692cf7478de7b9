/*
 * Turns the data of one H.264 slice, in either entropy code, into a list of macroblocks with their
 * syntax elements and coefficient levels. The constructor skips the header bits and sets up the
 * arithmetic decoder if needed. read() then walks the slice, points mb_ at the current entry and
 * lets macroblock_layer() read prediction, coded block pattern, QP and residual in stream order.
 * Contexts and coefficient counts come from macroblocks stored earlier, found through at(), so an
 * element must be stored before the next one is read. Malformed or unsupported input ends in a
 * referee::ReadError.
 */
#include "syntax/mb_reader_support.h"

#include <algorithm>
#include <string>

#include "syntax/macroblock/cavlc_tables.h"

namespace h264 {
namespace {

void expect(bool condition, const char* what) {
  if (!condition) throw referee::ReadError(what);
}

// The blocks of a macroblock plane in coding order: quarter by quarter where there are four columns.
struct Block {
  int column, row;
};
// With two columns the order is plain raster; with four it is a Z inside each quarter and a Z over
// the quarters. Block 6 of 16 gets column 6 / 4 % 2 * 2 + 0 = 2 and row 0 + 3 % 2 = 1.
Block block_at(int columns, int i) {
  if (columns == 2) return {i % 2, i / 2};
  return {i / 4 % 2 * 2 + i % 2, i / 8 * 2 + i / 2 % 2};
}

// ctxBlockCat of Table 9-42, and where the library keeps its contexts.
enum Category { kLumaDc, kLumaAc, kLuma4x4, kChromaDc, kChromaAc, kLuma8x8 };
// Indexed by Category. The 8x8 luma blocks are the last category but sit in slot 2, which moves
// the categories from kLuma4x4 on up by one: kLuma4x4 is 2 and maps to 3.
constexpr int kSlot[6] = {0, 1, 3, 4, 5, 2};

// Table 9-43.
constexpr u8 kSignificantFrame[63] = {0,  1,  2,  3,  4,  5,  5,  4, 4,  3,  3,  4,  4,  4,  5, 5,
                                      4,  4,  4,  4,  3,  3,  6,  7, 7,  7,  8,  9,  10, 9,  8, 7,
                                      7,  6,  11, 12, 13, 11, 6,  7, 8,  9,  14, 10, 9,  8,  6, 11,
                                      12, 13, 11, 6,  9,  14, 10, 9, 11, 12, 13, 11, 14, 10, 12};
constexpr u8 kSignificantField[63] = {0, 1,  1,  2,  2,  3,  3,  4,  5,  6,  7,  7,  7,  8,  4,  5,
                                      6, 9,  10, 10, 8,  11, 12, 11, 9,  9,  10, 10, 8,  11, 12, 11,
                                      9, 9,  10, 10, 8,  11, 12, 11, 9,  9,  10, 10, 8,  13, 13, 9,
                                      9, 10, 10, 8,  13, 13, 9,  9,  10, 10, 14, 14, 14, 14, 14};
// Serves frame and field macroblocks alike. There are 63 entries for 64 positions because
// levels_cabac() reads no flags for the last position but infers it.
constexpr u8 kLast[63] = {0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2,
                          2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 4, 4,
                          4, 4, 4, 4, 4, 4, 5, 5, 5, 5, 6, 6, 6, 6, 7, 7, 7, 7, 8, 8, 8};

// The partitions of inter macroblocks: which one each quarter belongs to, and the lists that they use (1 list
// 0, 2 list 1, 3 both).
struct InterType {
  int partition[4];
  int lists[2];
};
// Callers must keep out B type 0 and the types with four sub-partitions, which have no entry here.
// From B type 4 on, types come in pairs that share their lists, the even one split into top and
// bottom, the odd one into left and right. Type 13 gives kHalves[4] = {1, 3}: left half list 0,
// right half both. For P slices the parity is the other way round.
InterType inter_type(bool b_slice, int mb_type) {
  static constexpr int kHalves[9][2] = {{1, 1}, {2, 2}, {1, 2}, {2, 1}, {1, 3},
                                        {2, 3}, {3, 1}, {3, 2}, {3, 3}};
  if (b_slice && mb_type <= 3) return {{0, 0, 0, 0}, {mb_type, 0}};
  if (!b_slice && mb_type == 0) return {{0, 0, 0, 0}, {1, 0}};
  const int* lists = kHalves[b_slice ? (mb_type - 4) / 2 : 0];
  if (mb_type % 2 == (b_slice ? 0 : 1)) return {{0, 0, 1, 1}, {lists[0], lists[1]}};
  return {{0, 1, 0, 1}, {lists[0], lists[1]}};
}

class SliceReader {
 public:
  // Keeps a reference to the header, which must outlive the reader.
  SliceReader(const referee::SliceHeader& header, const referee::Bytes& rbsp)
      : header_(header),
        bits_(rbsp),
        cabac_(header.pps->entropy_coding_mode_flag),
        mbaff_(header.sps->mb_adaptive_frame_field_flag && !header.field_pic_flag),
        width_(header.sps->pic_width_in_mbs_minus1 + 1),
        format_(header.sps->chroma_format_idc),
        first_(header.first_mb_in_slice << int{mbaff_}),
        qp_(header.qp()) {
    const int rows = (header.sps->pic_height_in_map_units_minus1 + 1) * (2 - header.sps->frame_mbs_only_flag);
    // Sized once for the rest of the picture after the first macroblock, so that pointers into
    // mbs_ stay valid while read() runs.
    mbs_.resize(width_ * (rows >> header.field_pic_flag) - first_);
    for (size_t bit = 0; bit < header.data_bit; ++bit) bits_.u(1);
    if (!cabac_) return;
    init_cabac_states(states_, header.kind() == referee::kSliceKindI, header.cabac_init_idc, qp_);
    start_cabac();
  }

  // slice_data()
  std::vector<ReadMacroblock> read() {
    for (bool more = true; more; ++index_) {
      expect(index_ < static_cast<int>(mbs_.size()), "slice longer than its picture");
      mb_ = &mbs_[index_];
      // -1 marks a quarter that does not use the list. ref_idx() compares neighbours with > 0 or >
      // 1, so such quarters never count as referring further.
      for (auto& list : mb_->ref_idx) std::fill_n(list, 4, -1);
      // The lower macroblock of a pair takes over the field flag only if the upper one was not
      // skipped; otherwise no flag has been read for the pair yet.
      const bool known = lower() && !mb_[-1].skipped;
      // Must be set before skipped(), whose contexts go through at(), and at() picks neighbours by
      // the field flag. For a pair without a flag so far the value is inferred and may be replaced
      // below.
      mb_->field = header_.field_pic_flag || (known ? mb_[-1].field : mbaff_ && inferred_field());
      mb_->skipped = header_.kind() != referee::kSliceKindI && skipped();
      if (!mb_->skipped) {
        if (mbaff_ && !known) read_field_flag();
        macroblock_layer();
      }
      // qp_ carries over from macroblock to macroblock, so one without a QP delta gets the value
      // of its predecessor.
      mb_->qp = qp_;
      if (!cabac_)
        more = run_ > 0 || bits_.more_rbsp_data();
      else
        more = (mbaff_ && !lower()) || !terminate();
    }
    if (!cabac_) bits_.expect_trailing_bits();
    // With CABAC the stop bit is already inside offset_ when terminate() returns true, so just the
    // zero bits up to the end of the byte can remain.
    expect(bits_.bits_left() < 8 && !bits_.u(static_cast<int>(bits_.bits_left())),
           "bits behind the stop bit");
    mbs_.resize(index_);
    return mbs_;
  }

 private:
  // ---- Neighbours (clause 6.4.12) ----

  struct Place {
    const ReadMacroblock* mb = nullptr;  // null when not available
    int x = 0, y = 0;
  };

  bool lower() const { return mbaff_ && index_ % 2; }
  int address() const { return (first_ + index_) >> int{mbaff_}; }  // of the pair in MBAFF frames
  // Counts in pairs for MBAFF frames and then returns the upper macroblock of the pair. Since
  // index_ starts at 0 with the slice, i >= 0 also rules out macroblocks of earlier slices.
  const ReadMacroblock* before(int distance, bool in_picture) const {
    const int i = (index_ >> int{mbaff_}) - distance;
    return in_picture && i >= 0 ? &mbs_[i << int{mbaff_}] : nullptr;
  }
  // Column 0 has no left neighbour; its predecessor in the list is at the end of the row above.
  const ReadMacroblock* left() const { return before(1, address() % width_); }
  const ReadMacroblock* above() const { return before(width_, true); }
  bool inferred_field() const { return left() ? left()->field : above() && above()->field; }

  // What covers (x, y) of the current macroblock's plane, x or y at least -1.
  Place at(int x, int y, int width, int height) const {
    if (x >= 0 && y >= 0) return {mb_, x, y};
    const ReadMacroblock* other = x < 0 ? left() : above();
    if (x < 0) {
      x = width - 1;
      if (!other) return {};
      if (!mbaff_) return {other, x, y};
      if (other->field == mb_->field) return {other + lower(), x, y};
      // A frame macroblock beside a field pair: the row within the pair picks the field by its
      // parity, and half of it is the row there. In a lower macroblock of height 16, y = 5 is row
      // 21 of the pair, so row 10 of the second field macroblock.
      if (!mb_->field) return {other + y % 2, x, (y + lower() * height) / 2};
      const int line = 2 * y + lower();
      return {other + line / height, x, line % height};
    }
    // Above the lower frame macroblock lies the upper one of the same pair, which is available
    // even if the pair above is not.
    if (lower() && !mb_->field) return {mb_ - 1, x, height - 1};
    if (!other) return {};
    if (!mbaff_ || (mb_->field && !lower() && other->field)) return {other, x, height - 1};
    // Normally the last row of the lower macroblock above. An upper field macroblock under a frame
    // pair takes the row before it, as the last line of the pair belongs to the other field.
    return {other + 1, x, height - 1 - (mb_->field && !lower())};
  }

  template <class Condition>
  int neighbours(Condition holds, int factor = 1) const {  // condTermFlagA + factor x condTermFlagB
    const ReadMacroblock *a = at(-1, 0, 16, 16).mb, *b = at(0, -1, 16, 16).mb;
    return (a && holds(*a)) + factor * (b && holds(*b));
  }

  // ---- The arithmetic decoder (clause 9.3.3.2) ----

  void start_cabac() {
    // Decoding keeps offset_ < range_ and, after renormalise(), range_ >= 256. Contexts in states_
    // are not touched, so a restart after PCM samples goes on with the adapted ones.
    range_ = 510;
    offset_ = bits_.u(9);
  }
  void renormalise() {
    for (; range_ < 256; range_ *= 2) offset_ = offset_ * 2 + bits_.u(1);
  }
  int bin(int context) {
    u8& state = states_[context];
    // One word packs four widths, a byte for each quarter of the range from 256 to 511. A range of
    // 510 gives 510 >> 6 & 3 = 3 and thus the top byte.
    const u32 lps = kCabacTables.step[state][0].lps >> 8 * (range_ >> 6 & 3) & 255;
    // The lowest bit of the state is the more probable value; it is flipped if the offset falls
    // into the upper part of the range.
    int value = state & 1;
    range_ -= lps;
    if (offset_ >= range_) {
      offset_ -= range_;
      range_ = lps;
      value ^= 1;
    }
    state = kCabacTables.next_state[state][value];
    renormalise();
    return value;
  }
  int bypass() {
    // Doubling the offset stands for halving the range, so range_ stays as it is and needs no
    // renormalising.
    offset_ = offset_ * 2 + bits_.u(1);
    if (offset_ < range_) return 0;
    offset_ -= range_;
    return 1;
  }
  bool terminate() {
    range_ -= 2;
    // No renormalising on true: arithmetic decoding stops here, and the bit position must stay
    // right behind the last bit taken into offset_ for the PCM samples or the end of the slice.
    if (offset_ >= range_) return true;
    renormalise();
    return false;
  }
  // Ones up to a 0 or to `most`, the first bins with contexts of their own, all others with the last one.
  int unary(std::initializer_list<int> contexts, int most = 1000) {
    int value = 0;
    auto context = contexts.begin();
    // The limit is tested before a bin is read, so a run of `most` ones has no closing 0.
    for (; value < most && bin(*context); ++value)
      if (context + 1 != contexts.end()) ++context;
    return value;
  }
  int exp_golomb(int k) {
    int value = 0;
    // Each leading 1 adds the current step and widens the suffix by a bit. With k = 3, the bins 1
    // 0 0101 give 8, then four suffix bits worth 5, together 13.
    for (; bypass(); ++k) value += 1 << k;
    while (k--) value += bypass() << k;
    return value;
  }

  // ---- Elements before the residual, each with either code ----

  bool skipped() {
    if (cabac_) {
      const int first = header_.kind() == referee::kSliceKindP ? kCtxSkipP : kCtxSkipB;
      return bin(first + neighbours([](auto& n) { return !n.skipped; }));
    }
    if (run_ < 0) run_ = bits_.ue();
    // A run of 2 answers true, true and false. The false belongs to the coded macroblock behind
    // the run and leaves run_ at -1, so the next call reads a new run.
    return run_-- > 0;
  }

  void read_field_flag() {
    const int increment = (left() && left()->field) + (above() && above()->field);
    mb_->field = cabac_ ? bin(kCtxFieldFlag + increment) : bits_.u(1);
    // Reached for a lower macroblock only when the upper one was skipped. That one had an inferred
    // flag, but both of a pair must agree.
    if (lower()) mb_[-1].field = mb_->field;
  }

  int mb_type() {
    if (!cabac_) return bits_.ue();
    if (header_.kind() == referee::kSliceKindI) {
      const int increment = neighbours([](auto& n) { return n.intra_type != 0; });
      return intra_mb_type(kCtxMbTypeI + increment, {4, 5, 6, 7, 8});
    }
    const bool b_slice = header_.kind() == referee::kSliceKindB;
    static const std::vector<std::string> kTypes[2] = {
        {"000", "011", "010", "001", "", "1"},
        {"0",       "100",     "101",     "110000",  "110001",  "110010",  "110011",  "110100",
         "110101",  "110110",  "110111",  "111110",  "1110000", "1110001", "1110010", "1110011",
         "1110100", "1110101", "1110110", "1110111", "1111000", "1111001", "111111",  "111101"}};
    const std::vector<std::string>& types = kTypes[b_slice];
    const int first = b_slice ? neighbours([](auto& n) { return !n.skipped && n.mb_type; }) : 0;
    std::string bins;
    auto type = types.end();
    // Adds one bin at a time until the string equals an entry. No entry in use begins another, so
    // the first match is the type.
    while (type == types.end()) {
      const bool second = bins.size() > 1 && bins[1] == '1';
      const int p_context[3] = {0, 1, second ? 3 : 2};
      const int b_context[7] = {first, 4, second ? 5 : 6, 6, 6, 6, 6};
      const size_t i = bins.size();
      bins += bin(b_slice ? kCtxMbTypeB + b_context[i] : kCtxMbTypeP + p_context[i]) ? '1' : '0';
      type = std::find(types.begin(), types.end(), bins);
    }
    const int value = static_cast<int>(type - types.begin());
    // The last entry is the prefix of the intra types: its index, 5 or 23, is added to the intra
    // type read next.
    if (type + 1 != types.end()) return value;
    constexpr int kSuffix = kCtxMbTypeIntraSuffix;
    return value + intra_mb_type(b_slice ? kCtxMbTypeB + 6 : kCtxMbTypeP + 3,
                                 {kSuffix, kSuffix + 1, kSuffix + 1, kSuffix + 2, kSuffix + 2});
  }
  // Table 9-36. Contexts: luma, chroma, chroma AC, then the bits of the prediction mode.
  int intra_mb_type(int first, const int (&c)[5]) {
    if (!bin(first)) return 0;
    if (terminate()) return 25;
    int type = 1 + 12 * bin(c[0]);
    if (bin(c[1])) type += 4 + 4 * bin(c[2]);
    type += 2 * bin(c[3]);
    return type + bin(c[4]);
  }

  bool transform_flag() {
    if (!cabac_) return bits_.u(1);
    return bin(kCtxTransform8x8 + neighbours([](auto& n) { return n.transform_8x8; }));
  }

  int intra_mode() {  // rem_intra_pred_mode, or -1
    if (!cabac_) return bits_.u(1) ? -1 : bits_.u(3);
    if (bin(kCtxPrevIntraMode)) return -1;
    int value = 0;
    for (int i = 0; i < 3; ++i) value += bin(kCtxRemIntraMode) << i;
    return value;
  }

  int chroma_pred() {
    if (!cabac_) return bits_.ue();
    const int first = kCtxChromaPred + neighbours([](auto& n) { return n.chroma_pred != 0; });
    return unary({first, kCtxChromaPred + 3}, 3);
  }

  // Returns a mask like InterType::lists. Direct and smaller sub-partitions are refused, so that
  // one vector per quarter is enough.
  int sub_lists() {  // the lists of an 8x8 partition
    const bool b_slice = header_.kind() == referee::kSliceKindB;
    if (!cabac_) {
      const int type = bits_.ue();
      expect(b_slice ? type >= 1 && type <= 3 : type == 0, "sub_mb_type not read here");
      return b_slice ? type : 1;
    }
    if (!b_slice) {
      expect(bin(kCtxSubMbTypeP), "sub_mb_type not read here");
      return 1;
    }
    expect(bin(kCtxSubMbTypeB), "sub_mb_type not read here");
    if (!bin(kCtxSubMbTypeB + 1)) return 1 + bin(kCtxSubMbTypeB + 3);
    for (int context : {2, 3, 3}) expect(!bin(kCtxSubMbTypeB + context), "sub_mb_type not read here");
    return 3;
  }

  int ref_idx(int list, int quarter, int count) {
    // With two references the index is a single inverted bit. The caller does not ask when there
    // is only one.
    if (!cabac_) return count == 2 ? !bits_.u(1) : bits_.ue();
    auto refers_further = [&](Place n) {
      if (!n.mb) return 0;
      const int value = n.mb->ref_idx[list][n.x / 8 + n.y / 8 * 2];
      // Field references count each frame twice, so seen from a frame macroblock, index 1 of a
      // field neighbour still means the first frame.
      return int{value > (mbaff_ && !mb_->field && n.mb->field ? 1 : 0)};
    };
    const int x = quarter % 2 * 8, y = quarter / 2 * 8;
    const int increment = refers_further(at(x - 1, y, 16, 16)) + 2 * refers_further(at(x, y - 1, 16, 16));
    return unary({kCtxRefIdx + increment, kCtxRefIdx + 4, kCtxRefIdx + 5});
  }

  i16 mvd(int list, int quarter, bool vertical) {
    if (!cabac_) return static_cast<i16>(bits_.se());
    auto magnitude = [&](Place n) {
      if (!n.mb) return 0;
      const Mv v = n.mb->mvd[list][n.x / 8 + n.y / 8 * 2];
      if (!vertical) return std::abs(v.x);
      const int y = std::abs(v.y);
      // Vertical differences are brought to the units of the current macroblock: a field line
      // spans two frame lines.
      return n.mb->field == mb_->field ? y : mb_->field ? y / 2 : 2 * y;
    };
    const int x = quarter % 2 * 8, y = quarter / 2 * 8;
    const int sum = magnitude(at(x - 1, y, 16, 16)) + magnitude(at(x, y - 1, 16, 16));
    const int first = kCtxMvd + 5 * vertical, rest = kCtxMvdRest + 5 * vertical;
    int value = unary({first + (sum < 3 ? 0 : sum > 32 ? 3 : 2), rest, rest + 1, rest + 2, rest + 3}, 9);
    // Nine ones in the prefix mean that a suffix follows. If it gives 13, the magnitude is 22. A
    // zero has no sign bin.
    if (value == 9) value += exp_golomb(3);
    return static_cast<i16>(value && bypass() ? -value : value);
  }

  int coded_block_pattern() {
    if (!cabac_) {
      const bool inter = mb_->intra_type < 0;
      const u32 code = bits_.ue();
      const u8* codes = format_ ? kCbpCodes.with_chroma[inter] : kCbpCodes.luma_only[inter];
      const u8* end = codes + (format_ ? 48 : 16);
      // The tables hold the code for each pattern, so the place where the code is found is the
      // pattern.
      const u8* found = std::find(codes, end, code);
      expect(found != end, "coded_block_pattern without meaning");
      return static_cast<int>(found - codes);
    }
    // Cleared and then filled quarter by quarter, because the contexts of later quarters look at
    // the bits of earlier ones in this same macroblock.
    mb_->cbp = 0;
    auto uncoded = [](Place n) {
      // PCM macroblocks return before a pattern is stored, so they are asked for by name here and
      // below.
      return n.mb && !n.mb->pcm() && !(n.mb->cbp >> (n.x / 8 + n.y / 8 * 2) & 1);
    };
    for (int q = 0; q < 4; ++q) {
      const int x = q % 2 * 8, y = q / 2 * 8;
      const int increment = uncoded(at(x - 1, y, 16, 16)) + 2 * uncoded(at(x, y - 1, 16, 16));
      mb_->cbp |= bin(kCtxCbpLuma + increment) << q;
    }
    if (!format_) return mb_->cbp;
    auto chroma_above = [&](int level) {
      return neighbours([=](auto& n) { return n.pcm() || n.cbp / 16 > level; }, 2);
    };
    if (!bin(kCtxCbpChroma + chroma_above(0))) return mb_->cbp;
    return mb_->cbp + 16 + 16 * bin(kCtxCbpChroma + 4 + chroma_above(1));
  }

  int qp_delta() {
    if (!cabac_) return bits_.se();
    // Looks at the previous macroblock in reading order, not at the left neighbour.
    const bool after_delta = index_ && mb_[-1].qp_delta;
    const int code = unary({kCtxQpDelta + after_delta, kCtxQpDelta + 2, kCtxQpDelta + 3});
    // Codes 1, 2, 3, 4 stand for 1, -1, 2, -2.
    return code % 2 ? (code + 1) / 2 : -code / 2;
  }

  // ---- macroblock_layer() ----

  void macroblock_layer() {
    static constexpr int kFirstIntraType[3] = {5, 23, 0};
    ReadMacroblock& mb = *mb_;
    mb.mb_type = mb_type();
    // Brings the intra types of the slice kinds to one numbering: 0 with coded modes, 1 to 24 for
    // 16x16, 25 for PCM, and -1 for inter. P type 5 becomes 0.
    mb.intra_type = std::max(mb.mb_type - kFirstIntraType[header_.kind()], -1);
    expect(mb.intra_type <= 25, "mb_type above I_PCM");
    if (mb.pcm()) return pcm_samples();
    if (mb.intra_type >= 0)
      intra_prediction();
    else if (header_.kind() == referee::kSliceKindP || mb.mb_type)
      motion();
    if (mb.intra16x16())
      mb.cbp = (mb.intra_type > 12 ? 15 : 0) + (mb.intra_type - 1) / 4 % 3 * 16;
    else
      mb.cbp = coded_block_pattern();
    if (mb.intra_type < 0 && mb.cbp & 15 && header_.pps->transform_8x8_mode_flag)
      mb.transform_8x8 = transform_flag();
    if (!mb.cbp && !mb.intra16x16()) return;
    mb.qp_delta = qp_delta();
    const int offset = 6 * header_.sps->bit_depth_luma_minus8;
    // Wraps around within the range that the bit depth allows. At 8 bits, QP 50 with a delta of 4
    // gives 106 % 52 = 2.
    qp_ = (qp_ + mb.qp_delta + 52 + 2 * offset) % (52 + offset) - offset;
    residual();
  }

  void pcm_samples() {
    while (!bits_.aligned()) expect(!bits_.u(1), "pcm_alignment_zero_bit is 1");
    const int chroma = format_ ? 64 << format_ : 0;  // of both planes: 128, 256, 512
    for (int i = 0; i < 256 + chroma; ++i)
      mb_->levels.pcm[i] = static_cast<i16>(
          bits_.u(8 + (i < 256 ? header_.sps->bit_depth_luma_minus8 : header_.sps->bit_depth_chroma_minus8)));
    // Neighbours that derive their coefficient table from these counts must see PCM blocks as
    // full.
    for (auto& plane : mb_->total) std::fill_n(plane, 16, 16);
    if (cabac_) start_cabac();
  }

  void intra_prediction() {
    if (mb_->intra_type == 0) {
      // The flag has to come first, since it decides whether 4 or 16 modes follow. With 8x8 blocks
      // a mode is stored only at the first 4x4 block of its quarter.
      if (header_.pps->transform_8x8_mode_flag) mb_->transform_8x8 = transform_flag();
      for (int i = 0; i < 16; i += mb_->transform_8x8 ? 4 : 1) {
        const Block b = block_at(4, i);
        mb_->intra_modes[4 * b.row + b.column] = intra_mode();
      }
    }
    if (format_) mb_->chroma_pred = chroma_pred();
  }

  void motion() {
    const bool b_slice = header_.kind() == referee::kSliceKindB;
    int partition[4] = {0, 1, 2, 3}, lists[4];
    if (mb_->mb_type == (b_slice ? 22 : 3)) {
      for (int& l : lists) l = sub_lists();
    } else {
      const InterType type = inter_type(b_slice, mb_->mb_type);
      std::copy_n(type.partition, 4, partition);
      std::copy_n(type.lists, 2, lists);
    }
    // Calls `read` for the first quarter of each partition that uses the list; the others take its result.
    auto each = [&](int list, auto& values, auto read) {
      for (int q = 0; q < 4; ++q) {
        const int first = static_cast<int>(std::find(partition, partition + 4, partition[q]) - partition);
        if (lists[partition[q]] >> list & 1 && first == q) {
          const auto value = read(q);
          // Filled in at once for the whole partition, as the contexts of the next partition may
          // look at any of these quarters.
          for (int i = q; i < 4; ++i)
            if (partition[i] == partition[q]) values[i] = value;
        }
      }
    };
    for (int list = 0; list < 2; ++list) {
      // A field macroblock in an MBAFF frame chooses between the two fields of each frame, so it
      // has twice as many references.
      const int count = header_.num_ref_idx_active[list] << (mbaff_ && mb_->field);
      each(list, mb_->ref_idx[list], [&](int q) { return count > 1 ? ref_idx(list, q, count) : 0; });
    }
    for (int list = 0; list < 2; ++list)
      each(list, mb_->mvd[list], [&](int q) {
        const i16 x = mvd(list, q, false);
        return Mv{x, mvd(list, q, true)};
      });
  }

  // ---- Residual ----

  void residual() {
    ReadMacroblock& mb = *mb_;
    const bool ac = mb.intra16x16();
    // The DC levels of a 16x16 macroblock are read whatever the pattern says; the pattern only
    // decides on the AC levels.
    if (ac) mb.coded_dc[0] = block(kLumaDc, 0, {0, 0}, mb.levels.luma_dc, 16);
    for (int i = 0; i < 16; ++i) {
      const Block b = block_at(4, i);
      const int place = 4 * b.row + b.column;
      if (!(mb.cbp >> i / 4 & 1)) continue;
      if (!mb.transform_8x8) {
        // With separate DC levels only 15 are read, and they are stored from index 1.
        mb.total[0][place] = block(ac ? kLumaAc : kLuma4x4, 0, b, mb.levels.luma[place] + ac, 16 - ac);
        mb.coded[0][place] = mb.total[0][place];
        continue;
      }
      // With CABAC, 8x8 blocks carry no coded flag of their own, so the four 4x4 blocks are marked
      // for later neighbours.
      mb.coded[0][place] = true;
      if (cabac_) {
        if (i % 4 == 0) levels_cabac(kLuma8x8, mb.levels.luma8[i / 4], 64);
        continue;
      }
      i16 part[16] = {};
      mb.total[0][place] = block(kLuma4x4, 0, b, part, 16);
      // CAVLC splits an 8x8 block into four interleaved 4x4 blocks. Level 3 of the third one goes
      // to 4 * 3 + 2 = 14.
      for (int k = 0; k < 16; ++k) mb.levels.luma8[i / 4][4 * k + i % 4] = part[k];
    }
    const int blocks = format_ ? 2 << format_ : 0;  // 4, 8, 16
    for (int plane = 1; plane < 3 && mb.cbp >> 4; ++plane)
      mb.coded_dc[plane] = block(kChromaDc, plane, {0, 0}, mb.levels.chroma_dc[plane - 1], blocks);
    for (int plane = 1; plane < 3 && mb.cbp >> 5; ++plane)
      for (int i = 0; i < blocks; ++i) {
        const int columns = format_ == 3 ? 4 : 2;
        const Block b = block_at(columns, i);
        const int place = 4 * b.row + b.column;
        // Levels are packed by the real number of columns, while total and coded keep four per
        // row, as the lookups in block() expect.
        i16* levels = mb.levels.chroma[plane - 1][columns * b.row + b.column];
        mb.total[plane][place] = block(kChromaAc, plane, b, levels, 15);
        mb.coded[plane][place] = mb.total[plane][place];
      }
  }

  // Returns total_coeff.
  int block(Category category, int plane, Block b, i16* levels, int count) {
    const int width = plane && format_ < 3 ? 8 : 16, height = plane && format_ == 1 ? 8 : 16;
    const Place a = at(4 * b.column - 1, 4 * b.row, width, height);
    const Place above = at(4 * b.column, 4 * b.row - 1, width, height);
    if (!cabac_) {
      auto total = [&](Place n) { return n.mb->total[plane][n.y / 4 * 4 + n.x / 4]; };
      int nc = a.mb ? total(a) : 0;
      // The mean of both counts, rounded up: 3 and 4 give 4. With one neighbour its count is taken
      // as it is, with none 0.
      if (above.mb) nc = a.mb ? (nc + total(above) + 1) / 2 : total(above);
      return levels_cavlc(category == kChromaDc ? 0 : nc, levels, count);
    }
    const bool dc = category == kLumaDc || category == kChromaDc;
    auto coded = [&](Place n) -> int {
      // Missing neighbours count as coded for intra macroblocks and as not coded for inter ones.
      if (!n.mb) return mb_->intra_type >= 0;
      if (n.mb->pcm()) return 1;
      return dc ? n.mb->coded_dc[plane] : n.mb->coded[plane][n.y / 4 * 4 + n.x / 4];
    };
    if (!bin(kCtxCodedBlock + 4 * kSlot[category] + coded(a) + 2 * coded(above))) return 0;
    return levels_cabac(category, levels, count);
  }

  // Needs at least one level in the block, which the coded flag or the pattern has told before.
  int levels_cabac(Category category, i16* levels, int count) {
    const int slot = kSlot[category], ac = category == kLumaAc || category == kChromaAc;
    // Field macroblocks have their own significance contexts, behind the 6 slots of 15 for frames.
    const int field = 90 * mb_->field;
    int found[64], total = 0, i = 0;
    for (; i < count - 1; ++i) {
      int significant = i + ac, last = i + ac;
      if (category == kChromaDc) significant = last = std::min(i / (count / 4), 2);
      if (category == kLuma8x8) {
        significant = (mb_->field ? kSignificantField : kSignificantFrame)[i];
        last = kLast[i];
      }
      if (!bin(kCtxSignificant + field + 15 * slot + significant)) continue;
      found[total++] = i;
      if (bin(kCtxLast + field + 15 * slot + last)) break;
    }
    // Without a break no last flag was set, so the final position must hold a level and has no
    // flags in the stream.
    if (i == count - 1) found[total++] = i;
    int ones = 0, larger = 0;
    // Levels come from the highest frequency down, and the counts of ones and larger levels so far
    // choose the contexts.
    for (int k = total - 1; k >= 0; --k) {
      const int first = kCtxLevelFirst + 5 * slot + (larger ? 0 : std::min(4, 1 + ones));
      const int rest = kCtxLevelRest + 5 * slot + std::min(4 - (category == kChromaDc), larger);
      int value = unary({first, rest}, 14);
      if (value == 14) value += exp_golomb(0);
      ++(value ? larger : ones);
      levels[found[k]] = static_cast<i16>(bypass() ? -value - 1 : value + 1);
    }
    return total;
  }

  // Reads one of n codes and returns which.
  int code(const VlcCode* codes, int n) {
    u32 value = 0;
    for (int length = 1; length <= 16; ++length) {
      value = value << 1 | bits_.u(1);
      for (int i = 0; i < n; ++i)
        if (codes[i].length == length && codes[i].bits == value) return i;
    }
    throw referee::ReadError("code without meaning");
  }

  int coeff_token(int nc, int count) {
    // An index into these tables is 4 * total + trailing ones, which levels_cavlc() takes apart.
    // Chroma DC tables depend on the block size alone, not on nc.
    if (count == 4) return code(kCoeffTokenDc420[0], 4 * 5);
    if (count == 8) return code(kCoeffTokenDc422[0], 4 * 9);
    const auto& table = nc < 2 ? kCoeffToken0 : nc < 4 ? kCoeffToken2 : nc < 8 ? kCoeffToken4 : kCoeffToken8;
    return code(table[0], 4 * 17);
  }

  int levels_cavlc(int nc, i16* levels, int count) {
    const int token = coeff_token(nc, count), total = token / 4, ones = token % 4;
    // The tables go up to 16 levels, but AC blocks have room for 15.
    expect(total <= count, "more levels than the block has");
    if (!total) return 0;
    int values[16], suffix_length = total > 10 && ones < 3;
    for (int i = 0; i < total; ++i) {
      if (i < ones) {
        values[i] = bits_.u(1) ? -1 : 1;
        continue;
      }
      int prefix = 0;
      while (!bits_.u(1)) ++prefix;
      const int size = prefix == 14 && !suffix_length ? 4 : prefix >= 15 ? prefix - 3 : suffix_length;
      int code = (std::min(15, prefix) << suffix_length) + bits_.u(size);
      if (prefix >= 15 && !suffix_length) code += 15;
      if (prefix >= 16) code += (1 << (prefix - 3)) - 4096;
      // With fewer than three trailing ones the next level cannot be 1 or -1, or it would have
      // been one of them, so the codes start two higher. Code 0 becomes 2 and stands for level 2.
      if (i == ones && ones < 3) code += 2;
      values[i] = code % 2 ? (-code - 1) / 2 : (code + 2) / 2;
      if (!suffix_length) suffix_length = 1;
      // The suffix grows once a level passes 3, 6, 12, 24 or 48 and stops at 6 bits.
      if (std::abs(values[i]) > 3 << (suffix_length - 1) && suffix_length < 6) ++suffix_length;
    }
    int zeros = 0;
    // A full block has no room for zeros, so no count is coded.
    if (total < count)
      zeros = count == 4   ? code(kTotalZerosDc420[total - 1], 4)
              : count == 8 ? code(kTotalZerosDc422[total - 1], 8)
                           : code(kTotalZeros[total - 1], 16);
    // Place of the highest level. With 2 levels and 3 zeros it is 4; a run of 1 then puts the
    // other level at 2, and the two zeros left lie below it without a code.
    int place = total + zeros - 1;
    expect(place < count, "levels behind the end of the block");
    for (int i = 0; i < total; ++i) {
      levels[place--] = static_cast<i16>(values[i]);
      if (!zeros || i == total - 1) continue;
      const int run = code(kRunBefore[std::min(zeros, 7) - 1], 15);
      place -= run;
      zeros -= run;
    }
    return total;
  }

  const referee::SliceHeader& header_;
  referee::BitReader bits_;
  // These come before width_ and first_ because members are initialised in this order and first_
  // is computed from mbaff_.
  const bool cabac_, mbaff_;
  const int width_, format_, first_;
  std::vector<ReadMacroblock> mbs_;
  ReadMacroblock* mb_ = nullptr;
  int index_ = 0;
  int run_ = -1;  // skipped macroblocks still to come; -1: mb_skip_run is to be read
  int qp_;
  u32 range_ = 0, offset_ = 0;
  u8 states_[kCabacStates];
};

}  // namespace

std::vector<ReadMacroblock> read_macroblocks(const referee::SliceHeader& header, const referee::Bytes& rbsp) {
  return SliceReader(header, rbsp).read();
}

}  // namespace h264
