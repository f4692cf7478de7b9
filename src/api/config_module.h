// The optional module that composes the settings-information block of the stream.
#pragma once

#include "api/instance.h"

namespace h264 {

enum class ConfigResult { Done, NoModule, NoDescription };

// Loads the module unless it is there, has it describe the settings and hands the block to the encoder.
// `shown` is the host's record of them. Throws std::bad_alloc, and then the encoder has its old block.
ConfigResult load_settings_info(EncoderHandle& handle, const EncSettings& settings,
                                const PictureFormat& format, OutVideoSettings shown);

}  // namespace h264
