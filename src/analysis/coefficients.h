// Where a block's quantised levels belong, and quick answers about them.
#pragma once

#include "simd/lanes.h"

namespace h264 {
namespace {

// The largest level that CAVLC can write below the High profile (level_prefix up to 15).
inline constexpr int kMaxShortLevel = 2063;

// Raster index of a 4x4 block, by the 8x8 quarter it lies in and its place there, both in raster order.
constexpr int block_of_quarter(int quarter, int place) {
  return 8 * (quarter >> 1) + 2 * (quarter & 1) + 4 * (place >> 1) + (place & 1);
}

// Which of 16 levels aren't 0: bit i for level i.
inline u32 nonzero_levels(const i16* levels) {
  return nonzero_lanes(I16x8::load(levels), I16x8::load(levels + 8));
}

// The same for 64 levels.
inline u64 nonzero_levels64(const i16* levels) {
  u64 mask = 0;
  for (int i = 0; i < 4; ++i) mask |= u64{nonzero_levels(levels + 16 * i)} << 16 * i;
  return mask;
}

// The bits that the magnitudes of 16 or 64 levels take together.
template <int Count>
inline int magnitude_bits(const i16* levels) {
  I16x8 sum = I16x8::splat(0);
  for (int i = 0; i < Count; i += 8) sum = sum + bit_widths(I16x8::load(levels + i));
  return static_cast<int>(total_of_pairs(distances(U8x16{sum.v}, U8x16::splat(0))));  // each sum fits a byte
}

}  // namespace
}  // namespace h264
