// From a decided macroblock to its record and its part of the level stream.
#pragma once

#include "analysis/mb_context.h"

namespace h264 {

// The parts of fill_mb_record and collect_mb_residual that a bit estimate needs: the syntax elements and the
// levels of the trial records, as a macroblock with these flags.
template <class Pel>
void fill_syntax(MbEncoderContext<Pel>& ctx, u32 flags);
template <class Pel>
void collect_levels(MbEncoderContext<Pel>& ctx, u32 flags);

// mb_type, in P and B slices counted with skip as 0. From the record's flags, cbp, partition and motion.
int derive_mb_type(int slice_type, int intra16x16_mode, const MbRecord& rec);

}  // namespace h264
