// Which blocks and samples lie beside a macroblock, for frame, field and MBAFF pictures.
#pragma once

#include "records/mb_record.h"

namespace h264 {

// A macroblock among its neighbours: all that the search for them and the prediction of modes and vectors
// read.
struct MbNeighbourhood {
  MbNeighbourhood();

  // Of the slice.
  MbRecord* mb_records = nullptr;  // by macroblock address
  int mb_width = 0;                // macroblocks a row
  int first_mb = 0;                // address
  int mbaff = 0;
  bool constrained_intra = false;

  // Of the macroblock, before setup_mb_neighbours.
  MbRecord* cur_rec = nullptr;
  int mb_x = 0;      // luma samples
  int field_mb = 0;  // coded as a field macroblock; 1 throughout a field picture

  // One entry for each 4x4 block in raster order: the block that holds the sample left of, above, above-left
  // of its first sample; above-right only of the macroblock.
  NeighbourBlock nb_left[16], nb_top[16], nb_topleft[16], nb_topright;
};

// Bit r: the 4x4 block above-right of block r lies in the same macroblock and is coded before it.
inline constexpr u32 kAboveRightCoded = 0b0101'0111'0101'0000;

// Adds the availability bits to the current record's flags and fills the neighbour tables.
void setup_mb_neighbours(MbNeighbourhood& ctx);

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
IntraNeighbours intra_neighbours(const MbNeighbourhood& ctx);

// The most probable intra mode of the block with this raster index of 4x4 blocks; blocks left and above
// count when their macroblock is available for intra prediction.
int most_probable_mode(const MbNeighbourhood& ctx, int block);

}  // namespace h264
