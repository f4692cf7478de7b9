// SEI messages of compressed input: what is taken from them when their user data is extracted, and the timing
// messages that a transrated picture gets in their place.
#pragma once

#include <optional>
#include <span>

#include "reencode/output.h"
#include "reencode/syntax/slice_parser.h"
#include "syntax/sei/payloads.h"
#include "syntax/sei/sei_units.h"

namespace h264 {

// What the messages read so far leave for those that are written.
struct ReencodeSeiRecord {
  BufferingPeriodValues buffering_period;  // the first schedule's delays give way to the session's
  bool has_clock = false;                  // the last picture timing had a clock timestamp
  std::optional<RecoveryPointValues> recovery_point;
};

struct UserDataPayload {
  bool registered = false;
  std::span<const u8> bytes;  // empty: none
};

// Reads the messages of an RBSP up to the first one that is cut, and returns the last user data among them.
// `sps` may be null.
UserDataPayload reencode_parse_sei(std::span<const u8> rbsp, const SpsValues* sps, ReencodeSeiRecord& record);

// The field order of a frame, from its picture timing. That can be read only once a slice has told the
// sequence.
class FieldOrderReader {
 public:
  void keep(std::span<const u8> rbsp);  // of an SEI unit
  // For the slice behind it: 3 top field first, 4 bottom field first, 0 unknown or something else.
  i32 take(const SpsValues* sps);

 private:
  u8 message_[9];  // two delays of up to 32 bits, and pic_struct
  size_t size_ = 0;
};

// One unit, or nothing when the sequence has no use for picture timing. Uses the recovery point up.
void reencode_build_timing_sei(SeiUnits& units, const SpsValues& sps, const ReencodeTiming& timing,
                               i32 pic_struct, bool buffering_period, ReencodeSeiRecord& record);

}  // namespace h264
