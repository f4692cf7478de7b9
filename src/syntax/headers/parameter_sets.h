// Sequence and picture parameter sets as NAL units (clauses 7.3.2.1 and 7.3.2.2, Annex E).
#pragma once

#include "settings/stream_params.h"
#include "syntax/bitstream/bit_writer.h"

namespace h264 {

// Each unit is composed in `scratch` and appended to `out`.
void write_sps_nal(BitWriter& scratch, BitWriter& out, const SpsValues& sps, i32 start_code);
void write_pps_nal(BitWriter& scratch, BitWriter& out, const SpsValues& sps, const PpsRecord& pps,
                   i32 start_code);
// Nothing without auxiliary pictures.
void write_sps_extension_nal(BitWriter& scratch, BitWriter& out, const AuxPictureValues& aux, i32 start_code);

void write_vui(BitWriter& w, const VuiValues& vui);

}  // namespace h264
