// The decoder module's one export.
#include "avcdecoder/stream.h"

extern "C" __attribute__((visibility("default"))) h264::DecoderModuleStream* open_h264in_Video_stream_ex(
    uint32_t, uint32_t, uint32_t) {
  return h264::avcdecoder::open_stream(h264::CExtAllacator());
}
