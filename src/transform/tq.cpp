#include "transform/tq.h"

#include "transform/tq_tiers.h"

namespace h264 {
namespace {

const TqTier& tier_tables(SimdTier tier) {
  switch (tier) {
    case SimdTier::Sse2:
      return kTqSse2;
    case SimdTier::Sse41:
      return kTqSse41;
    case SimdTier::Avx2:
      return kTqAvx2;
    case SimdTier::Portable:
      break;
  }
  return kTqPortable;
}

}  // namespace

template <class Pel>
const KernelTableTq<Pel>& kernel_table_tq(SimdTier tier, [[maybe_unused]] int depth) {
  const TqTier& tables = tier_tables(tier);
  if constexpr (sizeof(Pel) == 1) {
    return *tables.depth8;
  } else {
    return *(depth == 9 ? tables.depth9 : tables.depth10);
  }
}

template const KernelTableTq<u8>& kernel_table_tq<u8>(SimdTier, int);
template const KernelTableTq<u16>& kernel_table_tq<u16>(SimdTier, int);

}  // namespace h264
