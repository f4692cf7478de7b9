/*
 * Checks which H.264 level a set of settings needs and how settings are cut down to fit one. The
 * fixture starts with low demands, so the field a test raises is the one that decides.
 * required_level only reports, while check_level_fit changes the settings in place and returns 1
 * after a correction, 0 when there was nothing to do and a negative value when the picture is too
 * large. The last tests look at single limits of the level tables.
 */
#include "settings/levels.h"

#include <gtest/gtest.h>

namespace h264 {
namespace {

// Rate control and HRD are off, the search range is short and there is one reference, so size and
// frame rate alone set the level. The defaults come first because the call fills both structs.
struct Fixture {
  EncSettings s{};
  PictureFormat format;

  Fixture(i32 width, i32 height, i32 frame_rate) {
    set_default_settings(&s, &format);
    format.Width = width;
    format.Height = height;
    s.TimeScale = frame_rate;
    s.NumUnitsInTick = 1;
    s.RCMode = 0;
    s.HrdMaintain = 0;
    s.SearchPattern = 32;
    s.NumRefFrames = 1;
    s.Level = 10;
  }
  i32 required() const { return required_level(s, format); }
};

TEST(Levels, RequiredLevelCoversEveryLimit) {
  Fixture qcif(176, 144, 15);
  // 11 x 9 = 99 macroblocks at 15 Hz are 1485 per second, exactly the limit of level 1.
  EXPECT_EQ(qcif.required(), 10);
  qcif.s.InterlaceMode = 1;
  // The standard allows field coding from level 2.1 on, whatever the size.
  EXPECT_EQ(qcif.required(), 21);
  qcif.s.InterlaceMode = 0;
  qcif.s.SearchPattern = 8191;
  EXPECT_EQ(qcif.required(), 60);
  qcif.s.SearchPattern = 32;
  qcif.s.RCMode = 1;
  qcif.s.AvgBitrate = 100000;
  EXPECT_EQ(qcif.required(), kLevel1b);

  Fixture hd(1920, 1080, 30);
  // 8160 macroblocks at 30 Hz are 244800 per second, just within the 245760 of level 4.0. Five
  // references need 40800 in the buffer, more than the 34816 of level 4.2, hence 5.0.
  EXPECT_EQ(hd.required(), 40);
  hd.s.NumRefFrames = 5;
  EXPECT_EQ(hd.required(), 50);
  hd.s.TimeScale = 60;
  hd.s.NumRefFrames = 4;
  EXPECT_EQ(hd.required(), 42);
}

// No side of a picture may exceed Sqrt(MaxFS * 8) macroblocks (clause A.3.1).
TEST(Levels, RequiredLevelCoversTheLongerSide) {
  // Level 1 gives Sqrt(99 * 8) = 28.1, so 28 macroblocks (448) pass and 29 (464) don't. One frame
  // per second keeps the speed limit out of play.
  for (const auto& [width, height, level] : {std::tuple(448, 16, 10),
                                             {464, 16, 11},
                                             {1920, 160, 31},
                                             {160, 1920, 31},
                                             {4208, 16, 42},
                                             {4224, 16, 50},
                                             {16384, 16, 51}})  // longer than any level allows
    EXPECT_EQ(Fixture(width, height, 1).required(), level) << width << "x" << height;
}

TEST(Levels, AutomaticLevelIgnoresTheSearchRangeAndThenBoundsIt) {
  Fixture hd(1280, 720, 25);
  hd.s.Level = kAutomaticLevel;
  hd.s.SearchPattern = 8191;
  // Were the range counted, 8191 would ask for level 6. The size and rate need 3.1, and its range
  // then bounds the search to 511.
  EXPECT_EQ(hd.required(), 31);
  EXPECT_EQ(check_level_fit(hd.s, hd.format), 1);
  EXPECT_EQ(hd.s.SearchPattern, 511);
  EXPECT_EQ(hd.s.Level, kAutomaticLevel);
  EXPECT_EQ(check_level_fit(hd.s, hd.format), 0);
}

TEST(Levels, SettingsAreLoweredToAGivenLevel) {
  Fixture hd(1280, 720, 60);
  hd.s.Level = 31;
  hd.s.NumRefFrames = 16;
  hd.s.RCMode = 1;
  hd.s.AvgBitrate = hd.s.HssRate = 100000000;
  EXPECT_EQ(check_level_fit(hd.s, hd.format), 1);
  // 216000 macroblocks per second are twice what level 3.1 allows, so the rate is halved through
  // the tick count. The buffer of 18000 holds five frames of 3600.
  EXPECT_EQ(hd.s.NumUnitsInTick, 2);
  EXPECT_EQ(hd.s.NumRefFrames, 5);
  EXPECT_EQ(hd.s.AvgBitrate, 14000 * 1200);

  Fixture too_large(1920, 1080, 25);
  too_large.s.Level = 30;
  // A frame too large for the level can't be mended here and is refused.
  EXPECT_EQ(check_level_fit(too_large.s, too_large.format), -3);
}

TEST(Levels, InterlacedCodingEndsAtLevel41) {
  Fixture hd(1920, 1080, 60);
  hd.s.InterlaceMode = 1;
  hd.s.Level = kAutomaticLevel;
  EXPECT_EQ(check_level_fit(hd.s, hd.format), 1);
  // 1080 lines at 60 Hz need level 4.2, which has no field coding, so the interlaced mode gives
  // way and not the frame rate.
  EXPECT_EQ(hd.s.InterlaceMode, 0);
}

TEST(Levels, LimitsOfSingleLevels) {
  EXPECT_EQ(level_max_mbps(kAutomaticLevel), 16711680);
  // 480000 units of 4800 bit/s are 2304000000, too much for an i32, so the limit saturates instead
  // of wrapping.
  EXPECT_EQ(level_max_br(false, profile_factor_index(122), 61), INT32_MAX);
  EXPECT_EQ(level_min_cr(31, 77), 4);
  EXPECT_EQ(level_min_cr(31, 110), 0);
  // Level 1b lies between 1 and 1.1, but its code is 16. Levels must be compared by rank, not by
  // code.
  EXPECT_GT(level_rank(11), level_rank(kLevel1b));
  EXPECT_LT(level_rank(10), level_rank(kLevel1b));
  EXPECT_FALSE(is_valid_level_code(14));
  EXPECT_TRUE(is_valid_level_code(62));
}

TEST(Levels, ScalesKeepSixteenBits) {
  EXPECT_EQ(count_scale_shift(1000000, 32, 6), 0);
  // 5000000 >> 4 is 312500. Two more bits leave 78125, still above 65535, and three leave 39062.
  EXPECT_EQ(count_scale_shift(5000000, 32, 4), 3);
  EXPECT_EQ(count_scale_shift(0, 32, 6), 0);
}

}  // namespace
}  // namespace h264
