// Which context each bin of the macroblock layer takes (clause 9.3.3.1), for those who write CABAC and those
// who read it.
#pragma once

#include <utility>

#include "syntax/bitstream/cabac.h"
#include "syntax/macroblock/mb_common.h"

namespace h264 {

// Kinds of residual blocks and their slot in each group of contexts.
enum BlockKind {
  kLuma16Dc,
  kLuma16Ac,
  kLuma8x8,
  kLuma4x4,
  kChromaDc420,
  kChromaDc422,
  kChromaDc444,
  kChromaAc
};

struct KindTraits {
  int slot;
  int levels;     // in the block
  int first;      // significance position of the first level
  int max_large;  // how far levels above 1 move the context of the later bins
};
inline constexpr KindTraits kKinds[] = {{0, 16, 0, 4}, {1, 15, 1, 4}, {2, 64, 0, 4}, {3, 16, 0, 4},
                                        {4, 4, 0, 3},  {4, 8, 0, 3},  {4, 16, 0, 3}, {5, 15, 1, 4}};

// Table 9-43: context increments of the 8x8 block, by scan position. Significance in frame and in field
// macroblocks, then the last-coefficient flag.
inline constexpr u8 kSignificant8x8[2][63] = {
    {0,  1,  2, 3, 4, 5,  5,  4,  4,  3, 3, 4,  4,  4,  5,  5,  4,  4,  4,  4,  3,
     3,  6,  7, 7, 7, 8,  9,  10, 9,  8, 7, 7,  6,  11, 12, 13, 11, 6,  7,  8,  9,
     14, 10, 9, 8, 6, 11, 12, 13, 11, 6, 9, 14, 10, 9,  11, 12, 13, 11, 14, 10, 12},
    {0,  1,  1,  2,  2,  3,  3,  4,  5,  6,  7,  7,  7, 8,  4,  5,  6,  9,  10, 10, 8,
     11, 12, 11, 9,  9,  10, 10, 8,  11, 12, 11, 9,  9, 10, 10, 8,  11, 12, 11, 9,  9,
     10, 10, 8,  13, 13, 9,  9,  10, 10, 8,  13, 13, 9, 9,  10, 10, 14, 14, 14, 14, 14}};
inline constexpr u8 kLast8x8[63] = {0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2,
                                    2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 4, 4,
                                    4, 4, 4, 4, 4, 4, 5, 5, 5, 5, 6, 6, 6, 6, 7, 7, 7, 7, 8, 8, 8};

template <BlockKind Kind>
int significant_position(int i, bool field) {
  if constexpr (Kind == kLuma8x8) return kSignificant8x8[field][i];
  if constexpr (Kind == kChromaDc422) return std::min(i / 2, 2);
  if constexpr (Kind == kChromaDc444) return std::min(i / 4, 2);
  return i + kKinds[Kind].first;
}
template <BlockKind Kind>
int last_position(int i) {
  if constexpr (Kind == kLuma8x8) return kLast8x8[i];
  return significant_position<Kind>(i, false);
}

// The contexts of a kind of block.
struct BlockStates {
  u8 *significant, *last, *first_bin, *rest;
};
template <BlockKind Kind>
BlockStates block_states(u8* states, bool field) {
  constexpr int slot = kKinds[Kind].slot;
  return {states + kCtxSignificant + 90 * field + 15 * slot, states + kCtxLast + 90 * field + 15 * slot,
          states + kCtxLevelFirst + 5 * slot, states + kCtxLevelRest + 5 * slot};
}

constexpr int coded_block_context(BlockKind kind, u32 increment) {
  return kCtxCodedBlock + 4 * kKinds[kind].slot + increment;
}

// The bins of an Intra 16x16 mb_type.
struct IntraTypeContexts {
  int luma, chroma, chroma_ac, mode_high, mode_low;
};
inline constexpr IntraTypeContexts kIntraSliceTypes = {kCtxMbTypeI + 4, kCtxMbTypeI + 5, kCtxMbTypeI + 6,
                                                       kCtxMbTypeI + 7, kCtxMbTypeI + 8};
inline constexpr IntraTypeContexts kInterSliceTypes = {kCtxMbTypeIntraSuffix, kCtxMbTypeIntraSuffix + 1,
                                                       kCtxMbTypeIntraSuffix + 1, kCtxMbTypeIntraSuffix + 2,
                                                       kCtxMbTypeIntraSuffix + 2};

inline constexpr int kCtxMvdVertical = 5;  // behind the horizontal component's contexts

using BlockFlags = u32 MbRecord::*;
inline constexpr BlockFlags kChromaFlags[2] = {&MbRecord::cb_cbf, &MbRecord::cr_cbf};

// The contexts of first bins, which depend on what lies to the left and above. Of the macroblock's own record
// only what is coded earlier is read. Without Fine no record has fine motion.
template <bool Fine>
class CabacContexts : public CodedNeighbours {
 public:
  using CodedNeighbours::CodedNeighbours;

  // The upper macroblocks of this pair and of those to the left and above.
  const MbRecord* upper() const { return &mb - (mb.mb_addr & 1); }
  const MbRecord* left_pair() const { return mb.flags & kMbAvailLeft ? upper() - 2 : nullptr; }
  const MbRecord* above_pair(int mb_width) const {
    return mb.flags & kMbAvailTop ? upper() - 2 * mb_width : nullptr;
  }

  int skip_flag(int slice_type) const {
    return (slice_type == kSliceP ? kCtxSkipP : kCtxSkipB) + without(kMbSkip);
  }
  int field_flag(int mb_width) const {
    const MbRecord *a = left_pair(), *b = above_pair(mb_width);
    return kCtxFieldFlag + (a && (a->flags & kMbField)) + (b && (b->flags & kMbField));
  }
  int i_type() const { return kCtxMbTypeI + without(kMbIntraNxN); }
  int b_type() const { return kCtxMbTypeB + without(kMbSkip | kMbDirect); }
  int chroma_pred() const {
    return kCtxChromaPred + left_plus_above([](const MbRecord& n) { return n.chroma_pred != 0; });
  }
  int transform_flag() const {
    return kCtxTransform8x8 +
           left_plus_above([](const MbRecord& n) { return !!(n.flags & kMbTransform8x8); });
  }

  int ref_idx(int list, int q) const {
    auto refers_further = [&](QuarterRef n) {
      if (!n.rec || !(n.rec->flags & (kMbInter | kMbInter8x8))) return false;
      bool frame_beside_field = !(mb.flags & kMbField) && (n.rec->flags & kMbField);
      return MotionSyntax<Fine>{*n.rec}.ref_idx(list, n.quarter) > frame_beside_field;
    };
    return kCtxRefIdx + refers_further(left_quarter(q)) + 2 * refers_further(above_quarter(q));
  }

  // Horizontal and vertical.
  std::pair<int, int> mvd(int list, int block) const {
    LeftBlock beside = {&mb, block / 4};
    if (block % 4 == 0) beside = left ? left_block(mb, left, block / 4, 4) : LeftBlock{};
    const auto [ax, ay] = neighbour_mvd(list, beside.rec, 4 * beside.row + (block + 3) % 4);
    const auto [bx, by] = neighbour_mvd(list, block < 4 ? above : &mb, (block + 12) % 16);
    auto of_sum = [](int sum) { return kCtxMvd + 2 * (sum > 2) + (sum > 32); };
    return {of_sum(ax + bx), of_sum(ay + by) + kCtxMvdVertical};
  }

  int cbp_luma(int q) const {
    auto uncoded = [](QuarterRef n) {
      return n.rec && !(n.rec->flags & kMbPcm) && !(n.rec->cbp >> n.quarter & 1);
    };
    return kCtxCbpLuma + uncoded(left_quarter(q)) + 2 * uncoded(above_quarter(q));
  }
  // The bin that tells whether the chroma pattern is above `level`.
  int cbp_chroma(int level) const {
    auto higher = [=](const MbRecord* n) { return n && ((n->flags & kMbPcm) || n->cbp >> 4 > level); };
    return kCtxCbpChroma + 4 * level + higher(left) + 2 * higher(above);
  }

  // Increments of coded_block_flag.
  u32 dc_increment(BlockFlags flags) const { return coded(left, flags, 0) + 2 * coded(above, flags, 0); }
  u32 block_increment(BlockFlags flags, BlockPlace b, int columns, int rows) const {
    auto bit = [=](int column, int row) { return 1 + column + columns * row; };
    u32 a;
    if (b.column) {
      a = mb.*flags >> bit(b.column - 1, b.row) & 1;
    } else if (left) {
      LeftBlock beside = left_block(mb, left, b.row, rows);
      a = coded(beside.rec, flags, bit(columns - 1, beside.row));
    } else {
      a = coded(nullptr, flags, 0);
    }
    return a + 2 * (b.row ? mb.*flags >> bit(b.column, b.row - 1) & 1
                          : coded(above, flags, bit(b.column, rows - 1)));
  }

 private:
  // The quarter that lies beside one of the macroblock; rec is null when it isn't available.
  struct QuarterRef {
    const MbRecord* rec;
    int quarter;
  };
  QuarterRef left_quarter(int q) const {
    if (q & 1) return {&mb, q - 1};
    if (!left) return {};
    LeftBlock a = left_block(mb, left, q / 2, 2);
    return {a.rec, 2 * a.row + 1};
  }
  QuarterRef above_quarter(int q) const {
    if (q & 2) return {&mb, q - 2};
    return {above, q + 2};
  }

  template <class Condition>
  int left_plus_above(Condition holds) const {
    return (left && holds(*left)) + (above && holds(*above));
  }
  int without(u32 flags) const {
    return left_plus_above([=](const MbRecord& n) { return !(n.flags & flags); });
  }

  // Absolute values, the vertical one in lines of the current macroblock.
  std::pair<int, int> neighbour_mvd(int list, const MbRecord* rec, int block) const {
    if (!rec) return {};
    Mv mvd = MotionSyntax<Fine>{*rec}.mvd(list, block);
    int y = std::abs(mvd.y);
    if ((mb.flags ^ rec->flags) & kMbField) y = mb.flags & kMbField ? y / 2 : y * 2;
    return {std::abs(mvd.x), y};
  }

  u32 coded(const MbRecord* n, BlockFlags flags, int bit) const {
    if (!n) return !!(mb.flags & kMbIntra);
    return n->flags & kMbPcm || n->*flags >> bit & 1;
  }
};

}  // namespace h264
