/*
 * Carries out the host's settings requests: fill in defaults, check values, apply a performance
 * level, take settings from a stream's headers, or merge an update into current settings. All but
 * the merge work on the public OutVideoSettings through a preset chosen by video type, which fills
 * or corrects the values. Configuring from headers runs the default path first and then writes the
 * parsed values over the result. No state is kept here between calls.
 */
#include "settings/host_calls.h"

#include <span>

#include "settings/header_reader.h"
#include "settings/host_mapping.h"
#include "settings/performance.h"
#include "settings/presets/preset.h"

namespace h264 {
namespace {

using Printer = void (*)(const char* format, ...);

// A null get_rc and a callback that returns null both end in debug_output_printf, so callers can
// use the result without testing it.
Printer error_printer(HostResourceCallback get_rc) {
  const Printer printer = get_rc ? reinterpret_cast<Printer>(get_rc("err_printf")) : nullptr;
  return printer ? printer : debug_output_printf;
}

int host_result(int result) { return result == kCorrected ? 4 : result; }

}  // namespace

int default_settings(i32 video_type, i32 width, i32 height, double frame_rate, i32 interlace_mode,
                     HostResourceCallback get_rc, OutVideoSettings* settings, const char** name) {
  if (!settings) {
    error_printer(get_rc)("Invalid pointer to encoder parameter structure.");
    return 1;
  }
  const HostPtr<Presets> preset = create_preset(get_rc, legacy_video_type_to_preset_id(video_type), true);
  if (!preset) {
    error_printer(get_rc)("Failed to create default configuration set.");
    return 1;
  }

  const int filled = preset->FillDefaults(*settings, width, height, interlace_mode, frame_rate);
  if (filled == kRefused) return 1;
  // Snapping comes before the check, so the preset judges the rate that will really be used.
  snap_frame_rate(*settings);
  // The check comes after the performance level: it restores what the preset pins.
  apply_performance_level(*settings, kDefaultPerformance);
  const int checked = preset->CheckSettings(*settings, kKeepGoing | kAutomaticLevelOption);
  if (checked == kRefused) return 1;
  if (name) *name = preset_name(preset->id);
  // A correction made while filling is reported even when the later check changes nothing, so the
  // host gets 4 if either step corrected a value.
  return host_result(filled == kCorrected ? filled : checked);
}

int check_settings(HostResourceCallback get_rc, OutVideoSettings* settings, u32 options) {
  if (!settings) {
    error_printer(get_rc)("No settings were given.");
    return 1;
  }
  // The translated type is written back, so the caller's record keeps the preset id even when no
  // preset can be created for it.
  settings->video_type = legacy_video_type_to_preset_id(settings->video_type);
  const HostPtr<Presets> preset = create_preset(get_rc, settings->video_type, false);
  if (!preset) {
    error_printer(get_rc)("Failed to create validator instance.");
    return 1;
  }
  snap_frame_rate(*settings);
  return host_result(preset->CheckSettings(*settings, options));
}

void set_performance(OutVideoSettings* settings, i32 level) {
  if (!settings) return;
  settings->video_type = legacy_video_type_to_preset_id(settings->video_type);
  const HostPtr<Presets> preset = create_preset(nullptr, settings->video_type, false);
  if (!preset) return;
  apply_performance_level(*settings, level);
  preset->CheckSettings(*settings, kKeepGoing | kAutomaticLevelOption);
}

int configure_from_headers(HostResourceCallback get_rc, const u8* headers, size_t size,
                           OutVideoSettings* settings) {
  const Printer err_printf = error_printer(get_rc);
  if (!headers || !size || !settings) {
    err_printf("H.264/AVC Error: Invalid parameters.");
    return 1;
  }

  // The first sequence parameter set that can be used, and the first picture parameter set for it.
  SpsValues sps{};
  PpsRecord pps{};
  bool has_pps = false;
  for (std::span<const u8> stream(headers, size); !has_pps && !stream.empty();) {
    // Each call has to shorten `stream`, otherwise the loop would not end.
    const std::span<const u8> unit = next_nal_unit(stream);
    if (unit.empty()) continue;
    // The low five bits are nal_unit_type: 0x67 gives 7, a sequence parameter set, and 0x68 gives
    // 8, a picture parameter set.
    const int type = unit[0] & 31;
    RbspReader reader(unit.subspan(1));
    // A set that fails to parse or is irregular leaves valid false, so a later one gets its turn.
    // Picture parameter sets ahead of the usable one are skipped, since they are parsed against
    // it.
    if (type == 7 && !sps.valid) {
      sps.valid = parse_sps(reader, sps) && !sps.irregular;
    } else if (type == 8 && sps.valid) {
      has_pps = parse_pps(reader, sps, pps) && !pps.num_slice_groups_minus1;
    }
  }
  if (!has_pps) {
    err_printf(sps.valid ? "H.264/AVC Error: PPS wasn't read."
                         : "H.264/AVC Error: SPS and PPS weren't read.");
    return 1;
  }

  BasicParams basic;
  if (!derive_basic_params(sps, basic, err_printf)) return 1;
  constexpr i32 kPresets[] = {0, 2, 7, 5, 6, 7};  // the generic presets, by profile_id
  // Work goes into a local record, so a refusal further down leaves the caller's settings
  // untouched. Corrected defaults (4) are accepted; only 1 stops here.
  OutVideoSettings s{};
  if (default_settings(kPresets[basic.profile_id], basic.width, basic.height, basic.frame_rate,
                       basic.interlace_mode, get_rc, &s, nullptr) == 1)
    return 1;
  if (!apply_sps_to_settings(sps, s, err_printf) || !apply_pps_to_settings(pps, s, err_printf)) return 1;
  *settings = s;
  return 0;
}

// Each range includes both its ends and follows the order in which EncSettings declares its
// members, so moving a member there can change what an update takes over.
void merge_settings_update(const EncSettings& update, EncSettings& current) {
  auto take = [&](auto first, auto last) { copy_members(update, current, first, last); };
  auto take_one = [&](auto member) { take(member, member); };

  take_one(&EncSettings::EntropyMode);
  take(&EncSettings::RCMode, &EncSettings::QuantB);
  take(&EncSettings::QuantMin, &EncSettings::VBVPreview);
  take(&EncSettings::MaskingStrengthLuma, &EncSettings::MaskingExtra);
  take(&EncSettings::SubPelMode, &EncSettings::AdaptiveStrength);
  take(&EncSettings::RDOMode, &EncSettings::Lambda);
  take(&EncSettings::VUIFlags, &EncSettings::VideoFullRange);
  take(&EncSettings::PixelRangeConversion, &EncSettings::DeinterlaceSource);
  take(&EncSettings::PicNumOffset, &EncSettings::PulldownPicNumOffset);
  take_one(&EncSettings::NonIntegerRate);
}

}  // namespace h264
