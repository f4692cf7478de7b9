// The syntax values of the parameter sets, written by derive_stream_params from the settings, or by the
// parsers from a stream; read by the header writers, the macroblock code and rate control. Members carry the
// names of the syntax elements of ITU-T H.264; flags are 0 or 1.
#pragma once

#include <array>

#include "settings/codes.h"

namespace h264 {

// The eight lists of 4:2:0 and 4:2:2: 4x4 intra Y, Cb, Cr, 4x4 inter Y, Cb, Cr, 8x8 intra Y, 8x8 inter Y.
inline constexpr int kScalingLists = 8;

struct ScalingLists {
  i32 matrix_present_flag;               // seq_ or pic_scaling_matrix_present_flag
  i32 list_present_flag[kScalingLists];  // which lists the parameter set carries
  i32 use_default_flag[kScalingLists];   // a list that is present, but only says "default list"

  // The lists in force, in raster order (row x 4 + column, row x 8 + column), also where none is carried:
  // flat, default or fallen back as clause 7.4.2.1.1 says.
  i16 list_4x4[6][16];
  i16 list_8x8[2][64];

  bool operator==(const ScalingLists&) const = default;
};

struct HrdParameters {
  static constexpr int kMaxSchedules = 32;

  i32 cpb_cnt_minus1;
  i32 bit_rate_scale;
  i32 cpb_size_scale;
  i32 bit_rate_value[kMaxSchedules];  // the values themselves, not minus 1
  i32 cpb_size_value[kMaxSchedules];
  i32 cbr_flag[kMaxSchedules];
  i32 initial_cpb_removal_delay_length_minus1;
  i32 cpb_removal_delay_length_minus1;
  i32 dpb_output_delay_length_minus1;
  i32 time_offset_length;

  bool operator==(const HrdParameters&) const = default;
};

struct VuiValues {
  i32 aspect_ratio_info_present_flag;
  i32 aspect_ratio_idc;  // 255: Extended_SAR, with sar_width and sar_height
  i32 sar_width;
  i32 sar_height;
  i32 overscan_info_present_flag;
  i32 overscan_appropriate_flag;
  i32 video_signal_type_present_flag;
  i32 video_format;
  i32 video_full_range_flag;
  i32 colour_description_present_flag;
  i32 colour_primaries;
  i32 transfer_characteristics;
  i32 matrix_coefficients;
  i32 chroma_loc_info_present_flag;
  i32 chroma_sample_loc_type_top_field;
  i32 chroma_sample_loc_type_bottom_field;
  i32 timing_info_present_flag;
  i32 num_units_in_tick;
  u32 time_scale;
  i32 fixed_frame_rate_flag;
  i32 frame_tick_flag;  // num_units_in_tick is written doubled, and delays count half as many ticks
  i32 nal_hrd_parameters_present_flag;
  HrdParameters nal_hrd;  // filled also when it isn't written: rate control reads it
  i32 vcl_hrd_parameters_present_flag;
  HrdParameters vcl_hrd;
  i32 low_delay_hrd_flag;
  i32 pic_struct_present_flag;
  i32 bitstream_restriction_flag;
  i32 motion_vectors_over_pic_boundaries_flag;
  i32 max_bytes_per_pic_denom;
  i32 max_bits_per_mb_denom;
  i32 log2_max_mv_length_horizontal;
  i32 log2_max_mv_length_vertical;
  i32 max_num_reorder_frames;
  i32 max_dec_frame_buffering;

  bool operator==(const VuiValues&) const = default;
};

struct SpsValues {
  i32 valid;      // 1 once derived or parsed
  i32 irregular;  // the parser met timing values or a crop that no stream may have, and let them pass
  i32 profile_idc;
  i32 profile_index;  // profile_factor_index(profile_idc)
  i32 constraint_set0_flag;
  i32 constraint_set1_flag;
  i32 constraint_set2_flag;
  i32 constraint_set3_flag;
  i32 constraint_set4_flag;
  i32 constraint_set5_flag;
  i32 level_idc;  // as written: level 1b is 9, or 11 with constraint_set3_flag
  i32 level_row;  // row of the level table
  i32 seq_parameter_set_id;

  // Written for profile_idc 100 and above only, but always filled.
  i32 chroma_format_idc;
  i32 separate_colour_plane_flag;
  i32 bit_depth_luma_minus8;
  i32 bit_depth_chroma_minus8;
  i32 qpprime_y_zero_transform_bypass_flag;
  ScalingLists scaling;

  i32 log2_max_frame_num_minus4;
  i32 pic_order_cnt_type;  // the encoder writes 0 or 2
  i32 log2_max_pic_order_cnt_lsb_minus4;
  i32 delta_pic_order_always_zero_flag;
  i32 offset_for_non_ref_pic;
  i32 offset_for_top_to_bottom_field;
  i32 num_ref_frames_in_pic_order_cnt_cycle;
  i32 offset_for_ref_frame[255];
  i32 max_num_ref_frames;
  i32 gaps_in_frame_num_value_allowed_flag;
  i32 pic_width_in_mbs_minus1;
  i32 pic_height_in_map_units_minus1;
  i32 frame_mbs_only_flag;
  i32 field_pictures;  // every picture is coded as two fields; not a syntax element
  i32 mb_adaptive_frame_field_flag;
  i32 direct_8x8_inference_flag;
  i32 frame_cropping_flag;
  i32 frame_crop_left_offset;  // in crop units, as all four
  i32 frame_crop_right_offset;
  i32 frame_crop_top_offset;
  i32 frame_crop_bottom_offset;
  i32 vui_parameters_present_flag;
  VuiValues vui;

  bool operator==(const SpsValues&) const = default;
};

inline i32 pic_width_in_mbs(const SpsValues& sps) { return sps.pic_width_in_mbs_minus1 + 1; }
inline i32 frame_height_in_mbs(const SpsValues& sps) {
  return (sps.pic_height_in_map_units_minus1 + 1) * (2 - sps.frame_mbs_only_flag);
}
inline i32 frame_size_in_mbs(const SpsValues& sps) {
  return pic_width_in_mbs(sps) * frame_height_in_mbs(sps);
}
inline i32 max_frame_num(const SpsValues& sps) { return 16 << sps.log2_max_frame_num_minus4; }

// Whether the parameter sets carry chroma format, depths, scaling lists and the 8x8 transform.
inline bool has_high_profile_syntax(const SpsValues& sps) {
  return sps.profile_idc >= kProfileHigh || sps.profile_idc == 44 || sps.profile_idc == 83 ||
         sps.profile_idc == 86;
}

// The sequence parameter set extension of a stream with alpha pictures.
struct AuxPictureValues {
  i32 seq_parameter_set_id;
  i32 aux_format_idc;  // above 0 when the stream carries the extension
  i32 bit_depth_aux_minus8;
  i32 alpha_incr_flag;
  i32 alpha_opaque_value;
  i32 alpha_transparent_value;
  i32 additional_extension_flag;  // always 0
};

struct PpsRecord {
  i32 pic_parameter_set_id;
  i32 seq_parameter_set_id;
  i32 entropy_coding_mode_flag;
  i32 bottom_field_pic_order_in_frame_present_flag;
  i32 num_slice_groups_minus1;  // slice groups are read past, never written
  i32 slice_group_map_type;
  i32 slice_group_change_rate_minus1;
  i32 num_ref_idx_l0_default_active_minus1;
  i32 num_ref_idx_l1_default_active_minus1;
  i32 weighted_pred_flag;
  i32 weighted_bipred_idc;
  i32 pic_init_qp_minus26;
  i32 pic_init_qs_minus26;
  i32 chroma_qp_index_offset;         // Cb
  i32 second_chroma_qp_index_offset;  // Cr
  i32 deblocking_filter_control_present_flag;
  i32 constrained_intra_pred_flag;
  i32 redundant_pic_cnt_present_flag;
  i32 transform_8x8_mode_flag;
  ScalingLists scaling;

  bool operator==(const PpsRecord&) const = default;
};

// Whether slice headers carry slice_group_change_cycle.
inline bool has_changing_slice_groups(const PpsRecord& pps) {
  return pps.slice_group_map_type >= 3 && pps.slice_group_map_type <= 5;
}

// The picture parameter sets of a stream: one, or four for some of the professional formats.
struct PpsList {
  static constexpr int kMax = 4;

  int count = 0;
  std::array<PpsRecord, kMax> record{};

  const PpsRecord* begin() const { return record.data(); }
  const PpsRecord* end() const { return record.data() + count; }
  PpsRecord* begin() { return record.data(); }
  PpsRecord* end() { return record.data() + count; }
};

}  // namespace h264
