/*
 * Cleans source samples in place, in two independent ways. The noise filter takes an 8x8 block
 * through an integer transform, columns first and then rows, shrinks small coefficients by a
 * threshold per frequency, and transforms back in the reverse order. Its arithmetic is a template
 * over one number or four lanes, so both widths run the same steps. The other part pulls dark luma
 * to black, near the upper levels only where enough neighbours are dark too.
 */
#include "analysis/denoise.h"

#include <algorithm>
#include <cmath>

#include "simd/transpose.h"

namespace h264 {
namespace {

// The transforms are written once: for one column or row at a time (i32), or for four (I32x4).
template <class T>
constexpr int kAtOnce = sizeof(T) / sizeof(i32);

template <class Number>
void load(const Number* from, i32& to) {
  to = *from;
}
// Pairing each 16-bit value with a zero widens it without sign, so large u16 thresholds stay
// positive.
template <class Pel>
void load(const Pel* from, I32x4& to) {
  to = as_pairs(interleave_low(I16x8::load_half(from), I16x8::splat(0)));
}
// Being no template, this overload wins for i32 sources, which need no widening.
void load(const i32* from, I32x4& to) { to = I32x4::load(from); }

void store(i32 from, i32* to) { *to = from; }
void store(I32x4 from, i32* to) { from.store(to); }

template <class Pel>
void store_clipped(i32 from, Pel* to, int max_sample) {
  *to = static_cast<Pel>(std::clamp(from, 0, max_sample));
}
template <class Pel>
void store_clipped(I32x4 from, Pel* to, int max_sample) {
  smaller(larger(pack(from, from), I16x8::splat(0)), I16x8::splat(max_sample)).store_half(to);
}

// The eight columns of the rows from `first` on.
void load_columns(const i32 (&from)[8][8], int first, i32 to[8]) { std::copy_n(from[first], 8, to); }
// Four rows are turned so that to[x] holds column x, with lane i taken from row first + i. The
// one-dimensional passes then look the same for both widths.
void load_columns(const i32 (&from)[8][8], int first, I32x4 to[8]) {
  for (int x = 0; x < 8; x += 4) {
    for (int i = 0; i < 4; ++i) to[x + i] = I32x4::load(&from[first + i][x]);
    transpose4x4(to + x);
  }
}

// Scalar counterpart of the lane-wise selection, so that shrink can be written once without
// branches.
i32 choose(bool condition, i32 yes, i32 no) { return condition ? yes : no; }

// Scale factors (units of 1/65536) and offsets of the forward transform's horizontal pass, for the vertical
// frequencies 0 to 3; 4 to 7 take the same. The offsets centre its rounding errors.
constexpr i32 kDither[16][4] = {{12138, 11867, 11072, 11868},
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
template <class T>
struct Butterfly {
  // The e values are built from sums and feed the even outputs; the d and f values are built from
  // differences and feed the odd ones.
  T d07, d43, e0, e1, e2, e3, f0, f1;

  explicit Butterfly(const T s[8]) {
    const T a07 = s[0] + s[7], a16 = s[1] + s[6], a25 = s[2] + s[5], a34 = s[3] + s[4];
    const T d61 = s[6] - s[1], d25 = s[2] - s[5];
    d07 = s[0] - s[7], d43 = s[4] - s[3];
    e0 = a07 + a34, e1 = a16 + a25, e2 = a25 - a16, e3 = a34 - a07;
    f0 = d25 + d61, f1 = d25 - d61;
  }
};

// Applies the factors 12, 16, 15, 9, 4 and 16, 6 of inverse_row, divided by 8 and rounded. With
// s[0] = 8 and the rest 0, out[0] is 25 >> 1 = 12 and out[1] is 132 >> 3 = 16.
template <class T>
void forward_column(const T s[8], T out[8]) {
  const Butterfly<T> b(s);
  const T g0 = 2 * b.f0 - 3 * b.d43, g1 = 3 * b.f0 + 4 * b.d43;
  const T g2 = 3 * b.d07 - 2 * b.f1, g3 = 3 * b.f1 + 4 * b.d07;
  out[0] = (3 * (b.e0 + b.e1) + 1) >> 1;
  out[1] = (4 * g3 - g1 + 4) >> 3;
  out[2] = (-8 * b.e3 - 3 * b.e2 + 2) >> 2;
  out[3] = (5 * g2 - 3 * g0 + 4) >> 3;
  out[4] = (3 * (b.e0 - b.e1) + 1) >> 1;
  out[5] = (3 * g2 + 5 * g0 + 4) >> 3;
  out[6] = (8 * b.e2 - 3 * b.e3 + 2) >> 2;
  out[7] = (g3 + 4 * g1 + 4) >> 3;
}

// Up to rounding, p1 to p7 equal the outputs of forward_column with the same numbers: p2 is -2 *
// e3 - 3/4 * e2 in both. Outputs 0 and 4 start from the plain sums instead, and their factor k[0]
// makes up for the missing 3/2.
template <class T>
void forward_row(const T y[8], int frequency, T out[8]) {
  T k[16];
  // For four lanes this reads four neighbouring entries, which fits because filter_block then
  // passes only 0 or 4 as the frequency.
  for (int i = 0; i < 16; ++i) load(&kDither[i][frequency % 4], k[i]);
  const Butterfly<T> b(y);
  const T p2 = ((k[6] + b.e2) >> 2) - 2 * b.e3 - b.e2;
  const T p6 = ((k[7] + b.e3) >> 2) + 2 * b.e2 - b.e3;
  const T q0 = b.f0 - ((k[8] + b.d43) >> 1) - b.d43, q1 = b.f0 - ((k[9] + b.f0) >> 2) + b.d43;
  const T r0 = ((k[10] + b.d07) >> 1) - b.f1 + b.d07, r1 = b.f1 - ((k[11] + b.f1) >> 2) + b.d07;
  const T p1 = 2 * r1 - ((k[12] + q1) >> 1), p7 = ((k[13] + r1) >> 1) + 2 * q1;
  const T p3 = ((k[14] + r0 + q0) >> 2) - q0 + r0, p5 = r0 - ((k[15] - q0 + r0) >> 2) + q0;
  // Multiplies by 1 + factor / 65536 and divides by 16 with rounding. A flat block of 100 arrives
  // here as 9600 and leaves as 711.
  const auto scale = [](T v, T offset, T factor) { return (((v + offset) * factor >> 16) + v + 8) >> 4; };
  out[0] = scale(b.e0 + b.e1, k[4], k[0]);
  out[1] = scale(p1, T{}, k[1]);
  out[2] = scale(p2, T{}, k[2]);
  out[3] = scale(p3, T{}, k[3]);
  out[4] = scale(b.e0 - b.e1, k[5], k[0]);
  out[5] = scale(p5, T{}, k[1]);
  out[6] = scale(p6, T{}, k[2]);
  out[7] = scale(p7, T{}, k[3]);
}

// Rounds with 4 before the shift by 3; a row with only c[0] = 711 becomes 8536 >> 3 = 1067
// throughout.
template <class T>
void inverse_row(const T c[8], T out[8]) {
  const T a = 12 * c[0] + 4, e0 = a + 12 * c[4], e1 = a - 12 * c[4];
  const T f0 = 16 * c[2] + 6 * c[6], f1 = 6 * c[2] - 16 * c[6];
  const T h[4] = {e0 + f0, e1 + f1, e1 - f1, e0 - f0};
  const T g[4] = {16 * c[1] + 15 * c[3] + 9 * c[5] + 4 * c[7], 15 * c[1] - 4 * c[3] - 16 * c[5] - 9 * c[7],
                  9 * c[1] - 16 * c[3] + 4 * c[5] + 15 * c[7], 4 * c[1] - 9 * c[3] + 15 * c[5] - 16 * c[7]};
  for (int i = 0; i < 4; ++i) out[i] = (h[i] + g[i]) >> 3, out[7 - i] = (h[i] - g[i]) >> 3;
}

// Uses half the factors of inverse_row. 15 and 9 halve to 7.5 and 4.5, and p and q supply those
// halves. A column with only w[0] = 1067 gives 6434 >> 6 = 100, the flat sample that went in.
template <class T>
void inverse_column(const T w[8], T out[8]) {
  const T p = (w[1] + w[7]) >> 1, q = (w[3] + w[5]) >> 1, a = 6 * w[0] + 32;
  const T e[4] = {a + 6 * w[4] + 8 * w[2] + 3 * w[6], a - 6 * w[4] + 3 * w[2] - 8 * w[6],
                  a - 6 * w[4] - 3 * w[2] + 8 * w[6], a + 6 * w[4] - 8 * w[2] - 3 * w[6]};
  const T o[4] = {
      8 * w[1] + 7 * w[3] + 4 * w[5] + 2 * w[7] + q, 7 * w[1] - 2 * w[3] - 8 * w[5] - 5 * w[7] + p,
      4 * w[1] - 8 * w[3] + 2 * w[5] + 7 * w[7] + p, 2 * w[1] - 5 * w[3] + 7 * w[5] - 8 * w[7] + q};
  for (int i = 0; i < 4; ++i) out[i] = (e[i] + o[i]) >> 6, out[7 - i] = (e[i] - o[i]) >> 6;
}

// Between the two limits the size falls on a ramp that meets both ends. For threshold 8 the limits
// are 4 and 20: size 4 becomes 0, 12 becomes 10, 20 stays 20. A threshold of 0 changes nothing.
template <class T>
T shrink(T c, const u16* thresholds) {
  T threshold;
  load(thresholds, threshold);
  const T low = threshold >> 1, high = 5 * threshold >> 1;
  // sign is -1 for negative numbers and 0 otherwise; the xor and subtraction negate or leave the
  // value, and the same pair restores the sign below.
  const T sign = c >> 31, size = (c ^ sign) - sign;
  const T shrunk = size - ((high - size) >> 2);
  return choose(high < size, c, choose(size < low, T{}, (shrunk ^ sign) - sign));
}

// The block is read completely before the last loop writes to it.
template <class T, class Pel>
void filter_block(Pel* block, int stride, const u16 thresholds[64], int max_sample) {
  i32 freq[8][8], columns[8][8];  // [vertical frequency][column], and the reverse
  T in[8], out[8];
  for (int x = 0; x < 8; x += kAtOnce<T>) {
    for (int y = 0; y < 8; ++y) load(block + y * stride + x, in[y]);
    forward_column(in, out);
    for (int v = 0; v < 8; ++v) store(out[v], &freq[v][x]);
  }
  for (int v = 0; v < 8; v += kAtOnce<T>) {
    load_columns(freq, v, in);
    forward_row(in, v, out);
    // u is the horizontal frequency and v the vertical one. Neighbouring lanes differ in v, so
    // their thresholds must lie side by side.
    for (int u = 0; u < 8; ++u) in[u] = shrink(out[u], thresholds + 8 * u + v);
    inverse_row(in, out);
    for (int x = 0; x < 8; ++x) store(out[x], &columns[x][v]);
  }
  for (int x = 0; x < 8; x += kAtOnce<T>) {
    load_columns(columns, x, in);
    inverse_column(in, out);
    for (int y = 0; y < 8; ++y) store_clipped(out[y], block + y * stride + x, max_sample);
  }
}

}  // namespace

// The threshold grows with the higher of the two frequencies. The entry for k = 0 is always 0, so
// the block's mean passes unshrunk.
void build_denoise_thresholds(u16 thresholds[64], int strength, int bit_depth) {
  for (int u = 0; u < 8; ++u)
    for (int v = 0; v < 8; ++v) {
      const int k = std::max(u, v);
      // Three bits under the cube root double the threshold for each extra bit of depth. Strength
      // 10 and k = 7 give 491 and a threshold of 7 at 8 bits, but 491 << 6 and 31 at 10 bits.
      const double x = static_cast<double>((k * k * strength + 1) << 3 * (bit_depth - 8));
      thresholds[8 * u + v] = k == 0 || strength == 0 ? 0 : static_cast<u16>(std::pow(x, 0.3333333333333333));
    }
}

template <class Pel>
void denoise_block(Pel* block, int stride, const u16 thresholds[64], int max_sample, SimdTier tier) {
  if (tier == SimdTier::Portable) return filter_block<i32>(block, stride, thresholds, max_sample);
  filter_block<I32x4>(block, stride, thresholds, max_sample);
}

template <class Pel>
void clamp_dark_samples(Pel* luma, int level, int scale) {
  const int black = 16 * scale;
  if (level <= black) return;
  if (level < 30 * scale) {
    // Samples below black are raised to it as well.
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
      // Starts at -1 because the 3x3 sum includes the sample itself. At least four dark neighbours
      // are needed; a corner has only three inside the block, so it is never changed here.
      int company = -1;
      for (int dy = 0; dy < 3; ++dy)
        for (int dx = 0; dx < 3; ++dx) company += dark[y + dy][x + dx];
      if (company > 3) luma[16 * y + x] = static_cast<Pel>(black);
    }
}

template void denoise_block(u8*, int, const u16[64], int, SimdTier);
template void denoise_block(u16*, int, const u16[64], int, SimdTier);
template void clamp_dark_samples(u8*, int, int);
template void clamp_dark_samples(u16*, int, int);

}  // namespace h264
