// What the intra coding paths share: the samples round a macroblock and the race between predictions.
#pragma once

#include <algorithm>
#include <utility>

#include "analysis/intra_edges.h"
#include "analysis/mb_context.h"

namespace h264 {

template <class Pel>
MbEdge<Pel> mb_edge(const MbEncoderContext<Pel>& ctx, int plane) {
  const int height = plane ? ctx.chroma_height : 16;
  const int bottom = ctx.mbaff & ctx.cur_rec->mb_addr;
  const bool field = ctx.mbaff && ctx.field_mb;
  const int line = field ? bottom : ctx.mbaff;
  const Pel* left = ctx.left_col[plane] + (field ? height + bottom : height << bottom);
  MbEdge<Pel> edge;
  edge.top = ctx.top_ptr[plane][line];
  edge.corner = ctx.corner[plane][line];
  if (field)
    for (int y = 0; y < height; ++y) edge.left[y] = left[2 * y];
  else
    std::copy_n(left, 16, edge.left);  // all, however high: a fixed size is quicker
  return edge;
}

// The best prediction so far stays in its buffer, the next one goes into the other: nothing is copied.
template <class Pel>
struct PredictionRace {
  Pel* best;
  Pel* next;
  i32 cost = kMaxCost;
  int mode = -1;

  PredictionRace(Pel* a, Pel* b) : best(a), next(b) {}

  // The prediction in `next` runs; an earlier one wins a tie.
  void run(int new_mode, i32 new_cost) {
    if (mode >= 0 && new_cost >= cost) return;
    std::swap(best, next);
    cost = new_cost;
    mode = new_mode;
  }
};

}  // namespace h264
