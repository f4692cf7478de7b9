#include "api/timestamps.h"

#include <algorithm>

namespace h264 {

namespace {

// In 27 MHz units, and kept within five thousand years, so that our own times can be added.
i64 host_time(const FrameUserInfo& info) {
  constexpr i64 kFarthest = i64{1} << 62;
  if (info.time_unit == 1) return std::clamp<i64>(info.time, -kFarthest, kFarthest);
  const i64 time = std::clamp<i64>(info.time, -kFarthest / 3, kFarthest / 3);  // 100 ns
  return time / 10 * 27 + time % 10 * 27 / 10;
}

}  // namespace

i32 reordering_depth(const EncSettings& s) {
  const i32 b = s.BFramesCount;
  if (!s.BFramesReference) return b ? 1 : 0;
  return s.PyramidCoding ? b / 2 + 1 : std::max(b - 1, 1);
}

i64 frame_time(const EncSettings& s) { return i64{s.NumUnitsInTick} * 27000000 / std::max(s.TimeScale, 1); }

i32 display_delay(const EncSettings& s) {
  const i32 delay = 2 * reordering_depth(s);
  switch (s.PulldownMode) {
    case 0:
      return delay;
    case 1:
    case 2:
      return 3 * (3 * delay / 2);
    case 7:
      return 2 * delay;
    default:
      return 3 * delay;
  }
}

TimePair compute_timestamps(const EncSettings& s, i64 dts_count, i64 pts_count, i32 delay) {
  const i64 tick = frame_time(s);
  // Either decoding starts before time 0, or display starts late.
  const i64 dts_offset = s.NormalizeDTS ? 0 : -i64{delay};
  const i64 pts_offset = s.NormalizeDTS ? delay : 0;
  // Rounded down, also below 0: the fields of a frame agree.
  return {((dts_count + dts_offset) >> 1) * tick, ((pts_count + pts_offset) >> 1) * tick};
}

i64 DecodingClock::Next(const EncSettings& s, TimePair time, bool idr) {
  // Everything before an IDR picture is shown before it, and so is what an abort has dropped.
  const bool closed = idr && !s.LeadingBFrames;
  const bool begins = shown_[0] == INT64_MIN || time.pts <= (closed ? shown_[0] : dts_);  // or is set back
  if (begins) *this = {};
  const auto earlier = [&](i64 other) { return other < time.pts; };
  if (const auto place = std::find_if(shown_.begin(), shown_.end(), earlier); place != shown_.end()) {
    std::copy_backward(place, shown_.end() - 1, shown_.end());
    *place = time.pts;
  }
  for (i32 i = 1; (closed || begins) && i <= kDeepest; ++i)
    shown_[i] = std::max(shown_[i], time.pts - i * frame_time(s));
  const i64 latest = shown_[std::min(reordering_depth(s), kDeepest)];  // nothing to come is shown before it
  return dts_ = std::min(std::max(time.dts, dts_ + 1), latest);
}

i32 picture_code(const EncSettings& s, i32 picture_type) {
  const i32 code = picture_type + 1;
  return s.CustomBitFlags & 1 ? code : std::min(code, 3);
}

void fill_timestamp_info(const EncSettings& s, const PrinterTable& printers, i32 picture_type, bool has_sps,
                         i32 size, i64 dts_count, i64 pts_count, i32 delay, const FrameUserInfo* info,
                         AuxTimestampInfo& out) {
  out = {};
  out.size = size;
  out.picture_code = static_cast<u16>(picture_code(s, picture_type));
  out.sequence = has_sps ? 3 : 0;

  TimePair time = compute_timestamps(s, dts_count, pts_count, delay);
  if (s.NormalizeDTS && time.dts < 0)
    printers.inf_printf("Warning! Normalize DTS parameter is set but DTS is negative.");
  if (!s.NormalizeDTS && time.pts < 0)
    printers.inf_printf("Warning! PTS should be positive when normalize PTS parameter is not set.");
  if (time.pts < time.dts) printers.inf_printf("Warning! PTS happens before DTS.");

  if (info) {
    // The picture's own share of the display delay stays on top of the host's time.
    const i64 own = compute_timestamps(s, dts_count & 1, pts_count & 1, delay & 1).pts;
    const i64 move = own - time.pts + host_time(*info);
    time.dts += move;
    time.pts += move;
  }
  out.dts = time.dts;
  out.pts = time.pts;
}

}  // namespace h264
