// What is known of one macroblock, from its analysis to the bitstream and the deblocking filter.
//
// Phases: the analysis writes a record while it codes the macroblock; at the end of its row the row walk
// fixes the quantiser in force (qp_y); from there on the slice writers and the deblocking filter read it at
// the same time, and nobody writes.
#pragma once

#include "runtime/types.h"

namespace h264 {

struct MbRecord;

struct Mv {
  i16 x = 0, y = 0;  // quarter samples
  friend bool operator==(const Mv&, const Mv&) = default;
};

// The motion of one 8x8 quarter from one list.
struct MotionEntry {
  Mv mv;
  i32 ref_idx = -1;  // -1: no prediction from this list
};

// One 4x4 block beside the current one: the macroblock that holds it and its place there.
struct NeighbourBlock {
  MbRecord* rec = nullptr;
  u8 available = 0;             // exists and lies in the same slice
  u8 block_x = 0, block_y = 0;  // 0..3
  u8 nb_intra = 0;              // available and coded as intra
};

// MbRecord::flags
enum MbFlag : u32 {
  kMbIntraNxN = 0x001,  // Intra 8x8 when kMbTransform8x8 is also set, else Intra 4x4
  kMbIntra16x16 = 0x002,
  kMbPcm = 0x004,
  kMbIntra = 0x007,     // any of the three above
  kMbInter = 0x008,     // 16x16, 16x8 or 8x16 partitions
  kMbInter8x8 = 0x010,  // P_8x8, B_8x8
  kMbSkip = 0x020,      // P_Skip, B_Skip
  kMbDirect = 0x040,    // B_Direct_16x16
  kMbField = 0x100,     // field macroblock; every macroblock of a field picture
  kMbTransform8x8 = 0x200,
  kMbKindMask = 0x27f,  // what a kept candidate replaces
  kMbAvailLeft = 0x1000,
  kMbAvailTop = 0x2000,
  kMbAvailTopRight = 0x4000,
  kMbAvailTopLeft = 0x8000,
};

// MbRecord::partition
enum MbPartition : u8 { kPart16x16, kPart16x8, kPart8x16, kPart8x8 };

// FineMotion::shape
enum SubShape : u8 { kSub8x8, kSub8x4, kSub4x8, kSub4x4 };

// Motion that quarters can't tell. The encoder has none; it comes with macroblocks that others have coded.
struct FineMotion {
  u8 shape[4] = {};  // SubShape of each quarter
  u8 direct = 0;     // bit q: quarter q of a B_8x8 macroblock is direct
  Mv mv[2][16];      // by list, 4x4 blocks in raster order; 0 where the list isn't used
  Mv mvd[2][16];     // likewise; 0 in direct blocks
};

// The quarter that holds a 4x4 block, both in raster order.
constexpr int quarter_of_block(int block) { return (block >> 3) * 2 + (block >> 1 & 1); }

struct MbRecord {
  // Written when the array is made.
  i32 mb_addr = 0;

  // Written by the analysis.
  u32 slice = 0;       // its number in the picture
  u32 flags = 0;       // MbFlag
  u8 cbp = 0;          // coded_block_pattern: luma quarters in bits 0..3, chroma (0, 16, 32) in bits 4 and 5
  u8 mb_type = 0;      // mb_type; in P and B slices counted with skip as 0 (see fill_mb_record)
  u8 partition = 0;    // MbPartition
  u8 chroma_pred = 0;  // intra_chroma_pred_mode
  u8 intra_modes[16][2] = {};  // 4x4 blocks in raster order: the mode, and the most probable one
  i32 list_set = 0;  // reference lists in use: 0 frame, 1 field (MBAFF: top field), 2 bottom field of MBAFF
  u32 luma_cbf = 0;  // bit 0 Intra 16x16 DC, bit 1 + i luma 4x4 block i in raster order
  u32 cb_cbf = 0, cr_cbf = 0;  // bit 0 DC, bit 1 + k AC block k of the plane

  // total_coeff of each 4x4 block, entry 4 x column + row; 16 in I_PCM macroblocks.
  u8 luma_total[16] = {};
  u8 cb_total[16] = {}, cr_total[16] = {};
  u8 luma_dc_total = 0, cb_dc_total = 0, cr_dc_total = 0;

  MotionEntry motion[8];  // quarters in raster order: 0..3 list 0, 4..7 list 1
  Mv mvd[8];              // difference from the predicted vector, likewise
  Mv mv16[2];             // the 16x16 search result of each list, a start for later searches
  i32 mv_cost = 0;        // cost of that search

  // Null unless a quarter is divided or direct. Then it replaces the vectors of `motion`, and `mvd`.
  const FineMotion* fine = nullptr;

  NeighbourBlock nb_a, nb_b;  // left and above, as clause 6.4.12 chooses them for block 0

  u8 qp = 0;  // quantiser that the analysis coded with

  // Written by the row walk.
  u8 qp_y = 0;  // quantiser in force (QP_Y of a decoder)

  // Of a 4x4 block in raster order.
  Mv block_mv(int list, int block) const {
    return fine ? fine->mv[list][block] : motion[4 * list + quarter_of_block(block)].mv;
  }
};

// The motion that a reconstructed picture keeps for co-located prediction.
struct MbMotionRecord {
  u32 flags = 0;  // a copy of MbRecord::flags
  MotionEntry motion[8];
};

}  // namespace h264
