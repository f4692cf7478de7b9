// Rows of macroblocks worked on by several threads at once, each row a little behind the one above it.
//
//   wavefront.run({.count = width * height, .width = width}, pool, threads, [&](const Wavefront::Piece&
//   piece) {
//     for (int x = piece.first; x < piece.end; ++x) ... macroblock x of row piece.row ...
//   });
//
// A piece is handed out when the row above has finished the macroblock above and to the right of its last
// one. Nobody waits inside a row: macroblocks differ tenfold in cost, and a slow one would hold up every
// thread below it. A thread that has caught up leaves its row to whoever comes next and takes the highest one
// that can go on; when there is none it goes back to the pool, and is called again when there is. So run()
// ends with any number of free workers, none included.
#pragma once

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>

#include "runtime/host.h"
#include "runtime/thread_pool.h"

namespace h264 {

class Wavefront {
 public:
  // `count` positions in raster order from position `first` of a picture `width` wide: a slice may start and
  // end in the middle of a row.
  struct Area {
    int first = 0, count = 0, width = 0;
    int grain = 1;  // columns of a piece at most, where threads work together: some microseconds of work
  };

  // The pieces of a row come from left to right and one at a time, but on any thread.
  struct Piece {
    int row;         // 0 is the row that holds the first position
    int first, end;  // its columns
    bool opens_row;
  };

  // So many rows at most are begun and not finished: state kept for a row may serve row + open_rows after it.
  static constexpr int open_rows(int participants) { return participants > 1 ? 4 * participants : 1; }

  // Room for the rows of the tallest picture. False when the memory can't be had.
  [[nodiscard]] bool init(int max_rows, CExtAllacator allocator);

  // Calls body(piece) until the area is done. `participants` is the largest number of threads, the caller
  // included; `pool` may be null. The body must not throw, and must not wait for other tasks.
  template <class Body>
  void run(const Area& area, SharedThreadPool* pool, int participants, const Body& body) {
    function_ = [](const void* context, const Piece& piece) { (*static_cast<const Body*>(context))(piece); };
    context_ = &body;
    run_area(area, pool, participants);
  }

 private:
  enum Holder : int { kNobody, kCalledFor, kHeld };
  static constexpr int kNoRow = -1;

  struct alignas(64) Row {
    std::atomic<int> finished;            // the column after the last finished one; 0 before the first
    alignas(64) std::atomic<int> holder;  // a finished row stays held
  };

  int first_of(int row) const { return row == 0 ? first_ : 0; }
  int end_of(int row) const { return row == row_count_ - 1 ? last_end_ : width_; }
  int end_of_open_rows() const { return std::min(finished_rows_ + open_rows_, row_count_); }
  int limit_of(int row) const;
  bool is_ready(int row) const;

  void run_area(const Area& area, SharedThreadPool* pool, int participants);
  void participate();
  int find_ready_row(int from) const;
  int take_row();
  void work_on(int row);
  void call_for(int row);
  void call_helper();
  static int help(void* wavefront);

  // Fixed during a run.
  AlignedBuffer<Row> rows_;
  int first_ = 0, last_end_ = 0, width_ = 0, row_count_ = 0, grain_ = 0, open_rows_ = 0;
  void (*function_)(const void* context, const Piece& piece) = nullptr;
  const void* context_ = nullptr;
  SharedThreadPool* pool_ = nullptr;

  alignas(64) std::atomic<int> finished_rows_{0};  // they finish in order
  std::atomic<int> absent_{0};  // participants that could be called; changed under the lock

  alignas(64) std::mutex mutex_;
  std::condition_variable caller_needed_;
  bool caller_asleep_ = false;
  int helpers_ = 0;  // submitted and not ended
};

}  // namespace h264
