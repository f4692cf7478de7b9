// The widest vectors of a tier, for kernels that run along rows of any length and address.
#pragma once

#include "simd/lanes.h"

namespace h264 {
namespace {

using Words = Lanes<16>;
using Octets = Bytes<16>;

template <class Pel, class Byte>
inline Byte* sample_address(Byte* row, i64 x) {
  return row + x * i64{sizeof(Pel)};
}

inline Words load_words(const u8* p) { return {Octets::load(p).v}; }
inline void store_words(u8* p, Words a) { Octets{a.v}.store(p); }

// Calls `step(x)` for runs of Step that cover `begin` to `end`, which hold at least one. The last run
// overlaps the one before it, so the step must not read what it writes.
template <int Step, class Function>
[[gnu::always_inline]] inline void cover(i64 begin, i64 end, Function step) {
  const i64 last = end - Step;
  for (i64 x = begin; x < last; x += Step) step(x);
  step(last);
}

// From codes of 0 to 65535 to their distance from 32768, and back.
inline Words flip_sign(Words a) { return a ^ Words::splat(0x8000); }

// join_blocks: `block(i)` gives the 128 bits number i.
// in_order: of two vectors packed into one, first all of the first, then all of the second.
// store_interleaved: the two results of interleaving, in the order of their lanes.
// add_neighbours: within each 128 bits, the sums of the pairs of lanes of a, then those of b.
// multiply_add_bytes: each pair of bytes times a pair of signed bytes, added. The sum must fit its lane.
#ifdef __AVX2__

template <class Block>
inline Words join_blocks(Block block) {
  return Words::join(block(0), block(1));
}
inline Words in_order(Words a) { return {_mm256_permute4x64_epi64(a.v, 0xD8)}; }
inline void store_interleaved(u8* p, Words low, Words high) {
  store_words(p, first_halves(low, high));
  store_words(p + sizeof(Words), second_halves(low, high));
}
inline Words add_neighbours(Words a, Words b) { return {_mm256_hadd_epi16(a.v, b.v)}; }
inline I32x8 add_neighbours(I32x8 a, I32x8 b) { return {_mm256_hadd_epi32(a.v, b.v)}; }
inline Octets smaller(Octets a, Octets b) { return {_mm256_min_epu8(a.v, b.v)}; }
inline Octets larger(Octets a, Octets b) { return {_mm256_max_epu8(a.v, b.v)}; }

#else

template <class Block>
inline Words join_blocks(Block block) {
  return block(0);
}
inline Words in_order(Words a) { return a; }
inline void store_interleaved(u8* p, Words low, Words high) {
  store_words(p, low);
  store_words(p + sizeof(Words), high);
}
inline Words add_neighbours(Words a, Words b) {
  const auto sums = [](Words x) { return as_pairs(x + Words{(as_pairs(x) << 16).v}) >> 16; };
  return pack(sums(a), sums(b));
}
inline I32x4 add_neighbours(I32x4 a, I32x4 b) {
  const __m128 x = _mm_castsi128_ps(a.v), y = _mm_castsi128_ps(b.v);
  return I32x4{_mm_castps_si128(_mm_shuffle_ps(x, y, 0x88))} +
         I32x4{_mm_castps_si128(_mm_shuffle_ps(x, y, 0xDD))};
}
inline Octets smaller(Octets a, Octets b) { return {_mm_min_epu8(a.v, b.v)}; }
inline Octets larger(Octets a, Octets b) { return {_mm_max_epu8(a.v, b.v)}; }

#endif

inline Words multiply_add_bytes(Words bytes, Words factors) {
#ifdef __SSSE3__
  return multiply_add(Octets{bytes.v}, factors);
#else
  return (bytes & Words::splat(0xFF)) * (factors << 8 >> 8) + shift_unsigned(bytes, 8) * (factors >> 8);
#endif
}

}  // namespace
}  // namespace h264
