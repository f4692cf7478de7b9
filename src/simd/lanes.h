// Vectors of 16-bit and 32-bit lanes for the tiers that have them, as far as the kernels need.
//
// The kernels are written once for any vector: I16x8 exists in every tier, I16x16 where registers are wide
// enough, and Lanes<Width> is the wider one that fits a row. Sums wrap unless their name says otherwise.
// Interleaving and packing work within each 128 bits, so an I16x16 behaves as two I16x8 side by side, and
// packing puts back in order what interleaving took apart.
#pragma once

#include <immintrin.h>

#include "simd/samples.h"

namespace h264 {
namespace {

struct I32x4 {
  __m128i v;

  static I32x4 splat(int x) { return {_mm_set1_epi32(x)}; }
  void store(i32* p) const { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), v); }
  friend I32x4 operator+(I32x4 a, I32x4 b) { return {_mm_add_epi32(a.v, b.v)}; }
  friend I32x4 operator-(I32x4 a, I32x4 b) { return {_mm_sub_epi32(a.v, b.v)}; }
  friend I32x4 operator<<(I32x4 a, int bits) { return {_mm_sll_epi32(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I32x4 operator>>(I32x4 a, int bits) { return {_mm_sra_epi32(a.v, _mm_cvtsi32_si128(bits))}; }
};

inline I32x4 swap_neighbours(I32x4 a) { return {_mm_shuffle_epi32(a.v, 0xB1)}; }

inline I32x4 fold(I32x4 a) { return a; }
inline u32 total(I32x4 a) {
  const __m128i pairs = _mm_add_epi32(a.v, _mm_shuffle_epi32(a.v, 0x4E));
  return static_cast<u32>(_mm_cvtsi128_si32(_mm_add_epi32(pairs, _mm_shuffle_epi32(pairs, 0xB1))));
}

// Eight bytes from each address.
inline __m128i load_halves(const void* a, const void* b) {
  const __m128i first = _mm_loadl_epi64(static_cast<const __m128i*>(a));
  return _mm_castps_si128(_mm_loadh_pi(_mm_castsi128_ps(first), static_cast<const __m64*>(b)));
}

// The total of sums in every second lane; the others are 0.
inline u32 total_of_pairs(I32x4 a) {
  return static_cast<u32>(_mm_cvtsi128_si32(_mm_add_epi32(a.v, _mm_unpackhi_epi64(a.v, a.v))));
}

struct I16x8 {
  using Wide = I32x4;
  static constexpr int kLanes = 8;
  __m128i v;

  static I16x8 splat(int x) { return {_mm_set1_epi16(static_cast<i16>(x))}; }
  // Two values that take turns.
  static I16x8 splat(int even, int odd) { return {_mm_set1_epi32((odd * 65536) | (even & 0xFFFF))}; }

  static I16x8 widen(__m128i bytes) {
#ifdef __SSE4_1__
    return {_mm_cvtepu8_epi16(bytes)};
#else
    return {_mm_unpacklo_epi8(bytes, _mm_setzero_si128())};
#endif
  }
  static I16x8 load(const u8* p) { return widen(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(p))); }
  static I16x8 load(const u16* p) { return {_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))}; }
  static I16x8 load(const i16* p) { return {_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))}; }
  // Four samples of each of two rows.
  static I16x8 load(const u8* a, const u8* b) {
    return widen(_mm_unpacklo_epi32(_mm_loadu_si32(a), _mm_loadu_si32(b)));
  }
  static I16x8 load(const u16* a, const u16* b) { return {load_halves(a, b)}; }

  // Stores clip to what the destination can hold.
  void store(u8* p) const { _mm_storel_epi64(reinterpret_cast<__m128i*>(p), _mm_packus_epi16(v, v)); }
  void store(u16* p) const { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), v); }
  void store(i16* p) const { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), v); }
  void store(u8* a, u8* b) const {
    const __m128i bytes = _mm_packus_epi16(v, v);
    _mm_storeu_si32(a, bytes);
    _mm_storeu_si32(b, _mm_srli_si128(bytes, 4));
  }
  void store(u16* a, u16* b) const {
    _mm_storel_epi64(reinterpret_cast<__m128i*>(a), v);
    _mm_storel_epi64(reinterpret_cast<__m128i*>(b), _mm_unpackhi_epi64(v, v));
  }

  // Two vectors at once.
  friend void store_both(I16x8 a, I16x8 b, u8* pa, u8* pb) {
    const __m128i bytes = _mm_packus_epi16(a.v, b.v);
    _mm_storel_epi64(reinterpret_cast<__m128i*>(pa), bytes);
    _mm_storel_epi64(reinterpret_cast<__m128i*>(pb), _mm_unpackhi_epi64(bytes, bytes));
  }

  friend I16x8 operator+(I16x8 a, I16x8 b) { return {_mm_add_epi16(a.v, b.v)}; }
  friend I16x8 operator-(I16x8 a, I16x8 b) { return {_mm_sub_epi16(a.v, b.v)}; }
  friend I16x8 operator*(I16x8 a, I16x8 b) { return {_mm_mullo_epi16(a.v, b.v)}; }
  friend I16x8 operator<<(I16x8 a, int bits) { return {_mm_sll_epi16(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I16x8 operator>>(I16x8 a, int bits) { return {_mm_sra_epi16(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I16x8 shift_unsigned(I16x8 a, int bits) { return {_mm_srl_epi16(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I16x8 add_saturated(I16x8 a, I16x8 b) { return {_mm_adds_epi16(a.v, b.v)}; }
  friend I16x8 subtract_saturated(I16x8 a, I16x8 b) { return {_mm_subs_epi16(a.v, b.v)}; }
  friend I16x8 smaller(I16x8 a, I16x8 b) { return {_mm_min_epi16(a.v, b.v)}; }
  friend I16x8 larger(I16x8 a, I16x8 b) { return {_mm_max_epi16(a.v, b.v)}; }
  friend I16x8 rounded_average(I16x8 a, I16x8 b) { return {_mm_avg_epu16(a.v, b.v)}; }
  friend I16x8 magnitude(I16x8 a) {
#ifdef __SSSE3__
    return {_mm_abs_epi16(a.v)};
#else
    return {_mm_max_epi16(a.v, _mm_sub_epi16(_mm_setzero_si128(), a.v))};
#endif
  }

  friend I16x8 interleave_low(I16x8 a, I16x8 b) { return {_mm_unpacklo_epi16(a.v, b.v)}; }
  friend I16x8 interleave_high(I16x8 a, I16x8 b) { return {_mm_unpackhi_epi16(a.v, b.v)}; }
  friend I16x8 interleave_low32(I16x8 a, I16x8 b) { return {_mm_unpacklo_epi32(a.v, b.v)}; }
  friend I16x8 interleave_high32(I16x8 a, I16x8 b) { return {_mm_unpackhi_epi32(a.v, b.v)}; }
  friend I16x8 interleave_low64(I16x8 a, I16x8 b) { return {_mm_unpacklo_epi64(a.v, b.v)}; }
  friend I16x8 interleave_high64(I16x8 a, I16x8 b) { return {_mm_unpackhi_epi64(a.v, b.v)}; }

  // The upper half of each product, both factors without a sign.
  friend I16x8 multiply_high(I16x8 a, I16x8 b) { return {_mm_mulhi_epu16(a.v, b.v)}; }
  // Products of the lanes, added in pairs.
  friend I32x4 multiply_add(I16x8 a, I16x8 b) { return {_mm_madd_epi16(a.v, b.v)}; }
};

// Lanes Start to Start + 7 of two vectors side by side.
template <int Start>
inline I16x8 window(I16x8 a, I16x8 b) {
  if constexpr (Start == 0) return a;
  if constexpr (Start == 8) return b;
#ifdef __SSSE3__
  return {_mm_alignr_epi8(b.v, a.v, 2 * Start)};
#else
  return {_mm_or_si128(_mm_srli_si128(a.v, 2 * Start), _mm_slli_si128(b.v, 16 - 2 * Start))};
#endif
}

// Odd lanes in the place of the even ones before them; zeros in theirs.
inline I16x8 next_lane(I16x8 a) { return {_mm_srli_epi32(a.v, 16)}; }

inline I16x8 fold(I16x8 a) { return a; }

// The first or the second halves of two vectors.
inline I16x8 first_halves(I16x8 a, I16x8 b) { return interleave_low64(a, b); }
inline I16x8 second_halves(I16x8 a, I16x8 b) { return interleave_high64(a, b); }

#ifdef __SSSE3__
// The value divided by a power of two, halves up.
template <int Bits>
inline I16x8 rounded_shift(I16x8 a) {
  return {_mm_mulhrs_epi16(a.v, _mm_set1_epi16(1 << (15 - Bits)))};
}
#endif

inline I16x8 reverse(I16x8 a) {
  const __m128i halves = _mm_shufflehi_epi16(_mm_shufflelo_epi16(a.v, 0x1B), 0x1B);
  return {_mm_shuffle_epi32(halves, 0x4E)};
}

// Samples of 8 bits, for what the processor does with bytes at once.
struct U8x16 {
  using Words = I16x8;
  using Sums = I32x4;
  static constexpr int kLanes = 16;
  __m128i v;

  static U8x16 splat(int x) { return {_mm_set1_epi8(static_cast<char>(x))}; }
  static U8x16 load(const u8* p) { return {_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))}; }
  // Eight of each of two rows, or four of each of four.
  static U8x16 load(const u8* a, const u8* b) { return {load_halves(a, b)}; }
  static U8x16 load(const u8* a, const u8* b, const u8* c, const u8* d) {
    return {_mm_unpacklo_epi64(_mm_unpacklo_epi32(_mm_loadu_si32(a), _mm_loadu_si32(b)),
                               _mm_unpacklo_epi32(_mm_loadu_si32(c), _mm_loadu_si32(d)))};
  }
  void store(u8* p) const { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), v); }

  friend U8x16 rounded_average(U8x16 a, U8x16 b) { return {_mm_avg_epu8(a.v, b.v)}; }
  // The sum of each eight in the first of two lanes; the second is 0.
  friend I32x4 distances(U8x16 a, U8x16 b) { return {_mm_sad_epu8(a.v, b.v)}; }

  friend U8x16 interleave_low(U8x16 a, U8x16 b) { return {_mm_unpacklo_epi8(a.v, b.v)}; }
  friend U8x16 interleave_high(U8x16 a, U8x16 b) { return {_mm_unpackhi_epi8(a.v, b.v)}; }
#ifdef __SSSE3__
  friend U8x16 second_and_first_half(U8x16 a, U8x16 b) { return {_mm_alignr_epi8(b.v, a.v, 8)}; }
  friend U8x16 shuffle(U8x16 a, U8x16 places) { return {_mm_shuffle_epi8(a.v, places.v)}; }
  // Each pair of samples times a pair of signed factors, added.
  friend I16x8 multiply_add(U8x16 a, I16x8 factors) { return {_mm_maddubs_epi16(a.v, factors.v)}; }
#endif
};

// Clips to 8 bits.
inline U8x16 pack_bytes(I16x8 low, I16x8 high) { return {_mm_packus_epi16(low.v, high.v)}; }
inline I16x8 pack(I32x4 low, I32x4 high) { return {_mm_packs_epi32(low.v, high.v)}; }

// The lanes with their sign, in 32 bits.
inline I32x4 widen_low(I16x8 a) { return I32x4{_mm_unpacklo_epi16(a.v, a.v)} >> 16; }
inline I32x4 widen_high(I16x8 a) { return I32x4{_mm_unpackhi_epi16(a.v, a.v)} >> 16; }

inline void transpose(I16x8 (&r)[8]) {
  I16x8 t[8];
  for (int i = 0; i < 4; ++i) {
    t[2 * i] = interleave_low(r[i], r[i + 4]);
    t[2 * i + 1] = interleave_high(r[i], r[i + 4]);
  }
  for (int i = 0; i < 4; ++i) {
    r[2 * i] = interleave_low(t[i], t[i + 4]);
    r[2 * i + 1] = interleave_high(t[i], t[i + 4]);
  }
  for (int i = 0; i < 4; ++i) {
    t[2 * i] = interleave_low(r[i], r[i + 4]);
    t[2 * i + 1] = interleave_high(r[i], r[i + 4]);
  }
  for (int i = 0; i < 8; ++i) r[i] = t[i];
}

#ifdef __AVX2__

struct I32x8 {
  __m256i v;

  static I32x8 splat(int x) { return {_mm256_set1_epi32(x)}; }
  friend I32x8 operator+(I32x8 a, I32x8 b) { return {_mm256_add_epi32(a.v, b.v)}; }
  friend I32x8 operator<<(I32x8 a, int bits) { return {_mm256_sll_epi32(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I32x8 operator>>(I32x8 a, int bits) { return {_mm256_sra_epi32(a.v, _mm_cvtsi32_si128(bits))}; }
};

inline I32x8 swap_neighbours(I32x8 a) { return {_mm256_shuffle_epi32(a.v, 0xB1)}; }

inline I32x4 fold(I32x8 a) {
  return {_mm_add_epi32(_mm256_castsi256_si128(a.v), _mm256_extracti128_si256(a.v, 1))};
}
inline u32 total(I32x8 a) { return total(fold(a)); }

struct I16x16 {
  using Wide = I32x8;
  static constexpr int kLanes = 16;
  __m256i v;

  static I16x16 splat(int x) { return {_mm256_set1_epi16(static_cast<i16>(x))}; }
  static I16x16 splat(int even, int odd) { return {_mm256_set1_epi32((odd * 65536) | (even & 0xFFFF))}; }

  static I16x16 join(I16x8 low, I16x8 high) {
    return {_mm256_inserti128_si256(_mm256_castsi128_si256(low.v), high.v, 1)};
  }
  static I16x16 widen(U8x16 bytes) { return {_mm256_cvtepu8_epi16(bytes.v)}; }
  static I16x16 load(const u8* p) { return widen(U8x16::load(p)); }
  static I16x16 load(const u16* p) { return {_mm256_loadu_si256(reinterpret_cast<const __m256i*>(p))}; }
  // Eight samples of each of two rows, or four of each of four.
  static I16x16 load(const u8* a, const u8* b) { return widen(U8x16::load(a, b)); }
  static I16x16 load(const u8* a, const u8* b, const u8* c, const u8* d) {
    return widen(U8x16::load(a, b, c, d));
  }
  static I16x16 load(const u16* a, const u16* b) { return join(I16x8::load(a), I16x8::load(b)); }
  static I16x16 load(const u16* a, const u16* b, const u16* c, const u16* d) {
    return join(I16x8::load(a, b), I16x8::load(c, d));
  }

  void store(u8* p) const {
    const __m256i bytes = _mm256_permute4x64_epi64(_mm256_packus_epi16(v, v), 0x08);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p), _mm256_castsi256_si128(bytes));
  }
  void store(u16* p) const { _mm256_storeu_si256(reinterpret_cast<__m256i*>(p), v); }

  friend void store_both(I16x16 a, I16x16 b, u8* pa, u8* pb) {
    const __m256i bytes = _mm256_permute4x64_epi64(_mm256_packus_epi16(a.v, b.v), 0xD8);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(pa), _mm256_castsi256_si128(bytes));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(pb), _mm256_extracti128_si256(bytes, 1));
  }

  friend I16x16 operator+(I16x16 a, I16x16 b) { return {_mm256_add_epi16(a.v, b.v)}; }
  friend I16x16 operator-(I16x16 a, I16x16 b) { return {_mm256_sub_epi16(a.v, b.v)}; }
  friend I16x16 operator*(I16x16 a, I16x16 b) { return {_mm256_mullo_epi16(a.v, b.v)}; }
  friend I16x16 operator<<(I16x16 a, int bits) { return {_mm256_sll_epi16(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I16x16 operator>>(I16x16 a, int bits) { return {_mm256_sra_epi16(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I16x16 add_saturated(I16x16 a, I16x16 b) { return {_mm256_adds_epi16(a.v, b.v)}; }
  friend I16x16 subtract_saturated(I16x16 a, I16x16 b) { return {_mm256_subs_epi16(a.v, b.v)}; }
  friend I16x16 smaller(I16x16 a, I16x16 b) { return {_mm256_min_epi16(a.v, b.v)}; }
  friend I16x16 larger(I16x16 a, I16x16 b) { return {_mm256_max_epi16(a.v, b.v)}; }
  friend I16x16 rounded_average(I16x16 a, I16x16 b) { return {_mm256_avg_epu16(a.v, b.v)}; }
  friend I16x16 magnitude(I16x16 a) { return {_mm256_abs_epi16(a.v)}; }

  friend I16x16 interleave_low(I16x16 a, I16x16 b) { return {_mm256_unpacklo_epi16(a.v, b.v)}; }
  friend I16x16 interleave_high(I16x16 a, I16x16 b) { return {_mm256_unpackhi_epi16(a.v, b.v)}; }
  friend I16x16 interleave_low32(I16x16 a, I16x16 b) { return {_mm256_unpacklo_epi32(a.v, b.v)}; }
  friend I16x16 interleave_high32(I16x16 a, I16x16 b) { return {_mm256_unpackhi_epi32(a.v, b.v)}; }
  friend I16x16 interleave_low64(I16x16 a, I16x16 b) { return {_mm256_unpacklo_epi64(a.v, b.v)}; }
  friend I16x16 interleave_high64(I16x16 a, I16x16 b) { return {_mm256_unpackhi_epi64(a.v, b.v)}; }

  friend I32x8 multiply_add(I16x16 a, I16x16 b) { return {_mm256_madd_epi16(a.v, b.v)}; }
};

inline I16x16 next_lane(I16x16 a) { return {_mm256_srli_epi32(a.v, 16)}; }

inline I16x8 fold(I16x16 a) {
  return {_mm_add_epi16(_mm256_castsi256_si128(a.v), _mm256_extracti128_si256(a.v, 1))};
}

inline I16x16 first_halves(I16x16 a, I16x16 b) { return {_mm256_permute2x128_si256(a.v, b.v, 0x20)}; }
inline I16x16 second_halves(I16x16 a, I16x16 b) { return {_mm256_permute2x128_si256(a.v, b.v, 0x31)}; }

template <int Bits>
inline I16x16 rounded_shift(I16x16 a) {
  return {_mm256_mulhrs_epi16(a.v, _mm256_set1_epi16(1 << (15 - Bits)))};
}

struct U8x32 {
  using Words = I16x16;
  using Sums = I32x8;
  static constexpr int kLanes = 32;
  __m256i v;

  static U8x32 splat(int x) { return {_mm256_set1_epi8(static_cast<char>(x))}; }
  static U8x32 load(const u8* p) { return {_mm256_loadu_si256(reinterpret_cast<const __m256i*>(p))}; }
  // Sixteen of each of two rows.
  static U8x32 load(const u8* a, const u8* b) {
    return {_mm256_inserti128_si256(_mm256_castsi128_si256(U8x16::load(a).v), U8x16::load(b).v, 1)};
  }
  void store(u8* p) const { _mm256_storeu_si256(reinterpret_cast<__m256i*>(p), v); }

  friend U8x32 rounded_average(U8x32 a, U8x32 b) { return {_mm256_avg_epu8(a.v, b.v)}; }
  friend I32x8 distances(U8x32 a, U8x32 b) { return {_mm256_sad_epu8(a.v, b.v)}; }

  friend U8x32 interleave_low(U8x32 a, U8x32 b) { return {_mm256_unpacklo_epi8(a.v, b.v)}; }
  friend U8x32 interleave_high(U8x32 a, U8x32 b) { return {_mm256_unpackhi_epi8(a.v, b.v)}; }
  // Within each 128 bits, by the same places.
  friend U8x32 shuffle(U8x32 a, U8x16 places) {
    return {_mm256_shuffle_epi8(a.v, _mm256_broadcastsi128_si256(places.v))};
  }
  friend I16x16 multiply_add(U8x32 a, I16x16 factors) { return {_mm256_maddubs_epi16(a.v, factors.v)}; }
};

inline U8x32 pack_bytes(I16x16 low, I16x16 high) { return {_mm256_packus_epi16(low.v, high.v)}; }
inline I16x16 pack(I32x8 low, I32x8 high) { return {_mm256_packs_epi32(low.v, high.v)}; }

template <int Width>
using Lanes = std::conditional_t<(Width >= 16), I16x16, I16x8>;
template <int Width>
using Bytes = std::conditional_t<(Width >= 16), U8x32, U8x16>;

#else

template <int Width>
using Lanes = I16x8;
template <int Width>
using Bytes = U8x16;

#endif

template <class V>
inline void store_both(V a, V b, u16* pa, u16* pb) {
  a.store(pa);
  b.store(pb);
}

template <int Depth, class V>
inline V clip_lanes(V v) {
  return smaller(larger(v, V::splat(0)), V::splat(kMaxPel<Depth>));
}

}  // namespace
}  // namespace h264
