// The 8x8 integer transform of the High profiles, and the look-ahead's estimate of a residual's bits.
#pragma once

#include "simd/butterflies.h"
#include "simd/samples.h"

namespace h264 {
namespace {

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

// Writes the residual only: no prediction is added, nothing is clipped.
template <class Coef>
void idct_8x8(i16* dst, const Coef* src) {
  int v[64];
  for (int i = 0; i < 64; ++i) v[i] = src[i];
  for (int y = 0; y < 64; y += 8) inverse8(v + y);
  for (int x = 0; x < 8; ++x) {
    int column[8];
    for (int y = 0; y < 8; ++y) column[y] = v[8 * y + x];
    inverse8(column);
    for (int y = 0; y < 8; ++y) dst[8 * y + x] = static_cast<i16>((column[y] + 32) >> 6);
  }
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
