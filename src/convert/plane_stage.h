// The stage of a step on one plane whose kernel takes the whole row and always the same block.
#pragma once

#include "convert/stage.h"

namespace h264 {

// The kernel also sees `Reach` rows above the row and as many below it.
template <class Params, int Reach = 0>
class PlaneStage final : public ConversionStage {
 public:
  PlaneStage(const RouteStep& step, RowKernel kernel, const Params& params)
      : kernel_(kernel), width_(step.after.columns(step.plane())), params_(params) {}

  RowWindow window(int row) const override { return {row - Reach, 2 * Reach + 1}; }
  void make_row(u8* const dst[], const u8* const src[], int) const override {
    kernel_(dst, src, width_, &params_);
  }

 private:
  const RowKernel kernel_;
  const int width_;
  const Params params_;
};

}  // namespace h264
