// What the professional formats among the presets have in common, by preset id (EncSettings::VideoType). The
// rest of the encoder asks for a property and never lists ids itself.
#pragma once

#include <array>
#include <initializer_list>

#include "runtime/types.h"

namespace h264 {

inline constexpr int kVideoTypes = 136;

enum VideoTypeTrait : u32 {
  kIntraFormat = 1u << 0,      // intra pictures only, every one of a fixed size
  kIntraXavc = 1u << 1,        // the intra formats with a free choice of intra block sizes
  kIntraClass50 = 1u << 2,     // High 10 Intra with CABAC; the other intra formats are High 4:2:2 Intra
  kFixedVui = 1u << 3,         // the VUI carries colours and timing, nothing else
  kLongP2 = 1u << 4,           // long GOP, four picture parameter sets
  kLongXavc = 1u << 5,         // long GOP without reference B pictures
  kPpsScalingLists = 1u << 6,  // the picture parameter sets carry the scaling lists
};

namespace detail {
constexpr std::array<u32, kVideoTypes> video_type_traits() {
  std::array<u32, kVideoTypes> traits{};
  auto mark = [&](u32 trait, std::initializer_list<int> ids) {
    for (int id : ids) traits[id] |= trait;
  };
  mark(kIntraFormat, {18, 19, 33, 34, 72, 82, 86, 87, 88, 89, 90, 91, 92, 93, 94, 95, 104, 105, 106});
  mark(kIntraXavc, {86, 90, 91, 92, 93, 94, 95});
  mark(kIntraClass50, {18, 33, 87});
  mark(kFixedVui, {18, 19, 82, 87, 88, 89, 104, 105, 106});
  mark(kLongP2, {78, 79, 80, 81});
  mark(kLongXavc, {83, 84, 85, 131});
  mark(kPpsScalingLists, {78, 79, 80, 81, 82, 83, 84, 85, 86, 93, 94, 95, 131});
  return traits;
}
inline constexpr auto kVideoTypeTraits = video_type_traits();
}  // namespace detail

// True when the preset has any of the traits. Unknown ids have none.
constexpr bool video_type_is(i32 video_type, u32 traits) {
  return video_type >= 0 && video_type < kVideoTypes && (detail::kVideoTypeTraits[video_type] & traits);
}

}  // namespace h264
