// From the decoder module's description of a picture to the records of the macroblock layer. The module is
// somebody else's code that read somebody else's bytes: every index, count and mode is checked.
#pragma once

#include <span>

#include "reencode/decoder_module.h"
#include "reencode/faults.h"
#include "reencode/mb/records.h"
#include "reencode/syntax/slice_parser.h"

namespace h264 {

// `field`: 0 for a frame or the first field, 1 for the second. `records` has one for each macroblock of the
// picture.
[[nodiscard]] Fault reencode_copy_decoder_mbs(const DecoderMbDataReply& reply, int field,
                                              std::span<const ReencodeSliceHeader> slices,
                                              ReencodeMbRecord* records);

}  // namespace h264
