// The host's user data on its way into SEI messages: checked, and copied, since the host lends it for one
// call.
#pragma once

#include "records/source_frame.h"
#include "runtime/host.h"

namespace h264 {

inline constexpr u32 kUserDataRegistered = 1, kUserDataUnregistered = 2;  // UserDataRecord::type

inline bool writes_user_data(const EncSettings& s) { return s.StreamType >= 1 && s.StreamType != 3; }

void free_user_data_list(UserDataRecord*& list, CExtAllacator allocator);

// Replaces `list` by copies of the valid records of `source`, in order; the others are reported and skipped.
// Returns 0, or 2 when memory ran out: the records copied so far stay.
int copy_user_data_list(UserDataRecord*& list, const UserDataRecord* source, const PrinterTable& printers,
                        CExtAllacator allocator);

// Takes time codes and ancillary packets out of unregistered user data. Returns 0, or 2 without memory.
int parse_vanc_packets(FrameTimecodeRecord& timecode, const UserDataRecord& record,
                       const PrinterTable& printers, CExtAllacator allocator);

}  // namespace h264
