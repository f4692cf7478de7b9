/*
 * Turns a conversion request into stages and the ports that connect them. The route is planned
 * first, then one stage is built for each step, and last the planes are linked. Linking relies on
 * stage i belonging to step i, so both loops walk the plan in the same order. The first result
 * other than zero ends the work and leaves the pipeline partly filled.
 */
#include "convert/pipeline.h"

#include <utility>

namespace h264 {
namespace {

// Several kinds share a builder, which has to tell them apart by the step. A new kind needs a case
// of its own, or it gets the swap stage.
StageBuilder* builder_of(StageKind kind) {
  using enum StageKind;
  switch (kind) {
    case FormatPair:
      return cc_build_format_stage;
    case ColourMatrix:
      return cc_build_matrix_stage;
    case Brightness:
      return cc_build_brightness_stage;
    case Sharpness:
      return cc_build_sharpness_stage;
    case Mask:
      return cc_build_mask_stage;
    case UpsampleVertical:
    case DownsampleVertical:
    case Deinterlace:
      return cc_build_vresample_stage;
    case UpsampleHorizontal:
    case DownsampleHorizontal:
      return cc_build_hresample_stage;
    case ScaleHorizontal:
      return cc_build_hscale_stage;
    case ScaleVertical:
      return cc_build_vscale_stage;
    case RaiseDepth:
    case RemapRange:
      return cc_build_remap_stage;
    default:
      return cc_build_swap_stage;
  }
}

int build_stages(const PipelineRequest& request, const RoutePlan& plan, Pipeline& pipeline) {
  const ConvertOptions& options = request.route.options;
  // Fields are kept apart only while an interlaced source stays interlaced.
  const bool fields_apart =
      !(request.source.flags & kProgressive) && options.deinterlace == DeinterlaceMethod::Off;
  bool deinterlaced[3] = {};
  for (const RouteStep& step : plan) {
    StageBuilder* build = builder_of(step.kind);
    // Only the first vertical resampling step of each plane deinterlaces. If plane 0 is halved
    // twice under Blend, the first step gets Blend and the second Off, because exchange has marked
    // the plane. Steps of other builders stop at the comparison and mark nothing.
    const bool deinterlaces =
        build == cc_build_vresample_stage && !std::exchange(deinterlaced[step.plane()], true);
    const DeinterlaceMethod method = deinterlaces ? options.deinterlace : DeinterlaceMethod::Off;
    const StageRequest stage_request{step,         request.source, request.destination,
                                     options,      method,         fields_apart,
                                     request.tier, request.tables, request.allocator};
    if (const int result = build(stage_request, pipeline.stages.emplace_back().stage)) return result;
  }
  return kConverted;
}

// A step reads each plane from the last step that wrote it, or else from the source.
void cc_link_step_buffers(const RoutePlan& plan, const RouteRequest& route, Pipeline& pipeline) {
  using enum StagePort::Storage;
  // Returns an index and not a pointer, since the vector may move its ports as it grows.
  const auto add_port = [&](StagePort::Storage storage, const FormatDescription& d, int plane,
                            size_t producer) {
    pipeline.ports.push_back({storage, plane, static_cast<int>(producer), d.rows(plane), d.row_bytes(plane)});
    return static_cast<int>(pipeline.ports.size()) - 1;
  };
  // For each plane, the port that holds its newest contents.
  int latest[3] = {};
  for (int p = 0; p < route.source.plane_count; ++p) latest[p] = add_port(Source, route.source, p, 0);
  for (size_t i = 0; i < plan.size(); ++i) {
    PipelineStage& stage = pipeline.stages[i];
    // Inputs are taken before the outputs replace latest, so a step that works on a plane in place
    // reads the older port. With three source planes, the first step on plane 0 reads port 0 and
    // writes port 3, and the next one to read plane 0 gets port 3.
    for (const int p : plan[i].inputs) stage.inputs.push_back(latest[p]);
    for (const int p : plan[i].outputs)
      stage.outputs.push_back(latest[p] = add_port(Ring, plan[i].after, p, i));
  }
  for (int p = 0; p < route.destination.plane_count; ++p) {
    StagePort& last = pipeline.ports[latest[p]];
    // The last stage to write a plane writes straight into the destination. A plane that no stage
    // wrote keeps its source port, and the sink then points at the source.
    if (last.storage == Ring) last.storage = Destination;
    pipeline.sinks.push_back(latest[p]);
  }
}

}  // namespace

int cc_build_pipeline(const PipelineRequest& request, Pipeline& pipeline) {
  RoutePlan plan(request.allocator);
  if (const int result = cc_plan_route(request.route, plan)) return result;
  if (const int result = build_stages(request, plan, pipeline)) return result;
  cc_link_step_buffers(plan, request.route, pipeline);
  return kConverted;
}

}  // namespace h264
