// The stage that takes a row from one pixel format to another through the pair's entry in the table.
#include "convert/format_params.h"
#include "convert/stage.h"
#include "convert/table.h"

namespace h264 {

// Builds the stage for one route step: finds the pair's entry, derives its parameters and binds
// the kernels. On an error `stage` stays as it was.
int cc_build_format_stage(const StageRequest& request, StagePtr& stage) {
  const RouteStep& step = request.step;
  const ConvertOptions& options = request.options;
  const ConverterEntry entry = cc_find_entry(step.before.format, step.after.format, request.tier);
  // Luminance counts only with its flag set; otherwise the reference white stands in.
  FormatStageArgs args{.source = step.before,
                       .destination = step.after,
                       .source_picture = request.source,
                       .destination_picture = request.destination,
                       .use_float = options.use_float || entry.force_float,
                       .curves = {.pure_gamma = options.gamma_flag != 0,
                                  .luminance = options.luminance_flag ? options.luminance : kReferenceWhite}};
  FormatParams params;
  if (const int error = cc_fill_format_params(params, args, request.tables)) return error;
  // Read `args.use_float` only now, since filling the parameters may have switched it on; an
  // earlier choice could bind fixed-point kernels to weights they can't hold.
  const BoundKernels kernels(entry, args.use_float ? kFloat : kFixedPoint, step);
  stage = make_host<KernelStage<FormatParams>>(request.allocator, kernels, params);
  return kConverted;
}

}  // namespace h264
