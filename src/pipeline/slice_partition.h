// How a picture is cut into slices.
#pragma once

#include <vector>

#include "runtime/types.h"

namespace h264 {

// Rows count macroblocks, in MBAFF frames pairs.
struct SliceSpan {
  i32 first_mb = 0;  // macroblock address
  i32 mb_count = 0;
  i32 first_row = 0, row_count = 0;
};

// interlace_mode as in the settings: 0 frames, 1 field pictures, 2 MBAFF. Width and height are those of the
// frame in macroblocks. A picture has no more slices than rows.
std::vector<SliceSpan> partition_picture(int slices, int width, int height, int interlace_mode,
                                         int video_type);

}  // namespace h264
