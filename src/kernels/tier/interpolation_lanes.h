// The interpolation kernels on vectors.
//
// Six-tap sums of 10-bit samples need 17 bits. They are kept 16 bits wide by a bias, which the taps, whose
// weights add up to 32, carry through a second filter unchanged: what is left is to add it back, divided by
// 32, after the final shift. The sums also carry the rounding term, 16, which becomes 512 in the same way.
#pragma once

#include "kernels/tier/interpolation.h"
#include "simd/lanes.h"

namespace h264 {
namespace {

template <int Depth>
inline constexpr int kSumBias = Depth > 8 ? 16384 : 0;

// The last rows of a column of vectors, the newest at the end.
template <class V>
struct RowWindow {
  V row[6] = {};
  void push(V next) {
    for (int i = 0; i < 5; ++i) row[i] = row[i + 1];
    row[5] = next;
  }
};

template <int Depth, class V>
inline V biased_sum(V a, V b, V c, V d, V e, V f) {
  const V inner = ((c + d) << 2) - (b + e);
  return a + f + inner + (inner << 2) + V::splat(16 - kSumBias<Depth>);
}

template <int Depth, class V, class Pel>
inline V horizontal_sum(const Pel* p) {
  return biased_sum<Depth>(V::load(p - 2), V::load(p - 1), V::load(p), V::load(p + 1), V::load(p + 2),
                           V::load(p + 3));
}

template <int Depth, class V>
inline V vertical_sum(const RowWindow<V>& w) {
  return biased_sum<Depth>(w.row[0], w.row[1], w.row[2], w.row[3], w.row[4], w.row[5]);
}

// Half samples from their sums; not clipped yet.
template <int Depth, class V>
inline V half_from_sum(V sum) {
  return (sum >> 5) + V::splat(kSumBias<Depth> / 32);
}

// Centre samples from the horizontal sums of six rows; not clipped yet.
template <int Depth, class V>
inline V centre_from_sums(const RowWindow<V>& w) {
  if constexpr (Depth == 8) {
    // (outer - 5 middle + 20 inner) >> 10 in steps that fit. Where one saturates, the result is clipped.
    const V outer = w.row[0] + w.row[5], middle = w.row[1] + w.row[4], inner = w.row[2] + w.row[3];
    const V step = subtract_saturated((outer - middle) >> 2, middle - inner);
    return ((step >> 2) + inner) >> 6;
  } else {
    const V outer_taps = V::splat(1, -5), inner_taps = V::splat(20, 20), last_taps = V::splat(-5, 1);
    const auto low = multiply_add(interleave_low(w.row[0], w.row[1]), outer_taps) +
                     multiply_add(interleave_low(w.row[2], w.row[3]), inner_taps) +
                     multiply_add(interleave_low(w.row[4], w.row[5]), last_taps);
    const auto high = multiply_add(interleave_high(w.row[0], w.row[1]), outer_taps) +
                      multiply_add(interleave_high(w.row[2], w.row[3]), inner_taps) +
                      multiply_add(interleave_high(w.row[4], w.row[5]), last_taps);
    return pack(low >> 10, high >> 10) + V::splat(kSumBias<Depth> / 32);
  }
}

template <class Pel, int Depth, Qpel Kind>
void luma_qpel_8_lanes(Pel* dst, const Pel* src, int h, int stride, int co, int ro) {
  using V = I16x8;
  constexpr bool kCentre = Kind == Qpel::J || Kind == Qpel::FQ || Kind == Qpel::IK;
  constexpr bool kVertical = Kind == Qpel::H || Kind == Qpel::DN || Kind == Qpel::EGPR || Kind == Qpel::IK;
  const int column = Kind == Qpel::EGPR || Kind == Qpel::IK ? co : 0;
  const auto half = [](V sum) { return clip_lanes<Depth>(half_from_sum<Depth>(sum)); };

  RowWindow<V> samples, sums;
  for (int y = -2; y < 3; ++y) {
    if (kVertical) samples.push(V::load(src + y * stride + column));
    if (kCentre) sums.push(horizontal_sum<Depth, V>(src + y * stride));
  }
  for (; h > 0; --h, src += stride, dst += 16) {
    if (kVertical) samples.push(V::load(src + 3 * stride + column));
    if (kCentre) sums.push(horizontal_sum<Depth, V>(src + 3 * stride));
    V v;
    if constexpr (kCentre) v = clip_lanes<Depth>(centre_from_sums<Depth>(sums));
    if constexpr (Kind == Qpel::FQ) v = rounded_average(v, half(ro != 0 ? sums.row[3] : sums.row[2]));
    if constexpr (Kind == Qpel::IK) v = rounded_average(v, half(vertical_sum<Depth>(samples)));
    if constexpr (kVertical && !kCentre) v = half(vertical_sum<Depth>(samples));
    if constexpr (Kind == Qpel::DN) v = rounded_average(v, ro != 0 ? samples.row[3] : samples.row[2]);
    if constexpr (Kind == Qpel::EGPR) {
      v = rounded_average(v, half(horizontal_sum<Depth, V>(src + ro * stride)));
    }
    if constexpr (Kind == Qpel::B || Kind == Qpel::AC) v = half(horizontal_sum<Depth, V>(src));
    if constexpr (Kind == Qpel::AC) v = rounded_average(v, V::load(src + co));
    v.store(dst);
  }
}

// One column of vectors of all four planes.
template <class V, class Pel, int Depth>
inline void halfpel_column(const Pel* src, Pel* planes, int h, int stride) {
  // Storing clips at 255 by itself.
  const auto clip = [](V v) { return Depth == 8 ? v : clip_lanes<Depth>(v); };
  RowWindow<V> samples, sums;
  const auto next_row = [&] {
    samples.push(V::load(src));
    sums.push(horizontal_sum<Depth, V>(src));
    copy_row<V::kLanes>(planes, src);
    clip(half_from_sum<Depth>(sums.row[5])).store(planes + 32);
    src += stride;
    planes += 128;
  };
  for (int row = 0; row < 5; ++row) next_row();
  for (int row = 0; row <= h; ++row) {
    next_row();
    Pel* out = planes - 4 * 128;
    store_both(clip(half_from_sum<Depth>(vertical_sum<Depth>(samples))), clip(centre_from_sums<Depth>(sums)),
               out + 64, out + 96);
  }
}

// Writes whole vectors: up to 7 columns more than the plain form. w is at most 22.
template <class Pel, int Depth>
void halfpel_planes_lanes(const Pel* src, Pel* planes, int w, int h, int stride) {
  src -= 3 * stride + 1;
  for (int x = 0; x < w + 2;) {
    using Wide = Lanes<16>;
    if (w + 2 - x > 8) {
      halfpel_column<Wide, Pel, Depth>(src + x, planes + x, h, stride);
      x += Wide::kLanes;
    } else {
      halfpel_column<I16x8, Pel, Depth>(src + x, planes + x, h, stride);
      x += 8;
    }
  }
}

// Sums of four products stay within 16 bits without a sign: the weights add up to 64.
template <class Pel, int Width>
void chroma_mc_lanes(Pel* dst, const Pel* src, int h, int stride, int dx, int dy) {
  using V = I16x8;
  const V a = V::splat((8 - dx) * (8 - dy)), b = V::splat(dx * (8 - dy));
  const V c = V::splat((8 - dx) * dy), d = V::splat(dx * dy), round = V::splat(32);
  if constexpr (Width == 8) {
    V left = V::load(src), right = V::load(src + 1);
    for (; h > 0; --h, dst += 8) {
      src += stride;
      V sum = left * a + right * b + round;
      left = V::load(src);
      right = V::load(src + 1);
      sum = sum + left * c + right * d;
      shift_unsigned(sum, 6).store(dst);
    }
  } else {
    for (; h > 0; h -= 2, dst += 16, src += 2 * stride) {
      const Pel *r1 = src + stride, *r2 = r1 + stride;
      const V sum = V::load(src, r1) * a + V::load(src + 1, r1 + 1) * b + V::load(r1, r2) * c +
                    V::load(r1 + 1, r2 + 1) * d + round;
      shift_unsigned(sum, 6).store(dst, dst + 8);
    }
  }
}

}  // namespace
}  // namespace h264
