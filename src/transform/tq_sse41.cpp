/*
 * Holds the same tables as its sibling tiers, built from the shared header.
 */
#include "transform/tq_simd.h"

namespace h264 {

constinit const TqTier kTqSse41 = tier_of<Vectors>();

}  // namespace h264
