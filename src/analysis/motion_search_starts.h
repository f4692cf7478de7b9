// Start vectors of the integer search, in full samples: neighbouring macroblocks' vectors, by list and
// reference.
#pragma once

#include "analysis/mb_context.h"

namespace h264 {

// For the 16x16 search, and then for the partitions, which also start from its result.
void init_search_starts(MbContext& ctx);
void init_partition_search_starts(MbContext& ctx);

}  // namespace h264
