#include "settings/display_wait.h"

#include "settings/presets/video_types.h"

namespace h264 {

DisplayWait display_wait(const EncSettings& s, i32 spare_buffers) {
  const i32 b = s.BFramesCount;
  if (b == 0) return {};
  // Frames of different lengths: a short one behind a long one is decoded before its time.
  const bool uneven =
      s.PulldownMode == 1 || s.PulldownMode == 2 || (s.PulldownMode >= 4 && s.PulldownMode <= 6);
  if (!s.BFramesReference || b < 3) return {1, uneven};

  // Then, and with second fields that are shown later than the first, two B frames in a row wait together.
  const i32 extra = (uneven || s.InterlaceMode == 1) && b > 3;
  const bool brief = video_type_is(s.VideoType, kBluRay);
  if (s.PyramidCoding && !brief && b / 2 + extra <= spare_buffers) return {b / 2 + 1, b / 2 + extra};
  const i32 levels = s.PyramidCoding && b == 7 ? 2 : 1;  // of references among the B frames
  return {levels + 1, levels + extra};
}

}  // namespace h264
