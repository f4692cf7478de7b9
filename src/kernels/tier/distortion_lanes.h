// The distortion kernels on vectors.
#pragma once

#include "kernels/tier/distortion.h"
#include "simd/lanes.h"

namespace h264 {
namespace {

// Rows of a block, as many at a time as fill a vector, or as many columns of one as do. Stride 0 is one that
// only the caller knows.
template <class V, class Pel, int Width, int Stride = 0>
struct Rows {
  using Vector = V;
  static constexpr int kWidth = Width, kAtOnce = larger(V::kLanes / Width, 1);
  const Pel* first;
  i64 stride = Stride;

  V load(int y, int x = 0) const {
    const i64 step = Stride != 0 ? Stride : stride;
    const Pel* p = first + y * step + x;
    if constexpr (Stride == Width || kAtOnce == 1) {
      return V::load(p);
    } else if constexpr (kAtOnce == 2) {
      return V::load(p, p + step);
    } else {
      return V::load(p, p + step, p + 2 * step, p + 3 * step);
    }
  }
  void skip(int rows) { first += rows * (Stride != 0 ? Stride : stride); }
};

// The rounded average of two blocks.
template <class Block>
struct AverageRows {
  Block a, b;
  auto load(int y, int x = 0) const { return rounded_average(a.load(y, x), b.load(y, x)); }
  void skip(int rows) {
    a.skip(rows);
    b.skip(rows);
  }
};

// Adds up measure(current, reference) of the whole block.
template <class Sum, class Current, class Reference, class Measure>
[[gnu::always_inline]] inline Sum sum_vectors(Current cur, Reference ref, int h, Measure measure) {
  Sum sum = Sum::splat(0);
  do {
    for (int y = 0; y < 4; y += cur.kAtOnce) {
      for (int x = 0; x < cur.kWidth; x += Current::Vector::kLanes) {
        sum = sum + measure(cur.load(y, x), ref.load(y, x));
      }
    }
    cur.skip(4);
    ref.skip(4);
    h -= 4;
  } while (h > 0);
  return sum;
}

struct Ssd {
  template <class Pel, int Width>
  using Vector = Lanes<Width>;

  template <class Current, class Reference>
  [[gnu::always_inline]] static u32 measure(Current cur, Reference ref, int h) {
    using V = typename Current::Vector;
    if (h == 0) return 0;
    return total(sum_vectors<typename V::Wide>(cur, ref, h, [](V c, V r) {
      const V d = c - r;
      return multiply_add(d, d);
    }));
  }
};

// One sum for each eight bytes of a vector.
template <class Current, class Reference>
[[gnu::always_inline]] inline auto sum_distances(Current cur, Reference ref, int h) {
  using V = typename Current::Vector;
  // In this order the current block needs no load of its own.
  return sum_vectors<typename V::Sums>(cur, ref, h, [](V c, V r) { return distances(r, c); });
}

struct Sad {
  template <class Pel, int Width>
  using Vector = std::conditional_t<sizeof(Pel) == 1, Bytes<Width>, Lanes<Width>>;

  template <class Current, class Reference>
  [[gnu::always_inline]] static u32 measure(Current cur, Reference ref, int h) {
    using V = typename Current::Vector;
    if constexpr (std::is_same_v<V, Bytes<Current::kWidth>>) {
      return total_of_pairs(fold(sum_distances(cur, ref, h)));
    } else {
      // h is at most 16, so that no 16-bit lane gathers more than 32 differences.
      const V sums = sum_vectors<V>(cur, ref, h, [](V c, V r) { return magnitude(c - r); });
      return total(multiply_add(sums, V::splat(1)));
    }
  }
};

// Half the SATD of the 4x4 blocks that lie side by side in four rows of differences, spread over the lanes.
// Differences of 10-bit samples need all of the 16 bits.
template <class V>
inline typename V::Wide satd_band(V r0, V r1, V r2, V r3) {
  const V even_sum = r0 + r2, odd_sum = r1 + r3, even_diff = r0 - r2, odd_diff = r1 - r3;
  const V y0 = even_sum + odd_sum, y1 = even_sum - odd_sum;
  const V y2 = even_diff + odd_diff, y3 = even_diff - odd_diff;
  // Columns instead of rows: the low lanes of y0 to y3 hold one block, the high lanes the next one.
  const V low01 = interleave_low(y0, y1), low23 = interleave_low(y2, y3);
  const V high01 = interleave_high(y0, y1), high23 = interleave_high(y2, y3);
  const V a01 = interleave_low32(low01, low23), a23 = interleave_high32(low01, low23);
  const V b01 = interleave_low32(high01, high23), b23 = interleave_high32(high01, high23);
  const V a_sum = a01 + a23, a_diff = a01 - a23, b_sum = b01 + b23, b_diff = b01 - b23;
  // The last step takes |p + q| + |p - q|, which is twice the larger magnitude.
  const V sums =
      larger(magnitude(interleave_low64(a_sum, b_sum)), magnitude(interleave_high64(a_sum, b_sum)));
  const V diffs =
      larger(magnitude(interleave_low64(a_diff, b_diff)), magnitude(interleave_high64(a_diff, b_diff)));
  return multiply_add(sums + diffs, V::splat(1));
}

// The same of four rows that lie two to a vector; rows of 4 columns two to each 128 bits.
template <int Width, class V>
inline typename V::Wide satd_band(V r01, V r23) {
  const V sum = r01 + r23, diff = r01 - r23;
  const V even = Width == 4 ? interleave_low64(sum, diff) : first_halves(sum, diff);
  const V odd = Width == 4 ? interleave_high64(sum, diff) : second_halves(sum, diff);
  const V top = even + odd, bottom = even - odd;
  const V add = V::splat(1, 1), subtract = V::splat(1, -1);
  const V sums = magnitude(pack(multiply_add(top, add), multiply_add(bottom, add)));
  const V diffs = magnitude(pack(multiply_add(top, subtract), multiply_add(bottom, subtract)));
  // The larger of two neighbours, in the place of the first.
  return multiply_add(larger(sums, next_lane(sums)) + larger(diffs, next_lane(diffs)), V::splat(1, 0));
}

struct Satd {
  template <class Pel, int Width>
  using Vector = Lanes<2 * Width>;

  template <class Current, class Reference>
  [[gnu::always_inline]] static u32 measure(Current cur, Reference ref, int h) {
    using V = typename Current::Vector;
    auto sum = V::Wide::splat(0);
    do {
      for (int x = 0; x < cur.kWidth; x += V::kLanes) {
        const auto difference = [&](int y) { return cur.load(y, x) - ref.load(y, x); };
        if constexpr (cur.kAtOnce == 2) {
          sum = sum + satd_band<cur.kWidth>(difference(0), difference(2));
        } else {
          sum = sum + satd_band(difference(0), difference(1), difference(2), difference(3));
        }
      }
      cur.skip(4);
      ref.skip(4);
      h -= 4;
    } while (h > 0);
    return 2 * total(sum);
  }
};

#ifdef __AVX2__
// Four columns fill a vector with two bands.
struct SatdOfTwoBands {
  template <class Pel, int Width>
  using Vector = I16x16;

  template <class Current, class Reference>
  [[gnu::always_inline]] static u32 measure(Current cur, Reference ref, int h) {
    auto sum = I32x8::splat(0);
    do {
      const I16x16 upper = cur.load(0) - ref.load(0), lower = cur.load(4) - ref.load(4);
      sum = sum + satd_band<4>(first_halves(upper, lower), second_halves(upper, lower));
      cur.skip(8);
      ref.skip(8);
      h -= 8;
    } while (h > 0);
    return 2 * total(sum);
  }
};
#endif

template <class Measure, class Pel, int Width, int Height>
u32 measure_packed_lanes(const Pel* cur, const Pel* ref) {
  using Block = Rows<typename Measure::template Vector<Pel, Width>, Pel, Width, Width>;
  return Measure::measure(Block{cur}, Block{ref}, Height);
}

// The current macroblock has rows of 16.
template <class Measure, class Pel, int Width, class Reference>
[[gnu::always_inline]] inline u32 measure_rows(const Pel* cur, int cs, Reference ref, int h) {
  using V = typename Measure::template Vector<Pel, Width>;
  if (Width >= 8 && cs == 16) return Measure::measure(Rows<V, Pel, Width, 16>{cur}, ref, h);
  return Measure::measure(Rows<V, Pel, Width>{cur, cs}, ref, h);
}

template <class Measure, class Pel, int Width>
u32 measure_lanes(const Pel* cur, const Pel* ref, int cs, int rs, int h) {
  using Block = Rows<typename Measure::template Vector<Pel, Width>, Pel, Width>;
  return measure_rows<Measure, Pel, Width>(cur, cs, Block{ref, rs}, h);
}

#ifdef __AVX2__
template <class Pel>
u32 satd_4xh_lanes(const Pel* cur, const Pel* ref, int cs, int rs, int h) {
  return h > 4 ? measure_lanes<SatdOfTwoBands, Pel, 4>(cur, ref, cs, rs, h)
               : measure_lanes<Satd, Pel, 4>(cur, ref, cs, rs, h);
}
#endif

template <class Measure, class Pel, int Width>
u32 measure_average_lanes(const Pel* cur, const Pel* r0, const Pel* r1, int cs, int rs, int h) {
  using Block = Rows<typename Measure::template Vector<Pel, Width>, Pel, Width>;
  return measure_rows<Measure, Pel, Width>(cur, cs, AverageRows<Block>{{r0, rs}, {r1, rs}}, h);
}

template <class Pel, int Width, int Height>
u32 sad_s16_lanes(const Pel* cur, const Pel* ref, int rs, u16*) {
  using V = Sad::Vector<Pel, Width>;
  return Sad::measure(Rows<V, Pel, Width, 16>{cur}, Rows<V, Pel, Width>{ref, rs}, Height);
}

// Stores the sums of the four quarters at once, as their reader loads them, and returns their total.
inline u32 store_quarters(I32x4 quarters, u16 parts[4]) {
  pack_unsigned(quarters, quarters).store_half(parts);
  return total(quarters);
}

inline u32 sad_16x16_s16_parts_lanes(const u8* cur, const u8* ref, int rs, u16 parts[4]) {
  using Current = Rows<Bytes<16>, u8, 16, 16>;
  using Reference = Rows<Bytes<16>, u8, 16>;
  const auto top = sum_distances(Current{cur}, Reference{ref, rs}, 8);
  const auto bottom = sum_distances(Current{cur + 128}, Reference{ref + 8 * rs, rs}, 8);
  return store_quarters(as_pairs(fold(pack(top, bottom))), parts);  // a quarter and a zero, four times
}

// Differences of eight rows, added up column by column.
template <class V>
[[gnu::always_inline]] inline V column_distances(const u16* cur, const u16* ref, int rs) {
  return sum_vectors<V>(Rows<V, u16, V::kLanes, 16>{cur}, Rows<V, u16, V::kLanes>{ref, rs}, 8,
                        [](V c, V r) { return magnitude(c - r); });
}

// A quarter of 10-bit samples sums up to less than 2^16.
inline u32 sad_16x16_s16_parts_lanes(const u16* cur, const u16* ref, int rs, u16 parts[4]) {
  using V = Lanes<16>;
  const auto both_halves = [&](int x) {  // sums of the upper rows in the even lanes, of the lower in the odd
    const V top = column_distances<V>(cur + x, ref + x, rs);
    const V bottom = column_distances<V>(cur + 128 + x, ref + 8 * rs + x, rs);
    return as_pairs(interleave_low(top, bottom) + interleave_high(top, bottom));
  };
#ifdef __AVX2__
  const I32x8 both = both_halves(0);
  const I32x4 left = low_half(both), right = high_half(both);
#else
  const I32x4 left = both_halves(0), right = both_halves(8);
#endif
  const I32x4 pairs = interleave_low32(left, right) + interleave_high32(left, right);
  const I32x4 sums = pairs + interleave_high64(pairs, pairs);
  return store_quarters(interleave_low64(sums & I32x4::splat(0xFFFF), shift_unsigned(sums, 16)), parts);
}

}  // namespace
}  // namespace h264
