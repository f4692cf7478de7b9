#include "ratecontrol/abr_rc.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace h264 {
namespace {

// How long the rate factor remembers. With the whole past it couldn't follow content that turns hard or easy.
constexpr double kMemorySeconds = 3;

constexpr double kCbrWeight = 0.7;      // of all pictures in the rate factor
constexpr double kMostlyHeaders = 0.3;  // from this share of an access unit on they don't count as content
constexpr int kShortWindow = 4;         // pictures
constexpr int kLongWindow = 1000;       // pictures: behind hours of stills, film is soon what counts again
constexpr double kMostOfStill = 2;      // bits x scale / complexity at 8 bits, where film has 0.4 to 1

}  // namespace

void ABR_RC::Init(const CodingContext& coding) {
  const i64 old_average = hrd_.GetAverageBitRate();
  const bool was_cbr = cbr_;
  RateControl::Init(coding);
  const EncSettings& s = *coding.settings;
  const double old_rate = bits_per_tick_, tick_rate = hrd_.GetTickRate();
  follows_buffer_ = true;
  cbr_ = s.rate_mode() == RateMode::Cbr;
  gop_length_ = gop_length();
  bits_per_tick_ = std::max(s.AvgBitrate, 1) / tick_rate;
  max_bits_per_tick_ = s.HssRate / tick_rate;
  intra_bias_ = s.PulseReduction ? 0.25 + 0.03 * s.PulseReduction : 0;
  set_target_sizes(bits_per_tick_, gop_length_, double(hrd_.GetCpbSize()));
  const int lookahead = static_cast<int>(s.EncodingBuffering * tick_rate);
  for (int t = 0; t < 4; ++t)
    sample_window_[t] = t == kPictureI ? std::max(4, lookahead / gop_length_ / 2) : 8;
  limits_ = {s.QuantMin, s.QuantMax};
  if (initialised_) {
    // The model's past now counts as if it had been coded for the new rate.
    model_target_bits_ *= bits_per_tick_ / old_rate;
    const i64 average = hrd_.GetAverageBitRate();
    if (average == old_average && cbr_ == was_cbr) return;
    if (cbr_ != was_cbr)
      target_bits_ = spent_bits_;  // a rate of another kind has no balance yet
    else
      KeepBalance(double(average) / double(old_average));
    if (pass_ >= kSecondPass) LeavePlan();
    return;
  }
  initialised_ = true;

  pass_ = s.Pass;
  const bool whole = pass_ < kSecondPass || (s.StatFirstRecord <= 0 && s.StatRecordCount <= 0);
  if (pass_ >= kFirstPass && s.UpdateStatFile && whole) {
    writer_ = std::allocate_shared<StatisticsWriter>(StlAllocatorT<StatisticsWriter>(coding.alloc));
    writer_->Open(s, *coding.links);
  }
  if (pass_ >= kSecondPass) plan_ = make_rate_plan(coding, hrd_, statistics_error_);
  if (pass_ >= kSecondPass && !plan_) pass_ = kFirstPass;
}

// Behind an average rate that is `change` times the old one. The balance is kept in time: a lower rate might
// never make up for its bits. But long savings end, for who asks for less means it now. And debts grow to one
// balance at most: those of a network that nearly failed are little for the rate that comes back.
void ABR_RC::KeepBalance(double change) {
  // At a constant rate savings stay, and debts only shrink: films whose rate falls now and then would
  // otherwise stay below it. But fewer are kept: with the buffer spent, I pictures would arrive late.
  const double factor = cbr_ && (change > 1 || Debt() < 0) ? 1 : change;
  const double most_savings = cbr_ ? 2 : 4;  // balances
  const double balance = BalanceBits(), payable = Debt() - unavoidable_;
  double kept = std::clamp(factor * payable, -most_savings * balance, std::max(payable, balance));
  if (cbr_) {
    // The buffer keeps its seconds, not its bits. What it then lacks is a debt, or it would run dry in a
    // session whose rate changes for hours.
    const double least = std::min(double(hrd_.GetCpbSize()) / 4, 2.0 * double(hrd_.GetBitRate()));
    kept = std::max(kept, least - change * double(hrd_.GetFullness()));
  }
  unavoidable_ *= std::min(factor, 1.0);
  target_bits_ = spent_bits_ - kept - unavoidable_;
}

void ABR_RC::Assign(const RateControl& source) {
  AssignAll(*this, source);
  writer_.reset();
}

int ABR_RC::BeginPicture(EncFrameContext& c, bool forced) {
  OpenPicture(c);
  plan_index_ = c.flags & kPicFrame ? c.coding_number >> 1 : c.coding_number;
  if (pass_ >= kSecondPass && plan_index_ >= plan_->entries.size()) LeavePlan();
  if (pass_ >= kSecondPass && plan_->entries[plan_index_].IsForeign() != is_foreign(&c)) {
    target_bits_ = spent_bits_;  // the pictures that were to make up for them may never come
    LeavePlan();
  }
  if (is_foreign(&c)) return record_.qp = c.qp;

  if (c.opens_frame()) complexity_ = std::max(c.complexity, 0);
  ends_intra_frame_ = c.type == kPictureP && c.frame->info.decision == kPictureI;
  if (std::exchange(needs_estimate_, false)) ResetModel(EstimateFirstQp());

  const int t = record_.type;
  double scale = qp_to_scale(kPictureP, c.qp);
  if (!forced) {
    underflow_ = false;
    scale = pass_ >= kSecondPass ? TwoPassScale() : OnePassScale(c);
  }
  scale_ = last_scale_[t] = limits_.limit(t, scale);
  return record_.qp = forced ? c.qp : limits_.to_qp(scale_);
}

// More pictures than the first pass had, other input, or a new rate: the rest is coded in one pass. Its model
// starts from the quantiser that the plan has reached: an estimate in its place would show as a jump.
void ABR_RC::LeavePlan() {
  pass_ = kFirstPass;
  plan_.reset();
  if (!needs_estimate_) ResetModel(scale_to_qp(last_scale_[kPictureP]));
}

i32 ABR_RC::GetStatsRecordCount() const {
  return plan_ ? static_cast<i32>(plan_->entries.size()) : settings().StatPlannedRecords;
}

const RcPictureRecord* ABR_RC::GetStatsRecord(i32 number) const {
  return plan_ ? plan_->FindRecord(number) : nullptr;
}

double ABR_RC::EstimateFirstQp() const {
  const double rate = bits_per_tick_ * gop_length_ * 100000 / ((complexity_ + 1.0) * (gop_length_ + 3.0));
  const int first_qp = settings().FirstQP;
  return std::clamp(first_qp >= 1 ? first_qp : 34 - 0.25 * std::sqrt(rate), 10.0, 45.0);
}

// The one-pass model has learned nothing yet: not at the start, and not from a second pass.
void ABR_RC::ResetModel(double first_qp) {
  for (int t = 0; t < 4; ++t) last_scale_[t] = qp_to_scale(t, first_qp);
  complexity_sum_ = model_target_bits_ = 0;
}

i64 ABR_RC::BitsToKeep(const EncFrameContext& c) const {
  if (pass_ >= kSecondPass)
    return hrd_.GetEndMargin(static_cast<i64>(plan_->entries.size() - plan_index_) + 1);
  return c.end_in_sight ? hrd_.GetEndMargin(c.pictures_left) : 0;
}

RateControl::SizeCheck ABR_RC::CheckPictureSize(const EncFrameContext& c, i64 access_unit_bits,
                                                i64 slice_bits) {
  SizeCheck check = RateControl::CheckPictureSize(c, access_unit_bits, slice_bits);
  if (!hrd_.IsEnabled()) return check;
  HRD_State after = hrd_;
  const i64 margin = BitsToKeep(c);
  after.UpdateAfterPicture(access_unit_bits, margin, record_);
  i64 over = after.GetUnderflowBits();
  check.filler = static_cast<i32>(after.GetFillerBits() / 8);

  // The compression that the level demands (clause A.3.1), by the time since the picture before.
  const i32 mbs = picture_mbs();
  if (after.GetMinCr() > 0) {
    const double coded_mbs = hrd_.IsFresh()
                                 ? std::max<double>(mbs, after.GetMaxMbps() * after.GetMinPictureInterval())
                                 : (after.GetRemovalTime() - after.GetPrevRemovalTime()) * after.GetMaxMbps();
    const i64 limit = 8 * static_cast<i64>(coded_mbs * after.GetRawMbBytes() / after.GetMinCr());
    if (limit > 0) {
      over = std::max(over, access_unit_bits - limit);
      // Some presets hold every slice to its share.
      const double excess = c.densest_slice - double(limit) / mbs;  // bits a macroblock
      if (after.GetPresetMinCr() > 0 && excess > 0)
        over = std::max(over, static_cast<i64>(std::ceil(excess * mbs / std::max(c.slice_count, 1))));
    }
  }
  if (over > 0) check.over = std::max(check.over, over);
  return check;
}

int ABR_RC::AdjustRecodeQp(const EncFrameContext& c, const SizeCheck& check, i64 slice_bits,
                           i32 previous_filler, bool may_lower, i64& pad_bits) {
  if (check.over != 0)
    return RateControl::AdjustRecodeQp(c, check, slice_bits, previous_filler, may_lower, pad_bits);
  if (check.filler < 1 || !may_lower) return c.qp;
  if (previous_filler > 0 && check.filler > 0.95 * previous_filler)
    return c.qp;  // a finer picture didn't help

  const int t = record_.type, lowest = settings().QuantMin;
  const double bits = double(std::max<i64>(slice_bits, 1)), filler = 8.0 * check.filler;
  int step = 0;
  if (t == kPictureI) {
    const double ratio = filler >= bits ? filler / bits : bits / (bits - filler);
    step = std::max(2, static_cast<int>(std::log(ratio) / std::log(kBitsPerQp) + 0.9));
  } else {
    if (complexity_ < picture_mbs() || filler >= bits || bits_per_scale_[t] <= 0) return c.qp;
    const double wanted = scale_to_qp(complexity_ * bits_per_scale_[t] / (bits - filler));
    step = (c.qp - std::clamp(static_cast<int>(wanted + 0.5), std::min(lowest, c.qp), c.qp)) / 2;
    if (t >= kPictureB && c.qp - step < smoothed_p_qp_) return c.qp;
  }
  return std::min(c.qp, std::max(c.qp - step, lowest));
}

void ABR_RC::EndPicture(const EncFrameContext* c, i64 access_unit_bits, bool final) {
  RateControl::EndPicture(c, access_unit_bits, final);
  const int t = record_.type;
  if (!is_foreign(c)) {
    record_.qp = mean_mb_qp();
    scale_ = last_scale_[t] = qp_to_scale(t, record_.qp);
  }
  if (final && writer_) {
    RcPictureRecord written = record_;
    // Skips say nothing of the picture: the second pass shall not take it for a cheap one.
    if (c && c->emergency) written.residual_bits += picture_mbs() * (t == kPictureP ? 2 : 1);
    statistics_error_ = writer_->Write(written);
  }
  hrd_.UpdateAfterPicture(access_unit_bits, 0, record_);
  if (c && c->end_in_sight && c->pictures_left == 1) hrd_.AddOverflowFiller();
  if (is_foreign(c)) return;  // what it took or left of the rate isn't for our own pictures to make up for

  const double bits = double(access_unit_bits), target = record_.duration * bits_per_tick_;
  spent_bits_ += bits;
  target_bits_ += target;
  if (t == kPictureP) beyond_rate_ = c->qp >= settings().QuantMax;
  if (beyond_rate_) unavoidable_ += bits - target;
  unavoidable_ = std::clamp(unavoidable_, 0.0, std::max(Debt(), 0.0));
  if (t == kPictureI) group_ = {};
  if (t == kPictureI || ends_intra_frame_) group_.i_bits += bits;
  group_.bits += bits;
  group_.target += target;
  if (t == kPictureI) last_i_number_ = record_.number;
  if (pass_ < kSecondPass) Learn(c, access_unit_bits);
  spent_bits_ += double(hrd_.GetFillerBits());
}

void ABR_RC::LearnRateFactor(const EncFrameContext* c, double bits) {
  const int t = record_.type;
  double weight = t == kPictureI ? std::clamp(gop_length_ * 0.125, 1.0, 4.0) : p_units(t);
  if (cbr_) weight *= kCbrWeight;
  const bool all_static = c->static_mb_count == c->intra_mb_count + c->inter_mb_count;
  const bool smoothed = (t != kPictureI && cbr_ && !ends_intra_frame_) || all_static;
  // Where a plan ends among B pictures, nothing has been smoothed yet.
  const double complexity = smoothed && !first_picture_ ? smoothed_complexity_ : complexity_;
  const double content = header_bits_ > kMostlyHeaders * bits ? bits - double(header_bits_) : bits;

  const double keep = std::exp(-record_.duration / (kMemorySeconds * hrd_.GetTickRate()));
  complexity_sum_ = keep * complexity_sum_ +
                    content * scale_ / (compress_complexity(complexity) * weight * std::min(1.0, bonus_));
  model_target_bits_ = keep * model_target_bits_ + record_.duration * bits_per_tick_;
}

void ABR_RC::Learn(const EncFrameContext* c, i64 access_unit_bits) {
  const int t = record_.type;
  const double measured = double(access_unit_bits) * scale_ / (complexity_ + 1.0);
  LearnRateFactor(c, double(access_unit_bits));

  if (t < kPictureB && !ahead_.repeats) {
    i32& n = bits_per_scale_count_[t];
    bits_per_scale_[t] = (n * bits_per_scale_[t] + measured) / (n + 1);
    n = std::min(n + 1, kShortWindow);
  }
  if (t == kPictureP && !ends_intra_frame_ && !c->frame->group_end) {
    i32& n = smoothed_p_count_;
    smoothed_p_qp_ = (n * smoothed_p_qp_ + 2 * record_.qp) / (n + 2);
    n = std::min(n + 1, kShortWindow);
  }
  if (t == kPictureP && !(ahead_.isolated && ahead_.b_count == 0)) p_memo_ = last_scale_[t];
  if (t == kPictureI) {
    i_memo_ = last_scale_[t];
    // What its own limit made coarser is no measure for the pictures round it. The P picture before it is.
    if (settings().MaxFrameSize[t] > 0 && c->recode_count > 1)
      i_memo_ = std::min(i_memo_, p_memo_ * p_units(t));
  }

  // Of a picture that hardly changes, headers are all there is: they would be taken for content.
  i32& seen = complexity_count_[t];
  mean_complexity_[t] = (mean_complexity_[t] * seen + complexity_) / (seen + 1);
  seen = std::min(seen + 1, kLongWindow);
  if (seen > 1 && complexity_ > 0.1 * mean_complexity_[t]) {
    // Behind stills alone, or minutes of them, they count all the same. Film isn't to be taken for as hard.
    const bool still = complexity_ <= picture_mbs();
    const double most = still ? kMostOfStill / (1 << (coding_->bit_depth - 8)) : measured;
    i32& n = average_count_[t];
    average_bits_per_scale_[t] = (n * average_bits_per_scale_[t] + std::min(measured, most)) / (n + 1);
    n = std::min(n + 1, sample_window_[t]);
  }
}

}  // namespace h264
