// What a decoder makes of levels: scaling and transformation of H.264 clause 8.5, written after its text
// and with nothing of the encoder's.
#pragma once

#include <algorithm>
#include <cstdlib>

namespace plain_decoder {

// Values beyond -limit..limit - 1 make a stream illegal.
struct Range {
  // Starts at 0, so a run over nothing but 0 and -1 leaves it there; it only grows until a new
  // Range is made.
  int highest = 0;
  // Folds a negative v onto -(v + 1), so both ends of a two's complement range weigh the same:
  // -32768 and 32767 each give 32767. Returns v unchanged, so that a check can wrap a term inside
  // an expression.
  int operator()(int v) {
    highest = std::max(highest, v < 0 ? -(v + 1) : v);
    return v;
  }
};

// Once q reaches bits the product is multiplied up, which is defined for negative values too;
// below that it is rounded and shifted down. With bits = 4, QP 20 gives q = 3, and 5 becomes (5 +
// 1) >> 1 = 3.
inline int scaled(int product, int qp, int bits) {
  const int q = qp / 6;
  return q >= bits ? product * (1 << (q - bits)) : (product + (1 << (bits - 1 - q))) >> (bits - q);
}

inline int level_scale4x4(int qp, int x, int y, int weight) {
  static const int v[6][3] = {{10, 16, 13}, {11, 18, 14}, {13, 20, 16},
                              {14, 23, 18}, {16, 25, 20}, {18, 29, 23}};
  // Two even coordinates take column 0, two odd ones column 1 and a mix column 2: QP 26 at x = 1,
  // y = 0 reads v[2][2] = 16.
  return weight * v[qp % 6][x % 2 == 0 && y % 2 == 0 ? 0 : x % 2 == 1 && y % 2 == 1 ? 1 : 2];
}

inline int level_scale8x8(int qp, int x, int y, int weight) {
  static const int v[6][6] = {{20, 18, 32, 19, 25, 24}, {22, 19, 35, 21, 28, 26}, {26, 23, 42, 24, 33, 31},
                              {28, 25, 45, 26, 35, 33}, {32, 28, 51, 30, 40, 38}, {36, 32, 58, 34, 46, 43}};
  // The conditions below exclude each other, so their order is free; 5 remains for one odd
  // coordinate beside one that is 2 modulo 4.
  int k = 5;
  if (x % 4 == 0 && y % 4 == 0) k = 0;
  if (x % 2 == 1 && y % 2 == 1) k = 1;
  if (x % 4 == 2 && y % 4 == 2) k = 2;
  if ((x % 4 == 0 && y % 2 == 1) || (x % 2 == 1 && y % 4 == 0)) k = 3;
  if ((x % 4 == 0 && y % 4 == 2) || (x % 4 == 2 && y % 4 == 0)) k = 4;
  return weight * v[qp % 6][k];
}

inline void transform4(const int d[4], int out[4], Range& range) {
  const int e0 = range(d[0] + d[2]), e1 = range(d[0] - d[2]);
  const int e2 = range((d[1] >> 1) - d[3]), e3 = range(d[1] + (d[3] >> 1));
  out[0] = range(e0 + e3);
  out[1] = range(e1 + e2);
  out[2] = range(e1 - e2);
  out[3] = range(e0 - e3);
}

inline void transform8(const int d[8], int out[8], Range& range) {
  const int a0 = d[0] + d[4], a1 = -d[3] + d[5] - d[7] - (d[7] >> 1), a2 = d[0] - d[4];
  const int a3 = d[1] + d[7] - d[3] - (d[3] >> 1), a4 = (d[2] >> 1) - d[6];
  const int a5 = -d[1] + d[7] + d[5] + (d[5] >> 1), a6 = d[2] + (d[6] >> 1);
  const int a7 = d[3] + d[5] + d[1] + (d[1] >> 1);
  for (int a : {a0, a1, a2, a3, a4, a5, a6, a7}) range(a);
  const int b0 = a0 + a6, b1 = a1 + (a7 >> 2), b2 = a2 + a4, b3 = a3 + (a5 >> 2);
  const int b4 = a2 - a4, b5 = (a3 >> 2) - a5, b6 = a0 - a6, b7 = a7 - (a1 >> 2);
  for (int b : {b0, b1, b2, b3, b4, b5, b6, b7}) range(b);
  const int m[8] = {b0 + b7, b2 + b5, b4 + b3, b6 + b1, b6 - b1, b4 - b3, b2 - b5, b0 - b7};
  for (int i = 0; i < 8; ++i) out[i] = range(m[i]);
}

// d[y][x] holds the scaled coefficients and becomes the residual.
template <int N>
void inverse(int (&d)[N][N], Range& range) {
  const auto step = [&](const int* in, int* out) {
    N == 4 ? transform4(in, out, range) : transform8(in, out, range);
  };
  // Rows must go first: the halving shifts inside the transforms drop bits, so starting with
  // columns could give another residual. Row inputs are checked here; column inputs were checked
  // as results of the rows.
  for (int y = 0; y < N; ++y) {
    int row[N];
    for (int x = 0; x < N; ++x) row[x] = range(d[y][x]);
    step(row, d[y]);
  }
  for (int x = 0; x < N; ++x) {
    int column[N], out[N];
    for (int y = 0; y < N; ++y) column[y] = d[y][x];
    step(column, out);
    // Adding 32 rounds the division by 64, and the check covers the sum with the 32 in it.
    for (int y = 0; y < N; ++y) d[y][x] = range(out[y] + 32) >> 6;
  }
}

// rows x columns of the DC transforms: +1 or -1.
inline int sign_of(int size, int i, int j) {
  static const int m[4][4] = {{1, 1, 1, 1}, {1, 1, -1, -1}, {1, -1, -1, 1}, {1, -1, 1, -1}};
  return size == 2 ? (i & j ? -1 : 1) : m[i][j];
}

// The DC transform of a plane of width x height blocks, c in raster order.
inline void inverse_dc(int* c, int width, int height) {
  // Each sum reads all of c, so the results wait here until the last one is done. The size limits
  // a plane to 16 blocks.
  int f[16];
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      int sum = 0;
      for (int j = 0; j < height; ++j) {
        for (int i = 0; i < width; ++i)
          sum += sign_of(height, y, j) * sign_of(width, i, x) * c[j * width + i];
      }
      f[y * width + x] = sum;
    }
  }
  std::copy(f, f + width * height, c);
}

}  // namespace plain_decoder
