/*
 * Makes a range of destination rows by replaying a fixed list of tasks. The constructor works
 * backwards from the wanted rows to the source, records each stage row once and after its inputs,
 * and measures how many rows the intermediate rings must hold. Running the slice copies the planes
 * that no stage changes, points the outer buffers at the given pictures and carries out the tasks
 * in their recorded order. That order must be kept, because the rings are sized for it.
 */
#include "convert/slice.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace h264 {
namespace {

using Storage = StagePort::Storage;

// Row `index` of the window, or the one that stands in for it.
int window_row(const RowWindow& window, int index, int plane_rows) {
  // Rows beyond an edge are replaced by the nearest row, with step 2 by the nearest of the same
  // parity. In a plane of 10 rows, row 10 becomes 8 and row -1 becomes 1. A plane of one row takes
  // the plain clamp, as an odd row would otherwise get a lower bound above the upper one.
  const int row = window.first + index * window.step, last = plane_rows - 1;
  if (window.step == 1 || last == 0) return std::clamp(row, 0, last);
  return std::clamp(row, row & 1, last - ((last ^ row) & 1));
}

// Calls visit(port, row) for what the stage reads to make a row, in the order of its kernel's list.
template <class Visit>
void for_each_input(const Pipeline& pipeline, const PipelineStage& stage, int row, Visit&& visit) {
  // Scheduling and running both come through here, so the rows that were reserved are the rows
  // that are read. Near an edge the same row can be visited more than once.
  const RowWindow window = stage.stage->window(row);
  for (const int port : stage.inputs)
    for (int i = 0; i < window.rows; ++i) visit(port, window_row(window, i, pipeline.ports[port].rows));
}

// An odd number of cache lines, so that the rows of a window don't compete for the same sets.
u64 ring_stride(const StagePort& port) {
  constexpr u64 kCacheLine = 64;
  // A row of 1920 bytes fills 30 lines, which | 1 raises to 31, a stride of 1984.
  return ((port.row_bytes + kCacheLine - 1) / kCacheLine | 1) * kCacheLine;
}

}  // namespace

class SliceContext::Scheduler {
 public:
  Scheduler(const Pipeline& pipeline, HostVector<Task>& schedule, CExtAllacator allocator)
      : pipeline_(pipeline),
        schedule_(schedule),
        made_(allocator),
        uses_(pipeline.ports.size(), {}, allocator) {
    // One task makes a row of every output of its stage, so the first output's row count stands
    // for the others.
    for (const PipelineStage& stage : pipeline.stages)
      made_.emplace_back(pipeline.ports[*stage.outputs.begin()].rows, false, allocator);
  }

  // Schedules a row of a port after all that it needs, unless it has been made.
  void produce(int port, int row) {
    if (pipeline_.ports[port].storage == Storage::Source) return;
    const int index = pipeline_.ports[port].producer;
    if (made_[index][row]) return;
    made_[index][row] = true;

    const PipelineStage& stage = pipeline_.stages[index];
    // Two passes are needed. Making a later input can push a ring further ahead, so the inputs are
    // touched only when all of them exist; the distance then measured is the one at the time the
    // stage runs.
    for_each_input(pipeline_, stage, row, [&](int input, int r) { produce(input, r); });
    for_each_input(pipeline_, stage, row, [&](int input, int r) { touch(input, r); });
    for (const int output : stage.outputs) touch(output, row);
    schedule_.push_back({index, row});
  }

  // A power of two lets the row count less one serve as row_mask: a span of 5 takes 8 rows and
  // mask 7.
  u32 ring_rows(int port) const { return std::bit_ceil(static_cast<u32>(uses_[port].span)); }

 private:
  // A ring of `span` rows never overwrites one that is read later.
  struct Use {
    int furthest_row = 0;
    int span = 1;
  };

  void touch(int port, int row) {
    // If row 7 has been reached and row 4 is touched, the span grows to 4.
    Use& use = uses_[port];
    use.furthest_row = std::max(use.furthest_row, row);
    use.span = std::max(use.span, use.furthest_row - row + 1);
  }

  const Pipeline& pipeline_;
  HostVector<Task>& schedule_;
  HostVector<HostVector<bool>> made_;  // by stage and row
  HostVector<Use> uses_;               // by port
};

SliceContext::SliceContext(const Pipeline& pipeline, const FormatDescription& destination, int first_row,
                           int end_row, CExtAllacator allocator)
    : pipeline_(pipeline),
      copies_(allocator),
      schedule_(allocator),
      buffers_(pipeline.ports.size(), {}, allocator) {
  Scheduler scheduler(pipeline, schedule_, allocator);
  // The planes advance together, which keeps the rings behind a stage of several outputs short.
  for (int row = first_row; row < end_row; ++row)
    for (const int port : pipeline.sinks) {
      // With a vertical factor of 2, row 6 asks for luma row 6 and chroma row 3, while row 7 asks
      // for luma alone.
      const int factor = destination.subsampling[pipeline.ports[port].plane].vertical;
      if (row % factor == 0) scheduler.produce(port, row / factor);
    }
  for (const int port : pipeline.sinks) {
    const StagePort& p = pipeline.ports[port];
    const int factor = destination.subsampling[p.plane].vertical;
    // The borders of a slice have to be multiples of the factor, or the division would cut off a
    // row that was scheduled: 16 to 32 becomes 8 to 16 at factor 2.
    const int first = buffers_[port].first = first_row / factor, end = buffers_[port].end = end_row / factor;
    if (p.storage == Storage::Source) copies_.push_back({p.plane, first, end, p.row_bytes});
  }
  allocate_rows(scheduler, allocator);
}

void SliceContext::allocate_rows(const Scheduler& scheduler, CExtAllacator allocator) {
  const auto own_bytes = [&](int port) {
    const StagePort& p = pipeline_.ports[port];
    const u32 rows =
        p.storage == Storage::Ring ? scheduler.ring_rows(port) : p.storage == Storage::Destination;
    return rows * ring_stride(p);
  };
  const int ports = static_cast<int>(buffers_.size());
  u64 total = 0;
  for (int port = 0; port < ports; ++port) total += own_bytes(port);
  if (!memory_.allocate(total, allocator)) throw std::bad_alloc();

  u8* next = memory_.data();
  // The increment adds the bytes of the port just handled and only then moves on, also after a
  // continue. The sizes must match those summed into total.
  for (int port = 0; port < ports; next += own_bytes(port++)) {
    RowBuffer& buffer = buffers_[port];
    if (pipeline_.ports[port].storage == Storage::Destination) buffer.scratch_row = next;
    if (pipeline_.ports[port].storage != Storage::Ring) continue;
    buffer.base = next;
    buffer.stride = static_cast<i64>(ring_stride(pipeline_.ports[port]));
    buffer.row_mask = static_cast<int>(scheduler.ring_rows(port) - 1);
  }
}

// Rings keep their memory between runs; source and destination ports are bound anew for each pair
// of pictures.
void SliceContext::bind_pictures(const PictureDescriptor& destination, const PictureDescriptor& source) {
  for (size_t i = 0; i < buffers_.size(); ++i) {
    const StagePort& port = pipeline_.ports[i];
    if (port.storage == Storage::Ring) continue;
    const PictureDescriptor& picture = port.storage == Storage::Source ? source : destination;
    buffers_[i].base = picture.plane[port.plane];
    buffers_[i].stride = picture.stride[port.plane];
  }
}

// Runs share the rings and the bound pointers, so one context can't serve two runs at once.
void SliceContext::run(const PictureDescriptor& destination, const PictureDescriptor& source) {
  for (const auto [k, first, end, bytes] : copies_)
    for (i64 row = first; row < end; ++row)
      std::memcpy(destination.plane[k] + row * destination.stride[k],
                  source.plane[k] + row * source.stride[k], bytes);
  bind_pictures(destination, source);
  for (const Task& task : schedule_) {
    const PipelineStage& stage = pipeline_.stages[task.stage];
    u8* dst[3];
    // Holds the windows of all input ports one after another, so their rows together must not
    // exceed kMaxWindowRows.
    const u8* src[kMaxWindowRows];
    int outputs = 0, inputs = 0;
    for (const int port : stage.outputs) dst[outputs++] = buffers_[port].row_to_write(task.row);
    for_each_input(pipeline_, stage, task.row,
                   [&](int port, int row) { src[inputs++] = buffers_[port].row(row); });
    stage.stage->make_row(dst, src, task.row);
  }
}

}  // namespace h264
