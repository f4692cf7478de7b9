// Every preset: the formats that it serves, what it fills in, and what it refuses.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "settings/host_calls.h"
#include "settings/levels.h"
#include "settings/messages_support.h"
#include "settings/presets/preset.h"

namespace h264 {
namespace {

using testing::listen;
using testing::take_messages;

// The structure is held against interlace_mode: 0 is progressive, 1 field pictures, 2 frames with
// field macroblocks. A format of zeros with structure -1 leaves the choice to the preset.
struct Format {
  i32 width, height;
  double frame_rate;
  i32 structure;
};
// Exact fractions, because 24000.0 / 1001 is 23.976 and lies only 0.024 from 24. The tolerance of
// 0.01 in the sweep below still tells the two apart.
constexpr double k23 = 24000.0 / 1001, k29 = 30000.0 / 1001, k59 = 60000.0 / 1001;

// Crosses 14 sizes with 13 rates and 3 structures, which gives 546 formats. The counts in kServed
// rest on exactly this list, so a size or rate added here can change them.
std::vector<Format> usual_formats() {
  // 4240x320 is 265 by 20 macroblocks. Its 5300 macroblocks are within the 8192 of level 4, but
  // H.264 also limits a side to the root of 8 times that number, here 256, so 265 needs a higher
  // level.
  constexpr i32 kSizes[][2] = {
      {352, 288},   {640, 480},   {704, 480},   {720, 480},   {720, 576},
      {960, 720},   {1280, 720},  {1440, 1080}, {1920, 1080}, {2048, 1080},
      {3840, 2160}, {4096, 2160}, {4240, 320},  {320, 4240}};  // a side for level 5, an area for level 4
  constexpr double kRates[] = {15000.0 / 1001, k23, 24, 25, k29, 30, 50, k59, 60, 100, 120000.0 / 1001, 200,
                               240000.0 / 1001};
  std::vector<Format> formats;
  for (const auto& [width, height] : kSizes)
    for (double rate : kRates)
      for (i32 structure : {0, 1, 2}) formats.push_back({width, height, rate, structure});
  return formats;
}

// Expects a plain 0, so a format that the preset would move to another one (result 4) fails here
// too. Use it only for formats that the preset really serves.
OutVideoSettings defaults(i32 id, const Format& f) {
  OutVideoSettings s{};
  EXPECT_EQ(default_settings(id, f.width, f.height, f.frame_rate, f.structure, listen, &s, nullptr), 0)
      << id << ": " << take_messages();
  // The text streamed into the expectation is evaluated only on failure, so after a success the
  // messages must be emptied here, or they would turn up in the caller's next comparison.
  take_messages();
  return s;
}

// Presets with a list of formats serve as many of the usual ones as they list; the others serve more.
struct Served {
  i32 id;
  int formats;
};
// An entry pins the exact number of the 546 usual formats, so one gained or lost by a listed
// preset fails the test. A preset without an entry must serve more than 10.
constexpr Served kServed[] = {
    {8, 24},  {9, 24},   {14, 24}, {18, 12}, {19, 12}, {33, 12}, {34, 12}, {72, 12}, {75, 4},
    {78, 8},  {79, 10},  {80, 10}, {81, 10}, {82, 12}, {83, 5},  {84, 23}, {85, 9},  {86, 10},
    {87, 5},  {88, 9},   {89, 7},  {90, 6},  {91, 11}, {92, 11}, {93, 6},  {94, 11}, {95, 11},
    {104, 6}, {105, 11}, {106, 5}, {131, 5}, {132, 2}, {133, 1}, {134, 1}, {135, 2},
};

// Asks each preset for each usual format, and for those it serves runs the check on the defaults
// twice. The check must accept them without a message and without touching a byte, otherwise a
// host would have its settings altered that it had just been given.
TEST(PresetFormats, DefaultsPassTheirOwnCheck) {
  const std::vector<Format> formats = usual_formats();
  int presets = 0;
  for (i32 id = 0; id < 136; ++id) {
    // Not each number below 136 has a preset; create_preset gives null for the gaps, and the 78
    // others are counted at the end.
    if (!create_preset(nullptr, id, false)) continue;
    ++presets;
    int served = 0;
    for (const Format& f : formats) {
      OutVideoSettings s{};
      // A result of 0 does not yet prove that the format was kept: preset 19 answers 0 to field
      // pictures and returns structure 2. Such an answer is not counted as served, so structure
      // and rate are compared as well.
      if (default_settings(id, f.width, f.height, f.frame_rate, f.structure, listen, &s, nullptr) != 0 ||
          s.interlace_mode != f.structure || std::abs(s.frame_rate - f.frame_rate) > 0.01)
        continue;
      ++served;
      // What default_settings may have said must go first, because the comparison below expects
      // the check itself to be silent.
      take_messages();
      const OutVideoSettings before = s;
      // The record is proved unchanged at the end of the first pass, so the second option is tried
      // on the same settings.
      for (u32 options : {0u, kAutomaticLevelOption}) {
        ASSERT_EQ(check_settings(listen, &s, options), 0) << id << " " << f.width << "@" << f.frame_rate;
        ASSERT_EQ(take_messages(), "") << id << " " << f.width << "x" << f.height << "@" << f.frame_rate;
        ASSERT_EQ(std::memcmp(&before, &s, sizeof(s)), 0) << id;
      }
      ASSERT_EQ(s.def_horizontal_size, f.width) << id;
      ASSERT_EQ(s.def_vertical_size, f.height) << id;
    }
    const auto* listed =
        std::find_if(std::begin(kServed), std::end(kServed), [&](const Served& x) { return x.id == id; });
    if (listed != std::end(kServed))
      EXPECT_EQ(served, listed->formats) << id;
    else
      EXPECT_GT(served, 10) << id;
    // Formats that were skipped may have left messages behind; they must not reach the next
    // preset.
    take_messages();
  }
  EXPECT_EQ(presets, 78);
}

TEST(PresetFormats, Defaults) {
  struct Case {
    i32 id;
    Format format;
    // Only the fields named here are compared, so a case lists what is peculiar to its preset and
    // format.
    std::vector<std::pair<SettingsField, i32>> fields;
  };
  const Format kOwn{0, 0, 0, -1};
  // Rates are held as the stream can express them: with bit_rate_scale 7 a step is 2^(6+7) = 8192
  // bits, so 80000000 becomes 9765 * 8192 = 79994880 for preset 84. Buffer sizes are in bytes:
  // 3000000 for preset 9 are 24000000 bits, one second at its max_bit_rate. 1920x160 is 120
  // macroblocks wide, more than the 113 that level 3 allows, hence level 31.
  const Case cases[] = {
      {76,
       kOwn,
       {{field("def_horizontal_size"), 1280},
        {field("bit_rate_mode"), 0},
        {field("bit_rate"), 6000000},
        {field("idr_interval"), 50},
        {field("vui_presentation"), 193}}},
      {22,
       kOwn,
       {{field("def_horizontal_size"), 1920},
        {field("level_id"), 40},
        {field("num_reference_frames"), 2},
        {field("idr_interval"), 100}}},
      {5, {1920, 160, 25, 0}, {{field("level_id"), 31}}},  // few macroblocks, but a long side
      {119,
       kOwn,
       {{field("def_vertical_size"), 234},
        {field("idr_interval"), 24},
        {field("bit_rate"), 144960},
        {field("bit_rate_buffer_size"), 14500}}},
      {107, {768, 432, k29, 0}, {{field("idr_interval"), 59}, {field("bit_rate_buffer_size"), 50000}}},
      {9,
       {1920, 1080, k29, 1},
       {{field("level_id"), 41},
        {field("slice_arg"), 4},
        {field("idr_interval"), 30},
        {field("bit_rate"), 20000000},
        {field("max_bit_rate"), 24000000},
        {field("bit_rate_buffer_size"), 3000000}}},
      {8, {720, 576, 25, 1}, {{field("sar_width"), 12}, {field("sar_height"), 11}}},
      {132,
       {704, 480, k29, 1},
       {{field("level_id"), 30}, {field("sar_width"), 10}, {field("colour_primaries"), 6}}},
      {84,
       {1920, 1080, k59, 0},
       {{field("level_id"), 50},
        {field("slice_arg"), 8},
        {field("idr_interval"), 30},
        {field("bit_rate"), 79994880},
        {field("bit_rate_scale"), 7},
        {field("bit_rate_buffer_size"), 10499968}}},
      {85,
       {1920, 1080, 25, 1},
       {{field("slice_arg"), 2}, {field("profile_id"), 5}, {field("bit_depth_luma"), 10}}},
      {79,
       {1920, 1080, k59, 0},
       {{field("level_id"), 42},
        {field("b_slice_pyramid"), 1},
        {field("b_slice_reference"), 1},
        {field("idr_interval"), 60},
        {field("max_frame_size", 3), 7530000}}},
      {78,
       {1920, 1080, 25, 1},
       {{field("max_l0_active"), 2}, {field("b_slice_pyramid"), 0}, {field("max_frame_size"), 9040000}}},
      {19,
       {1920, 1080, k29, 2},
       {{field("level_id"), 41},
        {field("bit_rate_mode"), 4},
        {field("bit_rate"), 110972547},
        {field("slice_arg"), 10},
        {field("chroma_format"), 3},
        {field("scaling_list_present", 6), 1}}},
      {33,
       {960, 720, 25, 0},
       {{field("level_id"), 32},
        {field("sar_width"), 4},
        {field("entropy_coding_mode"), 1},
        {field("use_scaling_matrix"), 0}}},
      {104,
       {2048, 1080, 24, 0},
       {{field("bit_rate"), 90000000}, {field("max_frame_size"), 510400}, {field("enable_intra_4x4"), 3}}},
  };
  for (const Case& c : cases) {
    const OutVideoSettings s = defaults(c.id, c.format);
    for (const auto& [f, value] : c.fields) EXPECT_EQ(f.get(s), value) << c.id << " " << f.name;
  }
  // Field pictures become frames with field macroblocks.
  EXPECT_EQ(defaults(19, {1920, 1080, k29, 1}).interlace_mode, 2);
}

// A format that the preset lacks ends in one of two ways: another format with result 4, or a
// refusal with result 1. Both must leave a message.
TEST(PresetFormats, NearestOrRefused) {
  struct Case {
    i32 id;
    Format asked;
    // After a refusal the size and structure in the record are still the zeros it started with,
    // which is why those cases expect 0, 0, 0.
    int result;
    i32 width, height, structure;
  };
  // Result 4 does not always mean another size: preset 37 keeps 640x480 and gives up only the
  // fields. For preset 127 the picture shrinks from 32400 macroblocks to 124 by 70 = 8680, just
  // within the 8704 of level 4.2.
  for (const Case& c :
       {Case{22, {1920, 1080, 50, 0}, 4, 1280, 720, 0}, Case{22, {1920, 1080, 20, 0}, 1, 0, 0, 0},
        Case{78, {1920, 1080, 50, 0}, 4, 1280, 720, 0}, Case{133, {1280, 720, 60, 0}, 1, 0, 0, 0},
        Case{122, {768, 432, 50, 0}, 1, 0, 0, 0}, Case{37, {640, 480, 25, 1}, 4, 640, 480, 0},
        // More than level 4.2 holds: never a smaller picture without a word.
        Case{127, {3840, 2160, 30, 0}, 4, 1984, 1120, 0}}) {
    OutVideoSettings s{};
    EXPECT_EQ(default_settings(c.id, c.asked.width, c.asked.height, c.asked.frame_rate, c.asked.structure,
                               listen, &s, nullptr),
              c.result)
        << c.id;
    EXPECT_NE(take_messages(), "") << c.id;
    EXPECT_EQ(s.def_horizontal_size, c.width) << c.id;
    EXPECT_EQ(s.def_vertical_size, c.height) << c.id;
    EXPECT_EQ(s.interlace_mode, c.structure) << c.id;
  }
}

// A host that hears 0 goes on to put pictures of the size that it asked for.
TEST(PresetFormats, AnotherFormatIsNoPlainSuccess) {
  const std::vector<Format> formats = usual_formats();
  for (i32 id = 0; id < 136; ++id) {
    if (!create_preset(nullptr, id, false)) continue;
    // The record starts from the preset's own format, and only size, structure and rate are
    // replaced below. Level, bit rate and the rest therefore still belong to the old format, as
    // with a host that edits the defaults.
    const OutVideoSettings own = defaults(id, {0, 0, 0, -1});
    for (const Format& f : formats) {
      OutVideoSettings s = own;
      s.def_horizontal_size = f.width;
      s.def_vertical_size = f.height;
      s.interlace_mode = f.structure;
      s.frame_rate = f.frame_rate;
      // With kKeepGoing the check may correct the record, but then it must not answer 0. Other
      // results are skipped, since only 0 promises that the asked size was kept.
      if (check_settings(listen, &s, kKeepGoing) != 0) continue;
      ASSERT_EQ(std::pair(s.def_horizontal_size, s.def_vertical_size), std::pair(f.width, f.height))
          << id << " " << f.structure << "@" << f.frame_rate;
      // Pictures are progressive where the level has no fields.
      ASSERT_TRUE(s.interlace_mode == f.structure || s.interlace_mode == 0) << id;
    }
    take_messages();
  }
}

// One wrong value each: what the check says first, and what the field holds after it has corrected.
TEST(PresetRules, FindingsAndCorrections) {
  struct Case {
    i32 id;
    Format format;
    SettingsField field;
    i32 value;
    const char* message;
    // The correction need not be the default: vui_presentation 1 becomes 129, which is 1 + 128,
    // while the default of preset 76 is 193.
    i32 corrected;
  };
  const Format kOwn{0, 0, 0, -1}, kHd{1920, 1080, 25, 0}, kHdFields{1920, 1080, 25, 1};
  // Levels are coded as ten times their number, so 41 is printed as 4.1. For preset 134
  // max_bit_rate falls from 20000000 to the 15000000 that the message gives as the bit rate, not
  // to the limit of 18.1 Mbit.
  const Case cases[] = {
      {76, kOwn, field("isolated_gops"), 0,
       "Preset restriction E114(incorrect value 0): for H.264 DASH264 isolated_gops should be equal to 1.",
       1},
      {76, kOwn, field("vui_presentation"), 1,
       "Preset restriction E59(incorrect value 1): for H.264 DASH264 vui_presentation requires "
       "nal_hrd_parameters_present_flags.",
       129},
      {111, kOwn, field("profile_id"), 4,
       "Preset restriction E1(incorrect value 4): for H.264 DASH 1750kb profile_id should be equal to "
       "Baseline, "
       "Main or High.",
       3},
      {37, kOwn, field("bit_rate_mode"), 2,
       "Preset restriction E17(incorrect value 2): for H.264 fMP4 IIS Smooth Streaming video bit_rate_mode "
       "should be equal to 0.",
       0},
      {125, kOwn, field("idr_interval"), 61,
       "Preset restriction E3(incorrect value 61): 2 seconds length IDR interval is recommended for HLS "
       "presets.",
       60},
      {125, kOwn, field("transfer_characteristics"), 16,
       "Preset restriction E50(incorrect value 16): transfer characteristics BT.2020 and HDR are not allowed "
       "for HLS presets.",
       1},
      {22, kOwn, field("level_id"), 41,
       "Preset restriction E2(incorrect value 4.1): for H.264 DivX video level_id can be equal to 3, 3.1, "
       "3.2 or 4.0.",
       40},
      {8,
       {720, 480, k29, 1},
       field("sar_height"),
       10,
       "Preset restriction E24, E25(incorrect value SAR 10:10): for H.264 Blu-ray 720x480i @29.97 sample "
       "aspect ratio should be equal to 10:11 or 40:33.",
       11},
      {8, kHdFields, field("profile_id"), 4,
       "Preset restriction E1(incorrect value 4): available range for profile_id is 1..3, default is 3.", 3},
      {134, kOwn, field("max_bit_rate"), 20000000,
       "Preset restriction E19, E20(incorrect value: 15000000 or 20000000): bitrate and max_bit_rate should "
       "be less or equal 3.18 Mbit for SD and 18.1 Mbit (to be safe with TS rates) for CableLabs presets.",
       15000000},
      {83,
       {3840, 2160, 25, 0},
       field("bit_rate"),
       310000000,
       "Preset restriction E19(incorrect value 310000000): for H.264 SONY XAVC LongGOP 4K for MP4 and MXF "
       "bit_rate should be less or equal to 300 Mbps.",
       299991040},
      {84, kHd, field("slice_arg"), 5,
       "Preset restriction E81(incorrect value 5): for H.264 SONY XAVC LongGOP HD for MP4 slice_arg can be "
       "equal to 8 or 12 slices per frame for level 5, 5.1 and 5.2.",
       8},
      {85, kHd, field("colour_primaries"), 5,
       "XAVC restriction (colour_primaries = 5, transfer_characteristics = 1, matrix_coefficients = 1): "
       "invalid colour parameters combination.",
       1},
      {79, kHd, field("num_reference_frames"), 4,
       "Preset restriction E9(incorrect value 4): for H.264 Panasonic AVC-LongG 4:2:2 Class 25 "
       "num_reference_frames should be equal to 3 or less.",
       3},
      {79, kHd, field("reordering_delay"), 2,
       "Preset restriction E4(incorrect value 2): for H.264 Panasonic AVC-LongG 4:2:2 Class 25 1920x1080p "
       "@25.00 reordering_delay should be equal to 3.",
       3},
      {19, kHd, field("level_id"), 50,
       "Preset restriction E2(incorrect value 5.0): for H.264 P2 Intra Class 100 1920x1080p @25.00 level_id "
       "should be equal to 4.1.",
       41},
      {105, kOwn, field("enable_intra_4x4"), 1,
       "Preset restriction: for H.264 Panasonic AVC-Intra 4K 4:2:2 4x4 vertical prediction mode shall not be "
       "used.",
       3},
      {86,
       {1280, 720, 25, 0},
       field("level_id"),
       40,
       "Preset restriction E2(incorrect value 4.0): for H.264 SONY XAVC HD Intra VBR for MP4 level_id should "
       "be equal to 4.1.",
       41},
  };
  for (const Case& c : cases) {
    OutVideoSettings s = defaults(c.id, c.format);
    c.field.set(s, c.value);
    // The strict check gets a copy of its own, so that the correcting one below starts from the
    // same wrong value whatever the first does to its record.
    OutVideoSettings strict = s;
    EXPECT_EQ(check_settings(listen, &strict, 0), 1) << c.message;
    const std::string messages = take_messages();
    // Only the first line is compared. One wrong value can lead to further findings, and these are
    // free to change.
    EXPECT_EQ(messages.substr(0, messages.find('\n')), c.message);

    // Both 0 and 4 will do here; only a refusal is wrong, because each of these faults can be
    // corrected.
    EXPECT_NE(check_settings(listen, &s, kKeepGoing), 1) << c.message << take_messages();
    EXPECT_EQ(c.field.get(s), c.corrected) << c.message;
    take_messages();
    // The corrected record must pass without any option, which shows that the correction has not
    // set off another rule.
    EXPECT_EQ(check_settings(listen, &s, 0), 0) << c.message << "\n" << take_messages();
    take_messages();
  }
}

TEST(PresetRules, XavcCorrectionsStayNearAndAreTold) {
  OutVideoSettings s = defaults(84, {1920, 1080, 25, 0});
  // Both rates must come down to 125992960, which is 15380 * 8192 and the last step below 126
  // Mbps. The second is written into the record that the first round has corrected, so the result
  // may not depend on what was there before.
  for (const i32 rate : {150000000, 180000000}) {  // a class of other formats; one beyond the level
    s.bit_rate = rate;
    EXPECT_EQ(check_settings(listen, &s, kKeepGoing), 4);
    EXPECT_EQ(s.bit_rate, 125992960);
    EXPECT_NE(take_messages().find("less or equal to 126 Mbps"), std::string::npos);
  }

  // The first number goes into primaries and matrix, the second is the transfer curve expected
  // after the correction. Only the curve may change: primaries 9 lead to 14, and primaries 2 to 2,
  // so the curve follows the colours rather than one fixed default.
  for (const auto& [colours, transfer] : {std::pair(9, 14), std::pair(2, 2)}) {
    s.colour_primaries = s.matrix_coefficients = colours;
    s.transfer_characteristics = 16;  // not with 8 bits
    EXPECT_EQ(check_settings(listen, &s, kKeepGoing), 4);
    EXPECT_EQ(std::tuple(s.colour_primaries, s.transfer_characteristics, s.matrix_coefficients),
              std::tuple(colours, transfer, colours));
    take_messages();
    // Nothing may be left to correct on the second call; a result of 4 here would mean that the
    // correction does not settle.
    EXPECT_EQ(check_settings(listen, &s, kKeepGoing), 0) << take_messages();
  }
}

// These values are replaced even by a check without options, and the result stays 0. That sets
// them apart from the findings above, which the same check refuses with 1.
TEST(PresetRules, QuietChoices) {
  struct Case {
    i32 id;
    Format format;
    SettingsField field;
    i32 value, becomes;
  };
  const Format kHd{1920, 1080, 25, 0};
  // For preset 84 the rate moves to a class of the format: 45000000 goes up to 7324 * 8192 =
  // 59998208, just under 60 Mbit, but 30000000 goes to 79994880. At 1280x720 the step is 4096, and
  // 9765 * 4096 = 39997440.
  const Case cases[] = {
      {8, {1280, 720, 50, 0}, field("level_id"), kAutomaticLevel, 40},  // not 3.2, which players refuse
      {9, {1920, 1080, 25, 1}, field("slice_arg"), 2, 4},
      {19, kHd, field("level_id"), kAutomaticLevel, 41},
      {84, kHd, field("bit_rate"), 45000000, 59998208},
      {84, kHd, field("bit_rate"), 30000000, 79994880},
      {84, {1280, 720, 25, 0}, field("bit_rate"), 70000000, 39997440},
      {85, {1920, 1080, 25, 1}, field("slice_arg"), 4, 2},
      {79, {1920, 1080, 50, 0}, field("b_slice_reference"), 0, 1},
      {18, {1440, 1080, 25, 0}, field("enable_intra_8x8"), 0, 1},
  };
  for (const Case& c : cases) {
    OutVideoSettings s = defaults(c.id, c.format);
    c.field.set(s, c.value);
    EXPECT_EQ(check_settings(listen, &s, 0), 0) << c.id << take_messages();
    // The value is read back after a plain success, so a host sees what was chosen only if it
    // looks at the record again.
    EXPECT_EQ(c.field.get(s), c.becomes) << c.id << " " << c.field.name;
    take_messages();
  }
}

TEST(PresetRules, ScalingListsOfTheFormat) {
  OutVideoSettings s = defaults(19, {1280, 720, 50, 0});
  // Only the last of the 64 entries differs, so the whole list has to be compared to notice it.
  // The result stays 0, for a scaling list of the host's own earns a warning and no refusal.
  s.intra_y_8x8_scaling_list[63]++;
  EXPECT_EQ(check_settings(listen, &s, 0), 0);
  EXPECT_EQ(take_messages(),
            "Warning: intra_y_8x8_scaling_list values does not match defaults for H.264 P2 Intra Class 100 "
            "1280x720p.\n");
}

// A host may still pass 0x2800 for preset 14. All three calls that take a record or an id must
// turn it into 14.
TEST(PresetRules, OlderCodesBecomeIds) {
  OutVideoSettings s = defaults(0x2800, {1920, 1080, 25, 1});
  EXPECT_EQ(s.video_type, 14);
  s.video_type = 0x2800;
  EXPECT_EQ(check_settings(listen, &s, 0), 0) << take_messages();
  EXPECT_EQ(s.video_type, 14);
  // The check has just replaced the code, so it is put back for set_performance to find.
  s.video_type = 0x2800;
  set_performance(&s, 3);
  EXPECT_EQ(s.video_type, 14);
}

}  // namespace
}  // namespace h264
