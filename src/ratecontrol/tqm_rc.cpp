#include "ratecontrol/tqm_rc.h"

#include <algorithm>
#include <cmath>

namespace h264 {
namespace {

constexpr double kComplexityPower = 0.385;

// Six QP steps double the scale: from 24 to 30 gives 2.
double qp_ratio(int from, int to) { return std::clamp(std::exp2((to - from) / 6.0), 0.5, 5.0); }

}  // namespace

void TQM_RC::Init(const CodingContext& coding) {
  RateControl::Init(coding);
  const EncSettings& s = *coding.settings;
  follows_buffer_ = true;
  max_picture_bytes_ = 0;
  bits_per_tick_ = hrd_.GetAverageBitRate() / hrd_.GetTickRate();
  gop_length_ = gop_length();
  set_target_sizes(bits_per_tick_, gop_length_, 0);

  const double p_scale = qp_to_scale(kPictureP, s.QuantP);
  model_constant_ = std::pow((s.BFramesCount ? 160.0 : 120.0) * frame_mbs_, 0.4) / p_scale;
  // QuantI 24 and QuantP 30 give 6 - 1 = 5; a QuantI at or above QuantP gives 0.
  i_offset_ = std::max(0.0, 6 * std::log2(qp_ratio(s.QuantI, s.QuantP)) - 1);
  i_factor_ = std::clamp(0.15 * gop_length_, 1.0, 1.4);
  b_ratio_ = qp_ratio(s.QuantP, s.QuantB);
  limits_ = {s.QuantMin, s.QuantMax};
  for (int t = 0; t < 5; ++t) reference_scale_[t] = qp_to_scale(t, s.QuantP);
}

int TQM_RC::BeginPicture(EncFrameContext& c, bool) {
  OpenPicture(c);
  if (is_foreign(&c)) return record_.qp = c.qp;
  // A second field keeps the complexity of its frame.
  if (c.opens_frame()) complexity_ = std::max(c.complexity, 0);
  if (!started_) EstimateFirstScale();
  started_ = true;

  const int t = record_.type;
  // Sum and weight decay alike, so their quotient is a mean that favours the latest: 300, then
  // 600, gives 750 / 1.5 = 500.
  complexity_sum_ = 0.5 * complexity_sum_ + complexity_;
  complexity_weight_ = 0.5 * complexity_weight_ + 1;
  double scale = t >= kPictureB ? BPictureScale() : AnchorScale();
  if (t < kPictureB) {
    // Turns round the measurement in EndPicture: bits expected at this scale. It is 0 until a
    // picture of the type has been measured.
    const double bits = bits_per_scale_[t] * complexity_ / std::max(kLeastScale, scale);
    scale = hrd_.AdjustTargetBits(scale, bits, t, kOnlyPass, 0, false);
  }
  // EndPicture replaces last_scale_ with what was really used, while reference_scale_ keeps what
  // was asked for and anchors the next P picture's step.
  last_scale_[t] = reference_scale_[t] = limits_.limit(t, scale);
  return record_.qp = limits_.to_qp(last_scale_[t]);
}

void TQM_RC::EstimateFirstScale() {
  const double rate = bits_per_tick_ * gop_length_ * 60000 / ((gop_length_ + 3.0) * std::max(complexity_, 1));
  const double qp = std::clamp(35 - 0.25 * std::sqrt(rate), 10.0, 45.0);
  for (int t = 0; t < 5; ++t) last_scale_[t] = qp_to_scale(t, qp);
}

double TQM_RC::AnchorScale() const {
  if (record_.type == kPictureP) {
    const double mean = complexity_sum_ / complexity_weight_;
    const double step = std::exp2(2.0 / 3);  // at most, from one P picture to the next
    const double reference = reference_scale_[kPictureP];
    return std::clamp(std::pow(std::max(mean, 10.0), kComplexityPower) / model_constant_, reference / step,
                      reference * step);
  }
  if (record_.number == 0 || qp_weight_ == 0) return qp_to_scale(kPictureB, settings().QuantP / i_factor_);
  return qp_to_scale(kPictureP, qp_sum_ / qp_weight_) / i_factor_;
}

double TQM_RC::BPictureScale() const {
  const double least = b_scale_ratio(record_.type, record_.grain_percent);
  const double share = complexity_ / std::max(complexity_sum_, 1.0);
  return std::clamp(share, least, 1.5 * least) * last_scale_[kPictureP] * b_ratio_;
}

// Whatever the quality that is aimed at, the stream promises a buffer.
RateControl::SizeCheck TQM_RC::CheckPictureSize(const EncFrameContext& c, i64 access_unit_bits,
                                                i64 slice_bits) {
  SizeCheck check = RateControl::CheckPictureSize(c, access_unit_bits, slice_bits);
  // A copy, so that a size which is only tried leaves the real buffer as it was.
  HRD_State after = hrd_;
  after.UpdateAfterPicture(access_unit_bits, 0, record_);
  if (after.GetUnderflowBits() > 0) check.over = std::max(check.over, after.GetUnderflowBits());
  return check;
}

void TQM_RC::EndPicture(const EncFrameContext* c, i64 access_unit_bits, bool final) {
  RateControl::EndPicture(c, access_unit_bits, final);
  hrd_.UpdateAfterPicture(access_unit_bits, 0, record_);
  // The filler is known only after the buffer update above.
  spent_bits_ += double(access_unit_bits + hrd_.GetFillerBits());
  // Foreign pictures fill the buffer but teach the model nothing.
  if (is_foreign(c)) return;

  const int t = record_.type;
  record_.qp = mean_mb_qp();
  const double scale = last_scale_[t] = qp_to_scale(t, record_.qp);
  qp_sum_ = 0.95 * qp_sum_ + record_.qp + (t == kPictureI ? i_offset_ : 0);
  qp_weight_ = 0.95 * qp_weight_ + 1;
  if (t >= kPictureB) return;
  const double measured = double(access_unit_bits) * scale / (complexity_ + 1.0);
  // The first sample stands alone, the second counts half, and each later one a third, since
  // samples_ stops at 2.
  bits_per_scale_[t] = (measured + samples_[t] * bits_per_scale_[t]) / (samples_[t] + 1);
  samples_[t] = std::min(samples_[t] + 1, 2);
}

}  // namespace h264
