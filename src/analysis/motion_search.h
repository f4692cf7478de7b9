// Integer-sample search of one block in one reference.
#pragma once

#include "analysis/motion_state.h"
#include "kernels/kernel_table.h"

namespace h264 {

// Block position and size in samples. A vector's length counts the more, the lower `scale`: the best motion
// cost of the macroblock so far.
void set_search_block(MotionSearchContext& me, int x, int y, int width, int height, i64 scale);

// `cur` is the block in the packed source copy, `reference` the origin of the plane. Returns the SAD at the
// vector found. A 16x16 search lowers me.score.minima as it goes.
template <class Pel>
int search_integer_mv(MotionSearchContext& me, const KernelTable<Pel>& kernels, const Pel* cur,
                      const Pel* reference, Mv& vector);

}  // namespace h264
