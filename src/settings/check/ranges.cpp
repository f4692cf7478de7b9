// The first stages of a check: crop rectangle and the range of every single field.
#include <algorithm>
#include <iterator>
#include <span>

#include "settings/check/checks.h"
#include "settings/levels.h"
#include "settings/presets/video_types.h"

namespace h264 {
namespace {

// Stands for "no upper limit" in a range: an i32 can't exceed it, so only the lower bound can
// fail.
constexpr i32 kMax = INT32_MAX;

// Gives the text form of chroma_format for messages. The codes start at 1 for 4:0:0, one above the
// chroma_format_idc of the H.264 stream; a code outside 1..3 reads as 4:4:4.
const char* chroma_name(i32 chroma_format) {
  switch (chroma_format) {
    case 1:
      return "4:0:0";
    case 2:
      return "4:2:0";
    case 3:
      return "4:2:2";
    default:
      return "4:4:4";
  }
}

// ---- Ranges that depend on nothing but the field, in stretches between those that do.

constexpr FieldRange kGopRanges[] = {
    {field("num_units_in_tick"), 28, 1, 270000000, 1},
    {field("time_scale"), 29, 1, 27000000, 25},
};

// A row holds the field, its message number, the lowest and highest accepted value, and the
// substitute. A quant_pI of 60 is thus reported as E14 and may become 28. The row for
// vbv_buffer_units has to be checked before bit_rate_buffer_size, whose upper bound depends on it.
constexpr FieldRange kRateRanges[] = {
    {field("num_reference_frames"), 9, 0, 16, 2}, {field("search_range"), 10, 0, 8191, 63},
    {field("max_l0_active"), 12, 0, 31, 0},       {field("max_l1_active"), 13, 0, 31, 0},
    {field("quant_pI"), 14, 0, 51, 28},           {field("quant_pP"), 15, 0, 51, 30},
    {field("quant_pB"), 16, 0, 51, 32},           {field("bit_rate_mode"), 17, 0, 4, 0},
    {field("vbv_buffer_units"), 32, 0, 2, 0},
};

// The substitutes of the two offsets are -2 and -1, not the neutral 0, so a rejected offset still
// shifts the filter.
constexpr FieldRange kFilterRanges[] = {
    {field("use_deblocking_filter"), 42, 0, 1, 1},
    {field("deblocking_alphaC0_offset"), 43, -6, 6, -2},
    {field("deblocking_beta_offset"), 44, -6, 6, -1},
};

constexpr FieldRange kStreamRanges[] = {
    {field("write_seq_end_code"), 61, 0, 2, 0},
    {field("write_timestamps"), 62, 0, 2, 0},
};

constexpr FieldRange kSeiRanges[] = {
    {field("frame_packing_arrangement_mode"), 74, 0, 5, 0},
    {field("stream_creation_product_info"), 75, 0, 2, 0},
    {field("write_settings_info"), 77, 0, 2, 1},
    {field("vcsd_mode"), 79, 0, 1, 1},
};

constexpr FieldRange kToolRanges[] = {
    {field("cb_offset"), 84, -51, 51, 0},
    {field("cr_offset"), 85, -51, 51, 0},
    {field("me_subpel_mode"), 86, 0, 3, 0},
    {field("enable_fast_intra_decisions"), 153, 0, 2, 0},
    {field("enable_fast_inter_decisions"), 154, 0, 2, 0},
};

// Two rows feed later bounds: max_quant limits min_quant, and buffering limits encoding_buffering.
// This table must therefore be applied before those two checks.
constexpr FieldRange kRuntimeRanges[] = {
    {field("calc_quality"), 93, 0, 3, 0},  {field("cpu_opt"), 94, 0, 9, 0},
    {field("num_threads"), 95, 0, 256, 0}, {field("buffering"), 97, 0, 30, 0},
    {field("max_quant"), 98, 0, 51, 0},
};

constexpr FieldRange kInputRanges[] = {
    {field("air_mode"), 102, 0, 4, 0},           {field("air_split_frequency"), 105, 0, 64, 0},
    {field("air_qp_offset"), 106, -10, 10, 0},   {field("convert_pixel_range"), 107, 0, 4, 0},
    {field("deinterlacing_mode"), 108, 0, 4, 0},
};

// An array needs one row per element, because field() names a single element by its index. The
// eight strengths share message E132, so the number alone does not tell which element was wrong.
constexpr FieldRange kDecisionRanges[] = {
    {field("fast_rd_optimization"), 128, 0, 2, 0},
    {field("quant_mode"), 129, 0, 2, 2},
    {field("grain_mode"), 130, 0, 2, 0},
    {field("grain_opt_strength"), 131, 0, 100, 0},
    {field("adaptive_quant_strength", 0), 132, -100, 100, 0},
    {field("adaptive_quant_strength", 1), 132, -100, 100, 0},
    {field("adaptive_quant_strength", 2), 132, -100, 100, 0},
    {field("adaptive_quant_strength", 3), 132, -100, 100, 0},
    {field("adaptive_quant_strength", 4), 132, -100, 100, 0},
    {field("adaptive_quant_strength", 5), 132, -100, 100, 0},
    {field("adaptive_quant_strength", 6), 132, -100, 100, 0},
    {field("adaptive_quant_strength", 7), 132, -100, 100, 0},
    {field("denoise_strength_y"), 133, 0, 100, 0},
};

// For aux_format_idc, -1 is both the lowest accepted value and the substitute. The checked value
// then decides the lower bound of bit_depth_aux.
constexpr FieldRange kPictureRanges[] = {
    {field("denoise_strength_c"), 135, 0, 100, 0},
    {field("pulse_reduction"), 136, 0, 10, 0},
    {field("aux_format_idc"), 137, -1, 3, -1},
};

// In the mastering display rows -1 lies inside the range and is also the substitute, so a field
// left at -1 passes without a message and a bad one falls back to it.
constexpr FieldRange kDisplayRanges[] = {
    {field("num_parallel_pics"), 152, 0, 8, 0},
    {field("motion_search_pattern"), 156, 0, 4, 0},
    {field("mastering_display_metadata.display_primaries_x", 0), 157, -1, 50000, -1},
    {field("mastering_display_metadata.display_primaries_x", 1), 157, -1, 50000, -1},
    {field("mastering_display_metadata.display_primaries_x", 2), 157, -1, 50000, -1},
    {field("mastering_display_metadata.display_primaries_y", 0), 157, -1, 50000, -1},
    {field("mastering_display_metadata.display_primaries_y", 1), 157, -1, 50000, -1},
    {field("mastering_display_metadata.display_primaries_y", 2), 157, -1, 50000, -1},
    {field("mastering_display_metadata.white_point_x"), 157, -1, 50000, -1},
    {field("mastering_display_metadata.white_point_y"), 157, -1, 50000, -1},
};

constexpr FieldRange kLightRanges[] = {
    {field("content_light_level.max_content_light_level"), 158, -1, 65535, -1},
    {field("content_light_level.max_pic_average_light_level"), 158, -1, 65535, -1},
};

// Fields used as plain booleans. They have no message number, since CheckValueRanges turns a
// nonzero value into 1 instead of rejecting it. A field with a third meaningful value must not be
// listed here, as that value would be lost.
constexpr SettingsField kFlags[] = {
    field("use_rd_optimization"),
    field("hrd_maintain"),
    field("use_min_frame_size"),
    field("hrd_preview"),
    field("overscan_appropriate"),
    field("extended_sar"),
    field("write_au_delimiters"),
    field("non_integer_rate"),
    field("write_single_sei"),
    field("write_seq_par_set"),
    field("bottom_field_pic_order"),
    field("fixed_frame_rate"),
    field("double_units_in_tick"),
    field("write_pic_timing_sei"),
    field("frame_num_gaps_allowed_flag"),
    field("slice_mode"),
    field("b_slice_reference"),
    field("b_slice_pyramid"),
    field("me_weighted_p_mode"),
    field("me_weighted_b_mode"),
    field("live_mode"),
    field("detach_thread"),
    field("constrained_intra_pred"),
    field("adaptive_b_frames"),
    field("gop_flag"),
    field("isolated_gops"),
    field("leading_b_frames"),
    field("fast_multi_ref_me"),
    field("fast_sub_block_me"),
    field("out_of_picture_mvs"),
    field("enable_intra_pcm"),
    field("enable_inter_pcm"),
    field("alpha_incr_flag"),
    field("use_scaling_matrix"),
    field("scaling_list_present", 0),
    field("scaling_list_present", 1),
    field("scaling_list_present", 2),
    field("scaling_list_present", 3),
    field("scaling_list_present", 4),
    field("scaling_list_present", 5),
    field("scaling_list_present", 6),
    field("scaling_list_present", 7),
    field("normalize_dts"),
};

// Applies the rows in table order. The bounds are compile-time constants, so a limit that depends
// on another setting can't go into such a table and needs its own check_range call.
void check_ranges(SettingsCheck& check, OutVideoSettings& s, std::span<const FieldRange> ranges) {
  for (const FieldRange& range : ranges) CheckRange(check, s, "General", range);
}

void check_range(SettingsCheck& check, OutVideoSettings& s, const FieldRange& range) {
  CheckRange(check, s, "General", range);
}

// A range that would hold 0, but for which 0 makes no sense: it always takes the substitute.
void check_without_zero(SettingsCheck& check, OutVideoSettings& s, const FieldRange& range) {
  // The value is read once, so the message shows what was given even when the field is replaced
  // below.
  const i32 value = range.field.get(s);
  // Zero has to be tested apart from the bounds because it lies between them: sar_width accepts -1
  // and 1..65535, but not 0.
  if (value != 0 && value >= range.min && value <= range.max) return;
  check.Restriction(
      "%s restriction E%d(incorrect value %d): available range for %s is %d..%u, zero excluded, default is "
      "%d%s",
      "General", range.message, value, range.field.name, range.min, static_cast<u32>(range.max),
      range.substitute, check.ending(". Adjusted to default value."));
  // Zero is replaced even when keep_going is off, while other bad values are replaced only when it
  // is on. A bit_rate of 0 becomes 6000000 in both modes; a bit_rate of -5 does so only with
  // keep_going.
  if (check.keep_going || value == 0) range.field.set(s, range.substitute);
}

// For fields with a lower limit only. Zero itself is accepted, and it is also the substitute for a
// negative value.
void check_not_negative(SettingsCheck& check, OutVideoSettings& s, SettingsField field, int message) {
  const i32 value = field.get(s);
  if (value >= 0) return;
  check.Restriction("%s restriction E%d(incorrect value %d): %s must be positive value%s", "General", message,
                    value, field.name, check.ending(". Adjusted to zero."));
  if (check.keep_going) field.set(s, 0);
}

// Scales have four bits in the stream.
void check_scale(SettingsCheck& check, OutVideoSettings& s, SettingsField field, int message) {
  // Both branches end in 0 when the value is bad and keep_going is on; they differ in the message.
  // 20 is reported with the range 0..15, -3 as not being positive, and 0..15 passes through the
  // second branch untouched.
  if (field.get(s) > 15)
    check_range(check, s, {field, message, 0, 15, 0});
  else
    check_not_negative(check, s, field, message);
}

// level_id is ten times the level, so 31 means level 3.1 and the messages divide by 10.0. Two
// tests follow each other: first whether the code exists at all, then whether it is within
// kMaxLevel.
void check_level_code(SettingsCheck& check, OutVideoSettings& s) {
  if (!is_valid_level_code(s.level_id)) {
    check.Restriction("General restriction E%d(incorrect value %.1f): Level %.1f is undefined%s", 2,
                      s.level_id / 10.0, s.level_id / 10.0, check.ending());
    // The fallback is written before the next test, which therefore judges the corrected code and
    // not the one that was given.
    if (check.keep_going) s.level_id = 31;
  }
  // kAutomaticLevel is let through first, as it is a marker and not a level that could be compared
  // with the maximum.
  if (s.level_id != kAutomaticLevel && s.level_id > kMaxLevel) {
    check.Restriction(
        "General restriction E%d(incorrect value %.1f): Level %.1f is not available in this version of "
        "Tarnwell H.264/AVC encoder. Use Keystone 64 bit version%s",
        2, s.level_id / 10.0, s.level_id / 10.0, check.ending());
    if (check.keep_going) s.level_id = kMaxLevel;
  }
}

// The frame rate wins over the timing fields, unless only those are given.
void check_frame_rate(SettingsCheck& check, OutVideoSettings& s) {
  // Both rates are compared in hundredths of a frame per second. A time_scale of 30000 with
  // num_units_in_tick of 1001 gives 3000000 / 1001 = 2997, that is 29.97 fps.
  i32 rate = 0;
  frame_rate_to_code(s.frame_rate, rate);
  // The product needs 64 bits: 100 times the largest accepted time_scale, 27000000, is already
  // more than an i32 holds. The test for a positive num_units_in_tick prevents a division by zero,
  // as a bad value stays in the field when keep_going is off.
  const i32 timed =
      s.num_units_in_tick > 0 ? static_cast<i32>(i64{100} * s.time_scale / s.num_units_in_tick) : 0;
  // Neither source gives even 0.01 fps, so there is nothing to derive a rate from, and 2500,
  // meaning 25 fps, takes its place.
  if (rate < 1 && timed < 1) {
    check.Restriction(
        "General restriction E%d(incorrect value %.2f): frame rate cannot be less than %.2f fps%s", 8,
        static_cast<double>(s.frame_rate), 0.01, check.ending(". Adjusted to 25.0."));
    if (check.keep_going) SetFrameRate(s, 2500, check.defaults_mode);
  } else if (rate < 1) {
    // Only the timing fields are usable. The rate comes from their exact quotient and not from the
    // rounded code, so 30000 / 1001 keeps its fraction instead of becoming 29.97.
    s.frame_rate = static_cast<double>(s.time_scale) / s.num_units_in_tick;
  } else if (rate != timed) {
    // When the two codes agree, nothing is written and the timing fields keep the exact pair that
    // was given. Only a difference of at least one hundredth gets here.
    SetFrameRate(s, rate, check.defaults_mode);
  }
}

// The maxima go first because each one is the upper bound of the minimum with the same index. A
// negative maximum left in place would give an empty range that no minimum could meet. A maximum
// of 0 leaves 0 as the only accepted minimum.
void check_frame_sizes(SettingsCheck& check, OutVideoSettings& s) {
  constexpr SettingsField kMaxSize[] = {field("max_frame_size", 0), field("max_frame_size", 1),
                                        field("max_frame_size", 2), field("max_frame_size", 3)};
  constexpr SettingsField kMinSize[] = {field("min_frame_size", 0), field("min_frame_size", 1),
                                        field("min_frame_size", 2), field("min_frame_size", 3)};
  for (SettingsField size : kMaxSize) check_not_negative(check, s, size, 36);
  for (int i = 0; i < 4; ++i) check_range(check, s, {kMinSize[i], 38, 0, s.max_frame_size[i], 0});
}

// Bit 0 allows a block size; above it a set bit leaves out one prediction mode. DC prediction always stays.
void check_intra_masks(SettingsCheck& check, OutVideoSettings& s) {
  // all_out is the value with bit 0 and all mode bits set: 31 is bit 0 plus four modes for 16x16,
  // 1023 is bit 0 plus nine modes for the smaller blocks.
  struct Mask {
    SettingsField field;
    int message;
    const char* block;
    u32 all_out;
  };
  constexpr Mask kMasks[] = {
      {field("enable_intra_big"), 120, "16x16", 31}, {field("enable_intra_8x8"), 121, "8x8", 1023},
      {field("enable_intra_4x4"), 122, "4x4", 1023}, {field("enable_inter_big"), 124, "16x16", 31},
      {field("enable_inter_8x8"), 125, "8x8", 1023}, {field("enable_inter_4x4"), 126, "4x4", 1023},
  };
  for (const Mask& mask : kMasks) {
    // Taken as unsigned so that a negative odd value turns into a huge one and ends in the
    // complaint branch instead of looking like a small mask.
    const u32 value = static_cast<u32>(mask.field.get(s));
    // Without bit 0 the block size is off and the mode bits mean nothing, so they are cleared
    // without a message: 30 becomes 0.
    if (!(value & 1)) {
      mask.field.set(s, 0);
    } else if (value >= mask.all_out) {
      check.Complaint(
          "General restriction E%d(incorrect value %d): check the documentation for %s intra prediction "
          "modes correct setting.",
          mask.message, static_cast<i32>(value), mask.block);
      // Leaving out all modes turns the block size off. This happens whatever keep_going says, and
      // it is a complaint, not a restriction.
      mask.field.set(s, 0);
    } else {
      // Bit 3 would leave out DC prediction, so it is dropped silently: 15 becomes 7, and 9
      // becomes 1, which allows the block size with all its modes.
      mask.field.set(s, static_cast<i32>(value & ~8u));
    }
  }
}

// Returns the value to keep.
i64 check_luminance(SettingsCheck& check, const char* name, i64 value, i64 max) {
  if (value >= -1 && value <= max) return value;
  check.Restriction(
      "%s restriction E%d(incorrect value %lld): available range for %s is %lld..%lld, default is %lld%s",
      "General", 157, static_cast<long long>(value), name, -1LL, static_cast<long long>(max), -1LL,
      check.ending(". Adjusted to default value."));
  return check.keep_going ? -1 : value;
}

}  // namespace

// Both bounds are inclusive. A value outside them is reported, and the substitute is stored only
// with keep_going; otherwise the bad value stays, and later checks that use the field see it. The
// substitute is not tested against the range, so whoever writes a row must pick one that fits. The
// family is the first word of the message.
void CheckRange(SettingsCheck& check, OutVideoSettings& s, const char* family, const FieldRange& range) {
  const i32 value = range.field.get(s);
  if (value >= range.min && value <= range.max) return;
  check.Restriction(
      "%s restriction E%d(incorrect value %d): available range for %s is %d..%d, default is %d%s", family,
      range.message, value, range.field.name, range.min, range.max, range.substitute,
      check.ending(". Adjusted to default value."));
  if (check.keep_going) range.field.set(s, range.substitute);
}

// Checks the crop rectangle against the coded picture size. Problems here are errors without a
// substitute, so keep_going plays no part, and the only fields changed are offsets that were left
// at -1.
void CheckCropping(SettingsCheck& check, OutVideoSettings& s) {
  constexpr SettingsField kOffsets[] = {field("frame_crop_left_offset"), field("frame_crop_right_offset"),
                                        field("frame_crop_top_offset"), field("frame_crop_bottom_offset")};
  // -1 means "not given". One offset with another value is enough to count as manual cropping, and
  // the result stays in check.crop_given.
  check.crop_given =
      std::any_of(std::begin(kOffsets), std::end(kOffsets), [&](SettingsField f) { return f.get(s) != -1; });
  // Without manual cropping the size need not be a multiple of 16: a height of 1080, which leaves
  // a remainder of 8, passes here. With cropping it has to be given as 1088 with 8 rows cropped.
  if (!check.crop_given) return;

  if (s.def_horizontal_size % 16)
    check.Error(
        "General restriction E%d(incorrect value %d): In case if cropping parameters are manually set "
        "def_horizontal_size must be multiple of 16 (H.264 requirements). No adjustment available.",
        6, s.def_horizontal_size);
  // Macroblocks are 16 rows high, and in interlaced coding each of the two fields needs whole
  // macroblock rows, which makes 32 rows per frame. 1088 meets both, as it is 34 * 32.
  const i32 rows = s.interlace_mode ? 32 : 16;
  if (s.def_vertical_size % rows)
    check.Error(
        "General restriction E%d(incorrect value %d): In case if cropping parameters are manually set "
        "def_vertical_size must be multiple of %d for %s encoding (H.264 requirements). No adjustment "
        "available.",
        7, s.def_vertical_size, rows, s.interlace_mode ? "interlaced or MBAFF" : "progressive");

  constexpr i32 unit = 2;  // of 4:2:0 and 4:2:2: nothing else gets past the profile check
  for (SettingsField offset : kOffsets) {
    // The offsets that were not given become 0 so that they count as "no cropping on this side". A
    // -1 left in place would fail the sign test below.
    if (offset.get(s) == -1) offset.set(s, 0);
    const i32 value = offset.get(s);
    // The sign needs its own test, because the remainder alone would accept an even negative
    // number: -2 % 2 is 0.
    if (value < 0 || value % unit)
      check.Error(
          "General restriction E%d(incorrect value %d): %s must be positive number is multiple of %d for %s "
          "%s encoding (H.264 requirements). No adjustment available.",
          155, value, offset.name, unit, chroma_name(s.chroma_format),
          picture_structure_name(s.interlace_mode));
  }

  // 64 bits keep the subtractions below from overflowing when an offset is a large negative
  // number.
  const i64 right = s.frame_crop_right_offset, bottom = s.frame_crop_bottom_offset;
  if (right >= s.def_horizontal_size)
    check.Error(
        "General restriction E%d(incorrect value %d): frame_crop_right_offset must be less than "
        "def_horizontal_size. No adjustments available.",
        155, s.frame_crop_right_offset);
  // The two sides together must leave at least one column. With a width of 1920 and a right offset
  // of 8, a left offset of 1910 passes and 1912 fails.
  if (s.frame_crop_left_offset >= s.def_horizontal_size - right)
    check.Error(
        "General restriction E%d(incorrect value %d): frame_crop_left_offset must be less than "
        "(def_horizontal_size - frame_crop_right_offset). No adjustments available.",
        155, s.frame_crop_left_offset);
  if (bottom >= s.def_vertical_size)
    check.Error(
        "General restriction E%d(incorrect value %d): frame_crop_bottom_offset must be less than "
        "def_vertical_size. No adjustments available.",
        155, s.frame_crop_bottom_offset);
  // The same rule for rows: at a height of 1088 with a bottom offset of 8, the top offset must
  // stay below 1080.
  if (s.frame_crop_top_offset >= s.def_vertical_size - bottom)
    check.Error(
        "General restriction E%d(incorrect value %d): frame_crop_top_offset must be less than "
        "(def_vertical_size - frame_crop_bottom_offset). No adjustments available.",
        155, s.frame_crop_top_offset);
}

// Checks the fields one after another, without stopping at a bad one. The order matters: several
// bounds and substitutes are taken from fields checked earlier, such as profile_id,
// vbv_buffer_units, max_quant, buffering, idr_interval and aux_format_idc. When moving a line,
// keep it behind the fields it reads, or its bound may come from a value that has not been
// corrected yet.
void CheckValueRanges(SettingsCheck& check, OutVideoSettings& s) {
  // Any nonzero value, negative ones included, becomes 1 without a message, so code further on can
  // rely on 0 or 1.
  for (SettingsField flag : kFlags) flag.set(s, flag.get(s) != 0);

  check_range(check, s, {field("profile_id"), 1, 0, 5, 0});
  check_level_code(check, s);
  check_range(check, s, {field("idr_interval"), 3, 0, 300, 33});
  // Zero is quietly read as 1. Without this it would be reported as E4 and replaced by 3.
  if (s.reordering_delay == 0) s.reordering_delay = 1;
  check_range(check, s, {field("reordering_delay"), 4, 1, 11, 3});
  check_ranges(check, s, kGopRanges);
  check_frame_rate(check, s);

  check_ranges(check, s, kRateRanges);
  // The upper limit depends on the unit of the buffer size, so this has to follow kRateRanges,
  // which checks vbv_buffer_units.
  check_range(check, s,
              {field("bit_rate_buffer_size"), 18, 0, s.vbv_buffer_units == 0 ? 268435454 : kMax, 6000000});
  check_without_zero(check, s, {field("bit_rate"), 19, 0, kMax, 6000000});
  check_without_zero(check, s, {field("max_bit_rate"), 20, 0, kMax, 11500000});
  check_range(check, s, {field("inter_search_shape"), 21, 0, 1, 0});
  check_range(check, s, {field("entropy_coding_mode"), 22, 0, 1, 1});
  // The substitute is a comparison used as a number: 0 for the baseline profile, 1 for the others.
  check_range(check, s, {field("use_hadamard_transform"), 23, 0, 2, s.profile_id != kBaselineId});
  check_without_zero(check, s, {field("sar_width"), 24, -1, 65535, 1});
  check_without_zero(check, s, {field("sar_height"), 25, -1, 65535, 1});
  check_range(check, s, {field("video_format"), 26, -1, 5, 2});
  check_range(check, s, {field("video_full_range"), 27, 0, 2, 2});
  check_not_negative(check, s, field("vbv_buffer_fullness"), 30);
  check_not_negative(check, s, field("vbv_buffer_fullness_trg"), 31);
  check_not_negative(check, s, field("cpb_removal_delay"), 33);
  check_scale(check, s, field("bit_rate_scale"), 34);
  check_scale(check, s, field("cpb_size_scale"), 35);
  check_frame_sizes(check, s);
  check_not_negative(check, s, field("smooth_factor"), 40);

  check_ranges(check, s, kFilterRanges);
  check_not_negative(check, s, field("adaptive_deblocking"), 45);
  check_range(check, s, {field("video_type"), 46, 0, kVideoTypes - 1, 0});
  // With an interlace_mode of 1 the range shrinks to 0..0, so any pulldown is rejected.
  check_range(check, s, {field("video_pulldown_flag"), 47, 0, s.interlace_mode == 1 ? 0 : 8, 0});
  check_range(check, s, {field("stream_type"), 53, 0, 3, 2});
  check_without_zero(check, s, {field("bit_depth_luma"), 54, 0, 10, 8});
  check_without_zero(check, s, {field("bit_depth_chroma"), 55, 0, 10, 8});
  check_range(check, s, {field("chroma_format"), 56, 2, 4, 2});
  check_range(check, s, {field("pic_init_qp"), 57, 0, 51, 0});
  check_range(check, s, {field("pic_init_qs"), 58, 0, 51, 0});
  check_range(check, s, {field("vui_presentation"), 59, 0, 2047, 0});
  check_ranges(check, s, kStreamRanges);
  check_not_negative(check, s, field("timestamp_offset"), 63);
  check_range(check, s, {field("write_pic_par_set"), 67, 0, 2, 0});
  check_range(check, s, {field("log2_max_poc"), 68, 4, 16, 8});
  // Zero is kept as a special value and skips the check, since the range starts at 4. The
  // substitute for a bad value depends on idr_frequency: 16 if that is 0, else 8.
  if (s.log2_max_frame_num != 0)
    check_range(check, s, {field("log2_max_frame_num"), 69, 4, 16, s.idr_frequency == 0 ? 16 : 8});
  // A FieldRange can't express a gap, and 1 between the two accepted values must be refused, so
  // this check is written out.
  if (s.pic_order_cnt_type != 0 && s.pic_order_cnt_type != 2) {
    check.Restriction(
        "General restriction E%d(incorrect value %d): pic_order_cnt_type can be equal only to 0 or 2, "
        "default is 0%s",
        70, s.pic_order_cnt_type, check.ending(". Adjusted to default value."));
    if (check.keep_going) s.pic_order_cnt_type = 0;
  }

  check_ranges(check, s, kSeiRanges);
  // A negative slice_arg is left as it is, without a message. Otherwise the upper bound follows
  // from the picture height and from whether the coding is progressive.
  if (s.slice_arg >= 0)
    check_range(check, s,
                {field("slice_arg"), 81, 0, mbs_for_height(s.def_vertical_size, s.interlace_mode == 0), 1});
  check_ranges(check, s, kToolRanges);
  check_without_zero(check, s, {field("pic_ar_x"), 91, -1, 1024, -1});
  check_without_zero(check, s, {field("pic_ar_y"), 92, -1, 1024, -1});
  check_ranges(check, s, kRuntimeRanges);
  // Uses max_quant as just checked by kRuntimeRanges. A max_quant of 0 leaves 0 as the only
  // accepted minimum.
  check_range(check, s, {field("min_quant"), 99, 0, s.max_quant, 0});
  check_not_negative(check, s, field("max_slice_size"), 100);
  check_range(check, s, {field("encoding_buffering"), 101, 0, s.buffering, 0});
  check_ranges(check, s, kInputRanges);

  // The shortest distance can't exceed the longest: an idr_interval of 33 allows 1..33. An
  // idr_interval of 0 sets no upper limit.
  check_range(check, s, {field("min_idr_interval"), 109, 1, s.idr_interval > 0 ? s.idr_interval : kMax, 1});
  check_not_negative(check, s, field("idr_frequency"), 111);
  check_range(check, s, {field("field_order"), 112, 0, 1, 0});
  check_range(check, s, {field("constrained_ref_list"), 119, 0, 2, 0});
  check_intra_masks(check, s);

  check_ranges(check, s, kDecisionRanges);
  if (s.black_norm_level >= 0) {
    // The smaller of the two depths decides: 8 and 10 give 8, so the highest level is 255. The
    // clamp keeps the shift below defined, because with keep_going off a rejected depth, even a
    // negative one, may still be in the field.
    const i32 depth = std::clamp(std::min(s.bit_depth_luma, s.bit_depth_chroma), 1, 10);
    check_range(check, s, {field("black_norm_level"), 134, 0, (1 << depth) - 1, 0});
  }
  check_ranges(check, s, kPictureRanges);
  // With an aux_format_idc above 0 the depth must be 8..10; otherwise lower values down to 0 pass
  // as well, since no auxiliary picture needs them.
  check_range(check, s, {field("bit_depth_aux"), 138, s.aux_format_idc > 0 ? 8 : 0, 10, 8});
  check_ranges(check, s, kDisplayRanges);
  auto& display = s.mastering_display_metadata;
  display.max_display_mastering_luminance = check_luminance(
      check, "max_display_mastering_luminance", display.max_display_mastering_luminance, 4294967295);
  // The maximum was stored just before and serves as the bound here. If it is -1, the range is
  // -1..-1 and a minimum of 50 is reported, so a minimum can't be given without a maximum.
  display.min_display_mastering_luminance =
      check_luminance(check, "min_display_mastering_luminance", display.min_display_mastering_luminance,
                      display.max_display_mastering_luminance);
  check_ranges(check, s, kLightRanges);
}

}  // namespace h264
