/*
 * Plans how much coarser than its input each picture is quantised, so that the output meets the
 * bit rate. count_input moves ratio_ toward the input's size over the budget;
 * reencode_rc_picture_qp makes a bit budget and a first increase of it, or shares the budget out
 * by picture type when no input size is given. reencode_rc_update then books the bits spent in
 * level_, which nudges later targets, and averages the increases, from which the next picture of
 * the type starts.
 */
#include "reencode/rate.h"

#include <algorithm>
#include <numeric>

namespace h264 {
namespace {

constexpr i32 kNeutralThreshold = 128;
constexpr i64 kLeastRatio = 64, kMostRatio = 256;
constexpr i64 kMostBudgets = 16;  // that may be saved up, or go to one picture
// Savings end as stuffing, and a stream may claim that each of its pictures lasts for years.
constexpr i64 kMostSavedSeconds = 60;

i64 least_target(i64 budget) { return budget >> 5; }

}  // namespace

// The bit rate is rounded to a multiple of 64, the smallest unit of HRD parameters: 1000 becomes
// 1024.
ReencodeRateControl::ReencodeRateControl(double frame_rate, i32 bit_rate)
    : settings_rate_(frame_rate < 5 || frame_rate > kMostInputRate ? 25 : frame_rate),
      bit_rate_((bit_rate + i64{32}) & ~63) {
  reset();
}

void ReencodeRateControl::reset(double frame_rate) {
  constexpr double kMostBudget = 1e12;  // keeps every product in range, whatever rate a stream claims
  frame_rate_ = frame_rate > 0 ? frame_rate : settings_rate_;
  // At least 1, as the plans divide by budget_.
  budget_ = static_cast<i64>(std::clamp(double(bit_rate_) / frame_rate_, 1.0, kMostBudget));
  level_ = 2 * budget_;
  ratio_ = kWindow;
  input_bytes_ = {};
  steering_ = {.bit_budget = budget_, .error_threshold = kNeutralThreshold};
  budgeted_ = 0;
  for (int type = 0; type < kTypes; ++type) budgeted_by_type_[type] = bits_by_type_[type] = 0;
  second_field_ = true;
}

void ReencodeRateControl::announce_bit_rate(SpsValues& sps) {
  const auto replace = [this](HrdParameters& hrd) {
    const int shift = 6 + hrd.bit_rate_scale;
    for (int i = 0; i <= hrd.cpb_cnt_minus1; ++i) {
      input_rate_ = i64{static_cast<u32>(hrd.bit_rate_value[i])} << shift;
      hrd.bit_rate_value[i] = static_cast<i32>(std::max<i64>(bit_rate_ >> shift, 1));
    }
    // Starts near the goal rather than at parity, since count_input moves one step a frame:
    // 6000000 in and 4000000 out give 191 + 16 = 207.
    if (input_rate_ && ratio_ == kWindow)
      ratio_ = input_rate_ * kWindow / (std::max<i64>(bit_rate_, 0) + 128) + 16;
  };
  input_rate_ = 0;
  if (!sps.vui_parameters_present_flag) return;
  if (sps.vui.nal_hrd_parameters_present_flag) replace(sps.vui.nal_hrd);
  if (sps.vui.vcl_hrd_parameters_present_flag) replace(sps.vui.vcl_hrd);
}

void ReencodeRateControl::count_input(i64 frame_bytes) {
  constexpr double kMostBits = 1e15;
  input_bytes_[frames_++ % kWindow] = frame_bytes;
  // Stands in for frames not seen yet. Without an input rate it is the budget and a 64th, which
  // makes a ratio of about 130.
  const i64 unknown = input_rate_ ? static_cast<i64>(std::min(double(input_rate_) / frame_rate_, kMostBits))
                                  : budget_ + (budget_ >> 6);
  i64 sum = 0;
  for (const i64 bytes : input_bytes_) sum += bytes ? 8 * bytes : unknown;
  // The window has 128 frames, so the quotient is in 128ths: an input of twice the budget gives
  // 256.
  ratio_ += std::clamp<i64>(sum / budget_ - ratio_, -1, 1);
}

QpSteering ReencodeRateControl::reencode_rc_picture_qp(i32 type, bool field, i32 mb_count, i64 input_bytes) {
  steering_.mb_total = mb_count;
  steering_.qp_mode = kQpSteered;
  steering_.qp_delta_base = mean_increase_[type];
  if (input_bytes > 0)
    steering_.qp_delta_base = plan_by_ratio(type, 8 * input_bytes);
  else
    plan_by_budget(type, field);
  return steering_;
}

// The picture shrinks as the whole stream has to. Returns the increase to start with.
i32 ReencodeRateControl::plan_by_ratio(i32 type, i64 bits) {
  constexpr i64 kHeadroom[kTypes] = {2, 4, 6};  // of the largest increase
  constexpr i64 kHeavyRatio = 152;              // from here on B pictures give more than their share
  constexpr i32 kSteeringRange = 18;
  ratio_ = std::clamp(ratio_, kLeastRatio, kMostRatio);
  i64 ratio = ratio_;
  // A P picture over twice the mean size gets more: with ratio_ at 192 and a budget of 10000, one
  // of 40000 bits is planned at 192 - 16 = 176.
  if (type == kPictureP && bits > 2 * (ratio_ * budget_ / kWindow)) ratio -= 4 * bits / budget_;
  if (type == kPictureB) ratio += std::max<i64>(ratio_ - kHeavyRatio, 0);
  ratio = std::max<i64>(ratio, 1);

  i64 target = bits * kWindow / ratio;
  target += std::clamp(level_, -(target >> 6), target >> 6);
  steering_.bit_budget = target = std::max(target, least_target(budget_));
  steering_.error_threshold = type != kPictureB && target < bits
                                  ? static_cast<i32>(double(target) / double(bits) * kNeutralThreshold * 0.73)
                                  : kNeutralThreshold;
  // With less than about a 64th to save, or an input within the budget, the input's quantisers
  // stay.
  if (target >= bits - (bits >> 6) || ratio <= kWindow) {
    steering_.qp_mode = kQpKept;
    return steering_.qp_delta_max = 0;
  }
  // A P picture that has to halve may rise by 4 + 52 - 26 = 30, and starts between 12 and 30.
  const i32 most = steering_.qp_delta_max = static_cast<i32>(kHeadroom[type] + 52 - 52 * target / bits);
  return std::clamp(mean_increase_[type], most - kSteeringRange, most);
}

// The type's share of what the frames so far were granted.
void ReencodeRateControl::plan_by_budget(i32 type, bool field) {
  constexpr i64 kMemory = 512;  // pictures
  // The first field turns the flag to false and plans for the frame; the second turns it back and
  // keeps that budget.
  if (field && (second_field_ = !second_field_)) return;
  const i64 own_bits = bits_by_type_[type];
  const i64 other_bits = std::accumulate(bits_by_type_, bits_by_type_ + kTypes, -own_bits);
  i64 left = budgeted_ * budget_ - other_bits;
  if (left < least_target(budget_)) {
    const i64 first_guess[kTypes] = {14 * budget_, 3 * budget_ >> 2, budget_ >> 2};
    left = own_bits < least_target(budget_) ? first_guess[type] : least_target(budget_);
  }
  const i64 share = (own_bits + left) / ++budgeted_by_type_[type];
  if (++budgeted_ == kMemory) {
    budgeted_ >>= 1;
    for (int t = 0; t < kTypes; ++t) budgeted_by_type_[t] >>= 1, bits_by_type_[t] >>= 1;
  }
  const i64 target = std::max(share + (level_ >> 4), share - (share >> 2));
  steering_.bit_budget = std::min(target, kMostBudgets * budget_) >> field;
}

i64 ReencodeRateControl::reencode_rc_update(i32 type, bool field, i64 header_bits, i64 slice_bits,
                                            i64 increase_sum) {
  constexpr i64 kDeepestDebt = -(i64{1} << 30);
  level_ += (budget_ >> field) - header_bits - slice_bits;
  if (level_ < kDeepestDebt) level_ >>= 1;
  level_ = std::min(level_, kMostSavedSeconds * bit_rate_);
  // Halfway between the old mean and this picture's: 6 and 10 give 8.
  mean_increase_[type] = static_cast<i32>(mean_increase_[type] + increase_sum / steering_.mb_total) >> 1;
  bits_by_type_[type] += slice_bits;
  // level_ counts bits and the result bytes, so a 64th gives back an eighth of the savings.
  return level_ > kMostBudgets * budget_ ? level_ >> 6 : 0;
}

}  // namespace h264
