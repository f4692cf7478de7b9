/*
 * Drops levels that would drive a decoder's arithmetic out of range. It runs the inverse transform
 * on numbers that carry the magnitude bits of everything they were computed from, so one
 * comparison at the end covers the intermediate values too. coefficients_fit tests coefficients
 * that are already scaled; fit_levels scales the levels itself and repeats the test while it
 * zeroes them from the end of the scan.
 */
#include "transform/tq_fit.h"

#include "simd/butterflies.h"
#include "transform/quant_tables.h"

namespace h264 {
namespace {

// A number that remembers the magnitudes of all the numbers that it was made from.
struct Watched {
  i32 value = 0;
  u32 seen = 0;

  Watched() = default;
  // A negative v counts as -v - 1, so at depth 8 both -32768 and 32767 pass the limit of 15 bits,
  // and 32768 fails.
  explicit Watched(i32 v, u32 before = 0) : value(v), seen(before | static_cast<u32>(v ^ (v >> 31))) {}
  friend Watched operator+(Watched a, Watched b) { return Watched(a.value + b.value, a.seen | b.seen); }
  friend Watched operator-(Watched a, Watched b) { return Watched(a.value - b.value, a.seen | b.seen); }
  friend Watched operator>>(Watched a, int n) { return Watched(a.value >> n, a.seen); }
};

void inverse(Watched (&row)[4]) { inverse4(row[0], row[1], row[2], row[3]); }
void inverse(Watched (&row)[8]) { inverse8(row); }

template <int N>
bool fits(const Watched (&scaled)[N][N], int depth) {
  Watched columns[N][N];
  for (int y = 0; y < N; ++y) {
    Watched row[N];
    for (int x = 0; x < N; ++x) row[x] = scaled[y][x];
    inverse(row);
    for (int x = 0; x < N; ++x) columns[x][y] = row[x];
  }
  u32 seen = 0;
  for (int x = 0; x < N; ++x) {
    inverse(columns[x]);
    // The rounding term added before the final shift by 6 must fit as well.
    for (int y = 0; y < N; ++y) seen |= (columns[x][y] + Watched(32)).seen;
  }
  return seen < 1u << (7 + depth);
}

template <int N>
const u8* scan_of(int field) {
  return N == 4 ? Scan4x4[field != 0] : Scan8x8[field != 0];
}

}  // namespace

template <int N>
bool coefficients_fit(const i32* scaled, int depth) {
  Watched block[N][N];
  for (int i = 0; i < N * N; ++i) block[i / N][i % N] = Watched(scaled[i]);
  return fits(block, depth);
}

template <int N>
void fit_levels(const LevelBlock& b) {
  constexpr int kShift = N == 4 ? 4 : 6;
  Watched scaled[N][N];
  const auto at = [](int x, int y, int stride) { return N == 4 ? x * stride + y : y * stride + x; };
  for (int y = 0; y < N; ++y) {
    for (int x = 0; x < N; ++x) {
      const i64 product = static_cast<i64>(b.levels[at(x, y, b.stride)]) * b.scale[at(x, y, 8)];
      scaled[y][x] = Watched(static_cast<i32>(((product << b.qp_div6) + (1 << (kShift - 1))) >> kShift));
    }
  }
  if (b.dc) scaled[0][0] = Watched(*b.dc);

  const u8* scan = scan_of<N>(b.field);
  for (int i = N * N - 1; i >= (b.dc ? 1 : 0); --i) {
    const int x = scan[i] % N, y = scan[i] / N;
    i16& level = b.levels[at(x, y, b.stride)];
    if (!level) continue;
    // Tested only ahead of a nonzero level, since removing a zero would change nothing.
    if (fits(scaled, b.depth)) return;
    level = 0;
    // Keeps the scaled block in step with the levels for the next test.
    scaled[y][x] = Watched();
  }
}

template bool coefficients_fit<4>(const i32*, int);
template bool coefficients_fit<8>(const i32*, int);
template void fit_levels<4>(const LevelBlock&);
template void fit_levels<8>(const LevelBlock&);

}  // namespace h264
