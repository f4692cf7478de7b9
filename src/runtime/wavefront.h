// Rows of macroblocks worked on by several threads at once, each row a little behind the one above it.
//
//   wavefront.run({.count = width * height, .width = width}, pool, threads, [&](const auto& piece) {
//     for (int x = piece.first; x < piece.end; ++x) ... macroblock x of row piece.row ...
//   });
//
// A piece is handed out when the row above has finished the macroblock above and to the right of its last
// one (or what `reach` says). Nobody waits long inside a row: macroblocks differ tenfold in cost, and a slow
// one would hold up every thread below it. A thread that has caught up leaves its row to whoever comes next
// and takes the highest one that can go on; when there is none it goes back to the pool, and is called again
// when there is. So run() ends with any number of free workers, none included.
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
    int reach = 1;  // columns right of its own that a position needs of the row above
  };

  // The pieces of a row come from left to right and one at a time, but on any thread.
  struct Piece {
    int row;          // 0 is the row that holds the first position
    int first, end;   // its columns
    int known_above;  // so many columns of the row above are finished, by other threads; 0 if it works alone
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
    run(area, pool, participants, body, [] {});
  }
  // The thread that has finished a row calls after_row(), while the others go on: see RowFollower.
  template <class Body, class AfterRow>
  void run(const Area& area, SharedThreadPool* pool, int participants, const Body& body,
           const AfterRow& after_row) {
    body_ = {[](const void* f, const Piece& piece) { (*static_cast<const Body*>(f))(piece); }, &body};
    after_row_ = {[](const void* f) { (*static_cast<const AfterRow*>(f))(); }, &after_row};
    run_area(area, pool, participants);
  }

  // Of the run that goes on, or the last one. Rows finish in order.
  int finished_rows() const { return finished_rows_; }
  bool is_finished() const { return finished_rows_ == row_count_; }

 private:
  enum Holder : int { kNobody, kCalledFor, kHeld };
  static constexpr int kNoRow = -1;

  struct alignas(64) Row {
    std::atomic<int> finished;            // the column after the last finished one; 0 before the first
    alignas(64) std::atomic<int> holder;  // a finished row stays held
  };

  template <class... Arguments>
  struct Callback {
    void (*function)(const void* object, Arguments...) = nullptr;
    const void* object = nullptr;
    void operator()(Arguments... arguments) const { function(object, arguments...); }
  };

  int first_of(int row) const { return row == 0 ? first_ : 0; }
  int end_of(int row) const { return row == row_count_ - 1 ? last_end_ : width_; }
  int end_of_open_rows() const { return std::min(finished_rows_ + open_rows_, row_count_); }
  int limit_of(int row) const;
  bool is_ready(int row) const;

  void run_area(const Area& area, SharedThreadPool* pool, int participants);
  void participate();
  bool await_end() const;
  int find_ready_row(int from) const;
  int take_row();
  void work_on(int row);
  int await_row_above(int row, int column) const;
  void finish_row(int row);
  void call_for(int row);
  void call_helper();
  static int help(void* wavefront);

  // Fixed during a run.
  AlignedBuffer<Row> rows_;
  int first_ = 0, last_end_ = 0, width_ = 0, row_count_ = 0, grain_ = 0, reach_ = 0, open_rows_ = 0;
  Callback<const Piece&> body_;
  Callback<> after_row_;
  SharedThreadPool* pool_ = nullptr;

  alignas(64) std::atomic<int> finished_rows_{0};
  std::atomic<int> absent_{0};  // participants that could be called; changed under the lock

  alignas(64) std::mutex mutex_;
  std::condition_variable caller_needed_;
  bool caller_asleep_ = false;
  std::atomic<int> helpers_{0};  // submitted and not ended; changed under the lock
};

// A second pass over the rows of a wavefront that takes them whole and in order. It runs beside the first,
// mostly on the thread that has just finished a row and still has its data, and never delays the end of the
// run by more than a row: the rows from next_row() on are left to its owner.
class alignas(64) RowFollower {
 public:
  void reset() { next_row_ = 0; }
  int next_row() const { return next_row_; }

  // For after_row(): calls step(row) for the finished rows, unless another thread is doing so.
  template <class Step>
  void catch_up(const Wavefront& rows, const Step& step) {
    if (busy_.exchange(true, std::memory_order_acquire)) return;
    while (next_row_ < rows.finished_rows() && !rows.is_finished()) step(next_row_++);
    busy_.store(false, std::memory_order_release);
  }

 private:
  std::atomic<bool> busy_{false};
  int next_row_ = 0;
};

}  // namespace h264
