#include "analysis/denoise.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace h264 {
namespace {

// Scale factors (units of 1/65536) and offsets of the forward transform's horizontal pass, by vertical
// frequency mod 4. The offsets centre its rounding errors.
constexpr int kDither[4][16] = {
    {12138, -13934, -14464, -13933, -19, 0, 2, 1, 1, 1, -1, 2, 0, 0, 5, -2},
    {11867, -14113, -14640, -14112, -6, 0, 2, 2, 1, 2, 0, 2, 0, 1, 2, 0},
    {11072, -14640, -15165, -14641, -11, 0, 1, 2, 2, 3, 0, 1, 1, 2, 0, -3},
    {11868, -14112, -14640, -14113, -7, 0, 2, 1, 1, 1, -1, 1, 1, 0, 5, -2},
};

// Sums and differences of mirrored samples, shared by both forward passes.
struct Butterfly {
  int d07, d43, e0, e1, e2, e3, f0, f1;

  explicit Butterfly(const int s[8]) {
    const int a07 = s[0] + s[7], a16 = s[1] + s[6], a25 = s[2] + s[5], a34 = s[3] + s[4];
    const int d61 = s[6] - s[1], d25 = s[2] - s[5];
    d07 = s[0] - s[7], d43 = s[4] - s[3];
    e0 = a07 + a34, e1 = a16 + a25, e2 = a25 - a16, e3 = a34 - a07;
    f0 = d25 + d61, f1 = d25 - d61;
  }
};

void forward_column(const int s[8], int out[8]) {
  const Butterfly b(s);
  const int g0 = 2 * b.f0 - 3 * b.d43, g1 = 3 * b.f0 + 4 * b.d43;
  const int g2 = 3 * b.d07 - 2 * b.f1, g3 = 3 * b.f1 + 4 * b.d07;
  out[0] = (3 * (b.e0 + b.e1) + 1) >> 1;
  out[1] = (4 * g3 - g1 + 4) >> 3;
  out[2] = (-8 * b.e3 - 3 * b.e2 + 2) >> 2;
  out[3] = (5 * g2 - 3 * g0 + 4) >> 3;
  out[4] = (3 * (b.e0 - b.e1) + 1) >> 1;
  out[5] = (3 * g2 + 5 * g0 + 4) >> 3;
  out[6] = (8 * b.e2 - 3 * b.e3 + 2) >> 2;
  out[7] = (g3 + 4 * g1 + 4) >> 3;
}

void forward_row(const int y[8], const int k[16], int out[8]) {
  const Butterfly b(y);
  const int p2 = ((k[6] + b.e2) >> 2) - 2 * b.e3 - b.e2;
  const int p6 = ((k[7] + b.e3) >> 2) + 2 * b.e2 - b.e3;
  const int q0 = b.f0 - ((k[8] + b.d43) >> 1) - b.d43, q1 = b.f0 - ((k[9] + b.f0) >> 2) + b.d43;
  const int r0 = ((k[10] + b.d07) >> 1) - b.f1 + b.d07, r1 = b.f1 - ((k[11] + b.f1) >> 2) + b.d07;
  const int p1 = 2 * r1 - ((k[12] + q1) >> 1), p7 = ((k[13] + r1) >> 1) + 2 * q1;
  const int p3 = ((k[14] + r0 + q0) >> 2) - q0 + r0, p5 = r0 - ((k[15] - q0 + r0) >> 2) + q0;
  const auto scale = [](int v, int offset, int factor) {
    return (((v + offset) * factor >> 16) + v + 8) >> 4;
  };
  out[0] = scale(b.e0 + b.e1, k[4], k[0]);
  out[1] = scale(p1, 0, k[1]);
  out[2] = scale(p2, 0, k[2]);
  out[3] = scale(p3, 0, k[3]);
  out[4] = scale(b.e0 - b.e1, k[5], k[0]);
  out[5] = scale(p5, 0, k[1]);
  out[6] = scale(p6, 0, k[2]);
  out[7] = scale(p7, 0, k[3]);
}

void inverse_row(const int c[8], int out[8]) {
  const int a = 12 * c[0] + 4, e0 = a + 12 * c[4], e1 = a - 12 * c[4];
  const int f0 = 16 * c[2] + 6 * c[6], f1 = 6 * c[2] - 16 * c[6];
  const int h[4] = {e0 + f0, e1 + f1, e1 - f1, e0 - f0};
  const int g[4] = {16 * c[1] + 15 * c[3] + 9 * c[5] + 4 * c[7], 15 * c[1] - 4 * c[3] - 16 * c[5] - 9 * c[7],
                    9 * c[1] - 16 * c[3] + 4 * c[5] + 15 * c[7], 4 * c[1] - 9 * c[3] + 15 * c[5] - 16 * c[7]};
  for (int i = 0; i < 4; ++i) out[i] = (h[i] + g[i]) >> 3, out[7 - i] = (h[i] - g[i]) >> 3;
}

void inverse_column(const int w[8], int out[8]) {
  const int p = (w[1] + w[7]) >> 1, q = (w[3] + w[5]) >> 1, a = 6 * w[0] + 32;
  const int e[4] = {a + 6 * w[4] + 8 * w[2] + 3 * w[6], a - 6 * w[4] + 3 * w[2] - 8 * w[6],
                    a - 6 * w[4] - 3 * w[2] + 8 * w[6], a + 6 * w[4] - 8 * w[2] - 3 * w[6]};
  const int o[4] = {
      8 * w[1] + 7 * w[3] + 4 * w[5] + 2 * w[7] + q, 7 * w[1] - 2 * w[3] - 8 * w[5] - 5 * w[7] + p,
      4 * w[1] - 8 * w[3] + 2 * w[5] + 7 * w[7] + p, 2 * w[1] - 5 * w[3] + 7 * w[5] - 8 * w[7] + q};
  for (int i = 0; i < 4; ++i) out[i] = (e[i] + o[i]) >> 6, out[7 - i] = (e[i] - o[i]) >> 6;
}

int shrink(int c, int threshold) {
  const int low = threshold / 2, high = 5 * threshold / 2, size = std::abs(c);
  if (size > high) return c;
  if (size < low) return 0;
  const int shrunk = size - ((high - size) >> 2);
  return c < 0 ? -shrunk : shrunk;
}

}  // namespace

void build_denoise_thresholds(u16 thresholds[64], int strength, int bit_depth) {
  for (int u = 0; u < 8; ++u)
    for (int v = 0; v < 8; ++v) {
      const int k = std::max(u, v);
      const double x = static_cast<double>((k * k * strength + 1) << 3 * (bit_depth - 8));
      thresholds[8 * u + v] = k == 0 || strength == 0 ? 0 : static_cast<u16>(std::pow(x, 0.3333333333333333));
    }
}

template <class Pel>
void denoise_block(Pel* block, int stride, const u16 thresholds[64], int max_sample) {
  int freq[8][8];  // [vertical frequency][column]
  for (int x = 0; x < 8; ++x) {
    int column[8], out[8];
    for (int y = 0; y < 8; ++y) column[y] = block[y * stride + x];
    forward_column(column, out);
    for (int v = 0; v < 8; ++v) freq[v][x] = out[v];
  }
  for (int v = 0; v < 8; ++v) {
    int row[8];
    forward_row(freq[v], kDither[v & 3], row);
    for (int u = 0; u < 8; ++u) row[u] = shrink(row[u], thresholds[8 * u + v]);
    inverse_row(row, freq[v]);
  }
  for (int x = 0; x < 8; ++x) {
    int column[8], out[8];
    for (int v = 0; v < 8; ++v) column[v] = freq[v][x];
    inverse_column(column, out);
    for (int y = 0; y < 8; ++y) block[y * stride + x] = static_cast<Pel>(std::clamp(out[y], 0, max_sample));
  }
}

template <class Pel>
void clamp_dark_samples(Pel* luma, int level, int scale) {
  const int black = 16 * scale;
  if (level <= black) return;
  if (level < 30 * scale) {
    for (int i = 0; i < 256; ++i)
      if (luma[i] <= level) luma[i] = static_cast<Pel>(black);
    return;
  }
  bool dark[18][18] = {};  // with a border that counts as bright
  for (int y = 0; y < 16; ++y)
    for (int x = 0; x < 16; ++x) dark[y + 1][x + 1] = luma[16 * y + x] <= level;
  for (int y = 0; y < 16; ++y)
    for (int x = 0; x < 16; ++x) {
      if (!dark[y + 1][x + 1]) continue;
      int company = -1;
      for (int dy = 0; dy < 3; ++dy)
        for (int dx = 0; dx < 3; ++dx) company += dark[y + dy][x + dx];
      if (company > 3) luma[16 * y + x] = static_cast<Pel>(black);
    }
}

template void denoise_block(u8*, int, const u16[64], int);
template void denoise_block(u16*, int, const u16[64], int);
template void clamp_dark_samples(u8*, int, int);
template void clamp_dark_samples(u16*, int, int);

}  // namespace h264
