// The distortion kernels on vectors.
#pragma once

#include "kernels/tier/distortion.h"
#include "kernels/tier/lanes.h"

namespace h264 {
namespace {

// Calls take(difference) for the whole block, lanes at a time; 4-wide blocks two rows at a time.
template <int Width, class Pel, class Take>
inline void each_difference(const Pel* cur, const Pel* ref, int cs, int rs, int h, Take take) {
  using V = Lanes<Width>;
  if constexpr (Width == 4) {
    for (; h > 0; h -= 2, cur += 2 * cs, ref += 2 * rs) {
      take(V::load(cur, cur + cs) - V::load(ref, ref + rs));
    }
  } else {
    for (; h > 0; --h, cur += cs, ref += rs) {
      for (int x = 0; x < Width; x += V::kLanes) take(V::load(cur + x) - V::load(ref + x));
    }
  }
}

// h is a multiple of 4.
template <class Pel, int Width>
u32 ssd_lanes(const Pel* cur, const Pel* ref, int cs, int rs, int h) {
  auto sum = Lanes<Width>::Wide::splat(0);
  each_difference<Width>(cur, ref, cs, rs, h, [&](auto d) { sum = sum + multiply_add(d, d); });
  return total(sum);
}

// Samples above 8 bits: h is at most 16, so that no 16-bit lane gathers more than 32 differences.
template <int Width>
u32 sad_lanes(const u16* cur, const u16* ref, int cs, int rs, int h) {
  using V = Lanes<Width>;
  V sum = V::splat(0);
  each_difference<Width>(cur, ref, cs, rs, h, [&](V d) { sum = sum + magnitude(d); });
  return total(multiply_add(sum, V::splat(1)));
}

// Rows of 8-bit samples, as many at a time as fill a register.
template <int Width>
struct ByteRows {
  using V = Bytes<Width>;
  static constexpr int kAtOnce = V::kLanes / Width;
  const u8* first;
  int stride;

  V load(int y) const {
    const u8* p = first + y * stride;
    if constexpr (kAtOnce == 1) return V::load(p);
    if constexpr (kAtOnce == 4) return V::load(p, p + stride, p + 2 * stride, p + 3 * stride);
    // So lie the rows of the current macroblock.
    if (Width == 16 && stride == 16) return V::load(p);
    return V::load(p, p + stride);
  }
};

template <int Width>
struct AverageRows {
  ByteRows<Width> a, b;
  auto load(int y) const { return rounded_average(a.load(y), b.load(y)); }
};

// The sums of the left and the right half of the columns, if there are 16; h is a multiple of kAtOnce.
template <int Width, class Reference>
[[gnu::always_inline]] inline I32x4 sad_halves(ByteRows<Width> cur, Reference ref, int h) {
  auto sum = distances(cur.load(0), ref.load(0));
  for (int y = cur.kAtOnce; y < h; y += cur.kAtOnce) sum = sum + distances(cur.load(y), ref.load(y));
  return fold(sum);
}

template <int Width>
u32 sad_lanes(const u8* cur, const u8* ref, int cs, int rs, int h) {
  return total(sad_halves<Width>({cur, cs}, ByteRows<Width>{ref, rs}, h));
}

template <int Width>
u32 sad_average_lanes(const u8* cur, const u8* r0, const u8* r1, int cs, int rs, int h) {
  return total(sad_halves<Width>({cur, cs}, AverageRows<Width>{{r0, rs}, {r1, rs}}, h));
}

template <class Pel, int Width, int Height>
u32 sad_s16_lanes(const Pel* cur, const Pel* ref, int rs, u16*) {
  return sad_lanes<Width>(cur, ref, 16, rs, Height);
}

inline u32 sad_16x16_s16_parts_lanes(const u8* cur, const u8* ref, int rs, u16 parts[4]) {
  const I32x4 top = sad_halves<16>({cur, 16}, ByteRows<16>{ref, rs}, 8);
  const I32x4 bottom = sad_halves<16>({cur + 128, 16}, ByteRows<16>{ref + 8 * rs, rs}, 8);
  const __m128i quarters = pack(top, bottom).v;  // a quarter and a zero, four times
  _mm_storel_epi64(reinterpret_cast<__m128i*>(parts), _mm_packs_epi32(quarters, quarters));
  return total(top + bottom);
}

inline u32 sad_16x16_s16_parts_lanes(const u16* cur, const u16* ref, int rs, u16 parts[4]) {
  return sum_quarters(cur, ref, rs, parts,
                      [=](const u16* c, const u16* r) { return sad_lanes<8>(c, r, 16, rs, 8); });
}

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

// h is a multiple of 4.
template <class Pel, int Width>
u32 satd_lanes(const Pel* cur, const Pel* ref, int cs, int rs, int h) {
  using V = Lanes<Width>;
  auto sum = V::Wide::splat(0);
  for (; h > 0; h -= 4, cur += 4 * cs, ref += 4 * rs) {
    for (int x = 0; x < Width; x += V::kLanes) {
      const Pel* c = cur + x;
      const Pel* r = ref + x;
      sum = sum + satd_band(V::load(c) - V::load(r), V::load(c + cs) - V::load(r + rs),
                            V::load(c + 2 * cs) - V::load(r + 2 * rs),
                            V::load(c + 3 * cs) - V::load(r + 3 * rs));
    }
  }
  return 2 * total(sum);
}

// Four columns fill half a vector: two bands share one, as long as there are two.
template <class Pel>
u32 satd_4xh_lanes(const Pel* cur, const Pel* ref, int cs, int rs, int h) {
  I32x4 sum = I32x4::splat(0);
  for (; h > 0; h -= 8, cur += 8 * cs, ref += 8 * rs) {
    // The last band of an odd number is measured against itself in the other half.
    const int next = h > 4 ? 4 : 0;
    I16x8 d[4];
    for (int y = 0; y < 4; ++y) {
      const Pel* c = cur + y * cs;
      const Pel* r = ref + y * rs;
      d[y] = I16x8::load(c, c + next * cs) - I16x8::load(r, next != 0 ? r + next * rs : c);
    }
    sum = sum + satd_band(d[0], d[1], d[2], d[3]);
  }
  return 2 * total(sum);
}

}  // namespace
}  // namespace h264
