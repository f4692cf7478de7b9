/*
 * Rebuilds intra modes from their coded form and later checks them against the samples around the
 * macroblock. derive_intra_mode stores one mode per call, in decoding order, since the probable
 * mode of a block comes from blocks before it. has_samples_for_modes then reads those stored modes
 * and chroma_pred, so both have to be in the record first.
 */
#include "avcdecoder/intra_modes.h"

#include "analysis/intra_edges.h"
#include "kernels/intra_pred.h"

namespace h264::avcdecoder {
namespace {

// The modes of whole planes need the same sides as these modes of a block.
constexpr IntraModeNxN kLike16x16[] = {kIntraVertical, kIntraHorizontal, kIntraDc, kIntraDiagDownRight};
constexpr IntraModeNxN kLikeChroma[] = {kIntraDc, kIntraHorizontal, kIntraVertical, kIntraDiagDownRight};

// DC passes without neighbours; another mode needs its own bit in the mask.
bool is_possible(int mode, const BlockNeighbours& have) {
  return mode == kIntraDc || possible_modes(have) >> mode & 1;
}

}  // namespace

void derive_intra_mode(const MbNeighbourhood& around, BlockPlace place, IntraModeCode code) {
  MbRecord& mb = *around.cur_rec;
  const int block = 4 * place.row + place.column;
  const u32 probable = most_probable_mode(around, block);
  // The remainder leaves out the probable mode, which has its own flag: with probable 2, rem 1
  // stays 1 and rem 2 becomes 3.
  const u8 mode = static_cast<u8>(code.predicted ? probable : code.rem + (code.rem >= probable));
  mb.intra_modes[block][0] = mode;
  // Repeated in the other 4x4 blocks of the 8x8 block, so that a neighbour finds the mode
  // whichever of them it touches.
  if (mb.flags & kMbTransform8x8)
    for (int offset : kSubPartitions[kSub4x4].offset) mb.intra_modes[block + offset][0] = mode;
}

bool has_samples_for_modes(const MbNeighbourhood& around, int intra16x16_mode) {
  const IntraNeighbours have = intra_neighbours(around);
  // Top right may be missing, as H.264 then repeats the last sample above the block.
  if (have.top && have.top_left && have.left()) return true;
  const MbRecord& mb = *around.cur_rec;
  const BlockNeighbours whole = {have.left(), have.top, have.top_right, have.top_left};
  if (!is_possible(kLikeChroma[mb.chroma_pred], whole)) return false;
  if (mb.flags & kMbIntra16x16) return is_possible(kLike16x16[intra16x16_mode], whole);
  const int side = mb.flags & kMbTransform8x8 ? 2 : 1;
  for (int y = 0; y < 4; y += side)
    for (int x = 0; x < 4; x += side)
      if (!is_possible(mb.intra_modes[4 * y + x][0], block_neighbours(have, 4 * side, x / side, y / side)))
        return false;
  return true;
}

}  // namespace h264::avcdecoder
