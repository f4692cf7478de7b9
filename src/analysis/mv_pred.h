// Motion-vector prediction (clause 8.4.1.3): for the quarters of the encoder, and for blocks of any size.
#pragma once

#include <cstdlib>

#include "analysis/mb_neighbours.h"

namespace h264 {

// The motion of one list in the blocks left of, above and above-right of a partition, in the units of the
// current macroblock. Where a block isn't available, ref_idx is -1.
struct MvNeighbours {
  MotionEntry a, b, c;
};

// c: already replaced by the above-left block when the above-right one isn't available.
MvNeighbours mv_neighbours(const MbNeighbourhood& ctx, int list, const NeighbourBlock& a,
                           const NeighbourBlock& b, const NeighbourBlock& c);

// For partitions without a direction of their own: the one neighbour with the same reference, or the median.
Mv select_mv_predictor(const MvNeighbours& n, int ref_idx);

// From the neighbours of the whole macroblock: the vector of P_Skip (clause 8.4.1.1), and one list's motion
// in spatial direct prediction (clause 8.4.1.2.2).
Mv skip_vector(const MbNeighbourhood& ctx, const MvNeighbours& n);
MotionEntry spatial_direct_predictor(const MvNeighbours& n);

// colZeroFlag, but for the marking of the co-located picture.
inline bool stands_still(const MotionEntry& colocated) {
  return colocated.ref_idx == 0 && std::abs(colocated.mv.x) <= 1 && std::abs(colocated.mv.y) <= 1;
}

// ---- With fine motion -----------------------------------------------------------------------------
// A partition is (x, y, w, h) in 4x4 blocks. The current record holds the motion of those before it in coding
// order; what it holds of later ones doesn't matter. Unused lists have the index -1 and the vector 0.

MvNeighbours partition_neighbours(const MbNeighbourhood& ctx, int list, int x, int y, int w);
Mv predict_partition_vector(const MbNeighbourhood& ctx, int list, int ref_idx, int x, int y, int w, int h);

}  // namespace h264
