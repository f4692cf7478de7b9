// Parameter sets and slice headers with random values, read back by a reader that knows only the standard.
#include <gtest/gtest.h>

#include <random>

#include "referee/stream_reader.h"
#include "syntax/headers/parameter_sets.h"
#include "syntax/headers/slice_header.h"

namespace h264 {
namespace {

using Values = std::vector<i64>;

class Random {
 public:
  explicit Random(int seed) : engine_(seed) {}
  // Both ends are included: up_to(3) gives 0 to 3. The seed fixes all the values of a round, so a
  // failing seed can be repeated alone.
  i32 up_to(i32 limit) { return std::uniform_int_distribution<i32>(0, limit)(engine_); }
  i32 between(i32 low, i32 high) { return low + up_to(high - low); }
  i32 flag() { return up_to(1); }

 private:
  std::mt19937 engine_;
};

// scratch takes the raw payload of a unit and out the finished NAL unit. unit() parses out from
// its start and returns the first unit, so out must be reset before the next unit is written and
// looked at; with an empty out, at(0) throws.
struct Writers {
  BitWriter scratch, out;
  Writers() {
    scratch.allocate(1000, CExtAllacator());
    out.allocate(1000, CExtAllacator());
  }
  referee::NalUnit unit() {
    const referee::Bytes bytes(out.bytes(), out.bytes() + out.bytes_written());
    return referee::split_units(bytes).at(0);
  }
};

HrdParameters random_hrd(Random& r) {
  HrdParameters h{};
  // One time in four the list has its full 32 schedules, otherwise a single one.
  h.cpb_cnt_minus1 = r.up_to(3) == 0 ? 31 : 0;
  h.bit_rate_scale = r.up_to(15);
  h.cpb_size_scale = r.up_to(15);
  for (int i = 0; i <= h.cpb_cnt_minus1; ++i) {
    // From 1 up, because the stream holds these values less one.
    h.bit_rate_value[i] = r.between(1, 1 << 30);
    h.cpb_size_value[i] = r.between(1, 65536);
    h.cbr_flag[i] = r.flag();
  }
  h.initial_cpb_removal_delay_length_minus1 = r.up_to(31);
  h.cpb_removal_delay_length_minus1 = r.up_to(31);
  h.dpb_output_delay_length_minus1 = r.up_to(31);
  h.time_offset_length = r.up_to(31);
  return h;
}

VuiValues random_vui(Random& r) {
  VuiValues v{};
  // Values are filled in whether or not their present flag is set. A writer that ignores a flag
  // therefore puts out extra bits and shifts what follows.
  v.aspect_ratio_info_present_flag = r.flag();
  // 255 announces an explicit sample size; it is drawn half the time so that sar_width and
  // sar_height get tested.
  v.aspect_ratio_idc = r.flag() ? 255 : r.up_to(16);
  v.sar_width = r.up_to(65535), v.sar_height = r.up_to(65535);
  v.overscan_info_present_flag = r.flag(), v.overscan_appropriate_flag = r.flag();
  v.video_signal_type_present_flag = r.flag();
  v.video_format = r.up_to(5), v.video_full_range_flag = r.flag();
  v.colour_description_present_flag = r.flag();
  v.colour_primaries = r.up_to(255), v.transfer_characteristics = r.up_to(255);
  v.matrix_coefficients = r.up_to(255);
  v.timing_info_present_flag = r.flag();
  // num_units_in_tick stops at 2^30, since with frame_tick_flag it is written doubled and must fit
  // 32 bits. time_scale is one of the last 16 values below 2^32, so its top bit is set.
  v.num_units_in_tick = r.between(1, 1 << 30), v.time_scale = 0xfffffff0u + r.up_to(15);
  v.fixed_frame_rate_flag = r.flag(), v.frame_tick_flag = r.flag();
  v.nal_hrd_parameters_present_flag = r.flag(), v.vcl_hrd_parameters_present_flag = r.flag();
  v.nal_hrd = random_hrd(r), v.vcl_hrd = random_hrd(r);
  v.low_delay_hrd_flag = r.flag(), v.pic_struct_present_flag = r.flag();
  v.bitstream_restriction_flag = r.flag();
  v.motion_vectors_over_pic_boundaries_flag = r.flag();
  v.max_bytes_per_pic_denom = r.up_to(16), v.max_bits_per_mb_denom = r.up_to(16);
  v.log2_max_mv_length_horizontal = r.up_to(16), v.log2_max_mv_length_vertical = r.up_to(16);
  v.max_num_reorder_frames = r.up_to(16), v.max_dec_frame_buffering = r.up_to(16);
  return v;
}

ScalingLists random_scaling(Random& r) {
  ScalingLists s{};
  s.matrix_present_flag = r.flag();
  for (i32& flag : s.list_present_flag) flag = r.flag();
  for (i32& flag : s.use_default_flag) flag = r.flag();
  // No zeros: in a coded list a next value of zero means that the rest repeats the last value or,
  // at the very start, that the default list is used.
  for (auto& list : s.list_4x4)
    for (i16& value : list) value = static_cast<i16>(r.between(1, 255));
  for (auto& list : s.list_8x8)
    for (i16& value : list) value = static_cast<i16>(r.between(1, 255));
  return s;
}

SpsValues random_sps(Random& r) {
  static constexpr i32 kProfiles[] = {66, 77, 88, 100, 110, 122};
  SpsValues s{};
  s.profile_idc = kProfiles[r.up_to(5)];
  s.constraint_set0_flag = r.flag(), s.constraint_set1_flag = r.flag();
  s.constraint_set2_flag = r.flag(), s.constraint_set3_flag = r.flag();
  s.level_idc = r.up_to(255);
  s.seq_parameter_set_id = r.up_to(31);
  // Below profile 100 the element is not written and the reader assumes 4:2:0, which is 1, so
  // another value could not be read back.
  s.chroma_format_idc = s.profile_idc >= 100 ? r.up_to(2) : 1;
  // Luma and chroma get one depth, which lets the slice tests scale the weight offsets of both by
  // bit_depth_luma_minus8.
  s.bit_depth_luma_minus8 = s.bit_depth_chroma_minus8 = s.profile_idc >= 110 ? r.up_to(2) : 0;
  s.scaling = random_scaling(r);
  s.log2_max_frame_num_minus4 = r.up_to(12);
  // 0 or 2; type 1, which has further elements of its own, is not drawn.
  s.pic_order_cnt_type = 2 * r.flag();
  s.log2_max_pic_order_cnt_lsb_minus4 = r.up_to(12);
  s.max_num_ref_frames = r.up_to(16), s.gaps_in_frame_num_value_allowed_flag = r.flag();
  s.pic_width_in_mbs_minus1 = r.up_to(1023), s.pic_height_in_map_units_minus1 = r.up_to(1023);
  s.frame_mbs_only_flag = r.flag();
  s.mb_adaptive_frame_field_flag = r.flag();
  // Fixed, because the standard demands 1 as soon as frame_mbs_only_flag is 0.
  s.direct_8x8_inference_flag = 1;
  s.frame_cropping_flag = r.flag();
  s.frame_crop_left_offset = r.up_to(7), s.frame_crop_right_offset = r.up_to(7);
  s.frame_crop_top_offset = r.up_to(7), s.frame_crop_bottom_offset = r.up_to(7);
  s.vui_parameters_present_flag = r.flag();
  s.vui = random_vui(r);
  return s;
}

PpsRecord random_pps(Random& r) {
  PpsRecord p{};
  // seq_parameter_set_id is drawn on its own and need not match the SPS of the same seed; writer
  // and reader are handed their SPS directly and do not look it up by number.
  p.pic_parameter_set_id = r.up_to(255), p.seq_parameter_set_id = r.up_to(31);
  p.entropy_coding_mode_flag = r.flag(), p.bottom_field_pic_order_in_frame_present_flag = r.flag();
  p.num_ref_idx_l0_default_active_minus1 = r.up_to(15);
  p.num_ref_idx_l1_default_active_minus1 = r.up_to(15);
  p.weighted_pred_flag = r.flag(), p.weighted_bipred_idc = r.up_to(2);
  p.pic_init_qp_minus26 = r.between(-26, 25), p.pic_init_qs_minus26 = r.between(-26, 25);
  p.chroma_qp_index_offset = r.between(-12, 12), p.second_chroma_qp_index_offset = r.between(-12, 12);
  p.deblocking_filter_control_present_flag = r.flag(), p.constrained_intra_pred_flag = r.flag();
  p.transform_8x8_mode_flag = r.flag();
  p.scaling = random_scaling(r);
  return p;
}

// What was asked for and what the stream says, as lists in the same order. Elements that the syntax leaves
// out are left out of both.
Values asked(const HrdParameters& h) {
  // The count is turned into a plain number here and in said(), so both lists hold the same thing:
  // a cpb_cnt_minus1 of 31 is compared as 32.
  Values v = {h.cpb_cnt_minus1 + 1, h.bit_rate_scale, h.cpb_size_scale};
  for (int i = 0; i <= h.cpb_cnt_minus1; ++i)
    v.insert(v.end(), {h.bit_rate_value[i], h.cpb_size_value[i], h.cbr_flag[i]});
  v.insert(v.end(), {h.initial_cpb_removal_delay_length_minus1, h.cpb_removal_delay_length_minus1,
                     h.dpb_output_delay_length_minus1, h.time_offset_length});
  return v;
}
Values said(const referee::Hrd& h) {
  Values v = {i64(h.schedules.size()), h.bit_rate_scale, h.cpb_size_scale};
  for (const auto& s : h.schedules)
    v.insert(v.end(), {s.bit_rate_value_minus1 + 1, s.cpb_size_value_minus1 + 1, s.cbr_flag});
  v.insert(v.end(), {h.initial_cpb_removal_delay_length_minus1, h.cpb_removal_delay_length_minus1,
                     h.dpb_output_delay_length_minus1, h.time_offset_length});
  return v;
}

void expect_vui(const VuiValues& a, const referee::Vui& v) {
  // Both lists are built before the call, also when the element was left out; written then decides
  // whether they are compared.
  const auto expect = [](const char* what, bool written, Values asked, Values said) {
    if (!written) return;
    EXPECT_EQ(asked, said) << what;
  };
  EXPECT_EQ(a.aspect_ratio_info_present_flag, v.aspect_ratio_info_present_flag);
  expect("aspect ratio", a.aspect_ratio_info_present_flag, {a.aspect_ratio_idc}, {v.aspect_ratio_idc});
  expect("sample size", a.aspect_ratio_info_present_flag && a.aspect_ratio_idc == 255,
         {a.sar_width, a.sar_height}, {v.sar_width, v.sar_height});
  EXPECT_EQ(a.overscan_info_present_flag, v.overscan_info_present_flag);
  expect("overscan", a.overscan_info_present_flag, {a.overscan_appropriate_flag},
         {v.overscan_appropriate_flag});
  EXPECT_EQ(a.video_signal_type_present_flag, v.video_signal_type_present_flag);
  expect("signal type", a.video_signal_type_present_flag,
         {a.video_format, a.video_full_range_flag, a.colour_description_present_flag},
         {v.video_format, v.video_full_range_flag, v.colour_description_present_flag});
  expect("colours", a.video_signal_type_present_flag && a.colour_description_present_flag,
         {a.colour_primaries, a.transfer_characteristics, a.matrix_coefficients},
         {v.colour_primaries, v.transfer_characteristics, v.matrix_coefficients});
  EXPECT_EQ(a.timing_info_present_flag, v.timing_info_present_flag);
  // With frame_tick_flag a tick is a whole frame, so 1001 units are expected as 2002 in the
  // stream.
  expect("timing", a.timing_info_present_flag,
         {i64{a.num_units_in_tick} * (1 + a.frame_tick_flag), a.time_scale, a.fixed_frame_rate_flag},
         {v.num_units_in_tick, v.time_scale, v.fixed_frame_rate_flag});
  EXPECT_EQ(a.nal_hrd_parameters_present_flag, v.nal_hrd_parameters_present_flag);
  EXPECT_EQ(a.vcl_hrd_parameters_present_flag, v.vcl_hrd_parameters_present_flag);
  expect("NAL HRD", a.nal_hrd_parameters_present_flag, asked(a.nal_hrd), said(v.nal_hrd));
  expect("VCL HRD", a.vcl_hrd_parameters_present_flag, asked(a.vcl_hrd), said(v.vcl_hrd));
  // One flag serves both HRD sets and is present if either is; v.hrd() gives none when neither was
  // read.
  expect("low delay", v.hrd(), {a.low_delay_hrd_flag}, {v.low_delay_hrd_flag});
  EXPECT_EQ(a.pic_struct_present_flag, v.pic_struct_present_flag);
  EXPECT_EQ(a.bitstream_restriction_flag, v.bitstream_restriction_flag);
  expect("restriction", a.bitstream_restriction_flag,
         {a.motion_vectors_over_pic_boundaries_flag, a.max_bytes_per_pic_denom, a.max_bits_per_mb_denom,
          a.log2_max_mv_length_horizontal, a.log2_max_mv_length_vertical, a.max_num_reorder_frames,
          a.max_dec_frame_buffering},
         {v.motion_vectors_over_pic_boundaries_flag, v.max_bytes_per_pic_denom, v.max_bits_per_mb_denom,
          v.log2_max_mv_length_horizontal, v.log2_max_mv_length_vertical, v.max_num_reorder_frames,
          v.max_dec_frame_buffering});
}

void expect_scaling(const ScalingLists& asked, size_t count, const std::vector<referee::ScalingList>& said) {
  // On a wrong count the assertion leaves this helper before the loop could go past the lists that
  // were asked for; the test that called it goes on.
  ASSERT_EQ(said.size(), asked.matrix_present_flag ? count : 0);
  for (size_t i = 0; i < said.size(); ++i) {
    EXPECT_EQ(said[i].present, bool(asked.list_present_flag[i]));
    if (!said[i].present) continue;
    EXPECT_EQ(said[i].use_default, bool(asked.use_default_flag[i]));
    if (said[i].use_default) continue;
    // Lists 0 to 5 are 4x4 with 16 values, those from 6 on 8x8 with 64: index 7 is list_8x8[1].
    const i16* list = i < 6 ? asked.list_4x4[i] : asked.list_8x8[i - 6];
    EXPECT_EQ(said[i].values, std::vector<int>(list, list + (i < 6 ? 16 : 64))) << "list " << i;
  }
}

TEST(ParameterSets, SequencesReadBackAsAsked) {
  for (int seed = 0; seed < 300; ++seed) {
    SCOPED_TRACE(seed);
    Random r(seed);
    const SpsValues a = random_sps(r);
    Writers w;
    write_sps_nal(w.scratch, w.out, a, 1);
    const referee::Sps s = referee::read_sps(w.unit().rbsp);
    // Elements that hang on these two are expected as 0 or not compared when absent: the lsb
    // length unless the order count type is 0, the scaling lists below profile 100.
    const bool high = a.profile_idc >= 100, ordered = a.pic_order_cnt_type == 0;
    // The four constraint flags come back as the upper half of one byte, flag 0 in bit 7: flags 0
    // and 3 alone give 0x80 + 0x10 = 0x90. mb_adaptive_frame_field_flag is not written for
    // frame-only streams and counts as 0.
    EXPECT_EQ((Values{a.profile_idc,
                      a.constraint_set0_flag << 7 | a.constraint_set1_flag << 6 |
                          a.constraint_set2_flag << 5 | a.constraint_set3_flag << 4,
                      a.level_idc,
                      a.seq_parameter_set_id,
                      high,
                      a.chroma_format_idc,
                      a.bit_depth_luma_minus8,
                      a.bit_depth_chroma_minus8,
                      a.log2_max_frame_num_minus4,
                      a.pic_order_cnt_type,
                      ordered ? a.log2_max_pic_order_cnt_lsb_minus4 : 0,
                      a.max_num_ref_frames,
                      a.gaps_in_frame_num_value_allowed_flag,
                      a.pic_width_in_mbs_minus1,
                      a.pic_height_in_map_units_minus1,
                      a.frame_mbs_only_flag,
                      a.frame_mbs_only_flag ? 0 : a.mb_adaptive_frame_field_flag,
                      a.direct_8x8_inference_flag,
                      a.frame_cropping_flag,
                      a.vui_parameters_present_flag}),
              (Values{s.profile_idc,
                      s.constraint_flags,
                      s.level_idc,
                      s.seq_parameter_set_id,
                      s.high_profile_syntax,
                      s.chroma_format_idc,
                      s.bit_depth_luma_minus8,
                      s.bit_depth_chroma_minus8,
                      s.log2_max_frame_num_minus4,
                      s.pic_order_cnt_type,
                      s.log2_max_pic_order_cnt_lsb_minus4,
                      s.max_num_ref_frames,
                      s.gaps_in_frame_num_value_allowed_flag,
                      s.pic_width_in_mbs_minus1,
                      s.pic_height_in_map_units_minus1,
                      s.frame_mbs_only_flag,
                      s.mb_adaptive_frame_field_flag,
                      s.direct_8x8_inference_flag,
                      s.frame_cropping_flag,
                      s.vui_parameters_present_flag}));
    if (a.frame_cropping_flag) {
      EXPECT_EQ((Values{a.frame_crop_left_offset, a.frame_crop_right_offset, a.frame_crop_top_offset,
                        a.frame_crop_bottom_offset}),
                (Values{s.crop_left, s.crop_right, s.crop_top, s.crop_bottom}));
    }
    if (high) expect_scaling(a.scaling, 8, s.scaling);
    if (a.vui_parameters_present_flag) expect_vui(a.vui, s.vui);
  }
}

TEST(ParameterSets, PicturesReadBackAsAsked) {
  for (int seed = 0; seed < 300; ++seed) {
    SCOPED_TRACE(seed);
    Random r(seed);
    SpsValues sequence = random_sps(r);
    const PpsRecord a = random_pps(r);
    Writers w;
    // The writer takes the SPS along because the tail of a PPS is written for high profiles only.
    // The reader below gets an empty SPS and must find out from the data whether a tail is there.
    write_pps_nal(w.scratch, w.out, sequence, a, 1);
    const referee::Pps p = referee::read_pps(w.unit().rbsp, referee::Sps());
    const bool high = sequence.profile_idc >= 100;
    // Without the tail, the 8x8 transform counts as off and the second chroma offset as equal to
    // the first.
    EXPECT_EQ((Values{a.pic_parameter_set_id, a.seq_parameter_set_id, a.entropy_coding_mode_flag,
                      a.bottom_field_pic_order_in_frame_present_flag, a.num_ref_idx_l0_default_active_minus1,
                      a.num_ref_idx_l1_default_active_minus1, a.weighted_pred_flag, a.weighted_bipred_idc,
                      a.pic_init_qp_minus26, a.pic_init_qs_minus26, a.chroma_qp_index_offset,
                      a.deblocking_filter_control_present_flag, a.constrained_intra_pred_flag, high,
                      high ? a.transform_8x8_mode_flag : 0,
                      high ? a.second_chroma_qp_index_offset : a.chroma_qp_index_offset}),
              (Values{p.pic_parameter_set_id, p.seq_parameter_set_id, p.entropy_coding_mode_flag,
                      p.bottom_field_pic_order_in_frame_present_flag, p.num_ref_idx_default_active_minus1[0],
                      p.num_ref_idx_default_active_minus1[1], p.weighted_pred_flag, p.weighted_bipred_idc,
                      p.pic_init_qp_minus26, p.pic_init_qs_minus26, p.chroma_qp_index_offset,
                      p.deblocking_filter_control_present_flag, p.constrained_intra_pred_flag,
                      p.high_profile_syntax, p.transform_8x8_mode_flag, p.second_chroma_qp_index_offset}));
    // Six 4x4 lists, and the two 8x8 lists only when the 8x8 transform is on: 6 or 8.
    if (high) expect_scaling(a.scaling, 6 + 2 * a.transform_8x8_mode_flag, p.scaling);
  }
}

TEST(ParameterSets, AlphaExtension) {
  Writers w;
  // An aux_format_idc of -1 must write nothing, not even a start code. As out is still empty,
  // unit() returns what the second call writes.
  write_sps_extension_nal(w.scratch, w.out, {0, -1, 0, 0, 0, 0, 0}, 1);
  EXPECT_EQ(w.out.bytes_written(), 0u);
  write_sps_extension_nal(w.scratch, w.out, {3, 1, 2, 1, 1023, 5, 0}, 1);
  const referee::SpsExtension e = referee::read_sps_extension(w.unit().rbsp);
  EXPECT_EQ((Values{e.seq_parameter_set_id, e.aux_format_idc, e.bit_depth_aux_minus8, e.alpha_incr_flag,
                    e.alpha_opaque_value, e.alpha_transparent_value}),
            (Values{3, 1, 2, 1, 1023, 5}));
}

// ---- Slice headers -----------------------------------------------------------------------------------

struct SliceCase {
  // h needs pointers to sps and pps, but random_slice leaves them unset: it returns the case by
  // value, and the test sets them once the case has its final place.
  SpsValues sps;
  PpsRecord pps;
  SliceHeaderValues h;
  NalUnitHeader nal;
};

void fill_references(Random& r, SliceCase& c) {
  SliceHeaderValues& h = c.h;
  // Sends the reference counts in the slice header, where the PPS defaults would otherwise hold.
  // Both lists are filled for every slice type; expect_references looks only at those the type
  // uses.
  h.num_ref_idx_active_override_flag = 1;
  for (int list = 0; list < 2; ++list) {
    const int active = h.num_ref_idx_active_minus1[list] = r.up_to(15);
    SliceHeaderValues::Modification& m = h.modification[list];
    m.flag = r.flag();
    // At most one command for each active reference, then 3 as the end mark. With 16 references
    // and as many commands the mark is at index 16.
    const int commands = r.up_to(active + 1);
    for (int i = 0; i < commands; ++i) m.idc[i] = r.flag(), m.value[i] = r.up_to(1000);
    m.idc[commands] = 3;
    for (int i = 0; i <= active; ++i) {
      h.luma_weight_flag[list][i] = static_cast<u8>(r.flag());
      h.chroma_weight_flag[list][i] = static_cast<u8>(r.flag());
      // The header keeps offsets in samples of the real depth and the stream in 8-bit steps: -3 at
      // 10 bits is held as -12 here and compared as -12 >> 2 = -3.
      const auto offset = [&] { return r.between(-128, 127) << c.sps.bit_depth_luma_minus8; };
      h.weights.luma_weight[list][i] = r.between(-128, 127), h.weights.luma_offset[list][i] = offset();
      for (int k = 0; k < 2; ++k)
        h.weights.chroma_weight[list][k][i] = r.between(-128, 127),
        h.weights.chroma_offset[list][k][i] = offset();
    }
  }
}

SliceCase random_slice(Random& r) {
  // Braces evaluate from left to right, so the SPS is drawn ahead of the PPS and a seed keeps its
  // meaning. The empty ones zero the rest, which the marking list relies on for its end.
  SliceCase c{random_sps(r), random_pps(r), {}, {}};
  SliceHeaderValues& h = c.h;
  h.slice_type = r.up_to(2);
  const bool idr = h.slice_type == kSliceI && r.flag();
  c.nal = {idr ? 3 : r.up_to(1), idr ? kNalIdrSlice : kNalSlice, 1};
  c.sps.field_pictures = !c.sps.frame_mbs_only_flag && r.flag();
  h.first_mb_in_slice = r.up_to(100000);
  // Below the limit the SPS sets: with log2_max_frame_num_minus4 at 2 that is 16 << 2 = 64, so 63
  // at most.
  h.frame_num = r.up_to((16 << c.sps.log2_max_frame_num_minus4) - 1);
  h.field_pic_flag = c.sps.field_pictures, h.bottom_field_flag = h.field_pic_flag && r.flag();
  h.idr_pic_id = r.up_to(65535);
  h.pic_order_cnt_lsb = r.up_to((16 << c.sps.log2_max_pic_order_cnt_lsb_minus4) - 1);
  h.delta_pic_order_cnt_bottom = r.between(-5, 5);
  h.direct_spatial_mv_pred_flag = r.flag();
  h.luma_log2_weight_denom = r.up_to(7), h.chroma_log2_weight_denom = r.up_to(7);
  fill_references(r, c);
  h.no_output_of_prior_pics_flag = r.flag(), h.long_term_reference_flag = r.flag();
  h.adaptive_ref_pic_marking_mode_flag = r.flag();
  // Zero to four commands; the zeroed entry behind the last one ends the list. Only operation 1 is
  // drawn, which carries one value.
  for (int i = r.up_to(4); i > 0; --i) h.marking[i - 1] = {1, r.up_to(1000)};
  h.slice_qp_delta = r.between(-26, 25);
  h.disable_deblocking_filter_idc = r.up_to(2);
  h.slice_alpha_c0_offset_div2 = r.between(-6, 6), h.slice_beta_offset_div2 = r.between(-6, 6);
  return c;
}

void expect_references(const SliceCase& c, const referee::SliceHeader& s) {
  const SliceHeaderValues& h = c.h;
  const int lists = h.slice_type == kSliceI ? 0 : h.slice_type == kSliceB ? 2 : 1;
  const bool weighted = lists == 2 ? c.pps.weighted_bipred_idc == 1 : lists == 1 && c.pps.weighted_pred_flag;
  ASSERT_EQ(s.has_weight_table, weighted);
  const bool chroma = c.sps.chroma_format_idc != 0;
  for (int list = 0; list < lists; ++list) {
    SCOPED_TRACE(testing::Message() << "list " << list);
    ASSERT_EQ(s.num_ref_idx_active[list], h.num_ref_idx_active_minus1[list] + 1);
    const SliceHeaderValues::Modification& m = h.modification[list];
    Values commands, read;
    // Stops at the end mark or, if each reference had its command, at the count.
    for (int i = 0; m.flag && i < s.num_ref_idx_active[list] && m.idc[i] != 3; ++i)
      commands.insert(commands.end(), {m.idc[i], m.value[i]});
    for (const auto& command : s.modifications[list]) read.insert(read.end(), {command.idc, command.value});
    EXPECT_EQ(read, commands);
    for (int i = 0; weighted && i < s.num_ref_idx_active[list]; ++i) {
      const auto& w = s.weights[list][i];
      const WeightTables& t = h.weights;
      const int scale = c.sps.bit_depth_luma_minus8;
      EXPECT_EQ(w[0].flag, h.luma_weight_flag[list][i]);
      // Monochrome has no chroma flags in the table, so the reader is expected to show 0.
      EXPECT_EQ(w[1].flag, chroma ? h.chroma_weight_flag[list][i] : 0);
      if (w[0].flag) {
        EXPECT_EQ((Values{w[0].weight, w[0].offset}),
                  (Values{t.luma_weight[list][i], t.luma_offset[list][i] >> scale}));
      }
      // w[0] is luma, so chroma plane k sits at k + 1; one flag covers both planes.
      for (int k = 0; w[1].flag && k < 2; ++k)
        EXPECT_EQ((Values{w[k + 1].weight, w[k + 1].offset}),
                  (Values{t.chroma_weight[list][k][i], t.chroma_offset[list][k][i] >> scale}));
    }
  }
}

TEST(SliceHeader, ReadsBackAsAsked) {
  for (int seed = 0; seed < 2000; ++seed) {
    SCOPED_TRACE(seed);
    Random r(seed);
    SliceCase c = random_slice(r);
    c.h.sps = &c.sps, c.h.pps = &c.pps;
    c.sps.vui_parameters_present_flag = 0;
    Writers w;
    write_sps_nal(w.scratch, w.out, c.sps, 1);
    const auto sps = std::make_shared<referee::Sps>(referee::read_sps(w.unit().rbsp));
    // Without the reset unit() would return the SPS again.
    w.out.reset();
    write_pps_nal(w.scratch, w.out, c.sps, c.pps, 1);
    const auto pps = std::make_shared<referee::Pps>(referee::read_pps(w.unit().rbsp, *sps));
    w.out.reset();

    const SliceHeaderValues& h = c.h;
    write_slice_header(w.scratch, h, c.nal);
    // Taken ahead of the trailing bits, so that it marks where slice data would begin. The
    // reader's data_bit must land on the same bit, which also catches an element written with a
    // wrong length or one too many.
    const u64 header_bits = w.scratch.bits_written();
    write_rbsp_trailing_bits(w.scratch);
    write_nal_unit(w.scratch, w.out, c.nal);
    const referee::SliceHeader s = referee::read_slice_header(w.unit(), sps, pps);

    EXPECT_EQ(s.data_bit, header_bits);
    const bool idr = c.nal.nal_unit_type == kNalIdrSlice, ordered = c.sps.pic_order_cnt_type == 0;
    // The bottom field's own order count difference exists for frames only. Likewise, the two
    // filter offsets below are left out when the filter is switched off by a
    // disable_deblocking_filter_idc of 1.
    const bool delta = ordered && c.pps.bottom_field_pic_order_in_frame_present_flag && !h.field_pic_flag;
    const bool filter = c.pps.deblocking_filter_control_present_flag;
    const bool offsets = filter && h.disable_deblocking_filter_idc != 1;
    // slice_type is written plus 5, the form that says that all slices of the picture are of one
    // type: 0 is read back as 5.
    EXPECT_EQ((Values{h.first_mb_in_slice, h.slice_type + 5, h.frame_num, h.field_pic_flag,
                      h.bottom_field_flag, idr ? h.idr_pic_id : 0, ordered ? h.pic_order_cnt_lsb : 0,
                      delta ? h.delta_pic_order_cnt_bottom : 0,
                      h.slice_type == kSliceB ? h.direct_spatial_mv_pred_flag : 0, h.slice_qp_delta,
                      idr ? h.no_output_of_prior_pics_flag : 0, idr ? h.long_term_reference_flag : 0,
                      filter ? h.disable_deblocking_filter_idc : 0,
                      offsets ? h.slice_alpha_c0_offset_div2 : 0, offsets ? h.slice_beta_offset_div2 : 0}),
              (Values{s.first_mb_in_slice, s.slice_type, s.frame_num, s.field_pic_flag, s.bottom_field_flag,
                      s.idr_pic_id, s.pic_order_cnt_lsb, s.delta_pic_order_cnt_bottom,
                      s.direct_spatial_mv_pred_flag, s.slice_qp_delta, s.no_output_of_prior_pics_flag,
                      s.long_term_reference_flag, s.disable_deblocking_filter_idc,
                      s.slice_alpha_c0_offset_div2, s.slice_beta_offset_div2}));
    Values commands, read;
    // Marking commands are in the header only for a reference picture that is not IDR and asks for
    // adaptive marking; otherwise both lists must be empty. Operation 0 ends the list.
    if (c.nal.nal_ref_idc && !idr && h.adaptive_ref_pic_marking_mode_flag)
      for (const MarkingCommand* m = h.marking; m->operation; ++m)
        commands.push_back(m->difference_of_pic_nums_minus1);
    for (const auto& m : s.marking) read.push_back(m.value[0]);
    EXPECT_EQ(read, commands);
    expect_references(c, s);
  }
}

}  // namespace
}  // namespace h264
