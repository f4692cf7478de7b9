// Drives a stream of the decoder module and keeps copies of its answers.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "avcdecoder/stream.h"
#include "referee/referee.h"

namespace h264 {

using referee::Bytes;

// A partition or a block of coefficients.
struct Part {
  int x, y, width, height;
  u32 flags;
  std::vector<int> values;  // the mode; index and vector of each list; or the levels
  bool operator==(const Part&) const = default;
};

struct DescribedMb {
  u32 slice;
  bool field;
  int qp;
  std::vector<Part> partitions, blocks;
  bool operator==(const DescribedMb&) const = default;
};

// The macroblocks of a frame, or those of one field behind the other's. Empty for a reply of count 0.
using DescribedPicture = std::vector<DescribedMb>;

// Fails the test when the reply isn't laid out as promised.
DescribedPicture describe(const DecoderMbDataReply& reply);

class ModuleStream {
 public:
  explicit ModuleStream(DecoderModuleStream* stream = avcdecoder::open_stream(CExtAllacator()))
      : stream_(stream) {}
  ModuleStream(const ModuleStream&) = delete;
  ~ModuleStream();

  size_t put(std::span<const u8> units) { return stream_->put_data(stream_, units.data(), units.size()); }
  void flush() { stream_->put_data(stream_, nullptr, 0); }
  u32 control(u32 id, void* buffer = nullptr, u32 size = 0) {
    return stream_->control(stream_, 0, id, buffer, size);
  }
  bool ready() { return control(kDecoderGetStatus) == kDecoderPictureReady; }
  DecoderMbDataReply take();

  // All of a stream, and a flush.
  void read(std::span<const u8> stream, const std::function<void(const DecoderMbDataReply&)>& on_picture);
  std::vector<DescribedPicture> read(std::span<const u8> stream);

 private:
  DecoderModuleStream* const stream_;
};

}  // namespace h264
