// The arithmetic between YUV and RGB: known colours, and a model that knows only Kr and Kb.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "convert/colour_support.h"
#include "convert/params_support.h"
#include "convert/rows_support.h"

namespace h264 {
namespace {

using namespace format;

constexpr float kNaN = std::numeric_limits<float>::quiet_NaN(),
                kInfinity = std::numeric_limits<float>::infinity();

// The weights are given to both sides, so the same options serve conversions in either direction.
PairOptions bt601(bool full_range) {
  return {.full_range = full_range,
          .source = with_luma_weights(0.299f, 0.114f),
          .destination = with_luma_weights(0.299f, 0.114f)};
}
const PairOptions k601 = bt601(true), k601Video = bt601(false), k709 = {}, k709Video = {.full_range = false};

// Runs one pixel repeated along a row and expects the same result in each place, so a vector loop
// and the scalar tail after it have to agree.
void expect_pixel(const PairKernel& kernel, const FormatParams& params, const Row& input, const Row& output) {
  constexpr int kCount = 35;  // for every vector loop and its tail
  EXPECT_EQ(kernel.run(repeated(input, kernel.source, 1, kCount), kCount, params),
            repeated(output, kernel.destination, 1, kCount))
      << kernel.name() << " of " << testing::PrintToString(input);
}

// Planes are Y, Cr, Cb.
TEST(RowColours, KnownAnswers) {
  // Y 100, Cr 200, Cb 50. With the 601 weights red is 100 + 1.402 * 72 = 201, green 100 - 51.4 +
  // 26.8 = 75, and blue falls below 0 and is clamped. Most of the first cases are this one result
  // in different layouts.
  const Row colour = {100, 200, 50};
  // For packed 16-bit results the low bits are cut: 201, 75, 0 becomes 25, 9, 0 in R555, which is
  // 0x6520. At limited range the RGB side is held to 16..235 as well, so black with extreme chroma
  // can't go under 16.
  const struct {
    const PairOptions& options;
    PixelFormat from, to;
    // A third row is needed only where the arithmetics disagree, which happens close to a half. Y
    // 0, Cr 3, Cb 75 gives a green of about 107.5, which fixed point makes 107 and floats 108. The
    // default relies on `fixed` being declared before it.
    Row input, fixed, in_float = fixed;
  } cases[] = {
      {k601, kI444, kR24P, colour, {201, 75, 0}},
      {k601, kI444, kBGRA, colour, {0, 75, 201, 255}},
      {k601, kI444, kARGB, colour, {255, 201, 75, 0}},
      {k601, kI444, kRGBA, colour, {201, 75, 0, 255}},
      {k601, kI444, kBGR4, colour, {0, 75, 201, 0}},
      {k601, kI444, kRGB3, {10, 200, 128}, {111, 0, 10}},
      {k601, kI444, kBGR3, {10, 200, 128}, {10, 0, 111}},
      {k601, kI444, kR555, colour, words({0x6520})},
      {k601, kI444, kR565, colour, words({0xCA40})},
      {k601, kVUYA, kARGB, {200, 50, 100, 7}, {7, 201, 75, 0}},
      {k601, kVUYA, kBGRA, {200, 50, 100, 7}, {0, 75, 201, 7}},
      {k601, kAYUV, kARGB, {7, 100, 50, 200}, {7, 201, 75, 0}},
      {k601, kAYUV, kBGRA, {7, 100, 50, 200}, {0, 75, 201, 7}},
      {k601, kI444, kR24P, {81, 240, 90}, {238, 14, 14}},
      {k601, kI444, kR24P, {145, 34, 54}, {13, 238, 14}},
      {k601, kI444, kR24P, {255, 255, 255}, {255, 121, 255}},
      {k601, kI444, kR24P, {0, 3, 75}, {0, 107, 0}, {0, 108, 0}},
      {k601Video, kI444, kR24P, {255, 255, 255}, {235, 121, 235}},
      {k601Video, kI444, kR24P, {0, 0, 0}, {16, 135, 16}},
      {k709, kI444, kB32F, {128, 128, 128}, floats({128 / 255.f, 128 / 255.f, 128 / 255.f, 1})},

      {k601, yuv444(10), kDPX10, words({400, 900, 100}), {0x00, 0x10, 0x9E, 0xC0}},
      {k601, yuv444(10), kDPX10, words({512, 1023, 512}), {0x80, 0x09, 0x3F, 0xFC}},
      {k709Video, yuv444(10), kDPX10, words({0, 512, 512}), {0x10, 0x04, 0x01, 0x00}},
      {k709Video, yuv444(10), kDPX10, words({1023, 512, 512}), {0xEB, 0x3A, 0xCE, 0xB0}},
      {k709, yuv444(10), planar_rgb(10), words({500, 612, 512}), words({657, 453, 500})},
      {k709, yuv444(10), planar_rgb(10), words({500, 512, 612}), words({500, 481, 686})},
      {k709, yuv444(10), planar_rgb(10), words({500, 65535, 512}), words({1023, 0, 500})},  // doesn't wrap
      {k709, yuv444(16), planar_rgb(16), words({65535, 32768, 32768}), words({65535, 65535, 65535})},

      {k601, kR24P, kI444, {0, 255, 0}, {150, 21, 43}, {150, 21, 44}},
      {k709, kR24P, kI444, {255, 255, 255}, {255, 128, 128}},
      {k709, kR24P, kI444, {0, 255, 0}, {182, 12, 30}},
      {k709, kR24P, kI444, {0, 0, 255}, {18, 117, 255}, {18, 116, 255}},
      {k709Video, kR24P, kI444, {0, 0, 0}, {16, 128, 128}},
      {k709Video, kR24P, kI444, {255, 0, 0}, {54, 240, 99}},
      {k709, kBGRA, kI444, {0, 0, 255, 9}, {54, 255, 99}},
      {k709, kBGR4, kI444, {0, 0, 255, 9}, {54, 255, 99}},
      {k709, kARGB, kI444, {9, 255, 0, 0}, {54, 255, 99}},
      {k709, kRGBA, kI444, {255, 0, 0, 9}, {54, 255, 99}},
      {k709, kRGB3, kI444, {48, 32, 16}, {34, 137, 118}},
      {k709, kBGR3, kI444, {16, 32, 48}, {34, 137, 118}},
      {k709, kR555, kI444, words({0xFC00}), {53, 252, 99}, {53, 252, 100}},
      {k709, kR565, kI444, words({0xFFFF}), {251, 126, 126}},
      {k709, kBGRA, kVUYA, {16, 32, 48, 64}, {137, 118, 34, 64}},
      {k709, kBGRA, kAYUV, {16, 32, 48, 64}, {64, 34, 118, 137}},
      {k709, kARGB, kVUYA, {64, 48, 32, 16}, {137, 118, 34, 64}},
      {k709Video, kARGB, kAYUV, {77, 255, 255, 0}, {77, 235, 16, 139}, {77, 235, 16, 140}},  // from luma 237
      {k709, kB32F, kI444, floats({0.5f, 0.5f, 0.5f, kNaN}), {128, 128, 128}},
      {k709, kB32F, kI444, floats({2, -1, 1e9f, 0}), {73, 244, 226}},
      {k709, kB32F, kI444, floats({kNaN, -kInfinity, kInfinity, 0}), {54, 255, 99}},

      {k709, kDPX10, yuv444(10), {0xFF, 0xC0, 0x00, 0x03}, words({74, 465, 1023})},
      {k709Video, kDPX10, yuv444(10), {0x00, 0x00, 0x0F, 0xFC}, words({217, 960, 395})},
      {k709, planar_rgb(9), yuv444(9), words({65535, 65535, 65535}), words({511, 256, 256})},
      {k709Video, planar_rgb(12), yuv444(12), words({0, 4095, 0}), words({2929, 256, 470})},
      {k709, planar_rgb(16), yuv444(16), words({0, 0, 65535}), words({4732, 29763, 65535})},
      {k709, planar_rgb(16), yuv444(16), words({65535, 0, 0}), words({13933, 65535, 25259}),
       words({13933, 65535, 25260})},
  };
  for (const auto& c : cases) {
    const PairBlock block(c.from, c.to, c.options);
    const std::vector<PairKernel> kernels = kernels_of(c.from, c.to);
    // Without a minimum, a pair with no kernels would pass the loop below untested.
    EXPECT_GE(kernels.size(), 4u);
    for (const PairKernel& kernel : kernels)
      expect_pixel(kernel, block.params, c.input, kernel.precision == kFloat ? c.in_float : c.fixed);
  }
}

// Skips the fixed-point kernels and picks the expectation by whether the kernel is portable,
// because the two kinds of float kernel round differently.
void expect_float_pixels(PixelFormat from, PixelFormat to, const FormatParams& params, const Row& input,
                         const Row& vector, const Row& portable) {
  for (const PairKernel& kernel : kernels_of(from, to))
    if (kernel.precision == kFloat)
      expect_pixel(kernel, params, input, kernel.is_portable() ? portable : vector);
}

// Derived weights miss the halves by a last bit, so these are set by hand.
TEST(RowColours, HalvesGoToEvenInVectorRecordsAndUpInPortableOnes) {
  // One set of parameters serves both directions: the YUV to RGB half comes from this block, the
  // other half is taken from a second one below.
  FormatParams params = PairBlock(kI444, kR24P, k601).params;
  params.yuv_to_rgb.c_ub = 1.772f;
  params.rgb_to_yuv = PairBlock(kR24P, kI444).params.rgb_to_yuv;
  // Weights of 1/2 and 1/4 are exact in binary. Red 5 gives luma 2.5, which goes to 2 in vector
  // kernels and to 3 in portable ones.
  params.rgb_to_yuv.y_coef_r = 0.5f;
  params.rgb_to_yuv.y_coef_g = params.rgb_to_yuv.y_coef_b = 0.25f;
  // With a scale of 1 chroma is the plain difference from the unrounded luma: red 5 gives 128 +
  // 2.5 = 130.5, so 130 or 131. Were luma rounded first, no halves would be left here.
  params.rgb_to_yuv.u_scale = params.rgb_to_yuv.v_scale = 1;
  // The same half for float input: a grey of this value is half a code of luma and has no chroma.
  const float half_a_code = 0.5f / 255;
  const struct {
    PixelFormat from, to;
    Row input, vector, portable;
  } cases[] = {
      {kI444, kR24P, {0, 128, 253}, {0, 0, 222}, {0, 0, 221}},  // only single precision makes it a half
      {kI444, kR24P, {1, 128, 253}, {1, 0, 222}, {1, 0, 222}},
      {kR24P, kI444, {5, 0, 0}, {2, 130, 126}, {3, 131, 126}},
      {kR24P, kI444, {3, 0, 0}, {2, 130, 126}, {2, 130, 127}},
      {kB32F, kI444, floats({half_a_code, half_a_code, half_a_code, 0}), {0, 128, 128}, {1, 128, 128}},
  };
  for (const auto& c : cases) expect_float_pixels(c.from, c.to, params, c.input, c.vector, c.portable);
}

// Any other order of a sum, or a portable luma left in double precision, moves one of these by a code.
TEST(RowColours, SumsKeepTheirOrderAndPrecision) {
  // At 16 bits a single-precision sum has few bits to spare, so the order of its additions can
  // show in the last code.
  const PixelFormat rgb = planar_rgb(16), yuv = yuv444(16);
  expect_float_pixels(rgb, yuv, PairBlock(rgb, yuv).params, words({61456, 36641, 3190}),
                      words({39501, 46709, 13199}), words({39502, 46709, 13199}));
  expect_float_pixels(yuv, rgb, PairBlock(yuv, rgb).params, words({57240, 9779, 64308}),
                      words({21037, 62093, 65535}), words({21037, 62094, 65535}));
}

// Compares one plane only. `b` must have at least as many colours as `a`.
double largest_difference(const Colours& a, const Colours& b, int plane) {
  double largest = 0;
  for (size_t i = 0; i < a.size(); ++i) largest = std::max(largest, std::abs(a[i][plane] - b[i][plane]));
  return largest;
}

TEST(RowColours, UnusualWeightsAreRunInFloatWhereFixedPointWouldWrap) {
  const struct {
    int bits;
    PictureDescriptor source, destination;
    bool wraps;
  } cases[] = {{8, {}, with_luma_weights(0.5f, 0.1f), true},
               {16, {.primaries = 5}, {.primaries = 1}, true},
               {8, {.primaries = 6}, {.primaries = 1, .matrix = 4}, true},
               {8, {}, with_luma_weights(0.9f, 0.9f), false}};  // green weighs less than nothing
  for (const auto& [bits, source, destination, wraps] : cases) {
    const PixelFormat from = planar_rgb(bits), to = yuv444(bits);
    // `wraps` says whether the converter has to choose floats by itself.
    EXPECT_EQ(PairBlock(from, to, {.source = source, .destination = destination}).use_float, wraps);
    RowConverter convert;
    convert.source = source;
    convert.destination = destination;
    const Colours input = sample_colours(bits, 256), by_default = convert(from, to, input);
    // Set only after the default run above, which must make its own choice of arithmetic.
    convert.options.use_float = true;
    const Colours in_float = convert(from, to, input);
    // If the default already runs in float, both runs are the same computation and may not differ
    // at all. Fixed point may be off by one code.
    for (int p = 0; p < 3; ++p) EXPECT_LE(largest_difference(by_default, in_float, p), wraps ? 0 : 1);
  }
}

// Unrounded, but held to the destination's range.
Colours exact_colours(const Colours& input, const LumaWeights& weights, const FormatDescription& to) {
  // Grey chroma is half the code count, 128 at 8 bits. Float RGB is worked out in 8-bit codes too,
  // so clamping happens in codes and the division by 255 comes last.
  const double mid = 1 << (to.bits[0] - 1), unit = to.format == kB32F ? 255 : 1;
  Colours exact;
  for (const Colour& colour : input) {
    Colour result = to.model == ColourModel::Yuv ? weights.yuv_of(colour, mid) : weights.rgb_of(colour, mid);
    for (int p = 0; p < 3; ++p)
      result[p] = std::clamp<double>(result[p], to.minimum[p], to.maximum[p]) / unit;
    exact.push_back(result);
  }
  return exact;
}

// Fixed point makes chroma from the rounded luma; floats aren't rounded at all.
Colour tolerances(const FormatDescription& to, Precision precision) {
  if (to.format == kB32F) return {1e-6, 1e-6, 1e-6};
  return to.model == ColourModel::Yuv && precision == kFixedPoint ? Colour{0.6, 0.95, 0.95}
                                                                  : Colour{0.55, 0.55, 0.55};
}

void expect_like_model(PixelFormat from, PixelFormat to, const PairOptions& options,
                       const LumaWeights& weights) {
  constexpr int kCount = 2048;
  const PairBlock block(from, to, options);
  // With weights like these the pair must stay in fixed point by default; otherwise the kernels of
  // that precision would be measured with parameters it doesn't use in practice.
  EXPECT_FALSE(block.use_float);
  // Described for the destination, because its depth sets the input samples and its limits clamp
  // the exact result. The source therefore has to have the same depth.
  FormatDescription levels;
  cc_describe_format(levels, to, 1, options.full_range);
  const Colours input = sample_colours(levels.bits[0], kCount), exact = exact_colours(input, weights, levels);
  const ColourRow source(from, input);
  for (const PairKernel& kernel : kernels_of(from, to)) {
    ColourRow destination(to, kCount);
    destination.run(kernel.record.kernel, source, 0, kCount, &block.params);
    const Colours result = destination.colours();
    for (int p = 0; p < 3; ++p)
      EXPECT_LE(largest_difference(result, exact, p), tolerances(levels, kernel.precision)[p])
          << kernel.name() << ", Kr " << weights.kr << ", plane " << p;
  }
}

TEST(RowColours, EveryCodeLiesNextToTheExactValue) {
  // The matrix code is what the converter gets, the weights are what the model gets. They share
  // nothing else, so a wrong entry behind a code shows up as a difference.
  const std::pair<u32, LumaWeights> matrices[] = {{0, kBt709Weights},
                                                  {1, {0.2991, 0.1145}},
                                                  {2, {0.2124, 0.0866}},
                                                  {4, {0.2627, 0.0593}},
                                                  {6, {0.30, 0.11}}};
  for (const auto& [code, weights] : matrices)
    for (const bool full_range : {true, false}) {
      // The code is set on both sides, so the YUV side carries it in either direction.
      const PairOptions options = {
          .full_range = full_range, .source = {.matrix = code}, .destination = {.matrix = code}};
      for (const int bits : {8, 10, 16}) {
        expect_like_model(planar_rgb(bits), yuv444(bits), options, weights);
        expect_like_model(yuv444(bits), planar_rgb(bits), options, weights);
      }
      expect_like_model(kI444, kB32F, options, weights);
    }
}

}  // namespace
}  // namespace h264
