// Whatever the check accepts can be coded, and the referee shows what the encoder reconstructed. Each test is
// one record, by its seed; H264_RUNS asks for more of them.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <random>

#include "api/host_support.h"
#include "referee/referee.h"
#include "settings/random_settings.h"

namespace {

constexpr int kLargestPicture = 1280 * 720;

// Defaults of some preset for a picture as small as it takes. False when it takes none of these.
bool fill_small(std::mt19937_64& random, OutVideoSettings& s) {
  constexpr int kSizes[][2] = {{128, 96}, {352, 288}, {720, 480}, {720, 576}, {960, 720}, {1280, 720}};
  constexpr double kRates[] = {25, 30000.0 / 1001, 50, 60000.0 / 1001};
  const int preset = static_cast<int>(random() % 136), structure = static_cast<int>(random() % 3);
  const double rate = kRates[random() % std::size(kRates)];
  for (const auto& [width, height] : kSizes) {
    const int result = h264OutVideoDefaultSettings(preset, width, height, rate, structure,
                                                   test_host::resources(), &s, nullptr);
    if (result == 0 && s.video_type == preset) return true;
  }
  return false;
}

// What has no place here: a module beside the library, streams whose parameter sets travel elsewhere, and
// shapes of which the referee makes fun.
bool can_be_judged(const OutVideoSettings& s) {
  const auto [narrow, wide] = std::minmax(s.sar_width, s.sar_height);
  return s.write_settings_info == 0 && s.stream_type >= 2 && s.pic_ar_x < 0 && s.pic_ar_y < 0 &&
         (narrow < 0 || wide <= 16 * narrow) &&
         s.def_horizontal_size * s.def_vertical_size <= kLargestPicture;
}

// The next record that a check accepts. Returns what was done to the defaults.
std::string next_accepted(std::mt19937_64& random, OutVideoSettings& s) {
  for (;;) {
    if (!fill_small(random, s)) continue;
    std::string changes = "preset " + std::to_string(s.video_type) + " ";
    for (uint64_t i = random() % 12 + 1; i > 0; --i) changes += random_settings::change_field(s, random);
    s.write_settings_info = 0;
    const uint32_t options = random() % 4;
    if (h264OutVideoChkSettings(test_host::resources(), &s, options) == 1) continue;
    if (!can_be_judged(s)) continue;
    return changes + "options " + std::to_string(options);
  }
}

class LongRandomSettings : public testing::TestWithParam<int> {};

TEST_P(LongRandomSettings, GiveAStreamThatDecodes) {
  std::mt19937_64 random(static_cast<uint64_t>(GetParam()));
  OutVideoSettings s;
  SCOPED_TRACE(next_accepted(random, s));
  const test_host::Clip clip{
      s.def_horizontal_size, s.def_vertical_size, s.bit_depth_luma, s.chroma_format == 3, false,
      s.frame_rate};
  const int frames = clip.width * clip.height > 352 * 288 ? 4 : 20;
  const test_host::Result result = test_host::encode(s, clip, frames);
  if (s.frame_crop_left_offset == -1)
    EXPECT_EQ(referee::check(result.stream, result.recon), "");
  else
    EXPECT_EQ(referee::decode(result.stream).error, "");  // shows less than was coded
}

int runs() {
  const char* asked = std::getenv("H264_RUNS");
  return asked ? std::atoi(asked) : 300;
}
INSTANTIATE_TEST_SUITE_P(Seeds, LongRandomSettings, testing::Range(0, runs()));

}  // namespace
