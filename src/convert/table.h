// The pairs of formats that one kernel converts.
#pragma once

#include "convert/kernels/row.h"

namespace h264 {

// Also true for the pairs that are plain copies.
bool has_conversion(PixelFormat source, PixelFormat destination);

// The destination's bytes are the source's, so the pair needs no kernel.
bool is_plain_copy(PixelFormat source, PixelFormat destination);

// The pair's portable records and the vector records of `tier`; without kernels when it isn't listed.
ConverterEntry cc_find_entry(PixelFormat source, PixelFormat destination, SimdTier tier);

}  // namespace h264
