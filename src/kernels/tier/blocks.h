// Copies, averages, explicit weighted prediction and residuals.
#pragma once

#include "simd/samples.h"

namespace h264 {
namespace {

template <class Pel, int Width>
void copy_wxh(Pel* dst, const Pel* src, int ds, int ss, int h) {
  each_row(h, [&] {
    copy_row<Width>(dst, src);
    dst += ds;
    src += ss;
  });
}

template <class Pel, int Width>
void copy_packed(Pel* dst, const Pel* src) {
  copy_row<Width * Width>(dst, src);
}

template <class Pel, int Width>
void avg_wxh(Pel* dst, const Pel* a, const Pel* b, int ds, int ss, int h) {
  each_row(h, [&] {
    Pel row[Width];
    for (int x = 0; x < Width; ++x) row[x] = rounded_average(a[x], b[x]);
    copy_row<Width>(dst, row);
    dst += ds;
    a += ss;
    b += ss;
  });
}

// Explicit weighted prediction from one list (clause 8.4.2.3). The caller scales the offset to the depth.
template <class Pel, int Depth>
void row_weighted_pred(const Pel* src, Pel* dst, int w, int o, int rnd, int shift, int n) {
  for (int x = 0; x < n; ++x) dst[x] = clip_pel<Depth>(((src[x] * w + rnd) >> shift) + o);
}

template <class Pel, int Depth, int Width>
void weight_uni(Pel* blk, int h, int stride, int w, int o, int rnd, int shift) {
  for (; h > 0; --h, blk += stride) row_weighted_pred<Pel, Depth>(blk, blk, w, o, rnd, shift, Width);
}

// Explicit weighted prediction from both lists. dst may be one of the sources.
template <class Pel, int Depth, int Width>
void weight_bi(Pel* dst, const Pel* a, const Pel* b, int h, int stride, int w0, int o0, int w1, int o1,
               int rnd, int shift) {
  const int offset = (o0 + o1 + 1) >> 1;
  for (; h > 0; --h, dst += stride, a += stride, b += stride) {
    Pel row[Width];
    for (int x = 0; x < Width; ++x) {
      row[x] = clip_pel<Depth>(((a[x] * w0 + b[x] * w1 + rnd) >> shift) + offset);
    }
    copy_row<Width>(dst, row);
  }
}

template <class Pel>
void residual_16x16(const Pel* src, const Pel* pred, i16* res, int ss) {
  for (int y = 0; y < 16; ++y, src += ss, pred += 16, res += 16) {
    for (int x = 0; x < 16; ++x) res[x] = static_cast<i16>(src[x] - pred[x]);
  }
}

}  // namespace
}  // namespace h264
