#include "analysis/mv_pred.h"

#include <algorithm>

#include "analysis/analysis.h"

namespace h264 {
namespace {

i16 median(i16 a, i16 b, i16 c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); }

Mv median(const MvNeighbours& n) {
  return {median(n.a.mv.x, n.b.mv.x, n.c.mv.x), median(n.a.mv.y, n.b.mv.y, n.c.mv.y)};
}

// The block above and to the right of a partition (in 4x4 blocks), or above-left where that isn't available.
inline const NeighbourBlock& diagonal_block(const MbNeighbourhood& ctx, int x, int y, int w) {
  const int block = 4 * y + x, last = block + w - 1;
  const NeighbourBlock* c = nullptr;
  if (last == 3)
    c = &ctx.nb_topright;
  else if (y == 0 || kAboveRightCoded >> last & 1)
    c = &ctx.nb_top[last + 1];
  return c && c->available ? *c : ctx.nb_topleft[block];
}

// The neighbour that a 16x8 or 8x16 partition takes its vector from when the references agree.
MotionEntry directional(const MvNeighbours& n, int x, int y, bool wide) {
  if (wide) return y == 0 ? n.b : n.a;
  return x == 0 ? n.a : n.c;
}

// Motion of a macroblock of the other kind, frame or field, in the units of the current one.
[[gnu::noinline]] MotionEntry converted(const MbNeighbourhood& ctx, MotionEntry e) {
  if (ctx.field_mb) {
    e.mv.y /= 2;
    if (e.ref_idx > 0) e.ref_idx *= 2;
  } else {
    e.mv.y = static_cast<i16>(e.mv.y * 2);
    if (e.ref_idx > 0) e.ref_idx >>= 1;
  }
  return e;
}

template <bool Fine>
inline MotionEntry neighbour_motion(const MbNeighbourhood& ctx, const NeighbourBlock& block, int list) {
  if (!block.available) return {};
  const MbRecord& rec = *block.rec;
  MotionEntry e = rec.motion[4 * list + 2 * (block.block_y >> 1) + (block.block_x >> 1)];
  if (Fine && rec.fine) e.mv = rec.fine->mv[list][4 * block.block_y + block.block_x];
  const bool same_kind = !ctx.mbaff || !(rec.flags & kMbField) == !ctx.field_mb;
  return same_kind ? e : converted(ctx, e);
}

template <bool Fine>
inline MvNeighbours gather(const MbNeighbourhood& ctx, int list, const NeighbourBlock& a,
                           const NeighbourBlock& b, const NeighbourBlock& c) {
  MvNeighbours n;
  n.a = neighbour_motion<Fine>(ctx, a, list);
  if (a.available && !b.available && !c.available) {
    n.b = n.c = n.a;
  } else {
    n.b = neighbour_motion<Fine>(ctx, b, list);
    n.c = neighbour_motion<Fine>(ctx, c, list);
  }
  return n;
}

}  // namespace

MvNeighbours mv_neighbours(const MbNeighbourhood& ctx, int list, const NeighbourBlock& a,
                           const NeighbourBlock& b, const NeighbourBlock& c) {
  return gather<false>(ctx, list, a, b, c);
}

Mv select_mv_predictor(const MvNeighbours& n, int ref_idx) {
  const bool a = n.a.ref_idx == ref_idx, b = n.b.ref_idx == ref_idx, c = n.c.ref_idx == ref_idx;
  if (a + b + c != 1) return median(n);
  return a ? n.a.mv : b ? n.b.mv : n.c.mv;
}

Mv skip_vector(const MbNeighbourhood& ctx, const MvNeighbours& n) {
  auto is_still = [](const NeighbourBlock& block, const MotionEntry& e) {
    return !block.available || (e.ref_idx == 0 && e.mv == Mv{});
  };
  return is_still(ctx.nb_left[0], n.a) || is_still(ctx.nb_top[0], n.b) ? Mv{} : select_mv_predictor(n, 0);
}

MotionEntry spatial_direct_predictor(const MvNeighbours& n) {
  // Without its sign, the -1 of an unused list is above every index.
  const i32 ref_idx = static_cast<i32>(std::min<u32>(std::min<u32>(n.a.ref_idx, n.b.ref_idx), n.c.ref_idx));
  return ref_idx < 0 ? MotionEntry{} : MotionEntry{select_mv_predictor(n, ref_idx), ref_idx};
}

MvNeighbours partition_neighbours(const MbNeighbourhood& ctx, int list, int x, int y, int w) {
  return gather<true>(ctx, list, ctx.nb_left[4 * y + x], ctx.nb_top[4 * y + x], diagonal_block(ctx, x, y, w));
}

Mv predict_partition_vector(const MbNeighbourhood& ctx, int list, int ref_idx, int x, int y, int w, int h) {
  const MvNeighbours n = partition_neighbours(ctx, list, x, y, w);
  const bool half = w + h == 6;  // 16x8 or 8x16
  if (const MotionEntry e = directional(n, x, y, w == 4); half && e.ref_idx == ref_idx) return e.mv;
  return select_mv_predictor(n, ref_idx);
}

void predict_motion_vector(MbContext& ctx, int x, int y, int w, int h) {
  const int block = 8 * y + 2 * x;
  const NeighbourBlock& c = diagonal_block(ctx, 2 * x, 2 * y, 2 * w);
  for (int list = 0; list <= ctx.b_slice; ++list) {
    const MvNeighbours n = gather<false>(ctx, list, ctx.nb_left[block], ctx.nb_top[block], c);
    // The median, but for a reference that just one neighbour has, or the one in the partition's direction.
    Mv* const table = ctx.mvp_table[list];
    std::fill_n(table, ctx.num_ref_active[list], median(n));
    const auto follow = [table](MotionEntry e) {
      if (e.ref_idx >= 0) table[e.ref_idx] = e.mv;
    };
    const bool ab = n.a.ref_idx == n.b.ref_idx, ac = n.a.ref_idx == n.c.ref_idx,
               bc = n.b.ref_idx == n.c.ref_idx;
    if (!ab && !ac) follow(n.a);
    if (!ab && !bc) follow(n.b);
    if (!ac && !bc) follow(n.c);
    if (w + h == 3) follow(directional(n, x, y, w == 2));
  }
}

}  // namespace h264
