// Reads back what a byte stream says: NAL units, access units, parameter sets, SEI messages and slice
// headers, with the names and values of the syntax elements of ITU-T H.264. It shares no code with the
// encoder.
//
//   for (const referee::AccessUnit& au : referee::read_stream(stream))
//     EXPECT_EQ(au.slices[0].frame_num, ...);
//
// Broken syntax throws ReadError, which fails the test with its message.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

namespace referee {

using Bytes = std::vector<uint8_t>;

struct ReadError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Reads an RBSP or an SEI payload. Reading past the end throws.
class BitReader {
 public:
  BitReader(const uint8_t* bytes, size_t size) : bytes_(bytes), bits_(8 * size) {}
  explicit BitReader(const Bytes& bytes) : BitReader(bytes.data(), bytes.size()) {}

  uint32_t u(int bits);  // 0 to 32
  uint32_t ue();
  int32_t se();

  size_t position() const { return position_; }
  size_t bits_left() const { return bits_ - position_; }
  bool aligned() const { return position_ % 8 == 0; }
  bool more_rbsp_data() const;  // something stands before the stop bit
  void expect_trailing_bits();  // the stop bit, zeros up to the byte boundary, and then the end

 private:
  const uint8_t* bytes_;
  size_t bits_;
  size_t position_ = 0;
};

struct NalUnit {
  int ref_idc = 0;
  int type = 0;
  size_t offset = 0;         // of its start code in the stream
  size_t size = 0;           // start code, header byte and payload as they stand in the stream
  size_t zeros_behind = 0;   // zero bytes up to the next start code or the end
  int cabac_zero_words = 0;  // at the end of the unit, not in the RBSP
  Bytes rbsp;                // without the header byte and emulation prevention

  size_t end() const { return offset + size + zeros_behind; }
};

std::vector<NalUnit> split_units(const Bytes& stream);

// ---- Parameter sets ----------------------------------------------------------------------------------

struct ScalingList {
  bool present = false;
  bool use_default = false;
  std::vector<int> values;  // 16 or 64 in raster order; empty unless the list is written out
};

struct Hrd {
  struct Schedule {
    uint32_t bit_rate_value_minus1, cpb_size_value_minus1;
    int cbr_flag;
  };
  int bit_rate_scale = 0, cpb_size_scale = 0;
  std::vector<Schedule> schedules;  // cpb_cnt_minus1 + 1
  int initial_cpb_removal_delay_length_minus1 = 23;
  int cpb_removal_delay_length_minus1 = 23;
  int dpb_output_delay_length_minus1 = 23;
  int time_offset_length = 24;

  int64_t bit_rate(int i = 0) const;  // bits a second
  int64_t cpb_size(int i = 0) const;  // bits
};

struct Vui {
  int aspect_ratio_info_present_flag = 0, aspect_ratio_idc = 0, sar_width = 0, sar_height = 0;
  int overscan_info_present_flag = 0, overscan_appropriate_flag = 0;
  int video_signal_type_present_flag = 0, video_format = 5, video_full_range_flag = 0;
  int colour_description_present_flag = 0;
  int colour_primaries = 2, transfer_characteristics = 2, matrix_coefficients = 2;
  int chroma_loc_info_present_flag = 0;
  int chroma_sample_loc_type_top_field = 0, chroma_sample_loc_type_bottom_field = 0;
  int timing_info_present_flag = 0;
  uint32_t num_units_in_tick = 0, time_scale = 0;
  int fixed_frame_rate_flag = 0;
  int nal_hrd_parameters_present_flag = 0, vcl_hrd_parameters_present_flag = 0;
  Hrd nal_hrd, vcl_hrd;
  int low_delay_hrd_flag = 0;
  int pic_struct_present_flag = 0;
  int bitstream_restriction_flag = 0;
  int motion_vectors_over_pic_boundaries_flag = 1;
  int max_bytes_per_pic_denom = 2, max_bits_per_mb_denom = 1;
  int log2_max_mv_length_horizontal = 16, log2_max_mv_length_vertical = 16;
  int max_num_reorder_frames = -1, max_dec_frame_buffering = -1;  // -1: not written

  // The HRD parameters that give the lengths of the delays in SEI messages; null without any.
  const Hrd* hrd() const;
};

struct Sps {
  int profile_idc = 0;
  int constraint_flags = 0;  // constraint_set0_flag is bit 7
  int level_idc = 0;
  int seq_parameter_set_id = 0;
  bool high_profile_syntax = false;  // the elements from chroma_format_idc on were written
  int chroma_format_idc = 1, separate_colour_plane_flag = 0;
  int bit_depth_luma_minus8 = 0, bit_depth_chroma_minus8 = 0;
  int qpprime_y_zero_transform_bypass_flag = 0;
  int seq_scaling_matrix_present_flag = 0;
  std::vector<ScalingList> scaling;
  int log2_max_frame_num_minus4 = 0;
  int pic_order_cnt_type = 0, log2_max_pic_order_cnt_lsb_minus4 = 0;
  int delta_pic_order_always_zero_flag = 0;
  int max_num_ref_frames = 0, gaps_in_frame_num_value_allowed_flag = 0;
  int pic_width_in_mbs_minus1 = 0, pic_height_in_map_units_minus1 = 0;
  int frame_mbs_only_flag = 1, mb_adaptive_frame_field_flag = 0, direct_8x8_inference_flag = 0;
  int frame_cropping_flag = 0;
  int crop_left = 0, crop_right = 0, crop_top = 0, crop_bottom = 0;  // as coded, in crop units
  int vui_parameters_present_flag = 0;
  Vui vui;

  int width() const;  // of the cropped frame, in luma samples
  int height() const;
};

struct SpsExtension {
  int seq_parameter_set_id = 0, aux_format_idc = 0;
  int bit_depth_aux_minus8 = 0, alpha_incr_flag = 0, alpha_opaque_value = 0, alpha_transparent_value = 0;
  int additional_extension_flag = 0;
};

struct Pps {
  int pic_parameter_set_id = 0, seq_parameter_set_id = 0;
  int entropy_coding_mode_flag = 0, bottom_field_pic_order_in_frame_present_flag = 0;
  int num_ref_idx_default_active_minus1[2] = {};
  int weighted_pred_flag = 0, weighted_bipred_idc = 0;
  int pic_init_qp_minus26 = 0, pic_init_qs_minus26 = 0, chroma_qp_index_offset = 0;
  int deblocking_filter_control_present_flag = 0, constrained_intra_pred_flag = 0;
  int redundant_pic_cnt_present_flag = 0;
  bool high_profile_syntax = false;  // the elements from transform_8x8_mode_flag on were written
  int transform_8x8_mode_flag = 0, pic_scaling_matrix_present_flag = 0;
  std::vector<ScalingList> scaling;
  int second_chroma_qp_index_offset = 0;
};

Sps read_sps(const Bytes& rbsp);
SpsExtension read_sps_extension(const Bytes& rbsp);
Pps read_pps(const Bytes& rbsp, const Sps& sps);

// ---- SEI messages ------------------------------------------------------------------------------------

struct SeiMessage {
  int type = 0;  // payloadType
  Bytes payload;
};

std::vector<SeiMessage> read_sei(const Bytes& rbsp);

// The readers of payloads take the sequence in force and check that the payload holds nothing more.
struct BufferingPeriod {  // payloadType 0
  struct Delay {
    uint32_t initial_cpb_removal_delay, initial_cpb_removal_delay_offset;
  };
  int seq_parameter_set_id = 0;
  std::vector<Delay> nal, vcl;
};
BufferingPeriod read_buffering_period(const Bytes& payload, const Sps& sps);

struct ClockTimestamp {
  int ct_type = 0, nuit_field_based_flag = 0, counting_type = 0, full_timestamp_flag = 0;
  int discontinuity_flag = 0, cnt_dropped_flag = 0, n_frames = 0;
  int hours = -1, minutes = -1, seconds = -1;  // -1: not written
  int time_offset = 0;
};
struct PicTiming {  // payloadType 1
  uint32_t cpb_removal_delay = 0, dpb_output_delay = 0;
  int pic_struct = -1;                     // -1: not written
  std::vector<ClockTimestamp> timestamps;  // of the clock timestamp flags that are set
};
PicTiming read_pic_timing(const Bytes& payload, const Sps& sps);

struct PanScanRect {  // payloadType 2
  struct Offsets {
    int left, right, top, bottom;
  };
  uint32_t id = 0;
  int cancel_flag = 0;
  std::vector<Offsets> rectangles;
  int repetition_period = 0;
};
PanScanRect read_pan_scan_rect(const Bytes& payload);

struct RecoveryPoint {  // payloadType 6
  int recovery_frame_cnt = 0, exact_match_flag = 0, broken_link_flag = 0, changing_slice_group_idc = 0;
};
RecoveryPoint read_recovery_point(const Bytes& payload);

struct FramePacking {  // payloadType 45
  int id = 0, cancel_flag = 0, type = 0, quincunx_sampling_flag = 0, content_interpretation_type = 0;
  int flags = 0;  // spatial_flipping_flag (bit 5) to frame1_self_contained_flag (bit 0)
  int grid_position[4] = {};
  int repetition_period = 0;
};
FramePacking read_frame_packing(const Bytes& payload);

struct MasteringDisplay {  // payloadType 137
  int primaries_x[3], primaries_y[3], white_point_x, white_point_y;
  uint32_t max_luminance, min_luminance;
};
MasteringDisplay read_mastering_display(const Bytes& payload);

struct ContentLightLevel {  // payloadType 144
  int max_content_light_level, max_pic_average_light_level;
};
ContentLightLevel read_content_light_level(const Bytes& payload);

// ---- Slices and access units -------------------------------------------------------------------------

enum SliceKind { kSliceKindP = 0, kSliceKindB = 1, kSliceKindI = 2 };

struct SliceHeader {
  std::shared_ptr<const Sps> sps;  // in force
  std::shared_ptr<const Pps> pps;
  int nal_ref_idc = 0;
  bool idr = false;
  int first_mb_in_slice = 0;
  int slice_type = 0;  // as coded: 5 and more say that the whole picture has this type
  int frame_num = 0, field_pic_flag = 0, bottom_field_flag = 0, idr_pic_id = 0;
  int pic_order_cnt_lsb = 0, delta_pic_order_cnt_bottom = 0;
  int direct_spatial_mv_pred_flag = 0;
  int num_ref_idx_active_override_flag = 0;
  int num_ref_idx_active[2] = {};  // in force; 0 for a list that the slice doesn't have

  struct Modification {
    int idc, value;
  };
  int ref_pic_list_modification_flag[2] = {};
  std::vector<Modification> modifications[2];  // without the end marker

  struct Weight {
    int flag, weight, offset;
  };
  bool has_weight_table = false;
  int luma_log2_weight_denom = 0, chroma_log2_weight_denom = 0;
  std::vector<std::array<Weight, 3>> weights[2];  // by reference index: Y, Cb, Cr

  int no_output_of_prior_pics_flag = 0, long_term_reference_flag = 0;
  int adaptive_ref_pic_marking_mode_flag = 0;
  struct Marking {
    int operation, value[2];
  };
  std::vector<Marking> marking;  // without the end marker

  int cabac_init_idc = 0, slice_qp_delta = 0;
  int disable_deblocking_filter_idc = 0, slice_alpha_c0_offset_div2 = 0, slice_beta_offset_div2 = 0;
  size_t data_bit = 0;  // where slice_data() begins in the RBSP

  SliceKind kind() const { return static_cast<SliceKind>(slice_type % 5); }
  int qp() const { return 26 + pps->pic_init_qp_minus26 + slice_qp_delta; }
};

SliceHeader read_slice_header(const NalUnit& unit, std::shared_ptr<const Sps> sps,
                              std::shared_ptr<const Pps> pps);

struct AccessUnit {
  size_t offset = 0, size = 0;  // in the stream, up to the next access unit: padding included
  std::vector<NalUnit> units;
  std::vector<SliceHeader> slices;  // of the primary picture
  std::vector<SeiMessage> sei;      // of all SEI units, in order

  const Sps& sps() const { return *slices.at(0).sps; }
  const Pps& pps() const { return *slices.at(0).pps; }
  const SeiMessage* find_sei(int type) const;  // the first one; null when there is none

  // The units in order, for comparisons: "AUD SPS PPS SEI IDR", "AUD SLICE SLICE FILLER", "... EOS".
  std::string layout() const;
};

// Splits at the first unit of each primary picture (clause 7.4.1.2.3) and reads all that the types above
// hold.
std::vector<AccessUnit> read_stream(const Bytes& stream);

}  // namespace referee
