// The formats that have rules of their own for header units and SEI messages, by preset id
// (EncSettings::VideoType).
#pragma once

#include "runtime/types.h"

namespace h264 {

enum StreamKind : u32 {
  kP2Intra = 1 << 0,
  kAvcIntra422 = 1 << 1,
  kRp2027Intra = 1 << 2,
  kXavcIntraCbg = 1 << 3,
  kXavc4kIntraVbr = 1 << 4,
  kXavcHdIntraVbr = 1 << 5,
  kLongG = 1 << 6,
  kXavcLongGop = 1 << 7,
  kHdDvdBd = 1 << 8,
  kIptv = 1 << 9,
  kDivX = 1 << 10,
  kPlainPicStruct = 1 << 11,  // pic_struct is always 0
};

// The one kind of a preset, 0 for most.
constexpr u32 stream_kind(i32 video_type) {
  struct Ids {
    StreamKind kind;
    i32 first, last;
  };
  constexpr Ids kIds[] = {
      {kP2Intra, 18, 19},     {kP2Intra, 82, 82},      {kAvcIntra422, 104, 106},  {kRp2027Intra, 33, 34},
      {kRp2027Intra, 72, 72}, {kXavcIntraCbg, 87, 92}, {kXavc4kIntraVbr, 93, 95}, {kXavcHdIntraVbr, 86, 86},
      {kLongG, 78, 81},       {kXavcLongGop, 83, 85},  {kXavcLongGop, 131, 131},  {kHdDvdBd, 64, 64},
      {kIptv, 30, 32},        {kDivX, 22, 22},         {kPlainPicStruct, 26, 26},
  };
  for (const Ids& ids : kIds)
    if (video_type >= ids.first && video_type <= ids.last) return ids.kind;
  return 0;
}

}  // namespace h264
