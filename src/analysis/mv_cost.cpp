#include "analysis/mv_cost.h"

#include <algorithm>

namespace h264 {
namespace {

constexpr int kLambdaSteps = 10;
constexpr int kLambda[kLambdaSteps] = {1, 2, 3, 4, 6, 8, 12, 17, 25, 35};  // sqrt(2.5 x 2^i), rounded

int lambda_step(int qp) { return std::max(qp - 12, 0) / 4; }

// Weights of a bit in 1/256. The better the motion found so far, the more a vector's length counts; with
// the last one every vector is free.
constexpr int kVariants = 4;
constexpr int kVariantWeight[kVariants] = {205, 192, 154, 0};

constexpr int kRowSize = 2 * MvCostTables::kMaxDelta + 1;

// Each list walks once round its centre, which ends it: the search steps to neighbouring indices.
constexpr SearchPoint kDiamond[] = {{0, 2},  {-1, 1}, {-2, 0}, {-1, -1}, {0, -2},
                                    {1, -1}, {2, 0},  {1, 1},  {0, 0}};
constexpr SearchPoint kHexagon[4][7] = {
    {{-1, 2}, {-2, 0}, {-1, -2}, {1, -2}, {2, 0}, {1, 2}, {0, 0}},
    {{-1, 1}, {-2, 0}, {-1, -1}, {1, -1}, {2, 0}, {1, 1}, {0, 0}},
    {{0, 2}, {-2, 1}, {-2, -1}, {0, -2}, {2, -1}, {2, 1}, {0, 0}},
    {{0, 2}, {-1, 1}, {-1, -1}, {0, -2}, {1, -1}, {1, 1}, {0, 0}},
};
constexpr SearchPoint kSmallDiamond[] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}, {0, 0}};

void fill_cost_row(u8* centre, int weight, int lambda) {
  for (int d = 0; d <= MvCostTables::kMaxDelta; ++d) {
    const int cost = (se_bits(4 * d) * weight >> 8) * lambda;  // 4d: the difference in quarter samples
    centre[d] = centre[-d] = static_cast<u8>(std::min(cost, 255));
  }
}

// A lattice round the zero vector, twice as wide as tall.
void build_coarse_grid(MvCostTables& t, int width, int max_component) {
  const int mbs = std::max(width >> 4, 1);
  int step = std::max((2 * mbs + 1) / 12, 1);
  int radius = std::min(mbs / step, 7);
  if (width >= 704 && width <= 720) step = 8, radius = 6;
  if (width == 1920) step = 16, radius = 7;

  t.coarse_count = 0;
  const auto add = [&t](int x, int y) {
    t.coarse[t.coarse_count++] = {static_cast<i16>(x), static_cast<i16>(y)};
  };
  for (int j = 0; j <= radius / 2; ++j)
    for (int i = 0; i <= radius - 2 * j; ++i) {
      const int x = step * i, y = step * j;
      if (x > max_component || y > max_component) continue;
      add(-x, -y);
      if (i) add(x, -y);
      if (j) add(-x, y);
      if (i && j) add(x, y);
    }
}

}  // namespace

int motion_lambda(int qp) { return kLambda[lambda_step(qp)]; }

int init_me_tables(MvCostTables& t, const PlaneGeometry& luma, int max_component, int pattern,
                   CExtAllacator allocator) {
  // Quantisers of one lambda share their rows, in one block that starts with the row of QP 0.
  u8* block = static_cast<u8*>(aligned_alloc64(size_t{kRowSize} * kLambdaSteps * kVariants, allocator.alloc));
  if (!block) return 2;
  for (int i = 0; i < kLambdaSteps; ++i)
    for (int v = 0; v < kVariants; ++v) {
      u8* centre = block + (i * kVariants + v) * kRowSize + MvCostTables::kMaxDelta;
      fill_cost_row(centre, kVariantWeight[v], kLambda[i]);
      for (int qp = 0; qp < 52; ++qp)
        if (lambda_step(qp) == i) t.cost[qp][v] = centre;
    }
  select_search_pattern(t, pattern, luma.stride);
  build_coarse_grid(t, luma.aligned_width, max_component);
  return 0;
}

void free_me_tables(MvCostTables& t, CExtAllacator allocator) {
  if (t.cost[0][0]) aligned_free64(const_cast<u8*>(t.cost[0][0]) - MvCostTables::kMaxDelta, allocator.free);
  for (auto& row : t.cost) std::fill(std::begin(row), std::end(row), nullptr);
}

void select_search_pattern(MvCostTables& t, int pattern, int stride) {
  t.pattern_index = pattern;
  t.pattern = pattern == 0 ? kDiamond : kHexagon[pattern - 1];
  t.pattern_count = pattern == 0 ? 9 : 7;
  t.small = kSmallDiamond;
  t.small_count = 5;
  for (int field = 0; field < 2; ++field) {
    const int row = stride << field;
    for (int i = 0; i < t.pattern_count; ++i)
      t.pattern_offset[field][i] = t.pattern[i].y * row + t.pattern[i].x;
    for (int i = 0; i < t.small_count; ++i) t.small_offset[field][i] = t.small[i].y * row + t.small[i].x;
  }
}

}  // namespace h264
