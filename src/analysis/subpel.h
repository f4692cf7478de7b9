// Refinement of a partition's vector to quarter samples, and its luma prediction.
#pragma once

#include "analysis/mb_context.h"

namespace h264 {

// Turns the full-sample result that ctx.search has for a list into quarter samples and leaves the partition's
// prediction at its place in the list's block of pred_buf; of a weighted reference also, in the list's second
// block, without the weight. Returns the list's motion cost, kMaxCost when the search found nothing.
template <class Pel>
int refine_subpel(MbEncoderContext<Pel>& ctx, int list, int x, int y, int w, int h);

}  // namespace h264
