// Restrictions that several classes of presets share.
#include <cstdio>

#include "settings/levels.h"
#include "settings/presets/preset.h"

namespace h264 {
namespace {

struct Colours {
  i32 primaries, transfer, matrix;
};
// The order of the rows matters to CheckXavcColours, which prefers the first usable row with a
// specified transfer function. In each row primaries and matrix are equal.
constexpr Colours kXavcColours[] = {{1, 1, 1}, {1, 2, 1}, {1, 11, 1}, {1, 16, 1}, {1, 18, 1},
                                    {2, 2, 2}, {9, 2, 9}, {9, 14, 9}, {9, 16, 9}, {9, 18, 9}};

}  // namespace

// Returned by value, so `format_name(s).text` stays valid until the end of the full expression
// that uses it, but not longer. A text that is too long is cut to fit.
Presets::FormatName Presets::format_name(const OutVideoSettings& s) const {
  FormatName name;
  std::snprintf(name.text, sizeof name.text, "%s %dx%d%s @%5.2f", preset_name(id), s.def_horizontal_size,
                s.def_vertical_size, picture_structure_suffix(s.interlace_mode),
                static_cast<double>(s.frame_rate));
  return name;
}

void Presets::CheckRules(OutVideoSettings& s, std::span<const PresetRule> rules, const char* subject) {
  for (const PresetRule& rule : rules) {
    const i32 value = rule.field.get(s);
    // At a constant quantiser hrd_maintain may hold anything, so its rule is passed over.
    const bool concerns_buffer = rule.field.offset == offsetof(OutVideoSettings, hrd_maintain);
    if (value == rule.value || (concerns_buffer && !has_buffer_model(s))) continue;
    Restriction("Preset restriction E%d(incorrect value %d): for %s %s should be equal to %d%s", rule.message,
                value, subject, rule.field.name, rule.value, ending());
    if (keep_going) rule.field.set(s, rule.value);
  }
}

// The bounds are set even when the level already fits. Level codes are ten times the level, so 41
// prints as 4.1. An automatic level takes the pinned one without a restriction, even in a strict
// check; another level changes only when correcting.
void Presets::PinLevel(OutVideoSettings& s, i32 level, const char* subject) {
  lowest_level = highest_level = level;
  if (s.level_id == level) return;
  if (s.level_id == kAutomaticLevel) {
    Info("Level was adjusted to %.1f.", level / 10.0);
    s.level_id = level;
    return;
  }
  Restriction("Preset restriction E%d(incorrect value %.1f): for %s level_id should be equal to %.1f%s", 2,
              s.level_id / 10.0, subject, level / 10.0, ending());
  if (keep_going) s.level_id = level;
}

// Only sets the bounds and answers; reporting and correcting are left to the caller. Levels are
// compared by rank, not by code, and a code that isn't valid fails whatever its rank.
bool Presets::AllowLevels(const OutVideoSettings& s, i32 lowest, i32 highest) {
  lowest_level = lowest;
  highest_level = highest;
  const i64 rank = level_rank(s.level_id);
  return s.level_id == kAutomaticLevel ||
         (is_valid_level_code(s.level_id) && rank >= level_rank(lowest) && rank <= level_rank(highest));
}

void Presets::PinAspectRatio(OutVideoSettings& s, i32 width, i32 height) {
  // Compares the numbers, not the ratio: 2:2 isn't accepted for 1:1.
  if (s.sar_width == width && s.sar_height == height) return;
  Restriction(
      "Preset restriction E%d, E%d(incorrect value SAR %d:%d): for %s sample aspect ratio should be equal to "
      "%d:%d%s",
      24, 25, s.sar_width, s.sar_height, format_name(s).text, width, height, ending());
  if (!keep_going) return;
  s.sar_width = width;
  s.sar_height = height;
}

void Presets::CheckProfile(OutVideoSettings& s, bool baseline, const char* text) {
  const i32 profile = s.profile_id;
  if (profile == kMainId || profile == kHighId || (baseline && profile == kBaselineId)) return;
  Error("Preset restriction E%d(incorrect value %d): for %s profile_id %s%s", 1, profile, name(), text,
        ending(". Adjusted to High."));
  if (keep_going) s.profile_id = kHighId;
}

void Presets::CheckXavcColours(OutVideoSettings& s, i32 bit_depth) {
  constexpr i32 kUnspecified = 2;
  bool known = false;
  const Colours* near = nullptr;  // differs in its transfer function alone
  for (const Colours& c : kXavcColours) {
    const bool hdr = c.transfer == 16 || c.transfer == 18;
    // At 8 bits the rows with transfer 16 or 18 don't count, so 9/18/9 is legal only with deeper
    // samples.
    if (c.primaries != s.colour_primaries || c.matrix != s.matrix_coefficients || (hdr && bit_depth == 8))
      continue;
    known |= c.transfer == s.transfer_characteristics;
    // A row with an unspecified transfer function serves only until a better one comes: for 9/1/9
    // the candidate is first 9/2/9, then 9/14/9, and stays there.
    if (!near || near->transfer == kUnspecified) near = &c;
  }
  const bool corrects = !known && keep_going;
  // Makes CheckOnce return kCorrected even though the error count is reset later. A record being
  // filled with defaults has no host's choice to overrule.
  overruled |= corrects && !defaults_mode;
  // Changes the transfer function alone where that is enough. Primaries of 1 go to the end
  // instead, where setting all three to 1 comes to the same.
  if (corrects && near && near->primaries != 1) {
    Restriction(
        "XAVC restriction (transfer_characteristics = %d): invalid for these colours and samples. Adjusted "
        "to %d.",
        s.transfer_characteristics, near->transfer);
    s.transfer_characteristics = near->transfer;
    known = true;
  }
  if (known) {
    // Colours other than 1 must be written to the stream. The matrix needs no test of its own,
    // because in a known row it equals the primaries.
    if (s.colour_primaries != 1 || s.transfer_characteristics != 1)
      s.vui_presentation |= kVuiSignalType | kVuiColours;
    return;
  }
  Restriction(
      "XAVC restriction (colour_primaries = %d, transfer_characteristics = %d, matrix_coefficients = %d): "
      "invalid colour parameters combination%s",
      s.colour_primaries, s.transfer_characteristics, s.matrix_coefficients,
      ending(". Adjusted to 709 specification usage."));
  if (keep_going) s.colour_primaries = s.transfer_characteristics = s.matrix_coefficients = 1;
}

}  // namespace h264
