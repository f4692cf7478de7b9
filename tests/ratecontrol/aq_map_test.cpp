/*
 * Checks the map of quantisers, one for each macroblock, that is computed from the activity of the
 * source: flat without masking, rising with activity when it is on, and held within limits. A
 * small made-up picture stands in for the analysis, and each test changes settings or context
 * before it computes a map.
 */
#include "ratecontrol/aq_map.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace h264 {
namespace {

// 4 x 2 macroblocks: flat ones on the left, busy ones on the right.
struct Map {
  EncSettings settings{};
  PlaneGeometry mb_map;
  CodingContext coding;
  // Both rows are alike, so the first four entries tell all.
  i64 activity[8] = {0, 10, 200, 5000, 0, 10, 200, 5000};
  double ratio[8] = {0.1, 0.5, 1, 3, 0.1, 0.5, 1, 3};
  SourceFrameData frame;
  EncFrameContext context;

  Map() {
    mb_map.width = 4, mb_map.height = 2;
    coding.settings = &settings;
    // The context points to members of this object, so a copy of it would still refer to the first
    // one.
    coding.mb_map = &mb_map;
    settings.QuantMax = 51;
    settings.SliceQPDeltaMin = -51, settings.SliceQPDeltaMax = 51;
    frame.picture.activity = activity;
    frame.picture.activity_ratio = ratio;
    frame.picture.mean_activity = 100;
    context.flags = kPicFrame;
    context.frame = &frame;
  }
  std::vector<int> Compute(int qp) {
    CRcCalcQuant map;
    map.Init(coding, nullptr);
    // Copied anew for each map, so that a test can change settings between two calls.
    context.settings = settings;
    map.ComputeQpMap(context, qp);
    return {context.aq_map.begin(), context.aq_map.end()};
  }
};

TEST(QuantiserMap, IsFlatWithoutMasking) {
  Map m;
  m.coding.monitor_open = true;
  EXPECT_EQ(m.Compute(30), std::vector<int>(8, 30));
  // A field has half the macroblocks, so 4 entries instead of 8.
  m.context.flags = kPicFirstField;
  EXPECT_EQ(m.Compute(30), std::vector<int>(4, 30));
}

TEST(QuantiserMap, FollowsActivityWithinWhatADeltaCanCarry) {
  for (const bool smoothed : {false, true}) {
    Map m;
    (smoothed ? m.settings.MaskingStrengthCplx : m.settings.MaskingStrengthLuma) = -100;
    const std::vector<int> map = m.Compute(30);
    EXPECT_TRUE(std::is_sorted(map.begin(), map.begin() + 4));
    EXPECT_LT(map[0], 30);
    EXPECT_EQ(map[3], 42);
    // Now the settings cut off both ends: the flattest block would lie below 29 and the busiest at
    // 42.
    m.settings.QuantMin = 29, m.settings.QuantMax = 35;
    const std::vector<int> limited = m.Compute(30);
    EXPECT_EQ(limited[0], 29);
    EXPECT_EQ(limited[3], 35);
    m.context.final_attempt = 1;  // to make the picture small
    // The final attempt gives up masking and goes to 51, though QuantMax is still 35.
    EXPECT_EQ(m.Compute(51), std::vector<int>(8, 51));
  }
}

TEST(QuantiserMap, OfIntraFormatsStaysNearThePicture) {
  Map m;
  m.settings.RCMode = static_cast<i32>(RateMode::Intra);
  m.settings.MaskingStrengthCplx = 60;
  EXPECT_EQ(m.Compute(17), std::vector<int>(8, 17));
  // The reach grows with the quantiser: none at 17, 3 at 20, 6 at 30. The flattest block uses all
  // of it, and the one with ratio 1 stays at the picture's value.
  for (const auto& [qp, reach] : {std::pair{20, 3}, {30, 6}}) {
    const std::vector<int> map = m.Compute(qp);
    EXPECT_EQ(*std::min_element(map.begin(), map.end()), qp - reach);
    EXPECT_LE(*std::max_element(map.begin(), map.end()), qp + reach);
    EXPECT_EQ(map[2], qp);
  }
}

}  // namespace
}  // namespace h264
