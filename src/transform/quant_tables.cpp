/*
 * Builds the quantiser's tables once for a set of scaling weights, then picks rows from them for a
 * slice and QP. fill_quant_tables() combines the constants for each class of position with the
 * weights, and adds rounding offsets that depend on QP and position but not on the weights.
 * set_luma_quant() and set_chroma_quant() only look up, so the tables must be filled before them.
 * Throughout, QP mod 6 selects a row and QP / 6 is left to a shift, since the scale doubles every
 * 6 steps.
 */
#include "transform/quant_tables.h"

#include <algorithm>
#include <cstring>

namespace h264 {
namespace {

// Multipliers and scales of the 4x4 transform by QP mod 6, for positions with both coordinates even,
// both odd, and mixed.
constexpr u16 kMul4x4[6][3] = {{13107, 5243, 8066}, {11916, 4660, 7490}, {10082, 4194, 6554},
                               {9362, 3647, 5825},  {8192, 3355, 5243},  {7282, 2893, 4559}};
constexpr u16 kScale4x4[6][3] = {{10, 16, 13}, {11, 18, 14}, {13, 20, 16},
                                 {14, 23, 18}, {16, 25, 20}, {18, 29, 23}};

int class4x4(int x, int y) { return x % 2 != y % 2 ? 2 : x % 2; }

// normAdjust8x8 (8.5.9) by QP mod 6 and class of position, and the multipliers for QP mod 6 = 0.
constexpr u16 kScale8x8[6][6] = {{20, 18, 32, 19, 25, 24}, {22, 19, 35, 21, 28, 26},
                                 {26, 23, 42, 24, 33, 31}, {28, 25, 45, 26, 35, 33},
                                 {32, 28, 51, 30, 40, 38}, {36, 32, 58, 34, 46, 43}};
constexpr u16 kMul8x8[6] = {13107, 11428, 20972, 12222, 16777, 15481};

// Classes: 0 both coordinates multiples of 4, 1 both odd, 2 both even but not multiples of 4, 3
// one odd and the other a multiple of 4, 4 both even with just one a multiple of 4, 5 the
// remaining mix. The order must match the columns of kScale8x8 and kMul8x8.
int class8x8(int x, int y) {
  if (x % 2 && y % 2) return 1;
  if (x % 2 || y % 2) return (x % 2 ? y : x) % 4 ? 5 : 3;
  return x % 4 == y % 4 ? (x % 4 ? 2 : 0) : 4;
}

// Multiplier times scale stays the same for every QP mod 6, so the other rows follow from the
// first, rounded to nearest: class 0 at 1 gives 13107 * 20 / 22 = 11915.
int mul8x8(int qp_mod6, int cls) {
  const int v = kScale8x8[qp_mod6][cls];
  return (kMul8x8[cls] * kScale8x8[0][cls] + v / 2) / v;
}

// Weights below 4 (4x4) or 6 (8x8) would take a multiplier past 16 bits. This is the highest one whose
// product with any coefficient, its rounding offset added, stays within 32 bits. A list never holds a 0.
constexpr int kHighestMul = 65500;

// Weight 16 leaves the multiplier as it is, and weight 32 halves it. Weight 3 would make 69904 of
// 13107 and is held at 65500.
u16 weighted_mul(int mul, int weight) {
  return static_cast<u16>(std::min(mul * 16 / std::max(weight, 1), kHighestMul));
}

void put_twice(u16 row[32], int x, int y, int value) {
  row[8 * x + y] = row[8 * x + 4 + y] = static_cast<u16>(value);
}

void fill_rows4x4(u16 mul[32], u16 scale[32], int qp_mod6, const u8 weights[16]) {
  for (int x = 0; x < 4; ++x) {
    for (int y = 0; y < 4; ++y) {
      // The weights are in raster order while the rows go column by column, so the block is
      // transposed here.
      const int w = weights[x + 4 * y], cls = class4x4(x, y);
      put_twice(mul, x, y, weighted_mul(kMul4x4[qp_mod6][cls], w));
      put_twice(scale, x, y, kScale4x4[qp_mod6][cls] * w);
    }
  }
}

void fill_rows8x8(u16 mul[64], u16 scale[64], int qp_mod6, const u8 weights[64]) {
  for (int i = 0; i < 64; ++i) {
    const int cls = class8x8(i % 8, i / 8);
    mul[i] = weighted_mul(mul8x8(qp_mod6, cls), weights[i]);
    scale[i] = static_cast<u16>(kScale8x8[qp_mod6][cls] * weights[i]);
  }
}

// Offsets for one position. q: binary logarithm of the quantisation scale, less 10; 341 << q is a third of
// a step.
struct Offsets {
  u32 set[kRoundingSets];
};

// The offsets come in the order of RoundingSet. Without by_position, the inter offset is a sixth
// of a step and no cap takes effect. With it, the offset shrinks away from the DC, so that high
// frequencies fall to 0 sooner: for a 4x4 block at QP 26 it is 232789 at diagonal 0 and 64964 at
// diagonal 6. The caps then hold the first to a quarter of a step (131072) for P and an eighth
// (65536) for B.
Offsets rounding_offsets(int qp, int q, int diagonal, int gain, bool by_position) {
  const int intra = 341 << q;
  int inter = intra / 2, cap_p = 1, cap_b = 2;
  if (by_position) {
    inter = inter * (qp + gain) / (2 * diagonal * qp / 5 + 24);
    cap_p = qp / 24 + 1;
    cap_b = qp / 24 + 2;
  }
  const auto capped = [&](int bits) { return static_cast<u32>(std::min(inter, 1 << bits)); };
  return {{static_cast<u32>(intra), capped(q + 8), capped(q + 10 - cap_p), capped(q + 10 - cap_b)}};
}

void fill_rounding(QuantTables& t, bool by_position) {
  for (int qp = 0; qp < 52; ++qp) {
    for (int i = 0; i < 16; ++i) {
      const Offsets o = rounding_offsets(qp, qp / 6 + 5, i / 4 + i % 4, 38, by_position);
      for (int s = 0; s < kRoundingSets; ++s) t.round4x4[s][qp][i] = o.set[s];
    }
    for (int i = 0; i < 64; ++i) {
      // The 8x8 quantiser shifts by one bit more than the 4x4 one, hence 6 in place of 5.
      const Offsets o = rounding_offsets(qp, qp / 6 + 6, i / 8 + i % 8, 100, by_position);
      for (int s = 0; s < kRoundingSets; ++s) t.round8x8[s][qp][i] = o.set[s];
    }
  }
}

}  // namespace

ScalingWeights scaling_weights(const i16 (&lists_4x4)[6][16], const i16 (&lists_8x8)[2][64]) {
  ScalingWeights w;
  // The copy narrows to 8 bits, so list entries must lie within 0..255.
  for (int i = 0; i < 6; ++i) std::copy_n(lists_4x4[i], 16, w.w4x4[i]);
  for (int i = 0; i < 2; ++i) std::copy_n(lists_8x8[i], 64, w.w8x8[i]);
  return w;
}

ScalingWeights flat_scaling() {
  ScalingWeights w;
  std::memset(&w, 16, sizeof w);
  return w;
}

int norm_adjust4x4(int qp_mod6, int i) { return kScale4x4[qp_mod6][class4x4(i % 4, i / 4)]; }
int norm_adjust8x8(int qp_mod6, int i) { return kScale8x8[qp_mod6][class8x8(i % 8, i / 8)]; }

int chroma_qp_with_depth(int qp, int qp_offset, int depth) {
  const int depth_offset = 6 * (depth - 8);
  const int qpi = std::clamp(qp + qp_offset, -depth_offset, 51);
  // The added depth offset keeps the result at 0 or above. At depth 10, QP 40 without offset gives
  // 36 + 12 = 48, and a qPI of -3 gives 9.
  return (qpi < 0 ? qpi : ChromaQpTable[qpi]) + depth_offset;
}

void fill_quant_tables(QuantTables& t, const ScalingWeights& weights, int quant_optimization) {
  for (int m = 0; m < 6; ++m) {
    for (int kind = 0; kind < 2; ++kind) {
      for (int plane = 0; plane < 3; ++plane) {
        // The lists run through the planes of intra first: Cr of inter is 3 + 2 = 5.
        fill_rows4x4(t.mul4x4[plane][kind][m], t.scale4x4[plane][kind][m], m, weights.w4x4[3 * kind + plane]);
      }
      fill_rows8x8(t.mul8x8[kind][m], t.scale8x8[kind][m], m, weights.w8x8[kind]);
    }
  }
  fill_rounding(t, quant_optimization == 2);
}

void set_luma_quant(QuantParams& p4x4, QuantParams& p8x8, const QuantTables& t, const QuantSlice& slice,
                    int qp) {
  const int qp_depth = qp + 6 * (slice.depth - 8), m = qp_depth % 6;
  const int intra = slice.inter ? kRoundIntraInPB : kRoundIntraInI;
  const int inter = slice.b ? kRoundInterInB : kRoundInterInP;
  for (QuantParams* p : {&p4x4, &p8x8}) {
    p->qp_div6 = qp_depth / 6;
    p->cabac = slice.cabac;
    p->kind = slice.inter;
  }
  for (int kind = 0; kind < 2; ++kind) {
    // kind is that of the macroblock, not of the slice: P and B slices use both entries, as they
    // may hold intra macroblocks.
    const int set = kind ? inter : intra;
    p4x4.quant_mul[kind] = t.mul4x4[0][kind][m];
    p4x4.dequant[kind] = t.scale4x4[0][kind][m];
    p4x4.round_offset[kind] = t.round4x4[set][qp];
    p8x8.quant_mul[kind] = t.mul8x8[kind][m];
    p8x8.dequant[kind] = t.scale8x8[kind][m];
    p8x8.round_offset[kind] = t.round8x8[set][qp];
  }
}

void set_chroma_quant(QuantParams& p, const QuantTables& t, const QuantSlice& slice, int plane, int qp,
                      int qp_offset) {
  const int qpc = chroma_qp_with_depth(qp, qp_offset, slice.depth);
  // The DC levels of 4:2:2 chroma are quantised at a QP 3 higher, which can change both row and
  // shift: 28 has row 4 and shift 4, its DC at 31 row 1 and shift 5.
  const int m = qpc % 6, dc = qpc + 3;
  p.qp_div6 = qpc / 6;
  p.dc_qp_div6 = dc / 6;
  p.cabac = slice.cabac;
  p.kind = slice.inter;
  for (int kind = 0; kind < 2; ++kind) {
    const int set =
        kind ? (slice.b ? kRoundInterInB : kRoundInterInP) : (slice.inter ? kRoundIntraInPB : kRoundIntraInI);
    p.quant_mul[kind] = t.mul4x4[1 + plane][kind][m];
    p.dequant[kind] = t.scale4x4[1 + plane][kind][m];
    // The index stays within the 52 rows up to depth 10, where qpc is at most 39 + 12 = 51.
    p.round_offset[kind] = p.dc_round_offset[kind] = t.round4x4[set][qpc];
    p.dc_quant_mul[kind] = t.mul4x4[1 + plane][kind][dc % 6];
    p.dc_dequant[kind] = t.scale4x4[1 + plane][kind][dc % 6];
  }
}

}  // namespace h264
