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

// One unit, or nothing when the sequence has no use for picture timing. Uses the recovery point up.
void reencode_build_timing_sei(SeiUnits& units, const SpsValues& sps, const ReencodeTiming& timing,
                               PictureStructure structure, bool buffering_period, ReencodeSeiRecord& record);

}  // namespace h264
