/*
 * Picks the re-encoding kernels by SIMD tier, then by sample type and depth.
 */
#include "runtime/cpu.h"
#include "transform/requant_kernels.h"

namespace h264 {

constinit const RequantTier kRequantPortable = requant_tier<PlainTransforms>();

// DC transforms have equal gains, so one gain serves all positions. With factor 128, coefficient 3
// gives (384 + 127) / 256, which is level 1: the tie goes towards 0.
i32 quant_div_dc(i32 coef, i32 factor) { return nearest_level(coef, kUnitGain, factor); }

template <class Pel>
const ReencodeKernelSet<Pel>& reencode_kernel_set(SimdTier tier, [[maybe_unused]] int depth) {
  const RequantTier& sets =
      *choose_for_tier(tier, &kRequantPortable, &kRequantSse2, &kRequantSse41, &kRequantAvx2);
  if constexpr (sizeof(Pel) == 1)
    return sets.depth8;
  else
    return depth == 9 ? sets.depth9 : sets.depth10;
}

template const ReencodeKernelSet<u8>& reencode_kernel_set<u8>(SimdTier, int);
template const ReencodeKernelSet<u16>& reencode_kernel_set<u16>(SimdTier, int);

}  // namespace h264
