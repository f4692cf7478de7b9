// The rule of I and P slices: new levels for a macroblock, made from the difference between what the input
// shows and what the output predicts. They are taken only where they come very close to the input's picture.
#pragma once

#include "reencode/mb/reconstruct.h"

namespace h264 {

// A residual's size, the sum of its magnitudes, and its distance from the input's picture.
struct LevelCost {
  i32 size, distance;
};
bool is_better(const LevelCost& candidate, const LevelCost& best);

// The distance that a candidate must stay below, and above which drift alone asks for a search.
inline i32 search_limit(i32 error_threshold, bool intra) { return (error_threshold >> 1) + !intra; }

inline bool needs_search(const Residual& input, int target_qp, i32 drift, i32 limit) {
  return drift > limit || (input.coded[0] && target_qp != input.qp);
}

template <class Pel>
struct SearchTask {
  const MbReconstructor<Pel>& mb;
  const MbPrediction<Pel>& prediction;  // the output's
  const MbSamples<Pel>& dec;
  int target_qp;
  i32 drift;  // of the input's levels on that prediction
  i32 limit;
};

// Tries the quantisers from the target down. A candidate that wins has its levels in `levels` and its samples
// in `rec`; else both stay as they are, and the result is `input`.
template <class Pel>
Residual search_levels(const SearchTask<Pel>& task, const Residual& input, MbLevels& levels,
                       MbSamples<Pel>& rec);

}  // namespace h264
