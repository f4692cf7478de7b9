// Brightness, sharpness and masks.
#include <gtest/gtest.h>

#include <algorithm>

#include "convert/picture_support.h"
#include "convert/stage_support.h"

namespace h264 {
namespace {

using namespace format;

// Every sample of the converted picture is `expected(plane, x, y)`.
void expect_samples(const TestPicture& source, ConvertOptions options, auto&& expected) {
  // Both pictures take the source's format and size, so the expectation is written for the very
  // layout that the converter fills.
  TestPicture result(source.format, source.width, source.height),
      wanted(source.format, source.width, source.height);
  wanted.fill(expected);
  options.one_slice = true;
  // ASSERT leaves only this helper, not the test that called it, so a loop of cases goes on after
  // a failed conversion.
  ASSERT_EQ(Converter()(result, source, options), kConverted);
  EXPECT_EQ(result.bytes(), wanted.bytes());
  EXPECT_TRUE(result.guards_intact());
}

// The offset is option * (half the codes - 1) / 100, cut towards zero, with the option held to
// -100..100. At 8 bits 50 gives 127 * 50 / 100 = 63, and -50 gives -63 where flooring would give
// -64. At 10 bits -1 gives -5 from -5.11.
TEST(Brightness, MovesLumaByAShareOfHalfTheCodes) {
  const struct {
    int bits, option, offset;
  } kCases[] = {{8, 100, 127},  {8, 250, 127}, {8, -250, -127},  {8, 50, 63},       {8, -50, -63},
                {10, 100, 511}, {10, -1, -5},  {16, 100, 32767}, {16, -100, -32767}};
  std::mt19937 random(1);
  for (const auto& c : kCases) {
    TestPicture source(yuv444(c.bits), 75, 4);
    source.fill_randomly(random);
    expect_samples(source, {.brightness = c.option}, [&](int k, int x, int y) {
      return std::clamp(source.sample(k, x, y) + (k == 0 ? c.offset : 0), 0, (1 << c.bits) - 1);
    });
  }
}

TEST(Brightness, LeavesTheChromaOfOtherLayoutsAlone) {
  TestPicture source(kNV12, 16, 8);
  // Luma ends at 45 and the offset is 127 * 10 / 100 = 12, so nothing reaches a limit and the
  // expectation needs no clamp.
  source.fill([](int k, int x, int) { return k == 0 ? 3 * x : 90 + x % 2; });
  expect_samples(source, {.brightness = 10},
                 [&](int k, int x, int y) { return source.sample(k, x, y) + (k == 0 ? 12 : 0); });
}

// Strength 100 is a gain of 96 / 256. The bright sample exceeds its neighbours by 800 in total,
// and 200 + 300 is clamped to 255. Each neighbour has a detail of -100, and -9600 >> 8 floors to
// -38, which leaves 62.
TEST(Sharpness, OneBrightSample) {
  TestPicture source(kI444, 9, 5);
  source.fill([](int, int x, int y) { return x == 4 && y == 2 ? 200 : 100; });
  expect_samples(source, {.sharpness = 100}, [&](int k, int x, int y) {
    const int distance = std::max(std::abs(x - 4), std::abs(y - 2));
    return k != 0 ? source.sample(k, x, y) : distance == 0 ? 255 : distance == 1 ? 62 : 100;
  });
}

// Reference model: the centre's differences from its neighbours are summed, weighted by gain / 256
// and added to it. The centre's own term is 0. Coordinates are clamped, so an edge sample stands
// in for those beyond it, and the shift floors negative details.
int sharpened(const TestPicture& picture, int x, int y, int gain) {
  const int centre = picture.sample(0, x, y), right = picture.width - 1, bottom = picture.height - 1;
  int detail = 0;
  for (const int dy : {-1, 0, 1})
    for (const int dx : {-1, 0, 1})
      detail += centre - picture.sample(0, std::clamp(x + dx, 0, right), std::clamp(y + dy, 0, bottom));
  return std::clamp<int>(centre + ((detail * gain) >> 8), 0, picture.layout.maximum[0]);
}

TEST(Sharpness, WeighsTheEightNeighboursAndRepeatsTheEdges) {
  // Pairs of option and expected gain. Options beyond 100 either way act like 100. A gain of 0
  // leaves luma as it was, and at -31 the centre keeps a weight of only 8 / 256 against 31 / 256
  // for each neighbour.
  const std::pair<int, int> kGains[] = {{100, 96}, {1000, 96},  {1, 1},      {-4, 0},
                                        {-5, -1},  {-100, -31}, {-1000, -31}};
  std::mt19937 random(1);
  for (const int bits : {8, 10, 16})
    for (const auto& option_and_gain : kGains)
      for (const int width : {1, 2, 5, 41}) {
        // Widths 1 and 2 give square pictures in which every sample lies on an edge. In the 1x1
        // picture each neighbour is the sample itself, so no gain can change it.
        TestPicture source(yuv444(bits), width, width < 5 ? width : 12);
        source.fill_randomly(random);
        expect_samples(source, {.sharpness = option_and_gain.first}, [&](int k, int x, int y) {
          return k == 0 ? sharpened(source, x, y, option_and_gain.second) : source.sample(k, x, y);
        });
      }
}

TEST(BrightnessAndSharpness, AreTheSameInEveryTier) {
  std::mt19937 random(1);
  for (StageBuilder* builder : {cc_build_brightness_stage, cc_build_sharpness_stage})
    for (const int bits : {8, 10, 16})
      for (const int strength : {-100, 37})
        for (const int width : {1, 2, 3, 17, 33, 34, 100}) {
          const SampleRows input = harsh_rows(width, 3, bits, random);
          StageCase{builder, plane_step(width, 3, bits), {.brightness = strength, .sharpness = strength}}.run(
              input);
        }
}

// Column 4 shows the order: the blend comes first and the replacement after it, so 7 remains.
// Column 3 has entry 0 in the second mask and keeps the 255 of the blend. Chroma turns to 128
// wherever either mask has an entry other than 0.
TEST(Masks, BlendOrReplaceLumaInTheOrderOfTheirList) {
  const u8 alphas[] = {0, 128, 255, 128}, entries[] = {0, 7};
  MaskRect replace = {.type = MaskType::Replace, .data = entries, .x = 3, .y = 1, .width = 2, .height = 1};
  MaskRect blend = {.next = &replace, .data = alphas, .x = 1, .y = 1, .width = 4, .height = 1};
  TestPicture source(kI444, 6, 3);
  source.fill([](int, int, int) { return 200; });
  const int luma[] = {200, 200, 131, 255, 7, 200}, chroma[] = {200, 200, 128, 128, 128, 200};
  expect_samples(source, {.masks = &blend}, [&](int k, int x, int y) {
    return y != 1 ? 200 : k == 0 ? luma[x] : chroma[x];
  });

  // The second mask is unlinked because its entries are bytes, while a deeper picture takes 16-bit
  // entries for replacement. Alphas stay bytes at 10 bits.
  blend.next = nullptr;
  TestPicture deep(yuv444(10), 6, 3);
  deep.fill([](int, int, int) { return 800; });
  // Alpha 255 gives 255 * 4 = 1020 rather than the highest code 1023, and grey chroma is 4 * 128 =
  // 512.
  const int deep_luma[] = {800, 800, 398 + 128, 1020, 398 + 128, 800};
  expect_samples(deep, {.masks = &blend}, [&](int k, int x, int y) {
    return y != 1 ? 800 : k == 0 ? deep_luma[x] : 4 * chroma[x];
  });
}

// Half of the entries are 0, and no other has a low byte: taken for bytes, they would mark other places.
TEST(Masks, TurnChromaGreyUnderTheirEntries) {
  constexpr int kLeft = 11, kTop = 7, kWidth = 21, kHeight = 20;
  std::mt19937 random(1);
  std::vector<u16> entries(kWidth * kHeight);
  for (u16& entry : entries) entry = random() % 2 * 0x300;
  MaskRect mask = {.type = MaskType::Replace,
                   .data = entries.data(),
                   .x = kLeft,
                   .y = kTop,
                   .width = kWidth,
                   .height = kHeight};
  TestPicture source(yuv420(10), 40, 32);
  source.fill_randomly(random);
  expect_samples(source, {.masks = &mask}, [&](int k, int x, int y) {
    // A chroma sample looks at the entry in the even row and column of its 2x2 block. Offsets and
    // sizes are halved rounding down, so chroma starts at (5, 3) and covers 10x10 samples; the
    // mask's last column is never consulted for it.
    const int factor = k == 0 ? 1 : 2, column = x - kLeft / factor, row = y - kTop / factor;
    const bool inside = column >= 0 && column < kWidth / factor && row >= 0 && row < kHeight / factor;
    // The test for `inside` has to come first, since the index would be negative or too large
    // elsewhere.
    if (!inside || !entries[factor * (row * kWidth + column)]) return source.sample(k, x, y);
    return k == 0 ? 0x300 : 512;
  });
}

// The luma plane is 2 samples wide for 4 pixels, so it takes every second entry of a row: 1 and 3,
// then 5 and 7. No entry is 0, so the unfilled source never shows through.
TEST(Masks, KeepTheirShapeInSubsampledLuma) {
  const u8 entries[] = {1, 2, 3, 4, 5, 6, 7, 8};
  MaskRect mask = {.type = MaskType::Replace, .data = entries, .width = 4, .height = 2};
  const TestPicture source(k211P, 4, 2);
  expect_samples(source, {.masks = &mask},
                 [](int k, int x, int y) { return k == 0 ? 1 + 2 * x + 4 * y : 128; });
}

}  // namespace
}  // namespace h264
