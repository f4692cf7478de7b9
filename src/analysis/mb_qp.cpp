/*
 * Derives the values in the macroblock context that follow from its QP: Lagrange factors for the
 * motion search and the rate-distortion cost, thresholds for skipping and stopping, and the
 * quantiser parameters. set_mb_qp stores the clamped QP first, because rd_lambda and
 * set_quant_params read it back from the context.
 */
#include <algorithm>

#include "analysis/analysis.h"
#include "analysis/mv_cost.h"
#include "transform/quant_tables.h"

namespace h264 {
namespace {

// Indexed by QP - 12, so that QP 51 takes the last of the 40 entries; QPs below 12 share the
// first.
constexpr int kHadamardLambda[40] = {1,  1,  1,  1,  2,  2,  2,  2,  3,  3,  3,  4,  4,  4,
                                     5,  6,  6,  7,  8,  9,  10, 11, 13, 14, 16, 18, 20, 23,
                                     25, 29, 32, 36, 40, 45, 51, 57, 64, 72, 81, 91};

void set_quant_params(MbContext& ctx) {
  const QuantTables& tables = *ctx.slice->quant;
  const QuantSlice slice{ctx.coding->bit_depth, ctx.pps->entropy_coding_mode_flag != 0, ctx.inter_slice != 0,
                         ctx.b_slice != 0};
  set_luma_quant(ctx.qp_luma4x4, ctx.qp_luma8x8, tables, slice, ctx.qp);
  if (!ctx.chroma_format) return;
  set_chroma_quant(ctx.qp_cb, tables, slice, 0, ctx.qp, ctx.pps->chroma_qp_index_offset);
  set_chroma_quant(ctx.qp_cr, tables, slice, 1, ctx.qp, ctx.pps->second_chroma_qp_index_offset);
}

// Intra pictures that others refer to, and P pictures that B pictures refer to, deserve more bits.
int rd_lambda(const MbContext& ctx) {
  if (ctx.sps->qpprime_y_zero_transform_bypass_flag) return 1;
  const int lambda = ctx.coding->rd_lambda[ctx.qp];
  const bool referred = ctx.slice_type == kSliceI   ? ctx.settings->MaxIntraPeriod != 1
                        : ctx.slice_type == kSliceP ? ctx.settings->BFramesCount >= 1
                                                    : false;
  return referred ? 2 * lambda / 3 : lambda;
}

}  // namespace

void set_mb_qp(MbContext& ctx, int qp) {
  const int q = ctx.sps->qpprime_y_zero_transform_bypass_flag ? 0 : std::clamp(qp, 0, 51);
  // Only a different QP gets past here, so a change of slice type or hadamard alone leaves the
  // derived values as they were.
  if (q == ctx.qp) return;
  ctx.qp = q;

  ctx.lambda_me = motion_lambda(q);
  const int lambda = ctx.hadamard ? kHadamardLambda[std::max(q - 12, 0)] : ctx.lambda_me;
  ctx.lambda_mv = lambda << ctx.hadamard;

  // What smaller partitions may cost: two thirds or half as much for each step down.
  const auto smaller = [&](i32 v) { return ctx.fast_sub_block ? v * 170 >> 8 : v >> 1; };
  ctx.me_lambda64[0] = ctx.lambda_me << 6;
  // With lambda 2 the thresholds become 128, 85, 56 for fast_sub_block and 128, 64, 32 otherwise;
  // from lambda 4 on the first is capped at 200.
  ctx.skip_threshold[0] = std::min(lambda << 6, 200);
  for (int i = 1; i < 3; ++i) {
    ctx.me_lambda64[i] = smaller(ctx.me_lambda64[i - 1]);
    ctx.skip_threshold[i] = smaller(ctx.skip_threshold[i - 1]);
  }
  ctx.rd_lambda = rd_lambda(ctx);
  ctx.rd_stop_cost = 6 * ctx.rd_lambda;
  set_quant_params(ctx);
}

}  // namespace h264
