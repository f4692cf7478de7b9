// The optional module that composes the settings-information block of the stream.
#pragma once

#include "api/instance.h"

namespace h264 {

// Loads the module, has it describe the settings and hands the block to the encoder. Without a module the
// block is switched off and the encoder works on. False only when there is no memory.
bool load_settings_info(EncoderHandle& handle, const OutVideoSettings& settings);

}  // namespace h264
