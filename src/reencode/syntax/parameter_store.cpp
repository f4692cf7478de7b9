#include "reencode/syntax/parameter_store.h"

#include <algorithm>
#include <tuple>

#include "syntax/sei/payloads.h"

namespace h264 {
namespace {

// Enough for any set without a map of slice groups. What is kept is read again at every change of its SPS and
// every new start, which a stream can ask for with a few bytes.
constexpr size_t kMostKeptBytes = 8192;

// Stands in while a picture parameter set has come before its sequence's.
SpsValues provisional_sps(i32 id) {
  SpsValues sps{};
  sps.profile_idc = kProfileHigh;
  sps.chroma_format_idc = 1;
  sps.seq_parameter_set_id = id;
  return sps;
}

// What tells how and when the pictures are to be shown, and where their timing messages have the field order.
auto appearance(const VuiValues& v) {
  const HrdParameters* hrd = hrd_in_force(v);
  const i32 delay_bits =
      hrd ? hrd->cpb_removal_delay_length_minus1 + hrd->dpb_output_delay_length_minus1 + 2 : 0;
  return std::tuple(v.aspect_ratio_idc, v.sar_width, v.sar_height, v.video_full_range_flag,
                    v.colour_primaries, v.transfer_characteristics, v.matrix_coefficients,
                    v.pic_struct_present_flag, delay_bits, v.timing_info_present_flag, v.num_units_in_tick,
                    v.time_scale, v.fixed_frame_rate_flag, v.bitstream_restriction_flag,
                    v.max_num_reorder_frames, v.max_dec_frame_buffering);
}

}  // namespace

bool same_sequence(const SpsValues& a, const SpsValues& b) {
  SpsValues other = b;
  other.irregular = a.irregular;
  other.vui_parameters_present_flag = a.vui_parameters_present_flag;
  other.vui = a.vui;
  return a == other;
}

template <class Values>
void ParameterStore::keep(HostPtr<StoredParameterSet<Values>>& slot, const Values& values,
                          std::span<const u8> unit) {
  unit = unit.first(std::min(unit.size(), kMostKeptBytes));
  StoredParameterSet<Values> set{values, true, HostVector<u8>(unit.begin(), unit.end(), allocator_)};
  if (!slot) slot = make_host<StoredParameterSet<Values>>(allocator_);
  *slot = std::move(set);
}

ParameterStore::Result ParameterStore::add_sps(std::span<const u8> unit) {
  SpsValues values;
  reader_.attach(unit.subspan(1));
  if (!parse_sps(reader_, values)) return {Outcome::kDamaged, 0};
  const i32 id = values.seq_parameter_set_id;
  if (sps_[id] && same_sequence(sps_[id]->values, values) &&
      appearance(sps_[id]->values.vui) == appearance(values.vui))
    return {Outcome::kSame, id};
  keep(sps_[id], values, unit);
  for (HostPtr<ReencodePpsRecord>& set : pps_) {
    if (!set || set->values.seq_parameter_set_id != id) continue;
    if (PpsRecord again; read_pps(set->unit, again)) set->values = again;
    set->write_flag = true;
  }
  return {Outcome::kChanged, id};
}

ParameterStore::Result ParameterStore::add_pps(std::span<const u8> unit) {
  PpsRecord values;
  if (!read_pps(unit, values)) return {Outcome::kDamaged, 0};
  const i32 id = values.pic_parameter_set_id;
  const bool same = pps_[id] && pps_[id]->values == values;
  const bool write_flag = !same || pps_[id]->write_flag;
  // The bytes may differ in a tail that only an SPS still to come gives a meaning.
  keep(pps_[id], values, unit);
  pps_[id]->write_flag = write_flag;
  return {same ? Outcome::kSame : Outcome::kChanged, id};
}

bool ParameterStore::read_pps(std::span<const u8> unit, PpsRecord& pps) {
  reader_.attach(unit.subspan(1));
  reader_.ue(kPpsIds - 1);
  const i32 sps_id = reader_.ue(kSpsIds - 1);
  reader_.attach(unit.subspan(1));
  return parse_pps(reader_, sps_[sps_id] ? sps_[sps_id]->values : provisional_sps(sps_id), pps);
}

void ParameterStore::clear() {
  sps_ = {};
  pps_ = {};
}

}  // namespace h264
