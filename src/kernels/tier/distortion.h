// Sums of absolute, squared and Hadamard-transformed differences between two blocks.
#pragma once

#include "simd/butterflies.h"
#include "simd/samples.h"

namespace h264 {
namespace {

template <class Pel, int Width>
u32 sad_wxh(const Pel* cur, const Pel* ref, int cs, int rs, int h) {
  u32 sum = 0;
  for (; h > 0; --h, cur += cs, ref += rs) {
#pragma GCC unroll 1  // or g++ unrolls the row first and then makes vectors of columns
    for (int x = 0; x < Width; ++x) sum += magnitude(cur[x] - ref[x]);
  }
  return sum;
}

template <class Pel, int Width>
u32 ssd_wxh(const Pel* cur, const Pel* ref, int cs, int rs, int h) {
  u32 sum = 0;
  for (; h > 0; --h, cur += cs, ref += rs) {
    for (int x = 0; x < Width; ++x) {
      const int d = cur[x] - ref[x];
      sum += d * d;
    }
  }
  return sum;
}

template <class Pel>
u32 satd_block_4x4(const Pel* cur, const Pel* ref, int cs, int rs) {
  int d[16];
  for (int y = 0; y < 4; ++y) {
    for (int x = 0; x < 4; ++x) d[4 * y + x] = cur[y * cs + x] - ref[y * rs + x];
  }
  for (int x = 0; x < 4; ++x) hadamard4(d[x], d[4 + x], d[8 + x], d[12 + x]);
  for (int y = 0; y < 16; y += 4) hadamard4(d[y], d[y + 1], d[y + 2], d[y + 3]);
  u32 sum = 0;
  for (int v : d) sum += magnitude(v);
  return sum;
}

// The sum over the 4x4 blocks, all sixteen coefficients, not halved. h is a multiple of 4.
template <class Pel, int Width>
u32 satd_wxh(const Pel* cur, const Pel* ref, int cs, int rs, int h) {
  u32 sum = 0;
  for (; h > 0; h -= 4, cur += 4 * cs, ref += 4 * rs) {
    for (int x = 0; x < Width; x += 4) sum += satd_block_4x4(cur + x, ref + x, cs, rs);
  }
  return sum;
}

// A measure of two packed blocks.
template <class Pel, int Width, int Height, u32 (*Measure)(const Pel*, const Pel*, int, int, int)>
u32 measure_packed(const Pel* cur, const Pel* ref) {
  return Measure(cur, ref, Width, Width, Height);
}

// A measure against the rounded average of two references; h is at most 16.
template <class Pel, int Width, u32 (*Measure)(const Pel*, const Pel*, int, int, int)>
u32 measure_average(const Pel* cur, const Pel* r0, const Pel* r1, int cs, int rs, int h) {
  alignas(32) Pel average[16 * Width];
  for (int y = 0; y < h; ++y) {
    for (int x = 0; x < Width; ++x) average[y * Width + x] = rounded_average(r0[y * rs + x], r1[y * rs + x]);
  }
  return Measure(cur, average, cs, Width, h);
}

// SAD against a reference under explicit weighted prediction.
template <class Pel, int Depth, int Width, int Height>
u32 wsad_wxh(const Pel* cur, const Pel* ref, int rs, int w, int o, int rnd, int shift) {
  u32 sum = 0;
  for (int y = 0; y < Height; ++y, cur += 16, ref += rs) {
    for (int x = 0; x < Width; ++x) {
      sum += magnitude(cur[x] - clip_pel<Depth>(((ref[x] * w + rnd) >> shift) + o));
    }
  }
  return sum;
}

template <class Pel, int Width, int Height>
u32 sad_s16(const Pel* cur, const Pel* ref, int rs, u16*) {
  return sad_wxh<Pel, Width>(cur, ref, 16, rs, Height);
}

template <class Pel, int Depth, int Width, int Height>
u32 wsad(const Pel* cur, const Pel* ref, int rs, u16*, int w, int o, int rnd, int shift) {
  return wsad_wxh<Pel, Depth, Width, Height>(cur, ref, rs, w, o, rnd, shift);
}

// Calls part(cur, ref) for the four 8x8 quarters of a 16x16 block in raster order; returns the total.
template <class Pel, class Part>
u32 sum_quarters(const Pel* cur, const Pel* ref, int rs, u16 parts[4], Part part) {
  u32 sum = 0;
  for (int i = 0; i < 4; ++i) {
    const int x = 8 * (i & 1), y = 8 * (i >> 1);
    parts[i] = static_cast<u16>(part(cur + 16 * y + x, ref + y * rs + x));
    sum += parts[i];
  }
  return sum;
}

template <class Pel>
u32 sad_16x16_s16_parts(const Pel* cur, const Pel* ref, int rs, u16 parts[4]) {
  return sum_quarters(cur, ref, rs, parts,
                      [=](const Pel* c, const Pel* r) { return sad_wxh<Pel, 8>(c, r, 16, rs, 8); });
}

template <class Pel, int Depth>
u32 wsad_16x16_parts(const Pel* cur, const Pel* ref, int rs, u16 parts[4], int w, int o, int rnd, int shift) {
  return sum_quarters(cur, ref, rs, parts, [=](const Pel* c, const Pel* r) {
    return wsad_wxh<Pel, Depth, 8, 8>(c, r, rs, w, o, rnd, shift);
  });
}

}  // namespace
}  // namespace h264
