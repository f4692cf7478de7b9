// Rows of macroblocks worked on by several threads at once, each row a little behind the one above it.
//
//   wavefront.start(0, width * height, width);
//   wavefront.run(pool, threads, [&](const Wavefront::Row& row) {
//     for (int x = row.first; x < row.end; ++x) {
//       wavefront.wait_for_row_above(row.index, x);
//       ... macroblock x; contexts[row.participant] belongs to this thread ...
//       wavefront.publish_row_progress(row.index, x);
//     }
//   });
//
// Every participant, the caller included, claims rows in order from one counter. A row therefore waits only
// for a row that somebody already runs, and run() ends with any number of free workers, none included.
#pragma once

#include <algorithm>
#include <atomic>
#include <climits>

#include "runtime/host.h"
#include "runtime/semaphore.h"
#include "runtime/thread_pool.h"

namespace h264 {

class Wavefront {
 public:
  struct Row {
    int index;        // 0 is the row that holds the first position
    int first, end;   // its columns
    int participant;  // 0 to participants - 1, one thread each
  };

  // Room for the rows of the tallest picture. False when the memory can't be had.
  [[nodiscard]] bool init(int max_rows, CExtAllacator allocator);

  // The next run covers `count` positions in raster order from position `first` of a picture `width` wide:
  // a slice may start and end in the middle of a row.
  void start(int first, int count, int width);
  int rows() const { return rows_; }

  // Calls body(row) once for every row and returns when all have ended. `participants` is the largest number
  // of threads; `pool` may be null. The body must not throw, and must not wait for other tasks.
  template <class Body>
  void run(SharedThreadPool* pool, int participants, Body&& body) {
    using Plain = std::remove_reference_t<Body>;
    run_rows(
        pool, participants, [](void* context, const Row& row) { (*static_cast<Plain*>(context))(row); },
        const_cast<std::remove_const_t<Plain>*>(&body));
  }

  // Blocks until the row above has finished the macroblock above and to the right of this column.
  void wait_for_row_above(int row, int column) {
    if (row == 0) return;
    const int needed = std::min(column + 2, end_of(row - 1));
    if (progress_[row - 1].finished.load(std::memory_order_acquire) < needed) sleep_until(row - 1, needed);
  }

  // `column` is finished. The end of a row is published by run() itself.
  void publish_row_progress(int row, int column) { publish(row, column + 1); }

 private:
  using RowFunction = void (*)(void* context, const Row& row);
  static constexpr int kNobody = INT_MAX;

  struct alignas(64) Progress {
    std::atomic<int> finished;  // the index after the last finished column
    std::atomic<int> awaited;   // what the row below sleeps for, or kNobody
  };

  int first_of(int row) const { return row == 0 ? first_ : 0; }
  int end_of(int row) const { return row == rows_ - 1 ? last_end_ : width_; }

  void publish(int row, int finished) {
    Progress& own = progress_[row];
    // Sequentially consistent on both sides: either we see the sleeper or it sees this column.
    own.finished.store(finished);
    if (finished >= own.awaited.load()) wake(own);
  }
  static void wake(Progress& progress);
  void sleep_until(int row, int needed);
  void run_rows(SharedThreadPool* pool, int participants, RowFunction function, void* context);
  void participate();

  AlignedBuffer<Progress> progress_;
  int first_ = 0, last_end_ = 0, width_ = 0, rows_ = 0;
  RowFunction function_ = nullptr;
  void* context_ = nullptr;
  std::atomic<int> next_row_{0};
  std::atomic<int> next_participant_{0};
  std::atomic<bool> crowded_{false};  // the last sleep was so long that other work must have the processors
  Semaphore helper_ended_{0, INT_MAX};
};

}  // namespace h264
