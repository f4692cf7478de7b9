#include "analysis/motion_search_starts.h"

#include <algorithm>

namespace h264 {
namespace {

Mv clip(int x, int y, const MvWindow& w) {
  return {static_cast<i16>(std::clamp(x, w.min_x, w.max_x)),
          static_cast<i16>(std::clamp(y, w.min_y, w.max_y))};
}

// Offers a vector in quarter samples for the first reference, with the motion cost that came with it.
void add_search_start(MbContext& ctx, int list, int cost, Mv quarter) {
  Mv* starts = ctx.search_starts[list][0];
  int& count = ctx.search_start_count[list][0];
  if (count >= kMaxSearchStarts) return;
  ctx.search_best_cost = count <= 1 ? cost : std::min(ctx.search_best_cost, cost);
  const Mv mv = clip(quarter.x / 4, quarter.y / 4, ctx.me.window);
  if (std::find(starts, starts + count, mv) == starts + count) starts[count++] = mv;
}

// The vectors for further references of a list: the first one's again, then twice and three times as long.
// Every slot keeps its first entry, which belongs to the search.
void extend_search_starts(MbContext& ctx, int list, int references) {
  auto& starts = ctx.search_starts[list];
  int* count = ctx.search_start_count[list];
  const int slots = std::min(std::max(ctx.num_ref_active[0], ctx.num_ref_active[1]), kSearchSlots);
  for (int slot = 1; slot < slots; ++slot) {
    count[slot] = slot < references ? count[0] : 1;
    for (int i = 0; i < count[slot]; ++i) {
      const Mv before = slot == 1 ? Mv{} : starts[slot - 1][i];
      starts[slot][i] = clip(before.x + starts[0][i].x, before.y + starts[0][i].y, ctx.me.window);
    }
  }
}

void extend_all(MbContext& ctx) {
  extend_search_starts(ctx, 0, std::min(ctx.list_aux[0], ctx.num_ref_active[0]));
  if (!ctx.b_slice) return;
  const int future = std::min(ctx.list_aux[1], ctx.num_ref_active[1]);
  extend_search_starts(ctx, 1, future);
  // Behind its own pictures list 1 repeats those of list 0.
  for (int slot = future; slot < std::min(ctx.num_ref_active[1], kSearchSlots); ++slot) {
    const int from = slot - future;
    ctx.search_start_count[1][slot] = ctx.search_start_count[0][from];
    std::copy_n(ctx.search_starts[0][from], ctx.search_start_count[0][from], ctx.search_starts[1][slot]);
  }
}

}  // namespace

void init_search_starts(MbContext& ctx) {
  const NeighbourBlock* const neighbours[] = {&ctx.nb_left[0], &ctx.nb_top[0], &ctx.nb_topright,
                                              &ctx.nb_topleft[0]};
  for (int list = 0; list <= ctx.b_slice; ++list) {
    ctx.search_start_count[list][0] = 1;
    ctx.search_starts[list][0][0] = {};
    for (const NeighbourBlock* block : neighbours)
      if (block->available) add_search_start(ctx, list, block->rec->mv_cost, block->rec->mv16[list]);
  }
  extend_all(ctx);
}

void init_partition_search_starts(MbContext& ctx) {
  for (int list = 0; list <= ctx.b_slice; ++list) {
    int& count = ctx.search_start_count[list][0];
    count = std::min(count, 4);
    add_search_start(ctx, list, ctx.search_best_cost, ctx.cur_rec->mv16[list]);
  }
  extend_all(ctx);
}

}  // namespace h264
