// Mode 3: decides which slices can be transrated, hands those to the decoder module, and has each frame coded
// and delivered as soon as the module has read it.
//
// After a fault nothing reaches the module until an IDR picture lets everything begin anew.
#pragma once

#include "reencode/picture.h"

namespace h264 {

class Transrater {
 public:
  explicit Transrater(ReencodeContext& context);

  void add_slice(const InputSlice& slice);
  void add_unit(const InputUnit& unit);  // SEI, parameter sets that the store has taken, delimiter, filler
  void end_sequence();
  void drain();  // the next unit belongs to another stream

  // Delivers the frames before the fault, and waits for an IDR picture.
  void abandon(Fault fault);

 private:
  enum class State { Searching, Running, Skipping };  // for the first I picture; to the next IDR picture

  bool can_begin_with(const InputSlice& slice) const;
  Fault check(const InputSlice& slice) const;
  Fault take(const InputSlice& slice);
  Fault begin();
  void open_picture(const InputSlice& slice);
  bool waits_for_second_field() const;

  Fault feed(std::span<const u8> units);
  Fault feed_stored_set(std::span<const u8> nal_unit);
  Fault flush();
  Fault code_ready_frames();
  Fault code_oldest_frame();

  ReencodeContext& context_;
  ReencodePictureCoder coder_;
  FrameDescriber describer_;
  State state_ = State::Searching;
  Fault fault_ = nullptr;                              // why slices are skipped
  SpsValues sps_{};                                    // of the running sequence, as the input has it
  size_t header_bytes_ = 0;                            // of the units since the last slice, filler too
  HostVector<HostPtr<ReencodePictureEntry>> entries_;  // that the module hasn't answered yet, oldest first
};

}  // namespace h264
