// The edge filters with one line in each of eight lanes, for both sample widths. Every decision is a mask,
// and samples that stay as they are may be written again with their old value.
#include "deblock/edge_filter.h"
#include "simd/transpose.h"

namespace h264 {
namespace {

// Clamps `a` to the range from -size to size. A size of -1, which marks strength 0, gives 1 and
// not 0, so callers must mask such lanes out.
I16x8 limit(I16x8 a, I16x8 size) { return larger(smaller(a, size), I16x8::splat(0) - size); }

// Samples p3, p2, p1, p0, q0, q1, q2, q3 of eight lines.
struct Window {
  I16x8 s[8];
  I16x8* p() { return s + 3; }  // counts down
  I16x8* q() { return s + 4; }
};

// Moves eight lines between the picture and a Window. Beside a horizontal edge each row is already
// a vector; at a vertical edge the samples are transposed on the way in and out.
template <class Pel>
struct Lines {
  Pel* q0;
  ptrdiff_t across, along;

  bool vertical() const { return across == 1; }

  // `reach` samples on each side of the edge.
  template <int Reach>
  void load(Window& w) const {
    if (!vertical()) {
      for (int i = 4 - Reach; i < 4 + Reach; ++i) w.s[i] = I16x8::load(q0 + (i - 4) * across);
    } else if (Reach > 2) {
      for (int i = 0; i < 8; ++i) w.s[i] = I16x8::load(q0 - 4 + i * along);
      transpose8x8(w.s);
    } else {
      load_columns(w.s + 2);
    }
  }

  // At a vertical edge a reach of 1 still rewrites p1 and q1, and a reach of 3 still rewrites p3
  // and q3, so the window must have been loaded that far.
  template <int Reach>
  void store(const Window& w) const {
    if (!vertical()) {
      for (int i = 4 - Reach; i < 4 + Reach; ++i) w.s[i].store(q0 + (i - 4) * across);
    } else if (Reach > 2) {
      Window rows = w;
      transpose8x8(rows.s);
      for (int i = 0; i < 8; ++i) rows.s[i].store(q0 - 4 + i * along);
    } else {
      store_columns(w.s + 2);
    }
  }

 private:
  Pel* row(int i) const { return q0 - 2 + i * along; }

  // p1, p0, q0 and q1 of a vertical edge.
  void load_columns(I16x8* column) const {
    I16x8 pairs[4];  // rows i and i + 4
    for (int i = 0; i < 4; ++i) pairs[i] = I16x8::load(row(i), row(i + 4));
    // Even rows are interleaved, then odd ones. The next round makes p_low of p1 from rows 0 to 3,
    // followed by p0 of the same rows; the 64-bit step appends rows 4 to 7.
    const I16x8 even_low = interleave_low(pairs[0], pairs[2]);
    const I16x8 even_high = interleave_high(pairs[0], pairs[2]);
    const I16x8 odd_low = interleave_low(pairs[1], pairs[3]);
    const I16x8 odd_high = interleave_high(pairs[1], pairs[3]);
    const I16x8 p_low = interleave_low(even_low, odd_low), p_high = interleave_low(even_high, odd_high);
    const I16x8 q_low = interleave_high(even_low, odd_low), q_high = interleave_high(even_high, odd_high);
    column[0] = interleave_low64(p_low, p_high);
    column[1] = interleave_high64(p_low, p_high);
    column[2] = interleave_low64(q_low, q_high);
    column[3] = interleave_high64(q_low, q_high);
  }

  void store_columns(const I16x8* column) const {
    const I16x8 p_low = interleave_low(column[0], column[1]);
    const I16x8 p_high = interleave_high(column[0], column[1]);
    const I16x8 q_low = interleave_low(column[2], column[3]);
    const I16x8 q_high = interleave_high(column[2], column[3]);
    // Joins p1 and p0 with q0 and q1 of the same line, two lines to a vector.
    interleave_low32(p_low, q_low).store(row(0), row(1));
    interleave_high32(p_low, q_low).store(row(2), row(3));
    interleave_low32(p_high, q_high).store(row(4), row(5));
    interleave_high32(p_high, q_high).store(row(6), row(7));
  }
};

struct LaneThresholds {
  I16x8 alpha, beta, maximum;  // the greatest sample value

  LaneThresholds(const EdgeThresholds& t, int bit_depth)
      : alpha(I16x8::splat(t.alpha)),
        beta(I16x8::splat(t.beta)),
        maximum(I16x8::splat((1 << bit_depth) - 1)) {}

  I16x8 are_close(I16x8 a, I16x8 b) const { return magnitude(a - b) < beta; }
  // Lanes where the step over the edge and those beside it are small enough to filter. The
  // comparisons are strict, so an alpha of 0 selects no lane.
  I16x8 artefacts(const Window& w) const {
    const I16x8 *p = w.s + 3, *q = w.s + 4;
    return (magnitude(p[0] - q[0]) < alpha) & are_close(p[-1], p[0]) & are_close(q[1], q[0]);
  }
};

// tC0 of every line; -1 where the strength is 0. Each of the four covers two lines, or four from `first` on.
I16x8 lane_tc0(const u8 strength[4], const EdgeThresholds& t, int lines, int first) {
  // Filled from strength[3] down so that strength[0] ends in the lowest lane. For tC0 values a, b,
  // c, d, `twice` is a a b b c c d d; with four lines each, `first` 0 gives a a a a b b b b and 8
  // gives c c c c d d d d.
  u64 word = 0;
  for (int i = 3; i >= 0; --i) word = word << 16 | static_cast<u16>(t.tc0[strength[i]]);
  const I16x8 four = I16x8::from_word(word);
  const I16x8 twice = interleave_low(four, four);
  if (lines == 2) return twice;
  return first == 0 ? interleave_low32(twice, twice) : interleave_high32(twice, twice);
}

// p0 gains what q0 loses. With p1 = p0 = 60, q0 = q1 = 70 and tc = 3 the step is (40 - 10 + 4) >>
// 3 = 4, limited to 3, which gives 63 and 67.
void move_first_samples(Window& w, I16x8 tc, I16x8 mask, I16x8 maximum) {
  I16x8 *p = w.p(), *q = w.q();
  const I16x8 step = ((q[0] - p[0]) << 2) + (p[-1] - q[1]) + I16x8::splat(4);
  const I16x8 delta = limit(step >> 3, tc) & mask;
  p[0] = smaller(larger(p[0] + delta, I16x8::splat(0)), maximum);
  q[0] = smaller(larger(q[0] - delta, I16x8::splat(0)), maximum);
}

// What the second sample of one side moves by; `x` leads away from the edge.
I16x8 second_sample_step(I16x8 x1, I16x8 x2, I16x8 middle, I16x8 tc0) {
  // The caller needs no clamp to the sample range: without its limit the step would lead to the
  // mean of x2 and `middle`, which is in range.
  return limit((x2 + middle - x1 - x1) >> 1, tc0);
}

template <class Pel>
void normal_luma_lines(const Lines<Pel>& lines, I16x8 tc0, const LaneThresholds& t) {
  Window w;
  lines.template load<3>(w);
  // Lanes of strength 0 hold -1 and drop out. A tC0 of 0 stays in, as flat sides can still raise
  // the limit.
  const I16x8 mask = t.artefacts(w) & (I16x8::splat(-1) < tc0);
  if (is_empty(mask)) return;
  I16x8 *p = w.p(), *q = w.q();
  const I16x8 p_flat = t.are_close(p[-2], p[0]) & mask, q_flat = t.are_close(q[2], q[0]) & mask;
  const I16x8 middle = rounded_average(p[0], q[0]);
  const I16x8 p_step = second_sample_step(p[-1], p[-2], middle, tc0) & p_flat;
  const I16x8 q_step = second_sample_step(q[1], q[2], middle, tc0) & q_flat;
  // A true mask lane is -1, so each subtraction raises the limit by 1 for a flat side. `middle`
  // and the flat masks must be taken before this call overwrites p0 and q0.
  move_first_samples(w, tc0 - p_flat - q_flat, mask, t.maximum);
  p[-1] = p[-1] + p_step;
  q[1] = q[1] + q_step;
  lines.template store<2>(w);
}

// One side of a strong edge; `s` leads away from the edge, `other` is the other side.
void smooth_side(I16x8* x, int s, I16x8 other0, I16x8 other1, I16x8 mask, I16x8 flat) {
  // `flat` must lie within `mask`, since x1 and x2 are chosen by it alone. The weights add up to 8
  // at most, so at 10 bits no sum passes 8 * 1023 + 4 = 8188, which fits a 16-bit lane.
  const I16x8 x0 = x[0], x1 = x[s], x2 = x[2 * s], x3 = x[3 * s];
  const I16x8 two = I16x8::splat(2), four = I16x8::splat(4);
  const I16x8 sum = x1 + x0 + other0;
  const I16x8 sharp = (x1 + x1 + x0 + other1 + two) >> 2;
  const I16x8 smooth = (x2 + sum + sum + other1 + four) >> 3;
  x[0] = choose(mask, choose(flat, smooth, sharp), x0);
  x[s] = choose(flat, (x2 + sum + two) >> 2, x1);
  x[2 * s] = choose(flat, (x3 + x3 + x2 + x2 + x2 + sum + four) >> 3, x2);
}

template <class Pel>
void strong_luma_lines(const Lines<Pel>& lines, const LaneThresholds& t) {
  Window w;
  lines.template load<4>(w);
  const I16x8 mask = t.artefacts(w);
  if (is_empty(mask)) return;
  // Copied before the first smooth_side overwrites the p side, because the q side needs the old p0
  // and p1.
  const I16x8 p0 = w.p()[0], p1 = w.p()[-1], q0 = w.q()[0], q1 = w.q()[1];
  // The long filter asks for a smaller step than alpha does: for an alpha of 40, below 12.
  const I16x8 small = (magnitude(p0 - q0) < (t.alpha >> 2) + I16x8::splat(2)) & mask;
  const I16x8 p_flat = t.are_close(w.p()[-2], p0) & small, q_flat = t.are_close(w.q()[2], q0) & small;
  smooth_side(w.p(), -1, q0, q1, mask, p_flat);
  smooth_side(w.q(), 1, p0, p1, mask, q_flat);
  lines.template store<3>(w);
}

template <class Pel>
void normal_chroma_lines(const Lines<Pel>& lines, I16x8 tc0, const LaneThresholds& t) {
  Window w;
  lines.template load<2>(w);
  const I16x8 mask = t.artefacts(w) & (I16x8::splat(-1) < tc0);
  if (is_empty(mask)) return;
  move_first_samples(w, tc0 + I16x8::splat(1), mask, t.maximum);
  lines.template store<1>(w);
}

template <class Pel>
void strong_chroma_lines(const Lines<Pel>& lines, const LaneThresholds& t) {
  Window w;
  lines.template load<2>(w);
  const I16x8 mask = t.artefacts(w);
  if (is_empty(mask)) return;
  const I16x8 p0 = w.p()[0], p1 = w.p()[-1], q0 = w.q()[0], q1 = w.q()[1], two = I16x8::splat(2);
  // With p1 = 60, p0 = 62, q0 = 70 and q1 = 72 the pair becomes 64 and 69.
  w.p()[0] = choose(mask, (p1 + p1 + p0 + q1 + two) >> 2, p0);
  w.q()[0] = choose(mask, (q1 + q1 + q0 + p1 + two) >> 2, q0);
  lines.template store<1>(w);
}

template <class Pel>
void luma_edge(Pel* q0, ptrdiff_t across, ptrdiff_t along, const u8 strength[4], const EdgeThresholds& t,
               int bit_depth) {
  const LaneThresholds lane(t, bit_depth);
  for (int first = 0; first < 16; first += 8) {
    const Lines<Pel> lines{q0 + first * along, across, along};
    if (strength[0] == 4)
      strong_luma_lines(lines, lane);
    else
      normal_luma_lines(lines, lane_tc0(strength, t, 4, first), lane);
  }
}

template <class Pel>
void chroma_edge(Pel* q0, ptrdiff_t across, ptrdiff_t along, const u8 strength[4], int lines_each,
                 const EdgeThresholds& t, int bit_depth) {
  const LaneThresholds lane(t, bit_depth);
  // Two lines for each strength make eight, one pass; four make sixteen, two passes.
  for (int first = 0; first < 4 * lines_each; first += 8) {
    const Lines<Pel> lines{q0 + first * along, across, along};
    if (strength[0] == 4)
      strong_chroma_lines(lines, lane);
    else
      normal_chroma_lines(lines, lane_tc0(strength, t, lines_each, first), lane);
  }
}

}  // namespace

template <class Pel>
const EdgeFilters<Pel>& edge_filters_sse2() {
  static constexpr EdgeFilters<Pel> kFilters = {luma_edge<Pel>, chroma_edge<Pel>};
  return kFilters;
}
// The body of the template is in this source, so both sample types are instantiated here for
// callers elsewhere.
template const EdgeFilters<u8>& edge_filters_sse2();
template const EdgeFilters<u16>& edge_filters_sse2();

}  // namespace h264
