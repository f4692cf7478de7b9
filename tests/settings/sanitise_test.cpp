// The encoder's own settings: conversion, validation, updates.
#include "settings/sanitise.h"

#include <gtest/gtest.h>

#include <functional>

#include "settings/host_calls.h"
#include "settings/host_mapping.h"
#include "settings/presets/video_types.h"

namespace h264 {
namespace {

// Starts from the encoder's defaults, which set_default_settings writes into settings and picture
// format together.
struct Fixture {
  EncSettings s{};
  PictureFormat format;
  Fixture() { set_default_settings(&s, &format); }
};

// The preset's own format, for a host that offers no printers: the callback answers null to each
// name. A corrected record is accepted, a refusal is not.
OutVideoSettings host_defaults(i32 id) {
  OutVideoSettings p{};
  EXPECT_NE(default_settings(
                id, 0, 0, 0, -1, [](const char*) -> void* { return nullptr; }, &p, nullptr),
            1);
  return p;
}

TEST(Convert, CodesThatAreTurnedRound) {
  OutVideoSettings p = host_defaults(5);
  Fixture f;
  ASSERT_TRUE(convert_public_settings(p, f.s));
  EXPECT_EQ(f.s.Profile, 100);
  EXPECT_EQ(f.s.rate_mode(), RateMode::Vbr);
  EXPECT_EQ(f.s.TopFieldFirst, 1);
  EXPECT_EQ(f.s.DeblockMode, 0);
  EXPECT_EQ(f.s.ChromaFormat, 1);
  EXPECT_EQ(f.s.BFramesCount, 2);
  EXPECT_EQ(f.s.EnableIntra_16x16, 0x1F);
  // The host gives the buffer in bytes, the encoder keeps it in bits.
  EXPECT_EQ(f.s.CpbSize, 8 * p.bit_rate_buffer_size);
  EXPECT_EQ(f.s.CpbFullness, 90);
  EXPECT_EQ(f.s.WriteNalHRD, 1);

  // The second conversion goes into the settings that the first one filled, so WriteNalHRD must be
  // cleared and not merely left unset. The offset comes out doubled, 2 * 3 = 6.
  p.timestamp_offset = 3;
  p.video_pulldown_flag = 1;
  p.hrd_maintain = 0;
  ASSERT_TRUE(convert_public_settings(p, f.s));
  EXPECT_EQ(f.s.PicNumOffset, 6);
  EXPECT_EQ(f.s.PulldownPicNumOffset, 7);
  EXPECT_EQ(f.s.WriteNalHRD, 0);
}

TEST(Convert, ThereAndBack) {
  for (i32 id : {0, 2, 5, 7, 16, 64}) {
    const OutVideoSettings p = host_defaults(id);
    Fixture f;
    ASSERT_TRUE(convert_public_settings(p, f.s));
    // Starting from a copy means that fields which the way back does not write agree by
    // themselves; the comparison tests those that it does write.
    OutVideoSettings back = p;
    convert_internal_settings(f.s, back);
    // Automatic values come back as what they stand for.
    back.video_full_range = p.video_full_range;
    back.max_l0_active = p.max_l0_active;
    back.frame_rate = p.frame_rate;
    EXPECT_EQ(std::memcmp(&back, &p, sizeof(p)), 0) << id;
  }
}

TEST(Convert, UncheckedRecordsAreRefused) {
  const OutVideoSettings good = host_defaults(5);
  // Spoils one field of a good record, so a refusal can only come from that field. Conversion
  // corrects nothing here, so the record must have been through the check before.
  auto refused = [&](auto member, i32 value) {
    OutVideoSettings p = good;
    p.*member = value;
    Fixture f;
    return !convert_public_settings(p, f.s);
  };
  EXPECT_TRUE(refused(&OutVideoSettings::profile_id, 7));
  EXPECT_TRUE(refused(&OutVideoSettings::interlace_mode, -1));
  EXPECT_TRUE(refused(&OutVideoSettings::time_scale, 0));
  EXPECT_TRUE(refused(&OutVideoSettings::num_units_in_tick, 0));
}

TEST(Convert, FrameRatesOfTheOneSegmentPreset) {
  struct Case {
    double asked;
    i32 time_scale, num_units_in_tick;
  };
  // 7.5 is reached by doubling the tick, 15000 / 2002 = 7.49, and 60 falls to 15000 / 1001, the
  // highest rate among these cases.
  for (const Case& c :
       {Case{15, 15000, 1001}, Case{12, 12000, 1001}, Case{7.5, 15000, 2002}, Case{60, 15000, 1001}}) {
    OutVideoSettings p{};
    p.video_type = 16;
    p.frame_rate = c.asked;
    snap_frame_rate(p);
    EXPECT_EQ(p.time_scale, c.time_scale) << c.asked;
    EXPECT_EQ(p.num_units_in_tick, c.num_units_in_tick) << c.asked;
  }
}

TEST(Convert, CodesOfTheProfessionalFormats) {
  struct Case {
    i32 video_type, width, height, interlace_mode;
    double frame_rate;
    i32 code;
  };
  // The code depends on type, size, structure and rate, as the rest of the record is zero. Type 87
  // expects 0.
  const Case cases[] = {
      {18, 1920, 1080, 2, 25, 2},       {19, 1280, 720, 0, 50, 0x29},     {82, 1920, 1080, 0, 23.976, 0x43},
      {79, 1920, 1080, 1, 29.97, 0xA1}, {81, 1920, 1080, 0, 59.94, 0xA5}, {104, 2048, 1080, 0, 24, 0x90},
      {105, 4096, 2160, 0, 25, 0x95},   {106, 3840, 2160, 0, 50, 0x97},   {87, 1920, 1080, 0, 25, 0},
  };
  for (const Case& c : cases) {
    OutVideoSettings p{};
    p.video_type = c.video_type;
    p.def_horizontal_size = c.width;
    p.def_vertical_size = c.height;
    p.interlace_mode = c.interlace_mode;
    p.frame_rate = c.frame_rate;
    EXPECT_EQ(intra_format_code(p), c.code) << c.video_type;
  }
}

// Each case spoils settled settings in one respect. The checking call must report it without
// touching them, the preparing call must correct it, and after that the checking call must be
// content.
TEST(Validate, CorrectsWhatDisagrees) {
  struct Case {
    const char* what;
    std::function<void(EncSettings&)> spoil;
    std::function<bool(const EncSettings&)> corrected;
  };
  // With HssRate 8000000 and 25 pictures a second a picture takes 320000 bits, so four need the
  // 1280000 expected of CpbSize. Rates are kept in steps of 64 bits, which turns 1000001 into
  // 15625 * 64 = 1000000. For the order counts, five B pictures put the next reference 6 frames or
  // 12 counts ahead; a decoder can follow steps below half the range, which is 8 with 4 bits and
  // 16 with 5.
  const Case cases[] = {
      {"unknown profile", [](auto& s) { s.Profile = 90; }, [](auto& s) { return s.Profile == 77; }},
      {"depth of High", [](auto& s) { s.Profile = 100, s.BitDepthLuma = 10; },
       [](auto& s) { return s.BitDepthLuma == 8; }},
      {"one depth for all", [](auto& s) { s.Profile = 110, s.BitDepthChroma = 9; },
       [](auto& s) { return s.BitDepthLuma == 9; }},
      {"Baseline tools", [](auto& s) { s.Profile = 66; },
       [](auto& s) { return !s.BFramesCount && !s.EntropyMode; }},
      {"level 6.1", [](auto& s) { s.Level = 61; }, [](auto& s) { return s.Level == 52; }},
      {"intra only", [](auto& s) { s.MaxIntraPeriod = 1; },
       [](auto& s) { return !s.NumRefFrames && !s.EnableSCD && !s.BFramesCount; }},
      {"order counts", [](auto& s) { s.BFramesCount = 5, s.Log2MaxPOC = 4; },
       [](auto& s) { return s.Log2MaxPOC == 5; }},
      {"order counts after a reference B picture",
       [](auto& s) { s.BFramesCount = 2, s.BFramesReference = 1, s.Log2MaxPOC = 4; },
       [](auto& s) { return s.Log2MaxPOC == 5; }},
      {"CBR needs its buffer", [](auto& s) { s.RCMode = 2, s.HrdMaintain = 0; },
       [](auto& s) { return s.HrdMaintain == 1 && s.HssRate == s.AvgBitrate; }},
      {"four pictures in the buffer", [](auto& s) { s.HssRate = 8000000, s.CpbSize = 1000000; },
       [](auto& s) { return s.CpbSize == 1280000; }},
      {"rates as the stream has them", [](auto& s) { s.RCMode = 2, s.AvgBitrate = 1000001; },
       [](auto& s) { return s.AvgBitrate == 1000000 && s.HssRate == 1000000; }},
      {"no intra size", [](auto& s) { s.EnableIntra_16x16 = s.EnableIntra_4x4 = s.EnableIntra_8x8 = 0; },
       [](auto& s) { return s.EnableIntra_16x16 == 0x1F; }},
      {"no DC prediction", [](auto& s) { s.EnableIntra_16x16 = 0x17; },
       [](auto& s) { return s.EnableIntra_16x16 == 0x1F; }},
      {"no timing", [](auto& s) { s.NumUnitsInTick = 0; }, [](auto& s) { return s.NumUnitsInTick > 0; }},
      {"HRD without a buffer model", [](auto& s) { s.RCMode = 0; }, [](auto& s) { return !s.WriteNalHRD; }},
      {"a preview of the buffer looks ahead",
       [](auto& s) { s.DetachThreads = s.VBVPreview = 1, s.Buffering = s.EncodingBuffering = 0; },
       [](auto& s) { return s.Buffering == 3 && s.EncodingBuffering == 2; }},
      {"reference B pictures without a limit on reordering",
       [](auto& s) { s.BFramesCount = 2, s.BFramesReference = 1, s.VUIFlags = 1; },
       [](auto& s) { return s.VUIFlags == (1 | 1 << 10); }},
      {"intra format", [](auto& s) { s.VideoType = 87; },
       [](auto& s) {
         return s.Profile == 110 && s.EntropyMode == 1 && s.SliceArgument == 8 && s.RCMode == 4 &&
                s.BitDepthLuma == 10 && s.EnableIntra_8x8 && s.TransformType == 1;
       }},
  };
  for (const Case& c : cases) {
    Fixture f;
    f.s.SearchPattern = 100;
    // Settles the defaults first, so that what is found afterwards comes from the spoiling alone.
    ASSERT_TRUE(prepare_settings(f.s, f.format));
    c.spoil(f.s);
    const EncSettings spoilt = f.s;
    // -3 says that something would have to be corrected. The byte comparison that follows makes
    // sure that the caller's settings were left as they were.
    EXPECT_EQ(check_settings_copy(&f.s, &f.format), -3) << c.what;
    EXPECT_EQ(std::memcmp(&f.s, &spoilt, sizeof(spoilt)), 0) << c.what;
    ASSERT_TRUE(prepare_settings(f.s, f.format)) << c.what;
    EXPECT_TRUE(c.corrected(f.s)) << c.what;
    // One call of prepare_settings must be enough; a correction that upset an earlier rule would
    // show up here.
    EXPECT_EQ(check_settings_copy(&f.s, &f.format), 0) << c.what;
  }
}

TEST(Validate, EveryVideoTypeSettles) {
  // Runs through the whole range of types over the same defaults. None may be refused, need a
  // second round of corrections, or end up without any intra block size.
  for (i32 type = 0; type < kVideoTypes; ++type) {
    Fixture f;
    f.s.VideoType = type;
    f.s.MaxIntraPeriod = 30;
    ASSERT_TRUE(prepare_settings(f.s, f.format)) << type;
    EXPECT_EQ(check_settings_copy(&f.s, &f.format), 0) << type;
    EXPECT_TRUE(f.s.EnableIntra_16x16 || f.s.EnableIntra_8x8 || f.s.EnableIntra_4x4) << type;
  }
}

// They would fill the memory.
TEST(Validate, LargePicturesAtAHighRateAreNotBuffered) {
  // Level 5.2 holds both rates: 32400 macroblocks at 50 a second are 1620000 of its 2073600. The
  // level therefore refuses neither, and the difference comes from the rate alone.
  for (const i32 rate : {25, 50}) {
    Fixture f;
    f.format.Width = 3840;
    f.format.Height = 2160;
    f.s.Level = 52;
    f.s.TimeScale = rate;
    f.s.NumUnitsInTick = 1;
    f.s.Buffering = 3;
    f.s.EncodingBuffering = 2;
    ASSERT_TRUE(prepare_settings(f.s, f.format));
    EXPECT_EQ(f.s.Buffering, rate == 25 ? 3 : 0);
    EXPECT_EQ(f.s.EncodingBuffering, rate == 25 ? 2 : 0);
  }
}

TEST(Validate, Refusals) {
  Fixture f;
  // Missing settings give -2, a different code from the -3 for settings that need correction.
  EXPECT_EQ(validate_settings(nullptr, &f.format), -2);
  f.format.Width = 0;
  EXPECT_FALSE(prepare_settings(f.s, f.format));
  f.format.Width = 1920;
  f.format.Height = 1080;
  // 1920x1080 has 8160 macroblocks and level 3 allows 1620. The settings are refused; the level is
  // not raised to fit the picture.
  f.s.Level = 30;
  EXPECT_FALSE(prepare_settings(f.s, f.format));
}

// An update carries a whole set of settings, but only some are taken over: here the bit rate, a
// masking value and the deblocking offset. Profile, pass and the quantiser fields set below keep
// what the session started with.
TEST(Update, ChangesOnlyWhatARunningSessionCanFollow) {
  Fixture current, update;
  // These two get values of their own in the session, so the test can tell keeping them from
  // copying the update.
  current.s.QuantAlt = 11;
  current.s.FirstQP = 12;
  update.s.Profile = 100;
  update.s.AvgBitrate = 7;
  update.s.QuantAlt = 40;
  update.s.MaskingExtra[4] = 8;
  update.s.FirstQP = 41;
  update.s.Pass = 2;
  update.s.BetaOffset = 3;
  merge_settings_update(update.s, current.s);
  EXPECT_EQ(current.s.Profile, 77);
  EXPECT_EQ(current.s.AvgBitrate, 7);
  EXPECT_EQ(current.s.QuantAlt, 11);
  EXPECT_EQ(current.s.FirstQP, 12);
  EXPECT_EQ(current.s.MaskingExtra[4], 8);
  EXPECT_EQ(current.s.Pass, 0);
  EXPECT_EQ(current.s.BetaOffset, 3);
}

}  // namespace
}  // namespace h264
