// Counting semaphore and events. Time-outs are milliseconds; a negative one waits without limit.
#pragma once

#include <condition_variable>
#include <mutex>

#include "runtime/types.h"

namespace h264 {

// Releasing a full semaphore is allowed and changes nothing: several jobs may wake one sleeper.
class Semaphore {
 public:
  Semaphore(int initial, int maximum) : count_(initial), maximum_(maximum) {}

  bool wait(int timeout_ms = -1);  // false: timed out
  bool release();                  // false: the semaphore was at its maximum

 private:
  std::mutex mutex_;
  std::condition_variable ready_;
  int count_;
  const int maximum_;
};

// A waiter may destroy the event as soon as its wait has returned.
class Event {
 public:
  enum Kind : u8 { AutoReset, ManualReset };  // AutoReset: one set() lets one waiter through
  explicit Event(Kind kind, bool set = false) : kind_(kind), set_(set) {}

  void set();
  void reset();
  bool wait(int timeout_ms = -1);  // false: timed out

 private:
  std::mutex mutex_;
  std::condition_variable ready_;
  const Kind kind_;
  bool set_;
};

}  // namespace h264
