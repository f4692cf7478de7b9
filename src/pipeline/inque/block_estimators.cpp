/*
 * Estimates for the look-ahead what a macroblock costs with inter and with intra prediction. For
 * inter, search_mb_motion tries the neighbours' vectors, clamped to the window from search_window,
 * and BlockSearch walks on from the best unless that is good enough already; SearchTables::Init
 * must have filled the vector costs and patterns before. For intra, intra_only_mb_cost predicts
 * four 8 x 8 blocks from samples of the source itself, so it needs no reconstruction.
 * intra_only_mb_weights turns a run of intra costs into factors relative to their mean.
 */
#include "pipeline/inque/block_estimators.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cmath>
#include <cstdlib>

#include "analysis/mv_cost.h"
#include "analysis/prefetch.h"

namespace h264 {
namespace {

// The search of the look-ahead: one quantiser, and a SAD below 16 x 16 is as good as it gets.
constexpr int kQp = 25;
constexpr int kBitWeight = 205;  // of 256
constexpr int kGoodEnough = 256;
constexpr int kMoveLimit = 8;
constexpr int kMostPoints = 8;  // tried at once: the longest ring

Mv median(Mv a, Mv b, Mv c) {
  const auto middle = [](i16 x, i16 y, i16 z) {
    return std::max(std::min(x, y), std::min(std::max(x, y), z));
  };
  return {middle(a.x, b.x, c.x), middle(a.y, b.y, c.y)};
}

template <class Pel>
class BlockSearch {
 public:
  // The predictor only prices vectors here; the search starts from whatever Try is given. All
  // vectors are in whole samples.
  BlockSearch(const SearchTables& tables, const KernelTable<Pel>& kernels, const SearchWindow& window,
              Mv predictor, const Pel* mb, const Pel* zero, int stride)
      : tables_(tables),
        best_offer_(kernels.best_offer[search_shape(16, 16)]),
        window_(window),
        predictor_(predictor),
        mb_(mb),
        zero_(zero),
        stride_(stride) {}

  // False: one is good enough, no more are needed.
  bool Try(const Mv* vectors, int count) {
    // The threshold holds for this call alone. It is cleared afterwards so that the steps of
    // WalkPattern compare without it.
    score_.enough = kGoodEnough;
    MoveToBest(count, [&](int i) { return vectors[i]; });
    score_.enough = 0;
    return score_.best >= kGoodEnough;
  }

  // Repeats a ring of points around the best vector until none improves it, the window's edge is
  // near or kMoveLimit is reached, then refines once with the small pattern. The last entry of
  // each pattern is not tried. The points are not clamped, which is why the margin is tested
  // before each step.
  void WalkPattern() {
    const MvCostTables& p = tables_.patterns;
    const int ring = p.pattern_count - 1;
    int first = 0, last = ring - 1;
    for (int moves = 0; moves < kMoveLimit && window_.inside(vector_.x, vector_.y, 3); ++moves) {
      const int choice = Step(p.pattern, ring, first, last);
      if (choice < 0) break;
      // The points ahead of the last move.
      const int reach = choice % 2 == 0 ? 2 : 1;
      // May run past either end of the ring, which Step wraps. In a ring of 8, a move to point 0
      // leads to -2 to 2, that is 6, 7, 0, 1, 2; a move to point 7 leads to 6, 7, 0.
      first = choice - reach;
      last = choice + reach;
    }
    if (window_.inside(vector_.x, vector_.y, 2)) Step(p.small, p.small_count - 1, 0, p.small_count - 2);
  }

  Mv vector() const { return vector_; }
  // score_.best includes the price of the vector, which is taken off again here. Valid only once
  // Try has found a vector.
  int sad() const { return score_.best - VectorCost(vector_.x, vector_.y); }

 private:
  int VectorCost(int x, int y) const {
    return tables_.cost[x - predictor_.x] + tables_.cost[y - predictor_.y];
  }

  // Returns the number of the point that it moved to, or -1.
  template <class Point>
  int MoveToBest(int count, Point point) {
    SearchOffer offers[kMostPoints];
    for (int i = 0; i < count; ++i) {
      const Mv v = point(i);
      offers[i] = {v.y * stride_ + v.x, VectorCost(v.x, v.y)};
    }
    const int best = best_offer_(mb_, zero_, stride_, offers, count, score_);
    // Step's points are relative to vector_, so the winner is worked out from the old centre
    // before that is overwritten. score_ lives on between calls: a later point has to beat the
    // best so far.
    if (best >= 0) vector_ = point(best);
    return best;
  }

  // Moves to the best of the points first to last of the ring, or stays and returns -1.
  int Step(const SearchPoint* points, int ring, int first, int last) {
    const auto index = [=](int i) {
      return first + i + (first + i < 0 ? ring : first + i >= ring ? -ring : 0);
    };
    const int best = MoveToBest(last - first + 1, [&](int i) {
      const SearchPoint p = points[index(i)];
      return Mv{static_cast<i16>(vector_.x + p.x), static_cast<i16>(vector_.y + p.y)};
    });
    return best < 0 ? -1 : index(best);
  }

  const SearchTables& tables_;
  int (*const best_offer_)(const Pel*, const Pel*, int, const SearchOffer*, int, SearchScore&);
  const SearchWindow window_;
  const Mv predictor_;
  const Pel* const mb_;
  const Pel* const zero_;  // the reference at vector (0, 0)
  const int stride_;       // of the analysed grid
  Mv vector_;
  SearchScore score_ = {INT_MAX, 0, {}};
};

}  // namespace

bool SearchTables::Init(int mode, CExtAllacator allocator) {
  constexpr int kMaxDelta = MvCostTables::kMaxDelta;
  if (!costs.allocate(2 * kMaxDelta + 1, allocator)) return false;
  u8* centre = costs.data() + kMaxDelta;
  for (int d = 0; d <= kMaxDelta; ++d) {
    // The length of the signed Exp-Golomb code for d whole samples, written in quarters: 1 bit for
    // 0, 7 for 1, 9 for 2. After weighting, 0 costs nothing, as 205 >> 8 is 0. The table is
    // symmetric around centre, so negative differences index it directly.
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
  // With a border of 32 and a range of 64, column 0 may go left to 3 - 32 = -29. For fields
  // line_shift halves border and height.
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
  // Reads all three neighbours even at the picture's edge, so the caller has to set them there
  // too. The median of clamped vectors lies inside the window as well.
  const Mv predictor = median(left, above_left, above);
  const Pel* zero = reference + i64{16} * b.row * stride + 16 * b.column;
  prefetch_ahead<16>(zero + 2 * stride, stride, 16, b.column);  // the row above has searched the first two
  BlockSearch<Pel> search(tables, kernels, window, predictor, mb, zero, stride);

  Mv listed[5];
  int count = 0;
  const auto list = [&](Mv v) {
    v = window.clamp(v);
    const auto near = [v](Mv o) { return std::abs(v.x - o.x) <= 2 && std::abs(v.y - o.y) <= 2; };
    // Skips a vector within two samples of a listed one in both directions. After (6, 0), (8, -1)
    // is dropped and (9, 0) kept. The first is never dropped, so count is at least 1.
    if (std::none_of(listed, listed + count, near)) listed[count++] = v;
  };
  list(predictor);
  if (b.column > 0) list(left);
  if (b.row > 0) list(above);
  if (b.column > 0 && b.row > 0) list(above_left);
  list({});

  if (search.Try(listed, count)) search.WalkPattern();
  vector = search.vector();
  // A SAD of 900 gives 644, and anything up to 257 gives 1: the result is never 0.
  return std::max(search.sad() - kGoodEnough, 1);
}

template <class Pel>
int intra_only_mb_cost(const KernelTable<Pel>& kernels, int column, int row, const Pel* source, int stride,
                       int mid_value, const u16* weights) {
  // Neighbours left of and above the macroblock, and of its right and lower blocks.
  alignas(64) Pel left[32], top[32];
  // Entries 0 to 15 border the macroblock, or hold mid_value at the picture's edge. Entries 16 to
  // 31 are its own column 7 and row 7, the neighbours of the right and lower blocks.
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
      // A tie goes to the later mode, so DC, tried last, wins it. The winner keeps its buffer and
      // the next try gets the other one, which leaves the best prediction in buffers[free ^ 1].
      if (sad > best) return;
      best = sad;
      best_mode = mode;
      free ^= 1;
    };
    // Directional modes need real neighbours; only DC is tried against mid_value.
    if (bx || column) try_mode(kHorizontal);
    if (by || row) try_mode(kVertical);
    try_mode(kDc);
    // Besides the residual, a block pays 1 plus the distance from the mode before it: 1 for DC
    // after DC, 3 for vertical after DC.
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
      // With a mean of 800, a cost of 1600 weighs 2.0, while 200 is raised from 0.25 to 0.3 and
      // 2400 lowered from 3.0 to 2.8.
      weights[i] = mean ? std::clamp(double(costs[i].intra) / mean, 0.3, 2.8) : 1.0;
    }
    variance += sum / count;
  }
  const i64 spread = static_cast<i64>(std::sqrt(double(variance))) + 1;
  // Costs this even get equal weights: with a mean of 800, that takes a spread below 100.
  if (8 * spread < mean) std::fill_n(weights, count, 1.0);
}

// The template bodies stand here, so both sample types are instantiated for callers elsewhere to
// link with.
template int search_mb_motion(const SearchTables&, const KernelTable<u8>&, const PlaneGeometry&,
                              const SearchBlock&, const SearchWindow&, const SearchNeighbours&, const u8*,
                              const u8*, Mv&);
template int search_mb_motion(const SearchTables&, const KernelTable<u16>&, const PlaneGeometry&,
                              const SearchBlock&, const SearchWindow&, const SearchNeighbours&, const u16*,
                              const u16*, Mv&);
template int intra_only_mb_cost(const KernelTable<u8>&, int, int, const u8*, int, int, const u16*);
template int intra_only_mb_cost(const KernelTable<u16>&, int, int, const u16*, int, int, const u16*);

}  // namespace h264
