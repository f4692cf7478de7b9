// Measures of one block, row or plane: activity, brightness, coefficient weight and energy, SSIM.
#pragma once

#include "simd/samples.h"

namespace h264 {
namespace {

// Sum of the absolute deviations of a packed 16x16 block from the truncated means of its Size x Size parts.
template <class Pel, int Size>
u32 mad_16x16(const Pel* block) {
  u32 total = 0;
  for (int top = 0; top < 16; top += Size) {
    for (int left = 0; left < 16; left += Size) {
      const Pel* part = block + 16 * top + left;
      int sum = 0;
      for (int y = 0; y < Size; ++y) {
        for (int x = 0; x < Size; ++x) sum += part[16 * y + x];
      }
      const int mean = sum / (Size * Size);
      for (int y = 0; y < Size; ++y) {
        for (int x = 0; x < Size; ++x) total += magnitude(part[16 * y + x] - mean);
      }
    }
  }
  return total;
}

// The mean rounded half up, and one and a half times the range.
template <class Pel>
void minmax_mean_16x16(const Pel* block, u32* mean, u32* range) {
  int lowest = block[0], highest = block[0], sum = 0;
  for (int i = 0; i < 256; ++i) {
    lowest = smaller(lowest, block[i]);
    highest = larger(highest, block[i]);
    sum += block[i];
  }
  *mean = (sum + 128) >> 8;
  *range = ((highest - lowest) * 3) >> 1;
}

// Frequency weights in units of 1/16384, by vertical plus horizontal frequency.
inline constexpr u16 kFrequencyWeight[15] = {0,    3230,  4199,  5168,  5814,  7429,  8075, 8721,
                                             9367, 10013, 10659, 11628, 12274, 12920, 13566};

struct CoefWeights {
  i32 at[64];
};

constexpr CoefWeights coef_weights() {
  CoefWeights weights{};
  for (int i = 0; i < 64; ++i) weights.at[i] = kFrequencyWeight[i / 8 + i % 8];
  weights.at[9] = 3553;
  return weights;
}

inline constexpr CoefWeights kCoefWeights = coef_weights();

// Magnitudes of an 8x8 block's coefficients under the frequency weights. Samples above 8 bits are measured
// on half the scale, and each of their terms is truncated instead of rounded.
template <class Pel, class Coef>
u32 weighted_coef_sum_8x8(const Coef* coef) {
  u32 sum = 0;
  for (int i = 0; i < 64; ++i) {
    const u32 term = static_cast<u32>(magnitude(coef[i])) * static_cast<u32>(kCoefWeights.at[i]);
    sum += sizeof(Pel) == 1 ? (term + 8192) >> 14 : term >> 15;
  }
  return sum;
}

// Adds the squares of 64 coefficients, position by position; samples above 8 bits halve them first.
template <class Pel, class Coef>
void accumulate_coef_energy_16x16(const Coef* coef, u32 sums[64]) {
  for (int i = 0; i < 64; ++i) {
    const i32 c = sizeof(Pel) == 1 ? coef[i] : coef[i] >> 1;
    sums[i] += static_cast<u32>(c * c);
  }
}

template <class Pel>
u32 row_sad_value(const Pel* row, int value, int n) {
  const int v = static_cast<Pel>(value);
  u32 sum = 0;
  for (int x = 0; x < n; ++x) sum += magnitude(row[x] - v);
  return sum;
}

// Running minima of the four 8x8 quarters, then the left, right, top and bottom halves.
inline void track_partition_minima(const u16 costs[4], u16 minima[8]) {
  const int sums[8] = {costs[0],
                       costs[1],
                       costs[2],
                       costs[3],
                       costs[0] + costs[2],
                       costs[1] + costs[3],
                       costs[0] + costs[1],
                       costs[2] + costs[3]};
  for (int i = 0; i < 8; ++i) minima[i] = static_cast<u16>(smaller(minima[i], sums[i]));
}

// The five sums of structural similarity over 8 rows, for each column: a, b, aa, bb, ab.
struct SsimColumns {
  u32* plane[5];
  int width;

  template <class Pel>
  void add(const Pel* a, const Pel* b, u32 sign) {
    for (int x = 0; x < width; ++x) {
      const u32 p = a[x], q = b[x];
      plane[0][x] += sign * p;
      plane[1][x] += sign * q;
      plane[2][x] += sign * p * p;
      plane[3][x] += sign * q * q;
      plane[4][x] += sign * p * q;
    }
  }
};

// Structural similarity of one 8x8 window from its five sums over 64 samples.
template <class Pel>
double ssim_window(const i64 s[5]) {
  constexpr double kPeak = sizeof(Pel) == 1 ? 255 : 1023;
  constexpr double kC1 = (0.01 * kPeak) * (0.01 * kPeak) * 4096, kC2 = (0.03 * kPeak) * (0.03 * kPeak) * 4096;
  const i64 product = s[0] * s[1], squares = s[0] * s[0] + s[1] * s[1];
  const double n1 = static_cast<double>(2 * product), n2 = static_cast<double>(2 * (64 * s[4] - product));
  const double d1 = static_cast<double>(squares), d2 = static_cast<double>(64 * (s[2] + s[3]) - squares);
  return ((n1 + kC1) * (n2 + kC2)) / ((d1 + kC1) * (d2 + kC2));
}

// Dark windows hardly show: nothing below a mean of 40, all from 50 on. Only 8-bit samples are weighted.
template <class Pel>
double ssim_weight(const i64 s[5]) {
  if (sizeof(Pel) > 1) return 1.0;
  const double mean = static_cast<double>(s[0] + s[1]) * 0.0078125;
  if (mean < 40.0) return 0.0;
  return mean >= 50.0 ? 1.0 : (mean - 40.0) / 10.0;
}

// Mean structural similarity over every 8x8 window. field_shift 1 measures every second line.
template <class Pel>
double ssim_8x8(const Pel* a, const Pel* b, int w, int h, int stride, int field_shift, u32* sums) {
  h >>= field_shift;
  stride <<= field_shift;
  if (w < 8 || h < 8) return 1.0;

  SsimColumns columns{{sums, sums + w, sums + 2 * w, sums + 3 * w, sums + 4 * w}, w};
  for (int i = 0; i < 5 * w; ++i) sums[i] = 0;
  for (int y = 0; y < 8; ++y) columns.add(a + y * stride, b + y * stride, 1);

  double total = 0.0, weights = 0.0;
  for (int y = 0;; ++y, a += stride, b += stride) {
    i64 window[5] = {};
    for (int i = 0; i < 5; ++i) {
      for (int x = 0; x < 7; ++x) window[i] += columns.plane[i][x];
    }
    for (int x = 0; x + 8 <= w; ++x) {
      for (int i = 0; i < 5; ++i) window[i] += columns.plane[i][x + 7];
      const double weight = ssim_weight<Pel>(window);
      total += weight * ssim_window<Pel>(window);
      weights += weight;
      for (int i = 0; i < 5; ++i) window[i] -= columns.plane[i][x];
    }
    if (y + 8 >= h) break;
    columns.add(a + 8 * stride, b + 8 * stride, 1);
    columns.add(a, b, static_cast<u32>(-1));
  }
  return weights > 0.0 ? total / weights : 1.0;
}

}  // namespace
}  // namespace h264
