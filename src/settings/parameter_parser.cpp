/*
 * Reads parameter sets from a bit reader, field by field in the order of the syntax, so no read
 * can be moved or left out without shifting all that follow. Damage is judged by r.ok() at the end
 * rather than after each read. Values that can be read but make no sense are replaced and noted in
 * `irregular`, which doesn't make the sequence set invalid. A picture set needs its sequence set
 * parsed first, because the profile, the chroma format and the fallback scaling lists come from
 * there.
 */
#include "settings/parameter_parser.h"

#include <algorithm>
#include <bit>

#include "settings/derive.h"
#include "transform/quant_tables.h"

namespace h264 {
namespace {

constexpr i32 kMaxMbs = 1024;  // on a side: 16384 samples

// Clause 7.3.2.1.1.1. Returns whether the list says "default list".
template <size_t Count>
bool parse_scaling_list(RbspReader& r, const u8 (&scan)[Count], i16* list) {
  i32 last = 8, next = 8;
  for (size_t i = 0; i < Count; ++i) {
    // Each weight is coded as a difference from the last one, modulo 256: from 8, a difference of
    // 8 gives 16. Adding 256 keeps the sum positive before the remainder. Once a weight comes out
    // as 0, no more differences are read and the last weight fills the rest.
    if (next != 0) next = (last + r.se(-128, 127) + 256) % 256;
    // A first difference of -8 gives 0 at once. Nothing has been written to the list then, so the
    // caller has to keep the returned flag.
    if (i == 0 && next == 0) return true;
    last = next ? next : last;
    list[scan[i]] = static_cast<i16>(last);
  }
  return false;
}

void parse_scaling_lists(RbspReader& r, int count, ScalingLists& lists) {
  lists.matrix_present_flag = r.flag();
  if (!lists.matrix_present_flag) return;
  for (int i = 0; i < count; ++i) {
    const bool present = r.flag();
    // The weights are dropped, but their bits must still be read to reach the next field.
    if (i >= kScalingLists) {  // Cb and Cr of 4:4:4, which nobody here codes
      i16 dropped[64];
      if (present) parse_scaling_list(r, Scan8x8[0], dropped);
      continue;
    }
    lists.list_present_flag[i] = present;
    if (!present) continue;
    // The first six lists are 4x4; the 8x8 lists follow and count from 0 again.
    lists.use_default_flag[i] = i < 6 ? parse_scaling_list(r, Scan4x4[0], lists.list_4x4[i])
                                      : parse_scaling_list(r, Scan8x8[0], lists.list_8x8[i - 6]);
  }
}

void parse_hrd(RbspReader& r, HrdParameters& hrd) {
  // The limit also bounds the loop below, which fills one entry of each array per schedule.
  hrd.cpb_cnt_minus1 = r.ue(HrdParameters::kMaxSchedules - 1);
  hrd.bit_rate_scale = r.bits(4);
  hrd.cpb_size_scale = r.bits(4);
  for (i32 i = 0; i <= hrd.cpb_cnt_minus1; ++i) {
    // Coded as the value minus 1; the limit leaves room for adding it back without overflow.
    hrd.bit_rate_value[i] = r.ue(INT32_MAX - 1) + 1;
    hrd.cpb_size_value[i] = r.ue(INT32_MAX - 1) + 1;
    hrd.cbr_flag[i] = r.flag();
  }
  hrd.initial_cpb_removal_delay_length_minus1 = r.bits(5);
  hrd.cpb_removal_delay_length_minus1 = r.bits(5);
  hrd.dpb_output_delay_length_minus1 = r.bits(5);
  hrd.time_offset_length = r.bits(5);
}

void parse_vui(RbspReader& r, SpsValues& sps) {
  VuiValues& vui = sps.vui;
  vui.aspect_ratio_info_present_flag = r.flag();
  if (vui.aspect_ratio_info_present_flag) {
    vui.aspect_ratio_idc = r.bits(8);
    // 255 means that the sample aspect ratio follows as two explicit numbers instead of a table
    // entry.
    if (vui.aspect_ratio_idc == 255) {
      vui.sar_width = r.bits(16);
      vui.sar_height = r.bits(16);
    }
  }
  vui.overscan_info_present_flag = r.flag();
  if (vui.overscan_info_present_flag) vui.overscan_appropriate_flag = r.flag();
  vui.video_signal_type_present_flag = r.flag();
  if (vui.video_signal_type_present_flag) {
    vui.video_format = r.bits(3);
    vui.video_full_range_flag = r.flag();
    vui.colour_description_present_flag = r.flag();
    if (vui.colour_description_present_flag) {
      vui.colour_primaries = r.bits(8);
      vui.transfer_characteristics = r.bits(8);
      vui.matrix_coefficients = r.bits(8);
    }
  }
  vui.chroma_loc_info_present_flag = r.flag();
  if (vui.chroma_loc_info_present_flag) {
    vui.chroma_sample_loc_type_top_field = r.ue(5);
    vui.chroma_sample_loc_type_bottom_field = r.ue(5);
  }
  // Without timing in the stream, the values from set_vui_defaults stay in force.
  vui.timing_info_present_flag = r.flag();
  if (vui.timing_info_present_flag) {
    const u32 ticks = r.bits(32);
    vui.time_scale = r.bits(32);
    vui.fixed_frame_rate_flag = r.flag();
    // The tick is unsigned in the stream but stored signed. Zero becomes 1 and anything above
    // INT32_MAX becomes INT32_MAX, so dividing by it stays possible; a zero time scale is kept and
    // only marked.
    sps.irregular |= ticks == 0 || ticks > INT32_MAX || vui.time_scale == 0;
    vui.num_units_in_tick = static_cast<i32>(std::clamp<u32>(ticks, 1, INT32_MAX));
  }
  vui.nal_hrd_parameters_present_flag = r.flag();
  if (vui.nal_hrd_parameters_present_flag) parse_hrd(r, vui.nal_hrd);
  vui.vcl_hrd_parameters_present_flag = r.flag();
  if (vui.vcl_hrd_parameters_present_flag) parse_hrd(r, vui.vcl_hrd);
  // One flag serves both sets of HRD parameters, and it is coded only if at least one is there.
  if (vui.nal_hrd_parameters_present_flag || vui.vcl_hrd_parameters_present_flag)
    vui.low_delay_hrd_flag = r.flag();
  vui.pic_struct_present_flag = r.flag();
  vui.bitstream_restriction_flag = r.flag();
  if (vui.bitstream_restriction_flag) {
    vui.motion_vectors_over_pic_boundaries_flag = r.flag();
    vui.max_bytes_per_pic_denom = r.ue(16);
    vui.max_bits_per_mb_denom = r.ue(16);
    vui.log2_max_mv_length_horizontal = r.ue(16);
    vui.log2_max_mv_length_vertical = r.ue(16);
    vui.max_num_reorder_frames = r.ue(16);
    vui.max_dec_frame_buffering = r.ue(16);
  }
}

void parse_picture_order(RbspReader& r, SpsValues& sps) {
  sps.log2_max_frame_num_minus4 = r.ue(12);
  // Type 2 has no further fields: its output order follows from the decoding order.
  sps.pic_order_cnt_type = r.ue(2);
  if (sps.pic_order_cnt_type == 0) {
    sps.log2_max_pic_order_cnt_lsb_minus4 = r.ue(12);
  } else if (sps.pic_order_cnt_type == 1) {
    auto offset = [&] { return r.se(-INT32_MAX, INT32_MAX); };
    sps.delta_pic_order_always_zero_flag = r.flag();
    sps.offset_for_non_ref_pic = offset();
    sps.offset_for_top_to_bottom_field = offset();
    sps.num_ref_frames_in_pic_order_cnt_cycle = r.ue(std::ssize(sps.offset_for_ref_frame));
    // Calls the reader once per entry, in order; the count was limited to the array's size above.
    std::generate_n(sps.offset_for_ref_frame, sps.num_ref_frames_in_pic_order_cnt_cycle, offset);
  }
}

i32 chroma_step_x(const SpsValues& sps) {
  return sps.chroma_format_idc == 1 || sps.chroma_format_idc == 2 ? 2 : 1;
}
// Vertical crop units double for 4:2:0 and again when fields are allowed. With both, a unit is 4
// lines, so 1088 coded lines become 1080 with a bottom offset of 2.
i32 chroma_step_y(const SpsValues& sps) {
  return (sps.chroma_format_idc == 1 ? 2 : 1) * (2 - sps.frame_mbs_only_flag);
}

// An offset beyond the picture crops nothing.
void parse_crop(RbspReader& r, SpsValues& sps) {
  auto offset = [&](i32 step, i32 mbs) {
    const i32 value = r.ue(INT32_MAX);
    // The product is taken in 64 bits, since an offset may be as large as INT32_MAX.
    if (i64{value} * step < 16 * mbs) return value;
    sps.irregular = 1;
    return 0;
  };
  sps.frame_crop_left_offset = offset(chroma_step_x(sps), pic_width_in_mbs(sps));
  sps.frame_crop_right_offset = offset(chroma_step_x(sps), pic_width_in_mbs(sps));
  sps.frame_crop_top_offset = offset(chroma_step_y(sps), frame_height_in_mbs(sps));
  sps.frame_crop_bottom_offset = offset(chroma_step_y(sps), frame_height_in_mbs(sps));
  // Each offset can pass alone while the pair leaves nothing: 400 samples from either side of a
  // width of 640.
  const CroppedSize size = cropped_size(sps);
  sps.irregular |= size.width == 0 || size.height == 0;
}

void set_vui_defaults(SpsValues& sps) {
  constexpr i32 kHeightsOf50Hz[] = {18, 36, 72, 96, 144};
  constexpr i32 kUnspecifiedMatrix = 2;
  const bool is_50hz = std::ranges::count(kHeightsOf50Hz, frame_height_in_mbs(sps));
  // A frame lasts two ticks: 50 / 1 means 25 frames a second, 60000 / 1001 means 29.97. A height
  // of 576 is 36 macroblocks and gets the first, 480 is 30 and gets the second.
  sps.vui.num_units_in_tick = is_50hz ? 1 : 1001;
  sps.vui.time_scale = is_50hz ? 50 : 60000;
  sps.vui.matrix_coefficients = kUnspecifiedMatrix;
}

// Nobody here codes slice groups: only what the slice headers depend on is kept.
void parse_slice_groups(RbspReader& r, PpsRecord& pps) {
  enum { kInterleaved = 0, kForeground = 2, kExplicit = 6 };
  constexpr i32 kLastMapUnit = kMaxMbs * kMaxMbs - 1;
  const i32 groups = pps.num_slice_groups_minus1 + 1;
  pps.slice_group_map_type = r.ue(kExplicit);
  if (pps.slice_group_map_type == kInterleaved) {
    for (i32 i = 0; i < groups; ++i) r.ue(kLastMapUnit);
  } else if (pps.slice_group_map_type == kForeground) {
    // Two corners for each group but the last, which takes what is left over.
    for (i32 i = 0; i < 2 * (groups - 1); ++i) r.ue(kLastMapUnit);
  } else if (has_changing_slice_groups(pps)) {
    r.flag();
    pps.slice_group_change_rate_minus1 = r.ue(kLastMapUnit);
  } else if (pps.slice_group_map_type == kExplicit) {
    // One group number per map unit, in just enough bits for the highest: 2 bits for three groups,
    // 3 for eight. There are at least two groups here, so the width is never 0.
    r.skip((r.ue(kLastMapUnit) + 1u) * std::bit_width(static_cast<u32>(groups - 1)));
  }
}

}  // namespace

CroppedSize cropped_size(const SpsValues& sps) {
  const i64 crop_x =
      i64{chroma_step_x(sps)} * (i64{sps.frame_crop_left_offset} + sps.frame_crop_right_offset);
  const i64 crop_y =
      i64{chroma_step_y(sps)} * (i64{sps.frame_crop_top_offset} + sps.frame_crop_bottom_offset);
  const i64 width = 16 * pic_width_in_mbs(sps) - crop_x;
  const i64 height = 16 * frame_height_in_mbs(sps) - crop_y;
  return {static_cast<i32>(std::max<i64>(width, 0)), static_cast<i32>(std::max<i64>(height, 0))};
}

bool parse_sps(RbspReader& r, SpsValues& sps) {
  sps = {};
  sps.profile_idc = r.bits(8);
  sps.constraint_set0_flag = r.flag();
  sps.constraint_set1_flag = r.flag();
  sps.constraint_set2_flag = r.flag();
  sps.constraint_set3_flag = r.flag();
  sps.constraint_set4_flag = r.flag();
  sps.constraint_set5_flag = r.flag();
  r.skip(2);
  sps.level_idc = r.bits(8);
  sps.seq_parameter_set_id = r.ue(31);
  // Profiles without the fields below are 4:2:0; the crop units depend on this value too.
  sps.chroma_format_idc = 1;
  if (has_high_profile_syntax(sps)) {
    sps.chroma_format_idc = r.ue(3);
    if (sps.chroma_format_idc == 3) sps.separate_colour_plane_flag = r.flag();
    sps.bit_depth_luma_minus8 = r.ue(6);
    sps.bit_depth_chroma_minus8 = r.ue(6);
    sps.qpprime_y_zero_transform_bypass_flag = r.flag();
    parse_scaling_lists(r, sps.chroma_format_idc == 3 ? 12 : 8, sps.scaling);
  }
  // Runs for every profile, so that the weights are set even when no list was read.
  resolve_scaling_lists(sps.scaling, nullptr);
  parse_picture_order(r, sps);
  sps.max_num_ref_frames = r.ue(16);
  sps.gaps_in_frame_num_value_allowed_flag = r.flag();
  sps.pic_width_in_mbs_minus1 = r.ue(kMaxMbs - 1);
  sps.pic_height_in_map_units_minus1 = r.ue(kMaxMbs - 1);
  sps.frame_mbs_only_flag = r.flag();
  if (!sps.frame_mbs_only_flag) sps.mb_adaptive_frame_field_flag = r.flag();
  sps.direct_8x8_inference_flag = r.flag();
  sps.frame_cropping_flag = r.flag();
  if (sps.frame_cropping_flag) parse_crop(r, sps);
  // Needs the height and the frame flag read above, and must come before parse_vui, which
  // overwrites what the stream does tell.
  set_vui_defaults(sps);
  sps.vui_parameters_present_flag = r.flag();
  if (sps.vui_parameters_present_flag) parse_vui(r, sps);
  sps.valid = r.ok();
  return sps.valid;
}

bool parse_pps(RbspReader& r, const SpsValues& sps, PpsRecord& pps) {
  pps = {};
  pps.pic_parameter_set_id = r.ue(255);
  pps.seq_parameter_set_id = r.ue(31);
  pps.entropy_coding_mode_flag = r.flag();
  pps.bottom_field_pic_order_in_frame_present_flag = r.flag();
  pps.num_slice_groups_minus1 = r.ue(7);
  // From here on the syntax depends on the sequence set, so a foreign one stops the parse with the
  // set only partly filled.
  if (pps.seq_parameter_set_id != sps.seq_parameter_set_id) return false;
  if (pps.num_slice_groups_minus1) parse_slice_groups(r, pps);
  pps.num_ref_idx_l0_default_active_minus1 = r.ue(31);
  pps.num_ref_idx_l1_default_active_minus1 = r.ue(31);
  pps.weighted_pred_flag = r.flag();
  pps.weighted_bipred_idc = r.bits(2);
  // The lower end is for 14-bit luma: six extra bits widen the QP range by 36, and -26 - 36 = -62.
  pps.pic_init_qp_minus26 = r.se(-62, 25);
  pps.pic_init_qs_minus26 = r.se(-26, 25);
  // The second offset equals the first unless the optional fields at the end bring their own.
  pps.chroma_qp_index_offset = pps.second_chroma_qp_index_offset = r.se(-12, 12);
  pps.deblocking_filter_control_present_flag = r.flag();
  pps.constrained_intra_pred_flag = r.flag();
  pps.redundant_pic_cnt_present_flag = r.flag();
  // These fields were added at the end of the syntax, so only remaining data tells whether they
  // are there.
  if (has_high_profile_syntax(sps) && r.more_rbsp_data()) {
    pps.transform_8x8_mode_flag = r.flag();
    const int large_lists = sps.chroma_format_idc == 3 ? 6 : 2;
    // The 8x8 lists are coded only with the 8x8 transform: 6 lists without it, otherwise 8, or 12
    // for 4:4:4.
    parse_scaling_lists(r, 6 + large_lists * pps.transform_8x8_mode_flag, pps.scaling);
    pps.second_chroma_qp_index_offset = r.se(-12, 12);
  }
  // The sequence's lists are passed as the fallback, so they must already be resolved.
  resolve_scaling_lists(pps.scaling, &sps.scaling);
  return r.ok();
}

}  // namespace h264
