// Motion-compensated prediction of chroma.
#pragma once

#include "analysis/mb_context.h"

namespace h264 {

// Predicts both planes from the trial motion into pred_buf and points the trial chroma record there.
template <class Pel>
void predict_chroma(MbEncoderContext<Pel>& ctx);

}  // namespace h264
