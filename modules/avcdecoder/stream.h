// A stream of the decoder module: sorts NAL units into pictures and gives each picture exactly one answer.
// reencode/decoder_module.h tells what the calls do.
#pragma once

#include "reencode/decoder_module.h"
#include "runtime/host.h"

namespace h264::avcdecoder {

// Null without memory.
DecoderModuleStream* open_stream(CExtAllacator allocator);

}  // namespace h264::avcdecoder
