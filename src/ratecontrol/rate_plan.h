// The second pass's plan: a scale for every picture, from what the first pass made of it.
#pragma once

#include <memory>

#include "ratecontrol/hrd_state.h"
#include "records/rate.h"
#include "runtime/host.h"

namespace h264 {

struct PlannedPicture {
  RcPictureRecord record;
  double first_scale = 1;  // of the first pass, with the factor of the picture's type
  double scale = 1;
  double bits = 0;         // expected at `scale`
  double bits_before = 0;  // sum over the pictures before, with their filler
  double coming_bits = 0;  // at scale 1: mean of the pictures that build on this one
  double importance = 1;

  double BitsAt(double at_scale) const;
  // Coded elsewhere: no part of the rate is for it. Whatever was coded here has counted macroblocks, and a
  // picture that only repeats another one has kBeyondMaxQp.
  bool IsForeign() const {
    return record.qp <= kMaxQp && (record.intra_mbs | record.coded_mbs | record.uncoded_mbs) == 0;
  }
};

struct RatePlan {
  explicit RatePlan(CExtAllacator allocator) : entries(allocator), by_number(allocator) {}

  // By display order, counted from the first record in use; null when there is none.
  const RcPictureRecord* FindRecord(i32 number) const;

  // How many entries follow one before the next I picture, as far as its quality reaches.
  size_t PicturesToNextKey(size_t index) const;

  // What the pictures before an entry have left, on paper or in the stream.
  struct Past {
    const HRD_State& hrd;
    double p_scale;  // of the last P picture
    i32 last_i_number;
  };
  // The scale that the buffer allows an entry in place of `scale`, when it is coded as `record` says.
  double FitToBuffer(size_t index, double scale, const RcPictureRecord& record, const Past& past) const;

  HostVector<PlannedPicture> entries;  // in coding order
  HostVector<i32> by_number;           // index of the entry with that picture number, or -1

 private:
  // Runs a copy of the buffer through the next planned pictures, the first one with `bits`. Above 1: by how
  // much it shall shrink so that none comes too late; below 1: by how much it may grow before filler is
  // needed.
  double BufferPressure(size_t index, double bits, const RcPictureRecord& record, const HRD_State& hrd) const;
};

// Reads the statistics and plans. Null, with the reason, when they can't be used.
std::shared_ptr<const RatePlan> make_rate_plan(const CodingContext& coding, const HRD_State& hrd,
                                               const char*& reason);

}  // namespace h264
