// What the modes of the road for compressed input share: the session's settings and its way out, the input's
// parameter sets, the decoder module, and the account of what was lost.
#pragma once

#include "reencode/decoder_bridge.h"
#include "reencode/faults.h"
#include "reencode/output.h"
#include "reencode/syntax/parameter_store.h"
#include "reencode/syntax/sei.h"

namespace h264 {

struct ReencodeContextParams {
  PrinterTable printers;
  ReencodeMode first_mode = H264_REENCODE_TRANSRATE;
  SimdTier tier = SimdTier::Portable;
  i32 bit_rate = 0;
  double frame_rate = 0;  // for input that doesn't tell its own
  bool cabac = false;
  bool precise_time = false;
  DecodedPictureHook hook = nullptr;
};

// What the hook is shown: the top left of a picture, up to where it is cropped.
DecodedPictureInfo describe_picture(const SpsValues& sps);

class ReencodeContext {
 public:
  ReencodeContext(const ReencodeContextParams& params, ReencodeOutput& output);

  // To the session, and then to the hook: with `samples`, or with zeroes when there are none. `sps` is null
  // when no header of the frame could be read.
  void deliver(const ReencodedFrame& frame, const SpsValues* sps, const void* samples = nullptr);

  // Input was dropped. The cause is printed unless it is the last one and nothing has been delivered since.
  void report(Fault fault);
  void forget_cause() { last_fault_ = nullptr; }            // another stream gets a line of its own
  bool take_loss() { return std::exchange(lost_, false); }  // whether there was any since the last question
  bool host_refuses() const { return host_refuses_; }

  // Mode 3 may miss the bit rate: the host learns of it when the session ends.
  void count_transrated(size_t bytes, double seconds);
  void warn_of_missed_rate() const;

  const ReencodeContextParams params;
  const CExtAllacator allocator;
  ReencodeOutput& output;
  ParameterStore sets;
  ReencodeSeiRecord sei;
  DecoderBridge decoder;

 private:
  void call_hook(const ReencodedFrame& frame, const SpsValues* sps, const void* samples);

  AlignedBuffer<u8> zeroes_;
  Fault last_fault_ = nullptr;
  bool lost_ = false, host_refuses_ = false;
  double transrated_bits_ = 0, transrated_seconds_ = 0;
};

}  // namespace h264
