#include "ratecontrol/rate_plan.h"

#include <algorithm>
#include <cmath>

#include "ratecontrol/scale.h"
#include "ratecontrol/stats_file.h"

namespace h264 {
namespace {

constexpr int kMostRounds = 150;
constexpr i64 kMostVisits = 100'000'000;  // of pictures in one search: a film is planned in seconds
constexpr size_t kHorizon = 299;          // pictures that a picture's quality still reaches

double scale_of(int qp) { return kPFactor * std::exp2((qp - 12) / 6.0); }

// Pictures over which the buffer is looked after.
size_t PlanningWindow(const HRD_State& hrd) {
  const double seconds = 1.5 * std::max(1.0, double(hrd.GetCpbSize()) / hrd.GetBitRate());
  return std::max<size_t>(static_cast<size_t>(seconds * hrd.GetTickRate()), 1);
}

double ArrivingBits(const HRD_State& hrd, const RcPictureRecord& picture) {
  return picture.duration / hrd.GetTickRate() * hrd.GetBitRate();
}

// Bits too many in the buffer before the next picture leaves it: at a constant rate they become filler.
double Excess(const HRD_State& hrd, const RcPictureRecord& last) {
  return double(hrd.GetFullness()) + ArrivingBits(hrd, last) - 0.98 * hrd.GetCpbSize();
}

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
    window_ = PlanningWindow(hrd);
    double duration = 0;
    for (const PlannedPicture& p : pictures_) duration += p.record.duration;
    target_ = duration / hrd.GetTickRate() * double(hrd.GetAverageBitRate());
    if (steady_rate_) {
      // At the end the buffer shall hold what was asked for, the more would be filler; or what it held at the
      // start, so that the stream doesn't take more than its rate.
      const i64 end = hrd.GetTargetFullness() > 0 ? hrd.GetTargetFullness() : hrd.GetFullness();
      target_ += double(hrd.GetFullness() - end);
      bits_at_end_ = end - static_cast<i64>(ArrivingBits(hrd, pictures_.back().record));
    }
    target_ = std::max(target_, 1.0);
  }

  void Run() {
    WeighPictures();
    Search chosen = Allocate(kSteady);
    if (!steady_rate_ && chosen.Miss() > 0.025) {
      const Search other = Allocate(kFree);
      if (other.Miss() < chosen.Miss()) chosen = other;
    }
    ChooseRelativeScales(*chosen.allocation);
    FitToBuffer(chosen.factor);
  }

 private:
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

  // The mean of the P pictures up to the next I picture; 0 when there are none.
  double ScaleOfFollowing(size_t i) const {
    double sum = 0;
    int count = 0;
    const size_t end = std::min(pictures_.size(), i + 1 + kHorizon);
    for (size_t j = i + 1; j < end && pictures_[j].record.type != kPictureI; ++j)
      if (pictures_[j].record.type == kPictureP) sum += relative_[j], ++count;
    return count ? sum / count : 0;
  }

  // Looks for the factor with which the whole has the size that the average rate allows.
  Search Allocate(const Allocation& how) {
    ChooseRelativeScales(how);
    double total = 0;
    for (size_t i = 0; i < pictures_.size(); ++i) total += pictures_[i].BitsAt(relative_[i]);

    visits_ = 0;
    Search best{&how};
    double factor = std::max(total / target_, 0.001);
    int since_best = 0;
    for (int round = 1; round <= kMostRounds; ++round) {
      const double ratio = FitToBuffer(factor) / target_;
      const Search now{&how, factor, ratio};
      const bool better = round == 1 || now.Miss() < best.Miss() - 0.001;
      since_best = better ? 0 : since_best + 1;
      if (better) best = now;
      if (now.Miss() < 0.01 || since_best > (tight_ ? 3 : 10) || visits_ > kMostVisits) break;
      if (ratio > 1)
        factor *= ratio < 1.015 ? 1.015 : hrd_.IsEnabled() ? std::min(ratio, 1.5) : ratio;
      else
        factor *= std::clamp(ratio, 0.875, 0.975);
    }
    return best;
  }

  void SetScales(size_t begin, size_t end) {
    for (size_t i = begin; i < end; ++i) SetScale(pictures_[i], relative_[i] * factor_);
  }

  // A place in the plan, with the buffer as it stands there.
  struct Point {
    HRD_State hrd;
    size_t index = 0;
    double bits = 0, filler = 0;  // spent before
    i32 last_i = 0;
    double p_scale = 0;
  };

  // Changes scales until the buffer neither runs dry nor, at a constant rate, over. Returns the expected bits
  // of all pictures.
  double FitToBuffer(double factor) {
    factor_ = factor;
    SetScales(0, pictures_.size());
    const i64 most_visits = visits_ + 100 * static_cast<i64>(pictures_.size());
    Point now{hrd_};
    while (now.index < pictures_.size()) {
      size_t end = std::min(pictures_.size(), now.index + 4 * window_), changed_end = now.index;
      Stretch ahead = RunBuffer(now, end);
      for (int steps = 20; ahead.change != 1 && steps > 0 && visits_ < most_visits; --steps) {
        end = ahead.decisive + 1;
        changed_end = std::max(changed_end, end);
        if (!Rescale(now.index, end, ahead.change)) steps = 1;
        ahead = RunBuffer(now, end);
      }
      now = ahead.end;
      now.hrd.AddBits(-now.hrd.GetUnderflowBits());         // what can't get any smaller will be skipped
      if (steady_rate_) SetScales(now.index, changed_end);  // those behind a surplus have to be judged anew
    }
    return now.bits;
  }

  // Pictures that share a buffer: what is saved before it was full is of no use behind it.
  struct Stretch {
    Point end;
    size_t decisive = 0;  // up to this one all have to save, or to spend, alike
    double change = 1;    // of their scales
  };

  Stretch RunBuffer(const Point& from, size_t end) {
    Stretch s{from};
    Point& at = s.end;
    double worst = 0;  // share of the bits that is missing; below 0: that becomes filler
    while (at.index < end) {
      const size_t index = at.index++;
      ++visits_;
      PlannedPicture& p = pictures_[index];
      Limit(p, at);
      p.bits_before = at.bits + at.filler;
      i64 keep = plan_.BitsToKeep(index, hrd_);
      if (index + 1 == pictures_.size()) keep = std::max(keep, bits_at_end_);
      at.hrd.UpdateAfterPicture(static_cast<i64>(std::ceil(p.bits)), keep, p.record);
      at.bits += p.bits;
      at.filler += double(at.hrd.GetFillerBits());

      double lack = double(at.hrd.GetUnderflowBits());
      if (steady_rate_ && lack == 0)
        lack = std::min(-(Excess(at.hrd, p.record) + at.filler - from.filler), 0.0);
      const double share = lack / std::max(at.bits - from.bits, 1.0);
      if (share * worst < 0) break;  // the end of what these pictures can do for each other
      if (std::fabs(share) > std::fabs(worst)) {
        worst = share;
        s.decisive = index;
        s.change = (share > 0 ? 1.002 : 0.998) / std::max(1 - share, 0.5);
      }
      if (worst != 0 && index > s.decisive + window_) break;
      if (!steady_rate_ && at.hrd.GetFullnessRatio() > 0.9) break;
    }
    return s;
  }

  // The picture's scale with regard to the others before it.
  void Limit(PlannedPicture& p, Point& at) const {
    const i32 type = p.record.type;
    double scale = p.scale;
    if (type >= kPictureB && at.p_scale > 0)
      scale = std::max(scale, at.p_scale * b_scale_ratio(type, p.record.b_weight));
    const i32 since_i = p.record.number - at.last_i;
    SetScale(p, at.hrd.AdjustTargetBits(scale, p.BitsAt(scale), type, 2, since_i, false));
    if (type == kPictureI) at.last_i = p.record.number;
    if (type == kPictureP) at.p_scale = p.scale;
  }

  // False when all the pictures are at the limit already.
  bool Rescale(size_t first, size_t end, double change) {
    const double limit = change > 1 ? max_scale_ : min_scale_;
    bool changed = false;
    for (size_t i = first; i < end; ++i) {
      changed |= pictures_[i].scale != limit;
      SetScale(pictures_[i], pictures_[i].scale * change);
    }
    return changed;
  }

  void SetScale(PlannedPicture& p, double scale) const {
    p.scale = std::clamp(scale, min_scale_, max_scale_);
    p.bits = p.BitsAt(p.scale);
  }

  RatePlan& plan_;
  HostVector<PlannedPicture>& pictures_;
  HostVector<double> relative_;  // scales, by picture
  double factor_ = 1;            // of all of them
  const HRD_State& hrd_;
  i32 frame_mbs_ = 1;
  double min_scale_ = 0, max_scale_ = 0;
  bool steady_rate_ = false;
  bool tight_ = false;   // the largest rate is hardly above the average
  double target_ = 1;    // bits
  i64 bits_at_end_ = 0;  // in the buffer
  size_t window_ = 1;    // pictures
  i64 visits_ = 0;       // of pictures by the buffer model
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

i64 RatePlan::BitsToKeep(size_t index, const HRD_State& hrd) const {
  const size_t left = entries.size() - index;
  const i64 target = left <= 100 ? hrd.GetTargetFullness() / static_cast<i64>(left) : 0;
  return std::max(target, hrd.GetCpbSize() / 20);  // for what the plan gets wrong
}

double RatePlan::BufferPressure(size_t index, double bits, const RcPictureRecord& record,
                                const HRD_State& hrd) const {
  if (!hrd.IsEnabled()) return 1;
  const size_t end = std::min(entries.size(), index + PlanningWindow(hrd));
  HRD_State state = hrd;
  double planned = 0;
  RcPictureRecord r = record;
  for (size_t i = index; i < end; ++i) {
    if (i > index) {  // the groups needn't begin where those of the first pass did
      bits = entries[i].bits;
      r.gop_time = r.flags & kPicGopStart ? r.duration : r.next_gop_time;
      r.flags = entries[i].record.flags;
      r.duration = std::min(entries[i].record.duration, 0x7fffffff - r.gop_time);
      r.next_gop_time = r.gop_time + r.duration;
    }
    planned += bits;
    state.UpdateAfterPicture(static_cast<i64>(std::ceil(bits)), BitsToKeep(i, hrd), r);
    if (state.GetUnderflowBits() > 0)
      return 1 + std::min(1.1 * state.GetUnderflowBits() / std::max(planned, 1.0), 1.0);
    const double excess = Excess(state, r);
    if (hrd.IsCbr() && excess > 0) return 1 / (1 + std::min(excess / std::max(planned, 1.0), 0.12));
  }
  return 1;
}

const RcPictureRecord* RatePlan::FindRecord(i32 number) const {
  if (number < 0 || number >= static_cast<i32>(by_number.size()) || by_number[number] < 0) return nullptr;
  return &entries[by_number[number]].record;
}

std::shared_ptr<const RatePlan> make_rate_plan(const CodingContext& coding, const HRD_State& hrd,
                                               const char*& reason) {
  HostVector<RcPictureRecord> records(coding.alloc);
  reason = load_statistics(*coding.settings, *coding.links, records);
  if (reason) return nullptr;
  const auto plan = std::allocate_shared<RatePlan>(StlAllocatorT<RatePlan>(coding.alloc), coding.alloc);
  const i32 count = static_cast<i32>(records.size());
  plan->entries.resize(count);
  plan->by_number.resize(count, -1);
  for (i32 i = 0; i < count; ++i) {
    const RcPictureRecord& r = records[i];
    plan->entries[i].record = r;
    plan->entries[i].first_scale = scale_of(r.qp);
    if (r.number >= 0 && r.number < count) plan->by_number[r.number] = i;
  }
  Planner(*plan, coding, hrd).Run();
  return plan;
}

}  // namespace h264
