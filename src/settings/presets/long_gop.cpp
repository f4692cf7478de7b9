// Presets of camera formats with long groups of pictures.
#include <algorithm>
#include <iterator>

#include "settings/presets/makers.h"

namespace h264 {
namespace {

// Fills in default encoder settings for two H.264 camera families, XAVC and P2, and holds the
// settings to their limits. A preset object refers to one row of a constant class table, chosen by
// id, which supplies the profile, the allowed formats and the rates. CheckPresetPrimary matches
// the request against those formats, and later steps derive their values from class_ and
// combination(). ApplyProfileDefaults writes the general defaults first and the narrower ones over
// them. CheckPresetRestrictions goes through finished settings, reports misfits and corrects them
// where keep_going is set. Picture rates are in hundredths, so 2997 means 29.97 a second.
enum Structure : i32 { kProgressive, kFields };

// A second of pictures, but an even number of them and a multiple of 12 where that is close.
i32 pictures_a_second(i32 rate) {
  // The rows must rise, because the first one that rate does not exceed wins: 2398, 2400 and 2500
  // give 24, while 2997 gives 30.
  constexpr i32 kCounts[][2] = {{2500, 24}, {2997, 30},  {5000, 48},
                                {5994, 60}, {10000, 96}, {11988, 120}};  // up to a rate
  for (const auto& [up_to, count] : kCounts)
    if (rate <= up_to) return count;
  // Of the formats below only those at 20000 get here: XAVC does not ask above that rate and P2
  // ends at 5994.
  return 192;
}

// ---- XAVC

// The bit rates of a format. What a host asks for is raised to the next one.
struct RateClass {
  // Also the key by which format_class() finds the row of a format, so it stays a round figure
  // while bit_rate lies slightly below it.
  i32 up_to;  // bit/s
  // The H.264 stream stores a rate as a count of 64 << bit_rate_scale, so rate and scale must
  // change together: with scale 8 the unit is 16384, and 11474 of them make 187990016, the most
  // that fits under 188000000.
  i32 bit_rate, bit_rate_scale;
  // The buffer is counted in units of 16 << cpb_size_scale: with scale 6, 192000000 is 187500
  // units of 1024 bits.
  i32 cpb_size, cpb_size_scale;   // bits
  bool own_formats_only = false;  // the others use the class of their format
};
constexpr RateClass k4kRates[] = {
    {188000000, 187990016, 8, 192000000, 6},
    {300000000, 299991040, 9, 299999232, 7},
};
// Rows marked true stand for the format's own class when another format lands on them. 1920x1080
// at 50 with a wish of 30 Mbit/s meets the 40 row and gets its own 80 class, yet a wish of 50 gets
// the 60 row.
constexpr RateClass kHdMp4Rates[] = {
    {40000000, 39997440, 6, 44000000, 4, true}, {60000000, 59998208, 6, 64000000, 4},
    {80000000, 79994880, 7, 83999744, 5, true}, {100000000, 99999744, 7, 104000000, 5},
    {126000000, 125992960, 7, 129999872, 5},    {156000000, 155992064, 8, 160000000, 6, true},
    {188000000, 187990016, 8, 192000000, 6},
};
constexpr RateClass kHdMxfRates[] = {
    {25000000, 24999936, 5, 24999936, 3},
    {35000000, 34996224, 6, 34996224, 4},
    {50000000, 49999872, 6, 49999872, 4},
};
constexpr RateClass k4k422Rates[] = {
    {100000000, 99999744, 7, 99999744, 5},
    {140000000, 139984896, 8, 139984896, 6},
    {200000000, 199999488, 8, 199999488, 6},
};

// A format with its level and the upper end of its rate class.
constexpr ValidCombination xavc(i32 width, i32 height, i32 structure, i32 rate, i32 level, i32 mbit) {
  // The value of mbit must occur as an up_to in the rate table of the same class, since
  // format_class() searches for an equal number and uses what it finds.
  return {.width = width,
          .height = height,
          .structure = structure,
          .rate = rate,
          .level = level,
          .bit_rate = mbit * 1000000};
}
constexpr ValidCombination k4kFormats[] = {
    xavc(3840, 2160, kProgressive, 2500, 51, 188), xavc(3840, 2160, kProgressive, 2398, 51, 188),
    xavc(3840, 2160, kProgressive, 2997, 51, 188), xavc(3840, 2160, kProgressive, 5000, 52, 300),
    xavc(3840, 2160, kProgressive, 5994, 52, 300),
};
constexpr ValidCombination kHdMp4Formats[] = {
    xavc(1920, 1080, kProgressive, 2500, 50, 80),   xavc(1920, 1080, kProgressive, 2398, 50, 80),
    xavc(1920, 1080, kProgressive, 2997, 50, 80),   xavc(1920, 1080, kProgressive, 5000, 50, 80),
    xavc(1920, 1080, kProgressive, 5994, 50, 80),   xavc(1920, 1080, kProgressive, 10000, 51, 156),
    xavc(1920, 1080, kProgressive, 11988, 51, 156), xavc(1920, 1080, kProgressive, 20000, 52, 188),
    xavc(1920, 1080, kProgressive, 23976, 52, 188), xavc(1440, 1080, kProgressive, 2500, 50, 80),
    xavc(1440, 1080, kProgressive, 2398, 50, 80),   xavc(1440, 1080, kProgressive, 2997, 50, 80),
    xavc(1440, 1080, kProgressive, 5000, 50, 80),   xavc(1440, 1080, kProgressive, 5994, 50, 80),
    xavc(1280, 720, kProgressive, 2500, 41, 40),    xavc(1280, 720, kProgressive, 2398, 41, 40),
    xavc(1280, 720, kProgressive, 2997, 41, 40),    xavc(1280, 720, kProgressive, 5000, 41, 40),
    xavc(1280, 720, kProgressive, 5994, 41, 40),    xavc(1280, 720, kProgressive, 10000, 50, 80),
    xavc(1280, 720, kProgressive, 11988, 50, 80),   xavc(1280, 720, kProgressive, 20000, 51, 126),
    xavc(1280, 720, kProgressive, 23976, 51, 126),
};
constexpr ValidCombination kHdMxfFormats[] = {
    xavc(1920, 1080, kProgressive, 2500, 41, 50), xavc(1920, 1080, kProgressive, 2398, 41, 50),
    xavc(1920, 1080, kProgressive, 2997, 41, 50), xavc(1920, 1080, kProgressive, 5000, 42, 50),
    xavc(1920, 1080, kProgressive, 5994, 42, 50), xavc(1920, 1080, kFields, 2500, 41, 50),
    xavc(1920, 1080, kFields, 2997, 41, 50),      xavc(1280, 720, kProgressive, 5000, 41, 50),
    xavc(1280, 720, kProgressive, 5994, 41, 50),
};
constexpr ValidCombination k4k422Formats[] = {
    xavc(3840, 2160, kProgressive, 2500, 51, 200), xavc(3840, 2160, kProgressive, 2398, 51, 200),
    xavc(3840, 2160, kProgressive, 2997, 51, 200), xavc(3840, 2160, kProgressive, 5000, 52, 200),
    xavc(3840, 2160, kProgressive, 5994, 52, 200),
};

struct XavcClass {
  i32 id;
  i32 profile;
  // Both spans only view the constant tables above, which last as long as the program.
  std::span<const ValidCombination> formats;
  std::span<const RateClass> rates;
};
constexpr i32 kXavcHdMp4 = 84, kXavc4k422 = 131;
constexpr XavcClass kXavcClasses[] = {
    {83, kHighId, k4kFormats, k4kRates},
    {kXavcHdMp4, kHighId, kHdMp4Formats, kHdMp4Rates},
    {85, kHigh422Id, kHdMxfFormats, kHdMxfRates},
    {kXavc4k422, kHigh422Id, k4k422Formats, k4k422Rates},
};

// These are starting values that a host can still change. Fields that also occur in kXavcRules
// need the same value there, or the preset would reject its own defaults.
constexpr PresetValue kXavcValues[] = {
    {field("reordering_delay"), 3},
    {field("adaptive_b_frames"), 0},
    {field("num_reference_frames"), 2},
    {field("max_l0_active"), 1},
    {field("max_l1_active"), 1},
    {field("constrained_ref_list"), 2},
    {field("me_weighted_p_mode"), 0},
    {field("log2_max_frame_num"), 5},
    {field("log2_max_poc"), 6},
    {field("idr_frequency"), 2},
    {field("vcsd_mode"), 0},
    {field("use_deblocking_filter"), 0},
    {field("write_single_sei"), 1},
    {field("write_seq_par_set"), 1},
    {field("write_pic_par_set"), 1},
    {field("write_seq_end_code"), 0},
    {field("vui_presentation"), kVuiChosen | kVuiAspectRatio | kVuiTiming | kVuiNalHrd | kVuiVclHrd},
    {field("hrd_preview"), 0},
    {field("buffering"), 0},
    {field("encoding_buffering"), 0},
};
// The last number is the one reported after E in a message: num_reference_frames has 9 here and in
// the P2 check written out by hand.
constexpr PresetRule kXavcRules[] = {
    {field("fixed_frame_rate"), 1, 72},    {field("write_au_delimiters"), 1, 60},
    {field("adaptive_b_frames"), 0, 110},  {field("b_slice_reference"), 0, 82},
    {field("b_slice_pyramid"), 0, 83},     {field("max_l0_active"), 1, 12},
    {field("max_l1_active"), 1, 13},       {field("reordering_delay"), 3, 4},
    {field("num_reference_frames"), 2, 9},
};

class LongXAVC_Preset : public Presets {
 public:
  // The id must be one of those in kXavcClasses, as the search result is dereferenced at once.
  // class_ refers to the table row itself, not to a copy.
  LongXAVC_Preset(HostResourceCallback get_rc, i32 id)
      : Presets(get_rc, id),
        class_(*std::find_if(std::begin(kXavcClasses), std::end(kXavcClasses),
                             [&](const XavcClass& c) { return c.id == id; })) {}

 private:
  i32 bit_depth() const { return class_.profile == kHigh422Id ? 10 : 8; }
  i32 chroma_format() const { return class_.profile == kHigh422Id ? 3 : 2; }

  int CheckPresetPrimary(FormatRequest& request) override {
    return CheckValidCombination(request, class_.formats);
  }

  // The round bit rates given here are not the final ones: SetupBitrateBuffers takes only
  // rate_mode from them and writes the exact figures of the rate class.
  CodingDefaults Defaults(const OutVideoSettings&, const FormatRequest&) override {
    return {.profile = class_.profile,
            .level = combination().level,
            .search_range = 288,
            .references = 3,
            .rate_mode = PublicRateMode::Vbr,
            .bit_rate = combination().bit_rate,
            .max_bit_rate = combination().bit_rate};
  }

  void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                            const FormatRequest& request) override {
    Presets::ApplyProfileDefaults(s, d, request);
    // Comes after the base class so that these values win, and before the next call because it
    // sets kVuiTiming again.
    Write(s, kXavcValues);
    DropTimingAtHighSpeed(s);
    s.chroma_format = chroma_format();
    s.bit_depth_luma = s.bit_depth_chroma = bit_depth();
    s.slice_arg = fewest_slices(s);
    // Pictures 1440 wide have pixels of 4:3, so they are shown 1440 * 4 / 3 = 1920 wide.
    s.sar_width = combination().width == 1440 ? 4 : 1;
    s.sar_height = combination().width == 1440 ? 3 : 1;
    // Above 200 pictures a second the general interval stays.
    if (combination().rate <= 20000) s.idr_interval = pictures_a_second(combination().rate) / 2;
  }

  void SetupBitrateBuffers(OutVideoSettings& s, const CodingDefaults& d) override {
    s.bit_rate_mode = static_cast<i32>(d.rate_mode);
    // The format's own class is the default even where CheckBitRate would accept a higher or lower
    // one.
    SetRateClass(s, format_class());
  }

  void CheckPresetRestrictions(OutVideoSettings& s) override {
    CheckXavcColours(s, bit_depth());
    const PresetRule rules[] = {
        {field("profile_id"), class_.profile, 1},      {field("bit_rate_mode"), 2, 17},
        {field("chroma_format"), chroma_format(), 56}, {field("bit_depth_luma"), bit_depth(), 54},
        {field("bit_depth_chroma"), bit_depth(), 55},
    };
    CheckRules(s, rules);
    // Only id 84 leaves the deblocking filter to the host; its default is off there too.
    if (id != kXavcHdMp4) CheckRule(s, {field("use_deblocking_filter"), 0, 42});
    CheckRules(s, kXavcRules);
    s.wp_all_references = 0;
    PinLevel(s, combination().level, format_name(s).text);
    PinAspectRatio(s, combination().width == 1440 ? 4 : 1, combination().width == 1440 ? 3 : 1);
    CheckSlices(s);
    // Repeated here because the settings may arrive with other flags than ApplyProfileDefaults
    // left in them.
    DropTimingAtHighSpeed(s);
    CheckBitRate(s);
  }

  // Players cannot express 200 and more pictures a second.
  static void DropTimingAtHighSpeed(OutVideoSettings& s) {
    // The factor 100 brings frame_rate to the unit of the format tables. Exactly 200 pictures
    // already lose the timing flag.
    if (s.frame_rate * 100 >= 20000) s.vui_presentation &= ~kVuiTiming;
  }

  // Slices of a picture: so many, or half as many again.
  i32 fewest_slices(const OutVideoSettings& s) const {
    // A field gets half the slices of a frame: level 41 gives 4 for a progressive frame and 2 for
    // a field, level 50 gives 8 for a frame.
    return (combination().level >= 50 ? 8 : 4) / (s.interlace_mode == kFields ? 2 : 1);
  }

  void CheckSlices(OutVideoSettings& s) {
    // The lower count is 2, 4 or 8, so the division is exact and the pairs are 2 or 3, 4 or 6, and
    // 8 or 12.
    const i32 few = fewest_slices(s), many = few * 3 / 2;
    const bool fields = s.interlace_mode == kFields;
    // A count meant for the whole frame is halved without a message: with 2 or 3 allowed, 4
    // becomes 2 and 6 becomes 3. The doubled values never coincide with allowed ones, so a correct
    // count is not halved.
    if (fields && (s.slice_arg == 2 * few || s.slice_arg == 2 * many)) s.slice_arg /= 2;  // of a frame
    if (s.slice_arg == few || s.slice_arg == many) return;
    Error(
        "Preset restriction E%d(incorrect value %d): for %s slice_arg can be equal to %d or %d slices per %s "
        "for level %s%s",
        81, s.slice_arg, name(), few, many, fields ? "picture" : "frame",
        combination().level >= 50 ? "5, 5.1 and 5.2" : "4.1 and 4.2", Adjusted(few));
    if (keep_going) s.slice_arg = few;
  }
  const char* Adjusted(i32 slices) const {
    return ending(slices == 8 ? ". Adjusted to 8." : slices == 4 ? ". Adjusted to 4." : ". Adjusted to 2.");
  }

  const RateClass& format_class() const {
    // Relies on the match between up_to and the format's bit_rate; there is no fallback for a
    // format whose rate is not in the table.
    return *std::find_if(class_.rates.begin(), class_.rates.end(),
                         [&](const RateClass& c) { return c.up_to == combination().bit_rate; });
  }

  static void SetRateClass(OutVideoSettings& s, const RateClass& c) {
    // Average and peak are set to the same rate. The result stays at or below up_to of its row, so
    // checking the settings again finds the same row.
    s.bit_rate = s.max_bit_rate = c.bit_rate;
    s.bit_rate_scale = c.bit_rate_scale;
    s.cpb_size_scale = c.cpb_size_scale;
    set_cpb_bits(s, c.cpb_size);
  }

  // Walks up the rate table to the first row that covers the wished rate and writes that row's
  // figures. The rows must therefore rise by up_to. For id 85 a wish of 40 Mbit/s passes 25 and 35
  // and becomes 49999872, without a message.
  void CheckBitRate(OutVideoSettings& s) {
    const bool vcl = s.vui_presentation & kVuiVclHrd;
    const i32 level_rate = level_max_br(vcl, class_.profile, combination().level);
    const i32 level_buffer = level_max_cpb(vcl, class_.profile, combination().level);
    // Starts at the format's own class so that a correction has a row to take even if the loop
    // finds nothing better. It points into the table, as do c and taken.
    const RateClass* highest = &format_class();
    for (const RateClass& c : class_.rates) {
      // From 50 pictures a second the 100 Mbit/s row is closed to this class, so a wish of 90 gets
      // the 140 row. The address identifies the first row, which works only while c is a
      // reference.
      if (id == kXavc4k422 && combination().rate >= 5000 && &c == class_.rates.data()) continue;
      const RateClass& taken = c.own_formats_only ? format_class() : c;
      // Rate and buffer must both stay within the level, whose limits depend on whether the VCL
      // flag is set.
      const bool fits = taken.bit_rate <= level_rate && taken.cpb_size <= level_buffer;
      // Updated before the wish is compared, so that rows passed on the way up count as candidates
      // for the correction.
      if (fits && taken.bit_rate > highest->bit_rate) highest = &taken;
      if (s.bit_rate > c.up_to) continue;
      // The format's own class can be lower than one that a lesser wish gets: a correction takes that one.
      if (!fits || (keep_going && taken.bit_rate < highest->bit_rate && taken.up_to < s.bit_rate)) break;
      // With keep_going, 1280x720 at 25 and a wish of 70 does not get here: the 80 row stands for
      // its own 40 class, and if the level allows the 60 row, the loop breaks and the correction
      // takes 60.
      SetRateClass(s, taken);
      return;
    }
    // Reached when the wish exceeds the last row, when the row it needs does not fit the level, or
    // by the break for a lower own class.
    Error("Preset restriction E%d(incorrect value %d): for %s bit_rate should be less or equal to %d Mbps%s",
          19, s.bit_rate, name(), highest->up_to / 1000000, ending());
    if (!keep_going) return;
    SetRateClass(s, *highest);
    overruled = true;
  }

  const XavcClass& class_;
};

// ---- P2

constexpr ValidCombination kP2Formats[] = {
    {1920, 1080, kProgressive, 2500}, {1920, 1080, kFields, 2500},      {1920, 1080, kProgressive, 2400},
    {1920, 1080, kProgressive, 2398}, {1920, 1080, kProgressive, 2997}, {1920, 1080, kFields, 2997},
    {1920, 1080, kProgressive, 5000}, {1920, 1080, kProgressive, 5994}, {1280, 720, kProgressive, 5000},
    {1280, 720, kProgressive, 5994},
};
// Without 1080 lines at 50 or more pictures, so id 78 keeps its single bit rate and level 40.
constexpr ValidCombination kP2Class50Formats[] = {
    {1920, 1080, kProgressive, 2500}, {1920, 1080, kFields, 2500},      {1920, 1080, kProgressive, 2400},
    {1920, 1080, kProgressive, 2398}, {1920, 1080, kProgressive, 2997}, {1920, 1080, kFields, 2997},
    {1280, 720, kProgressive, 5000},  {1280, 720, kProgressive, 5994},
};

struct P2Class {
  i32 id;
  i32 profile;
  i32 bit_rate;                // twice that for 1080 lines at 50 and more pictures a second
  i32 cpb_size, big_cpb_size;  // bits; the second one for the higher bit rate
  std::span<const ValidCombination> formats;
};
// Rows must follow each other by id without gaps, because the constructor uses id - 78 as the
// index.
constexpr P2Class kP2Classes[] = {
    {78, kHigh422Id, 50000000, 37500000, 75000000, kP2Class50Formats},
    {79, kHigh422Id, 25000000, 30000000, 37500000, kP2Formats},
    {80, kHighId, 12000000, 14400000, 28800000, kP2Formats},
    {81, kHighId, 6000000, 7200000, 14400000, kP2Formats},
};

constexpr PresetValue kP2Values[] = {
    {field("idr_frequency"), 0},
    {field("leading_b_frames"), 1},
    {field("adaptive_b_frames"), 0},
    {field("b_slice_reference"), 1},
    {field("max_l1_active"), 1},
    {field("constrained_ref_list"), 2},
    {field("me_weighted_p_mode"), 0},
    {field("enable_intra_big"), 0},
    {field("enable_inter_big"), 0},
    {field("enable_intra_pcm"), 1},
    {field("enable_inter_pcm"), 1},
    {field("use_scaling_matrix"), 1},
    {field("log2_max_frame_num"), 16},
    {field("vcsd_mode"), 0},
    {field("bit_rate_scale"), 4},
    {field("cpb_size_scale"), 6},
    {field("write_seq_par_set"), 1},
    {field("write_pic_par_set"), 1},
    {field("write_seq_end_code"), 0},
    {field("write_settings_info"), 0},
    {field("vui_presentation"),
     kVuiChosen | kVuiAspectRatio | kVuiSignalType | kVuiColours | kVuiTiming | kVuiNalHrd},
    {field("video_full_range"), 0},
    {field("colour_primaries"), 1},
    {field("transfer_characteristics"), 1},
    {field("matrix_coefficients"), 1},
    {field("hrd_preview"), 0},
    {field("buffering"), 0},
    {field("encoding_buffering"), 0},
};
constexpr PresetRule kP2Rules[] = {
    {field("fixed_frame_rate"), 1, 72},
    {field("extended_sar"), 0, 52},
    {field("sar_width"), 1, 24},
    {field("sar_height"), 1, 25},
    {field("write_seq_par_set"), 1, 66},
    {field("entropy_coding_mode"), 1, 22},
    {field("enable_intra_big"), 0, 120},
    {field("max_l1_active"), 1, 13},
    {field("constrained_ref_list"), 2, 119},
    {field("vcsd_mode"), 0, 79},
    {field("video_full_range"), 0, 27},
};

class LongP2_Preset : public Presets {
 public:
  LongP2_Preset(HostResourceCallback get_rc, i32 id) : Presets(get_rc, id), class_(kP2Classes[id - 78]) {
    refuse_hdr_sei = refuse_settings_info = true;
  }

 private:
  bool is_422() const { return class_.profile == kHigh422Id; }
  bool is_fast() const { return combination().rate >= 5000; }
  bool has_high_rate() const { return is_fast() && combination().height > 720; }
  // Computed here because the P2 format rows, unlike the XAVC ones, carry no level.
  i32 level() const { return has_high_rate() ? 42 : 40; }

  int CheckPresetPrimary(FormatRequest& request) override {
    return CheckValidCombination(request, class_.formats);
  }

  CodingDefaults Defaults(const OutVideoSettings&, const FormatRequest&) override {
    // For id 79, 1920x1080 at 50 gives 50000000 with a peak of 75000000, while 1280x720 at 50
    // stays at 25000000 with 37500000.
    const i32 bit_rate = class_.bit_rate * (has_high_rate() ? 2 : 1);
    return {.profile = class_.profile,
            .level = level(),
            .search_range = 288,
            .references = 3,
            .rate_mode = PublicRateMode::Vbr,
            .bit_rate = bit_rate,
            .max_bit_rate = bit_rate / 2 * 3};
  }

  void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                            const FormatRequest& request) override {
    Presets::ApplyProfileDefaults(s, d, request);
    Write(s, kP2Values);
    // A full second here, against half a second for XAVC: 24 at 25 pictures, 60 at 59.94.
    s.idr_interval = pictures_a_second(combination().rate);
    s.reordering_delay = is_fast() ? 4 : 3;
    s.b_slice_pyramid = is_fast();
    s.max_l0_active = request.structure == kProgressive ? 1 : 2;
    // What follows concerns ids 78 and 79 only; the others keep the sample format and slices set
    // before.
    if (!is_422()) return;
    s.bit_depth_luma = s.bit_depth_chroma = 10;
    s.chroma_format = 3;
    s.slice_arg = 4;
    const bool pal = combination().rate == 2500 || combination().rate == 5000;
    // Frames at 25 and 50 pictures may be larger than at the other rates, and 720 lines get half:
    // 4520000 at 50, 3765000 at 59.94.
    const i32 largest = (pal ? 9040000 : 7530000) / (combination().height == 720 ? 2 : 1);
    std::fill_n(s.max_frame_size, 4, largest);
  }

  void SetupBitrateBuffers(OutVideoSettings& s, const CodingDefaults& d) override {
    // A rate above that of the class shows that Defaults doubled it. For id 80, 24000000 exceeds
    // 12000000 and selects the buffer of 28800000.
    WriteRates(s, d, d.bit_rate > class_.bit_rate ? class_.big_cpb_size : class_.cpb_size);
  }

  void CheckPresetRestrictions(OutVideoSettings& s) override {
    s.video_format = 0;
    const i32 depth = is_422() ? 10 : 8;
    const PresetRule samples[] = {
        {field("profile_id"), class_.profile, 1},
        {field("bit_depth_luma"), depth, 54},
        {field("bit_depth_chroma"), depth, 55},
        {field("chroma_format"), is_422() ? 3 : 2, 56},
    };
    if (is_422()) CheckSlices(s);
    CheckRules(s, samples);
    if (!is_422()) CheckRule(s, {field("slice_arg"), 1, 81});

    // Kept in a variable because its text is passed to two calls.
    const FormatName format = format_name(s);
    PinLevel(s, level(), format.text);
    // Set silently and before the rules below, which demand the pyramid for these formats.
    if (is_fast()) s.b_slice_reference = 1;  // the pyramid needs it
    const PresetRule structure[] = {
        {field("reordering_delay"), is_fast() ? 4 : 3, 4},
        {field("b_slice_pyramid"), is_fast(), 83},
        {field("max_l0_active"), s.interlace_mode == kProgressive ? 1 : 2, 12},
    };
    // Fast formats need a delay of 4 with the pyramid, the others 3 without it; interlaced
    // pictures need two list 0 references instead of one.
    CheckRules(s, structure, format.text);
    CheckRules(s, kP2Rules);
    s.wp_all_references = 0;
    CheckLimits(s);
  }

  void CheckSlices(OutVideoSettings& s) {
    if (s.slice_arg == 4 || s.slice_arg == 8) return;
    Error("Preset restriction E%d(incorrect value %d): for %s slice_arg should be equal to 4 or 8%s", 81,
          s.slice_arg, name(), ending(". Adjusted to 4."));
    if (keep_going) s.slice_arg = 4;
  }

  void CheckLimits(OutVideoSettings& s) {
    if (s.num_reference_frames > 3) {
      Error(
          "Preset restriction E%d(incorrect value %d): for %s num_reference_frames should be equal to 3 or "
          "less%s",
          9, s.num_reference_frames, name(), ending(". Adjusted to 3."));
      if (keep_going) s.num_reference_frames = 3;
    }
    // The 0.5 rounds to the nearest picture: 29.97 gives 59.94 + 0.5, cut to 60. The default
    // interval of 30 is well inside that.
    const i32 two_seconds = static_cast<i32>(2 * s.frame_rate + 0.5);
    if (s.idr_interval > two_seconds) {
      Error(
          "Preset restriction E%d(incorrect value %d): for %s idr_interval should not be greater than "
          "(2*frame_rate) frames%s",
          3, s.idr_interval, name(), ending());
      if (keep_going) s.idr_interval = two_seconds;
    }
  }

  const P2Class& class_;
};

}  // namespace

HostPtr<Presets> make_long_gop_preset(CExtAllacator allocator, HostResourceCallback get_rc, i32 id) {
  // Ids 78 to 81 belong to P2 and index its table directly; 83, 84, 85 and 131 are looked up by
  // the XAVC constructor. A new id needs a table row and has to fall on the right side of this
  // limit.
  if (id <= 81) return make_host<LongP2_Preset>(allocator, get_rc, id);
  return make_host<LongXAVC_Preset>(allocator, get_rc, id);
}

}  // namespace h264
