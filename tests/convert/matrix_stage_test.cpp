// The colour-matrix stage, through cc_convert, against the standards' numbers.
#include <gtest/gtest.h>

#include <algorithm>

#include "colour_support.h"
#include "params_support.h"

namespace h264 {
namespace {

using namespace format;

constexpr u32 kBt2020Primaries = 5;
// 1039 pixels leave 15 behind steps of 16 and 7 behind steps of 8, so a kernel with such steps
// also has a row end to deal with.
constexpr int kWidth = 64 * 16 + 15;

constexpr Colour kSame[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
// ITU-R BT.2087, to four places.
constexpr Colour kBt709ToBt2020[3] = {
    {0.6274, 0.3293, 0.0433}, {0.0691, 0.9195, 0.0114}, {0.0164, 0.0880, 0.8956}};

class MatrixStage : public testing::TestWithParam<std::tuple<int, bool, bool>> {
 protected:
  // The order of the tie has to match that of the lists in Combine below: depth, float, no SSE2.
  MatrixStage() { std::tie(bits, converter.options.use_float, converter.options.no_sse2) = GetParam(); }

  // In fixed point each of the three terms is rounded by itself.
  double rounding() const { return converter.options.use_float ? 0.55 : 1.55; }

  // Source and result have the same format, so the matrix is all that should change the colours.
  // Depth and range must be set beforehand, because they choose the samples and the limits that
  // the model is clamped to.
  template <class Model>
  void expect_model(PixelFormat format, double tolerance, Model model) {
    FormatDescription d;
    cc_describe_format(d, format, 1, converter.full_range);
    const Colours source = sample_colours(bits, kWidth), result = converter(format, format, source);
    for (int x = 0; x < kWidth; ++x)
      for (int c = 0; c < 3; ++c)
        ASSERT_NEAR(result[x][c], std::clamp<double>(model(source[x])[c], d.minimum[c], d.maximum[c]),
                    tolerance)
            << testing::PrintToString(source[x]) << ", component " << c;
  }

  // `change` is what happens to R'G'B' on the way.
  void expect_yuv_model(LumaWeights from, LumaWeights to, double tolerance,
                        const Colour (&change)[3] = kSame) {
    // Chroma is stored around this value, 128 for 8 bits and 512 for 10.
    const double mid = 1 << (bits - 1);
    converter.source = with_luma_weights(from.kr, from.kb);
    converter.destination.matrix = kCustomMatrix;
    converter.destination.kr = to.kr;
    converter.destination.kb = to.kb;
    // The model goes to R'G'B' with the old weights, applies the change there and returns with the
    // new ones, with no clamp in between.
    expect_model(yuv444(bits), tolerance,
                 [&](const Colour& yuv) { return to.yuv_of(times(change, from.rgb_of(yuv, mid)), mid); });
  }

  RowConverter converter;
  int bits = 0;
};

INSTANTIATE_TEST_SUITE_P(DepthFloatAndPortable, MatrixStage,
                         testing::Combine(testing::Values(8, 10, 16), testing::Bool(), testing::Bool()));

// The descriptions differ only in what no computation reads.
TEST_P(MatrixStage, OfEqualColoursChangesNothing) {
  // With a tolerance of zero every sample has to come back unchanged, in fixed point too.
  converter.destination.transfer = 1;
  for (const PixelFormat format : {yuv444(bits), planar_rgb(bits)})
    expect_model(format, 0, [](const Colour& colour) { return colour; });
}

TEST_P(MatrixStage, TakesBt601ToBt709InBothRanges) {
  for (const bool full_range : {true, false}) {
    converter.full_range = full_range;
    expect_yuv_model({0.299, 0.114}, kBt709Weights, rounding());
  }
}

TEST_P(MatrixStage, TakesBt709PrimariesToBt2020) {
  // The matrix above has only four decimal places, an error that grows with the codes: 1e-4 allows
  // about 0.03 at 8 bits and 6.6 at 16.
  const double tolerance = rounding() + 1e-4 * (1 << bits);
  converter.destination.primaries = kBt2020Primaries;
  expect_model(planar_rgb(bits), tolerance, [](const Colour& rgb) { return times(kBt709ToBt2020, rgb); });
  expect_yuv_model(kBt709Weights, {0.2627, 0.0593}, tolerance, kBt709ToBt2020);
}

// Green has hardly a share in this luma, so chroma counts nearly a hundredfold.
TEST_P(MatrixStage, HoldsWeightsTooLargeForBytes) {
  // Green's share is 1 - 0.5 - 0.49609375 = 1/256, so Cr enters green with 2 * 0.5 * 0.5 * 256 =
  // 128, and 0.7152 of that, about 92, reaches the new luma.
  expect_yuv_model({0.5, 0.49609375}, kBt709Weights, rounding() + 1e-4 * (1 << bits));
}

TEST(MatrixStageColours, KeepGreyBetweenWhitePoints) {
  RowConverter converter;
  converter.source.primaries = 1;
  converter.options.use_float = true;
  // Adaptation takes one white to the other, so equal components must stay equal and keep their
  // value.
  const Colours greys = {{0, 0, 0}, {77, 77, 77}, {255, 255, 255}, {200, 200, 200}};
  EXPECT_EQ(converter(kBGRA, kBGRA, greys), greys);
}

TEST(MatrixStageColours, MustNotBeDegenerate) {
  RowConverter converter;
  converter.source.primaries = kCustomPrimaries;
  for (const PixelFormat format : {kI444, kR24P}) {
    ColourRow result(format, 4);
    EXPECT_EQ(converter.convert(result, ColourRow(format, 4)), kConvertBadArgument);
  }
}

}  // namespace
}  // namespace h264
