// Fractional sample interpolation of clause 8.4.2.2: luma by six taps, chroma by the four nearest samples.
#pragma once

#include "kernels/tier/blocks.h"

namespace h264 {
namespace {

// What a luma kernel computes, in the order of the table (after full samples): named after the samples of
// Figure 8-4. Those with several letters take the column offset, the row offset or both to tell them apart.
enum class Qpel { AC, B, DN, EGPR, FQ, H, IK, J };

constexpr int six_tap(int a, int b, int c, int d, int e, int f) {
  return a - 5 * b + 20 * c + 20 * d - 5 * e + f;
}

// Six taps round the gap between p[0] and p[step].
template <class T>
inline int six_tap(const T* p, int step) {
  return six_tap(p[-2 * step], p[-step], p[0], p[step], p[2 * step], p[3 * step]);
}

template <int Depth, class Pel>
inline int half_sample(const Pel* p, int step) {
  return clip_pel<Depth>((six_tap(p, step) + 16) >> 5);
}

// Samples j of `rows` rows, from the unrounded horizontal sums of the rows around them.
template <class Pel, int Depth, int Width>
void centre_samples(const Pel* src, int stride, int rows, int (*centre)[Width]) {
  int sums[8 + 5][Width];
  for (int y = 0; y < rows + 5; ++y) {
    for (int x = 0; x < Width; ++x) sums[y][x] = six_tap(src + (y - 2) * stride + x, 1);
  }
  for (int y = 0; y < rows; ++y) {
    for (int x = 0; x < Width; ++x) {
      centre[y][x] = clip_pel<Depth>((six_tap(&sums[y + 2][x], Width) + 512) >> 10);
    }
  }
}

template <class Pel, int Width>
void luma_full(Pel* dst, const Pel* src, int h, int stride, int, int) {
  copy_wxh<Pel, Width>(dst, src, 16, stride, h);
}

template <class Pel, int Depth, int Width, Qpel Kind>
void luma_qpel(Pel* dst, const Pel* src, int h, int stride, int co, int ro) {
  constexpr bool kCentre = Kind == Qpel::J || Kind == Qpel::FQ || Kind == Qpel::IK;
  int centre[8][Width];
  for (int y = 0; y < h; ++y, src += stride, dst += 16) {
    if (kCentre && y % 8 == 0) {
      centre_samples<Pel, Depth, Width>(src, stride, smaller(h - y, 8), centre);
    }
    const int* j = centre[y % 8];
    const Pel* beside = src + co;
    const Pel* below = src + ro * stride;
    for (int x = 0; x < Width; ++x) {
      int v;
      switch (Kind) {
        case Qpel::AC:
          v = rounded_average(half_sample<Depth>(src + x, 1), beside[x]);
          break;
        case Qpel::B:
          v = half_sample<Depth>(src + x, 1);
          break;
        case Qpel::DN:
          v = rounded_average(half_sample<Depth>(src + x, stride), below[x]);
          break;
        case Qpel::EGPR:
          v = rounded_average(half_sample<Depth>(below + x, 1), half_sample<Depth>(beside + x, stride));
          break;
        case Qpel::FQ:
          v = rounded_average(j[x], half_sample<Depth>(below + x, 1));
          break;
        case Qpel::H:
          v = half_sample<Depth>(src + x, stride);
          break;
        case Qpel::IK:
          v = rounded_average(j[x], half_sample<Depth>(beside + x, stride));
          break;
        case Qpel::J:
          v = j[x];
          break;
      }
      dst[x] = static_cast<Pel>(v);
    }
  }
}

template <class Pel, int Depth>
void halfpel_planes(const Pel* src, Pel* planes, int w, int h, int stride) {
  int sums[6][32];  // horizontal sums of the last six rows
  src -= 3 * stride + 1;
  for (int row = 0; row < h + 6; ++row, src += stride, planes += 128) {
    int* newest = sums[row % 6];
    for (int x = 0; x < w + 2; ++x) {
      newest[x] = six_tap(src + x, 1);
      planes[x] = src[x];
      planes[32 + x] = static_cast<Pel>(clip_pel<Depth>((newest[x] + 16) >> 5));
    }
    if (row < 5) continue;

    const int* s[6];
    for (int i = 0; i < 6; ++i) s[i] = sums[(row + 1 + i) % 6];
    const Pel* centre = src - 3 * stride;
    Pel* out = planes - 3 * 128;
    for (int x = 0; x < w + 2; ++x) {
      const int j = six_tap(s[0][x], s[1][x], s[2][x], s[3][x], s[4][x], s[5][x]);
      out[64 + x] = static_cast<Pel>(half_sample<Depth>(centre + x, stride));
      out[96 + x] = static_cast<Pel>(clip_pel<Depth>((j + 512) >> 10));
    }
  }
}

template <class Pel, int Width>
void chroma_mc(Pel* dst, const Pel* src, int h, int stride, int dx, int dy) {
  const int a = (8 - dx) * (8 - dy), b = dx * (8 - dy), c = (8 - dx) * dy, d = dx * dy;
  for (; h > 0; --h, dst += 8, src += stride) {
    const Pel* next = src + stride;
    Pel row[Width];
    for (int x = 0; x < Width; ++x) {
      row[x] = static_cast<Pel>((a * src[x] + b * src[x + 1] + c * next[x] + d * next[x + 1] + 32) >> 6);
    }
    copy_row<Width>(dst, row);
  }
}

}  // namespace
}  // namespace h264
