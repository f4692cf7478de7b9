// Waiting for a moment without going to sleep: to wake a thread costs both sides tens of microseconds.
#pragma once

#include <chrono>
#include <thread>

namespace h264 {

// False when the time is over first. Whoever else wants the processor meanwhile gets it.
template <class Condition>
bool linger_until(std::chrono::microseconds longest, const Condition& condition) {
  const auto end = std::chrono::steady_clock::now() + longest;
  // The clock may stand still, as under faketime. So looks are counted too: 100 take longer than a
  // microsecond.
  for (auto looks = 100 * longest.count(); !condition(); --looks) {
    if (looks <= 0 || std::chrono::steady_clock::now() >= end) return false;
    std::this_thread::yield();
  }
  return true;
}

}  // namespace h264
