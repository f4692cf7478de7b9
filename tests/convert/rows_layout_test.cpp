// Where each format keeps its samples: against bytes written out by hand, and against the referee.
#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <numeric>

#include "convert/params_support.h"
#include "convert/rows_support.h"
#include "referee/referee.h"

namespace h264 {
namespace {

using namespace format;

constexpr float kNaN = std::numeric_limits<float>::quiet_NaN(),
                kInfinity = std::numeric_limits<float>::infinity();
constexpr int kTimes = 35;  // makes a row long enough for every vector loop

struct Sample {
  PixelFormat format;
  Row row;
};

// `count` pixels form the smallest group the row spells out, and the group is repeated `times`
// over. Planar rows list plane after plane, so the repetition needs the format to lengthen each
// plane by itself. The kernels get empty parameters, so only rearrangements that need none belong
// here.
void expect_conversion(const Sample& from, const Sample& to, int count, int times = kTimes) {
  const std::vector<PairKernel> kernels = kernels_of(from.format, to.format);
  // A missing pair has to fail here, as the loop below would have nothing to check.
  EXPECT_FALSE(kernels.empty()) << from.format << " to " << to.format;
  const Row input = repeated(from.row, from.format, count, times);
  for (const PairKernel& kernel : kernels)
    EXPECT_EQ(kernel.run(input, count * times, {}), repeated(to.row, to.format, count, times))
        << kernel.name();
}

TEST(RowLayouts, TheSamePixelsInEveryLayoutBecomeEachOther) {
  // The samples are chosen to survive the narrowest layout of their family. 0xC8, 0x48 and 0x18
  // have three zero bits at the end, so R555 loses nothing. For CLJR luma is a multiple of 8 and
  // chroma of 4. An unused or alpha byte is what the destination writes, whatever the source held.
  const struct {
    // Pixels in one group of the layouts below, such as 2 where two pixels share their chroma.
    int count;
    std::vector<Sample> layouts;
  } families[] = {
      {1,
       {{kR24P, {0xC8, 0x48, 0x18}},
        {kBGRA, {0x18, 0x48, 0xC8, 0xFF}},
        {kARGB, {0xFF, 0xC8, 0x48, 0x18}},
        {kBGR4, {0x18, 0x48, 0xC8, 0}},
        {kRGBA, {0xC8, 0x48, 0x18, 0}},
        {kRGB3, {0xC8, 0x48, 0x18}},
        {kBGR3, {0x18, 0x48, 0xC8}},
        {kR555, words({0b0'11001'01001'00011})},
        {kR565, words({0b11001'010010'00011})}}},
      {1, {{kR24P, {255, 51, 0}}, {kB32F, floats({0, 0.2f, 1, 1})}}},
      {1, {{planar_rgb(10), words({1023, 1, 512})}, {kAR10, {0xFF, 0x1F, 0x00, 0x80}}}},
      {1, {{planar_rgb(10), words({1023, 1, 512})}, {kAB10, {0x03, 0x18, 0xC0, 0xFF}}}},
      {1, {{planar_rgb(10), words({1023, 1, 512})}, {kDPX10, {0x80, 0x00, 0x1F, 0xFC}}}},
      {1,
       {{planar_rgb(16), words({0x1234, 0x5678, 0x9ABC})}, {kB64a, words({0x9ABC, 0x5678, 0x1234, 0xFFFF})}}},
      {1,
       {{planar_rgb(16), words({0x1234, 0x5678, 0x9ABC})},
        {kRgb64, {0xFF, 0xFF, 0x12, 0x34, 0x56, 0x78, 0x9A, 0xBC}}}},
      {2, {{kPXY8, {1, 2, 3, 4, 5, 6}}, {kXYZ8, {1, 3, 5, 2, 4, 6}}}},
      {2, {{planar_xyz(12), words({1, 2, 3, 4, 5, 0xFFF6})}, {kXYZ12, words({1, 3, 5, 2, 4, 0xFFF6})}}},
      {2,
       {{kI422, {0x10, 0x30, 0x40, 0x20}},
        {kYUY2, {0x10, 0x20, 0x30, 0x40}},
        {kUYVY, {0x20, 0x10, 0x40, 0x30}},
        {kYVYU, {0x10, 0x40, 0x30, 0x20}},
        {kVYUY, {0x40, 0x10, 0x20, 0x30}}}},
      {2, {{k211P, {0x10, 0x30, 0x40, 0x20}}, {kY211, {0x10, 0x20, 0x30, 0x40}}}},
      {1, {{kI444, {1, 2, 3}}, {kAYUV, {255, 1, 3, 2}}, {kVUYA, {2, 3, 1, 255}}}},
      {1, {{yuv444(10), words({1, 512, 1023})}, {kY410, {0xFF, 0x07, 0x00, 0xE0}}}},
      {1, {{yuv444(16), words({0x8001, 2, 3})}, {kY416, words({3, 0x8001, 2, 0xFFFF})}}},
      {2, {{yuv422(10), words({1023, 1, 2, 3})}, {kY210, words({0xFFC0, 0xC0, 0x40, 0x80})}}},
      {2, {{yuv422(16), words({0x8001, 2, 3, 4})}, {kY216, words({0x8001, 4, 2, 3})}}},
      {2, {{yuv422(16), words({0x8001, 2, 3, 4})}, {kV216, words({4, 0x8001, 3, 2})}}},
      {8,
       {{k411P, {8, 16, 24, 32, 40, 48, 56, 248, 4, 252, 128, 12}},
        {kY411, {128, 8, 4, 16, 12, 24, 252, 32, 40, 48, 56, 248}},
        {kCLJR,
         row_of<u32>({0b00100'00011'00010'00001'100000'000001, 0b11111'00111'00110'00101'000011'111111})}}},
      {2, {{kGRAY, {1, 2}}, {kI422, {1, 2, 128, 128}}}},
  };
  // Each layout of a family is converted to each of the others, so a new entry is checked against
  // its relatives in both directions.
  for (const auto& [count, layouts] : families)
    for (const Sample& from : layouts)
      for (const Sample& to : layouts)
        if (from.format != to.format) expect_conversion(from, to, count);
}

// Words above the depth pass through unmasked: 0xFFFF stays 0xFFFF even at 9 bits. Chroma becomes
// the middle code, 512 at 10 bits, and on the way back it is dropped.
TEST(RowLayouts, LumaAloneKeepsItsWordsAndGetsGreyChroma) {
  for (int bits = 9; bits <= 16; ++bits) {
    const u16 grey = 1 << (bits - 1);
    const Sample luma = {luma_only(bits), words({1, 0xFFFF})};
    expect_conversion(luma, {yuv422(bits), words({1, 0xFFFF, grey, grey})}, 2);
    expect_conversion({yuv422(bits), words({1, 0xFFFF, 3, 4})}, luma, 2);
  }
}

// Alpha travels between formats that both have it and is 255 when the source has none. Lost low
// bits come back as zeros, so five bits of ones become 248 and not 255. Y410 masks its samples to
// 10 bits, whereas in AR10 a red of 1024 is shifted to bit 12 and reads as green 1.
TEST(RowLayouts, WhatALayoutCantHoldIsCarriedOrDropped) {
  const struct {
    int count;
    Sample from, to;
  } cases[] = {
      {1, {kBGRA, {1, 2, 3, 4}}, {kARGB, {4, 3, 2, 1}}},
      {1, {kARGB, {1, 2, 3, 4}}, {kBGRA, {4, 3, 2, 1}}},
      {1, {kAYUV, {1, 2, 3, 4}}, {kVUYA, {4, 3, 2, 1}}},
      {1, {kVUYA, {1, 2, 3, 4}}, {kAYUV, {4, 3, 2, 1}}},
      {1, {kRGBA, {1, 2, 3, 4}}, {kBGRA, {3, 2, 1, 255}}},
      {1, {kBGR4, {1, 2, 3, 4}}, {kARGB, {255, 3, 2, 1}}},
      {1, {kR555, words({0xFFFF})}, {kR24P, {248, 248, 248}}},
      {1, {kR565, words({0xFFFF})}, {kR24P, {248, 252, 248}}},
      {1, {kR24P, {7, 3, 15}}, {kR565, words({1})}},
      {1, {kAR10, {0xFF, 0xFF, 0xFF, 0xFF}}, {planar_rgb(10), words({1023, 1023, 1023})}},
      {1, {planar_rgb(10), words({1024, 0, 0})}, {kAR10, {0x03, 0x10, 0, 0}}},
      {1, {yuv444(10), words({0x400, 0x7C01, 0x400})}, {kY410, {0, 0, 0x10, 0xC0}}},
      {2, {kY210, words({0x3F, 0x7F, 0xFFFF, 0})}, {yuv422(10), words({0, 1023, 0, 1})}},
      {4, {k411P, {7, 7, 7, 7, 3, 3}}, {kCLJR, {0, 0, 0, 0}}},
      {6, {kV210, Row(16, 0xFF)}, {yuv422(10), words(std::vector<u16>(12, 1023))}},
  };
  for (const auto& [count, from, to] : cases) expect_conversion(from, to, count);
}

// A row may end within a packed group. Y411 keeps 8 pixels in 12 bytes, so 4 pixels fill only
// their own places and the rest is written as 0. v210 does the same with its 6 pixels in 16 bytes.
TEST(RowLayouts, AStartedGroupIsFilledWithZeros) {
  const struct {
    int count;
    Sample planes, group;
  } cases[] = {
      {4, {k411P, {1, 2, 3, 4, 5, 6}}, {kY411, {6, 1, 5, 2, 0, 3, 0, 4, 0, 0, 0, 0}}},
      {2, {yuv422(10), words({1, 2, 3, 4})}, {kV210, row_of<u32>({4 | 1 << 10 | 3 << 20, 2, 0, 0})}},
      {4,
       {yuv422(10), words({1, 2, 3, 4, 5, 6, 7, 8})},
       {kV210, row_of<u32>({7 | 1 << 10 | 5 << 20, 2 | 8 << 10 | 3 << 20, 6 | 4 << 10, 0})}},
  };
  for (const auto& [count, planes, group] : cases) {
    // Repeated once only: a second copy would continue the group instead of leaving it unfinished.
    expect_conversion(planes, group, count, 1);
    // The way back reads only the pixels asked for and must ignore the filling.
    expect_conversion(group, planes, count, 1);
  }
}

// Floats that both arithmetics take alike, and those that tell them apart.
TEST(RowLayouts, FloatsBecomeCodes) {
  const struct {
    PixelFormat from, to;
    bool full_range;
    std::vector<float> input;
    // Portable kernels are expected to match unless a case gives them a row of their own.
    Row vector, portable = vector;
  } cases[] = {
      {kB32F, kR24P, true, {-0.2f, 1.5f, 0.5f, kNaN}, {128, 255, 0}, {127, 255, 0}},
      {kB32F, kR24P, true, {kInfinity, 1e9f, kNaN, 0}, {0, 255, 255}},
      {kY32F, kI444, false, {-0.5f, 0.5f, 1, 0}, {235, 16, 240}},
      {kY32F, kI444, false, {0, kNaN, -3, 0}, {16, 128, 16}},
      {kY32F, kI444, false, {kInfinity, -kInfinity, 1e30f, 0}, {235, 240, 16}},
      {kY32F, kI444, true, {0.501f / 256, 0.503f / 256, 0.501f / 256, 0}, {0, 128, 129}, {1, 129, 129}},
      {kY32F, yuv444(16), true, {0.5f, kNaN, 1, 0}, words({65535, 65535, 0})},
  };
  for (const auto& c : cases) {
    const PairBlock block(c.from, c.to, {.full_range = c.full_range});
    for (const PairKernel& kernel : kernels_of(c.from, c.to))
      EXPECT_EQ(kernel.run(repeated(floats(c.input), c.from, 1, kTimes), kTimes, block.params),
                repeated(kernel.is_portable() ? c.portable : c.vector, c.to, 1, kTimes))
          << kernel.name();
  }
}

// The divisor is the number of codes, not the distance between the limits: luma 16..235 has 220
// codes, so 235 becomes 219 / 220 and not 1. Chroma 16..240 has 225, so 240 becomes 112 / 225.
// Codes outside are clamped, luma to 0..1 and chroma to -0.5..0.5.
TEST(RowLayouts, FloatYuvHasAStepForEachLegalCode) {
  const PairBlock block(kI444, kY32F, {.full_range = false});
  // Read the input plane by plane, three samples each. The floats come pixel by pixel as Cr, Cb, Y
  // and a constant 1.
  for (const PairKernel& kernel : kernels_of(kI444, kY32F))
    EXPECT_EQ(samples_of<float>(kernel.run({235, 240, 0, 240, 255, 128, 0, 128, 128}, 3, block.params)),
              (std::vector<float>{112 / 225.f, -0.5f, 219 / 220.f, 1, 0.5f, 0, 1, 1, 0, 0, 0, 1}));
}

TEST(RowLayouts, EveryLegalCodeSurvivesFloats) {
  // Each plane runs through the same codes from `low` to `high`, so their count is also the pixel
  // count. At 16 bits that is 219 * 256 + 1 = 56065 pixels.
  const auto expect_round_trip = [](PixelFormat planar, PixelFormat packed, int bits, int low, int high) {
    std::vector<u16> codes;
    for (int plane = 0; plane < 3; ++plane)
      for (int code = low; code <= high; ++code) codes.push_back(code);
    const Row input = bits == 8 ? Row(codes.begin(), codes.end()) : words(codes);
    const PairBlock block(planar, packed, {.full_range = false});
    // One kernel makes the floats that every kernel of the opposite pair then has to read back, so
    // the test also mixes kernels.
    const Row between = kernels_of(planar, packed).back().run(input, high - low + 1, block.params);
    for (const PairKernel& kernel : kernels_of(packed, planar))
      EXPECT_TRUE(kernel.run(between, high - low + 1, block.params) == input) << kernel.name();
  };
  expect_round_trip(kR24P, kB32F, 8, 0, 255);
  for (int bits = 8; bits <= 16; ++bits)
    expect_round_trip(yuv444(bits), kY32F, bits, 16 << (bits - 8), 235 << (bits - 8));
}

// A round trip would hide two exchanged channels; somebody else's unpacking doesn't.
struct Refereed {
  const char* name;
  PixelFormat packed, plain;
  std::string input;
  const char* referee_format;  // its name for `plain`
  // Ours are Y, Cr, Cb while yuv422p has Cb second, hence {0, 2, 1}. Ours are R, G, B while gbrp
  // starts with green and ends with red, hence {1, 2, 0}.
  std::vector<int> planes;     // ours, in its order
  // Where a packed format has five bits, only the top five of each byte are compared, and the
  // sixth green bit of R565 goes unchecked as well.
  u8 compared_bits = 0xFF;     // of each byte: it widens samples by other means
  // What has to be done to our bytes before the referee can read them.
  enum { kAsItIs, kUpsideDown, kWordsSwapped } twist = kAsItIs;
};

std::string raw(const std::string& pixel_format) { return "-f rawvideo -pixel_format " + pixel_format; }
// The pixel format only says how large a picture is.
std::string coded(const std::string& decoder, const std::string& as_large_as) {
  return raw(as_large_as) + " -c:v " + decoder;
}

// The VUYA row is read as if it were BGRA: V arrives as blue, U as green and Y as red, so the
// order of gbrp picks our planes 2, 1, 0.
const Refereed kRefereed[] = {
    {"YUY2", kYUY2, kI422, raw("yuyv422"), "yuv422p", {0, 2, 1}},
    {"UYVY", kUYVY, kI422, raw("uyvy422"), "yuv422p", {0, 2, 1}},
    {"YVYU", kYVYU, kI422, raw("yvyu422"), "yuv422p", {0, 2, 1}},
    {"Y210", kY210, yuv422(10), raw("y210le"), "yuv422p10le", {0, 2, 1}},
    {"v210", kV210, yuv422(10), "-f v210", "yuv422p10le", {0, 2, 1}},
    {"VUYA", kVUYA, kI444, raw("bgra"), "gbrp", {2, 1, 0}},  // its own name depends on the version
    {"Y411", kY411, k411P, coded("y41p", "uyyvyy411"), "yuv411p", {0, 2, 1}, 0xFF, Refereed::kUpsideDown},
    {"CLJR", kCLJR, k411P, coded("cljr", "gray"), "yuv411p", {0, 2, 1}, 0xF8, Refereed::kWordsSwapped},
    {"BGRA", kBGRA, kR24P, raw("bgra"), "gbrp", {1, 2, 0}},
    {"ARGB", kARGB, kR24P, raw("argb"), "gbrp", {1, 2, 0}},
    {"RGBA", kRGBA, kR24P, raw("rgba"), "gbrp", {1, 2, 0}},
    {"BGR4", kBGR4, kR24P, raw("bgr0"), "gbrp", {1, 2, 0}},
    {"RGB3", kRGB3, kR24P, raw("rgb24"), "gbrp", {1, 2, 0}},
    {"BGR3", kBGR3, kR24P, raw("bgr24"), "gbrp", {1, 2, 0}},
    {"R555", kR555, kRGB3, raw("rgb555le"), "rgb24", {0}, 0xF8},
    {"R565", kR565, kRGB3, raw("rgb565le"), "rgb24", {0}, 0xF8},
    {"b64a", kB64a, planar_rgb(16), raw("bgra64le"), "gbrp16le", {1, 2, 0}},
    {"DPX", kDPX10, planar_rgb(10), coded("r10k", "bgra"), "gbrp10le", {1, 0, 2}},  // it has red on top
};

// 48 is a multiple of the group sizes 2, 4, 6 and 8, and 48 pixels of v210 take exactly 128 bytes,
// so no line needs padding. That lets a single kernel call over 192 pixels stand for the whole
// picture.
constexpr int kWidth = 48, kHeight = 4;  // whole groups: the picture is one long row

Row as_the_referee_takes_it(Row picture, const Refereed& c) {
  // Reverses the bytes in each group of four, so the size must be a multiple of 4. CLJR meets this
  // with one byte a pixel.
  if (c.twist == Refereed::kWordsSwapped)
    for (auto word = picture.begin(); word != picture.end(); word += 4) std::reverse(word, word + 4);
  if (c.twist == Refereed::kUpsideDown) {
    const size_t size = picture.size() / kHeight;
    // Only the upper half is walked, as each swap settles a line and its mirror image. Going
    // through all lines would turn the picture back again.
    for (int y = 0; y < kHeight / 2; ++y)
      std::swap_ranges(&picture[y * size], &picture[(y + 1) * size], &picture[(kHeight - 1 - y) * size]);
  }
  return picture;
}

// Gathers our planes in the order that the referee writes them. A plane's start is the sum of the
// byte sizes of those before it, so subsampled chroma needs no special case.
Row in_the_referees_order(const Row& picture, const Refereed& c) {
  const std::vector<size_t> sizes = plane_sizes(c.plain, kWidth * kHeight);
  Row ordered;
  for (const int p : c.planes) {
    const auto start = picture.begin() + std::reduce(sizes.begin(), sizes.begin() + p);
    ordered.insert(ordered.end(), start, start + sizes[p]);
  }
  return ordered;
}

Row masked(Row bytes, u8 mask) {
  for (u8& byte : bytes) byte &= mask;
  return bytes;
}

class RefereedLayouts : public testing::TestWithParam<Refereed> {};

// Three steps: random packed bytes are unpacked, the result is packed again, and those bytes go
// both to our unpacker and to the referee. Both must find the same samples.
TEST_P(RefereedLayouts, HoldWhatTheRefereeFindsInThem) {
  const Refereed& c = GetParam();
  constexpr int kCount = kWidth * kHeight;
  const PairKernel unpack = kernels_of(c.packed, c.plain).back(), pack = kernels_of(c.plain, c.packed).back();
  // Starting from packed bytes means the plain samples hold only what the packed format can
  // express. Random plain samples would lose their low bits in R555, and the exact comparison
  // below would fail.
  const Row plain = unpack.run(random_row(c.packed, kCount, 1), kCount, {});
  const Row packed = pack.run(plain, kCount, {});
  EXPECT_EQ(unpack.run(packed, kCount, {}), plain);

  // Raw video carries no size of its own, so the referee has to be told.
  const std::string size = " -video_size " + std::to_string(kWidth) + "x" + std::to_string(kHeight);
  const Row found = referee::unpack(as_the_referee_takes_it(packed, c), c.input + size, c.referee_format);
  // Both sides are masked alike, so bits that the packed format never held can't cause a
  // difference.
  EXPECT_EQ(masked(found, c.compared_bits), masked(in_the_referees_order(plain, c), c.compared_bits));
}

// The short name labels each case, so it must be unique and consist of letters and digits, as
// GoogleTest demands.
INSTANTIATE_TEST_SUITE_P(Rows, RefereedLayouts, testing::ValuesIn(kRefereed),
                         [](const auto& test) { return test.param.name; });

}  // namespace
}  // namespace h264
