/*
 * Hands out the portable format pairs, kept in static storage so the span stays valid.
 */
#include "convert/kernels/all_rows.h"

namespace h264 {

std::span<const FormatPair> format_pairs_portable() {
  static constexpr auto kPairs = all_pairs(kPortableForm);
  return kPairs;
}

}  // namespace h264
