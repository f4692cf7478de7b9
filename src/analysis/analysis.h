// The analysis as the row walk calls it, and what its two halves, texture and motion, offer each other.
// Everything is instantiated for u8 samples and, above 8 bits, for u16.
#pragma once

#include "analysis/mb_context.h"

namespace h264 {

// ---- For the row walk -----------------------------------------------------------------------------

// False when memory runs out.
template <class Pel>
[[nodiscard]] bool init_mb_encoder(MbEncoderContext<Pel>& ctx, const CodingContext& coding);

// Before the first row of a slice, for each of its contexts. The slice's picture links, QP and header values
// are in place.
template <class Pel>
void setup_mb_encoder_for_slice(MbEncoderContext<Pel>& ctx, const SliceEncoder& slice);

// Before each row. above: context of the slice's previous row, null for the first one. first_column: in
// macroblocks. levels: the row's part of the level stream. The bit estimator starts from slice.contexts, so
// these hold the initial CABAC states by now.
template <class Pel>
void begin_mb_row(MbEncoderContext<Pel>& ctx, const MbEncoderContext<Pel>* above, int first_column,
                  i16* levels);

// Sets the samples left of the row's first macroblock to the middle value.
template <class Pel>
void reset_left_samples(MbEncoderContext<Pel>& ctx);

void set_mb_qp(MbContext& ctx, int qp);

template <class Pel>
void begin_mb(MbEncoderContext<Pel>& ctx, int mb_addr);

// False when no candidate can be coded at this quantiser: raise it and decide again.
template <class Pel>
[[nodiscard]] bool decide_mb_mode(MbEncoderContext<Pel>& ctx);

// Stores the reconstruction.
template <class Pel>
void finish_mb(MbEncoderContext<Pel>& ctx);

template <class Pel>
void fill_mb_record(MbEncoderContext<Pel>& ctx);

// Appends the levels at level_cursor and counts them in the record.
template <class Pel>
void collect_mb_residual(MbEncoderContext<Pel>& ctx);

// ---- Motion ---------------------------------------------------------------------------------------
// Partitions are (x, y, w, h) in units of 8 samples within the macroblock.

void init_motion_search(MotionSearchContext& me, const MvCostTables& tables);
void set_motion_search_qp(MotionSearchContext& me, int qp, int field_shift);

// Fills mvp_table for one partition: every list, every active reference.
void predict_motion_vector(MbContext& ctx, int x, int y, int w, int h);

// Writes the luma prediction of a block at its place in dst (stride 16), without weighting.
template <class Pel>
void predict_luma_block(MbEncoderContext<Pel>& ctx, Pel* dst, const MotionEntry& entry, int list, int x,
                        int y, int w, int h);

// Luma prediction of direct_motion, weighted, into bufs[0]; bufs[1] is scratch.
template <class Pel>
void predict_direct_luma(MbEncoderContext<Pel>& ctx, Pel* const bufs[2]);

// Evaluators leave a candidate in the trial motion record and its luma prediction in both luma records.
// They return false when they decline.
template <class Pel>
bool eval_skip_candidate(MbEncoderContext<Pel>& ctx);

// True when the candidate is the skip or direct one.
template <class Pel>
bool eval_inter16x16(MbEncoderContext<Pel>& ctx);

// Searches the 16x16 block in both lists; false when the best candidate is good enough without.
template <class Pel>
bool search_inter16x16_gate(MbEncoderContext<Pel>& ctx);
template <class Pel>
bool eval_inter16x16_list(MbEncoderContext<Pel>& ctx, int list);
template <class Pel>
bool eval_inter16x16_bi(MbEncoderContext<Pel>& ctx);
template <class Pel>
bool eval_partition(MbEncoderContext<Pel>& ctx, int partition);
// partition 4: every one that subblock_mode allows.
template <class Pel>
bool eval_proposed_partition(MbEncoderContext<Pel>& ctx, int partition);

}  // namespace h264
