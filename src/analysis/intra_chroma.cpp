/*
 * Chooses one prediction mode for both chroma planes by their summed cost, then leaves the
 * residual to code_chroma_residual, whose result it returns. The edges and the DC values are
 * gathered once for each plane, before the first mode runs. DC needs no neighbours and goes first,
 * so there is a winner even in a corner of the picture.
 */
#include "analysis/candidate_coding.h"
#include "analysis/intra_coding.h"
#include "analysis/intra_search.h"
#include "analysis/mb_neighbours.h"

namespace h264 {

template <class Pel>
bool code_chroma_intra(MbEncoderContext<Pel>& ctx) {
  const IntraNeighbours have = intra_neighbours(ctx);
  const auto edge_of = [&](int plane) {
    return chroma_edge(mb_edge(ctx, plane), ctx.chroma_height, have, ctx.middle);
  };
  const ChromaEdge<Pel> edge[2] = {edge_of(1), edge_of(2)};
  const auto& predictors = ctx.chroma_format == 2 ? ctx.intra->chroma422 : ctx.intra->chroma420;
  // Samples of one plane: 64 in 4:2:0, 128 in 4:2:2.
  const int size = 8 * ctx.chroma_height;

  // One mode serves both planes; each buffer holds Cb, then Cr.
  PredictionRace<Pel> race(ctx.pred_buf, ctx.pred_buf + 2 * size);
  const auto predict = [&](int mode) {
    for (int p = 0; p < 2; ++p)
      predictors[mode](race.next + p * size, mode == kIChromaDc ? edge[p].dc : edge[p].top(), edge[p].left());
    // Not plane by plane: a wide load from what short stores have just written waits for them.
    u32 cost = 0;
    // Measured in 8x8 blocks of 64 samples: one for each plane in 4:2:0, two in 4:2:2.
    for (int p = 0; p < 2; ++p)
      for (int i = 0; i < size; i += 64)
        cost += ctx.cost->packed[1](ctx.mb_src[1 + p] + i, race.next + p * size + i);
    race.run(mode, static_cast<i32>(cost));
  };
  predict(kIChromaDc);
  if (have.left()) predict(kIChromaHorizontal);
  if (have.top && !have.half_left()) predict(kIChromaVertical);
  if (have.left() && have.top && have.top_left) predict(kIChromaPlane);

  ctx.intra_chroma_mode = race.mode;
  ChromaCodingRecord<Pel>& chroma = ctx.trial_chroma();
  for (int p = 0; p < 2; ++p) chroma.pred[p] = race.best + p * size;
  return code_chroma_residual(ctx);
}

template bool code_chroma_intra(MbEncoderContext<u8>&);
template bool code_chroma_intra(MbEncoderContext<u16>&);

}  // namespace h264
