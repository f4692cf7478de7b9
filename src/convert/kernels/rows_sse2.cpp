/*
 * Hands out the vector format pairs, likewise from a static compile-time array.
 */
#include "convert/kernels/all_rows.h"

namespace h264 {

std::span<const FormatPair> format_pairs_sse2() {
  static constexpr auto kPairs = all_pairs(kVectorForm);
  return kPairs;
}

}  // namespace h264
