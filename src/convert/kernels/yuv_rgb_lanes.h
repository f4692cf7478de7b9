// The fixed-point operations of yuv_rgb.h for 8 bits, on a vector of pixels. No sum leaves 16 bits.
#pragma once

#include "convert/kernels/layouts_lanes.h"
#include "convert/kernels/yuv_rgb.h"

namespace h264 {
namespace {

// One weight of a colour sum. The value is raised by a power of two before the high-half multiply
// so that fewer low bits are lost: with a pre_shift of 3, a sample of 100 goes in as 800. The
// raised value has to fit a signed 16-bit lane.
struct LanesTerm {
  LanesTerm(int pre_shift, int multiplier)
      : raise(PixelWords::splat(1 << pre_shift)), factor(PixelWords::splat(multiplier)) {}

  // A product is cheaper than a shift by a count in a register.
  PixelWords operator()(PixelWords value) const { return multiply_high_signed(value * raise, factor); }

  PixelWords raise, factor;
};

struct LanesRounding {
  LanesRounding(int rounding, int bits) : bias(PixelWords::splat(rounding)), shift(bits) {}

  // The bias goes in before the shift, which alone would round down: with a bias of 32 and a shift
  // of 6, 95 gives 1 and 96 gives 2.
  PixelWords operator()(PixelWords terms) const { return (terms + bias) >> shift; }

  PixelWords bias;
  int shift;
};

struct LanesClamp {
  LanesClamp(int lowest, int highest) : low(PixelWords::splat(lowest)), high(PixelWords::splat(highest)) {}

  PixelWords operator()(PixelWords value) const { return smaller(larger(value, low), high); }

  PixelWords low, high;
};

class RgbToYuvLanes {
 public:
  using Plain = RgbToYuvFixed<u8>;

  explicit RgbToYuvLanes(const FormatParams& params) : p_(params.rgb_to_yuv) {}

  PixelLanes operator()(PixelLanes rgb) const {
    // Both chroma values come from differences to y, so luma is made first and stays unclamped
    // until it is returned. Green reaches chroma only through y.
    const PixelWords y = round_luma_(r_(rgb.first) + g_(rgb.second) + b_(rgb.third));
    const auto chroma = [&](PixelWords scaled) { return clamp_chroma_(round_chroma_(scaled) + offset_); };
    return {clamp_luma_(y), chroma(v_(rgb.first - y)), chroma(u_(rgb.third - y)), rgb.alpha};
  }

 private:
  // Stays the first member: the ones below are initialised from it in the order of declaration.
  RgbToYuvParams p_;
  LanesTerm r_{p_.y_pre_r, p_.y_mul_r}, g_{p_.y_pre_g, p_.y_mul_g}, b_{p_.y_pre_b, p_.y_mul_b};
  LanesTerm v_{p_.v_pre, p_.v_mul}, u_{p_.u_pre, p_.u_mul};
  LanesRounding round_luma_{p_.y_bias, p_.y_shift}, round_chroma_{p_.c_bias, p_.c_shift};
  LanesClamp clamp_luma_{p_.range_min, p_.y_max}, clamp_chroma_{p_.range_min, p_.c_max};
  PixelWords offset_ = PixelWords::splat(p_.c_offset);
};

class YuvToRgbLanes {
 public:
  using Plain = YuvToRgbFixed<u8>;

  explicit YuvToRgbLanes(const FormatParams& params) : p_(params.yuv_to_rgb) {}

  PixelLanes operator()(PixelLanes yuv) const {
    // Chroma is centred on zero before it is weighted, so a sample equal to chroma_mid adds
    // nothing but rounding. Green sums its two terms before the one rounding they share.
    const PixelWords y = yuv.first, v = yuv.second - mid_, u = yuv.third - mid_;
    return {clamp_(y + round_r_(vr_(v))), clamp_(y + round_g_(ug_(u) + vg_(v))), clamp_(y + round_b_(ub_(u))),
            yuv.alpha};
  }

 private:
  // Declared before the members whose initialisers read it, as in RgbToYuvLanes.
  YuvToRgbParams p_;
  LanesTerm vr_{p_.pre_vr, p_.mul_vr}, ug_{p_.pre_ug, p_.mul_ug}, vg_{p_.pre_vg, p_.mul_vg},
      ub_{p_.pre_ub, p_.mul_ub};
  LanesRounding round_r_{p_.round_r, p_.post_r}, round_g_{p_.round_g, p_.post_g},
      round_b_{p_.round_b, p_.post_b};
  LanesClamp clamp_{p_.clamp_min, p_.clamp_max};
  PixelWords mid_ = PixelWords::splat(p_.chroma_mid);
};

}  // namespace
}  // namespace h264
