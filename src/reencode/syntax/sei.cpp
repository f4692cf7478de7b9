/*
 * Walks the SEI messages of an input unit, keeps in a ReencodeSeiRecord what later output needs,
 * and writes a new timing unit from that record and the session's own delays. The record lives
 * across units: a buffering period or recovery point that reads with an error leaves the earlier
 * one in place. Building the timing unit reads the record and takes the recovery point out of it.
 * FieldOrderReader works apart from this: it stores raw bytes until a slice has told which
 * sequence explains them.
 */
#include "reencode/syntax/sei.h"

#include <algorithm>
#include <cmath>

#include "syntax/bitstream/byte_tools.h"

namespace h264 {
namespace {

constexpr size_t kMaxUserDataBytes = 8188;

// payloadType and payloadSize: 255 for each byte 0xFF, and the byte behind them.
std::optional<size_t> take_number(std::span<const u8>& bytes) {
  const size_t full = std::ranges::find_if(bytes, [](u8 byte) { return byte != 0xff; }) - bytes.begin();
  // A run of 0xFF up to the end has no closing byte, so there is no number and the bytes stay
  // untaken.
  if (full == bytes.size()) return std::nullopt;
  // FF FF 05 gives 255 * 2 + 5 = 515.
  const size_t number = 255 * full + bytes[full];
  bytes = bytes.subspan(full + 1);
  return number;
}

void parse_initial_delays(UserNalReader& reader, const HrdParameters& hrd, InitialRemovalDelay* schedules) {
  const int length = hrd.initial_cpb_removal_delay_length_minus1 + 1;
  // Braces evaluate from left to right, so the two reads follow the order of the bits. Arguments
  // of a function call would not promise that.
  for (int i = 0; i <= hrd.cpb_cnt_minus1; ++i)
    schedules[i] = {static_cast<i32>(reader.Read(length)), static_cast<i32>(reader.Read(length))};
}

void reencode_parse_buffering_period(UserNalReader& reader, const VuiValues& vui, ReencodeSeiRecord& record) {
  // Reading into a copy keeps a damaged message from leaving half of its delays in the record. A
  // kind of HRD that is absent keeps its earlier values.
  BufferingPeriodValues period = record.buffering_period;
  reader.ReadUe();  // seq_parameter_set_id
  if (vui.nal_hrd_parameters_present_flag) parse_initial_delays(reader, vui.nal_hrd, period.nal);
  if (vui.vcl_hrd_parameters_present_flag) parse_initial_delays(reader, vui.vcl_hrd, period.vcl);
  if (!reader.error()) record.buffering_period = period;
}

void skip_delays(UserNalReader& reader, const VuiValues& vui) {
  // Both lengths are stored less one, hence the 2: stored values of 23 and 23 skip 48 bits.
  if (const HrdParameters* hrd = hrd_in_force(vui))
    reader.Skip(hrd->cpb_removal_delay_length_minus1 + hrd->dpb_output_delay_length_minus1 + 2);
}

// The delays and the time are made anew for each picture: all that stays is whether there is a clock.
void reencode_parse_pic_timing(UserNalReader& reader, const VuiValues& vui, ReencodeSeiRecord& record) {
  constexpr u32 kLastPicStruct = 8;
  skip_delays(reader, vui);
  // The chain is also the reading order: the flag bit is read only behind a legal pic_struct. A
  // failed read counts as no clock.
  record.has_clock =
      vui.pic_struct_present_flag && reader.Read(4) <= kLastPicStruct && reader.Read(1) && !reader.error();
}

void reencode_parse_recovery_point(UserNalReader& reader, ReencodeSeiRecord& record) {
  const RecoveryPointValues values{reader.ReadUe(), reader.Read(1), reader.Read(1), reader.Read(2)};
  if (!reader.error()) record.recovery_point = values;
}

// The session's buffer may be larger than the one that the input declares. H.264 forbids a delay of 0: where
// none is known, the buffer fills up first.
void fit_initial_delays(i32 delay, const HrdParameters& hrd, InitialRemovalDelay* schedules) {
  // The largest delay that the field can hold, 16777215 for 24 bits. The cap of 31 bits keeps it
  // within an i32.
  const double most = std::ldexp(1, std::min(hrd.initial_cpb_removal_delay_length_minus1 + 1, 31)) - 1;
  // Set before the loop, so that the session's delay is limited like the others.
  schedules[0].delay = delay;
  for (int i = 0; i <= hrd.cpb_cnt_minus1; ++i) {
    const double size = std::ldexp(static_cast<u32>(hrd.cpb_size_value[i]), 4 + hrd.cpb_size_scale);
    const double rate = std::ldexp(static_cast<u32>(hrd.bit_rate_value[i]), 6 + hrd.bit_rate_scale);
    // The time to fill the buffer in 90 kHz ticks: 1000000 bits at 2000000 bits a second take
    // 45000. Without a rate only the width of the field limits the delay.
    const double longest = rate > 0 ? std::clamp(90000 * size / rate, 1.0, most) : most;
    i32& own = schedules[i].delay;
    own = static_cast<i32>(own > 0 ? std::min<double>(own, longest) : longest);
  }
}

ClockTimestamp clock_timestamp_at(i64 display_time, const SpsValues& sps) {
  constexpr u64 kNtscRate = 15344;  // 256 x 60000 / 1001
  const VuiValues& vui = sps.vui;
  const u64 ticks = std::max<i64>(display_time, 0);
  const u64 units = std::max<u32>(vui.num_units_in_tick, 1), scale = std::max<u32>(vui.time_scale, 1);
  ClockTimestamp t;
  t.ct_type = !sps.frame_mbs_only_flag;
  // A frame lasts two ticks, so an odd time lies half a frame behind the count and the offset
  // makes up for one tick.
  t.time_offset = ticks % 2 ? vui.num_units_in_tick : 0;
  // Whole-number division makes 60000/1001 and equal ratios such as 120000/2002 come out as the
  // same 15344.
  if (256 * scale / units == kNtscRate) {
    count_with_dropped_numbers(t, ticks / 2, 30);
  } else {
    t.counting_type = 1;
    // With 50 ticks a second, tick 77 is 27 ticks into second 1, which is frame 13. A rate of one
    // tick a second or less has no frame count.
    t.n_frames = scale > units ? static_cast<i32>(ticks % (scale / units) / 2) : 0;
    set_time_of_day(t, ticks * units / scale);
  }
  return t;
}

}  // namespace

UserDataPayload reencode_parse_sei(std::span<const u8> rbsp, const SpsValues* sps,
                                   ReencodeSeiRecord& record) {
  const VuiValues vui = sps && sps->vui_parameters_present_flag ? sps->vui : VuiValues{};
  UserDataPayload user_data;
  for (;;) {  // the trailing bits read as a type without a size
    const std::optional<size_t> type = take_number(rbsp), size = take_number(rbsp);
    if (!size || *size > rbsp.size()) break;
    UserNalReader reader;
    // The reader gets this payload alone, and the walk later moves on by the declared size,
    // however much of it was read.
    reader.Init(rbsp.data(), *size);
    if (type == kSeiBufferingPeriod) reencode_parse_buffering_period(reader, vui, record);
    if (type == kSeiPicTiming) reencode_parse_pic_timing(reader, vui, record);
    if (type == kSeiRecoveryPoint) reencode_parse_recovery_point(reader, record);
    // The span points into the caller's RBSP and must not outlive it. A later message replaces an
    // earlier one, and a long one is cut without disturbing the walk.
    if (type == kSeiUserDataRegistered || type == kSeiUserDataUnregistered)
      user_data = {type == kSeiUserDataRegistered, rbsp.first(std::min(*size, kMaxUserDataBytes))};
    rbsp = rbsp.subspan(*size);
  }
  return user_data;
}

void FieldOrderReader::keep(std::span<const u8> rbsp) {
  for (;;) {
    const std::optional<size_t> type = take_number(rbsp), size = take_number(rbsp);
    if (!size || *size > rbsp.size()) return;
    if (type == kSeiPicTiming) {
      // 32 + 32 + 4 bits fit in 9 bytes, so the cut never loses pic_struct. A further timing
      // message overwrites this one.
      size_ = std::min(*size, sizeof message_);
      std::copy_n(rbsp.begin(), size_, message_);
    }
    rbsp = rbsp.subspan(*size);
  }
}

i32 FieldOrderReader::take(const SpsValues* sps) {
  constexpr u32 kTopFirst = 3, kBottomFirst = 4;
  // Emptied before any check, so that a message serves one slice only, even when the answer is 0.
  const size_t size = std::exchange(size_, 0);
  if (!size || !sps || !sps->vui_parameters_present_flag || !sps->vui.pic_struct_present_flag) return 0;
  UserNalReader reader;
  reader.Init(message_, size);
  skip_delays(reader, sps->vui);
  const u32 pic_struct = reader.Read(4);
  return !reader.error() && (pic_struct == kTopFirst || pic_struct == kBottomFirst) ? pic_struct : 0;
}

void reencode_build_timing_sei(SeiUnits& units, const SpsValues& sps, const ReencodeTiming& timing,
                               i32 pic_struct, bool buffering_period, ReencodeSeiRecord& record) {
  if (!sps.vui_parameters_present_flag || !(hrd_in_force(sps.vui) || sps.vui.pic_struct_present_flag)) return;
  if (buffering_period && hrd_in_force(sps.vui)) {
    // The session's delays go into a copy, and the record keeps what the input said.
    BufferingPeriodValues period = record.buffering_period;
    fit_initial_delays(timing.initial_cpb_removal_delay, sps.vui.nal_hrd, period.nal);
    fit_initial_delays(timing.initial_cpb_removal_delay, sps.vui.vcl_hrd, period.vcl);
    units.Write(kSeiBufferingPeriod, [&](BitWriter& w) { write_sei_buffering_period(w, sps, period); });
  }
  const PicTimingValues values{timing.cpb_removal_delay, timing.dpb_output_delay, pic_struct,
                               record.has_clock, clock_timestamp_at(timing.display_time, sps)};
  units.Write(kSeiPicTiming, [&](BitWriter& w) { write_sei_pic_timing(w, sps.vui, values); });
  // Taken out as it is written, so it goes out once. After the early return above it stays for a
  // later picture.
  if (const auto point = std::exchange(record.recovery_point, std::nullopt))
    units.Write(kSeiRecoveryPoint, [&](BitWriter& w) { write_sei_recovery_point(w, *point); });
  units.Close();
  units.out().put(0, 8);  // trailing_zero_8bits
}

}  // namespace h264
