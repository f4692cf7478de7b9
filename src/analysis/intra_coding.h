// The intra coding paths. Each chooses its modes by the distortion of the prediction alone, then transforms,
// quantises and reconstructs into the trial records.
#pragma once

#include "analysis/coefficients.h"
#include "analysis/mb_context.h"
#include "analysis/rd_cost.h"

namespace h264 {

// The luma paths return false when they refuse or give up; the trial record is then of no use.
// types: IntraTypeBit with the modes that may be tried.
template <class Pel>
bool code_intra16x16(MbEncoderContext<Pel>& ctx, u32 types);
template <class Pel>
bool code_intra8x8(MbEncoderContext<Pel>& ctx, u32 types, IntraBudget budget = {});
template <class Pel>
bool code_intra4x4(MbEncoderContext<Pel>& ctx, u32 types, IntraBudget budget = {});

// False when a level can't be written at this quantiser.
template <class Pel>
bool code_chroma_intra(MbEncoderContext<Pel>& ctx);

// CAVLC codes an 8x8 block as four 4x4 ones: marks those that have levels in coded_mask.
template <class Pel>
void mark_cavlc_blocks(LumaCodingRecord<Pel>& luma);

// Below the High profile CAVLC has no code for larger levels; only DC levels get that large.
inline bool dc_levels_fit(const MbContext& ctx, const i16* levels, int count) {
  if (!ctx.short_levels) return true;
  for (int i = 0; i < count; ++i)
    if (levels[i] > kMaxShortLevel || levels[i] < -kMaxShortLevel) return false;
  return true;
}

}  // namespace h264
