// Conditioning of the encoder's own copy of the source, macroblock by macroblock: black level and noise.
#pragma once

#include "runtime/types.h"

namespace h264 {

// Thresholds by coefficient: below half of one a coefficient vanishes, above five halves it stays.
// Strength 0 gives zeros: no filter.
void build_denoise_thresholds(u16 thresholds[64], int strength, int bit_depth);

// Filters an 8x8 block in place. Every tier gives the same samples.
template <class Pel>
void denoise_block(Pel* block, int stride, const u16 thresholds[64], int max_sample, SimdTier tier);

// Sets dark samples of a packed 16x16 block to black (16 at 8 bits). Levels up to black do nothing; from 30
// on a sample needs dark company. scale: 2^(bit depth - 8).
template <class Pel>
void clamp_dark_samples(Pel* luma, int level, int scale);

}  // namespace h264
