// The kernels of the colour-matrix stage: three planes in, three out, with ColourMatrixParams.
#pragma once

#include "convert/kernels/row.h"

namespace h264 {

// Plain loops, the same for every tier. The portable tier has no vector records.
ConverterEntry colour_matrix_entry(int bits, SimdTier tier);

}  // namespace h264
