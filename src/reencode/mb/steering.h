// Steers the increase of the quantisers through a picture, by the bits that it has taken so far.
#pragma once

#include "reencode/mb/records.h"

namespace h264 {

// After each macroblock: the increase for the next one. position: of the writer, in bits. ends_intra_row: the
// macroblock is the last of its row, in an I slice.
int reencode_mb_qp_control(QpSteering& steering, i64 position, int mb_width, bool ends_intra_row);

}  // namespace h264
