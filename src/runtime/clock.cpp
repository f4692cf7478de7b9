/*
 * Reads the system's monotonic clock and turns seconds and nanoseconds into whole microseconds.
 */
#include "runtime/clock.h"

#include <time.h>

namespace h264 {

i64 read_time_counter(bool precise) {
  timespec now;
  clock_gettime(precise ? CLOCK_MONOTONIC : CLOCK_MONOTONIC_COARSE, &now);
  return i64{now.tv_sec} * 1'000'000 + now.tv_nsec / 1000;
}

}  // namespace h264
