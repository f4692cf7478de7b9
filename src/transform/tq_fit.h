// H.264 forbids levels from which a decoder would compute values past 8 + depth bits (8.5.12), and
// decoders for 8-bit samples keep such values in 16 bits. Coarse scaling lists at a high QP can lead there.
#pragma once

#include "runtime/types.h"

namespace h264 {

// A block whose scaled magnitudes sum up to no more than this stays within the limits. n: 4 or 8.
constexpr i32 safe_scaled_sum(int n, int depth) {
  return n == 4 ? (1 << (7 + depth)) - 64 : (1 << (7 + depth)) / 9 * 4 - 256;
}

// Whether everything fits that a decoder computes from these scaled coefficients, N x N in raster order.
// Their magnitudes are below 2^24.
template <int N>
bool coefficients_fit(const i32* scaled, int depth);

// The levels of one n x n block before they are put into scan order.
struct LevelBlock {
  i16* levels;  // 4x4: column x, row y at x * stride + y; 8x8: at y * stride + x
  int stride;
  const i32* dc;     // the scaled DC coefficient when it is coded apart, else null
  const u16* scale;  // row of QuantTables
  int qp_div6;
  int field;
  int depth;
};

// Leaves out the block's last levels until everything that a decoder computes from it fits.
template <int N>
void fit_levels(const LevelBlock& block);

}  // namespace h264
