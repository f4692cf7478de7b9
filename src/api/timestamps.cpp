#include "api/timestamps.h"

#include <algorithm>
#include <cstring>

namespace h264 {

namespace {

// In 27 MHz units, and kept within two thousand years, so that times can be added and subtracted.
i64 host_time(const CodedUnitInfo& unit) {
  FrameUserInfo info{};
  std::memcpy(&info, unit.user_bytes, std::min<size_t>(sizeof info, unit.user_byte_count));
  constexpr i64 kFarthest = i64{1} << 61;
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

// All frames to come are shown from `start` on, this one at `pts`. Those before it only have to leave room
// for the reordering.
void DecodingClock::BeginSequence(i64 start, i64 pts, i64 step) {
  for (i32 i = 1; i <= kDeepest; ++i) shown_[i] = start - i * step;
  shown_[0] = pts;
}

void DecodingClock::Insert(i64 pts) {
  const auto place = std::find_if(shown_.begin(), shown_.end(), [&](i64 other) { return other < pts; });
  if (place == shown_.end()) return;
  std::copy_backward(place, shown_.end() - 1, shown_.end());
  *place = pts;
}

// How many frames have overtaken another, or will have when the earliest gap is filled. A pause of the host's
// looks the same, however long, but no frame waits for that to be filled.
i32 DecodingClock::DepthSeen(i64 pts, i64 frame, i32 waiting) {
  const auto later = std::count_if(shown_.begin(), shown_.end(), [&](i64 other) { return other > pts; });
  overtaken_ = std::max(overtaken_, static_cast<i32>(later));
  i32 ahead = std::min(waiting, kDeepest);
  while (ahead > 0 && shown_[ahead - 1] - shown_[ahead] <= frame) --ahead;
  return std::max(overtaken_, ahead);
}

i64 DecodingClock::Next(const EncSettings& s, TimePair time, bool idr, bool compressed, i32 waiting) {
  const i64 frame = frame_time(s);
  i32 depth = std::max(reordering_depth(s), compressed ? overtaken_ : 0);
  if (time.pts < dts_) dts_ = kNever;  // the host's clock was set back
  if (dts_ == kNever || (idr && !s.LeadingBFrames)) {
    // By its counts, which tell of frames that lead it, unless compressed input has times of its own.
    i64 start = time.dts + (display_delay(s) + 1) / 2 * frame;
    // The counts lag behind after a lost frame, but nothing to come is shown before what has been.
    if (compressed && dts_ != kNever) start = std::max(start, shown_[0] + frame);
    start = std::min(start, time.pts);
    if (start <= dts_ || (compressed && time.pts - start > kDeepest * frame)) start = time.pts;
    BeginSequence(start, time.pts, std::min(frame, (start - dts_) / (depth + 1)));
  } else {
    Insert(time.pts);
  }
  if (compressed) depth = std::min(std::max(depth, DepthSeen(time.pts, frame, waiting)), kDeepest);

  // As `depth` frames at most overtake another, nothing to come is shown before this one.
  const i64 latest = std::min(shown_[depth], time.pts);
  // Steps far below a frame would be none in a muxer's clock.
  if (time.dts > latest || time.dts - dts_ < frame / 2) time.dts = latest;
  // Frames that are reordered further than those before them have to fit in between. Own pictures aren't, but
  // a host may give two the same time.
  if (time.dts <= dts_) time.dts = std::min(dts_ + (compressed ? frame / (kDeepest + 1) : 0), time.pts);
  return dts_ = time.dts;
}

i32 picture_code(const EncSettings& s, i32 picture_type) {
  const i32 code = picture_type + 1;
  return s.CustomBitFlags & 1 ? code : std::min(code, 3);
}

AuxTimestampInfo timestamp_info(const EncSettings& s, const PrinterTable& printers, const CodedUnitInfo& unit,
                                i32 delay, i64 shift) {
  const TimePair time = compute_timestamps(s, unit.dts, unit.pts, delay);
  if (s.NormalizeDTS && time.dts < 0)
    printers.inf_printf("Warning! Normalize DTS parameter is set but DTS is negative.");
  if (!s.NormalizeDTS && time.pts < 0)
    printers.inf_printf("Warning! PTS should be positive when normalize PTS parameter is not set.");
  if (time.pts < time.dts) printers.inf_printf("Warning! PTS happens before DTS.");

  if (unit.user_byte_count > 0) shift = host_time(unit) - time.pts;
  AuxTimestampInfo out{};
  out.size = unit.size;
  out.picture_code = static_cast<u16>(picture_code(s, unit.picture_type));
  out.sequence = unit.has_sps ? 3 : 0;
  out.dts = time.dts + shift;
  out.pts = time.pts + shift;
  return out;
}

}  // namespace h264
