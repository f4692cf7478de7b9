// Between YUV 4:4:4 and RGB, pixel by pixel: operations for row<>, in fixed point and in float.
//
// Luma has neither offset nor scale: video range only clamps, and chroma is made from the unclamped luma.
// Alpha passes through.
#pragma once

#include "convert/kernels/rounding.h"

namespace h264 {
namespace {

// Samples of 8 bits compute in 16 bits, deeper ones in 32.
template <class Pel>
struct FixedPoint {
  using Word = std::conditional_t<sizeof(Pel) == 1, i16, i32>;
  using Product = std::conditional_t<sizeof(Pel) == 1, i32, i64>;

  // Each term is floored by itself, before any sum. A value that outgrows its word wraps as in the lanes;
  // format_params.cpp looks for that, and runs such weights in float.
  static Product term(Product value, int pre_shift, int multiplier) {
    const Product raised = static_cast<Word>(static_cast<u32>(value) << pre_shift);
    return raised * static_cast<Word>(multiplier) >> (8 * sizeof(Word));
  }
  static int code(Product value, int low, int high) { return static_cast<int>(clamped(value, low, high)); }
};

template <class Pel>
struct RgbToYuvFixed : FixedPoint<Pel> {
  using Fixed = FixedPoint<Pel>;
  using Fixed::code, Fixed::term;

  explicit RgbToYuvFixed(const FormatParams& params) : p(params.rgb_to_yuv) {}

  Pixel<int> operator()(Pixel<int> rgb) const {
    const int r = rgb.first, g = rgb.second, b = rgb.third;
    const auto sum =
        term(r, p.y_pre_r, p.y_mul_r) + term(g, p.y_pre_g, p.y_mul_g) + term(b, p.y_pre_b, p.y_mul_b);
    const auto y = (sum + p.y_bias) >> p.y_shift;
    const auto chroma = [&](auto scaled) {
      return code(((scaled + p.c_bias) >> p.c_shift) + p.c_offset, p.range_min, p.c_max);
    };
    return {code(y, p.range_min, p.y_max), chroma(term(r - y, p.v_pre, p.v_mul)),
            chroma(term(b - y, p.u_pre, p.u_mul)), rgb.alpha};
  }

  RgbToYuvParams p;
};

template <class Pel>
struct YuvToRgbFixed : FixedPoint<Pel> {
  using Fixed = FixedPoint<Pel>;
  using Fixed::code, Fixed::term;

  explicit YuvToRgbFixed(const FormatParams& params) : p(params.yuv_to_rgb) {}

  Pixel<int> operator()(Pixel<int> yuv) const {
    const int v = yuv.second - p.chroma_mid, u = yuv.third - p.chroma_mid;
    const auto beside_luma = [&](auto terms, int rounding, int shift) {
      return code(yuv.first + ((terms + rounding) >> shift), p.clamp_min, p.clamp_max);
    };
    return {beside_luma(term(v, p.pre_vr, p.mul_vr), p.round_r, p.post_r),
            beside_luma(term(u, p.pre_ug, p.mul_ug) + term(v, p.pre_vg, p.mul_vg), p.round_g, p.post_g),
            beside_luma(term(u, p.pre_ub, p.mul_ub), p.round_b, p.post_b), yuv.alpha};
  }

  YuvToRgbParams p;
};

// The order of the sums is part of the result. Both arithmetics go on from a luma in single precision.
template <class Real>
struct RgbToYuvFloat {
  explicit RgbToYuvFloat(const FormatParams& params) : p(params.rgb_to_yuv) {}

  // Y, and Cr and Cb about 0.
  Pixel<Real> unrounded(Real r, Real g, Real b) const {
    const Real y = static_cast<float>((g * p.y_coef_g + r * p.y_coef_r) + b * p.y_coef_b);
    return {y, (r - y) * p.v_scale, (b - y) * p.u_scale};
  }

  template <class Sample>
  Pixel<int> operator()(Pixel<Sample> rgb) const {
    const Pixel<Real> yuv = unrounded(rgb.first, rgb.second, rgb.third);
    const auto chroma = [&](Real value) { return nearest_code(value, p.range_min, p.c_max, p.c_offset); };
    return {nearest_code(yuv.first, p.range_min, p.y_max), chroma(yuv.second), chroma(yuv.third), rgb.alpha};
  }

  RgbToYuvParams p;
};

template <class Real>
struct YuvToRgbFloat {
  explicit YuvToRgbFloat(const FormatParams& params) : p(params.yuv_to_rgb) {}

  // Takes Cr and Cb about 0.
  Pixel<Real> unrounded(Real y, Real v, Real u) const {
    return {v * p.c_vr + y, (y + v * p.c_vg) + u * p.c_ug, u * p.c_ub + y};
  }
  Pixel<Real> unrounded(Pixel<int> yuv) const {
    Pixel<Real> rgb = unrounded(yuv.first, yuv.second - p.chroma_mid, yuv.third - p.chroma_mid);
    rgb.alpha = yuv.alpha;
    return rgb;
  }

  Pixel<int> operator()(Pixel<int> yuv) const {
    return each_component(unrounded(yuv),
                          [&](Real value) { return nearest_code(value, p.clamp_min, p.clamp_max); });
  }

  YuvToRgbParams p;
};

// For "B32F": clamped, but not rounded to a code.
template <class Real>
struct YuvToRgbFractions {
  explicit YuvToRgbFractions(const FormatParams& params) : colour(params) {}

  Pixel<float> operator()(Pixel<int> yuv) const {
    return each_component(colour.unrounded(yuv), [&](Real value) {
      return static_cast<float>(clamped(value, colour.p.clamp_min, colour.p.clamp_max) / kMaxByte);
    });
  }

  YuvToRgbFloat<Real> colour;
};

}  // namespace
}  // namespace h264
