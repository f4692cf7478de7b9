#include "ratecontrol/rate_plan.h"

#include <algorithm>
#include <cmath>

#include "ratecontrol/scale.h"
#include "ratecontrol/stats_file.h"

namespace h264 {
namespace {

constexpr size_t kHorizon = 299;  // pictures that a picture's quality still reaches

double scale_of(int qp) { return kPFactor * std::exp2((qp - 12) / 6.0); }

// How the two allocations differ: in what decides the I pictures' scales, and in how far P pictures may
// stray.
struct Allocation {
  bool own_intra_scale;  // else from the P pictures behind them
  double least_importance, most_importance;
};
constexpr Allocation kSteady{false, 0.9, 1.1}, kFree{true, 0.6, 1.75};

class Planner {
 public:
  Planner(RatePlan& plan, const CodingContext& coding, const HRD_State& hrd)
      : plan_(plan), pictures_(plan.entries), relative_(plan.entries.get_allocator().pair), hrd_(hrd) {
    frame_mbs_ = std::max(coding.mb_width() * coding.mb_height(), 1);
    min_scale_ = scale_of(coding.settings->QuantMin);
    max_scale_ = scale_of(coding.settings->QuantMax);
    steady_rate_ = hrd.IsEnabled() && hrd.IsCbr();
    tight_ = !steady_rate_ && coding.settings->rate_mode() == RateMode::Vbr &&
             double(hrd.GetBitRate()) < 1.1 * hrd.GetAverageBitRate();
    relative_.resize(pictures_.size());
    rounds_ = std::clamp<i64>(kMostVisits / static_cast<i64>(pictures_.size()), 12, 150);
  }

  void Run() {
    WeighPictures();
    Search chosen = Allocate(kSteady);
    if (!steady_rate_) {
      const Search other = Allocate(kFree);
      if (other.Miss() <= 0.025 || other.Miss() < chosen.Miss()) chosen = other;
    }
    ChooseRelativeScales(*chosen.allocation);
    SetScales(chosen.factor);
    FitToBuffer();
  }

 private:
  static constexpr i64 kMostVisits = 8'000'000;  // of pictures in one search: a film is planned in seconds

  struct Search {
    const Allocation* allocation = nullptr;
    double factor = 1, ratio = 0;  // of the planned bits to the target
    double Miss() const { return std::fabs(1 - ratio); }
  };

  double IntraShare(const PlannedPicture& p) const {
    const int fields = p.record.flags & kPicFrame ? 1 : 2;
    return std::min(1.0, double(fields) * p.record.intra_mbs / frame_mbs_);
  }

  void WeighPictures() {
    for (PlannedPicture& p : pictures_) p.bits = p.BitsAt(1);
    for (size_t i = 0; i < pictures_.size(); ++i) {
      PlannedPicture& p = pictures_[i];
      if (p.record.type >= kPictureB) continue;
      p.coming_bits = ComingBits(i);
      p.importance = std::min(Importance(i), p.record.type == kPictureI ? 2.0 : 1.75);
    }
  }

  // The more of a later picture is coded anew, the less it builds on this one.
  double ComingBits(size_t i) const {
    double weight = 1, weights = 0, bits = 0;
    const size_t end = std::min(pictures_.size(), i + 1 + kHorizon);
    for (size_t j = i + 1; j < end && weight >= 0.0001; ++j) {
      const double share = IntraShare(pictures_[j]);
      weight *= 1 - share * share;
      weights += weight;
      bits += pictures_[j].bits * weight;
    }
    return weights > 0 ? bits / weights : pictures_[i].bits;
  }

  double Importance(size_t i) const {
    const size_t end = std::min(pictures_.size(), i + 1 + kHorizon);
    if (end == i + 1) return 1;
    double reach = pictures_[i].record.type == kPictureI ? 0.75 : 0.5, terms = 0;
    int smaller = 0;  // pictures that add little to this one, one after the other
    bool counting = true;
    for (size_t j = i + 1; j < end; ++j) {
      const PlannedPicture& p = pictures_[j];
      const double share = IntraShare(p);
      counting = counting && share <= 0.125 && 2 * p.bits < pictures_[i].bits;
      smaller += counting;
      if (p.record.type == kPictureP) reach = std::max(0.0, reach - share);
      terms += std::max(0.5, 1 - reach * reach);
    }
    const double n = smaller;
    const double gain = smaller >= 8 ? n / (8 + n) + 1 : n * n * n / 2500 + 1;
    return gain * (end - i - 1) / terms;
  }

  // Scales among each other; a common factor then makes the size right. The more builds on a picture, the
  // finer it is coded.
  void ChooseRelativeScales(const Allocation& how) {
    const size_t count = pictures_.size();
    const auto own_scale = [&](size_t i) { return std::pow(std::max(pictures_[i].coming_bits, 10.0), 0.2); };
    HostVector<double> wanted(relative_.get_allocator().pair);
    wanted.resize(count);
    for (size_t i = 0; i < count; ++i)
      wanted[i] =
          own_scale(i) / std::clamp(pictures_[i].importance, how.least_importance, how.most_importance);
    for (size_t i = 0; i < count; ++i)
      if (pictures_[i].record.type == kPictureP) relative_[i] = LimitByNeighbours(wanted, i);

    double anchor = own_scale(0);
    bool first = true;
    for (size_t i = 0; i < count; ++i) {
      const PlannedPicture& p = pictures_[i];
      if (p.record.type == kPictureI) {
        const double following = ScaleOfFollowing(i);
        const double finer = std::clamp(p.importance, kPFactor / kTypeFactor[kPictureI], 2.0);
        anchor = following > 0 ? following : own_scale(i);
        relative_[i] = (how.own_intra_scale ? std::max(own_scale(i), anchor) : anchor) / finer;
        if (first && following > 0) relative_[i] = std::min(relative_[i], 0.85 * following);
        first = false;
      } else if (p.record.type == kPictureP) {
        anchor = relative_[i];
      } else {
        relative_[i] = anchor * b_scale_ratio(p.record.type, p.record.b_weight);
      }
    }
  }

  // A P picture's scale lies between those of the others near it.
  double LimitByNeighbours(const HostVector<double>& wanted, size_t i) const {
    constexpr size_t kNear = 5;
    double least = 0, most = 0;
    for (size_t j = i - std::min(i, kNear); j < std::min(pictures_.size(), i + kNear + 1); ++j) {
      if (j == i || pictures_[j].record.type != kPictureP) continue;
      least = most > 0 ? std::min(least, wanted[j]) : wanted[j];
      most = std::max(most, wanted[j]);
    }
    return most > 0 ? std::clamp(wanted[i], least, most) : wanted[i];
  }

  // The mean of the first P pictures behind an I picture; 0 when there are none.
  double ScaleOfFollowing(size_t i) const {
    double sum = 0;
    int count = 0;
    const size_t end = std::min(pictures_.size(), i + 1 + kHorizon);
    for (size_t j = i + 1; j < end && count < 5 && pictures_[j].record.type != kPictureI; ++j)
      if (pictures_[j].record.type == kPictureP) sum += relative_[j], ++count;
    return count ? sum / count : 0;
  }

  // Looks for the factor with which the whole has the size that the average rate allows.
  Search Allocate(const Allocation& how) {
    ChooseRelativeScales(how);
    double duration = 0, total = 0;
    for (const PlannedPicture& p : pictures_) duration += p.record.duration;
    for (size_t i = 0; i < pictures_.size(); ++i) total += pictures_[i].BitsAt(relative_[i]);
    const double target =
        std::max(duration / hrd_.GetTickRate() * std::max<i64>(hrd_.GetAverageBitRate(), 1), 1.0);

    Search best{&how};
    double factor = std::max(total / target, 0.001);
    int since_best = 0;
    for (int round = 1; round <= rounds_; ++round) {
      double sum = SetScales(factor);
      if (!steady_rate_) sum = FitToBuffer();  // a full or empty buffer would hide a factor that is off
      const double ratio = sum / target;
      const Search now{&how, factor, ratio};
      since_best = round == 1 || now.Miss() < best.Miss() ? 0 : since_best + 1;
      if (since_best == 0) best = now;
      if (now.Miss() < 0.01 || since_best > (tight_ ? 3 : 10)) break;
      if (ratio > 1)
        factor *= ratio < 1.015 ? 1.015 : hrd_.IsEnabled() ? std::min(ratio, 1.5) : ratio;
      else
        factor *= std::clamp(ratio, 0.875, 0.975);
    }
    return best;
  }

  // Both return the expected bits of all pictures.
  double SetScales(double factor) {
    double sum = 0;
    for (size_t i = 0; i < pictures_.size(); ++i) {
      SetScale(pictures_[i], relative_[i] * factor);
      sum += pictures_[i].bits;
    }
    return sum;
  }

  double FitToBuffer() {
    HRD_State hrd = hrd_;
    double sum = 0, filler = 0, p_scale = 0;
    i32 last_i = 0;
    for (size_t i = 0; i < pictures_.size(); ++i) {
      PlannedPicture& p = pictures_[i];
      const i32 type = p.record.type;
      p.bits_before = sum + filler;
      if (hrd.IsEnabled()) {
        double scale = p.scale;
        if (type < kPictureB)
          scale = ScaleForBuffer(i, hrd);
        else if (p_scale > 0)
          scale = std::max(scale, p_scale * b_scale_ratio(type, p.record.b_weight));
        SetScale(p, hrd.AdjustTargetBits(scale, p.BitsAt(scale), type, 2, p.record.number - last_i, false));
        hrd.UpdateAfterPicture(static_cast<i64>(std::ceil(p.bits)), 0, p.record);
        filler += double(hrd.GetFillerBits());
      }
      if (type == kPictureI) last_i = p.record.number;
      if (type == kPictureP) p_scale = p.scale;
      sum += p.bits;
    }
    return sum;
  }

  // Bits that the buffer won't let through must not count as spent: the other pictures couldn't have them.
  double ScaleForBuffer(size_t i, const HRD_State& hrd) const {
    constexpr int kMostSteps = 8;
    const PlannedPicture& p = pictures_[i];
    double scale = p.scale;
    for (int step = 0; step < kMostSteps; ++step) {
      const double pressure = plan_.BufferPressure(i, p.BitsAt(scale), p.record, hrd);
      scale *= pressure;
      if (pressure <= 1 || scale >= max_scale_) break;
    }
    return scale;
  }

  void SetScale(PlannedPicture& p, double scale) const {
    p.scale = std::clamp(scale, min_scale_, max_scale_);
    p.bits = p.BitsAt(p.scale);
  }

  RatePlan& plan_;
  HostVector<PlannedPicture>& pictures_;
  HostVector<double> relative_;  // scales, by picture
  const HRD_State& hrd_;
  i32 frame_mbs_ = 1;
  double min_scale_ = 0, max_scale_ = 0;
  bool steady_rate_ = false;
  bool tight_ = false;  // the largest rate is hardly above the average
  i64 rounds_ = 0;
};

}  // namespace

double PlannedPicture::BitsAt(double at_scale) const {
  const double s = std::max(at_scale, 0.1);
  const double residual = record.residual_bits, header = record.header_bits, other = record.other_bits;
  if (record.type == kPictureI) {
    const double bits = residual * first_scale / s + header;
    return other >= 20000 && bits >= 50 * other ? bits : bits + other;
  }
  const double least = kTypeFactor[record.type];
  const double ratio = std::max(least, first_scale) / std::max(least, s);
  return residual * std::pow(first_scale / s, 1.1) + header * std::sqrt(ratio) + other;
}

double RatePlan::BufferPressure(size_t index, double bits, const RcPictureRecord& record,
                                const HRD_State& hrd) const {
  if (!hrd.IsEnabled()) return 1;
  const double size = double(hrd.GetCpbSize());
  const double seconds = 1.5 * std::max(1.0, size / hrd.GetBitRate());
  const size_t window = std::max<size_t>(static_cast<size_t>(seconds * hrd.GetTickRate()), 1);
  const size_t end = std::min(entries.size(), index + window);
  HRD_State state = hrd;
  double planned = 0;
  for (size_t i = index; i < end; ++i) {
    const size_t left = entries.size() - i;
    const i64 target = left <= 100 ? hrd.GetTargetFullness() / static_cast<i64>(left) : 0;
    const i64 margin = std::max(target, hrd.GetCpbSize() / 20);  // for what the plan gets wrong
    if (i > index) bits = entries[i].bits;
    planned += bits;
    state.UpdateAfterPicture(static_cast<i64>(std::ceil(bits)), margin,
                             i > index ? entries[i].record : record);
    if (state.GetUnderflowBits() > 0)
      return 1 + std::min(1.1 * state.GetUnderflowBits() / std::max(planned, 1.0), 1.0);
    const double excess = state.GetFullness() - 0.95 * size;
    if (hrd.IsCbr() && excess > 0) return 1 / (1 + std::min(excess / std::max(planned, 1.0), 0.12));
  }
  return 1;
}

std::shared_ptr<const RatePlan> make_rate_plan(const CodingContext& coding, const HRD_State& hrd,
                                               const char*& reason) {
  HostVector<RcPictureRecord> records(coding.alloc);
  reason = load_statistics(*coding.settings, *coding.links, records);
  if (reason) return nullptr;
  const auto plan = std::allocate_shared<RatePlan>(StlAllocatorT<RatePlan>(coding.alloc), coding.alloc);
  plan->entries.resize(records.size());
  for (size_t i = 0; i < records.size(); ++i) {
    plan->entries[i].record = records[i];
    plan->entries[i].first_scale = scale_of(records[i].qp);
  }
  Planner(*plan, coding, hrd).Run();
  return plan;
}

}  // namespace h264
