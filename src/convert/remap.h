// The fixed-point line that takes one plane's codes to another range and depth.
#pragma once

#include "convert/kernels/stage_params.h"

namespace h264 {

struct CodeRange {
  u32 low, high;
  int bits;  // 8 to 16
};

RangeRemapParams cc_remap_params(const CodeRange& in, const CodeRange& out);

}  // namespace h264
