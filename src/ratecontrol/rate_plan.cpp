#include "ratecontrol/rate_plan.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "ratecontrol/scale.h"
#include "ratecontrol/stats_file.h"

namespace h264 {
namespace {

constexpr int kMostRounds = 150;
constexpr i64 kMostVisits = 100'000'000;  // of pictures in one search: a film is planned in seconds
constexpr size_t kHorizon = 299;          // pictures that a picture's quality still reaches

constexpr double kExact = 0.01, kGoodEnough = 0.025;  // by which a plan misses its target
constexpr double kNearlyFull = 0.95;                  // of the buffer

// Pictures over which the buffer is looked after.
size_t PlanningWindow(const HRD_State& hrd) {
  const i64 whole_seconds = std::max<i64>(hrd.GetCpbSize() / std::max<i64>(hrd.GetBitRate(), 1), 1);
  return std::max<size_t>(3 * whole_seconds * static_cast<i64>(hrd.GetTickRate()) / 2, 1);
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
    limits_ = {coding.settings->QuantMin, coding.settings->QuantMax};
    steady_rate_ = hrd.IsEnabled() && hrd.IsCbr();
    tight_ = !steady_rate_ && coding.settings->rate_mode() == RateMode::Vbr &&
             double(hrd.GetBitRate()) < 1.1 * hrd.GetAverageBitRate();
    relative_.resize(pictures_.size());
    double duration = 0;
    for (const PlannedPicture& p : pictures_)
      if (!p.IsForeign()) duration += p.record.duration;
    target_ = std::max(duration / hrd.GetTickRate() * double(hrd.GetAverageBitRate()), 1.0);
  }

  void Run() {
    WeighPictures();
    Search chosen = Allocate(kSteady);
    if (!steady_rate_) chosen = Choose(chosen, Allocate(kFree));
    ChooseRelativeScales(*chosen.allocation);
    SetScales(chosen.factor);
    CheckBuffer();
  }

 private:
  struct Search {
    const Allocation* allocation = nullptr;
    double factor = 1;  // divides all scales
    double ratio = 0;   // of the planned bits to the target
    int rounds = 0;
    double Miss() const { return std::fabs(1 - ratio); }
  };

  // The free allocation gives the better pictures, and may miss by as much more as the rate may vary.
  Search Choose(const Search& steady, const Search& free) const {
    if (free.Miss() <= kGoodEnough) return free;
    const bool alike = steady.rounds == free.rounds || (steady.ratio < 0.5 && free.ratio < 0.5);
    if (steady.Miss() <= kGoodEnough || alike) return steady;
    const double leeway =
        hrd_.IsEnabled() ? hrd_.GetBitRate() / std::max(1.0, double(hrd_.GetAverageBitRate())) : 1;
    return free.Miss() <= steady.Miss() * leeway ? free : steady;
  }

  double IntraShare(const PlannedPicture& p) const {
    if (p.IsForeign()) return 1;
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
    int larger = 0;  // pictures in a row that cost far more and have residual nearly everywhere
    bool counting = true;
    for (size_t j = i + 1; j < end; ++j) {
      const PlannedPicture& p = pictures_[j];
      const i64 parts = p.record.flags & kPicFrame ? 8 : 4;
      counting = counting && parts * p.record.uncoded_mbs <= frame_mbs_ && p.bits > 2 * pictures_[i].bits;
      larger += counting;
      if (p.record.type == kPictureP) reach = std::max(0.0, reach - IntraShare(p));
      terms += std::max(0.5, 1 - reach * reach);
    }
    const double n = larger;
    const double gain = larger >= 8 ? n / (8 + n) + 1 : n * n * n / 2500 + 1;
    return gain * (end - i - 1) / terms;
  }

  double OwnScale(size_t i) const { return std::pow(std::max(pictures_[i].coming_bits, 10.0), 0.2); }

  // Scales among each other; a common factor then makes the size right. The more builds on a picture, the
  // finer it is coded.
  void ChooseRelativeScales(const Allocation& how) {
    const size_t count = pictures_.size();
    HostVector<double> wanted(relative_.get_allocator().pair);
    wanted.resize(count);
    for (size_t i = 0; i < count; ++i)
      wanted[i] =
          OwnScale(i) / std::clamp(pictures_[i].importance, how.least_importance, how.most_importance);
    for (size_t i = 0; i < count; ++i)
      if (pictures_[i].record.type == kPictureP) relative_[i] = LimitByNeighbours(wanted, i);

    double anchor = OwnScale(0);
    bool first = true;
    for (size_t i = 0; i < count; ++i) {
      const PlannedPicture& p = pictures_[i];
      if (p.record.type == kPictureI) {
        const double following = ScaleOfFollowing(i);
        const double finer = std::clamp(p.importance, 1 / p_units(kPictureI), 2.0);
        anchor = following > 0 ? following : OwnScale(i);
        relative_[i] = (how.own_intra_scale ? std::max(OwnScale(i), anchor) : anchor) / finer;
        if (first && following > 0) relative_[i] = std::min(relative_[i], 0.85 * following);
        first = false;
      } else if (p.record.type == kPictureP) {
        anchor = relative_[i];
      } else {
        relative_[i] = anchor * b_scale_ratio(p.record.type, p.record.grain_percent);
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
    const size_t last = i + plan_.PicturesToNextKey(i);
    for (size_t j = i + 1; j <= last; ++j)
      if (pictures_[j].record.type == kPictureP) sum += relative_[j], ++count;
    return count ? sum / count : 0;
  }

  // Far too fine, as a rule: the search comes from above.
  double StartFactor() const {
    double total = 0;
    for (size_t i = 0; i < pictures_.size(); ++i) total += pictures_[i].BitsAt(OwnScale(i));
    const double factor = total / target_ * (steady_rate_ ? 100 : tight_ ? 400 : 50);
    return factor < 0.001 ? 1 : factor;
  }

  // Looks for the factor with which the whole has the size that the average rate allows. Plain sums lead near
  // it; only there the buffer has its say, and a round without progress counts.
  Search Allocate(const Allocation& how) {
    ChooseRelativeScales(how);
    const double tolerance = tight_ ? 0.95 : 0.8;
    const int patience = tight_ ? 3 : 10;
    const i64 most_checks =
        std::max<i64>(kMostVisits / i64(pictures_.size() * PlanningWindow(hrd_)), patience);
    Search now{&how, StartFactor()}, best;
    int near_rounds = 0, since_best = 0;
    double last_sum = 0;
    while (++now.rounds <= kMostRounds) {
      const double sum = SetScales(now.factor);
      const bool shrinks = sum < std::exchange(last_sum, sum);
      now.ratio = sum / target_;
      const bool near = near_rounds > 0 || (now.ratio >= tolerance && now.ratio <= 1 / tolerance);
      const bool bound = near && hrd_.IsEnabled();
      if (bound) now.ratio = CheckBuffer() / target_;
      near_rounds += near;
      // A plan that drains the buffer keeps its size while the scales rise: that is progress yet to show.
      const bool on_its_way = shrinks && now.ratio > 1 && best.ratio > 1;
      if (now.rounds == 1 || near_rounds == 1 || now.Miss() < best.Miss())
        best = now, since_best = 0;
      else
        since_best += near && !on_its_way;
      if ((now.Miss() < kExact && now.rounds >= 2) || since_best > patience ||
          (bound && near_rounds >= most_checks))
        break;
      now.factor /= Step(now.ratio, tight_ || bound);
    }
    best.rounds = now.rounds;
    return best;
  }

  static double Step(double ratio, bool cautious) {
    if (ratio <= 1) return std::clamp(ratio, 0.875, 0.975);
    return std::max(cautious ? std::min(ratio, 1.5) : ratio, 1.015);
  }

  // Returns the expected bits of all pictures.
  double SetScales(double factor) {
    double sum = 0;
    for (size_t i = 0; i < pictures_.size(); ++i) {
      SetScale(pictures_[i], relative_[i] / factor);
      sum += pictures_[i].bits;
    }
    return sum;
  }

  // Codes the pictures on paper, each with the scale that the buffer allows it. Returns their bits, with
  // filler.
  double CheckBuffer() {
    HRD_State hrd = hrd_;
    RatePlan::Past past{hrd, 0, 0};
    double sum = 0;
    for (size_t i = 0; i < pictures_.size(); ++i) {
      PlannedPicture& p = pictures_[i];
      p.bits_before = sum;
      if (p.IsForeign()) {
        hrd.Reset();
        continue;
      }
      SetScale(p, plan_.FitToBuffer(i, p.scale, p.record, past));
      hrd.UpdateAfterPicture(static_cast<i64>(std::ceil(p.bits)), 0, p.record);
      if (p.record.type == kPictureI) past.last_i_number = p.record.number;
      if (p.record.type == kPictureP) past.p_scale = p.scale;
      sum += p.bits + double(hrd.GetFillerBits());
    }
    return sum;
  }

  void SetScale(PlannedPicture& p, double scale) const {
    p.scale = limits_.limit(p.record.type, scale);
    p.bits = p.BitsAt(p.scale);
  }

  RatePlan& plan_;
  HostVector<PlannedPicture>& pictures_;
  HostVector<double> relative_;  // scales, by picture
  const HRD_State& hrd_;
  i32 frame_mbs_ = 1;
  QuantiserLimits limits_;
  bool steady_rate_ = false;
  bool tight_ = false;  // the largest rate is hardly above the average
  double target_ = 1;   // bits
};

}  // namespace

double PlannedPicture::BitsAt(double at_scale) const {
  if (IsForeign()) return 0;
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

size_t RatePlan::PicturesToNextKey(size_t index) const {
  const size_t end = std::min(entries.size(), index + 1 + kHorizon);
  size_t next = index + 1;
  while (next < end && entries[next].record.type != kPictureI) ++next;
  return next - index - 1;
}

double RatePlan::FitToBuffer(size_t index, double scale, const RcPictureRecord& record,
                             const Past& past) const {
  const PlannedPicture& p = entries[index];
  if (record.type >= kPictureB)
    scale = std::max(scale, past.p_scale * b_scale_ratio(record.type, record.grain_percent));
  else
    scale *= BufferPressure(index, p.BitsAt(scale), record, past.hrd);
  const i32 since_i = pictures_between(past.last_i_number, record.number);
  return past.hrd.AdjustTargetBits(scale, p.BitsAt(scale), record.type, kSecondPass, since_i, false);
}

double RatePlan::BufferPressure(size_t index, double bits, const RcPictureRecord& record,
                                const HRD_State& hrd) const {
  if (!hrd.IsEnabled()) return 1;
  const size_t end = std::min(entries.size(), index + PlanningWindow(hrd));
  HRD_State state = hrd;
  const double size = double(hrd.GetCpbSize());
  double planned = 0, largest = 0;  // bits
  double lack = 0;                  // the worst, as a share of the bits that get through up to there
  RcPictureRecord r = record;
  for (size_t i = index; i < end && !entries[i].IsForeign(); ++i) {
    if (i > index) {  // the groups needn't begin where those of the first pass did
      bits = entries[i].bits;
      r.gop_time = r.flags & kPicGopStart ? r.duration : r.next_gop_time;
      r.flags = entries[i].record.flags;
      r.duration = std::min(entries[i].record.duration, 0x7fffffff - r.gop_time);
      r.next_gop_time = r.gop_time + r.duration;
    }
    planned += bits;
    state.UpdateAfterPicture(static_cast<i64>(std::ceil(bits)),
                             hrd.GetEndMargin(static_cast<i64>(entries.size() - i)), r);
    largest = std::max(largest, bits);
    // A picture at the largest QP can't yield: there has to be room for one that comes out larger than
    // planned.
    const double room = std::min(1.5 * largest, 0.25 * size), level = double(state.GetFullness());
    const double missing = std::max(1.1 * double(state.GetUnderflowBits()), room - level);
    lack = std::max(lack, missing / std::max({planned - missing, 0.1 * planned, 1.0}));
    const double excess = level - kNearlyFull * size;
    if (excess > 0 && lack > 0) break;  // what is saved now is of no use behind a full buffer
    if (excess > 0 && hrd.IsCbr()) return 1 / (1 + std::min(excess / std::max(planned, 1.0), 1.0));
  }
  return 1 + lack;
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
    plan->entries[i].first_scale = qp_to_scale(r.type, r.qp);
    if (r.number >= 0 && r.number < count) plan->by_number[r.number] = i;
  }
  Planner(*plan, coding, hrd).Run();
  return plan;
}

}  // namespace h264
