// One slice in coding: header values, entropy-coding state and the stream of its levels.
#pragma once

#include "records/picture.h"
#include "syntax/bitstream/nal.h"

namespace h264 {

class BitWriter;
struct CabacEngine;
struct QuantTables;

inline constexpr int kCabacContexts = 556;

// Entries of the level stream that a macroblock takes at most: one for each of its samples.
constexpr int levels_per_mb(int chroma_format_idc) {
  constexpr int kSamples[4] = {256, 384, 512, 768};
  return kSamples[chroma_format_idc];
}
inline constexpr int kLevelsPerMb = levels_per_mb(3);  // whatever the format

// modification_of_pic_nums_idc
enum ListModification : i32 { kSubtractPicNum, kAddPicNum, kTakeLongTerm, kEndOfModifications };

// Every value of slice_header(). prepare_slice_header or the parser of compressed input fills all of it; the
// writer writes it as it stands.
struct SliceHeaderValues {
  const SpsValues* sps = nullptr;
  const PpsRecord* pps = nullptr;
  i32 first_mb_in_slice = 0;
  i32 slice_type = kSliceI;
  i32 same_type_in_picture = 1;  // slice_type is written as 5 and above
  i32 frame_num = 0;
  i32 field_pic_flag = 0, bottom_field_flag = 0;
  i32 idr_pic_id = 0;
  i32 pic_order_cnt_lsb = 0, delta_pic_order_cnt_bottom = 0;
  i32 delta_pic_order_cnt[2] = {};
  i32 redundant_pic_cnt = 0;
  i32 direct_spatial_mv_pred_flag = 1;
  i32 num_ref_idx_active_override_flag = 0;
  i32 num_ref_idx_active_minus1[2] = {};
  struct Modification {
    i32 flag = 0;
    i32 idc[33] = {};    // ListModification
    i32 value[33] = {};  // abs_diff_pic_num_minus1 or long_term_pic_num
  } modification[2];

  // pred_weight_table(), written when the PPS asks for it. Entries without a flag hold the defaults.
  i32 luma_log2_weight_denom = 5, chroma_log2_weight_denom = 0;
  u8 luma_weight_flag[2][32] = {};
  u8 chroma_weight_flag[2][32] = {};
  WeightTables weights;  // offsets at sample scale: the writer shifts them down

  i32 no_output_of_prior_pics_flag = 0, long_term_reference_flag = 0;
  i32 adaptive_ref_pic_marking_mode_flag = 0;
  MarkingCommand marking[68];  // two for each of 32 fields, operations 4 to 6, and the end
  i32 cabac_init_idc = 0;
  i32 slice_qp_delta = 0;
  i32 disable_deblocking_filter_idc = 0;
  // Final values, -6..6: the filter's offsets are twice these.
  i32 slice_alpha_c0_offset_div2 = 0, slice_beta_offset_div2 = 0;
};

inline bool has_weight_table(const SliceHeaderValues& h) {
  if (h.slice_type == kSliceI) return false;
  return h.slice_type == kSliceB ? h.pps->weighted_bipred_idc == 1 : h.pps->weighted_pred_flag == 1;
}

// What a macroblock writer or a bit estimator sees of its slice.
struct MbWriterContext {
  const SpsValues* sps = nullptr;
  const PpsRecord* pps = nullptr;
  i32 slice_type = kSliceI;
  i32 field_pic_flag = 0;  // matters in a sequence with MBAFF frames
  i32 cabac_init_idc = 0;
  BitWriter* writer = nullptr;  // null or without a buffer in an estimation context
  const i16* levels = nullptr;  // read position in the level stream; each macroblock consumes its part
  i32 mb_width = 0;             // macroblocks a row
  MbRecord* current = nullptr;
  MbRecord* previous = nullptr;  // written just before; null at the start of a slice and when estimating
  i32 previous_qp = 0;           // QP_Y,PRED
  i32 last_macroblock = 0;       // 1 while the slice's last macroblock is written
  i32 last_qp_delta = 0;
  i32 skip_run = 0;
  i32 active_refs[2] = {};  // reference indices that the current macroblock may address
  CabacEngine* cabac = nullptr;
  u8* contexts = nullptr;      // kCabacContexts state bytes
  RcMbStats* stats = nullptr;  // null when estimating
};

// The data of one slice. Its row jobs, buffers and locks belong to pipeline/.
struct SliceEncoder {
  // Fixed at Init.
  i32 index = 0;
  i32 first_mb = 0;   // macroblock address
  i32 first_row = 0;  // in macroblocks; in MBAFF frames in pairs
  i32 mb_count = 0, row_count = 0;
  const CodingContext* coding = nullptr;
  const QuantTables* quant = nullptr;
  BitWriter* writer = nullptr;
  i16* levels = nullptr;   // the level stream: levels_per_mb entries a macroblock, row by row of the slice
  i32 level_row_size = 0;  // entries a row

  // Set for each picture.
  EncFrameContext* context = nullptr;
  DpbPicture* picture = nullptr;
  MbRecord* mb_records = nullptr;  // of the whole picture
  NalUnitHeader nal;
  i32 slice_type = kSliceI;
  i32 qp = 0;          // slice QP, 0..51
  i32 emergency = 0;   // EncFrameContext::emergency
  i32 mb_bit_cap = 0;  // the analysis raises the quantiser of a macroblock above it
  SliceHeaderValues header;

  // Entropy coding; the estimator of a row starts from a copy of the state at the start of the slice.
  CabacEngine* cabac = nullptr;
  u8 contexts[kCabacContexts] = {};
  alignas(64) MbWriterContext write;  // changes while other threads read the values above

  // Results.
  i64 qp_sum = 0;
  i64 bit_sum = 0;         // estimated
  i64 bin_count = 0;       // CABAC bins written
  RcMbStats encode_stats;  // filled by the encode job
  RcMbStats write_stats;   // filled by the macroblock writers
};

}  // namespace h264
