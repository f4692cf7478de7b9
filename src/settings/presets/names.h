// What messages and hosts call the presets.
#pragma once

#include "runtime/types.h"

namespace h264 {

// Any number has a name, if only "UNKNOWN video type".
const char* preset_name(i32 id);

}  // namespace h264
