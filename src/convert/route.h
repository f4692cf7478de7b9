// A conversion as a list of steps, each of which changes one thing about the picture.
#pragma once

#include "convert/format_description.h"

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
  Copy,
  SwapRowPairs,
};

// Planes in the order of a kernel's list.
struct PlaneList {
  int count = 0;
  int plane[3] = {};

  const int* begin() const { return plane; }
  const int* end() const { return plane + count; }
};

struct RouteStep {
  StageKind kind = StageKind::Copy;
  FormatDescription before, after;
  PlaneList inputs, outputs;  // of `before` and `after`; all kinds but the first two have one plane

  int plane() const { return inputs.plane[0]; }
};

}  // namespace h264
