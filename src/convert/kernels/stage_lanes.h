// The table of a vector tier, for the stages_*.cpp.
#pragma once

#include "convert/kernels/fir_lanes.h"
#include "convert/kernels/nearest.h"
#include "convert/kernels/remap_lanes.h"
#include "convert/kernels/stage_kernels.h"

namespace h264 {
namespace {

// In each pair of braces the kernel for bytes comes first, then that for words; remap goes by
// input first, then by output. All have the type RowKernel, so a swapped pair would still compile
// and read samples of the wrong width.
constexpr StageKernels kVectorStageKernels = {
    .vfir3 = {filter_rows_lanes<u8, 3>, filter_rows_lanes<u16, 3>},
    .vfir4 = {filter_rows_lanes<u8, 4>, filter_rows_lanes<u16, 4>},
    .vfir8 = {filter_rows_lanes<u8, 8>, filter_rows_lanes<u16, 8>},
    .hfir4 = {filter_row_lanes<u8, 4>, filter_row_lanes<u16, 4>},
    .hfir8 = {filter_row_lanes<u8, 8>, filter_row_lanes<u16, 8>},
    .remap = {{remap_row_lanes<u8, u8>, remap_row_lanes<u8, u16>},
              {remap_row_lanes<u16, u8>, remap_row_lanes<u16, u16>}},
    .brighten = {brighten_row<u8>, brighten_row<u16>},
    .sharpen = {sharpen_row<u8>, sharpen_row<u16>},
    .nearest = kNearestKernels<1>};

}  // namespace
}  // namespace h264
