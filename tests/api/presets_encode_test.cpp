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
  std::memset(&s, 0, sizeof s);
  const auto fill = [&](int width, int height, double rate, int structure) {
    return h264OutVideoDefaultSettings(preset, width, height, rate, structure, test_host::resources(), &s,
                                       nullptr) == 0 &&
           s.video_type == preset;
  };
  return fill(352, 288, 25, 0) || fill(0, 0, 0, -1);
}

// Every picture takes the same number of bytes.
bool has_fixed_pictures(int preset) {
  return preset == 18 || preset == 19 || preset == 33 || preset == 34 || preset == 72 || preset == 82 ||
         preset == 106 || (preset >= 87 && preset <= 92);
}

std::vector<int> all_presets() {
  std::vector<int> ids;
  OutVideoSettings s;
  for (int id = 0; id < 136; ++id)
    if (fill_defaults(id, s)) ids.push_back(id);
  return ids;
}

class LongPresets : public testing::TestWithParam<int> {};

TEST_P(LongPresets, CodeWhatTheyPromise) {
  OutVideoSettings s;
  ASSERT_TRUE(fill_defaults(GetParam(), s));
  s.write_settings_info = 0;  // needs a module beside the library
  const test_host::Clip clip{
      s.def_horizontal_size, s.def_vertical_size, s.bit_depth_luma, s.chroma_format == 3, false,
      s.frame_rate};
  const int frames = clip.width > 2048 ? 3 : 6;
  const test_host::Result result = test_host::encode(s, clip, frames);
  EXPECT_EQ(result.errors, std::vector<std::string>());
  EXPECT_EQ(referee::check(result.stream, result.recon), "");

  const std::vector<AccessUnit> units = referee::read_stream(result.stream);
  ASSERT_EQ(units.size(), size_t(frames) << (s.interlace_mode == 1));
  const referee::Sps& sps = units[0].sps();
  static constexpr int kProfiles[] = {66, 77, 88, 100, 110, 122};
  EXPECT_EQ(sps.profile_idc, kProfiles[s.profile_id]);
  EXPECT_EQ(sps.level_idc, s.level_id);
  EXPECT_EQ(sps.width(), s.def_horizontal_size);
  EXPECT_EQ(sps.height(), s.def_vertical_size);
  EXPECT_EQ(sps.frame_mbs_only_flag, s.interlace_mode == 0);
  if (sps.vui.timing_info_present_flag) {
    EXPECT_NEAR(sps.vui.time_scale / 2.0 / sps.vui.num_units_in_tick, s.frame_rate, 1e-6);
  }
  if (const referee::Hrd* hrd = sps.vui.hrd()) {  // 16 bits and a scale
    EXPECT_NEAR(hrd->bit_rate(), s.max_bit_rate, s.max_bit_rate / 32768.0);
  }
  if (has_fixed_pictures(GetParam())) {
    const size_t promised = std::lround(s.bit_rate / (8 * s.frame_rate));
    for (size_t i = 1; i < units.size(); ++i) {
      EXPECT_EQ(units[i].size, units[1].size);
      EXPECT_GE(units[i].size, promised);
      EXPECT_LE(units[i].size, promised + 9728);  // a fixed area for headers
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Ids, LongPresets, testing::ValuesIn(all_presets()),
                         [](const auto& info) { return std::to_string(info.param); });

}  // namespace
