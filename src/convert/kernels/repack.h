// RGB and X'Y'Z' from one layout into another. No colour changes; 5 and 6 bits are the top of a byte.
#pragma once

#include "convert/kernels/pair_lists.h"
#include "convert/kernels/rounding.h"

namespace h264 {
namespace {

// Code 255 becomes 1.0 and 0 becomes 0.0; alpha passes through as it is.
struct BytesToFloats {
  Pixel<float> operator()(Pixel<int> pixel) const {
    return each_component(pixel, [](int code) { return static_cast<float>(code) / kMaxByte; });
  }
};

// The portable record of "B32F" to "R24P" doesn't round.
struct FloatsToTruncatedBytes {
  // The cast drops the fraction: 0.999 * 255 = 254.745 gives 254, where rounding gives 255.
  // Clamping comes first, so that values outside 0.0 to 1.0 still fit a byte.
  Pixel<int> operator()(Pixel<float> pixel) const {
    return each_component(
        pixel, [](double value) { return static_cast<int>(clamped(value * kMaxByte, 0, kMaxByte)); });
  }
};

constexpr auto byte_rgb_pairs() {
  using namespace format;
  using namespace layout;
  // Pixels per vector step, by source row and destination column. From "R24P" to "RGB3" the step
  // is 16, so of 100 pixels the vector record gets 96 and the portable one 4. The diagonal is
  // never read, and the empty last row is all kPortableOnly, which is 0.
  constexpr u8 kSteps[9][9] = {
      {0, 4, 4, 4, 4, 8, 8, 4, kPortableOnly},    // from "BGRA"
      {4, 0, 4, 4, 4, 8, 8, 4, kPortableOnly},    // "ARGB"
      {4, 4, 0, 4, 4, 4, 4, 4, kPortableOnly},    // "BGR4"
      {4, 4, 4, 0, 4, 8, 8, 8, kPortableOnly},    // "RGB3"
      {4, 4, 4, 4, 0, 4, 4, 8, kPortableOnly},    // "BGR3"
      {8, 8, 8, 8, 8, 0, 8, 8, kPortableOnly},    // "R555"
      {8, 8, 8, 8, 8, 8, 0, 8, kPortableOnly},    // "R565"
      {4, 4, 4, 16, 16, 8, 8, 0, kPortableOnly},  // "R24P"
      {},                                         // "RGBA": portable only
  };
  // Layouts, formats and both directions of the table must keep one order; the compiler checks
  // only that the numbers of layouts and formats agree.
  return among<Bgra, Argb, Bgr4, Rgb3, Bgr3, R555, R565, Planes<u8>, Rgba>(
      {kBGRA, kARGB, kBGR4, kRGB3, kBGR3, kR555, kR565, kR24P, kRGBA}, kSteps);
}

constexpr auto float_rgb_pairs() {
  using namespace layout;
  constexpr RowKernel to_floats = row<Planes<u8>, BytesToFloats, B32f>;
  constexpr RowKernel truncating = row<B32f, FloatsToTruncatedBytes, Planes<u8>>;
  // Stands as the vector record, so within one row 0.999 becomes 255 in the whole steps and 254 in
  // the pixels left over.
  constexpr RowKernel rounding = row<B32f, FloatsToBytes<float>, Planes<u8>>;
  return joined(FormatPair{format::kR24P, format::kB32F, neutral_entry(to_floats, {to_floats, 4})},
                FormatPair{format::kB32F, format::kR24P, neutral_entry(truncating, {rounding, 4})});
}

constexpr auto repack_pairs() {
  using namespace format;
  using namespace layout;
  // The last two arguments are the steps there and back: 8 from "XYZ8" to planes, 16 from planes
  // to "XYZ8".
  return joined(byte_rgb_pairs(), float_rgb_pairs(),  //
                both_ways<Ar10, Planes<u16>>(kAR10, planar_rgb(10), 4, 4),
                both_ways<Ab10, Planes<u16>>(kAB10, planar_rgb(10), 4, 4),
                both_ways<Dpx10, Planes<u16>>(kDPX10, planar_rgb(10), 8, 8),
                both_ways<B64a, Planes<u16>>(kB64a, planar_rgb(16), kPortableOnly, kPortableOnly),
                both_ways<Rgb64, Planes<u16>>(kRgb64, planar_rgb(16), kPortableOnly, kPortableOnly),
                both_ways<Xyz8, Planes<u8>>(kXYZ8, kPXY8, 8, 16),
                both_ways<Xyz12, Planes<u16>>(kXYZ12, planar_xyz(12), 4, 4));
}

}  // namespace
}  // namespace h264
