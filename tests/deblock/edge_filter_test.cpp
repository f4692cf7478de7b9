/*
 * Checks that deblocking 8-bit samples gives the same values whether they are held in bytes or in
 * 16-bit words. Each round draws a block, strengths and thresholds, filters the narrow block with
 * the portable filters as the reference, then filters a fresh wide copy for each tier. Whole
 * blocks are compared, so a write beside the edge fails too.
 */
#include "deblock/edge_filter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace h264 {
namespace {

constexpr int kSize = 32;  // samples each way

// Re-encoding holds every picture in 16-bit samples and brings its own strengths.
TEST(EdgeFilter, TakesShallowSamplesInWideOnes) {
  std::mt19937 random(5);
  for (int round = 0; round < 4000; ++round) {
    u8 narrow[kSize * kSize];
    const int base = random() % 256, range = 1 + random() % 24;
    for (u8& s : narrow) s = static_cast<u8>(std::clamp<int>(base + random() % range, 0, 255));
    u16 wide[kSize * kSize];
    std::copy(std::begin(narrow), std::end(narrow), wide);

    u8 strength[4];
    const bool strong = random() % 2;
    for (u8& s : strength) s = strong ? 4 : random() % 4;
    const EdgeThresholds t = edge_thresholds(16 + random() % 36, 2 * (random() % 7), 2 * (random() % 7), 8);
    const bool luma = random() % 2, vertical = random() % 2;
    // Row 8, column 8 leaves eight samples before the edge in either direction.
    const int lines = 2 + 2 * (random() % 2), first = 8 * kSize + 8;
    const ptrdiff_t across = vertical ? 1 : kSize, along = vertical ? kSize : 1;
    const auto filter = [&](auto* samples, const auto& filters) {
      if (luma)
        filters.luma(samples + first, across, along, strength, t, 8);
      else
        filters.chroma(samples + first, across, along, strength, lines, t, 8);
    };
    // This filters narrow in place; wide was copied earlier and still holds the unfiltered input.
    filter(narrow, edge_filters<u8>(SimdTier::Portable));
    for (SimdTier tier : {SimdTier::Portable, SimdTier::Sse2}) {
      u16 filtered[kSize * kSize];
      std::copy(std::begin(wide), std::end(wide), filtered);
      filter(filtered, edge_filters<u16>(tier));
      ASSERT_TRUE(std::equal(std::begin(narrow), std::end(narrow), filtered))
          << "round " << round << ", tier " << int(tier);
    }
  }
}

}  // namespace
}  // namespace h264
