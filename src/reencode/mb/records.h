// What the driver of the re-encoding hands to its macroblock layer (mb_layer.h): the input's macroblocks, the
// samples of pictures, and the values of a picture and of a slice. The layer changes none of it but the
// samples of the current picture and the steering.
#pragma once

#include "reencode/refs/ref_lists.h"
#include "transform/quant_tables.h"

namespace h264 {

// ReencodeMbRecord::mb_kind. Up to kKindB8x8 it is mb_type of a B slice (Table 7-14).
enum MbKind : u8 {
  kKindBDirect = 0,  // B_Skip when it has no levels
  kKindB16x16 = 1,   // three, by the lists in use
  kKindB16x8 = 4,    // up to 21: even ones are 16x8, odd ones 8x16
  kKindB8x8 = 22,
  kKindPSkip = 24,
  kKindP16x16 = 25,
  kKindP16x8 = 26,
  kKindP8x16 = 27,
  kKindP8x8 = 28,
  kKindIntra4x4 = 32,
  kKindIntra8x8 = 33,
  kKindIntra16x16 = 34,
  kKindPcm = 35,
};

// ReencodeMbRecord::sub_part
enum SubPart : u8 { kSubPartDirect = 0, kSubPart8x8 = 4, kSubPart8x4, kSubPart4x8, kSubPart4x4 };

// Quantised levels in raster order within each block. Luma blocks follow luma4x4BlkIdx (an 8x8 block takes
// the place of its four), chroma blocks raster order. In chroma and Intra 16x16, entry 0 of a block is its DC
// after the inverse Hadamard transform, not yet scaled.
//
// I_PCM has its samples here instead, row by row without gaps.
struct alignas(32) MbLevels {
  i16 coef_luma[256];
  i16 coef_chroma[2][128];  // Cb, Cr

  i16* plane(int p) { return p ? coef_chroma[p - 1] : coef_luma; }
  const i16* plane(int p) const { return p ? coef_chroma[p - 1] : coef_luma; }
};

// One macroblock of the input, as the import leaves it. Its place follows from its address.
struct ReencodeMbRecord : MbLevels {
  // Bit r: the 4x4 block with this raster index has levels; an 8x8 block sets the bit of its first one. All
  // levels of the other blocks must be 0. Without meaning in I_PCM.
  u32 coded_luma, coded_chroma[2];

  u8 mb_kind;  // MbKind
  u8 qp;
  u8 field_flag;  // mb_field_decoding_flag in MBAFF frames, sent or inferred
  u8 transform_8x8;
  u8 chroma_pred_mode;
  u8 intra_modes[16];  // raster order; an 8x8 block's mode in its four cells, that of Intra 16x16 in the
                       // first
  u8 sub_part[4];      // SubPart of each quarter of P_8x8 and B_8x8

  // By list. Skipped and direct blocks carry what was derived for them.
  struct Motion {
    i8 ref_idx[4];  // of each quarter; -1: the list isn't used
    Mv mv[16];      // of each 4x4 block in raster order
  } motion_data[2];
};

// One component of a frame, held twice. Samples are bytes at 8 bits, else words.
struct ReencodePlane {
  void* dec = nullptr;  // sample (0, 0) of what a decoder of the input shows
  void* rec = nullptr;  // and of what a decoder of the output shows
  i32 stride = 0;       // samples
  i32 max_x = 0, max_y = 0;
  i32 border = 0;  // columns on each side that repeat the edge in a reference; only speed depends on them
};

// Always the whole frame: the layer finds the fields in it.
struct ReencodePictureView {
  ReencodePlane plane[3];
};

// A frame or a field.
struct ReencodePictureContext {
  const SpsValues* sps = nullptr;  // both as the output has them
  const PpsRecord* pps = nullptr;
  ScalingWeights scaling;                        // the lists in force
  const ReencodeMbRecord* mb_records = nullptr;  // by macroblock address
  const ReencodePictureView* view = nullptr;
  // By the numbers that the lists know them by; the fallback stands in for kNoPicture.
  const ReencodePictureView* stored[kMaxReferenceFrames + 1] = {};
  const ReencodePictureView* fallback = nullptr;
  PictureStructure structure = kFrame;
  bool reference = false;   // only such a picture is whole in its planes afterwards
  bool cabac_input = true;  // levels that came in CAVLC need no check whether CAVLC can write them
  OrderCounts counts;
};

// QpSteering::qp_mode
enum QpMode : i32 { kQpSteered, kQpKept };

// How far the quantisers of a slice are raised. Sizes are bits.
struct QpSteering {
  // Set by the driver.
  i32 qp_mode = kQpKept;
  i64 bit_budget = 0;  // of the picture
  i64 bit_start = 0;   // the writer's position less this is what the picture has taken so far
  i32 mb_total = 0;    // of the picture
  i32 mb_done = 0;     // in its earlier slices; counted on while steering
  i32 qp_delta_base = 0, qp_delta_max = 0;
  i32 error_threshold = 128;

  // Results.
  i32 qp_delta_cur = 0;  // the last increase: the base of the next slice
  i32 qp_delta_sum = 0;
};

struct ReencodeSliceContext {
  const ReencodeSliceHeader* header = nullptr;  // with the parameter sets of the picture
  i32 end_mb = 0;                               // the address behind its last macroblock
  ReencodeRefLists ref_lists;
  QpSteering steering;
};

}  // namespace h264
