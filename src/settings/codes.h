// The numbers by which settings and parameter sets name profiles and the parts of the VUI.
#pragma once

#include "runtime/types.h"

namespace h264 {

// profile_idc, and EncSettings::Profile.
enum ProfileIdc : i32 {
  kProfileBaseline = 66,
  kProfileMain = 77,
  kProfileExtended = 88,
  kProfileHigh = 100,
  kProfileHigh10 = 110,
  kProfileHigh422 = 122,
  kProfileHigh444 = 144,
  kProfileNotCoded = 777,  // what a host's "Extended" becomes: no profile, so that it is corrected to Main
};

// OutVideoSettings::profile_id.
enum ProfileId : i32 { kBaselineId, kMainId, kExtendedId, kHighId, kHigh10Id, kHigh422Id, kHigh444Id };

inline constexpr i32 kProfileOfId[] = {kProfileBaseline, kProfileMain,    kProfileNotCoded, kProfileHigh,
                                       kProfileHigh10,   kProfileHigh422, kProfileHigh444};

// OutVideoSettings::vui_presentation and EncSettings::VUIFlags.
enum VuiPart : u32 {
  kVuiChosen = 1 << 0,  // the other bits say what is written
  kVuiAspectRatio = 1 << 1,
  kVuiOverscan = 1 << 2,
  kVuiSignalType = 1 << 3,
  kVuiColours = 1 << 4,
  kVuiChromaLocation = 1 << 5,
  kVuiTiming = 1 << 6,
  kVuiNalHrd = 1 << 7,
  kVuiVclHrd = 1 << 8,
  kVuiPicStruct = 1 << 9,
  kVuiRestriction = 1 << 10,
};

}  // namespace h264
