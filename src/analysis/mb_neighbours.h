// Which blocks and samples lie beside a macroblock, for frame, field and MBAFF pictures.
#pragma once

#include "analysis/mb_context.h"

namespace h264 {

// Adds the availability bits to the current record's flags and fills the neighbour tables.
void setup_mb_neighbours(MbContext& ctx);

// Which neighbouring samples intra prediction may use. Constrained intra prediction keeps it off inter
// macroblocks.
struct IntraNeighbours {
  bool top = false, top_right = false, top_left = false;
  u32 left_rows = 0;  // bit y: the sample left of luma row y. They differ only beside an MBAFF pair.

  bool left() const { return left_rows == 0xffff; }
  bool left(int y, int h) const { return (left_rows >> y & ((1u << h) - 1)) == (1u << h) - 1; }

  // Clause 8.3 judges every sample by the macroblock that holds it. Beside a pair of which only one
  // macroblock is intra, a widespread decoder doesn't, so that these legal predictions stay unused:
  // - where only one half of the column may be used: chroma that isn't predicted from 4:2:0 DC values;
  // - Intra 8x8 where the lower left block may use its corner but not its left column, or the reverse.
  bool half_left() const { return left(0, 8) != left(8, 8); }
  bool split_corner() const { return left(7, 1) != left(8, 8); }
};
IntraNeighbours intra_neighbours(const MbContext& ctx);

// The most probable intra mode of the block with this raster index of 4x4 blocks; blocks left and above
// count when their macroblock is available for intra prediction.
int most_probable_mode(const MbContext& ctx, int block);

}  // namespace h264
