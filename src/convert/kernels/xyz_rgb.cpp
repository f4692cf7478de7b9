/*
 * Builds the list of conversions between X'Y'Z' and R'G'B' layouts. row<> joins a source layout, a
 * pixel operation and a target layout into a kernel, and colour_entry gathers these as fixed-point
 * and float records, portable and vector. Codes read from an R'G'B' row are limited to their depth
 * before the first table is read; in the other direction the operation does that itself.
 */
#include "convert/kernels/xyz_rgb.h"

#include "convert/kernels/pair_lists.h"
#include "convert/kernels/xyz_pairs.h"

namespace h264 {
namespace {

using namespace format;
using namespace layout;

constexpr int kFixedStep = 8;

// X'Y'Z' to R'G'B' in 16-bit integers. It is too coarse for the engine, which builds no tables for it.
struct XyzToRgbFixed {
  explicit XyzToRgbFixed(const FormatParams& params) : limit(params), p(params.xyz_to_rgb) {}

  // The matrix holds magnitudes, so kSign supplies the signs. 32768 times 32768 counts as 16384;
  // if that is all a row subtracts, its sum of -16384 becomes 0 before the shift. The second clamp
  // follows the shift, which can carry an index past the table: 30000 << 2 is 120000.
  Pixel<int> operator()(Pixel<int> codes) const {
    static constexpr int kSign[3][3] = {{1, -1, -1}, {-1, 1, 1}, {1, -1, 1}};
    const Pixel<u16> linear = look_up(p.input_lut_fixed, limit(codes));
    const u16 xyz[3] = {linear.first, linear.second, linear.third};
    const auto code = [&](int r) -> int {
      int sum = 0;
      for (int c = 0; c < 3; ++c) sum += kSign[r][c] * fixed_product(xyz[c], p.matrix_fixed[r][c]);
      return p.output_lut_fixed[clamped(clamped(sum, 0, UINT16_MAX) << p.row_shift[r], 0, p.index_max)];
    };
    return {code(0), code(1), code(2)};
  }

  WithinDepth limit;
  XyzToRgbParams p;
};

template <class Real>
struct BytesToFractions {
  Pixel<float> operator()(Pixel<int> pixel) const {
    return each_component(pixel, [](int byte) { return static_cast<float>(fraction_of_byte<Real>(byte)); });
  }
};

template <class Real>
struct FractionsToIndices {
  // Limits as it rounds, so 1.5 ends at kLinearWhite as 1.0 does, and no WithinDepth is needed
  // before the table.
  Pixel<int> operator()(Pixel<float> pixel) const {
    return each_component(pixel,
                          [](Real value) { return nearest_code(value * kLinearWhite, 0, kLinearWhite); });
  }
};

// The portable fixed-point record computes in float, too.
template <class Xyz, class Rgb>
constexpr FormatPair to_rgb(PixelFormat xyz, PixelFormat rgb) {
  constexpr RowKernel portable = row<Xyz, XyzToRgbFloat<double>, Rgb>;
  return {xyz, rgb,
          colour_entry(portable, portable, {row<Xyz, XyzToRgbFixed, Rgb>, kFixedStep},
                       {row<Xyz, XyzToRgbFloat<float>, Rgb>, kFloatColourStep}, kForceFloat)};
}

template <class Rgb, class Xyz>
constexpr FormatPair to_xyz(PixelFormat rgb, PixelFormat xyz) {
  // Integer arithmetic has no Real to choose, so one kernel serves both fixed-point records.
  constexpr RowKernel fixed = row<Rgb, Chain<WithinDepth, RgbToXyzFixed>, Xyz>;
  return {rgb, xyz,
          colour_entry(fixed, row<Rgb, Chain<WithinDepth, RgbToXyzFloat<double>>, Xyz>, {fixed, kFixedStep},
                       {row<Rgb, Chain<WithinDepth, RgbToXyzFloat<float>>, Xyz>, kFloatColourStep})};
}

// Each layout type must fit the format passed beside it, as the kernels go by the type alone.
template <class Rgb, class Xyz = Planes<u8>>
constexpr auto to_and_from_xyz(PixelFormat rgb, PixelFormat xyz = kPXY8) {
  return joined(to_xyz<Rgb, Xyz>(rgb, xyz), to_rgb<Xyz, Rgb>(xyz, rgb));
}

constexpr auto deep_planes(int bits) {
  return to_and_from_xyz<Planes<u16>, Planes<u16>>(planar_rgb(bits), planar_xyz(bits));
}

// In fixed point the floats go through bytes.
constexpr auto float_pairs() {
  using Xyz = Planes<u8>;
  // The float records enter decode_table with indices up to kLinearWhite, so for this pair it
  // needs an entry for each of them.
  const ConverterEntry from_floats = colour_entry(
      row<B32f, Chain<FloatsToBytes<double>, RgbToXyzFixed>, Xyz>,
      row<B32f, Chain<FractionsToIndices<double>, RgbToXyzFloat<double>>, Xyz>,
      {row<B32f, Chain<FloatsToBytes<float>, RgbToXyzFixed>, Xyz>, kFixedStep},
      {row<B32f, Chain<FractionsToIndices<float>, RgbToXyzFloat<float>>, Xyz>, kFloatColourStep});
  // The portable fixed-point record rounds to a byte first: a level of 127.6 becomes 128, then
  // about 0.502. The float records store the entries of output_lut as they stand.
  const ConverterEntry to_floats =
      colour_entry(row<Xyz, Chain<XyzToRgbFloat<double>, BytesToFractions<double>>, B32f>,
                   row<Xyz, XyzToRgbLevels<double>, B32f>,
                   {row<Xyz, Chain<XyzToRgbFixed, BytesToFractions<float>>, B32f>, kFixedStep},
                   {row<Xyz, XyzToRgbLevels<float>, B32f>, kFloatColourStep}, kForceFloat);
  return joined(FormatPair{kB32F, kPXY8, from_floats}, FormatPair{kPXY8, kB32F, to_floats});
}

}  // namespace

std::span<const FormatPair> xyz_rgb_pairs() {
  // Static, because the returned span points into it.
  static constexpr auto kPairs =
      joined(to_and_from_xyz<Bgra>(kBGRA), to_and_from_xyz<Argb>(kARGB), to_and_from_xyz<Bgr4>(kBGR4),
             to_and_from_xyz<Bgr3>(kBGR3), to_and_from_xyz<R555>(kR555), to_and_from_xyz<R565>(kR565),
             to_and_from_xyz<Planes<u8>>(kR24P), to_xyz<Rgb3, Planes<u8>>(kRGB3, kPXY8), float_pairs(),
             to_and_from_xyz<Bgr3, Xyz8>(kBGR3, kXYZ8), to_and_from_xyz<Planes<u8>, Xyz8>(kR24P, kXYZ8),
             to_rgb<Xyz8, Bgra>(kXYZ8, kBGRA), to_rgb<Xyz8, Bgr4>(kXYZ8, kBGR4),
             to_rgb<Planes<u16>, Dpx10>(planar_xyz(10), kDPX10), at_deep_depths(deep_planes));
  return kPairs;
}

}  // namespace h264
