// The pairs between YUV 4:4:4 and RGB.
#pragma once

#include "convert/kernels/pair_lists.h"
#include "convert/kernels/yuv_rgb.h"
#include "convert/kernels/yuv_rgb_lanes.h"

namespace h264 {
namespace {

// Adds the float kernels to the fixed-point ones it is given. The portable row computes in double
// and the vector record in float, so the two can differ in the last digit.
template <class From, template <class> class Float, class To>
constexpr ConverterEntry yuv_rgb_entry(RowKernel portable_fixed, ConverterRecord vector_fixed) {
  return colour_entry(portable_fixed, row<From, Float<double>, To>, vector_fixed,
                      {row<From, Float<float>, To>, kFloatColourStep});
}

// LanesOp supplies both fixed-point kernels: its Plain runs pixel by pixel as the portable row,
// the operation itself on vectors.
template <class From, class LanesOp, template <class> class Float, class To>
constexpr ConverterEntry byte_entry() {
  constexpr int kStep = 16;
  constexpr RowKernel plain = row<From, typename LanesOp::Plain, To>;
  // Both layouts need lanes, since the row is loaded through one and stored through the other.
  // Otherwise the plain row also fills the vector record, with the same step. The branch not taken
  // is never instantiated, so lanes_row is not asked for a layout that lacks lanes.
  if constexpr (layout::HasLanes<From> && layout::HasLanes<To>)
    return yuv_rgb_entry<From, Float, To>(plain, {lanes_row<From, LanesOp, To>, kStep});
  else
    return yuv_rgb_entry<From, Float, To>(plain, {plain, kStep});
}

// The pairs from here on go both ways.
template <class Rgb, class Yuv = layout::Planes<u8>>
constexpr auto byte_colours(PixelFormat rgb, PixelFormat yuv = format::kI444) {
  // From and To change places between the two entries, and the operation changes with them. A
  // caller that passes another Yuv layout has to pass its format number too, or the kernels would
  // read and write an arrangement that the number does not stand for.
  return joined(FormatPair{rgb, yuv, byte_entry<Rgb, RgbToYuvLanes, RgbToYuvFloat, Yuv>()},
                FormatPair{yuv, rgb, byte_entry<Yuv, YuvToRgbLanes, YuvToRgbFloat, Rgb>()});
}

// The depth only selects the format numbers: yuv444(10) is 16 and planar_rgb(10) is 62. The
// kernels are the same for each depth, so whatever depends on it has to reach them through their
// parameters.
template <class Rgb>
constexpr auto deep_colours(PixelFormat rgb, int bits) {
  using Yuv = layout::Planes<u16>;
  // There are no lanes for 16-bit samples here, so each of these rows serves as the portable
  // kernel and again in the vector record.
  constexpr RowKernel to_yuv = row<Rgb, RgbToYuvFixed<u16>, Yuv>, to_rgb = row<Yuv, YuvToRgbFixed<u16>, Rgb>;
  const PixelFormat yuv = format::yuv444(bits);
  return joined(FormatPair{rgb, yuv, yuv_rgb_entry<Rgb, RgbToYuvFloat, Yuv>(to_yuv, {to_yuv, 4})},
                FormatPair{yuv, rgb, yuv_rgb_entry<Yuv, YuvToRgbFloat, Rgb>(to_rgb, {to_rgb, 8})});
}

// Brings deep_colours into the form of a function of the depth alone, which is how at_deep_depths
// receives it.
constexpr auto deep_planes(int bits) {
  return deep_colours<layout::Planes<u16>>(format::planar_rgb(bits), bits);
}

// Always run in float. Towards YUV each channel becomes a byte first.
constexpr auto float_colours() {
  using layout::B32f;
  using Yuv = layout::Planes<u8>;
  // Used for the fixed-point and the float vector record alike, so either choice runs the same
  // kernel.
  constexpr ConverterRecord to_yuv = {row<B32f, Chain<FloatsToBytes<float>, RgbToYuvFloat<float>>, Yuv>,
                                      kFloatColourStep};
  constexpr ConverterRecord to_rgb = {row<Yuv, YuvToRgbFractions<float>, B32f>, kFloatColourStep};
  // Fractions have no fixed-point kernel, so the double row fills both portable places.
  constexpr RowKernel portable_to_rgb = row<Yuv, YuvToRgbFractions<double>, B32f>;
  return joined(FormatPair{format::kB32F, format::kI444,
                           colour_entry(row<B32f, Chain<FloatsToBytes<double>, RgbToYuvFixed<u8>>, Yuv>,
                                        row<B32f, Chain<FloatsToBytes<double>, RgbToYuvFloat<double>>, Yuv>,
                                        to_yuv, to_yuv, kForceFloat)},
                FormatPair{format::kI444, format::kB32F,
                           colour_entry(portable_to_rgb, portable_to_rgb, to_rgb, to_rgb, kForceFloat)});
}

// The second template argument and the second format number are given together for packed YUV; the
// other byte layouts go to and from planar 4:4:4.
constexpr auto yuv_rgb_pairs() {
  using namespace format;
  using namespace layout;
  return joined(byte_colours<Bgra>(kBGRA), byte_colours<Argb>(kARGB), byte_colours<Bgr4>(kBGR4),
                byte_colours<OpaqueRgba>(kRGBA), byte_colours<Rgb3>(kRGB3), byte_colours<Bgr3>(kBGR3),
                byte_colours<R555>(kR555), byte_colours<R565>(kR565), byte_colours<Planes<u8>>(kR24P),
                byte_colours<Bgra, Vuya>(kBGRA, kVUYA), byte_colours<Bgra, Ayuv>(kBGRA, kAYUV),
                byte_colours<Argb, Vuya>(kARGB, kVUYA), byte_colours<Argb, Ayuv>(kARGB, kAYUV),
                float_colours(), deep_colours<Dpx10>(kDPX10, 10), at_deep_depths(deep_planes));
}

}  // namespace
}  // namespace h264
