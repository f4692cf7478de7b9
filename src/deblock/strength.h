// Boundary strengths and quantisers of the edges of one macroblock (clause 8.7.2.1).
#pragma once

#include "deblock/deblock.h"

namespace h264 {

// Strengths 0 to 4 of the edges that a macroblock owns. One byte for each piece of four samples.
struct EdgeStrengths {
  bool inner;        // some inner edge is above 0
  u8 inner_v[3][4];  // x = 4, 8, 12
  u8 inner_h[3][4];  // y = 4, 8, 12
  u8 left[4];
  u8 top[4];

  // The macroblocks on the other side; null: the edge stays as it is.
  const MbRecord* left_mb;
  const MbRecord* top_mb;

  // Frame macroblock below a field pair: `top` faces the top field, these face the bottom field.
  const MbRecord* top2_mb;
  u8 top2[4];

  // Beside a pair of the other kind each row of the left edge has its own neighbour.
  bool left_by_row;
  u8 left_row[16];
  const MbRecord* left_row_mb[16];
};

EdgeStrengths compute_mb_bs(const DeblockPicture& picture, int address);

}  // namespace h264
