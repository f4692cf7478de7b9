// Finds cuts: compares each new frame with the two before it.
#pragma once

#include "pipeline/inque/frame_analysis.h"

namespace h264 {

// Raises the kinds of the new frame and the current one, which comes before it. `previous`, before the
// current one, may be null.
void scene_change_test(avc_frame_analysis_c& analyser, src_frame_c& next, src_frame_c& current,
                       const src_frame_c* previous);

// Forgets what the test measured, for the analysis that coding relies on.
void clear_analysis(src_frame_c& frame);

}  // namespace h264
