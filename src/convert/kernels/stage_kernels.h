// The kernels of the stages that work on one plane, a table for each processor tier.
//
// Each makes a whole row of any length, so no row is shared between two of them. `count` is that of the
// outputs, the block one of stage_params.h. All tiers give the same samples.
#pragma once

#include "convert/kernels/row.h"

namespace h264 {

template <class T>
struct BySampleWidth {
  T bytes, words;

  constexpr const T& operator()(int bits) const { return bits > 8 ? words : bytes; }
};

// No route asks for these: resampling always filters. The averages of the vector tiers round halves up, the
// portable ones down.
struct NearestKernels {
  RowKernel dup2, dup4, pick2, pick4, avg2, avg4, copy_row, avg_rows;
};

struct StageKernels {
  BySampleWidth<RowKernel> vfir3, vfir4, vfir8;   // FirParams; by the number of taps
  BySampleWidth<RowKernel> hfir4, hfir8;          // RowFirParams
  BySampleWidth<BySampleWidth<RowKernel>> remap;  // by input, then by output
  BySampleWidth<RowKernel> brighten, sharpen;
  NearestKernels nearest;
};

const StageKernels& stage_kernels(SimdTier tier);

// What each tier's source hands out. Only stage_kernels() asks.
extern const StageKernels kStageKernelsSse2, kStageKernelsSse41, kStageKernelsAvx2;

}  // namespace h264
