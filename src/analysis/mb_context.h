// The working state in which one macroblock at a time is analysed, decided and reconstructed. A context
// serves one macroblock row at a time; rows of a slice run in parallel, each with its own.
//
// A macroblock's way: set_mb_qp, begin_mb, decide_mb_mode, finish_mb, fill_mb_record, collect_mb_residual.
#pragma once

#include "analysis/mb_neighbours.h"
#include "analysis/motion_state.h"
#include "kernels/intra_pred.h"
#include "kernels/kernel_table.h"
#include "records/mb_record.h"
#include "records/picture.h"
#include "records/slice.h"
#include "runtime/host.h"
#include "settings/coding_context.h"
#include "transform/tq.h"

namespace h264 {

// Sample positions in MbEncoderContext::pred_buf. Luma blocks are 16x16 with stride 16.
enum PredOffset {
  kPredSkip = 0,     // skip and direct; also the assembled prediction of a partitioned candidate
  kPredList0 = 256,  // weighted
  kPredList1 = 512,
  kPredBi = 768,
  kPredChroma = 1024,  // four chroma blocks of one macroblock: first list Cb, Cr, second list Cb, Cr
  kPredPlain0 = 2048,  // without weighting
  kPredPlain1 = 2304,
  kPredSize = 2560,
};

// A candidate's motion. A 16x8 candidate has its second partition in quarter 2, an 8x16 one in quarter 1.
struct MotionCandidateRecord {
  MotionEntry motion[8];     // list 0, then list 1, quarters in raster order
  MotionEntry predictor[8];  // the vectors that they are coded against
  int partition = kPart16x16;
};

template <class Pel>
struct LumaCodingRecord : TqLumaBlock<Pel> {
  alignas(64) Pel recon_buf[256];
  alignas(64) i16 dc_buf[16];
  alignas(64) i16 level_buf[256];
};

template <class Pel>
struct ChromaCodingRecord : TqChromaBlock<Pel> {
  alignas(64) Pel recon_buf[2][256];
  alignas(64) i16 dc_buf[2][16];
  alignas(64) i16 level_buf[2][256];
};

// Intra sizes and modes that may be tried. Mode m of a size is bit 1 + m above the size's own bit.
enum IntraTypeBit : u32 {
  kAllow16x16 = 1u << 0,
  kAllow8x8 = 1u << 5,
  kAllow4x4 = 1u << 15,
  kAllowIntra = kAllow16x16 | kAllow8x8 | kAllow4x4,
};

// What does not depend on the sample width.
struct MbContext : MbNeighbourhood {
  // The instance's, fixed.
  const CodingContext* coding = nullptr;
  const SpsValues* sps = nullptr;
  const PlaneGeometry *geom_mb = nullptr, *geom_luma = nullptr, *geom_chroma = nullptr;
  int chroma_format = 1;     // chroma_format_idc: 0, 1 or 2
  int chroma_height = 8;     // rows of a macroblock
  bool among_cores = false;  // other cores code the rows around; the processor has a prefetch for writing

  // Of the slice (setup_mb_encoder_for_slice).
  const SliceEncoder* slice = nullptr;
  const EncFrameContext* frame = nullptr;
  const EncSettings* settings = nullptr;  // the picture's
  const PpsRecord* pps = nullptr;
  MbMotionRecord* motion_records = nullptr;  // of the picture being reconstructed
  int slice_type = 2;                        // 0 P, 1 B, 2 I
  int inter_slice = 0;                       // P or B
  int b_slice = 0;                           // also the index of the last reference list
  int ref_picture = 0;
  // A frame macroblock of an MBAFF picture whose co-located pair is field-coded reads its top macroblock,
  // or with 1 its bottom one (clause 8.4.1.2.1).
  int colocated_bottom = 0;
  bool short_levels = false;  // CAVLC below the High profile: no level above kMaxShortLevel
  u32 allowed_types = 0;      // IntraTypeBit: what the slice may use
  u32 intra_types = 0;        // what I pictures may use
  int fast_intra = 0, fast_inter = 0, fast_sub_block = 0, fast_multi_ref = 0;
  int rdo = 0;  // count bits with the syntax estimators
  int hadamard = 0, chroma_hadamard = 0;
  int sub_pel_mode = 0;   // 0 full samples, 1 halves, 2 quarters
  int subblock_mode = 0;  // 0 16x16 only, 1 also 16x8 and 8x16, 2 also 8x8

  // Set by the row walk before a macroblock, like field_mb.
  int air_intra = 0;  // intra refresh forces it to intra

  // Position (begin_mb). Rows count in the frame buffer, *_field ones in the macroblock's own field.
  int mb_y = 0, mb_y_field = 0;
  int chroma_x = 0, chroma_y = 0;
  int bottom_field_offset = 0;  // 2 for a macroblock of a bottom field: start of the chroma vector offset
  MbMotionRecord* cur_motion = nullptr;

  // Reference lists of the macroblock's kind (frame, field, bottom field of MBAFF).
  int num_ref_active[2] = {};
  int list_aux[2] = {};  // entries of list 0 before the picture, and after it
  DpbPicture* const* ref_list[2] = {};

  // Quantiser (set_mb_qp).
  int qp = -1;
  QuantParams qp_luma4x4, qp_luma8x8, qp_cb, qp_cr;
  i32 lambda_me = 0;
  i32 lambda_mv = 0;
  i32 me_lambda64[3] = {};     // for 16x16, its halves, its quarters
  i32 skip_threshold[3] = {};  // likewise
  i32 rd_lambda = 0;
  i32 rd_stop_cost = 0;

  // Motion prediction and search.
  MotionEntry direct_motion[8];  // skip or direct motion
  Mv mvp_table[2][32];           // predicted vector of each reference
  MotionSearchContext me;
  MotionSearchResult search;
  PartitionRecords partitions;
  Mv search_starts[2][kSearchSlots][kMaxSearchStarts];
  int search_start_count[2][kSearchSlots] = {};
  i32 search_best_cost = 0;

  // Decision. best_mb_flags are the flags of the record with the kind bits of the kept candidate.
  u32 best_mb_flags = 0;
  int intra_chroma_mode = 0;
  int intra16x16_mode = 0;
  i32 best_me_cost = 0;
  i32 best_cost = 0;
  i32 best_bits = 0;
  i32 best_dist = 0;

  // Of each pair of records one is the trial, the other holds the kept candidate; after decide_mb_mode
  // the index names the kept one.
  MotionCandidateRecord motion_rec[2];
  int luma_cur = 0, chroma_cur = 0, motion_cur = 0;
  MotionCandidateRecord& trial_motion() { return motion_rec[motion_cur]; }

  // A picture of a fade is exempt from the film-grain bias.
  bool fades() const { return frame->source_mode == static_cast<i32>(FrameKind::Fade); }

  // Bit estimation with `rdo`. Every estimate starts from the contexts as they were before the macroblock.
  MbWriterContext trial_writer;
  int trial_skip_run = 0;
  u8 trial_contexts[kCabacContexts] = {};
  u8 start_contexts[kCabacContexts] = {};
  u8 kept_contexts[kCabacContexts] = {};  // after the kept candidate

  i16* level_cursor = nullptr;  // write position in the row's level stream
};

template <class Pel>
struct MbEncoderContext : MbContext {
  const KernelTable<Pel>* kernels = nullptr;
  const KernelTableIntra<Pel>* intra = nullptr;
  const KernelTableTq<Pel>* tq = nullptr;
  const typename KernelTable<Pel>::Dist* cost = nullptr;  // SAD, or SATD with `hadamard`
  Pel middle = 0;                                         // the sample value where no neighbour exists

  const Pel* src_plane[3] = {};
  Pel* rec_plane[3] = {};

  LumaCodingRecord<Pel> luma_rec[2];
  ChromaCodingRecord<Pel> chroma_rec[2];
  LumaCodingRecord<Pel>& trial_luma() { return luma_rec[luma_cur]; }
  LumaCodingRecord<Pel>& kept_luma() { return luma_rec[luma_cur ^ 1]; }
  ChromaCodingRecord<Pel>& trial_chroma() { return chroma_rec[chroma_cur]; }
  ChromaCodingRecord<Pel>& kept_chroma() { return chroma_rec[chroma_cur ^ 1]; }

  // Both luma records share the prediction of an inter candidate.
  void set_luma_prediction(const Pel* pred) { luma_rec[0].pred = luma_rec[1].pred = pred; }

  // Packed source copy: luma stride 16; chroma stride 8, 8 rows in 4:2:0, 16 in 4:2:2.
  alignas(64) Pel mb_src[3][256];
  alignas(64) Pel pred_buf[kPredSize];
  // Half-sample planes of the 16x16 block of each list: four strips, 22 rows of 128 samples.
  alignas(64) Pel halfpel_buf[2][2816];

  // Unfiltered samples beside the macroblock, for intra prediction, by plane. H is the plane's macroblock
  // height; row l of the macroblock (in MBAFF frames frame line l of the pair) to the left is entry H + l.
  alignas(64) Pel left_col[3][48];
  Pel corner[3][2];
  // Lines above: [0] the last one; in MBAFF frames the last but one of the pair, and [1] the last.
  Pel* top_ptr[3][2] = {};  // in the row above, at this macroblock's column
  Pel* row[3][2] = {};      // what this row leaves to the next, indexed like the plane with its border
  AlignedBuffer<Pel> row_storage;
};

}  // namespace h264
