// The arithmetic that the pipelines of every tier share. Everything here is compiled once for each tier
// and must not be merged by the linker: hence the unnamed namespace.
#pragma once

#include <type_traits>

#include "simd/butterflies.h"
#include "transform/dc_transforms.h"
#include "transform/quant_tables.h"
#include "transform/tq_fit.h"

namespace h264 {
namespace {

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

template <int Depth, int N>
inline bool dc_fits(const i32* dc) {
  constexpr i32 kHighest = (1 << (7 + Depth)) - 33;  // the last rounding adds 32
  i32 spare = 0;
  for (int i = 0; i < N; ++i) spare |= (kHighest - dc[i]) | (kHighest + dc[i]);
  return spare >= 0;
}

// Writes the N levels that stand in dc and puts a decoder's coefficients in their place. order: where each
// level of the list stands; restore: what a decoder does. Coarse scaling lists can drive coefficients past
// 8 + depth bits, which H.264 forbids (8.5.10, 8.5.11): then the last levels are left out until all fit.
template <int Depth, int N, class Restore>
inline bool finish_dc(i32* dc, i16* levels, const u8* order, Restore restore) {
  i32 any = 0;
  for (int i = 0; i < N; ++i) any |= dc[i];
  for (int i = 0; i < N; ++i) levels[i] = static_cast<i16>(dc[order[i]]);
  for (int last = N; any;) {
    restore();
    if (dc_fits<Depth, N>(dc)) [[likely]]
      return true;
    do --last;
    while (levels[last] == 0);
    levels[last] = 0;
    any = 0;
    for (int i = 0; i < N; ++i) any |= dc[order[i]] = levels[i];
  }
  return false;
}

// The DC coefficients of sixteen blocks in raster order: codes them and puts the decoder's in their place.
template <int Depth>
inline bool code_luma_dc(i32 dc[16], i16* levels, const QuantRows& r, int field) {
  for (int i = 0; i < 16; ++i) dc[i] >>= 1;
  hadamard4x4(dc);
  for (int i = 0; i < 16; ++i) dc[i] = quantise_dc<Depth>(dc[i], r);
  return finish_dc<Depth, 16>(dc, levels, Scan4x4[field != 0], [&] {
    hadamard4x4(dc);
    const i32 scale = r.scale[0] << r.qp_div6;
    for (int i = 0; i < 16; ++i) dc[i] = scaled_dc(dc[i], scale);
  });
}

// The same for the four blocks of a 4:2:0 plane.
template <int Depth>
inline bool code_chroma_dc420(i32 dc[4], i16* levels, const QuantRows& r) {
  static constexpr u8 kOrder[4] = {0, 1, 2, 3};
  hadamard2x2(dc);
  for (int i = 0; i < 4; ++i) dc[i] = quantise_dc<Depth>(dc[i], r);
  return finish_dc<Depth, 4>(dc, levels, kOrder, [&] {
    hadamard2x2(dc);
    const i32 scale = r.scale[0] << r.qp_div6;
    for (int i = 0; i < 4; ++i) dc[i] = scaled_dc420(dc[i], scale);
  });
}

// The same for the eight blocks of a 4:2:2 plane, two in a row; the levels column by column.
template <int Depth>
inline bool code_chroma_dc422(i32 dc[8], i16* levels, const QuantRows& r) {
  static constexpr u8 kOrder[8] = {0, 2, 4, 6, 1, 3, 5, 7};
  hadamard2x4(dc);
  for (int i = 0; i < 8; ++i) dc[i] = quantise_dc<Depth>(dc[i], r);
  return finish_dc<Depth, 8>(dc, levels, kOrder, [&] {
    hadamard2x4(dc);
    const i32 scale = r.scale[0] << r.qp_div6;
    for (int i = 0; i < 8; ++i) dc[i] = scaled_dc(dc[i], scale);
  });
}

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
