// The last stages of a check: bit rate and buffer as HRD parameters can carry them, and the limits of the
// level.
#include <algorithm>
#include <cmath>
#include <cstdio>

#include "settings/check/checks.h"
#include "settings/levels.h"
#include "settings/performance.h"

namespace h264 {
namespace {

// Neither of these modes works to a bit rate, so both skip CheckBitrateValues and the bit rate
// part of the level search.
constexpr i32 kConstantQuantiser = 1, kIntra = 4;  // bit_rate_mode
constexpr i32 kMaxCpb = 1000000000;                // bits

// Bits that the buffer must hold: four pictures at the peak rate.
i32 min_cpb(const OutVideoSettings& s, i32& scale) {
  // At 4000000 bits/s and 25 pictures a second (time_scale 25, num_units_in_tick 1) a picture has
  // 160000 bits, so the buffer needs 640000 before scaling. The division comes first and in
  // double, so the product can't overflow.
  const double frame = static_cast<double>(s.max_bit_rate) / s.time_scale * s.num_units_in_tick;
  // Four pictures of 1e9 bits would still be too much for an i32, hence the second cap at kMaxCpb
  // before the cast.
  const double bits = 4 * std::floor(std::min(frame, 1e9));
  return scale_hrd_value(static_cast<i32>(std::min<double>(bits, kMaxCpb)), kCpbSizeShift, scale);
}

// Has to run before check_cpb, because the smallest buffer is worked out from the peak rate that
// is left here.
void check_peak_rate(SettingsCheck& check, OutVideoSettings& s) {
  const i32 rate = scale_hrd_value(s.max_bit_rate, kBitRateShift, s.bit_rate_scale);
  if (rate == s.max_bit_rate) return;
  // Compared before either field changes. Where average and peak were equal, both take the scaled
  // rate, so that they stay equal.
  const bool both = s.bit_rate == s.max_bit_rate;
  check.Info("%s was scaled to %d in order to write value in a stream.",
             both ? "Bitrate and max bitrate" : "Max bitrate", rate);
  if (both) s.bit_rate = rate;
  s.max_bit_rate = rate;
}

void check_cpb(SettingsCheck& check, OutVideoSettings& s) {
  i32 cpb = std::min(cpb_bits(s), kMaxCpb);
  // The minimum gets a scale of its own. The host's cpb_size_scale is replaced only where the
  // minimum comes into play.
  i32 min_scale = 0;
  const i32 min = min_cpb(s, min_scale);
  if (cpb < min) {
    check.Restriction(
        "Encoder restriction E%d(incorrect value %d bits): illegal bit rate, frame rate and CPB size "
        "combination. CPB should be able to hold at least 4 frames (%d bits)%s",
        18, cpb, min, check.ending(". CPB size value is adjusted."));
    if (check.keep_going) cpb = min;
    s.cpb_size_scale = min_scale;
  } else {
    i32 rounded = scale_hrd_value(cpb, kCpbSizeShift, s.cpb_size_scale);
    // A size that was large enough can drop below the minimum through rounding alone. The minimum
    // then replaces it together with min_scale, since the value and its scale belong together.
    if (rounded < min) {  // the host's scale is too coarse
      rounded = min;
      s.cpb_size_scale = min_scale;
    }
    if (rounded != cpb) check.Info("CPB size was adjusted to %d bits.", rounded);
    cpb = rounded;
  }
  // Stored even when no message was given, as this is also where the cap of kMaxCpb reaches the
  // settings.
  set_cpb_bits(s, cpb);
}

// The limit is a full buffer, in the unit that the host chose: percent, bits, or the time it takes
// to fill at the peak rate. It reads both the buffer size and the peak rate, so it has to follow
// the two checks that may change them.
void check_fullness(SettingsCheck& check, OutVideoSettings& s) {
  i64 limit = 100;
  const char* unit = "percent";
  if (s.vbv_buffer_units == 1) {
    limit = cpb_bits(s);
    unit = "bits";
  } else if (s.vbv_buffer_units == 2) {
    // A buffer of 2000000 bits at 4000000 bits/s fills in half a second, which is 45000 ticks. A
    // peak rate of zero counts as 1 to avoid dividing by it.
    limit = std::llround(cpb_bits(s) * 90000.0 / std::max(s.max_bit_rate, 1));
    unit = "(90kHz)";
  }
  // A large buffer at a tiny rate gives more ticks than an i32 can hold, so the limit is cut
  // before the cast.
  const i32 max = static_cast<i32>(std::min<i64>(limit, INT32_MAX));

  auto limited = [&](i32 value, int message, const char* which) {
    if (value <= max) return value;
    check.Restriction(
        "General restriction E%d(incorrect value %d): %s buffer fullness must be less than %d %s%s", message,
        value, which, max, unit, check.ending(". Adjusted"));
    // Unless the check keeps going, the value stays as the host gave it and the message alone
    // tells of it.
    return check.keep_going ? max : value;
  };
  s.vbv_buffer_fullness = limited(s.vbv_buffer_fullness, 30, "initial");
  s.vbv_buffer_fullness_trg = limited(s.vbv_buffer_fullness_trg, 31, "target");
}

// ---- Level

enum LevelMessage { kMacroblockRate = 1, kFrameSize, kPictureBuffer, kMaxBitRate, kCpbSize, kSearchRange };

struct Quantity {
  const char* name;
  const char* unit;
};
// Indexed by LevelMessage, which starts at 1: the empty first entry fills the gap, and the order
// must follow the enumeration.
constexpr Quantity kQuantities[] = {
    {},
    {"macroblock processing rate", "macroblocks/s"},
    {"frame_size", "macroblocks"},
    {"decoded picture buffer", "frames"},
    {"max_bit_rate", "bits"},
    {"bit_rate_buffer_size", "bits"},
    {"search_range", "pixels"},
};

i64 macroblock_rate(i64 frame_size, double frame_rate) {
  // Rounds to the nearest whole number, so that a product just below an integer isn't cut to one
  // less. 8160 macroblocks at 29.97 pictures a second are 244555.2, which gives 244555.
  return static_cast<i64>(static_cast<double>(frame_size) * frame_rate + 0.5);
}

bool uses_vcl(const OutVideoSettings& s) { return s.vui_presentation & kVuiVclHrd; }

// Levels are compared by rank, not by their number. On a tie the first one stays.
i32 higher_level(i32 a, i32 b) { return level_rank(a) >= level_rank(b) ? a : b; }

// The lowest level that covers everything so far.
struct LevelSearch {
  SettingsCheck& check;
  const OutVideoSettings& s;
  // Starts at the lowest level allowed, or at the host's if that is higher, and can only rise from
  // one cover() to the next.
  i32 needed;

  void cover(i32 level, LevelMessage message, i64 value) {
    needed = higher_level(needed, level);
    const Quantity& quantity = kQuantities[message];
    // Here kAutomaticLevel stands for a value beyond the highest level. When the host left the
    // level open there is nothing to contradict, so this message is left out.
    if (needed == kAutomaticLevel && s.level_id != kAutomaticLevel)
      check.Restriction(
          "Level restriction L%d(incorrect value %d %s): %s value exceeds the highest level limit. Encoded "
          "stream won't be H.264/AVC Standard comformant.",
          message, static_cast<i32>(value), quantity.unit, quantity.name);
    else if (level_rank(needed) > level_rank(s.level_id))
      check.Restriction("Level restriction L%d(incorrect value %d): Level %.1f does not allow such a %s.",
                        message, s.level_id, s.level_id / 10.0, quantity.name);
  }
};

// Levels 2.1 to 4.1 alone have interlaced coding, and pictures of their size.
void check_interlace(SettingsCheck& check, OutVideoSettings& s) {
  auto allows = [](i32 level) {
    return level_rank(level) >= level_rank(21) && level_rank(level) <= level_rank(41);
  };
  // The level that the picture size alone calls for has to be in the range too, not just the one
  // chosen. 352x288 is 396 macroblocks, which a level below 2.1 covers, so such a picture becomes
  // progressive even at level 3. The product is taken in 64 bits.
  const i32 size_level = level_for_fs(i64{s.def_horizontal_size} * s.def_vertical_size / 256);
  if (s.interlace_mode == 0 || (allows(s.level_id) && allows(size_level))) return;
  check.Info("Picture mode was set to progressive due to level restrictions.");
  s.interlace_mode = 0;
}

void too_much(SettingsCheck& check, const OutVideoSettings& s, LevelMessage message, i64 value, i64 limit,
              const char* unit, const char* ending) {
  char text[256];
  std::snprintf(
      text, sizeof text,
      "Level restriction L%d(incorrect value %d): Level %.1f does not allow %s be greater than %d %s%s",
      message, static_cast<i32>(value), s.level_id / 10.0, kQuantities[message].name, static_cast<i32>(limit),
      unit, ending);
  // That a picture is smaller than asked for must be heard while defaults are filled, too.
  if (message == kFrameSize || message == kMacroblockRate)
    check.Error("%s", text);
  else
    check.Restriction("%s", text);
}

// Brings a value down to the level's limit. Returns what to keep.
i32 limited(SettingsCheck& check, const OutVideoSettings& s, LevelMessage message, i32 value, i32 limit,
            const char* unit) {
  // Callers compare the result with what they passed: an unchanged value means that nothing has to
  // be scaled again, either because it fits or because the check doesn't keep going.
  if (value <= limit) return value;
  too_much(check, s, message, value, limit, unit, check.ending());
  return check.keep_going ? limit : value;
}

// False when the picture is too much for the level, and the host's crop rectangle forbids to shrink it.
bool fit_picture(SettingsCheck& check, OutVideoSettings& s) {
  // The picture may shrink only if the check corrects values, no crop rectangle was given and the
  // format isn't fixed. With a fixed format the level is raised instead, which also counts as an
  // adjustment in the messages.
  const bool resizable = check.keep_going && !check.crop_given && !check.format_fixed;
  const char* ending = resizable || (check.keep_going && check.format_fixed) ? ". Adjusted." : ".";
  i64 size = frame_size_in_mbs(s);
  const i64 max_size = level_max_fs(s.level_id);
  if (size > max_size) {
    too_much(check, s, kFrameSize, size, max_size, "macroblocks", ending);
    if (resizable) {
      fit_resolution_to_mb_limit(static_cast<u32>(max_size), s.def_horizontal_size, s.def_vertical_size);
      // The rate is then tested with the most that the shrunk picture can have, not with its exact
      // size.
      size = max_size;
    }
  }
  const i64 rate = macroblock_rate(size, s.frame_rate), max_rate = level_max_mbps(s.level_id);
  if (rate > max_rate) {
    too_much(check, s, kMacroblockRate, rate, max_rate, "macroblocks/s", ending);
    // The second fit starts from what the first one left. With limits of 1620 macroblocks and
    // 40500 a second, 30 pictures a second would need 48600, so the picture is fitted again, to
    // 40500 / 30 = 1350.
    if (resizable)
      fit_resolution_to_mb_limit(static_cast<u32>(static_cast<double>(max_rate) / s.frame_rate),
                                 s.def_horizontal_size, s.def_vertical_size);
  }
  // A check that doesn't keep going has already reported its excess and changes nothing, so it
  // passes here as well.
  if (!check.keep_going || resizable || (size <= max_size && rate <= max_rate)) return true;
  // The new level has to cover both size and rate, so the higher of the two is taken.
  if (check.format_fixed) s.level_id = higher_level(level_for_fs(size), level_for_mbps(rate));
  return check.format_fixed;
}

// The largest value up to a limit that HRD parameters can carry. A scale that is too coarse is chosen anew.
i32 hrd_value_within(i32 limit, int shift, i32& scale) {
  const i32 value = scale_hrd_value(limit, shift, scale);
  if (value <= limit) return value;
  scale = 0;
  return scale_hrd_value(limit, shift, scale);
}

void lower_peak_rate(OutVideoSettings& s, i32 limit) {
  s.max_bit_rate = hrd_value_within(limit, kBitRateShift, s.bit_rate_scale);
  // The average must not exceed the peak, so it follows it down.
  s.bit_rate = std::min(s.bit_rate, s.max_bit_rate);
}

void fit_rates(SettingsCheck& check, OutVideoSettings& s) {
  const i32 max_rate = level_max_br(uses_vcl(s), s.profile_id, s.level_id);
  const i32 rate = limited(check, s, kMaxBitRate, s.max_bit_rate, max_rate, "bits");
  // A rate within the limit is left alone, which preserves the scale that CheckBitrateValues
  // settled on.
  if (rate != s.max_bit_rate) lower_peak_rate(s, rate);

  const i32 max_cpb = level_max_cpb(uses_vcl(s), s.profile_id, s.level_id);
  const i32 cpb = limited(check, s, kCpbSize, cpb_bits(s), max_cpb, "bits");
  if (cpb == cpb_bits(s)) return;
  set_cpb_bits(s, hrd_value_within(cpb, kCpbSizeShift, s.cpb_size_scale));
  // At a very low frame rate the smaller buffer no longer holds four pictures.
  const double affordable = cpb_bits(s) / 4 * s.frame_rate;
  if (s.max_bit_rate > affordable) lower_peak_rate(s, static_cast<i32>(affordable));
}

bool fit_to_level(SettingsCheck& check, OutVideoSettings& s) {
  // The picture comes first, because the number of reference pictures allowed below depends on its
  // final size.
  if (!fit_picture(check, s)) return false;
  if (s.bit_rate_mode == kIntra) return true;
  s.search_range = limited(check, s, kSearchRange, s.search_range, level_max_vmv_range(s.level_id), "pixels");
  if (s.hrd_maintain) fit_rates(check, s);
  // With room for 32768 macroblocks and pictures of 8160, four references fit. Small pictures
  // would allow more, but 16 is the most that H.264 permits.
  const i32 max_pictures = std::min(16, level_max_dpb_mbs(s.level_id) / std::max(frame_size_in_mbs(s), 1));
  s.num_reference_frames =
      limited(check, s, kPictureBuffer, s.num_reference_frames, max_pictures, "pictures");
  return true;
}

bool choose_level(SettingsCheck& check, OutVideoSettings& s) {
  const i64 size = frame_size_in_mbs(s);
  LevelSearch search{check, s, check.lowest_level};
  // A level named by the host is a lower bound: the search may raise it but doesn't go below it.
  if (s.level_id != kAutomaticLevel) search.needed = higher_level(search.needed, s.level_id);
  const i64 max_fs = needed_max_fs(s.def_horizontal_size, s.def_vertical_size, s.interlace_mode == 0,
                                   std::min(check.highest_level, kMaxLevel));
  search.cover(level_for_fs(max_fs), kFrameSize, size);
  const i64 rate = macroblock_rate(size, s.frame_rate);
  search.cover(level_for_mbps(rate), kMacroblockRate, rate);

  if (s.bit_rate_mode != kIntra) {
    search.cover(level_for_vmv_range(s.search_range), kSearchRange, s.search_range);
    if (s.bit_rate_mode != kConstantQuantiser) {
      // With an HRD the peak has to fit the level as well, so the larger of both rates counts.
      const i32 bit_rate = s.hrd_maintain ? std::max(s.bit_rate, s.max_bit_rate) : s.bit_rate;
      const i32 level = level_for_br(uses_vcl(s), s.profile_id, bit_rate);
      // Without an HRD the rate is passed on only if it would raise the level, and is otherwise
      // not reported.
      if (s.hrd_maintain || level_rank(level) > level_rank(search.needed))
        search.cover(level, kMaxBitRate, bit_rate);
    }
    if (s.hrd_maintain)
      search.cover(level_for_cpb(uses_vcl(s), s.profile_id, cpb_bits(s)), kCpbSize, s.bit_rate_buffer_size);
    // The buffer is measured in macroblocks: 4 references of 8160 make 32640.
    const i64 buffer = s.num_reference_frames * size;
    search.cover(level_for_dpb_mbs(buffer), kPictureBuffer, buffer);
  }

  // Tested before kMaxLevel, so that settings too large for the preset are fitted to it instead of
  // refused. The refusal below is thus reached only when highest_level itself lies above
  // kMaxLevel.
  if (level_rank(search.needed) > level_rank(check.highest_level)) {  // more than the preset allows
    s.level_id = check.highest_level;
    return fit_to_level(check, s);
  }
  if (level_rank(search.needed) > level_rank(kMaxLevel)) {
    check.Complaint(
        "Level_id %.1f is not enough for such settings. For levels - 6, 6.1 or 6.2 use Keystone 64 bit "
        "version of Tarnwell H.264/AVC encoder.",
        kMaxLevel / 10.0);
    return false;
  }
  if (search.needed != s.level_id) {
    s.level_id = search.needed;
    if (!check.defaults_mode)
      check.Info("Level_id equal to %.1f will be written in a stream%s", s.level_id / 10.0, ".");
  }
  return true;
}

}  // namespace

void CheckBitrateValues(SettingsCheck& check, OutVideoSettings& s) {
  // The order of the three calls matters: the buffer check uses the scaled peak rate, and the
  // fullness check uses both results.
  if (s.bit_rate_mode == kConstantQuantiser || s.bit_rate_mode == kIntra || !s.hrd_maintain) return;
  check_peak_rate(check, s);
  check_cpb(check, s);
  check_fullness(check, s);
}

bool CheckLevelLimits(SettingsCheck& check, OutVideoSettings& s) {
  if (!(check.automatic_level ? choose_level(check, s) : fit_to_level(check, s))) return false;
  // Needs the final level and picture size. It may in turn make the picture progressive, which the
  // slice limit below takes into account.
  check_interlace(check, s);
  // What was fitted to a larger picture or buffer.
  s.slice_arg = std::min(s.slice_arg, mbs_for_height(s.def_vertical_size, s.interlace_mode == 0));
  if (check.keep_going && s.b_slice_reference)
    s.reordering_delay = std::min(s.reordering_delay, 2 * s.num_reference_frames + 1);
  return true;
}

}  // namespace h264
