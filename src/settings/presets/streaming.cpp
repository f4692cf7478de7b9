// Presets for streaming over HTTP: a free choice of formats, and groups of pictures that a player can enter.
#include <algorithm>
#include <cmath>

#include "settings/presets/makers.h"

namespace h264 {
namespace {

// One step of a ladder of bit rates, with the format that it is meant for.
struct Rung {
  // The DASH ladder hands width, height and rate to CheckPrimaryFormat and uses bit_rate as both
  // average and maximum, so a rung has no separate peak.
  i32 width, height;
  i32 rate;  // frames per second x 100
  i32 bit_rate;
  i32 search_range;
  // A rung that leaves this out gets the automatic level. Only the 3840x2160 rungs name one: 52,
  // which is level 5.2.
  i32 level = kAutomaticLevel;
};

// The product is cut, not rounded: two seconds at 29.97 frames per second are 59.94 and give 59.
// The lower bound of 1 keeps a very low frame rate from giving an interval of 0.
i32 pictures_in(double seconds, const OutVideoSettings& s) {
  return std::max(static_cast<i32>(seconds * s.frame_rate), 1);
}

// ---- DASH

constexpr PresetValue kDashValues[] = {
    {field("vcsd_mode"), 0},
    {field("hrd_preview"), 0},
    {field("buffering"), 0},
    {field("encoding_buffering"), 0},
    {field("reordering_delay"), 3},
    {field("isolated_gops"), 1},
    {field("write_seq_par_set"), 1},
    {field("write_pic_par_set"), 1},
    {field("vui_presentation"), kVuiChosen | kVuiTiming | kVuiNalHrd},
};
// For the fields that kDashValues also writes, the values demanded here are the same, so the
// preset's own defaults pass. Change both tables together.
constexpr PresetRule kDashRules[] = {
    {field("isolated_gops"), 1, 114},    {field("vcsd_mode"), 0, 79},
    {field("extended_sar"), 0, 52},      {field("hrd_maintain"), 1, 37},
    {field("write_seq_par_set"), 1, 66}, {field("write_pic_par_set"), 1, 67},
};

class DASH_Preset : public Presets {
 public:
  using Presets::Presets;

 private:
  int CheckPresetPrimary(FormatRequest& request) override {
    // The rate is in hundredths of a frame per second, as in a Rung: 2500 is 25 fps.
    return CheckPrimaryFormat(request, {1280, 720, 0, 2500});
  }

  CodingDefaults Defaults(const OutVideoSettings&, const FormatRequest&) override {
    return {.profile = kHighId,
            .search_range = 255,
            .references = 4,
            .rate_mode = PublicRateMode::Cbr,
            .bit_rate = 6000000,
            .max_bit_rate = 6000000};
  }

  void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                            const FormatRequest& request) override {
    Presets::ApplyProfileDefaults(s, d, request);
    // Has to follow the base class call: whatever that wrote to these fields is replaced here.
    Write(s, kDashValues);
    s.idr_interval = pictures_in(2, s);
  }

  void CheckPresetRestrictions(OutVideoSettings& s) override {
    CheckProfile(s, true, "can be equal to Baseline, Main or High");
    // The NAL HRD flag is demanded only while the settings keep a buffer model; without one,
    // kVuiChosen is enough.
    const u32 vui = has_buffer_model(s) ? kVuiChosen | kVuiNalHrd : kVuiChosen;
    if ((s.vui_presentation & vui) != vui) {
      Error(
          "Preset restriction E%d(incorrect value %d): for %s vui_presentation requires "
          "nal_hrd_parameters_present_flags%s",
          59, static_cast<i32>(s.vui_presentation), name(), ending());
      // Adds the missing bits and leaves the others, such as the timing flag from kDashValues.
      // Unless keep_going is set, the error is reported and the settings stay as they are.
      if (keep_going) s.vui_presentation |= vui;
    }
    CheckRules(s, kDashRules);
  }
};

// ---- DASH with a ladder of bit rates

constexpr Rung kDashLadder[] = {
    {768, 432, 2500, 400000, 511},         {768, 432, 2500, 600000, 511},
    {768, 432, 2500, 800000, 511},         {768, 432, 2500, 1200000, 511},
    {1280, 720, 2500, 1750000, 511},       {1280, 720, 2500, 2400000, 511},
    {1920, 1080, 2500, 3500000, 511},      {1920, 1080, 2500, 5300000, 511},
    {1920, 1080, 2500, 8400000, 511},      {3840, 2160, 2500, 15000000, 511, 52},
    {3840, 2160, 2500, 20000000, 511, 52}, {3840, 2160, 2500, 25000000, 511, 52},
};
// Preset ids 107 to 118 select the twelve rungs in table order: 107 is 768x432 at 400000 bit/s and
// 118 is 3840x2160 at 25000000 bit/s. The HLS ids start right after, at 119, so a rung added here
// would run into them.
constexpr i32 kFirstDashRung = 107;

constexpr PresetValue kDashLadderValues[] = {
    {field("vcsd_mode"), 0},
    {field("isolated_gops"), 1},
    {field("write_au_delimiters"), 0},
    {field("write_seq_par_set"), 1},
    {field("write_pic_par_set"), 1},
    {field("grain_opt_strength"), 50},
    {field("adaptive_quant_strength", 2), 50},
    {field("reordering_delay"), 4},
    {field("b_slice_reference"), 1},
    {field("b_slice_pyramid"), 1},
    {field("enable_fast_intra_decisions"), 0},
    {field("enable_fast_inter_decisions"), 0},
    {field("fast_rd_optimization"), 0},
    {field("use_hadamard_transform"), 0},
};

class ZKIT_DASH_Preset : public Presets {
 public:
  // The id is turned into an index without a check, so it must be 107 to 118.
  // make_streaming_preset sees to both ends by its order of tests.
  ZKIT_DASH_Preset(HostResourceCallback get_rc, i32 id)
      : Presets(get_rc, id), rung_(kDashLadder[id - kFirstDashRung]) {}

 private:
  int CheckPresetPrimary(FormatRequest& request) override {
    return CheckPrimaryFormat(request, {rung_.width, rung_.height, 0, rung_.rate});
  }

  // Average and maximum rate are equal although the mode is Vbr.
  CodingDefaults Defaults(const OutVideoSettings&, const FormatRequest&) override {
    return {.profile = kHighId,
            .level = rung_.level,
            .search_range = rung_.search_range,
            .references = 3,
            .rate_mode = PublicRateMode::Vbr,
            .bit_rate = rung_.bit_rate,
            .max_bit_rate = rung_.bit_rate};
  }

  void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                            const FormatRequest& request) override {
    Presets::ApplyProfileDefaults(s, d, request);
    Write(s, kDashLadderValues);
    s.idr_interval = pictures_in(2, s);
    // Goes by the width of the rung, not of the requested picture: it affects the six rungs up to
    // 1280x720.
    if (rung_.width < 1920) s.me_weighted_p_mode = 0;
  }

  // The buffer holds a second.
  void SetupBitrateBuffers(OutVideoSettings& s, const CodingDefaults& d) override {
    s.bit_rate_mode = static_cast<i32>(d.rate_mode);
    s.bit_rate = d.bit_rate;
    s.max_bit_rate = d.max_bit_rate;
    // The size in bits equals the rate: the rung of 2400000 bit/s gets 2400000 bits.
    set_cpb_bits(s, d.bit_rate);
  }

  void CheckPresetRestrictions(OutVideoSettings& s) override {
    CheckProfile(s, true, "should be equal to Baseline, Main or High");
  }

  // Refers into the constant table, which outlives any preset, so nothing has to be copied or
  // freed.
  const Rung& rung_;
};

// ---- Smooth Streaming

constexpr PresetValue kSmoothValues[] = {
    {field("hrd_maintain"), 0},      {field("min_idr_interval"), 5}, {field("reordering_delay"), 4},
    {field("b_slice_reference"), 1}, {field("b_slice_pyramid"), 1},  {field("write_au_delimiters"), 0},
    {field("hrd_preview"), 0},       {field("buffering"), 0},        {field("encoding_buffering"), 0},
};

// Serves the ids that the factory matches to no other class. They share one set of defaults and
// differ only in whether the bit rate is constant.
class SS_Preset : public Presets {
 public:
  SS_Preset(HostResourceCallback get_rc, i32 id) : Presets(get_rc, id) { progressive_only = true; }

 private:
  // Decides both the default rate mode and whether CheckPresetRestrictions insists on a
  // bit_rate_mode.
  bool constant_rate() const { return id == 37; }

  int CheckPresetPrimary(FormatRequest& request) override {
    return CheckPrimaryFormat(request, {640, 480, 0, 2500});
  }

  CodingDefaults Defaults(const OutVideoSettings&, const FormatRequest&) override {
    return {.profile = kHighId,
            .search_range = 127,
            .references = 4,
            .rate_mode = constant_rate() ? PublicRateMode::Cbr : PublicRateMode::Vbr,
            .bit_rate = 500000,
            .max_bit_rate = 500000};
  }

  // Unlike the DASH and HLS presets this one computes no idr_interval: that stays as the base
  // class leaves it, and only min_idr_interval is fixed, to 5.
  void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                            const FormatRequest& request) override {
    Presets::ApplyProfileDefaults(s, d, request);
    Write(s, kSmoothValues);
  }

  void CheckPresetRestrictions(OutVideoSettings& s) override {
    if (constant_rate()) CheckRule(s, {field("bit_rate_mode"), 0, 17});
    CheckProfile(s, true, "can be equal to Baseline, Main or High");
    CheckRule(s, {field("chroma_format"), 2, 56});
  }
};

// ---- HLS

constexpr Rung kHlsLadder[] = {
    {416, 234, 1200, 145000, 96},    {480, 270, 1500, 365000, 112},    {640, 360, 2997, 730000, 144},
    {768, 432, 2997, 1100000, 144},  {960, 540, 2997, 2000000, 144},   {1280, 720, 2997, 3000000, 144},
    {1280, 720, 2997, 4500000, 144}, {1920, 1080, 2997, 6000000, 144}, {1920, 1080, 2997, 7800000, 288},
};
// Ids 119 to 127 select the nine rungs in table order; 120, for example, is 480x270 at 15 fps and
// 365000 bit/s. max_rate also depends on this numbering.
constexpr i32 kFirstHlsRung = 119;

constexpr PresetValue kHlsValues[] = {
    {field("vcsd_mode"), 0},          {field("hrd_preview"), 0},         {field("buffering"), 0},
    {field("encoding_buffering"), 0}, {field("write_settings_info"), 0},
};

class HLS_Preset : public Presets {
 public:
  // The id must be 119 to 127, as it indexes the table unchecked.
  HLS_Preset(HostResourceCallback get_rc, i32 id)
      : Presets(get_rc, id), rung_(kHlsLadder[id - kFirstHlsRung]) {
    refuse_hdr_sei = progressive_only = true;
  }

 private:
  // In hundredths of a frame per second. Ids 119 to 122, the rungs up to 768x432, allow 30 fps;
  // from 123, the 960x540 rung, it is 60 fps. Inserting a rung near the start of the table would
  // move this border.
  i32 max_rate() const { return id < 123 ? 3000 : 6000; }

  int CheckPresetPrimary(FormatRequest& request) override {
    // Tested before the common format check, because too high a rate ends in a refusal whatever
    // keep_going says. A rate equal to the limit passes, so 3000 is accepted for id 119 and 3001
    // is not.
    if (request.rate > max_rate()) {
      if (request.filling)
        Error(
            "Primary check restriction E%d(incorrect frame rate %.2f): frame rate cannot be be more than "
            "%.2f fps for this HLS preset. No adjustment available.",
            3, request.rate / 100.0, max_rate() / 100.0);
      else
        Error(
            "Primary check restriction E%d(incorrect frame rate %.2f): frame rate cannot be be more than 60 "
            "fps for HLS group of presets. No adjustment available.",
            3, request.rate / 100.0);
      return kRefused;
    }
    return CheckPrimaryFormat(request, {rung_.width, rung_.height, 0, rung_.rate});
  }

  CodingDefaults Defaults(const OutVideoSettings&, const FormatRequest&) override {
    return {.profile = kHighId,
            .search_range = rung_.search_range,
            .references = 3,
            .rate_mode = PublicRateMode::Cbr,
            .bit_rate = rung_.bit_rate,
            .max_bit_rate = rung_.bit_rate};
  }

  void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                            const FormatRequest& request) override {
    Presets::ApplyProfileDefaults(s, d, request);
    Write(s, kHlsValues);
    s.idr_interval = two_seconds(s);
  }

  void SetupBitrateBuffers(OutVideoSettings& s, const CodingDefaults& d) override {
    // The third argument is 80 percent of the maximum rate: 4500000 gives 3600000. The product is
    // formed in 64 bits because eight times a rate above 268435455 doesn't fit into an i32.
    WriteRates(s, d, static_cast<i32>(i64{d.max_bit_rate} * 8 / 10));
  }

  // Each check stands alone: it reports its error, corrects the field only when keep_going is set,
  // and lets the next one run, so one call can report several problems.
  void CheckPresetRestrictions(OutVideoSettings& s) override {
    CheckColours(s);
    // The comparison is by number, so it relies on lesser profiles having lower ids.
    if (s.profile_id > kHighId) {
      Error(
          "Preset restriction E%d(incorrect value %d): High profile_id is maximum profile for HLS presets%s",
          1, s.profile_id, ending(". Adjusted to High profile_id."));
      if (keep_going) s.profile_id = kHighId;
    }
    // Only levels above 4.2 are reported. A level that AllowLevels turns down for another reason
    // is left alone here.
    if (!AllowLevels(s, 10, 42) && s.level_id > 42) {
      Error("Preset restriction E%d(incorrect value %.1f): level_id less or equal to 4.2 for HLS presets%s",
            2, s.level_id / 10.0, ending(". Adjusted to 4.2."));
      if (keep_going) s.level_id = 42;
    }
    // The limit rounds the frame rate up first: 29.97 fps allows 60 pictures. The replacement from
    // two_seconds also comes to 60 there, and at any positive frame rate it stays within the limit
    // for intervals of at least one picture.
    if (s.idr_interval > 2 * std::ceil(s.frame_rate)) {
      Error(
          "Preset restriction E%d(incorrect value %d): 2 seconds length IDR interval is recommended for HLS "
          "presets%s",
          3, s.idr_interval, ending(". Adjusted to 2 second length IDR interval."));
      if (keep_going) s.idr_interval = two_seconds(s);
    }
  }

  // Standard dynamic range and BT.709 only.
  void CheckColours(OutVideoSettings& s) {
    // A row refuses two values of one field. A field with a single refused value repeats it, as in
    // {9, 9}.
    struct Refused {
      SettingsField field;
      int message;
      i32 values[2];
      const char* text;
    };
    static constexpr Refused kRefusedColours[] = {
        {field("transfer_characteristics"),
         50,
         {16, 18},
         "transfer characteristics BT.2020 and HDR are not allowed"},
        {field("colour_primaries"), 49, {9, 9}, "colour primaries BT.2020 are not allowed"},
        {field("matrix_coefficients"), 51, {9, 10}, "matrix coefficiens BT.2020 are not allowed"},
    };
    for (const Refused& r : kRefusedColours) {
      const i32 value = r.field.get(s);
      if (value != r.values[0] && value != r.values[1]) continue;
      Error("Preset restriction E%d(incorrect value %d): %s for HLS presets%s", r.message, value, r.text,
            ending(". Adjusted to 1 (ITU-R Rec. BT.709-5 )."));
      if (keep_going) r.field.set(s, 1);
    }
  }

  // Rounds to the nearest picture, where pictures_in cuts: 29.97 fps gives 60 here and 59 there.
  // The result is at least 1.
  static i32 two_seconds(const OutVideoSettings& s) {
    return std::max(static_cast<i32>(2 * s.frame_rate + 0.5), 1);
  }

  const Rung& rung_;
};

}  // namespace

// The order of the tests matters. HLS ids are also above kFirstDashRung, so they must be taken out
// first, or they would index past the end of the DASH ladder. Whatever is left becomes Smooth
// Streaming, so callers must pass only ids of this family, none above 127.
HostPtr<Presets> make_streaming_preset(CExtAllacator allocator, HostResourceCallback get_rc, i32 id) {
  if (id == 76) return make_host<DASH_Preset>(allocator, get_rc, id);
  if (id >= kFirstHlsRung) return make_host<HLS_Preset>(allocator, get_rc, id);
  if (id >= kFirstDashRung) return make_host<ZKIT_DASH_Preset>(allocator, get_rc, id);
  return make_host<SS_Preset>(allocator, get_rc, id);
}

}  // namespace h264
