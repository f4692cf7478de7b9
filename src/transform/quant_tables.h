// The tables behind quantisation: multipliers, scales and rounding offsets of an encoder, and the
// constants of H.264 that several subsystems need (scans, default scaling lists, chroma QP).
#pragma once

#include "transform/tq.h"

namespace h264 {

// QPc for qPI 0..51: Table 8-15. Smaller values of qPI stand for themselves.
extern const i32 ChromaQpTable[52];

// Raster index (x + 4 * y, x + 8 * y) of each scan position. [0] zig-zag, [1] field scan.
extern const u8 Scan4x4[2][16];
extern const u8 Scan8x8[2][64];
// The same for an 8x8 block that CAVLC codes as four lists of 16: entry 16 * j + t is position 4 * t + j.
extern const u8 CavlcScan8x8[2][64];

// Weights in raster order. [0] intra, [1] inter.
extern const u8 DefaultScaling4x4[2][16];
extern const u8 DefaultScaling8x8[2][64];

// The scaling lists in force, absent and default ones resolved, in raster order. 16 is flat.
struct ScalingWeights {
  u8 w4x4[6][16];  // Y, Cb, Cr intra; Y, Cb, Cr inter
  u8 w8x8[2][64];  // luma intra, inter
};
ScalingWeights flat_scaling();

enum RoundingSet { kRoundIntraInI, kRoundIntraInPB, kRoundInterInP, kRoundInterInB, kRoundingSets };

// Rows of multipliers, scales and offsets are column by column: the transforms leave the coefficients
// so. The value for column x, row y is entry 8 * x + y in an 8x8 row. Rows of 4x4 multipliers and scales
// hold each column twice (entries 8 * x + y and 8 * x + 4 + y), for two blocks in one vector; rows of 4x4
// offsets once (entry 4 * x + y).
struct alignas(64) QuantTables {
  u16 mul4x4[3][2][6][32];  // Y, Cb, Cr; intra, inter; QP' mod 6
  u16 scale4x4[3][2][6][32];
  u16 mul8x8[2][6][64];  // luma intra, inter; QP' mod 6
  u16 scale8x8[2][6][64];
  u32 round4x4[kRoundingSets][52][16];  // by QP; luma and chroma
  u32 round8x8[kRoundingSets][52][64];
  u16 half_mul4x4[6][32];    // the alternative chroma multipliers: half of the flat ones
  u16 analysis_weights[64];  // 8x8 luma intra multipliers at QP 0, in raster order
};

// quant_optimization: the setting of that name, 0..2.
void fill_quant_tables(QuantTables& tables, const ScalingWeights& weights, int quant_optimization);

// The slice that the parameters are for.
struct QuantSlice {
  int depth;  // of the samples
  bool cabac;
  bool inter;  // a P or B slice
  bool b;
  bool half_chroma;  // take the alternative chroma multipliers
};

// Parameters at a QP of 0..51; the field word is left as it is: it belongs to the macroblock.
void set_luma_quant(QuantParams& p4x4, QuantParams& p8x8, const QuantTables& tables, const QuantSlice& slice,
                    int qp);
// plane: 0 Cb, 1 Cr. qp_offset: chroma_qp_index_offset of the plane.
void set_chroma_quant(QuantParams& p, const QuantTables& tables, const QuantSlice& slice, int plane, int qp,
                      int qp_offset);

}  // namespace h264
