/*
 * Writes a slice header from values that were settled beforehand. write_slice_header resets the
 * writer and follows the syntax order, leaving picture order, reference lists, weights and marking
 * to the helpers. What is present depends on the SPS and PPS that the header points to, on the
 * slice type and on the NAL unit header, so these must be the ones the decoder will use for this
 * slice.
 */
#include "syntax/headers/slice_header.h"

namespace h264 {
namespace {

void write_modification(BitWriter& w, const SliceHeaderValues::Modification& m, int active_minus1) {
  w.put(m.flag, 1);
  if (!m.flag) return;
  // Stops at the end mark or after as many commands as there are active references. A full array
  // therefore needs no end mark of its own, as the one below is written in any case.
  for (int i = 0; i <= active_minus1 && m.idc[i] != kEndOfModifications; ++i) {
    write_ue(w, m.idc[i]);
    write_ue(w, m.value[i]);
  }
  write_ue(w, kEndOfModifications);
}

void write_weight_table(BitWriter& w, const SliceHeaderValues& h) {
  const bool chroma = h.sps->chroma_format_idc != 0;
  // The tables hold offsets at the sample depth, while the syntax wants them in 8-bit units. At 10
  // bits the shift is 2, so a stored 20 is sent as 5.
  const int scale = h.sps->bit_depth_luma_minus8;  // of the offsets
  const WeightTables& t = h.weights;
  write_ue(w, h.luma_log2_weight_denom);
  if (chroma) write_ue(w, h.chroma_log2_weight_denom);
  // The comparison yields 0 or 1: one list for P slices, two for B.
  for (int list = 0; list <= (h.slice_type == kSliceB); ++list)
    for (int i = 0; i <= h.num_ref_idx_active_minus1[list]; ++i) {
      w.put(h.luma_weight_flag[list][i], 1);
      if (h.luma_weight_flag[list][i]) {
        write_se(w, t.luma_weight[list][i]);
        write_se(w, t.luma_offset[list][i] >> scale);
      }
      if (!chroma) continue;
      w.put(h.chroma_weight_flag[list][i], 1);
      if (!h.chroma_weight_flag[list][i]) continue;
      for (int c = 0; c < 2; ++c) {
        write_se(w, t.chroma_weight[list][c][i]);
        write_se(w, t.chroma_offset[list][c][i] >> scale);
      }
    }
}

void write_marking(BitWriter& w, const SliceHeaderValues& h, bool idr) {
  if (idr) {
    w.put(h.no_output_of_prior_pics_flag, 1);
    w.put(h.long_term_reference_flag, 1);
    return;
  }
  w.put(h.adaptive_ref_pic_marking_mode_flag, 1);
  if (!h.adaptive_ref_pic_marking_mode_flag) return;
  // Nothing else bounds this loop, so the commands must end with kMarkingEnd, which is itself
  // sent. kMakeLongTerm sends two operands, the picture difference before the frame index.
  for (const MarkingCommand* m = h.marking;; ++m) {
    write_ue(w, m->operation);
    const i32 op = m->operation;
    if (op == kMarkingEnd) return;
    if (op == kUnmarkShortTerm || op == kMakeLongTerm) write_ue(w, m->difference_of_pic_nums_minus1);
    if (op == kUnmarkLongTerm) write_ue(w, m->long_term_pic_num);
    if (op == kMakeLongTerm || op == kMarkCurrentLongTerm) write_ue(w, m->long_term_frame_idx);
    if (op == kLimitLongTerm) write_ue(w, m->max_long_term_frame_idx_plus1);
  }
}

void write_picture_order(BitWriter& w, const SliceHeaderValues& h) {
  const SpsValues& sps = *h.sps;
  // A field slice carries no value for the other field, whatever the PPS says.
  const bool with_bottom = h.pps->bottom_field_pic_order_in_frame_present_flag && !h.field_pic_flag;
  if (sps.pic_order_cnt_type == 0) {
    w.put(h.pic_order_cnt_lsb, sps.log2_max_pic_order_cnt_lsb_minus4 + 4);
    if (with_bottom) write_se(w, h.delta_pic_order_cnt_bottom);
  } else if (sps.pic_order_cnt_type == 1 && !sps.delta_pic_order_always_zero_flag) {
    // Sends one difference, or two when the bottom field has its own.
    for (int i = 0; i <= with_bottom; ++i) write_se(w, h.delta_pic_order_cnt[i]);
  }
}

void write_references(BitWriter& w, const SliceHeaderValues& h) {
  const bool b = h.slice_type == kSliceB;
  w.put(h.num_ref_idx_active_override_flag, 1);
  if (h.num_ref_idx_active_override_flag)
    for (int list = 0; list <= b; ++list) write_ue(w, h.num_ref_idx_active_minus1[list]);
  for (int list = 0; list <= b; ++list)
    write_modification(w, h.modification[list], h.num_ref_idx_active_minus1[list]);
  if (has_weight_table(h)) write_weight_table(w, h);
}

}  // namespace

void write_slice_header(BitWriter& w, const SliceHeaderValues& h, const NalUnitHeader& nal) {
  constexpr int kSameTypeInPicture = 5;
  const SpsValues& sps = *h.sps;
  const PpsRecord& pps = *h.pps;
  const bool idr = nal.nal_unit_type == kNalIdrSlice;
  w.reset();
  write_ue(w, h.first_mb_in_slice);
  write_ue(w, h.slice_type + (h.same_type_in_picture ? kSameTypeInPicture : 0));
  write_ue(w, pps.pic_parameter_set_id);
  w.put(h.frame_num, sps.log2_max_frame_num_minus4 + 4);
  if (!sps.frame_mbs_only_flag) {
    w.put(h.field_pic_flag, 1);
    if (h.field_pic_flag) w.put(h.bottom_field_flag, 1);
  }
  if (idr) write_ue(w, h.idr_pic_id);
  write_picture_order(w, h);
  if (pps.redundant_pic_cnt_present_flag) write_ue(w, h.redundant_pic_cnt);
  if (h.slice_type == kSliceB) w.put(h.direct_spatial_mv_pred_flag, 1);
  if (h.slice_type != kSliceI) write_references(w, h);
  // Pictures that aren't used for reference have no marking syntax at all.
  if (nal.nal_ref_idc) write_marking(w, h, idr);
  if (pps.entropy_coding_mode_flag && h.slice_type != kSliceI) write_ue(w, h.cabac_init_idc);
  write_se(w, h.slice_qp_delta);
  if (pps.deblocking_filter_control_present_flag) {
    write_ue(w, h.disable_deblocking_filter_idc);
    if (h.disable_deblocking_filter_idc != 1) {
      write_se(w, h.slice_alpha_c0_offset_div2);
      write_se(w, h.slice_beta_offset_div2);
    }
  }
  // CABAC data must start on a byte boundary, and the standard wants the gap filled with one bits.
  if (pps.entropy_coding_mode_flag) flush_bits(w, 0xffffffff);
}

}  // namespace h264
