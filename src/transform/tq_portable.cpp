// The pipelines in plain form: what every other tier must equal.
#include "transform/tq_pipelines.h"

namespace h264 {
namespace {

// The residual is scaled by 64, hence the rounding shift. At depth 8, pred 250 and c 640 give 250
// + 10 = 260, which is clipped to 255.
template <class Pel, int Depth>
Pel add_clipped(Pel pred, i32 c) {
  const i32 v = pred + ((c + 32) >> 6);
  return static_cast<Pel>(v < 0 ? 0 : v >= 1 << Depth ? (1 << Depth) - 1 : v);
}

// The coefficients of a block lie as its row of QuantTables does: 4x4 column by column, 8x8 in raster order.

template <class Pel>
void forward(const Pel* src, const Pel* pred, int stride, i32 (&c)[16]) {
  for (int y = 0; y < 4; ++y, src += stride, pred += stride) {
    for (int x = 0; x < 4; ++x) c[4 * x + y] = src[x] - pred[x];
    // With columns stored one after another, the four samples of row y lie 4 apart. The vertical
    // pass below then works on adjacent values.
    forward4(c[y], c[4 + y], c[8 + y], c[12 + y]);
  }
  for (int x = 0; x < 16; x += 4) forward4(c[x], c[x + 1], c[x + 2], c[x + 3]);
}

template <class Pel>
void forward(const Pel* src, const Pel* pred, int stride, i32 (&c)[64]) {
  for (int y = 0; y < 8; ++y, src += stride, pred += stride) {
    for (int x = 0; x < 8; ++x) c[8 * y + x] = src[x] - pred[x];
    forward8(c + 8 * y);
  }
  for (int x = 0; x < 8; ++x) {
    i32 column[8];
    for (int y = 0; y < 8; ++y) column[y] = c[8 * y + x];
    forward8(column);
    for (int y = 0; y < 8; ++y) c[8 * y + x] = column[y];
  }
}

// Rows go first, then columns, the order in which fits() checks the ranges; the shifts inside the
// transform make the order matter. c is overwritten.
template <class Pel, int Depth>
void inverse(i32 (&c)[16], const Pel* pred, int stride, Pel* recon, int recon_stride) {
  for (int y = 0; y < 4; ++y) inverse4(c[y], c[4 + y], c[8 + y], c[12 + y]);
  for (int x = 0; x < 4; ++x) {
    inverse4(c[4 * x], c[4 * x + 1], c[4 * x + 2], c[4 * x + 3]);
    for (int y = 0; y < 4; ++y) {
      recon[y * recon_stride + x] = add_clipped<Pel, Depth>(pred[y * stride + x], c[4 * x + y]);
    }
  }
}

template <class Pel, int Depth>
void inverse(i32 (&c)[64], const Pel* pred, int stride, Pel* recon, int recon_stride) {
  for (int y = 0; y < 8; ++y) inverse8(c + 8 * y);
  for (int x = 0; x < 8; ++x) {
    i32 column[8];
    for (int y = 0; y < 8; ++y) column[y] = c[8 * y + x];
    inverse8(column);
    for (int y = 0; y < 8; ++y) {
      recon[y * recon_stride + x] = add_clipped<Pel, Depth>(pred[y * stride + x], column[y]);
    }
  }
}

// Quantises a block and puts what a decoder restores in the place of its coefficients. dc: the first
// coefficient is coded apart and stays.
template <int N, int Depth>
bool quantise_block(i32 (&c)[N * N], i16 (&levels)[N * N], const QuantRows& r, int field, bool dc) {
  constexpr int kShift = N == 4 ? 4 : 6;
  // The multiplier and scale rows hold eight entries for each line, so coefficient 5 of a 4x4
  // block (column 1, row 1) reads entry 9. The offsets are packed and take i directly.
  const auto row = [](int i) { return N == 4 ? i / 4 * 8 + i % 4 : i; };
  // With a separate DC the loop starts at 1, and this zero keeps the DC out of the scaling and the
  // result.
  levels[0] = 0;
  for (int i = dc; i < N * N; ++i) {
    levels[i] =
        static_cast<i16>(quantise<u64>(c[i], r.mul[row(i)], r.offset[i], r.qp_div6 + (N == 4 ? 15 : 16)));
  }
  // Rebuilds c from the levels and returns the sum of magnitudes, which includes a DC that was
  // coded apart.
  const auto restore = [&] {
    i64 sum = 0;
    for (int i = 0; i < N * N; ++i) {
      const i64 scaled = static_cast<i64>(levels[i]) * r.scale[row(i)] * (1 << r.qp_div6);
      if (i >= dc) c[i] = static_cast<i32>((scaled + (1 << (kShift - 1))) >> kShift);
      sum += c[i] < 0 ? -c[i] : c[i];
    }
    return sum;
  };
  // The sum is a cheap bound that spares most blocks the exact test: 32704 for 4x4 at depth 8.
  // Above it, fit_levels may still keep every level, but it may also zero some, so c has to be
  // restored again.
  if (restore() > safe_scaled_sum(N, Depth)) {
    fit_levels<N>({levels, N, dc ? c : nullptr, r.scale, r.qp_div6, field, Depth});
    restore();
  }
  // Evaluated after the fitting, which can leave a block without levels.
  i32 any = 0;
  for (i16 level : levels) any |= level;
  return any != 0;
}

template <class Pel, int Depth>
struct Plain {
  // The forward transforms of all blocks come first, because the DC coefficients are coded
  // together. Only with the restored DC values back in place can each block be checked and
  // reconstructed.
  template <int Across, int Down, DcKind Dc>
  static u32 blocks4x4(const TqArea<Pel>& a, const QuantParams& q, int rows, i32& dc_coded) {
    constexpr int kStride = 4 * Across, kBlocks = Across * Down;
    // Offset of block k in samples: with four blocks across and stride 16, block 5 starts at 64 +
    // 4 = 68.
    const auto at = [](int k, int stride) { return k / Across * 4 * stride + k % Across * 4; };
    i32 c[kBlocks][16];
    for (int k = 0; k < kBlocks; ++k) forward(a.src + at(k, kStride), a.pred + at(k, kStride), kStride, c[k]);

    dc_coded = 0;
    if constexpr (Dc != DcKind::None) {
      i32 dc[kBlocks];
      for (int k = 0; k < kBlocks; ++k) dc[k] = c[k][0];
      dc_coded = code_dc<Depth>(Dc, dc, a.dc_levels, q, rows) ? -1 : 0;
      // When no DC level survives, code_dc leaves zeros in dc, so these are valid coefficients in
      // either case.
      for (int k = 0; k < kBlocks; ++k) c[k][0] = dc[k];
    }

    constexpr int kFirst = Dc != DcKind::None;
    u32 mask = 0;
    for (int k = 0; k < kBlocks; ++k) {
      i16 levels[16];
      // Shifting puts the last block in bit 0 and, of sixteen, block 0 in bit 15.
      mask = mask << 1 | quantise_block<4, Depth>(c[k], levels, rows_of(q, rows), q.field, kFirst);
      // With a separate DC, the first of the block's 16 places in a.levels is not written.
      for (int i = kFirst; i < 16; ++i) {
        const int raster = Scan4x4[q.field != 0][i];
        // From raster to column order: raster 1, at x = 1 and y = 0, is read from index 4.
        a.levels[16 * k + i] = levels[raster % 4 * 4 + raster / 4];
      }
      // Also needed for a block whose mask bit is 0, since its restored DC may be nonzero.
      inverse<Pel, Depth>(c[k], a.pred + at(k, kStride), kStride, a.recon + at(k, a.recon_stride),
                          a.recon_stride);
    }
    return mask;
  }

  template <int Across, int Down>
  static u32 blocks8x8(const TqArea<Pel>& a, const QuantParams& q, int rows) {
    constexpr int kStride = 8 * Across;
    const auto at = [](int k, int stride) { return k / Across * 8 * stride + k % Across * 8; };
    u32 mask = 0;
    for (int k = 0; k < Across * Down; ++k) {
      const Pel* pred = a.pred + at(k, kStride);
      i32 c[64];
      i16 levels[64];
      forward(a.src + at(k, kStride), pred, kStride, c);
      // Block k is bit k here, the reverse of the order in blocks4x4.
      mask |= static_cast<u32>(quantise_block<8, Depth>(c, levels, rows_of(q, rows), q.field, false)) << k;
      // Position i of the output list takes its level from this place in the raster block; the
      // mapping depends on the entropy coder and the field flag.
      for (int i = 0; i < 64; ++i) a.levels[64 * k + i] = levels[level_place8x8(q.cabac, q.field, i)];
      inverse<Pel, Depth>(c, pred, kStride, a.recon + at(k, a.recon_stride), a.recon_stride);
    }
    return mask;
  }
};

}  // namespace

constinit const TqTier kTqPortable = tier_of<Plain>();

}  // namespace h264
