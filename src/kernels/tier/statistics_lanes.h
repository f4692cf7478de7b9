// Activity, partition minima, the 8x8 transform and the residual's cost on vectors.
#pragma once

#include "kernels/tier/statistics.h"
#include "kernels/tier/transform8x8.h"
#include "simd/transpose.h"

namespace h264 {
namespace {

// Takes four rows at a time, so one vector covers kLanes / 4 whole 4x4 blocks. The column sums are
// added in pairs, then each pair gets its neighbour, which gives the 16-sample sum; a sum of 39
// becomes the truncated mean 2.
template <class Pel>
u32 mad_16x16_by4_lanes(const Pel* block) {
  using V = Lanes<16>;
  const V one = V::splat(1);
  V sum = V::splat(0);
  for (int top = 0; top < 256; top += 64) {
    for (int x = top; x < top + 16; x += V::kLanes) {
      const V r0 = V::load(block + x), r1 = V::load(block + x + 16);
      const V r2 = V::load(block + x + 32), r3 = V::load(block + x + 48);
      const auto pairs = multiply_add(r0 + r1 + r2 + r3, one);
      const auto mean = (pairs + swap_neighbours(pairs)) >> 4;  // in every second lane
      // The mean fills a 32-bit lane, so its copy in the upper half serves the two odd columns.
      const V means{(mean + (mean << 16)).v};
      sum =
          sum + magnitude(r0 - means) + magnitude(r1 - means) + magnitude(r2 - means) + magnitude(r3 - means);
    }
  }
  // With eight lanes, each lane has taken 4 * 2 * 4 = 32 deviations. At 10 bits that is at most 32
  // * 1023 = 32736, which still fits a signed 16-bit lane.
  return total(multiply_add(sum, one));
}

#ifdef __SSSE3__
// Four rows at a time, in each 128 bits.
inline u32 mad_16x16_by4_bytes(const u8* block) {
  using V = Bytes<16>;
  // A band is four rows of 16 samples. A vector of 32 bytes holds the same row of two neighbouring
  // bands, 64 samples apart, and halves the number of rounds.
  constexpr int kBands = V::kLanes / 16;
  const typename V::Words byte_ones = V::Words::splat(0x0101), ones = V::Words::splat(1, 1);
  const U8x16 spread = U8x16::of(0, 0, 0, 0, 4, 4, 4, 4, 8, 8, 8, 8, 12, 12, 12, 12);
  auto sum = V::Sums::splat(0);
  for (int band = 0; band < 4; band += kBands, block += 64 * kBands) {
    const auto row = [&](int y) {
      if constexpr (kBands == 2)
        return V::load(block + 16 * y, block + 16 * y + 64);
      else
        return V::load(block + 16 * y);
    };
    const V r0 = row(0), r1 = row(1), r2 = row(2), r3 = row(3);
    const auto pairs = multiply_add(r0, byte_ones) + multiply_add(r1, byte_ones) +
                       multiply_add(r2, byte_ones) + multiply_add(r3, byte_ones);
    // A mean of 16 bytes fits one byte, so the low byte of each 32-bit lane is repeated over its
    // block's four columns.
    const V means = shuffle(V{(multiply_add(pairs, ones) >> 4).v}, spread);
    sum = sum + distances(r0, means) + distances(r1, means) + distances(r2, means) + distances(r3, means);
  }
  return total_of_pairs(fold(sum));
}
#endif

inline u32 row_sad_value_lanes(const u8* row, int value, int n) {
  using V = Bytes<16>;
  const V values = V::splat(value);
  auto sum = V::Sums::splat(0);
  int x = 0;
  for (; x + V::kLanes <= n; x += V::kLanes) sum = sum + distances(values, V::load(row + x));
  // The scalar loop takes the last n - x samples, or the whole row when it is shorter than one
  // vector.
  return total(sum) + row_sad_value(row + x, value, n - x);
}

// Gives the same minima as the scalar version. A half's sum that saturates at 65535 can't undercut
// an old minimum, so nothing is lost.
inline void track_partition_minima_lanes(const u16 costs[4], u16 minima[8]) {
  const I16x8 quarters = I16x8::load_half(costs);
  const I16x8 halves =  // 0 + 2, 1 + 3, 0 + 1, 2 + 3
      add_saturated_unsigned(shuffle_first_half<0x84>(quarters), shuffle_first_half<0xDE>(quarters));
  const I16x8 old = I16x8::load(minima);
  // The saturated difference is zero where the new cost is not lower, so old - gain is the
  // unsigned minimum: 500 against 300 gains 200 and leaves 300, while 300 against 500 stays.
  const I16x8 gain = subtract_saturated_unsigned(old, interleave_low64(quarters, halves));
  (old - gain).store(minima);
}

// Rows of the transformed rows of src, one vector each. Inputs stay below 4096.
inline void forward_rows(const i16* src, I16x8 (&v)[8]) {
  for (int i = 0; i < 8; ++i) v[i] = I16x8::load(src + 8 * i);
  // forward8 combines whole vectors and so works down the columns; the rows must be turned into
  // columns and back again.
  transpose8x8(v);
  forward8(v);
  transpose8x8(v);
}

inline void fdct_8x8_lanes(const i16* src, i16* dst) {
  I16x8 v[8];
  forward_rows(src, v);
  forward8(v);
  for (int i = 0; i < 8; ++i) v[i].store(dst + 8 * i);
}

// The column pass runs in 32 bits, because a flat 10-bit residual of 1023 reaches 64 * 1023 =
// 65472.
inline void fdct_8x8_lanes(const i16* src, i32* dst) {
  I16x8 v[8];
  forward_rows(src, v);
  I32x4 low[8], high[8];
  for (int i = 0; i < 8; ++i) {
    low[i] = widen_low(v[i]);
    high[i] = widen_high(v[i]);
  }
  forward8(low);
  forward8(high);
  for (int i = 0; i < 8; ++i) {
    low[i].store(dst + 8 * i);
    high[i].store(dst + 8 * i + 4);
  }
}

template <class Pel>
int residual_8x8_cost_lanes(const Pel* src, const Pel* pred, int ss, int ps, const u16 weights[64]) {
  I16x8 v[8];
  for (int y = 0; y < 8; ++y) v[y] = I16x8::load(src + y * ss) - I16x8::load(pred + y * ps);
  transpose8x8(v);
  hadamard8<false>(v);
  transpose8x8(v);
  // Only the second dimension can pass 16 bits with deep samples, so only it saturates, as in the
  // scalar version.
  hadamard8<(sizeof(Pel) > 1)>(v);
  I16x8 bits = I16x8::splat(0);
  for (int y = 0; y < 8; ++y) {
    const I16x8 weighted = multiply_high(magnitude(v[y]), I16x8::load(weights + 8 * y));
    // 2622 / 65536 is about 1/25: a weighted 500 becomes 20, which has five significant digits and
    // counts as ten bits.
    bits = bits + bit_widths(multiply_high(weighted, I16x8::splat(2622)));
  }
  return static_cast<int>(2 * total(multiply_add(bits, I16x8::splat(1))) + 2) >> 2;
}

}  // namespace
}  // namespace h264
