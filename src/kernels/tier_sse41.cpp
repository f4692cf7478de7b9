/*
 * Returns the SSE4.1 tier's tables, a compile-time constant made by lanes_tier.
 */
#include "kernels/tier/lanes_tables.h"

namespace h264 {

const TierTables& tier_tables_sse41() {
  static constexpr TierTables kTables = lanes_tier();
  return kTables;
}

}  // namespace h264
