#include "runtime/wavefront.h"

#include <immintrin.h>

#include <cassert>
#include <chrono>

namespace h264 {

bool Wavefront::init(int max_rows, CExtAllacator allocator) {
  return progress_.allocate(max_rows, allocator);
}

void Wavefront::start(int first, int count, int width) {
  first_ = first % width;
  width_ = width;
  rows_ = (first_ + count + width - 1) / width;
  last_end_ = first_ + count - (rows_ - 1) * width;
  assert(static_cast<size_t>(rows_) <= progress_.size());
  for (int row = 0; row < rows_; ++row) {
    progress_[row].finished.store(first_of(row), std::memory_order_relaxed);
    progress_[row].awaited.store(kNobody, std::memory_order_relaxed);
  }
}

void Wavefront::run_rows(SharedThreadPool* pool, int participants, RowFunction function, void* context) {
  function_ = function;
  context_ = context;
  next_row_ = 0;
  next_participant_ = 0;
  const int helpers = pool ? std::min(participants, rows_) - 1 : 0;
  const auto help = [](void* argument) {
    auto* wavefront = static_cast<Wavefront*>(argument);
    wavefront->participate();
    wavefront->helper_ended_.release();
    return 0;
  };
  for (int i = 0; i < helpers; ++i) pool->Submit({help, this});
  participate();
  // Every row has been claimed. Helpers that no worker has taken yet have nothing left to do.
  for (int i = helpers > 0 ? pool->Withdraw(this) : 0; i < helpers; ++i) helper_ended_.wait();
}

void Wavefront::participate() {
  const int participant = next_participant_++;
  for (int row = next_row_++; row < rows_; row = next_row_++) {
    function_(context_, Row{row, first_of(row), end_of(row), participant});
    publish(row, end_of(row));
  }
}

void Wavefront::sleep_until(int row, int needed) {
  Progress& above = progress_[row];
  // To sleep and be woken takes both threads longer than most waits, and all rows below wait with them. But
  // where other work holds the processors a wait outlasts any patience.
  constexpr int kLongSpin = 2000, kShortSpin = 200;  // some tens of microseconds, and a few
  constexpr std::chrono::microseconds kCrowdedWait{500};
  for (int i = crowded_.load(std::memory_order_relaxed) ? kShortSpin : kLongSpin; i > 0; --i) {
    _mm_pause();
    if (above.finished.load(std::memory_order_acquire) >= needed) return;
  }
  const auto start = std::chrono::steady_clock::now();
  while (true) {
    above.awaited.store(needed);
    if (above.finished.load() >= needed) break;
    // Also returns after a late wake-up that was meant for an earlier column: look again.
    above.awaited.wait(needed);
  }
  crowded_.store(std::chrono::steady_clock::now() - start > kCrowdedWait, std::memory_order_relaxed);
}

void Wavefront::wake(Progress& progress) {
  progress.awaited.store(kNobody);
  progress.awaited.notify_one();
}

}  // namespace h264
