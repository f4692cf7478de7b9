// Mode 1: gathers NAL units into frames and passes them on as they are. A frame leaves when the next one
// begins, or at the end of a sequence.
#pragma once

#include "reencode/context.h"
#include "reencode/frames.h"

namespace h264 {

class PassThrough {
 public:
  explicit PassThrough(ReencodeContext& context);

  void add_slice(const InputSlice& slice);
  void add_unit(const InputUnit& unit);  // SEI, parameter sets, delimiter, filler
  void end_sequence();
  void drain();  // the next unit belongs to another stream

 private:
  void append_to_frame(std::span<const u8> bytes);
  void lose_frame(Fault fault);

  ReencodeContext& context_;
  FrameDescriber describer_;
  HostVector<u8> waiting_;  // the units behind the last slice: whose they are, the next slice tells

  ReencodedFrame frame_;
  HostVector<u8> frame_bytes_;
  std::optional<SpsValues> sps_;  // of the frame
  Fault frame_fault_ = nullptr;   // it lacks a slice and stays behind
};

}  // namespace h264
