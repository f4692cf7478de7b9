// Everything that one picture needs while it is coded.
#pragma once

#include "pipeline/slice_jobs.h"
#include "records/picture.h"
#include "runtime/thread_pool.h"

namespace h264 {

struct CodingSlot : PictureEncodeSlot {
  // In the order in which they are made: tasks must end before what they use goes.
  BitWriter headers, output;
  AlignedBuffer<MbRecord> records;
  HostVector<SliceEncoder> slice_records;
  HostVector<HostPtr<SliceJob>> slice_jobs;
  Wavefront filter_rows;
  RowFollower filtered;
  bool works_ahead = false;       // writes and filters without waiting for rate control to accept the picture
  HostPtr<ForkJoin> slice_group;  // one encode or write job for each slice
  HostPtr<ForkJoin> filter_group;  // the deblocking task
};

// 0, or 2 when memory runs out.
int init_coding_slot(CodingSlot& slot, int index, const CodingContext& coding, const QuantTables& quant,
                     SharedThreadPool& pool, CExtAllacator allocator);

// Hand the picture's slices to the pool. The context has its references, quantiser map and DPB picture.
// `likely_final`: the picture will hardly be coded again, so writing and filtering begin beside the analysis.
void start_slice_encoding(CodingSlot& slot, int qp, bool likely_final);
void start_slice_writing(CodingSlot& slot);

// Filters the reconstruction when somebody will look at the result, and pads the borders of a reference.
void start_deblocking(CodingSlot& slot);
// The same ahead of time, for the encode jobs: after each of their rows, and after the last of them.
void deblock_behind(CodingSlot& slot, const Wavefront& analysis);
void deblock_after_analysis(CodingSlot& slot);

}  // namespace h264
