// Parameter sets without a session: what one function writes, the other understands.
#include <gtest/gtest.h>

#include "api/host_support.h"

namespace {

using test_host::Clip;

TEST(ParameterSets, ComeBackAsSettings) {
  for (const int preset : {0, 2, 5, 6, 7}) {
    const Clip clip{640, 360, preset >= 6 ? 10 : 8, preset == 7};
    OutVideoSettings settings = test_host::make_settings(preset, clip, {});
    uint8_t bytes[512];
    uint32_t size = 4;
    EXPECT_EQ(h264OutVideoGetParSets(nullptr, &settings, bytes, &size), 1) << "too small";
    ASSERT_LE(size, sizeof bytes);
    const uint32_t needed = size;
    size = sizeof bytes;
    ASSERT_EQ(h264OutVideoGetParSets(nullptr, &settings, bytes, &size), 0);
    EXPECT_EQ(size, needed);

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

}  // namespace
