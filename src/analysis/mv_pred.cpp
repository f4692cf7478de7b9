#include "analysis/mv_pred.h"

#include <algorithm>

#include "analysis/analysis.h"

namespace h264 {
namespace {

i16 median(i16 a, i16 b, i16 c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); }

Mv median(const MvNeighbours& n) {
  return {median(n.a.mv.x, n.b.mv.x, n.c.mv.x), median(n.a.mv.y, n.b.mv.y, n.c.mv.y)};
}

// The block above and to the right of a partition, or null where it comes later in coding order.
const NeighbourBlock* above_right(const MbContext& ctx, int x, int y, int w) {
  if (x + w == 2) return y == 0 ? &ctx.nb_topright : nullptr;
  return &ctx.nb_topleft[y == 0 ? 3 : 11];  // what lies above-left of the next column
}

// The neighbour that a 16x8 or 8x16 partition takes its vector from when the references agree.
const MotionEntry& directional(const MvNeighbours& n, int x, int y, int w) {
  if (w == 2) return y == 0 ? n.b : n.a;
  return x == 0 ? n.a : n.c;
}

// Motion of a macroblock of the other kind, frame or field, in the units of the current one.
MotionEntry converted(const MbContext& ctx, MotionEntry e) {
  if (ctx.field_mb) {
    e.mv.y /= 2;
    if (e.ref_idx > 0) e.ref_idx *= 2;
  } else {
    e.mv.y = static_cast<i16>(e.mv.y * 2);
    if (e.ref_idx > 0) e.ref_idx >>= 1;
  }
  return e;
}

inline MotionEntry neighbour_motion(const MbContext& ctx, const NeighbourBlock& block, int list) {
  if (!block.available) return {};
  const MotionEntry& e = block.rec->motion[4 * list + 2 * (block.block_y >> 1) + (block.block_x >> 1)];
  const bool same_kind = !ctx.mbaff || !(block.rec->flags & kMbField) == !ctx.field_mb;
  return same_kind ? e : converted(ctx, e);
}

}  // namespace

MvNeighbours mv_neighbours(const MbContext& ctx, int list, const NeighbourBlock& a, const NeighbourBlock& b,
                           const NeighbourBlock& c) {
  MvNeighbours n;
  n.a = neighbour_motion(ctx, a, list);
  if (a.available && !b.available && !c.available) {
    n.b = n.c = n.a;
  } else {
    n.b = neighbour_motion(ctx, b, list);
    n.c = neighbour_motion(ctx, c, list);
  }
  return n;
}

Mv select_mv_predictor(const MvNeighbours& n, int ref_idx) {
  const bool a = n.a.ref_idx == ref_idx, b = n.b.ref_idx == ref_idx, c = n.c.ref_idx == ref_idx;
  if (a + b + c != 1) return median(n);
  return a ? n.a.mv : b ? n.b.mv : n.c.mv;
}

void predict_motion_vector(MbContext& ctx, int x, int y, int w, int h) {
  const int block = 8 * y + 2 * x;
  const NeighbourBlock* c = above_right(ctx, x, y, w);
  if (!c || !c->available) c = &ctx.nb_topleft[block];
  for (int list = 0; list <= ctx.b_slice; ++list) {
    const MvNeighbours n = mv_neighbours(ctx, list, ctx.nb_left[block], ctx.nb_top[block], *c);
    for (int i = 0; i < ctx.num_ref_active[list]; ++i) {
      const bool follows = w + h == 3 && directional(n, x, y, w).ref_idx == i;
      ctx.mvp_table[list][i] = follows ? directional(n, x, y, w).mv : select_mv_predictor(n, i);
    }
  }
}

}  // namespace h264
