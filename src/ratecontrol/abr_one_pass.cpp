// The scale of a picture when nothing is known of the stream but what is coded and what look-ahead saw.
#include <algorithm>
#include <cmath>

#include "ratecontrol/abr_rc.h"

namespace h264 {

// By how much a debt may raise the scale of a P picture. Much less, and the debt of a hard scene is never
// paid.
constexpr double kMostPRepayment = 2;

double ABR_RC::OnePassScale(const EncFrameContext& c) {
  const int t = record_.type;
  ahead_.isolated = c.frame->group_end;
  double scale = 0;
  if (t >= kPictureB) {
    scale = BPictureScale();
  } else {
    LookAhead(c);
    if (!ends_intra_frame_) SmoothComplexity(c);
    scale = FitToBuffer(c, AnchorScale(c));
    first_picture_ = false;
  }

  // Dark pictures with motion: what is lost there isn't seen.
  constexpr double kDarkLuma = 28, kFewStatic = 0.2, kBusyMb = 250, kUnseenLoss = 1.35;
  const i32 analysed = c.intra_mb_count + c.inter_mb_count;
  if (t != kPictureI && c.luma_mean >= 0 && c.luma_mean < kDarkLuma &&
      c.static_mb_count < kFewStatic * analysed && complexity_ > kBusyMb * picture_mbs())
    scale *= kUnseenLoss;

  if (hrd_.IsEnabled()) {
    CheckUnderflowAtMaxQp(scale);
    if (!underflow_ && pass_ == kOnlyPass && (hrd_.IsCbr() || !settings().VBVPreview) && ahead_.isolated)
      underflow_ = PredictsUnderflow(scale);
  }
  if (t == kPictureI) last_i_complexity_ = complexity_;
  return scale;
}

void ABR_RC::LookAhead(const EncFrameContext& c) {
  const int t = record_.type;
  const bool isolated = ahead_.isolated;
  ahead_ = {};
  ahead_.isolated = isolated;
  emergency_at_max_ = false;
  spend_ratio_ = target_bits_ > 0 ? spent_bits_ / target_bits_ : 1;
  near_max_rate_ = max_bits_per_tick_ > 0 && spend_ratio_ * bits_per_tick_ > 0.95 * max_bits_per_tick_;
  const double mbs = std::max(c.intra_mb_count + c.inter_mb_count, 1);
  ahead_.own_intra = c.intra_mb_count / mbs;
  ahead_.own_static = ahead_.b_static = c.static_mb_count / mbs;

  if (settings().VBVPreview && complexity_ > 0) {
    int large = 0;
    for (const LookaheadEntry& e : c.lookahead) {
      if (e.complexity <= 0) break;
      large += e.type != kPictureI && e.complexity > 4.0 * complexity_;
    }
    if (large >= 4) near_max_rate_ = true;
  }

  int p_count = 0;
  double b_intra = 0, b_static = 0;
  for (size_t i = 0; i < c.lookahead.size(); ++i) {
    const LookaheadEntry& e = c.lookahead[i];
    if (e.type >= kPictureB) {
      b_intra += e.intra_mb_count;
      b_static += e.static_mb_count;
      ahead_.b_bits += e.complexity * average_bits_per_scale_[e.type];
      ++ahead_.b_count;
    } else {
      if (e.type == kPictureI && i == 0) ahead_.isolated = true;
      if (p_count == 0) {
        ahead_.anchor_type = e.type;
        ahead_.anchor_intra = e.type == kPictureI ? 1 : e.intra_mb_count / mbs;
        ahead_.anchor_static = e.type == kPictureI ? 0 : e.static_mb_count / mbs;
        ahead_.anchor_complexity = e.complexity;
        ahead_.anchor_kind = e.kind;
      }
      p_count += e.type == kPictureP;
    }
    if (e.complexity < 1 || e.type <= t) break;
  }
  if (ahead_.b_count) {
    b_intra /= mbs * ahead_.b_count;
    ahead_.b_static = b_static / (mbs * ahead_.b_count);
  }

  ahead_.repeats = cbr_ && ahead_.own_static == 1 && ahead_.anchor_static < 1;

  if (t == kPictureI)
    ahead_.offset = p_count + ahead_.b_count < c.lookahead_depth ? 0.1 : 0;
  else if (ahead_.b_count > 0 && b_intra < 0.2 && ahead_.b_static > 0.001)
    ahead_.offset = std::clamp(ahead_.own_static / ahead_.b_static - 1, -0.25, 0.05);
  else
    ahead_.offset = b_intra > 0.2 && ahead_.b_static < 0.3 ? 0.05 : 0;
}

// Bits by which the average may be missed for a while.
double ABR_RC::BalanceBits() const {
  const double rate = std::max(1.0, double(hrd_.GetAverageBitRate()));
  return hrd_.IsEnabled() ? std::min(double(hrd_.GetCpbSize()), 1.3 * rate) : 3 * rate;
}

double ABR_RC::ModelScale(double complexity) const { return compress_complexity(complexity) / RateFactor(); }

double ABR_RC::BPictureScale() {
  const int t = record_.type;
  const double base = p_units(t);
  double ratio = b_scale_ratio(t, record_.grain_percent);
  if (smoothed_complexity_ > 10) ratio = std::clamp(complexity_ / smoothed_complexity_, ratio, 1.5 * ratio);

  double anchor = std::max(i_memo_, p_memo_);
  if (p_memo_ > 0.001 && base * p_memo_ < i_memo_) anchor = base * p_memo_;
  if (anchor <= 0) anchor = last_scale_[kPictureP];

  repayment_ = near_max_rate_ ? 1.0 : 0.85;
  const double due = 0.3 * Debt() / BalanceBits() + 1;
  if (spend_ratio_ >= 2)
    repayment_ = 1.3;
  else if (due >= repayment_)
    repayment_ = std::min(due, 1.3);

  double scale = ratio * anchor * repayment_;
  if (!cbr_ || complexity_ > 0.9 * smoothed_complexity_)
    scale *= std::clamp(1 - (7 - ahead_.b_count) / 3.0 * ahead_.offset, repayment_ > 1 ? 1.0 : 0.8, 1.3);
  return t == kPictureRefB && repayment_ < 1.1 ? 0.95 * scale : scale;
}

void ABR_RC::SmoothComplexity(const EncFrameContext& c) {
  const double mbs = picture_mbs();
  const bool restart = c.source_mode == static_cast<i32>(FrameKind::SceneChange) || smoothed_p_count_ == 0;
  const bool begins = c.source_mode == static_cast<i32>(FrameKind::SceneChange) && smoothed_p_count_ == 0;
  if (record_.type == kPictureI && smoothed_complexity_ >= 256 * mbs && !begins) return;
  if (restart && complexity_ > 10 * mbs) smoothed_complexity_ = smoothed_weight_ = 0;
  const double input = record_.type == kPictureI && spend_ratio_ < 0.9 ? c.intra_cost : complexity_;
  smoothed_complexity_ = (smoothed_complexity_ * smoothed_weight_ + input) / (smoothed_weight_ + 1);
  smoothed_weight_ = std::min(smoothed_weight_ + 1, 4.0);
}

double ABR_RC::AnchorScale(const EncFrameContext& c) {
  bonus_ = 1;
  // All that is known of its complexity is that of the frame, without prediction. What follows refers to both
  // fields: they are to be equally good.
  if (ends_intra_frame_) {
    repayment_ = 1;
    return last_scale_[kPictureI] / p_units(kPictureI);
  }
  if (first_picture_) {
    repayment_ = spend_ratio_ >= 2 ? 1.1 : std::clamp(Debt() / BalanceBits() + 1, 1.0, 1.1);
    const double scale = last_scale_[record_.type];
    return record_.type == kPictureI ? WithIntraBias(scale) : scale;
  }
  if (record_.type == kPictureI && smoothed_p_qp_ > 0.1) return IScaleFromPictures(c);

  repayment_ = 0.5 * Debt() / BalanceBits() + 1;
  double complexity = smoothed_complexity_;
  if (cbr_ && (repayment_ > 1) == (complexity < complexity_)) {
    complexity = complexity_;
    if (!ahead_.repeats) smoothed_complexity_ = complexity;
  }
  const double scale = ModelScale(complexity);
  return record_.type == kPictureI ? WithIntraBias(scale * repayment_) : PScale(scale);
}

// Without the factor that pays a debt: FitToBuffer applies that.
double ABR_RC::PScale(double scale) {
  // Right after an I picture halfway to its scale, later less and less.
  constexpr double kReachOfI = 250;  // pictures
  const double near_i =
      std::clamp(1 - pictures_between(last_i_number_, record_.number) / kReachOfI, 0.0, 1.0);
  if (i_memo_ > 0) scale -= (scale - i_memo_) * near_i / 2;

  const bool alone = ahead_.isolated && ahead_.b_count == 0;
  if (alone || !cbr_) {
    const double least = alone || near_max_rate_ ? 0.95 : 0.75;
    repayment_ = spend_ratio_ >= 2 ? 1.3 : std::clamp(repayment_, least, kMostPRepayment);
  }
  if (alone) scale = std::max(scale, p_memo_);
  if (!ahead_.isolated && ahead_.b_count == 0 && repayment_ > 1.05)
    scale *= std::min(ahead_.anchor_intra + 0.95, 1.1);
  if (!hrd_.IsCbr() && ahead_.anchor_intra > 0.3 && smoothed_p_count_ > 0) scale *= 1.1;
  return scale;
}

double ABR_RC::WithIntraBias(double scale) const {
  return intra_bias_ > 0.01 ? scale / std::clamp(intra_bias_, 0.6, 1.25) : scale;
}

// From the QP of the P pictures before it: a scale that would jump with each I picture is seen as pulsing.
double ABR_RC::IScaleFromPictures(const EncFrameContext& c) {
  const double full = hrd_.GetFullnessRatio();
  const bool buffer = hrd_.IsEnabled();
  const double next_intra = ahead_.anchor_intra, next_static = ahead_.anchor_static;
  const i32 kind = ahead_.anchor_kind;
  bits_per_scale_[kPictureI] = bits_per_scale_[kPictureP] * p_units(kPictureI);

  const double highest = !cbr_ && buffer && full >= 0.25 ? 1.05 : 1.1;
  repayment_ = std::clamp(Debt() / BalanceBits() + 1, near_max_rate_ ? 0.95 : 0.85, highest);
  if (spend_ratio_ >= 2) repayment_ = 1.1;

  if (buffer && (next_intra < 0.2 || next_static > 0.4))
    bonus_ = repayment_ <= 1.01 ? 1.0 : full <= 0.25 ? 1.1 : 0.85;
  else if (buffer && next_intra > 0.2 && next_static < 0.4 && repayment_ > 1.01)
    bonus_ = 1.15;
  if (next_intra > 0.35 && next_static < 0.4) bonus_ = 1.15;
  if ((kind == static_cast<i32>(FrameKind::SceneChange) || kind == static_cast<i32>(FrameKind::Flash)) &&
      next_static < 0.4)
    bonus_ = std::max(1.0, bonus_);

  double scale = (ahead_.offset + bonus_) * qp_to_scale(kPictureI, smoothed_p_qp_) * 0.9;
  if (c.source_mode == static_cast<i32>(FrameKind::SceneChange)) {
    if (kind == static_cast<i32>(FrameKind::Flash)) {
      smoothed_complexity_ = complexity_;
      smoothed_weight_ = 1;
      repayment_ = std::max(repayment_, 0.95);
      if (last_i_complexity_ > 0) scale *= double(complexity_) / last_i_complexity_;
    }
    if (cbr_)
      scale = ModelScale(ahead_.anchor_complexity > 0 ? ahead_.anchor_complexity : complexity_) * bonus_;
  }
  scale *= repayment_;
  if (c.source_mode != static_cast<i32>(FrameKind::SceneChange)) scale = std::max(scale, IScaleFromDebt());

  if (next_intra > 0.3 && spend_ratio_ > 0.9 && ExcessAt(scale) > 0.1) {
    const double least = ScaleForExcess(0.1);
    if (scale <= least) scale = std::min(least, 1.5 * scale);
  }
  return WithIntraBias(scale);
}

// Where little moves, the I pictures take most of the bits, and coarser P pictures alone could never pay a
// debt. The last I picture, and what it and those behind it took of their target, tell how coarse the next
// one has to be. Settles at a debt of 1. What a scene beyond the rate leaves isn't for them to pay, or they
// would spoil minutes. 0: nothing to pay, or I pictures take too little to matter.
double ABR_RC::IScaleFromDebt() const {
  constexpr double kLeastDebt = 0.5, kMostDebt = 8, kLeastShare = 0.15, kMostRise = 2;
  const double debt = std::min((Debt() - unavoidable_) / BalanceBits(), kMostDebt);
  const double share = group_.i_bits / group_.bits;
  if (cbr_ || pass_ != kOnlyPass || debt < kLeastDebt || share < kLeastShare) return 0;
  double change = group_.bits / group_.target * (0.8 + 0.2 * debt);
  // Of too much the others pay their own share, and what they leave is the I picture's.
  change = change > 1 ? 1 + (change - 1) * share : 1 / (1 + (1 / change - 1) / share);
  return std::min(change, kMostRise) * last_scale_[kPictureI] / p_units(kPictureI);
}

// By how much the spend ratio rises when the picture is coded with the scale.
double ABR_RC::ExcessAt(double scale) const {
  const double bits = complexity_ * bits_per_scale_[record_.type] / std::max(scale, kLeastScale);
  const double target = target_bits_ + record_.duration * bits_per_tick_;
  return (spent_bits_ + bits) / std::max(target, 1.0) - spend_ratio_;
}

// The scale that lets the spend ratio rise by `excess`; beyond all scales when none does.
double ABR_RC::ScaleForExcess(double excess) const {
  const double target = target_bits_ + record_.duration * bits_per_tick_;
  const double bits = (excess + spend_ratio_) * target - spent_bits_;
  return bits <= 0 ? 1e9 : complexity_ * bits_per_scale_[record_.type] / bits;
}

double ABR_RC::FitToBuffer(const EncFrameContext& c, double scale) {
  const int t = record_.type;
  double multiplier = 1;
  if (t == kPictureP) {
    if (!hrd_.IsCbr() && repayment_ > 1.1) ahead_.offset = std::max(ahead_.offset, 0.0);
    if (!hrd_.IsCbr() && repayment_ < 0.95) ahead_.offset = std::min(ahead_.offset, 0.0);
    multiplier = std::clamp(ahead_.b_count / 3.0 * ahead_.offset + 1, 0.85, 1.3);
    if (ahead_.anchor_intra > 0.3 && near_max_rate_) multiplier = std::max(multiplier, 0.95);
    scale *= repayment_;
  }
  const bool flash_in_empty_buffer = hrd_.IsEnabled() && hrd_.GetFullnessRatio() < 0.05 && t != kPictureI &&
                                     ahead_.anchor_kind == static_cast<i32>(FrameKind::Flash) &&
                                     ahead_.own_intra > 0.4;
  if (flash_in_empty_buffer) return std::max(scale, last_scale_[t]);

  const double bits = bits_per_scale_[t] *
                      (t == kPictureI || ends_intra_frame_ ? complexity_ : smoothed_complexity_) /
                      std::max(kLeastScale, scale);
  const bool adjust_intra = t == kPictureI && c.source_mode == static_cast<i32>(FrameKind::SceneChange);
  const auto fit = [&](double s) { return hrd_.AdjustTargetBits(s, bits, t, pass_, 0, adjust_intra); };
  double fitted = fit(scale * multiplier);
  if (multiplier < 1 && fitted > scale * multiplier && fitted > scale) {
    fitted = fit(scale);
    multiplier = 1;
  }
  double wanted = CheckLookahead(c, fitted);
  if (multiplier < 1 && wanted > fitted && wanted > scale) wanted = CheckLookahead(c, scale);

  if (wanted > scale) return std::min(wanted, 4 * scale);
  const double excess = ExcessAt(scale);
  if (wanted == scale || repayment_ >= 1.1 || excess >= 0.1) return scale;
  const double due = 0.5 * Debt() / BalanceBits() + 1;
  const double least = (due < 0.8 ? 0.7 : due <= 1 ? 0.8 : 0.9) * scale;
  const double next_excess = ExcessAt(wanted);
  if (next_excess > 0.1) wanted = ScaleForExcess(0.1 - next_excess + excess);
  return wanted < least ? least : scale;
}

}  // namespace h264
