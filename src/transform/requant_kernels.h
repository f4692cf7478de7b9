// The kernels behind requant.h as plain loops, and the table of a tier.
#pragma once

#include "simd/butterflies.h"
#include "simd/samples.h"
#include "transform/requant.h"

namespace h264 {

struct RequantTier {
  ReencodeKernelSet<u8> depth8;
  ReencodeKernelSet<u16> depth9, depth10;
};
extern const RequantTier kRequantPortable, kRequantSse2, kRequantSse41, kRequantAvx2;

namespace {

// What makes up for the unequal gains of the transforms, in 1/128, by raster index.
inline constexpr i32 kUnitGain = 128;
template <int N>
struct Gains {
  i32 of[N * N];
  constexpr Gains() : of() {
    constexpr i32 k4x4[2][2] = {{128, 102}, {102, 82}};
    constexpr i32 k8x8[4][4] = {
        {128, 113, 205, 113}, {113, 100, 181, 100}, {205, 181, 328, 181}, {113, 100, 181, 100}};
    for (int i = 0; i < N * N; ++i) of[i] = N == 4 ? k4x4[i / 4 % 2][i % 2] : k8x8[i / 8 % 4][i % 4];
  }
};
template <int N>
inline constexpr Gains<N> kGains;

// Factors are 16 times (8x8: 64 times) too large.
template <int N>
inline constexpr int kFactorShift = N == 4 ? 4 : 6;

// A quotient of doubles is exact in its whole part, and unlike one of integers it fits into vectors.
inline i32 nearest_level(i32 coef, i32 gain, i32 factor) {
  const i32 level =
      smaller(static_cast<i32>(double(magnitude(coef) * gain + factor - 1) / double(2 * factor)), 32767);
  return coef < 0 ? -level : level;
}

template <int N>
bool quant_div(i16* __restrict levels, const i32* coefs, const i32* factors) {
  i32 spare = 0;  // most blocks have no level, and need no division
  for (int i = 0; i < N * N; ++i) spare |= factors[i] - magnitude(coefs[i]) * kGains<N>.of[i];
  if (spare >= 0) {
    __builtin_memset(levels, 0, N * N * sizeof(i16));
    return false;
  }
  for (int i = 0; i < N * N; ++i)
    levels[i] = static_cast<i16>(nearest_level(coefs[i], kGains<N>.of[i], factors[i]));
  return true;
}

// One dimension of a transform, on N values or vectors.
template <int N, bool Inverse, class T>
[[gnu::always_inline]] inline void butterfly(T* v) {
  if constexpr (N == 8)
    Inverse ? inverse8(v) : forward8(v);
  else
    Inverse ? inverse4(v[0], v[1], v[2], v[3]) : forward4(v[0], v[1], v[2], v[3]);
}

struct PlainTransforms {
  template <int N, bool Inverse>
  static void transform(i32* block) {
    for (int y = 0; y < N; ++y) butterfly<N, Inverse>(block + N * y);
    for (int x = 0; x < N; ++x) {
      i32 column[N];
      for (int y = 0; y < N; ++y) column[y] = block[N * y + x];
      butterfly<N, Inverse>(column);
      for (int y = 0; y < N; ++y) block[N * y + x] = column[y];
    }
  }

  // Products of levels that no stream may have wrap; what the shift leaves of them can't overflow the
  // transform.
  template <class Pel, int Depth, int N>
  static void dequant_idct_add(Pel* block, int stride, const i16* levels, const i32* factors, const i32* dc) {
    constexpr int kShift = kFactorShift<N>;
    i32 d[N * N];
    for (int i = 0; i < N * N; ++i)
      d[i] = static_cast<i32>(u32(levels[i]) * u32(factors[i]) + (1u << (kShift - 1))) >> kShift;
    if (dc) d[0] = *dc;
    transform<N, true>(d);
    for (int y = 0; y < N; ++y, block += stride)
      for (int x = 0; x < N; ++x)
        block[x] = static_cast<Pel>(clip_pel<Depth>(block[x] + ((d[N * y + x] + 32) >> 6)));
  }

  template <class Pel, int N>
  static void fdct(i32* coefs, const Pel* src, const Pel* pred, int stride) {
    for (int y = 0; y < N; ++y)
      for (int x = 0; x < N; ++x) coefs[N * y + x] = src[y * stride + x] - pred[y * stride + x];
    transform<N, false>(coefs);
  }
};

template <class Transforms, class Pel, int Depth>
constexpr ReencodeKernelSet<Pel> requant_set() {
  return {{Transforms::template dequant_idct_add<Pel, Depth, 4>,
           Transforms::template dequant_idct_add<Pel, Depth, 8>},
          {Transforms::template fdct<Pel, 4>, Transforms::template fdct<Pel, 8>},
          {quant_div<4>, quant_div<8>}};
}

template <class Transforms>
constexpr RequantTier requant_tier() {
  return {requant_set<Transforms, u8, 8>(), requant_set<Transforms, u16, 9>(),
          requant_set<Transforms, u16, 10>()};
}

}  // namespace
}  // namespace h264
