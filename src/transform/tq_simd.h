// The pipelines in vectors. Blocks are coded in groups that fill a register: each line of a group is one
// register, a column of coefficients for 4x4 blocks (four lanes for each block, side by side), a row for
// 8x8 blocks (eight lanes for each).
#pragma once

#include <utility>

#include "transform/tq_pipelines.h"
#include "transform/tq_vector.h"

namespace h264 {
namespace {

// W is V128 or V256 for 8-bit samples, and W256 for the coefficients of deep samples.

template <class W>
inline void transpose4x4(W* r) {
  const W a = unpack_low16(r[0], r[1]), b = unpack_low16(r[2], r[3]);
  const W c = unpack_high16(r[0], r[1]), d = unpack_high16(r[2], r[3]);
  const W first01 = unpack_low32(a, b), first23 = unpack_high32(a, b);
  const W second01 = unpack_low32(c, d), second23 = unpack_high32(c, d);
  r[0] = unpack_low64(first01, second01);
  r[1] = unpack_high64(first01, second01);
  r[2] = unpack_low64(first23, second23);
  r[3] = unpack_high64(first23, second23);
}

inline void transpose4x4(W256* r) {
  const W256 a = unpack_low32(r[0], r[1]), b = unpack_low32(r[2], r[3]);
  const W256 c = unpack_high32(r[0], r[1]), d = unpack_high32(r[2], r[3]);
  r[0] = unpack_low64(a, b);
  r[1] = unpack_high64(a, b);
  r[2] = unpack_low64(c, d);
  r[3] = unpack_high64(c, d);
}

template <class W>
inline void transpose8x8(W* r) {
  W a[8], b[8];
  for (int i = 0; i < 4; ++i) {
    a[2 * i] = unpack_low16(r[2 * i], r[2 * i + 1]);
    a[2 * i + 1] = unpack_high16(r[2 * i], r[2 * i + 1]);
  }
  for (int i = 0; i < 2; ++i) {
    for (int j = 0; j < 2; ++j) {
      b[4 * i + 2 * j] = unpack_low32(a[4 * i + j], a[4 * i + 2 + j]);
      b[4 * i + 2 * j + 1] = unpack_high32(a[4 * i + j], a[4 * i + 2 + j]);
    }
  }
  for (int i = 0; i < 4; ++i) {
    r[2 * i] = unpack_low64(b[i], b[4 + i]);
    r[2 * i + 1] = unpack_high64(b[i], b[4 + i]);
  }
}

inline void transpose8x8(W256* r) {
  transpose4x4(r);
  transpose4x4(r + 4);
  for (int i = 0; i < 4; ++i) {
    const W256 top = r[i], bottom = r[4 + i];
    r[i] = join_lows(top, bottom);
    r[4 + i] = join_highs(top, bottom);
  }
}

// A value in the first lane of each N x N block.
template <class W, int N>
inline W in_dc_lanes(int value) {
  if constexpr (std::is_same_v<W, W256>) {
    const V128 first = count(value);
    return wide(first, N == 4 ? first : count(0));
  } else {
    const i64 lane = value & 0xFFFF;
    return repeat<W>({_mm_set_epi64x(N == 4 ? lane : 0, lane)});
  }
}

// One line of samples: Width side by side, and when they don't fill the register, as many from four rows
// below. The area is packed.

template <class V, int Width>
inline V load_line(const u8* p) {
  const __m128i zero = _mm_setzero_si128();
  if constexpr (Width == 4) {
    i32 four;
    std::memcpy(&four, p, 4);
    return {_mm_unpacklo_epi8(_mm_cvtsi32_si128(four), zero)};
  } else if constexpr (V::kLanes == 8) {
    return {_mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(p)), zero)};
  }
#ifdef __AVX2__
  else if constexpr (Width == 16) {
    return {_mm256_cvtepu8_epi16(load(p).r)};
  } else {
    const __m128i top = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p));
    const __m128i below = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p + 4 * Width));
    return {_mm256_cvtepu8_epi16(_mm_unpacklo_epi64(top, below))};
  }
#endif
}

template <class V, int Width>
inline V load_line(const u16* p) {
  if constexpr (Width == 4) return {_mm_loadl_epi64(reinterpret_cast<const __m128i*>(p))};
  return load(p);
}

// Adds a line of the residual, scaled by 64, to its prediction.
template <int Depth, class V, int Width>
inline void store_line(u8* p, [[maybe_unused]] int stride, V residual, V pred) {
  const V sum = pred + (residual >> 6);
  if constexpr (V::kLanes == 8) {
    const __m128i bytes = _mm_packus_epi16(sum.r, sum.r);
    if constexpr (Width == 4) {
      const i32 four = _mm_cvtsi128_si32(bytes);
      std::memcpy(p, &four, 4);
    } else {
      _mm_storel_epi64(reinterpret_cast<__m128i*>(p), bytes);
    }
  }
#ifdef __AVX2__
  else {
    const __m128i bytes = _mm_packus_epi16(low_half(sum).r, high_half(sum).r);
    if constexpr (Width == 16) {
      store(p, V128{bytes});
    } else {
      _mm_storel_epi64(reinterpret_cast<__m128i*>(p), bytes);
      _mm_storel_epi64(reinterpret_cast<__m128i*>(p + 4 * stride), _mm_unpackhi_epi64(bytes, bytes));
    }
  }
#endif
}

template <int Depth, class V, int Width>
inline void store_line(u16* p, int, W256 residual, V pred) {
  const W256 r = residual >> 6;
  const V sum = higher(lower(pred + pack32(low(r), high(r)), fill16<V>((1 << Depth) - 1)), fill16<V>(0));
  if constexpr (Width == 4) {
    _mm_storel_epi64(reinterpret_cast<__m128i*>(p), sum.r);
  } else {
    store(p, sum);
  }
}

// The rows of QuantTables that belong to one line of coefficients.
template <class V>
struct LineRows {
  V mul, offset[2], scale[2];  // scales stand beside the rounding term of the restoration
};

template <class V>
struct Quantiser {
  LineRows<V> line[8];
  V128 shift, up, down;
};

template <class V, int N>
inline Quantiser<V> make_quantiser(const QuantRows& r) {
  constexpr int kShift = N == 4 ? 4 : 6;
  Quantiser<V> q;
  const V128 rounding = {_mm_set1_epi16(static_cast<i16>((1 << (kShift - 1)) >> r.qp_div6))};
  for (int i = 0; i < N; ++i) {
    const V128 scale = load(r.scale + 8 * i);
    const u32* offset = r.offset + N * i;
    q.line[i] = {repeat<V>(load(r.mul + 8 * i)),
                 {repeat<V>(load(offset)), repeat<V>(load(offset + (N == 8 ? 4 : 0)))},
                 {repeat<V>(unpack_low16(scale, rounding)), repeat<V>(unpack_high16(scale, rounding))}};
  }
  q.shift = count(r.qp_div6 + (N == 4 ? 15 : 16));
  q.up = count(r.qp_div6 > kShift ? r.qp_div6 - kShift : 0);
  q.down = count(r.qp_div6 < kShift ? kShift - r.qp_div6 : 0);
  return q;
}

template <class V>
inline V magnitude16(V c) {
  return magnitude(c);
}
// No coefficient of deep samples passes 16 bits without its sign: 64 * 1023 is the highest.
inline V128 magnitude16(W256 c) {
  const W256 m = magnitude(c);
#ifdef __SSE4_1__
  return {_mm_packus_epi32(low(m).r, high(m).r)};
#else
  const auto wrap = [](V128 v) { return _mm_srai_epi32(_mm_slli_epi32(v.r, 16), 16); };
  return {_mm_packs_epi32(wrap(low(m)), wrap(high(m)))};
#endif
}

template <class V>
inline V signs(V c) {
  return c >> 15;
}
inline V128 signs(W256 c) { return pack32(low(c), high(c)) >> 15; }

// Magnitudes and multipliers are below 2^16 and their products leave room for the offset in 32 bits.
template <class V, class W>
inline V quantise_line(W c, const LineRows<V>& k, V128 shift) {
  const V m = magnitude16(c), sign = signs(c);
  const V low = mul_low(m, k.mul), high = mul_high(m, k.mul);
  const V a = shift_unsigned32(add32(unpack_low16(low, high), k.offset[0]), shift);
  const V b = shift_unsigned32(add32(unpack_high16(low, high), k.offset[1]), shift);
  return (pack32(a, b) ^ sign) - sign;
}

template <class V, class W>
inline W restore_line(V levels, const LineRows<V>& k, const Quantiser<V>& q) {
  const V one = fill16<V>(1);
  const auto restore = [&](V pairs, V scale) {
    return shift_right32(shift_left32(multiply_pairs(pairs, scale), q.up), q.down);
  };
  const V a = restore(unpack_low16(levels, one), k.scale[0]);
  const V b = restore(unpack_high16(levels, one), k.scale[1]);
  if constexpr (std::is_same_v<W, W256>) {
    return wide(a, b);
  } else {
    return pack32(a, b);  // what doesn't fit is found by its sum
  }
}

// The sum of each lane's magnitudes; 65535 also stands for all that is higher.
template <int N, class W>
inline W lane_sums(const W* lines) {
  W sum = magnitude(lines[0]);
  for (int i = 1; i < N; ++i) {
    if constexpr (std::is_same_v<W, W256>) {
      sum = sum + magnitude(lines[i]);
    } else {
      sum = add_saturated(sum, magnitude(lines[i]));
    }
  }
  return sum;
}

template <class V>
inline bool any_above(V sums, int limit) {
  return !is_zero(subtract_saturated(sums, fill16<V>(limit)));
}
inline bool any_above(W256 sums, int limit) {
  const V128 limits = {_mm_set1_epi32(limit)};
  const W256 over = wide(limits, limits) - sums;
  return _mm_movemask_ps(_mm_castsi128_ps((low(over) | high(over)).r)) != 0;
}

// The highest sum of eight lanes, or a little more.
template <class V>
inline i32 highest_total(V sums) {
  const V halves = shift_unsigned32(sums, count(1)) & fill16<V>(0x7FFF);
  const V quads = multiply_pairs(halves, fill16<V>(1));
  i32 lanes[V::kLanes / 2];
  store(lanes, add32(quads, unpack_high64(quads, quads)));
  i32 highest = lanes[0] + lanes[1];
  if constexpr (V::kLanes == 16) highest = highest > lanes[4] + lanes[5] ? highest : lanes[4] + lanes[5];
  return 2 * highest + 8;
}
inline i32 highest_total(W256 sums) {
  const V128 half = add32(low(sums), high(sums)), pair = add32(half, unpack_high64(half, half));
  return _mm_cvtsi128_si32(pair.r) + _mm_cvtsi128_si32(_mm_srli_epi64(pair.r, 32));
}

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
  for (int i = 0; i < N; ++i) store(lines[i], levels[i]);
  for (int b = 0; b < kLanes / N; ++b) {
    fit_levels<N>({&lines[0][N * b], kLanes, dc ? dc + b : nullptr, r.scale, r.qp_div6, field, Depth});
  }
  for (int i = 0; i < N; ++i) levels[i] = load_as<V>(lines[i]);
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
inline void store_scanned(i16* dst, V128 columns01, V128 columns23, int field) {
#ifdef __SSSE3__
  for (int half = 0; half < 2; ++half) {
    const auto& s = kScanShuffles.bytes[field != 0][half];
    const __m128i a = _mm_shuffle_epi8(columns01.r, load(s[0]).r);
    const __m128i b = _mm_shuffle_epi8(columns23.r, load(s[1]).r);
    store(dst + 8 * half, V128{_mm_or_si128(a, b)});
  }
#else
  i16 columns[16];
  store(columns, columns01);
  store(columns + 8, columns23);
  for (int i = 0; i < 16; ++i) {
    const int raster = Scan4x4[field != 0][i];
    dst[i] = columns[raster % 4 * 4 + raster / 4];
  }
#endif
}

template <int Blocks>
inline void store_levels(i16* dst, const V128* columns, int field) {
  const V128 &a = columns[0], &b = columns[1], &c = columns[2], &d = columns[3];
  store_scanned(dst, unpack_low64(a, b), unpack_low64(c, d), field);
  if constexpr (Blocks > 1) store_scanned(dst + 16, unpack_high64(a, b), unpack_high64(c, d), field);
}

#ifdef __AVX2__
template <int Blocks>
inline void store_levels(i16* dst, const V256* columns, int field) {
  V128 low[4], high[4];
  for (int i = 0; i < 4; ++i) {
    low[i] = low_half(columns[i]);
    high[i] = high_half(columns[i]);
  }
  store_levels<2>(dst, low, field);
  store_levels<2>(dst + 32, high, field);
}
using Widest = V256;
#else
using Widest = V128;
#endif

// The orders in which the levels of an 8x8 block are written: zig-zag and field scan, for CABAC and CAVLC.
constexpr const u8* kOrders8x8[4] = {Scan8x8[0], Scan8x8[1], CavlcScan8x8[0], CavlcScan8x8[1]};

#ifdef __SSSE3__
// Byte positions that bring levels of one row to their place among eight levels of the output.
struct RowShuffle {
  alignas(16) u8 bytes[16];
  bool used;
};

constexpr RowShuffle make_row_shuffle(int order, int out, int row) {
  RowShuffle s{};
  for (int i = 0; i < 8; ++i) {
    const int raster = kOrders8x8[order][8 * out + i];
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
    out = out | shuffle_bytes(rows[Row], load(kRowShuffle<Order, Out, Row>.bytes));
  }
}

template <int Order, class V, int... I>
inline void order_levels8x8(V* out, const V* rows, std::integer_sequence<int, I...>) {
  (take_from_row<Order, I / 8, I % 8>(out[I / 8], rows), ...);
}

template <int Order, class V>
void store_levels8x8(i16* dst, const V* rows) {
  V out[8];
  for (V& o : out) o = fill16<V>(0);
  order_levels8x8<Order>(out, rows, std::make_integer_sequence<int, 64>());
  for (int i = 0; i < 8; ++i) store_halves(dst + 8 * i, 64, out[i]);
}
#else
template <int Order>
void store_levels8x8(i16* dst, const V128* rows) {
  i16 levels[64];
  for (int y = 0; y < 8; ++y) store(levels + 8 * y, rows[y]);
  for (int i = 0; i < 64; ++i) dst[i] = levels[kOrders8x8[Order][i]];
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

template <class Pel, int Depth>
struct Vectors {
  static constexpr bool kDeep = sizeof(Pel) == 2;
  // The register that suits an area so many samples wide, and the coefficients that go with it.
  template <int Samples>
  using Lines = std::conditional_t<kDeep || Samples == 1, V128, Widest>;
  template <class V>
  using Coefs = std::conditional_t<kDeep, W256, V>;

  template <class V>
  static Coefs<V> to_coefs(V v) {
    if constexpr (kDeep) {
      return widen(v);
    } else {
      return v;
    }
  }

  template <int Across, int Down, DcKind Dc>
  static u32 blocks4x4(const TqArea<Pel>& a, const QuantParams& params, int rows, i32& dc_coded) {
    using V = Lines<Across>;
    using W = Coefs<V>;
    constexpr int kStride = 4 * Across, kBlocks = Across * Down;
    constexpr int kPerGroup = kBlocks == 1 ? 1 : V::kLanes / 4, kGroups = kBlocks / kPerGroup;
    constexpr int kWidth = kStride < V::kLanes ? kStride : V::kLanes;
    constexpr int kRows = 16 * kPerGroup / kWidth, kGroupsAcross = kStride / kWidth;
    const auto at = [](int g, int stride) {
      return g / kGroupsAcross * kRows * stride + g % kGroupsAcross * kWidth;
    };
    const QuantRows r = rows_of(params, rows);
    const Quantiser<V> q = make_quantiser<V, 4>(r);

    const auto forward = [&](int g, W* c) {
      V line[4];
      for (int y = 0; y < 4; ++y) {
        const int i = at(g, kStride) + y * kStride;
        line[y] = load_line<V, kWidth>(a.src + i) - load_line<V, kWidth>(a.pred + i);
      }
      forward4(line[0], line[1], line[2], line[3]);
      transpose4x4(line);
      for (int x = 0; x < 4; ++x) c[x] = to_coefs(line[x]);
      forward4(c[0], c[1], c[2], c[3]);
    };

    // Quantises, stores the levels and reconstructs. first: the DC coefficients that are coded apart.
    const auto finish = [&](int g, W* c, const W* first, const i32* dc) -> u32 {
      V level[4];
      for (int x = 0; x < 4; ++x) level[x] = quantise_line(c[x], q.line[x], q.shift);
      const auto coded = [&] { return coded_quads(level[0] | level[1] | level[2] | level[3]); };
      const auto restore = [&] {
        for (int x = 0; x < 4; ++x) c[x] = restore_line<V, W>(level[x], q.line[x], q);
        if (first) c[0] = c[0] + *first;
      };
      u32 bits = coded();
      const Pel* pred = a.pred + at(g, kStride);
      Pel* recon = a.recon + at(g, a.recon_stride);
      if (!bits && !dc_coded) {
        copy_area<Pel, kWidth, kRows>(pred, kStride, recon, a.recon_stride);
        return 0;
      }
      restore();
      if (may_overflow<4, Depth>(c)) [[unlikely]] {
        fit_group<4, Depth>(level, dc, r, params.field);
        restore();
        bits = coded();
      }
      if (bits) store_levels<kPerGroup>(a.levels + 16 * kPerGroup * g, level, params.field);

      c[0] = c[0] + in_dc_lanes<W, 4>(32);
      inverse4(c[0], c[1], c[2], c[3]);
      transpose4x4(c);
      inverse4(c[0], c[1], c[2], c[3]);
      for (int y = 0; y < 4; ++y) {
        store_line<Depth, V, kWidth>(recon + y * a.recon_stride, a.recon_stride, c[y],
                                     load_line<V, kWidth>(pred + y * kStride));
      }
      return kBlocks == 1 ? bits >> 1 : bits;
    };

    dc_coded = 0;
    u32 mask = 0;
    if constexpr (Dc == DcKind::None) {
      for (int g = 0; g < kGroups; ++g) {
        W c[4];
        forward(g, c);
        mask = mask << kPerGroup | finish(g, c, nullptr, nullptr);
      }
    } else {
      W c[kGroups][4];
      std::conditional_t<kDeep, i32, i16> first[4 * kBlocks];
      i32 dc[kBlocks];
      for (int g = 0; g < kGroups; ++g) {
        forward(g, c[g]);
        store(first + 4 * kPerGroup * g, c[g][0]);
        c[g][0] = c[g][0] - (c[g][0] & in_dc_lanes<W, 4>(-1));
      }
      for (int k = 0; k < kBlocks; ++k) dc[k] = first[4 * k];
      dc_coded = code_dc<Depth>(Dc, dc, a.dc_levels, params, rows) ? -1 : 0;
      std::memset(first, 0, sizeof first);
      for (int k = 0; k < kBlocks; ++k)
        first[4 * k] = static_cast<std::remove_reference_t<decltype(first[0])>>(dc[k]);
      for (int g = 0; g < kGroups; ++g) {
        const W dcs = load_as<W>(first + 4 * kPerGroup * g);
        mask = mask << kPerGroup | finish(g, c[g], &dcs, dc + kPerGroup * g);
      }
    }
    return mask;
  }

  template <int Across, int Down>
  static u32 blocks8x8(const TqArea<Pel>& a, const QuantParams& params, int rows) {
    using V = Lines<Across>;
    using W = Coefs<V>;
    constexpr int kStride = 8 * Across, kWidth = V::kLanes, kPerGroup = V::kLanes / 8;
    constexpr int kGroupsAcross = Across / kPerGroup;
    const int order = (params.cabac ? 0 : 2) + (params.field ? 1 : 0);
    const QuantRows r = rows_of(params, rows);
    const Quantiser<V> q = make_quantiser<V, 8>(r);

    u32 mask = 0;
    for (int g = 0; g < kGroupsAcross * Down; ++g) {
      const int x0 = g % kGroupsAcross * kWidth, y0 = g / kGroupsAcross * 8;
      const Pel *src = a.src + y0 * kStride + x0, *pred = a.pred + y0 * kStride + x0;
      Pel* recon = a.recon + y0 * a.recon_stride + x0;
      V line[8];
      W c[8];
      for (int y = 0; y < 8; ++y) {
        line[y] = load_line<V, kWidth>(src + y * kStride) - load_line<V, kWidth>(pred + y * kStride);
      }
      transpose8x8(line);
      forward8(line);
      transpose8x8(line);
      for (int y = 0; y < 8; ++y) c[y] = to_coefs(line[y]);
      forward8(c);

      V any = fill16<V>(0);
      for (int y = 0; y < 8; ++y) any = any | (line[y] = quantise_line(c[y], q.line[y], q.shift));
      u32 bits = coded_halves(any);
      if (!bits) {
        copy_area<Pel, kWidth, 8>(pred, kStride, recon, a.recon_stride);
        continue;
      }
      for (int y = 0; y < 8; ++y) c[y] = restore_line<V, W>(line[y], q.line[y], q);
      if (may_overflow<8, Depth>(c)) [[unlikely]] {
        fit_group<8, Depth>(line, nullptr, r, params.field);
        any = fill16<V>(0);
        for (int y = 0; y < 8; ++y) {
          any = any | line[y];
          c[y] = restore_line<V, W>(line[y], q.line[y], q);
        }
        bits = coded_halves(any);
      }
      mask |= bits << (kPerGroup * g);

      store_levels8x8(a.levels + 64 * kPerGroup * g, line, order);

      c[0] = c[0] + in_dc_lanes<W, 8>(32);
      transpose8x8(c);
      inverse8(c);
      transpose8x8(c);
      inverse8(c);
      for (int y = 0; y < 8; ++y) {
        store_line<Depth, V, kWidth>(recon + y * a.recon_stride, a.recon_stride, c[y],
                                     load_line<V, kWidth>(pred + y * kStride));
      }
    }
    return mask;
  }
};

}  // namespace
}  // namespace h264
