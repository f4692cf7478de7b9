// The two jobs of a slice. The encode job analyses and reconstructs its macroblocks, rows in parallel; once
// rate control has accepted the picture the write job turns the records into slice data. Where acceptance is
// likely, the encode job writes finished rows as it goes and the write job only the rest.
#pragma once

#include "analysis/mb_context.h"
#include "pipeline/slice_partition.h"
#include "records/slice.h"
#include "runtime/wavefront.h"
#include "syntax/bitstream/bit_writer.h"
#include "syntax/bitstream/cabac.h"

namespace h264 {

struct CodingSlot;

// What one row leaves for the slice. Rows are written by different threads.
struct alignas(64) RowResult {
  i32 unsettled = 0;  // macroblocks at the start that inherit the quantiser of the rows before
  i32 last_qp = -1;   // in force at the end of the row; -1: inherited so far
  i64 qp_sum = 0;     // as the quantiser map has them
  RcMbStats stats;
};

// A slice and all that its jobs need: buffers, and a macroblock context for each row that can be open.
struct SliceJob {
  SliceEncoder* slice = nullptr;
  CodingSlot* slot = nullptr;
  SharedThreadPool* pool = nullptr;
  int threads = 1;

  AlignedBuffer<i16> levels;
  Wavefront rows;
  AlignedBuffer<RowResult> results;
  HostVector<HostPtr<MbEncoderContext<u8>>> contexts8;
  HostVector<HostPtr<MbEncoderContext<u16>>> contexts16;

  // The writing, away from what the analysis reads meanwhile.
  RowFollower written;
  BitWriter writer;
  CabacEngine cabac;
  u8 cabac_contexts[kCabacContexts] = {};
};

// Throws std::bad_alloc; false when a context can't be made.
bool init_slice_job(SliceJob& job, SliceEncoder& slice, const SliceSpan& span, const CodingContext& coding,
                    SharedThreadPool* pool, CExtAllacator allocator);

// Pool tasks; the argument is the SliceJob.
int encode_slice_job(void* job);
int write_slice_job(void* job);

}  // namespace h264
