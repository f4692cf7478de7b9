// Every preset codes pictures from its defaults, and the stream is what the preset promises.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "api/host_support.h"
#include "referee/referee.h"
#include "referee/stream_reader.h"

namespace {

using referee::AccessUnit;

// CIF where the preset takes it, else the preset's own format.
bool fill_defaults(int preset, OutVideoSettings& s) {
  // Cleared so that leftover stack contents can't satisfy the video_type comparison when a call
  // hasn't filled the record; for preset 0 only the return value tells.
  std::memset(&s, 0, sizeof s);
  const auto fill = [&](int width, int height, double rate, int structure) {
    return h264OutVideoDefaultSettings(preset, width, height, rate, structure, test_host::resources(), &s,
                                       nullptr) == 0 &&
           s.video_type == preset;
  };
  // The second attempt, with zeros and -1, leaves size, rate and structure to the preset. It runs
  // when the first fails or comes back with another video_type.
  return fill(352, 288, 25, 0) || fill(0, 0, 0, -1);
}

// Every picture takes the same number of bytes.
bool has_fixed_pictures(int preset) {
  return preset == 18 || preset == 19 || preset == 33 || preset == 34 || preset == 72 || preset == 82 ||
         preset == 106 || (preset >= 87 && preset <= 92);
}

constexpr int kPresets[] = {0,   1,   2,   4,   5,   6,   7,   8,   9,   11,  12,  14,  16,  17,  18,  19,
                            22,  25,  26,  27,  28,  30,  31,  32,  33,  34,  37,  64,  72,  75,  76,  78,
                            79,  80,  81,  82,  83,  84,  85,  86,  87,  88,  89,  90,  91,  92,  93,  94,
                            95,  104, 105, 106, 107, 108, 109, 110, 111, 112, 113, 114, 115, 116, 117, 118,
                            119, 120, 121, 122, 123, 124, 125, 126, 127, 131, 132, 133, 134, 135};
// The ids have gaps, so they are written out, and the count catches one that is dropped or doubled
// in an edit.
static_assert(std::size(kPresets) == 78);

class LongPresets : public testing::TestWithParam<int> {};

TEST_P(LongPresets, CodeWhatTheyPromise) {
  OutVideoSettings s;
  ASSERT_TRUE(fill_defaults(GetParam(), s));
  s.write_settings_info = 0;  // needs a module beside the library
  // Built from the record and not from constants, since fill_defaults may have settled on a size
  // and rate other than CIF at 25.
  const test_host::Clip clip{
      s.def_horizontal_size, s.def_vertical_size, s.bit_depth_luma, s.chroma_format == 3, false,
      s.frame_rate};
  const int frames = clip.width > 2048 ? 3 : 6;
  const test_host::Result result = test_host::encode(s, clip, frames);
  EXPECT_EQ(result.errors, std::vector<std::string>());
  EXPECT_EQ(referee::check(result.stream, result.recon), "");

  const std::vector<AccessUnit> units = referee::read_stream(result.stream);
  // With interlace_mode 1 each field is an access unit of its own, so 6 frames give 6 << 1 = 12
  // units.
  ASSERT_EQ(units.size(), size_t(frames) << (s.interlace_mode == 1));
  const referee::Sps& sps = units[0].sps();
  static constexpr int kProfiles[] = {66, 77, 88, 100, 110, 122};
  EXPECT_EQ(sps.profile_idc, kProfiles[s.profile_id]);
  EXPECT_EQ(sps.level_idc, s.level_id);
  EXPECT_EQ(sps.width(), s.def_horizontal_size);
  EXPECT_EQ(sps.height(), s.def_vertical_size);
  EXPECT_EQ(sps.frame_mbs_only_flag, s.interlace_mode == 0);
  if (sps.vui.timing_info_present_flag) {
    // Two ticks make a frame, hence the division by 2: a time_scale of 50 with 1 unit in a tick is
    // 25 frames a second.
    EXPECT_NEAR(sps.vui.time_scale / 2.0 / sps.vui.num_units_in_tick, s.frame_rate, 1e-6);
  }
  if (const referee::Hrd* hrd = sps.vui.hrd()) {  // 16 bits and a scale
    // A 16-bit value with its top bit set is at least 32768, so rounding moves the rate by no more
    // than 1/32768 of it: about 1526 for 50000000.
    EXPECT_NEAR(hrd->bit_rate(), s.max_bit_rate, s.max_bit_rate / 32768.0);
  }
  if (has_fixed_pictures(GetParam())) {
    const size_t promised = std::lround(s.bit_rate / (8 * s.frame_rate));
    // Unit 1 is the yardstick; unit 0 is neither compared with it nor held to the bounds.
    for (size_t i = 1; i < units.size(); ++i) {
      EXPECT_EQ(units[i].size, units[1].size);
      EXPECT_GE(units[i].size, promised);
      EXPECT_LE(units[i].size, promised + 9728);  // a fixed area for headers
    }
  }
}

// Records that the format doesn't carry, or that are for a second field, leave the area of user data empty.
TEST(FixedUnits, KeepTheirSizeWithUserDataThatIsLeftOut) {
  constexpr int kXavcIntra100 = 88;
  const test_host::Clip clip{1280, 720, 10, true, false, 50};
  test_host::Host host(test_host::preset_settings(kXavcIntra100, clip), clip);
  ASSERT_EQ(host.init(), 0);
  // Unit 0, a picture without user data, gives the size that the two units with records must
  // match.
  host.put_frames(1);
  test_host::Bytes text(40, 'x');
  const uint32_t size = text.size();
  for (UserDataRecord r :
       {UserDataRecord{1, size, text.data(), 0, nullptr, 0, 0}, {2, size, text.data(), 0, nullptr, 1, 0}})
    EXPECT_EQ(host.put(H264_FRAME_USER_DATA, {reinterpret_cast<uintptr_t>(&r)}), 0);
  EXPECT_EQ(host.done(), 0);
  for (const int i : {1, 2}) EXPECT_EQ(host.sink.units.at(i).bytes.size(), host.sink.units[0].bytes.size());
}

// The id becomes the end of the test's name, so a filter can pick a single preset.
INSTANTIATE_TEST_SUITE_P(Ids, LongPresets, testing::ValuesIn(kPresets),
                         [](const auto& info) { return std::to_string(info.param); });

}  // namespace
