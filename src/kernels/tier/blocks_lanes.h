// Explicit weighted prediction on vectors.
#pragma once

#include "kernels/tier/blocks.h"
#include "simd/lanes.h"

namespace h264 {
namespace {

// Rows of 32 bytes: compilers copy them by halves, and average them through memory.
inline void copy_16xh_lanes(u16* dst, const u16* src, int ds, int ss, int h) {
  using V = Lanes<16>;
  each_row(h, [&] {
    for (int x = 0; x < 16; x += V::kLanes) V::load(src + x).store(dst + x);
    dst += ds;
    src += ss;
  });
}

// Rows are taken in whole vectors with no scalar tail, so Width has to be a multiple of V::kLanes;
// otherwise the last store would write past the row.
template <int Width>
void avg_wxh_lanes(u16* dst, const u16* a, const u16* b, int ds, int ss, int h) {
  using V = Lanes<Width>;
  each_row(h, [&] {
    for (int x = 0; x < Width; x += V::kLanes) rounded_average(V::load(a + x), V::load(b + x)).store(dst + x);
    dst += ds;
    a += ss;
    b += ss;
  });
}

// One list. Products of 8-bit samples and weights fit 16 bits; those of wider samples are taken in 32.
template <class V, int Depth>
struct WeightUni {
  V weight, offset, round, weight_and_round;
  int shift;

  WeightUni(int w, int o, int rnd, int bits)
      : weight(V::splat(w)),
        offset(V::splat(o)),
        round(V::splat(rnd)),
        weight_and_round(V::splat(w, rnd)),
        shift(bits) {}

  V operator()(V x) const {
    V scaled;
    if constexpr (Depth == 8) {
      scaled = add_saturated(x * weight, round) >> shift;
    } else {
      // Each sample is paired with a 1, so one multiply_add gives x * w + 1 * rnd in 32 bits and
      // rounding needs no addition of its own. With x = 1000, w = 3, rnd = 2 and shift = 2 that is
      // 3002 >> 2 = 750.
      const V one = V::splat(1);
      scaled = pack(multiply_add(interleave_low(x, one), weight_and_round) >> shift,
                    multiply_add(interleave_high(x, one), weight_and_round) >> shift);
    }
    // The addition saturates because a sum that wrapped past 32767 would turn negative and clip to
    // 0 instead of the largest sample.
    return clip_lanes<Depth>(add_saturated(scaled, offset));
  }
};

// Both lists; the weights add up to at most 128.
template <class V, int Depth>
struct WeightBi {
  V w0, w1, offset, round, weights;
  typename V::Wide wide_round;
  int shift;

  // The two offsets merge into one rounded mean, as in weight_bi: 3 and 4 give (3 + 4 + 1) >> 1 =
  // 4.
  WeightBi(int weight0, int o0, int weight1, int o1, int rnd, int bits)
      : w0(V::splat(weight0)),
        w1(V::splat(weight1)),
        offset(V::splat((o0 + o1 + 1) >> 1)),
        round(V::splat(rnd)),
        weights(V::splat(weight0, weight1)),
        wide_round(V::Wide::splat(rnd)),
        shift(bits) {}

  V operator()(V a, V b) const {
    V scaled;
    if constexpr (Depth == 8) {
      // The limit on the weights keeps this in 16 bits: two samples of 255 with weights of 64 give
      // 32640, just under 32767.
      scaled = add_saturated(a * w0 + b * w1, round) >> shift;
    } else {
      // Here a and b fill both places of each pair, which leaves none for the rounding term, so it
      // is added in 32 bits.
      scaled = pack((multiply_add(interleave_low(a, b), weights) + wide_round) >> shift,
                    (multiply_add(interleave_high(a, b), weights) + wide_round) >> shift);
    }
    return clip_lanes<Depth>(add_saturated(scaled, offset));
  }
};

template <class Pel, int Depth>
void row_weighted_pred_lanes(const Pel* src, Pel* dst, int w, int o, int rnd, int shift, int n) {
  using V = Lanes<16>;
  const WeightUni<V, Depth> weigh(w, o, rnd, shift);
  int x = 0;
  for (; x + V::kLanes <= n; x += V::kLanes) weigh(V::load(src + x)).store(dst + x);
  // The scalar version finishes the n - x samples that fill no vector: with n = 20, the last 4.
  row_weighted_pred<Pel, Depth>(src + x, dst + x, w, o, rnd, shift, n - x);
}

// Heights are even.
template <class Pel, int Depth, int Width>
void weight_uni_lanes(Pel* blk, int h, int stride, int w, int o, int rnd, int shift) {
  using V = Lanes<Width>;
  const WeightUni<V, Depth> weigh(w, o, rnd, shift);
  if constexpr (Width == 4) {
    // Two rows share a vector, so an odd h would also change the row after the block.
    for (; h > 0; h -= 2, blk += 2 * stride) weigh(V::load(blk, blk + stride)).store(blk, blk + stride);
  } else {
    for (; h > 0; --h, blk += stride) {
      for (int x = 0; x < Width; x += V::kLanes) weigh(V::load(blk + x)).store(blk + x);
    }
  }
}

template <class Pel, int Depth, int Width>
void weight_bi_lanes(Pel* dst, const Pel* a, const Pel* b, int h, int stride, int w0, int o0, int w1, int o1,
                     int rnd, int shift) {
  using V = Lanes<Width>;
  const WeightBi<V, Depth> weigh(w0, o0, w1, o1, rnd, shift);
  if constexpr (Width == 4) {
    for (; h > 0; h -= 2, dst += 2 * stride, a += 2 * stride, b += 2 * stride) {
      // Both sources are loaded before the store, so dst may be a or b.
      weigh(V::load(a, a + stride), V::load(b, b + stride)).store(dst, dst + stride);
    }
  } else {
    for (; h > 0; --h, dst += stride, a += stride, b += stride) {
      for (int x = 0; x < Width; x += V::kLanes) weigh(V::load(a + x), V::load(b + x)).store(dst + x);
    }
  }
}

}  // namespace
}  // namespace h264
