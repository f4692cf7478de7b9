// How long decoded frames wait for their display: the output times of the stream are built on it, and the
// frame buffers that the stream declares.
#pragma once

#include "settings/enc_settings.h"

namespace h264 {

struct DisplayWait {
  i32 frames = 0;   // from the decoding of an anchor in its place to its display; frames of ordinary length
  i32 buffers = 0;  // what the frames that wait take while all references stay
};

// Where there are buffers to spare, pyramids wait as long as the host's time stamps say, which is longer than
// they have to.
DisplayWait display_wait(const EncSettings& settings, i32 spare_buffers);

}  // namespace h264
