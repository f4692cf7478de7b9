// One macroblock, rebuilt in both reconstructions of the current picture.
#pragma once

#include "analysis/mb_neighbours.h"
#include "reencode/mb/references.h"
#include "reencode/mb/residual.h"
#include "reencode/mb/samples.h"

namespace h264 {

struct RebuildTask {
  const ReencodePictureContext& picture;
  const ReencodeSliceContext& slice;
  const MbNeighbourhood& around;  // its current record has the modes and the motion
  const ReencodeMbRecord& in;
  const LevelFormat& format;
  MbPlace place;
  int target_qp;
  bool may_search;
};

// `dec` gets the levels of `input`, `rec` those of `output`, unless the search finds better ones: they go
// into `spare`. Returns the levels that `rec` has.
template <class Pel>
Residual rebuild_mb(const SampleTools<Pel>& tools, const RebuildTask& task, const Residual& input,
                    const Residual& output, MbLevels& spare);

}  // namespace h264
