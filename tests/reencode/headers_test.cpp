// Parameter sets and slice headers of compressed input: what is read is written again as it came.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "reencode/syntax/slice_parser.h"
#include "syntax/headers/parameter_sets.h"
#include "syntax/headers/slice_header.h"

namespace h264 {
namespace {

using Bytes = std::vector<u8>;
using Outcome = ParameterStore::Outcome;

// Holds one SPS and one PPS that tests edit, write as NAL units and hand to `store`. The picture
// is 45 by 36 macroblocks, 720x576. The PPS names its SPS by id 17, and the accessors below look
// sets up by the ids 17 and 200, so a test that changes an id must not rely on them.
class InputHeaders : public testing::Test {
 protected:
  InputHeaders() {
    sps.profile_idc = kProfileHigh;
    sps.chroma_format_idc = sps.frame_mbs_only_flag = 1;
    sps.seq_parameter_set_id = pps.seq_parameter_set_id = 17;
    sps.pic_width_in_mbs_minus1 = 44;
    sps.pic_height_in_map_units_minus1 = 35;
    pps.pic_parameter_set_id = 200;
    pps.transform_8x8_mode_flag = 1;
  }

  // A view into `out`, good until something else is written there. After add_sps() or add_pps() it
  // shows the unit that was just added.
  std::span<const u8> written() {
    std::span<const u8> stream(out.bytes(), out.bytes_written());
    return next_nal_unit(stream);
  }
  Outcome add_sps() {
    out.reset();
    write_sps_nal(scratch, out, sps, 1);
    return store.add_sps(written()).outcome;
  }
  Outcome add_pps() {
    out.reset();
    write_pps_nal(scratch, out, sps, pps, 1);
    return store.add_pps(written()).outcome;
  }
  const SpsValues& stored_sps() const { return store.sps(17)->values; }
  const PpsRecord& stored_pps() const { return store.pps(200)->values; }

  // Writes the header of a parsed slice again, and compares it with the bits that `reader` has passed.
  void expect_same_header(const RbspReader& reader, const ReencodeSliceHeader& header) {
    write_slice_header(scratch, header, header.nal);
    const size_t bits = reader.position();
    // With CABAC the header is followed by alignment bits before the slice data, and the writer
    // includes them: 35 bits read become 40 written.
    ASSERT_EQ(scratch.bits_written(), header.pps->entropy_coding_mode_flag ? (bits + 7) / 8 * 8 : bits);
    write_rbsp_trailing_bits(scratch);
    const u8* again = scratch.bytes();
    // Compares no further than the reader got, from the top bit of each byte down. The shift binds
    // before the &, so bit 10 is tested with the mask 0x20 in byte 1.
    for (size_t i = 0; i < bits; ++i)
      ASSERT_FALSE((again[i / 8] ^ reader.rbsp()[i / 8]) & 0x80 >> i % 8) << "bit " << i;
  }

  SpsValues sps{};
  PpsRecord pps{};
  ParameterStore store;
  BitWriter scratch, out;
};

TEST_F(InputHeaders, WhatTrailsASetIsNotKept) {
  add_pps();
  Bytes unit(written().begin(), written().end());
  // A megabyte behind the PPS must neither be stored nor change the values read once the SPS
  // arrives.
  unit.resize(1 << 20, 0x55);
  ParameterStore other;
  ASSERT_EQ(other.add_pps(unit).outcome, Outcome::kChanged);
  EXPECT_LT(other.pps(200)->unit.size(), 10'000u);
  add_sps();
  other.add_sps(written());
  EXPECT_TRUE(other.pps(200)->values == store.pps(200)->values);
}

TEST_F(InputHeaders, APpsKeepsATailThatOnlyTheNextSpsExplains) {
  const i32 high = std::exchange(sps.profile_idc, 77);
  add_sps();
  add_pps();
  store.pps(200)->write_flag = false;
  // This PPS is written for the high profile while the store still holds an SPS of profile 77. It
  // counts as the same set, but no other PPS follows, so the flag checked at the end can only come
  // from reading the kept bytes again under the new SPS.
  sps.profile_idc = high;
  EXPECT_EQ(add_pps(), Outcome::kSame);
  EXPECT_FALSE(store.pps(200)->write_flag);
  add_sps();
  EXPECT_EQ(stored_pps().transform_8x8_mode_flag, 1);
}

TEST_F(InputHeaders, ASetIsAnotherWhenPicturesAreDecodedOrShownDifferently) {
  EXPECT_EQ(add_pps(), Outcome::kChanged);  // before its sequence
  EXPECT_EQ(add_sps(), Outcome::kChanged);
  EXPECT_EQ(stored_sps().vui.time_scale, 50u);
  EXPECT_EQ(add_pps(), Outcome::kSame);
  pps.second_chroma_qp_index_offset = 3;
  EXPECT_EQ(add_pps(), Outcome::kChanged);

  sps.vui_parameters_present_flag = sps.vui.chroma_loc_info_present_flag = 1;
  sps.vui.chroma_sample_loc_type_bottom_field = 2;
  // Cleared so that the checks show whether an SPS asks for the PPS to be written again: one that
  // differs only in chroma location doesn't, the changes further down do.
  store.pps(200)->write_flag = false;
  EXPECT_EQ(add_sps(), Outcome::kSame);
  EXPECT_FALSE(store.pps(200)->write_flag);

  VuiValues& vui = sps.vui;
  vui.aspect_ratio_info_present_flag = vui.video_signal_type_present_flag =
      vui.colour_description_present_flag = 1;
  // 255 stands for an explicit aspect ratio in the standard; without it, sar_width and sar_height
  // would not be in the stream and changing them could not show.
  vui.aspect_ratio_idc = 255;
  for (i32* value : {&vui.sar_width, &vui.sar_height, &vui.video_full_range_flag, &vui.colour_primaries,
                     &vui.transfer_characteristics, &vui.matrix_coefficients}) {
    *value = 1;
    EXPECT_EQ(add_sps(), Outcome::kChanged);
    EXPECT_EQ(add_sps(), Outcome::kSame);
  }
  EXPECT_EQ(stored_sps().vui.chroma_sample_loc_type_bottom_field, 2) << "the rest comes along";

  // These make the offsets and the crop part of the stream, so that the edits below reach the
  // store.
  sps.pic_order_cnt_type = sps.num_ref_frames_in_pic_order_cnt_cycle = sps.frame_cropping_flag = 1;
  for (i32* value : {&sps.offset_for_ref_frame[0], &sps.frame_crop_top_offset, &sps.constraint_set5_flag}) {
    *value = 1;
    EXPECT_EQ(add_sps(), Outcome::kChanged);
  }
  EXPECT_TRUE(store.pps(200)->write_flag);
  EXPECT_EQ(stored_sps().vui.chroma_sample_loc_type_bottom_field, 2);
  // Cut off after 6 bytes, the set is refused and the one stored before stays in force.
  EXPECT_EQ(store.add_sps(written().first(6)).outcome, Outcome::kDamaged);
  EXPECT_EQ(stored_sps().constraint_set5_flag, 1);
}

TEST_F(InputHeaders, ImpossibleTimingAndCropPass) {
  sps.frame_cropping_flag = sps.vui_parameters_present_flag = sps.vui.timing_info_present_flag = 1;
  // At 4:2:0 a crop unit is 2 luma samples. 360 units would take away all 720 columns, so the
  // width stays whole; 4 units at the bottom take 8 rows and leave 568.
  sps.frame_crop_left_offset = 360;
  sps.frame_crop_bottom_offset = 4;
  ASSERT_EQ(add_sps(), Outcome::kChanged);
  EXPECT_TRUE(stored_sps().irregular);
  EXPECT_EQ(stored_sps().vui.num_units_in_tick, 1);
  EXPECT_EQ(cropped_size(stored_sps()).width, 720);
  EXPECT_EQ(cropped_size(stored_sps()).height, 568);
}

TEST_F(InputHeaders, ScalingListsFallBackByTable7_2) {
  auto give = [](ScalingLists& lists, int index, i16 weight) {  // 0: the default list
    lists.matrix_present_flag = lists.list_present_flag[index] = 1;
    lists.use_default_flag[index] = weight == 0;
    std::ranges::fill(lists.list_4x4[index], weight);
  };
  // The last weight is enough to tell lists apart: the default lists end in 42 and 34 for 4x4
  // intra and inter, 42 and 35 for 8x8, and those from give() are flat.
  auto last_weights = [&] {
    const ScalingLists& lists = stored_pps().scaling;
    std::vector<int> weights;
    for (const auto& list : lists.list_4x4) weights.push_back(list[15]);
    for (const auto& list : lists.list_8x8) weights.push_back(list[63]);
    return weights;
  };
  give(pps.scaling, 1, 77);
  give(pps.scaling, 5, 0);
  add_sps();
  add_pps();
  // List 2 falls back to list 1 and so becomes 77. Lists 3 and 4 have nothing before them in the
  // intra or inter group but the default, 34, which list 5 asks for by itself.
  EXPECT_EQ(last_weights(), std::vector({42, 77, 77, 34, 34, 34, 42, 35}));
  give(sps.scaling, 3, 9);
  add_sps();
  // List 3 now falls back to the SPS, and list 4 follows it. List 5 still names the default. The
  // stored PPS is resolved anew although only the SPS was sent.
  EXPECT_EQ(last_weights(), std::vector({42, 77, 77, 9, 9, 34, 42, 35}));
  pps.scaling = {};
  add_pps();
  EXPECT_EQ(last_weights(), std::vector({42, 42, 42, 9, 9, 9, 42, 35}));
}

TEST_F(InputHeaders, SlicesKeepEveryValueAndRefuseThoseOutOfRange) {
  // Fields are allowed from here on: the 36 map units are the rows of one field, and a frame has
  // 72.
  sps.frame_mbs_only_flag = 0;
  sps.bit_depth_luma_minus8 = sps.bit_depth_chroma_minus8 = 2;
  sps.pic_order_cnt_type = pps.weighted_bipred_idc = pps.redundant_pic_cnt_present_flag = 1;
  add_sps();
  add_pps();
  ReencodeSliceHeader sound;
  sound.sps = &sps;
  sound.pps = &pps;
  sound.nal = {2, kNalSlice};
  sound.slice_type = kSliceB;
  sound.field_pic_flag = sound.num_ref_idx_active_override_flag = sound.adaptive_ref_pic_marking_mode_flag =
      1;
  sound.delta_pic_order_cnt[0] = -70000;
  sound.num_ref_idx_active_minus1[1] = 31;
  sound.modification[1].flag = 1;
  std::fill_n(sound.modification[1].idc, 32, kTakeLongTerm);
  sound.luma_weight_flag[1][31] = 1;
  sound.weights.reset();
  // The lowest offset in the stream, -128, times 4 for 10-bit samples.
  sound.weights.luma_offset[1][31] = -512;
  // Operations run from 1 to 6, since a 0 would end the list early.
  for (int i = 0; i < 60; ++i) sound.marking[i] = {1 + i % 6, 1, 2, 3, 4};

  // The inner parentheses make this an object; without them C++ would read the line as the
  // declaration of a function.
  RbspReader reader((CExtAllacator()));
  ReencodeSliceHeader parsed;
  // The reader gets the unit without its first byte, which the parser takes separately. `reader`
  // and `parsed` are used again by each call, so they show the last slice parsed.
  auto parse = [&](const ReencodeSliceHeader& h) {
    write_slice_header(scratch, h, h.nal);
    write_rbsp_trailing_bits(scratch);
    out.reset();
    write_nal_unit(scratch, out, h.nal);
    reader.attach(written().subspan(1));
    return reencode_parse_slice_header(reader, written()[0], store, parsed);
  };
  ASSERT_EQ(parse(sound), SliceParseResult::kOk);
  EXPECT_FALSE(reader.more_rbsp_data());
  expect_same_header(reader, parsed);

  using Edit = void (*)(ReencodeSliceHeader&);
  // Each edit breaks one rule: macroblock 1620 in a field that ends at 1619; 32 references in a
  // frame, which may have 16; a quantiser of 26 - 39 = -13 where 10 bits allow -12; a long-term
  // number above 31; a weight denominator above 7; an operation above 6; a B slice in an IDR
  // picture.
  const Edit edits[] = {[](auto& h) { h.first_mb_in_slice = 45 * 36; },
                        [](auto& h) { h.field_pic_flag = 0; },
                        [](auto& h) { h.slice_qp_delta = -39; },
                        [](auto& h) { h.modification[1].value[9] = 32; },
                        [](auto& h) { h.luma_log2_weight_denom = 8; },
                        [](auto& h) { h.marking[59].operation = 7; },
                        [](auto& h) { h.nal.nal_unit_type = kNalIdrSlice; }};
  for (const Edit& edit : edits) {
    ReencodeSliceHeader h = sound;
    edit(h);
    EXPECT_EQ(parse(h), SliceParseResult::kDamaged) << "edit " << &edit - edits;
  }
  // The slice now names set 8, which the store never got. That is reported apart from damage.
  pps.pic_parameter_set_id = 200 % 16;
  EXPECT_EQ(parse(sound), SliceParseResult::kNoParameterSet);
}

TEST_F(InputHeaders, TheLargestLevelLimitsTheReferences) {
  ReencodeSliceHeader slice;
  slice.nal = {1, kNalIdrSlice};
  slice.sps = &sps;
  slice.pps = &pps;
  // The limit is on macroblocks in all references together: 256 * 170 * 16 and 512 * 272 * 5 both
  // come to 696320 and pass, while a sixth reference of 512 * 272 goes over. Without
  // frame_mbs_only_flag the height counts twice, so 136 gives the same bounds as 272.
  const auto is_taken = [&](i32 width, i32 height, i32 references) {
    sps.pic_width_in_mbs_minus1 = width - 1;
    sps.pic_height_in_map_units_minus1 = height - 1;
    sps.max_num_ref_frames = references;
    return !unsupported_feature(slice);
  };
  sps.level_idc = 10;  // what it declares doesn't matter
  EXPECT_TRUE(is_taken(120, 68, 16) && is_taken(256, 170, 16));
  EXPECT_TRUE(is_taken(512, 272, 5));
  EXPECT_FALSE(is_taken(512, 272, 6));
  sps.frame_mbs_only_flag = 0;
  EXPECT_TRUE(is_taken(512, 136, 5));
  EXPECT_FALSE(is_taken(512, 136, 6));
}

TEST_F(InputHeaders, SlicesOfConformanceStreamsAreWrittenAsTheyCame) {
  const char* folder = std::getenv("H264_STREAMS");
  if (!folder) GTEST_SKIP() << "H264_STREAMS doesn't name a folder of conformance streams";
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    if (file.path().extension() != ".264") continue;
    SCOPED_TRACE(file.path().filename());
    Bytes bytes(file.file_size());
    std::ifstream(file.path(), std::ios::binary)
        .read(reinterpret_cast<char*>(bytes.data()), std::ssize(bytes));
    for (std::span<const u8> rest = bytes; !rest.empty();) {
      const std::span<const u8> unit = next_nal_unit(rest);
      const int type = unit[0] & 31;
      // Sets go to the store as they come, since a slice is parsed with the latest ones before it.
      if (type == kNalSps) store.add_sps(unit);
      if (type == kNalPps) store.add_pps(unit);
      if (type != kNalSlice && type != kNalIdrSlice) continue;
      RbspReader reader(unit.subspan(1));
      ReencodeSliceHeader header;
      ASSERT_EQ(reencode_parse_slice_header(reader, unit[0], store, header), SliceParseResult::kOk);
      // An ASSERT inside the helper leaves only the helper; this ends the test too, at the first
      // slice that differs.
      ASSERT_NO_FATAL_FAILURE(expect_same_header(reader, header));
    }
  }
}

}  // namespace
}  // namespace h264
