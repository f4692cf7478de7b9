// Speed levels and the arithmetic that presets and checks share.
#pragma once

#include "h264outvideo/settings.h"
#include "runtime/types.h"

namespace h264 {

inline constexpr i32 kDefaultPerformance = 9;

// Sets the fields that trade speed for quality, from 0 (fastest) to 15. Another level changes nothing.
void apply_performance_level(OutVideoSettings& settings, i32 level);

// Bit rates are written in units of 2^(6 + scale), buffer sizes in units of 2^(4 + scale).
inline constexpr int kBitRateShift = 6;
inline constexpr int kCpbSizeShift = 4;

// The value as HRD parameters can carry it, rounded down. A scale of 0 is chosen here and takes the choice.
i32 scale_hrd_value(i32 value, int shift, i32& scale);

// Shrinks a picture to at most `limit` macroblocks and keeps its aspect ratio.
void fit_resolution_to_mb_limit(u32 limit, i32& width, i32& height);

}  // namespace h264
