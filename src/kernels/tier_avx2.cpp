/*
 * Builds the AVX2 tier's tables at compile time from the plain loops, for 8, 9 and 10 bits, and
 * returns one shared constant.
 */
#include "kernels/tier/tables.h"
#include "kernels/tier_tables.h"

namespace h264 {

const TierTables& tier_tables_avx2() {
  static constexpr TierTables kTables = {plain_table<u8, 8>(),        plain_table<u16, 9>(),
                                         plain_table<u16, 10>(),      plain_intra_table<u8, 8>(),
                                         plain_intra_table<u16, 9>(), plain_intra_table<u16, 10>()};
  return kTables;
}

}  // namespace h264
