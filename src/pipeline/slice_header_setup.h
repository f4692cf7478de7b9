// Every value of a slice's header, from its picture and the settings.
#pragma once

#include "records/slice.h"

namespace h264 {

// The slice knows its picture and its QP. Also sets what the analysis reads beside the header: slice type and
// the bit limit of a macroblock.
void prepare_slice_header(SliceEncoder& slice);

}  // namespace h264
