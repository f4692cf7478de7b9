// Where a block's quantised levels belong, and quick answers about them.
#pragma once

#include <emmintrin.h>

#include "runtime/types.h"

namespace h264 {

// Raster index of a 4x4 block, by the 8x8 quarter it lies in and its place there, both in raster order.
constexpr int block_of_quarter(int quarter, int place) {
  return 8 * (quarter >> 1) + 2 * (quarter & 1) + 4 * (place >> 1) + (place & 1);
}

// Which of 16 levels aren't 0: bit i for level i.
inline u32 nonzero_levels(const i16* levels) {
  const __m128i* from = reinterpret_cast<const __m128i*>(levels);
  // Saturation to bytes never turns a level into 0.
  const __m128i bytes = _mm_packs_epi16(_mm_loadu_si128(from), _mm_loadu_si128(from + 1));
  return 0xffff ^ static_cast<u32>(_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_setzero_si128())));
}

// The same for 64 levels.
inline u64 nonzero_levels64(const i16* levels) {
  u64 mask = 0;
  for (int i = 0; i < 4; ++i) mask |= u64{nonzero_levels(levels + 16 * i)} << 16 * i;
  return mask;
}

// The bits that the magnitudes of 16 levels take, added up in the low words of a vector's halves.
inline __m128i magnitude_bits(const i16* levels) {
  // A float's exponent is the place of the first bit plus 127, and 0 for 0.
  const auto exponents = [](__m128i doubled) {
    const __m128i number = _mm_castps_si128(_mm_cvtepi32_ps(_mm_srai_epi32(doubled, 16)));
    return _mm_srli_epi32(_mm_slli_epi32(number, 1), 24);
  };
  __m128i sum = _mm_setzero_si128();
  for (int i = 0; i < 16; i += 8) {
    const __m128i v = _mm_loadu_si128(reinterpret_cast<const __m128i*>(levels + i));
    const __m128i places =
        _mm_packs_epi32(exponents(_mm_unpacklo_epi16(v, v)), exponents(_mm_unpackhi_epi16(v, v)));
    sum = _mm_add_epi16(sum, _mm_subs_epu16(places, _mm_set1_epi16(126)));
  }
  return _mm_sad_epu8(sum, _mm_setzero_si128());
}

inline int add_halves(__m128i v) {
  return _mm_cvtsi128_si32(v) + _mm_cvtsi128_si32(_mm_unpackhi_epi64(v, v));
}

}  // namespace h264
