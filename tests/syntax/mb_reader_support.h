// Reads slice data back with the syntax of clause 7.3 and the codes of clause 9, from the other side than the
// library: only the tables that the standard prints are the library's own.
#pragma once

#include <vector>

#include "referee/stream_reader.h"
#include "syntax/mb_stream_support.h"

namespace h264 {

struct ReadMacroblock {
  bool skipped = false, field = false, transform_8x8 = false;
  int mb_type = 0;           // as coded in the slice's type
  int intra_type = -1;       // mb_type as I slices count it; -1: not intra
  int intra_modes[16] = {};  // 4x4 blocks in raster order: rem_intra_pred_mode, or -1 for the predicted mode
  int chroma_pred = 0;
  int cbp = 0;
  int qp_delta = 0, qp = 0;
  int ref_idx[2][4];  // of each list and quarter; -1: not in use
  Mv mvd[2][4];
  RandomLevels levels;

  // What the codes of later blocks depend on, by plane and 4x4 block (4 x row + column).
  u8 total[3][16] = {};    // total_coeff
  bool coded[3][16] = {};  // coded_block_flag
  bool coded_dc[3] = {};

  bool pcm() const { return intra_type == 25; }
  bool intra16x16() const { return intra_type > 0 && !pcm(); }
};

// The macroblocks of a slice in coding order. Throws referee::ReadError when there is no sense in them.
std::vector<ReadMacroblock> read_macroblocks(const referee::SliceHeader& header, const referee::Bytes& rbsp);

}  // namespace h264
