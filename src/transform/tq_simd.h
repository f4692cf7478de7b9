// The pipelines in vectors. Blocks are coded in groups that fill a register: each line of a group is one
// register, a column of coefficients for 4x4 blocks (four lanes for each block, side by side), a row for
// 8x8 blocks (eight lanes for each).
#pragma once

#include <cstring>
#include <utility>

#include "simd/transpose.h"
#include "transform/tq_pipelines.h"

namespace h264 {
namespace {

// W holds coefficients: I16x8 or I16x16, or I32x8 for deep samples. Most of their residuals are small enough
// for 16 bits too, which is tried first.

// A value in the first lane of each N x N block.
template <class W, int N>
inline W in_dc_lanes(int value) {
  if constexpr (std::is_same_v<W, I32x8>) {
    const I32x4 first = I32x4::first_lane(value);
    return I32x8::join(first, N == 4 ? first : I32x4::splat(0));
  } else {
    const I16x8 first = {I32x4::first_lane(value & 0xFFFF).v};
    return W::repeat(N == 4 ? interleave_low64(first, first) : first);
  }
}

// One value for each 4x4 block of a group, in the block's first lane.
template <class W>
inline W dc_line_of(const i32* dc) {
  if constexpr (std::is_same_v<W, I32x8>) {
    return I32x8::join(I32x4::first_lane(dc[0]), I32x4::first_lane(dc[1]));
  } else if constexpr (W::kLanes == 8) {
    return {interleave_low64(I32x4::first_lane(dc[0] & 0xFFFF), I32x4::first_lane(dc[1] & 0xFFFF)).v};
  } else {
    return W::join(dc_line_of<I16x8>(dc), dc_line_of<I16x8>(dc + 2));
  }
}

// Which 128-bit halves are not zero, the first one in the lowest bit.
template <class V>
inline u32 coded_halves(V a) {
  if constexpr (V::kLanes == 8) {
    return !is_zero(a);
  } else {
    return coded_halves(low_half(a)) | coded_halves(high_half(a)) << 1;
  }
}

// Each 128-bit half to its own place, `distance` lanes apart.
template <class V>
inline void store_halves(i16* p, [[maybe_unused]] int distance, V a) {
  if constexpr (V::kLanes == 8) {
    a.store(p);
  } else {
    low_half(a).store(p);
    high_half(a).store(p + distance);
  }
}

// One line of samples: Width side by side, and when they don't fill the register, as many from four rows
// below. The area is packed.

template <class V, int Width, class Pel>
inline V load_line(const Pel* p) {
  if constexpr (Width == 4) {
    return V::load_half(p);
  } else if constexpr (Width == V::kLanes) {
    return V::load(p);
  } else {
    return V::load(p, p + 4 * Width);
  }
}

// Adds a line of the residual, scaled by 64, to its prediction.
template <int Depth, class V, int Width, class Pel, class W>
inline void store_line(Pel* p, [[maybe_unused]] int stride, W residual, V pred) {
  const W r = residual >> 6;
  V sum;
  if constexpr (sizeof(Pel) == 1) {
    sum = pred + r;
  } else if constexpr (std::is_same_v<W, V>) {
    sum = clip_lanes<Depth>(pred + r);
  } else {
    sum = clip_lanes<Depth>(pred + pack(low_half(r), high_half(r)));
  }
  if constexpr (Width == 4) {
    sum.store_half(p);
  } else if constexpr (Width == V::kLanes) {
    sum.store(p);
  } else {
    store_both(low_half(sum), high_half(sum), p, p + 4 * stride);
  }
}

// Quantises and restores the lines of N x N blocks.
template <int N>
struct Quantiser {
  static constexpr int kShift = N == 4 ? 4 : 6;

  explicit Quantiser(const QuantRows& r)
      : rows(r),
        rounding(I16x8::splat((1 << (kShift - 1)) >> r.qp_div6)),
        shift(r.qp_div6 + (N == 4 ? 15 : 16)),
        up(larger(r.qp_div6 - kShift, 0)),
        down(larger(kShift - r.qp_div6, 0)) {}

  template <class V, class W>
  V quantise(W c, int line) const;
  template <class V, class W>
  W restore(V levels, int line) const;

  QuantRows rows;
  I16x8 rounding;
  int shift, up, down;
};

template <class V>
inline V magnitude16(V c) {
  return magnitude(c);
}
// No coefficient of deep samples passes 16 bits without its sign: 64 * 1023 is the highest.
inline I16x8 magnitude16(I32x8 c) {
  const I32x8 m = magnitude(c);
  return pack_unsigned(low_half(m), high_half(m));
}

template <class V>
inline V signs(V c) {
  return c >> 15;
}
inline I16x8 signs(I32x8 c) { return pack(low_half(c), high_half(c)) >> 15; }

// Magnitudes and multipliers are below 2^16 and their products leave room for the offset in 32 bits.
template <int N>
template <class V, class W>
inline V Quantiser<N>::quantise(W c, int line) const {
  using Wide = typename V::Wide;
  const u32* offset = rows.offset + N * line;
  const V mul = V::repeat(I16x8::load(rows.mul + 8 * line));
  const Wide first = Wide::repeat(I32x4::load(offset));
  const Wide second = N == 8 ? Wide::repeat(I32x4::load(offset + 4)) : first;
  const V m = magnitude16(c), sign = signs(c);
  const V low = m * mul, high = multiply_high(m, mul);
  const Wide a = shift_unsigned(as_pairs(interleave_low(low, high)) + first, shift);
  const Wide b = shift_unsigned(as_pairs(interleave_high(low, high)) + second, shift);
  return (pack(a, b) ^ sign) - sign;
}

// Each level stands beside a 1 and its scale beside the rounding term: one multiplication does both.
template <int N>
template <class V, class W>
inline W Quantiser<N>::restore(V levels, int line) const {
  const V one = V::splat(1);
  const I16x8 scale = I16x8::load(rows.scale + 8 * line);
  const V first = V::repeat(interleave_low(scale, rounding)),
          second = V::repeat(interleave_high(scale, rounding));
  const auto a = multiply_add(interleave_low(levels, one), first) << up >> down;
  const auto b = multiply_add(interleave_high(levels, one), second) << up >> down;
  if constexpr (std::is_same_v<W, I32x8>) {
    return I32x8::join(a, b);
  } else {
    return pack(a, b);  // what doesn't fit is found by its sum
  }
}

// The sum of each lane's magnitudes; 65535 also stands for all that is higher.
template <int N, class W>
inline W lane_sums(const W* lines) {
  W sum = magnitude(lines[0]);
  for (int i = 1; i < N; ++i) {
    if constexpr (std::is_same_v<W, I32x8>) {
      sum = sum + magnitude(lines[i]);
    } else {
      sum = add_saturated_unsigned(sum, magnitude(lines[i]));
    }
  }
  return sum;
}

template <class V>
inline bool any_above(V sums, int limit) {
  return !is_zero(subtract_saturated_unsigned(sums, V::splat(limit)));
}
inline bool any_above(I32x8 sums, int limit) {
  const I32x8 over = I32x8::splat(limit) - sums;
  return any_negative(low_half(over) | high_half(over));
}

// The highest sum of eight lanes, or a little more.
template <class V>
inline i32 highest_total(V sums) {
  const V halves = {shift_unsigned(as_pairs(sums), 1).v};
  const auto quads = multiply_add(halves & V::splat(0x7FFF), V::splat(1));
  i32 lanes[V::kLanes / 2];
  (quads + interleave_high64(quads, quads)).store(lanes);
  i32 highest = lanes[0] + lanes[1];
  if constexpr (V::kLanes == 16) highest = highest > lanes[4] + lanes[5] ? highest : lanes[4] + lanes[5];
  return 2 * highest + 8;
}
inline i32 highest_total(I32x8 sums) { return static_cast<i32>(total(sums)); }

// A closer look at blocks of high contrast: the values of each pass are bounded by the sums over its lines.
template <int N, int Depth, class W>
[[gnu::noinline]] bool passes_fit(const W* scaled) {
  constexpr i32 kLimit = N == 4 ? (1 << (7 + Depth)) - 64 : ((1 << (7 + Depth)) - 128) / 3 * 2;
  W c[N];
  for (int i = 0; i < N; ++i) c[i] = scaled[i];
  if constexpr (N == 8) transpose8x8(c);
  if (any_above(lane_sums<N>(c), kLimit)) return false;
  if constexpr (N == 4) {
    inverse4(c[0], c[1], c[2], c[3]);
    transpose4x4(c);
  } else {
    inverse8(c);
    transpose8x8(c);
  }
  return !any_above(lane_sums<N>(c), kLimit);
}

// Whether a decoder might meet values that are too high. May err towards yes.
template <int N, int Depth, class W>
inline bool may_overflow(const W* scaled) {
  constexpr i32 kSafe = safe_scaled_sum(N, Depth);
  const W sums = lane_sums<N>(scaled);
  const bool suspect = N == 4 ? any_above(sums, kSafe / 4) : highest_total(sums) > kSafe;
  return suspect && !passes_fit<N, Depth>(scaled);
}

// dc: the scaled DC coefficients of the group's blocks when they are coded apart.
template <int N, int Depth, class V>
[[gnu::noinline]] void fit_group(V* levels, const i32* dc, const QuantRows& r, int field) {
  constexpr int kLanes = V::kLanes;
  i16 lines[N][kLanes];
  for (int i = 0; i < N; ++i) levels[i].store(lines[i]);
  for (int b = 0; b < kLanes / N; ++b) {
    fit_levels<N>({&lines[0][N * b], kLanes, dc ? dc + b : nullptr, r.scale, r.qp_div6, field, Depth});
  }
  for (int i = 0; i < N; ++i) levels[i] = V::load(lines[i]);
}

// For each field: byte positions that bring the levels of the first two (next two) columns into scan order;
// 128 leaves a zero.
struct ScanShuffles {
  alignas(16) u8 bytes[2][2][2][16];
};

constexpr ScanShuffles make_scan_shuffles() {
  ScanShuffles s{};
  for (int field = 0; field < 2; ++field) {
    for (int i = 0; i < 16; ++i) {
      const int raster = Scan4x4[field][i], column = raster % 4, y = raster / 4;
      for (int from = 0; from < 2; ++from) {
        for (int byte = 0; byte < 2; ++byte) {
          const int at = 2 * (column % 2 * 4 + y) + byte;
          s.bytes[field][i / 8][from][i % 8 * 2 + byte] = static_cast<u8>(column / 2 == from ? at : 128);
        }
      }
    }
  }
  return s;
}
constexpr ScanShuffles kScanShuffles = make_scan_shuffles();

// Levels of one 4x4 block, two columns in each register, in scan order.
inline void store_scanned(i16* dst, I16x8 columns01, I16x8 columns23, int field) {
#ifdef __SSSE3__
  for (int half = 0; half < 2; ++half) {
    const auto& s = kScanShuffles.bytes[field != 0][half];
    (shuffle(columns01, U8x16::load(s[0])) | shuffle(columns23, U8x16::load(s[1]))).store(dst + 8 * half);
  }
#else
  i16 columns[16];
  columns01.store(columns);
  columns23.store(columns + 8);
  for (int i = 0; i < 16; ++i) {
    const int raster = Scan4x4[field != 0][i];
    dst[i] = columns[raster % 4 * 4 + raster / 4];
  }
#endif
}

template <int Blocks>
inline void store_levels(i16* dst, const I16x8* columns, int field) {
  const I16x8 &a = columns[0], &b = columns[1], &c = columns[2], &d = columns[3];
  store_scanned(dst, interleave_low64(a, b), interleave_low64(c, d), field);
  if constexpr (Blocks > 1) store_scanned(dst + 16, interleave_high64(a, b), interleave_high64(c, d), field);
}

#ifdef __AVX2__
template <int Blocks>
inline void store_levels(i16* dst, const I16x16* columns, int field) {
  I16x8 low[4], high[4];
  for (int i = 0; i < 4; ++i) {
    low[i] = low_half(columns[i]);
    high[i] = high_half(columns[i]);
  }
  store_levels<2>(dst, low, field);
  store_levels<2>(dst + 32, high, field);
}
#endif

// Order: 0 zig-zag and 1 field scan for CABAC, 2 and 3 the same for CAVLC.
constexpr int place_in_order(int order, int i) { return level_place8x8(order < 2, order % 2, i); }

#ifdef __SSSE3__
// Byte positions that bring levels of one row to their place among eight levels of the output.
struct RowShuffle {
  alignas(16) u8 bytes[16];
  bool used;
};

constexpr RowShuffle make_row_shuffle(int order, int out, int row) {
  RowShuffle s{};
  for (int i = 0; i < 8; ++i) {
    const int raster = place_in_order(order, 8 * out + i);
    const bool here = raster / 8 == row;
    s.bytes[2 * i] = static_cast<u8>(here ? raster % 8 * 2 : 128);
    s.bytes[2 * i + 1] = static_cast<u8>(here ? raster % 8 * 2 + 1 : 128);
    s.used |= here;
  }
  return s;
}

template <int Order, int Out, int Row>
constexpr RowShuffle kRowShuffle = make_row_shuffle(Order, Out, Row);

template <int Order, int Out, int Row, class V>
inline void take_from_row(V& out, const V* rows) {
  if constexpr (kRowShuffle<Order, Out, Row>.used) {
    out = out | shuffle(rows[Row], U8x16::load(kRowShuffle<Order, Out, Row>.bytes));
  }
}

template <int Order, class V, int... I>
inline void order_levels8x8(V* out, const V* rows, std::integer_sequence<int, I...>) {
  (take_from_row<Order, I / 8, I % 8>(out[I / 8], rows), ...);
}

template <int Order, class V>
void store_levels8x8(i16* dst, const V* rows) {
  V out[8];
  for (V& o : out) o = V::splat(0);
  order_levels8x8<Order>(out, rows, std::make_integer_sequence<int, 64>());
  for (int i = 0; i < 8; ++i) store_halves(dst + 8 * i, 64, out[i]);
}
#else
template <int Order>
void store_levels8x8(i16* dst, const I16x8* rows) {
  i16 levels[64];
  for (int y = 0; y < 8; ++y) rows[y].store(levels + 8 * y);
#pragma GCC unroll 64  // makes every place a constant
  for (int i = 0; i < 64; ++i) dst[i] = levels[place_in_order(Order, i)];
}
#endif

template <class V>
inline void store_levels8x8(i16* dst, const V* rows, int order) {
  switch (order) {
    case 0:
      return store_levels8x8<0>(dst, rows);
    case 1:
      return store_levels8x8<1>(dst, rows);
    case 2:
      return store_levels8x8<2>(dst, rows);
    default:
      return store_levels8x8<3>(dst, rows);
  }
}

template <class Pel, int Width, int Rows>
inline void copy_area(const Pel* src, int stride, Pel* dst, int dst_stride) {
  for (int y = 0; y < Rows; ++y) std::memcpy(dst + y * dst_stride, src + y * stride, Width * sizeof(Pel));
}

// The register that suits an area so many blocks wide, and what holds its coefficients.
template <bool Wide, int Across>
using LineOf = std::conditional_t<Wide || Across == 1, I16x8, Lanes<16>>;
template <bool Wide, class V>
using CoefsOf = std::conditional_t<Wide, I32x8, V>;

// In place of a mask of coded blocks, or among its bits: deep samples need their 32 bits after all.
constexpr u32 kNeedsWide = 1u << 31;

// Whether the forward transforms of a packed area stay within 16 bits: they gain 64 at the most.
template <int Samples>
inline bool is_small_residual(const TqArea<u16>& area) {
  using V = Lanes<16>;
  V bits = V::splat(0);
  for (int i = 0; i < Samples; i += V::kLanes)
    bits = bits | magnitude(V::load(area.src + i) - V::load(area.pred + i));
  return !any_above(bits, 32767 / 64);
}

template <class W, class V>
inline W to_coefs(V v) {
  if constexpr (std::is_same_v<W, I32x8>) {
    return I32x8::widen(v);
  } else {
    return v;
  }
}

// Codes the 4x4 blocks of an area, group by group.
template <class Pel, int Depth, int Across, int Down, bool Wide>
struct Groups4x4 {
  using V = LineOf<Wide, Across>;
  using W = CoefsOf<Wide, V>;
  static constexpr int kCoefDepth = Wide ? Depth : 8;  // whose limits the coefficients' lanes can hold
  static constexpr int kStride = 4 * Across, kBlocks = Across * Down;
  static constexpr int kPerGroup = kBlocks == 1 ? 1 : V::kLanes / 4, kGroups = kBlocks / kPerGroup;
  static constexpr int kWidth = kStride < V::kLanes ? kStride : V::kLanes, kRows = 16 * kPerGroup / kWidth;

  const TqArea<Pel>& area;
  const int field;
  const Quantiser<4> quantiser;

  static int place(int group, int stride) {
    constexpr int kAcross = kStride / kWidth;
    return group / kAcross * kRows * stride + group % kAcross * kWidth;
  }

  [[gnu::always_inline]] void forward(int group, W* c) const {
    V line[4];
    for (int y = 0; y < 4; ++y) {
      const int at = place(group, kStride) + y * kStride;
      line[y] = load_line<V, kWidth>(area.src + at) - load_line<V, kWidth>(area.pred + at);
    }
    forward4(line[0], line[1], line[2], line[3]);
    transpose4x4(line);
    for (int x = 0; x < 4; ++x) c[x] = to_coefs<W>(line[x]);
    forward4(c[0], c[1], c[2], c[3]);
  }

  static u32 coded(const V* level) {
    const V any = level[0] | level[1] | level[2] | level[3];
    return kBlocks == 1 ? !is_zero(any) : nonzero_quads(any);
  }

  [[gnu::always_inline]] void restore(const V* level, W dc_line, W* c) const {
    for (int x = 0; x < 4; ++x) c[x] = quantiser.template restore<V, W>(level[x], x);
    c[0] = c[0] + dc_line;
  }

  [[gnu::always_inline]] void inverse(int group, W* c) const {
    const Pel* pred = area.pred + place(group, kStride);
    Pel* recon = area.recon + place(group, area.recon_stride);
    c[0] = c[0] + in_dc_lanes<W, 4>(32);
    inverse4(c[0], c[1], c[2], c[3]);
    transpose4x4(c);
    inverse4(c[0], c[1], c[2], c[3]);
    for (int y = 0; y < 4; ++y) {
      store_line<Depth, V, kWidth>(recon + y * area.recon_stride, area.recon_stride, c[y],
                                   load_line<V, kWidth>(pred + y * kStride));
    }
  }

  // Quantises, stores the levels and reconstructs; returns the bits of the coded blocks. dc: the restored DC
  // coefficients of the group's blocks when they are coded apart, else null; dc_line: the same in place.
  [[gnu::always_inline]] u32 finish(int group, W* c, bool dc_coded, const i32* dc, W dc_line) const {
    V level[4];
    for (int x = 0; x < 4; ++x) level[x] = quantiser.template quantise<V>(c[x], x);
    u32 bits = coded(level);
    if (!bits && !dc_coded) {
      copy_area<Pel, kWidth, kRows>(area.pred + place(group, kStride), kStride,
                                    area.recon + place(group, area.recon_stride), area.recon_stride);
      return 0;
    }
    restore(level, dc_line, c);
    if (may_overflow<4, kCoefDepth>(c)) [[unlikely]] {
      if (kCoefDepth < Depth) return kNeedsWide;
      fit_group<4, Depth>(level, dc, quantiser.rows, field);
      restore(level, dc_line, c);
      bits = coded(level);
    }
    if (bits) store_levels<kPerGroup>(area.levels + 16 * kPerGroup * group, level, field);
    inverse(group, c);
    return bits;
  }

  static u32 in_mask(int group, u32 bits) {
    return bits << (kGroups - 1 - group) * kPerGroup | (bits & kNeedsWide);
  }

  [[gnu::always_inline]] u32 code() const {
    u32 mask = 0;
    for (int g = 0; g < kGroups; ++g) {
      W c[4];
      forward(g, c);
      mask |= in_mask(g, finish(g, c, false, nullptr, W::splat(0)));
    }
    return mask;
  }

  template <DcKind Dc>
  [[gnu::always_inline]] u32 code_with_dc(const QuantParams& params, int kind, i32& dc_coded) const {
    W c[kGroups][4];
    std::conditional_t<Wide, i32, i16> first[4 * kBlocks];  // the first column of each block
    i32 dc[kBlocks];
    for (int g = 0; g < kGroups; ++g) {
      forward(g, c[g]);
      c[g][0].store(first + 4 * kPerGroup * g);
      c[g][0] = c[g][0] - (c[g][0] & in_dc_lanes<W, 4>(-1));
    }
    for (int k = 0; k < kBlocks; ++k) dc[k] = first[4 * k];
    const bool coded = code_dc<Depth>(Dc, dc, area.dc_levels, params, kind);
    dc_coded = coded ? -1 : 0;
    if (kCoefDepth < Depth && coded && !dc_fits<kCoefDepth, kBlocks>(dc)) return kNeedsWide;

    u32 mask = 0;
    for (int g = 0; g < kGroups; ++g) {
      const i32* own = dc + kPerGroup * g;
      mask |= in_mask(g, finish(g, c[g], coded, own, dc_line_of<W>(own)));
    }
    return mask;
  }
};

// Codes the 8x8 blocks of an area, group by group.
template <class Pel, int Depth, int Across, int Down, bool Wide>
struct Groups8x8 {
  using V = LineOf<Wide, Across>;
  using W = CoefsOf<Wide, V>;
  static constexpr int kCoefDepth = Wide ? Depth : 8;  // whose limits the coefficients' lanes can hold
  static constexpr int kStride = 8 * Across, kWidth = V::kLanes, kPerGroup = V::kLanes / 8;
  static constexpr int kGroups = Across * Down / kPerGroup;

  const TqArea<Pel>& area;
  const int field, order;
  const Quantiser<8> quantiser;

  static int place(int group, int stride) {
    constexpr int kAcross = Across / kPerGroup;
    return group / kAcross * 8 * stride + group % kAcross * kWidth;
  }

  [[gnu::always_inline]] void forward(int group, W* c) const {
    V line[8];
    for (int y = 0; y < 8; ++y) {
      const int at = place(group, kStride) + y * kStride;
      line[y] = load_line<V, kWidth>(area.src + at) - load_line<V, kWidth>(area.pred + at);
    }
    transpose8x8(line);
    forward8(line);
    transpose8x8(line);
    for (int y = 0; y < 8; ++y) c[y] = to_coefs<W>(line[y]);
    forward8(c);
  }

  static u32 coded(const V* level) {
    V any = level[0];
    for (int y = 1; y < 8; ++y) any = any | level[y];
    return coded_halves(any);
  }

  [[gnu::always_inline]] void restore(const V* level, W* c) const {
    for (int y = 0; y < 8; ++y) c[y] = quantiser.template restore<V, W>(level[y], y);
  }

  [[gnu::always_inline]] void inverse(int group, W* c) const {
    const Pel* pred = area.pred + place(group, kStride);
    Pel* recon = area.recon + place(group, area.recon_stride);
    c[0] = c[0] + in_dc_lanes<W, 8>(32);
    transpose8x8(c);
    inverse8(c);
    transpose8x8(c);
    inverse8(c);
    for (int y = 0; y < 8; ++y) {
      store_line<Depth, V, kWidth>(recon + y * area.recon_stride, area.recon_stride, c[y],
                                   load_line<V, kWidth>(pred + y * kStride));
    }
  }

  [[gnu::always_inline]] u32 code_group(int group) const {
    W c[8];
    V level[8];
    forward(group, c);
    for (int y = 0; y < 8; ++y) level[y] = quantiser.template quantise<V>(c[y], y);
    u32 bits = coded(level);
    if (!bits) {
      copy_area<Pel, kWidth, 8>(area.pred + place(group, kStride), kStride,
                                area.recon + place(group, area.recon_stride), area.recon_stride);
      return 0;
    }
    restore(level, c);
    if (may_overflow<8, kCoefDepth>(c)) [[unlikely]] {
      if (kCoefDepth < Depth) return kNeedsWide;
      fit_group<8, Depth>(level, nullptr, quantiser.rows, field);
      restore(level, c);
      bits = coded(level);
    }
    store_levels8x8(area.levels + 64 * kPerGroup * group, level, order);
    inverse(group, c);
    return bits;
  }
};

template <class Pel, int Depth>
struct Vectors {
  template <int Across, int Down, DcKind Dc>
  static u32 blocks4x4(const TqArea<Pel>& area, const QuantParams& params, int kind, i32& dc_coded) {
    return in_fewest_bits<16 * Across * Down>(area, [&]<bool Wide> {
      const Groups4x4<Pel, Depth, Across, Down, Wide> groups{area, params.field,
                                                             Quantiser<4>(rows_of(params, kind))};
      dc_coded = 0;
      if constexpr (Dc == DcKind::None) {
        return groups.code();
      } else {
        return groups.template code_with_dc<Dc>(params, kind, dc_coded);
      }
    });
  }

  template <int Across, int Down>
  static u32 blocks8x8(const TqArea<Pel>& area, const QuantParams& params, int kind) {
    const int order = (params.cabac ? 0 : 2) + (params.field ? 1 : 0);
    return in_fewest_bits<64 * Across * Down>(area, [&]<bool Wide> {
      using Groups = Groups8x8<Pel, Depth, Across, Down, Wide>;
      const Groups groups{area, params.field, order, Quantiser<8>(rows_of(params, kind))};
      u32 mask = 0;
      for (int g = 0; g < Groups::kGroups; ++g) {
        const u32 bits = groups.code_group(g);
        mask |= bits << (Groups::kPerGroup * g) | (bits & kNeedsWide);
      }
      return mask;
    });
  }

 private:
  template <int Samples, class Code>
  static u32 in_fewest_bits(const TqArea<Pel>& area, Code code) {
    if constexpr (Depth == 8) {
      return code.template operator()<false>();
    } else {
      const u32 mask = is_small_residual<Samples>(area) ? code.template operator()<false>() : kNeedsWide;
      return mask & kNeedsWide ? code.template operator()<true>() : mask;
    }
  }
};

}  // namespace
}  // namespace h264
