// The motion that a macroblock has without sending any: P_Skip (clause 8.4.1.1) and spatial direct prediction
// (clause 8.4.1.2.2), which B_Skip and B_Direct_16x16 share.
#pragma once

#include "analysis/mb_context.h"

namespace h264 {

// Both fill direct_motion and return false when a vector comes too close to the edge of the search window.
bool p_skip_motion(MbContext& ctx);
bool b_direct_spatial_motion(MbContext& ctx);

// Motion of the co-located quarter in the first picture of list 1; ref_idx is -1 for an intra macroblock.
MotionEntry colocated_motion(const MbContext& ctx, int quarter_row, int quarter_column);

// Derives the candidate, predicts its luma into bufs[0] (bufs[1] is scratch) and returns its motion cost,
// kMaxCost when it isn't allowed. Needs mvp_table of the 16x16 partition.
template <class Pel>
int skip_direct_cost(MbEncoderContext<Pel>& ctx, Pel* const bufs[2]);

// Makes direct_motion the trial candidate, with its luma prediction in pred_buf.
template <class Pel>
void take_direct_motion(MbEncoderContext<Pel>& ctx);

}  // namespace h264
