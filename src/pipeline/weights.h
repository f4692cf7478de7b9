// Explicit weighted prediction: how bright and how contrasty pictures are, the weights that follow, and
// references with the weights applied, for the motion search.
#pragma once

#include "records/picture.h"
#include "settings/coding_context.h"

namespace h264 {

struct PlaneStatistics {
  i32 mean = 0;
  i32 deviation = 0;  // mean absolute difference from the mean
};

// Of every step-th line; `field` 1 when the plane's lines are every other line of the buffer.
template <class Pel>
PlaneStatistics plane_mean_and_deviation(const Pel* plane, const PlaneGeometry& geometry, int field, int step,
                                         const KernelTable<Pel>& kernels);

// Measures a reference.
void compute_picture_weight_stats(DpbPicture& picture, const CodingContext& coding);

// Fills context.weights for the picture's reference lists.
void estimate_weights(EncFrameContext& context, const CodingContext& coding);

// Fills the weighted luma planes of the picture's references from context.weights. References share these
// planes with the pictures before: to be called each time that the picture is coded.
void build_weighted_references(const EncFrameContext& context, const CodingContext& coding);

}  // namespace h264
