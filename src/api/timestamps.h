// Time stamps of access units, in 27 MHz units.
#pragma once

#include <array>

#include "records/coded_unit.h"
#include "runtime/host.h"
#include "settings/enc_settings.h"

namespace h264 {

struct TimePair {
  i64 dts, pts;
};

// How many frames a picture can overtake on its way from the decoder to the display.
i32 reordering_depth(const EncSettings& settings);

// How many fields decoding runs ahead of display.
i32 display_delay(const EncSettings& settings);

i64 frame_time(const EncSettings& settings);

TimePair compute_timestamps(const EncSettings& settings, i64 dts_count, i64 pts_count, i32 delay);

// Gives decoding times that never fall and don't come after display, however the host's times jump, the roads
// and the frame rate change. What the frames' own counts give stays where it can.
class DecodingClock {
 public:
  // The decoding time of the next frame in coding order; `time` is what its own counts and times give. The
  // settings tell how far frames are reordered; in `compressed` input the gaps that they leave in display
  // tell it too. Of that, `waiting` frames at most will be overtaken by one to come.
  i64 Next(const EncSettings& settings, TimePair time, bool idr, bool compressed, i32 waiting);

 private:
  static constexpr i32 kDeepest = 16;  // frames that H.264 lets overtake another
  static constexpr i64 kNever = INT64_MIN / 2;

  void BeginSequence(i64 start, i64 pts, i64 step);
  void Insert(i64 pts);
  i32 DepthSeen(i64 pts, i64 frame, i32 waiting);

  std::array<i64, kDeepest + 1> shown_{};  // the latest display times, falling
  i64 dts_ = kNever;
  i32 overtaken_ = 0;  // how many frames of compressed input have overtaken another so far
};

// The unit's times as they are counted, moved by `shift`, or as the host's own time tells that came with the
// frame.
AuxTimestampInfo timestamp_info(const EncSettings& settings, const PrinterTable& printers,
                                const CodedUnitInfo& unit, i32 delay, i64 shift);

// 1 I, 2 P, 3 B; 4 a reference B picture when the settings ask for it; 0 a bare NAL unit.
i32 picture_code(const EncSettings& settings, i32 picture_type);

}  // namespace h264
