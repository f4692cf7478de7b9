// The constants that the kernels of the single-plane stages read. A stage fills its block when it is built;
// portable and vector kernels share it and never write to it.
#pragma once

#include "runtime/types.h"

namespace h264 {

inline constexpr int kMaxTaps = 8;

// The taps of one phase, zeros after the last. Their sum is 1 << shift, and that of their magnitudes stays
// below 256 for samples of 8 bits and below 65536 for deeper ones, which the vector kernels rely on.
template <class Tap>
struct PhaseTaps {
  Tap c[kMaxTaps];
};

// What becomes of a filter's sum: rounded, shifted, and clamped to the legal codes.
struct FirOutput {
  int shift;
  int low, high;
};

// One phase of a vertical filter. Tap k weighs row k of the window.
struct FirParams {
  PhaseTaps<i16> taps;
  FirOutput output;
};

// The most outputs that a vector kernel makes at once.
inline constexpr int kMaxFirStep = 32;

// 2:1 and 1:2 have inner loops of their own. That of all other ratios reads kMaxTaps samples for each output.
enum class RowRatio { Half, Double, Any };

// A horizontal filter. Output j weighs the samples from j / phases * period + start[j % phases] on; beyond
// the row's ends the end samples repeat. The tables go on for kMaxFirStep entries into the following periods,
// so that a step may begin at any phase.
struct RowFirParams {
  const i32* start;
  const PhaseTaps<i16>* taps;
  const PhaseTaps<i8>* byte_taps;  // the same, for samples of 8 bits
  int phases, period;
  RowRatio ratio;
  int source_width;
  int inner_begin, inner_end;  // the outputs for which the inner loop stays inside the row
  FirOutput output;
};

// out = min(((max(in - in_min, 0) * scale + round) >> shift) + out_min, out_max)
struct RangeRemapParams {
  u16 in_min, out_min, out_max;
  u16 scale, round, shift;
};

struct BrightnessParams {
  int offset;
  int max;
};

inline constexpr int kSharpnessShift = 8;

struct SharpnessParams {
  int gain;  // of the difference from the eight neighbours, with kSharpnessShift bits of fraction
  int max;
};

}  // namespace h264
