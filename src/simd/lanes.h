// Vectors of 8-bit, 16-bit and 32-bit lanes for the tiers that have them: the one layer over the registers,
// for every folder with inner loops.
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

// Four 32-bit lanes in one SSE register. The type does not record a sign: < and >> read the lanes
// as signed, shift_unsigned as unsigned, and sums come out the same either way.
struct I32x4 {
  static constexpr int kLanes = 4;
  __m128i v;

  static I32x4 splat(int x) { return {_mm_set1_epi32(x)}; }
  // The value goes into lane 0 and the other three become 0, so adding the result changes a single
  // lane.
  static I32x4 first_lane(int x) { return {_mm_cvtsi32_si128(x)}; }
  static I32x4 repeat(I32x4 a) { return a; }  // in every 128 bits
  static I32x4 load(const i32* p) { return {_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))}; }
  static I32x4 load(const u32* p) { return {_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))}; }
  void store(i32* p) const { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), v); }

  friend I32x4 operator+(I32x4 a, I32x4 b) { return {_mm_add_epi32(a.v, b.v)}; }
  friend I32x4 operator-(I32x4 a, I32x4 b) { return {_mm_sub_epi32(a.v, b.v)}; }
  // One count, passed through a register, serves all lanes, so it need not be a constant. A count
  // of 32 or more gives 0.
  friend I32x4 operator<<(I32x4 a, int bits) { return {_mm_sll_epi32(a.v, _mm_cvtsi32_si128(bits))}; }
  // Copies of the sign come in from above, so results round down: -5 >> 1 is -3, not -2.
  friend I32x4 operator>>(I32x4 a, int bits) { return {_mm_sra_epi32(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I32x4 shift_unsigned(I32x4 a, int bits) { return {_mm_srl_epi32(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I32x4 operator&(I32x4 a, I32x4 b) { return {_mm_and_si128(a.v, b.v)}; }
  friend I32x4 operator|(I32x4 a, I32x4 b) { return {_mm_or_si128(a.v, b.v)}; }
  friend I32x4 operator^(I32x4 a, I32x4 b) { return {_mm_xor_si128(a.v, b.v)}; }
  // All bits where it holds.
  friend I32x4 operator<(I32x4 a, I32x4 b) { return {_mm_cmplt_epi32(a.v, b.v)}; }
  // Works bit by bit, so each mask lane must be all ones or all zeros, as operator< makes them.
  // Any other mask mixes bits of both values.
  friend I32x4 choose(I32x4 mask, I32x4 yes, I32x4 no) {
    return {_mm_or_si128(_mm_and_si128(mask.v, yes.v), _mm_andnot_si128(mask.v, no.v))};
  }
  // Gathers the top bit of each lane, so it takes plain numbers as well as masks from operator<.
  friend bool any_negative(I32x4 a) { return _mm_movemask_ps(_mm_castsi128_ps(a.v)) != 0; }

  // Left to the compiler: SSE2 has no such product, and constant factors become shifts and sums.
  friend I32x4 operator*(I32x4 a, I32x4 b) {
    using Four = u32 __attribute__((vector_size(16)));
    // The lanes are multiplied as u32 because unsigned overflow wraps by definition. The low 32
    // bits are the same for signed factors.
    return {reinterpret_cast<__m128i>(reinterpret_cast<Four>(a.v) * reinterpret_cast<Four>(b.v))};
  }
  friend I32x4 operator*(int a, I32x4 b) { return splat(a) * b; }
  friend I32x4 operator+(I32x4 a, int b) { return a + splat(b); }

  // With a = 0 1 2 3 and b = 4 5 6 7 this gives 0 4 1 5, and interleave_high32 gives 2 6 3 7.
  // Following both with the 64-bit pair completes a 4x4 transpose.
  friend I32x4 interleave_low32(I32x4 a, I32x4 b) { return {_mm_unpacklo_epi32(a.v, b.v)}; }
  friend I32x4 interleave_high32(I32x4 a, I32x4 b) { return {_mm_unpackhi_epi32(a.v, b.v)}; }
  friend I32x4 interleave_low64(I32x4 a, I32x4 b) { return {_mm_unpacklo_epi64(a.v, b.v)}; }
  friend I32x4 interleave_high64(I32x4 a, I32x4 b) { return {_mm_unpackhi_epi64(a.v, b.v)}; }
};

// 0xB1 picks lanes 1 0 3 2, so the two of each pair change places.
inline I32x4 swap_neighbours(I32x4 a) { return {_mm_shuffle_epi32(a.v, 0xB1)}; }

// Nothing to add at this width. It lets a kernel call fold on any vector and go on with 128 bits.
inline I32x4 fold(I32x4 a) { return a; }
inline u32 total(I32x4 a) {
  // 0x4E swaps the 64-bit halves: 1 2 3 4 becomes 4 6 4 6. Swapping neighbours and adding again
  // puts the total, 10, in lane 0. Sums wrap at 32 bits.
  const __m128i pairs = _mm_add_epi32(a.v, _mm_shuffle_epi32(a.v, 0x4E));
  return static_cast<u32>(_mm_cvtsi128_si32(_mm_add_epi32(pairs, _mm_shuffle_epi32(pairs, 0xB1))));
}

// Eight bytes from each address.
inline __m128i load_halves(const void* a, const void* b) {
  // The first load clears the upper half and the second fills it from b. Only eight bytes are read
  // at each address, with no need for alignment, and the casts to float change the type but no
  // bits.
  const __m128i first = _mm_loadl_epi64(static_cast<const __m128i*>(a));
  return _mm_castps_si128(_mm_loadh_pi(_mm_castsi128_ps(first), static_cast<const __m64*>(b)));
}

// The total of sums in every second lane; the others are 0.
inline u32 total_of_pairs(I32x4 a) {
  // Adds lanes 0 and 2, the places where distances leaves its sums. Lanes 1 and 3 are not looked
  // at, so a vector with values there needs total instead.
  return static_cast<u32>(_mm_cvtsi128_si32(_mm_add_epi32(a.v, _mm_unpackhi_epi64(a.v, a.v))));
}

// Eight 16-bit lanes, wide enough for samples and for their signed differences. As in I32x4, the
// operation decides about the sign: shifts with >>, comparisons, smaller and larger are signed,
// while rounded_average and multiply_high are not.
struct I16x8 {
  using Wide = I32x4;
  static constexpr int kLanes = 8;
  __m128i v;

  // The cast keeps the low 16 bits, so 65535 fills the lanes with ones, the same as -1.
  static I16x8 splat(int x) { return {_mm_set1_epi16(static_cast<i16>(x))}; }
  // Two values that take turns.
  static I16x8 splat(int even, int odd) { return {_mm_set1_epi32((odd * 65536) | (even & 0xFFFF))}; }
  static I16x8 repeat(I16x8 a) { return a; }  // in every 128 bits

  // Takes the lower eight bytes and ignores the rest. The new upper bytes are 0, so 200 stays 200
  // instead of turning negative.
  static I16x8 widen(__m128i bytes) {
#ifdef __SSE4_1__
    return {_mm_cvtepu8_epi16(bytes)};
#else
    return {_mm_unpacklo_epi8(bytes, _mm_setzero_si128())};
#endif
  }
  // Reads eight bytes and not sixteen, so a row of eight samples may end where its buffer ends.
  static I16x8 load(const u8* p) { return widen(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(p))); }
  static I16x8 load(const u16* p) { return {_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))}; }
  static I16x8 load(const i16* p) { return {_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))}; }
  // Four samples of each of two rows.
  static I16x8 load(const u8* a, const u8* b) {
    // Interleaving by 32 bits puts the four bytes of b right behind those of a: lanes 0 to 3 are
    // row a, lanes 4 to 7 row b.
    return widen(_mm_unpacklo_epi32(_mm_loadu_si32(a), _mm_loadu_si32(b)));
  }
  static I16x8 load(const u16* a, const u16* b) { return {load_halves(a, b)}; }

  // Four lanes, and zeros behind them.
  static I16x8 from_word(u64 word) { return {_mm_cvtsi64_si128(static_cast<i64>(word))}; }
  // Reads four samples only; lanes 4 to 7 become 0.
  static I16x8 load_half(const u8* p) { return widen(_mm_loadu_si32(p)); }
  static I16x8 load_half(const u16* p) { return {_mm_loadl_epi64(reinterpret_cast<const __m128i*>(p))}; }

  // Stores clip to what the destination can hold.
  void store(u8* p) const { _mm_storel_epi64(reinterpret_cast<__m128i*>(p), _mm_packus_epi16(v, v)); }
  // The 16-bit stores copy the lanes bit for bit: -1 lands as 65535. Values that may leave the
  // sample range have to go through clip_lanes first.
  void store(u16* p) const { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), v); }
  void store(i16* p) const { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), v); }
  void store_half(u8* p) const { _mm_storeu_si32(p, _mm_packus_epi16(v, v)); }
  void store_half(u16* p) const { _mm_storel_epi64(reinterpret_cast<__m128i*>(p), v); }
  void store(u8* a, u8* b) const {
    // Packing clips to 0 to 255 and leaves lanes 0 to 3 in the first four bytes. The shift by four
    // bytes below brings lanes 4 to 7 down for the second row.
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
    // One pack serves both rows: the bytes of a fill the lower half and those of b the upper.
    const __m128i bytes = _mm_packus_epi16(a.v, b.v);
    _mm_storel_epi64(reinterpret_cast<__m128i*>(pa), bytes);
    _mm_storel_epi64(reinterpret_cast<__m128i*>(pb), _mm_unpackhi_epi64(bytes, bytes));
  }

  friend I16x8 operator+(I16x8 a, I16x8 b) { return {_mm_add_epi16(a.v, b.v)}; }
  friend I16x8 operator-(I16x8 a, I16x8 b) { return {_mm_sub_epi16(a.v, b.v)}; }
  // Keeps the low 16 bits of each product, which are the same for signed and unsigned factors.
  friend I16x8 operator*(I16x8 a, I16x8 b) { return {_mm_mullo_epi16(a.v, b.v)}; }
  friend I16x8 operator<<(I16x8 a, int bits) { return {_mm_sll_epi16(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I16x8 operator>>(I16x8 a, int bits) { return {_mm_sra_epi16(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I16x8 shift_unsigned(I16x8 a, int bits) { return {_mm_srl_epi16(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I16x8 operator&(I16x8 a, I16x8 b) { return {_mm_and_si128(a.v, b.v)}; }
  friend I16x8 operator|(I16x8 a, I16x8 b) { return {_mm_or_si128(a.v, b.v)}; }
  friend I16x8 operator^(I16x8 a, I16x8 b) { return {_mm_xor_si128(a.v, b.v)}; }
  friend I16x8 add_saturated_unsigned(I16x8 a, I16x8 b) { return {_mm_adds_epu16(a.v, b.v)}; }
  // Stops at 0 instead of wrapping. For unsigned lanes, the | of a less b and b less a is thus
  // their distance, as one of the two is always 0.
  friend I16x8 subtract_saturated_unsigned(I16x8 a, I16x8 b) { return {_mm_subs_epu16(a.v, b.v)}; }
  friend I16x8 add_saturated(I16x8 a, I16x8 b) { return {_mm_adds_epi16(a.v, b.v)}; }
  friend I16x8 subtract_saturated(I16x8 a, I16x8 b) { return {_mm_subs_epi16(a.v, b.v)}; }
  // The comparison is signed, here and in larger: a 16-bit value of 32768 or more counts as
  // negative.
  friend I16x8 smaller(I16x8 a, I16x8 b) { return {_mm_min_epi16(a.v, b.v)}; }
  friend I16x8 larger(I16x8 a, I16x8 b) { return {_mm_max_epi16(a.v, b.v)}; }
  // Gives (a + b + 1) >> 1 without losing the carry, so 3 and 4 give 4. Lanes count as unsigned:
  // -1 and 1 would give 32768, so signed values need an offset first.
  friend I16x8 rounded_average(I16x8 a, I16x8 b) { return {_mm_avg_epu16(a.v, b.v)}; }
  friend I16x8 magnitude(I16x8 a) {
#ifdef __SSSE3__
    return {_mm_abs_epi16(a.v)};
#else
    // The larger of a and -a. In both branches -32768 stays as it is, since 32768 doesn't fit a
    // signed lane; read as unsigned, the result is still right.
    return {_mm_max_epi16(a.v, _mm_sub_epi16(_mm_setzero_si128(), a.v))};
#endif
  }

  // All bits where it holds.
  friend I16x8 operator<(I16x8 a, I16x8 b) { return {_mm_cmplt_epi16(a.v, b.v)}; }
  // As for 32 bits, each lane of the mask must be all ones or all zeros.
  friend I16x8 choose(I16x8 mask, I16x8 yes, I16x8 no) {
    return {_mm_or_si128(_mm_and_si128(mask.v, yes.v), _mm_andnot_si128(mask.v, no.v))};
  }
  // Looks at the top bit of each byte only, so it is for masks from comparisons. A lane holding 1
  // would pass as empty; is_zero is the test for plain values.
  friend bool is_empty(I16x8 mask) { return _mm_movemask_epi8(mask.v) == 0; }
  friend bool is_zero(I16x8 a) {
    // Every byte is compared with 0, and all sixteen bits of the result must be set.
    return _mm_movemask_epi8(_mm_cmpeq_epi8(a.v, _mm_setzero_si128())) == 0xFFFF;
  }

  // Lanes alternate, a first: a0 b0 a1 b1 a2 b2 a3 b3. This is the order multiply_add wants to
  // weigh a against b, with splat(even, odd) as the factors.
  friend I16x8 interleave_low(I16x8 a, I16x8 b) { return {_mm_unpacklo_epi16(a.v, b.v)}; }
  friend I16x8 interleave_high(I16x8 a, I16x8 b) { return {_mm_unpackhi_epi16(a.v, b.v)}; }
  friend I16x8 interleave_low32(I16x8 a, I16x8 b) { return {_mm_unpacklo_epi32(a.v, b.v)}; }
  friend I16x8 interleave_high32(I16x8 a, I16x8 b) { return {_mm_unpackhi_epi32(a.v, b.v)}; }
  friend I16x8 interleave_low64(I16x8 a, I16x8 b) { return {_mm_unpacklo_epi64(a.v, b.v)}; }
  friend I16x8 interleave_high64(I16x8 a, I16x8 b) { return {_mm_unpackhi_epi64(a.v, b.v)}; }

  // The upper half of each product, both factors without a sign.
  friend I16x8 multiply_high(I16x8 a, I16x8 b) { return {_mm_mulhi_epu16(a.v, b.v)}; }
  // Both factors are signed here, and the result is rounded down: -1 times 1 gives -1, not 0.
  friend I16x8 multiply_high_signed(I16x8 a, I16x8 b) { return {_mm_mulhi_epi16(a.v, b.v)}; }
  // Products of the lanes, added in pairs.
  friend I32x4 multiply_add(I16x8 a, I16x8 b) { return {_mm_madd_epi16(a.v, b.v)}; }
};

// Lanes Start to Start + 7 of two vectors side by side.
template <int Start>
inline I16x8 window(I16x8 a, I16x8 b) {
  // Start runs from 0 to 8. At the two ends the answer is one whole vector, so no shift is needed.
  if constexpr (Start == 0) return a;
  if constexpr (Start == 8) return b;
#ifdef __SSSE3__
  // The later vector comes first in the call because it is the upper half of the joined 32 bytes.
  // Start = 3 drops six bytes and yields a3 to a7, then b0 to b2.
  return {_mm_alignr_epi8(b.v, a.v, 2 * Start)};
#else
  // The same from two shifts that fill with zeros: for Start = 3, a moves down 6 bytes, b moves up
  // 10, and the parts don't overlap.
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
  // The instruction gives (a * factor + 16384) >> 15, and a factor of 1 << (15 - Bits) makes that
  // (a + half) >> Bits without overflow in the sum. With Bits = 5 the factor is 1024, and 48 gives
  // 65536 >> 15 = 2. Bits must be at least 1, as 1 << 15 doesn't fit a signed lane.
  return {_mm_mulhrs_epi16(a.v, _mm_set1_epi16(1 << (15 - Bits)))};
}
#endif

// The first four lanes from the places that `Places` names, two bits for each.
template <int Places>
inline I16x8 shuffle_first_half(I16x8 a) {
  // The lowest two bits name the source of lane 0. Lanes 4 to 7 pass through unchanged.
  return {_mm_shufflelo_epi16(a.v, Places)};
}

inline I16x8 reverse(I16x8 a) {
  // 0x1B reverses the four lanes within each half, giving 3 2 1 0 7 6 5 4; swapping the halves
  // then gives 7 down to 0.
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
  template <class... Byte>
  static U8x16 of(Byte... bytes) {
    // Takes exactly sixteen bytes, the first one for lane 0.
    return {_mm_setr_epi8(bytes...)};
  }
  static U8x16 load(const u8* p) { return {_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))}; }
  // Eight of each of two rows, or four of each of four.
  static U8x16 load(const u8* a, const u8* b) { return {load_halves(a, b)}; }
  static U8x16 load(const u8* a, const u8* b, const u8* c, const u8* d) {
    // The rows end up one behind the other: a in bytes 0 to 3, then b, c and d.
    return {_mm_unpacklo_epi64(_mm_unpacklo_epi32(_mm_loadu_si32(a), _mm_loadu_si32(b)),
                               _mm_unpacklo_epi32(_mm_loadu_si32(c), _mm_loadu_si32(d)))};
  }
  void store(u8* p) const { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), v); }

  friend U8x16 rounded_average(U8x16 a, U8x16 b) { return {_mm_avg_epu8(a.v, b.v)}; }
  // The sum of each eight in the first of two lanes; the second is 0.
  friend I32x4 distances(U8x16 a, U8x16 b) { return {_mm_sad_epu8(a.v, b.v)}; }

  // Interleaving with a vector of zeros widens the samples to 16 bits; interleaving two rows sets
  // up the pairs for multiply_add.
  friend U8x16 interleave_low(U8x16 a, U8x16 b) { return {_mm_unpacklo_epi8(a.v, b.v)}; }
  friend U8x16 interleave_high(U8x16 a, U8x16 b) { return {_mm_unpackhi_epi8(a.v, b.v)}; }
#ifdef __SSSE3__
  friend U8x16 second_and_first_half(U8x16 a, U8x16 b) { return {_mm_alignr_epi8(b.v, a.v, 8)}; }
  // A place with its top bit set gives 0; otherwise its low four bits choose the byte of a.
  friend U8x16 shuffle(U8x16 a, U8x16 places) { return {_mm_shuffle_epi8(a.v, places.v)}; }
  // Each pair of samples times a pair of signed factors, added.
  friend I16x8 multiply_add(U8x16 a, I16x8 factors) { return {_mm_maddubs_epi16(a.v, factors.v)}; }
#endif
};

// Clips to 8 bits.
inline U8x16 pack_bytes(I16x8 low, I16x8 high) { return {_mm_packus_epi16(low.v, high.v)}; }
// Clips to the signed range, so 40000 becomes 32767. Use pack_unsigned for values up to 65535.
inline I16x8 pack(I32x4 low, I32x4 high) { return {_mm_packs_epi32(low.v, high.v)}; }

// The lanes with their sign, in 32 bits.
inline I32x4 widen_low(I16x8 a) { return I32x4{_mm_unpacklo_epi16(a.v, a.v)} >> 16; }
// Each lane is doubled to fill 32 bits, and the signed shift drops the lower copy: -2 becomes
// 0xFFFEFFFE, then -2 again.
inline I32x4 widen_high(I16x8 a) { return I32x4{_mm_unpackhi_epi16(a.v, a.v)} >> 16; }

// Each pair of lanes as one of 32 bits, the first one low.
inline I32x4 as_pairs(I16x8 a) { return {a.v}; }

// Values of 0 to 65535.
inline I16x8 pack_unsigned(I32x4 low, I32x4 high) {
#ifdef __SSE4_1__
  return {_mm_packus_epi32(low.v, high.v)};
#else
  // SSE2 packs 32-bit lanes with signed clipping only, which would turn 40000 into 32767. The two
  // shifts reread the low 16 bits as signed, here -25536, which packs unclipped to the bits of
  // 40000. Values outside the stated range wrap here but clip in the other branch.
  return pack(low << 16 >> 16, high << 16 >> 16);
#endif
}

// Which of sixteen lanes aren't 0: bit i for lane i.
inline u32 nonzero_lanes(I16x8 low, I16x8 high) {
  const __m128i bytes = _mm_packs_epi16(low.v, high.v);  // saturation never makes a 0
  // The comparison marks the lanes that are 0, so the xor turns the mask round.
  return 0xFFFF ^ static_cast<u32>(_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_setzero_si128())));
}

// Which groups of four lanes aren't 0, the first one in the highest bit.
inline u32 nonzero_quads(I16x8 a) {
  // Each lane gives two bits of the mask, so a group of four takes one byte of it, and 0xFF means
  // all four are 0.
  const int zeros = _mm_movemask_epi8(_mm_cmpeq_epi16(a.v, _mm_setzero_si128()));
  return ((zeros & 0xFF) != 0xFF ? 2 : 0) | (zeros >> 8 != 0xFF ? 1 : 0);
}

// The bits that each lane's magnitude takes.
inline I16x8 bit_widths(I16x8 a) {
  // A float's exponent is the place of the first bit plus 127, and 0 for 0.
  const auto exponents = [](I32x4 x) {
    // The shift left pushes out the float's sign, so no magnitude is needed first, and the shift
    // right leaves the bare exponent. 16-bit values fit a float exactly, so none is rounded up to
    // the next power of two.
    return shift_unsigned(I32x4{_mm_castps_si128(_mm_cvtepi32_ps(x.v))} << 1, 24);
  };
  // -5 has exponent 129 and gives 3 bits; 1 has 127 and gives 1. For 0 the exponent is 0, and the
  // saturated subtraction keeps it at 0 instead of wrapping.
  return subtract_saturated_unsigned(pack(exponents(widen_low(a)), exponents(widen_high(a))),
                                     I16x8::splat(126));
}

#ifdef __SSSE3__
// Bytes from the places that `places` names; 128 gives a zero.
inline I16x8 shuffle(I16x8 a, U8x16 places) { return {_mm_shuffle_epi8(a.v, places.v)}; }
#endif

#ifdef __AVX2__

// Eight 32-bit lanes in one AVX2 register. The type of the same name in the other branch offers
// the operations shared kernels need from two SSE registers.
struct I32x8 {
  static constexpr int kLanes = 8;
  __m256i v;

  static I32x8 splat(int x) { return {_mm256_set1_epi32(x)}; }
  static I32x8 repeat(I32x4 a) { return {_mm256_broadcastsi128_si256(a.v)}; }
  static I32x8 join(I32x4 low, I32x4 high) {
    // The cast leaves the upper half undefined, and the insertion then fills it.
    return {_mm256_inserti128_si256(_mm256_castsi128_si256(low.v), high.v, 1)};
  }
  // Keeps the lanes in order across the whole register, unlike interleaving, which stays within
  // each 128 bits.
  static I32x8 widen(I16x8 a) { return {_mm256_cvtepi16_epi32(a.v)}; }
  static I32x8 load(const i32* p) { return {_mm256_loadu_si256(reinterpret_cast<const __m256i*>(p))}; }
  void store(i32* p) const { _mm256_storeu_si256(reinterpret_cast<__m256i*>(p), v); }
  friend I32x4 low_half(I32x8 a) { return {_mm256_castsi256_si128(a.v)}; }
  friend I32x4 high_half(I32x8 a) { return {_mm256_extracti128_si256(a.v, 1)}; }

  friend I32x8 operator-(I32x8 a, I32x8 b) { return {_mm256_sub_epi32(a.v, b.v)}; }
  friend I32x8 operator+(I32x8 a, I32x8 b) { return {_mm256_add_epi32(a.v, b.v)}; }
  friend I32x8 operator<<(I32x8 a, int bits) { return {_mm256_sll_epi32(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I32x8 operator>>(I32x8 a, int bits) { return {_mm256_sra_epi32(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I32x8 shift_unsigned(I32x8 a, int bits) { return {_mm256_srl_epi32(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I32x8 operator&(I32x8 a, I32x8 b) { return {_mm256_and_si256(a.v, b.v)}; }
  friend I32x8 operator*(I32x8 a, I32x8 b) { return {_mm256_mullo_epi32(a.v, b.v)}; }
  friend I32x8 magnitude(I32x8 a) { return {_mm256_abs_epi32(a.v)}; }

  friend I32x8 interleave_low32(I32x8 a, I32x8 b) { return {_mm256_unpacklo_epi32(a.v, b.v)}; }
  friend I32x8 interleave_high32(I32x8 a, I32x8 b) { return {_mm256_unpackhi_epi32(a.v, b.v)}; }
  friend I32x8 interleave_low64(I32x8 a, I32x8 b) { return {_mm256_unpacklo_epi64(a.v, b.v)}; }
  friend I32x8 interleave_high64(I32x8 a, I32x8 b) { return {_mm256_unpackhi_epi64(a.v, b.v)}; }
  // These two do cross the 128-bit border: first_halves joins the lower halves of a and b,
  // second_halves the upper ones.
  friend I32x8 first_halves(I32x8 a, I32x8 b) { return {_mm256_permute2x128_si256(a.v, b.v, 0x20)}; }
  friend I32x8 second_halves(I32x8 a, I32x8 b) { return {_mm256_permute2x128_si256(a.v, b.v, 0x31)}; }
};

inline I32x8 swap_neighbours(I32x8 a) { return {_mm256_shuffle_epi32(a.v, 0xB1)}; }

struct I16x16 {
  using Wide = I32x8;
  static constexpr int kLanes = 16;
  __m256i v;

  static I16x16 splat(int x) { return {_mm256_set1_epi16(static_cast<i16>(x))}; }
  static I16x16 splat(int even, int odd) { return {_mm256_set1_epi32((odd * 65536) | (even & 0xFFFF))}; }

  static I16x16 repeat(I16x8 a) { return {_mm256_broadcastsi128_si256(a.v)}; }
  static I16x16 join(I16x8 low, I16x8 high) {
    return {_mm256_inserti128_si256(_mm256_castsi128_si256(low.v), high.v, 1)};
  }
  static I16x16 widen(U8x16 bytes) { return {_mm256_cvtepu8_epi16(bytes.v)}; }
  static I16x16 load(const u8* p) { return widen(U8x16::load(p)); }
  static I16x16 load(const u16* p) { return {_mm256_loadu_si256(reinterpret_cast<const __m256i*>(p))}; }
  static I16x16 load(const i16* p) { return {_mm256_loadu_si256(reinterpret_cast<const __m256i*>(p))}; }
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
    // Packing v with itself leaves its bytes in quarters 0 and 2, each with a copy behind it. 0x08
    // moves those two next to each other in the lower half.
    const __m256i bytes = _mm256_permute4x64_epi64(_mm256_packus_epi16(v, v), 0x08);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p), _mm256_castsi256_si128(bytes));
  }
  void store(u16* p) const { _mm256_storeu_si256(reinterpret_cast<__m256i*>(p), v); }
  void store(i16* p) const { _mm256_storeu_si256(reinterpret_cast<__m256i*>(p), v); }
  friend I16x8 low_half(I16x16 a) { return {_mm256_castsi256_si128(a.v)}; }
  friend I16x8 high_half(I16x16 a) { return {_mm256_extracti128_si256(a.v, 1)}; }

  friend void store_both(I16x16 a, I16x16 b, u8* pa, u8* pb) {
    // Packing works per 128 bits and leaves the quarters as a, b, a, b. 0xD8 takes them in the
    // order 0 2 1 3, so each row is whole again.
    const __m256i bytes = _mm256_permute4x64_epi64(_mm256_packus_epi16(a.v, b.v), 0xD8);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(pa), _mm256_castsi256_si128(bytes));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(pb), _mm256_extracti128_si256(bytes, 1));
  }

  friend I16x16 operator+(I16x16 a, I16x16 b) { return {_mm256_add_epi16(a.v, b.v)}; }
  friend I16x16 operator-(I16x16 a, I16x16 b) { return {_mm256_sub_epi16(a.v, b.v)}; }
  friend I16x16 operator*(I16x16 a, I16x16 b) { return {_mm256_mullo_epi16(a.v, b.v)}; }
  friend I16x16 operator<<(I16x16 a, int bits) { return {_mm256_sll_epi16(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I16x16 operator>>(I16x16 a, int bits) { return {_mm256_sra_epi16(a.v, _mm_cvtsi32_si128(bits))}; }
  friend I16x16 shift_unsigned(I16x16 a, int bits) {
    return {_mm256_srl_epi16(a.v, _mm_cvtsi32_si128(bits))};
  }
  friend I16x16 operator&(I16x16 a, I16x16 b) { return {_mm256_and_si256(a.v, b.v)}; }
  friend I16x16 operator|(I16x16 a, I16x16 b) { return {_mm256_or_si256(a.v, b.v)}; }
  friend I16x16 operator^(I16x16 a, I16x16 b) { return {_mm256_xor_si256(a.v, b.v)}; }
  friend I16x16 add_saturated_unsigned(I16x16 a, I16x16 b) { return {_mm256_adds_epu16(a.v, b.v)}; }
  friend I16x16 subtract_saturated_unsigned(I16x16 a, I16x16 b) { return {_mm256_subs_epu16(a.v, b.v)}; }
  friend I16x16 add_saturated(I16x16 a, I16x16 b) { return {_mm256_adds_epi16(a.v, b.v)}; }
  friend I16x16 subtract_saturated(I16x16 a, I16x16 b) { return {_mm256_subs_epi16(a.v, b.v)}; }
  friend I16x16 smaller(I16x16 a, I16x16 b) { return {_mm256_min_epi16(a.v, b.v)}; }
  friend I16x16 larger(I16x16 a, I16x16 b) { return {_mm256_max_epi16(a.v, b.v)}; }
  friend I16x16 rounded_average(I16x16 a, I16x16 b) { return {_mm256_avg_epu16(a.v, b.v)}; }
  friend I16x16 magnitude(I16x16 a) { return {_mm256_abs_epi16(a.v)}; }

  friend bool is_zero(I16x16 a) { return _mm256_testz_si256(a.v, a.v); }

  friend I16x16 interleave_low(I16x16 a, I16x16 b) { return {_mm256_unpacklo_epi16(a.v, b.v)}; }
  friend I16x16 interleave_high(I16x16 a, I16x16 b) { return {_mm256_unpackhi_epi16(a.v, b.v)}; }
  friend I16x16 interleave_low32(I16x16 a, I16x16 b) { return {_mm256_unpacklo_epi32(a.v, b.v)}; }
  friend I16x16 interleave_high32(I16x16 a, I16x16 b) { return {_mm256_unpackhi_epi32(a.v, b.v)}; }
  friend I16x16 interleave_low64(I16x16 a, I16x16 b) { return {_mm256_unpacklo_epi64(a.v, b.v)}; }
  friend I16x16 interleave_high64(I16x16 a, I16x16 b) { return {_mm256_unpackhi_epi64(a.v, b.v)}; }

  friend I16x16 multiply_high(I16x16 a, I16x16 b) { return {_mm256_mulhi_epu16(a.v, b.v)}; }
  friend I16x16 multiply_high_signed(I16x16 a, I16x16 b) { return {_mm256_mulhi_epi16(a.v, b.v)}; }
  friend I32x8 multiply_add(I16x16 a, I16x16 b) { return {_mm256_madd_epi16(a.v, b.v)}; }
};

inline I16x16 next_lane(I16x16 a) { return {_mm256_srli_epi32(a.v, 16)}; }

// Adds lane i + 8 to lane i; the sums wrap at 16 bits.
inline I16x8 fold(I16x16 a) { return low_half(a) + high_half(a); }
inline I32x8 as_pairs(I16x16 a) { return {a.v}; }

inline u32 nonzero_quads(I16x16 a) {
  const __m256i zeros = _mm256_cmpeq_epi64(a.v, _mm256_setzero_si256());
  // The inversion also sets the bits above the four of the mask, so the next line picks out each
  // bit by itself.
  const int m = ~_mm256_movemask_pd(_mm256_castsi256_pd(zeros));
  // Reverses the four bits so the first group ends up highest, as in the I16x8 version: if only
  // group 2 isn't 0, m & 4 is set and the result is 2.
  return static_cast<u32>((m & 1) << 3 | (m & 2) << 1 | (m >> 1 & 2) | (m >> 3 & 1));
}

// Within each 128 bits, by the same places.
inline I16x16 shuffle(I16x16 a, U8x16 places) {
  return {_mm256_shuffle_epi8(a.v, _mm256_broadcastsi128_si256(places.v))};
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
  void store(u8* a, u8* b) const {
    U8x16{_mm256_castsi256_si128(v)}.store(a);
    U8x16{_mm256_extracti128_si256(v, 1)}.store(b);
  }

  friend U8x32 rounded_average(U8x32 a, U8x32 b) { return {_mm256_avg_epu8(a.v, b.v)}; }
  // The four sums land in lanes 0, 2, 4 and 6. After fold they sit in lanes 0 and 2, as
  // total_of_pairs expects.
  friend I32x8 distances(U8x32 a, U8x32 b) { return {_mm256_sad_epu8(a.v, b.v)}; }

  friend U8x32 interleave_low(U8x32 a, U8x32 b) { return {_mm256_unpacklo_epi8(a.v, b.v)}; }
  friend U8x32 interleave_high(U8x32 a, U8x32 b) { return {_mm256_unpackhi_epi8(a.v, b.v)}; }
  // Within each 128 bits, by the same places.
  friend U8x32 shuffle(U8x32 a, U8x16 places) {
    return {_mm256_shuffle_epi8(a.v, _mm256_broadcastsi128_si256(places.v))};
  }
  // The samples are unsigned and the factors signed, and each sum of two products is clipped to 16
  // bits: 255 with factors of 127 and 127 gives 32767, not 64770.
  friend I16x16 multiply_add(U8x32 a, I16x16 factors) { return {_mm256_maddubs_epi16(a.v, factors.v)}; }
};

// Leaves the quarters as low, high, low, high. That is in order for vectors made by interleave_low
// and interleave_high, but two plain rows need the reordering that store_both does.
inline U8x32 pack_bytes(I16x16 low, I16x16 high) { return {_mm256_packus_epi16(low.v, high.v)}; }
inline I16x16 pack(I32x8 low, I32x8 high) { return {_mm256_packs_epi32(low.v, high.v)}; }

template <int Width>
using Lanes = std::conditional_t<(Width >= 16), I16x16, I16x8>;
template <int Width>
using Bytes = std::conditional_t<(Width >= 16), U8x32, U8x16>;

#else

// What an I16x8 widens to, in two registers.
struct I32x8 {
  static constexpr int kLanes = 8;
  // low holds lanes 0 to 3 and high lanes 4 to 7, the same split that low_half and high_half make
  // of an AVX2 register.
  I32x4 low, high;

  static I32x8 splat(int x) { return {I32x4::splat(x), I32x4::splat(x)}; }
  static I32x8 join(I32x4 low, I32x4 high) { return {low, high}; }
  static I32x8 widen(I16x8 a) {
    // The shift gives 0 or -1, which is just the upper half that each lane needs in 32 bits: -2
    // becomes 0xFFFE below 0xFFFF.
    const I16x8 sign = a >> 15;
    return {as_pairs(interleave_low(a, sign)), as_pairs(interleave_high(a, sign))};
  }
  static I32x8 load(const i32* p) { return {I32x4::load(p), I32x4::load(p + 4)}; }
  void store(i32* p) const {
    low.store(p);
    high.store(p + 4);
  }
  friend I32x4 low_half(I32x8 a) { return a.low; }
  friend I32x4 high_half(I32x8 a) { return a.high; }

  friend I32x8 operator+(I32x8 a, I32x8 b) { return {a.low + b.low, a.high + b.high}; }
  friend I32x8 operator-(I32x8 a, I32x8 b) { return {a.low - b.low, a.high - b.high}; }
  friend I32x8 operator*(I32x8 a, I32x8 b) { return {a.low * b.low, a.high * b.high}; }
  friend I32x8 operator&(I32x8 a, I32x8 b) { return {a.low & b.low, a.high & b.high}; }
  friend I32x8 operator>>(I32x8 a, int bits) { return {a.low >> bits, a.high >> bits}; }
  friend I32x8 magnitude(I32x8 a) {
    // The sign is 0 or -1. Flipping the bits and subtracting -1 negates: -5 becomes 4, then 5. The
    // lowest 32-bit value stays as it is.
    const I32x8 sign = a >> 31;
    return I32x8{a.low ^ sign.low, a.high ^ sign.high} - sign;
  }

  friend I32x8 interleave_low32(I32x8 a, I32x8 b) {
    // Each register is interleaved by itself, which gives the same lane order as AVX2 and lets one
    // kernel serve both.
    return {interleave_low32(a.low, b.low), interleave_low32(a.high, b.high)};
  }
  friend I32x8 interleave_high32(I32x8 a, I32x8 b) {
    return {interleave_high32(a.low, b.low), interleave_high32(a.high, b.high)};
  }
  friend I32x8 interleave_low64(I32x8 a, I32x8 b) {
    return {interleave_low64(a.low, b.low), interleave_low64(a.high, b.high)};
  }
  friend I32x8 interleave_high64(I32x8 a, I32x8 b) {
    return {interleave_high64(a.low, b.low), interleave_high64(a.high, b.high)};
  }
  friend I32x8 first_halves(I32x8 a, I32x8 b) { return {a.low, b.low}; }
  friend I32x8 second_halves(I32x8 a, I32x8 b) { return {a.high, b.high}; }
};

// Width makes no difference here, so a row of 16 takes two vectors. Loops have to advance by
// kLanes and not by Width.
template <int Width>
using Lanes = I16x8;
template <int Width>
using Bytes = U8x16;

#endif

// Stands behind both branches and uses only low_half and high_half, so it fits either I32x8.
inline I32x4 fold(I32x8 a) { return low_half(a) + high_half(a); }
inline u32 total(I32x8 a) { return total(fold(a)); }

template <class V>
inline void store_both(V a, V b, u16* pa, u16* pb) {
  // 16-bit lanes need no packing, so each vector is stored by itself and nothing is clipped,
  // unlike in the versions for bytes.
  a.store(pa);
  b.store(pb);
}

template <int Depth, class V>
inline V clip_lanes(V v) {
  // The comparisons are signed: a negative lane becomes 0, but so does a sum that has wrapped past
  // 32767. Intermediate values must stay within the signed range.
  return smaller(larger(v, V::splat(0)), V::splat(kMaxPel<Depth>));
}

}  // namespace
}  // namespace h264
