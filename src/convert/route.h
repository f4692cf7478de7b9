// A conversion as a list of steps, each of which changes one thing about the picture.
#pragma once

#include "convert/format_description.h"
#include "convert/options.h"
#include "runtime/host.h"

namespace h264 {

enum class StageKind : u8 {
  FormatPair,
  ColourMatrix,
  Brightness,
  Sharpness,
  Mask,
  UpsampleVertical,
  DownsampleVertical,
  UpsampleHorizontal,
  DownsampleHorizontal,
  ScaleHorizontal,
  ScaleVertical,
  RaiseDepth,  // early, so that the filters work on the finer samples
  RemapRange,  // late; also lowers the depth
  Deinterlace,
  SwapRowPairs,
};

// Planes in the order of a kernel's list.
struct PlaneList {
  int count = 0;
  int plane[3] = {};

  void push_back(int index) { plane[count++] = index; }
  const int* begin() const { return plane; }
  const int* end() const { return plane + count; }
};

struct RouteStep {
  StageKind kind = StageKind::FormatPair;
  FormatDescription before, after;
  PlaneList inputs, outputs;  // of `before` and `after`; all kinds but the first two have one plane

  int plane() const { return inputs.plane[0]; }
};

// What a route depends on.
struct RouteRequest {
  FormatDescription source, destination;  // with their sizes and ranges
  bool colours_differ = false;
  ConvertOptions options;
};

using RoutePlan = HostVector<RouteStep>;
inline constexpr size_t kMaxRouteSteps = 84;

// Fills an empty plan. A plane of the destination that no step writes is a copy of the source's. Returns a
// ConvertResult, or throws std::bad_alloc.
int cc_plan_route(const RouteRequest& request, RoutePlan& plan);

}  // namespace h264
