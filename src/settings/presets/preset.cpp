/*
 * Runs the fixed sequence by which a preset fills a settings record or checks one, calling the
 * virtual hooks where presets differ. Filling settles the format first, then writes the timing,
 * the general values and last the rates, because later steps read what earlier ones settled.
 * Checking turns the record into a FormatRequest, writes the settled format back, applies the
 * preset's rules and then the common stages. The members error_count, keep_going, crop_given and
 * overruled carry the state of one pass between these functions and the hooks, so CheckOnce sets
 * them anew before the steps that read them.
 */
#include "settings/presets/preset.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "settings/levels.h"
#include "settings/performance.h"

namespace h264 {
namespace {

// An offset of -1 means not given, so a single 0 already counts as a crop by hand.
// CheckPrimaryFormat then won't resize the picture, and CheckValidCombination also accepts sizes
// rounded up to a multiple of 16.
bool is_cropped_by_hand(const OutVideoSettings& s) {
  return s.frame_crop_left_offset != -1 || s.frame_crop_right_offset != -1 || s.frame_crop_top_offset != -1 ||
         s.frame_crop_bottom_offset != -1;
}

// Everything that isn't 0 and doesn't depend on the profile or the size.
constexpr PresetValue kGeneralDefaults[] = {
    {field("frame_crop_left_offset"), -1},
    {field("frame_crop_right_offset"), -1},
    {field("frame_crop_top_offset"), -1},
    {field("frame_crop_bottom_offset"), -1},

    {field("idr_interval"), 33},
    {field("min_idr_interval"), 1},
    {field("idr_frequency"), 1},
    {field("quant_pI"), 24},
    {field("quant_pP"), 25},
    {field("quant_pB"), 27},
    {field("max_quant"), 51},
    {field("pic_init_qp"), 26},
    {field("pic_init_qs"), 26},
    {field("cb_offset"), 1},
    {field("cr_offset"), 1},

    {field("vbv_buffer_fullness"), 10},
    {field("vbv_buffer_fullness_trg"), 100},
    {field("hrd_maintain"), 1},

    {field("use_rd_optimization"), 1},
    {field("fast_rd_optimization"), 1},
    {field("quant_mode"), 2},
    {field("inter_search_shape"), 1},
    {field("use_hadamard_transform"), 1},
    {field("me_subpel_mode"), 2},
    {field("enable_fast_intra_decisions"), 1},
    {field("enable_fast_inter_decisions"), 1},
    {field("fast_multi_ref_me"), 1},
    {field("fast_sub_block_me"), 1},
    {field("out_of_picture_mvs"), 1},
    {field("vcsd_mode"), 1},
    {field("slice_mode"), 1},
    {field("slice_arg"), 1},
    {field("detach_thread"), 1},
    {field("use_deblocking_filter"), 1},
    {field("deblocking_alphaC0_offset"), -1},
    {field("deblocking_beta_offset"), -1},
    {field("enable_intra_big"), 1},
    {field("enable_intra_4x4"), 1},
    {field("enable_inter_big"), 1},
    {field("enable_inter_4x4"), 1},

    {field("chroma_format"), 2},
    {field("bit_depth_luma"), 8},
    {field("bit_depth_chroma"), 8},
    {field("sar_width"), 1},
    {field("sar_height"), 1},
    {field("pic_ar_x"), -1},
    {field("pic_ar_y"), -1},
    {field("video_full_range"), 2},
    {field("fixed_frame_rate"), 1},

    {field("stream_type"), 2},
    {field("write_au_delimiters"), 1},
    {field("write_seq_end_code"), 1},
    {field("write_timestamps"), 1},
    {field("write_pic_timing_sei"), 1},
    {field("write_settings_info"), 1},
    {field("log2_max_poc"), 8},
    {field("log2_max_frame_num"), 8},

    {field("aux_format_idc"), -1},
    {field("bit_depth_aux"), 8},
    {field("mastering_display_metadata.display_primaries_x", 0), -1},
    {field("mastering_display_metadata.display_primaries_x", 1), -1},
    {field("mastering_display_metadata.display_primaries_x", 2), -1},
    {field("mastering_display_metadata.display_primaries_y", 0), -1},
    {field("mastering_display_metadata.display_primaries_y", 1), -1},
    {field("mastering_display_metadata.display_primaries_y", 2), -1},
    {field("mastering_display_metadata.white_point_x"), -1},
    {field("mastering_display_metadata.white_point_y"), -1},
    {field("content_light_level.max_content_light_level"), -1},
    {field("content_light_level.max_pic_average_light_level"), -1},
};

}  // namespace

int Presets::FillDefaults(OutVideoSettings& s, i32 width, i32 height, i32 structure, double frame_rate) {
  s = {};
  s.video_type = id;
  FormatRequest request{width, height, structure, 0, true};
  if (!frame_rate_to_code(frame_rate, request.rate)) return RefuseFrameRate(frame_rate);

  const int result = CheckPresetPrimary(request);
  if (result == kRefused) return kRefused;
  SetFrameRate(s, request.rate, defaults_mode);
  const CodingDefaults defaults = Defaults(s, request);
  ApplyProfileDefaults(s, defaults, request);
  SetupBitrateBuffers(s, defaults);
  error_count = 0;
  return result;
}

// The result stays that of the first pass, which alone saw the host's own values. Later passes run
// only with kKeepGoing, three at most, and can still turn it into a refusal.
int Presets::CheckSettings(OutVideoSettings& s, u32 options) {
  const int result = CheckOnce(s, options);
  if (result == kRefused || !(options & kKeepGoing)) return result;
  // A value that one stage corrects can break a rule of an earlier one.
  constexpr int kMorePasses = 3;
  for (int pass = 0; pass < kMorePasses && !IsSettled(s); ++pass)
    if (CheckOnce(s, options) == kRefused) return kRefused;
  return result;
}

// Tries a strict pass on a copy, with messages muted and defaults_mode put aside, then restores
// both. The pass overwrites error_count and keep_going too, which is harmless only because the
// next CheckOnce sets them again.
bool Presets::IsSettled(const OutVideoSettings& s) {
  OutVideoSettings copy = s;
  const bool filling = std::exchange(defaults_mode, false);
  muted = true;
  const int result = CheckOnce(copy, 0);
  muted = false;
  defaults_mode = filling;
  // The result alone isn't enough: some changes count no error, such as an odd width rounded down,
  // so the bytes are compared as well.
  return result == kAccepted && std::memcmp(&copy, &s, sizeof(s)) == 0;
}

int Presets::CheckOnce(OutVideoSettings& s, u32 options) {
  error_count = 0;
  keep_going = options & kKeepGoing;
  s.video_type = id;
  // Has to precede CheckPresetPrimary, which decides by it whether sizes may change.
  crop_given = is_cropped_by_hand(s);
  FormatRequest request{s.def_horizontal_size, s.def_vertical_size, s.interlace_mode, 0, false};
  if (!frame_rate_to_code(s.frame_rate, request.rate)) return RefuseFrameRate(s.frame_rate);

  const int result = CheckPresetPrimary(request);
  // Written back even when the check refuses, so the record shows how far the format was settled.
  s.def_horizontal_size = request.width;
  s.def_vertical_size = request.height;
  s.interlace_mode = request.structure;
  if (result == kRefused) return kRefused;
  // Kept apart from error_count, which CheckCommon sets back to 0. Without it a corrected format
  // would be returned as kAccepted. The restrictions below may still raise it.
  overruled = result == kCorrected;
  SetFrameRate(s, request.rate, defaults_mode);
  CheckPresetRestrictions(s);
  if (error_count && !keep_going) {
    Info("%d error(s) found during %s check.", error_count, preset_name(id));
    return kRefused;
  }
  const int common = CheckCommon(s, options);
  return common == kAccepted && overruled ? kCorrected : common;
}

// Runs the rules that hold for all presets. Without keep_going the first stage that finds an error
// ends the check with its own message; with it the errors add up over the stages and turn the
// result into kCorrected at the end.
int Presets::CheckCommon(OutVideoSettings& s, u32 options) {
  struct Stage {
    void (*run)(SettingsCheck&, OutVideoSettings&);
    const char* stop;  // printed when the check ends here
  };
  static constexpr Stage kStages[] = {
      {CheckValueRanges, "%d error(s) were found while checking values ranges."},
      {CheckProfileRestrictions, "%d error(s) were found while checking encoder profile restrictions."},
      {CheckColourRestrictions, "%d error(s) were found while checking colour restrictions."},
      {CheckSeiAssignment, "%d error(s) were found during SEI assignment check."},
      {CheckCrossLogical, "%d error(s) were found during cross logical check."},
      {CheckBitrateValues, "%d error(s) were found while bitrate values check."},
  };

  error_count = 0;
  // Odd sizes lose one: 1921x1081 becomes 1920x1080. Like the chroma change below, this is only
  // told as information and counts no error, so it refuses nothing even in a strict check. It
  // comes before CheckCropping, which must see the final size.
  if (s.def_horizontal_size % 2 || s.def_vertical_size % 2) {
    s.def_horizontal_size -= s.def_horizontal_size % 2;
    s.def_vertical_size -= s.def_vertical_size % 2;
    Info("Provided resolution is not allowed. Adjusted to %dx%d.", s.def_horizontal_size,
         s.def_vertical_size);
  }
  if (s.chroma_format == 1) {
    Info(
        "Encoder restriction E%d(incorrect value %d): Encoder does not support 4:0:0 chroma at the moment. "
        "Adjusted to 4:2:0.",
        56, 1);
    s.chroma_format = 2;
  }

  CheckCropping(*this, s);
  if (error_count) {  // nothing of this can be corrected
    Info("%d error(s) were found while checking resolution and crop rectangle parameters.", error_count);
    return kRefused;
  }
  for (const Stage& stage : kStages) {
    stage.run(*this, s);
    if (error_count == 0 || keep_going) continue;
    Info(stage.stop, error_count);
    return kRefused;
  }

  // The option and the level value kAutomaticLevel mean the same here. It is set before
  // CheckLevelLimits, the last check that can refuse outright even when the others are being
  // corrected.
  automatic_level = (options & kAutomaticLevelOption) || s.level_id == kAutomaticLevel;
  if (!CheckLevelLimits(*this, s)) {
    Info("Some parameters cannot be adjusted.");
    return kRefused;
  }
  FollowLevel(s);
  if (error_count == 0) return kAccepted;
  if (keep_going) return kCorrected;
  Info("%d error(s) were found during common validation.", error_count);
  return kRefused;
}

// Takes the settled request, not the host's wishes, so corrected sizes reach the record. Baseline
// has no interlaced coding, B slices, CABAC or weighted prediction, so those fields get 0 for it
// whatever the request says.
void Presets::ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                                   const FormatRequest& request) {
  const bool baseline = d.profile == kBaselineId, high = d.profile >= kHighId;
  Write(s, kGeneralDefaults);
  s.profile_id = d.profile;
  s.level_id = d.level;
  s.search_range = d.search_range;
  s.num_reference_frames = d.references;
  s.def_horizontal_size = request.width;
  s.def_vertical_size = request.height;
  s.interlace_mode = baseline ? 0 : request.structure;

  // Large pictures fill the memory quickly: no buffering unless the host asks for it.
  const bool large = request.width >= 2048 && request.height >= 1080;
  // Both sides must reach their bound: 2048x1080 counts as large, 1920x1080 doesn't and keeps a
  // buffering of 3.
  s.hrd_preview = !large;
  s.buffering = s.encoding_buffering = large ? 0 : 3;

  s.enable_intra_8x8 = s.enable_inter_8x8 = high;
  s.reordering_delay = baseline ? 1 : 2;
  s.adaptive_b_frames = s.entropy_coding_mode = s.me_weighted_p_mode = !baseline;
  s.mastering_display_metadata.max_display_mastering_luminance = -1;
  s.mastering_display_metadata.min_display_mastering_luminance = -1;
}

// Runs after ApplyProfileDefaults because it reads the level, the profile and vbv_buffer_units
// from the record. The buffer is the smaller of a multiple of the maximum rate and a limit: with
// an automatic level and no units set, 1500000 gives 6000000, while 3000000 would give 12000000
// and is cut to 8000000. The products are 64 bits wide, since four times a large rate doesn't fit
// in an i32.
void Presets::SetupBitrateBuffers(OutVideoSettings& s, const CodingDefaults& d) {
  const i64 wanted = id == 16 ? i64{d.max_bit_rate} * 130000 / 90000 : i64{d.max_bit_rate} * 4;
  i64 limit = s.vbv_buffer_units > 0 ? 1000000 : 8000000;
  if (s.level_id != kAutomaticLevel)
    limit = level_max_cpb(s.vui_presentation & kVuiVclHrd, s.profile_id, s.level_id);
  const i32 cpb = static_cast<i32>(std::min(wanted, limit));
  // Intra rates are stored exactly as the preset gives them; the others pass through the HRD
  // scaling, which can't express every number.
  if (d.rate_mode != PublicRateMode::Intra) return WriteRates(s, d, cpb);
  s.bit_rate_mode = static_cast<i32>(d.rate_mode);
  s.bit_rate = d.bit_rate;
  s.max_bit_rate = d.max_bit_rate;
  set_cpb_bits(s, cpb);
}

void Presets::WriteRates(OutVideoSettings& s, const CodingDefaults& d, i32 cpb_size) {
  s.bit_rate_mode = static_cast<i32>(d.rate_mode);
  s.bit_rate = scale_hrd_value(d.bit_rate, kBitRateShift, s.bit_rate_scale);
  s.max_bit_rate = scale_hrd_value(d.max_bit_rate, kBitRateShift, s.bit_rate_scale);
  set_cpb_bits(s, scale_hrd_value(cpb_size, kCpbSizeShift, s.cpb_size_scale));
}

}  // namespace h264
