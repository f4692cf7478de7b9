// Transform and quantisation of one candidate's residual: the records that the macroblock analysis and
// the pipelines share, and the table of the pipelines.
#pragma once

#include "runtime/types.h"

namespace h264 {

// The luma of one candidate. A pipeline reads the source and the prediction, and writes the levels, the
// flags and the reconstruction. 4x4 blocks are numbered in raster order.
template <class Pel>
struct TqLumaBlock {
  const Pel* src;   // packed: stride 16 for a macroblock, 8 or 4 for a single block
  const Pel* pred;  // packed in the same way
  Pel* recon;       // stride 16, for single blocks too
  i16* dc_levels;   // 16, in scan order: Intra 16x16 only
  i16* levels;      // 16 for each 4x4 block, 64 for each 8x8 block; of blocks that are not coded: undefined

  // The analysis stores what the pipeline returned: a bit for each coded 8x8 quarter; 15 or 0 for
  // Intra 16x16; -1: not coded.
  i32 cbp;
  i32 dc_coded;           // -1 when a level of dc_levels is not 0, else 0
  u32 coded_mask;         // 4x4 block k is bit 15 - k; an 8x8 block with CABAC marks its first 4x4 block
  u8 intra_modes[16][2];  // mode and most probable mode of each 4x4 block: written by the analysis only
};

// The chroma of one candidate, Cb and Cr. Strides are 8; 16 for 4:4:4.
template <class Pel>
struct TqChromaBlock {
  const Pel* src[2];
  const Pel* pred[2];
  Pel* recon[2];
  i16* dc_levels[2];  // 4 for 4:2:0; 8 for 4:2:2, column by column; 16 for 4:4:4, in scan order
  i16* ac_levels[2];  // 16 for each 4x4 block, the first of them not a level

  i32 chroma_cbp;   // stored by the analysis: chroma part of coded_block_pattern times 16; -1: not coded
  i32 dc_coded[2];  // -1 when a DC level is not 0, else 0
  u32 ac_mask[2];   // 4x4 block k of n is bit n - 1 - k
};

// What quantises one kind of block at the current QP. The rows belong to QuantTables; [0] is for intra
// and [1] for inter macroblocks. Luma pipelines know their kind, chroma pipelines take it from here.
struct QuantParams {
  i32 qp_div6;  // of QP', the QP with the offset of the bit depth
  i32 cabac;    // else 8x8 levels are written as the four lists of CAVLC
  i32 kind;     // the rows for chroma: 1 in P and B slices
  i32 field;    // field scan, else zig-zag
  const u16* quant_mul[2];
  const u16* dequant[2];
  const u32* round_offset[2];
  // The DC levels of a 4:2:2 chroma plane are quantised at QP' + 3.
  i32 dc_qp_div6;
  const u16* dc_quant_mul[2];
  const u16* dc_dequant[2];
  const u32* dc_round_offset[2];
};

// One pipeline for each kind of block. Results: single blocks 1 when a level is not 0, else 0;
// intra16x16 15 when an AC level is not 0, else 0; inter a bit for each coded 8x8 quarter; chroma
// (an AC level is not 0) * 2 + (a DC level is not 0).
template <class Pel>
struct KernelTableTq {
  using Luma = u32(TqLumaBlock<Pel>&, const QuantParams&);
  using Chroma = u32(TqChromaBlock<Pel>&, const QuantParams&, int plane);

  Luma* intra4x4;        // with the 4x4 parameters
  Luma* intra8x8;        // with the 8x8 parameters
  Luma* intra16x16;      // 4x4
  Luma* inter16x16_4x4;  // 4x4
  Luma* inter16x16_8x8;  // 8x8
  Chroma* chroma420;     // with the plane's own parameters
  Chroma* chroma422;
  Chroma* chroma444;
};

// depth: 8 for u8 samples, 9 or 10 for u16 samples. The table lives as long as the program.
template <class Pel>
const KernelTableTq<Pel>& kernel_table_tq(SimdTier tier, int depth);

}  // namespace h264
