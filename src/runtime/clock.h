// The clock that times are measured with, in microseconds from an arbitrary start.
#pragma once

#include "runtime/types.h"

namespace h264 {

// Without `precise`, the system's cheap clock, which moves on every few milliseconds.
i64 read_time_counter(bool precise);

// A difference of two readings in whole milliseconds.
constexpr i64 counter_to_ms(i64 difference) { return difference * 1000 / 1'000'000; }

}  // namespace h264
