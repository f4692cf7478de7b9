// Intra prediction modes: their derivation (clauses 8.3.1.1 and 8.3.2.1), and whether they can be predicted.
#pragma once

#include "analysis/mb_neighbours.h"
#include "syntax/macroblock/mb_common.h"

namespace h264::avcdecoder {

// Puts the mode of the 4x4 or 8x8 block that starts at `place` into the current record.
void derive_intra_mode(const MbNeighbourhood& around, BlockPlace place, IntraModeCode code);

// Whether every mode of the current macroblock finds the neighbouring samples that it needs.
bool has_samples_for_modes(const MbNeighbourhood& around, int intra16x16_mode);

}  // namespace h264::avcdecoder
