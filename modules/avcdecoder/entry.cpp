// The decoder module's one export.
#include <new>

#include "reencode/decoder_module.h"

using namespace h264;

extern "C" __attribute__((visibility("default"))) DecoderModuleStream* open_h264in_Video_stream_ex(u32, u32,
                                                                                                   u32) {
  auto* stream = new (std::nothrow) DecoderModuleStream{};
  if (!stream) return nullptr;
  stream->put_data = [](DecoderModuleStream*, const u8*, u32 length) { return length; };
  stream->control = [](DecoderModuleStream*, u32, u32, void*, u32) { return 0u; };
  stream->close_step1 = [](DecoderModuleStream*, u32) { return 0u; };
  stream->close_step2 = [](DecoderModuleStream* self) {
    delete self;
    return 0u;
  };
  return stream;
}
