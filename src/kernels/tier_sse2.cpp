/*
 * Builds the SSE2 tier's tables at compile time from the lane kernels, for 8, 9 and 10 bits, and
 * returns one shared constant.
 */
#include "kernels/tier/lanes_tables.h"
#include "kernels/tier_tables.h"

namespace h264 {

const TierTables& tier_tables_sse2() {
  static constexpr TierTables kTables = {lanes_table<u8, 8>(),        lanes_table<u16, 9>(),
                                         lanes_table<u16, 10>(),      lanes_intra_table<u8, 8>(),
                                         lanes_intra_table<u16, 9>(), lanes_intra_table<u16, 10>()};
  return kTables;
}

}  // namespace h264
