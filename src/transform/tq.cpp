/*
 * Selects the transform and quantisation pipelines for a processor tier, then the table for the
 * sample type and depth.
 */
#include "transform/tq.h"

#include "runtime/cpu.h"
#include "transform/tq_tiers.h"

namespace h264 {

template <class Pel>
const KernelTableTq<Pel>& kernel_table_tq(SimdTier tier, [[maybe_unused]] int depth) {
  const TqTier& tables = *choose_for_tier(tier, &kTqPortable, &kTqSse2, &kTqSse41, &kTqAvx2);
  if constexpr (sizeof(Pel) == 1) {
    return *tables.depth8;
  } else {
    // Any depth other than 9 gets the 10-bit table.
    return *(depth == 9 ? tables.depth9 : tables.depth10);
  }
}

template const KernelTableTq<u8>& kernel_table_tq<u8>(SimdTier, int);
template const KernelTableTq<u16>& kernel_table_tq<u16>(SimdTier, int);

}  // namespace h264
