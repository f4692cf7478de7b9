// The second pass: the planned scale, corrected by what was spent and by what the buffer will hold.
#include <algorithm>

#include "ratecontrol/abr_rc.h"

namespace h264 {

double ABR_RC::TwoPassScale() const {
  const PlannedPicture& p = plan_->entries[plan_index_];
  const int t = record_.type;
  const double rate = std::max(1.0, double(hrd_.GetAverageBitRate()));
  const double balance = hrd_.IsEnabled() ? std::min(double(hrd_.GetCpbSize()), 1.5 * rate) : 3 * rate;

  const bool last = plan_index_ + 1 == plan_->entries.size();
  const double deviation =
      spent_bits_ - (last ? p.bits_before : plan_->entries[plan_index_ + 1].bits_before - p.bits);
  constexpr double kGain = 10;
  double gain = kGain;
  // A key picture pays only its share: the pictures up to the next one pay the rest.
  if (t == kPictureI && deviation > 0) gain /= plan_->PicturesToNextKey(plan_index_) / 25.0 + 1;

  const double full = hrd_.IsEnabled() ? hrd_.GetFullnessRatio() : 0.5;
  const double least = full < 0.1 ? 1.0 : full < 0.3 ? 1 - full : 0.3;
  const double most = full < 0.1 ? 3.0 : 3 - full;
  const double scale = limits_.limit(t, p.scale * std::clamp(gain * deviation / balance + 1, least, most));
  return plan_->FitToBuffer(plan_index_, scale, record_, {hrd_, last_scale_[kPictureP], last_i_number_});
}

}  // namespace h264
