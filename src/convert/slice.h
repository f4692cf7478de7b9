// One thread's share of a conversion: some rows of the destination, and all that leads to them.
//
// The rows are pulled once, when the slice is made: each row of the destination asks its stage, which first
// asks for the rows of its window. That gives the order of the work, which every picture then follows, and it
// shows how many rows of each intermediate plane are in use at a time. Only these exist, as a ring that stays
// in the cache.
#pragma once

#include <climits>

#include "convert/pipeline.h"

namespace h264 {

class SliceContext {
 public:
  // Rows first_row to end_row - 1 of the picture; both divide by its vertical subsampling. The pipeline must
  // outlive the slice. Throws std::bad_alloc.
  SliceContext(const Pipeline& pipeline, const FormatDescription& destination, int first_row, int end_row,
               CExtAllacator allocator);

  // Only the planes and strides of the pictures count.
  void run(const PictureDescriptor& destination, const PictureDescriptor& source);

 private:
  class Scheduler;

  struct Task {
    int stage, row;
  };

  // Where the rows of a port are.
  struct RowBuffer {
    u8* base = nullptr;
    i64 stride = 0;
    int row_mask = -1;             // a ring has a power of two of rows
    int first = 0, end = INT_MAX;  // the rows that this slice may write
    u8* scratch_row = nullptr;     // takes the others, which a stage of several outputs makes on the side

    u8* row(int index) const { return base + (index & row_mask) * stride; }
    u8* row_to_write(int index) const { return index >= first && index < end ? row(index) : scratch_row; }
  };

  // Rows that go straight from the source to the destination.
  struct PlaneCopy {
    int plane, first, end;
    size_t row_bytes;
  };

  void allocate_rows(const Scheduler& scheduler, CExtAllacator allocator);
  void bind_pictures(const PictureDescriptor& destination, const PictureDescriptor& source);

  const Pipeline& pipeline_;
  HostVector<PlaneCopy> copies_;
  HostVector<Task> schedule_;
  HostVector<RowBuffer> buffers_;  // one for each port
  AlignedBuffer<u8> memory_;       // rings and scratch rows
};

}  // namespace h264
