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

inline bool is_mbaff(const MbWriterContext& ctx) { return ctx.sps->mb_adaptive_frame_field_flag; }
inline bool is_bottom(const MbWriterContext& ctx) { return is_mbaff(ctx) && (ctx.current->mb_addr & 1); }

// The value of prev_intra_pred_mode_flag and, when it is 0, of rem_intra_pred_mode.
struct IntraModeCode {
  bool predicted;
  u32 rem;
};
inline IntraModeCode intra_mode_code(const u8 (&modes)[2]) {
  return {modes[0] == modes[1], static_cast<u32>(modes[0] - (modes[0] > modes[1]))};
}

// Inter macroblocks send transform_size_8x8_flag behind coded_block_pattern. No partition is smaller than
// 8x8, and direct prediction works on 8x8 blocks.
inline bool has_late_transform_flag(const MbWriterContext& ctx) {
  const MbRecord& mb = *ctx.current;
  return ctx.pps->transform_8x8_mode_flag && !(mb.flags & kMbIntra) && (mb.cbp & 15);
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

inline void start_macroblock(MbWriterContext& ctx) {
  ctx.left = ctx.current->nb_a;
  ctx.above = ctx.current->nb_b;
}

void count_macroblock(const MbWriterContext& ctx, i64 header_bits, i64 residual_bits);

}  // namespace h264
