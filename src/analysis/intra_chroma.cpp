#include <algorithm>

#include "analysis/candidate_coding.h"
#include "analysis/intra_coding.h"
#include "analysis/intra_search.h"
#include "analysis/mb_neighbours.h"

namespace h264 {
namespace {

// The samples beside one chroma plane, as the predictors take them, and the DC value of each 4x4 block.
template <class Pel>
struct ChromaEdge {
  Pel top_buf[9], left_buf[17];
  Pel dc[8];
  const Pel* top() const { return top_buf + 1; }
  const Pel* left() const { return left_buf + 1; }
};

// Clause 8.3.4, rules for the DC of the block at column x, row y (in blocks), from the sums of the four
// samples above and left of it. Blocks on the edge prefer one side, those on the diagonal take both.
template <class Pel>
Pel dc_value(int above, int beside, int x, int y, bool have_top, bool have_left, Pel middle) {
  if (!have_top && !have_left) return middle;
  const bool both = (x == 0) == (y == 0);
  if (both && have_top && have_left) return static_cast<Pel>((above + beside + 4) >> 3);
  const bool take_top = have_top && (!have_left || (x > 0 && y == 0));
  return static_cast<Pel>(((take_top ? above : beside) + 2) >> 2);
}

template <class Pel>
ChromaEdge<Pel> chroma_edge(const MbEncoderContext<Pel>& ctx, int plane, const IntraNeighbours& have) {
  const MbEdge<Pel> edge = mb_edge(ctx, plane);
  ChromaEdge<Pel> out;
  std::copy_n(edge.top, 8, out.top_buf + 1);
  std::copy_n(edge.left, ctx.chroma_height, out.left_buf + 1);
  out.top_buf[0] = out.left_buf[0] = edge.corner;

  const auto sum = [](const Pel* s) { return s[0] + s[1] + s[2] + s[3]; };
  const int above[2] = {sum(out.top()), sum(out.top() + 4)};
  const int rows = ctx.chroma_height / 4;
  for (int y = 0; y < rows; ++y) {
    const int beside = sum(out.left() + 4 * y);
    const bool left = have.left(16 * y / rows, 16 / rows);
    for (int x = 0; x < 2; ++x) {
      // In the order of the predictors: raster in 4:2:0, by column in 4:2:2.
      Pel& dc = out.dc[rows == 2 ? 2 * y + x : 4 * x + y];
      dc = dc_value(above[x], beside, x, y, have.top, left, ctx.middle);
    }
  }
  return out;
}

}  // namespace

template <class Pel>
bool code_chroma_intra(MbEncoderContext<Pel>& ctx) {
  const IntraNeighbours have = intra_neighbours(ctx);
  const ChromaEdge<Pel> edge[2] = {chroma_edge(ctx, 1, have), chroma_edge(ctx, 2, have)};
  const auto& predictors = ctx.chroma_format == 2 ? ctx.intra->chroma422 : ctx.intra->chroma420;
  const int size = 8 * ctx.chroma_height;

  // One mode serves both planes; each buffer holds Cb, then Cr.
  PredictionRace<Pel> race(ctx.pred_buf, ctx.pred_buf + 2 * size);
  const auto predict = [&](int mode) {
    for (int p = 0; p < 2; ++p)
      predictors[mode](race.next + p * size, mode == kIChromaDc ? edge[p].dc : edge[p].top(), edge[p].left());
    // Not plane by plane: a wide load from what short stores have just written waits for them.
    u32 cost = 0;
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
