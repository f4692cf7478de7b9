// The stage that takes three planes of equal size from the source's colour description to the destination's.
#include "convert/colour.h"
#include "convert/kernels/colour_matrix.h"
#include "convert/kernels/params.h"
#include "convert/stage.h"

namespace h264 {
namespace {

constexpr FixedPointRule kMatrixRule = {.input_room = 1, .result_room = 1, .keeps_tiny_weights = true};

// The matrices' rows and columns are Y, Cb, Cr, but the planes Y, Cr, Cb.
int component_of_plane(ColourModel model, int plane) {
  return model == ColourModel::Yuv && plane > 0 ? 3 - plane : plane;
}

// False when a weight is too large for fixed point.
bool cc_matrix_to_fixed(ColourMatrixParams& params, int bits) {
  for (int p = 0; p < 3; ++p)
    for (int q = 0; q < 3; ++q) {
      FixedWeight& w = params.fixed[p][q];
      if (!cc_fit_fixed_sum({{params.weight[p][q], w.coef, w.pre_shift}}, bits, kMatrixRule, w.post_shift,
                            w.rounding))
        return false;
    }
  return true;
}

}  // namespace

int cc_build_matrix_stage(const StageRequest& request, StagePtr& stage) {
  const RouteStep& step = request.step;
  const ColourModel model = step.before.model;
  const int bits = step.before.bits[0];
  const Matrix3 matrix = model == ColourModel::Yuv
                             ? cc_yuv_convert_matrix(request.source, request.destination)
                             : cc_rgb_convert_matrix(request.source, request.destination);
  if (!cc_is_finite(matrix)) return kConvertBadArgument;

  ColourMatrixParams params = {};
  for (int p = 0; p < 3; ++p) {
    params.offset[p] = model == ColourModel::Yuv && p > 0 ? 1 << (bits - 1) : 0;
    params.low[p] = static_cast<i32>(step.after.minimum[p]);
    params.high[p] = static_cast<i32>(step.after.maximum[p]);
    for (int q = 0; q < 3; ++q)
      params.weight[p][q] = matrix[component_of_plane(model, p)][component_of_plane(model, q)];
  }
  const bool in_fixed_point = !request.options.use_float && cc_matrix_to_fixed(params, bits);
  const BoundKernels kernels(colour_matrix_entry(bits, request.tier), in_fixed_point ? kFixedPoint : kFloat,
                             step);
  stage = make_host<KernelStage<ColourMatrixParams>>(request.allocator, kernels, params);
  return kConverted;
}

}  // namespace h264
