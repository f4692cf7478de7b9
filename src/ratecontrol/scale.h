// The quantiser scale: what rate control reckons with in place of the QP. Bits fall about as it rises.
#pragma once

#include <cmath>

namespace h264 {

// By picture type: I, P, B, reference B; the last one serves P pictures too.
inline constexpr double kTypeFactor[5] = {0.47, 0.65, 0.8, 0.7, 0.65};
inline constexpr double kPFactor = 0.65;

inline double qp_to_scale(int type, double qp) { return std::exp2((qp - 12) / 6) * kTypeFactor[type]; }

// In units of P pictures, whatever the type.
inline double scale_to_qp(double scale) { return 6 * std::log2(scale / kPFactor) + 12; }

}  // namespace h264
