// A plain model of cc_convert: one operation after another on whole planes, with no plan, stages, rings or
// slices. Of the converter it takes only what other tests prove against the standards: the descriptions of
// the formats, the row kernels between two formats with their blocks, and the colour matrices.
#pragma once

#include <vector>

#include "convert/options.h"
#include "convert/picture.h"

namespace h264::model {

struct Outcome {
  ConvertResult result;
  std::vector<u8> bytes = {};  // the rows of the destination's planes, one after another
};

// The request is sound. Margins, extensions and the destination's planes aren't looked at.
Outcome convert(PictureDescriptor destination, PictureDescriptor source, const ConvertOptions& options);

}  // namespace h264::model
