// Average bit rate: variable or constant, in one pass or two. The long-run rate meets the settings while the
// decoder's buffer neither runs dry nor, at a constant rate, runs over.
#pragma once

#include <memory>
#include <utility>

#include "ratecontrol/rate_control.h"
#include "ratecontrol/rate_plan.h"
#include "ratecontrol/scale.h"
#include "ratecontrol/stats_file.h"

namespace h264 {

class ABR_RC final : public RateControl {
 public:
  void Init(const CodingContext& coding) override;
  void Assign(const RateControl& source) override;
  int BeginPicture(EncFrameContext& context, bool forced) override;
  SizeCheck CheckPictureSize(const EncFrameContext& context, i64 access_unit_bits, i64 slice_bits) override;
  int AdjustRecodeQp(const EncFrameContext& context, const SizeCheck& check, i64 slice_bits,
                     i32 previous_filler, bool may_lower, i64& pad_bits) override;
  void EndPicture(const EncFrameContext* context, i64 access_unit_bits, bool final) override;

  void AddPlannedBits(double bits) override { complexity_sum_ += bits; }

  bool IsCbr() const override { return cbr_; }
  bool IsVbr() const override { return !cbr_; }
  double GetPlannedBits() const override { return complexity_sum_; }
  i32 GetPassNumber() const override { return pass_; }
  i32 GetStatsRecordCount() const override;
  const RcPictureRecord* GetStatsRecord(i32 number) const override;
  bool IsHrdEnabled() const override { return hrd_.IsEnabled(); }
  bool GetUnderflowFlag() const override { return underflow_; }
  const char* TakeStatisticsError() override { return std::exchange(statistics_error_, nullptr); }

 private:
  // What the frames behind an I or P picture look like, as shares of the picture's macroblocks.
  struct Ahead {
    double own_intra = 0, own_static = 0;
    double anchor_intra = 0, anchor_static = 0;  // of the next I or P picture
    double b_static = 0;                         // mean of the B pictures up to there
    i32 b_count = 0;
    i32 anchor_type = kPictureP;
    i32 anchor_complexity = 0;
    i32 anchor_kind = 0;    // FrameKind
    double b_bits = 0;      // bits x scale of the B pictures
    double offset = 0;      // what all that is worth to the scale
    bool isolated = false;  // nothing later refers to the picture
    // The frame before is shown once more, and no still begins. Such a picture has next to no complexity, and
    // yet takes bits: that says nothing of those that follow.
    bool repeats = false;
  };

  double EstimateFirstQp() const;
  void ResetModel(double first_qp);
  void LeavePlan();
  void KeepBalance(double change);
  void Learn(const EncFrameContext* context, i64 bits);
  void LearnRateFactor(const EncFrameContext* context, double bits);
  i64 BitsToKeep(const EncFrameContext& context) const;

  // One pass (abr_one_pass.cpp).
  double OnePassScale(const EncFrameContext& context);
  void LookAhead(const EncFrameContext& context);
  double BPictureScale();
  void SmoothComplexity(const EncFrameContext& context);
  double AnchorScale(const EncFrameContext& context);
  double PScale(double model_scale);
  double IScaleFromPictures(const EncFrameContext& context);
  double IScaleFromDebt() const;
  double WithIntraBias(double scale) const;
  double FitToBuffer(const EncFrameContext& context, double scale);
  double ModelScale(double complexity) const;
  double RateFactor() const { return (model_target_bits_ + 1) / (complexity_sum_ + 1); }
  double Debt() const { return spent_bits_ - target_bits_; }
  double ExcessAt(double scale) const;
  double ScaleForExcess(double excess) const;
  double BalanceBits() const;

  // Copies of the buffer model run ahead (abr_buffer.cpp).
  double CheckLookahead(const EncFrameContext& context, double scale) const;
  void CheckUnderflowAtMaxQp(double scale);
  bool PredictsUnderflow(double scale) const;

  // Two passes (abr_two_pass.cpp).
  double TwoPassScale() const;

  // From the settings.
  bool cbr_ = false;
  i32 gop_length_ = 0;
  i32 sample_window_[4] = {};
  double bits_per_tick_ = 0, max_bits_per_tick_ = 0;
  QuantiserLimits limits_;
  double intra_bias_ = 0;

  // The course of the stream.
  i32 pass_ = kOnlyPass;
  bool initialised_ = false;
  bool needs_estimate_ = true;  // no picture has had a scale yet
  bool first_picture_ = true;   // for the one-pass model
  double target_bits_ = 0;
  double unavoidable_ = 0;    // bits of the debt that were spent at the largest QP
  bool beyond_rate_ = false;  // the last P picture had that QP
  struct {
    double bits = 0, target = 0;
    double i_bits = 0;  // of both fields
  } group_;             // the last I picture and those behind it
  i32 last_i_number_ = 0;
  bool ends_intra_frame_ = false;  // the second field of an I frame, itself a P picture
  bool underflow_ = false, emergency_at_max_ = false;

  // The one-pass model. It decides in P units; what it keeps of a coded picture has the factor of its type.
  i32 complexity_ = 0;
  double scale_ = 0;
  double last_scale_[4] = {};
  double i_memo_ = 0, p_memo_ = 0;  // of the last I and P picture, for B pictures
  // The two sums of the rate factor. Both fade with time.
  double complexity_sum_ = 0;  // bits x scale / complexity^0.6
  double model_target_bits_ = 0;
  double smoothed_complexity_ = 0, smoothed_weight_ = 0;
  double smoothed_p_qp_ = 0;
  i32 smoothed_p_count_ = 0;
  double bits_per_scale_[4] = {};  // bits x scale / complexity: the last few I and P pictures
  i32 bits_per_scale_count_[4] = {};
  double average_bits_per_scale_[4] = {};  // the same over a longer window, for all types
  i32 average_count_[4] = {};
  double mean_complexity_[4] = {};
  i32 complexity_count_[4] = {};
  i32 last_i_complexity_ = 0;
  Ahead ahead_;
  double repayment_ = 1;  // factor of the scale: above 1 it pays a debt, below 1 it spends savings
  double bonus_ = 1;
  double spend_ratio_ = 0;  // spent bits over their target, before the last I or P picture
  bool near_max_rate_ = false;

  // Two passes.
  std::shared_ptr<const RatePlan> plan_;
  size_t plan_index_ = 0;
  std::shared_ptr<StatisticsWriter> writer_;  // the writing controller's alone
  const char* statistics_error_ = nullptr;
};

}  // namespace h264
