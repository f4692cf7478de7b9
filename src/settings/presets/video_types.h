// What presets have in common, by preset id (EncSettings::VideoType). The rest of the encoder asks for a
// property and never lists ids itself.
#pragma once

#include <array>
#include <initializer_list>

#include "runtime/types.h"

namespace h264 {

inline constexpr int kVideoTypes = 136;

enum VideoTypeTrait : u32 {
  kIntraFormat = 1u << 0,      // intra pictures only, mostly of a fixed size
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
  kBluRay = 1u << 17,          // no more delay than it takes
  kOneSeg = 1u << 18,
  k3gp = 1u << 19,

  kCycledIdrNumbers = 1u << 20,  // IDR pictures are numbered 3, 4, 5, 3, 4, ...
  kEqualSlices = 1u << 21,       // slices have equal macroblock counts and may begin inside a row

  // Classes are called by their bit rate.
  kIntraClass100 = 1u << 22,
  kIntraClass200 = 1u << 23,
  kXavc4kClass100 = 1u << 24,
  kXavc4kClass300 = 1u << 25,
  kXavc4kClass480 = 1u << 26,
  kAvcIntra2k = 1u << 27,  // the one of kAvcIntra422 for 2048 columns
  kAvcIntra4k = 1u << 28,
  kLongXavc422 = 1u << 29,  // those of kLongXavc with High 4:2:2
  kLongXavcHdMp4 = 1u << 30,

  kXavcIntra = kXavcIntraCbg | kXavc4kIntraVbr | kXavcHdIntraVbr,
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
  mark(kBluRay, {8, 9});
  mark(kOneSeg, {16});
  mark(k3gp, {25});
  mark(kCycledIdrNumbers, {18, 19, 82});
  for (int id = 86; id <= 105; ++id) mark(kCycledIdrNumbers, {id});
  mark(kEqualSlices, {18, 19, 33, 34, 72, 82, 106});
  mark(kIntraClass100, {19, 34, 88, 106});
  mark(kIntraClass200, {72, 82, 89});
  mark(kXavc4kClass100, {90, 93});
  mark(kXavc4kClass300, {91, 94});
  mark(kXavc4kClass480, {92, 95});
  mark(kAvcIntra2k, {104});
  mark(kAvcIntra4k, {105});
  mark(kLongXavc422, {85, 131});
  mark(kLongXavcHdMp4, {84});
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

// The Mbit/s in the name of a format of kLongP2.
constexpr u8 long_p2_class(i32 video_type) {
  constexpr u8 kClasses[4] = {50, 25, 12, 6};
  return kClasses[video_type - 78];
}

}  // namespace h264
