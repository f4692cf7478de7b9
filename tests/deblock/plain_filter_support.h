// The deblocking filter of clause 8.7 as it reads: one sample line after the other, each with its own
// strength, quantisers and thresholds.
#pragma once

#include <vector>

#include "deblock/deblock.h"

namespace h264 {

struct PlainPlane {
  int width = 0, height = 0;
  std::vector<int> samples;

  int& at(int x, int y) { return samples[size_t(y) * width + x]; }
};

// Reads the records and parameters of `picture`, but not its planes.
void plain_deblock(const DeblockPicture& picture, PlainPlane planes[3]);

}  // namespace h264
