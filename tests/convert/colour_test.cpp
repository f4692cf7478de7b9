// Colour coefficients, their fixed-point forms and the transfer tables, as a format pair gets them.
#include "convert/colour.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "params_support.h"

namespace h264 {
namespace {

using namespace format;
using Ints = std::vector<int>;

TEST(FixedShift, IsTheLargestThatFits) {
  // The bounds are those of 16 bits: 1 stops at 14, as 2^15 is 32768, but -1 reaches 15. 32767.4
  // rounds down into the range, and 0.2126 * 2^17 is 27866. A result of -1 means that no shift
  // fits.
  const std::pair<float, int> kCases[] = {{1, 14},     {-1, 15},      {0, 127},      {1e-30f, 127},
                                          {40000, -1}, {32767.4f, 0}, {0.2126f, 17}, {NAN, -1}};
  for (const auto& [value, shift] : kCases)
    EXPECT_EQ(cc_fit_fixed_shift(value, 32767, -32768), shift) << value;
}

TEST(FixedSum, OfOneMatrixWeight) {
  const auto fit = [](float weight, int bits, bool keeps_tiny_weights = true) {
    FixedWeight w = {};
    EXPECT_TRUE(cc_fit_fixed_sum({{weight, w.coef, w.pre_shift}}, bits, {1, 1, keeps_tiny_weights},
                                 w.post_shift, w.rounding));
    return Ints{w.coef, w.pre_shift, w.post_shift, w.rounding};
  };
  // In order: coefficient, pre-shift, post-shift, rounding. For a weight of 1 in 8 bits they
  // balance when the product drops its low 16 bits: 14 + 7 - 16 - 5 = 0. In 16 bits it drops 32:
  // 30 + 15 - 32 - 13 = 0. The rounding is half of what the post-shift divides by, so 5 gives 16.
  EXPECT_EQ(fit(1, 8), (Ints{16384, 7, 5, 16}));
  EXPECT_EQ(fit(1, 16), (Ints{1 << 30, 15, 13, 4096}));
  EXPECT_EQ(fit(0, 8), (Ints{0, 0, 7, 64}));
  EXPECT_EQ(fit(1.f / 1024, 8), (Ints{8192, 0, 7, 64}));
  EXPECT_EQ(fit(1.f / 1024, 8, false), (Ints{0, 0, 7, 64}));
}

// Luminance is the same in all primaries: BT.2020's weights become BT.709's, for BT.709's R, G and B.
TEST(FormatParams, FollowAChangeOfPrimaries) {
  const PictureDescriptor bt2020 = {.primaries = 5, .matrix = 4};
  const RgbToYuvParams to_yuv = PairBlock(kBGRA, kI444, {.destination = bt2020}).params.rgb_to_yuv;
  EXPECT_NEAR(to_yuv.y_coef_r, 0.2126, 1e-4);
  EXPECT_NEAR(to_yuv.y_coef_b, 0.0722, 1e-4);
  // The first row of the matrix of ITU-R BT.2087 times the Cr column of BT.709.
  EXPECT_NEAR(PairBlock(kI444, kBGRA, {.destination = bt2020}).params.yuv_to_rgb.c_vr,
              0.6274 * 1.5748 - 0.3293 * 0.4681, 2e-4);
}

TEST(FormatParams, RgbToYuvOfBt709) {
  const PairBlock block(kBGRA, kI444, {.full_range = false});
  const RgbToYuvParams& p = block.params.rgb_to_yuv;
  EXPECT_NEAR(p.y_coef_r, 0.2126, 1e-6);
  EXPECT_NEAR(p.y_coef_b, 0.0722, 1e-6);
  // Weights are cut, not rounded: 0.2126 * 2^17 = 27865.9 becomes 27865. The three products share
  // one final shift, so fraction bits and pre-shift must add up alike: 17 + 4, 15 + 6 and 18 + 3
  // are all 21, which is 16 + y_shift.
  EXPECT_EQ((Ints{p.y_mul_r, p.y_mul_g, p.y_mul_b}), (Ints{27865, 23435, 18926}));
  EXPECT_EQ((Ints{p.y_pre_r, p.y_pre_g, p.y_pre_b, p.y_shift, p.y_bias}), (Ints{4, 6, 3, 5, 16}));
  EXPECT_EQ((Ints{p.u_pre, p.v_pre, p.c_shift, p.c_bias}), (Ints{7, 7, 6, 32}));
  EXPECT_EQ((Ints{p.range_min, p.y_max, p.c_max, p.c_offset}), (Ints{16, 235, 240, 128}));
  EXPECT_FALSE(block.use_float);
}

TEST(FormatParams, YuvToRgbOfBt709) {
  const YuvToRgbParams p = PairBlock(kI444, kBGRA).params.yuv_to_rgb;
  EXPECT_NEAR(p.c_vr, 1.5748, 1e-4);
  EXPECT_NEAR(p.c_ug, -0.1873, 1e-4);
  EXPECT_NEAR(p.c_vg, -0.4681, 1e-4);
  EXPECT_NEAR(p.c_ub, 1.8556, 1e-4);
  // Green sums two products that must end at one scale: -0.1873 has room for 17 fraction bits and
  // -0.4681 for 16, so pre-shifts of 6 and 7 bring both to 23, which is 16 + post_g.
  EXPECT_EQ((Ints{p.pre_vr, p.pre_ug, p.pre_vg, p.pre_ub}), (Ints{7, 6, 7, 7}));
  EXPECT_EQ((Ints{p.post_r, p.post_g, p.post_b, p.round_g}), (Ints{5, 7, 5, 64}));

  const YuvToRgbParams deep = PairBlock(yuv444(10), planar_rgb(10)).params.yuv_to_rgb;
  EXPECT_EQ(deep.mul_vr, static_cast<i32>(std::ldexp(deep.c_vr, 30)));
  EXPECT_EQ((Ints{deep.pre_vr, deep.post_r, deep.chroma_mid, deep.clamp_max}), (Ints{15, 13, 512, 1023}));
}

TEST(FormatParams, FloatYuvTakesTheLevelsOfTheIntegerSide) {
  for (const auto& [from, to] : {std::pair{kY32F, yuv444(10)}, {yuv444(10), kY32F}}) {
    const YuvRangeParams p = PairBlock(from, to, {.full_range = false}).params.range;
    using Floats = std::vector<float>;
    EXPECT_EQ((Floats{p.luma_scale, p.luma_offset, p.luma_bias, p.luma_high}), (Floats{877, 64, 64.5, 940}));
    EXPECT_EQ((Floats{p.chroma_scale, p.chroma_bias, p.chroma_low}), (Floats{897, 512.5, 64}));
    EXPECT_FLOAT_EQ(p.vector_chroma_bias, 512 + 448.f / 897);
  }
}

TEST(FormatParams, RefusesDegenerateColours) {
  // `collinear` puts all primaries at one point, `no_white` has a white point with y = 0, and the
  // luma weights of `no_green` add up to 1 and leave nothing for green. The last is tried only
  // from YUV, where finding green takes a division by its weight.
  PairOptions collinear, no_white, no_green;
  collinear.source.primaries = no_white.destination.primaries = kCustomPrimaries;
  std::ranges::fill(collinear.source.chromaticity, 0.25f);
  std::ranges::copy(std::array{0.64f, 0.33f, 0.3f, 0.6f, 0.15f, 0.06f, 0.3f, 0.f},
                    no_white.destination.chromaticity);
  no_green.source = with_luma_weights(0.5f, 0.5f);
  for (const PairOptions& options : {collinear, no_white})
    EXPECT_EQ(PairBlock(kBGRA, kI444, options).result, kConvertBadArgument);
  for (const PairOptions& options : {collinear, no_white, no_green})
    EXPECT_EQ(PairBlock(kI444, kPXY8, options).result, kConvertBadArgument);

  for (const float luminance : {0.f, -48.f, NAN, std::numeric_limits<float>::infinity()}) {
    EXPECT_EQ(PairBlock(kR24P, kPXY8, {.curves = {false, luminance}}).result, kConvertBadArgument);
    EXPECT_EQ(PairBlock(kPXY8, kI444, {.curves = {false, luminance}}).result, kConvertBadArgument);
  }
}

TEST(FormatParams, WeightsTooLargeForFixedPointCallForFloat) {
  // The Cr coefficient of green is 2 * 0.5 * 0.5 over the weight of green: 500 for a weight of
  // 0.001, but 5 for 0.1.
  EXPECT_TRUE(PairBlock(kI444, kBGRA, {.source = with_luma_weights(0.5f, 0.499f)}).use_float);
  EXPECT_FALSE(PairBlock(kI444, kBGRA, {.source = with_luma_weights(0.5f, 0.4f)}).use_float);
}

TEST(TransferTables, HoldTheEndsOfTheCurves) {
  const PairBlock to_xyz(planar_rgb(12), planar_xyz(12), {.use_float = true});
  const RgbToXyzParams& p = to_xyz.params.rgb_to_xyz;
  EXPECT_EQ(p.decode_table[4095], 65535.0078f);
  // Index 65535 is the white of the RGB side. The table goes on to 65535 * 52.37 / 48 = 71501,
  // where the last code is reached, and white itself lands on 4095 * (48 / 52.37)^(1 / 2.6) =
  // 3960.
  EXPECT_EQ((Ints{p.encode_table_fixed[0], p.encode_table_fixed[65535], p.encode_table_fixed[71501]}),
            (Ints{0, 3960, 4095}));

  const PairBlock from_xyz(planar_xyz(12), planar_rgb(12), {.use_float = true});
  EXPECT_FLOAT_EQ(from_xyz.params.xyz_to_rgb.input_lut[4095], 65535 * 52.37f / 48);
}

TEST(FormatParams, RgbToXyzInFixedPoint) {
  const PairBlock block(kR24P, kPXY8);
  const RgbToXyzParams& p = block.params.rgb_to_xyz;
  Ints matrix;
  for (const auto& row : p.matrix_fixed) matrix.insert(matrix.end(), row, row + 3);
  EXPECT_EQ(matrix, (Ints{13515, 11717, 5913, 3484, 11717, 1183, 317, 1953, 15570}));
  // The first row has 15 fraction bits and the others 14. The second adds up to 16384, which
  // doubled would be one more than a signed 16-bit value holds.
  EXPECT_EQ(Ints(p.row_shift, p.row_shift + 3), (Ints{0, 1, 1}));
  EXPECT_EQ((Ints{p.decode_table_fixed[255], p.encode_table_fixed[35749]}), (Ints{65535, 255}));
}

}  // namespace
}  // namespace h264
