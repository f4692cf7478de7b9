// What the CABAC and the CAVLC macroblock layer have in common.
#pragma once

#include <algorithm>

#include "records/slice.h"

namespace h264 {

struct BlockPlace {
  u8 column, row;
};

// 4x4 luma blocks in luma4x4BlkIdx order.
inline constexpr BlockPlace kLumaBlocks[16] = {{0, 0}, {1, 0}, {0, 1}, {1, 1}, {2, 0}, {3, 0},
                                               {2, 1}, {3, 1}, {0, 2}, {1, 2}, {0, 3}, {1, 3},
                                               {2, 2}, {3, 2}, {2, 3}, {3, 3}};

// The first quarter of each partition, by MbPartition.
struct Partitions {
  int count;
  u8 quarter[4];
};
inline constexpr Partitions kPartitions[4] = {{1, {0}}, {2, {0, 2}}, {2, {0, 1}}, {4, {0, 1, 2, 3}}};

inline const Partitions& partitions_of(const MbRecord& mb) {
  return kPartitions[mb.flags & kMbInter8x8 ? u8{kPart8x8} : mb.partition];
}

// The 4x4 block at the start of a quarter, both in raster order.
constexpr int first_block_of(int quarter) { return 8 * (quarter >> 1) + 2 * (quarter & 1); }

// The parts of a quarter, by SubShape: their size and where they start, in 4x4 blocks.
struct SubPartitions {
  u8 count, width, height;
  u8 offset[4];
};
inline constexpr SubPartitions kSubPartitions[4] = {
    {1, 2, 2, {0}}, {2, 2, 1, {0, 4}}, {2, 1, 2, {0, 1}}, {4, 1, 1, {0, 1, 4, 5}}};

// A record's motion as its syntax tells it. Without Fine the record is known to have no fine motion.
template <bool Fine>
struct MotionSyntax {
  const MbRecord& mb;

  bool divided() const { return Fine && mb.fine; }
  bool direct(int quarter) const { return divided() && mb.fine->direct >> quarter & 1; }
  int shape(int quarter) const { return divided() ? mb.fine->shape[quarter] : int{kSub8x8}; }
  // -1 when none is sent.
  i32 ref_idx(int list, int quarter) const {
    return direct(quarter) ? -1 : mb.motion[4 * list + quarter].ref_idx;
  }
  Mv mvd(int list, int block) const {
    return divided() ? mb.fine->mvd[list][block] : mb.mvd[4 * list + quarter_of_block(block)];
  }

  // Table 7-18. In P slices sub_mb_type is the shape.
  int b_sub_mb_type(int quarter) const {
    static constexpr u8 kTypes[3][4] = {{1, 4, 5, 10}, {2, 6, 7, 11}, {3, 8, 9, 12}};  // list 0, list 1, both
    if (direct(quarter)) return 0;
    return kTypes[ref_idx(0, quarter) < 0 ? 1 : ref_idx(1, quarter) < 0 ? 0 : 2][shape(quarter)];
  }

  // Calls send(block) for each difference of the partition that starts in this quarter.
  template <class Send>
  void each_mvd(int list, int quarter, Send send) const {
    if (ref_idx(list, quarter) < 0) return;
    const SubPartitions& parts = kSubPartitions[shape(quarter)];
    for (int i = 0; i < parts.count; ++i) send(first_block_of(quarter) + parts.offset[i]);
  }
};

inline bool is_mbaff(const MbWriterContext& ctx) {
  return ctx.sps->mb_adaptive_frame_field_flag && !ctx.field_pic_flag;
}
inline bool is_bottom(const MbWriterContext& ctx) { return is_mbaff(ctx) && (ctx.current->mb_addr & 1); }

// The value of prev_intra_pred_mode_flag and, when it is 0, of rem_intra_pred_mode.
struct IntraModeCode {
  bool predicted;
  u32 rem;
};
inline IntraModeCode intra_mode_code(const u8 (&modes)[2]) {
  return {modes[0] == modes[1], static_cast<u32>(modes[0] - (modes[0] > modes[1]))};
}

// Whether no part of an inter macroblock is predicted in blocks below 8x8.
inline bool allows_transform_8x8(const MbRecord& mb, const SpsValues& sps) {
  const bool direct = mb.flags & kMbDirect || (mb.fine && mb.fine->direct);
  if (direct && !sps.direct_8x8_inference_flag) return false;
  return !mb.fine || std::ranges::count(mb.fine->shape, kSub8x8) == 4;
}

// Inter macroblocks send transform_size_8x8_flag behind coded_block_pattern.
inline bool has_late_transform_flag(const MbWriterContext& ctx) {
  const MbRecord& mb = *ctx.current;
  return ctx.pps->transform_8x8_mode_flag && !(mb.flags & kMbIntra) && (mb.cbp & 15) &&
         allows_transform_8x8(mb, *ctx.sps);
}

inline bool has_qp_delta(const MbRecord& mb) {
  return !(mb.flags & kMbPcm) && (mb.cbp || (mb.flags & kMbIntra16x16));
}

// mb_qp_delta, folded into its legal range: a decoder counts modulo 52 + QpBdOffset.
inline i32 next_qp_delta(MbWriterContext& ctx) {
  i32 span = 52 + 6 * ctx.sps->bit_depth_luma_minus8;
  i32 delta = ctx.current->qp - ctx.previous_qp;
  if (delta < -span / 2) delta += span;
  if (delta >= span / 2) delta -= span;
  ctx.previous_qp = ctx.current->qp;
  ctx.last_qp_delta = delta;
  return delta;
}

// Samples of a macroblock's two chroma planes.
inline int chroma_samples(const MbWriterContext& ctx) {
  return levels_per_mb(ctx.sps->chroma_format_idc) - 256;
}
inline int pcm_bits(const MbWriterContext& ctx) {
  return 256 * (8 + ctx.sps->bit_depth_luma_minus8) +
         chroma_samples(ctx) * (8 + ctx.sps->bit_depth_chroma_minus8);
}

// The AC blocks of a chroma plane, in coding order.
struct ChromaGrid {
  u8 columns, rows;
  constexpr int blocks() const { return columns * rows; }
  constexpr BlockPlace place(int i) const {
    if (columns == 4) return kLumaBlocks[i];
    return {static_cast<u8>(i & 1), static_cast<u8>(i >> 1)};
  }
};
inline constexpr ChromaGrid kChromaGrids[4] = {{}, {2, 2}, {2, 4}, {4, 4}};  // by chroma_format_idc
void write_pcm_samples(MbWriterContext& ctx);

// The macroblock and the row there that lie left of `row`, in a grid of 2 or 4 rows. Frame and field pairs
// side by side interleave (clause 6.4.12.2); the reference then names the upper macroblock of the pair.
struct LeftBlock {
  const MbRecord* rec;
  int row;
};
inline LeftBlock left_block(const MbRecord& mb, const MbRecord* left, int row, int rows) {
  if (!((mb.flags ^ left->flags) & kMbField)) return {left, row};
  int half = rows / 2;
  if (mb.flags & kMbField) return {left + row / half, row % half * 2};
  return {left, (mb.mb_addr & 1) * half + row / 2};
}

using BlockTotals = u8 (MbRecord::*)[16];

// A macroblock with those that its codes depend on.
struct CodedNeighbours {
  explicit CodedNeighbours(const MbRecord& current)
      : mb(current),
        left(mb.nb_a.available ? mb.nb_a.rec : nullptr),
        above(mb.nb_b.available ? mb.nb_b.rec : nullptr) {}

  // nC of clause 9.2.1, in a plane with so many blocks.
  int predicted_total(BlockTotals totals, BlockPlace b, int columns, int rows) const {
    int beside = -1, over = -1;
    if (b.column) {
      beside = (mb.*totals)[4 * (b.column - 1) + b.row];
    } else if (left) {
      LeftBlock a = left_block(mb, left, b.row, rows);
      beside = (a.rec->*totals)[4 * (columns - 1) + a.row];
    }
    if (b.row)
      over = (mb.*totals)[4 * b.column + b.row - 1];
    else if (above)
      over = (above->*totals)[4 * b.column + rows - 1];
    return beside >= 0 && over >= 0 ? (beside + over + 1) >> 1 : std::max({beside, over, 0});
  }

  const MbRecord& mb;
  const MbRecord *left, *above;  // null when not available
};

void count_macroblock(const MbWriterContext& ctx, i64 header_bits, i64 residual_bits);

}  // namespace h264
