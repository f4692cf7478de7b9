// Hours, minutes, seconds and frames of a picture: the clock timestamp of picture timing messages and the
// time codes of user data.
#pragma once

#include "records/picture.h"
#include "settings/enc_settings.h"
#include "settings/stream_params.h"

namespace h264 {

struct TimeCode {
  u32 drop = 0;  // 1: counted with dropped frame numbers
  u32 hours = 0, minutes = 0, seconds = 0, frames = 0;
};

// The last two decimal digits, one in each half of a byte.
constexpr u8 bcd(u32 value) { return static_cast<u8>(value / 10 % 10 << 4 | value % 10); }

// `rate` is the frame rate. From 50 frames a second on, two frames share a number.
TimeCode frames_to_timecode(u64 count, double rate);
// SMPTE counting for 29.97 and 59.94 frames a second: two numbers are left out in each minute but the tenth.
TimeCode frames_to_timecode_drop(u64 count, double rate);

// When the picture is shown, in fields, for all messages that tell it. Never below 0, whatever the offset.
u64 time_shown(const EncSettings& settings, const EncFrameContext& c);

// The time code that the settings give to a picture: the time of its picture timing message.
TimeCode picture_timecode(const EncSettings& settings, const EncFrameContext& c);

// The clock timestamp of pic_timing() (clause D.1.3).
struct ClockTimestamp {
  i32 ct_type = 0;  // 0 progressive, 1 interlaced, 2 unknown
  i32 counting_type = 0;
  i32 full_timestamp_flag = 0;
  i32 cnt_dropped_flag = 0;
  i32 n_frames = 0, seconds = 0, minutes = 0, hours = 0;
  i32 time_offset = 0;
};

void set_time_of_day(ClockTimestamp& t, u64 seconds);
// The time of a frame where the rate is a thousandth below `per_second`, 15 or more.
void count_with_dropped_numbers(ClockTimestamp& t, u64 frame, u32 per_second);

// `ticks` counts fields. The second form leaves frame numbers out where the frame rate isn't a whole number.
ClockTimestamp clock_timestamp(u64 ticks, const VuiValues& vui, const EncSettings& settings);
ClockTimestamp clock_timestamp_drop(u64 ticks, const VuiValues& vui, const EncSettings& settings);

}  // namespace h264
