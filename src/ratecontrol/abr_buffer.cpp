// What the buffer will look like: copies of its model run through pictures that aren't coded yet.
#include <algorithm>
#include <cmath>

#include "ratecontrol/abr_rc.h"

namespace h264 {
namespace {

constexpr int kMostSteps = 500;

enum class Wish { None, Raise, Lower };

// The picture and the frames that look-ahead knows, coded with one scale on paper.
struct Preview {
  struct Picture {
    int type;
    i32 complexity;
    i32 duration;
  };

  const HRD_State& hrd;
  const RcPictureRecord& record;
  Picture first;
  const std::vector<LookaheadEntry>& following;
  double bits_per_scale[2];  // of I and P pictures; B pictures are reckoned from the latter
  i32 gop_length;
  bool may_raise, may_lower;

  int Count() const { return 1 + static_cast<int>(following.size()); }
  Picture At(int i) const {
    return i == 0 ? first
                  : Picture{following[i - 1].type, following[i - 1].complexity, following[i - 1].duration};
  }
  Wish Judge(const HRD_State& state, int i, bool near_start, double seconds) const;
  Wish Run(double scale, Wish direction, int& at) const;
};

// What the buffer asks for once the pictures up to i are out.
Wish Preview::Judge(const HRD_State& state, int i, bool near_start, double seconds) const {
  if (hrd.IsCbr()) {
    if (state.GetFullness() < 0 && first.type != kPictureI) return Wish::Raise;
    return state.GetFullness() > 0.9 * state.GetCpbSize() ? Wish::Lower : Wish::None;
  }
  const double capacity = double(hrd.GetCpbSize()) / hrd.GetBitRate();  // seconds
  const double delay = state.GetRemovalTime() - state.GetInitialArrivalTime();
  const double delay_now = hrd.GetRemovalTime() - hrd.GetInitialArrivalTime(),
               drift = 0.3 * (i + 1) * seconds;
  if (may_raise && delay < (near_start ? 0 : std::min(0.1 * capacity, delay_now + drift))) return Wish::Raise;
  const bool early = i < std::min(Count() / 2, gop_length);
  return may_lower && early && delay > std::max(0.9 * capacity, delay_now - drift) ? Wish::Lower : Wish::None;
}

// Stops where the buffer asks for a change in `direction`, the only one allowed unless it is None.
Wish Preview::Run(double scale, Wish direction, int& at) const {
  HRD_State state = hrd;
  RcPictureRecord r = record;
  double mean = 0;  // complexity of the I and P pictures before
  int mean_count = 0;
  for (at = 0; at < Count(); ++at) {
    const Picture p = At(at);
    if (p.complexity <= 0) break;
    const double weight = p_units(p.type);
    double bits = p.complexity;
    if (p.type < kPictureB) {
      mean = (mean_count * mean + p.complexity) / (mean_count + 1);
      mean_count = std::min(mean_count + 1, 4);
      bits *= bits_per_scale[p.type] / std::max(kLeastScale, weight * scale);
    } else {
      const double ratio = mean > 0 ? std::clamp(p.complexity / mean, weight, 1.5 * weight) : weight;
      bits *= bits_per_scale[kPictureP] / std::max(kLeastScale, ratio * scale);
    }
    if (p.type == kPictureI) r.flags |= kPicGopStart;
    state.UpdateAfterPicture(static_cast<i64>(std::min(0.9 * bits, 1e15)), 0, r);

    const bool near_start = r.gop_time <= 4 * p.duration;
    if (r.flags & kPicGopStart) r.gop_time = 0;
    r.flags &= ~kPicGopStart;
    r.gop_time += p.duration;
    r.next_gop_time = r.gop_time + p.duration;
    const Wish wish = Judge(state, at, near_start, p.duration / hrd.GetTickRate());
    if (wish != Wish::None && (direction == Wish::None || wish == direction)) return wish;
  }
  return Wish::None;
}

}  // namespace

// Corrects the scale until the coming pictures fit into the buffer. The first correction decides the
// direction.
double ABR_RC::CheckLookahead(const EncFrameContext& c, double scale) const {
  const double p_bits = average_bits_per_scale_[kPictureP], i_bits = average_bits_per_scale_[kPictureI];
  if (!settings().VBVPreview || !hrd_.IsEnabled() || average_count_[kPictureP] < sample_window_[kPictureP] ||
      p_bits <= 0 || c.lookahead.empty())
    return scale;
  const bool intra = record_.type == kPictureI,
             flash = ahead_.anchor_kind == static_cast<i32>(FrameKind::Flash);
  const bool changes = flash || ahead_.anchor_intra > 0.3;
  const Preview preview{hrd_,
                        record_,
                        {record_.type, complexity_, record_.duration},
                        c.lookahead,
                        {i_bits > 0 ? i_bits : p_bits * p_units(kPictureI), p_bits},
                        gop_length_,
                        !intra || (changes && ahead_.anchor_static < 0.4),
                        intra && (ahead_.anchor_static > 0.4 || (ahead_.anchor_intra < 0.2 && !flash))};

  Wish direction = Wish::None;
  for (int step = 0; step < kMostSteps; ++step) {
    int at = 0;
    const Wish wish = preview.Run(scale, direction, at);
    if (wish == Wish::None) break;
    direction = wish;
    const double nearness = double(preview.Count() - at) / preview.Count();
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
  if (static_cast<int>(scale_to_qp(limits_.limit(t, scale)) + 0.5) < settings().QuantMax) return;
  emergency_at_max_ = false;

  const double arriving = hrd_.GetBitRate() * record_.duration / hrd_.GetTickRate();  // in a picture's time
  const double divisor = std::max(kLeastScale, scale);
  double level = hrd_.GetFullness() - complexity_ * average_bits_per_scale_[t] / divisor +
                 arriving * ahead_.b_count - ahead_.b_bits / divisor;
  if (level > 0) {
    const int next = ahead_.anchor_type;
    const double next_scale = std::max(kLeastScale, limits_.limit(next, scale));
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
