// Presets for players and set-top boxes, which accept a short list of formats.
#include <algorithm>
#include <cmath>
#include <iterator>

#include "settings/presets/makers.h"

namespace h264 {
namespace {

// These numbers stand in the structure column of the format tables and in requests, where -1 means
// that no structure was given.
enum Structure : i32 { kProgressive, kFields, kMbaff };

// ---- Blu-ray and AVCHD

constexpr ValidCombination kDiscFormats[] = {
    {1920, 1080, kFields, 2500},     {1920, 1080, kFields, 2997},      {1920, 1080, kMbaff, 2500},
    {1920, 1080, kMbaff, 2997},      {1920, 1080, kProgressive, 2398}, {1920, 1080, kProgressive, 2400},
    {1440, 1080, kFields, 2500},     {1440, 1080, kFields, 2997},      {1440, 1080, kMbaff, 2500},
    {1440, 1080, kMbaff, 2997},      {1440, 1080, kProgressive, 2398}, {1440, 1080, kProgressive, 2400},
    {1280, 720, kProgressive, 2398}, {1280, 720, kProgressive, 2400},  {1280, 720, kProgressive, 5000},
    {1280, 720, kProgressive, 5994}, {720, 576, kFields, 2500},        {720, 576, kMbaff, 2500},
    {720, 576, kProgressive, 2500},  {720, 480, kFields, 2997},        {720, 480, kMbaff, 2997},
    {720, 480, kProgressive, 2997},  {720, 480, kProgressive, 2398},   {720, 480, kProgressive, 2400},
};
// Only the progressive formats at 50 and 59.94 frames per second; the table above has none of
// these at 1080 lines.
constexpr ValidCombination kAvchd2Formats[] = {
    {1920, 1080, kProgressive, 5000},
    {1920, 1080, kProgressive, 5994},
    {1440, 1080, kProgressive, 5000},
    {1440, 1080, kProgressive, 5994},
};

// What tells one disc preset from another. Levels are written times ten, so 41 is level 4.1, and
// rates are in bits per second.
struct Disc {
  i32 id;
  std::span<const ValidCombination> formats;
  i32 level, bit_rate, max_bit_rate;
};
constexpr i32 kBluRay = 8, kBluRayHdmv = 9, kAvchd = 14, kAvchd2 = 75;
// Needs a row for each id that make_device_preset hands to BD_Preset, since the constructor uses
// the search result without a test.
constexpr Disc kDiscs[] = {
    {kBluRay, kDiscFormats, 41, 8000000, 10000000},
    {kBluRayHdmv, kDiscFormats, 41, 20000000, 24000000},
    {kAvchd, kDiscFormats, 41, 20000000, 21000000},
    {kAvchd2, kAvchd2Formats, 42, 28000000, 28000000},
};

// Written over the general defaults, for all four disc ids alike.
constexpr PresetValue kDiscValues[] = {
    {field("reordering_delay"), 3},    {field("constrained_ref_list"), 1}, {field("write_single_sei"), 1},
    {field("write_settings_info"), 0}, {field("write_pic_par_set"), 2},
};
constexpr PresetRule kDiscRules[] = {
    {field("chroma_format"), 2, 56},
    {field("bit_depth_luma"), 8, 54},
    {field("bit_depth_chroma"), 8, 55},
    {field("extended_sar"), 0, 52},
};

struct AspectRatio {
  i32 width, height;
};

// Serves the four disc ids from one row of kDiscs. The row supplies formats, level and rates; what
// else differs is decided by comparing the id in the methods below.
class BD_Preset : public Presets {
 public:
  BD_Preset(HostResourceCallback get_rc, i32 id)
      : Presets(get_rc, id),
        disc_(
            *std::find_if(std::begin(kDiscs), std::end(kDiscs), [&](const Disc& d) { return d.id == id; })) {
    refuse_hdr_sei = refuse_settings_info = true;
  }

 private:
  // Width alone is enough: in the disc tables the rows 720 wide are those with 576 or 480 lines,
  // while 1280x720 has another width.
  bool standard_definition() const { return combination().width == 720; }

  // Gives the shape of one sample. 720x576 has 12:11 and 720x480 has 10:11. Pictures 1440 wide
  // have 4:3, which stretches them to 1440 * 4 / 3 = 1920 columns.
  AspectRatio aspect_ratio() const {
    if (standard_definition()) return {combination().height == 576 ? 12 : 10, 11};
    return combination().width == 1440 ? AspectRatio{4, 3} : AspectRatio{1, 1};
  }

  int CheckPresetPrimary(FormatRequest& request) override {
    return CheckValidCombination(request, disc_.formats);
  }

  CodingDefaults Defaults(const OutVideoSettings&, const FormatRequest&) override {
    return {.profile = kHighId,
            .level = disc_.level,
            .search_range = 255,
            .references = 4,
            .rate_mode = PublicRateMode::Vbr,
            .bit_rate = disc_.bit_rate,
            .max_bit_rate = disc_.max_bit_rate};
  }

  void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                            const FormatRequest& request) override {
    // The general defaults come first, so that the values of the disc replace them. The other
    // order would lose the disc's own values wherever both write a field.
    Presets::ApplyProfileDefaults(s, d, request);
    Write(s, kDiscValues);
    s.sar_width = aspect_ratio().width;
    s.sar_height = aspect_ratio().height;
    // The same number that FollowLevel asks for at level 4.1.
    s.slice_arg = 4;
    // About one second between IDR pictures, rounded up to whole pictures: 23.98 gives 24 and
    // 29.97 gives 30.
    if (id == kBluRay || id == kBluRayHdmv) s.idr_interval = static_cast<i32>(std::ceil(s.frame_rate));
    if (id == kAvchd) s.idr_interval = 18;
    // Replaces the whole set of VUI flags instead of adding to it, so a flag not named here is
    // off.
    if (id == kAvchd2) s.vui_presentation = kVuiChosen | kVuiAspectRatio | kVuiTiming | kVuiNalHrd;
  }

  // The buffer is the smallest of one second at the maximum rate, what the level allows and what a
  // player holds. The rates in kDiscs reach 28000000 at most, so the last limit acts only when d
  // brings a higher rate.
  void SetupBitrateBuffers(OutVideoSettings& s, const CodingDefaults& d) override {
    constexpr i32 kMaxBuffer = 30000000;  // bits, of a disc player
    // Depends on the VUI flags, the profile and the level, which therefore have to be in the
    // settings before this runs.
    const i32 level_buffer = level_max_cpb(s.vui_presentation & kVuiVclHrd, s.profile_id, s.level_id);
    WriteRates(s, d, std::min({d.max_bit_rate, level_buffer, kMaxBuffer}));
  }

  void CheckPresetRestrictions(OutVideoSettings& s) override {
    CheckRules(s, kDiscRules);
    // This id allows a single profile and a single level, with a fixed frame rate. The other three
    // accept several levels, which depend on the picture size, and leave the frame rate rule out.
    if (id == kAvchd2) {
      CheckRule(s, {field("profile_id"), kHighId, 1});
      PinLevel(s, 42, name());
      CheckRule(s, {field("fixed_frame_rate"), 1, 72});
    } else {
      CheckLevel(s);
      CheckRule(s, {field("frame_num_gaps_allowed_flag"), 0, 78});
      CheckRange(*this, s, "Preset", {field("profile_id"), 1, 1, 3, kHighId});
    }
    // Standard definition has two legal sample shapes and needs its own check; the larger sizes
    // have just one, which can be pinned.
    if (standard_definition())
      CheckStandardAspectRatio(s);
    else
      PinAspectRatio(s, aspect_ratio().width, aspect_ratio().height);
  }

  // Accepts levels from 3 for standard definition and from 4 for larger pictures, up to 4.1 for
  // both. When checking goes on after an error, a wrong level becomes 3.2 or 4.1.
  void CheckLevel(OutVideoSettings& s) {
    const bool sd = standard_definition();
    if (AllowLevels(s, sd ? 30 : 40, 41)) return;
    Error(
        "Preset restriction E%d(incorrect value %.1f): for %s and %dx%d resolution level_id should be equal "
        "to %s%s",
        2, s.level_id / 10.0, name(), s.def_horizontal_size, s.def_vertical_size,
        sd ? "3, 3.1, 3.2, 4 and 4.1" : "4 and 4.1", ending());
    if (keep_going) s.level_id = sd ? 32 : 41;
  }

  // Pictures of 4:3 or 16:9.
  void CheckStandardAspectRatio(OutVideoSettings& s) {
    // For 480 lines the pairs are 10:11 and 40:33. Taken over 704 columns, 10:11 gives 640, which
    // is 4:3 against 480 lines, and 40:33 gives about 853, which is 16:9.
    const AspectRatio narrow = aspect_ratio();
    const AspectRatio wide = combination().height == 576 ? AspectRatio{16, 11} : AspectRatio{40, 33};
    // Compares the two numbers and not their ratio, so 24:22 is refused although it equals 12:11.
    for (const AspectRatio& a : {narrow, wide})
      if (s.sar_width == a.width && s.sar_height == a.height) return;
    Error(
        "Preset restriction E%d, E%d(incorrect value SAR %d:%d): for %s sample aspect ratio should be equal "
        "to %d:%d or %d:%d%s",
        24, 25, s.sar_width, s.sar_height, format_name(s).text, narrow.width, narrow.height, wide.width,
        wide.height, ending(narrow.width == 12 ? ". Adjusted to 12:11." : ". Adjusted to 10:11."));
    if (!keep_going) return;
    // A correction goes to the 4:3 shape, even if the wrong value was nearer to the wide one.
    s.sar_width = narrow.width;
    s.sar_height = narrow.height;
  }

  // Players decode the slices of a level 4.1 picture side by side.
  void FollowLevel(OutVideoSettings& s) override {
    // Only raises the number of slices: 1 becomes 4 and 8 stays 8. Other levels keep what they
    // have, as does the id that is pinned to level 4.2.
    if (id == kAvchd2 || s.level_id != 41 || s.slice_arg >= 4) return;
    s.slice_arg = 4;
    Info("slice_arg was adjusted to %d.", 4);
  }

  // Refers to a row of the constant table, which outlives the preset.
  const Disc& disc_;
};

// ---- DivX

// Progressive pictures may have any size up to that which goes with the frame rate.
constexpr ValidCombination kDivxLargest[] = {
    {1920, 1080, kProgressive, 2500}, {1920, 1080, kProgressive, 2398}, {1920, 1080, kProgressive, 2400},
    {1920, 1080, kProgressive, 2997}, {1920, 1080, kProgressive, 3000}, {1280, 720, kProgressive, 5000},
    {1280, 720, kProgressive, 5994},  {1280, 720, kProgressive, 6000},
};
// Unlike progressive pictures, interlaced ones must match a row exactly in size.
constexpr ValidCombination kDivxInterlaced[] = {
    {1920, 1080, kFields, 2500}, {1920, 1080, kFields, 2997}, {1440, 1080, kFields, 2500},
    {1440, 1080, kFields, 2997}, {720, 576, kFields, 2500},   {720, 480, kFields, 2997},
    {704, 576, kFields, 2500},   {704, 480, kFields, 2997},   {640, 480, kFields, 2997},
    {480, 576, kFields, 2500},   {480, 480, kFields, 2997},   {352, 576, kFields, 2500},
    {352, 480, kFields, 2997},
};

constexpr PresetValue kDivxValues[] = {
    {field("reordering_delay"), 3},
    {field("min_idr_interval"), 2},
    {field("constrained_ref_list"), 1},
    {field("write_single_sei"), 1},
};

// Checks formats in two ways: interlaced requests against a fixed list, progressive ones against
// the largest size for their frame rate. Its restrictions then limit profile, level, IDR distance
// and reordering.
class DivX_Preset : public Presets {
 public:
  using Presets::Presets;

 private:
  // The structure is settled first because it decides which of the two checks follows.
  int CheckPresetPrimary(FormatRequest& request) override {
    const int structure = CheckStructure(request);
    if (structure == kRefused) return kRefused;
    // A corrected structure is progressive, so a request that gets here had its structure accepted
    // and no correction is lost by returning this result alone.
    if (request.structure == kFields) return CheckValidCombination(request, kDivxInterlaced);
    const int size = CheckProgressive(request);
    // If the size is fine, the result still tells whether the structure was corrected. Otherwise
    // the outcome of the size check counts.
    return size == kAccepted ? structure : size;
  }

  int CheckStructure(FormatRequest& r) {
    if (r.structure == kProgressive || r.structure == kFields) return kAccepted;
    // A missing structure is filled in with a note and counts as accepted. A wrong one, such as
    // kMbaff, is an error, and is corrected only if checking goes on after errors.
    const bool given = r.structure != -1;
    if (given)
      Error(
          "Primary check restriction E%d(incorrect picture structure %d): picture structure can be only "
          "progressive or interlaced for %s%s",
          1, r.structure, name(), ending(". Adjusted to progressive."));
    else
      Info("Picture structure was set to progressive.");
    if (given && !keep_going) return kRefused;
    r.structure = kProgressive;
    return given ? kCorrected : kAccepted;
  }

  // Rates are in hundredths of a frame per second. Zero means not given and becomes 2500, that is
  // 25.00. A negative rate is refused even when other errors would be corrected.
  int CheckProgressive(FormatRequest& r) {
    if (r.rate == 0) {
      r.rate = 2500;
      Info("Frame rate was set to %.2f.", r.rate / 100.0);
    } else if (r.rate < 0) {
      Error(
          "Primary check restriction E%d(incorrect frame rate %.2f): frame rate cannot be less than %.2f "
          "fps. No adjustment available.",
          3, r.rate / 100.0, 0.01);
      return kRefused;
    }
    // The rate picks the size limit: 1920x1080 up to 30 frames per second, 1280x720 from 50 to 60.
    // Rates between these rows are refused, not rounded to a neighbour.
    const auto* largest =
        std::find_if(std::begin(kDivxLargest), std::end(kDivxLargest),
                     [&](const ValidCombination& row) { return same_frame_rate(row.rate, r.rate); });
    if (largest == std::end(kDivxLargest)) return RefuseFrameRate(r.rate / 100.0);
    // Only a request without both sides gets the largest size. With one side zero it goes on to
    // CheckSize, where it fails the minimum of 16.
    if (r.width == 0 && r.height == 0) {
      r.width = largest->width;
      r.height = largest->height;
      Info("Encoded resolution was set to %dx%d.", r.width, r.height);
      return kAccepted;
    }
    return CheckSize(r, largest->width, largest->height);
  }

  // Corrects the first fault, or reports them all: they are counted, and the check ends after the preset's
  // rules.
  int CheckSize(FormatRequest& r, i32 max_width, i32 max_height) {
    const i32 width = r.width, height = r.height;
    // Changes the request and returns at once, so the tests after a correction are not made on the
    // new size.
    auto adjust = [&](i32 new_width, i32 new_height) {
      r.width = new_width;
      r.height = new_height;
      return kCorrected;
    };
    // One side may be small or large, as far as the encoder goes.
    if ((width < 320 && height < 240) || std::min(width, height) < 16) {
      Error(
          "Primary check restriction E%d(incorrect resolution %dx%d): encoded resolution should be more or "
          "equal to 320x240%s",
          2, width, height, ending());
      if (keep_going) return adjust(320, 240);
    }
    // Both sides must be too large for the first condition: at 25 frames per second 2048x1080
    // passes, because its height is within the limit, but 2048x1088 does not.
    if ((width > max_width && height > max_height) || std::max(width, height) > 16384) {
      Error(
          "Primary check restriction E%d(incorrect resolution %dx%d): encoded resolution should be less or "
          "equal to %dx%d%s",
          2, width, height, max_width, max_height, ending());
      if (keep_going) return adjust(max_width, max_height);
    }
    if (width % 8 || height % 8) {
      Error(
          "Primary check restriction E%d(incorrect resolution %dx%d): encoded width and height should be "
          "multiple of 8%s",
          2, width, height, ending());
      // Rounding down turns 1366x768 into 1360x768. It cannot undo the tests above, since 320, 240
      // and 16 are multiples of 8 themselves.
      if (keep_going) return adjust(width & ~7, height & ~7);
    }
    return kAccepted;
  }

  CodingDefaults Defaults(const OutVideoSettings&, const FormatRequest&) override {
    return {.profile = kHighId,
            .level = 40,
            .search_range = 127,
            .references = 2,
            .rate_mode = PublicRateMode::Vbr,
            .bit_rate = 10000000,
            .max_bit_rate = 20000000};
  }

  void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                            const FormatRequest& request) override {
    Presets::ApplyProfileDefaults(s, d, request);
    Write(s, kDivxValues);
    // Cuts off the fraction, so the default stays within the limit of CheckPresetRestrictions:
    // 29.97 gives 119 here, and 120 there.
    s.idr_interval = static_cast<i32>(4 * s.frame_rate);
  }

  // Each fault is reported on its own, and the value is replaced only while keep_going is set.
  // Without it the wrong settings stay as the caller gave them.
  void CheckPresetRestrictions(OutVideoSettings& s) override {
    CheckProfile(s, false, "should be equal to Main or High");
    if (!AllowLevels(s, 30, 40)) {
      Error(
          "Preset restriction E%d(incorrect value %.1f): for %s level_id can be equal to 3, 3.1, 3.2 or "
          "4.0%s",
          2, s.level_id / 10.0, name(), ending(". Adjusted to 4.0."));
      if (keep_going) s.level_id = 40;
    }
    // Rounded to the nearest picture, so that an interval of 120 is accepted at 29.97 frames per
    // second, where four seconds are 119.88 pictures.
    const i32 four_seconds = static_cast<i32>(4 * s.frame_rate + 0.5);
    if (s.idr_interval > four_seconds) {
      Error("Preset restriction E%d(incorrect value %d): for %s idr_interval should be less or equal to %d%s",
            3, s.idr_interval, name(), four_seconds, ending());
      if (keep_going) s.idr_interval = four_seconds;
    }
    if (s.reordering_delay > 4) {
      Error(
          "Preset restriction E%d(incorrect value %d): for %s reordering_delay should be less or equal to "
          "4%s",
          4, s.reordering_delay, name(), ending(". Adjusted to 4."));
      if (keep_going) s.reordering_delay = 4;
    }
    CheckRule(s, {field("chroma_format"), 2, 56});
    CheckRule(s, {field("hrd_maintain"), 1, 37});
  }
};

// ---- CableLabs

constexpr ValidCombination kCableFormats[] = {
    {720, 480, kFields, 2997},   {704, 480, kFields, 2997},        {1280, 720, kProgressive, 5994},
    {1920, 1080, kFields, 2997}, {1920, 1080, kProgressive, 2398}, {1920, 1080, kProgressive, 2400},
};
// Indexed by id - 132 and cut from kCableFormats by position: two standard definition rows, one of
// 720 lines, one interlaced and two progressive of 1080 lines. Moving a row there changes what the
// ids accept.
constexpr std::span<const ValidCombination> kCableFormatsById[] = {
    {kCableFormats, 2}, {kCableFormats + 2, 1}, {kCableFormats + 3, 1}, {kCableFormats + 4, 2}};
constexpr i32 kCableSd = 132;

// The default rate and the highest allowed rate are kept apart: for high definition they are
// 15000000 and 18100000, for standard definition both are 3180000.
struct CableDefinition {
  CodingDefaults coding;
  i32 bit_rate_cap;
  AspectRatio aspect_ratio;
  i32 colours;  // primaries, transfer function and matrix
};
constexpr CableDefinition kCableStandard = {
    {kHighId, 30, 127, 6, PublicRateMode::Cbr, 3180000, 3180000}, 3180000, {10, 11}, 6};
constexpr CableDefinition kCableHigh = {
    {kHighId, 40, 255, 4, PublicRateMode::Cbr, 15000000, 15000000}, 18100000, {1, 1}, 1};

// Four ids share two definitions, one for 132 and one for the rest; the accepted formats still
// differ for each id.
class Cablelabs_Preset : public Presets {
 public:
  // Both arms of the choice name constants of the same type, so the reference binds to the
  // constant itself and not to a temporary copy.
  Cablelabs_Preset(HostResourceCallback get_rc, i32 id)
      : Presets(get_rc, id), definition_(id == kCableSd ? kCableStandard : kCableHigh) {}

 private:
  int CheckPresetPrimary(FormatRequest& request) override {
    return CheckValidCombination(request, kCableFormatsById[id - kCableSd]);
  }

  CodingDefaults Defaults(const OutVideoSettings&, const FormatRequest&) override {
    return definition_.coding;
  }

  void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                            const FormatRequest& request) override {
    Presets::ApplyProfileDefaults(s, d, request);
    // VUI with everything but overscan and HRD parameters.
    s.vui_presentation = kVuiChosen | kVuiAspectRatio | kVuiSignalType | kVuiColours | kVuiTiming |
                         kVuiPicStruct | kVuiRestriction;
    s.sar_width = definition_.aspect_ratio.width;
    s.sar_height = definition_.aspect_ratio.height;
    // One number serves all three fields, so primaries, transfer function and matrix agree by
    // default.
    s.colour_primaries = s.transfer_characteristics = s.matrix_coefficients = definition_.colours;
  }

  void CheckPresetRestrictions(OutVideoSettings& s) override {
    if (s.profile_id > kHighId) {
      Error(
          "Preset restriction E%d(incorrect value %d): High profile_id is maximum profile for CableLabs "
          "presets%s",
          1, s.profile_id, ending(". Adjusted to High profile_id."));
      if (keep_going) s.profile_id = kHighId;
    }
    // Skipped for a profile above High that was left uncorrected, which has been reported already.
    // Progressive formats may use Baseline, so they are not checked here.
    if (s.profile_id <= kHighId && combination().structure != kProgressive)  // Baseline has no fields
      CheckRange(*this, s, "Preset", {field("profile_id"), 1, 1, 3, kHighId});
    if (!AllowLevels(s, 10, 40) && s.level_id > 40) {
      Error(
          "Preset restriction E%d(incorrect value %.1f): level_id should be less or equal to 4.0 for "
          "CableLabs presets%s",
          2, s.level_id / 10.0, ending(". Adjusted to 4.0."));
      if (keep_going) s.level_id = 40;
    }
    // Testing the larger of the two rates catches a fault in either.
    if (std::max(s.bit_rate, s.max_bit_rate) > definition_.bit_rate_cap) {
      Error(
          "Preset restriction E%d, E%d(incorrect value: %d or %d): bitrate and max_bit_rate should be less "
          "or equal 3.18 Mbit for SD and 18.1 Mbit (to be safe with TS rates) for CableLabs presets%s",
          19, 20, s.bit_rate, s.max_bit_rate, ending(". Adjusted to default."));
      // Starts from the default rates but keeps the rate mode of the caller. The rates handed on
      // are the defaults and not the cap: 15000000 for high definition, even if 20000000 was asked
      // for.
      CodingDefaults usual = definition_.coding;
      usual.rate_mode = static_cast<PublicRateMode>(s.bit_rate_mode);
      SetupBitrateBuffers(s, usual);
    }
    CheckRule(s, {field("sar_width"), definition_.aspect_ratio.width, 24});
    CheckRule(s, {field("sar_height"), definition_.aspect_ratio.height, 25});
  }

  const CableDefinition& definition_;
};

}  // namespace

// The order of the tests matters: the disc class takes what is left, and that has to be one of the
// four ids in kDiscs.
HostPtr<Presets> make_device_preset(CExtAllacator allocator, HostResourceCallback get_rc, i32 id) {
  if (id == 22) return make_host<DivX_Preset>(allocator, get_rc, id);
  if (id >= kCableSd) return make_host<Cablelabs_Preset>(allocator, get_rc, id);
  return make_host<BD_Preset>(allocator, get_rc, id);
}

}  // namespace h264
