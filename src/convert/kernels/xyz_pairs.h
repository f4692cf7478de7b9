// The pairs between X'Y'Z' and the other colour models. Six table reads a pixel leave nothing to vectorise,
// so they are compiled once, and every tier has the same records: the two forms differ in rounding only.
#pragma once

#include "convert/kernels/row.h"

namespace h264 {

std::span<const FormatPair> xyz_rgb_pairs();
std::span<const FormatPair> xyz_yuv_pairs();

}  // namespace h264
