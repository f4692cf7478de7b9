// Slice data: the macroblock layers of clause 7.3.5 in CABAC and in CAVLC, and what a candidate would cost
// in either. Records are read, never written; levels come from the level stream of the context.
//
// Before each macroblock the caller sets current, active_refs and last_macroblock; afterwards it makes
// current the previous one. The writers move levels, left, above, previous_qp, last_qp_delta, skip_run.
#pragma once

#include "runtime/types.h"

namespace h264 {

struct MbWriterContext;
struct SliceEncoder;

// Fills the slice's contexts for its type and QP.
void init_cabac_contexts(SliceEncoder& slice);

// Around the macroblocks of a slice, behind its header. At the start previous_qp is the slice's QP.
void start_slice_data(MbWriterContext& ctx);
void finish_slice_data(MbWriterContext& ctx);

// Write ctx.current and return its bits.
i32 write_mb_cabac(MbWriterContext& ctx);
i32 write_mb_cavlc(MbWriterContext& ctx);

// The bits of ctx.current as a candidate, among records without fine motion. The context is one of its own,
// without a previous macroblock; with CABAC its states move on as the writer's would, so the caller restores
// them between candidates.
i32 estimate_mb_bits_cabac(MbWriterContext& ctx);
i32 estimate_mb_bits_cavlc(MbWriterContext& ctx);

}  // namespace h264
