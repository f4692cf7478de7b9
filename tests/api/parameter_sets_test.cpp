// Parameter sets without a session: what one function writes, the other understands.
#include <gtest/gtest.h>

#include <algorithm>

#include "api/host_support.h"
#include "settings/parameter_parser.h"

namespace {

using test_host::Clip;

// Writes the parameter sets for a preset, reads them back into empty settings and compares the
// fields that have to survive the trip.
TEST(ParameterSets, ComeBackAsSettings) {
  for (const int preset : {0, 2, 5, 6, 7}) {
    const Clip clip{640, 360, preset >= 6 ? 10 : 8, preset == 7};
    OutVideoSettings settings = test_host::make_settings(preset, clip, {});
    uint8_t bytes[512];
    // Far too small on purpose. The call then fails with 1 but leaves the size it needs in the
    // variable, which must match what the second call really writes.
    uint32_t size = 4;
    EXPECT_EQ(h264OutVideoGetParSets(nullptr, &settings, bytes, &size), 1) << "too small";
    ASSERT_LE(size, sizeof bytes);
    const uint32_t needed = size;
    size = sizeof bytes;
    ASSERT_EQ(h264OutVideoGetParSets(nullptr, &settings, bytes, &size), 0);
    EXPECT_EQ(size, needed);

    // Starts from zeros, so the values compared below can only come from the headers.
    OutVideoSettings read{};
    ASSERT_EQ(h264OutVideoConfigureFromHeaders(test_host::resources(), bytes, size, &read), 0) << preset;
    EXPECT_EQ(read.profile_id, settings.profile_id);
    EXPECT_EQ(read.def_horizontal_size, 640);
    EXPECT_EQ(read.def_vertical_size, 360);
    EXPECT_EQ(read.bit_depth_luma, clip.depth);
    EXPECT_EQ(read.entropy_coding_mode, settings.entropy_coding_mode);
    EXPECT_EQ(h264OutVideoConfigureFromHeaders(test_host::resources(), bytes, size / 2, &read), 1)
        << "cut short";
  }
}

TEST(ParameterSets, NeedAPossibleSize) {
  // The two INT32_MAX crops would add up to -2 in 32 bits and look harmless. In the last case the
  // height of 65 counts as 64, so a crop of 64 leaves no line, although 65 - 64 would seem to
  // leave one.
  const test_host::Fields cases[] = {
      {{"def_horizontal_size", INT32_MAX}},
      {{"def_vertical_size", 16400}},
      {{"frame_crop_left_offset", INT32_MAX}, {"frame_crop_right_offset", INT32_MAX}},
      {{"frame_crop_top_offset", 48}, {"frame_crop_bottom_offset", 48}},
      {{"def_vertical_size", 65}, {"frame_crop_top_offset", 64}}};
  for (const test_host::Fields& fields : cases) {
    OutVideoSettings settings = test_host::make_settings(5, Clip{}, {});
    for (const auto& [name, value] : fields) test_host::set_field(settings, name, value);
    uint8_t bytes[512];
    uint32_t size = sizeof bytes;
    EXPECT_EQ(h264OutVideoGetParSets(nullptr, &settings, bytes, &size), 1) << fields[0].first;
  }
}

// Nobody has checked the settings; a session would round the size down too.
TEST(ParameterSets, GiveOddSizesAsEvenOnes) {
  for (const int preset : {5, 7})
    for (const int interlace_mode : {0, 1, 2})
      for (const auto& [width, height] : {std::pair{64, 65}, {65, 64}, {79, 95}, {2, 3}, {1, 64}, {64, 1}}) {
        const Clip clip{64, 64, preset == 7 ? 10 : 8, preset == 7};
        OutVideoSettings settings = test_host::make_settings(preset, clip, {});
        settings.interlace_mode = interlace_mode;
        settings.def_horizontal_size = width;
        settings.def_vertical_size = height;
        uint8_t bytes[512];
        uint32_t size = sizeof bytes;
        const int result = h264OutVideoGetParSets(nullptr, &settings, bytes, &size);
        // A width or height of 1 rounds down to 0, which has to be refused. The other sizes must
        // be accepted.
        ASSERT_EQ(result, width == 1 || height == 1) << width << "x" << height;
        if (result) continue;
        h264::SpsValues sps{};
        // Skips the four bytes of the start code and the one of the NAL header. This relies on the
        // SPS being the first unit written.
        h264::RbspReader reader{std::span(bytes, size).subspan(5)};
        ASSERT_TRUE(parse_sps(reader, sps)) << width << "x" << height;
        EXPECT_FALSE(sps.irregular) << width << "x" << height;
        // A crop counts in steps of two lines for 4:2:0, doubled when the stream may hold fields;
        // 4:2:2 halves that step. Interlaced streams therefore give 4 or 2. Progressive ones are
        // held to 2 for both formats, as sizes are made even anyway.
        const int lines = interlace_mode ? 4 / (preset == 7 ? 2 : 1) : 2;  // that a crop can count in
        EXPECT_EQ(cropped_size(sps).width, width & ~1) << height;
        // The height is first made even, then rounded up to what a crop can express. For 95 lines
        // in steps of 4 that is (95 + 3 - 1) / 4 * 4 = 96, and in steps of 2 it is 94.
        EXPECT_EQ(cropped_size(sps).height, (height + lines - 1 - height % 2) / lines * lines) << height;
      }
}

// Keeps the encoder's own SPS but puts an unusable PPS behind it. Alone that must fail; followed
// by the good PPS it must succeed, so one bad set may not end the search.
TEST(ParameterSets, ThatCannotBeUsedArePassedOver) {
  using test_host::Bytes;
  OutVideoSettings settings = test_host::make_settings(5, Clip{}, {});
  Bytes own(512);
  uint32_t size = own.size();
  ASSERT_EQ(h264OutVideoGetParSets(nullptr, &settings, own.data(), &size), 0);
  own.resize(size);
  // A start code and the header byte of a PPS. The search for it splits the output into the SPS
  // before and the PPS from here on.
  const Bytes start = {0, 0, 0, 1, 0x68};
  const auto pps = std::search(own.begin(), own.end(), start.begin(), start.end());
  ASSERT_NE(pps, own.end());

  const Bytes of_another_sps = {0xa3, 0x8e, 0x20}, with_slice_groups = {0xc4, 0xb1, 0xc4};
  for (const Bytes& payload : {of_another_sps, with_slice_groups}) {
    Bytes bytes(own.begin(), pps + start.size());
    bytes.insert(bytes.end(), payload.begin(), payload.end());
    // Captures the buffer by reference, so the second call sees the PPS that has been appended by
    // then.
    const auto configure = [&] {
      return h264OutVideoConfigureFromHeaders(test_host::resources(), bytes.data(), bytes.size(), &settings);
    };
    EXPECT_EQ(configure(), 1);
    EXPECT_EQ(test_host::take_messages(), std::vector<std::string>{"H.264/AVC Error: PPS wasn't read."});
    bytes.insert(bytes.end(), pps, own.end());
    EXPECT_EQ(configure(), 0);
  }
}

}  // namespace
