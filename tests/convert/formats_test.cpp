// What the converter knows of formats and pictures.
#include <gtest/gtest.h>

#include <set>

#include "convert/format_description.h"
#include "convert/picture_support.h"
#include "convert/preview.h"
#include "h264outvideo/h264outvideo.h"

namespace h264 {
namespace {

// Each entry with a format is described and laid out at 48 x 16 with stride 0, and the two answers
// have to agree.
TEST(Fourcc, TableIsConsistent) {
  std::set<u32> codes;
  for (const FourccLayout& f : FourccLayoutTable) {
    EXPECT_TRUE(codes.insert(f.fourcc).second) << f.fourcc;
    // An entry without a format has nothing but its code to check.
    if (f.format == kNoFormat) continue;
    FormatDescription d;
    EXPECT_EQ(kConverted, cc_describe_format(d, f.format, 0, true)) << int{f.format};
    // "B32F" counts as YUV where its planes are laid out.
    if (f.fourcc != fourcc("B32F")) {
      EXPECT_EQ(f.model, d.model) << int{f.format};
    }
    PlaneLayout layout;
    ASSERT_EQ(0, describe_frame_planes(f.fourcc, 48, 16, 0, layout));
    EXPECT_EQ(f.order == PlaneOrder::Packed ? 1 : d.plane_count, layout.plane_count) << int{f.format};
    // The last plane ends where the picture does.
    const int last = layout.plane_count - 1;
    // Planes beside each other share their rows, so the last one begins half a stride in and its
    // end, counted in whole strides, overshoots by that half. For IMC4 at 40 x 20 that is 820 + 40
    // * 10 = 1220, and less 20 it is the size of 1200.
    const bool beside = f.order == PlaneOrder::CrFirstBeside || f.order == PlaneOrder::CbFirstBeside;
    const i64 end = layout.offset[last] + i64{layout.stride[last]} * layout.plane_height[last];
    EXPECT_EQ(layout.size, beside ? end - layout.stride[0] / 2 : end) << int{f.format};
  }
}

// A result of 0 accepts the size and 1 refuses it. I420 needs both sides even while I422 takes an
// odd height, and an empty picture or an unknown code is refused like a bad size.
TEST(Fourcc, ChecksSizes) {
  struct {
    const char* code;
    u32 width, height;
    int result;
  } const cases[] = {{"I420", 64, 48, 0}, {"I420", 63, 48, 1}, {"I420", 64, 47, 1}, {"I422", 64, 47, 0},
                     {"YUV9", 64, 46, 1}, {"Y41P", 68, 48, 1}, {"v210", 50, 48, 0}, {"v210", 51, 48, 1},
                     {"BGRA", 63, 47, 0}, {"I420", 0, 48, 1},  {"ABCD", 64, 48, 1}};
  for (const auto& c : cases) {
    const char* t = c.code;
    // The braces rebuild the five characters of a literal, terminator included, because t is only
    // a pointer here.
    EXPECT_EQ(c.result, check_input_fourcc(c.width, c.height, fourcc({t[0], t[1], t[2], t[3], 0})))
        << t << " " << c.width << " x " << c.height;
  }
}

TEST(Fourcc, LaysPlanesOut) {
  const auto layout = [](u32 code, i32 stride) {
    PlaneLayout l;
    EXPECT_EQ(0, describe_frame_planes(code, 40, 20, stride, l));
    return std::vector<i64>{l.stride[0], l.stride[1], l.offset[1], l.offset[2], l.size};
  };
  using V = std::vector<i64>;
  EXPECT_EQ((V{48, 24, 960, 960 + 240, 1440}), layout(fourcc("I420"), 48));
  EXPECT_EQ((V{80, 40, 1600, 2000, 2400}), layout(fourcc("X010"), 0));
  // Both chroma components share plane 1, so there is no third offset.
  EXPECT_EQ((V{40, 40, 800, 0, 1200}), layout(fourcc("NV12"), 0));
  // Each chroma plane starts at a multiple of 16 rows: the 20 rows of luma round up to 32, and 32
  // + 10 rows round up to 48. The last 10 rows end at 58.
  EXPECT_EQ((V{40, 40, 40 * 32, 40 * 48, 40 * 58}), layout(fourcc("IMC1"), 0));
  EXPECT_EQ((V{40, 40, 800, 820, 1200}), layout(fourcc("IMC4"), 0));
  // v210 packs 6 pixels in 16 bytes, so 40 pixels take 7 groups or 112 bytes, which are padded to
  // 128.
  EXPECT_EQ((V{128, 0, 0, 0, 2560}), layout(fourcc("v210"), 0));
  EXPECT_EQ((V{60, 0, 0, 0, 1200}), layout(fourcc("Y411"), 0));
}

TEST(Formats, KnowBlackAndWhite) {
  FormatDescription d;
  ASSERT_EQ(kConverted, cc_describe_format(d, cc_fourcc_to_format(fourcc("X010")), 1, false));
  // The 8-bit limits 16, 235 and 240 are shifted left by two for 10 bits.
  EXPECT_EQ(64u, d.minimum[0]);
  EXPECT_EQ(940u, d.maximum[0]);
  EXPECT_EQ(960u, d.maximum[1]);
  ASSERT_EQ(kConverted, cc_describe_format(d, cc_fourcc_to_format(fourcc("BGRA")), 1, false));
  EXPECT_EQ(235u, d.maximum[2]);
  // The fourth component keeps its full scale although the colours are limited.
  EXPECT_EQ(255u, d.maximum[3]);
  EXPECT_EQ(kConvertBadArgument, cc_describe_format(d, 52, 1, false));
  EXPECT_EQ(kConvertBadArgument, cc_describe_format(d, 100, 1, false));
}

TEST(Formats, Compare) {
  const auto describe = [](const char(&code)[5], bool full) {
    FormatDescription d;
    cc_describe_format(d, cc_fourcc_to_format(fourcc(code)), 1, full);
    return d;
  };
  EXPECT_TRUE(cc_is_420(describe("NV12", true)));
  EXPECT_TRUE(cc_is_410(describe("410P", true)));
  EXPECT_FALSE(cc_is_410(describe("YUV9", true)));
  // Both ranges are limited, so the depth alone makes them differ.
  EXPECT_TRUE(cc_range_differs(describe("I420", false), describe("X010", false)));
  EXPECT_FALSE(cc_needs_range_remap(describe("Y32F", true), describe("I444", true)));
  EXPECT_TRUE(cc_needs_range_remap(describe("X416", true), describe("I444", true)));
  EXPECT_TRUE(cc_subsampling_differs(describe("I420", true), describe("I422", true)));
}

TEST(Pictures, PutCrFirst) {
  u8 y, u, v;
  PictureDescriptor a, b;
  // The chroma strides differ so that a swap of the pointers without their strides would show.
  ASSERT_EQ(kConverted, cc_init_picture(a, {64, 48, fourcc("I420"), {&y, &u, &v}, {64, 32, 33}}));
  ASSERT_EQ(kConverted, cc_init_picture(b, {64, 48, fourcc("YV12"), {&y, &v, &u}, {64, 33, 32}}));
  EXPECT_EQ(a.format, b.format);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(a.plane[i], b.plane[i]);
    EXPECT_EQ(a.stride[i], b.stride[i]);
  }
  EXPECT_EQ(&v, a.plane[1]);
  EXPECT_EQ(kConvertBadArgument, cc_init_picture(a, {64, 48, fourcc("ABCD"), {&y, &u, &v}, {}}));
}

// The encoder's picture in a host's frame of another plane order, upside down, and one that is too small a
// row.
TEST(Previews, CopyPlanes) {
  constexpr int kWidth = 16, kHeight = 8;
  std::vector<u8> picture(kWidth * kHeight * 3 / 2), target(picture.size());
  // All 192 values differ, so a byte found in the target tells where it came from.
  for (size_t i = 0; i < picture.size(); ++i) picture[i] = static_cast<u8>(i);
  Converter convert;
  PreviewRequest request;
  request.picture8 = picture.data();
  request.width = kWidth;
  request.height = kHeight;
  request.converter = convert.context();

  PreviewFrame frame{};
  frame.width = kWidth;
  frame.height = kHeight;
  frame.fourcc = fourcc("NV12");
  // Luma starts at its last row and goes up by a negative stride, while the chroma stays the right
  // way up.
  frame.plane[0] = target.data() + kWidth * (kHeight - 1);
  frame.plane[1] = target.data() + kWidth * kHeight;
  frame.stride[0] = -kWidth;
  frame.stride[1] = kWidth;
  EXPECT_EQ(0, preview_convert(request, frame));
  EXPECT_EQ(picture[3], target[kWidth * (kHeight - 1) + 3]);
  EXPECT_EQ(picture[kWidth * kHeight + 5], target[kWidth * kHeight + 10]);
  // Cr starts behind luma and Cb, at 128 + 32 = 160, and lands on the odd bytes of the NV12 pairs.
  EXPECT_EQ(picture[kWidth * kHeight * 5 / 4 + 5], target[kWidth * kHeight + 11]);

  frame.stride[1] = kWidth - 1;
  EXPECT_NE(0, preview_convert(request, frame));
}

// Black and white of the stream, in the first byte of luma or blue.
TEST(Previews, TakeTheRangeOfTheirFourcc) {
  // Of these codes only YUY2 follows the range of the stream. BGRA comes out full, and R32C and
  // YuYv limited, whatever the stream has.
  constexpr struct {
    u32 code;
    bool full_stream;
    int black, white;
  } kCases[] = {{fourcc("BGRA"), false, 0, 255},  {fourcc("BGRA"), true, 0, 255},
                {fourcc("R32C"), false, 16, 235}, {fourcc("R32C"), true, 16, 235},
                {fourcc("YuYv"), true, 16, 235},  {fourcc("YuYv"), false, 16, 235},
                {fourcc("YUY2"), false, 16, 235}, {fourcc("YUY2"), true, 0, 255}};
  Converter convert;
  for (const auto& c : kCases) {
    const u8 black = c.full_stream ? 0 : 16, white = c.full_stream ? 255 : 235;
    // A black row of luma over a white one, then one neutral sample for each chroma component.
    const u8 picture[] = {black, black, white, white, 128, 128};
    PreviewRequest request;
    request.picture8 = picture;
    request.width = request.height = 2;
    request.full_range = c.full_stream;
    request.converter = convert.context();
    u8 rows[2][8];
    PreviewFrame frame{2, 2, c.code, 0, {rows[0]}, {sizeof rows[0]}, nullptr};
    ASSERT_EQ(0, preview_convert(request, frame));
    EXPECT_EQ(c.black, rows[0][0]) << &c - kCases;
    EXPECT_EQ(c.white, rows[1][0]) << &c - kCases;
  }
}

}  // namespace
}  // namespace h264
