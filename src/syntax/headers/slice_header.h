// slice_header() of clause 7.3.3.
#pragma once

#include "records/slice.h"
#include "syntax/bitstream/bit_writer.h"

namespace h264 {

// Resets the writer and writes the header. With CABAC it ends on a byte boundary; CAVLC slice data goes on at
// any bit.
void write_slice_header(BitWriter& w, const SliceHeaderValues& header, const NalUnitHeader& nal);

}  // namespace h264
