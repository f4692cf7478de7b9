// What a finished stream says of its own schedule, for the checker of annex C.
#pragma once

#include "ratecontrol/annex_c_checker.h"
#include "referee/stream_reader.h"

namespace annex_c {

// The bits that the VCL HRD counts: slices and filler.
inline double vcl_bits(const referee::AccessUnit& unit) {
  constexpr int kIdrSlice = 5, kFiller = 12;
  double bits = 0;
  for (const referee::NalUnit& nal : unit.units)
    if (nal.type <= kIdrSlice || nal.type == kFiller) bits += 8.0 * static_cast<double>(nal.size);
  return bits;
}

// The stream needs HRD parameters of this kind, buffering periods and picture timing.
inline std::vector<AccessUnit> read_schedule(const referee::Bytes& stream, bool vcl = false) {
  std::vector<AccessUnit> units;
  for (const referee::AccessUnit& au : referee::read_stream(stream)) {
    const referee::Sps& sps = au.sps();
    const referee::Hrd& hrd = vcl ? sps.vui.vcl_hrd : sps.vui.nal_hrd;
    AccessUnit u;
    u.bits = vcl ? vcl_bits(au) : 8.0 * static_cast<double>(au.size);
    u.schedule = {double(hrd.bit_rate()), double(hrd.cpb_size()), hrd.schedules.at(0).cbr_flag != 0,
                  double(sps.vui.num_units_in_tick) / sps.vui.time_scale};
    if (const referee::SeiMessage* m = au.find_sei(0)) {
      const referee::BufferingPeriod period = referee::read_buffering_period(m->payload, sps);
      const referee::BufferingPeriod::Delay delay = (vcl ? period.vcl : period.nal).at(0);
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
