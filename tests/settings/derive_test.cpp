/*
 * Checks how encoder settings and a picture size turn into the values written to the stream
 * headers. A fixture holds default settings, a test changes a few of its fields, and derive()
 * computes the complete set of parameters afresh from them. The expected numbers are worked out
 * from the H.264 standard: cropping, sample shape, timing, buffer delays, reference buffers,
 * scaling lists and parameter set ids. Sample shapes are tested through their own function, the
 * rest through the complete result.
 */
#include "settings/derive.h"

#include <gtest/gtest.h>

#include <array>

#include "settings/presets/video_types.h"

namespace h264 {
namespace {

// set_default_settings fills both structs, and format has no initial value of its own, so the call
// has to come before the size, the profile and the transform type are set.
struct Fixture {
  EncSettings s{};
  PictureFormat format;

  Fixture(i32 width, i32 height) {
    set_default_settings(&s, &format);
    format.Width = width;
    format.Height = height;
    s.Profile = 100;
    s.TransformType = 1;
  }
  // Nothing is cached: after a change to s or format the next call shows its effect. The sequence
  // number goes into the parameter set ids.
  StreamParams derive(i32 sequence = 0) const { return derive_stream_params(s, format, sequence); }
};

TEST(Derive, PicturesAreCroppedToTheirSize) {
  Fixture hd(1920, 1080);
  StreamParams p = hd.derive();
  // 1080 rows are coded as 68 macroblock rows or 1088. The 8 surplus rows are cropped in units of
  // two rows, as 4:2:0 chroma demands, which gives an offset of 4.
  EXPECT_EQ(p.luma.aligned_height, 1088);
  EXPECT_EQ(p.chroma.height, 540);
  EXPECT_EQ(p.mb_map.width * p.mb_map.height, 120 * 68);
  EXPECT_EQ(p.sps.frame_crop_bottom_offset, 4);
  EXPECT_EQ(p.sps.frame_crop_right_offset, 0);

  // With fields the crop unit doubles to four rows, so the same 8 rows give 2. Map units are then
  // pairs of macroblocks: 68 / 2 = 34, written less one.
  hd.s.InterlaceMode = 1;
  p = hd.derive();
  EXPECT_EQ(p.sps.frame_crop_bottom_offset, 2);
  EXPECT_EQ(p.sps.pic_height_in_map_units_minus1, 33);

  EXPECT_EQ(Fixture(1280, 720).derive().sps.frame_cropping_flag, 0);
}

TEST(Derive, SampleAspectRatio) {
  struct Case {
    i32 width, height, par_width, par_height, sar_width, sar_height, extended;
    AspectRatio expected;
  };
  // -1 means not set. 16:9 on 720 x 576 gives 16 x 576 : 9 x 720 = 64:45, which is not in the
  // standard's table and needs idc 255 with explicit numbers; 12:11 is entry 2 unless the extended
  // form is asked for. In the last case 1000001:3072 is too large for 16 bits and both sides are
  // divided by 16.
  const Case cases[] = {
      {1920, 1080, -1, -1, -1, -1, 0, {1, 1, 1}},
      {720, 576, 16, 9, -1, -1, 0, {255, 64, 45}},
      {704, 576, 4, 3, -1, -1, 0, {2, 12, 11}},
      {720, 576, -1, -1, 12, 11, 0, {2, 12, 11}},
      {720, 576, -1, -1, 12, 11, 1, {255, 12, 11}},
      {720, 576, -1, -1, 30, 10, 0, {255, 3, 1}},
      {16384, 16, 1000001, 3, -1, -1, 0, {255, 62500, 192}},
  };
  for (const Case& c : cases) {
    Fixture f(c.width, c.height);
    f.s.PAR_Width = c.par_width;
    f.s.PAR_Height = c.par_height;
    f.s.SAR_Width = c.sar_width;
    f.s.SAR_Height = c.sar_height;
    f.s.ExtendedSar = c.extended;
    const AspectRatio sar = derive_aspect_ratio(f.s, f.format);
    EXPECT_EQ(sar.idc, c.expected.idc) << c.par_width << ":" << c.par_height;
    EXPECT_EQ(sar.width, c.expected.width);
    EXPECT_EQ(sar.height, c.expected.height);
  }
}

TEST(Derive, TimingCountsFieldsAndIsReduced) {
  Fixture f(720, 576);
  // The standard counts in fields, so 25 frames per second are written as 50/1.
  EXPECT_EQ(f.derive().sps.vui.num_units_in_tick, 1);
  EXPECT_EQ(f.derive().sps.vui.time_scale, 50u);
  // This video type keeps its fraction unreduced: 54000000 / 1080000 is still 50 fields per
  // second.
  f.s.VideoType = 16;
  EXPECT_EQ(f.derive().sps.vui.num_units_in_tick, 1080000);
  EXPECT_EQ(f.derive().sps.vui.time_scale, 54000000u);
}

// A decoder reads the delays of both kinds by the lengths in one of the two records.
TEST(Derive, BothKindsOfHrdParametersHaveTheSameLengths) {
  const auto lengths = [](const HrdParameters& hrd) {
    return std::array{hrd.initial_cpb_removal_delay_length_minus1, hrd.cpb_removal_delay_length_minus1,
                      hrd.dpb_output_delay_length_minus1, hrd.time_offset_length};
  };
  for (i32 preset = 0; preset < kVideoTypes; ++preset) {
    Fixture f(1920, 1080);
    // The type is set directly, without create_preset, so ids that have no preset are covered too.
    f.s.VideoType = preset;
    f.s.WriteNalHRD = f.s.WriteVclHRD = 1;
    const VuiValues vui = f.derive().sps.vui;
    EXPECT_EQ(lengths(vui.nal_hrd), lengths(vui.vcl_hrd)) << "preset " << preset;
  }
}

// The longest is the buffer's own length, in units of 1/90000 s.
TEST(Derive, InitialDelaysFitTheirField) {
  const struct {
    i32 preset, cpb_size, bit_rate;
    int bits;
  } cases[] = {
      {79, 30000000, 37500000, 17}, {79, 131070 << 8, 90000 << 8, 17}, {79, 131072 << 8, 90000 << 8, 32},
      {81, 14400000, 64000, 32},    {5, 30000000, 37500000, 32},
  };
  for (const auto& c : cases) {
    Fixture f(1920, 1080);
    f.s.VideoType = c.preset;
    f.s.CpbSize = c.cpb_size;
    f.s.HssRate = c.bit_rate;
    f.s.WriteNalHRD = 1;
    EXPECT_EQ(f.derive().sps.vui.nal_hrd.initial_cpb_removal_delay_length_minus1 + 1, c.bits)
        << c.preset << " " << c.cpb_size;
  }
}

TEST(Derive, Level1b) {
  Fixture f(176, 144);
  // Code 16 is level 1b. High profile writes it as level_idc 9, while Main writes 11 and tells it
  // from level 1.1 by constraint_set3_flag.
  f.s.Level = 16;
  EXPECT_EQ(f.derive().sps.level_idc, 9);
  EXPECT_EQ(f.derive().sps.constraint_set3_flag, 0);
  f.s.Profile = 77;
  EXPECT_EQ(f.derive().sps.level_idc, 11);
  EXPECT_EQ(f.derive().sps.constraint_set3_flag, 1);
}

// Frames that wait for their display take buffers beside the references.
TEST(Derive, FrameBuffers) {
  // The level caps the buffers. Level 3.0 holds 8100 macroblocks, five frames of 45 x 36, and
  // level 4.0 holds 32768, four frames of 120 x 68. So four references with a B pyramid get a
  // fifth buffer at 576 lines but none at 1080.
  const struct {
    i32 lines, b_frames, reference, pyramid, refs;
    i32 buffers, reorder;
  } cases[] = {
      {576, 0, 0, 0, 4, 4, 0}, {576, 2, 0, 0, 4, 4, 1},  {576, 3, 1, 1, 4, 5, 2},  {576, 7, 1, 0, 2, 3, 3},
      {576, 5, 1, 1, 3, 5, 3}, {1080, 3, 1, 1, 4, 4, 2}, {1080, 3, 1, 0, 3, 4, 3},
  };
  for (const auto& c : cases) {
    Fixture f(c.lines == 576 ? 720 : 1920, c.lines);
    f.s.Level = c.lines == 576 ? 30 : 40;
    f.s.BFramesCount = c.b_frames;
    f.s.BFramesReference = c.reference;
    f.s.PyramidCoding = c.pyramid;
    f.s.NumRefFrames = c.refs;
    const SpsValues sps = f.derive().sps;
    EXPECT_EQ(sps.max_num_ref_frames, c.refs) << c.lines << " " << c.b_frames;
    EXPECT_EQ(sps.vui.max_dec_frame_buffering, c.buffers) << c.lines << " " << c.b_frames;
    EXPECT_EQ(sps.vui.max_num_reorder_frames, c.reorder) << c.lines << " " << c.b_frames;
  }
}

TEST(Derive, ScalingListsInForce) {
  Fixture f(1280, 720);
  // Without a matrix the flat lists are in force, 16 throughout.
  EXPECT_EQ(f.derive().sps.scaling.list_4x4[0][0], 16);

  f.s.UseScalingMatrix = 1;
  // Flags 0 to 5 belong to the 4x4 lists, 6 and 7 to the two 8x8 lists, so flag 7 goes with
  // ScalingList8x8[1].
  f.s.ScalingListPresent[1] = f.s.ScalingListPresent[6] = f.s.ScalingListPresent[7] = 1;
  std::fill_n(f.s.ScalingList4x4[1], 16, u8{20});
  std::fill_n(f.s.ScalingList8x8[1], 64, u8{30});
  f.s.ScalingList8x8[0][63] = 9;  // the other entries are 0: the default list
  const ScalingLists lists = f.derive().sps.scaling;
  EXPECT_EQ(lists.list_4x4[0][15], 42);  // absent: default
  EXPECT_EQ(lists.list_4x4[1][5], 20);
  EXPECT_EQ(lists.list_4x4[2][5], 20);  // absent: the one before
  // Lists 3 to 5 are absent: the first of them takes the inter default, which begins with 10, and
  // the others follow it in turn.
  EXPECT_EQ(lists.list_4x4[5][0], 10);
  EXPECT_EQ(lists.use_default_flag[6], 1);
  EXPECT_EQ(lists.use_default_flag[7], 0);
  // Two entries in which the tables of the standard aren't constant along a diagonal.
  EXPECT_EQ(lists.list_8x8[0][8 * 1 + 1], 11);
  EXPECT_EQ(lists.list_8x8[0][8 * 0 + 2], 13);
  EXPECT_EQ(lists.list_8x8[1][0], 30);
}

TEST(Derive, SomeFormatsCarryTheirListsInFourPictureParameterSets) {
  Fixture f(1920, 1080);
  f.s.VideoType = 80;
  f.s.UseScalingMatrix = 1;
  f.s.ScalingListPresent[0] = 1;
  std::fill_n(f.s.ScalingList4x4[0], 16, u8{40});
  // Sequence 95 wraps to 31 among the 32 sequence parameter set ids. Its four picture parameter
  // sets get 380 to 383 modulo 256, that is 124 to 127.
  const StreamParams p = f.derive(64 + 31);
  EXPECT_EQ(p.pps.count, 4);
  EXPECT_EQ(p.sps.seq_parameter_set_id, 31);
  EXPECT_EQ(p.aux.seq_parameter_set_id, 31);
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(p.pps.record[i].pic_parameter_set_id, (95 * 4 + i) % 256);
    EXPECT_EQ(p.pps.record[i].seq_parameter_set_id, 31);
    EXPECT_EQ(p.pps.record[i].scaling.list_4x4[0][3], 40);
  }
  // The lists stand in the picture parameter sets alone; the sequence parameter set stays flat.
  EXPECT_EQ(p.sps.scaling.matrix_present_flag, 0);
  EXPECT_EQ(p.sps.scaling.list_4x4[0][3], 16);
}

TEST(Derive, SeiMessagesFollowTheSettings) {
  Fixture f(720, 576);
  EXPECT_EQ(f.derive().sei_mask & 3, 3);
  f.s.LiveMode = 1;
  // Live mode takes away the lowest bit and leaves its neighbour.
  EXPECT_EQ(f.derive().sei_mask & 3, 2);
  EXPECT_EQ(f.derive().sei_mask >> 24, 0);
  f.s.WriteSettingsInfo = 1;
  f.s.MaxContentLightLevel = f.s.MaxPicAverageLightLevel = 100;
  // The settings info and the light levels together set bits 25 and 27.
  EXPECT_EQ(f.derive().sei_mask >> 24, 0b1010);
}

}  // namespace
}  // namespace h264
