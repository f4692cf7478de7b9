#include "analysis/motion_search.h"

#include <algorithm>

#include "analysis/analysis.h"

namespace h264 {
namespace {

constexpr int kMoveLimit = 8;  // moves of a pattern, so that a wandering search ends
constexpr int kLongestRing = 8;

// One search. Every comparison keeps the earlier point on a tie.
template <class Pel>
class IntegerSearch {
 public:
  IntegerSearch(MotionSearchContext& me, const KernelTable<Pel>& kernels, const Pel* cur,
                const Pel* reference)
      : me_(me),
        tables_(*me.tables),
        best_offer_(kernels.best_offer[me.sad_index]),
        cur_(cur),
        stride_(me.geom->stride << me.field_shift),
        block_(reference + static_cast<ptrdiff_t>(me.block_y) * stride_ + me.block_x),
        cost_x_(me.cost_row - me.predictor.x),
        cost_y_(me.cost_row - me.predictor.y) {
    me.score.best = kMaxCost;
    me.score.enough = me.stop_threshold;
  }

  int run(Mv& vector) {
    me_.candidates[0] = me_.predictor;
    const bool done = try_candidates() ||
                      (is_16x16() && me_.coarse && 2 * me_.stop_threshold < me_.score.best && try_coarse());
    if (!done) {
      me_.score.enough = 0;  // a pattern is walked to its end
      // Where the candidates agree, the minimum is near. A block at the left or top edge has too few to tell.
      const bool agree = cost_sum_ < me_.cost_row[10] * me_.candidate_count;
      if (agree && me_.block_x > 1 && me_.block_y > 1)
        descend();
      else
        walk_pattern();
    }
    vector = {static_cast<i16>(x_), static_cast<i16>(y_)};
    return me_.score.best - vector_cost(x_, y_);
  }

 private:
  bool is_16x16() const { return me_.block_w + me_.block_h == 32; }

  int vector_cost(int x, int y) const { return cost_x_[x] + cost_y_[y]; }

  // Points to be tried in one go.
  struct Points {
    static constexpr int kMost = std::extent_v<decltype(MvCostTables::coarse)>;
    SearchOffer offers[kMost];
    struct {
      int x, y;
    } vectors[kMost];
    int count = 0;
  };

  void add(Points& points, int x, int y) {
    const int rate = vector_cost(x, y);
    cost_sum_ += rate;
    points.offers[points.count] = {y * stride_ + x, rate};
    points.vectors[points.count++] = {x, y};
  }

  // True when a point is good enough to end the search.
  bool try_points(const Points& points) {
    const int i = best_offer_(cur_, block_, stride_, points.offers, points.count, me_.score);
    if (i < 0) return false;
    x_ = points.vectors[i].x;
    y_ = points.vectors[i].y;
    return me_.score.best < me_.stop_threshold;
  }

  bool try_candidates() {
    Points points;
    for (int i = 0; i < me_.candidate_count; ++i) {
      const Mv mv = me_.candidates[i];
      if (i == 0 || mv != me_.predictor) add(points, mv.x, mv.y);  // else it was the first one
    }
    return try_points(points);
  }

  bool try_coarse() {
    const MvWindow w = me_.window;
    Points points;
    for (int i = 0; i < tables_.coarse_count; ++i) {
      const SearchPoint p = tables_.coarse[i];
      if (p.x > w.min_x && p.x < w.max_x && p.y > w.min_y && p.y < w.max_y) add(points, p.x, p.y);
    }
    return try_points(points);
  }

  bool inside(int margin) const {
    const MvWindow& w = me_.window;
    return x_ >= w.min_x + margin && x_ <= w.max_x - margin && y_ >= w.min_y + margin &&
           y_ <= w.max_y - margin;
  }

  // Moves to the best of the ring's points first..last (indices wrap) and returns its index, or stays and
  // returns the centre's, which is `ring`.
  int step(const SearchPoint* points, const i32* offsets, int ring, int first, int last) {
    const u8 *const cost_x = cost_x_ + x_, *const cost_y = cost_y_ + y_;
    const int count = last - first + 1;
    SearchOffer offers[kLongestRing];
    int tried[1 + kLongestRing];
    tried[0] = ring;
    for (int n = 0, j = first < 0 ? first + ring : first; n < count; ++n, j = j + 1 == ring ? 0 : j + 1) {
      offers[n] = {offsets[j], cost_x[points[j].x] + cost_y[points[j].y]};
      tried[1 + n] = j;
    }
    const int choice =
        tried[1 + best_offer_(cur_, block_ + y_ * stride_ + x_, stride_, offers, count, me_.score)];
    x_ += points[choice].x;
    y_ += points[choice].y;
    return choice;
  }

  int step_small(int first, int last) {
    return step(tables_.small, tables_.small_offset[me_.field_shift], 4, first, last);
  }

  void walk_pattern() {
    const int ring = tables_.pattern_count - 1;
    int first = 0, last = ring - 1;
    for (int moves = 0; moves < kMoveLimit && inside(3); ++moves) {
      const int choice = step(tables_.pattern, tables_.pattern_offset[me_.field_shift], ring, first, last);
      if (choice == ring) break;
      // The points ahead; an axis point of the diamond has five of them.
      const int reach = tables_.pattern_index == 0 && choice % 2 == 0 ? 2 : 1;
      first = choice - reach;
      last = choice + reach;
    }
    if (inside(2)) step_small(0, 3);
  }

  void descend() {
    int first = 0, last = 3;
    for (int moves = 0; moves < kMoveLimit && inside(2); ++moves) {
      const int choice = step_small(first, last);
      if (choice == 4) break;
      first = choice - 1;
      last = choice + 1;
    }
  }

  MotionSearchContext& me_;
  const MvCostTables& tables_;
  int (*const best_offer_)(const Pel*, const Pel*, int, const SearchOffer*, int, SearchScore&);
  const Pel* const cur_;
  const int stride_;
  const Pel* const block_;                  // the reference at vector (0, 0)
  const u8 *const cost_x_, *const cost_y_;  // by component

  int x_ = 0, y_ = 0;  // where me_.score.best was found
  int cost_sum_ = 0;   // vector costs of all points tried before the refinement
};

}  // namespace

void init_motion_search(MotionSearchContext& me, const MvCostTables& tables) {
  me = {};
  me.tables = &tables;
}

void set_motion_search_qp(MotionSearchContext& me, int qp, int field_shift) {
  me.qp = qp;
  me.field_shift = field_shift;
}

void set_search_block(MotionSearchContext& me, int x, int y, int width, int height, i64 scale) {
  me.block_x = x;
  me.block_y = y;
  me.block_w = width;
  me.block_h = height;
  me.sad_index = search_shape(width, height);
  if (me.sad_index == 3) std::fill(std::begin(me.score.minima), std::end(me.score.minima), u16{0xffff});
  me.cost_row = me.tables->cost[me.qp][std::clamp<i64>(scale >> 10, 0, 3)];
}

template <class Pel>
int search_integer_mv(MotionSearchContext& me, const KernelTable<Pel>& kernels, const Pel* cur,
                      const Pel* reference, Mv& vector) {
  return IntegerSearch<Pel>(me, kernels, cur, reference).run(vector);
}

template int search_integer_mv(MotionSearchContext&, const KernelTable<u8>&, const u8*, const u8*, Mv&);
template int search_integer_mv(MotionSearchContext&, const KernelTable<u16>&, const u16*, const u16*, Mv&);

}  // namespace h264
