/*
 * Predicts the luma macroblock as one 16x16 block in up to four ways, keeps the cheapest
 * prediction and has it transformed into the trial luma record. DC runs first, whatever types
 * says, so the race has a winner before the other modes are considered. The result is false if the
 * inter candidate costs less than half of that winner, or if a DC level doesn't fit.
 */
#include <algorithm>

#include "analysis/intra_coding.h"
#include "analysis/intra_search.h"
#include "analysis/mb_neighbours.h"

namespace h264 {

template <class Pel>
bool code_intra16x16(MbEncoderContext<Pel>& ctx, u32 types) {
  const IntraNeighbours have = intra_neighbours(ctx);
  const MbEdge<Pel> edge = mb_edge(ctx, 0);
  Pel top_buf[17], left_buf[17];
  Pel *const top = top_buf + 1, *const left = left_buf + 1;
  std::copy_n(edge.top, 16, top);
  std::copy_n(edge.left, 16, left);
  top[-1] = left[-1] = edge.corner;

  PredictionRace<Pel> race(ctx.pred_buf, ctx.pred_buf + 256);
  // Reads race.next anew for each mode, since a win swaps the two halves of pred_buf.
  const auto run = [&](int mode) {
    race.run(mode, static_cast<i32>(ctx.cost->packed[2](ctx.mb_src[0], race.next)));
  };
  const auto predict = [&](int mode, const Pel* above, const Pel* beside) {
    ctx.intra->i16x16[mode](race.next, above, beside);
    run(mode);
  };

  // The DC of one side is that of the same samples taken twice.
  if (have.top || have.left()) {
    predict(kI16Dc, have.top ? top : left, have.left() ? left : top);
  } else {
    std::fill_n(race.next, 256, ctx.middle);
    run(kI16Dc);
  }
  // Mode 0 has the bit just above kAllow16x16, mode 1 the one after it.
  const auto allowed = [&](int mode) { return (types & kAllow16x16 << (1 + mode)) != 0; };
  if (have.top && allowed(kI16Vertical)) predict(kI16Vertical, top, left);
  if (have.left() && allowed(kI16Horizontal)) predict(kI16Horizontal, top, left);
  if (have.top && have.left() && have.top_left && allowed(kI16Plane)) predict(kI16Plane, top, left);

  // Hopeless beside the inter candidate.
  if (ctx.fast_intra && ctx.best_me_cost < kMaxCost && 2 * ctx.best_me_cost < race.cost) return false;

  LumaCodingRecord<Pel>& luma = ctx.trial_luma();
  ctx.intra16x16_mode = race.mode;
  luma.pred = race.best;
  luma.cbp = static_cast<i32>(ctx.tq->intra16x16(luma, ctx.qp_luma4x4));
  return dc_levels_fit(ctx, luma.dc_levels, 16);
}

template bool code_intra16x16(MbEncoderContext<u8>&, u32);
template bool code_intra16x16(MbEncoderContext<u16>&, u32);

}  // namespace h264
