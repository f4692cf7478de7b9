// The frame that every preset is built in. A preset is one id of OutVideoSettings::video_type: it knows its
// defaults and its restrictions. A class serves one or more ids and brings
//   - tables: its formats (ValidCombination), the values it writes (PresetValue), the fields it pins
//   (PresetRule);
//   - hooks: the virtual functions below, each for one thing in which presets differ.
// The order of the steps is fixed, in FillDefaults and CheckSettings. catalogue.cpp says which class serves
// an id.
//
// An object lives for one exported call: fill, check, gone.
#pragma once

#include <span>

#include "settings/check/checks.h"
#include "settings/enc_settings.h"
#include "settings/levels.h"

namespace h264 {

// Results of the operations below.
inline constexpr int kAccepted = 0;
inline constexpr int kRefused = 1;
inline constexpr int kCorrected = -3;

// The format that a host asks for. Zero sizes, structure -1 and rate 0 ask for the preset's own.
struct FormatRequest {
  i32 width = 0;
  i32 height = 0;
  i32 structure = 0;     // as OutVideoSettings::interlace_mode
  i32 rate = 0;          // frames per second x 100, rounded down: 2997 for 30000/1001
  bool filling = false;  // asked by FillDefaults, not by CheckSettings
};

// One legal format of a preset that allows only a list of them, and what goes with it.
struct ValidCombination {
  i32 width, height, structure;
  i32 rate;  // of 24000/1001 and the like, either rounding matches
  i32 level = kAutomaticLevel;
  i32 picture_bytes = 0;               // intra formats: the size of every coded picture
  i32 bit_rate = 0, max_bit_rate = 0;  // formats that fix the rate instead
};

// What the general defaults start from.
struct CodingDefaults {
  i32 profile;  // profile_id
  i32 level = kAutomaticLevel;
  i32 search_range;
  i32 references;
  PublicRateMode rate_mode;
  i32 bit_rate;
  i32 max_bit_rate;
};

// A field that a preset pins to one value.
struct PresetRule {
  SettingsField field;
  i32 value;
  int message;  // the number printed when a host asked for something else
};

// A value that a preset writes over the general defaults.
struct PresetValue {
  SettingsField field;
  i32 value;
};

class Presets : public SettingsCheck {
 public:
  using SettingsCheck::SettingsCheck;
  virtual ~Presets() = default;
  Presets(const Presets&) = delete;
  Presets& operator=(const Presets&) = delete;

  // Fills the whole record. Returns kAccepted, kCorrected when the format had to be changed, or kRefused; the
  // record then holds zeroes and the preset's id.
  int FillDefaults(OutVideoSettings& s, i32 width, i32 height, i32 structure, double frame_rate);

  // Checks and corrects the record: the preset's own rules first, then those that hold for all.
  int CheckSettings(OutVideoSettings& s, u32 options);

 protected:
  // ---- Hooks, in the order in which they run.

  // Settles the format, mostly with one of the two checks below. Returns kAccepted, kCorrected or kRefused.
  virtual int CheckPresetPrimary(FormatRequest& request) = 0;

  // When filling; `s` holds the id and the timing.
  virtual CodingDefaults Defaults(const OutVideoSettings& s, const FormatRequest& request) = 0;
  // Writes the general defaults; overridden to write the preset's own over them.
  virtual void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                                    const FormatRequest& request);
  virtual void SetupBitrateBuffers(OutVideoSettings& s, const CodingDefaults& d);

  // When checking: the preset's rules. They report and correct; they never end the check.
  virtual void CheckPresetRestrictions(OutVideoSettings&) {}
  // When checking, last: what follows from the level, which is only settled now.
  virtual void FollowLevel(OutVideoSettings&) {}

  // ---- Tools for the hooks.

  // For a free choice of formats: fills in what is missing and checks the limits of the encoder.
  int CheckPrimaryFormat(FormatRequest& request, const FormatRequest& defaults);

  // For a list of formats: takes the one nearest to the request. It is `combination()` from then on.
  int CheckValidCombination(FormatRequest& request, std::span<const ValidCombination> table);
  const ValidCombination& combination() const { return *combination_; }

  // For a frame rate that the preset doesn't have: reports it and returns kRefused.
  int RefuseFrameRate(double rate);

  // Coding at a constant quantiser knows no buffer, whatever a preset would like to say about it.
  static bool has_buffer_model(const OutVideoSettings& s) {
    return static_cast<PublicRateMode>(s.bit_rate_mode) != PublicRateMode::ConstantQp;
  }

  // Writes the rates and the size of the buffer as HRD parameters can carry them.
  static void WriteRates(OutVideoSettings& s, const CodingDefaults& d, i32 cpb_size);

  static void Write(OutVideoSettings& s, std::span<const PresetValue> values) {
    for (const PresetValue& v : values) v.field.set(s, v.value);
  }

  // How messages name the preset, and the preset with its format: "H.264 Blu-ray 1920x1080i @25.00".
  const char* name() const { return preset_name(id); }
  struct FormatName {
    char text[128];
  };
  FormatName format_name(const OutVideoSettings& s) const;

  // Reports pinned fields that hold another value and sets them when the check corrects.
  void CheckRules(OutVideoSettings& s, std::span<const PresetRule> rules) { CheckRules(s, rules, name()); }
  void CheckRules(OutVideoSettings& s, std::span<const PresetRule> rules, const char* subject);
  void CheckRule(OutVideoSettings& s, const PresetRule& rule) { CheckRules(s, {&rule, 1}); }

  // The format has this one level.
  void PinLevel(OutVideoSettings& s, i32 level, const char* subject);
  // The preset has these levels: an automatic one stays among them. False when the host asks for another one.
  bool AllowLevels(const OutVideoSettings& s, i32 lowest, i32 highest);
  void PinAspectRatio(OutVideoSettings& s, i32 width, i32 height);
  // Baseline (where allowed), Main and High.
  void CheckProfile(OutVideoSettings& s, bool baseline, const char* text);
  // The XAVC formats allow only some combinations of primaries, transfer function and matrix.
  void CheckXavcColours(OutVideoSettings& s, i32 bit_depth);

 private:
  int CheckOnce(OutVideoSettings& s, u32 options);
  int CheckCommon(OutVideoSettings& s, u32 options);
  bool IsSettled(const OutVideoSettings& s);  // another check would accept it as it is

  const ValidCombination* combination_ = nullptr;
};

// The preset for an id, in the host's memory. Null, after a message, when there is none; while filling
// defaults preset 0 takes the place of an unknown one.
HostPtr<Presets> create_preset(HostResourceCallback get_rc, i32 id, bool defaults_mode);

// Ids of an older numbering, which hosts may still use. Other values stay as they are.
i32 legacy_video_type_to_preset_id(i32 video_type);

}  // namespace h264
