// The second pass: the planned scale, corrected by what was spent and by what the buffer will hold.
#include <algorithm>
#include <cmath>

#include "ratecontrol/abr_rc.h"
#include "ratecontrol/scale.h"

namespace h264 {

double ABR_RC::TwoPassScale() {
  const PlannedPicture& p = plan_->entries[plan_index_];
  const int t = record_.type;
  const double rate = std::max(1.0, double(hrd_.GetAverageBitRate()));
  const double balance = hrd_.IsEnabled() ? std::min(double(hrd_.GetCpbSize()), 1.5 * rate) : 3 * rate;

  // At a constant bit rate what went into filler is gone: there the buffer's level tells.
  const double deviation =
      hrd_.IsEnabled() && hrd_.IsCbr() ? p.level_before - hrd_.GetFullness() : spent_bits_ - p.bits_before;
  double gain = 10;
  if (t == kPictureI && deviation > 0) {
    // A key picture pays only its share: the pictures up to the next one pay the rest.
    size_t following = 0;
    while (following < 299 && plan_index_ + following + 1 < plan_->entries.size() &&
           plan_->entries[plan_index_ + following + 1].record.type != kPictureI)
      ++following;
    gain = 10 / (following / 25.0 + 1);
  }
  const double full = hrd_.IsEnabled() ? hrd_.GetFullnessRatio() : 0.5;
  const double least = full < 0.1 ? 1.0 : full < 0.3 ? 1 - full : 0.3;
  const double most = full < 0.1 ? 3.0 : 3 - full;
  double scale = p.scale * std::clamp(gain * deviation / balance + 1, least, most);

  if (t >= kPictureB) {
    const double grain = std::clamp(record_.b_weight / 100.0, 0.0, 1.0);
    scale = std::max(scale, last_scale_[kPictureP] * (grain + (1 - grain) * kTypeFactor[t] / kPFactor));
  } else {
    scale *= PlanCorrection(scale / p.scale);
  }
  const double bits = p.BitsAt(scale);
  return hrd_.AdjustTargetBits(scale, bits, t, pass_, record_.number - last_i_number_, false);
}

// Runs the buffer through the next planned pictures, this one with its scale times `factor`. Above 1: by how
// much they have to shrink so that it doesn't run dry; below 1: by how much they may grow before it runs
// over.
double ABR_RC::PlanCorrection(double factor) const {
  if (!hrd_.IsEnabled()) return 1;
  const auto& entries = plan_->entries;
  const double size = double(hrd_.GetCpbSize());
  const double seconds = 1.5 * std::max(1.0, size / hrd_.GetBitRate());
  const size_t window = static_cast<size_t>(seconds * hrd_.GetTickRate());
  const size_t end = std::min(entries.size(), plan_index_ + std::max<size_t>(window, 1));
  HRD_State state = hrd_;
  RcPictureRecord record = record_;
  double planned = 0;
  for (size_t i = plan_index_; i < end; ++i) {
    const PlannedPicture& p = entries[i];
    const double bits = i == plan_index_ ? p.BitsAt(p.scale * factor) : p.bits;
    const size_t left = entries.size() - i;
    const i64 margin = left <= 100 ? hrd_.GetTargetFullness() / static_cast<i64>(left) : 0;
    planned += bits;
    state.UpdateAfterPicture(static_cast<i64>(std::ceil(bits)), margin, record);
    if (state.GetUnderflowBits() > 0)
      return 1 + std::min(1.1 * state.GetUnderflowBits() / std::max(planned, 1.0), 1.0);
    const double excess = state.GetFullness() - 0.95 * size;
    if (hrd_.IsCbr() && excess > 0) return 1 / (1 + std::min(excess / std::max(planned, 1.0), 1.0));
    if (i + 1 < end) {
      // The next record's own times: they start anew with each group.
      record = entries[i + 1].record;
    }
  }
  return 1;
}

}  // namespace h264
