// The decoder module, and one stream of it at a time.
#pragma once

#include <span>

#include "h264outvideo/h264outvideo.h"
#include "reencode/decoder_module.h"
#include "runtime/module.h"

namespace h264 {

class DecoderBridge {
 public:
  ~DecoderBridge() { close(); }

  // Without an `entry` it looks in the library's own folder, then where the system looks. False when there is
  // no usable module.
  [[nodiscard]] bool load(OpenDecoderStream entry);

  // A stream that knows nothing yet, in place of the old one. The calls below need one.
  [[nodiscard]] bool open(ReencodeMode mode);
  void close();

  size_t put(std::span<const u8> units);  // returns the bytes taken
  void flush();
  bool picture_ready();
  DecoderMbDataReply take_picture();

 private:
  u32 control(u32 id, u32 value = 0, void* buffer = nullptr, u32 size = 0);

  ModuleLoader loader_;
  OpenDecoderStream open_stream_ = nullptr;
  DecoderModuleStream* stream_ = nullptr;
};

}  // namespace h264
