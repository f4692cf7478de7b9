// Intra predictors of one processor tier, for one sample width and depth.
//
// A predictor writes a packed block (row stride 16 for 16x16, 8 for 8x8 and chroma, 4 for 4x4). It knows
// nothing about availability: the caller tries only the modes whose neighbours exist, gathers their
// samples into `top` and `left` and puts substitutes in (above-right samples; for DC the side that exists
// in place of the missing one).
//   top[-1] and left[-1]  the corner, in both arrays
//   top                   16 samples for 16x16; 8 for chroma; for 8x8 and 4x4 the row above and above-right,
//                         16 and 8 samples
//   left                  the column beside the block, one sample for each of its rows
// Arrays and blocks need no alignment, and nothing beyond the samples named here is read.
#pragma once

#include "runtime/types.h"

namespace h264 {

enum IntraMode16x16 { kI16Vertical, kI16Horizontal, kI16Dc, kI16Plane };
enum IntraModeChroma { kIChromaDc, kIChromaHorizontal, kIChromaVertical, kIChromaPlane };
enum IntraModeNxN {
  kIntraVertical,
  kIntraHorizontal,
  kIntraDc,
  kIntraDiagDownLeft,
  kIntraDiagDownRight,
  kIntraVerticalRight,
  kIntraHorizontalDown,
  kIntraVerticalLeft,
  kIntraHorizontalUp,
  kIntraModeCountNxN
};

// One 4x4 block in the predict-and-measure search: `begin` fills it, every `sad` replaces `pred`.
template <class Pel>
struct Intra4x4SadState {
  const Pel* src;  // the block's 16 packed source samples
  Pel* out;        // where store_pred puts the last prediction
  // All that a prediction can consist of: the neighbours as one line from left[3] over the corner to top[7],
  // their averages in pairs, and their averages in threes.
  alignas(16) Pel taps[3][16];
  alignas(16) Pel pred[16];  // the last prediction
};

template <class Pel>
struct KernelTableIntra {
  using Predict = void (*)(Pel* dst, const Pel* top, const Pel* left);

  Predict i16x16[4];                 // by IntraMode16x16
  Predict i8x8[kIntraModeCountNxN];  // by IntraModeNxN, from samples that filter_i8x8_refs has filtered
  Predict i4x4[kIntraModeCountNxN];  // by IntraModeNxN

  // By IntraModeChroma. The DC entry takes one value for each 4x4 block in place of `top` and reads no
  // `left`: chroma420 four values in raster order, chroma422 and chroma444 column by column.
  Predict chroma420[4];
  Predict chroma422[4];
  Predict chroma444[4];

  // Smooths the reference samples of an 8x8 block in place (clause 8.3.2.2.1): top[-1..15], left[-1..7].
  void (*filter_i8x8_refs)(Pel* top, Pel* left, bool corner_available, bool top_available,
                           bool left_available);

  // The 4x4 mode search that predicts and measures in one call. load_src packs the macroblock's sixteen
  // blocks, raster order, 16 samples each, from a source of stride 16: once for a macroblock. Then for each
  // block `begin`, any of `sad` (plain SAD against the source; no DC entry), and `store_pred` right after a
  // `sad` whose result is worth keeping.
  void (*load_src)(Pel* blocks, const Pel* mb);
  void (*begin)(Intra4x4SadState<Pel>& state, const Pel* top, const Pel* left, const Pel* src, Pel* out);
  u32 (*sad[kIntraModeCountNxN])(Intra4x4SadState<Pel>& state);
  void (*store_pred)(const Intra4x4SadState<Pel>& state);
};

// depth: 8 for u8 samples, 9 or 10 for u16 samples. The table lives as long as the program.
template <class Pel>
const KernelTableIntra<Pel>& kernel_table_intra(SimdTier tier, int depth);

}  // namespace h264
