// Intra predictors (clauses 8.3.1 to 8.3.4). A directional prediction is a few short sequences of smoothed
// neighbours, of which every row of the block is a window.
#pragma once

#include "kernels/intra_pred.h"
#include "simd/samples.h"

namespace h264 {
namespace {

constexpr int smooth3(int a, int b, int c) { return (a + 2 * b + c + 2) >> 2; }

template <class Pel, int Width, int Height>
void pred_vertical(Pel* dst, const Pel* top, const Pel*) {
  Pel row[Width];
  copy_row<Width>(row, top);
  for (int y = 0; y < Height; ++y) copy_row<Width>(dst + y * Width, row);
}

template <class Pel, int Width, int Height>
void pred_horizontal(Pel* dst, const Pel*, const Pel* left) {
  for (int y = 0; y < Height; ++y) {
    for (int x = 0; x < Width; ++x) dst[y * Width + x] = left[y];
  }
}

// Always the mean of both sides; with one side missing, the caller passes the other one twice.
template <class Pel, int Size>
void pred_dc(Pel* dst, const Pel* top, const Pel* left) {
  int sum = Size;
  for (int i = 0; i < Size; ++i) sum += top[i] + left[i];
  const Pel dc = static_cast<Pel>(sum / (2 * Size));
  for (int i = 0; i < Size * Size; ++i) dst[i] = dc;
}

// The weighted slope of a line of Size samples that starts after line[-1].
template <int Size, class Pel>
inline int plane_slope(const Pel* line) {
  int sum = 0;
  for (int i = 0; i < Size / 2; ++i) sum += (i + 1) * (line[Size / 2 + i] - line[Size / 2 - 2 - i]);
  return Size == 16 ? (5 * sum + 32) >> 6 : (34 * sum + 32) >> 6;
}

template <class Pel, int Depth, int Width, int Height>
void pred_plane(Pel* dst, const Pel* top, const Pel* left) {
  const int b = plane_slope<Width>(top), c = plane_slope<Height>(left);
  int start = 16 * (left[Height - 1] + top[Width - 1]) - b * (Width / 2 - 1) - c * (Height / 2 - 1) + 16;
  for (int y = 0; y < Height; ++y, start += c, dst += Width) {
    for (int x = 0; x < Width; ++x) dst[x] = static_cast<Pel>(clip_pel<Depth>((start + b * x) >> 5));
  }
}

// Spreads one value over each 4x4 block. The values stand in raster order in 4:2:0, column by column
// otherwise.
template <class Pel, int Width, int Height>
void pred_chroma_dc(Pel* dst, const Pel* values, const Pel*) {
  constexpr bool kRaster = Width == 8 && Height == 8;
  for (int y = 0; y < Height; ++y) {
    for (int x = 0; x < Width; ++x) {
      const int column = x / 4, row = y / 4;
      dst[y * Width + x] = values[kRaster ? 2 * row + column : (Height / 4) * column + row];
    }
  }
}

template <class Pel, int Size>
void pred_diag_down_left(Pel* dst, const Pel* top, const Pel*) {
  Pel line[2 * Size];
  for (int i = 0; i < 2 * Size - 2; ++i) line[i] = static_cast<Pel>(smooth3(top[i], top[i + 1], top[i + 2]));
  line[2 * Size - 2] = static_cast<Pel>(smooth3(top[2 * Size - 2], top[2 * Size - 1], top[2 * Size - 1]));
  for (int y = 0; y < Size; ++y) copy_row<Size>(dst + y * Size, line + y);
}

// The neighbours as one line, from the lowest left sample over the corner to the last of the top row, and
// what the directional modes make of it.
template <class Pel, int Size>
struct Edge {
  Pel at[2 * Size + 1];
  Pel average[2 * Size];  // of at[i] and at[i + 1]
  Pel smooth[2 * Size];   // round at[i]; 0 is unused

  Edge(const Pel* top, const Pel* left) {
    for (int i = 0; i < Size; ++i) at[i] = left[Size - 1 - i];
    copy_row<Size + 1>(at + Size, top - 1);
    for (int i = 0; i < 2 * Size; ++i) average[i] = static_cast<Pel>(rounded_average(at[i], at[i + 1]));
    for (int i = 1; i < 2 * Size; ++i) smooth[i] = static_cast<Pel>(smooth3(at[i - 1], at[i], at[i + 1]));
  }
};

template <class Pel, int Size>
void pred_diag_down_right(Pel* dst, const Pel* top, const Pel* left) {
  const Edge<Pel, Size> edge(top, left);
  for (int y = 0; y < Size; ++y) copy_row<Size>(dst + y * Size, edge.smooth + Size - y);
}

// Even rows continue the averages of the top row, odd rows its smoothed samples; each pair of rows moves one
// column to the right and draws in every second smoothed sample of the left column.
template <class Pel, int Size>
void pred_vertical_right(Pel* dst, const Pel* top, const Pel* left) {
  constexpr int kHalf = Size / 2 - 1;
  const Edge<Pel, Size> edge(top, left);
  Pel even[kHalf + Size], odd[kHalf + Size];
  for (int i = 0; i < kHalf; ++i) {
    even[kHalf - 1 - i] = edge.smooth[Size - 1 - 2 * i];
    odd[kHalf - 1 - i] = edge.smooth[Size - 2 - 2 * i];
  }
  copy_row<Size>(even + kHalf, edge.average + Size);
  copy_row<Size>(odd + kHalf, edge.smooth + Size);
  for (int y = 0; y < Size; y += 2, dst += 2 * Size) {
    copy_row<Size>(dst, even + kHalf - y / 2);
    copy_row<Size>(dst + Size, odd + kHalf - y / 2);
  }
}

// Averages and smoothed samples of the left column take turns, then the smoothed top row follows; every row
// starts two samples before the one above it.
template <class Pel, int Size>
void pred_horizontal_down(Pel* dst, const Pel* top, const Pel* left) {
  const Edge<Pel, Size> edge(top, left);
  Pel line[3 * Size - 2];
  for (int i = 0; i < Size; ++i) {
    line[2 * i] = edge.average[i];
    line[2 * i + 1] = edge.smooth[i + 1];
  }
  copy_row<Size - 2>(line + 2 * Size, edge.smooth + Size + 1);
  for (int y = 0; y < Size; ++y) copy_row<Size>(dst + y * Size, line + 2 * (Size - 1 - y));
}

template <class Pel, int Size>
void pred_vertical_left(Pel* dst, const Pel* top, const Pel*) {
  constexpr int kLength = Size + Size / 2 - 1;
  Pel even[kLength], odd[kLength];
  for (int i = 0; i < kLength; ++i) {
    even[i] = static_cast<Pel>(rounded_average(top[i], top[i + 1]));
    odd[i] = static_cast<Pel>(smooth3(top[i], top[i + 1], top[i + 2]));
  }
  for (int y = 0; y < Size; y += 2, dst += 2 * Size) {
    copy_row<Size>(dst, even + y / 2);
    copy_row<Size>(dst + Size, odd + y / 2);
  }
}

template <class Pel, int Size>
void pred_horizontal_up(Pel* dst, const Pel*, const Pel* left) {
  Pel line[3 * Size - 2];
  for (int i = 0; i < Size - 1; ++i) {
    line[2 * i] = static_cast<Pel>(rounded_average(left[i], left[i + 1]));
    line[2 * i + 1] = static_cast<Pel>(smooth3(left[i], left[i + 1], left[smaller(i + 2, Size - 1)]));
  }
  for (int i = 2 * Size - 2; i < 3 * Size - 2; ++i) line[i] = left[Size - 1];
  for (int y = 0; y < Size; ++y) copy_row<Size>(dst + y * Size, line + 2 * y);
}

// Smooths `count` neighbours in place. `before` is the sample ahead of them, or the first one again.
template <int Count, class Pel>
inline void smooth_line(Pel* line, int before) {
  Pel out[Count];
  out[0] = static_cast<Pel>(smooth3(before, line[0], line[1]));
  for (int i = 1; i < Count - 1; ++i) out[i] = static_cast<Pel>(smooth3(line[i - 1], line[i], line[i + 1]));
  out[Count - 1] = static_cast<Pel>(smooth3(line[Count - 2], line[Count - 1], line[Count - 1]));
  copy_row<Count>(line, out);
}

template <class Pel>
void filter_i8x8_refs(Pel* top, Pel* left, bool corner_available, bool top_available, bool left_available) {
  const int corner = top[-1];
  const int above = top_available ? top[0] : corner, beside = left_available ? left[0] : corner;
  if (top_available) smooth_line<16>(top, corner_available ? corner : top[0]);
  if (left_available) smooth_line<8>(left, corner_available ? corner : left[0]);
  if (corner_available) top[-1] = left[-1] = static_cast<Pel>(smooth3(above, corner, beside));
}

template <class Pel>
void intra4x4_load_src(Pel* blocks, const Pel* mb) {
  for (int y = 0; y < 16; ++y, mb += 16) {
    for (int x = 0; x < 4; ++x) copy_row<4>(blocks + 64 * (y / 4) + 16 * x + 4 * (y % 4), mb + 4 * x);
  }
}

// Rows of Intra4x4SadState::taps, and where the corner and top[0] stand in the line of neighbours.
enum Tap { kTapSample, kTapAverage, kTapSmooth };
inline constexpr int kTapCorner = 4, kTapTop = 5;

// The tap that is sample (x, y) of a prediction, as 16 * row + position.
constexpr int intra4x4_tap(int mode, int x, int y) {
  const int x_moved = x - y / 2, y_moved = y - x / 2;  // along the steep and the shallow diagonals
  switch (mode) {
    case kIntraVertical:
      return 16 * kTapSample + kTapTop + x;
    case kIntraHorizontal:
      return 16 * kTapSample + kTapCorner - 1 - y;
    case kIntraDiagDownLeft:
      return 16 * kTapSmooth + kTapTop + 1 + x + y;
    case kIntraDiagDownRight:
      return 16 * kTapSmooth + kTapCorner + x - y;
    case kIntraVerticalRight:
      if (x_moved < 0) return 16 * kTapSmooth + kTapCorner + 1 + 2 * x - y;
      return 16 * (y % 2 == 0 ? kTapAverage : kTapSmooth) + kTapCorner + x_moved;
    case kIntraHorizontalDown:
      if (y_moved < 0) return 16 * kTapSmooth + kTapCorner - 1 + x - 2 * y;
      return x % 2 == 0 ? 16 * kTapAverage + kTapCorner - 1 - y_moved
                        : 16 * kTapSmooth + kTapCorner - y_moved;
    case kIntraVerticalLeft:
      return y % 2 == 0 ? 16 * kTapAverage + kTapTop + x + y / 2 : 16 * kTapSmooth + kTapTop + 1 + x + y / 2;
    default: {  // Horizontal Up; below the last left sample everything repeats it
      const int i = y + x / 2;
      if (i >= 3) return 16 * kTapSample;
      return 16 * (x % 2 == 0 ? kTapAverage : kTapSmooth) + 2 - i;
    }
  }
}

template <int Mode>
struct Intra4x4Pattern {
  u8 tap[16] = {};
  constexpr Intra4x4Pattern() {
    for (int i = 0; i < 16; ++i) tap[i] = static_cast<u8>(intra4x4_tap(Mode, i % 4, i / 4));
  }
};

template <class Pel>
void intra4x4_begin(Intra4x4SadState<Pel>& state, const Pel* top, const Pel* left, const Pel* src, Pel* out) {
  state.src = src;
  state.out = out;
  Pel line[15];  // with both ends doubled
  line[0] = left[3];
  for (int i = 0; i < 4; ++i) line[1 + i] = left[3 - i];
  copy_row<9>(line + 1 + kTapCorner, top - 1);
  line[14] = top[7];
  for (int i = 0; i < 13; ++i) {
    state.taps[kTapSample][i] = line[i + 1];
    state.taps[kTapAverage][i] = static_cast<Pel>(rounded_average(line[i + 1], line[i + 2]));
    state.taps[kTapSmooth][i] = static_cast<Pel>(smooth3(line[i], line[i + 1], line[i + 2]));
  }
}

template <class Pel, int Mode>
u32 intra4x4_sad(Intra4x4SadState<Pel>& state) {
  static constexpr Intra4x4Pattern<Mode> kPattern;
  u32 sum = 0;
  for (int i = 0; i < 16; ++i) {
    state.pred[i] = state.taps[kPattern.tap[i] / 16][kPattern.tap[i] % 16];
    sum += magnitude(state.pred[i] - state.src[i]);
  }
  return sum;
}

template <class Pel>
void intra4x4_store_pred(const Intra4x4SadState<Pel>& state) {
  copy_row<16>(state.out, state.pred);
}

}  // namespace
}  // namespace h264
