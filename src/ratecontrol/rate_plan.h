// The second pass's plan: a scale for every picture, from what the first pass made of it.
#pragma once

#include <memory>

#include "ratecontrol/hrd_state.h"
#include "records/rate.h"
#include "runtime/host.h"

namespace h264 {

// Scales are in P units.
struct PlannedPicture {
  RcPictureRecord record;
  double first_scale = 1;  // of the first pass
  double scale = 1;
  double bits = 0;         // expected at `scale`
  double bits_before = 0;  // sum over the pictures before, with their filler
  double coming_bits = 0;  // at scale 1: mean of the pictures that build on this one
  double importance = 1;

  double BitsAt(double at_scale) const;
};

struct RatePlan {
  explicit RatePlan(CExtAllacator allocator) : entries(allocator), by_number(allocator) {}

  // By display order, counted from the first record in use; null when there is none.
  const RcPictureRecord* FindRecord(i32 number) const;

  // Runs a copy of the buffer through the next planned pictures, the first one with `bits`. Above 1: by how
  // much it shall shrink so that none comes too late; below 1: by how much it may grow before filler is
  // needed.
  double BufferPressure(size_t index, double bits, const RcPictureRecord& record, const HRD_State& hrd) const;

  // Bits that shall stay in the buffer behind a picture.
  i64 BitsToKeep(size_t index, const HRD_State& hrd) const;

  HostVector<PlannedPicture> entries;  // in coding order
  HostVector<i32> by_number;           // index of the entry with that picture number, or -1
};

// Reads the statistics and plans. Null, with the reason, when they can't be used.
std::shared_ptr<const RatePlan> make_rate_plan(const CodingContext& coding, const HRD_State& hrd,
                                               const char*& reason);

}  // namespace h264
