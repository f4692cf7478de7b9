// The vector forms of the edge filters, one source for each processor tier.
#pragma once

#include "deblock/edge_filter.h"

namespace h264 {

template <class Pel>
const EdgeFilters<Pel>& edge_filters_sse2();
template <class Pel>
const EdgeFilters<Pel>& edge_filters_avx2();

}  // namespace h264
