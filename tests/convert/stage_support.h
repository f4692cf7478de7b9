// Runs the stage of one plane without the engine, on rows that lie hard against unreadable pages.
#pragma once

#include <random>
#include <vector>

#include "convert/stage.h"

namespace h264 {

using SampleRows = std::vector<std::vector<int>>;

// Noise, and runs of the two extreme codes, which take the sums of filters furthest.
SampleRows harsh_rows(int width, int height, int bits, std::mt19937& random);

// The step of a luma plane in full range, which changes nothing until a test says so.
RouteStep plane_step(int width, int height, int bits);

struct StageCase {
  StageBuilder* builder;
  RouteStep step;
  ConvertOptions options = {};  // the stage deinterlaces by their method
  bool fields_apart = false;
  PictureDescriptor source = {}, destination = {};

  StagePtr build(SimdTier tier) const;
  // The plane that the portable tier makes. The test fails unless all tiers of this processor agree.
  SampleRows run(const SampleRows& input) const;
};

}  // namespace h264
