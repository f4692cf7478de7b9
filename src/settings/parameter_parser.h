// Reads sequence and picture parameter sets (clauses 7.3.2.1 and 7.3.2.2, Annex E).
#pragma once

#include "settings/stream_params.h"
#include "syntax/bitstream/rbsp_reader.h"

namespace h264 {

// What follows the header byte of a unit of type 7 or 8. False when it is damaged; a picture parameter set
// must belong to `sps`. Scaling lists keep how they were signalled, and hold the weights in force.
//
// A sequence that doesn't tell its timing gets 25 frames a second at the heights usual for that rate, else
// 30000 / 1001.
[[nodiscard]] bool parse_sps(RbspReader& reader, SpsValues& sps);
[[nodiscard]] bool parse_pps(RbspReader& reader, const SpsValues& sps, PpsRecord& pps);

// The picture without what is cropped; 0 where the crop leaves nothing.
struct CroppedSize {
  i32 width, height;
};
CroppedSize cropped_size(const SpsValues& sps);

}  // namespace h264
