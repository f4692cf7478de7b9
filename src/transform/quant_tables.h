// The tables behind quantisation: multipliers, scales and rounding offsets of an encoder, and the
// constants of H.264 that several subsystems need (scans, default scaling lists, chroma QP).
#pragma once

#include "transform/tq.h"

namespace h264 {

// QPc for qPI 0..51: Table 8-15. Smaller values of qPI stand for themselves.
inline constexpr i32 ChromaQpTable[52] = {
    0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25,
    26, 27, 28, 29, 29, 30, 31, 32, 32, 33, 34, 34, 35, 35, 36, 36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39};

// Raster index (x + 4 * y, x + 8 * y) of each scan position. [0] zig-zag, [1] field scan.
inline constexpr u8 Scan4x4[2][16] = {{0, 1, 4, 8, 5, 2, 3, 6, 9, 12, 13, 10, 7, 11, 14, 15},
                                      {0, 4, 1, 8, 12, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15}};
inline constexpr u8 Scan8x8[2][64] = {
    {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48,
     41, 34, 27, 20, 13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23,
     30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63},
    {0,  8,  16, 1,  9,  24, 32, 17, 2, 25, 40, 48, 56, 33, 10, 3,  18, 41, 49, 57, 26, 11,
     4,  19, 34, 42, 50, 58, 27, 12, 5, 20, 35, 43, 51, 59, 28, 13, 6,  21, 36, 44, 52, 60,
     29, 14, 22, 37, 45, 53, 61, 30, 7, 15, 38, 46, 54, 62, 23, 31, 39, 47, 55, 63}};

// The raster index of level i of an 8x8 block. CAVLC codes the block as four lists of 16 levels, each with
// every fourth position of the scan.
static constexpr int level_place8x8(bool cabac, bool field, int i) {
  return Scan8x8[field][cabac ? i : i % 16 * 4 + i / 16];
}

// The DC levels of a chroma plane, two in a row (clause 8.5.11.1).
inline constexpr u8 ScanChromaDc420[4] = {0, 1, 2, 3};
inline constexpr u8 ScanChromaDc422[8] = {0, 2, 1, 4, 6, 3, 5, 7};

// H.264's default scaling lists in raster order. [0] intra, [1] inter.
inline constexpr u8 DefaultScaling4x4[2][16] = {
    {6, 13, 20, 28, 13, 20, 28, 32, 20, 28, 32, 37, 28, 32, 37, 42},
    {10, 14, 20, 24, 14, 20, 24, 27, 20, 24, 27, 30, 24, 27, 30, 34}};
inline constexpr u8 DefaultScaling8x8[2][64] = {
    {6,  10, 13, 16, 18, 23, 25, 27, 10, 11, 16, 18, 23, 25, 27, 29, 13, 16, 18, 23, 25, 27,
     29, 31, 16, 18, 23, 25, 27, 29, 31, 33, 18, 23, 25, 27, 29, 31, 33, 36, 23, 25, 27, 29,
     31, 33, 36, 38, 25, 27, 29, 31, 33, 36, 38, 40, 27, 29, 31, 33, 36, 38, 40, 42},
    {9,  13, 15, 17, 19, 21, 22, 24, 13, 13, 17, 19, 21, 22, 24, 25, 15, 17, 19, 21, 22, 24,
     25, 27, 17, 19, 21, 22, 24, 25, 27, 28, 19, 21, 22, 24, 25, 27, 28, 30, 21, 22, 24, 25,
     27, 28, 30, 32, 22, 24, 25, 27, 28, 30, 32, 33, 24, 25, 27, 28, 30, 32, 33, 35}};

// The scaling lists in force, absent and default ones resolved, in raster order. 16 is flat.
struct ScalingWeights {
  u8 w4x4[6][16];  // Y, Cb, Cr intra; Y, Cb, Cr inter
  u8 w8x8[2][64];  // luma intra, inter
};
ScalingWeights flat_scaling();
ScalingWeights scaling_weights(const i16 (&lists_4x4)[6][16], const i16 (&lists_8x8)[2][64]);

// normAdjust of clause 8.5.9, by raster index.
int norm_adjust4x4(int qp_mod6, int i);
int norm_adjust8x8(int qp_mod6, int i);

// QP'c of a plane with this chroma_qp_index_offset.
int chroma_qp_with_depth(int qp, int qp_offset, int depth);

enum RoundingSet { kRoundIntraInI, kRoundIntraInPB, kRoundInterInP, kRoundInterInB, kRoundingSets };

// Rows of 8x8 values are in raster order. Rows of 4x4 values are column by column, for the 4x4 transforms
// leave the coefficients so: the offset for column x, row y is entry 4 * x + y, and multipliers and scales
// hold each column twice (entries 8 * x + y and 8 * x + 4 + y), for two blocks in one vector.
struct alignas(64) QuantTables {
  u16 mul4x4[3][2][6][32];  // Y, Cb, Cr; intra, inter; QP' mod 6
  u16 scale4x4[3][2][6][32];
  u16 mul8x8[2][6][64];  // luma intra, inter; QP' mod 6. The first row also weights the input's analysis.
  u16 scale8x8[2][6][64];
  u32 round4x4[kRoundingSets][52][16];  // by QP; luma and chroma
  u32 round8x8[kRoundingSets][52][64];
};

// quant_optimization: the setting of that name, 0..2.
void fill_quant_tables(QuantTables& tables, const ScalingWeights& weights, int quant_optimization);

// The slice that the parameters are for.
struct QuantSlice {
  int depth;  // of the samples
  bool cabac;
  bool inter;  // a P or B slice
  bool b;
};

// Parameters at a QP of 0..51; the field word is left as it is: it belongs to the macroblock.
void set_luma_quant(QuantParams& p4x4, QuantParams& p8x8, const QuantTables& tables, const QuantSlice& slice,
                    int qp);
// plane: 0 Cb, 1 Cr. qp_offset: chroma_qp_index_offset of the plane.
void set_chroma_quant(QuantParams& p, const QuantTables& tables, const QuantSlice& slice, int plane, int qp,
                      int qp_offset);

}  // namespace h264
