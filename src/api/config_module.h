// The optional module that composes the settings-information block of the stream.
#pragma once

#include "api/instance.h"

namespace h264 {

enum class ConfigResult { Done, NoModule, NoDescription, NoMemory };

// Loads the module, has it describe the settings and hands the block to the encoder.
ConfigResult load_settings_info(EncoderHandle& handle, const OutVideoSettings& settings);

}  // namespace h264
