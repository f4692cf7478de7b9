// Registers of 16-bit lanes, 128 or 256 bits wide, and of eight 32-bit lanes. A 256-bit register works as
// two of 128 bits side by side, so that one source serves both. Additions wrap.
#pragma once

#include <immintrin.h>

#include <cstring>
#include <type_traits>

#include "runtime/types.h"

namespace h264 {
namespace {

// All names here have internal linkage, and several bodies depend on __SSSE3__ or __AVX2__. Each
// source that includes them keeps its own copies, so the linker cannot merge bodies built for
// different instruction sets.
struct V128 {
  static constexpr int kLanes = 8;
  __m128i r;
};

inline V128 operator+(V128 a, V128 b) { return {_mm_add_epi16(a.r, b.r)}; }
inline V128 operator-(V128 a, V128 b) { return {_mm_sub_epi16(a.r, b.r)}; }
inline V128 operator>>(V128 a, int n) { return {_mm_srai_epi16(a.r, n)}; }
inline V128 operator&(V128 a, V128 b) { return {_mm_and_si128(a.r, b.r)}; }
inline V128 operator|(V128 a, V128 b) { return {_mm_or_si128(a.r, b.r)}; }
inline V128 operator^(V128 a, V128 b) { return {_mm_xor_si128(a.r, b.r)}; }
// Stops at 0xFFFF instead of wrapping.
inline V128 add_saturated(V128 a, V128 b) { return {_mm_adds_epu16(a.r, b.r)}; }  // unsigned
// Unsigned too, and stops at 0: 5 - 9 gives 0. A lane that holds a negative number counts as 32768
// or more.
inline V128 subtract_saturated(V128 a, V128 b) { return {_mm_subs_epu16(a.r, b.r)}; }
inline V128 mul_low(V128 a, V128 b) { return {_mm_mullo_epi16(a.r, b.r)}; }
// The upper 16 bits of the product that mul_low gives the lower 16 bits of. Interleaving the two
// results with unpack_low16 and unpack_high16 yields whole 32-bit products, for unsigned factors
// only.
inline V128 mul_high(V128 a, V128 b) { return {_mm_mulhi_epu16(a.r, b.r)}; }  // unsigned
// Compares signed lanes, unlike the saturating operations above, so 0xFFFF is lower than 0.
inline V128 lower(V128 a, V128 b) { return {_mm_min_epi16(a.r, b.r)}; }
inline V128 higher(V128 a, V128 b) { return {_mm_max_epi16(a.r, b.r)}; }
inline V128 unpack_low16(V128 a, V128 b) { return {_mm_unpacklo_epi16(a.r, b.r)}; }
inline V128 unpack_high16(V128 a, V128 b) { return {_mm_unpackhi_epi16(a.r, b.r)}; }
inline V128 unpack_low32(V128 a, V128 b) { return {_mm_unpacklo_epi32(a.r, b.r)}; }
inline V128 unpack_high32(V128 a, V128 b) { return {_mm_unpackhi_epi32(a.r, b.r)}; }
inline V128 unpack_low64(V128 a, V128 b) { return {_mm_unpacklo_epi64(a.r, b.r)}; }
inline V128 unpack_high64(V128 a, V128 b) { return {_mm_unpackhi_epi64(a.r, b.r)}; }
// On 32-bit lanes; the counts stand in the low 64 bits of n.
inline V128 add32(V128 a, V128 b) { return {_mm_add_epi32(a.r, b.r)}; }
// One count serves all lanes. A count above 31 gives 0 here and in shift_unsigned32, while
// shift_right32 then fills the lane with its sign.
inline V128 shift_left32(V128 a, V128 n) { return {_mm_sll_epi32(a.r, n.r)}; }
inline V128 shift_right32(V128 a, V128 n) { return {_mm_sra_epi32(a.r, n.r)}; }
inline V128 shift_unsigned32(V128 a, V128 n) { return {_mm_srl_epi32(a.r, n.r)}; }
// Signed products of neighbouring lanes, added in pairs into 32 bits: lanes 3, 4 with 10, 1 give 3
// * 10 + 4 * 1 = 34.
inline V128 multiply_pairs(V128 a, V128 b) { return {_mm_madd_epi16(a.r, b.r)}; }
// Narrows with signed saturation, so 40000 becomes 32767. The lanes of a come first.
inline V128 pack32(V128 a, V128 b) { return {_mm_packs_epi32(a.r, b.r)}; }

// Both branches leave -32768 as it is, since +32768 does not fit a signed lane. Read as unsigned,
// the result is still right.
inline V128 magnitude(V128 a) {
#ifdef __SSSE3__
  return {_mm_abs_epi16(a.r)};
#else
  return {_mm_max_epi16(a.r, _mm_sub_epi16(_mm_setzero_si128(), a.r))};
#endif
}

inline bool is_zero(V128 a) { return _mm_movemask_epi8(_mm_cmpeq_epi8(a.r, _mm_setzero_si128())) == 0xFFFF; }

// Which groups of four lanes are not zero, the first one in the highest bit.
inline u32 coded_quads(V128 a) {
  // The mask has two bits for each lane, so the first four lanes fill its low byte. If only lane 5
  // is not zero, the mask is 0xF3FF: the low byte is 0xFF and adds nothing, the high byte is 0xF3,
  // and the result is 1.
  const int zeros = _mm_movemask_epi8(_mm_cmpeq_epi16(a.r, _mm_setzero_si128()));
  return ((zeros & 0xFF) != 0xFF ? 2 : 0) | (zeros >> 8 != 0xFF ? 1 : 0);
}

// Which 128-bit halves are not zero, the first one in the lowest bit.
inline u32 coded_halves(V128 a) { return !is_zero(a); }

#ifdef __SSSE3__
// Each byte of from picks a byte of a by its low four bits, or gives 0 if its top bit is set.
inline V128 shuffle_bytes(V128 a, V128 from) { return {_mm_shuffle_epi8(a.r, from.r)}; }
#endif

// Neither load nor store requires an aligned address.
inline V128 load(const void* p) { return {_mm_loadu_si128(static_cast<const __m128i*>(p))}; }
inline void store(void* p, V128 a) { _mm_storeu_si128(static_cast<__m128i*>(p), a.r); }
// Each 128-bit half to its own place, distance lanes apart.
inline void store_halves(i16* p, int, V128 a) { store(p, a); }
// Clears the bits above the low 32, so the 64-bit count that the shifts read equals n for any n
// that is not negative.
inline V128 count(int n) { return {_mm_cvtsi32_si128(n)}; }

#ifdef __AVX2__

// The unpack, pack and shuffle operations below work inside each 128-bit half and move nothing
// across the middle. Code written for V128 therefore does the same work twice here, but the result
// is not in the order of one long row of 16 lanes.
struct V256 {
  static constexpr int kLanes = 16;
  __m256i r;
};

inline V256 operator+(V256 a, V256 b) { return {_mm256_add_epi16(a.r, b.r)}; }
inline V256 operator-(V256 a, V256 b) { return {_mm256_sub_epi16(a.r, b.r)}; }
inline V256 operator>>(V256 a, int n) { return {_mm256_srai_epi16(a.r, n)}; }
inline V256 operator&(V256 a, V256 b) { return {_mm256_and_si256(a.r, b.r)}; }
inline V256 operator|(V256 a, V256 b) { return {_mm256_or_si256(a.r, b.r)}; }
inline V256 operator^(V256 a, V256 b) { return {_mm256_xor_si256(a.r, b.r)}; }
inline V256 add_saturated(V256 a, V256 b) { return {_mm256_adds_epu16(a.r, b.r)}; }
inline V256 subtract_saturated(V256 a, V256 b) { return {_mm256_subs_epu16(a.r, b.r)}; }
inline V256 mul_low(V256 a, V256 b) { return {_mm256_mullo_epi16(a.r, b.r)}; }
inline V256 mul_high(V256 a, V256 b) { return {_mm256_mulhi_epu16(a.r, b.r)}; }
inline V256 unpack_low16(V256 a, V256 b) { return {_mm256_unpacklo_epi16(a.r, b.r)}; }
inline V256 unpack_high16(V256 a, V256 b) { return {_mm256_unpackhi_epi16(a.r, b.r)}; }
inline V256 unpack_low32(V256 a, V256 b) { return {_mm256_unpacklo_epi32(a.r, b.r)}; }
inline V256 unpack_high32(V256 a, V256 b) { return {_mm256_unpackhi_epi32(a.r, b.r)}; }
inline V256 unpack_low64(V256 a, V256 b) { return {_mm256_unpacklo_epi64(a.r, b.r)}; }
inline V256 unpack_high64(V256 a, V256 b) { return {_mm256_unpackhi_epi64(a.r, b.r)}; }
inline V256 add32(V256 a, V256 b) { return {_mm256_add_epi32(a.r, b.r)}; }
inline V256 shift_left32(V256 a, V128 n) { return {_mm256_sll_epi32(a.r, n.r)}; }
inline V256 shift_right32(V256 a, V128 n) { return {_mm256_sra_epi32(a.r, n.r)}; }
inline V256 shift_unsigned32(V256 a, V128 n) { return {_mm256_srl_epi32(a.r, n.r)}; }
inline V256 multiply_pairs(V256 a, V256 b) { return {_mm256_madd_epi16(a.r, b.r)}; }
// Packs by halves: the low half of the result holds the low halves of a and b, the high half their
// high halves.
inline V256 pack32(V256 a, V256 b) { return {_mm256_packs_epi32(a.r, b.r)}; }
inline V256 magnitude(V256 a) { return {_mm256_abs_epi16(a.r)}; }
inline bool is_zero(V256 a) { return _mm256_testz_si256(a.r, a.r); }

inline u32 coded_quads(V256 a) {
  // A group of four 16-bit lanes is one 64-bit element, so one comparison settles a whole group.
  const __m256i zeros = _mm256_cmpeq_epi64(a.r, _mm256_setzero_si256());
  const int m = ~_mm256_movemask_pd(_mm256_castsi256_pd(zeros));
  // Reverses the four bits, because the first group must land in the highest one. If only the
  // first group is not zero, bit 0 of m is set and the result is 8. The upper bits that ~ sets in
  // m are masked away.
  return static_cast<u32>((m & 1) << 3 | (m & 2) << 1 | (m >> 1 & 2) | (m >> 3 & 1));
}

inline V128 low_half(V256 a) { return {_mm256_castsi256_si128(a.r)}; }
inline V128 high_half(V256 a) { return {_mm256_extracti128_si256(a.r, 1)}; }
inline u32 coded_halves(V256 a) { return coded_halves(low_half(a)) | coded_halves(high_half(a)) << 1; }
// The cast leaves the upper half undefined, and the insertion then overwrites it with b.
inline V256 join(V128 a, V128 b) { return {_mm256_inserti128_si256(_mm256_castsi128_si256(a.r), b.r, 1)}; }
inline void store_halves(i16* p, int distance, V256 a) {
  store(p, low_half(a));
  store(p + distance, high_half(a));
}
// Both halves use the same 16 indices, each picking from its own bytes.
inline V256 shuffle_bytes(V256 a, V128 from) {
  return {_mm256_shuffle_epi8(a.r, _mm256_broadcastsi128_si256(from.r))};
}
inline void store(void* p, V256 a) { _mm256_storeu_si256(static_cast<__m256i*>(p), a.r); }

#endif

// The width appears only in the return type, so callers must name V. There is no general body: a
// new register type needs its own specialization.
template <class V>
V load_as(const void* p);
template <>
inline V128 load_as<V128>(const void* p) {
  return load(p);
}
// The same 128 bits in every half.
template <class V>
V repeat(V128 a);
template <>
inline V128 repeat<V128>(V128 a) {
  return a;
}
#ifdef __AVX2__
template <>
inline V256 load_as<V256>(const void* p) {
  return {_mm256_loadu_si256(static_cast<const __m256i*>(p))};
}
template <>
inline V256 repeat<V256>(V128 a) {
  return {_mm256_broadcastsi128_si256(a.r)};
}
#endif

template <class V>
V fill16(int value) {
  // The cast keeps the low 16 bits, so 65535 and -1 fill the lanes alike.
  return repeat<V>({_mm_set1_epi16(static_cast<i16>(value))});
}

// Eight 32-bit lanes: the deep coefficients that belong to the 16-bit lanes of a V128.
struct W256 {
  static constexpr int kLanes = 8;
#ifdef __AVX2__
  // The + - >> of V256 act on 16-bit lanes. The W256 operators below go to the intrinsics for 32
  // bits instead, and only the bitwise and the unpacking operations can be passed on to V256.
  V256 v;
#else
  V128 lo, hi;
#endif
};

#ifdef __AVX2__
inline W256 wide(V128 lo, V128 hi) { return {join(lo, hi)}; }
inline V128 low(W256 a) { return low_half(a.v); }
inline V128 high(W256 a) { return high_half(a.v); }
inline W256 operator+(W256 a, W256 b) { return {{_mm256_add_epi32(a.v.r, b.v.r)}}; }
inline W256 operator-(W256 a, W256 b) { return {{_mm256_sub_epi32(a.v.r, b.v.r)}}; }
inline W256 operator>>(W256 a, int n) { return {{_mm256_srai_epi32(a.v.r, n)}}; }
inline W256 operator&(W256 a, W256 b) { return {a.v & b.v}; }
inline W256 magnitude(W256 a) { return {{_mm256_abs_epi32(a.v.r)}}; }
// Extends the sign and keeps lane order: lanes 0 to 3 go to the low half, 4 to 7 to the high half.
inline W256 widen(V128 a) { return {{_mm256_cvtepi16_epi32(a.r)}}; }
inline W256 unpack_low32(W256 a, W256 b) { return {unpack_low32(a.v, b.v)}; }
inline W256 unpack_high32(W256 a, W256 b) { return {unpack_high32(a.v, b.v)}; }
inline W256 unpack_low64(W256 a, W256 b) { return {unpack_low64(a.v, b.v)}; }
inline W256 unpack_high64(W256 a, W256 b) { return {unpack_high64(a.v, b.v)}; }
// Selector 0x20 takes the low half of a, then that of b; 0x31 takes the high halves. These two
// move data across the middle, which the unpack operations cannot do.
inline W256 join_lows(W256 a, W256 b) { return {{_mm256_permute2x128_si256(a.v.r, b.v.r, 0x20)}}; }
inline W256 join_highs(W256 a, W256 b) { return {{_mm256_permute2x128_si256(a.v.r, b.v.r, 0x31)}}; }
#else
inline W256 wide(V128 lo, V128 hi) { return {lo, hi}; }
inline V128 low(W256 a) { return a.lo; }
inline V128 high(W256 a) { return a.hi; }
inline W256 operator+(W256 a, W256 b) { return {add32(a.lo, b.lo), add32(a.hi, b.hi)}; }
inline W256 operator-(W256 a, W256 b) {
  return {{_mm_sub_epi32(a.lo.r, b.lo.r)}, {_mm_sub_epi32(a.hi.r, b.hi.r)}};
}
inline W256 operator>>(W256 a, int n) { return {{_mm_srai_epi32(a.lo.r, n)}, {_mm_srai_epi32(a.hi.r, n)}}; }
inline W256 operator&(W256 a, W256 b) { return {a.lo & b.lo, a.hi & b.hi}; }
inline W256 magnitude(W256 a) {
  // The sign is -1 for a negative lane and 0 otherwise. XOR with -1 flips all bits and subtracting
  // -1 adds one, which negates: -5 becomes 4, then 5. Other lanes pass unchanged.
  const W256 sign = a >> 31;
  return W256{a.lo ^ sign.lo, a.hi ^ sign.hi} - sign;
}
inline W256 widen(V128 a) {
  // Supplies the upper 16 bits of each wide lane: -3 is 0xFFFD, its sign word 0xFFFF, and
  // interleaved they form 0xFFFFFFFD.
  const V128 sign = a >> 15;
  return {unpack_low16(a, sign), unpack_high16(a, sign)};
}
// Unpacks each half on its own, which gives the same lane order as the 256-bit instructions.
inline W256 unpack_low32(W256 a, W256 b) { return {unpack_low32(a.lo, b.lo), unpack_low32(a.hi, b.hi)}; }
inline W256 unpack_high32(W256 a, W256 b) { return {unpack_high32(a.lo, b.lo), unpack_high32(a.hi, b.hi)}; }
inline W256 unpack_low64(W256 a, W256 b) { return {unpack_low64(a.lo, b.lo), unpack_low64(a.hi, b.hi)}; }
inline W256 unpack_high64(W256 a, W256 b) { return {unpack_high64(a.lo, b.lo), unpack_high64(a.hi, b.hi)}; }
inline W256 join_lows(W256 a, W256 b) { return {a.lo, b.lo}; }
inline W256 join_highs(W256 a, W256 b) { return {a.hi, b.hi}; }
#endif

template <>
inline W256 load_as<W256>(const void* p) {
  // The offset is in bytes: the second half starts after four 32-bit values. The store below keeps
  // the same order.
  return wide(load(p), load(static_cast<const u8*>(p) + 16));
}
inline void store(void* p, W256 a) {
  store(p, low(a));
  store(static_cast<u8*>(p) + 16, high(a));
}

}  // namespace
}  // namespace h264
