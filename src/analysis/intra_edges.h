// The samples round a block, gathered as the intra predictors take them (clause 8.3).
#pragma once

#include <algorithm>

#include "analysis/mb_neighbours.h"
#include "kernels/intra_pred.h"

namespace h264 {

// Samples beside one plane of the macroblock: the row above (with the macroblock above-right), the column to
// the left, and the corner.
template <class Pel>
struct MbEdge {
  const Pel* top;
  Pel left[16];
  Pel corner;
};

// Samples beside a block that its prediction may use.
struct BlockNeighbours {
  bool left, top, top_right, top_left;
};

// x, y: in blocks of `size` samples.
inline BlockNeighbours block_neighbours(const IntraNeighbours& mb, int size, int x, int y) {
  // Blocks above-right, inside the macroblock, that are coded before this one; by raster index.
  constexpr u32 kCoded8x8 = 0b0100;
  const int across = 16 / size;
  BlockNeighbours out;
  out.left = x > 0 || mb.left(size * y, size);
  out.top = y > 0 || mb.top;
  if (y > 0)
    out.top_right = (size == 4 ? kAboveRightCoded : kCoded8x8) >> (across * y + x) & 1;
  else
    out.top_right = x < across - 1 ? mb.top : mb.top_right;
  if (x > 0)
    out.top_left = out.top;
  else
    out.top_left = y > 0 ? mb.left(size * y - 1, 1) : mb.top_left;
  return out;
}

// A bit for each IntraModeNxN that finds the samples it needs, but for DC, which needs none.
inline u32 possible_modes(const BlockNeighbours& have) {
  constexpr u32 kNeedTop = 1u << kIntraVertical | 1u << kIntraDiagDownLeft | 1u << kIntraVerticalLeft;
  constexpr u32 kNeedLeft = 1u << kIntraHorizontal | 1u << kIntraHorizontalUp;
  constexpr u32 kNeedAll = 1u << kIntraDiagDownRight | 1u << kIntraVerticalRight | 1u << kIntraHorizontalDown;
  return (have.top ? kNeedTop : 0) | (have.left ? kNeedLeft : 0) |
         (have.top && have.left && have.top_left ? kNeedAll : 0);
}

// The samples themselves, from the neighbouring macroblocks or from the reconstruction so far.
template <class Pel, int Size>
struct BlockEdge {
  Pel top_buf[1 + 2 * Size], left_buf[1 + Size];
  Pel* top() { return top_buf + 1; }
  Pel* left() { return left_buf + 1; }

  BlockEdge(const MbEdge<Pel>& mb, const Pel* recon, int x, int y, bool top_right) {
    const int px = Size * x, py = Size * y;
    const Pel* above = y > 0 ? recon + 16 * (py - 1) + px : mb.top + px;
    std::copy_n(above, Size, top());
    if (top_right)
      std::copy_n(above + Size, Size, top() + Size);
    else
      std::fill_n(top() + Size, Size, above[Size - 1]);
    for (int i = 0; i < Size; ++i) left()[i] = x > 0 ? recon[16 * (py + i) + px - 1] : mb.left[py + i];
    top()[-1] = left()[-1] = x > 0 ? above[-1] : y > 0 ? mb.left[py - 1] : mb.corner;
  }
};

// Runs a luma predictor. The DC of one side is that of the same samples taken twice.
template <class Pel, int Size>
void predict_from(void (*predict)(Pel*, const Pel*, const Pel*), bool dc, Pel* out,
                  BlockEdge<Pel, Size>& edge, bool top, bool left, Pel middle) {
  if (dc && !top && !left)
    std::fill_n(out, Size * Size, middle);
  else
    predict(out, dc && !top ? edge.left() : edge.top(), dc && !left ? edge.top() : edge.left());
}

// The samples beside one chroma plane, as the predictors take them, and the DC value of each 4x4 block.
template <class Pel>
struct ChromaEdge {
  Pel top_buf[9], left_buf[17];
  Pel dc[8];
  const Pel* top() const { return top_buf + 1; }
  const Pel* left() const { return left_buf + 1; }
};

// Clause 8.3.4, rules for the DC of the block at column x, row y (in blocks), from the sums of the four
// samples above and left of it. Blocks on the edge prefer one side, those on the diagonal take both.
template <class Pel>
Pel dc_value(int above, int beside, int x, int y, bool have_top, bool have_left, Pel middle) {
  if (!have_top && !have_left) return middle;
  const bool both = (x == 0) == (y == 0);
  if (both && have_top && have_left) return static_cast<Pel>((above + beside + 4) >> 3);
  const bool take_top = have_top && (!have_left || (x > 0 && y == 0));
  return static_cast<Pel>(((take_top ? above : beside) + 2) >> 2);
}

template <class Pel>
ChromaEdge<Pel> chroma_edge(const MbEdge<Pel>& edge, int height, const IntraNeighbours& have, Pel middle) {
  ChromaEdge<Pel> out;
  std::copy_n(edge.top, 8, out.top_buf + 1);
  std::copy_n(edge.left, height, out.left_buf + 1);
  out.top_buf[0] = out.left_buf[0] = edge.corner;

  const auto sum = [](const Pel* s) { return s[0] + s[1] + s[2] + s[3]; };
  const int above[2] = {sum(out.top()), sum(out.top() + 4)};
  const int rows = height / 4;
  for (int y = 0; y < rows; ++y) {
    const int beside = sum(out.left() + 4 * y);
    const bool left = have.left(16 * y / rows, 16 / rows);
    for (int x = 0; x < 2; ++x) {
      // In the order of the predictors: raster in 4:2:0, by column in 4:2:2.
      Pel& dc = out.dc[rows == 2 ? 2 * y + x : 4 * x + y];
      dc = dc_value(above[x], beside, x, y, have.top, left, middle);
    }
  }
  return out;
}

}  // namespace h264
