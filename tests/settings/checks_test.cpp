// The host's settings: presets, checks and their messages.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "settings/host_calls.h"
#include "settings/messages_support.h"
#include "settings/performance.h"
#include "settings/presets/preset.h"

namespace h264 {
namespace {

using testing::listen;
using testing::take_messages;

// Any result but 1 will do here, as 1 stands for a refusal. The listener's messages are dropped,
// so that a test which compares texts sees just those of its own calls.
OutVideoSettings defaults(i32 id, i32 width = 0, i32 height = 0, double frame_rate = 0, i32 structure = -1) {
  OutVideoSettings s{};
  EXPECT_NE(default_settings(id, width, height, frame_rate, structure, listen, &s, nullptr), 1) << id;
  take_messages();
  return s;
}

// Tries the ids 0 to 135 and keeps those for which create_preset gives something back. The tests
// so follow the presets that are there, without a list to maintain.
std::vector<i32> available_presets() {
  std::vector<i32> ids;
  for (i32 id = 0; id < 136; ++id)
    if (create_preset(nullptr, id, false)) ids.push_back(id);
  return ids;
}

TEST(Presets, DefaultsPassTheirOwnCheck) {
  const std::vector<i32> ids = available_presets();
  // Without a lower bound an empty list would let the loop below pass without checking anything.
  EXPECT_GE(ids.size(), 18u);
  for (i32 id : ids) {
    OutVideoSettings s = defaults(id);
    // An unknown id is answered with the defaults of preset 0 (see UnknownIds), so the id in the
    // result shows that no such fallback took place.
    EXPECT_EQ(s.video_type, id);
    // check_settings works in place and can change fields even when it returns 0, as
    // QuietCorrections shows. The copy is what reveals a silent change; comparing whole structs
    // also covers fields added later.
    const OutVideoSettings before = s;
    EXPECT_EQ(check_settings(listen, &s, 0), 0) << id;
    EXPECT_EQ(take_messages(), "") << id;
    EXPECT_EQ(std::memcmp(&before, &s, sizeof(s)), 0) << id;
  }
}

TEST(Presets, GenericDefaults) {
  const OutVideoSettings d1 = defaults(4);
  EXPECT_EQ(d1.def_horizontal_size, 720);
  EXPECT_EQ(d1.def_vertical_size, 576);
  EXPECT_EQ(d1.interlace_mode, 1);
  EXPECT_EQ(d1.profile_id, 1);
  EXPECT_EQ(d1.max_bit_rate, 8000000);
  EXPECT_EQ(d1.enable_fast_inter_decisions, 2);  // performance level 9

  // The rate 30000/1001 has to come back as that exact fraction, not as a rounded decimal. Level
  // 3.1 fits narrowly: 80 x 45 = 3600 macroblocks at 29.97 Hz make about 107892 per second, and
  // the level allows 108000.
  const OutVideoSettings high422 = defaults(7, 1280, 720, 30000.0 / 1001);
  EXPECT_EQ(high422.chroma_format, 3);
  EXPECT_EQ(high422.bit_depth_luma, 10);
  EXPECT_EQ(high422.time_scale, 30000);
  EXPECT_EQ(high422.num_units_in_tick, 1001);
  EXPECT_EQ(high422.non_integer_rate, 1);
  EXPECT_EQ(high422.level_id, 31);

  // Preset and rate are the same in both calls, so the width alone decides the sample shape.
  EXPECT_EQ(defaults(27, 720, 576, 25).sar_width, 12);
  EXPECT_EQ(defaults(27, 704, 576, 25).sar_width, 1);
}

TEST(Presets, RefusedRequestsLeaveOnlyTheId) {
  // NaN compares false with everything, so a test of the form "below the minimum or above the
  // maximum" would let it through. That is why it stands beside the two values that are plainly
  // out of range.
  for (double frame_rate : {-1.0, 1e9, std::nan("")}) {
    OutVideoSettings s{}, expected{};
    // A refused request still records which preset was asked for. The rest stays zero, so that no
    // half-filled settings reach the caller.
    expected.video_type = 5;
    EXPECT_EQ(default_settings(5, 1920, 1080, frame_rate, 0, listen, &s, nullptr), 1) << frame_rate;
    EXPECT_EQ(std::memcmp(&s, &expected, sizeof(s)), 0);
    EXPECT_NE(take_messages(), "");
  }
}

TEST(Presets, UnknownIds) {
  OutVideoSettings s{};
  const char* name = nullptr;
  // Id 3 isn't available: the result is 0, the name is that of the Baseline preset and video_type
  // becomes 0, not 3. A caller learns of the replacement from these values, not from an error
  // code.
  EXPECT_EQ(default_settings(3, 0, 0, 0, -1, listen, &s, &name), 0);
  EXPECT_STREQ(name, "H.264 Baseline Generic Preset");
  EXPECT_EQ(s.video_type, 0);
  take_messages();

  // The check has no such fallback: the same id in finished settings is refused.
  s.video_type = 3;
  EXPECT_EQ(check_settings(listen, &s, 0), 1);
  EXPECT_EQ(take_messages(),
            "Chosen preset either unknown or not available in this encoder version.\n"
            "Failed to create validator instance.\n");
  // A known old code is translated to its preset id, while a value without a translation comes
  // back unchanged.
  EXPECT_EQ(legacy_video_type_to_preset_id(0x14015), 123);
  EXPECT_EQ(legacy_video_type_to_preset_id(0x2808), 0x2808);
}

// One wrong value each: what the check says, and what the field holds after it has corrected.
TEST(Checks, FindingsAndCorrections) {
  // spoil damages the defaults of the preset, and message is the first line the check has to
  // report. corrected is a predicate rather than a value because some corrections have no single
  // right answer: a level of 61 may become anything up to 52.
  struct Case {
    i32 preset;
    std::function<void(OutVideoSettings&)> spoil;
    const char* message;
    std::function<bool(const OutVideoSettings&)> corrected;
  };
  const Case cases[] = {
      {5, [](auto& s) { s.quant_pI = 60; },
       "General restriction E14(incorrect value 60): available range for quant_pI is 0..51, default is 28.",
       [](auto& s) { return s.quant_pI == 28; }},
      {5, [](auto& s) { s.level_id = 61; },
       "General restriction E2(incorrect value 6.1): Level 6.1 is not available in this version of Tarnwell "
       "H.264/AVC encoder. Use Keystone 64 bit version.",
       [](auto& s) { return s.level_id <= 52; }},
      {5, [](auto& s) { s.bit_rate_scale = 16; },
       "General restriction E34(incorrect value 16): available range for bit_rate_scale is 0..15, default is "
       "0.",
       [](auto& s) { return s.bit_rate_scale < 16; }},
      {0, [](auto& s) { s.entropy_coding_mode = 1; },
       "Baseline restriction E22(incorrect value 1): available range for entropy_coding_mode is 0..0, "
       "default is 0.",
       [](auto& s) { return s.entropy_coding_mode == 0; }},
      {2,
       [](auto& s) {
         // One reference frame is below the minimum of two that the message names, and the
         // correction goes to just that minimum.
         s.b_slice_pyramid = 0;
         s.num_reference_frames = 1;
       },
       "Logical restriction E9(incorrect value 1): for current stream configuration num_reference_frames "
       "should be at least 2.",
       [](auto& s) { return s.num_reference_frames == 2; }},
      {5, [](auto& s) { s.transfer_characteristics = 16; },
       "General restriction E50(incorrect value 16): HLG and PQ values for transfer_characteristics are only "
       "available with 10 bit colour.",
       [](auto& s) { return s.transfer_characteristics == 1; }},
      {5, [](auto& s) { s.video_pulldown_flag = 1, s.interlace_mode = 0; },
       "Logical restriction E47(incorrect value 1): invalid frame_rate (25.000000)/pulldown combination.",
       [](auto& s) { return s.video_pulldown_flag == 0; }},
      {5,
       [](auto& s) {
         // At 25 frames per second 4000000 bit/s give 160000 bits a frame, so four frames take
         // 640000 bits or 80000 bytes. The buffer is set in bytes but reported in bits: 62500
         // bytes are the 500000 bits of the message.
         s.bit_rate = s.max_bit_rate = 4000000;
         s.bit_rate_buffer_size = 62500;
       },
       "Encoder restriction E18(incorrect value 500000 bits): illegal bit rate, frame rate and CPB size "
       "combination. CPB should be able to hold at least 4 frames (640000 bits).",
       [](auto& s) { return s.bit_rate_buffer_size == 80000; }},
      {5, [](auto& s) { s.vbv_buffer_fullness = 101; },
       "General restriction E30(incorrect value 101): initial buffer fullness must be less than 100 percent.",
       [](auto& s) { return s.vbv_buffer_fullness == 100; }},
      {5, [](auto& s) { s.b_slice_reference = 1, s.log2_max_poc = 4; },
       "Logical restriction E68(incorrect value 4): log2_max_poc should be in the range of [5..16] for "
       "reordering delay 3.",
       [](auto& s) { return s.log2_max_poc == 5; }},
      {5, [](auto& s) { s.aux_format_idc = 1, s.bit_depth_aux = 7; },
       "General restriction E138(incorrect value 7): available range for bit_depth_aux is 8..10, default is "
       "8.",
       [](auto& s) { return s.bit_depth_aux == 8; }},
      {5, [](auto& s) { s.num_reference_frames = 16; },
       "Level restriction L3(incorrect value 16): Level 4.0 does not allow decoded picture buffer be greater "
       "than 4 pictures.",
       [](auto& s) { return s.num_reference_frames == 4; }},
      {5, [](auto& s) { s.mastering_display_metadata.white_point_x = 1; },
       "Logical restriction E157: Mastering display metadata is set incorrectly. All values should be "
       "assigned a meaningful value. SMPTE 2086 SEI message won't be written.",
       [](auto& s) { return s.mastering_display_metadata.white_point_x == -1; }},
  };
  // Each case runs three checks: a strict one that must stop with 1, one with kKeepGoing that must
  // correct and return 4, and a strict one on the corrected settings that must return 0.
  for (const Case& c : cases) {
    OutVideoSettings s = defaults(c.preset);
    c.spoil(s);
    // The strict check gets a copy, so that the correcting check below starts from the same
    // spoiled values.
    OutVideoSettings strict = s;
    EXPECT_EQ(check_settings(listen, &strict, 0), 1) << c.message;
    const std::string messages = take_messages();
    // Later lines may report what follows from the first finding, so they aren't compared. Without
    // a line break find gives npos, and substr then takes the whole text.
    EXPECT_EQ(messages.substr(0, messages.find('\n')), c.message);

    EXPECT_EQ(check_settings(listen, &s, kKeepGoing), 4) << c.message;
    EXPECT_TRUE(c.corrected(s)) << c.message;
    // This catches a correction that mends one field but leaves it in conflict with another.
    EXPECT_EQ(check_settings(listen, &s, 0), 0) << c.message << "\n" << take_messages();
    // googletest evaluates what is streamed into an expectation just when it fails, so on success
    // the call above hasn't emptied the messages.
    take_messages();
  }
}

TEST(Checks, PrimaryFormat) {
  OutVideoSettings s = defaults(5);
  s.def_horizontal_size = 8;
  EXPECT_EQ(check_settings(listen, &s, 0), 1);
  EXPECT_EQ(
      take_messages(),
      "Primary check restriction E2(incorrect resolution 8x1080): minimum resolution is 16x16(one MB).\n");
  s.def_horizontal_size = 20000;
  s.def_vertical_size = 100;
  // Both sides are wrong at once: the width is cut to 16384, and the height of 100 becomes 96,
  // which is six whole macroblocks.
  EXPECT_NE(check_settings(listen, &s, kKeepGoing | kAutomaticLevelOption), 1) << take_messages();
  EXPECT_EQ(s.def_horizontal_size, 16384);
  EXPECT_EQ(s.def_vertical_size, 96);
  take_messages();
}

TEST(Checks, QuietCorrections) {
  // These values are all put right by a strict check that still returns 0, so a caller has to read
  // the struct back to learn what will be used.
  OutVideoSettings s = defaults(5);
  s.def_horizontal_size = 1921;
  s.chroma_format = 1;
  s.hrd_maintain = 7;
  s.enable_intra_big = 9;
  s.enable_intra_4x4 = 0xFFFFFFFFu;  // every mode left out
  s.bit_depth_luma = 3;
  // The fraction of the preset is left as it was, so this shows that a changed frame_rate is
  // carried over into time_scale and num_units_in_tick.
  s.frame_rate = 30;
  EXPECT_EQ(check_settings(listen, &s, 0), 0) << take_messages();
  EXPECT_EQ(s.def_horizontal_size, 1920);
  EXPECT_EQ(s.chroma_format, 2);
  EXPECT_EQ(s.hrd_maintain, 1);
  EXPECT_EQ(s.enable_intra_big, 1u);
  EXPECT_EQ(s.enable_intra_4x4, 0u);
  EXPECT_EQ(s.bit_depth_luma, 8);
  EXPECT_EQ(s.time_scale, 30);
  EXPECT_EQ(s.num_units_in_tick, 1);
}

TEST(Checks, CropByHandMustFitMacroblocks) {
  OutVideoSettings s = defaults(5, 1920, 1088, 25, 0);
  // 1088 is 68 macroblocks, and cropping 8 rows leaves a picture of 1080.
  s.frame_crop_bottom_offset = 8;
  EXPECT_EQ(check_settings(listen, &s, 0), 0) << take_messages();
  EXPECT_EQ(s.frame_crop_left_offset, 0);

  // With a crop set by hand the size must already be whole macroblocks. 1080 / 16 is 67.5, and
  // even kKeepGoing doesn't round it.
  s.def_vertical_size = 1080;
  EXPECT_EQ(check_settings(listen, &s, kKeepGoing), 1);
  // The good height is put back, so that the next refusal can come just from the crop, which would
  // remove the full width.
  s.def_vertical_size = 1088;
  s.frame_crop_right_offset = 1920;
  EXPECT_EQ(check_settings(listen, &s, kKeepGoing), 1);

  // The picture can't be shrunk to the level.
  s.frame_crop_right_offset = 0;
  // Level 3.0 allows 1620 macroblocks, and this picture has 120 x 68 = 8160.
  s.level_id = 30;
  EXPECT_EQ(check_settings(listen, &s, kKeepGoing), 1);
  take_messages();
}

TEST(Checks, AutomaticLevelCoversTheBitRate) {
  OutVideoSettings s = defaults(5, 1280, 720, 25, 0);
  // Code 100 asks for a level to be found, which then replaces it in level_id. Size and rate alone
  // would be content with 3.1, but level 4.0 ends at 30 Mbit/s or less up to High profile, so 40
  // Mbit/s lead to 4.1.
  s.level_id = 100;
  s.bit_rate = s.max_bit_rate = 40000000;
  s.bit_rate_buffer_size = 5000000;
  EXPECT_EQ(check_settings(listen, &s, 0), 0) << take_messages();
  EXPECT_EQ(s.level_id, 41);
  take_messages();
}

TEST(Performance, HrdValues) {
  struct Case {
    i32 value, shift, scale, result, new_scale;
  };
  // 5000000 is 78125 x 64, so with a shift of 4 two more bits are free and the scale becomes 2. A
  // scale given as 1 stays and rounds down to 7812 x 128 = 999936. A value below one unit becomes
  // one unit, 64.
  for (const Case& c : {Case{1000001, 6, 0, 1000000, 0}, Case{5000000, 4, 0, 5000000, 2},
                        Case{1000001, 6, 1, 999936, 1}, Case{1, 6, 0, 64, 0}}) {
    // The scale is read and written through a reference, so the const case needs a local copy.
    i32 scale = c.scale;
    EXPECT_EQ(scale_hrd_value(c.value, c.shift, scale), c.result);
    EXPECT_EQ(scale, c.new_scale);
  }
}

TEST(Performance, PicturesFitAMacroblockLimit) {
  // 256 x 144 = 36864 macroblocks have to shrink to 8192 at most. 1920 x 1088 has 120 x 68 = 8160.
  i32 width = 4096, height = 2304;
  fit_resolution_to_mb_limit(8192, width, height);
  EXPECT_EQ(width, 1920);
  EXPECT_EQ(height, 1088);
  // Long strips are the hard shapes, since one side can't shrink below a macroblock and the other
  // has to give way alone.
  for (u32 limit : {1u, 99u, 396u, 1351u, 8192u})
    for (auto [w, h] : {std::pair{16384, 16}, {16, 16384}, {32, 12960}, {16384, 16384}}) {
      // The function overwrites both sides, so they are set anew for each limit.
      width = w, height = h;
      fit_resolution_to_mb_limit(limit, width, height);
      EXPECT_LE(width / 16 * (height / 16), static_cast<i32>(limit)) << w << "x" << h;
    }
}

}  // namespace
}  // namespace h264
