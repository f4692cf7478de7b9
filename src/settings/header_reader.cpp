/*
 * Turns the parameter sets of an existing stream back into public settings that would produce a
 * similar stream. The basic parameters come first, because the SPS step reads the profile id from
 * the settings for its level limits and its guess at B pictures. The PPS step in turn compares
 * with the reference count that the SPS step stored. Values that the stream doesn't give stay as
 * the caller passed them, so the settings must already hold defaults; some are then lowered to fit
 * the level. Unsupported features are reported through the error printer and make the result
 * false.
 */
#include "settings/header_reader.h"

#include <algorithm>

#include "settings/check/checks.h"
#include "settings/derive.h"
#include "settings/levels.h"
#include "settings/performance.h"

namespace h264 {
namespace {

// Level 1b has two codings: level_idc 9, or level_idc 11 with constraint_set3_flag in the three
// older profiles. In other profiles that flag doesn't mark level 1b, so 11 stays level 1.1 there.
i32 public_level(const SpsValues& sps) {
  const bool flagged = sps.profile_idc == kProfileBaseline || sps.profile_idc == kProfileMain ||
                       sps.profile_idc == kProfileExtended;
  const bool is_1b = sps.level_idc == 9 || (flagged && sps.level_idc == 11 && sps.constraint_set3_flag);
  return is_1b ? kLevel1b : sps.level_idc;
}

// A list that isn't present only has its flag cleared; its old entries stay. The 4x4 lists are
// written through a pointer to the first one, so list 2 starts 32 bytes behind it, and the list
// members of OutVideoSettings must stay adjacent and in this order.
void apply_scaling_lists(const ScalingLists& lists, OutVideoSettings& s) {
  s.use_scaling_matrix = 1;
  u8* const lists_4x4 = s.intra_y_4x4_scaling_list;  // six in a row, then the 8x8 lists
  u8* const lists_8x8 = s.intra_y_8x8_scaling_list;
  for (int i = 0; i < kScalingLists; ++i) {
    s.scaling_list_present[i] = lists.list_present_flag[i];
    const int count = i < 6 ? 16 : 64;
    const i16* from = i < 6 ? lists.list_4x4[i] : lists.list_8x8[i - 6];
    u8* to = i < 6 ? lists_4x4 + 16 * i : lists_8x8 + 64 * (i - 6);
    // Zeroes stand for the default list.
    for (int j = 0; lists.list_present_flag[i] && j < count; ++j)
      to[j] = lists.use_default_flag[i] ? 0 : static_cast<u8>(from[j]);
  }
}

// The table starts at idc 1, hence the index idc - 1: idc 2 gives 12:11. Idc 0, reserved values
// and an extended ratio with a zero side leave the settings as they were.
void apply_aspect_ratio(const VuiValues& vui, OutVideoSettings& s) {
  if (vui.aspect_ratio_idc >= 1 && vui.aspect_ratio_idc <= 16) {
    s.sar_width = kSarTable[vui.aspect_ratio_idc - 1][0];
    s.sar_height = kSarTable[vui.aspect_ratio_idc - 1][1];
    s.extended_sar = 0;
  } else if (vui.aspect_ratio_idc == 255 && vui.sar_width && vui.sar_height) {
    s.sar_width = vui.sar_width;
    s.sar_height = vui.sar_height;
    s.extended_sar = 1;
  }
}

// The stream counts fields, the settings count frames.
void apply_timing(const VuiValues& vui, OutVideoSettings& s) {
  // A time_scale of 60000 with 1001 units gives 60000 / 2002, reduced to 30000 / 1001. The
  // doubling is done in 64 bits because it can exceed 32.
  u64 scale = vui.time_scale, ticks = 2 * static_cast<u64>(vui.num_units_in_tick);
  const u64 divisor = scale % 2 == 0 ? 2 : 1;
  scale /= divisor;
  ticks /= divisor;
  // Halving both keeps the ratio apart from rounding: 45000000 / 1500000 becomes 22500000 /
  // 750000, still 30. The lower bound of 1 keeps either from reaching zero when the other is much
  // larger.
  while (scale > 27000000 || ticks > 270000000) {  // the settings' range
    scale = std::max<u64>(scale / 2, 1);
    ticks = std::max<u64>(ticks / 2, 1);
  }
  s.time_scale = static_cast<i32>(scale);
  s.num_units_in_tick = static_cast<i32>(ticks);
  s.frame_rate = static_cast<double>(scale) / static_cast<double>(ticks);
  s.fixed_frame_rate = vui.fixed_frame_rate_flag;
}

// Shifts in 64 bits and saturates, so that a large rate or size can't turn negative: 1 shifted by
// 31 gives 2147483647.
i32 shifted(i32 value, i32 shift) { return static_cast<i32>(std::min<i64>(i64{value} << shift, INT32_MAX)); }

void apply_hrd(const VuiValues& vui, OutVideoSettings& s) {
  s.hrd_maintain = 1;
  s.bit_rate_mode = 2;
  // Without HRD parameters the mode stays variable and the rates stay as passed in;
  // fit_defaults_to_level trims them later.
  if (!vui.nal_hrd_parameters_present_flag && !vui.vcl_hrd_parameters_present_flag) return;
  // The settings have one rate for both kinds: the one without headers, for which the level allows less.
  const HrdParameters& hrd = vui.vcl_hrd_parameters_present_flag ? vui.vcl_hrd : vui.nal_hrd;
  // Rates rise with the index in an HRD, so the last entry holds the highest.
  const i32 last = hrd.cpb_cnt_minus1;
  // Only with its headers is a rate constant.
  const HrdParameters& whole = vui.nal_hrd_parameters_present_flag ? vui.nal_hrd : vui.vcl_hrd;
  if (whole.cbr_flag[whole.cpb_cnt_minus1]) s.bit_rate_mode = 0;
  s.bit_rate = s.max_bit_rate = shifted(hrd.bit_rate_value[last], kBitRateShift + hrd.bit_rate_scale);
  // The stream gives bits, this setting takes bytes.
  s.bit_rate_buffer_size = shifted(hrd.cpb_size_value[last], kCpbSizeShift + hrd.cpb_size_scale) / 8;
  s.bit_rate_scale = hrd.bit_rate_scale;
  s.cpb_size_scale = hrd.cpb_size_scale;
  s.use_min_frame_size = vui.low_delay_hrd_flag;
}

// How many B pictures the stream may have had.
void apply_reordering(const VuiValues& vui, OutVideoSettings& s) {
  if (s.profile_id == kBaselineId || s.num_reference_frames < 2) return;  // none
  // Assumed when the stream gives no limit; it allows B pictures as references, in a pyramid.
  i32 reorder = 2;
  if (vui.bitstream_restriction_flag) reorder = vui.max_num_reorder_frames;
  s.b_slice_reference = reorder >= 2;
  s.b_slice_pyramid = reorder == 2;
  if (reorder >= 2) s.constrained_ref_list = 2;
  constexpr i32 kDelay[] = {1, 3, 4};
  // A delay of 1 means no B pictures. Reorder depths 0, 1 and 2 give 1, 3 and 4; from 3 on it is
  // depth + 1, so 5 gives 6.
  s.reordering_delay = reorder <= 2 ? kDelay[reorder] : std::min(reorder + 1, 11);  // the settings' range
}

// That is an upper bound or a guess: the references and order counts may be too few for so many B pictures.
void fit_reordering(OutVideoSettings& s) {
  s.reordering_delay = std::min(s.reordering_delay, 2 * s.num_reference_frames + 1);
  // Must precede the loop, which passes the reference flag to largest_poc_step.
  if (s.log2_max_poc == 4) s.b_slice_reference = s.b_slice_pyramid = 0;  // three plain ones fit
  // Order counts are coded modulo 2^log2_max_poc, and a decoder can only resolve steps up to half
  // of that. With log2_max_poc 4 the modulus is 16, so the largest step may be 8.
  while (2 * largest_poc_step(s.reordering_delay, s.b_slice_reference) > 1 << s.log2_max_poc)
    --s.reordering_delay;
}

void apply_restriction(const VuiValues& vui, OutVideoSettings& s) {
  s.out_of_picture_mvs = vui.motion_vectors_over_pic_boundaries_flag;
  // The limits are exponents in quarter samples, and the setting holds one range for both
  // directions, so the smaller counts. An exponent of 11 gives 2048 / 4 - 1 = 511; exponents below
  // 2 would give -1 and are raised to 0.
  const i32 length = std::min(vui.log2_max_mv_length_horizontal, vui.log2_max_mv_length_vertical);
  s.search_range = std::max((1 << length) / 4 - 1, 0);
}

// What the stream doesn't say is still that of the defaults, which know nothing of its level.
void fit_defaults_to_level(const VuiValues& vui, OutVideoSettings& s) {
  // Applies to a range taken from the stream as well. The rates below are trimmed only when no HRD
  // supplied them, the peak first because it then bounds the average.
  s.search_range = std::min(s.search_range, level_max_vmv_range(s.level_id));
  if (vui.nal_hrd_parameters_present_flag || vui.vcl_hrd_parameters_present_flag) return;
  s.max_bit_rate = std::min(s.max_bit_rate, level_max_br(false, s.profile_id, s.level_id));
  s.bit_rate = std::min(s.bit_rate, s.max_bit_rate);
  set_cpb_bits(s, std::min(cpb_bits(s), level_max_cpb(false, s.profile_id, s.level_id)));
}

void apply_vui(const VuiValues& vui, OutVideoSettings& s) {
  u32 parts = kVuiChosen;
  // Records the part as present in the stream and passes the flag on, so that its values are read
  // only when they were sent. Where the result is ignored, only the bit matters.
  auto present = [&](i32 flag, u32 bit) {
    if (flag) parts |= bit;
    return flag != 0;
  };
  if (present(vui.aspect_ratio_info_present_flag, kVuiAspectRatio)) apply_aspect_ratio(vui, s);
  if (present(vui.overscan_info_present_flag, kVuiOverscan))
    s.overscan_appropriate = vui.overscan_appropriate_flag;
  if (present(vui.video_signal_type_present_flag, kVuiSignalType)) {
    s.video_format = std::min(vui.video_format, 5);
    s.video_full_range = vui.video_full_range_flag;
    s.convert_pixel_range = vui.video_full_range_flag ? 4 : 3;
  }
  if (present(vui.colour_description_present_flag, kVuiColours)) {
    s.colour_primaries = vui.colour_primaries;
    s.transfer_characteristics = vui.transfer_characteristics;
    s.matrix_coefficients = vui.matrix_coefficients;
  }
  if (present(vui.timing_info_present_flag, kVuiTiming)) apply_timing(vui, s);
  present(vui.pic_struct_present_flag, kVuiPicStruct);
  present(vui.nal_hrd_parameters_present_flag, kVuiNalHrd);
  present(vui.vcl_hrd_parameters_present_flag, kVuiVclHrd);
  // Called without a condition, since it also sets the mode for streams that have no HRD.
  apply_hrd(vui, s);
  if (present(vui.bitstream_restriction_flag, kVuiRestriction)) apply_restriction(vui, s);
  apply_reordering(vui, s);
  s.vui_presentation = parts;
}

}  // namespace

bool derive_basic_params(const SpsValues& sps, BasicParams& params, ErrorPrinter err_printf) {
  // The index in this table is the public profile id. The search stops before the entry of
  // kHigh444Id, so that profile counts as unsupported.
  const i32* end = kProfileOfId + kHigh444Id;
  const i32* found = std::find(kProfileOfId, end, sps.profile_idc);
  const bool supported = found != end;
  if (!supported)
    err_printf("H.264/AVC Error: profile %u is unsupported.", static_cast<u32>(sps.profile_idc));
  // An unknown profile falls back to Baseline and the rest is still filled in, though the result
  // is false.
  params.profile_id = supported ? static_cast<i32>(found - kProfileOfId) : kBaselineId;
  if (sps.profile_idc == kProfileBaseline && !sps.constraint_set1_flag)
    err_printf(
        "H.264/AVC Error: Baseline profile is not supported without constraint_set1_flag set to 1 "
        "(Constrained Baseline supported only). Constrained Baseline profile will be set.");

  const CroppedSize size = cropped_size(sps);
  params.width = size.width;
  params.height = size.height;
  params.frame_rate = 30.0;
  // time_scale counts fields, hence the 2: 50 with 1 unit gives 25 frames per second.
  if (sps.vui.timing_info_present_flag)
    params.frame_rate = sps.vui.time_scale / (2.0 * sps.vui.num_units_in_tick);
  params.interlace_mode = sps.frame_mbs_only_flag ? 0 : sps.mb_adaptive_frame_field_flag ? 2 : 1;
  return supported;
}

bool apply_sps_to_settings(const SpsValues& sps, OutVideoSettings& s, ErrorPrinter err_printf) {
  bool supported = true;
  // Notes the failure without stopping, so one call reports all unsupported values and still
  // converts the rest.
  auto refuse = [&](const char* format, i32 value) {
    err_printf(format, static_cast<u32>(value));
    supported = false;
  };

  s.level_id = public_level(sps);
  // The public code is one above chroma_format_idc: 4:2:0 is 1 in the stream and 2 here.
  s.chroma_format = sps.chroma_format_idc + 1;
  s.bit_depth_luma = sps.bit_depth_luma_minus8 + 8;
  s.bit_depth_chroma = sps.bit_depth_chroma_minus8 + 8;
  if (sps.scaling.matrix_present_flag) apply_scaling_lists(sps.scaling, s);

  s.log2_max_frame_num = sps.log2_max_frame_num_minus4 + 4;
  if (sps.pic_order_cnt_type == 1)
    refuse("H.264/AVC Error: pic_order_cnt_type = %u is unsupported.", sps.pic_order_cnt_type);
  s.pic_order_cnt_type = sps.pic_order_cnt_type;
  // Other types don't send this length, so the setting keeps its value, which fit_reordering still
  // uses.
  if (sps.pic_order_cnt_type == 0) s.log2_max_poc = sps.log2_max_pic_order_cnt_lsb_minus4 + 4;
  s.num_reference_frames = sps.max_num_ref_frames;
  if (s.num_reference_frames == 0) s.idr_interval = 1;
  if (s.num_reference_frames < 2) {  // no B pictures
    s.reordering_delay = 1;
    s.adaptive_b_frames = s.b_slice_reference = s.b_slice_pyramid = 0;
  }
  s.frame_num_gaps_allowed_flag = sps.gaps_in_frame_num_value_allowed_flag;
  if (!sps.direct_8x8_inference_flag)
    refuse("H.264/AVC Error: direct_8x8_inference_flag = %u is unsupported.", sps.direct_8x8_inference_flag);

  s.vui_presentation = kVuiChosen;
  if (sps.vui.chroma_loc_info_present_flag)
    refuse("H.264/AVC Error: chroma_loc_info_present_flag = %u is unsupported.", 1);
  if (sps.vui_parameters_present_flag) apply_vui(sps.vui, s);
  // These two run last because they trim what the steps above stored. The second reads the HRD
  // flags even when the stream has no VUI, so those must be 0 then.
  fit_reordering(s);
  fit_defaults_to_level(sps.vui, s);
  return supported;
}

bool apply_pps_to_settings(const PpsRecord& pps, OutVideoSettings& s, ErrorPrinter err_printf) {
  s.entropy_coding_mode = pps.entropy_coding_mode_flag;
  s.bottom_field_pic_order = pps.bottom_field_pic_order_in_frame_present_flag;
  // Equal counts need no explicit limit. The comparison relies on the reference count from the SPS
  // of the same stream.
  if (pps.num_ref_idx_l0_default_active_minus1 + 1 != s.num_reference_frames) {
    s.max_l0_active = std::min(pps.num_ref_idx_l0_default_active_minus1 + 1, 31);  // the settings' range
    s.max_l1_active = std::min(pps.num_ref_idx_l1_default_active_minus1 + 1, 31);
    s.wp_all_references = 1;
  }
  s.me_weighted_p_mode = pps.weighted_pred_flag;
  // Implicit weighting, value 2, ends the conversion here; the settings below keep their old
  // values.
  if (pps.weighted_bipred_idc >= 2) {
    err_printf("H.264/AVC Error: weighted_bipred_idc = %u is unsupported.",
               static_cast<u32>(pps.weighted_bipred_idc));
    return false;
  }
  s.me_weighted_b_mode = pps.weighted_bipred_idc;
  // At higher bit depths the stream may go below -26; -30, for example, becomes 0.
  s.pic_init_qp = std::max(pps.pic_init_qp_minus26 + 26, 0);
  s.pic_init_qs = pps.pic_init_qs_minus26 + 26;
  s.cb_offset = pps.chroma_qp_index_offset;
  s.cr_offset = pps.second_chroma_qp_index_offset;
  s.constrained_intra_pred = pps.constrained_intra_pred_flag;
  // Intra 8x8 prediction depends on the 8x8 transform, so one flag decides for intra and inter
  // pictures.
  s.enable_intra_8x8 = s.enable_inter_8x8 = static_cast<u32>(pps.transform_8x8_mode_flag);
  if (!pps.scaling.matrix_present_flag) return true;
  err_printf("H.264/AVC Error: pic scaling matrices are not supported.");
  return false;
}

}  // namespace h264
