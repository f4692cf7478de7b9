#include "ratecontrol/rate_plan.h"

#include <algorithm>
#include <cmath>

#include "ratecontrol/scale.h"
#include "ratecontrol/stats_file.h"

namespace h264 {
namespace {

constexpr size_t kHorizon = 299;  // pictures that a picture's quality still reaches

double scale_of(int qp) { return kPFactor * std::exp2((qp - 12) / 6.0); }

class Planner {
 public:
  Planner(RatePlan& plan, const CodingContext& coding, const HRD_State& hrd)
      : pictures_(plan.entries), coding_(coding), hrd_(hrd) {
    frame_mbs_ = std::max(coding.mb_width() * coding.mb_height(), 1);
    min_scale_ = scale_of(coding.settings->QuantMin);
    max_scale_ = scale_of(coding.settings->QuantMax);
  }

  void Run() {
    WeighPictures();
    ChooseRelativeScales();
    if (hrd_.IsEnabled() && hrd_.IsCbr())
      MeetConstantRate();
    else
      MeetAverageRate();
    AddUp();
  }

 private:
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
    int larger = 0;
    bool counting = true;
    for (size_t j = i + 1; j < end; ++j) {
      const PlannedPicture& p = pictures_[j];
      const double share = IntraShare(p);
      counting = counting && share <= 0.125 && p.bits > 2 * pictures_[i].bits;
      larger += counting;
      if (p.record.type == kPictureP) reach = std::max(0.0, reach - share);
      terms += std::max(0.5, 1 - reach * reach);
    }
    const double n = larger;
    const double gain = larger >= 8 ? n / (8 + n) + 1 : n * n * n / 2500 + 1;
    return gain * (end - i - 1) / terms;
  }

  // Scales among each other; a common factor then makes the size right. The more builds on a picture, the
  // finer it is coded.
  void ChooseRelativeScales() {
    const bool steady = hrd_.IsEnabled() && hrd_.IsCbr();
    double anchor = 1;
    for (PlannedPicture& p : pictures_) {
      const double scale = std::pow(std::max(p.coming_bits, 10.0), 0.2);
      if (p.record.type >= kPictureB) {
        const double grain = std::clamp(p.record.b_weight / 100.0, 0.0, 1.0);
        p.relative_scale = anchor * (grain + (1 - grain) * kTypeFactor[p.record.type] / kPFactor);
      } else if (p.record.type == kPictureI) {
        p.relative_scale = scale / std::clamp(p.importance, kPFactor / kTypeFactor[kPictureI], 2.0);
        anchor = scale;
      } else {
        p.relative_scale = anchor = scale / std::clamp(p.importance, steady ? 0.9 : 0.6, steady ? 1.1 : 1.75);
      }
    }
  }

  // The whole has the size that the average rate allows: found by halving the range of the common factor.
  void MeetAverageRate() {
    double duration = 0;
    for (const PlannedPicture& p : pictures_) duration += p.record.duration;
    const double target = duration / hrd_.GetTickRate() * std::max<i64>(hrd_.GetAverageBitRate(), 1);
    double low = -24, high = 24;  // powers of two
    for (int round = 0; round < 40; ++round) {
      const double middle = (low + high) / 2, factor = std::exp2(middle);
      for (PlannedPicture& p : pictures_) SetScale(p, p.relative_scale * factor);
      if (hrd_.IsEnabled()) KeepFromRunningDry();
      double sum = 0;
      for (const PlannedPicture& p : pictures_) sum += p.bits;
      if (std::fabs(1 - sum / target) < 0.001) break;
      (sum > target ? low : high) = middle;
    }
  }

  // At a constant bit rate the buffer alone evens out the sizes. Each picture has the factor that brings the
  // buffer to its target over the pictures that it can hold.
  void MeetConstantRate() {
    constexpr int kFactors = 49;  // in steps of two QPs
    const auto factor = [](double k) { return std::exp2((k - 32) / 3); };
    const double size = double(hrd_.GetCpbSize()), rate = hrd_.GetBitRate() / hrd_.GetTickRate();
    const double wanted_level = std::max(0.6 * size, double(hrd_.GetTargetFullness()));
    const double window = std::max(1.5 * size, double(hrd_.GetBitRate())) / rate;  // ticks
    double sums[kFactors] = {};
    const auto add = [&](const PlannedPicture& p, double sign) {
      for (int k = 0; k < kFactors; ++k)
        sums[k] += sign * p.BitsAt(std::clamp(p.relative_scale * factor(k), min_scale_, max_scale_));
    };

    double level = double(hrd_.GetFullness()), ticks = 0;  // before the picture's removal
    size_t end = 0;
    for (size_t i = 0; i < pictures_.size(); ++i) {
      for (; end < pictures_.size() && (ticks < window || end == i); ++end) {
        add(pictures_[end], 1);
        ticks += pictures_[end].record.duration;
      }
      const double wanted = std::max(ticks * rate + level - wanted_level, 0.0);
      int k = 0;
      while (k < kFactors - 1 && sums[k + 1] > wanted) ++k;
      double between = 0;
      if (k < kFactors - 1 && sums[k] > wanted)
        between = (sums[k] - wanted) / std::max(sums[k] - sums[k + 1], 1.0);

      PlannedPicture& p = pictures_[i];
      add(p, -1);
      ticks -= p.record.duration;
      SetScale(p, p.relative_scale * factor(k + between));
      level = std::min(level - p.bits + p.record.duration * rate, size);
    }
    KeepFromRunningDry();
  }

  void SetScale(PlannedPicture& p, double scale) const {
    p.scale = std::clamp(scale, min_scale_, max_scale_);
    p.bits = p.BitsAt(p.scale);
  }

  // Where the buffer would run dry, all pictures since it was last full become smaller.
  void KeepFromRunningDry() {
    const double size = double(hrd_.GetCpbSize()), rate = hrd_.GetBitRate() / hrd_.GetTickRate();
    size_t steps = 8 * pictures_.size();  // a film must be planned in seconds
    double level = double(hrd_.GetFullness()), start_level = level, bits = 0;  // before the picture's removal
    size_t start = 0;
    for (size_t i = 0; i < pictures_.size(); ++i) {
      if (level >= 0.95 * size) {
        start = i;
        start_level = level;
        bits = 0;
      }
      bits += pictures_[i].bits;
      level -= pictures_[i].bits;
      const double missing = LeastLevel(i, size) - level;
      const size_t length = i - start + 1;
      if (missing > 0.005 * size && bits > missing && steps > length) {
        steps -= length;
        if (Rescale(start, i, std::min(bits / (bits - missing), 2.0))) {
          i = start - 1;  // again from there
          level = start_level;
          bits = 0;
          continue;
        }
      }
      level = std::min(level + pictures_[i].record.duration * rate, size);
    }
  }

  bool Rescale(size_t first, size_t last, double factor) {
    bool changed = false;
    for (size_t i = first; i <= last; ++i) {
      const double before = pictures_[i].scale;
      SetScale(pictures_[i], before * factor);
      changed = changed || pictures_[i].scale != before;
    }
    return changed;
  }

  void AddUp() {
    double before = 0, level = double(hrd_.GetFullness()), arriving = 0;
    for (PlannedPicture& p : pictures_) {
      p.bits_before = before;
      p.level_before = level;
      before += p.bits;
      level = std::min(level + arriving, double(hrd_.GetCpbSize())) - p.bits;
      arriving = p.record.duration * hrd_.GetBitRate() / hrd_.GetTickRate();
    }
  }

  // At the end the buffer shall hold what the settings ask for.
  double LeastLevel(size_t i, double size) const {
    const size_t left = pictures_.size() - i;
    return std::max(0.05 * size, left <= 100 ? double(hrd_.GetTargetFullness()) / left : 0.0);
  }

  HostVector<PlannedPicture>& pictures_;
  const CodingContext& coding_;
  const HRD_State& hrd_;
  i32 frame_mbs_ = 1;
  double min_scale_ = 0, max_scale_ = 0;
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
