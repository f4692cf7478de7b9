#include "pipeline/inque/block_estimators.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cmath>
#include <cstdlib>

#include "analysis/mv_cost.h"

namespace h264 {
namespace {

// The search of the look-ahead: one quantiser, and a SAD below 16 x 16 is as good as it gets.
constexpr int kQp = 25;
constexpr int kBitWeight = 205;  // of 256
constexpr int kGoodEnough = 256;
constexpr int kMoveLimit = 8;

Mv median(Mv a, Mv b, Mv c) {
  const auto middle = [](i16 x, i16 y, i16 z) {
    return std::max(std::min(x, y), std::min(std::max(x, y), z));
  };
  return {middle(a.x, b.x, c.x), middle(a.y, b.y, c.y)};
}

template <class Pel>
class BlockSearch {
 public:
  BlockSearch(const SearchTables& tables, const KernelTable<Pel>& kernels, const SearchWindow& window,
              Mv predictor, const Pel* mb, const Pel* zero, int stride)
      : tables_(tables),
        sad_(kernels.sad_s16[3]),
        window_(window),
        predictor_(predictor),
        mb_(mb),
        zero_(zero),
        stride_(stride) {}

  // False: good enough, no more are needed.
  bool Try(Mv v) {
    const int cost = Cost(v.x, v.y);
    if (cost >= best_) return true;
    best_ = cost;
    x_ = v.x;
    y_ = v.y;
    return best_ >= kGoodEnough;
  }

  void WalkPattern() {
    const MvCostTables& p = tables_.patterns;
    const int ring = p.pattern_count - 1;
    int first = 0, last = ring - 1;
    for (int moves = 0; moves < kMoveLimit && window_.inside(x_, y_, 3); ++moves) {
      const int choice = Step(p.pattern, ring, first, last);
      if (choice < 0) break;
      // The points ahead of the last move.
      const int reach = choice % 2 == 0 ? 2 : 1;
      first = choice - reach;
      last = choice + reach;
    }
    if (window_.inside(x_, y_, 2)) Step(p.small, p.small_count - 1, 0, p.small_count - 2);
  }

  Mv vector() const { return {static_cast<i16>(x_), static_cast<i16>(y_)}; }
  int sad() const { return best_ - VectorCost(x_, y_); }

 private:
  int VectorCost(int x, int y) const {
    return tables_.cost[x - predictor_.x] + tables_.cost[y - predictor_.y];
  }

  int Cost(int x, int y) const {
    u16 parts[4];
    return static_cast<int>(sad_(mb_, zero_ + i64{y} * stride_ + x, stride_, parts)) + VectorCost(x, y);
  }

  // Moves to the best of the points first to last of the ring, or stays and returns -1.
  int Step(const SearchPoint* points, int ring, int first, int last) {
    const int x = x_, y = y_;
    int choice = -1;
    for (int k = first; k <= last; ++k) {
      const int j = (k + ring) % ring;
      const int cost = Cost(x + points[j].x, y + points[j].y);
      if (cost >= best_) continue;
      best_ = cost;
      choice = j;
      x_ = x + points[j].x;
      y_ = y + points[j].y;
    }
    return choice;
  }

  const SearchTables& tables_;
  u32 (*const sad_)(const Pel*, const Pel*, int, u16*);
  const SearchWindow window_;
  const Mv predictor_;
  const Pel* const mb_;
  const Pel* const zero_;  // the reference at vector (0, 0)
  const int stride_;       // of the analysed grid
  int x_ = 0, y_ = 0;
  int best_ = INT_MAX;
};

}  // namespace

bool SearchTables::Init(int mode, CExtAllacator allocator) {
  constexpr int kMaxDelta = MvCostTables::kMaxDelta;
  if (!costs.allocate(2 * kMaxDelta + 1, allocator)) return false;
  u8* centre = costs.data() + kMaxDelta;
  for (int d = 0; d <= kMaxDelta; ++d) {
    const int bits = 2 * std::bit_width(static_cast<unsigned>(4 * d)) + 1;
    centre[d] = centre[-d] = static_cast<u8>(std::min((bits * kBitWeight >> 8) * motion_lambda(kQp), 255));
  }
  cost = centre;
  select_search_pattern(patterns, std::clamp(mode, 0, 4), 0);
  return true;
}

Mv SearchWindow::clamp(Mv v) const {
  return {static_cast<i16>(std::clamp<int>(v.x, min_x, max_x)),
          static_cast<i16>(std::clamp<int>(v.y, min_y, max_y))};
}

SearchWindow search_window(const PlaneGeometry& luma, int range, const SearchBlock& b) {
  // The block stays three samples inside the padded plane, as far out to the sides as above and below.
  const int border = luma.padding >> b.line_shift, height = luma.aligned_height >> b.line_shift;
  const int x = 16 * b.column, y = 16 * b.row;
  return {std::max(3 - border - x, -range), std::min(luma.aligned_width - 16 - x + border - 3, range),
          std::max(3 - border - y, -range), std::min(height - 16 - y + border - 3, range)};
}

template <class Pel>
int search_mb_motion(const SearchTables& tables, const KernelTable<Pel>& kernels, const PlaneGeometry& luma,
                     const SearchBlock& b, const SearchWindow& window, const SearchNeighbours& n,
                     const Pel* mb, const Pel* reference, Mv& vector) {
  const int stride = luma.stride << b.line_shift;
  const Mv left = window.clamp(n.left), above = window.clamp(n.above),
           above_left = window.clamp(n.above_left);
  const Mv predictor = median(left, above_left, above);
  BlockSearch<Pel> search(tables, kernels, window, predictor, mb,
                          reference + i64{16} * b.row * stride + 16 * b.column, stride);

  Mv listed[5];
  int count = 0;
  const auto list = [&](Mv v) {
    v = window.clamp(v);
    const auto near = [v](Mv o) { return std::abs(v.x - o.x) <= 2 && std::abs(v.y - o.y) <= 2; };
    if (std::none_of(listed, listed + count, near)) listed[count++] = v;
  };
  list(predictor);
  if (b.column > 0) list(left);
  if (b.row > 0) list(above);
  if (b.column > 0 && b.row > 0) list(above_left);
  list({});

  bool more = true;
  for (int i = 0; i < count && more; ++i) more = search.Try(listed[i]);
  if (more) search.WalkPattern();
  vector = search.vector();
  return std::max(search.sad() - kGoodEnough, 1);
}

template <class Pel>
int intra_only_mb_cost(const KernelTable<Pel>& kernels, int column, int row, const Pel* source, int stride,
                       int mid_value, const u16* weights) {
  // Neighbours left of and above the macroblock, and of its right and lower blocks.
  alignas(64) Pel left[32], top[32];
  for (int i = 0; i < 16; ++i) {
    left[i] = column ? source[i64{i} * stride - 1] : static_cast<Pel>(mid_value);
    left[16 + i] = source[i64{i} * stride + 7];
    top[i] = row ? source[i - i64{stride}] : static_cast<Pel>(mid_value);
    top[16 + i] = source[i64{7} * stride + i];
  }

  enum { kVertical, kHorizontal, kDc };
  int cost = 0, previous_mode = kDc;
  for (int block = 0; block < 4; ++block) {
    const int bx = block & 1, by = block >> 1;
    const Pel* at = source + i64{8} * by * stride + 8 * bx;
    alignas(64) Pel buffers[2][64];
    int best = INT_MAX, best_mode = kDc, free = 0;
    const auto try_mode = [&](int mode) {
      kernels.pred_i8x8[mode](buffers[free], top + 16 * by + 8 * bx, left + 16 * bx + 8 * by);
      const int sad = static_cast<int>(kernels.sad.h[1](at, buffers[free], stride, 8, 8));
      if (sad > best) return;
      best = sad;
      best_mode = mode;
      free ^= 1;
    };
    if (bx || column) try_mode(kHorizontal);
    if (by || row) try_mode(kVertical);
    try_mode(kDc);
    cost += kernels.residual_8x8_cost(at, buffers[free ^ 1], stride, 8, weights) + 1 +
            std::abs(best_mode - previous_mode);
    previous_mode = best_mode;
  }
  return cost;
}

void intra_only_mb_weights(const MbAnalysisCost* costs, int count, int mean, double* weights) {
  // The spread is summed in groups of 16, each divided on its own.
  i64 variance = 0;
  for (int first = 0; first < count; first += 16) {
    i64 sum = 0;
    for (int i = first; i < std::min(first + 16, count); ++i) {
      const i64 difference = costs[i].intra - mean;
      sum += difference * difference;
      weights[i] = mean ? std::clamp(double(costs[i].intra) / mean, 0.3, 2.8) : 1.0;
    }
    variance += sum / count;
  }
  const i64 spread = static_cast<i64>(std::sqrt(double(variance))) + 1;
  if (8 * spread < mean) std::fill_n(weights, count, 1.0);
}

template int search_mb_motion(const SearchTables&, const KernelTable<u8>&, const PlaneGeometry&,
                              const SearchBlock&, const SearchWindow&, const SearchNeighbours&, const u8*,
                              const u8*, Mv&);
template int search_mb_motion(const SearchTables&, const KernelTable<u16>&, const PlaneGeometry&,
                              const SearchBlock&, const SearchWindow&, const SearchNeighbours&, const u16*,
                              const u16*, Mv&);
template int intra_only_mb_cost(const KernelTable<u8>&, int, int, const u8*, int, int, const u16*);
template int intra_only_mb_cost(const KernelTable<u16>&, int, int, const u16*, int, int, const u16*);

}  // namespace h264
