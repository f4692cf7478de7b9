// The coded picture buffer of annex C of ITU-T H.264 (clauses C.1.1, C.1.2 and C.3), as a decoder's maker
// reads it: from what the stream says of its own schedule, and the sizes of its access units.
#pragma once

#include <algorithm>
#include <cmath>
#include <sstream>
#include <string>
#include <vector>

namespace annex_c {

// The HRD parameters of a sequence parameter set.
struct Schedule {
  double bit_rate = 0, cpb_size = 0;  // BitRate[SchedSelIdx], CpbSize[SchedSelIdx]
  bool cbr_flag = false;
  double clock_tick = 0;  // num_units_in_tick / time_scale
};

struct AccessUnit {
  double bits = 0;                // all NAL units, filler included; start codes too for the NAL HRD
  bool buffering_period = false;  // has a buffering period SEI message, with the next two values
  double initial_cpb_removal_delay = 0, initial_cpb_removal_delay_offset = 0;
  double cpb_removal_delay = 0;  // of the picture timing SEI message
  Schedule schedule;             // of the active parameter set
};

struct Timing {
  double initial_arrival = 0, final_arrival = 0, removal = 0;
};

// The arrival and removal times of all access units; low_delay_hrd_flag is 0.
inline std::vector<Timing> times(const std::vector<AccessUnit>& units) {
  std::vector<Timing> t(units.size());
  double base = 0, delay = 0, offset = 0;  // removal time of the first unit of the buffering period
  for (size_t n = 0; n < units.size(); ++n) {
    const AccessUnit& u = units[n];
    const Schedule& s = u.schedule;
    if (u.buffering_period) {
      delay = u.initial_cpb_removal_delay / 90000;
      offset = u.initial_cpb_removal_delay_offset / 90000;
    }
    t[n].removal = n == 0 ? delay : base + s.clock_tick * u.cpb_removal_delay;
    if (u.buffering_period) base = t[n].removal;
    const double earliest = t[n].removal - delay - (u.buffering_period ? 0 : offset);
    const double previous = n ? t[n - 1].final_arrival : 0;
    t[n].initial_arrival = n == 0 || s.cbr_flag ? previous : std::max(previous, earliest);
    t[n].final_arrival = t[n].initial_arrival + u.bits / s.bit_rate;
  }
  return t;
}

// Every fault of the stream, one a line; empty when it conforms.
inline std::string faults(const std::vector<AccessUnit>& units) {
  constexpr double kRounding = 1e-7;  // seconds
  std::ostringstream out;
  if (!units.empty() && !units[0].buffering_period)
    out << "the first access unit begins no buffering period\n";
  const std::vector<Timing> t = times(units);
  for (size_t n = 0; n < units.size(); ++n) {
    const Schedule& s = units[n].schedule;
    if (t[n].final_arrival > t[n].removal + kRounding)
      out << "underflow at " << n << ": arrives " << t[n].final_arrival - t[n].removal << " s late\n";

    // The buffer is fullest just before a removal: this unit and all that has come of those behind it. Where
    // two sequences share it, the standard leaves open whose size holds: the larger one here.
    double level = 0, size = s.cpb_size;
    for (size_t m = n; m < units.size() && t[m].initial_arrival < t[n].removal; ++m) {
      size = std::max(size, units[m].schedule.cpb_size);
      level += std::min(units[m].bits, (t[n].removal - t[m].initial_arrival) * units[m].schedule.bit_rate);
    }
    if (level > size + kRounding * s.bit_rate)
      out << "overflow at " << n << ": " << level - size << " bits too many\n";

    if (n == 0 || !units[n].buffering_period) continue;
    const double room = 90000 * (t[n].removal - t[n - 1].final_arrival),
                 delay = units[n].initial_cpb_removal_delay;
    if (delay > std::ceil(room + 0.001) || (s.cbr_flag && delay < std::floor(room - 0.001)))
      out << "initial_cpb_removal_delay at " << n << " is " << delay << ", and " << room << " remain\n";
  }
  return out.str();
}

}  // namespace annex_c
