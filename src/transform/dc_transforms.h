// The transforms of DC coefficients, which are their own inverses but for a factor, and what a decoder makes
// of their results (clauses 8.5.10 and 8.5.11). Blocks are in raster order.
#pragma once

#include "runtime/types.h"
#include "simd/butterflies.h"

namespace h264 {

// How the DC coefficients of an area are coded: with the others, or apart.
enum class DcKind { None, Luma, Chroma420, Chroma422 };

namespace {

inline void hadamard4x4(i32 dc[16]) {
  for (int x = 0; x < 4; ++x) hadamard4(dc[x], dc[x + 4], dc[x + 8], dc[x + 12]);
  for (int y = 0; y < 16; y += 4) hadamard4(dc[y], dc[y + 1], dc[y + 2], dc[y + 3]);
}

inline void hadamard2x2(i32 dc[4]) {
  const i32 s0 = dc[0] + dc[1], d0 = dc[0] - dc[1], s1 = dc[2] + dc[3], d1 = dc[2] - dc[3];
  dc[0] = s0 + s1;
  dc[1] = d0 + d1;
  dc[2] = s0 - s1;
  dc[3] = d0 - d1;
}

// Two in a row.
inline void hadamard2x4(i32 dc[8]) {
  for (int i = 0; i < 8; i += 2) {
    const i32 sum = dc[i] + dc[i + 1];
    dc[i + 1] = dc[i] - dc[i + 1];
    dc[i] = sum;
  }
  for (int j = 0; j < 2; ++j) hadamard4(dc[j], dc[2 + j], dc[4 + j], dc[6 + j]);
}

// scale: LevelScale4x4(0, 0) x 2^(qP / 6). Luma and 4:2:2 chroma round, 4:2:0 chroma doesn't.
template <class T>
constexpr T scaled_dc(T dc, T scale) {
  return (dc * scale + 32) >> 6;
}
template <class T>
constexpr T scaled_dc420(T dc, T scale) {
  return (dc * scale) >> 5;
}

}  // namespace
}  // namespace h264
