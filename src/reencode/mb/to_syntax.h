// From a macroblock of the input to the record that the writers and the filter read.
#pragma once

#include "analysis/mb_neighbours.h"
#include "reencode/mb/residual.h"

namespace h264 {

// Kind, intra modes, motion and what they are coded against, into the current record, whose neighbours are
// set up. It may keep a pointer to `fine`. Skipped macroblocks of the input become P_L0_16x16 and
// B_Direct_16x16 here. False when the input holds what a slice of this type, with so many references, can't.
[[nodiscard]] bool fill_prediction(const ReencodeMbRecord& in, const MbNeighbourhood& around, int slice_type,
                                   const i32 active_refs[2], FineMotion& fine);

// coded_block_pattern, the counts of the levels, and the levels themselves into `stream` (kLevelsPerMb
// entries).
void fill_levels(MbRecord& rec, const Residual& residual, const LevelFormat& format, bool cabac, i16* stream);

}  // namespace h264
