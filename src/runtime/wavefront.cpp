#include "runtime/wavefront.h"

#include <immintrin.h>

#include <algorithm>
#include <cassert>
#include <utility>

#include "runtime/linger.h"

namespace h264 {
namespace {

// How often a thread looks for a row before it leaves: some microseconds.
constexpr int kLooks = 100;
// How long the caller stays awake for the end of a run: about a row of a large picture.
constexpr std::chrono::microseconds kLingerAtEnd{500};

}  // namespace

bool Wavefront::init(int max_rows, CExtAllacator allocator) { return rows_.allocate(max_rows, allocator); }

// The column up to which the row above lets this one go. Not even a short last row ends before it.
int Wavefront::limit_of(int row) const {
  if (row == 0) return end_of(row);
  const int above = rows_[row - 1].finished.load();
  return above == width_ ? end_of(row) : std::min(above - reach_, end_of(row) - 1);
}

// Free, and with a whole piece to do.
bool Wavefront::is_ready(int row) const {
  if (rows_[row].holder.load() == kHeld) return false;
  return limit_of(row) >= std::min(rows_[row].finished.load() + grain_, end_of(row));
}

void Wavefront::run_area(const Area& area, SharedThreadPool* pool, int participants) {
  first_ = area.first % area.width;
  width_ = area.width;
  row_count_ = (first_ + area.count + width_ - 1) / width_;
  last_end_ = first_ + area.count - (row_count_ - 1) * width_;
  assert(static_cast<size_t>(row_count_) <= rows_.size());
  const int helpers = pool ? std::min({participants - 1, row_count_ - 1, pool->GetThreadCount()}) : 0;
  finished_rows_ = 0;
  if (helpers <= 0) {
    for (int row = 0; row < row_count_; ++row) {
      body_({row, first_of(row), end_of(row), 0, true});
      ++finished_rows_;
      after_row_();
    }
    return;
  }

  pool_ = pool;
  grain_ = area.grain;
  reach_ = area.reach;
  open_rows_ = open_rows(participants);
  for (int row = 0; row < row_count_; ++row) {
    rows_[row].finished.store(0, std::memory_order_relaxed);
    rows_[row].holder.store(kNobody, std::memory_order_relaxed);
  }
  absent_ = helpers;
  caller_asleep_ = false;

  std::unique_lock lock(mutex_, std::defer_lock);
  for (;;) {
    do participate();
    while (await_end() && !is_finished());
    lock.lock();
    if (is_finished()) break;
    caller_asleep_ = true;
    ++absent_;
    caller_needed_.wait(lock, [this] { return !caller_asleep_ || is_finished(); });
    lock.unlock();
  }
  helpers_ -= pool->Withdraw(this);  // those that no worker has taken yet
  const auto alone = [this] { return helpers_ == 0; };
  lock.unlock();
  linger_until(kLingerAtEnd, alone);
  lock.lock();
  caller_needed_.wait(lock, alone);
}

// Whatever comes after the run waits for its caller. True: the run is over, or a row is ready.
bool Wavefront::await_end() const {
  return rows_[row_count_ - 1].finished.load() > 0 && linger_until(kLingerAtEnd, [this] {
           return is_finished() || find_ready_row(finished_rows_) != kNoRow;
         });
}

int Wavefront::help(void* argument) {
  Wavefront& self = *static_cast<Wavefront*>(argument);
  self.participate();
  const std::lock_guard lock(self.mutex_);
  --self.helpers_;
  ++self.absent_;
  if (self.is_finished()) self.caller_needed_.notify_one();
  return 0;
}

// No row is left behind: whoever lets go of a row or finishes one looks round afterwards, and both steps are
// sequentially consistent, so of two threads that leave together one sees what the other did.
void Wavefront::participate() {
  for (int looks = 0; looks < kLooks && !is_finished(); ++looks) {
    const int row = take_row();
    if (row == kNoRow) {
      _mm_pause();
      continue;
    }
    work_on(row);
    looks = -1;
  }
}

int Wavefront::find_ready_row(int from) const {
  const int end = end_of_open_rows();
  for (int row = from; row < end; ++row) {
    if (is_ready(row)) return row;
    if (rows_[row].finished.load(std::memory_order_relaxed) == 0) break;  // nor has any below begun
  }
  return kNoRow;
}

int Wavefront::take_row() {
  for (int row = find_ready_row(finished_rows_); row != kNoRow; row = find_ready_row(row + 1)) {
    if (rows_[row].holder.exchange(kHeld) == kHeld) continue;
    if (absent_ > 0)
      if (const int other = find_ready_row(row + 1); other != kNoRow) call_for(other);
    return row;
  }
  return kNoRow;
}

void Wavefront::work_on(int row) {
  Row& own = rows_[row];
  const int end = end_of(row);
  int column = std::max(own.finished.load(), first_of(row));
  for (int limit = limit_of(row); column < limit;) {
    const int known_above = row > 0 ? std::min(limit + reach_, width_) : 0;
    const Piece piece{row, column, std::min(column + grain_, limit), known_above, column == first_of(row)};
    body_(piece);
    column = piece.end;
    if (column == end) return finish_row(row);
    own.finished.store(column, std::memory_order_release);
    if (absent_.load(std::memory_order_relaxed) > 0 && row + 1 < end_of_open_rows() && is_ready(row + 1))
      call_for(row + 1);
    if (column == limit) limit = await_row_above(row, column);
  }
  own.holder.store(kNobody);
}

// The new limit of a row that has reached its last one. A row's state is in its thread's cache, and to move
// it takes longer than a macroblock: the thread keeps it for a moment, if it has nothing else to do.
int Wavefront::await_row_above(int row, int column) const {
  for (int looks = 0;; ++looks, _mm_pause()) {
    const int limit = limit_of(row);
    if (limit > column || looks == kLooks || find_ready_row(finished_rows_) != kNoRow) return limit;
  }
}

void Wavefront::finish_row(int row) {
  ++finished_rows_;  // first: the row below can't finish before it knows
  rows_[row].finished.store(end_of(row));
  if (absent_ > 0)  // this thread may not be back soon
    if (const int other = find_ready_row(row + 1); other != kNoRow) call_for(other);
  after_row_();
}

void Wavefront::call_for(int row) {
  int holder = kNobody;
  if (rows_[row].holder.compare_exchange_strong(holder, kCalledFor)) call_helper();
}

void Wavefront::call_helper() {
  {
    const std::lock_guard lock(mutex_);
    if (absent_ == 0) return;
    --absent_;
    if (std::exchange(caller_asleep_, false)) return caller_needed_.notify_one();
    ++helpers_;
  }
  pool_->Submit({help, this});
}

}  // namespace h264
