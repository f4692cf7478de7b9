/*
 * Finds the lowest table row that covers a picture format and its rates, and lowers settings that
 * exceed a given row. The searches by value walk the rows from the top and take the first fit, so
 * the ascending order of the table is what makes the result the lowest. check_level_fit drives the
 * rest: required_level finds the level, then fit_settings_to_level cuts the settings down where
 * needed. Both measure pictures with the same macroblock helpers, so their answers agree on size
 * and rate.
 */
#include "settings/levels.h"

#include <algorithm>
#include <iterator>
#include <limits>

namespace h264 {
namespace {

// The three arrays share one index: a profile added here needs its factors at the same position in
// both others.
constexpr i32 kProfiles[] = {kProfileBaseline, kProfileMain,    kProfileExtended, kProfileHigh,
                             kProfileHigh10,   kProfileHigh422, kProfileHigh444};
constexpr i32 kVclFactor[] = {1000, 1000, 1000, 1250, 3000, 4000, 4000};
constexpr i32 kNalFactor[] = {1200, 1200, 1200, 1500, 3600, 4800, 4800};

const LevelLimit& limits(i32 level) { return kLevelLimits[level_row_index(level)]; }

// Needed at the end of the table: 800000 units times a factor of 4800 is 3840000000, beyond a
// signed 32-bit value.
i32 saturate(i64 value) { return static_cast<i32>(std::min<i64>(value, std::numeric_limits<i32>::max())); }

i32 first_level(i32 LevelLimit::*limit, i64 value, i64 factor = 1) {
  for (const LevelLimit& row : kLevelLimits)
    if (row.*limit * factor >= value) return row.code;
  return kAutomaticLevel;
}

// Rounds down: 8160 macroblocks at 30000 / 1001 give 244555 a second, which level 4 (245760) still
// allows. A tick below 1 counts as 1.
i64 macroblock_rate(const EncSettings& s, i64 frame_size) {
  return i64{s.TimeScale} * frame_size / std::max(s.NumUnitsInTick, 1);
}

i64 bit_rate_to_cover(const EncSettings& s) {
  if (s.rate_mode() == RateMode::ConstantQp) return 0;
  return s.HrdMaintain ? std::max(s.HssRate, s.AvgBitrate) : s.AvgBitrate;
}

}  // namespace

bool is_valid_level_code(i32 level) {
  // An unknown code lands on the last row, so only the comparison with that row's code exposes it.
  return level == kAutomaticLevel || kLevelLimits[level_row_index(level)].code == level;
}

int level_row_index(i32 level) {
  for (int row = 0; row < kLevelRows; ++row)
    if (kLevelLimits[row].code == level) return row;
  return kLevelRows - 1;
}

int profile_factor_index(i32 profile_idc) {
  const i32* found = std::find(std::begin(kProfiles), std::end(kProfiles), profile_idc);
  return found == std::end(kProfiles) ? -1 : static_cast<int>(found - kProfiles);
}

i32 cpb_br_factor(bool vcl, int profile_index) {
  const int index = profile_index < 0 || profile_index > 6 ? 0 : profile_index;
  return (vcl ? kVclFactor : kNalFactor)[index];
}

i32 mbs_for_width(i32 width) { return (width + 15) / 16; }
i32 mbs_for_height(i32 height, bool frame) {
  // 720 lines make 45 rows as a frame, but 46 as two fields of 360 lines with 23 rows each.
  return frame ? (height + 15) / 16 : 2 * ((height / 2 + 15) / 16);
}
i32 frame_size_in_mbs(i32 width, i32 height, bool frame) {
  return mbs_for_width(width) * mbs_for_height(height, frame);
}

i64 needed_max_fs(i32 width, i32 height, bool frame, i32 highest) {
  const i64 side = std::max(mbs_for_width(width), mbs_for_height(height, frame));
  // The side limit solved for MaxFS and rounded up: 256 x 16 macroblocks are only 4096, but their
  // width needs 256 * 256 / 8 = 8192.
  const i64 for_side = std::min<i64>((side * side + 7) / 8, level_max_fs(highest));
  return std::max<i64>(frame_size_in_mbs(width, height, frame), for_side);
}

i32 level_max_mbps(i32 level) { return limits(level).max_mbps; }
i32 level_max_fs(i32 level) { return level == kAutomaticLevel ? 1048576 : limits(level).max_fs; }
i32 level_max_dpb_mbs(i32 level) { return level == kAutomaticLevel ? 16777216 : limits(level).max_dpb_mbs; }
i32 level_max_br(bool vcl, int profile_index, i32 level) {
  return saturate(i64{limits(level).max_br} * cpb_br_factor(vcl, profile_index));
}
i32 level_max_cpb(bool vcl, int profile_index, i32 level) {
  return saturate(i64{limits(level).max_cpb} * cpb_br_factor(vcl, profile_index));
}
i32 level_max_vmv_range(i32 level) { return level == kAutomaticLevel ? 8191 : limits(level).max_vmv_range; }
i32 level_min_cr(i32 level, i32 profile_idc) {
  const int index = profile_factor_index(profile_idc);
  return index >= 0 && index <= 3 ? limits(level).min_cr : 0;
}

i32 level_for_mbps(i64 mbps) { return first_level(&LevelLimit::max_mbps, mbps); }
i32 level_for_fs(i64 mbs) { return first_level(&LevelLimit::max_fs, mbs); }
i32 level_for_dpb_mbs(i64 mbs) { return first_level(&LevelLimit::max_dpb_mbs, mbs); }
i32 level_for_br(bool vcl, int profile_index, i64 bit_rate) {
  return first_level(&LevelLimit::max_br, bit_rate, cpb_br_factor(vcl, profile_index));
}
i32 level_for_cpb(bool vcl, int profile_index, i64 bits) {
  return first_level(&LevelLimit::max_cpb, bits, cpb_br_factor(vcl, profile_index));
}
i32 level_for_vmv_range(i32 range) { return first_level(&LevelLimit::max_vmv_range, range); }

i32 required_level(const EncSettings& s, const PictureFormat& format) {
  const bool automatic = s.Level == kAutomaticLevel;
  const i64 fs = frame_size_in_mbs(format.Width, format.Height, s.InterlaceMode == 0);
  const i64 max_fs = needed_max_fs(format.Width, format.Height, s.InterlaceMode == 0);
  const i64 mbps = macroblock_rate(s, fs);
  const i64 dpb = std::clamp(s.NumRefFrames, 0, 16) * fs;
  const i64 cpb = s.HrdMaintain ? s.CpbSize : 0;
  const i64 factor = cpb_br_factor(s.WriteVclHRD, profile_factor_index(s.Profile));

  // Stands when no row fits, so the result alone doesn't prove that the settings fit it.
  i32 level = automatic ? kMaxLevel : kLevelLimits[kLevelRows - 1].code;
  for (const LevelLimit& row : kLevelLimits) {
    if (automatic && row.code > kMaxLevel) break;
    if (row.max_fs >= max_fs && row.max_mbps >= mbps && row.max_dpb_mbs >= dpb &&
        row.max_cpb * factor >= cpb && row.max_br * factor >= bit_rate_to_cover(s) &&
        (automatic || row.max_vmv_range >= s.SearchPattern)) {
      level = row.code;
      break;
    }
  }
  // Interlaced coding starts at level 2.1. The codes of all lower levels, 1b included, are smaller
  // numbers, so a plain maximum works here without level_rank.
  return s.InterlaceMode ? std::max(level, 21) : level;
}

int fit_settings_to_level(EncSettings& s, const PictureFormat& format) {
  const LevelLimit& row = limits(s.Level);
  const i64 fs = frame_size_in_mbs(format.Width, format.Height, s.InterlaceMode == 0);
  if (row.max_fs < fs || fs <= 0) return -3;

  // With a time scale of 60000, 8160 macroblocks and level 4, the new tick is 489600000 / 245761 +
  // 1 = 1993, or 245659 macroblocks a second; 1992 would give 245783, too many.
  if (macroblock_rate(s, fs) > row.max_mbps) {
    // The smallest duration whose rate, rounded down, is within the limit.
    const i64 ticks = i64{s.TimeScale} * fs / (i64{row.max_mbps} + 1) + 1;
    if (ticks > std::numeric_limits<i32>::max()) return -3;
    s.NumUnitsInTick = static_cast<i32>(ticks);
  }

  const i64 refs = std::clamp(s.PyramidCoding + s.NumRefFrames, 0, 16);
  if (refs * fs > row.max_dpb_mbs) {
    s.NumRefFrames = static_cast<i32>(row.max_dpb_mbs / fs);
    // One reference must remain unless every picture is intra, and one more for B pictures.
    // Earlier changes, such as a longer tick, stay in the settings when this fails.
    if (s.NumRefFrames < (s.BFramesCount > 0) + (s.MaxIntraPeriod != 1)) return -3;
  }

  if (s.rate_mode() != RateMode::ConstantQp) {
    const int profile = profile_factor_index(s.Profile);
    const i32 max_br = level_max_br(s.WriteVclHRD, profile, row.code);
    s.AvgBitrate = std::min(s.AvgBitrate, max_br);
    s.HssRate = std::min(s.HssRate, max_br);
    s.CpbSize = std::min(s.CpbSize, level_max_cpb(s.WriteVclHRD, profile, row.code));
  }
  s.SearchPattern = std::min(s.SearchPattern, row.max_vmv_range);
  if (level_rank(row.code) < level_rank(21)) s.InterlaceMode = 0;
  return 1;
}

int check_level_fit(EncSettings& s, const PictureFormat& format) {
  const EncSettings before = s;
  const bool automatic = s.Level == kAutomaticLevel;

  // Frame macroblocks only above level 4.1 (table A-4).
  auto above_interlace = [](i32 level) { return level_rank(level) > level_rank(41); };
  i32 required = required_level(s, format);
  if (automatic) {
    // Without interlacing the height is rounded as a frame, which can take fewer macroblocks, so
    // the level is searched again.
    if (s.InterlaceMode && above_interlace(required)) {
      s.InterlaceMode = 0;
      required = required_level(s, format);
    }
    // The fit reads its limits from Level, so the found level stands in for the automatic one and
    // is taken out again before either return.
    s.Level = required;
    const int result = fit_settings_to_level(s, format);
    s.Level = kAutomaticLevel;
    if (result < 0) return result;
  } else {
    // Ranks, not codes: 1b has code 16 but rank 21, between level 1 (20) and level 1.1 (22).
    if (level_rank(s.Level) < level_rank(required)) {
      const int result = fit_settings_to_level(s, format);
      if (result < 0) return result;
    }
    if (above_interlace(s.Level)) s.InterlaceMode = 0;
  }
  return std::memcmp(&before, &s, sizeof(s)) != 0;
}

// For value 10000000, max_bits 32 and shift 6, the shifted values are 156250, 78125 and 39062; the
// last is the first to fit 16 bits, so the result is 2. The bound of 31 keeps the shift defined
// for a 32-bit value.
int count_scale_shift(i32 value, int max_bits, int shift) {
  int s = 0;
  while (shift + s < 31 && (value >> (shift + s)) >> (max_bits / 2) != 0) ++s;
  return s;
}

}  // namespace h264
