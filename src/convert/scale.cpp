// One plane to another size, in one direction and by any ratio.
#include "convert/fir_stage.h"

namespace h264 {

// The sizes are the plane's own, not the picture's: where luma goes from 1920 to 1280 columns,
// chroma of half the width goes from 960 to 640.
int cc_build_hscale_stage(const StageRequest& request, StagePtr& stage) {
  const RouteStep& step = request.step;
  const int plane = step.plane();
  stage = make_horizontal_fir_stage(
      request, cc_build_scaler_bank(step.before.columns(plane), step.after.columns(plane),
                                    step.before.bits[plane], request.allocator));
  return kConverted;
}

// With fields apart, rows are filtered within their own field, so that lines of different moments
// don't blend.
int cc_build_vscale_stage(const StageRequest& request, StagePtr& stage) {
  const RouteStep& step = request.step;
  const int plane = step.plane();
  stage = make_vertical_fir_stage(request,
                                  cc_build_scaler_bank(step.before.rows(plane), step.after.rows(plane),
                                                       step.before.bits[plane], request.allocator),
                                  request.fields_apart ? FilteredRows::EachField : FilteredRows::Frame);
  return kConverted;
}

}  // namespace h264
