// What the options do to single planes of a YUV picture: brightness and sharpness of its luma, and masks.
#include <algorithm>
#include <cstring>

#include "convert/kernels/layouts.h"
#include "convert/kernels/stage_kernels.h"
#include "convert/kernels/stage_params.h"
#include "convert/plane_stage.h"

namespace h264 {
namespace {

constexpr int kFullStrength = 100;  // of brightness and sharpness

int bits_of(const RouteStep& step) { return step.before.bits[step.plane()]; }
int highest_code(const RouteStep& step) { return (1 << bits_of(step)) - 1; }

// Sharpening goes three times as far as softening.
int sharpness_gain(int option) {
  constexpr double kGainPerUnit = 0.32f;
  const int strength = std::clamp(option, -kFullStrength, kFullStrength);
  return static_cast<int>((strength > 0 ? 3 * strength : strength) * kGainPerUnit + 0.5);
}

// The list may change from picture to picture, so it is read as the rows are made.
template <class Pel>
class MaskStage final : public ConversionStage {
 public:
  MaskStage(const RouteStep& step, const MaskRect* masks)
      : masks_(masks),
        width_(step.before.columns(step.plane())),
        bits_(bits_of(step)),
        sub_x_(step.before.subsampling[step.plane()].horizontal),
        sub_y_(step.before.subsampling[step.plane()].vertical),
        luma_(step.before.content[step.plane()] == PlaneContent::Y) {}

  void make_row(u8* const dst[], const u8* const src[], int row) const override {
    std::memcpy(dst[0], src[0], width_ * sizeof(Pel));
    for (const MaskRect* mask = masks_; mask; mask = mask->next) {
      const int line = row - mask->y / sub_y_;
      if (line >= 0 && line < i64{mask->height} / sub_y_) draw(dst[0], *mask, line);
    }
  }

 private:
  // A subsampled plane looks at the first pixel of each of its samples.
  void draw(u8* row, const MaskRect& mask, int line) const {
    const auto* bitmap = static_cast<const u8*>(mask.data);
    const i64 left = mask.x / sub_x_, columns = i64{mask.width} / sub_x_,
              first = i64{line} * sub_y_ * mask.width;
    const bool replace = mask.type == MaskType::Replace;
    for (i64 c = 0; c < columns; ++c) {
      const i64 index = first + c * sub_x_;
      const int entry = replace ? layout::read<Pel>(bitmap, index) : bitmap[index];
      if (entry == 0) continue;
      const int grey = 1 << (bits_ - 1);
      layout::write<Pel>(row, left + c,
                         !luma_    ? grey
                         : replace ? entry
                                   : blended(layout::read<Pel>(row, left + c), entry));
    }
  }

  // The entry is the opacity, and its square the level that is drawn.
  int blended(int sample, int alpha) const {
    return (kOpaque - alpha) * sample / kOpaque +
           (alpha * alpha * alpha / (kOpaque * kOpaque) << (bits_ - 8));
  }

  const MaskRect* const masks_;
  const int width_, bits_;
  const int sub_x_, sub_y_;
  const bool luma_;
};

}  // namespace

int cc_build_brightness_stage(const StageRequest& request, StagePtr& stage) {
  const RouteStep& step = request.step;
  const double share =
      std::clamp(request.options.brightness, -kFullStrength, kFullStrength) / double{kFullStrength};
  const int half_range = highest_code(step) / 2;
  const BrightnessParams params = {.offset = static_cast<int>(half_range * share), .max = highest_code(step)};
  stage = make_host<PlaneStage<BrightnessParams>>(
      request.allocator, step, stage_kernels(request.tier).brighten(bits_of(step)), params);
  return kConverted;
}

int cc_build_sharpness_stage(const StageRequest& request, StagePtr& stage) {
  const RouteStep& step = request.step;
  const SharpnessParams params = {.gain = sharpness_gain(request.options.sharpness),
                                  .max = highest_code(step)};
  stage = make_host<PlaneStage<SharpnessParams, 1>>(
      request.allocator, step, stage_kernels(request.tier).sharpen(bits_of(step)), params);
  return kConverted;
}

int cc_build_mask_stage(const StageRequest& request, StagePtr& stage) {
  if (bits_of(request.step) > 8)
    stage = make_host<MaskStage<u16>>(request.allocator, request.step, request.options.masks);
  else
    stage = make_host<MaskStage<u8>>(request.allocator, request.step, request.options.masks);
  return kConverted;
}

}  // namespace h264
