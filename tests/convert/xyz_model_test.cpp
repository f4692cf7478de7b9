// Every X'Y'Z' record against the standards' formulas in double precision, without any table of ours.
//
// The X'Y'Z' curve is so steep near black that a flat tolerance would prove nothing. So the model moves its
// linear result a little to either side, and the code must lie between the two.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "xyz_support.h"

namespace h264 {
namespace {

using namespace format;
using enum ColourModel;

// White is not the top code: a linear 1.0 in Y gives 255 * (48 / 52.37)^(1 / 2.6), about 246.6 at
// 8 bits.
constexpr double kWhiteOverPeak = 48 / 52.37;
// Half a code for the final rounding, and a little room for the arithmetic.
constexpr double kRounding = 0.51;
constexpr Colour kToXyz[3] = {
    {0.4124564, 0.3575761, 0.1804375}, {0.2126729, 0.7151522, 0.0721750}, {0.0193339, 0.1191920, 0.9503041}};
constexpr Colour kToRgb[3] = {{3.2404542, -1.5371385, -0.4985314},
                              {-0.9692660, 1.8760108, 0.0415560},
                              {0.0556434, -0.2040259, 1.0572252}};

template <class Function>
Colour each(const Colour& c, Function f) {
  return {f(c[0]), f(c[1]), f(c[2])};
}

struct Bounds {
  Colour low, high;
};

// Takes and gives codes, unrounded, with chroma about 2^(bits - 1).
class Model {
 public:
  Model(const XyzPair& pair, const XyzRecord& record, bool pure_gamma)
      : pair_(pair),
        record_(record),
        pure_gamma_(pure_gamma),
        max_((1 << pair.bits()) - 1),
        mid_((max_ + 1) / 2) {}

  Bounds operator()(const Colour& in) const {
    if (pair_.to.model == Yuv) {
      // YUV gets a flat tolerance in codes, about 1.33 at 8 bits and 9.3 at 16. Moving all three
      // linear channels together would partly cancel out in chroma and bound it poorly.
      const double slack = 1.3 + std::ldexp(1, pair_.bits() - 13);
      const Colour yuv = yuv_of_rgb(rgb_of_xyz(in, 0));
      return {each(yuv, [&](double v) { return v - slack; }), each(yuv, [&](double v) { return v + slack; })};
    }
    return {moved(in, -1), moved(in, +1)};
  }

 private:
  bool in_fixed_point() const { return record_.precision == kFixedPoint; }

  Colour moved(const Colour& in, int direction) const {
    // The move is counted in 65535ths of linear light, and the factors below set how many each
    // path may be off.
    const double step = direction / 65535.0;
    Colour out;
    if (pair_.to.model == Rgb) {
      out = rgb_of_xyz(in, step * (record_ == kVectorFixed ? 26 : 1));
    } else if (pair_.from.model == Rgb) {
      out = xyz_of_rgb(in, step * (in_fixed_point() ? 16 : 1));
    } else if (in_fixed_point()) {
      // RGB codes lie between YUV and the curve here, so they move as well, by just over half a
      // code, which leaves room for rounding them.
      out = xyz_of_rgb(each(rgb_of_yuv(in), [&](double v) { return v + direction * 0.55; }), step * 16);
    } else {
      // This path is modelled as reading an 8-bit code v as v * 256 out of 65535. As 65535 is 255
      // * 257, that is v * 256 / 257 on the 8-bit scale, so 255 counts as about 254.01.
      const bool shifted = record_.form == kVectorForm && pair_.from.bits[0] == 8;
      out = xyz_of_rgb(each(rgb_of_yuv(in), [&](double v) { return shifted ? v * 256 / 257 : v; }), step * 2);
    }
    return each(out, [&](double code) { return code + direction * kRounding; });
  }

  Colour xyz_of_rgb(const Colour& rgb, double move) const {
    const Colour linear = each(rgb, [&](double code) {
      // RGB worked out from YUV can lie outside the range, and pow of a negative base would give
      // NaN.
      const double x = std::clamp(code / max_, 0.0, 1.0);
      if (pure_gamma_) return std::pow(x, 2.2);
      return x <= 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4);
    });
    // The move is added after the matrix, where each output only grows with its own linear value.
    // So the low bound can't pass the high one, whatever the signs in the matrix.
    return each(times(kToXyz, linear),
                [&](double v) { return max_ * std::pow(std::max(v + move, 0.0) * kWhiteOverPeak, 1 / 2.6); });
  }

  Colour rgb_of_xyz(const Colour& xyz, double move) const {
    // Undoes the scaling of white, so the top code stands for a linear value of about 1.09, and
    // results above 1 are clipped after the matrix.
    const Colour linear = each(xyz, [&](double code) { return std::pow(code / max_, 2.6) / kWhiteOverPeak; });
    return each(times(kToRgb, linear), [&](double v) {
      const double x = std::clamp(v + move, 0.0, 1.0);
      if (pure_gamma_) return max_ * std::pow(x, 1 / 2.2);
      return max_ * (x <= 0.0031308 ? 12.92 * x : 1.055 * std::pow(x, 1 / 2.4) - 0.055);
    });
  }

  Colour rgb_of_yuv(const Colour& yuv) const { return kBt709Weights.rgb_of(yuv, mid_); }

  Colour yuv_of_rgb(const Colour& rgb) const {
    return each(kBt709Weights.yuv_of(rgb, mid_), [&](double code) { return std::clamp(code, 0.0, max_); });
  }

  const XyzPair pair_;
  const XyzRecord record_;
  const bool pure_gamma_;
  // mid_ is computed from max_, so max_ must be declared first. At 8 bits they are 255 and 128.
  const double max_, mid_;
};

// The code of 0.0 in a float format's component. Through bytes, neutral chroma lies between two codes.
double code_of_zero(PixelFormat format, int component, const XyzRecord& record) {
  if (format != kY32F || component == 0) return 0;
  return record.precision == kFixedPoint ? 127.5 : 128;
}

void expect_model(const XyzPair& pair, const XyzRecord& record, bool pure_gamma, Colours codes) {
  SCOPED_TRACE(pair.name() + ", " + record.name + (pure_gamma ? ", gamma 2.2" : ""));
  const PixelFormat from = pair.from.format, to = pair.to.format;
  Colours input = codes;
  // Floats lie between codes: fixed point must round them, and float must not.
  for (size_t i = 0; holds_floats(from) && i < codes.size(); ++i)
    for (int c = 0; c < 3; ++c) {
      // The offsets run from -0.375 to 0.375 in steps of 0.125. They stay under half a code, so
      // rounding gives back the code that was meant.
      const double between = codes[i][c] + (i % 7) * 0.125 - 0.375;
      input[i][c] = (between - code_of_zero(from, c, record)) / 255;
      // The model must see what the record sees: the whole code in fixed point, the value in
      // between in float. For kB32F that value is first rounded to a multiple of 1/257 of a code,
      // which is 1/65535 of the full range.
      if (record.precision == kFloat) codes[i][c] = from == kB32F ? std::round(between * 257) / 257 : between;
    }

  const Colours output = XyzKernel(from, to, record, {.curves = {pure_gamma}})(input);
  const Model model(pair, record, pure_gamma);
  for (size_t i = 0; i < codes.size(); ++i) {
    const Bounds bounds = model(codes[i]);
    for (int c = 0; c < 3; ++c) {
      // Brings float output back to the scale of codes, the reverse of what was done to the input.
      const double code = holds_floats(to) ? output[i][c] * 255 + code_of_zero(to, c, record) : output[i][c];
      ASSERT_TRUE(code >= bounds.low[c] && code <= bounds.high[c])
          << testing::PrintToString(codes[i]) << " gives " << code << " in component " << c << ", outside "
          << bounds.low[c] << " to " << bounds.high[c];
    }
  }
}

// The planar and the float pairs; the other layouts are compared with those.
void expect_model_for_depth(int bits, const Colours& codes) {
  const auto is_plain = [](const FormatDescription& d) { return !d.interleaved || holds_floats(d.format); };
  for (const XyzPair& pair : xyz_pairs()) {
    if (pair.bits() != bits || !is_plain(pair.from) || !is_plain(pair.to)) continue;
    for (const XyzRecord& record : kXyzRecords) {
      expect_model(pair, record, false, codes);
      // The pure gamma is tried only where the bounds are tight, not with the flat YUV tolerance
      // or the move of 26.
      const bool is_coarse = pair.to.model == Yuv || (pair.to.model == Rgb && record == kVectorFixed);
      if (!is_coarse) expect_model(pair, record, true, codes);
    }
  }
}

class XyzModel : public testing::TestWithParam<int> {};
using LongXyzModel = XyzModel;

TEST_P(XyzModel, BoundsEveryRecord) { expect_model_for_depth(GetParam(), sample_colours(GetParam(), 3000)); }
// The end of Range is excluded, so this covers 8 to 16 bits. A depth without pairs passes with
// nothing compared.
INSTANTIATE_TEST_SUITE_P(Depths, XyzModel, testing::Range(8, 17));

TEST_P(LongXyzModel, BoundsEveryRecord) {
  expect_model_for_depth(GetParam(), sample_colours(GetParam(), 500'000));
}
INSTANTIATE_TEST_SUITE_P(Depths, LongXyzModel, testing::Values(8, 10, 12, 16));

// Only grey: saturated colours lose too much to the codes between.
TEST(XyzRoundTrip, KeepsGreyRamps) {
  for (const int bits : {8, 10})
    for (const PixelFormat format : {planar_rgb(bits), yuv444(bits)})
      for (const XyzRecord& record : kXyzRecords) {
        const double mid = 1 << (bits - 1);
        Colours ramp;
        // Covers every code, 0 to 255 at 8 bits. In YUV, grey means chroma at the midpoint.
        for (double v = 0; v < 2 * mid; ++v)
          ramp.push_back(format == yuv444(bits) ? Colour{v, mid, mid} : Colour{v, v, v});
        // The inner call goes to XYZ and the outer one back, both with the same record, so the
        // errors of the two directions add up.
        const Colours back =
            XyzKernel(planar_xyz(bits), format, record)(XyzKernel(format, planar_xyz(bits), record)(ramp));
        // The limit of 4 codes is the same at both depths, which makes it about four times as
        // strict at 10 bits in relation to the range.
        for (size_t i = 0; i < ramp.size(); ++i)
          for (int c = 0; c < 3; ++c)
            ASSERT_NEAR(back[i][c], ramp[i][c], 4) << "format " << format << ", " << record.name << ", " << i;
      }
}

}  // namespace
}  // namespace h264
