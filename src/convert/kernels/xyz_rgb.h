// Between X'Y'Z' and R'G'B', pixel by pixel: operations for row<>. Each is a table, a matrix and a table;
// curves, depth and range are in the tables (convert/transfer_tables.h).
//
// Real is the arithmetic of rounding.h. Alpha doesn't pass: what comes out is opaque.
#pragma once

#include "convert/kernels/rounding.h"

namespace h264 {
namespace {

inline int max_code(const FormatParams& params) { return (1 << params.bits) - 1; }

// A word can hold more than a code, and the first table ends at the highest code.
struct WithinDepth {
  explicit WithinDepth(const FormatParams& params) : highest(max_code(params)) {}

  Pixel<int> operator()(Pixel<int> pixel) const {
    return each_component(pixel, [&](int sample) { return sample < highest ? sample : highest; });
  }

  int highest;
};

template <class Entry>
inline Pixel<Entry> look_up(const Entry* table, Pixel<int> index) {
  return {table[index.first], table[index.second], table[index.third]};
}

template <class Real>
inline Pixel<float> times_matrix(const float (&matrix)[3][3], Pixel<float> linear) {
  const Real a = linear.first, b = linear.second, c = linear.third;
  const auto dot = [&](const float* m) { return static_cast<float>((a * m[0] + b * m[1]) + c * m[2]); };
  return {dot(matrix[0]), dot(matrix[1]), dot(matrix[2])};
}

template <class Real>
inline Pixel<int> nearest_codes(Pixel<float> pixel, int highest) {
  return each_component(pixel, [&](Real value) { return nearest_code(value, 0, highest); });
}

// The high half of a 16-bit product.
inline int fixed_product(u16 linear, u16 magnitude) {
  return static_cast<int>(u32{linear} * magnitude >> 16);
}

// X'Y'Z' codes to the entries of the output table, which are unrounded codes or fractions of 1.
template <class Real>
struct XyzToRgbLevels {
  explicit XyzToRgbLevels(const FormatParams& params) : limit(params), p(params.xyz_to_rgb) {}

  Pixel<float> operator()(Pixel<int> xyz) const {
    const Pixel<float> linear = times_matrix<Real>(p.matrix, look_up(p.input_lut, limit(xyz)));
    return look_up(p.output_lut, nearest_codes<Real>(linear, kLinearWhite));
  }

  WithinDepth limit;
  XyzToRgbParams p;
};

template <class Real>
struct XyzToRgbFloat {
  explicit XyzToRgbFloat(const FormatParams& params) : levels(params) {}

  Pixel<int> operator()(Pixel<int> xyz) const { return nearest_codes<Real>(levels(xyz), UINT16_MAX); }

  XyzToRgbLevels<Real> levels;
};

// Indices of the first table to X'Y'Z' codes.
template <class Real>
struct RgbToXyzFloat {
  explicit RgbToXyzFloat(const FormatParams& params) : p(params.rgb_to_xyz) {}

  Pixel<int> operator()(Pixel<int> index) const {
    const Pixel<float> linear = times_matrix<Real>(p.matrix, look_up(p.decode_table, index));
    const Pixel<float> xyz = look_up(p.encode_table, nearest_codes<Real>(linear, kXyzEncodeEntries - 1));
    return nearest_codes<Real>(xyz, UINT16_MAX);
  }

  RgbToXyzParams p;
};

// The same in fixed point. Each product is floored by itself; no sum reaches beyond the second table.
struct RgbToXyzFixed {
  explicit RgbToXyzFixed(const FormatParams& params) : p(params.rgb_to_xyz) {}

  Pixel<int> operator()(Pixel<int> index) const {
    const Pixel<u16> rgb = look_up(p.decode_table_fixed, index);
    const auto code = [&](int r) -> int {
      const u16* m = p.matrix_fixed[r];
      const int sum =
          fixed_product(rgb.first, m[0]) + fixed_product(rgb.second, m[1]) + fixed_product(rgb.third, m[2]);
      return p.encode_table_fixed[sum << p.row_shift[r]];
    };
    return {code(0), code(1), code(2)};
  }

  RgbToXyzParams p;
};

// Bytes as fractions of 1.
template <class Real>
inline Real fraction_of_byte(int byte) {
  if constexpr (std::is_same_v<Real, float>)
    return static_cast<float>(byte) * (1.0f / kMaxByte);
  else
    return static_cast<double>(byte) / kMaxByte;
}

}  // namespace
}  // namespace h264
