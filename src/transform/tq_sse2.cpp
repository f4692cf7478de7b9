/*
 * Fills the tier's three table pointers from the shared vector source, during compilation.
 */
#include "transform/tq_simd.h"

namespace h264 {

constinit const TqTier kTqSse2 = tier_of<Vectors>();

}  // namespace h264
