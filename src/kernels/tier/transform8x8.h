// The 8x8 integer transform of the High profiles, and the look-ahead's estimate of a residual's bits.
#pragma once

#include "kernels/tier/samples.h"

namespace h264 {
namespace {

// One dimension of the forward transform, from eight values `step` apart to eight values `step` apart.
template <class In, class Out>
inline void forward8(const In* x, Out* y, int step) {
  const int s07 = x[0] + x[7 * step], s16 = x[step] + x[6 * step];
  const int s25 = x[2 * step] + x[5 * step], s34 = x[3 * step] + x[4 * step];
  const int d07 = x[0] - x[7 * step], d16 = x[step] - x[6 * step];
  const int d25 = x[2 * step] - x[5 * step], d34 = x[3 * step] - x[4 * step];
  const int a0 = s07 + s34, a1 = s16 + s25, a2 = s07 - s34, a3 = s16 - s25;
  const int a4 = d16 + d25 + d07 + (d07 >> 1), a5 = d07 - d34 - d25 - (d25 >> 1);
  const int a6 = d07 + d34 - d16 - (d16 >> 1), a7 = d16 - d25 + d34 + (d34 >> 1);
  y[0] = static_cast<Out>(a0 + a1);
  y[step] = static_cast<Out>(a4 + (a7 >> 2));
  y[2 * step] = static_cast<Out>(a2 + (a3 >> 1));
  y[3 * step] = static_cast<Out>(a5 + (a6 >> 2));
  y[4 * step] = static_cast<Out>(a0 - a1);
  y[5 * step] = static_cast<Out>(a6 - (a5 >> 2));
  y[6 * step] = static_cast<Out>((a2 >> 1) - a3);
  y[7 * step] = static_cast<Out>((a4 >> 2) - a7);
}

// Rows first: the shifts drop bits, so the other order gives other coefficients.
template <class Coef>
void fdct_8x8(const i16* src, Coef* dst) {
  for (int y = 0; y < 64; y += 8) forward8(src + y, dst + y, 1);
  for (int x = 0; x < 8; ++x) forward8(dst + x, dst + x, 8);
}

// One dimension of the inverse transform (clause 8.5.13).
inline void inverse8(int* v, int step) {
  const int d0 = v[0], d1 = v[step], d2 = v[2 * step], d3 = v[3 * step];
  const int d4 = v[4 * step], d5 = v[5 * step], d6 = v[6 * step], d7 = v[7 * step];
  const int e0 = d0 + d4, e2 = d0 - d4, e4 = (d2 >> 1) - d6, e6 = d2 + (d6 >> 1);
  const int e1 = d5 - d3 - d7 - (d7 >> 1), e3 = d1 + d7 - d3 - (d3 >> 1);
  const int e5 = d7 - d1 + d5 + (d5 >> 1), e7 = d3 + d5 + d1 + (d1 >> 1);
  const int f0 = e0 + e6, f2 = e2 + e4, f4 = e2 - e4, f6 = e0 - e6;
  const int f1 = e1 + (e7 >> 2), f3 = e3 + (e5 >> 2), f5 = (e3 >> 2) - e5, f7 = e7 - (e1 >> 2);
  v[0] = f0 + f7;
  v[step] = f2 + f5;
  v[2 * step] = f4 + f3;
  v[3 * step] = f6 + f1;
  v[4 * step] = f6 - f1;
  v[5 * step] = f4 - f3;
  v[6 * step] = f2 - f5;
  v[7 * step] = f0 - f7;
}

// Writes the residual only: no prediction is added, nothing is clipped.
template <class Coef>
void idct_8x8(i16* dst, const Coef* src) {
  int v[64];
  for (int i = 0; i < 64; ++i) v[i] = src[i];
  for (int y = 0; y < 64; y += 8) inverse8(v + y, 1);
  for (int x = 0; x < 8; ++x) inverse8(v + x, 8);
  for (int i = 0; i < 64; ++i) dst[i] = static_cast<i16>((v[i] + 32) >> 6);
}

// The sum and the difference of a pair as the cost of wide samples takes them in the second dimension:
// 16 bits that saturate. Large flat residuals thus cost a little less than exact sums would make them.
struct SaturatingPair {
  static constexpr int saturate(int v) { return smaller(larger(v, -32768), 32767); }
  static void combine(int& a, int& b) {
    const int difference = saturate(a - b);
    a = saturate(saturate(2 * b) + difference);
    b = difference;
  }
};

struct ExactPair {
  static void combine(int& a, int& b) {
    const int difference = a - b;
    a += b;
    b = difference;
  }
};

// Eight-point Hadamard transform in natural order, in place, of values `step` apart.
template <class Pair>
inline void hadamard8(int* v, int step) {
  for (int distance = 4; distance > 0; distance >>= 1) {
    for (int i = 0; i < 8; ++i) {
      if ((i & distance) == 0) Pair::combine(v[i * step], v[(i + distance) * step]);
    }
  }
}

// Estimated bits of an 8x8 residual: Hadamard coefficients, weighted, scaled to about 1/25 and counted as
// two bits for each significant digit.
template <class Pel>
int residual_8x8_cost(const Pel* src, const Pel* pred, int ss, int ps, const u16 weights[64]) {
  using ColumnPair = std::conditional_t<sizeof(Pel) == 1, ExactPair, SaturatingPair>;
  int v[64];
  for (int y = 0; y < 8; ++y) {
    for (int x = 0; x < 8; ++x) v[8 * y + x] = src[y * ss + x] - pred[y * ps + x];
  }
  for (int y = 0; y < 64; y += 8) hadamard8<ExactPair>(v + y, 1);
  for (int x = 0; x < 8; ++x) hadamard8<ColumnPair>(v + x, 8);

  int bits = 0;
  for (int i = 0; i < 64; ++i) {
    const u32 weighted = (static_cast<u32>(magnitude(v[i])) * weights[i]) >> 16;
    const u32 level = (weighted * 2622) >> 16;
    bits += level == 0 ? 0 : 2 * (32 - __builtin_clz(level));
  }
  return (bits + 2) >> 2;
}

}  // namespace
}  // namespace h264
