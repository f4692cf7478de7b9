// The stages of a check that compare fields with each other: profile, colour, SEI messages, coding tools.
#include <algorithm>
#include <cmath>
#include <iterator>
#include <span>

#include "settings/check/checks.h"
#include "settings/levels.h"

namespace h264 {
namespace {

// A tool that another setting leaves only one value: corrected in every mode, and nothing to count.
void allow_only(SettingsCheck& check, OutVideoSettings& s, SettingsField field, i32 value, int message,
                const char* condition, const char* text) {
  const i32 found = field.get(s);
  if (found == value) return;
  // Info prints even while defaults are filled, so the silence has to be kept here. The value is
  // set either way, whatever keep_going says.
  if (!check.defaults_mode)
    check.Info("Logical restriction E%d(incorrect value %d): if %s %s can be equal only to %d. Adjusted.",
               message, found, condition, text, value);
  field.set(s, value);
}

void allow_only(SettingsCheck& check, OutVideoSettings& s, SettingsField field, i32 value, int message,
                const char* condition) {
  allow_only(check, s, field, value, message, condition, field.name);
}

// Each entry gives message number, minimum, maximum and substitute. Where minimum and maximum
// agree the profile leaves one value: a reordering_delay of 1 means no B pictures.
constexpr FieldRange kBaselineRanges[] = {
    {field("interlace_mode"), 5, 0, 0, 0},      {field("entropy_coding_mode"), 22, 0, 0, 0},
    {field("reordering_delay"), 4, 1, 1, 1},    {field("cb_offset"), 84, -12, 12, 0},
    {field("cr_offset"), 85, -12, 12, 0},       {field("me_weighted_p_mode"), 87, 0, 0, 0},
    {field("me_weighted_b_mode"), 88, 0, 0, 0},
};

// The encoder codes luma and chroma with one depth.
void unify_bit_depth(SettingsCheck& check, OutVideoSettings& s) {
  // The larger depth wins, and 0 or anything else below 8 counts as 8: luma 8 with chroma 10 makes
  // both 10.
  const i32 depth = std::max({s.bit_depth_luma, s.bit_depth_chroma, 8});
  allow_only(check, s, field("bit_depth_luma"), depth, 54, "one bit depth is used for luma and chroma");
  allow_only(check, s, field("bit_depth_chroma"), depth, 55, "one bit depth is used for luma and chroma");
  // The level has to be a sample value of the common depth: at most 255 with 8 bits, 1023 with 10.
  s.black_norm_level = std::min(s.black_norm_level, (1 << depth) - 1);
}

void check_without_own_thread(SettingsCheck& check, OutVideoSettings& s) {
  if (s.detach_thread != 0) return;
  constexpr const char* kCondition = "detach_thread is set to 0";
  allow_only(check, s, field("vcsd_mode"), 0, 79, kCondition);
  allow_only(check, s, field("buffering"), 0, 97, kCondition);
  allow_only(check, s, field("num_parallel_pics"), 1, 152, kCondition);
}

// The order matters: b_slice_reference is settled before the pyramid rule reads it. With no B
// pictures the reference flag is cleared first, and the pyramid flag falls with the first rule
// that applies; the later ones then find 0 and print nothing.
void check_b_pictures(SettingsCheck& check, OutVideoSettings& s, i32 b_pictures) {
  constexpr const char* kOff = "usage of B slices is off";
  if (b_pictures == 0)
    allow_only(check, s, field("b_slice_reference"), 0, 82, kOff, "b_slice_reference flag");
  // A reordering_delay of 3 means two B pictures and no pyramid; 4 means three, and the pyramid
  // may stay.
  if (b_pictures < 3)
    allow_only(check, s, field("b_slice_pyramid"), 0, 83, "number of B frames is less than 3",
               "b_slice_pyramid flag");
  if (!s.b_slice_reference)
    allow_only(check, s, field("b_slice_pyramid"), 0, 83, "usage of Bref is off", "b_slice_pyramid flag");
  if (b_pictures == 0) {
    allow_only(check, s, field("me_weighted_b_mode"), 0, 88, kOff, "me_weighted_b_mode flag");
    allow_only(check, s, field("adaptive_b_frames"), 0, 110, kOff, "adaptive_b_frames flag");
    allow_only(check, s, field("leading_b_frames"), 0, 115, kOff, "leading_b_frames flag");
  }
  if (s.isolated_gops)
    allow_only(check, s, field("leading_b_frames"), 0, 115, "isolated_gops is on", "leading_b_frames flag");
}

// Has to follow check_b_pictures, whose corrected flags it reads. With B references the minimum is
// half the reordering delay, 4 for a delay of 8.
void check_reference_count(SettingsCheck& check, OutVideoSettings& s, i32 b_pictures) {
  i32 min = s.reordering_delay / 2;
  // Without B references, B pictures need two reference frames, one for each direction. P pictures
  // need one, and a stream with idr_interval 1 needs none: the comparison yields 1 or 0.
  if (!s.b_slice_reference && !s.b_slice_pyramid) min = b_pictures > 0 ? 2 : s.idr_interval > 1;
  if (s.num_reference_frames >= min) return;
  check.Restriction(
      "Logical restriction E%d(incorrect value %d): for current stream configuration num_reference_frames "
      "should be at least %d%s",
      9, s.num_reference_frames, min, check.ending());
  if (check.keep_going) s.num_reference_frames = min;
}

// With a constant quantiser nothing steers the frame sizes, so buffer rules and size bounds are
// dropped. This happens whether or not the check keeps going, and none of it counts as an error.
void check_constant_quantiser(SettingsCheck& check, OutVideoSettings& s) {
  auto any = [](const i32(&sizes)[4]) {
    return std::any_of(sizes, sizes + 4, [](i32 size) { return size != 0; });
  };
  if (s.hrd_preview) {
    check.Info("HRD preview feature should be disabled when ConstQ mode is used. Adjusted.");
    // encoding_buffering goes along with the preview, so the rule for it in check_rate_mode finds
    // nothing more to report.
    s.hrd_preview = s.encoding_buffering = 0;
  }
  if (s.hrd_maintain) {
    check.Info("HRD maintenance should be disabled when ConstQ mode is chosen. Adjusted.");
    s.hrd_maintain = 0;
  }
  if (any(s.min_frame_size))
    check.Info("Minimum frame sizes cannot be set when ConstQ mode is chosen. Set to zero.");
  if (any(s.max_frame_size))
    check.Info("Maximum frame sizes cannot be set when ConstQ mode is chosen. Set to zero.");
  std::fill_n(s.min_frame_size, 4, 0);
  std::fill_n(s.max_frame_size, 4, 0);
}

// Each step relies on the one before: the constant quantiser may clear hrd_preview and
// hrd_maintain, CBR sets hrd_maintain, and only then is it known which HRD flags may stay in
// vui_presentation.
void check_rate_mode(SettingsCheck& check, OutVideoSettings& s) {
  constexpr i32 kCbr = 0, kConstantQuantiser = 1, kVbr = 2;

  if (s.bit_rate_mode == kConstantQuantiser) check_constant_quantiser(check, s);
  if (!s.hrd_preview)
    allow_only(check, s, field("encoding_buffering"), 0, 101, "hrd_preview is switched off");
  if (s.bit_rate_mode == kCbr)
    allow_only(check, s, field("hrd_maintain"), 1, 37, "CBR mode is set", "hrd_maintain flag");
  // The allowed value is the present one without the two HRD bits. If neither is set it equals
  // what is there, and allow_only does nothing; the other presentation bits survive.
  if (!s.hrd_maintain)
    allow_only(check, s, field("vui_presentation"),
               static_cast<i32>(s.vui_presentation & ~(kVuiNalHrd | kVuiVclHrd)), 59, "hrd_maintain is off");
  // Comes after the masking, so a NAL HRD flag that was just removed doesn't force the message on.
  if (s.vui_presentation & kVuiNalHrd)
    allow_only(check, s, field("write_pic_timing_sei"), 1, 76, "writing of picture structure info is on");

  // With CBR the peak is the rate itself; whatever the host gave as max_bit_rate is replaced
  // without a message.
  if (s.bit_rate_mode == kCbr) s.max_bit_rate = s.bit_rate;
  // Equal rates pass. With 8000000 against a maximum of 6000000 the bit rate comes down to
  // 6000000; the maximum is never raised.
  if (s.bit_rate_mode == kVbr && s.hrd_maintain && s.bit_rate > s.max_bit_rate) {
    check.Restriction(
        "Logical restriction E%d(incorrect value %d): when using VBR mode and hrd_maintain is set bit rate "
        "should be less than max_bit_rate(%d)%s",
        19, s.bit_rate, s.max_bit_rate, check.ending(". Adjusted to max_bit_rate."));
    if (check.keep_going) s.bit_rate = s.max_bit_rate;
  }
}

// Only modes 1, 2, 4 and 5 are tied to a frame rate; other values pass untouched. The rate is
// rounded to a code first, so 29.97 and 30000/1001 both match 2997, while 23.976 becomes 2398 and
// the pulldown is switched off.
void check_pulldown(SettingsCheck& check, OutVideoSettings& s) {
  const i32 mode = s.video_pulldown_flag;
  if (mode != 1 && mode != 2 && mode != 4 && mode != 5) return;
  constexpr long kRates[] = {2997, 3000, 5993, 5994, 6000};
  const double frame_rate = s.frame_rate;
  if (std::find(std::begin(kRates), std::end(kRates), std::lround(frame_rate * 100)) != std::end(kRates))
    return;
  check.Restriction(
      "Logical restriction E%d(incorrect value %d): invalid frame_rate (%f)/pulldown combination%s", 47, mode,
      frame_rate, check.ending(". Adjusted to VIDEO_PULLDOWN_NONE."));
  if (check.keep_going) s.video_pulldown_flag = 0;
}

// The smallest k of 4 to 16 with 2^k >= value, or 16.
i32 bits_for(i64 value) {
  // H.264 codes both counter lengths as an offset from 4 and allows at most 16. For 132 the loop
  // stops at 8, since 128 is too small and 256 is enough; a value above 65536 still gives 16.
  i32 k = 4;
  while (k < 16 && (i64{1} << k) < value) ++k;
  return k;
}

void check_counters(SettingsCheck& check, OutVideoSettings& s) {
  // A decoder sees only the low bits of the picture order count and takes the nearest match, so
  // the range has to be at least twice the largest step. A step of 10 asks for 20 values, hence 5
  // bits.
  const i32 smallest = bits_for(2 * i64{largest_poc_step(s.reordering_delay, s.b_slice_reference)});
  if (s.log2_max_poc < smallest || s.log2_max_poc > 16) {
    check.Restriction(
        "Logical restriction E%d(incorrect value %d): log2_max_poc should be in the range of [%d..16] for "
        "reordering delay %d%s",
        68, s.log2_max_poc, smallest, s.reordering_delay, check.ending());
    // The nearest bound is taken: a length that is too short becomes `smallest`, one above 16
    // becomes 16.
    if (check.keep_going) s.log2_max_poc = std::clamp(s.log2_max_poc, smallest, 16);
  }
  // 0 leaves the choice to the check. The length is made to cover idr_frequency times
  // idr_interval: 4 times 33 is 132, which gives 8 bits. With an idr_frequency of 0 there is no
  // such product, and the longest counter is taken. The product is formed in 64 bits because two
  // i32 values could overflow.
  if (s.log2_max_frame_num == 0)
    s.log2_max_frame_num = s.idr_frequency == 0 ? 16 : bits_for(i64{s.idr_frequency} * s.idr_interval);
}

// Only PQ, value 16, counts here, and both depths must be exactly 10. HLG, value 18, doesn't.
bool codes_hdr(const OutVideoSettings& s) {
  return s.transfer_characteristics == 16 && s.bit_depth_luma == 10 && s.bit_depth_chroma == 10;
}

// The order is relied on: CheckSeiAssignment pairs the first six with its own list of names and
// takes 6 and 7 as the white point. The two luminances aren't here; they are handled one by one.
constexpr SettingsField kDisplayFields[] = {
    field("mastering_display_metadata.display_primaries_x", 0),
    field("mastering_display_metadata.display_primaries_x", 1),
    field("mastering_display_metadata.display_primaries_x", 2),
    field("mastering_display_metadata.display_primaries_y", 0),
    field("mastering_display_metadata.display_primaries_y", 1),
    field("mastering_display_metadata.display_primaries_y", 2),
    field("mastering_display_metadata.white_point_x"),
    field("mastering_display_metadata.white_point_y"),
};
constexpr SettingsField kLightFields[] = {
    field("content_light_level.max_content_light_level"),
    field("content_light_level.max_pic_average_light_level"),
};

// A field that holds -1 was not given; 0 counts as a value.
i64 count_given(const OutVideoSettings& s, std::span<const SettingsField> fields) {
  return std::count_if(fields.begin(), fields.end(), [&](SettingsField f) { return f.get(s) != -1; });
}

// Metadata is all there, or not written.
void check_hdr_metadata(SettingsCheck& check, OutVideoSettings& s) {
  auto& display = s.mastering_display_metadata;
  // Eight fields and two luminances make ten values. None at all is fine and means no message.
  const i64 display_values = count_given(s, kDisplayFields) +
                             (display.max_display_mastering_luminance != -1) +
                             (display.min_display_mastering_luminance != -1);
  // An incomplete set is dropped as a whole, even when the check doesn't keep going: with only the
  // white point given the count is 2, and all ten values go back to -1.
  if (display_values > 0 && display_values < 10) {
    check.Restriction(
        "Logical restriction E%d: Mastering display metadata is set incorrectly. All values should be "
        "assigned a meaningful value. SMPTE 2086 SEI message won't be written.",
        157);
    for (SettingsField f : kDisplayFields) f.set(s, -1);
    display.max_display_mastering_luminance = display.min_display_mastering_luminance = -1;
  } else if (display_values == 10 && !codes_hdr(s)) {
    // A complete set that doesn't suit the coding is only warned about; its values stay.
    check.Warning(
        "Warning: mastering metadata does not make sense without 10 bit encoding or PQ transfer "
        "characteristics set (transfer_characteristics == 16).");
  }

  // The same rule for a pair: one value without the other is dropped, two are kept.
  const i64 light_values = count_given(s, kLightFields);
  if (light_values == 1) {
    check.Restriction(
        "Logical restriction E%d: Data for Content Light Level SEI message is set incorrectly. All values "
        "should be assigned to meaningful value. Content Light Level SEI message won't be written.",
        158);
    for (SettingsField f : kLightFields) f.set(s, -1);
  } else if (light_values == 2 && !codes_hdr(s)) {
    check.Warning(
        "Warning: content light level metadata does not make sense without 10 bit encoding or PQ transfer "
        "characteristics set (transfer_characteristics == 16).");
  }
}

// Unlike allow_only this is an error that counts, and the value is replaced only when the check
// keeps going. While defaults are filled Restriction is silent, but the replacement still takes
// place.
void refuse_value(SettingsCheck& check, OutVideoSettings& s, SettingsField field, const char* text,
                  i32 allowed, int message) {
  const i32 value = field.get(s);
  if (value == allowed) return;
  check.Restriction("Preset restriction E%d(incorrect value %d): for %s %s should be equal to %d%s", message,
                    value, preset_name(check.id), text, allowed, check.ending());
  if (check.keep_going) field.set(s, allowed);
}

// Returns the value to store instead of writing it, so the caller assigns the result in either
// case. Without keep_going that is the value it passed in, and the record stays as it was.
i64 refuse_luminance(SettingsCheck& check, const char* text, i64 value) {
  if (value == -1) return value;
  check.Restriction("Preset restriction E%d(incorrect value %lld): for %s %s should be equal to %lld%s", 157,
                    static_cast<long long>(value), preset_name(check.id), text, -1LL, check.ending());
  return check.keep_going ? -1 : value;
}

}  // namespace

void CheckProfileRestrictions(SettingsCheck& check, OutVideoSettings& s) {
  // Comes first, so that the later stages see a reordering_delay and an interlace_mode that
  // Baseline permits, where the check corrects.
  if (s.profile_id == kBaselineId)
    for (const FieldRange& range : kBaselineRanges) CheckRange(check, s, "Baseline", range);

  const char* profile = profile_name(s.profile_id);
  // The profiles are compared by number, so this relies on the order of their ids. From High10 up
  // 10 bits are allowed, below it 8. A depth of 0 passes here and becomes 8 in unify_bit_depth.
  const i32 depth = s.profile_id >= kHigh10Id ? 10 : 8;
  // Below High only chroma_format 2 passes; from High on 1 is allowed too, and High422 alone
  // reaches 3.
  const i32 min_chroma = s.profile_id < kHighId ? 2 : 1, max_chroma = s.profile_id == kHigh422Id ? 3 : 2;
  CheckRange(check, s, profile, {field("bit_depth_luma"), 54, 0, depth, 8});
  CheckRange(check, s, profile, {field("bit_depth_chroma"), 55, 0, depth, 8});
  CheckRange(check, s, profile, {field("chroma_format"), 56, min_chroma, max_chroma, 2});
  // The 8x8 tools came with the High profile. They go through allow_only, so they are switched off
  // even when the check only reports.
  if (s.profile_id < kHighId) {
    allow_only(check, s, field("enable_intra_8x8"), 0, 121, "profile_id is less than High Profile");
    allow_only(check, s, field("enable_inter_8x8"), 0, 125, "profile_id is less than High Profile");
  }
}

void CheckColourRestrictions(SettingsCheck& check, OutVideoSettings& s) {
  CheckRange(check, s, "General", {field("colour_primaries"), 49, 0, 22, 1});
  CheckRange(check, s, "General", {field("matrix_coefficients"), 51, 0, 11, 1});
  CheckRange(check, s, "General", {field("transfer_characteristics"), 50, 0, 18, 1});
  // Read after the range check, which may just have replaced a value above 18 with 1.
  const i32 transfer = s.transfer_characteristics;
  // One depth above 8 is enough, because unify_bit_depth raises the other to match. Luma 10 with
  // chroma 8 therefore keeps its transfer characteristics.
  if (s.bit_depth_luma > 8 || s.bit_depth_chroma > 8 || (transfer != 16 && transfer != 18)) return;
  check.Restriction(
      "General restriction E%d(incorrect value %d): HLG and PQ values for transfer_characteristics are only "
      "available with 10 bit colour%s",
      50, transfer, check.ending(". Adjusted to BT.709."));
  if (check.keep_going) s.transfer_characteristics = 1;
}

void CheckSeiAssignment(SettingsCheck& check, OutVideoSettings& s) {
  if (check.refuse_hdr_sei) {
    constexpr const char* kPrimaries[] = {"mastering_display_metadata.display_primaries_x[0]",
                                          "mastering_display_metadata.display_primaries_x[1]",
                                          "mastering_display_metadata.display_primaries_x[2]",
                                          "mastering_display_metadata.display_primaries_y[0]",
                                          "mastering_display_metadata.display_primaries_y[1]",
                                          "mastering_display_metadata.display_primaries_y[2]"};
    // The names must stand in the order of kDisplayFields: entry i of one describes entry i of the
    // other.
    for (int i = 0; i < 6; ++i) refuse_value(check, s, kDisplayFields[i], kPrimaries[i], -1, 157);
    auto& display = s.mastering_display_metadata;
    display.max_display_mastering_luminance =
        refuse_luminance(check, "mastering_display_metadata.max_display_mastering_luminance",
                         display.max_display_mastering_luminance);
    display.min_display_mastering_luminance =
        refuse_luminance(check, "mastering_display_metadata.min_display_mastering_luminance",
                         display.min_display_mastering_luminance);
    refuse_value(check, s, kDisplayFields[6], "mastering_display_metadata.white_point_x", -1, 157);
    refuse_value(check, s, kDisplayFields[7], "mastering_display_metadata.white_point_y", -1, 157);
    refuse_value(check, s, kLightFields[0], "content_light_level.max_content_light_level,   ", -1, 158);
    refuse_value(check, s, kLightFields[1], "content_light_level.max_pic_average_light_level", -1, 158);
  }
  if (check.refuse_settings_info)
    refuse_value(check, s, field("write_settings_info"), "write_settings_info", 0, 77);
}

// The order of the rules is part of the result: most read fields that an earlier one may have
// changed. A new rule belongs after those that settle its inputs and before those that read what
// it sets.
void CheckCrossLogical(SettingsCheck& check, OutVideoSettings& s) {
  // A delay of 4 means three B pictures in a row, 1 means none, and 0 or less is treated like 1.
  // No rule below changes reordering_delay, so the number holds to the end.
  const i32 b_pictures = std::max(s.reordering_delay, 1) - 1;
  unify_bit_depth(check, s);
  if (s.idr_interval == 1) {
    allow_only(check, s, field("me_weighted_p_mode"), 0, 87, "usage of P slices is off");
    allow_only(check, s, field("vcsd_mode"), 0, 79, "only I pictures in a stream");
  }
  // Without a search there is only the 16x16 shape and no subpixel refinement. The shape set here
  // also triggers the fast_sub_block_me rule further down.
  if (s.search_range == 0) {
    allow_only(check, s, field("me_subpel_mode"), 0, 86, "search range equals to 0");
    allow_only(check, s, field("inter_search_shape"), 0, 21, "search range equals to 0");
  }
  // Has to precede check_without_own_thread: B pictures turn detach_thread on, and the limits for
  // running without it then no longer apply.
  if (b_pictures > 0) allow_only(check, s, field("detach_thread"), 1, 103, "B-slices are enabled");
  check_without_own_thread(check, s);
  check_b_pictures(check, s, b_pictures);
  check_reference_count(check, s, b_pictures);
  // H.264 type 0 sends the order of each picture explicitly; with type 2 output order is decoding
  // order, which B pictures break.
  if (b_pictures > 0) allow_only(check, s, field("pic_order_cnt_type"), 0, 70, "usage of B slices is on");
  // The picture's aspect ratio gives way to the sample's: -1 marks it as not given. Width and
  // height are treated separately.
  if (s.sar_width > 0) allow_only(check, s, field("pic_ar_x"), -1, 91, "sample aspect ratio is set");
  if (s.sar_height > 0) allow_only(check, s, field("pic_ar_y"), -1, 92, "sample aspect ratio is set");
  if (s.inter_search_shape == 0)
    allow_only(check, s, field("fast_sub_block_me"), 0, 117, "16x16 search shape is used");
  // Comes before check_rate_mode, which reads hrd_preview and would otherwise judge
  // encoding_buffering by a value about to be cleared.
  if (s.detach_thread == 0) {
    allow_only(check, s, field("hrd_preview"), 0, 41, "detach_thread is set to 0");
    allow_only(check, s, field("encoding_buffering"), 0, 101, "detach_thread is set to 0");
  }
  check_rate_mode(check, s);
  check_pulldown(check, s);

  // Tested after the profile stage may have taken 8x8 away. One mode is switched on even when the
  // check doesn't keep going, and it isn't counted as an error.
  if (!s.enable_intra_big && !s.enable_intra_8x8 && !s.enable_intra_4x4) {
    check.Complaint("All intra prediction modes are disabled. %s will be switched on and used for encoding.",
                    check.falls_back_to_8x8 ? "8x8" : "4x4");
    (check.falls_back_to_8x8 ? s.enable_intra_8x8 : s.enable_intra_4x4) = 1;
  }
  if (s.deinterlacing_mode && s.interlace_mode == 1)
    check.Warning(
        "Warning: Interlaced encoding of deinterlaced frames gives poor quality (deinterlacing_mode and "
        "interlace_mode are switched on).");
  // Needs the b_slice_reference that check_b_pictures has settled, since the largest picture order
  // step depends on it.
  check_counters(check, s);
  // Raises a lower stream_type to 2 without a message; higher values are kept.
  if (s.write_seq_end_code && s.stream_type < 2) s.stream_type = 2;
  check_hdr_metadata(check, s);
}

}  // namespace h264
