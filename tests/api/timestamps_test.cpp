// Decoding times for every order in which frames may come.
#include "api/timestamps.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using namespace h264;

constexpr i64 kFrame = 27000000 / 25, kMuxerTick = 300;  // 90 kHz

struct Order {
  const char* name;
  std::vector<int> places;  // in display order, of one group; the next one goes on behind it
};
void PrintTo(const Order& o, std::ostream* out) { *out << o.name; }

class CompressedOrder : public testing::TestWithParam<Order> {};

// The settings know of no B pictures, or of too few.
TEST_P(CompressedOrder, ShowsInItsTimes) {
  const std::vector<int>& places = GetParam().places;
  const i64 length = *std::max_element(places.begin(), places.end());
  for (const int b_pictures : {0, 2}) {
    EncSettings s{};
    s.TimeScale = 25;
    s.NumUnitsInTick = 1;
    s.BFramesCount = b_pictures;
    DecodingClock clock;
    i64 last = INT64_MIN / 2;
    for (i64 i = 0; i <= 64; ++i) {  // an IDR picture before the first group
      const i64 group = (i - 1) / i64(places.size()), in_group = (i - 1) % i64(places.size());
      const i64 place = i ? group * length + places[in_group] : 0;
      const TimePair time = {(i - reordering_depth(s)) * kFrame, place * kFrame};
      const i64 dts = clock.Next(s, time, i == 0, true, INT32_MAX);
      EXPECT_GE(dts, last + kMuxerTick) << b_pictures << " B pictures, frame " << i;
      EXPECT_LE(dts, time.pts) << b_pictures << " B pictures, frame " << i;
      if (i == 0) {
        EXPECT_EQ(dts, time.dts);
      }
      last = dts;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(
    Groups, CompressedOrder,
    testing::Values(Order{"Plain", {1}}, Order{"OneB", {2, 1}}, Order{"TwoB", {3, 1, 2}},
                    Order{"Pyramid", {4, 2, 1, 3}}, Order{"Backwards", {5, 4, 3, 2, 1}},
                    Order{"DeepPyramid", {8, 4, 2, 1, 3, 6, 5, 7}}, Order{"TwoAhead", {3, 6, 1, 2, 4, 5}},
                    Order{"Layers", {8, 4, 2, 6, 1, 3, 5, 7}},
                    Order{"WithGaps", {19, 9, 4, 2, 1, 3, 7, 6, 8, 14, 12, 10, 13, 16, 15, 18}},
                    Order{"WithAPause", {108, 104, 102, 1, 103, 106, 105, 107}}),
    [](const auto& info) { return std::string(info.param.name); });

// Two frames that a host gives the same time don't look like a clock that was set back.
TEST(DecodingTimes, NeverFallWhereTheHostsClockStandsStill) {
  constexpr int kPlaces[] = {3, 1, 2};
  EncSettings s{};
  s.TimeScale = 25;
  s.NumUnitsInTick = 1;
  s.BFramesCount = 2;
  for (const i64 moving : {1, 2, 3, 4, 9})  // frames with a time of their own before `still` others
    for (const i64 still : {1, 2, 3}) {
      SCOPED_TRACE(testing::Message() << moving << " times for " << moving + still << " frames");
      DecodingClock clock;
      i64 last = INT64_MIN / 2;
      for (i64 i = 0; i < 100; ++i) {
        const i64 place = i ? (i - 1) / 3 * 3 + kPlaces[(i - 1) % 3] : 0;
        const i64 period = moving + still;
        const i64 pts = (place / period * moving + std::min(place % period, moving - 1)) * kFrame;
        const i64 dts =
            clock.Next(s, {pts + (i - reordering_depth(s) - place) * kFrame, pts}, i == 0, false, 0);
        EXPECT_GE(dts, last) << "frame " << i;
        EXPECT_LE(dts, pts) << "frame " << i;
        last = dts;
      }
    }
}

}  // namespace
