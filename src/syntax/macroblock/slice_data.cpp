/*
 * Opens and closes the data of a slice, writes raw PCM samples and tallies macroblocks.
 * entropy_coding_mode_flag picks the path: CABAC gets fresh states and an engine bound to the
 * slice's writer, CAVLC uses that writer directly. start_slice_data must come before the first
 * macroblock, finish_slice_data after the last.
 */
#include "syntax/bitstream/bit_writer.h"
#include "syntax/bitstream/cabac.h"
#include "syntax/macroblock/mb_common.h"
#include "syntax/macroblock/mb_writer.h"

namespace h264 {

static_assert(kCabacStates == kCabacContexts);

void init_cabac_contexts(SliceEncoder& slice) {
  init_cabac_states(slice.contexts, slice.slice_type == kSliceI, slice.header.cabac_init_idc, slice.qp);
}

void start_slice_data(MbWriterContext& ctx) {
  ctx.skip_run = 0;
  if (!ctx.pps->entropy_coding_mode_flag) return;
  init_cabac_states(ctx.contexts, ctx.slice_type == kSliceI, ctx.cabac_init_idc, ctx.previous_qp);
  ctx.cabac->writer = ctx.writer;
  ctx.cabac->bins = 0;
  cabac_engine_init(*ctx.cabac);
}

void finish_slice_data(MbWriterContext& ctx) {
  if (!ctx.pps->entropy_coding_mode_flag) return write_rbsp_trailing_bits(*ctx.writer);
  // The terminating bin ends the slice; the last bit of the flush behind it serves as the stop
  // bit, so no trailing bits are added here.
  ctx.cabac->terminate(1);
  cabac_engine_finish(*ctx.cabac);
}

void write_pcm_samples(MbWriterContext& ctx) {
  int luma_depth = 8 + ctx.sps->bit_depth_luma_minus8, chroma_depth = 8 + ctx.sps->bit_depth_chroma_minus8;
  // Taken before the loops, because they move ctx.levels itself; chroma follows luma without a
  // gap.
  const i16* end = ctx.levels + 256;
  while (ctx.levels != end) put_bits(*ctx.writer, static_cast<u16>(*ctx.levels++), luma_depth);
  end += chroma_samples(ctx);
  while (ctx.levels != end) put_bits(*ctx.writer, static_cast<u16>(*ctx.levels++), chroma_depth);
}

void count_macroblock(const MbWriterContext& ctx, i64 header_bits, i64 residual_bits) {
  if (!ctx.stats) return;
  const MbRecord& mb = *ctx.current;
  RcMbStats& stats = *ctx.stats;
  stats.header_bits += static_cast<i32>(header_bits);
  stats.residual_bits += static_cast<i32>(residual_bits);
  stats.min_qp = std::min<i32>(stats.min_qp, mb.qp);
  stats.max_qp = std::max<i32>(stats.max_qp, mb.qp);
  stats.qp_sum += mb.qp;
  // Intra is tested first: an intra macroblock with cbp 0 still counts as intra.
  ++(mb.flags & kMbIntra ? stats.intra_mbs : mb.cbp ? stats.coded_mbs : stats.uncoded_mbs);
}

}  // namespace h264
