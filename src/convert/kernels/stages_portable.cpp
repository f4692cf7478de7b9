/*
 * Lists the portable row kernels in one constant table and picks a processor tier's table on
 * request. The tables of the vector tiers are defined elsewhere and only pointed to here.
 */
#include "convert/kernels/fir.h"
#include "convert/kernels/nearest.h"
#include "convert/kernels/plane_ops.h"
#include "convert/kernels/stage_kernels.h"
#include "runtime/cpu.h"

namespace h264 {
namespace {

constexpr StageKernels kPortable = {
    .vfir3 = {filter_rows<u8, 3>, filter_rows<u16, 3>},
    .vfir4 = {filter_rows<u8, 4>, filter_rows<u16, 4>},
    .vfir8 = {filter_rows<u8, 8>, filter_rows<u16, 8>},
    .hfir4 = {filter_row<u8, 4>, filter_row<u16, 4>},
    .hfir8 = {filter_row<u8, 8>, filter_row<u16, 8>},
    .remap = {{remap_row<u8, u8>, remap_row<u8, u16>}, {remap_row<u16, u8>, remap_row<u16, u16>}},
    .brighten = {brighten_row<u8>, brighten_row<u16>},
    .sharpen = {sharpen_row<u8>, sharpen_row<u16>},
    .nearest = kNearestKernels<0>};

}  // namespace

// Returns a reference to a constant table, not a copy, so a caller may keep it or the kernel
// pointers in it.
const StageKernels& stage_kernels(SimdTier tier) {
  return *choose_for_tier(tier, &kPortable, &kStageKernelsSse2, &kStageKernelsSse41, &kStageKernelsAvx2);
}

}  // namespace h264
