// The 8x8 integer transform of the High profiles, and the look-ahead's estimate of a residual's bits.
#pragma once

#include "kernels/tier/samples.h"

namespace h264 {
namespace {

// One dimension of the forward transform, of numbers or of vectors.
template <class T>
inline void forward8(T (&x)[8]) {
  const T s07 = x[0] + x[7], s16 = x[1] + x[6], s25 = x[2] + x[5], s34 = x[3] + x[4];
  const T d07 = x[0] - x[7], d16 = x[1] - x[6], d25 = x[2] - x[5], d34 = x[3] - x[4];
  const T a0 = s07 + s34, a1 = s16 + s25, a2 = s07 - s34, a3 = s16 - s25;
  const T a4 = d16 + d25 + d07 + (d07 >> 1), a5 = d07 - d34 - d25 - (d25 >> 1);
  const T a6 = d07 + d34 - d16 - (d16 >> 1), a7 = d16 - d25 + d34 + (d34 >> 1);
  x[0] = a0 + a1;
  x[1] = a4 + (a7 >> 2);
  x[2] = a2 + (a3 >> 1);
  x[3] = a5 + (a6 >> 2);
  x[4] = a0 - a1;
  x[5] = a6 - (a5 >> 2);
  x[6] = (a2 >> 1) - a3;
  x[7] = (a4 >> 2) - a7;
}

template <class In, class Out>
inline void forward_line(const In* src, Out* dst, int step) {
  int v[8];
  for (int i = 0; i < 8; ++i) v[i] = src[i * step];
  forward8(v);
  for (int i = 0; i < 8; ++i) dst[i * step] = static_cast<Out>(v[i]);
}

// Rows first: the shifts drop bits, so the other order gives other coefficients.
template <class Coef>
void fdct_8x8(const i16* src, Coef* dst) {
  for (int y = 0; y < 64; y += 8) forward_line(src + y, dst + y, 1);
  for (int x = 0; x < 8; ++x) forward_line(dst + x, dst + x, 8);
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

inline int add_saturated(int a, int b) { return smaller(larger(a + b, -32768), 32767); }
inline int subtract_saturated(int a, int b) { return smaller(larger(a - b, -32768), 32767); }

// The sum and the difference of a pair. Samples above 8 bits take their second dimension in 16 bits that
// saturate, so that large flat residuals cost a little less than exact sums would make them.
template <bool Saturate, class T>
inline void combine(T& a, T& b) {
  const T difference = Saturate ? subtract_saturated(a, b) : a - b;
  a = Saturate ? add_saturated(add_saturated(b, b), difference) : a + b;
  b = difference;
}

// Eight-point Hadamard transform in natural order, of numbers or of vectors.
template <bool Saturate, class T>
inline void hadamard8(T (&v)[8]) {
  for (int i = 0; i < 4; ++i) combine<Saturate>(v[i], v[i + 4]);
  for (int i = 0; i < 8; i += 4) {
    combine<Saturate>(v[i], v[i + 2]);
    combine<Saturate>(v[i + 1], v[i + 3]);
  }
  for (int i = 0; i < 8; i += 2) combine<Saturate>(v[i], v[i + 1]);
}

template <bool Saturate>
inline void hadamard_line(int* line, int step) {
  int v[8];
  for (int i = 0; i < 8; ++i) v[i] = line[i * step];
  hadamard8<Saturate>(v);
  for (int i = 0; i < 8; ++i) line[i * step] = v[i];
}

// Estimated bits of an 8x8 residual: Hadamard coefficients, weighted, scaled to about 1/25 and counted as
// two bits for each significant digit.
template <class Pel>
int residual_8x8_cost(const Pel* src, const Pel* pred, int ss, int ps, const u16 weights[64]) {
  int v[64];
  for (int y = 0; y < 8; ++y) {
    for (int x = 0; x < 8; ++x) v[8 * y + x] = src[y * ss + x] - pred[y * ps + x];
  }
  for (int y = 0; y < 64; y += 8) hadamard_line<false>(v + y, 1);
  for (int x = 0; x < 8; ++x) hadamard_line<(sizeof(Pel) > 1)>(v + x, 8);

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
