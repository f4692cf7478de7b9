// The second pass: the planned scale, corrected by what was spent and by what the buffer will hold.
#include <algorithm>
#include <cmath>

#include "ratecontrol/abr_rc.h"
#include "ratecontrol/scale.h"

namespace h264 {

double ABR_RC::TwoPassScale() {
  const PlannedPicture& p = plan_->entries[plan_index_];
  const int t = record_.type;
  const double misjudged = PlanError();
  const double rate = std::max(1.0, double(hrd_.GetAverageBitRate()));
  const double balance = hrd_.IsEnabled() ? std::min(double(hrd_.GetCpbSize()), 1.5 * rate) : 3 * rate;

  const double deviation = spent_bits_ - p.bits_before;
  // The pictures of half a second pay for a deviation: faster, and each model error shows as pulsing.
  constexpr double kGain = 3;
  double gain = kGain;
  if (t == kPictureI && deviation > 0) {
    // A key picture pays only its share: the pictures up to the next one pay the rest.
    size_t following = 0;
    while (following < 299 && plan_index_ + following + 1 < plan_->entries.size() &&
           plan_->entries[plan_index_ + following + 1].record.type != kPictureI)
      ++following;
    gain = kGain / (following / 25.0 + 1);
  }
  const double full = hrd_.IsEnabled() ? hrd_.GetFullnessRatio() : 0.5;
  const double least = full < 0.1 ? 1.0 : full < 0.3 ? 1 - full : 0.3;
  const double most = full < 0.1 ? 3.0 : 3 - full;
  double scale = p.scale * std::clamp(gain * deviation / balance + 1, least, most);

  if (t < kPictureB && p.record.type >= kPictureB)  // the first pass had other groups
    scale /= b_scale_ratio(p.record.type, p.record.b_weight);

  if (t >= kPictureB) {
    scale = std::max(scale, last_scale_[kPictureP] / misjudged * b_scale_ratio(t, record_.b_weight));
  } else {
    scale *= plan_->BufferPressure(plan_index_, p.BitsAt(scale), record_, hrd_);
  }
  scale = hrd_.AdjustTargetBits(scale, p.BitsAt(scale), t, pass_, record_.number - last_i_number_, false);
  return scale * misjudged;
}

void ABR_RC::CompareWithPlan(double bits) {
  constexpr double kSeconds = 2;
  const double planned = std::max(plan_->entries[plan_index_].BitsAt(scale_), 1.0);
  against_plan_.Add(bits, 1, planned, std::exp(-record_.duration / (kSeconds * hrd_.GetTickRate())));
}

// By how much the statistics are wrong beyond all errors of the model: they are of another clip, or the
// settings have changed since.
double ABR_RC::PlanError() const {
  constexpr double kUsual = 1.5;
  const double cost = against_plan_.target > 0 ? against_plan_.Factor() : 1;
  return cost / std::clamp(cost, 1 / kUsual, kUsual);
}

}  // namespace h264
