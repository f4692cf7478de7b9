/*
 * Fills the header of one slice from its picture, the sequence values and the settings.
 * prepare_slice_header clears the header, then stores the parameter sets and the slice type,
 * because the helpers called after that read them from the header itself. The slice's context,
 * coding, first macroblock and QP have to be set before the call. The macroblock bit limit comes
 * last and goes to the slice, not the header.
 */
#include "pipeline/slice_header_setup.h"

#include <algorithm>
#include <cstdlib>

namespace h264 {
namespace {

constexpr i32 kNoBitLimit = (1 << 28) - 1;

// What AdaptiveStrength adds to both deblocking offsets: less filtering where the quantiser is fine.
int deblock_strength(int qp) {
  struct Step {
    int last_qp, strength;
  };
  static constexpr Step kSteps[] = {{24, -6}, {26, -5}, {28, -4}, {31, -3}, {34, -2}, {39, -1}, {49, 0}};
  // The steps ascend, so the first one that reaches the QP decides: 25 passes the step of 24 and
  // gets -5 from that of 26. A QP above 49 gets 1.
  for (const Step& step : kSteps)
    if (qp <= step.last_qp) return step.strength;
  return 1;
}

// The largest macroblock that the standard allows (clause A.3.1).
i32 macroblock_bit_limit(const SliceEncoder& slice) {
  static constexpr i32 kChromaSamples[4] = {0, 64, 128, 256};
  const SpsValues& sps = *slice.header.sps;
  const EncSettings& settings = slice.context->settings;
  // Returns before the scaling by 103 below, which would overflow an i32 with this value.
  if (sps.vui.max_bits_per_mb_denom <= 0) return kNoBitLimit;
  // For 8-bit 4:2:0 this is 2 * (64 * 8 + 128 * 8) = 3072 bits. With a denominator of 2 the limit
  // is 3200 / 2 = 1600, or 1648 where the count is an estimate.
  const i32 raw_bits = 2 * (kChromaSamples[sps.chroma_format_idc] * (8 + sps.bit_depth_chroma_minus8) +
                            128 * (8 + sps.bit_depth_luma_minus8));
  const i32 limit = (128 + raw_bits) / sps.vui.max_bits_per_mb_denom;
  const bool exact = settings.RDOMode == 3 || (settings.RDOMode == 2 && slice.context->is_reference());
  return exact ? limit : limit * 103 / 100;  // without the exact estimator the count is a little high
}

// A frame's count is that of its first field, but the header names that of its top field.
void set_order_counts(SliceHeaderValues& header, const EncFrameContext& c) {
  const int delay = c.is_field() ? 0 : c.settings.bottom_field_delay();
  // A negative delay means that the bottom field comes first and owns poc. With poc 8 and delay -1
  // the top field gets 9, and the decoder's sum of 9 and -1 gives the bottom field 8 again.
  const int top = c.poc - std::min(delay, 0);
  header.pic_order_cnt_lsb = top & ((1 << (header.sps->log2_max_pic_order_cnt_lsb_minus4 + 4)) - 1);
  header.delta_pic_order_cnt_bottom = delay;
}

void set_deblocking(SliceHeaderValues& header, const EncSettings& settings, int qp) {
  const int strength = settings.AdaptiveStrength ? deblock_strength(qp) : 0;
  header.disable_deblocking_filter_idc = settings.DeblockMode;
  // The sum can leave the range that the syntax allows: -3 with a strength of -6 is sent as -6.
  header.slice_alpha_c0_offset_div2 = std::clamp(settings.AlphaC0Offset + strength, -6, 6);
  header.slice_beta_offset_div2 = std::clamp(settings.BetaOffset + strength, -6, 6);
}

void set_reference_counts(SliceHeaderValues& header, const EncFrameContext& c) {
  const i32 defaults[2] = {c.pps->num_ref_idx_l0_default_active_minus1,
                           c.pps->num_ref_idx_l1_default_active_minus1};
  const int lists = header.slice_type == kSliceI ? 0 : header.slice_type == kSliceB ? 2 : 1;
  for (int x = 0; x < lists; ++x) {
    header.num_ref_idx_active_minus1[x] = c.refs.active[c.is_field()][x] - 1;
    // One flag serves both lists, so a single count that differs from the picture parameter set's
    // default raises it.
    header.num_ref_idx_active_override_flag |= header.num_ref_idx_active_minus1[x] != defaults[x];
  }
}

// Commands that name every entry in turn (clause 8.2.4.3).
void set_modification(SliceHeaderValues::Modification& commands, const EncFrameContext& c, int x) {
  const int field = c.is_field();
  const u32 parity = c.flags & (kPicTop | kPicBottom);
  // Fields are numbered 2n + 1 for the current parity and 2n for the other, and the current
  // picture's own number is the first prediction.
  int prediction = field ? 2 * c.frame_num + 1 : c.frame_num;
  const int count = c.refs.active[field][x];
  commands.flag = c.refs.modification[x] && count > 0;
  for (int i = 0; i < count && commands.flag; ++i) {
    const DpbPicture& p = *c.refs.list[field][x][i];
    const int number = field ? 2 * p.frame_num + ((p.flags & parity) != 0) : p.frame_num;
    commands.idc[i] = number > prediction;
    // Differences are sent less one, so neighbouring entries must differ. In frame 7, the entries
    // 5 and 6 become "subtract, 1" and "add, 0".
    commands.value[i] = std::abs(number - prediction) - 1;
    prediction = number;
  }
  // The end command follows the last entry, or stands at index 0 when the list isn't modified.
  commands.idc[commands.flag ? count : 0] = 3;
}

// MBAFF frames have no weights of their own: the tables stay at their defaults.
void set_weights(SliceHeaderValues& header, const EncFrameContext& c) {
  header.weights = c.weights;
  for (int x = 0; x < 2; ++x)
    for (int i = 0; i < 32; ++i) {
      header.luma_weight_flag[x][i] = c.weights.luma_weight[x][i] != 32 || c.weights.luma_offset[x][i] != 0;
      for (int plane = 0; plane < 2; ++plane)
        header.chroma_weight_flag[x][i] |=
            c.weights.chroma_weight[x][plane][i] != 1 || c.weights.chroma_offset[x][plane][i] != 0;
    }
}

}  // namespace

void prepare_slice_header(SliceEncoder& slice) {
  const EncFrameContext& c = *slice.context;
  const SpsValues& sps = *slice.coding->sps;
  // The flags gathered with |= in the helpers rely on this reset.
  SliceHeaderValues& header = slice.header = {};
  slice.slice_type = slice_type_of(c.type);

  header.sps = &sps;
  header.pps = c.pps;
  // MBAFF slices are addressed in macroblock pairs: macroblock 240 is sent as 120.
  header.first_mb_in_slice = slice.first_mb >> sps.mb_adaptive_frame_field_flag;
  header.slice_type = slice.slice_type;
  header.frame_num = c.frame_num & ((1 << (sps.log2_max_frame_num_minus4 + 4)) - 1);
  header.field_pic_flag = c.is_field();
  header.bottom_field_flag = c.is_bottom();
  header.idr_pic_id = c.idr_number & 1023;
  set_order_counts(header, c);
  header.direct_spatial_mv_pred_flag = 1;
  set_reference_counts(header, c);
  for (int x = 0; x < 2; ++x) set_modification(header.modification[x], c, x);
  set_weights(header, c);

  header.adaptive_ref_pic_marking_mode_flag = c.adaptive_ref_pic_marking_mode_flag;
  std::copy(std::begin(c.marking), std::end(c.marking), header.marking);
  // The decoder adds the three parts up again: QP 30 with pic_init_qp_minus26 at 2 is sent as 2.
  header.slice_qp_delta = slice.qp - 26 - c.pps->pic_init_qp_minus26;
  set_deblocking(header, c.settings, slice.qp);
  slice.mb_bit_cap = macroblock_bit_limit(slice);
}

}  // namespace h264
