// Constant QP: every picture has the settings' QP of its type.
#pragma once

#include "ratecontrol/rate_control.h"

namespace h264 {

class ConstQ_RC final : public RateControl {
 public:
  void Assign(const RateControl& source) override { AssignAll(*this, source); }
  int BeginPicture(EncFrameContext& context, bool forced) override;
};

}  // namespace h264
