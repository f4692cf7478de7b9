// The price of a coded candidate: 16 x squared error + lambda x bits.
#pragma once

#include "analysis/mb_context.h"

namespace h264 {

struct ChromaCost {
  int bits = 0;  // 0 with `rdo`: the exact count of the macroblock includes them
  int dist = 0;
};

// Of the trial chroma record. with_mode: count intra_chroma_pred_mode too.
template <class Pel>
ChromaCost chroma_cost(const MbEncoderContext<Pel>& ctx, bool with_mode);

// Costs the trial records as a macroblock with these kind bits (MbFlag), and keeps the candidate when it is
// the cheapest so far: its luma record is no longer the trial one then. True when it was kept, or lost but
// would win at ratio / 32 of its cost.
template <class Pel>
bool mode_rd_cost(MbEncoderContext<Pel>& ctx, u32 kind, int ratio, const ChromaCost& chroma);

// Keeps the candidate whatever it costs.
template <class Pel>
void keep_unpriced(MbEncoderContext<Pel>& ctx, u32 kind);

// Kind bits of the inter trial. A skip candidate with residual is sent as a 16x16 or direct macroblock.
template <class Pel>
u32 inter_mb_flags(MbEncoderContext<Pel>& ctx, bool skip_candidate);

}  // namespace h264
