// The price of a coded candidate: 16 x squared error + lambda x bits.
#pragma once

#include <limits>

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

// What an Intra 4x4 or 8x8 candidate may still cost while its blocks are coded. It counts no more than
// mode_rd_cost would, so a candidate that exhausts it has lost and needn't be finished.
class IntraBudget {
 public:
  IntraBudget() = default;  // without a limit
  IntraBudget(const MbContext& ctx, const ChromaCost& chroma, int block_size);

  // levels: null for a block without any.
  void spend(u32 squared_error, bool probable_mode, const i16* levels);
  bool exhausted() const { return lambda_ * (half_bits_ >> 1) >= left_; }

 private:
  i64 left_ = std::numeric_limits<i64>::max();  // for the luma's bits, after its errors so far
  i64 lambda_ = 0;                              // 0 where the bits can't be foretold
  int half_bits_ = 0;
  int (*levels_cost_)(const i16*) = nullptr;
};

// Keeps the candidate whatever it costs.
template <class Pel>
void keep_unpriced(MbEncoderContext<Pel>& ctx, u32 kind);

// Kind bits of the inter trial. A skip candidate with residual is sent as a 16x16 or direct macroblock.
template <class Pel>
u32 inter_mb_flags(MbEncoderContext<Pel>& ctx, bool skip_candidate);

}  // namespace h264
