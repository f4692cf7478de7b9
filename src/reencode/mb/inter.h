// Inter prediction with the input's motion, from both reconstructions of the references (clause 8.4.2).
// Vectors may point anywhere; references are only read.
#pragma once

#include "reencode/mb/references.h"
#include "reencode/mb/samples.h"

namespace h264 {

// out: by Side.
template <class Pel>
void predict_inter(const SampleTools<Pel>& tools, const MbRecord& mb, const MbPlace& place,
                   const MbReferences& references, MbSamples<Pel> out[2]);

}  // namespace h264
