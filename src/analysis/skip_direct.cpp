/*
 * Derives the motion a macroblock can take without sending a vector, predicts from it and prices
 * the result as a candidate. Everything passes through ctx.direct_motion, which holds four
 * quarters for list 0 and then four for list 1. The P or B derivation fills it, the luma and
 * chroma costs read it, and take_direct_motion copies it into the trial record. A cost must
 * therefore be computed before the motion is taken, and mvp_table must be filled before both.
 */
#include "analysis/skip_direct.h"

#include <algorithm>

#include "analysis/analysis.h"
#include "analysis/motion_comp.h"
#include "analysis/mv_pred.h"

namespace h264 {
namespace {

// Derived vectors keep more than four full samples from every edge of the window.
bool keeps_margin(const MvWindow& w, Mv mv) {
  // Division truncates towards zero. With min_x = -24, a vector of -80 gives -20 and is refused,
  // while -79 gives -19 and passes.
  const int x = mv.x / 4, y = mv.y / 4;
  return x > w.min_x + 4 && x < w.max_x - 4 && y > w.min_y + 4 && y < w.max_y - 4;
}

const NeighbourBlock& diagonal_neighbour(const MbContext& ctx) {
  return ctx.nb_topright.available ? ctx.nb_topright : ctx.nb_topleft[0];
}

bool is_uniform(const MotionEntry motion[8]) {
  return same_motion(motion, 0, 1) && same_motion(motion, 1, 2) && same_motion(motion, 2, 3);
}

template <class Pel>
void predict_direct_block(MbEncoderContext<Pel>& ctx, Pel* const bufs[2], int x, int y, int size) {
  const int at = 8 * y * 16 + 8 * x;
  const MotionEntry* e = &ctx.direct_motion[2 * y + x];  // list 1 lies four entries on
  // Buffers are handed out in order of use, so a block predicted from list 1 alone still lands in
  // bufs[0], where the weighting below expects it.
  int used = 0;
  for (int list = 0; list < 2; ++list)
    if (e[4 * list].ref_idx >= 0) predict_luma_block(ctx, bufs[used++], e[4 * list], list, x, y, size, size);
  if (used == 2)
    join_luma(ctx, bufs[0] + at, bufs[0] + at, bufs[1] + at, e[0].ref_idx, e[4].ref_idx, size, size);
  else
    weight_luma_block(ctx, bufs[0] + at, e[0].ref_idx >= 0 ? 0 : 1, std::max(e[0].ref_idx, e[4].ref_idx),
                      size, size);
}

template <class Pel>
int luma_cost(const MbEncoderContext<Pel>& ctx, const Pel* pred) {
  return static_cast<int>(ctx.cost->packed[2](ctx.mb_src[0], pred));
}

int significant_bits(int v) { return std::bit_width(static_cast<unsigned>(std::abs(v))); }

template <class Pel>
int p_skip_cost(MbEncoderContext<Pel>& ctx, Pel* pred) {
  if (!p_skip_motion(ctx)) return kMaxCost;
  const MotionEntry motion[2] = {ctx.direct_motion[0], {}};
  predict_luma_block(ctx, pred, motion[0], 0, 0, 0, 2, 2);
  weight_luma_block(ctx, pred, 0, 0, 2, 2);
  int cost = luma_cost(ctx, pred);
  if (ctx.chroma_hadamard) cost = add_chroma_cost(ctx, cost, kMaxCost, motion, 0, 0, 2, 2);
  if (cost > ctx.skip_threshold[0]) {
    // What the vector would cost in a macroblock with residual.
    const Mv mv = motion[0].mv, predicted = ctx.mvp_table[0][0];
    // Each component counts as a signed Exp-Golomb code, 2 x significant bits + 1. Differences of
    // 5 and -1 give 6 + 2 + 2 = 10 bits, and no difference gives 2.
    const int bits = 2 * significant_bits(mv.x - predicted.x) + 2 * significant_bits(mv.y - predicted.y) + 2;
    cost += bits * ctx.lambda_mv;
  }
  return cost;
}

template <class Pel>
int b_direct_cost(MbEncoderContext<Pel>& ctx, Pel* const bufs[2]) {
  if (!b_direct_spatial_motion(ctx)) return kMaxCost;
  predict_direct_luma(ctx, bufs);
  int cost = luma_cost(ctx, bufs[0]);
  if (ctx.chroma_hadamard) {
    const int size = is_uniform(ctx.direct_motion) ? 2 : 1;
    for (int y = 0; y < 2; y += size)
      for (int x = 0; x < 2; x += size) {
        const MotionEntry motion[2] = {ctx.direct_motion[2 * y + x], ctx.direct_motion[4 + 2 * y + x]};
        cost = add_chroma_cost(ctx, cost, kMaxCost, motion, x, y, size, size);
      }
  }
  // Direct motion gets a head start of 10 x lambda_mv where ref_picture is 0, and of 5 x where it
  // is 1.
  return cost - (10 >> ctx.ref_picture) * ctx.lambda_mv;
}

}  // namespace

bool p_skip_motion(MbContext& ctx) {
  const Mv mv =
      skip_vector(ctx, mv_neighbours(ctx, 0, ctx.nb_left[0], ctx.nb_top[0], diagonal_neighbour(ctx)));
  std::fill_n(ctx.direct_motion, 4, MotionEntry{mv, 0});
  std::fill_n(ctx.direct_motion + 4, 4, MotionEntry{});
  return keeps_margin(ctx.me.window, mv);
}

MotionEntry colocated_motion(const MbContext& ctx, int quarter_row, int quarter_column) {
  // The field entries of an MBAFF picture's lists keep no motion of their own.
  const DpbPicture& picture = *(ctx.mbaff ? ctx.frame->refs.list[0][1][0] : ctx.ref_list[1][0]);
  int addr = ctx.cur_rec->mb_addr;
  int row = quarter_row;
  if (ctx.mbaff) {
    const int pair = addr & ~1;
    const bool field = picture.motion[addr].flags & kMbField;
    if (ctx.field_mb && !field) {
      // A field macroblock spans both frame macroblocks of the pair: quarter row 0 reads row 0 of
      // the upper one, quarter row 1 reads row 1 of the lower one.
      addr = pair + quarter_row;
    } else if (!ctx.field_mb && field) {
      // A frame macroblock covers half the height of a field one, so both its quarter rows read
      // the same row. The row must be taken before addr changes: address 7 with colocated_bottom 0
      // reads row 1 of macroblock 6.
      row = addr & 1;
      addr = pair + ctx.colocated_bottom;
    }
  }
  const MotionEntry* e = &picture.motion[addr].motion[2 * row + quarter_column];
  return e[0].ref_idx >= 0 ? e[0] : e[4];
}

bool b_direct_spatial_motion(MbContext& ctx) {
  MotionEntry predicted[2];
  for (int list = 0; list < 2; ++list)
    predicted[list] = spatial_direct_predictor(
        mv_neighbours(ctx, list, ctx.nb_left[0], ctx.nb_top[0], diagonal_neighbour(ctx)));
  // Without a reference in either list, both use reference 0 with zero vectors, which need no
  // margin check.
  if (predicted[0].ref_idx < 0 && predicted[1].ref_idx < 0) {
    std::fill_n(ctx.direct_motion, 8, MotionEntry{{}, 0});
    return true;
  }

  for (int q = 0; q < 4; ++q) {
    const bool still = stands_still(colocated_motion(ctx, q >> 1, q & 1));
    for (int list = 0; list < 2; ++list) {
      MotionEntry& e = ctx.direct_motion[4 * list + q];
      e = predicted[list];
      if (e.ref_idx < 0) continue;
      // The zero vector replaces the predicted one before the margin test, so a still quarter is
      // never refused for a prediction it doesn't use. A refusal leaves direct_motion only partly
      // rewritten.
      if (e.ref_idx == 0 && still)
        e.mv = {};
      else if (!keeps_margin(ctx.me.window, e.mv))
        return false;
    }
  }
  return true;
}

template <class Pel>
void predict_direct_luma(MbEncoderContext<Pel>& ctx, Pel* const bufs[2]) {
  const int size = is_uniform(ctx.direct_motion) ? 2 : 1;
  for (int y = 0; y < 2; y += size)
    for (int x = 0; x < 2; x += size) predict_direct_block(ctx, bufs, x, y, size);
}

template <class Pel>
int skip_direct_cost(MbEncoderContext<Pel>& ctx, Pel* const bufs[2]) {
  return ctx.b_slice ? b_direct_cost(ctx, bufs) : p_skip_cost(ctx, bufs[0]);
}

template <class Pel>
void take_direct_motion(MbEncoderContext<Pel>& ctx) {
  MotionCandidateRecord& trial = ctx.trial_motion();
  trial.partition = kPart16x16;
  std::copy_n(ctx.direct_motion, 8, trial.motion);
  for (int list = 0; list < 2; ++list) {
    const int ref = ctx.direct_motion[4 * list].ref_idx;
    // Quarter 0 speaks for its whole list, since the derivations give all four quarters the same
    // reference. A negative one must not index mvp_table.
    const MotionEntry predictor{ref < 0 ? Mv{} : ctx.mvp_table[list][ref], ref};
    std::fill_n(trial.predictor + 4 * list, 4, predictor);
  }
  ctx.set_luma_prediction(ctx.pred_buf + kPredSkip);
}

template <class Pel>
bool eval_skip_candidate(MbEncoderContext<Pel>& ctx) {
  predict_motion_vector(ctx, 0, 0, 2, 2);
  Pel* const bufs[2] = {ctx.pred_buf + kPredSkip, ctx.pred_buf + kPredList0};
  const int cost = skip_direct_cost(ctx, bufs);
  if (cost >= kMaxCost) return false;
  if (cost < ctx.best_me_cost) {
    ctx.best_me_cost = cost;
    for (int list = 0; list < 2; ++list) ctx.cur_rec->mv16[list] = ctx.direct_motion[4 * list].mv;
  }
  // The candidate goes on trial even when it didn't lower best_me_cost; true only means that its
  // motion is allowed.
  take_direct_motion(ctx);
  return true;
}

template void predict_direct_luma(MbEncoderContext<u8>&, u8* const*);
template void predict_direct_luma(MbEncoderContext<u16>&, u16* const*);
template int skip_direct_cost(MbEncoderContext<u8>&, u8* const*);
template int skip_direct_cost(MbEncoderContext<u16>&, u16* const*);
template void take_direct_motion(MbEncoderContext<u8>&);
template void take_direct_motion(MbEncoderContext<u16>&);
template bool eval_skip_candidate(MbEncoderContext<u8>&);
template bool eval_skip_candidate(MbEncoderContext<u16>&);

}  // namespace h264
