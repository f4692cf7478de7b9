/*
 * Serialises the parameter sets field by field, in the order the standard prescribes. Each unit
 * writer resets the scratch writer, puts its fields there and hands over to finish_nal, which adds
 * the trailing bits and appends the framed unit to the output. Nothing in the bitstream names a
 * field, so one that is conditional must be written under exactly the condition by which a decoder
 * expects it; otherwise all later bits are misread. SPS and PPS share the scaling list writer, and
 * both kinds of HRD share another.
 */
#include "syntax/headers/parameter_sets.h"

#include "syntax/bitstream/nal.h"
#include "transform/quant_tables.h"

namespace h264 {
namespace {

constexpr i32 kHighestNalRefIdc = 3;

// Differences along the zig-zag scan, modulo 256; the list is never cut short.
void write_scaling_list(BitWriter& w, bool use_default, const i16* list, const u8* scan, int size) {
  // A decoder starts from 8, so a first difference of -8 gives 0, which is the signal for the
  // default list.
  if (use_default) return write_se(w, -8);
  int last = 8;
  for (int i = 0; i < size; ++i) {
    const int value = list[scan[i]];
    // The cast wraps the difference into the range of a signed byte. A step from 255 to 10 is -245
    // and goes out as 11; the decoder gets (255 + 11) % 256 = 10.
    write_se(w, static_cast<i8>(value - last));
    last = value;
  }
}

void write_scaling_lists(BitWriter& w, const ScalingLists& s, int count) {
  w.put(s.matrix_present_flag, 1);
  if (!s.matrix_present_flag) return;
  for (int i = 0; i < count; ++i) {
    w.put(s.list_present_flag[i], 1);
    // The cleared flag is all that is sent; a decoder then takes the list from the standard's
    // fall-back rule.
    if (!s.list_present_flag[i]) continue;
    if (i < 6)
      write_scaling_list(w, s.use_default_flag[i], s.list_4x4[i], Scan4x4[0], 16);
    else
      write_scaling_list(w, s.use_default_flag[i], s.list_8x8[i - 6], Scan8x8[0], 64);
  }
}

void write_hrd_parameters(BitWriter& w, const HrdParameters& hrd) {
  write_ue(w, hrd.cpb_cnt_minus1);
  w.put(hrd.bit_rate_scale, 4);
  w.put(hrd.cpb_size_scale, 4);
  for (int i = 0; i <= hrd.cpb_cnt_minus1; ++i) {
    // The rates and sizes are held as they are and sent minus one, so each must be at least 1. The
    // fields named minus1 are already reduced.
    write_ue(w, hrd.bit_rate_value[i] - 1);
    write_ue(w, hrd.cpb_size_value[i] - 1);
    w.put(hrd.cbr_flag[i], 1);
  }
  w.put(hrd.initial_cpb_removal_delay_length_minus1, 5);
  w.put(hrd.cpb_removal_delay_length_minus1, 5);
  w.put(hrd.dpb_output_delay_length_minus1, 5);
  w.put(hrd.time_offset_length, 5);
}

void write_video_signal_type(BitWriter& w, const VuiValues& v) {
  w.put(v.video_signal_type_present_flag, 1);
  if (!v.video_signal_type_present_flag) return;
  w.put(v.video_format, 3);
  w.put(v.video_full_range_flag, 1);
  w.put(v.colour_description_present_flag, 1);
  if (!v.colour_description_present_flag) return;
  w.put(v.colour_primaries, 8);
  w.put(v.transfer_characteristics, 8);
  w.put(v.matrix_coefficients, 8);
}

void write_restriction(BitWriter& w, const VuiValues& v) {
  w.put(v.bitstream_restriction_flag, 1);
  if (!v.bitstream_restriction_flag) return;
  w.put(v.motion_vectors_over_pic_boundaries_flag, 1);
  for (i32 value : {v.max_bytes_per_pic_denom, v.max_bits_per_mb_denom, v.log2_max_mv_length_horizontal,
                    v.log2_max_mv_length_vertical, v.max_num_reorder_frames, v.max_dec_frame_buffering})
    write_ue(w, value);
}

void write_order_cycle(BitWriter& w, const SpsValues& s) {
  w.put(s.delta_pic_order_always_zero_flag, 1);
  write_se(w, s.offset_for_non_ref_pic);
  write_se(w, s.offset_for_top_to_bottom_field);
  write_ue(w, s.num_ref_frames_in_pic_order_cnt_cycle);
  // The count sent just before tells the decoder how many offsets to read, so the loop must use
  // the same field.
  for (int i = 0; i < s.num_ref_frames_in_pic_order_cnt_cycle; ++i) write_se(w, s.offset_for_ref_frame[i]);
}

void finish_nal(BitWriter& scratch, BitWriter& out, NalUnitType type, i32 start_code) {
  // The stop bit and alignment must come before framing, which works on whole bytes and has to see
  // the last one complete.
  write_rbsp_trailing_bits(scratch);
  write_nal_unit(scratch, out, {kHighestNalRefIdc, type, start_code});
}

}  // namespace

void write_vui(BitWriter& w, const VuiValues& v) {
  constexpr i32 kExtendedSar = 255;
  w.put(v.aspect_ratio_info_present_flag, 1);
  if (v.aspect_ratio_info_present_flag) {
    w.put(v.aspect_ratio_idc, 8);
    // Only this value brings an explicit width and height; any other idc stands for a ratio in the
    // standard's table.
    if (v.aspect_ratio_idc == kExtendedSar) {
      w.put(v.sar_width, 16);
      w.put(v.sar_height, 16);
    }
  }
  w.put(v.overscan_info_present_flag, 1);
  if (v.overscan_info_present_flag) w.put(v.overscan_appropriate_flag, 1);
  write_video_signal_type(w, v);
  w.put(v.chroma_loc_info_present_flag, 1);
  if (v.chroma_loc_info_present_flag) {
    write_ue(w, v.chroma_sample_loc_type_top_field);
    write_ue(w, v.chroma_sample_loc_type_bottom_field);
  }
  w.put(v.timing_info_present_flag, 1);
  if (v.timing_info_present_flag) {
    // With frame_tick_flag a tick lasts twice as long at the same time_scale: 1001 goes out as
    // 2002. The doubled value must still fit into 32 bits.
    w.put(v.num_units_in_tick << (v.frame_tick_flag ? 1 : 0), 32);
    w.put(v.time_scale, 32);
    w.put(v.fixed_frame_rate_flag, 1);
  }
  w.put(v.nal_hrd_parameters_present_flag, 1);
  if (v.nal_hrd_parameters_present_flag) write_hrd_parameters(w, v.nal_hrd);
  w.put(v.vcl_hrd_parameters_present_flag, 1);
  if (v.vcl_hrd_parameters_present_flag) write_hrd_parameters(w, v.vcl_hrd);
  // One flag serves both HRDs, and it exists only when at least one of them was written.
  if (v.nal_hrd_parameters_present_flag || v.vcl_hrd_parameters_present_flag) w.put(v.low_delay_hrd_flag, 1);
  w.put(v.pic_struct_present_flag, 1);
  write_restriction(w, v);
}

void write_sps_nal(BitWriter& w, BitWriter& out, const SpsValues& s, i32 start_code) {
  w.reset();
  w.put(s.profile_idc, 8);
  for (i32 flag : {s.constraint_set0_flag, s.constraint_set1_flag, s.constraint_set2_flag,
                   s.constraint_set3_flag, s.constraint_set4_flag, s.constraint_set5_flag})
    w.put(flag, 1);
  // Reserved zero bits, which fill up the byte begun by the six constraint flags.
  w.put(0, 2);
  w.put(s.level_idc, 8);
  write_ue(w, s.seq_parameter_set_id);
  // Decoders look at profile_idc to know whether these fields are there. For other profiles they
  // would take chroma_format_idc for log2_max_frame_num_minus4.
  if (has_high_profile_syntax(s)) {
    write_ue(w, s.chroma_format_idc);
    if (s.chroma_format_idc == 3) w.put(s.separate_colour_plane_flag, 1);
    write_ue(w, s.bit_depth_luma_minus8);
    write_ue(w, s.bit_depth_chroma_minus8);
    w.put(s.qpprime_y_zero_transform_bypass_flag, 1);
    write_scaling_lists(w, s.scaling, kScalingLists);
  }
  write_ue(w, s.log2_max_frame_num_minus4);
  write_ue(w, s.pic_order_cnt_type);
  // Type 0 sends the width of the order count's low bits and type 1 a cycle of offsets; type 2 has
  // no fields here.
  if (s.pic_order_cnt_type == 0) write_ue(w, s.log2_max_pic_order_cnt_lsb_minus4);
  if (s.pic_order_cnt_type == 1) write_order_cycle(w, s);
  write_ue(w, s.max_num_ref_frames);
  w.put(s.gaps_in_frame_num_value_allowed_flag, 1);
  write_ue(w, s.pic_width_in_mbs_minus1);
  write_ue(w, s.pic_height_in_map_units_minus1);
  w.put(s.frame_mbs_only_flag, 1);
  if (!s.frame_mbs_only_flag) w.put(s.mb_adaptive_frame_field_flag, 1);
  w.put(s.direct_8x8_inference_flag, 1);
  w.put(s.frame_cropping_flag, 1);
  if (s.frame_cropping_flag)
    for (i32 offset : {s.frame_crop_left_offset, s.frame_crop_right_offset, s.frame_crop_top_offset,
                       s.frame_crop_bottom_offset})
      write_ue(w, offset);
  w.put(s.vui_parameters_present_flag, 1);
  if (s.vui_parameters_present_flag) write_vui(w, s.vui);
  finish_nal(w, out, kNalSps, start_code);
}

void write_pps_nal(BitWriter& w, BitWriter& out, const SpsValues& sps, const PpsRecord& p, i32 start_code) {
  w.reset();
  write_ue(w, p.pic_parameter_set_id);
  write_ue(w, p.seq_parameter_set_id);
  w.put(p.entropy_coding_mode_flag, 1);
  w.put(p.bottom_field_pic_order_in_frame_present_flag, 1);
  // No slice group map is written behind this, so the value has to be 0.
  write_ue(w, p.num_slice_groups_minus1);
  write_ue(w, p.num_ref_idx_l0_default_active_minus1);
  write_ue(w, p.num_ref_idx_l1_default_active_minus1);
  w.put(p.weighted_pred_flag, 1);
  w.put(p.weighted_bipred_idc, 2);
  write_se(w, p.pic_init_qp_minus26);
  write_se(w, p.pic_init_qs_minus26);
  write_se(w, p.chroma_qp_index_offset);
  w.put(p.deblocking_filter_control_present_flag, 1);
  w.put(p.constrained_intra_pred_flag, 1);
  w.put(p.redundant_pic_cnt_present_flag, 1);
  // The PPS has no profile of its own, which is why the SPS is passed in. Without this tail the
  // unit simply ends, and a decoder notices that no data is left.
  if (has_high_profile_syntax(sps)) {
    w.put(p.transform_8x8_mode_flag, 1);
    write_scaling_lists(w, p.scaling, 6 + 2 * p.transform_8x8_mode_flag);
    write_se(w, p.second_chroma_qp_index_offset);
  }
  finish_nal(w, out, kNalPps, start_code);
}

void write_sps_extension_nal(BitWriter& w, BitWriter& out, const AuxPictureValues& aux, i32 start_code) {
  // A negative format means that there are no auxiliary pictures; 0 still produces a unit, but
  // without the alpha fields.
  if (aux.aux_format_idc < 0) return;
  w.reset();
  write_ue(w, aux.seq_parameter_set_id);
  write_ue(w, aux.aux_format_idc);
  if (aux.aux_format_idc) {
    // The alpha values take one bit more than the samples: for 8-bit samples bit_depth_aux_minus8
    // is 0 and the width 9.
    const int alpha_bits = aux.bit_depth_aux_minus8 + 9;
    write_ue(w, aux.bit_depth_aux_minus8);
    w.put(aux.alpha_incr_flag, 1);
    w.put(aux.alpha_opaque_value, alpha_bits);
    w.put(aux.alpha_transparent_value, alpha_bits);
  }
  w.put(aux.additional_extension_flag, 1);
  finish_nal(w, out, kNalSpsExtension, start_code);
}

}  // namespace h264
