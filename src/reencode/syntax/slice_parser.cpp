/*
 * Reads a slice header bit by bit, in the order of the syntax, and then judges whether the slice
 * can be transrated. The parameter sets are looked up early, because they decide which later
 * fields exist and how wide they are. The parsing functions share one reader and one header, and
 * each must leave the reader exactly where the next begins. Errors gather in the reader and are
 * judged at the end, apart from one check before the lookup. unsupported_feature expects a header
 * whose parameter sets were found.
 */
#include "reencode/syntax/slice_parser.h"

#include <bit>

#include "settings/levels.h"

namespace h264 {
namespace {

// Types 5 to 9 repeat 0 to 4 and add the promise that all slices of the picture have that type.
constexpr i32 kSliceTypes = 5;

void parse_picture_order(RbspReader& r, ReencodeSliceHeader& h) {
  const SpsValues& sps = *h.sps;
  // A field carries no second value, since the other field has a header of its own.
  const bool with_bottom = h.pps->bottom_field_pic_order_in_frame_present_flag && !h.field_pic_flag;
  if (sps.pic_order_cnt_type == 0) {
    h.pic_order_cnt_lsb = r.bits(sps.log2_max_pic_order_cnt_lsb_minus4 + 4);
    if (with_bottom) h.delta_pic_order_cnt_bottom = r.se(-INT32_MAX, INT32_MAX);
  } else if (sps.pic_order_cnt_type == 1 && !sps.delta_pic_order_always_zero_flag) {
    // The bool counts as 0 or 1, so one or two deltas are read.
    for (int i = 0; i <= with_bottom; ++i) h.delta_pic_order_cnt[i] = r.se(-INT32_MAX, INT32_MAX);
  }
}

// All that tells which picture the slice belongs to.
void parse_picture_identity(RbspReader& r, ReencodeSliceHeader& h) {
  if (h.sps->separate_colour_plane_flag) h.colour_plane_id = r.bits(2);
  h.frame_num = r.bits(h.sps->log2_max_frame_num_minus4 + 4);
  // The field flags are sent only if the sequence allows fields; otherwise they keep the values of
  // the fresh header. Later ranges and widths depend on them.
  if (!h.sps->frame_mbs_only_flag) h.field_pic_flag = r.flag();
  if (h.field_pic_flag) h.bottom_field_flag = r.flag();
  if (h.idr()) h.idr_pic_id = r.ue(UINT16_MAX);
  parse_picture_order(r, h);
  if (h.pps->redundant_pic_cnt_present_flag) h.redundant_pic_cnt = r.ue(127);
}

// Fields are numbered twice as finely as frames: 16 frame numbers make 32 picture numbers.
i32 max_pic_num(const ReencodeSliceHeader& h) { return max_frame_num(*h.sps) << h.field_pic_flag; }

void parse_modification(RbspReader& r, ReencodeSliceHeader& h, int list) {
  SliceHeaderValues::Modification& m = h.modification[list];
  m.flag = r.flag();
  if (!m.flag) return;
  // One round more than there are references leaves room for the end mark: with 2 references, two
  // commands and the end. A list that has no end by then is damaged.
  for (int i = 0; i <= h.active_refs(list); ++i) {
    m.idc[i] = r.ue(kEndOfModifications);
    if (m.idc[i] == kEndOfModifications) return;
    m.value[i] = r.ue(m.idc[i] == kTakeLongTerm ? 2 * kMaxReferenceFrames - 1 : max_pic_num(h) - 1);
  }
  r.fail();
}

void parse_weight_table(RbspReader& r, ReencodeSliceHeader& h) {
  const bool chroma = h.sps->chroma_format_idc && !h.sps->separate_colour_plane_flag;
  auto parse_pair = [&](bool sent, i32 log2_denom, i32 depth_minus8, i32& weight, i32& offset) {
    // An absent weight stands for a factor of one: with a denominator exponent of 5 that is 32.
    weight = sent ? r.se(-128, 128) : 1 << log2_denom;
    // Offsets are sent at 8-bit scale: in 10-bit video -3 becomes -3 * 4 = -12.
    offset = sent ? r.se(-128, 127) * (1 << depth_minus8) : 0;
    h.weights.used |= sent;
  };
  WeightTables& t = h.weights;
  h.luma_log2_weight_denom = r.ue(7);
  if (chroma) h.chroma_log2_weight_denom = r.ue(7);
  for (int list = 0; list < h.list_count(); ++list)
    for (int i = 0; i < h.active_refs(list); ++i) {
      h.luma_weight_flag[list][i] = r.flag();
      parse_pair(h.luma_weight_flag[list][i], h.luma_log2_weight_denom, h.sps->bit_depth_luma_minus8,
                 t.luma_weight[list][i], t.luma_offset[list][i]);
      // Without chroma the flag isn't in the stream, and the order of the && keeps it from being
      // read. One flag serves both chroma components.
      h.chroma_weight_flag[list][i] = chroma && r.flag();
      for (int c = 0; c < 2; ++c)
        parse_pair(h.chroma_weight_flag[list][i], h.chroma_log2_weight_denom, h.sps->bit_depth_chroma_minus8,
                   t.chroma_weight[list][c][i], t.chroma_offset[list][c][i]);
    }
}

void parse_references(RbspReader& r, ReencodeSliceHeader& h) {
  const i32 defaults[2] = {h.pps->num_ref_idx_l0_default_active_minus1,
                           h.pps->num_ref_idx_l1_default_active_minus1};
  h.num_ref_idx_active_override_flag = r.flag();
  for (int list = 0; list < h.list_count(); ++list) {
    h.num_ref_idx_active_minus1[list] =
        h.num_ref_idx_active_override_flag ? r.ue(2 * kMaxReferenceFrames - 1) : defaults[list];
    // The read allows 32 references, which only a field may have; a frame may have 16. This also
    // catches defaults of the PPS that are too large for a frame.
    if (h.active_refs(list) > kMaxReferenceFrames << h.field_pic_flag) r.fail();
  }
  // A loop of its own, because the counts of both lists stand before the first modification.
  for (int list = 0; list < h.list_count(); ++list) parse_modification(r, h, list);
  if (has_weight_table(h)) parse_weight_table(r, h);
}

void parse_marking(RbspReader& r, ReencodeSliceHeader& h) {
  if (h.idr()) {
    h.no_output_of_prior_pics_flag = r.flag();
    h.long_term_reference_flag = r.flag();
    return;
  }
  h.adaptive_ref_pic_marking_mode_flag = r.flag();
  if (!h.adaptive_ref_pic_marking_mode_flag) return;
  // The list is as long as the array at most, and the end mark must be within it. unmarks_all
  // relies on that mark to stop.
  for (MarkingCommand& m : h.marking) {
    const i32 op = m.operation = r.ue(kMarkCurrentLongTerm);
    if (op == kMarkingEnd) return;
    // kMakeLongTerm takes two operands, and this one comes first in the stream.
    if (op == kUnmarkShortTerm || op == kMakeLongTerm)
      m.difference_of_pic_nums_minus1 = r.ue(max_pic_num(h) - 1);
    if (op == kUnmarkLongTerm) m.long_term_pic_num = r.ue(2 * kMaxReferenceFrames - 1);
    if (op == kMakeLongTerm || op == kMarkCurrentLongTerm)
      m.long_term_frame_idx = r.ue(kMaxReferenceFrames - 1);
    if (op == kLimitLongTerm) m.max_long_term_frame_idx_plus1 = r.ue(kMaxReferenceFrames);
  }
  r.fail();
}

void parse_quantisers(RbspReader& r, ReencodeSliceHeader& h) {
  const i32 initial = 26 + h.pps->pic_init_qp_minus26;
  // Bounds the sum, not just the delta: with 10 bits and an initial QP of 28, the delta may go
  // from -40 to 23, which gives a QP from -12 to 51.
  h.slice_qp_delta = r.se(-6 * h.sps->bit_depth_luma_minus8 - initial, 51 - initial);
  // Read only to keep the position right, as unsupported_feature refuses these slices.
  if (h.slice_type == kSliceSp) r.flag();
  if (h.slice_type == kSliceSp || h.slice_type == kSliceSi) r.se(-51, 51);
}

void parse_filter_control(RbspReader& r, ReencodeSliceHeader& h) {
  h.disable_deblocking_filter_idc = r.ue(2);
  // With the filter off no offsets are sent.
  if (h.disable_deblocking_filter_idc == 1) return;
  h.slice_alpha_c0_offset_div2 = r.se(-6, 6);
  h.slice_beta_offset_div2 = r.se(-6, 6);
}

void skip_slice_group_change_cycle(RbspReader& r, const ReencodeSliceHeader& h) {
  const u32 map_units = pic_width_in_mbs(*h.sps) * (h.sps->pic_height_in_map_units_minus1 + 1);
  const u32 rate = h.pps->slice_group_change_rate_minus1 + 1;
  // The field must be able to hold the rounded-up quotient: 99 map units at a rate of 10 give 10,
  // which takes 4 bits.
  r.skip(std::bit_width((map_units + rate - 1) / rate));
}

}  // namespace

bool ReencodeSliceHeader::unmarks_all() const {
  // Has no bound but the end mark, so it must not run on a header that failed to parse.
  for (const MarkingCommand* m = marking; m->operation != kMarkingEnd; ++m)
    if (m->operation == kUnmarkAll) return true;
  return false;
}

SliceParseResult reencode_parse_slice_header(RbspReader& r, u8 nal_byte, const ParameterStore& sets,
                                             ReencodeSliceHeader& h) {
  h = {};
  // A byte of 0x65 gives a reference idc of 3 and type 5, an IDR slice.
  h.nal = {nal_byte >> 5 & 3, nal_byte & 31};
  // Half the range, because first_mb() doubles the value for MBAFF pictures.
  h.first_mb_in_slice = r.ue(INT32_MAX / 2);
  const i32 type = r.ue(2 * kSliceTypes - 1);
  h.slice_type = type % kSliceTypes;
  h.same_type_in_picture = type >= kSliceTypes;
  const ReencodePpsRecord* pps = sets.pps(r.ue(ParameterStore::kPpsIds - 1));
  // Comes before the lookup result is used, so that a garbled id counts as damage and not as a
  // missing parameter set.
  if (!r.ok()) return SliceParseResult::kDamaged;
  const ReencodeSpsRecord* sps = pps ? sets.sps(pps->values.seq_parameter_set_id) : nullptr;
  if (!sps) return SliceParseResult::kNoParameterSet;
  h.sps = &sps->values;
  h.pps = &pps->values;

  parse_picture_identity(r, h);
  if (h.slice_type == kSliceB) h.direct_spatial_mv_pred_flag = r.flag();
  // Done even for slices without references, which never reach the weight table.
  h.weights.reset();
  if (h.list_count()) parse_references(r, h);
  if (h.is_reference()) parse_marking(r, h);
  if (h.pps->entropy_coding_mode_flag && h.list_count()) h.cabac_init_idc = r.ue(2);
  parse_quantisers(r, h);
  if (h.pps->deblocking_filter_control_present_flag) parse_filter_control(r, h);
  if (has_changing_slice_groups(*h.pps)) skip_slice_group_change_cycle(r, h);

  // An IDR picture must be a reference and may hold intra slices only.
  const bool legal_idr = !h.idr() || (h.is_reference() && !h.list_count());
  const bool legal = legal_idr && h.first_mb() < h.pic_size_in_mbs() && h.pps->weighted_bipred_idc < 3;
  return r.ok() && legal ? SliceParseResult::kOk : SliceParseResult::kDamaged;
}

const char* unsupported_feature(const ReencodeSliceHeader& h) {
  const SpsValues& sps = *h.sps;
  // The first match is the answer. Of the types 1, 2 and 5 that the parser takes, this leaves type
  // 2.
  if (h.nal.nal_unit_type != kNalSlice && !h.idr()) return "data partitions";
  if (h.pps->num_slice_groups_minus1) return "slice groups";
  if (h.redundant_pic_cnt) return "redundant slices";
  if (h.slice_type == kSliceSp || h.slice_type == kSliceSi) return "SP and SI slices";
  if (sps.chroma_format_idc != 1 && sps.chroma_format_idc != 2)
    return "chroma formats other than 4:2:0 and 4:2:2";
  if (sps.bit_depth_luma_minus8 > 2) return "more than 10 bits a sample";
  if (sps.bit_depth_luma_minus8 != sps.bit_depth_chroma_minus8) return "unequal depths of luma and chroma";
  if (sps.qpprime_y_zero_transform_bypass_flag) return "lossless coding";
  constexpr LevelLimit kLargest = kLevelLimits[kLevelRows - 1];
  // Tested before the number of reference frames, which is measured against the frame size.
  if (frame_size_in_mbs(sps) > kLargest.max_fs) return "pictures beyond the largest level";
  // Each takes memory, and a few bytes of skipped macroblocks make one.
  if (sps.max_num_ref_frames > kLargest.max_dpb_mbs / frame_size_in_mbs(sps))
    return "more reference frames than the largest level holds";
  return nullptr;
}

}  // namespace h264
