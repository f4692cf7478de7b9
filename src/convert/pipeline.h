// The stages of a route, and the planes that pass between them. Built once for a shape of pictures and never
// changed; each slice adds the rows (slice.h).
#pragma once

#include "convert/stage.h"

namespace h264 {

// One plane on its way: from the source or a stage, to a stage or the destination.
struct StagePort {
  enum class Storage { Source, Ring, Destination };
  Storage storage = Storage::Ring;
  int plane = 0;
  int producer = 0;  // index of the stage that writes it, unless it is the source's
  int rows = 0;
  u64 row_bytes = 0;
};

struct PipelineStage {
  StagePtr stage;
  PlaneList inputs, outputs;  // indices of ports
};

struct Pipeline {
  explicit Pipeline(CExtAllacator allocator) : stages(allocator), ports(allocator) {}

  HostVector<PipelineStage> stages;
  HostVector<StagePort> ports;
  PlaneList sinks;  // the port of each plane of the destination; the source's if no stage writes the plane
};

struct PipelineRequest {
  const RouteRequest& route;
  const PictureDescriptor &source, &destination;
  SimdTier tier;
  TransferTables& tables;
  CExtAllacator allocator;
};

// Fills an empty pipeline. Returns a ConvertResult, or throws std::bad_alloc.
int cc_build_pipeline(const PipelineRequest& request, Pipeline& pipeline);

}  // namespace h264
