/*
 * Turns counts of fields and frames into hours, minutes, seconds and frame numbers.
 * picture_timecode() starts from the settings: it takes the fields of time_shown(), halves them to
 * frames and picks plain or drop counting. The clock timestamps start from the VUI's timing
 * instead, and the drop form falls back on the plain one where no numbers are to be left out.
 * Nothing is kept between calls, and hours start again at 0 after a day.
 */
#include "syntax/sei/timecode.h"

#include <algorithm>

namespace h264 {
namespace {

constexpr double kDoubleRate = 50;
constexpr u32 kSecondsADay = 24 * 3600;
constexpr u32 kFramesPerDrop = 15;  // a minute leaves one number out for so many frames a second

ClockTimestamp start_timestamp(u64 ticks, const VuiValues& vui, const EncSettings& settings) {
  constexpr i32 kFullTimestamps = 2;
  ClockTimestamp t;
  t.full_timestamp_flag = settings.WriteTS == kFullTimestamps;
  t.time_offset = ticks % 2 ? vui.num_units_in_tick : 0;  // of a second field
  return t;
}

}  // namespace

TimeCode frames_to_timecode(u64 count, double rate) {
  // 100 frames at 50 a second count as 50 at 25, which is second 2, frame 0.
  if (rate >= kDoubleRate) count /= 2, rate /= 2;
  // A rate below a half would round to 0, so the divisor is held at 1 or more.
  const u32 per_second = std::max(1u, static_cast<u32>(rate + 0.5));
  const u32 seconds = count / per_second % kSecondsADay;
  return {0, seconds / 3600, seconds / 60 % 60, seconds % 60, static_cast<u32>(count % per_second)};
}

TimeCode frames_to_timecode_drop(u64 count, double rate) {
  constexpr u32 kPerSecond = 30, kDropped = 2;
  constexpr u32 kFullMinute = 60 * kPerSecond, kMinute = kFullMinute - kDropped;
  constexpr u32 kTenMinutes = kFullMinute + 9 * kMinute;
  if (rate >= kDoubleRate) count /= 2;
  u32 minutes = count / kTenMinutes * 10 % (kSecondsADay / 60);
  u32 rest = count % kTenMinutes;
  // The first minute of ten has all 1800 numbers, the other nine have 1798. Frame 1800 thus
  // becomes minute 1, number 2, and frame 17982 starts minute 10 at number 0.
  if (rest >= kFullMinute) {
    minutes += 1 + (rest - kFullMinute) / kMinute;
    rest = (rest - kFullMinute) % kMinute + kDropped;
  }
  return {1, minutes / 60 % 24, minutes % 60, rest / kPerSecond, rest % kPerSecond};
}

u64 time_shown(const EncSettings& s, const EncFrameContext& c) {
  return std::max<i64>(c.frame->time_base + s.PulldownPicNumOffset + c.pts, 0);
}

TimeCode picture_timecode(const EncSettings& s, const EncFrameContext& c) {
  const u64 count = time_shown(s, c) / 2;
  const double rate = double(s.TimeScale) / std::max(s.NumUnitsInTick, 1);
  // Other fractional rates count plainly: 23.976 takes 24 numbers a second.
  const bool drop = s.NonIntegerRate && ((rate > 29 && rate < 30) || (rate > 59 && rate < 60));
  return drop ? frames_to_timecode_drop(count, rate) : frames_to_timecode(count, rate);
}

void set_time_of_day(ClockTimestamp& t, u64 seconds) {
  t.seconds = seconds % 60;
  t.minutes = seconds / 60 % 60;
  t.hours = seconds / 3600 % 24;
}

void count_with_dropped_numbers(ClockTimestamp& t, u64 frame, u32 per_second) {
  constexpr i32 kDroppedNumbers = 4;
  t.counting_type = kDroppedNumbers;
  const u32 dropped = per_second / kFramesPerDrop;
  const u32 full_minute = 60 * per_second, minute = full_minute - dropped;
  const u32 ten_minutes = 600 * per_second - 9 * dropped;
  const u64 tens = frame / ten_minutes;
  u32 rest = frame % ten_minutes;
  u32 minutes = 0;
  if (rest >= full_minute) {
    minutes = 1 + (rest - full_minute) / minute;
    rest = (rest - full_minute) % minute + dropped;
    // Only the first frame after a gap has the flag: at 30 a second, frame 1800 gets number 2 with
    // it, frame 1801 number 3 without.
    t.cnt_dropped_flag = rest == dropped;
  }
  t.n_frames = rest % per_second;
  t.seconds = rest / per_second;
  t.minutes = minutes + 10 * tens % 60;
  t.hours = tens / 6 % 24;
}

ClockTimestamp clock_timestamp(u64 ticks, const VuiValues& vui, const EncSettings& settings) {
  ClockTimestamp t = start_timestamp(ticks, vui, settings);
  t.ct_type = settings.InterlaceMode == 1 || settings.InterlaceMode == 2;
  t.counting_type = 1;
  const double field_rate = double(vui.time_scale) / vui.num_units_in_tick;
  // Two fields share a frame number: tick 125 at 50 fields a second is second 2, frame 25 / 2 =
  // 12. Slow rates could round to 0 fields a second, so there the time is found in whole seconds
  // and n_frames stays 0.
  if (field_rate > 0.99) {
    const u32 per_second = static_cast<u32>(field_rate + 0.5);
    t.n_frames = ticks % per_second / 2;
    set_time_of_day(t, ticks / per_second);
  } else {
    set_time_of_day(t, static_cast<u64>(ticks / field_rate + 0.5));
  }
  return t;
}

ClockTimestamp clock_timestamp_drop(u64 ticks, const VuiValues& vui, const EncSettings& settings) {
  constexpr i32 kUnknownScan = 2;
  const u64 scale = vui.time_scale, units = vui.num_units_in_tick;
  const u32 per_second = static_cast<u32>((scale + units - 1) / units / 2);
  // 60000 / 1001 rounds up to 60 fields or 30 frames, but down to 59 or 29, which shows a rate
  // just below a whole one. 50 / 1 gives 25 both ways and counts plainly. Below 15 there would be
  // no number to leave out.
  if (per_second <= scale / units / 2 || per_second < kFramesPerDrop)
    return clock_timestamp(ticks, vui, settings);

  ClockTimestamp t = start_timestamp(ticks, vui, settings);
  t.ct_type = kUnknownScan;
  count_with_dropped_numbers(t, ticks / 2, per_second);
  return t;
}

}  // namespace h264
