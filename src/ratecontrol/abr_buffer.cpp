// What the buffer will look like: copies of its model run through pictures that aren't coded yet.
#include <algorithm>
#include <cmath>

#include "ratecontrol/abr_rc.h"
#include "ratecontrol/scale.h"

namespace h264 {
namespace {

constexpr int kMostSteps = 500;

struct Upcoming {
  int type;
  i32 complexity;
  i32 duration;
};

enum class Wish { None, Raise, Lower };

}  // namespace

// Codes the frames that look-ahead knows with one scale, on paper, and corrects the scale until they fit.
double ABR_RC::CheckLookahead(const EncFrameContext& c, double scale) const {
  if (!settings().VBVPreview || !hrd_.IsEnabled() || average_count_[kPictureP] < sample_window_[kPictureP])
    return scale;
  const double p_bits = average_bits_per_scale_[kPictureP];
  const double i_bits = average_bits_per_scale_[kPictureI];
  const double bits_per_scale[2] = {i_bits > 0 ? i_bits : p_bits * kTypeFactor[0] / kPFactor, p_bits};
  const int count = 1 + static_cast<int>(c.lookahead.size());
  if (p_bits <= 0 || count < 2) return scale;
  const auto upcoming = [&](int i) {
    if (i == 0) return Upcoming{record_.type, complexity_, record_.duration};
    const LookaheadEntry& e = c.lookahead[i - 1];
    return Upcoming{e.type, e.complexity, e.duration};
  };

  const bool intra = record_.type == kPictureI;
  const bool next_changes =
      ahead_.anchor_kind == static_cast<i32>(FrameKind::Flash) || ahead_.anchor_intra > 0.3;
  const bool may_raise_vbr = !intra || (next_changes && ahead_.anchor_static < 0.4);
  const bool may_lower_vbr =
      intra && (ahead_.anchor_static > 0.4 ||
                (ahead_.anchor_intra < 0.2 && ahead_.anchor_kind != static_cast<i32>(FrameKind::Flash)));
  const double capacity = double(hrd_.GetCpbSize()) / hrd_.GetBitRate();  // seconds
  const double delay_now = hrd_.GetRemovalTime() - hrd_.GetInitialArrivalTime();

  // What the pictures up to i make of the buffer.
  const auto judge = [&](const HRD_State& state, int i, bool near_start, double seconds) {
    if (cbr_) {
      if (state.GetFullness() < 0 && !intra) return Wish::Raise;
      return state.GetFullness() > 0.9 * state.GetCpbSize() ? Wish::Lower : Wish::None;
    }
    const double delay = state.GetRemovalTime() - state.GetInitialArrivalTime();
    const double drift = 0.3 * (i + 1) * seconds;
    const double least = near_start ? 0 : std::min(0.1 * capacity, delay_now + drift);
    if (may_raise_vbr && delay < least) return Wish::Raise;
    const bool early = i < std::min(count / 2, gop_length_);
    return may_lower_vbr && early && delay > std::max(0.9 * capacity, delay_now - drift) ? Wish::Lower
                                                                                         : Wish::None;
  };

  Wish direction = Wish::None;  // the first correction decides
  for (int step = 0; step < kMostSteps; ++step) {
    HRD_State state = hrd_;
    RcPictureRecord record = record_;
    double mean = 0;
    int mean_count = 0;
    Wish wish = Wish::None;
    int at = 0;
    for (; at < count; ++at) {
      const Upcoming u = upcoming(at);
      if (u.complexity <= 0) break;
      const double weight = kTypeFactor[u.type] / kPFactor;
      double bits;
      if (u.type < kPictureB) {
        mean = (mean_count * mean + u.complexity) / (mean_count + 1);
        mean_count = std::min(mean_count + 1, 4);
        bits = u.complexity * bits_per_scale[u.type] / std::max(0.01, weight * scale);
      } else {
        const double ratio = mean > 0 ? std::clamp(u.complexity / mean, weight, 1.5 * weight) : weight;
        bits = u.complexity * p_bits / std::max(0.01, ratio * scale);
      }
      if (u.type == kPictureI) record.flags |= kPicGopStart;
      state.UpdateAfterPicture(static_cast<i64>(std::min(0.9 * bits, 1e15)), 0, record);

      const bool near_start = record.gop_time <= 4 * u.duration;
      if (record.flags & kPicGopStart) {
        record.flags &= ~kPicGopStart;
        record.gop_time = 0;
        record.next_gop_time = u.duration;
      }
      record.gop_time += u.duration;
      record.next_gop_time += u.duration;
      wish = judge(state, at, near_start, u.duration / hrd_.GetTickRate());
      if (wish != Wish::None && (direction == Wish::None || wish == direction)) break;
      wish = Wish::None;
    }
    if (wish == Wish::None) break;
    direction = wish;
    const double nearness = double(count - at) / count;
    scale = wish == Wish::Raise ? scale * (1 + 0.01 * nearness) : scale / (1 + 0.0005 * nearness);
  }
  return scale;
}

// At the largest QP nothing but skipped pictures can save the buffer.
void ABR_RC::CheckUnderflowAtMaxQp(double scale) {
  const int t = record_.type;
  if (t >= kPictureB) {
    underflow_ = emergency_at_max_;
    return;
  }
  const EncSettings& s = settings();
  const double limited = std::clamp(scale, min_scale_[t], max_scale_[t]);
  if (static_cast<int>(scale_to_qp(limited) + 0.5) < s.QuantMax) return;
  emergency_at_max_ = false;

  const double arriving = hrd_.GetBitRate() * record_.duration / hrd_.GetTickRate();  // in a picture's time
  const double divisor = std::max(0.01, scale);
  double level = hrd_.GetFullness() - complexity_ * average_bits_per_scale_[t] / divisor +
                 arriving * ahead_.b_count - ahead_.b_bits / divisor;
  if (level > 0) {
    const int next = ahead_.anchor_type;
    const double next_scale = std::max(0.01, std::clamp(scale, min_scale_[next], max_scale_[next]));
    level += arriving - ahead_.anchor_complexity * average_bits_per_scale_[kPictureP] * kPFactor /
                            kTypeFactor[next] / next_scale;
  }
  if (level >= 0) return;
  emergency_at_max_ = true;
  underflow_ = ahead_.isolated;
}

bool ABR_RC::PredictsUnderflow(double scale) const {
  const double limited = std::clamp(scale, 0.0, 59.0);
  if (limited < 49) return false;
  const double bits = complexity_ * bits_per_scale_[kPictureP] / limited;
  const double level = hrd_.GetFullness() - bits;
  return level < 0 || level + 1.2 * bits / hrd_.GetTickRate() - 1.2 * bits < 0;
}

}  // namespace h264
