#include "settings/header_reader.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>

#include "settings/check/checks.h"
#include "settings/derive.h"
#include "settings/levels.h"
#include "settings/performance.h"

namespace h264 {
namespace {

constexpr i32 kMaxMbs = 1024;  // on a side: 16384 samples

// Raster position of every entry of the frame zig-zag scan (clauses 8.5.6 and 8.5.7).
template <int Size>
constexpr auto zigzag() {
  std::array<u8, Size * Size> scan{};
  int n = 0;
  for (int diagonal = 0; diagonal < 2 * Size - 1; ++diagonal)
    for (int i = 0; i <= diagonal; ++i) {
      const int y = diagonal % 2 ? i : diagonal - i, x = diagonal - y;
      if (x < Size && y < Size) scan[n++] = static_cast<u8>(y * Size + x);
    }
  return scan;
}
constexpr auto kZigzag4x4 = zigzag<4>();
constexpr auto kZigzag8x8 = zigzag<8>();

// Clause 7.3.2.1.1.1. Returns whether the list says "default list".
template <size_t Count>
bool parse_scaling_list(RbspReader& r, const std::array<u8, Count>& scan, i16* list) {
  i32 last = 8, next = 8;
  for (size_t i = 0; i < Count; ++i) {
    if (next != 0) next = (last + r.se(-128, 127) + 256) % 256;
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
    if (i >= kScalingLists) {  // Cb and Cr of 4:4:4, which nobody here codes
      i16 dropped[64];
      if (present) parse_scaling_list(r, kZigzag8x8, dropped);
      continue;
    }
    lists.list_present_flag[i] = present;
    if (!present) continue;
    lists.use_default_flag[i] = i < 6 ? parse_scaling_list(r, kZigzag4x4, lists.list_4x4[i])
                                      : parse_scaling_list(r, kZigzag8x8, lists.list_8x8[i - 6]);
  }
}

void parse_hrd(RbspReader& r, HrdParameters& hrd) {
  hrd.cpb_cnt_minus1 = r.ue(HrdParameters::kMaxSchedules - 1);
  hrd.bit_rate_scale = r.bits(4);
  hrd.cpb_size_scale = r.bits(4);
  for (i32 i = 0; i <= hrd.cpb_cnt_minus1; ++i) {
    hrd.bit_rate_value[i] = r.ue(INT32_MAX - 1) + 1;
    hrd.cpb_size_value[i] = r.ue(INT32_MAX - 1) + 1;
    hrd.cbr_flag[i] = r.flag();
  }
  hrd.initial_cpb_removal_delay_length_minus1 = r.bits(5);
  hrd.cpb_removal_delay_length_minus1 = r.bits(5);
  hrd.dpb_output_delay_length_minus1 = r.bits(5);
  hrd.time_offset_length = r.bits(5);
}

bool parse_vui(RbspReader& r, VuiValues& vui) {
  vui.aspect_ratio_info_present_flag = r.flag();
  if (vui.aspect_ratio_info_present_flag) {
    vui.aspect_ratio_idc = r.bits(8);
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
  vui.timing_info_present_flag = r.flag();
  if (vui.timing_info_present_flag) {
    const u32 ticks = r.bits(32);
    vui.time_scale = r.bits(32);
    vui.fixed_frame_rate_flag = r.flag();
    if (ticks == 0 || ticks > INT32_MAX || vui.time_scale == 0) return false;
    vui.num_units_in_tick = static_cast<i32>(ticks);
  }
  vui.nal_hrd_parameters_present_flag = r.flag();
  if (vui.nal_hrd_parameters_present_flag) parse_hrd(r, vui.nal_hrd);
  vui.vcl_hrd_parameters_present_flag = r.flag();
  if (vui.vcl_hrd_parameters_present_flag) parse_hrd(r, vui.vcl_hrd);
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
  return r.ok();
}

bool has_chroma_fields(i32 profile_idc) {
  constexpr i32 kProfiles[] = {100, 110, 122, 244, 44, 83, 86, 118, 128, 138};
  return std::find(std::begin(kProfiles), std::end(kProfiles), profile_idc) != std::end(kProfiles);
}

void parse_picture_order(RbspReader& r, SpsValues& sps) {
  sps.log2_max_frame_num_minus4 = r.ue(12);
  sps.pic_order_cnt_type = r.ue(2);
  if (sps.pic_order_cnt_type == 0) {
    sps.log2_max_pic_order_cnt_lsb_minus4 = r.ue(12);
  } else if (sps.pic_order_cnt_type == 1) {  // refused later: read only to get past it
    r.flag();
    r.se(INT32_MIN + 1, INT32_MAX);
    r.se(INT32_MIN + 1, INT32_MAX);
    const i32 cycle = r.ue(255);
    for (i32 i = 0; i < cycle; ++i) r.se(INT32_MIN + 1, INT32_MAX);
  }
}

struct Size {
  i32 width, height;
};

i32 chroma_step_x(const SpsValues& sps) {
  return sps.chroma_format_idc == 1 || sps.chroma_format_idc == 2 ? 2 : 1;
}
i32 chroma_step_y(const SpsValues& sps) {
  return (sps.chroma_format_idc == 1 ? 2 : 1) * (2 - sps.frame_mbs_only_flag);
}

// The picture without what is cropped; nothing or less when the crop is larger than the picture.
Size cropped_size(const SpsValues& sps) {
  const i64 crop_x =
      i64{chroma_step_x(sps)} * (i64{sps.frame_crop_left_offset} + sps.frame_crop_right_offset);
  const i64 crop_y =
      i64{chroma_step_y(sps)} * (i64{sps.frame_crop_top_offset} + sps.frame_crop_bottom_offset);
  const i64 width = 16 * (sps.pic_width_in_mbs_minus1 + 1) - crop_x;
  const i64 height = 16 * (sps.pic_height_in_map_units_minus1 + 1) * (2 - sps.frame_mbs_only_flag) - crop_y;
  return {static_cast<i32>(std::max<i64>(width, 0)), static_cast<i32>(std::max<i64>(height, 0))};
}

// ---- Into settings

i32 public_level(const SpsValues& sps) {
  const bool flagged = sps.profile_idc == 66 || sps.profile_idc == 77 || sps.profile_idc == 88;
  const bool is_1b = sps.level_idc == 9 || (flagged && sps.level_idc == 11 && sps.constraint_set3_flag);
  return is_1b ? kLevel1b : sps.level_idc;
}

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
  u64 scale = vui.time_scale, ticks = 2 * static_cast<u64>(vui.num_units_in_tick);
  const u64 divisor = scale % 2 == 0 ? 2 : 1;
  scale /= divisor;
  ticks /= divisor;
  while (scale > 27000000 || ticks > 270000000) {  // the settings' range
    scale = std::max<u64>(scale / 2, 1);
    ticks = std::max<u64>(ticks / 2, 1);
  }
  s.time_scale = static_cast<i32>(scale);
  s.num_units_in_tick = static_cast<i32>(ticks);
  s.frame_rate = static_cast<double>(scale) / static_cast<double>(ticks);
  s.fixed_frame_rate = vui.fixed_frame_rate_flag;
}

i32 shifted(i32 value, i32 shift) { return static_cast<i32>(std::min<i64>(i64{value} << shift, INT32_MAX)); }

void apply_hrd(const VuiValues& vui, OutVideoSettings& s) {
  s.hrd_maintain = 1;
  s.bit_rate_mode = 2;
  if (!vui.nal_hrd_parameters_present_flag && !vui.vcl_hrd_parameters_present_flag) return;
  const HrdParameters& hrd = vui.nal_hrd_parameters_present_flag ? vui.nal_hrd : vui.vcl_hrd;
  const i32 last = hrd.cpb_cnt_minus1;
  if (hrd.cbr_flag[last]) s.bit_rate_mode = 0;
  s.bit_rate = s.max_bit_rate = shifted(hrd.bit_rate_value[last], kBitRateShift + hrd.bit_rate_scale);
  s.bit_rate_buffer_size = shifted(hrd.cpb_size_value[last], kCpbSizeShift + hrd.cpb_size_scale) / 8;
  s.bit_rate_scale = hrd.bit_rate_scale;
  s.cpb_size_scale = hrd.cpb_size_scale;
  s.use_min_frame_size = vui.low_delay_hrd_flag;
}

// How many B pictures the stream may have had.
void apply_reordering(const VuiValues& vui, OutVideoSettings& s) {
  if (s.profile_id == 0 || s.num_reference_frames < 2) return;  // none
  i32 reorder = 2;
  if (vui.bitstream_restriction_flag) reorder = vui.max_num_reorder_frames;
  s.b_slice_reference = reorder >= 2;
  s.b_slice_pyramid = reorder == 2;
  if (reorder >= 2) s.constrained_ref_list = 2;
  constexpr i32 kDelay[] = {1, 3, 4};
  s.reordering_delay = reorder <= 2 ? kDelay[reorder] : std::min(reorder + 1, 11);  // the settings' range
}

void apply_restriction(const VuiValues& vui, OutVideoSettings& s) {
  s.out_of_picture_mvs = vui.motion_vectors_over_pic_boundaries_flag;
  const i32 length = std::min(vui.log2_max_mv_length_horizontal, vui.log2_max_mv_length_vertical);
  s.search_range = std::max((1 << length) / 4 - 1, 0);
}

// What the stream doesn't say is still that of the defaults, which know nothing of its level.
void fit_defaults_to_level(const VuiValues& vui, OutVideoSettings& s) {
  s.search_range = std::min(s.search_range, level_max_vmv_range(s.level_id));
  if (vui.nal_hrd_parameters_present_flag || vui.vcl_hrd_parameters_present_flag) return;
  s.max_bit_rate = std::min(s.max_bit_rate, level_max_br(false, s.profile_id, s.level_id));
  s.bit_rate = std::min(s.bit_rate, s.max_bit_rate);
  set_cpb_bits(s, std::min(cpb_bits(s), level_max_cpb(false, s.profile_id, s.level_id)));
}

void apply_vui(const VuiValues& vui, OutVideoSettings& s) {
  u32 parts = 1;
  auto present = [&](i32 flag, u32 bit) {
    if (flag) parts |= bit;
    return flag != 0;
  };
  if (present(vui.aspect_ratio_info_present_flag, 0x2)) apply_aspect_ratio(vui, s);
  if (present(vui.overscan_info_present_flag, 0x4)) s.overscan_appropriate = vui.overscan_appropriate_flag;
  if (present(vui.video_signal_type_present_flag, 0x8)) {
    s.video_format = std::min(vui.video_format, 5);
    s.video_full_range = vui.video_full_range_flag;
    s.convert_pixel_range = vui.video_full_range_flag ? 4 : 3;
  }
  if (present(vui.colour_description_present_flag, 0x10)) {
    s.colour_primaries = vui.colour_primaries;
    s.transfer_characteristics = vui.transfer_characteristics;
    s.matrix_coefficients = vui.matrix_coefficients;
  }
  if (present(vui.timing_info_present_flag, 0x40)) apply_timing(vui, s);
  present(vui.pic_struct_present_flag, 0x200);
  present(vui.nal_hrd_parameters_present_flag, 0x80);
  present(vui.vcl_hrd_parameters_present_flag, 0x100);
  apply_hrd(vui, s);
  if (present(vui.bitstream_restriction_flag, 0x400)) apply_restriction(vui, s);
  apply_reordering(vui, s);
  s.vui_presentation = parts;
}

}  // namespace

RbspReader::RbspReader(std::span<const u8> nal_unit) {
  bytes_.reserve(nal_unit.size());
  int zeroes = 0;
  for (u8 byte : nal_unit) {
    if (zeroes >= 2 && byte == 3) {
      zeroes = 0;
      continue;
    }
    bytes_.push_back(byte);
    zeroes = byte ? 0 : zeroes + 1;
  }
  while (!bytes_.empty() && bytes_.back() == 0) bytes_.pop_back();
  if (!bytes_.empty()) end_ = 8 * bytes_.size() - 1 - static_cast<size_t>(std::countr_zero(bytes_.back()));
}

u32 RbspReader::bits(int count) {
  if (!ok_ || position_ + static_cast<size_t>(count) > end_) {
    ok_ = false;
    return 0;
  }
  u32 value = 0;
  for (int i = 0; i < count; ++i, ++position_)
    value = value << 1 | (bytes_[position_ / 8] >> (7 - position_ % 8) & 1);
  return value;
}

i32 RbspReader::ue(i32 max) {
  int zeroes = 0;
  while (ok_ && zeroes < 32 && !flag()) ++zeroes;
  const u64 value = zeroes < 32 ? (u64{1} << zeroes) - 1 + bits(zeroes) : u64{INT32_MAX} + 1;
  if (value > static_cast<u64>(max)) ok_ = false;
  return ok_ ? static_cast<i32>(value) : 0;
}

i32 RbspReader::se(i32 min, i32 max) {
  const i64 code = ue(INT32_MAX);
  const i64 value = code % 2 ? (code + 1) / 2 : -(code / 2);
  if (value < min || value > max) ok_ = false;
  return ok_ ? static_cast<i32>(value) : 0;
}

std::span<const u8> next_nal_unit(std::span<const u8>& stream) {
  constexpr u8 kStartCode[] = {0, 0, 1};
  auto find = [&](std::span<const u8> bytes) {
    return std::search(bytes.begin(), bytes.end(), std::begin(kStartCode), std::end(kStartCode));
  };
  const auto start = find(stream);
  if (start == stream.end()) return stream = {};
  const std::span<const u8> rest(start + 3, stream.end());
  const auto end = find(rest);
  stream = std::span<const u8>(end, rest.end());
  return {rest.begin(), end};
}

bool parse_sps(RbspReader& r, SpsValues& sps) {
  sps = {};
  sps.profile_idc = r.bits(8);
  sps.constraint_set0_flag = r.flag();
  sps.constraint_set1_flag = r.flag();
  sps.constraint_set2_flag = r.flag();
  sps.constraint_set3_flag = r.flag();
  r.bits(4);
  sps.level_idc = r.bits(8);
  sps.seq_parameter_set_id = r.ue(31);
  sps.chroma_format_idc = 1;
  if (has_chroma_fields(sps.profile_idc)) {
    sps.chroma_format_idc = r.ue(3);
    if (sps.chroma_format_idc == 3) sps.separate_colour_plane_flag = r.flag();
    sps.bit_depth_luma_minus8 = r.ue(6);
    sps.bit_depth_chroma_minus8 = r.ue(6);
    sps.qpprime_y_zero_transform_bypass_flag = r.flag();
    parse_scaling_lists(r, sps.chroma_format_idc == 3 ? 12 : 8, sps.scaling);
  }
  parse_picture_order(r, sps);
  sps.max_num_ref_frames = r.ue(16);
  sps.gaps_in_frame_num_value_allowed_flag = r.flag();
  sps.pic_width_in_mbs_minus1 = r.ue(kMaxMbs - 1);
  sps.pic_height_in_map_units_minus1 = r.ue(kMaxMbs - 1);
  sps.frame_mbs_only_flag = r.flag();
  if (!sps.frame_mbs_only_flag) sps.mb_adaptive_frame_field_flag = r.flag();
  sps.direct_8x8_inference_flag = r.flag();
  sps.frame_cropping_flag = r.flag();
  if (sps.frame_cropping_flag) {
    sps.frame_crop_left_offset = r.ue(INT32_MAX);
    sps.frame_crop_right_offset = r.ue(INT32_MAX);
    sps.frame_crop_top_offset = r.ue(INT32_MAX);
    sps.frame_crop_bottom_offset = r.ue(INT32_MAX);
  }
  sps.vui_parameters_present_flag = r.flag();
  if (sps.vui_parameters_present_flag && !parse_vui(r, sps.vui)) return false;
  const Size size = cropped_size(sps);
  sps.valid = r.ok() && size.width > 0 && size.height > 0;
  return sps.valid;
}

bool parse_pps(RbspReader& r, const SpsValues& sps, PpsRecord& pps) {
  pps = {};
  pps.pic_parameter_set_id = r.ue(255);
  pps.seq_parameter_set_id = r.ue(31);
  pps.entropy_coding_mode_flag = r.flag();
  pps.bottom_field_pic_order_in_frame_present_flag = r.flag();
  pps.num_slice_groups_minus1 = r.ue(7);
  if (pps.seq_parameter_set_id != sps.seq_parameter_set_id || pps.num_slice_groups_minus1) return false;
  pps.num_ref_idx_l0_default_active_minus1 = r.ue(31);
  pps.num_ref_idx_l1_default_active_minus1 = r.ue(31);
  pps.weighted_pred_flag = r.flag();
  pps.weighted_bipred_idc = r.bits(2);
  pps.pic_init_qp_minus26 = r.se(-62, 25);
  pps.pic_init_qs_minus26 = r.se(-26, 25);
  pps.chroma_qp_index_offset = pps.second_chroma_qp_index_offset = r.se(-12, 12);
  pps.deblocking_filter_control_present_flag = r.flag();
  pps.constrained_intra_pred_flag = r.flag();
  pps.redundant_pic_cnt_present_flag = r.flag();
  if (r.ok() && r.more_rbsp_data()) {
    pps.transform_8x8_mode_flag = r.flag();
    const int large_lists = sps.chroma_format_idc == 3 ? 6 : 2;
    parse_scaling_lists(r, 6 + large_lists * pps.transform_8x8_mode_flag, pps.scaling);
    pps.second_chroma_qp_index_offset = r.se(-12, 12);
  }
  return r.ok();
}

bool derive_basic_params(const SpsValues& sps, BasicParams& params, ErrorPrinter err_printf) {
  constexpr i32 kProfileIdc[] = {66, 77, 0, 100, 110, 122};  // by profile_id
  const i32* found = std::find(std::begin(kProfileIdc), std::end(kProfileIdc), sps.profile_idc);
  const bool supported = found != std::end(kProfileIdc) && sps.profile_idc != 0;
  if (!supported)
    err_printf("H.264/AVC Error: profile %u is unsupported.", static_cast<u32>(sps.profile_idc));
  params.profile_id = supported ? static_cast<i32>(found - kProfileIdc) : 0;
  if (sps.profile_idc == 66 && !sps.constraint_set1_flag)
    err_printf(
        "H.264/AVC Error: Baseline profile is not supported without constraint_set1_flag set to 1 "
        "(Constrained Baseline supported only). Constrained Baseline profile will be set.");

  const Size size = cropped_size(sps);
  params.width = size.width;
  params.height = size.height;
  params.frame_rate = 30.0;
  if (sps.vui.timing_info_present_flag)
    params.frame_rate = sps.vui.time_scale / (2.0 * sps.vui.num_units_in_tick);
  params.interlace_mode = sps.frame_mbs_only_flag ? 0 : sps.mb_adaptive_frame_field_flag ? 2 : 1;
  return supported;
}

bool apply_sps_to_settings(const SpsValues& sps, OutVideoSettings& s, ErrorPrinter err_printf) {
  bool supported = true;
  auto refuse = [&](const char* format, i32 value) {
    err_printf(format, static_cast<u32>(value));
    supported = false;
  };

  s.level_id = public_level(sps);
  s.chroma_format = sps.chroma_format_idc + 1;
  s.bit_depth_luma = sps.bit_depth_luma_minus8 + 8;
  s.bit_depth_chroma = sps.bit_depth_chroma_minus8 + 8;
  if (sps.scaling.matrix_present_flag) apply_scaling_lists(sps.scaling, s);

  s.log2_max_frame_num = sps.log2_max_frame_num_minus4 + 4;
  if (sps.pic_order_cnt_type == 1)
    refuse("H.264/AVC Error: pic_order_cnt_type = %u is unsupported.", sps.pic_order_cnt_type);
  s.pic_order_cnt_type = sps.pic_order_cnt_type;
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

  s.vui_presentation = 1;
  if (sps.vui.chroma_loc_info_present_flag)
    refuse("H.264/AVC Error: chroma_loc_info_present_flag = %u is unsupported.", 1);
  if (sps.vui_parameters_present_flag) apply_vui(sps.vui, s);
  fit_defaults_to_level(sps.vui, s);
  return supported;
}

bool apply_pps_to_settings(const PpsRecord& pps, OutVideoSettings& s, ErrorPrinter err_printf) {
  s.entropy_coding_mode = pps.entropy_coding_mode_flag;
  s.bottom_field_pic_order = pps.bottom_field_pic_order_in_frame_present_flag;
  if (pps.num_ref_idx_l0_default_active_minus1 + 1 != s.num_reference_frames) {
    s.max_l0_active = pps.num_ref_idx_l0_default_active_minus1 + 1;
    s.max_l1_active = pps.num_ref_idx_l1_default_active_minus1 + 1;
    s.wp_all_references = 1;
  }
  s.me_weighted_p_mode = pps.weighted_pred_flag;
  if (pps.weighted_bipred_idc >= 2) {
    err_printf("H.264/AVC Error: weighted_bipred_idc = %u is unsupported.",
               static_cast<u32>(pps.weighted_bipred_idc));
    return false;
  }
  s.me_weighted_b_mode = pps.weighted_bipred_idc;
  s.pic_init_qp = std::max(pps.pic_init_qp_minus26 + 26, 0);
  s.pic_init_qs = pps.pic_init_qs_minus26 + 26;
  s.cb_offset = pps.chroma_qp_index_offset;
  s.cr_offset = pps.second_chroma_qp_index_offset;
  s.constrained_intra_pred = pps.constrained_intra_pred_flag;
  s.enable_intra_8x8 = s.enable_inter_8x8 = static_cast<u32>(pps.transform_8x8_mode_flag);
  if (!pps.scaling.matrix_present_flag) return true;
  err_printf("H.264/AVC Error: pic scaling matrices are not supported.");
  return false;
}

}  // namespace h264
