// Intra pictures that each keep to a budget of bytes, as the professional intra formats want them.
#pragma once

#include "ratecontrol/rate_control.h"

namespace h264 {

class Intra_RC final : public RateControl {
 public:
  void Init(const CodingContext& coding) override;
  void Assign(const RateControl& source) override { AssignAll(*this, source); }
  int BeginPicture(EncFrameContext& context, bool forced) override;
  SizeCheck CheckPictureSize(const EncFrameContext& context, i64 access_unit_bits, i64 slice_bits) override;
  int AdjustRecodeQp(const EncFrameContext& context, const SizeCheck& check, i64 slice_bits,
                     i32 previous_filler, bool may_lower, i64& pad_bits) override;
  void EndPicture(const EncFrameContext* context, i64 access_unit_bits, bool final) override;

  bool IsCbr() const override { return fixed_size_; }
  bool IsVbr() const override { return !fixed_size_; }
  double GetDrift() const override { return drift_; }
  void SetDrift(double drift) override { drift_ = drift; }
  i32 GetBudgetPadBytes() const override { return pad_bytes_; }
  void SetBudgetPadBytes(i64 bytes) override;

 private:
  int ChooseQp(int last_qp);

  i64 budget_bytes_ = 0;
  bool fixed_size_ = false;  // pictures are filled up to the budget
  bool first_ = true;
  i32 last_qp_ = 0;
  i32 complexity_ = 0, previous_complexity_ = 0;
  i32 step_ = 0;  // QP correction for the next picture
  double scale_factor_ = 1, size_factor_ = 1.04;
  double drift_ = 0;  // share of the budget that the last picture left
  i32 pad_bytes_ = 0;
};

}  // namespace h264
