// From a candidate's motion and luma prediction to a coded, reconstructed and priced trial.
#pragma once

#include "analysis/mb_context.h"

namespace h264 {

// Codes the trial inter candidate and keeps it when it is the cheapest so far. skip_candidate: it has the
// skip or direct motion.
template <class Pel>
void code_inter_candidate(MbEncoderContext<Pel>& ctx, bool skip_candidate);

// Without a decision: a skipped macroblock of a picture that is skipped as a whole.
template <class Pel>
void code_prescribed_inter(MbEncoderContext<Pel>& ctx);

// Transforms, quantises and reconstructs both chroma planes of the trial from their prediction. False when a
// level can't be written at this quantiser.
template <class Pel>
bool code_chroma_residual(MbEncoderContext<Pel>& ctx);

}  // namespace h264
