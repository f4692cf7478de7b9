// What a finished stream says of its own schedule, for the checker of annex C.
#pragma once

#include "ratecontrol/annex_c_checker.h"
#include "referee/stream_reader.h"

namespace annex_c {

// The stream needs NAL HRD parameters, buffering periods and picture timing.
inline std::vector<AccessUnit> read_schedule(const referee::Bytes& stream) {
  std::vector<AccessUnit> units;
  for (const referee::AccessUnit& au : referee::read_stream(stream)) {
    const referee::Sps& sps = au.sps();
    const referee::Hrd& hrd = sps.vui.nal_hrd;
    AccessUnit u;
    u.bits = 8.0 * static_cast<double>(au.size);
    u.schedule = {double(hrd.bit_rate()), double(hrd.cpb_size()), hrd.schedules.at(0).cbr_flag != 0,
                  double(sps.vui.num_units_in_tick) / sps.vui.time_scale};
    if (const referee::SeiMessage* m = au.find_sei(0)) {
      const referee::BufferingPeriod::Delay delay = referee::read_buffering_period(m->payload, sps).nal.at(0);
      u.buffering_period = true;
      u.initial_cpb_removal_delay = delay.initial_cpb_removal_delay;
      u.initial_cpb_removal_delay_offset = delay.initial_cpb_removal_delay_offset;
    }
    u.cpb_removal_delay = referee::read_pic_timing(au.find_sei(1)->payload, sps).cpb_removal_delay;
    units.push_back(u);
  }
  return units;
}

}  // namespace annex_c
