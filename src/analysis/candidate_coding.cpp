/*
 * Turns an inter candidate's motion and luma prediction into a reconstructed macroblock and offers
 * it as the best choice so far. Chroma is predicted and coded once; luma is then tried with the
 * permitted transform sizes and possibly without residual, each variant priced with that same
 * chroma. The work goes into trial records, and flipping the chroma and motion indices turns a
 * trial into the kept one, so here that waits until the cost has dropped. For a picture skipped as
 * a whole, the same records get fixed motion and no residual, and no cost is compared.
 */
#include "analysis/candidate_coding.h"

#include <algorithm>

#include "analysis/analysis.h"
#include "analysis/intra_coding.h"
#include "analysis/motion_comp.h"
#include "analysis/rd_cost.h"

namespace h264 {
namespace {

// The values are compared with the TransformType setting, so their order matters.
enum TransformType { kOnly4x4, kBoth, kOnly8x8 };

template <class Pel>
void try_transform8x8(MbEncoderContext<Pel>& ctx, bool skip_candidate, const ChromaCost& chroma) {
  LumaCodingRecord<Pel>& luma = ctx.trial_luma();
  luma.cbp = static_cast<i32>(ctx.tq->inter16x16_8x8(luma, ctx.qp_luma8x8));
  if (!ctx.pps->entropy_coding_mode_flag) mark_cavlc_blocks(luma);
  // The stream carries the transform size of an inter macroblock only along with coded luma, so
  // the flag stays off when cbp is 0.
  const u32 kind = inter_mb_flags(ctx, skip_candidate) | (luma.cbp ? kMbTransform8x8 : 0u);
  mode_rd_cost(ctx, kind, 16, chroma);
}

template <class Pel>
void try_transform4x4(MbEncoderContext<Pel>& ctx, bool skip_candidate, const ChromaCost& chroma) {
  LumaCodingRecord<Pel>& luma = ctx.trial_luma();
  luma.cbp = static_cast<i32>(ctx.tq->inter16x16_4x4(luma, ctx.qp_luma4x4));
  mode_rd_cost(ctx, inter_mb_flags(ctx, skip_candidate), 16, chroma);
}

template <class Pel>
void reconstruct_without_residual(MbEncoderContext<Pel>& ctx) {
  LumaCodingRecord<Pel>& luma = ctx.trial_luma();
  luma.cbp = 0;
  ctx.kernels->copy[2](luma.recon, luma.pred);
}

// The motion that a decoder derives when every macroblock of the slice is skipped.
template <class Pel>
void predict_prescribed_skip(MbEncoderContext<Pel>& ctx) {
  // In a P slice the first macroblock lacks neighbours and gets a zero vector to reference 0;
  // later ones see only such neighbours and get the same.
  const MotionEntry still{{0, 0}, 0};
  std::fill_n(ctx.direct_motion, 4, still);
  // Entries 4 to 7 belong to list 1, which a P slice leaves at the default entry.
  std::fill_n(ctx.direct_motion + 4, 4, ctx.b_slice ? still : MotionEntry{});
  if (ctx.b_slice) {
    Pel* const bufs[2] = {ctx.pred_buf, ctx.pred_buf + kPredList0};
    predict_direct_luma(ctx, bufs);
  } else {
    predict_luma_block(ctx, ctx.pred_buf, still, 0, 0, 0, 2, 2);
    weight_luma_block(ctx, ctx.pred_buf, 0, 0, 2, 2);
  }
  MotionCandidateRecord& motion = ctx.trial_motion();
  motion.partition = kPart16x16;
  std::copy_n(ctx.direct_motion, 8, motion.motion);
  ctx.set_luma_prediction(ctx.pred_buf);
  ctx.best_me_cost = 0;
}

}  // namespace

template <class Pel>
bool code_chroma_residual(MbEncoderContext<Pel>& ctx) {
  ChromaCodingRecord<Pel>& chroma = ctx.trial_chroma();
  const auto code = ctx.chroma_format == 2 ? ctx.tq->chroma422 : ctx.tq->chroma420;
  const u32 coded = code(chroma, ctx.qp_cb, 0) | code(chroma, ctx.qp_cr, 1);
  // Bit 1 from either plane decides: results 1 and 2 combine to 3 and give 0x20, while 1 and 1
  // give 0x10. The DC levels are checked only when something is coded.
  chroma.chroma_cbp = coded & 2 ? 0x20 : coded ? 0x10 : 0;
  return !coded || (dc_levels_fit(ctx, chroma.dc_levels[0], 4) && dc_levels_fit(ctx, chroma.dc_levels[1], 4));
}

template <class Pel>
void code_inter_candidate(MbEncoderContext<Pel>& ctx, bool skip_candidate) {
  const i32 old_cost = ctx.best_cost;
  const int transforms = ctx.settings->TransformType;
  ChromaCost chroma;
  if (ctx.chroma_format) {
    predict_chroma(ctx);
    // Leaves before any index is flipped, so the candidate is dropped and the kept one stays.
    if (!code_chroma_residual(ctx)) return;
    chroma = chroma_cost(ctx, false);
  }
  // Each transform is tried only while the best cost is still above the stop cost, so a good 8x8
  // result can save the 4x4 attempt.
  if (transforms != kOnly4x4 && ctx.rd_stop_cost < ctx.best_cost)
    try_transform8x8(ctx, skip_candidate, chroma);
  if (transforms != kOnly8x8 && ctx.rd_stop_cost < ctx.best_cost)
    try_transform4x4(ctx, skip_candidate, chroma);
  // Dropping the residual is worth pricing only if the kept luma has one.
  if (ctx.kept_luma().cbp) {
    reconstruct_without_residual(ctx);
    mode_rd_cost(ctx, inter_mb_flags(ctx, skip_candidate), 32, chroma);
  }
  // A tie keeps the older candidate. The flips come last because all luma variants share the trial
  // chroma and motion.
  if (ctx.best_cost >= old_cost) return;
  ctx.chroma_cur ^= 1;
  ctx.motion_cur ^= 1;
}

template <class Pel>
void code_prescribed_inter(MbEncoderContext<Pel>& ctx) {
  // Must come first: the luma copy and the chroma prediction both read what it leaves in the trial
  // records.
  predict_prescribed_skip(ctx);
  reconstruct_without_residual(ctx);
  if (ctx.chroma_format) {
    predict_chroma(ctx);
    ChromaCodingRecord<Pel>& chroma = ctx.trial_chroma();
    chroma.chroma_cbp = 0;
    // Planes are 8 samples wide and packed, so a height of 8 means 64 samples.
    for (int p = 0; p < 2; ++p) std::copy_n(chroma.pred[p], 8 * ctx.chroma_height, chroma.recon[p]);
  }
  keep_unpriced(ctx, kMbSkip);
  ctx.chroma_cur ^= 1;
  ctx.motion_cur ^= 1;
}

#define INSTANTIATE(Pel)                                            \
  template void code_inter_candidate(MbEncoderContext<Pel>&, bool); \
  template void code_prescribed_inter(MbEncoderContext<Pel>&);      \
  template bool code_chroma_residual(MbEncoderContext<Pel>&)
INSTANTIATE(u8);
INSTANTIATE(u16);
#undef INSTANTIATE

}  // namespace h264
