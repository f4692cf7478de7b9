// The checks that hold for the settings of every preset, in the order in which they run, and what they share:
// who hears of a finding, whether it is corrected, and how many there were.
//
// Message numbers: E names a field or a rule and is the same in every stage that checks it, L a limit of the
// level.
#pragma once

#include <cstdarg>

#include "h264outvideo/settings.h"
#include "runtime/host.h"
#include "settings/codes.h"
#include "settings/presets/names.h"
#include "settings/settings_field.h"

namespace h264 {

// Options of a check, as the host gives them.
inline constexpr u32 kKeepGoing = 1;             // correct what is wrong and go on
inline constexpr u32 kAutomaticLevelOption = 2;  // choose the level

struct SettingsCheck {
  SettingsCheck(HostResourceCallback get_rc, i32 preset_id);

  // An error: printed and counted, always.
  void Error(const char* format, ...) __attribute__((format(printf, 2, 3)));
  // An error that nobody needs to hear of while defaults are filled: neither printed nor counted then.
  void Restriction(const char* format, ...) __attribute__((format(printf, 2, 3)));
  // Not counted. The first two are silent while defaults are filled.
  void Complaint(const char* format, ...) __attribute__((format(printf, 2, 3)));  // printed as an error
  void Warning(const char* format, ...) __attribute__((format(printf, 2, 3)));
  void Info(const char* format, ...) __attribute__((format(printf, 2, 3)));

  // How a message ends: with what is done about it, or with a full stop.
  const char* ending(const char* adjusted = ". Adjusted.") const { return keep_going ? adjusted : "."; }

  const i32 id;  // of the preset
  int error_count = 0;
  bool keep_going = true;        // values are corrected
  bool automatic_level = false;  // the check chooses the level
  bool defaults_mode = false;    // serves h264OutVideoDefaultSettings: corrects without a word
  bool muted = false;            // nobody hears of what this run finds
  bool overruled = false;        // a preset's own rule has corrected what the host must know of
  bool crop_given = false;       // the host crops by hand: the picture size can't be changed

  // What a preset may ask of the stages.
  bool format_fixed = false;  // one of a list: where level and picture don't match, the level gives way
  bool progressive_only = false;
  bool refuse_hdr_sei = false;        // no mastering display metadata, no content light level
  bool refuse_settings_info = false;  // no write_settings_info
  bool falls_back_to_8x8 = false;     // the intra block size to use when the host allows none; else 4x4
  i32 lowest_level = 10;              // bounds of an automatic level
  i32 highest_level = 100;

 private:
  using Printer = void (*)(const char* format, ...);
  void Print(Printer printer, const char* format, va_list arguments) const;
  Printer err_printf_, wrn_printf_, inf_printf_;
};

void CheckCropping(SettingsCheck& check, OutVideoSettings& s);
void CheckValueRanges(SettingsCheck& check, OutVideoSettings& s);
void CheckProfileRestrictions(SettingsCheck& check, OutVideoSettings& s);
void CheckColourRestrictions(SettingsCheck& check, OutVideoSettings& s);
void CheckSeiAssignment(SettingsCheck& check, OutVideoSettings& s);
void CheckCrossLogical(SettingsCheck& check, OutVideoSettings& s);
void CheckBitrateValues(SettingsCheck& check, OutVideoSettings& s);
bool CheckLevelLimits(SettingsCheck& check, OutVideoSettings& s);  // false: it can't be corrected

// A field within bounds. Outside them it is reported, and takes the substitute when the check corrects.
struct FieldRange {
  SettingsField field;
  int message;
  i32 min, max, substitute;
};
void CheckRange(SettingsCheck& check, OutVideoSettings& s, const char* family, const FieldRange& range);

// Frames per second x 100, rounded down: 2997 for 30000/1001. False when that is no frame rate, or one above
// 1000.
bool frame_rate_to_code(double frame_rate, i32& code);

// 2397 and 2398 both stand for 24000/1001.
bool same_frame_rate(i32 a, i32 b);

// Sets frame_rate, the timing fields and, where it isn't given, video_format.
void SetFrameRate(OutVideoSettings& s, i32 rate, bool defaults_mode);

// The buffer size in bits, whatever its unit in the record.
i32 cpb_bits(const OutVideoSettings& s);
void set_cpb_bits(OutVideoSettings& s, i32 bits);

i32 frame_size_in_mbs(const OutVideoSettings& s);

const char* profile_name(i32 profile_id);
const char* picture_structure_name(i32 structure);    // "progressive", "interlaced", " mbaff"
const char* picture_structure_suffix(i32 structure);  // "p", "i", " mbaff": follows a size

}  // namespace h264
