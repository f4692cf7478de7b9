// The encoder's pictures into the preview frames of the host.
#pragma once

#include "records/coded_unit.h"

struct PreviewFrame;  // the host's record, include/h264outvideo/h264outvideo.h

namespace h264 {

// Converts to the frame's format and size: 0 done.
int preview_convert(const PreviewRequest& request, PreviewFrame& frame);

}  // namespace h264
