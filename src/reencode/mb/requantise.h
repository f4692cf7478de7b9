// New levels made from the old ones alone, without samples: rounded up only from three quarters of a step on.
// Results lie in `out`, or are `input` itself.
#pragma once

#include <optional>

#include "reencode/mb/residual.h"

namespace h264 {

// The rule of B slices: at the highest QP up to the target at which the error stays below the threshold's
// limit.
Residual reencode_requantise_mb(const Residual& input, int target_qp, i32 error_threshold,
                                const LevelFormat& format, MbLevels& out);

// At the lowest QP above the input's at which the levels can be written. Nothing when there is none.
std::optional<Residual> requantise_to_fit(const Residual& input, const LevelFormat& format, MbLevels& out);

}  // namespace h264
