// residual_block_cavlc() (clause 9.2).
#pragma once

#include "syntax/bitstream/rbsp_reader.h"

namespace h264::avcdecoder {

// Reads a block of `Count` levels (16, 15, or 4 or 8 of chroma DC) and returns TotalCoeff. Level i goes to
// levels[scan[i x step]], unless it is 0. Throws Damage.
template <int Count>
int read_cavlc_block(RbspReader& bits, int nc, const u8* scan, int step, i16* levels);

}  // namespace h264::avcdecoder
