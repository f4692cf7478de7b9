/*
 * Builds the AVX2 pipeline tables from the Vectors core, initialised at compile time.
 */
#include "transform/tq_simd.h"

namespace h264 {

constinit const TqTier kTqAvx2 = tier_of<Vectors>();

}  // namespace h264
