/*
 * Turns values of the encoder into the bits of SEI payloads, field by field in the order of the
 * syntax. The writers put out the payload alone; its type, size and alignment are left to the
 * caller. Buffering period and picture timing take their field lengths from the HRD parameters, so
 * these must be the ones sent in the sequence parameter set, or a decoder would split the bits
 * wrongly.
 */
#include "syntax/sei/payloads.h"

namespace h264 {
namespace {

void write_initial_delays(BitWriter& w, const HrdParameters& hrd, const InitialRemovalDelay* schedules) {
  const int length = hrd.initial_cpb_removal_delay_length_minus1 + 1;
  // One pair for each schedule the HRD announces, so cpb_cnt_minus1 must stay below kMaxSchedules.
  for (int i = 0; i <= hrd.cpb_cnt_minus1; ++i) {
    w.put(schedules[i].delay, length);
    w.put(schedules[i].offset, length);
  }
}

void write_clock_timestamp(BitWriter& w, const ClockTimestamp& t, const VuiValues& vui,
                           int time_offset_length) {
  w.put(t.ct_type, 2);
  w.put(!vui.frame_tick_flag, 1);  // nuit_field_based_flag: a frame lasts two ticks
  w.put(t.counting_type, 5);
  w.put(t.full_timestamp_flag, 1);
  w.put(0, 1);  // discontinuity_flag
  w.put(t.cnt_dropped_flag, 1);
  w.put(t.n_frames, 8);
  // Each part is written, zeros too: a decoder takes what is missing from the picture it decoded before, and
  // that may be a later one.
  const auto put_part = [&](i32 value, int bits) {
    // Only without full_timestamp_flag does the syntax put a presence flag ahead of each part: the
    // three take 17 bits with it and 20 without.
    if (!t.full_timestamp_flag) w.put(1, 1);  // it follows
    w.put(value, bits);
  };
  put_part(t.seconds, 6);
  put_part(t.minutes, 6);
  put_part(t.hours, 5);
  w.put(t.time_offset, time_offset_length);
}

}  // namespace

const HrdParameters* hrd_in_force(const VuiValues& v) {
  // The NAL parameters win where both kinds are present.
  return v.nal_hrd_parameters_present_flag   ? &v.nal_hrd
         : v.vcl_hrd_parameters_present_flag ? &v.vcl_hrd
                                             : nullptr;
}

void write_sei_buffering_period(BitWriter& w, const SpsValues& sps, const BufferingPeriodValues& period) {
  write_ue(w, sps.seq_parameter_set_id);
  if (sps.vui.nal_hrd_parameters_present_flag) write_initial_delays(w, sps.vui.nal_hrd, period.nal);
  if (sps.vui.vcl_hrd_parameters_present_flag) write_initial_delays(w, sps.vui.vcl_hrd, period.vcl);
}

void write_sei_pic_timing(BitWriter& w, const VuiValues& vui, const PicTimingValues& t) {
  // Indexed by pic_struct, which must lie in 0 to 8. A pic_struct of 5 gives three timestamps, all
  // with the same clock.
  static constexpr int kClockTimestamps[9] = {1, 1, 1, 2, 2, 3, 3, 2, 3};  // Table D-1
  // Without HRD parameters no length is sent and a decoder assumes this one.
  constexpr int kInferredOffsetLength = 24;
  const HrdParameters* hrd = hrd_in_force(vui);
  if (hrd) {
    // The delays count two ticks a frame; with frame_tick_flag a tick is a whole frame, so a delay
    // of 6 goes out as 3.
    const int divisor = vui.frame_tick_flag ? 2 : 1;
    w.put(t.cpb_removal_delay / divisor, hrd->cpb_removal_delay_length_minus1 + 1);
    w.put(t.dpb_output_delay / divisor, hrd->dpb_output_delay_length_minus1 + 1);
  }
  if (!vui.pic_struct_present_flag) return;
  w.put(t.pic_struct, 4);
  for (int i = 0; i < kClockTimestamps[t.pic_struct]; ++i) {
    w.put(t.has_clock, 1);
    if (t.has_clock)
      write_clock_timestamp(w, t.clock, vui, hrd ? hrd->time_offset_length : kInferredOffsetLength);
  }
}

void write_sei_pan_scan_rect(BitWriter& w, u32 id, i32 inset) {
  write_ue(w, id);
  w.put(0, 1);     // pan_scan_rect_cancel_flag
  write_ue(w, 0);  // pan_scan_cnt_minus1
  // The order is left, right, top, bottom. An inset of 32 moves both sides in by two samples,
  // hence the opposite signs.
  for (i32 offset : {inset, -inset, 0, 0}) write_se(w, offset);
  write_ue(w, 0);  // pan_scan_rect_repetition_period
}

void write_sei_filler(BitWriter& w, i32 size) {
  while (size-- > 0) w.put(0xff, 8);
}

void write_sei_recovery_point(BitWriter& w, const RecoveryPointValues& point) {
  write_ue(w, point.recovery_frame_cnt);
  w.put(point.exact_match_flag, 1);
  w.put(point.broken_link_flag, 1);
  w.put(point.changing_slice_group_idc, 2);
}

void write_sei_frame_packing(BitWriter& w, i32 arrangement_type) {
  constexpr int kLeftViewFirst = 1;
  write_ue(w, 0);  // frame_packing_arrangement_id
  w.put(0, 1);     // frame_packing_arrangement_cancel_flag
  w.put(arrangement_type, 7);
  w.put(0, 1);  // quincunx_sampling_flag
  w.put(kLeftViewFirst, 6);
  w.put(0, 6);     // the flags from spatial_flipping_flag to frame1_self_contained_flag
  w.put(0, 16);    // the grid positions
  w.put(0, 8);     // frame_packing_arrangement_reserved_byte
  write_ue(w, 1);  // repeated until it is cancelled
  w.put(0, 1);     // frame_packing_arrangement_extension_flag
}

void write_sei_mastering_display(BitWriter& w, const EncSettings& s) {
  // Primaries keep the order of the settings arrays. With white point and luminances the payload
  // has 12 + 4 + 8 = 24 bytes.
  for (int c = 0; c < 3; ++c) {
    w.put(s.DisplayPrimariesX[c], 16);
    w.put(s.DisplayPrimariesY[c], 16);
  }
  w.put(s.WhitePointX, 16);
  w.put(s.WhitePointY, 16);
  w.put(static_cast<u32>(s.MaxDisplayMasteringLuminance), 32);
  w.put(static_cast<u32>(s.MinDisplayMasteringLuminance), 32);
}

void write_sei_content_light_level(BitWriter& w, const EncSettings& s) {
  w.put(s.MaxContentLightLevel, 16);
  w.put(s.MaxPicAverageLightLevel, 16);
}

}  // namespace h264
