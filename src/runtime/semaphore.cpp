/*
 * Builds a counting semaphore and an event from a mutex and a condition variable. State changes
 * only under the mutex, and a waiter tests and consumes it in the same locked stretch, so no two
 * waiters take the same count or automatic signal.
 */
#include "runtime/semaphore.h"

#include <chrono>

namespace h264 {

namespace {

// Returns with the lock held, and true only if the condition holds. A time-out of 0 merely polls,
// as ForkJoin::Join does.
template <class Condition>
bool wait_until(std::condition_variable& ready, std::unique_lock<std::mutex>& lock, int timeout_ms,
                Condition condition) {
  if (timeout_ms >= 0) return ready.wait_for(lock, std::chrono::milliseconds(timeout_ms), condition);
  ready.wait(lock, condition);
  return true;
}

}  // namespace

// Both classes notify under the lock: a woken waiter that destroys the object must not overtake the call.

bool Semaphore::wait(int timeout_ms) {
  std::unique_lock lock(mutex_);
  if (!wait_until(ready_, lock, timeout_ms, [this] { return count_ > 0; })) return false;
  --count_;
  return true;
}

bool Semaphore::release() {
  std::lock_guard lock(mutex_);
  if (count_ >= maximum_) return false;
  ++count_;
  ready_.notify_one();
  return true;
}

void Event::set() {
  std::lock_guard lock(mutex_);
  set_ = true;
  // One waiter is enough here, as it clears the flag again.
  if (kind_ == AutoReset) {
    ready_.notify_one();
  } else {
    ready_.notify_all();
  }
}

void Event::reset() {
  std::lock_guard lock(mutex_);
  set_ = false;
}

bool Event::wait(int timeout_ms) {
  std::unique_lock lock(mutex_);
  if (!wait_until(ready_, lock, timeout_ms, [this] { return set_; })) return false;
  if (kind_ == AutoReset) set_ = false;
  return true;
}

}  // namespace h264
