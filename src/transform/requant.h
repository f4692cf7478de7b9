// Transforms for the re-encoding of blocks that others have coded: levels in raster order, scaled by plain
// factors (LevelScale x 2^(qP / 6)), and a quantiser that rounds to the nearest level. Every tier gives the
// same results, for any levels. Strides count samples.
#pragma once

#include "runtime/types.h"

namespace h264 {

template <class Pel>
struct ReencodeKernelSet {
  // In arrays of two, entry 0 is for a 4x4 block and entry 1 for an 8x8 one.

  // Scales, transforms and adds to a prediction (clauses 8.5.12 and 8.5.13). dc: the scaled DC of a 4x4 block
  // where it is coded apart, below 2^24 in magnitude; else null.
  void (*dequant_idct_add[2])(Pel* block, int stride, const i16* levels, const i32* factors, const i32* dc);
  // The transform of src - pred.
  void (*fdct[2])(i32* coefs, const Pel* src, const Pel* pred, int stride);
  // Such coefficients to the nearest level, ties towards 0, held within 16 bits. False when all are 0.
  bool (*quant_div[2])(i16* levels, const i32* coefs, const i32* factors);
};

// The same rounding for a coefficient that the DC transforms have left at the scale of a block's DC.
i32 quant_div_dc(i32 coef, i32 factor);

// depth: 8 for u8 samples, 9 or 10 for u16 samples. The table lives as long as the program.
template <class Pel>
const ReencodeKernelSet<Pel>& reencode_kernel_set(SimdTier tier, int depth);

}  // namespace h264
