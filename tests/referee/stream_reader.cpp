#include "referee/stream_reader.h"

#include <algorithm>
#include <map>

namespace referee {
namespace {

enum UnitType {
  kSlice = 1,
  kIdrSlice = 5,
  kSei = 6,
  kSps = 7,
  kPps = 8,
  kDelimiter = 9,
  kEndOfSequence = 10,
  kEndOfStream = 11,
  kFiller = 12,
  kSpsExtension = 13,
  kAuxSlice = 19,
};

constexpr int kExtendedSar = 255;

[[noreturn]] void fail(const std::string& what) { throw ReadError(what); }

void expect(bool condition, const char* what) {
  if (!condition) fail(what);
}

// Inside a unit, 00 00 03 stands for 00 00 and is followed by a byte up to 3 or by the unit's end.
Bytes remove_emulation_prevention(const uint8_t* from, const uint8_t* end) {
  Bytes out;
  int zeros = 0;
  for (; from != end; ++from) {
    if (zeros == 2) {
      expect(*from >= 3, "start code inside a NAL unit");
      zeros = 0;
      if (*from == 3) {
        expect(from + 1 == end || from[1] <= 3, "emulation prevention byte without need");
        continue;
      }
    }
    zeros = *from ? 0 : zeros + 1;
    out.push_back(*from);
  }
  return out;
}

// The raster position of each entry of the zig-zag scan of a square block.
std::vector<int> zigzag(int size) {
  std::vector<int> scan;
  for (int diagonal = 0; diagonal < 2 * size - 1; ++diagonal)
    for (int i = 0; i <= diagonal; ++i) {
      const int x = diagonal % 2 ? diagonal - i : i, y = diagonal - x;
      if (x < size && y < size) scan.push_back(y * size + x);
    }
  return scan;
}

ScalingList read_scaling_list(BitReader& r, int size) {
  ScalingList list;
  list.present = r.u(1);
  if (!list.present) return list;
  const std::vector<int> scan = zigzag(size);
  list.values.resize(scan.size());
  int last = 8, next = 8;
  for (size_t i = 0; i < scan.size(); ++i) {
    if (next) {
      const int delta = r.se();
      expect(delta >= -128 && delta <= 127, "delta_scale out of range");
      next = (last + delta + 256) % 256;
      if (i == 0 && next == 0) {
        list.use_default = true;
        list.values.clear();
        return list;
      }
    }
    last = list.values[scan[i]] = next ? next : last;
  }
  return list;
}

std::vector<ScalingList> read_scaling_lists(BitReader& r, int count) {
  std::vector<ScalingList> lists;
  for (int i = 0; i < count; ++i) lists.push_back(read_scaling_list(r, i < 6 ? 4 : 8));
  return lists;
}

bool has_chroma_format(int profile_idc) {
  static constexpr int kProfiles[] = {100, 110, 122, 144, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135};
  return std::count(std::begin(kProfiles), std::end(kProfiles), profile_idc);
}

Hrd read_hrd(BitReader& r) {
  Hrd h;
  const uint32_t count = r.ue() + 1;
  expect(count <= 32, "cpb_cnt_minus1 above 31");
  h.bit_rate_scale = r.u(4);
  h.cpb_size_scale = r.u(4);
  for (uint32_t i = 0; i < count; ++i) {
    Hrd::Schedule s;
    s.bit_rate_value_minus1 = r.ue();
    s.cpb_size_value_minus1 = r.ue();
    s.cbr_flag = r.u(1);
    h.schedules.push_back(s);
  }
  h.initial_cpb_removal_delay_length_minus1 = r.u(5);
  h.cpb_removal_delay_length_minus1 = r.u(5);
  h.dpb_output_delay_length_minus1 = r.u(5);
  h.time_offset_length = r.u(5);
  return h;
}

void read_signal_type(BitReader& r, Vui& v) {
  v.video_signal_type_present_flag = r.u(1);
  if (!v.video_signal_type_present_flag) return;
  v.video_format = r.u(3);
  v.video_full_range_flag = r.u(1);
  v.colour_description_present_flag = r.u(1);
  if (!v.colour_description_present_flag) return;
  v.colour_primaries = r.u(8);
  v.transfer_characteristics = r.u(8);
  v.matrix_coefficients = r.u(8);
}

void read_restriction(BitReader& r, Vui& v) {
  v.bitstream_restriction_flag = r.u(1);
  if (!v.bitstream_restriction_flag) return;
  v.motion_vectors_over_pic_boundaries_flag = r.u(1);
  v.max_bytes_per_pic_denom = r.ue();
  v.max_bits_per_mb_denom = r.ue();
  v.log2_max_mv_length_horizontal = r.ue();
  v.log2_max_mv_length_vertical = r.ue();
  v.max_num_reorder_frames = r.ue();
  v.max_dec_frame_buffering = r.ue();
}

Vui read_vui(BitReader& r) {
  Vui v;
  v.aspect_ratio_info_present_flag = r.u(1);
  if (v.aspect_ratio_info_present_flag) {
    v.aspect_ratio_idc = r.u(8);
    if (v.aspect_ratio_idc == kExtendedSar) {
      v.sar_width = r.u(16);
      v.sar_height = r.u(16);
    }
  }
  v.overscan_info_present_flag = r.u(1);
  if (v.overscan_info_present_flag) v.overscan_appropriate_flag = r.u(1);
  read_signal_type(r, v);
  v.chroma_loc_info_present_flag = r.u(1);
  if (v.chroma_loc_info_present_flag) {
    v.chroma_sample_loc_type_top_field = r.ue();
    v.chroma_sample_loc_type_bottom_field = r.ue();
  }
  v.timing_info_present_flag = r.u(1);
  if (v.timing_info_present_flag) {
    v.num_units_in_tick = r.u(32);
    v.time_scale = r.u(32);
    expect(v.num_units_in_tick && v.time_scale, "timing information of 0");
    v.fixed_frame_rate_flag = r.u(1);
  }
  v.nal_hrd_parameters_present_flag = r.u(1);
  if (v.nal_hrd_parameters_present_flag) v.nal_hrd = read_hrd(r);
  v.vcl_hrd_parameters_present_flag = r.u(1);
  if (v.vcl_hrd_parameters_present_flag) v.vcl_hrd = read_hrd(r);
  if (v.hrd()) v.low_delay_hrd_flag = r.u(1);
  v.pic_struct_present_flag = r.u(1);
  read_restriction(r, v);
  return v;
}

// An SEI payload that doesn't end on a byte boundary takes a 1 and zeros.
void expect_payload_end(BitReader& r) {
  if (!r.aligned()) {
    expect(r.u(1) == 1, "SEI payload: alignment without its 1 bit");
    while (!r.aligned()) expect(r.u(1) == 0, "SEI payload: alignment bit set");
  }
  expect(r.bits_left() == 0, "SEI payload longer than its syntax");
}

ClockTimestamp read_clock_timestamp(BitReader& r, int time_offset_length) {
  ClockTimestamp t;
  t.ct_type = r.u(2);
  t.nuit_field_based_flag = r.u(1);
  t.counting_type = r.u(5);
  t.full_timestamp_flag = r.u(1);
  t.discontinuity_flag = r.u(1);
  t.cnt_dropped_flag = r.u(1);
  t.n_frames = r.u(8);
  if (t.full_timestamp_flag) {
    t.seconds = r.u(6);
    t.minutes = r.u(6);
    t.hours = r.u(5);
  } else if (r.u(1)) {
    t.seconds = r.u(6);
    if (r.u(1)) {
      t.minutes = r.u(6);
      if (r.u(1)) t.hours = r.u(5);
    }
  }
  expect(t.seconds < 60 && t.minutes < 60 && t.hours < 24, "clock timestamp out of range");
  if (time_offset_length) {
    const uint32_t value = r.u(time_offset_length);
    const int unused = 32 - time_offset_length;
    t.time_offset = static_cast<int32_t>(value << unused) >> unused;
  }
  return t;
}

void read_modifications(BitReader& r, SliceHeader& h, int list) {
  h.ref_pic_list_modification_flag[list] = r.u(1);
  if (!h.ref_pic_list_modification_flag[list]) return;
  for (;;) {
    const int idc = r.ue();
    expect(idc <= 3, "modification_of_pic_nums_idc above 3");
    if (idc == 3) return;
    h.modifications[list].push_back({idc, static_cast<int>(r.ue())});
    expect(static_cast<int>(h.modifications[list].size()) <= h.num_ref_idx_active[list],
           "more list modifications than references");
  }
}

SliceHeader::Weight read_weight(BitReader& r, int flag, int denom) {
  SliceHeader::Weight w{flag, 1 << denom, 0};
  if (!flag) return w;
  w.weight = r.se();
  w.offset = r.se();
  expect(w.weight >= -128 && w.weight <= 127 && w.offset >= -128 && w.offset <= 127,
         "prediction weight or offset out of range");
  return w;
}

void read_weight_table(BitReader& r, SliceHeader& h) {
  const bool chroma = h.sps->chroma_format_idc && !h.sps->separate_colour_plane_flag;
  h.has_weight_table = true;
  h.luma_log2_weight_denom = r.ue();
  if (chroma) h.chroma_log2_weight_denom = r.ue();
  expect(h.luma_log2_weight_denom <= 7 && h.chroma_log2_weight_denom <= 7, "log2_weight_denom above 7");
  for (int list = 0; list < 2; ++list)
    for (int i = 0; i < h.num_ref_idx_active[list]; ++i) {
      std::array<SliceHeader::Weight, 3> w;
      w[0] = read_weight(r, r.u(1), h.luma_log2_weight_denom);
      const int chroma_flag = chroma ? r.u(1) : 0;
      for (int c = 1; c < 3; ++c) w[c] = read_weight(r, chroma_flag, h.chroma_log2_weight_denom);
      h.weights[list].push_back(w);
    }
}

void read_marking(BitReader& r, SliceHeader& h) {
  if (h.idr) {
    h.no_output_of_prior_pics_flag = r.u(1);
    h.long_term_reference_flag = r.u(1);
    return;
  }
  h.adaptive_ref_pic_marking_mode_flag = r.u(1);
  if (!h.adaptive_ref_pic_marking_mode_flag) return;
  for (;;) {
    SliceHeader::Marking m{static_cast<int>(r.ue()), {}};
    expect(m.operation <= 6, "memory_management_control_operation above 6");
    if (m.operation == 0) return;
    if (m.operation != 5) m.value[0] = r.ue();
    if (m.operation == 3) m.value[1] = r.ue();
    h.marking.push_back(m);
  }
}

void read_picture_order(BitReader& r, SliceHeader& h) {
  const bool with_delta = h.pps->bottom_field_pic_order_in_frame_present_flag && !h.field_pic_flag;
  if (h.sps->pic_order_cnt_type == 0) {
    h.pic_order_cnt_lsb = r.u(h.sps->log2_max_pic_order_cnt_lsb_minus4 + 4);
    if (with_delta) h.delta_pic_order_cnt_bottom = r.se();
  } else if (h.sps->pic_order_cnt_type == 1 && !h.sps->delta_pic_order_always_zero_flag) {
    r.se();
    if (with_delta) r.se();
  }
}

void read_references(BitReader& r, SliceHeader& h) {
  const int lists = h.kind() == kSliceKindI ? 0 : h.kind() == kSliceKindB ? 2 : 1;
  if (lists == 0) return;
  for (int i = 0; i < lists; ++i) h.num_ref_idx_active[i] = h.pps->num_ref_idx_default_active_minus1[i] + 1;
  h.num_ref_idx_active_override_flag = r.u(1);
  if (h.num_ref_idx_active_override_flag)
    for (int i = 0; i < lists; ++i) h.num_ref_idx_active[i] = r.ue() + 1;
  for (int i = 0; i < lists; ++i)
    expect(h.num_ref_idx_active[i] <= (h.field_pic_flag ? 32 : 16), "too many active references");
  for (int i = 0; i < lists; ++i) read_modifications(r, h, i);
  if (lists == 2 ? h.pps->weighted_bipred_idc == 1 : h.pps->weighted_pred_flag) read_weight_table(r, h);
}

void read_deblocking(BitReader& r, SliceHeader& h) {
  if (!h.pps->deblocking_filter_control_present_flag) return;
  h.disable_deblocking_filter_idc = r.ue();
  expect(h.disable_deblocking_filter_idc <= 2, "disable_deblocking_filter_idc above 2");
  if (h.disable_deblocking_filter_idc == 1) return;
  for (int* offset : {&h.slice_alpha_c0_offset_div2, &h.slice_beta_offset_div2}) {
    *offset = r.se();
    expect(*offset >= -6 && *offset <= 6, "deblocking offset out of range");
  }
}

bool is_slice(int type) { return type == kSlice || type == kIdrSlice; }

// Clause 7.4.1.2.3: the units that begin an access unit when they follow the slices of a picture.
bool opens_access_unit(int type) {
  return (type >= kSei && type <= kDelimiter) || (type >= 14 && type <= 18);
}

// Clause 7.4.1.2.4. Different parameter sets and order counts are among the differences listed there.
bool same_picture(const SliceHeader& a, const SliceHeader& b) {
  return a.frame_num == b.frame_num && a.pps->pic_parameter_set_id == b.pps->pic_parameter_set_id &&
         a.field_pic_flag == b.field_pic_flag && a.bottom_field_flag == b.bottom_field_flag &&
         !a.nal_ref_idc == !b.nal_ref_idc && a.idr == b.idr && a.idr_pic_id == b.idr_pic_id &&
         a.pic_order_cnt_lsb == b.pic_order_cnt_lsb &&
         a.delta_pic_order_cnt_bottom == b.delta_pic_order_cnt_bottom;
}

class StreamParser {
 public:
  std::vector<AccessUnit> Parse(const Bytes& stream) {
    for (NalUnit& unit : split_units(stream)) Add(std::move(unit));
    for (size_t i = 0; i < result_.size(); ++i)
      result_[i].size = (i + 1 < result_.size() ? result_[i + 1].offset : stream.size()) - result_[i].offset;
    return std::move(result_);
  }

 private:
  void Add(NalUnit unit) {
    if (is_slice(unit.type)) return AddSlice(std::move(unit));
    if (result_.empty() || (opens_access_unit(unit.type) && !result_.back().slices.empty())) Open(unit);
    ReadHeaders(unit);
    result_.back().units.push_back(std::move(unit));
  }

  void AddSlice(NalUnit unit) {
    BitReader r(unit.rbsp);
    r.ue();
    r.ue();
    const auto pps = pps_.find(r.ue());
    expect(pps != pps_.end(), "slice without its picture parameter set");
    const auto sps = sps_.find(pps->second->seq_parameter_set_id);
    expect(sps != sps_.end(), "slice without its sequence parameter set");
    SliceHeader header = read_slice_header(unit, sps->second, pps->second);
    if (result_.empty() ||
        (!result_.back().slices.empty() && !same_picture(result_.back().slices.back(), header)))
      Open(unit);
    result_.back().slices.push_back(std::move(header));
    result_.back().units.push_back(std::move(unit));
  }

  void ReadHeaders(const NalUnit& unit) {
    if (unit.type == kSps) {
      auto sps = std::make_shared<const Sps>(read_sps(unit.rbsp));
      sps_[sps->seq_parameter_set_id] = sps;
    } else if (unit.type == kPps) {
      BitReader r(unit.rbsp);
      r.ue();
      const auto sps = sps_.find(r.ue());
      expect(sps != sps_.end(), "picture parameter set without its sequence parameter set");
      auto pps = std::make_shared<const Pps>(read_pps(unit.rbsp, *sps->second));
      pps_[pps->pic_parameter_set_id] = pps;
    } else if (unit.type == kSpsExtension) {
      read_sps_extension(unit.rbsp);
    } else if (unit.type == kSei) {
      for (SeiMessage& m : read_sei(unit.rbsp)) result_.back().sei.push_back(std::move(m));
    }
  }

  void Open(const NalUnit& unit) {
    result_.emplace_back();
    result_.back().offset = unit.offset;
  }

  std::map<uint32_t, std::shared_ptr<const Sps>> sps_;
  std::map<uint32_t, std::shared_ptr<const Pps>> pps_;
  std::vector<AccessUnit> result_;
};

}  // namespace

// ---- Bits ----------------------------------------------------------------------------------------------

uint32_t BitReader::u(int bits) {
  if (bits_left() < static_cast<size_t>(bits)) fail("read past the end of the data");
  uint64_t value = 0;
  for (; bits > 0; --bits, ++position_)
    value = value << 1 | (bytes_[position_ / 8] >> (7 - position_ % 8) & 1);
  return static_cast<uint32_t>(value);
}

uint32_t BitReader::ue() {
  int zeros = 0;
  while (!u(1))
    if (++zeros > 31) fail("Exp-Golomb code above 32 bits");
  return static_cast<uint32_t>((uint64_t{1} << zeros) - 1) + u(zeros);
}

int32_t BitReader::se() {
  const uint32_t code = ue();
  return code % 2 ? static_cast<int32_t>(code / 2 + 1) : -static_cast<int32_t>(code / 2);
}

bool BitReader::more_rbsp_data() const {
  size_t last = bits_;
  while (last > position_ && !(bytes_[(last - 1) / 8] >> (7 - (last - 1) % 8) & 1)) --last;
  return last > position_ + 1;
}

void BitReader::expect_trailing_bits() {
  expect(bits_left() >= 1 && bits_left() <= 8, "data left behind the syntax of a unit");
  expect(u(1) == 1, "no stop bit");
  expect(u(static_cast<int>(bits_left())) == 0, "bits set behind the stop bit");
}

// ---- NAL units -----------------------------------------------------------------------------------------

std::vector<NalUnit> split_units(const Bytes& s) {
  std::vector<size_t> codes;  // positions of 00 00 01
  for (size_t i = 0; i + 3 <= s.size(); ++i)
    if (s[i] == 0 && s[i + 1] == 0 && s[i + 2] == 1) codes.push_back(i);
  if (codes.empty() && !s.empty()) fail("no start code");

  std::vector<NalUnit> units;
  for (size_t n = 0; n < codes.size(); ++n) {
    const size_t payload = codes[n] + 3;
    const auto begins_at = [&](size_t code) { return code > 0 && s[code - 1] == 0 ? code - 1 : code; };
    const size_t next = n + 1 < codes.size() ? begins_at(codes[n + 1]) : s.size();
    size_t end = next;
    while (end > payload && s[end - 1] == 0) --end;
    expect(end > payload, "empty NAL unit");
    expect(s[payload] < 128, "forbidden_zero_bit set");

    NalUnit u;
    u.offset = begins_at(codes[n]);
    expect(n > 0 || u.offset == 0, "bytes ahead of the first start code");
    u.size = end - u.offset;
    u.zeros_behind = next - end;
    u.ref_idc = s[payload] >> 5;
    u.type = s[payload] & 31;
    u.rbsp = remove_emulation_prevention(&s[payload] + 1, s.data() + end);
    if (is_slice(u.type) || u.type == kAuxSlice)
      for (; u.rbsp.size() > 1 && u.rbsp.back() == 0; ++u.cabac_zero_words)
        u.rbsp.resize(u.rbsp.size() - std::min<size_t>(2, u.rbsp.size()));
    units.push_back(std::move(u));
  }
  return units;
}

// ---- Parameter sets ------------------------------------------------------------------------------------

int64_t Hrd::bit_rate(int i) const {
  return (int64_t{schedules.at(i).bit_rate_value_minus1} + 1) << (6 + bit_rate_scale);
}
int64_t Hrd::cpb_size(int i) const {
  return (int64_t{schedules.at(i).cpb_size_value_minus1} + 1) << (4 + cpb_size_scale);
}

const Hrd* Vui::hrd() const {
  return nal_hrd_parameters_present_flag ? &nal_hrd : vcl_hrd_parameters_present_flag ? &vcl_hrd : nullptr;
}

int Sps::width() const {
  const int unit = chroma_format_idc == 1 || chroma_format_idc == 2 ? 2 : 1;
  return 16 * (pic_width_in_mbs_minus1 + 1) - unit * (crop_left + crop_right);
}
int Sps::height() const {
  const int unit = (chroma_format_idc == 1 ? 2 : 1) * (2 - frame_mbs_only_flag);
  return 16 * (2 - frame_mbs_only_flag) * (pic_height_in_map_units_minus1 + 1) -
         unit * (crop_top + crop_bottom);
}

Sps read_sps(const Bytes& rbsp) {
  BitReader r(rbsp);
  Sps s;
  s.profile_idc = r.u(8);
  s.constraint_flags = r.u(8);
  expect((s.constraint_flags & 3) == 0, "reserved_zero_2bits set");
  s.level_idc = r.u(8);
  s.seq_parameter_set_id = r.ue();
  s.high_profile_syntax = has_chroma_format(s.profile_idc);
  if (s.high_profile_syntax) {
    s.chroma_format_idc = r.ue();
    if (s.chroma_format_idc == 3) s.separate_colour_plane_flag = r.u(1);
    s.bit_depth_luma_minus8 = r.ue();
    s.bit_depth_chroma_minus8 = r.ue();
    s.qpprime_y_zero_transform_bypass_flag = r.u(1);
    s.seq_scaling_matrix_present_flag = r.u(1);
    if (s.seq_scaling_matrix_present_flag)
      s.scaling = read_scaling_lists(r, s.chroma_format_idc == 3 ? 12 : 8);
  }
  s.log2_max_frame_num_minus4 = r.ue();
  s.pic_order_cnt_type = r.ue();
  expect(s.log2_max_frame_num_minus4 <= 12 && s.pic_order_cnt_type <= 2, "picture numbering out of range");
  if (s.pic_order_cnt_type == 0) {
    s.log2_max_pic_order_cnt_lsb_minus4 = r.ue();
    expect(s.log2_max_pic_order_cnt_lsb_minus4 <= 12, "log2_max_pic_order_cnt_lsb_minus4 above 12");
  } else if (s.pic_order_cnt_type == 1) {
    s.delta_pic_order_always_zero_flag = r.u(1);
    r.se();
    r.se();
    for (uint32_t n = r.ue(); n > 0; --n) r.se();
  }
  s.max_num_ref_frames = r.ue();
  s.gaps_in_frame_num_value_allowed_flag = r.u(1);
  s.pic_width_in_mbs_minus1 = r.ue();
  s.pic_height_in_map_units_minus1 = r.ue();
  s.frame_mbs_only_flag = r.u(1);
  if (!s.frame_mbs_only_flag) s.mb_adaptive_frame_field_flag = r.u(1);
  s.direct_8x8_inference_flag = r.u(1);
  expect(s.frame_mbs_only_flag || s.direct_8x8_inference_flag, "fields without direct_8x8_inference_flag");
  s.frame_cropping_flag = r.u(1);
  if (s.frame_cropping_flag)
    for (int* offset : {&s.crop_left, &s.crop_right, &s.crop_top, &s.crop_bottom}) *offset = r.ue();
  s.vui_parameters_present_flag = r.u(1);
  if (s.vui_parameters_present_flag) s.vui = read_vui(r);
  r.expect_trailing_bits();
  return s;
}

SpsExtension read_sps_extension(const Bytes& rbsp) {
  BitReader r(rbsp);
  SpsExtension e;
  e.seq_parameter_set_id = r.ue();
  e.aux_format_idc = r.ue();
  if (e.aux_format_idc) {
    e.bit_depth_aux_minus8 = r.ue();
    e.alpha_incr_flag = r.u(1);
    e.alpha_opaque_value = r.u(e.bit_depth_aux_minus8 + 9);
    e.alpha_transparent_value = r.u(e.bit_depth_aux_minus8 + 9);
  }
  e.additional_extension_flag = r.u(1);
  r.expect_trailing_bits();
  return e;
}

Pps read_pps(const Bytes& rbsp, const Sps& sps) {
  BitReader r(rbsp);
  Pps p;
  p.pic_parameter_set_id = r.ue();
  p.seq_parameter_set_id = r.ue();
  p.entropy_coding_mode_flag = r.u(1);
  p.bottom_field_pic_order_in_frame_present_flag = r.u(1);
  expect(r.ue() == 0, "more than one slice group: not read here");
  for (int& count : p.num_ref_idx_default_active_minus1) count = r.ue();
  p.weighted_pred_flag = r.u(1);
  p.weighted_bipred_idc = r.u(2);
  p.pic_init_qp_minus26 = r.se();
  p.pic_init_qs_minus26 = r.se();
  p.chroma_qp_index_offset = p.second_chroma_qp_index_offset = r.se();
  p.deblocking_filter_control_present_flag = r.u(1);
  p.constrained_intra_pred_flag = r.u(1);
  p.redundant_pic_cnt_present_flag = r.u(1);
  p.high_profile_syntax = r.more_rbsp_data();
  if (p.high_profile_syntax) {
    p.transform_8x8_mode_flag = r.u(1);
    p.pic_scaling_matrix_present_flag = r.u(1);
    const int lists_8x8 = !p.transform_8x8_mode_flag ? 0 : sps.chroma_format_idc == 3 ? 6 : 2;
    if (p.pic_scaling_matrix_present_flag) p.scaling = read_scaling_lists(r, 6 + lists_8x8);
    p.second_chroma_qp_index_offset = r.se();
  }
  r.expect_trailing_bits();
  return p;
}

// ---- SEI messages --------------------------------------------------------------------------------------

std::vector<SeiMessage> read_sei(const Bytes& rbsp) {
  BitReader r(rbsp);
  const auto read_number = [&r] {
    int value = 0, byte;
    do value += byte = r.u(8);
    while (byte == 255);
    return value;
  };
  std::vector<SeiMessage> messages;
  do {
    SeiMessage m;
    m.type = read_number();
    const size_t size = read_number();
    expect(size * 8 < r.bits_left(), "SEI payload longer than its unit");
    const uint8_t* from = rbsp.data() + r.position() / 8;
    m.payload.assign(from, from + size);
    for (size_t i = 0; i < size; ++i) r.u(8);
    messages.push_back(std::move(m));
  } while (r.more_rbsp_data());
  r.expect_trailing_bits();
  return messages;
}

BufferingPeriod read_buffering_period(const Bytes& payload, const Sps& sps) {
  BitReader r(payload);
  BufferingPeriod b;
  b.seq_parameter_set_id = r.ue();
  const auto read_delays = [&r](const Hrd& hrd) {
    std::vector<BufferingPeriod::Delay> delays;
    const int length = hrd.initial_cpb_removal_delay_length_minus1 + 1;
    for (size_t i = 0; i < hrd.schedules.size(); ++i) {
      const uint32_t delay = r.u(length);
      delays.push_back({delay, r.u(length)});
    }
    return delays;
  };
  if (sps.vui.nal_hrd_parameters_present_flag) b.nal = read_delays(sps.vui.nal_hrd);
  if (sps.vui.vcl_hrd_parameters_present_flag) b.vcl = read_delays(sps.vui.vcl_hrd);
  expect_payload_end(r);
  return b;
}

PicTiming read_pic_timing(const Bytes& payload, const Sps& sps) {
  static constexpr int kClockTimestamps[9] = {1, 1, 1, 2, 2, 3, 3, 2, 3};
  BitReader r(payload);
  PicTiming t;
  const Hrd* hrd = sps.vui.hrd();
  if (hrd) {
    t.cpb_removal_delay = r.u(hrd->cpb_removal_delay_length_minus1 + 1);
    t.dpb_output_delay = r.u(hrd->dpb_output_delay_length_minus1 + 1);
  }
  if (sps.vui.pic_struct_present_flag) {
    t.pic_struct = r.u(4);
    expect(t.pic_struct <= 8, "pic_struct above 8");
    for (int i = 0; i < kClockTimestamps[t.pic_struct]; ++i)
      if (r.u(1)) t.timestamps.push_back(read_clock_timestamp(r, hrd ? hrd->time_offset_length : 24));
  }
  expect_payload_end(r);
  return t;
}

PanScanRect read_pan_scan_rect(const Bytes& payload) {
  BitReader r(payload);
  PanScanRect p;
  p.id = r.ue();
  p.cancel_flag = r.u(1);
  if (!p.cancel_flag) {
    const uint32_t count = r.ue() + 1;
    expect(count <= 3, "pan_scan_cnt_minus1 above 2");
    for (uint32_t i = 0; i < count; ++i) {
      PanScanRect::Offsets o;
      for (int* offset : {&o.left, &o.right, &o.top, &o.bottom}) *offset = r.se();
      p.rectangles.push_back(o);
    }
    p.repetition_period = r.ue();
  }
  expect_payload_end(r);
  return p;
}

RecoveryPoint read_recovery_point(const Bytes& payload) {
  BitReader r(payload);
  RecoveryPoint p;
  p.recovery_frame_cnt = r.ue();
  p.exact_match_flag = r.u(1);
  p.broken_link_flag = r.u(1);
  p.changing_slice_group_idc = r.u(2);
  expect_payload_end(r);
  return p;
}

FramePacking read_frame_packing(const Bytes& payload) {
  BitReader r(payload);
  FramePacking f;
  f.id = r.ue();
  f.cancel_flag = r.u(1);
  if (!f.cancel_flag) {
    f.type = r.u(7);
    f.quincunx_sampling_flag = r.u(1);
    f.content_interpretation_type = r.u(6);
    f.flags = r.u(6);
    if (!f.quincunx_sampling_flag && f.type != 5)
      for (int& position : f.grid_position) position = r.u(4);
    expect(r.u(8) == 0, "frame_packing_arrangement_reserved_byte set");
    f.repetition_period = r.ue();
  }
  expect(r.u(1) == 0, "frame_packing_arrangement_extension_flag set");
  expect_payload_end(r);
  return f;
}

MasteringDisplay read_mastering_display(const Bytes& payload) {
  BitReader r(payload);
  MasteringDisplay m;
  for (int c = 0; c < 3; ++c) {
    m.primaries_x[c] = r.u(16);
    m.primaries_y[c] = r.u(16);
  }
  m.white_point_x = r.u(16);
  m.white_point_y = r.u(16);
  m.max_luminance = r.u(32);
  m.min_luminance = r.u(32);
  expect_payload_end(r);
  return m;
}

ContentLightLevel read_content_light_level(const Bytes& payload) {
  BitReader r(payload);
  ContentLightLevel c;
  c.max_content_light_level = r.u(16);
  c.max_pic_average_light_level = r.u(16);
  expect_payload_end(r);
  return c;
}

// ---- Slices and access units ---------------------------------------------------------------------------

SliceHeader read_slice_header(const NalUnit& unit, std::shared_ptr<const Sps> sps,
                              std::shared_ptr<const Pps> pps) {
  BitReader r(unit.rbsp);
  SliceHeader h;
  h.sps = std::move(sps);
  h.pps = std::move(pps);
  h.nal_ref_idc = unit.ref_idc;
  h.idr = unit.type == kIdrSlice;
  expect(!h.idr || h.nal_ref_idc, "IDR picture with nal_ref_idc 0");
  h.first_mb_in_slice = r.ue();
  h.slice_type = r.ue();
  expect(h.slice_type <= 9 && h.slice_type % 5 <= kSliceKindI, "slice_type not read here");
  expect(static_cast<int>(r.ue()) == h.pps->pic_parameter_set_id, "slice of another picture parameter set");
  if (h.sps->separate_colour_plane_flag) r.u(2);
  h.frame_num = r.u(h.sps->log2_max_frame_num_minus4 + 4);
  if (!h.sps->frame_mbs_only_flag) {
    h.field_pic_flag = r.u(1);
    if (h.field_pic_flag) h.bottom_field_flag = r.u(1);
  }
  if (h.idr) h.idr_pic_id = r.ue();
  read_picture_order(r, h);
  if (h.pps->redundant_pic_cnt_present_flag) expect(r.ue() == 0, "redundant picture: not read here");
  if (h.kind() == kSliceKindB) h.direct_spatial_mv_pred_flag = r.u(1);
  read_references(r, h);
  if (h.nal_ref_idc) read_marking(r, h);
  if (h.pps->entropy_coding_mode_flag && h.kind() != kSliceKindI) h.cabac_init_idc = r.ue();
  h.slice_qp_delta = r.se();
  read_deblocking(r, h);
  if (h.pps->entropy_coding_mode_flag)
    while (!r.aligned()) expect(r.u(1) == 1, "cabac_alignment_one_bit is 0");
  h.data_bit = r.position();
  return h;
}

const SeiMessage* AccessUnit::find_sei(int type) const {
  const auto it = std::find_if(sei.begin(), sei.end(), [&](const SeiMessage& m) { return m.type == type; });
  return it == sei.end() ? nullptr : &*it;
}

std::string AccessUnit::layout() const {
  static const std::map<int, std::string> kNames = {
      {kSlice, "SLICE"},   {kIdrSlice, "IDR"},     {kSei, "SEI"},           {kSps, "SPS"},
      {kPps, "PPS"},       {kDelimiter, "AUD"},    {kEndOfSequence, "EOS"}, {kEndOfStream, "END"},
      {kFiller, "FILLER"}, {kSpsExtension, "EXT"}, {kAuxSlice, "AUX"},
  };
  std::string text;
  for (const NalUnit& u : units) {
    const auto name = kNames.find(u.type);
    text += (text.empty() ? "" : " ") + (name == kNames.end() ? std::to_string(u.type) : name->second);
  }
  return text;
}

std::vector<AccessUnit> read_stream(const Bytes& stream) { return StreamParser().Parse(stream); }

}  // namespace referee
