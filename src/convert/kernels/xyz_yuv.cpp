// Between X'Y'Z' and YUV 4:4:4, by way of full-range R'G'B': codes in fixed point, unrounded values in float.
#include "convert/kernels/pair_lists.h"
#include "convert/kernels/xyz_pairs.h"
#include "convert/kernels/xyz_rgb.h"
#include "convert/kernels/yuv_rgb.h"

namespace h264 {
namespace {

using namespace format;
using namespace layout;

template <class Pel>
constexpr int kFixedStep = 16 / sizeof(Pel);
template <class Pel>
constexpr bool kForcesFloat = sizeof(Pel) > 1;

constexpr float kHalf = 0.5f;  // chroma as a fraction lies within this of 0

// YUV to the indices of a first table with an entry for every 16-bit value.
template <class Real>
struct YuvToIndices {
  // The vector record's, where the portable one has 257: its white stays a little below the table's end.
  static constexpr float kSingleByteScale = 256;

  explicit YuvToIndices(const FormatParams& params)
      : colour(params),
        scale(params.index_scale),
        code_scale(std::is_same_v<Real, float> && params.bits == 8 ? kSingleByteScale : scale) {}

  Pixel<int> operator()(Pixel<int> yuv) const { return indices(colour.unrounded(yuv), code_scale); }
  Pixel<int> operator()(Pixel<float> yuv) const {
    return indices(colour.unrounded(yuv.first, yuv.second, yuv.third), scale);
  }

  // Both arithmetics go on from R'G'B' in single precision.
  static Pixel<int> indices(Pixel<Real> rgb, Real factor) {
    return each_component(rgb, [&](float value) { return nearest_code(value * factor, 0, kLinearWhite); });
  }

  YuvToRgbFloat<Real> colour;
  float scale, code_scale;
};

// R'G'B' in 0..1 to codes: chroma is raised by a half, then all are scaled. With deep samples that floors
// chroma.
template <class Real>
struct FractionsToYuv {
  explicit FractionsToYuv(const FormatParams& params) : colour(params), scale(max_code(params)) {}

  Pixel<int> operator()(Pixel<float> rgb) const {
    const Pixel<Real> yuv = colour.unrounded(rgb.first, rgb.second, rgb.third);
    const RgbToYuvParams& p = colour.p;
    const auto chroma = [&](Real value) {
      return nearest_code(static_cast<float>(value + kHalf) * scale, p.range_min, p.c_max);
    };
    return {nearest_code(yuv.first * scale, p.range_min, p.y_max), chroma(yuv.second), chroma(yuv.third)};
  }

  RgbToYuvFloat<Real> colour;
  Real scale;
};

// The same for deep samples in single precision: scaled first, so chroma is rounded.
struct FractionsToDeepYuv {
  explicit FractionsToDeepYuv(const FormatParams& params)
      : colour(params), scale(static_cast<float>(max_code(params))) {}

  Pixel<int> operator()(Pixel<float> rgb) const {
    return colour(each_component(rgb, [&](float value) { return value * scale; }));
  }

  RgbToYuvFloat<float> colour;
  float scale;
};

// The same for "Y32F", which knows no video range here.
template <class Real>
struct FractionsToFloatYuv {
  explicit FractionsToFloatYuv(const FormatParams& params) : colour(params) {}

  Pixel<float> operator()(Pixel<float> rgb) const {
    const Pixel<Real> yuv = colour.unrounded(rgb.first, rgb.second, rgb.third);
    const auto chroma = [](Real value) { return static_cast<float>(clamped(value, -kHalf, kHalf)); };
    return {static_cast<float>(clamped(yuv.first, 0, 1)), chroma(yuv.second), chroma(yuv.third)};
  }

  RgbToYuvFloat<Real> colour;
};

// "Y32F" in fixed point goes through bytes, with neutral chroma between 127 and 128.
template <class Real>
struct FloatYuvToBytes {
  Pixel<int> operator()(Pixel<float> yuv) const {
    const auto byte = [](Real value, Real offset) {
      return nearest_code(value * kMaxByte + offset, 0, kMaxByte);
    };
    return {byte(yuv.first, 0), byte(yuv.second, kHalf * kMaxByte), byte(yuv.third, kHalf * kMaxByte)};
  }
};

template <class Real>
struct BytesToFloatYuv {
  Pixel<float> operator()(Pixel<int> yuv) const {
    const auto value = [](int byte, Real offset) {
      return static_cast<float>(fraction_of_byte<Real>(byte) - offset);
    };
    return {value(yuv.first, 0), value(yuv.second, kHalf), value(yuv.third, kHalf)};
  }
};

template <class Pel>
using YuvToXyzFixed = Chain<YuvToRgbFixed<Pel>, RgbToXyzFixed>;
template <class Real>
using YuvToXyzFloat = Chain<YuvToIndices<Real>, RgbToXyzFloat<Real>>;
// Only the second half is fixed point.
template <class Pel, class Real>
using XyzToYuvFixed = Chain<XyzToRgbFloat<Real>, RgbToYuvFixed<Pel>>;

template <class Yuv, class Xyz, class Pel = u8>
constexpr FormatPair to_xyz(PixelFormat yuv, PixelFormat xyz) {
  constexpr RowKernel fixed = row<Yuv, YuvToXyzFixed<Pel>, Xyz>;
  return {yuv, xyz,
          colour_entry(fixed, row<Yuv, YuvToXyzFloat<double>, Xyz>, {fixed, kFixedStep<Pel>},
                       {row<Yuv, YuvToXyzFloat<float>, Xyz>, kFloatColourStep}, kForcesFloat<Pel>)};
}

template <class Xyz, class Yuv, class Pel = u8>
constexpr FormatPair to_yuv(PixelFormat xyz, PixelFormat yuv) {
  using VectorEnding = std::conditional_t<sizeof(Pel) == 1, FractionsToYuv<float>, FractionsToDeepYuv>;
  return {xyz, yuv,
          colour_entry(row<Xyz, XyzToYuvFixed<Pel, double>, Yuv>,
                       row<Xyz, Chain<XyzToRgbLevels<double>, FractionsToYuv<double>>, Yuv>,
                       {row<Xyz, XyzToYuvFixed<Pel, float>, Yuv>, kFixedStep<Pel>},
                       {row<Xyz, Chain<XyzToRgbLevels<float>, VectorEnding>, Yuv>, kFloatColourStep},
                       kForcesFloat<Pel>)};
}

template <class Yuv, class Xyz = Planes<u8>, class Pel = u8>
constexpr auto to_and_from_xyz(PixelFormat yuv, PixelFormat xyz = kPXY8) {
  return joined(to_xyz<Yuv, Xyz, Pel>(yuv, xyz), to_yuv<Xyz, Yuv, Pel>(xyz, yuv));
}

constexpr auto deep_planes(int bits) {
  return to_and_from_xyz<Planes<u16>, Planes<u16>, u16>(yuv444(bits), planar_xyz(bits));
}

constexpr auto float_pairs() {
  using Xyz = Planes<u8>;
  constexpr int kStep = kFixedStep<u8>;
  const ConverterEntry from_floats =
      colour_entry(row<Y32f, Chain<FloatYuvToBytes<double>, YuvToXyzFixed<u8>>, Xyz>,
                   row<Y32f, YuvToXyzFloat<double>, Xyz>,
                   {row<Y32f, Chain<FloatYuvToBytes<float>, YuvToXyzFixed<u8>>, Xyz>, kStep},
                   {row<Y32f, YuvToXyzFloat<float>, Xyz>, kFloatColourStep});
  const ConverterEntry to_floats = colour_entry(
      row<Xyz, Chain<XyzToYuvFixed<u8, double>, BytesToFloatYuv<double>>, Y32f>,
      row<Xyz, Chain<XyzToRgbLevels<double>, FractionsToFloatYuv<double>>, Y32f>,
      {row<Xyz, Chain<XyzToYuvFixed<u8, float>, BytesToFloatYuv<float>>, Y32f>, kStep},
      {row<Xyz, Chain<XyzToRgbLevels<float>, FractionsToFloatYuv<float>>, Y32f>, kFloatColourStep});
  return joined(FormatPair{kY32F, kPXY8, from_floats}, FormatPair{kPXY8, kY32F, to_floats});
}

}  // namespace

std::span<const FormatPair> xyz_yuv_pairs() {
  static constexpr auto kPairs =
      joined(to_and_from_xyz<Planes<u8>>(kI444), to_and_from_xyz<Vuya>(kVUYA), to_and_from_xyz<Ayuv>(kAYUV),
             float_pairs(), to_and_from_xyz<Planes<u8>, Xyz8>(kI444, kXYZ8), to_xyz<Vuya, Xyz8>(kVUYA, kXYZ8),
             at_deep_depths(deep_planes));
  return kPairs;
}

}  // namespace h264
