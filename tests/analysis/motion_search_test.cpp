/*
 * These tests check the vector price tables, the coarse search grid and the whole-sample search on
 * a small synthetic picture. The table tests compare prices and grid shapes with fixed numbers.
 * The search tests position a MotionFixture on a macroblock, predict its vector, collect start
 * points and only then search, because the search uses what both earlier steps left in the
 * context. sad_at recomputes a result's distortion from the samples, independently of the
 * encoder's kernels.
 */
#include "analysis/motion_search.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <set>

#include "analysis/motion_search_starts.h"
#include "analysis/motion_support.h"
#include "analysis/partition_search.h"

namespace h264 {
namespace {

TEST(MvCostTables, PriceVectorsByLengthQuantiserAndVariant) {
  const MotionFixture<u8> f({});
  const MvCostTables& t = f.coding.mv_cost;
  // One sample is four quarters: a code of 7 bits, weighted with 205, 192 and 154 / 256.
  EXPECT_EQ(t.cost[15][0][1], 5);
  // The delta index is signed, so the pointer stored for a variant must address the entry of delta
  // 0, not the start of its storage.
  EXPECT_EQ(t.cost[30][1][-1], 5 * 6);
  EXPECT_EQ(t.cost[30][2][1], 4 * 6);
  for (int qp = 0; qp < 52; ++qp) {
    EXPECT_EQ(t.cost[qp][0][0], 0);
    EXPECT_EQ(t.cost[qp][3][MvCostTables::kMaxDelta], 0);
    EXPECT_EQ(t.cost[qp][0][MvCostTables::kMaxDelta], t.cost[qp][0][-MvCostTables::kMaxDelta]);
  }
  EXPECT_EQ(t.cost[51][0][MvCostTables::kMaxDelta], 255);
}

TEST(MvCostTables, CoarseGridGrowsWithThePicture) {
  struct {
    int width, points, reach_x, reach_y;
  } cases[] = {{16, 3, 1, 0}, {352, 57, 21, 9}, {704, 43, 48, 24}, {1280, 43, 78, 39}, {1920, 57, 112, 48}};
  for (const auto& c : cases) {
    PlaneGeometry g;
    g.aligned_width = c.width;
    g.stride = c.width + 64;
    MvCostTables t;
    const CExtAllacator heap;
    ASSERT_EQ(init_me_tables(t, g, 8191, 0, heap), 0);
    // The set drops repeated points, so comparing its size with coarse_count shows that no
    // position is visited twice.
    std::set<std::pair<int, int>> points;
    int x = 0, y = 0;
    for (int i = 0; i < t.coarse_count; ++i) {
      points.insert({t.coarse[i].x, t.coarse[i].y});
      x = std::max<int>(x, t.coarse[i].x);
      y = std::max<int>(y, t.coarse[i].y);
    }
    EXPECT_EQ(t.coarse_count, c.points) << c.width;
    EXPECT_EQ(static_cast<int>(points.size()), c.points) << c.width;
    EXPECT_EQ(x, c.reach_x) << c.width;
    EXPECT_EQ(y, c.reach_y) << c.width;
    free_me_tables(t, heap);
    free_me_tables(t, heap);  // a context that was never filled, or freed before, is left alone
  }
}

TEST(MvCostTables, ReportsMissingMemory) {
  MvCostTables t;
  CExtAllacator none;
  none.alloc = [](size_t) -> void* { return nullptr; };
  EXPECT_EQ(init_me_tables(t, {}, 8191, 0, none), 2);
  free_me_tables(t, none);
}

// Takes mv in whole samples. The source macroblock is packed 16 to a row, so i = 35 is column 3 of
// row 2; sample() clamps positions that leave the reference.
int sad_at(MotionFixture<u8>& f, Mv mv) {
  const MbContext& c = f.ctx();
  int sum = 0;
  for (int i = 0; i < 256; ++i)
    sum += std::abs(f.ctx().mb_src[0][i] -
                    f.sample(*c.ref_list[0][0], 0, c.mb_x + i % 16 + mv.x, c.mb_y_field + i / 16 + mv.y));
  return sum;
}

// With every pattern the search ends inside the window, at a SAD that is really there, no worse than its
// starts, and mostly where the picture came from.
TEST(IntegerSearch, FindsTheDisplacement) {
  for (int pattern = 0; pattern < 5; ++pattern) {
    MotionFixture<u8> f({});
    select_search_pattern(f.coding.mv_cost, pattern, f.luma.stride);
    int found = 0;
    for (int mb = 0; mb < f.mb_count(); ++mb) {
      f.begin(mb);
      MbContext& ctx = f.ctx();
      predict_motion_vector(ctx, 0, 0, 2, 2);
      init_search_starts(ctx);
      search_partition(f.ctx(), 0, 0, 2, 2);
      const MotionEntry& best = ctx.search.best[0];
      ASSERT_EQ(best.ref_idx, 0);
      EXPECT_EQ(ctx.search.cost[0].distortion, sad_at(f, best.mv));
      EXPECT_LE(ctx.search.cost[0].distortion, sad_at(f, {}));
      const MvWindow& w = ctx.me.window;
      EXPECT_TRUE(best.mv.x >= w.min_x && best.mv.x <= w.max_x && best.mv.y >= w.min_y &&
                  best.mv.y <= w.max_y);
      // Vectors are in whole samples here. The source was moved by 5 or, in every other 8x8 block,
      // by 5 + 3 = 8, so x from 4 to 8 and y from -7 to -5 count as found.
      found += std::abs(best.mv.x - f.kShiftX - 1) <= 2 && std::abs(best.mv.y - f.kShiftY) <= 1;
    }
    EXPECT_GE(found, f.mb_count() / 2) << "pattern " << pattern;
  }
}

// A start good enough to stop at is taken as it is; vectors of later references are multiples of the first's.
TEST(IntegerSearch, StartsFromTheNeighbours) {
  MotionScene scene;
  scene.references[0] = 4;
  MotionFixture<u8> f(scene);
  // The vector is in quarter samples and is expected as whole samples cut towards zero: -9 / 4
  // gives -2 and 6 / 4 gives 1.
  for (MbRecord& r : f.records) r.mv16[0] = {-9, 6}, r.mv_cost = 500;
  f.records[7].mv_cost = 300;
  f.begin(14);
  MbContext& ctx = f.ctx();
  init_search_starts(ctx);
  for (int slot = 0; slot < 4; ++slot) ASSERT_EQ(ctx.search_start_count[0][slot], 2);
  EXPECT_EQ(ctx.search_best_cost, 300);
  EXPECT_TRUE(ctx.search_starts[0][0][1] == (Mv{-2, 1}));
  EXPECT_TRUE(ctx.search_starts[0][1][1] == (Mv{-2, 1}));
  EXPECT_TRUE(ctx.search_starts[0][2][1] == (Mv{-4, 2}));
  EXPECT_TRUE(ctx.search_starts[0][3][1] == (Mv{-6, 3}));

  // This has to follow init_search_starts, which brought the best cost down to 300.
  ctx.search_best_cost = ctx.me_lambda64[0] = 1 << 20;
  predict_motion_vector(ctx, 0, 0, 2, 2);
  search_partition(f.ctx(), 0, 0, 2, 2);
  EXPECT_TRUE(ctx.search.best[0].mv == Mv{});  // the predictor comes first
}

}  // namespace
}  // namespace h264
