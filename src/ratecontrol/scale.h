// The quantiser scale: what rate control reckons with in place of the QP. Bits fall about as it rises.
#pragma once

#include <algorithm>
#include <cmath>

namespace h264 {

// By picture type: I, P, B, reference B; the last one serves P pictures too.
inline constexpr double kTypeFactor[5] = {0.47, 0.65, 0.8, 0.7, 0.65};
inline constexpr double kPFactor = 0.65;

inline constexpr double kLeastScale = 0.01;  // in divisions

// Of a type's scale to a P picture's at the same QP.
inline double p_units(int type) { return kTypeFactor[type] / kPFactor; }

// The scale follows complexity less than bits do: what is hard gets more bits, but not all that it asks for.
inline double compress_complexity(double complexity) { return std::pow(std::max(complexity, 10.0), 0.6); }

// Of a B picture's scale to that of the P pictures round it: the grainier, the nearer to theirs.
inline double b_scale_ratio(int type, int grain_percent) {
  const double grain = std::clamp(grain_percent / 100.0, 0.0, 1.0);
  return (1 - grain) * p_units(type) + grain;
}

inline double qp_to_scale(int type, double qp) { return std::exp2((qp - 12) / 6) * kTypeFactor[type]; }

// In units of P pictures, whatever the type.
inline double scale_to_qp(double scale) { return 6 * std::log2(scale / kPFactor) + 12; }

// What the settings allow rate control to choose.
class QuantiserLimits {
 public:
  QuantiserLimits() = default;
  QuantiserLimits(int lowest, int highest) : lowest_(lowest), highest_(highest) {
    for (int t = 0; t < 5; ++t)
      min_scale_[t] = qp_to_scale(t, lowest), max_scale_[t] = qp_to_scale(t, highest);
  }

  double limit(int type, double scale) const { return std::clamp(scale, min_scale_[type], max_scale_[type]); }
  int to_qp(double scale) const {
    return std::clamp(static_cast<int>(scale_to_qp(scale) + 0.5), lowest_, highest_);
  }

 private:
  int lowest_ = 0, highest_ = 0;
  double min_scale_[5] = {}, max_scale_[5] = {};  // by picture type
};

}  // namespace h264
