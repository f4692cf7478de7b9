/*
 * Spreads one speed level over the settings fields that trade speed for quality, and does the
 * rounding that presets and checks need for HRD values and picture sizes. The functions keep no
 * state: each works on the settings or the reference arguments of its caller.
 */
#include "settings/performance.h"

#include <algorithm>
#include <cmath>

#include "settings/levels.h"
#include "settings/settings_field.h"

namespace h264 {
namespace {

struct SpeedRow {
  SettingsField field;
  // Indexed by the level itself; an entry left out of a row would silently read as 0.
  i8 value[16];  // by level
};

constexpr SpeedRow kSpeedRows[] = {
    {field("max_l0_active"), {2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
    {field("max_l1_active"), {1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
    {field("enable_intra_8x8"), {0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
    {field("enable_inter_8x8"), {0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
    {field("enable_intra_4x4"), {0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
    {field("use_deblocking_filter"), {0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
    {field("inter_search_shape"), {0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
    {field("enable_inter_4x4"), {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1}},
    {field("fast_rd_optimization"), {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0}},
    {field("fast_multi_ref_me"), {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 0}},
    {field("me_subpel_mode"), {1, 3, 3, 3, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2}},
    {field("enable_fast_inter_decisions"), {1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 0, 0, 0, 0, 0, 0}},
    {field("use_hadamard_transform"), {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 1, 1, 1, 1}},
    {field("fast_sub_block_me"), {0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 0, 0}},
    {field("enable_fast_intra_decisions"), {1, 1, 2, 1, 1, 1, 2, 1, 1, 2, 2, 2, 2, 2, 2, 0}},
};

// 1 gives 16, 16 stays 16 and 17 gives 32.
i32 round_up_16(i64 value) { return static_cast<i32>((value + 15) & ~i64{15}); }

}  // namespace

void apply_performance_level(OutVideoSettings& settings, i32 level) {
  if (level < 0 || level > 15) return;
  for (const SpeedRow& row : kSpeedRows) row.field.set(settings, row.value[level]);
}

i32 scale_hrd_value(i32 value, int shift, i32& scale) {
  // Clears the bits below the unit 2^(s + shift) but keeps at least one unit: with shift 6 and s
  // 0, both 100 and 10 give 64.
  auto representable = [&](i32 s) { return std::max(1, value >> (s + shift)) << (s + shift); };
  const bool automatic = scale == 0;
  const i32 chosen = automatic ? count_scale_shift(value, 32, shift) : std::clamp(scale, 0, 15);
  if (automatic) {
    // Takes the first scale, going down, that carries the value exactly. If none does, the first
    // choice stands and the value is rounded.
    for (i32 s = chosen; s >= 0; --s) {
      if (representable(s) != value) continue;
      scale = s;
      return value;
    }
  }
  scale = chosen;
  return representable(chosen);
}

void fit_resolution_to_mb_limit(u32 limit, i32& width, i32& height) {
  const i64 w = std::max(width, 1), h = std::max(height, 1);
  const i64 root = static_cast<i64>(std::sqrt(static_cast<double>(w) * limit / static_cast<double>(h)));
  const i64 new_width = std::clamp<i64>(16 * root, 16, kMaxSide);
  // Rows come in pairs, so the height is a multiple of 32. For 1920x1080 and a limit of 1620, root
  // is 53, the width 848 and the height 480: 53 * 30 = 1590 macroblocks.
  const i64 new_height = 32 * (16 * i64{limit} / (2 * new_width));
  if (new_height == 0) {  // wider than a strip of two rows allows
    width = static_cast<i32>(std::clamp<i64>(16 * (i64{limit} / 2), 16, kMaxSide));
    height = limit < 2 ? 16 : 32;
  } else if (new_height < kMaxSide) {
    width = round_up_16(new_width);
    height = static_cast<i32>(new_height);
  } else {
    const i32 most = 16 * static_cast<i32>(limit / (kMaxSide / 16));  // at least 16, or it would be less high
    width = std::clamp(round_up_16(w * kMaxSide / h), 16, most);
    height = kMaxSide;
  }
}

}  // namespace h264
