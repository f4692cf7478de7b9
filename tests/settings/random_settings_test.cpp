// Any bytes in the host's record give a refusal or settings that hold: a second check changes nothing, and
// what is derived from them stays within the level. H264_RUNS asks for more than the short run.
#include "settings/random_settings.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "settings/derive.h"
#include "settings/host_calls.h"
#include "settings/host_mapping.h"
#include "settings/levels.h"
#include "settings/messages_support.h"
#include "settings/presets/preset.h"
#include "settings/sanitise.h"

namespace h264 {
namespace {

using testing::listen;
using testing::take_messages;

// Returns the first rule that an accepted record breaks, or an empty string. It works on a copy,
// which the second check is free to change, and then takes that copy through conversion,
// preparation and derivation to the values written into the stream.
std::string fault_of(OutVideoSettings s) {
  const OutVideoSettings accepted = s;
  if (check_settings(listen, &s, 0) != 0) return "refused by a second check: " + take_messages();
  for (const OutVideoField& field : kOutVideoFields) {
    // Comparing field by field lets the report name the one that changed and leaves out any
    // padding between them.
    const size_t size = field.type == H264_FIELD_U8                                    ? 1
                        : field.type == H264_FIELD_F64 || field.type == H264_FIELD_I64 ? 8
                                                                                       : 4;
    if (std::memcmp(reinterpret_cast<const char*>(&accepted) + field.offset,
                    reinterpret_cast<const char*>(&s) + field.offset, size * field.count))
      return std::string("changed by a second check: ") + field.name;
  }

  EncSettings own{};
  PictureFormat format;
  set_default_settings(&own, &format);
  format.Width = s.def_horizontal_size;
  format.Height = s.def_vertical_size;
  if (!convert_public_settings(s, own) || !prepare_settings(own, format)) return "refused by the encoder";

  const SpsValues sps = derive_stream_params(own, format).sps;
  const LevelLimit& level = kLevelLimits[sps.level_row];
  // Counts macroblocks in a frame. Where fields are allowed a map unit covers two rows, so
  // 1920x1080 gives 120 * 34 * 2 = 8160, the same as 120 * 68 for progressive pictures.
  const i64 size = i64{sps.pic_width_in_mbs_minus1 + 1} * (sps.pic_height_in_map_units_minus1 + 1) *
                   (2 - sps.frame_mbs_only_flag);
  if (size > level.max_fs) return "picture beyond the level";
  if (size * sps.vui.max_dec_frame_buffering > level.max_dpb_mbs) return "frame buffers beyond the level";
  if (sps.max_num_ref_frames > sps.vui.max_dec_frame_buffering) return "more references than buffers";
  // Multiplied before dividing, in 64 bits, so that rates such as 30000 / 1001 are not cut to 29
  // first.
  if (size * own.TimeScale / own.NumUnitsInTick > level.max_mbps) return "frame rate beyond the level";
  if (!sps.frame_mbs_only_flag && (level.code < 21 || level.code > 41))
    return "interlaced coding beyond the level";
  return "";
}

TEST(RandomSettings, AreRefusedOrHold) {
  std::vector<OutVideoSettings> defaults;
  for (i32 id = 0; id < 136; ++id) {
    OutVideoSettings s{};
    // Result 4 is welcome as a starting point too; only refused presets are left out.
    if (create_preset(nullptr, id, false) && default_settings(id, 0, 0, 0, -1, listen, &s, nullptr) != 1)
      defaults.push_back(s);
  }
  const char* asked = std::getenv("H264_RUNS");
  const long runs = asked ? std::atol(asked) : 20000;
  // The number of runs is also the seed, so a failure comes back when the same number is asked
  // for.
  std::mt19937_64 random(static_cast<u64>(runs));
  long accepted = 0;
  for (long run = 0; run < runs; ++run) {
    OutVideoSettings s = defaults[random() % defaults.size()];
    std::string changes = "preset " + std::to_string(s.video_type) + " ";
    // One to eight changes, noted in order; a later one may overwrite an earlier one.
    for (u64 i = random() % 8 + 1; i > 0; --i) changes += random_settings::change_field(s, random);
    const u32 options = random() % 4;
    take_messages();
    // Records that were corrected count as accepted, so they must hold as well.
    if (check_settings(listen, &s, options) == 1) continue;
    ++accepted;
    take_messages();
    ASSERT_EQ(fault_of(s), "") << changes << "options " << options;
  }
  // If the check refused nearly everything, the loop would prove nothing; 20000 runs need more
  // than 5000 accepted records.
  EXPECT_GT(accepted, runs / 4);
}

}  // namespace
}  // namespace h264
