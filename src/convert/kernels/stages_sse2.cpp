/*
 * Gives the shared vector stage kernels their SSE2 name, as a constant-initialised table.
 */
#include "convert/kernels/stage_lanes.h"

namespace h264 {

constinit const StageKernels kStageKernelsSse2 = kVectorStageKernels;

}  // namespace h264
