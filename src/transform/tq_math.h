// The arithmetic that the pipelines of every tier share. Everything here is compiled once for each tier
// and must not be merged by the linker: hence the unnamed namespace.
#pragma once

#include <type_traits>

#include "transform/quant_tables.h"
#include "transform/tq_fit.h"

namespace h264 {
namespace {

// The steps of the transforms on any number type: a value, a vector of them, or one that keeps watch. The
// long ones must be inlined, or vectors travel through memory.

template <class T>
inline void forward4(T& a, T& b, T& c, T& d) {
  const T s0 = a + d, s1 = b + c, d0 = a - d, d1 = b - c;
  a = s0 + s1;
  b = d0 + d0 + d1;
  c = s0 - s1;
  d = d0 - d1 - d1;
}

template <class T>
inline void inverse4(T& a, T& b, T& c, T& d) {
  const T e0 = a + c, e1 = a - c, e2 = (b >> 1) - d, e3 = b + (d >> 1);
  a = e0 + e3;
  b = e1 + e2;
  c = e1 - e2;
  d = e0 - e3;
}

template <class T>
[[gnu::always_inline]] inline void forward8(T* x) {
  const T a0 = x[0] + x[7], a1 = x[1] + x[6], a2 = x[2] + x[5], a3 = x[3] + x[4];
  const T d0 = x[0] - x[7], d1 = x[1] - x[6], d2 = x[2] - x[5], d3 = x[3] - x[4];
  const T b0 = a0 + a3, b1 = a1 + a2, b2 = a0 - a3, b3 = a1 - a2;
  const T e4 = d1 + d2 + d0 + (d0 >> 1), e5 = d0 - d3 - d2 - (d2 >> 1);
  const T e6 = d0 + d3 - d1 - (d1 >> 1), e7 = d1 - d2 + d3 + (d3 >> 1);
  x[0] = b0 + b1;
  x[1] = e4 + (e7 >> 2);
  x[2] = b2 + (b3 >> 1);
  x[3] = e5 + (e6 >> 2);
  x[4] = b0 - b1;
  x[5] = e6 - (e5 >> 2);
  x[6] = (b2 >> 1) - b3;
  x[7] = (e4 >> 2) - e7;
}

template <class T>
[[gnu::always_inline]] inline void inverse8(T* y) {
  const T a0 = y[0] + y[4], a2 = y[0] - y[4], a4 = (y[2] >> 1) - y[6], a6 = y[2] + (y[6] >> 1);
  const T b0 = a0 + a6, b2 = a2 + a4, b4 = a2 - a4, b6 = a0 - a6;
  const T a1 = y[5] - y[3] - y[7] - (y[7] >> 1), a3 = y[1] + y[7] - y[3] - (y[3] >> 1);
  const T a5 = y[7] - y[1] + y[5] + (y[5] >> 1), a7 = y[3] + y[5] + y[1] + (y[1] >> 1);
  const T b1 = a1 + (a7 >> 2), b3 = a3 + (a5 >> 2), b5 = (a3 >> 2) - a5, b7 = a7 - (a1 >> 2);
  y[0] = b0 + b7;
  y[1] = b2 + b5;
  y[2] = b4 + b3;
  y[3] = b6 + b1;
  y[4] = b6 - b1;
  y[5] = b4 - b3;
  y[6] = b2 - b5;
  y[7] = b0 - b7;
}

template <class T>
inline void hadamard4(T& a, T& b, T& c, T& d) {
  const T s0 = a + b, s1 = c + d, d0 = a - b, d1 = c - d;
  a = s0 + s1;
  b = s0 - s1;
  c = d0 - d1;
  d = d0 + d1;
}

// Levels have 16 bits. Only deep samples with very small scaling weights could pass them. Product: u32
// where a magnitude times its multiplier can't pass 32 bits.
template <class Product>
inline i32 quantise(i32 c, u32 mul, u32 offset, int shift) {
  const i32 sign = c >> 31;
  const Product magnitude = (static_cast<Product>((c ^ sign) - sign) * mul + offset) >> shift;
  const i32 level = magnitude > 32767 ? 32767 : static_cast<i32>(magnitude);
  return (level ^ sign) - sign;
}

// What quantises and restores one kind of coefficient.
struct QuantRows {
  const u16* mul;
  const u16* scale;
  const u32* offset;
  int qp_div6;
};

inline QuantRows rows_of(const QuantParams& q, int kind) {
  return {q.quant_mul[kind], q.dequant[kind], q.round_offset[kind], q.qp_div6};
}

inline QuantRows chroma_dc_rows422(const QuantParams& q) {
  return {q.dc_quant_mul[q.kind], q.dc_dequant[q.kind], q.dc_round_offset[q.kind], q.dc_qp_div6};
}

// DC coefficients have twice the scale of the others: so have their offsets and the shift.
template <int Depth>
inline i32 quantise_dc(i32 c, const QuantRows& r) {
  return quantise<std::conditional_t<Depth == 8, u32, u64>>(c, r.mul[0], 2 * r.offset[0], r.qp_div6 + 16);
}

inline void hadamard4x4(i32 dc[16]) {
  for (int x = 0; x < 4; ++x) hadamard4(dc[x], dc[x + 4], dc[x + 8], dc[x + 12]);
  for (int y = 0; y < 16; y += 4) hadamard4(dc[y], dc[y + 1], dc[y + 2], dc[y + 3]);
}

// The DC coefficients of sixteen blocks in raster order: codes them and puts the decoder's in their place.
template <int Depth>
inline bool code_luma_dc(i32 dc[16], i16* levels, const QuantRows& r, int field) {
  for (int i = 0; i < 16; ++i) dc[i] >>= 1;
  hadamard4x4(dc);
  i32 any = 0;
  for (int i = 0; i < 16; ++i) any |= dc[i] = quantise_dc<Depth>(dc[i], r);
  for (int i = 0; i < 16; ++i) levels[i] = static_cast<i16>(dc[Scan4x4[field != 0][i]]);
  if (!any) return false;
  hadamard4x4(dc);
  const i32 scale = r.scale[0] << r.qp_div6;
  for (int i = 0; i < 16; ++i) dc[i] = (dc[i] * scale + 32) >> 6;
  return true;
}

// The same for the four blocks of a 4:2:0 plane.
template <int Depth>
inline bool code_chroma_dc420(i32 dc[4], i16* levels, const QuantRows& r) {
  const auto butterfly = [dc] {
    const i32 s0 = dc[0] + dc[1], d0 = dc[0] - dc[1], s1 = dc[2] + dc[3], d1 = dc[2] - dc[3];
    dc[0] = s0 + s1;
    dc[1] = d0 + d1;
    dc[2] = s0 - s1;
    dc[3] = d0 - d1;
  };
  butterfly();
  i32 any = 0;
  for (int i = 0; i < 4; ++i) {
    any |= dc[i] = quantise_dc<Depth>(dc[i], r);
    levels[i] = static_cast<i16>(dc[i]);
  }
  if (!any) return false;
  butterfly();
  const i32 scale = r.scale[0] << (r.qp_div6 + 1);
  for (int i = 0; i < 4; ++i) dc[i] = (dc[i] * scale) >> 6;
  return true;
}

// The same for the eight blocks of a 4:2:2 plane, two in a row; the levels column by column.
template <int Depth>
inline bool code_chroma_dc422(i32 dc[8], i16* levels, const QuantRows& r) {
  const auto transform = [dc] {
    for (int i = 0; i < 8; i += 2) {
      const i32 sum = dc[i] + dc[i + 1];
      dc[i + 1] = dc[i] - dc[i + 1];
      dc[i] = sum;
    }
    for (int j = 0; j < 2; ++j) hadamard4(dc[j], dc[2 + j], dc[4 + j], dc[6 + j]);
  };
  transform();
  i32 any = 0;
  for (int i = 0; i < 8; ++i) {
    any |= dc[i] = quantise_dc<Depth>(dc[i], r);
    levels[4 * (i % 2) + i / 2] = static_cast<i16>(dc[i]);
  }
  if (!any) return false;
  transform();
  const i32 scale = r.scale[0] << r.qp_div6;
  for (int i = 0; i < 8; ++i) dc[i] = (dc[i] * scale + 32) >> 6;
  return true;
}

// How the DC coefficients of an area are coded: with the others, or apart.
enum class DcKind { None, Luma, Chroma420, Chroma422 };

template <int Depth>
inline bool code_dc(DcKind kind, i32* dc, i16* levels, const QuantParams& q, int rows) {
  switch (kind) {
    case DcKind::Luma:
      return code_luma_dc<Depth>(dc, levels, rows_of(q, rows), q.field);
    case DcKind::Chroma420:
      return code_chroma_dc420<Depth>(dc, levels, rows_of(q, rows));
    case DcKind::Chroma422:
      return code_chroma_dc422<Depth>(dc, levels, chroma_dc_rows422(q));
    case DcKind::None:
      break;
  }
  return false;
}

// The 8x8 quarters that hold coded 4x4 blocks; block k of sixteen is bit 15 - k.
inline u32 quarters_of(u32 mask) {
  return (mask & 0xCC00 ? 1 : 0) | (mask & 0x3300 ? 2 : 0) | (mask & 0x00CC ? 4 : 0) |
         (mask & 0x0033 ? 8 : 0);
}

// The first 4x4 block of each coded quarter.
inline u32 quarter_marks(u32 quarters) {
  return (quarters & 1 ? 0x8000 : 0) | (quarters & 2 ? 0x2000 : 0) | (quarters & 4 ? 0x0080 : 0) |
         (quarters & 8 ? 0x0020 : 0);
}

}  // namespace
}  // namespace h264
