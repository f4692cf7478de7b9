// The SEI messages that the settings allow (EncSettings::SeiMask) and that a picture asks for.
#pragma once

#include "runtime/types.h"

namespace h264::sei_bit {

enum SeiBit : u32 {
  kBufferingPeriod = 1 << 0,
  kPicTiming = 1 << 1,
  kPanScanRect = 1 << 2,
  kUserDataRegistered = 1 << 4,
  kUserDataUnregistered = 1 << 5,
  kRecoveryPoint = 1 << 6,
  kFramePacking = 1 << 24,
  kSettingsInfo = 1 << 25,
  kMasteringDisplay = 1 << 26,
  kContentLightLevel = 1 << 27,
  kDivXMarker = 1 << 28,
  kEncoderId = 1 << 29,
};

}  // namespace h264::sei_bit
