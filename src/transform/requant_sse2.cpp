/*
 * Builds the SSE2 requantisation table from VectorTransforms, initialised at compile time.
 */
#include "transform/requant_lanes.h"

namespace h264 {

constinit const RequantTier kRequantSse2 = requant_tier<VectorTransforms>();

}  // namespace h264
