// Target quality: scales follow the complexity of the pictures, within the limits of the buffer.
#pragma once

#include "ratecontrol/rate_control.h"
#include "ratecontrol/scale.h"

namespace h264 {

class TQM_RC final : public RateControl {
 public:
  void Init(const CodingContext& coding) override;
  void Assign(const RateControl& source) override { AssignAll(*this, source); }
  int BeginPicture(EncFrameContext& context, bool forced) override;
  SizeCheck CheckPictureSize(const EncFrameContext& context, i64 access_unit_bits, i64 slice_bits) override;
  void EndPicture(const EncFrameContext* context, i64 access_unit_bits, bool final) override;

  bool IsHrdEnabled() const override { return hrd_.IsEnabled(); }

 private:
  void EstimateFirstScale();
  double AnchorScale() const;
  double BPictureScale() const;

  // From the settings.
  double bits_per_tick_ = 0;
  QuantiserLimits limits_;
  double model_constant_ = 1;
  double i_offset_ = 0, i_factor_ = 1, b_ratio_ = 1;
  i32 gop_length_ = 0;

  // What the pictures taught.
  bool started_ = false;
  double last_scale_[5] = {};
  double reference_scale_[5] = {};
  i32 complexity_ = 0;
  double complexity_sum_ = 0, complexity_weight_ = 0;  // decayed
  double qp_sum_ = 0, qp_weight_ = 0;                  // decayed
  double bits_per_scale_[5] = {};                      // bits x scale / complexity
  i32 samples_[5] = {};
};

}  // namespace h264
