// The limits of the levels of ITU-T H.264 (tables) and the searches over them.
//
// A level code is ten times the level number, with 16 for level 1b and 100 for "automatic". 1b lies between
// levels 1 and 1.1: compare codes with level_rank. Limits of an unknown code are those of level 6.2.
#pragma once

#include "settings/enc_settings.h"

namespace h264 {

inline constexpr i32 kLevel1b = 16;
inline constexpr i32 kAutomaticLevel = 100;
inline constexpr i32 kMaxLevel = 52;        // the highest that settings may ask for
inline constexpr i32 kMostFrameRate = 300;  // of any level (clause A.3.1)

struct LevelLimit {
  i32 code;
  i32 max_mbps;     // macroblocks a second
  i32 max_fs;       // macroblocks a frame
  i32 max_dpb_mbs;  // macroblocks in the decoded picture buffer
  i32 max_br;       // in units of the profile's factor, as max_cpb
  i32 max_cpb;
  i32 max_vmv_range;  // vertical motion, in whole luma samples
  i32 min_cr;         // compression ratio
};

inline constexpr LevelLimit kLevelLimits[] = {
    {10, 1485, 99, 396, 64, 175, 63, 2},
    {16, 1485, 99, 396, 128, 350, 63, 2},
    {11, 3000, 396, 900, 192, 500, 127, 2},
    {12, 6000, 396, 2376, 384, 1000, 127, 2},
    {13, 11880, 396, 2376, 768, 2000, 127, 2},
    {20, 11880, 396, 2376, 2000, 2000, 127, 2},
    {21, 19800, 792, 4752, 4000, 4000, 255, 2},
    {22, 20250, 1620, 8100, 4000, 4000, 255, 2},
    {30, 40500, 1620, 8100, 10000, 10000, 255, 2},
    {31, 108000, 3600, 18000, 14000, 14000, 511, 4},
    {32, 216000, 5120, 20480, 20000, 20000, 511, 4},
    {40, 245760, 8192, 32768, 20000, 25000, 511, 4},
    {41, 245760, 8192, 32768, 50000, 62500, 511, 2},
    {42, 522240, 8704, 34816, 50000, 62500, 511, 2},
    {50, 589824, 22080, 110400, 135000, 135000, 511, 2},
    {51, 983040, 36864, 184320, 240000, 240000, 511, 2},
    {52, 2073600, 36864, 184320, 240000, 240000, 511, 2},
    {60, 4177920, 139264, 696320, 240000, 240000, 8191, 2},
    {61, 8355840, 139264, 696320, 480000, 480000, 8191, 2},
    {62, 16711680, 139264, 696320, 800000, 800000, 8191, 2},
};
inline constexpr int kLevelRows = sizeof(kLevelLimits) / sizeof(kLevelLimits[0]);

bool is_valid_level_code(i32 level);  // a row of the table, or automatic
int level_row_index(i32 level);
constexpr i64 level_rank(i32 level) { return level == kLevel1b ? 21 : i64{2} * level; }

// Position of a profile_idc in 66, 77, 88, 100, 110, 122, 144; -1 for another one.
int profile_factor_index(i32 profile_idc);

// The factor of max_br and max_cpb. Streams with VCL HRD parameters are held to the smaller one.
i32 cpb_br_factor(bool vcl, int profile_index);

i32 mbs_for_width(i32 width);
i32 mbs_for_height(i32 height, bool frame);  // fields are rounded up one by one
i32 frame_size_in_mbs(i32 width, i32 height, bool frame);
// The MaxFS that a picture needs: no side may exceed Sqrt(MaxFS * 8) (clause A.3.1). Where one is too long
// for every level up to `highest`, `highest` has to do.
i64 needed_max_fs(i32 width, i32 height, bool frame, i32 highest = kMaxLevel);

i32 level_max_mbps(i32 level);
i32 level_max_fs(i32 level);                                // 1048576 for automatic
i32 level_max_dpb_mbs(i32 level);                           // 16777216 for automatic
i32 level_max_br(bool vcl, int profile_index, i32 level);   // bit/s, at most 2147483647
i32 level_max_cpb(bool vcl, int profile_index, i32 level);  // bits, at most 2147483647
i32 level_max_vmv_range(i32 level);                         // 8191 for automatic
i32 level_min_cr(i32 level, i32 profile_idc);               // 0 where the profile has no such limit

// The lowest level that allows a value; automatic when none does.
i32 level_for_mbps(i64 mbps);
i32 level_for_fs(i64 mbs);
i32 level_for_dpb_mbs(i64 mbs);
i32 level_for_br(bool vcl, int profile_index, i64 bit_rate);
i32 level_for_cpb(bool vcl, int profile_index, i64 bits);
i32 level_for_vmv_range(i32 range);

// The lowest level that the settings need. For settings that leave the level open this is the level to code
// with, at most kMaxLevel, and their search range doesn't count: it follows the level.
i32 required_level(const EncSettings& settings, const PictureFormat& format);

// Lowers the settings to their level. Returns 1, or -3 when they can't be made to fit.
int fit_settings_to_level(EncSettings& settings, const PictureFormat& format);

// Fits the settings where their level asks for it. Returns 0 when nothing changed, 1, or -3.
int check_level_fit(EncSettings& settings, const PictureFormat& format);

// The largest step of picture order counts, two a frame, from one reference picture to the next one coded:
// over a group of B pictures or, from a reference in its middle, over one and a half. Half the range that
// log2_max_pic_order_cnt_lsb gives must hold it (clause 8.2.1.1).
constexpr i32 largest_poc_step(i32 group, bool b_references) {
  return 2 * (group + (b_references ? (group + 1) / 2 : 0));
}

// The smallest s >= 0 for which value >> (shift + s) has at most max_bits / 2 significant bits: the automatic
// bit_rate_scale and cpb_size_scale of the HRD parameters.
int count_scale_shift(i32 value, int max_bits, int shift);

}  // namespace h264
