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

  // Formats with rules of their own for header units and SEI messages.
  kP2Intra = 1u << 7,
  kAvcIntra422 = 1u << 8,
  kRp2027Intra = 1u << 9,
  kXavcIntraCbg = 1u << 10,
  kXavc4kIntraVbr = 1u << 11,
  kXavcHdIntraVbr = 1u << 12,
  kHdDvdBd = 1u << 13,
  kIptv = 1u << 14,
  kDivX = 1u << 15,
  kPlainPicStruct = 1u << 16,  // pic_struct is always 0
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
  mark(kP2Intra, {18, 19, 82});
  mark(kAvcIntra422, {104, 105, 106});
  mark(kRp2027Intra, {33, 34, 72});
  mark(kXavcIntraCbg, {87, 88, 89, 90, 91, 92});
  mark(kXavc4kIntraVbr, {93, 94, 95});
  mark(kXavcHdIntraVbr, {86});
  mark(kHdDvdBd, {64});
  mark(kIptv, {30, 31, 32});
  mark(kDivX, {22});
  mark(kPlainPicStruct, {26});
  return traits;
}
inline constexpr auto kVideoTypeTraits = video_type_traits();
}  // namespace detail

// The traits of a preset. Unknown ids have none.
constexpr u32 traits_of(i32 video_type) {
  return video_type >= 0 && video_type < kVideoTypes ? detail::kVideoTypeTraits[video_type] : 0;
}

// True when the preset has any of the traits.
constexpr bool video_type_is(i32 video_type, u32 traits) { return traits_of(video_type) & traits; }

}  // namespace h264
