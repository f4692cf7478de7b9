// Every FOURCC goes in and comes out through the exported functions, and the converter's model says as what.
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <string_view>

#include "api/host_support.h"
#include "convert/model_support.h"
#include "convert/picture_support.h"
#include "referee/referee.h"

namespace h264 {
namespace {

using test_host::Bytes;
using test_host::Clip;
using test_host::Host;
using Messages = std::vector<std::string>;

// Sends a random picture of every convertible FOURCC through a session and compares two previews,
// byte by byte, with the converter's model: the source preview with the model's import of the
// picture, the other with the model's export of the decoded stream. A host picture owns the
// samples and describes them in the ways the interface takes; a stream case makes the settings and
// works out the expected bytes from them. Previews are filled while the session runs, so they are
// read only after it has ended. The last tests offer pictures and previews that have to be
// refused.
constexpr int kHigh422 = 7;

// Takes the four bytes as they lie in memory, which is the order of the letters.
std::string name_of(u32 code) { return std::string(reinterpret_cast<const char*>(&code), 4); }

// `codes` are FOURCCs with a blank after each but the last.
bool is_among(u32 code, std::string_view codes) {
  // Steps of five: four letters and the blank.
  for (size_t at = 0; at < codes.size(); at += 5)
    if (codes.substr(at, 4) == name_of(code)) return true;
  return false;
}

std::vector<u32> convertible_fourccs() {
  std::vector<u32> codes;
  // This one has a row in the table but no conversion; the tests at the end see it refused.
  for (const FourccLayout& row : FourccLayoutTable)
    if (row.fourcc != fourcc("PAY\x10")) codes.push_back(row.fourcc);
  return codes;
}

// The converter's plane for one of the host's.
int converter_plane(u32 code, int plane) {
  // The converter has Cr in plane 1 and Cb in plane 2. For formats that store Cb first the two
  // change places: 3 - 1 = 2 and 3 - 2 = 1.
  const bool cb_first = is_among(code, "I420 IYUV IMC3 IMC4 I422 I444 YUV9") ||
                        (name_of(code)[0] == 'X' && name_of(code)[1] != 'Y');
  return cb_first && plane > 0 ? 3 - plane : plane;
}

// A host's picture with planes of its own, at odd addresses and strides.
struct HostPicture : TestPicture {
  HostPicture(u32 code, u32 width, u32 height)
      : TestPicture(cc_fourcc_to_format(code), width, height), code(code) {}

  // Starts at the last row and walks backwards: with 4 rows of stride 16 the pointer moves on by
  // 48 and the stride becomes -16. The picture described stays the same.
  void turn_upside_down() {
    for (int k = 0; k < layout.plane_count; ++k) {
      plane[k] += (layout.rows(k) - 1) * stride[k];
      stride[k] = -stride[k];
    }
  }

  InputVideoFrame as_input() const {
    InputVideoFrame frame{};
    frame.fourcc = code;
    // Each plane gets the size of the whole picture, also where its chroma is smaller.
    for (int i = 0; i < layout.plane_count; ++i)
      frame.plane[i] = {plane[converter_plane(code, i)], stride[converter_plane(code, i)], i32(width),
                        i32(height)};
    return frame;
  }

  // Clears the flags each time, so that a filled mark can only come from the encoder. The address
  // returned points into this object, which therefore mustn't move or die until the session is
  // through with it.
  uintptr_t as_preview() {
    preview = {width, height, code, 0, {}, {}, nullptr};
    for (int i = 0; i < layout.plane_count; ++i)
      preview.plane[i] = plane[converter_plane(code, i)],
      preview.stride[i] = stride[converter_plane(code, i)];
    return reinterpret_cast<uintptr_t>(&preview);
  }

  // In one buffer with the format's own strides.
  Bytes joined() const {
    PlaneLayout tight;
    describe_frame_planes(code, width, height, 0, tight);
    Bytes buffer(tight.size);
    // Here i counts planes in the host's order, which the offsets follow, and k is the converter's
    // plane with the same samples.
    for (int i = 0; i < layout.plane_count; ++i)
      for (int k = converter_plane(code, i), y = 0; y < layout.rows(k); ++y)
        std::copy_n(plane[k] + y * stride[k], layout.row_bytes(k),
                    &buffer[tight.offset[i] + y * tight.stride[i]]);
    return buffer;
  }

  const u32 code;
  PreviewFrame preview{};
};

struct StreamCase {
  int depth;
  bool wide_chroma;
  int range, interlace_mode, deinterlacing_mode;
  // The stream and the converter number their matrices differently: 9 goes with 4, 7 with 2, and
  // 5, 6 and the unspecified 2 all go with 1.
  int vui_matrix;
  u32 matrix;  // the converter's code for it
  int threads;

  // The levels of smaller pictures have no fields.
  u32 width() const { return interlace_mode ? 352 : 48; }
  u32 height() const { return interlace_mode ? 320 : 32; }
  Clip clip() const { return {int(width()), int(height()), depth, wide_chroma}; }
  // The range setting names both sides: 1 is full to limited, 2 limited to full, 3 limited to
  // limited and 4 full to full. With 0 the stream is limited and the source goes by its format.
  bool is_full_range() const { return range == 2 || range == 4; }

  OutVideoSettings settings() const {
    return test_host::make_settings(kHigh422, clip(),
                                    {{"chroma_format", wide_chroma ? 3 : 2},
                                     {"convert_pixel_range", range},
                                     {"video_full_range", is_full_range()},
                                     {"interlace_mode", interlace_mode},
                                     {"deinterlacing_mode", deinterlacing_mode},
                                     {"matrix_coefficients", vui_matrix},
                                     {"colour_primaries", 1},
                                     {"num_threads", threads}});
  }

  Bytes imported(const HostPicture& picture) const {
    using enum DeinterlaceMethod;
    // Indexed by deinterlacing_mode; 0 and 4 both leave the lines alone.
    constexpr DeinterlaceMethod kMethods[] = {Off, TopField, BottomField, Blend, Off};
    PictureDescriptor from = picture, to{cc_fourcc_to_format(clip().fourcc()), width(), height()};
    from.matrix = to.matrix = matrix;
    // Interlace mode 2 counts as progressive on the way in, but not in previewed().
    from.set_flag(kProgressive, interlace_mode != 1);
    from.set_flag(kFullRange, range ? range == 1 || range == 4
                                    : is_among(picture.code, "BGRA ARGB BGR3 BGR4 R555 R565 B32F YuYv UyVy"));
    to.set_flag(kFullRange, is_full_range());
    return model::convert(to, from, {.deinterlace = kMethods[deinterlacing_mode]}).bytes;
  }

  Bytes previewed(u8* coded, const HostPicture& picture) const {
    const PreviewFrame planes = test_host::preview_frame(clip(), coded);
    // The preview has Cb before Cr and the converter wants Cr first, so planes 1 and 2 are
    // crossed, strides as well as pointers.
    PictureDescriptor from{cc_fourcc_to_format(planes.fourcc),
                           planes.width,
                           planes.height,
                           {planes.stride[0], planes.stride[2], planes.stride[1]},
                           {planes.plane[0], planes.plane[2], planes.plane[1]}};
    PictureDescriptor to = picture;
    // Only these formats have the stream's range converted: BGRA from a limited stream is expanded
    // to full range. For the others both sides are marked as full, so the samples keep their
    // values.
    const bool follows_stream =
        (picture.layout.model == ColourModel::Rgb && picture.code != fourcc("B32F")) ||
        is_among(picture.code, "YuYv UyVy");
    from.set_flag(kProgressive, interlace_mode == 0);
    from.set_flag(kFullRange, is_full_range() || !follows_stream);
    to.set_flag(kFullRange, !is_among(picture.code, "R24C R32C argb YuYv UyVy"));
    return model::convert(to, from, {}).bytes;
  }
};

// By turns in one buffer, in planes, and in planes from the bottom up.
int put(Host& host, HostPicture& picture, int turn, const uintptr_t (&previews)[2]) {
  constexpr u32 kOptions = H264_FRAME_SOURCE_PREVIEW | H264_FRAME_RECON_PREVIEW;
  // The joined buffer is a temporary that is gone once the call has returned.
  if (turn % 3 == 0)
    return h264OutVideoPutFrame(host.encoder, picture.joined().data(), 0, picture.width, picture.height,
                                picture.code, kOptions, previews);
  // The picture stays turned, which does no harm to the later comparison, as pointer and stride
  // still describe the same rows.
  if (turn % 3 == 2) picture.turn_upside_down();
  InputVideoFrame frame = picture.as_input();
  return h264OutVideoPutFrameV(host.encoder, &frame, kOptions, previews);
}

// The source preview in the stream's own format shows what came in; the decoder shows what goes out.
void expect_every_fourcc(const StreamCase& stream) {
  const u32 w = stream.width(), h = stream.height();
  // The stream's own size, a larger one and a smaller one. Five sizes and three ways to put a
  // picture have no common factor, so 15 turns go through every pair.
  const std::pair<u32, u32> sizes[] = {{w, h}, {w, h}, {w + 56, h + 40}, {w, h}, {24, 12}};
  const std::vector<u32> codes = convertible_fourccs();
  // A format added to the table or taken from it changes this number.
  ASSERT_EQ(codes.size(), 138u);
  std::mt19937 random(stream.range);
  // A deque leaves its elements in place when it grows at the end. The encoder holds addresses of
  // the previews until the session is done, and a vector would move them.
  std::deque<HostPicture> inputs, imported, previews;
  Host host(stream.settings(), stream.clip());
  ASSERT_EQ(host.init(), 0);
  test_host::take_messages();
  // Starting at the range gives a format another size and way of putting in streams of another
  // range.
  for (int turn = stream.range; const u32 code : codes) {
    const auto [width, height] = sizes[++turn % 5];
    inputs.emplace_back(code, width, height).fill_randomly(random);
    imported.emplace_back(stream.clip().fourcc(), w, h);
    // Never smaller than the stream: a source of 24x12 gets a preview of the stream's size.
    previews.emplace_back(code, std::max(width, w), std::max(height, h));
    ASSERT_EQ(put(host, inputs.back(), turn, {imported.back().as_preview(), previews.back().as_preview()}), 0)
        << name_of(code);
  }
  ASSERT_EQ(host.done(), 0);
  EXPECT_EQ(test_host::take_messages(), Messages());

  referee::Video video = referee::decode(host.sink.stream);
  ASSERT_EQ(video.frames, std::ssize(codes)) << video.error;
  for (size_t i = 0; i < codes.size(); ++i) {
    SCOPED_TRACE(name_of(codes[i]));
    // Compared inside EXPECT_TRUE, so that a failure doesn't print whole pictures.
    EXPECT_TRUE(imported[i].bytes() == stream.imported(inputs[i])) << "as input";
    EXPECT_TRUE(previews[i].bytes() == stream.previewed(&video.samples[i * video.frame_size()], previews[i]))
        << "as preview";
    EXPECT_TRUE(previews[i].preview.flags == H264_PREVIEW_FILLED && previews[i].guards_intact());
  }
}

TEST(Formats, GoInAndComeOut) { expect_every_fourcc({8, false, 0, 0, 0, 2, 1, 4}); }

TEST(LongFormats, GoInAndComeOutOfEveryKindOfStream) {
  constexpr StreamCase kCases[] = {{10, true, 0, 1, 0, 9, 4, 3}, {10, false, 1, 2, 0, 6, 1, 8},
                                   {9, false, 2, 1, 1, 1, 0, 2}, {8, true, 3, 0, 2, 7, 2, 1},
                                   {9, true, 4, 2, 3, 4, 6, 5},  {8, false, 2, 0, 4, 5, 1, 7},
                                   {8, false, 0, 0, 3, 2, 1, 2}};
  for (const StreamCase& c : kCases) {
    SCOPED_TRACE(&c - kCases);
    expect_every_fourcc(c);
  }
}

// Else the parameter sets would tell of another range or matrix than the samples have.
TEST(Formats, AreConvertedAsTheLatestSettingsSay) {
  // Range, deinterlacing and matrix change on the way; size and depth stay, as one session codes
  // all three.
  constexpr StreamCase kCases[] = {
      {8, false, 0, 0, 0, 1, 0, 2}, {8, false, 4, 0, 0, 6, 1, 2}, {8, false, 1, 0, 2, 2, 1, 2}};
  std::mt19937 random(1);
  // The same picture goes in each time, so only the settings can make a difference.
  HostPicture input(fourcc("BGRA"), kCases[0].width(), kCases[0].height());
  input.fill_randomly(random);
  std::deque<HostPicture> imported;
  Host host(kCases[0].settings(), kCases[0].clip());
  ASSERT_EQ(host.init(), 0);
  for (const StreamCase& stream : kCases) {
    const OutVideoSettings settings = stream.settings();
    ASSERT_EQ(h264OutVideoUpdateSettings(host.encoder, &settings), 0);
    imported.emplace_back(fourcc("I420"), input.width, input.height);
    ASSERT_EQ(put(host, input, 0, {imported.back().as_preview(), 0}), 0);
  }
  ASSERT_EQ(host.done(), 0);
  for (size_t i = 0; i < imported.size(); ++i)
    EXPECT_TRUE(imported[i].bytes() == kCases[i].imported(input)) << i;
}

// ---- What is refused ----

constexpr int kWidth = 48, kHeight = 32;

TEST(Formats, BadPicturesAreReleasedAndTheSessionGoesOn) {
  const std::string unsupported = " color space isn't supported",
                    not_attached = "failed to attach video data.";
  // Several rows miss a limit by one byte: BGRA needs 16 * 4 = 64 bytes a row, the chroma of NV24
  // 32, and v210 32 for 8 pixels. The first I444 row lacks its third plane. In the last row
  // 0x40000000 * 4 would wrap to 0 in 32 bits, and so would look like a row that fits.
  const struct {
    u32 code;
    i32 width, height;
    std::vector<i32> strides;  // of the planes that are there
    std::string message;
  } kCases[] = {{fourcc("Y411"), 12, 8, {64}, "Y411" + unsupported},
                {fourcc("YUV9"), 16, 6, {16, 4, 4}, "YUV9" + unsupported},
                {fourcc("PAY\x10"), 16, 8, {32}, "failed to convert PAY\x10 to 8bit I420."},
                {fourcc("NV24"), 16, 2, {0x7FFFFFF0}, "failed to convert NV24 to 8bit I420."},
                {fourcc("I444"), 16, 8, {16, 16}, not_attached},
                {fourcc("I444"), 16, 8, {16, 16, 15}, not_attached},
                {fourcc("NV24"), 16, 8, {16, 31}, not_attached},
                {fourcc("BGRA"), 16, 8, {63}, not_attached},
                {fourcc("BGRA"), 16, 8, {-63}, not_attached},
                {fourcc("v210"), 8, 8, {31}, not_attached},
                {fourcc("BGRA"), 0x40000000, 2, {0x7FFFFFFF}, not_attached}};
  const Clip clip{kWidth, kHeight};
  Host host(test_host::make_settings(5, clip, {}), clip);
  ASSERT_EQ(host.init(), 0);
  Bytes samples(4096);
  for (const auto& c : kCases) {
    SCOPED_TRACE(&c - kCases);
    int released = 0;
    // The host is told through this callback that it may have its picture back, which has to
    // happen once for a refused picture too.
    InputVideoFrame frame{
        {}, c.code, 0, &released, [](InputVideoFrame* f) { ++*static_cast<int*>(f->context); }};
    // The planes start inside the buffer, which leaves room before them for the negative stride.
    for (size_t i = 0; i < c.strides.size(); ++i)
      frame.plane[i] = {&samples[1024], c.strides[i], c.width, c.height};
    EXPECT_EQ(h264OutVideoPutFrameV(host.encoder, &frame, 0, nullptr), 1);
    EXPECT_EQ(released, 1);
    EXPECT_EQ(test_host::take_messages(), Messages{"H.264/AVC Error: " + c.message});
    // A good picture after each refused one shows that the session still works.
    host.put_frames(1);
  }
  EXPECT_EQ(host.done(), 0);
  // A refused picture adds no unit: there are as many good pictures as cases, and the sink holds
  // one unit more.
  EXPECT_EQ(host.sink.units.size(), std::size(kCases) + 1);
  EXPECT_EQ(referee::check(host.sink.stream, host.recon()), "");
}

TEST(Formats, APreviewThatCannotBeMadeIsLeftAlone) {
  const Clip clip{kWidth, kHeight};
  Bytes samples(4 * kWidth * kHeight, 7);
  u8* const at = samples.data();
  // The first preview has rows of 191 bytes where BGRA needs 192, the second a format without a
  // conversion. Both come in marked as filled, so the encoder has to take the mark away.
  for (PreviewFrame preview :
       {PreviewFrame{kWidth, kHeight, fourcc("BGRA"), H264_PREVIEW_FILLED, {at}, {4 * kWidth - 1}, nullptr},
        PreviewFrame{kWidth,
                     kHeight,
                     fourcc("PAY\x10"),
                     H264_PREVIEW_FILLED,
                     {at, at, at, at},
                     {96, 96, 96, 96},
                     nullptr}}) {
    Host host(test_host::make_settings(5, clip, {}), clip);
    ASSERT_EQ(host.init(), 0);
    // Only the preview fails; the picture itself is accepted and coded.
    EXPECT_EQ(host.put(H264_FRAME_SOURCE_PREVIEW, {reinterpret_cast<uintptr_t>(&preview)}), 0);
    EXPECT_EQ(host.done(), 0);
    EXPECT_EQ(test_host::take_messages(),
              Messages{"No encoder preview possible for " + name_of(preview.fourcc) + " colorspace."});
    EXPECT_EQ(preview.flags, 0u);
    // No byte may have been written, not even part of a row.
    EXPECT_EQ(samples, Bytes(samples.size(), 7));
    EXPECT_TRUE(host.coded(0)) << "the other preview";
  }
}

}  // namespace
}  // namespace h264
