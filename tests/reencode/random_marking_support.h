// Legal marking operations and list modifications by chance, for a slice of the current picture of `refs`.
// The stream must allow as many references as it has frames, and number its pictures from 0 on.
#pragma once

#include <random>

#include "reencode/refs/ref_lists.h"

namespace h264 {

// Frames become long-term, and with `may_drop` fields and frames go. The newest frame always stays as it is.
void choose_marking(std::mt19937& random, const ReencodeRefContext& refs, bool may_drop,
                    ReencodeSliceHeader& slice);

// `there`: the whole initial list.
void choose_modification(std::mt19937& random, const ReencodeRefContext& refs,
                         std::span<const ReencodeRefListEntry> there, int list, ReencodeSliceHeader& slice);

}  // namespace h264
