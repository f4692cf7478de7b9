// The margins of a destination.
#include <gtest/gtest.h>

#include <cstring>

#include "convert/picture_support.h"

namespace h264 {
namespace {

using namespace format;
using Bytes = TestPicture::Bytes;

// The source is fixed at 16 x 8, so a window of another size is filled by scaling.
int convert_into(TestPicture& destination, const Margins& margins) {
  const TestPicture source(kI444, 16, 8);
  return Converter()(destination, source, {.one_slice = true, .margins = margins});
}

// `count` bytes of a row from `first` on are the pattern over and over.
void expect_pattern(const TestPicture& picture, int k, int y, u64 first, u64 count, const Bytes& pattern) {
  // `first` and `count` are bytes. The pattern starts anew at `first`, which must therefore lie
  // where a packing unit begins, while `count` may end inside one.
  Bytes expected(count);
  for (size_t i = 0; i < count; ++i) expected[i] = pattern[i % pattern.size()];
  const u8* const row = picture.plane[k] + y * picture.stride[k] + first;
  EXPECT_EQ(Bytes(row, row + count), expected) << "plane " << k << ", row " << y << ", from " << first;
}

TEST(Margins, CutNoSampleAndNoPackingUnit) {
  // Margins are left, top, right, bottom, and must leave a window: 1 + 14 of 16 passes, 1 + 15
  // doesn't. 0xFFFFFFFF + 2 would wrap to 1 in 32 bits and seem to fit. Subsampling sets the step,
  // so `kYUY2` takes an odd top but no odd right. In `kV210` a left margin of 48 passes and 6
  // fails; with a width of 102, a right margin of 6 ends the window at 96 and passes, while 12
  // ends it at 90 and fails.
  const struct {
    PixelFormat format;
    u32 width;
    Margins margins;
    bool accepted;
  } kCases[] = {{kI444, 16, {1, 1, 14, 14}, true},         {kI444, 16, {1, 0, 15, 0}, false},
                {kI444, 16, {0, 8, 0, 8}, false},          {kI444, 16, {0xFFFFFFFF, 0, 2, 0}, false},
                {kI444, 16, {0, 2, 0, 0xFFFFFFFF}, false}, {kI420, 16, {2, 2, 2, 2}, true},
                {kI420, 16, {0, 1, 0, 1}, false},          {kI420, 16, {0, 0, 0, 1}, false},
                {kNV12, 16, {1, 0, 1, 0}, false},          {kYUY2, 16, {2, 1, 0, 0}, true},
                {kYUY2, 16, {0, 0, 1, 0}, false},          {kGRAY, 16, {1, 0, 1, 0}, false},
                {k410P, 16, {4, 2, 0, 0}, true},           {k410P, 16, {2, 0, 2, 0}, false},
                {kY411, 32, {8, 0, 8, 0}, true},           {kY411, 32, {4, 0, 0, 0}, false},
                {kY411, 28, {8, 0, 0, 0}, false},          {kV210, 102, {48, 0, 0, 0}, true},
                {kV210, 102, {48, 0, 6, 0}, true},         {kV210, 102, {6, 0, 0, 0}, false},
                {kV210, 102, {0, 0, 12, 0}, false}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(&c - kCases);
    TestPicture destination(c.format, c.width, 16);
    const Bytes untouched = destination.bytes();
    EXPECT_EQ(convert_into(destination, c.margins), c.accepted ? kConverted : kConvertBadArgument);
    // A refusal must come before the first write, so the bytes stay as they were.
    EXPECT_EQ(destination.bytes() != untouched, c.accepted);
    EXPECT_TRUE(destination.guards_intact());
  }
}

// The widths of "v210" and "Y411" end inside a packing unit, which the right margin fills.
TEST(Margins, AreTheBlackOfTheirFormat) {
  // `planes` holds the bytes that repeat along the margins of each plane. Limited range is the
  // rule: `kI420` expects luma 16 and the full-range `kNV12` 0, both with chroma 128.
  const struct {
    PixelFormat format;
    std::vector<Bytes> planes;
    u32 right = 4;
    bool full_range = false;
  } kCases[] = {
      {kVUYA, {{128, 128, 16, 255}}},
      {kAYUV, {{255, 16, 128, 128}}},
      {kY410, {{0x00, 0x02, 0x01, 0xE0}}},
      {kY416, {{0, 128, 0, 16, 0, 128, 255, 255}}},
      {kUYVY, {{128, 16}}},
      {kVYUY, {{128, 16}}},
      {kYUY2, {{16, 128}}},
      {kYVYU, {{0, 128}}, 4, true},
      {kY211, {{16, 128}}},
      {kY210, {{0, 16, 0, 128}}},
      {kY216, {{0, 16, 0, 128}}},
      {kV216, {{0, 128, 0, 16}}},
      {kV210, {{0x00, 0x02, 0x01, 0x20, 0x40, 0x00, 0x08, 0x04}}, 2},
      {kY411, {{128, 16, 128, 16, 128, 16, 128, 16, 16, 16, 16, 16}}},
      {kCLJR, {{0x20, 0x28, 0x84, 0x10}}},
      {kR555, {{0x42, 0x08}}},
      {kR565, {{0x82, 0x10}}},
      {kAR10, {{0x03, 0x01, 0x04, 0x10}}},
      {kAB10, {{0x03, 0x01, 0x04, 0x10}}},
      {kDPX10, {{0x10, 0x04, 0x01, 0x00}}},
      {kRgb64, {{255, 255, 16, 0, 16, 0, 16, 0}}},
      {kB64a, {{0, 16, 0, 16, 0, 16, 255, 255}}},
      {kBGR3, {{16}}},
      {kGRAY, {{16}}},
      {kNV12, {{0}, {128}}, 4, true},
      {k210P, {{64, 0}, {0, 2}}},
      {kI420, {{16}, {128}, {128}}},
      {yuv420(12), {{0, 1}, {0, 8}, {0, 8}}},
      {kR24P, {{16}, {16}, {16}}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.format);
    TestPicture picture(c.format, 96 + c.right, 16);
    if (!c.full_range) picture.flags &= ~kFullRange;
    ASSERT_EQ(convert_into(picture, {48, 2, c.right, 4}), kConverted);
    const FormatDescription& d = picture.layout;
    for (int k = 0; k < d.plane_count; ++k)
      for (int y = 0; y < d.rows(k); ++y) {
        // A row of a subsampled plane is judged by the luma row where it begins. The window spans
        // luma rows 2 to 11, so in a 4:2:0 chroma plane rows 1 to 5 lie beside it and are checked
        // over the left 48 pixels, the others over 96. The right margin begins at pixel 96 and is
        // checked to the last byte of the row.
        const int luma_row = y * d.subsampling[k].vertical;
        const bool beside_window = luma_row >= 2 && luma_row < 12;
        expect_pattern(picture, k, y, 0, d.bytes_of(k, beside_window ? 48 : 96), c.planes[k]);
        expect_pattern(picture, k, y, d.bytes_of(k, 96), d.row_bytes(k) - d.bytes_of(k, 96), c.planes[k]);
      }
    EXPECT_TRUE(picture.guards_intact());
  }
}

// The second round reuses the plan, and must paint all the same.
TEST(Margins, LeaveTheWindowToThePicture) {
  std::mt19937 random(1);
  for (const PixelFormat format : all_formats()) {
    SCOPED_TRACE(format);
    TestPicture source(format, 48, 8), framed(format, 144, 20);
    source.fill_randomly(random);
    Converter convert;
    // 144 - 48 - 48 and 20 - 4 - 8 leave a window of 48 x 8, the size of the source, so in the
    // same format the samples must arrive unchanged.
    const ConvertOptions options = {.one_slice = true, .margins = {48, 4, 48, 8}};
    ASSERT_EQ(convert(framed, source, options), kConverted);
    const FormatDescription& d = source.layout;
    for (int k = 0; k < d.plane_count; ++k)
      for (int y = 0; y < d.rows(k); ++y) {
        // `d` describes the source, which is as wide as the left margin, so the length of one
        // source row leads to the window's first column.
        const u8* window =
            framed.plane[k] + (y + 4 / d.subsampling[k].vertical) * framed.stride[k] + d.row_bytes(k);
        ASSERT_EQ(std::memcmp(window, source.plane[k] + y * source.stride[k], d.row_bytes(k)), 0);
      }
    TestPicture again(format, 144, 20);
    ASSERT_EQ(convert(again, source, options), kConverted);
    EXPECT_EQ(again.bytes(), framed.bytes());
    EXPECT_TRUE(again.guards_intact());
  }
}

TEST(Margins, CountFromTheFirstRowOfABottomUpPicture) {
  TestPicture picture(kGRAY, 16, 8);
  picture.plane[0] += 7 * picture.stride[0];
  picture.stride[0] = -picture.stride[0];
  TestPicture source(kGRAY, 16, 5);
  source.fill([](int, int, int y) { return 100 + y; });
  ASSERT_EQ(Converter()(picture, source, {.margins = {0, 1, 0, 2}}), kConverted);
  // `sample` counts rows in memory order, from the picture's bottom: two rows of bottom margin,
  // the source's five rows from last to first, then the top margin. The source's codes start at
  // 100, so none of them passes for black, 0.
  for (int y = 0; const int code : {0, 0, 104, 103, 102, 101, 100, 0})
    EXPECT_EQ(picture.sample(0, 15, y++), code);
  EXPECT_TRUE(picture.guards_intact());
}

}  // namespace
}  // namespace h264
