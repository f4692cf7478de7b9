/*
 * Looks up the kernels for a pair of formats by a linear search through the tier's own pairs and
 * then the two XYZ lists, which don't depend on the tier. The portable search decides whether a
 * pair exists; the tier's search then supplies its vector records.
 */
#include "convert/table.h"

#include <algorithm>

#include "convert/kernels/xyz_pairs.h"
#include "runtime/cpu.h"

namespace h264 {
namespace {

std::span<const FormatPair> format_pairs(SimdTier tier) {
  return choose_for_tier(tier, format_pairs_portable, format_pairs_sse2, format_pairs_sse41,
                         format_pairs_avx2)();
}

const ConverterEntry* find_entry(PixelFormat source, PixelFormat destination, SimdTier tier) {
  for (const std::span<const FormatPair> pairs : {format_pairs(tier), xyz_rgb_pairs(), xyz_yuv_pairs()})
    for (const FormatPair& pair : pairs)
      if (pair.source == source && pair.destination == destination) return &pair.entry;
  return nullptr;
}

}  // namespace

// Ten bits at the top of a word may have any bits below them.
bool is_plain_copy(PixelFormat source, PixelFormat destination) {
  using namespace format;
  // Holds in this direction only; the reverse pairs are left to the kernel lists.
  return (source == kP216 && destination == kP210) || (source == kP016 && destination == kP010) ||
         (source == kY216 && destination == kY210);
}

bool has_conversion(PixelFormat source, PixelFormat destination) {
  return is_plain_copy(source, destination) || find_entry(source, destination, SimdTier::Portable);
}

ConverterEntry cc_find_entry(PixelFormat source, PixelFormat destination, SimdTier tier) {
  const ConverterEntry* portable = find_entry(source, destination, SimdTier::Portable);
  if (!portable) return {};
  // A copy, so that the vector records can be replaced without changing the shared table.
  ConverterEntry entry = *portable;
  std::ranges::copy(find_entry(source, destination, tier)->record[kVectorForm], entry.record[kVectorForm]);
  return for_tier(entry, tier);
}

}  // namespace h264
