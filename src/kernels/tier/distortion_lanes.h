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

inline __m128i load16(const u8* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); }

inline __m128i load_rows8(const u8* p, int stride) {
  return _mm_unpacklo_epi64(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(p)),
                            _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p + stride)));
}

inline __m128i load_rows4(const u8* p, int stride) {
  return _mm_unpacklo_epi64(
      _mm_unpacklo_epi32(_mm_loadu_si32(p), _mm_loadu_si32(p + stride)),
      _mm_unpacklo_epi32(_mm_loadu_si32(p + 2 * stride), _mm_loadu_si32(p + 3 * stride)));
}

// 8-bit samples: the processor adds the differences of eight at once. Two sums that make up the whole; of
// 16 columns the left half's and the right half's.
template <int Width>
[[gnu::always_inline]] inline __m128i sad_sums(const u8* cur, const u8* ref, int cs, int rs, int h) {
#ifdef __AVX2__
  if constexpr (Width == 16) {
    __m256i sum = _mm256_setzero_si256();  // of the even rows, then of the odd ones
    const auto load = [](const u8* p, int stride) {
      // So lie the rows of the current macroblock.
      if (stride == 16) return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p));
      return _mm256_inserti128_si256(_mm256_castsi128_si256(load16(p)), load16(p + stride), 1);
    };
    for (int y = 0; y < h; y += 2) {
      sum = _mm256_add_epi32(sum, _mm256_sad_epu8(load(cur + y * cs, cs), load(ref + y * rs, rs)));
    }
    return _mm_add_epi32(_mm256_castsi256_si128(sum), _mm256_extracti128_si256(sum, 1));
  }
#endif
  constexpr int kRows = 16 / Width;
  __m128i sum = _mm_setzero_si128();
  const auto load = [](const u8* p, int stride) {
    return Width == 16 ? load16(p) : Width == 8 ? load_rows8(p, stride) : load_rows4(p, stride);
  };
  for (int y = 0; y < h; y += kRows) {
    sum = _mm_add_epi32(sum, _mm_sad_epu8(load(cur + y * cs, cs), load(ref + y * rs, rs)));
  }
  return sum;
}

template <int Width>
u32 sad_lanes(const u8* cur, const u8* ref, int cs, int rs, int h) {
  const __m128i sum = sad_sums<Width>(cur, ref, cs, rs, h);
  return static_cast<u32>(_mm_cvtsi128_si32(sum) + _mm_cvtsi128_si32(_mm_unpackhi_epi64(sum, sum)));
}

template <class Pel, int Width, int Height>
u32 sad_s16_lanes(const Pel* cur, const Pel* ref, int rs, u16*) {
  return sad_lanes<Width>(cur, ref, 16, rs, Height);
}

inline u32 sad_16x16_s16_parts_lanes(const u8* cur, const u8* ref, int rs, u16 parts[4]) {
  const __m128i top = sad_sums<16>(cur, ref, 16, rs, 8);
  const __m128i bottom = sad_sums<16>(cur + 128, ref + 8 * rs, 16, rs, 8);
  const __m128i quarters = _mm_packs_epi32(top, bottom);  // a quarter and a zero, four times
  const __m128i packed = _mm_packs_epi32(quarters, quarters);
  _mm_storel_epi64(reinterpret_cast<__m128i*>(parts), packed);
  return total(I32x4{_mm_add_epi32(top, bottom)});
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
