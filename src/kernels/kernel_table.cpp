/*
 * Hands out the kernel tables of a processor tier: each lookup fetches the tier's TierTables and
 * returns a reference to the member for the sample type and, with u16, the depth.
 */
#include "kernels/kernel_table.h"

#include "kernels/intra_pred.h"
#include "kernels/tier_tables.h"
#include "runtime/cpu.h"

namespace h264 {
namespace {

const TierTables& tables_of(SimdTier tier) {
  // The last parentheses call only the function that was chosen.
  return choose_for_tier(tier, tier_tables_portable, tier_tables_sse2, tier_tables_sse41, tier_tables_avx2)();
}

}  // namespace

template <>
const KernelTable<u8>& kernel_table<u8>(SimdTier tier, int) {
  return tables_of(tier).pel8;
}

template <>
const KernelTable<u16>& kernel_table<u16>(SimdTier tier, int depth) {
  return depth <= 9 ? tables_of(tier).pel9 : tables_of(tier).pel10;
}

template <>
const KernelTableIntra<u8>& kernel_table_intra<u8>(SimdTier tier, int) {
  return tables_of(tier).intra8;
}

template <>
const KernelTableIntra<u16>& kernel_table_intra<u16>(SimdTier tier, int depth) {
  return depth <= 9 ? tables_of(tier).intra9 : tables_of(tier).intra10;
}

}  // namespace h264
