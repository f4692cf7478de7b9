// Gathers SEI messages into SEI units: all messages in one, or each in its own.
#pragma once

#include "syntax/bitstream/bit_writer.h"
#include "syntax/bitstream/nal.h"

namespace h264 {

class SeiUnits {
 public:
  // The messages of a unit gather in `scratch`, one payload is composed in `payload`.
  SeiUnits(BitWriter& scratch, BitWriter& payload, BitWriter& out, i32 start_code, bool separate)
      : scratch_(scratch), payload_(payload), out_(out), start_code_(start_code), separate_(separate) {
    scratch_.reset();
  }

  // `compose` writes the payload into the BitWriter that it is given.
  template <class Compose>
  void Write(i32 payload_type, Compose compose) {
    payload_.reset();
    compose(payload_);
    write_rbsp_trailing_bits(payload_, true);
    WriteSeiMessage(payload_type);
    if (separate_) Close();
  }

  // Frames the messages gathered so far as one unit.
  void Close() {
    if (!gathered_) return;
    finish_sei_nal(scratch_, out_, start_code_);
    gathered_ = false;
  }

  bool separate() const { return separate_; }
  BitWriter& out() { return out_; }

 private:
  void WriteSeiMessage(i32 payload_type);

  BitWriter& scratch_;
  BitWriter& payload_;
  BitWriter& out_;
  i32 start_code_;
  bool separate_;
  bool gathered_ = false;
};

// Whole bytes; nothing for a count of 0.
void put_bytes(BitWriter& w, const u8* bytes, size_t count);

}  // namespace h264
