#include "analysis/denoise.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace h264 {
namespace {

// The transforms work on four columns or four rows at a time.
using Lanes = i32 __attribute__((vector_size(16)));

Lanes widen(const u16* from) {
  const __m128i four = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(from));
  return std::bit_cast<Lanes>(_mm_unpacklo_epi16(four, _mm_setzero_si128()));
}
Lanes widen(const u8* from) {
  const __m128i none = _mm_setzero_si128();
  return std::bit_cast<Lanes>(_mm_unpacklo_epi16(_mm_unpacklo_epi8(_mm_loadu_si32(from), none), none));
}

void store_clipped(Lanes from, u16* to, int max_sample) {
  const __m128i four = _mm_packs_epi32(std::bit_cast<__m128i>(from), std::bit_cast<__m128i>(from));
  const __m128i clipped =
      _mm_min_epi16(_mm_max_epi16(four, _mm_setzero_si128()), _mm_set1_epi16(static_cast<i16>(max_sample)));
  _mm_storel_epi64(reinterpret_cast<__m128i*>(to), clipped);
}
void store_clipped(Lanes from, u8* to, int) {
  const __m128i four = _mm_packs_epi32(std::bit_cast<__m128i>(from), std::bit_cast<__m128i>(from));
  _mm_storeu_si32(to, _mm_packus_epi16(four, four));
}

// Scale factors (units of 1/65536) and offsets of the forward transform's horizontal pass, for the vertical
// frequencies 0 to 3; 4 to 7 take the same. The offsets centre its rounding errors.
constexpr Lanes kDither[16] = {{12138, 11867, 11072, 11868},
                               {-13934, -14113, -14640, -14112},
                               {-14464, -14640, -15165, -14640},
                               {-13933, -14112, -14641, -14113},
                               {-19, -6, -11, -7},
                               {0, 0, 0, 0},
                               {2, 2, 1, 2},
                               {1, 2, 2, 1},
                               {1, 1, 2, 1},
                               {1, 2, 3, 1},
                               {-1, 0, 0, -1},
                               {2, 2, 1, 1},
                               {0, 0, 1, 1},
                               {0, 1, 2, 0},
                               {5, 2, 0, 5},
                               {-2, 0, -3, -2}};

// Sums and differences of mirrored samples, shared by both forward passes.
struct Butterfly {
  Lanes d07, d43, e0, e1, e2, e3, f0, f1;

  explicit Butterfly(const Lanes s[8]) {
    const Lanes a07 = s[0] + s[7], a16 = s[1] + s[6], a25 = s[2] + s[5], a34 = s[3] + s[4];
    const Lanes d61 = s[6] - s[1], d25 = s[2] - s[5];
    d07 = s[0] - s[7], d43 = s[4] - s[3];
    e0 = a07 + a34, e1 = a16 + a25, e2 = a25 - a16, e3 = a34 - a07;
    f0 = d25 + d61, f1 = d25 - d61;
  }
};

void forward_column(const Lanes s[8], Lanes out[8]) {
  const Butterfly b(s);
  const Lanes g0 = 2 * b.f0 - 3 * b.d43, g1 = 3 * b.f0 + 4 * b.d43;
  const Lanes g2 = 3 * b.d07 - 2 * b.f1, g3 = 3 * b.f1 + 4 * b.d07;
  out[0] = (3 * (b.e0 + b.e1) + 1) >> 1;
  out[1] = (4 * g3 - g1 + 4) >> 3;
  out[2] = (-8 * b.e3 - 3 * b.e2 + 2) >> 2;
  out[3] = (5 * g2 - 3 * g0 + 4) >> 3;
  out[4] = (3 * (b.e0 - b.e1) + 1) >> 1;
  out[5] = (3 * g2 + 5 * g0 + 4) >> 3;
  out[6] = (8 * b.e2 - 3 * b.e3 + 2) >> 2;
  out[7] = (g3 + 4 * g1 + 4) >> 3;
}

void forward_row(const Lanes y[8], Lanes out[8]) {
  const Lanes* const k = kDither;
  const Butterfly b(y);
  const Lanes p2 = ((k[6] + b.e2) >> 2) - 2 * b.e3 - b.e2;
  const Lanes p6 = ((k[7] + b.e3) >> 2) + 2 * b.e2 - b.e3;
  const Lanes q0 = b.f0 - ((k[8] + b.d43) >> 1) - b.d43, q1 = b.f0 - ((k[9] + b.f0) >> 2) + b.d43;
  const Lanes r0 = ((k[10] + b.d07) >> 1) - b.f1 + b.d07, r1 = b.f1 - ((k[11] + b.f1) >> 2) + b.d07;
  const Lanes p1 = 2 * r1 - ((k[12] + q1) >> 1), p7 = ((k[13] + r1) >> 1) + 2 * q1;
  const Lanes p3 = ((k[14] + r0 + q0) >> 2) - q0 + r0, p5 = r0 - ((k[15] - q0 + r0) >> 2) + q0;
  const auto scale = [](Lanes v, Lanes offset, Lanes factor) {
    return (((v + offset) * factor >> 16) + v + 8) >> 4;
  };
  out[0] = scale(b.e0 + b.e1, k[4], k[0]);
  out[1] = scale(p1, Lanes{}, k[1]);
  out[2] = scale(p2, Lanes{}, k[2]);
  out[3] = scale(p3, Lanes{}, k[3]);
  out[4] = scale(b.e0 - b.e1, k[5], k[0]);
  out[5] = scale(p5, Lanes{}, k[1]);
  out[6] = scale(p6, Lanes{}, k[2]);
  out[7] = scale(p7, Lanes{}, k[3]);
}

void inverse_row(const Lanes c[8], Lanes out[8]) {
  const Lanes a = 12 * c[0] + 4, e0 = a + 12 * c[4], e1 = a - 12 * c[4];
  const Lanes f0 = 16 * c[2] + 6 * c[6], f1 = 6 * c[2] - 16 * c[6];
  const Lanes h[4] = {e0 + f0, e1 + f1, e1 - f1, e0 - f0};
  const Lanes g[4] = {
      16 * c[1] + 15 * c[3] + 9 * c[5] + 4 * c[7], 15 * c[1] - 4 * c[3] - 16 * c[5] - 9 * c[7],
      9 * c[1] - 16 * c[3] + 4 * c[5] + 15 * c[7], 4 * c[1] - 9 * c[3] + 15 * c[5] - 16 * c[7]};
  for (int i = 0; i < 4; ++i) out[i] = (h[i] + g[i]) >> 3, out[7 - i] = (h[i] - g[i]) >> 3;
}

void inverse_column(const Lanes w[8], Lanes out[8]) {
  const Lanes p = (w[1] + w[7]) >> 1, q = (w[3] + w[5]) >> 1, a = 6 * w[0] + 32;
  const Lanes e[4] = {a + 6 * w[4] + 8 * w[2] + 3 * w[6], a - 6 * w[4] + 3 * w[2] - 8 * w[6],
                      a - 6 * w[4] - 3 * w[2] + 8 * w[6], a + 6 * w[4] - 8 * w[2] - 3 * w[6]};
  const Lanes o[4] = {
      8 * w[1] + 7 * w[3] + 4 * w[5] + 2 * w[7] + q, 7 * w[1] - 2 * w[3] - 8 * w[5] - 5 * w[7] + p,
      4 * w[1] - 8 * w[3] + 2 * w[5] + 7 * w[7] + p, 2 * w[1] - 5 * w[3] + 7 * w[5] - 8 * w[7] + q};
  for (int i = 0; i < 4; ++i) out[i] = (e[i] + o[i]) >> 6, out[7 - i] = (e[i] - o[i]) >> 6;
}

Lanes shrink(Lanes c, const u16* thresholds) {
  const Lanes threshold = widen(thresholds);
  const Lanes low = threshold >> 1, high = 5 * threshold >> 1;
  const Lanes sign = c >> 31, size = (c ^ sign) - sign;
  const Lanes shrunk = size - ((high - size) >> 2);
  return size > high ? c : size < low ? Lanes{} : (shrunk ^ sign) - sign;
}

// Eight vectors that go down the columns of rows first..first+3.
void load_columns(const i32 (&from)[8][8], int first, Lanes to[8]) {
  for (int x = 0; x < 8; x += 4) {
    __m128i row[4];
    for (int i = 0; i < 4; ++i)
      row[i] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(&from[first + i][x]));
    const __m128i low01 = _mm_unpacklo_epi32(row[0], row[1]), low23 = _mm_unpacklo_epi32(row[2], row[3]);
    const __m128i high01 = _mm_unpackhi_epi32(row[0], row[1]), high23 = _mm_unpackhi_epi32(row[2], row[3]);
    to[x] = std::bit_cast<Lanes>(_mm_unpacklo_epi64(low01, low23));
    to[x + 1] = std::bit_cast<Lanes>(_mm_unpackhi_epi64(low01, low23));
    to[x + 2] = std::bit_cast<Lanes>(_mm_unpacklo_epi64(high01, high23));
    to[x + 3] = std::bit_cast<Lanes>(_mm_unpackhi_epi64(high01, high23));
  }
}

void store(const Lanes from[8], i32 (&to)[8][8], int first) {
  for (int i = 0; i < 8; ++i) std::memcpy(&to[i][first], &from[i], sizeof(Lanes));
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
  i32 freq[8][8], columns[8][8];  // [vertical frequency][column], and the reverse
  Lanes in[8], out[8];
  for (int x = 0; x < 8; x += 4) {
    for (int y = 0; y < 8; ++y) in[y] = widen(block + y * stride + x);
    forward_column(in, out);
    store(out, freq, x);
  }
  for (int v = 0; v < 8; v += 4) {
    load_columns(freq, v, in);
    forward_row(in, out);
    for (int u = 0; u < 8; ++u) in[u] = shrink(out[u], thresholds + 8 * u + v);
    inverse_row(in, out);
    store(out, columns, v);
  }
  for (int x = 0; x < 8; x += 4) {
    load_columns(columns, x, in);
    inverse_column(in, out);
    for (int y = 0; y < 8; ++y) store_clipped(out[y], block + y * stride + x, max_sample);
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
