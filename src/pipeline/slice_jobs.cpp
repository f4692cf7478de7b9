/*
 * Encodes and writes the macroblock rows of a slice. init_slice_job prepares the buffers and
 * contexts; encode_slice_job then builds the header and lets a wavefront hand out pieces of rows,
 * each coded with the context of its row. Records and levels go to the slice and sums to a
 * RowResult per row, which are added up once the walk is over. The slice that finishes last sums
 * up the picture. Writing goes strictly row by row: the encode job may do the first rows, and
 * write_slice_job continues from there and ends the slice data.
 */
#include "pipeline/slice_jobs.h"

#include <algorithm>

#include "analysis/analysis.h"
#include "analysis/prefetch.h"
#include "pipeline/coding_slot.h"
#include "pipeline/slice_header_setup.h"
#include "runtime/cpu.h"
#include "settings/presets/video_types.h"
#include "syntax/headers/slice_header.h"
#include "syntax/macroblock/mb_writer.h"

namespace h264 {
namespace {

template <class Pel>
HostVector<HostPtr<MbEncoderContext<Pel>>>& contexts_of(SliceJob& job) {
  if constexpr (sizeof(Pel) == 1)
    return job.contexts8;
  else
    return job.contexts16;
}

template <class Pel>
bool make_contexts(SliceJob& job, const CodingContext& coding, CExtAllacator allocator) {
  auto& contexts = contexts_of<Pel>(job) = HostVector<HostPtr<MbEncoderContext<Pel>>>(allocator);
  // Reads job.threads and job.slice, so both must be set before. No more contexts are made than
  // the slice has rows.
  const int count = std::min(Wavefront::open_rows(job.threads), job.slice->row_count);
  contexts.reserve(count);
  for (int i = 0; i < count; ++i) {
    contexts.push_back(make_host<MbEncoderContext<Pel>>(allocator));
    if (!init_mb_encoder(*contexts.back(), coding)) return false;
    contexts.back()->among_cores = job.threads > 1 && has_write_prefetch();
  }
  return true;
}

// The macroblock addresses of one of the slice's rows.
struct RowSpan {
  int first, end;
};

RowSpan span_of_row(const SliceEncoder& slice, int row) {
  // In MBAFF frames a row is a row of pairs and holds twice as many macroblocks.
  const int size = slice.coding->mb_width() << slice.coding->mbaff();
  const int start = (slice.first_row + row) * size;
  // A slice may start and end inside a row. With 120 macroblocks per row, first_mb 100 and
  // mb_count 50, row 0 spans 100 to 120 and row 1 spans 120 to 150.
  return {std::max(start, slice.first_mb), std::min(start + size, slice.first_mb + slice.mb_count)};
}

// ---- Encoding -------------------------------------------------------------------------------------

// Codes a macroblock, more coarsely as long as it is larger than the standard allows or holds levels that
// can't be written.
template <class Pel>
void encode_mb_with_bit_cap(MbEncoderContext<Pel>& ctx, int address) {
  const SliceEncoder& slice = *ctx.slice;
  const i64 cap = slice.mb_bit_cap;
  begin_mb(ctx, address);
  for (;;) {
    const bool coded = decide_mb_mode(ctx);
    const i64 bits = ctx.best_bits;
    // Each further try raises the QP by at least 1, so the loop ends at 51 at the latest. An
    // emergency accepts a macroblock that is too large, but not one with levels that can't be
    // written.
    if (ctx.qp >= 51 || (coded && (bits <= cap || slice.emergency))) break;
    // With a cap of 3200, more than 3600 bits raise the QP by 8, more than 3300 by 3 and anything
    // less by 1. Unwritable levels count as a step of 3.
    const int step = coded && bits > cap * 9 / 8 ? 8 : !coded || bits > cap * 33 / 32 ? 3 : 1;
    set_mb_qp(ctx, std::min(51, ctx.qp + step));
  }
  finish_mb(ctx);
  fill_mb_record(ctx);
  collect_mb_residual(ctx);
}

// The quantiser that a decoder has after this macroblock: one without mb_qp_delta keeps the last one. At the
// start of a row that may be an earlier row's, which is filled in at the end of the row.
void settle_quantiser(MbRecord& mb, RowResult& row) {
  // Intra 16x16 macroblocks carry mb_qp_delta even when cbp is 0; the others need coded
  // coefficients for it.
  const bool sends = !(mb.flags & (kMbSkip | kMbPcm)) && (mb.cbp || (mb.flags & kMbIntra16x16));
  if (sends) row.last_qp = mb.qp;
  // last_qp stays -1 until the row's first macroblock that sends a quantiser. If three skipped
  // ones come before it, unsettled ends at 3, and these are always the first three records of the
  // row.
  if (row.last_qp < 0)
    ++row.unsettled;
  else
    mb.qp_y = static_cast<u8>(row.last_qp);
}

template <class Pel>
void encode_mb(MbEncoderContext<Pel>& ctx, int address, int qp, RowResult& row) {
  set_mb_qp(ctx, qp);
  // Adds up the quantisers asked for, before the bit cap can raise them; the stats below take
  // those of the records.
  row.qp_sum += qp;
  encode_mb_with_bit_cap(ctx, address);
  MbRecord& mb = *ctx.cur_rec;
  settle_quantiser(mb, row);
  row.stats.residual_bits += ctx.best_bits;
  row.stats.min_qp = std::min<i32>(row.stats.min_qp, mb.qp);
  row.stats.max_qp = std::max<i32>(row.stats.max_qp, mb.qp);
  row.stats.qp_sum += mb.qp;
}

// Row numbers count macroblock rows of the picture.
bool in_refresh_band(const EncFrameContext& c, int row) {
  const EncSettings& settings = c.settings;
  if (!settings.AIRMode || !c.is_reference()) return false;
  // Mode 4 spreads single rows over the picture: split 4 and start 1 select rows 1, 5, 9 and so
  // on. The test for a positive split also keeps the modulo from dividing by zero.
  if (settings.AIRMode == 4) return c.refresh.split > 0 && row % c.refresh.split == c.refresh.start;
  return row >= c.refresh.start && row < c.refresh.start + c.refresh.width;
}

int refreshed_qp(int qp, const EncSettings& settings) {
  // The minimum is taken last, so QuantMax wins if the two limits should contradict each other.
  return std::min(std::max(qp + settings.AIRQPOffset, settings.QuantMin), settings.QuantMax);
}

// Whether the lines of a pair resemble those of their own field more than the lines between them. `top` is
// the pair's first source line.
template <class Pel>
bool pair_prefers_fields(const Pel* top, int stride, const KernelTable<Pel>& kernels) {
  const auto distance = [&](const Pel* line, int step, int to) {
    return static_cast<i64>(kernels.sad.h[2](line, line + to * stride, step * stride, step * stride, 16));
  };
  // Both sums compare 32 lines, so they need no scaling: here each line with the next, below each
  // with the one two further down. A tie keeps the pair in frame mode.
  const i64 frame = distance(top, 1, 1) + distance(top + 16 * stride, 1, 1);
  const i64 fields = distance(top, 2, 2) + distance(top + stride, 2, 2);
  return frame > fields;
}

template <class Pel>
bool decide_pair(const MbEncoderContext<Pel>& ctx, int column, int pair_row) {
  const EncFrameContext& c = *ctx.frame;
  const PlaneGeometry& luma = *c.luma;
  if (ctx.slice->emergency || 32 * pair_row + 31 >= luma.height) return false;
  const Pel* top = c.source.get<Pel>(0) + i64{32} * pair_row * luma.stride + 16 * column;
  return pair_prefers_fields(top, luma.stride, *ctx.kernels);
}

template <class Pel>
MbEncoderContext<Pel>& context_of_row(SliceJob& job, int row) {
  auto& contexts = contexts_of<Pel>(job);
  // Rows take the contexts in turn: of four, row 5 gets number 1, which row 1 had before. A row
  // may therefore open only when the earlier user of its context is done.
  return *contexts[row % contexts.size()];
}

template <class Pel>
void open_mb_row(SliceJob& job, int row, int first_column) {
  const SliceEncoder& slice = *job.slice;
  MbEncoderContext<Pel>& ctx = context_of_row<Pel>(job, row);
  // The first rows meet each context once, which sets all of them up for this slice; later rows
  // find them ready.
  if (row < std::ssize(contexts_of<Pel>(job))) setup_mb_encoder_for_slice(ctx, slice);
  job.results[row] = {};
  const MbEncoderContext<Pel>* above = row ? &context_of_row<Pel>(job, row - 1) : nullptr;
  begin_mb_row(ctx, above, first_column, slice.levels + i64{row} * slice.level_row_size);
  if (first_column == 0 && video_type_is(slice.context->settings.VideoType, kIntraFormat))
    reset_left_samples(ctx);
  // An MBAFF pair is judged by its upper macroblock row.
  ctx.air_intra = in_refresh_band(*slice.context, (slice.first_row + row) << slice.coding->mbaff());
  // This holds for whole pictures; in MBAFF frames encode_piece overrides it for each pair.
  ctx.field_mb = slice.context->is_field();
}

// The row above is finished by now: the macroblocks that inherit their quantiser from it get the right one.
void close_mb_row(SliceJob& job, int row) {
  const SliceEncoder& slice = *job.slice;
  RowResult& result = job.results[row];
  // The first row inherits the slice's QP. Any other takes the value of the row above, which has
  // itself been settled when that row closed.
  const int inherited = row ? job.results[row - 1].last_qp : slice.qp;
  MbRecord* records = slice.mb_records + span_of_row(slice, row).first;
  for (int i = 0; i < result.unsettled; ++i) records[i].qp_y = static_cast<u8>(inherited);
  // A row that sent no quantiser passes the inherited one on, so the next row never finds -1.
  if (result.last_qp < 0) result.last_qp = inherited;
}

template <class Pel>
void encode_piece(SliceJob& job, const Wavefront::Piece& piece) {
  if (piece.opens_row) open_mb_row<Pel>(job, piece.row, piece.first);
  const SliceEncoder& slice = *job.slice;
  const EncFrameContext& frame = *slice.context;
  MbEncoderContext<Pel>& ctx = context_of_row<Pel>(job, piece.row);
  const int width = slice.coding->mb_width();
  const int mbaff = slice.coding->mbaff();
  const int picture_row = slice.first_row + piece.row;  // of pairs in MBAFF frames
  // The map is in raster order, unlike MBAFF addresses: the lower macroblock of a pair lies a
  // whole width further on.
  const i8* map = frame.aq_map.data() + i64{width} * (picture_row << mbaff);
  const auto quantiser = [&](int column, int line) {
    const int qp = map[line * width + column];
    return ctx.air_intra ? refreshed_qp(qp, frame.settings) : qp;
  };

  // The records above come from another core's cache. To ask for one that is being written would slow both.
  constexpr int kRecordsAhead = 4;
  // known_above keeps the loop to records that are finished. For a piece from 10 to 12 with
  // known_above at 14, it fetches columns 11 to 13.
  for (int column = piece.first + 1; column < std::min(piece.end + kRecordsAhead, piece.known_above);
       ++column)
    prefetch_record(slice.mb_records + (((picture_row - 1) * width + column) << mbaff) + mbaff);

  for (int column = piece.first; column < piece.end; ++column) {
    // In an MBAFF frame 120 wide, the pair at row 2 and column 3 has the addresses 486 and 487.
    const int address = (picture_row * width + column) << mbaff;
    if (mbaff) ctx.field_mb = decide_pair(ctx, column, picture_row);
    for (int line = 0; line <= mbaff; ++line)
      encode_mb(ctx, address + line, quantiser(column, line), job.results[piece.row]);
  }
  // Compared with the slice's own end of the row, so that a last row which stops short of the
  // picture's edge is closed as well.
  if ((picture_row * width + piece.end) << mbaff == span_of_row(slice, piece.row).end)
    close_mb_row(job, piece.row);
}

// Must run after the wavefront has returned, since the rows' results are then complete and no
// thread writes to them. The sums start from the zeros that encode_slice_job set.
void collect_rows(SliceJob& job) {
  SliceEncoder& slice = *job.slice;
  for (int r = 0; r < slice.row_count; ++r) {
    const RowResult& row = job.results[r];
    RcMbStats& sum = slice.encode_stats;
    slice.qp_sum += row.qp_sum;
    slice.bit_sum += row.stats.residual_bits;
    sum.residual_bits += row.stats.residual_bits;
    sum.min_qp = std::min(sum.min_qp, row.stats.min_qp);
    sum.max_qp = std::max(sum.max_qp, row.stats.max_qp);
    sum.qp_sum += row.stats.qp_sum;
  }
}

// The last slice sums the picture up: the others are done by then.
void finish_slice_encoding(SliceJob& job) {
  CodingSlot& slot = *job.slot;
  EncFrameContext& c = *slot.context;
  // fetch_add returns the count before: of four slices, the one that gets 3 goes on and the others
  // return. The acquire and release order makes their sums visible to it. The counter has to be 0
  // before the picture's first slice finishes.
  if (c.slices_encoded.fetch_add(1, std::memory_order_acq_rel) + 1 < slot.slice_count) return;
  c.qp_sum = c.slice_bits = 0;
  c.largest_slice_bits = 0;
  c.densest_slice = 0;
  int mb_count = 0;
  for (int i = 0; i < slot.slice_count; ++i) {
    const SliceEncoder& slice = slot.slices[i];
    c.qp_sum += slice.qp_sum;
    c.slice_bits += slice.bit_sum;
    c.largest_slice_bits = std::max(c.largest_slice_bits, static_cast<i32>(slice.bit_sum));
    // Bits per macroblock, so that slices of different sizes compare.
    c.densest_slice = std::max(c.densest_slice, double(slice.bit_sum) / slice.mb_count);
    mb_count += slice.mb_count;
  }
  c.average_qp = static_cast<double>(c.qp_sum) / mb_count;
  deblock_after_analysis(slot);
}

// ---- Writing --------------------------------------------------------------------------------------

void begin_writing(SliceJob& job) {
  SliceEncoder& slice = *job.slice;
  slice.write_stats = {};
  // The header has to be in the writer before start_slice_data, because the slice data follows it
  // in the same stream.
  write_slice_header(*slice.writer, slice.header, slice.nal);
  MbWriterContext& w = slice.write = {};
  w.sps = slice.header.sps;
  w.pps = slice.header.pps;
  w.slice_type = slice.slice_type;
  w.field_pic_flag = slice.header.field_pic_flag;
  w.cabac_init_idc = slice.header.cabac_init_idc;
  w.writer = slice.writer;
  w.mb_width = slice.coding->mb_width();
  // The first mb_qp_delta of the slice is relative to the slice's QP.
  w.previous_qp = slice.qp;
  w.cabac = slice.cabac;
  w.contexts = job.cabac_contexts;
  w.stats = &slice.write_stats;
  start_slice_data(w);
}

void write_row(SliceJob& job, int row) {
  // Rows have to come in order and once each: row 0 sets up the state that all later rows
  // continue.
  if (row == 0) begin_writing(job);
  SliceEncoder& slice = *job.slice;
  MbWriterContext& w = slice.write;
  const auto write = slice.header.pps->entropy_coding_mode_flag ? write_mb_cabac : write_mb_cavlc;
  const RefPicLists& refs = slice.context->refs;
  const int end = slice.first_mb + slice.mb_count;
  const RowSpan span = span_of_row(slice, row);
  // The same offset that open_mb_row gave the analysis, so a row finds its own levels.
  w.levels = slice.levels + i64{row} * slice.level_row_size;
  for (int address = span.first; address < span.end; ++address) {
    w.current = &slice.mb_records[address];
    // Chosen for each macroblock, as list_set can change within a slice.
    for (int x = 0; x < 2; ++x) w.active_refs[x] = refs.active[w.current->list_set][x];
    w.last_macroblock = address + 1 == end;
    write(w);
    // Stays in slice.write across rows, so the next row continues from here even when another job
    // writes it.
    w.previous = w.current;
  }
}

// ---- The row walk ---------------------------------------------------------------------------------

void run_mb_rows(SliceJob& job) {
  const SliceEncoder& slice = *job.slice;
  const int mbaff = slice.coding->mbaff();
  constexpr int kGrain = 2;
  // The wavefront counts pairs in MBAFF frames, hence both shifts.
  const Wavefront::Area area{slice.first_mb >> mbaff, slice.mb_count >> mbaff, slice.coding->mb_width(),
                             kGrain};
  const auto encode = [&](const Wavefront::Piece& piece) {
    // Must agree with the choice in init_slice_job, which fills the contexts of one sample size
    // only.
    if (slice.coding->deep())
      encode_piece<u16>(job, piece);
    else
      encode_piece<u8>(job, piece);
  };
  const auto follow = [&] {
    deblock_behind(*job.slot, job.rows);
    if (job.slot->works_ahead) job.written.catch_up(job.rows, [&](int row) { write_row(job, row); });
  };
  // Without works_ahead nothing advances this, and the write job then starts at row 0.
  job.written.reset();
  job.rows.run(area, job.pool, job.threads, encode, follow);
  collect_rows(job);
}

}  // namespace

bool init_slice_job(SliceJob& job, SliceEncoder& slice, const SliceSpan& span, const CodingContext& coding,
                    SharedThreadPool* pool, CExtAllacator allocator) {
  slice.first_mb = span.first_mb;
  slice.mb_count = span.mb_count;
  slice.first_row = span.first_row;
  slice.row_count = span.row_count;
  slice.coding = &coding;
  slice.level_row_size = (coding.mb_width() << coding.mbaff()) * levels_per_mb(coding.sps->chroma_format_idc);

  // The job's slot isn't set here, but the encode job dereferences it and needs it by then.
  job.slice = &slice;
  job.pool = pool;
  // More threads than workers and the caller can't run, and each needs a row.
  job.threads = std::clamp(pool ? pool->GetThreadCount() + 1 : 1, 1, span.row_count);
  constexpr int kFirstBytesPerMb = 64;  // the writer grows
  if (!job.writer.allocate(size_t(span.mb_count) * kFirstBytesPerMb, allocator)) return false;
  if (!job.levels.allocate(size_t(span.row_count) * slice.level_row_size, allocator)) return false;
  if (!job.rows.init(span.row_count, allocator)) return false;
  if (!job.results.allocate(span.row_count, allocator)) return false;
  // The slice now points into the job, which must keep its address from here on.
  slice.writer = &job.writer;
  slice.cabac = &job.cabac;
  slice.levels = job.levels.data();
  return coding.deep() ? make_contexts<u16>(job, coding, allocator)
                       : make_contexts<u8>(job, coding, allocator);
}

int encode_slice_job(void* argument) {
  SliceJob& job = *static_cast<SliceJob*>(argument);
  SliceEncoder& slice = *job.slice;
  // Cleared on each run because collect_rows adds to them.
  slice.qp_sum = slice.bit_sum = 0;
  slice.encode_stats = {};
  // Comes first: the CABAC choice, the bit cap and the analysis depend on what it sets.
  prepare_slice_header(slice);
  if (slice.header.pps->entropy_coding_mode_flag) init_cabac_contexts(slice);
  run_mb_rows(job);
  finish_slice_encoding(job);
  return 0;
}

int write_slice_job(void* argument) {
  SliceJob& job = *static_cast<SliceJob*>(argument);
  SliceEncoder& slice = *job.slice;
  // Takes up where the encode job stopped: with 10 rows and next_row at 7 it writes 7 to 9. If all
  // are written, just the end of the slice data remains.
  for (int row = job.written.next_row(); row < slice.row_count; ++row) write_row(job, row);
  finish_slice_data(slice.write);
  // Read after finish_slice_data, so that the bins coded at the end are included.
  if (slice.header.pps->entropy_coding_mode_flag) slice.bin_count = slice.cabac->bins;
  return 0;
}

}  // namespace h264
