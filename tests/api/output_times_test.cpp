// When a decoder shows the frames, and how many of them it has to keep until then.
#include <gtest/gtest.h>

#include "api/host_support.h"
#include "ratecontrol/annex_c_pictures.h"
#include "referee/referee.h"

namespace {

using test_host::Clip;
using test_host::Fields;

// This number goes to make_settings as the preset in each encode of this file.
constexpr int kHigh = 5;

// Encodes 45 frames and holds the stream to two views of time: the picture_faults check on the
// stream itself, and the timestamps handed out with each unit. Decoding times must rise strictly,
// no picture may be shown before it is decoded, and no two may be shown at once. Pass 2 for
// pictures_per_frame when each frame comes out as two units.
void expect_sound_times(const Clip& clip, const Fields& changes, int pictures_per_frame = 1) {
  Fields fields = {{"bit_rate_mode", 2},    {"hrd_maintain", 1},        {"bit_rate", 50000},
                   {"max_bit_rate", 64000}, {"idr_interval", 21},       {"bit_rate_buffer_size", 8000},
                   {"min_idr_interval", 1}, {"num_reference_frames", 5}};
  // The case's changes go behind the defaults, so a field named in both, such as
  // num_reference_frames with 5 here and 4 in the limit test, has the case's value last.
  fields.insert(fields.end(), changes.begin(), changes.end());
  const test_host::Result r =
      test_host::encode(test_host::make_settings(kHigh, clip, fields), clip, 45, false);
  EXPECT_EQ(annex_c::picture_faults(r.stream), "");

  // Starts at the lowest value so that the first decoding time passes even if it is negative.
  int64_t decoded = INT64_MIN;
  std::vector<int64_t> shown;
  // With two units to a frame this looks at units 0, 2, 4 and so on. The second field would repeat
  // its frame's decoding time and fail the strict comparison below.
  for (size_t i = 0; i < r.units.size(); i += pictures_per_frame) {  // both fields have their frame's
    const AuxTimestampInfo t = r.units[i].timestamps();
    if (!t.picture_code) continue;  // the end of the stream
    EXPECT_GT(t.dts, decoded);
    EXPECT_GE(t.pts, t.dts);
    decoded = t.dts;
    shown.push_back(t.pts);
  }
  // Units arrive in decoding order, where B pictures make the display times jump back and forth.
  // Sorting puts equal times side by side, so a search that finds no equal neighbours proves them
  // all different.
  std::sort(shown.begin(), shown.end());
  EXPECT_EQ(std::adjacent_find(shown.begin(), shown.end()), shown.end());
}

struct FieldOrder {
  const char* name;
  Fields fields;
  // One letter for each frame in turn: t if its top field comes first, b if its bottom field does.
  const char* first_fields;  // of five frames
};
// GoogleTest finds this by argument lookup and prints the name in failures instead of the bytes of
// the struct.
void PrintTo(const FieldOrder& order, std::ostream* out) { *out << order.name; }

class FieldOrders : public testing::TestWithParam<FieldOrder> {};

// With the fields' own order counts and without them.
TEST_P(FieldOrders, ReachThePlayer) {
  const Clip clip{352, 300, 8, false, false, 30};
  for (const int counts : {0, 1}) {
    Fields fields = {{"reordering_delay", 3}, {"bottom_field_pic_order", counts}};
    // The case's own fields follow the loop's, so BottomFirstByCountsAlone has its
    // bottom_field_pic_order of 1 last even in the round that starts with 0.
    fields.insert(fields.end(), GetParam().fields.begin(), GetParam().fields.end());
    const test_host::Result r = test_host::encode(test_host::make_settings(kHigh, clip, fields), clip, 5);
    EXPECT_EQ(referee::first_fields(r.stream), GetParam().first_fields) << "counts " << counts;
    EXPECT_EQ(referee::check(r.stream, r.recon), "");
  }
}

// Fields alternate on the display, so a frame shown for three fields makes the next one start on
// the other parity, and one shown for two keeps it. Thus ttbbt is a run of 2, 3, 2, 3 fields
// before the fifth frame, and bttbb a run of 3, 2, 3, 2.
const FieldOrder kFieldOrders[] = {
    {"TopFirst", {{"interlace_mode", 2}}, "ttttt"},
    {"BottomFirst", {{"interlace_mode", 2}, {"field_order", 1}}, "bbbbb"},
    {"BottomFirstByCountsAlone",
     {{"interlace_mode", 2}, {"field_order", 1}, {"write_pic_timing_sei", 0}, {"bottom_field_pic_order", 1}},
     "bbbbb"},
    {"BottomFirstInFieldPictures", {{"interlace_mode", 1}, {"field_order", 1}}, "bbbbb"},
    {"Pulldown", {{"video_pulldown_flag", 1}}, "ttbbt"},
    {"PulldownOfBottomFirst",
     {{"video_pulldown_flag", 2}, {"field_order", 1}, {"interlace_mode", 2}},
     "bttbb"},
};
// The names become part of the test names, so they have to be unique and made of letters and
// digits only.
INSTANTIATE_TEST_SUITE_P(Streams, FieldOrders, testing::ValuesIn(kFieldOrders),
                         [](const auto& info) { return std::string(info.param.name); });

// What B pictures may do: nothing refers to them, they may be references, or they also form a
// pyramid. The test turns these into b_slice_reference and b_slice_pyramid.
enum Roles { kPlain, kReferences, kPyramid };

class OutputTimes : public testing::TestWithParam<std::tuple<Roles, int>> {};

TEST_P(OutputTimes, FollowOneAnother) {
  const auto& [roles, structure] = GetParam();
  const Clip clip{structure ? 352 : 176, structure ? 300 : 144};  // smaller pictures are always progressive
  // Each role starts at the fewest B pictures it is tried with: 0 for plain, 1 for references, 3
  // for a pyramid. All go up to 7, which makes reordering_delay 8. The inner loop's bound is a
  // truth value, so adaptive placement is added only for progressive clips that have B pictures.
  for (int b_pictures = roles == kPlain ? 0 : roles == kReferences ? 1 : 3; b_pictures < 8; ++b_pictures)
    for (int adaptive = 0; adaptive <= (b_pictures > 0 && structure == 0); ++adaptive) {
      SCOPED_TRACE(testing::Message() << b_pictures << " B pictures, adaptive " << adaptive);
      // The second tuple value is used directly as interlace_mode. Mode 1 codes field pictures,
      // two units to a frame, hence the step of 2.
      expect_sound_times(clip,
                         {{"reordering_delay", b_pictures + 1},
                          {"b_slice_reference", roles != kPlain},
                          {"b_slice_pyramid", roles == kPyramid},
                          {"adaptive_b_frames", adaptive},
                          {"interlace_mode", structure}},
                         structure == 1 ? 2 : 1);
    }
}

// The end of the range is left out, so the interlace modes are 0, 1 and 2, and there are nine
// combinations.
INSTANTIATE_TEST_SUITE_P(Groups, OutputTimes,
                         testing::Combine(testing::Values(kPlain, kReferences, kPyramid),
                                          testing::Range(0, 3)));

// Four frame buffers, as for 1080 lines at level 4.
TEST(OutputTimesAtTheLimit, LeaveRoomForReferences) {
  for (const int b_pictures : {1, 3, 5})
    for (const int references : {0, 1}) {
      SCOPED_TRACE(testing::Message() << b_pictures << " B pictures, references " << references);
      // A 176x144 picture has 11 x 9 = 99 macroblocks, and level 1 has room for 396 in the decoded
      // picture buffer: four frames, all of which num_reference_frames claims. Pictures waiting to
      // be shown must share that room with the references. The pyramid is on only with references
      // and 3 or 5 B pictures.
      expect_sound_times({.width = 176, .height = 144, .rate = 15},
                         {{"level_id", 10},
                          {"search_range", 63},
                          {"num_reference_frames", 4},
                          {"reordering_delay", b_pictures + 1},
                          {"b_slice_reference", references},
                          {"b_slice_pyramid", references && b_pictures > 2}});
    }
}

TEST(OutputTimesWithPulldown, FollowOneAnother) {
  for (const int mode : {1, 2, 4, 7})
    for (const int b_pictures : {0, 2, 3, 5}) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << ", " << b_pictures << " B pictures");
      // With 0 or 2 B pictures none is a reference, with 3 they may be, and with 5 they form a
      // pyramid too, so each pulldown mode meets all three roles.
      expect_sound_times({.width = 176, .height = 144, .rate = 30}, {{"video_pulldown_flag", mode},
                                                                     {"adaptive_b_frames", 0},
                                                                     {"reordering_delay", b_pictures + 1},
                                                                     {"b_slice_reference", b_pictures > 2},
                                                                     {"b_slice_pyramid", b_pictures > 3}});
    }
}

}  // namespace
