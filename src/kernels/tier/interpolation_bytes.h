// Interpolation of 8-bit samples where the processor multiplies bytes: pairs of neighbours by pairs of taps.
//
// Sums leave out the rounding terms: rounded_shift adds them. These kernels load whole vectors and so read
// further to the right than the others.
#pragma once

#ifdef __SSSE3__

#include "kernels/tier/interpolation_lanes.h"

namespace h264 {
namespace {

// Two factors that take turns, as multiply_add takes them with bytes.
template <class V>
inline V byte_pair(int even, int odd) {
  return V::splat((even & 0xFF) | (odd * 256));
}

// The six taps on three pairs of neighbours.
template <class Samples>
inline typename Samples::Words six_tap_pairs(Samples ab, Samples cd, Samples ef) {
  using V = typename Samples::Words;
  return multiply_add(ab, byte_pair<V>(1, -5)) + multiply_add(cd, byte_pair<V>(20, 20)) +
         multiply_add(ef, byte_pair<V>(-5, 1));
}

// Clips the samples and puts the columns together again.
template <class V>
inline auto join_columns(V even, V odd) {
  const U8x16 turns = U8x16::of(0, 8, 1, 9, 2, 10, 3, 11, 4, 12, 5, 13, 6, 14, 7, 15);
  return shuffle(pack_bytes(even, odd), turns);
}

// Centre samples from the sums of six rows, as in centre_from_sums.
template <class V>
inline V centre_sample(const V* sums) {
  const V outer = sums[0] + sums[5], middle = sums[1] + sums[4], inner = sums[2] + sums[3];
  const V step = subtract_saturated((outer - middle) >> 2, middle - inner);
  return rounded_shift<6>((step >> 2) + inner);
}

// Vertical half samples between rows 2 and 3 of six; p is in the first.
template <class Samples>
inline Samples half_below(const u8* p, int stride) {
  Samples row[6];
  for (int i = 0; i < 6; ++i) row[i] = Samples::load(p + i * stride);
  return pack_bytes(
      rounded_shift<5>(six_tap_pairs(interleave_low(row[0], row[1]), interleave_low(row[2], row[3]),
                                     interleave_low(row[4], row[5]))),
      rounded_shift<5>(six_tap_pairs(interleave_high(row[0], row[1]), interleave_high(row[2], row[3]),
                                     interleave_high(row[4], row[5]))));
}

// As many columns as fill a vector. src and planes are in the first row and column; h is at most 16.
//
// Pairs of neighbours start at every second column, so the horizontal sums part in two.
template <class Samples>
inline void halfpel_rows(const u8* src, u8* planes, int h, int stride) {
  using V = typename Samples::Words;
  V even[16 + 6], odd[16 + 6];
  u8* out = planes;
  for (int row = 0; row < h + 6; ++row, src += stride, out += 128) {
    const V e = six_tap_pairs(Samples::load(src - 2), Samples::load(src), Samples::load(src + 2));
    const V o = six_tap_pairs(Samples::load(src - 1), Samples::load(src + 1), Samples::load(src + 3));
    even[row] = e;
    odd[row] = o;
    Samples::load(src).store(out);
    join_columns(rounded_shift<5>(e), rounded_shift<5>(o)).store(out + 32);
  }
  out = planes + 2 * 128;
  for (int row = 0; row <= h; ++row) half_below<Samples>(planes + 128 * row, 128).store(out + 128 * row + 64);
  for (int row = 0; row <= h; ++row) {
    join_columns(centre_sample(even + row), centre_sample(odd + row)).store(out + 128 * row + 96);
  }
}

inline void halfpel_planes_bytes(const u8* src, u8* planes, int w, int h, int stride) {
  using Wide = Bytes<16>;
  src -= 3 * stride + 1;
  if (w + 2 <= 16) return halfpel_rows<U8x16>(src, planes, h, stride);
  halfpel_rows<Wide>(src, planes, h, stride);
  if constexpr (Wide::kLanes == 16) halfpel_column<I16x8, u8, 8>(src + 16, planes + 16, h, stride);
}

// Chroma: the weights of a row's pairs, and of the row below it. All four add up to 64, so that both bytes of
// a pair can be multiplied at once.
struct ChromaWeights {
  I16x8 above, below;

  ChromaWeights(int dx, int dy)
      : above(I16x8::splat((8 - dx + 256 * dx) * (8 - dy))), below(I16x8::splat((8 - dx + 256 * dx) * dy)) {}

  I16x8 operator()(U8x16 pairs, U8x16 next) const {
    return rounded_shift<6>(multiply_add(pairs, above) + multiply_add(next, below));
  }
};

inline void chroma_mc_8_bytes(u8* dst, const u8* src, int h, int stride, int dx, int dy) {
  const ChromaWeights weigh(dx, dy);
  const U8x16 neighbours = U8x16::of(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8);
  U8x16 pairs = shuffle(U8x16::load(src), neighbours);
  for (; h > 0; h -= 2, dst += 16) {
    const U8x16 next = shuffle(U8x16::load(src + stride), neighbours);
    src += 2 * stride;
    const U8x16 last = shuffle(U8x16::load(src), neighbours);
    pack_bytes(weigh(pairs, next), weigh(next, last)).store(dst);
    pairs = last;
  }
}

// Two rows share a vector.
inline void chroma_mc_4_bytes(u8* dst, const u8* src, int h, int stride, int dx, int dy) {
  const ChromaWeights weigh(dx, dy);
  const U8x16 neighbours = U8x16::of(0, 1, 1, 2, 2, 3, 3, 4, 8, 9, 9, 10, 10, 11, 11, 12);
  U8x16 rows = shuffle(U8x16::load(src, src), neighbours);
  for (; h > 0; h -= 2, dst += 16) {
    const u8* below = src + stride;
    src = below + stride;
    const U8x16 next = shuffle(U8x16::load(below, src), neighbours);
    weigh(second_and_first_half(rows, next), next).store(dst, dst + 8);
    rows = next;
  }
}

}  // namespace
}  // namespace h264

#endif
