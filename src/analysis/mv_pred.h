// Motion-vector prediction (clause 8.4.1.3) at the granularity of 8x8 quarters.
#pragma once

#include "analysis/mb_context.h"

namespace h264 {

// The motion of one list in the blocks left of, above and above-right of a partition, in the units of the
// current macroblock. Where a block isn't available, ref_idx is -1.
struct MvNeighbours {
  MotionEntry a, b, c;
};

// c: already replaced by the above-left block when the above-right one isn't available.
MvNeighbours mv_neighbours(const MbContext& ctx, int list, const NeighbourBlock& a, const NeighbourBlock& b,
                           const NeighbourBlock& c);

// For partitions without a direction of their own: the one neighbour with the same reference, or the median.
Mv select_mv_predictor(const MvNeighbours& n, int ref_idx);

}  // namespace h264
