/*
 * Builds the intra prediction of a macroblock from the samples round it. gather copies the edge of
 * one plane out of the picture, and the other methods predict from such a copy: luma 16x16 and
 * chroma in one go, Intra 4x4 and 8x8 block by block. Blocks must come in coding order, since a
 * later one takes its edge from those already in `luma`.
 */
#include "reencode/mb/intra.h"

#include <cstring>

namespace h264 {

template <class Pel>
EdgeSamples<Pel> IntraPredictor<Pel>::gather(const Pel* first, int stride, int plane) const {
  const int width = MbSamples<Pel>::stride(plane), height = tools.height(plane);
  EdgeSamples<Pel> out;
  // The mid value goes in first, so whatever isn't copied below keeps it, such as top[16] to
  // top[23] without a top right neighbour.
  std::ranges::fill(out.top, tools.middle());
  std::ranges::fill(out.left, tools.middle());
  if (have.top) std::memcpy(out.top, first - stride, width * sizeof(Pel));
  if (have.top_right && plane == 0) std::memcpy(out.top + 16, first - stride + 16, 8 * sizeof(Pel));
  // Whether a row may be used is for the predictors to ask.
  for (int y = 0; have.left_rows && y < height; ++y) out.left[y] = first[y * stride - 1];
  out.corner = have.top_left ? first[-stride - 1] : tools.middle();
  return out;
}

template <class Pel>
void IntraPredictor<Pel>::predict_16x16(Pel* luma, const EdgeSamples<Pel>& samples, int mode) const {
  BlockEdge<Pel, 16> edge(samples.edge(), luma, 0, 0, false);
  predict_from(tools.intra.i16x16[mode], mode == kI16Dc, luma, edge, have.top, have.left(), tools.middle());
}

template <class Pel>
void IntraPredictor<Pel>::predict_chroma(Pel* chroma, const EdgeSamples<Pel>& samples, int mode) const {
  const ChromaEdge<Pel> edge = chroma_edge(samples.edge(), tools.chroma_height, have, tools.middle());
  const auto& predictors = tools.chroma_height == 16 ? tools.intra.chroma422 : tools.intra.chroma420;
  // DC mode gets edge.dc in place of the top row.
  predictors[mode](chroma, mode == kIChromaDc ? edge.dc : edge.top(), edge.left());
}

template <class Pel>
template <int Size>
void IntraPredictor<Pel>::predict_block(Pel* luma, const MbEdge<Pel>& mb_edge, int x, int y, int mode) const {
  const BlockNeighbours block = block_neighbours(have, Size, x, y);
  BlockEdge<Pel, Size> edge(mb_edge, luma, x, y, block.top_right);
  // Only Intra 8x8 filters its edge, and it must do so before the prediction reads it.
  if (Size == 8) tools.intra.filter_i8x8_refs(edge.top(), edge.left(), block.top_left, block.top, block.left);
  // Predicted with no gap between rows, then copied to rows 16 apart: for Size 8 at (1, 1), row 0
  // lands at 16 * 8 + 8 = 136.
  Pel packed[Size * Size];
  predict_from((Size == 4 ? tools.intra.i4x4 : tools.intra.i8x8)[mode], mode == kIntraDc, packed, edge,
               block.top, block.left, tools.middle());
  for (int row = 0; row < Size; ++row)
    std::memcpy(luma + 16 * (Size * y + row) + Size * x, packed + Size * row, Size * sizeof(Pel));
}

template struct IntraPredictor<u8>;
template struct IntraPredictor<u16>;
// Instantiating the struct leaves out its member templates, so each size is named here.
template void IntraPredictor<u8>::predict_block<4>(u8*, const MbEdge<u8>&, int, int, int) const;
template void IntraPredictor<u8>::predict_block<8>(u8*, const MbEdge<u8>&, int, int, int) const;
template void IntraPredictor<u16>::predict_block<4>(u16*, const MbEdge<u16>&, int, int, int) const;
template void IntraPredictor<u16>::predict_block<8>(u16*, const MbEdge<u16>&, int, int, int) const;

}  // namespace h264
