/*
 * Steers intra pictures toward a byte budget, which comes from a table by format or else from the
 * bit rate. BeginPicture predicts a QP from the change of complexity and from what EndPicture
 * learnt of the picture before: last_qp_, step_, drift_ and scale_factor_. CheckPictureSize and
 * AdjustRecodeQp then judge each coding. SetBudgetPadBytes has to come before EndPicture, which
 * turns the padding into drift_, the room that the next picture may use.
 */
#include "ratecontrol/intra_rc.h"

#include <algorithm>
#include <cmath>

#include "settings/presets/video_types.h"

namespace h264 {
namespace {

// Bytes a picture of 1080 and of 720 lines, each at other rates and at multiples of 25 frames a second.
struct Budget {
  u32 trait;
  i32 bytes[2][2];
};
constexpr Budget kBudgets[] = {
    {kIntraClass50, {{223232, 271360}, {111104, 135168}}},
    {kIntraClass100, {{462848, 559104}, {230912, 279040}}},
    {kIntraClass200, {{943104, 1134592}, {471040, 566784}}},
    {kXavc4kClass100, {{462848, 462848}, {462848, 462848}}},
    {kXavc4kClass300, {{1250304, 1250304}, {1250304, 1250304}}},
    {kXavc4kClass480, {{1999872, 1999872}, {1999872, 1999872}}},
};

// What the format gives a picture; 0 when the bit rate does.
i64 format_budget(const CodingContext& coding) {
  const EncSettings& s = *coding.settings;
  if (video_type_is(s.VideoType, kXavcHdIntraVbr)) return coding.format->Height == 1080 ? 462848 : 230912;
  const bool lines_720 = coding.luma->aligned_height == 720;
  // The division drops fractions: 30000/1001 gives 29, no multiple of 25, while 50/1 is one.
  const bool rate_25 = s.TimeScale / std::max(s.NumUnitsInTick, 1) % 25 == 0;
  for (const Budget& b : kBudgets)
    if (video_type_is(s.VideoType, b.trait)) return b.bytes[lines_720][rate_25];
  return 0;
}

i64 budget_of_rate(const EncSettings& s) {
  const i32 units = std::max(s.NumUnitsInTick, 1), rate = s.TimeScale / units;
  // Divides by the whole frame rate: 100,000,000 bit/s at 30000/1001 gives 12,500,000 / 29 =
  // 431,034 bytes. Below one picture a second that rate is 0, so the units are multiplied in
  // instead.
  return rate > 0 ? s.HssRate / 8 / rate : i64{s.HssRate / 8} * units / std::max(s.TimeScale, 1);
}

double qp_to_intra_scale(int qp) {
  return qp >= 28 ? std::exp2((42 - qp) / 20.0) : std::exp2((32 - qp) / 6.0);
}

// Can fall below 0, as a scale of 64 gives 32 - 36 = -4; ChooseQp clamps the result.
int intra_scale_to_qp(double scale) {
  return static_cast<int>(scale <= 1.6 ? 42 - 20 * std::log2(scale) : 32 - 6 * std::log2(scale));
}

}  // namespace

void Intra_RC::Init(const CodingContext& coding) {
  RateControl::Init(coding);
  const EncSettings& s = *coding.settings;
  budget_bytes_ = format_budget(coding);
  fixed_size_ = budget_bytes_ > 0 && !video_type_is(s.VideoType, kXavcHdIntraVbr | kXavc4kIntraVbr);
  // Has to follow fixed_size_, for which 0 still means that the format sets no budget. At least
  // one byte, since target_sizes_[0] serves as a divisor in EndPicture.
  if (budget_bytes_ == 0) budget_bytes_ = std::max<i64>(budget_of_rate(s), 1);
  target_sizes_[0] = static_cast<i32>(budget_bytes_ * 8);
  if (first_) last_qp_ = s.QuantI;
}

int Intra_RC::BeginPicture(EncFrameContext& c, bool forced) {
  OpenPicture(c);
  if (is_foreign(&c)) return record_.qp = c.qp;
  if (c.opens_frame()) complexity_ = c.complexity + 1;
  int qp = ChooseQp(last_qp_);
  if (first_) qp = (settings().QuantI + qp) / 2;
  first_ = false;
  // A replay keeps the context's QP, yet ChooseQp has run and left the step_ that EndPicture goes
  // on from.
  return record_.qp = forced ? c.qp : qp;
}

// From the QP before, the change of complexity and what the last picture left of its budget.
int Intra_RC::ChooseQp(int last_qp) {
  // Positive when the picture is simpler than the last: from 1200 down to 999 it is 201 / 1000 =
  // 0.201.
  const double change = double(previous_complexity_ - complexity_) / (complexity_ + 1.0);
  const double size = std::fabs(change);
  // One QP down for each tenth of room: a change of 0.05 with a drift of 0.12 allows 2.
  const int lowest = std::max(0, last_qp - static_cast<int>((change + drift_) / 0.1 + 0.5));
  const double room = 1.5 * change + drift_;

  if (size < 0.065) {
    if (room <= 0 || (change < 0 && ((change < -0.005 && step_ < 0) || step_ < -1))) ++step_;
    if (drift_ > 0.15 && change > 0.005) step_ -= static_cast<int>(std::min(10 * drift_, 2.0));
    return std::min(std::max(last_qp + step_, lowest), kMaxQp);
  }
  const double scale = target_sizes_[0] / (complexity_ + 1.0);
  int qp = intra_scale_to_qp(scale * scale_factor_);
  // Reads the step_ that EndPicture left, so it must stay ahead of the reset.
  if (size < 0.4 && change < 0) qp = std::max(qp, last_qp + step_ + 1);
  step_ = 0;
  if (size < 0.4) {
    if (room <= 0) {
      if (qp <= last_qp) step_ = 1;
    } else {
      // Tested before qp is capped at last_qp, which would hide how far the scale wanted it to
      // rise.
      if (change < 0 && size > drift_ && qp - last_qp < 2) step_ = 1;
      qp = qp < lowest ? lowest : std::min(qp, last_qp);
    }
  }
  return std::clamp(qp + step_, 0, kMaxQp);
}

RateControl::SizeCheck Intra_RC::CheckPictureSize(const EncFrameContext& c, i64, i64 slice_bits) {
  SizeCheck check;
  const i64 bytes = (slice_bits + 7) / 8;
  // With a budget of 1000 bytes, 1001 are 8 bits over, 500 to 1000 pass, and 499 ask for a finer
  // coding by way of `filler`.
  if (bytes > budget_bytes_)
    check.over = (bytes - budget_bytes_) * 8;
  else if (2 * bytes < budget_bytes_ && c.qp >= 2 && c.recode_count < 2)
    check.filler = static_cast<i32>(budget_bytes_ - bytes);
  return check;
}

int Intra_RC::AdjustRecodeQp(const EncFrameContext& c, const SizeCheck& check, i64 slice_bits, i32,
                             bool may_lower, i64&) {
  if (check.over > 0)
    return std::min(c.qp + std::max(qp_step(slice_bits, check.over, kBitsPerQp), 1), kBeyondMaxQp);
  if (!may_lower) return c.qp;
  // Aims at the budget, though not quite.
  const double ratio = std::max<double>(slice_bits, 1) / (8.0 * budget_bytes_ - slice_bits);
  // 2,000,000 of 8,000,000 bits make a ratio of 1/3, about -6.03 steps; with 0.9 added and the
  // fraction cut, the QP falls by 5.
  const int step = static_cast<int>(std::log(ratio) / std::log(kBitsPerQp) + 0.9);
  return std::max(c.qp + std::min(step, -1), 1);
}

void Intra_RC::SetBudgetPadBytes(i64 bytes) {
  pad_bytes_ = static_cast<i32>(std::clamp<i64>(bytes, 0, budget_bytes_));
}

void Intra_RC::EndPicture(const EncFrameContext* c, i64 access_unit_bits, bool final) {
  const int planned_qp = record_.qp;
  // Must run first: it fills the bit counts of record_ that are read below.
  RateControl::EndPicture(c, access_unit_bits, final);
  if (is_foreign(c)) {
    spent_bits_ += double(access_unit_bits);
    return;
  }
  const int qp = c ? c->qp : planned_qp;
  const bool last_resort = c && c->final_attempt;
  const int codings = c ? c->recode_count : 1;
  const double bits = std::max(1.0, double(record_.residual_bits) + record_.header_bits);
  const double budget = target_sizes_[0];

  previous_complexity_ = complexity_;
  record_.qp = last_qp_ = qp;
  spent_bits_ += bits;
  drift_ = last_resort ? 0 : 8.0 * pad_bytes_ / budget;
  if (qp <= 0) {
    step_ = -1;
    scale_factor_ = 1;
    size_factor_ = 1.04;
    return;
  }
  // step_ is still the one this picture was begun with. If lowering the QP led to another coding,
  // the next size estimate gets more cautious.
  if (step_ < 0) {
    if (codings > 1)
      size_factor_ += 0.02;
    else if (drift_ > 0.1)
      size_factor_ = std::max(size_factor_ - 0.01, 1.04);
  }
  // Below 1 when the picture took more bits than its QP promised: QP 32 with complexity 1,000,000
  // and 1,500,000 bits gives 1.414 / 1.5 = 0.94, and a higher QP next time.
  scale_factor_ = std::clamp(qp_to_intra_scale(qp) * complexity_ / ((last_resort + 1) * bits), 0.9, 1.08);
  if (codings > 1) scale_factor_ = 0.95;

  // The stronger the masking, the less may be left.
  const double masking = planned_qp >= 18 ? settings().MaskingStrengthCplx * 0.0005 : 0;
  const double threshold = std::max(0.1 - masking, 0.01);
  // With a threshold of 0.1, a drift of 0.15 lowers by 1; with 0.06 by 2.
  const int lower = drift_ > threshold ? static_cast<int>(drift_ / (1.5 * threshold) + 0.5) : 0;
  step_ = -lower;
  // Takes one step back if the finer picture would burst the budget: 8,000,000 bits, 2 steps
  // finer, become 1.04 * 1.26 * 8,000,000, about 10,480,000, too many for 10,000,000.
  if (step_ < 0 && size_factor_ * bits * std::exp2(lower / 6.0) / std::min(scale_factor_, 1.01) > budget)
    ++step_;
  if (codings > 1 && step_ < 0) step_ += codings - 1;
}

}  // namespace h264
