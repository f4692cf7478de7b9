// Conditioning of the source, and what follows from a quantiser.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <random>

#include "analysis/coefficients.h"
#include "analysis/denoise.h"
#include "analysis/motion_support.h"

namespace h264 {
namespace {

// Feeds constructed or seeded random samples to the denoiser, the coefficient counters and the
// dark-sample clamp, and compares what comes back with fixed numbers or with a plain computation
// done here. The denoiser works in place on a block and needs thresholds built beforehand for the
// same bit depth. The last test looks at the weights that follow from a quantiser: settings go
// into a motion fixture first, then the slice starts, then the quantiser is set and the weights
// are read.
TEST(Denoise, KeepsFlatBlocksAndEdgesAndLowersNoise) {
  std::mt19937 rng(1);
  for (int depth : {8, 10}) {
    const int max = (1 << depth) - 1, scale = 1 << (depth - 8);
    u16 thresholds[64];
    build_denoise_thresholds(thresholds, 60, depth);
    for (int value : {0, 1, max / 2, max - 1, max}) {
      u16 flat[64];
      std::fill_n(flat, 64, static_cast<u16>(value));
      denoise_block(flat, 8, thresholds, max, SimdTier::Sse2);
      EXPECT_EQ(std::count(flat, flat + 64, value), 64) << value << " at " << depth << " bits";
    }

    int before = 0, after = 0, edge_error = 0;
    for (int run = 0; run < 50; ++run) {
      u16 noisy[64], edge[64];
      for (int i = 0; i < 64; ++i) {
        // At 8 bits the offsets 0 to 4 halve to 0, 0, 1, 1, 2, at 10 bits (scale 4) they become 0,
        // 2, 4, 6, 8. Either way the samples lie around 101 * scale, the mean used below.
        noisy[i] = static_cast<u16>(100 * scale + static_cast<int>(rng() % 5) * scale / 2);
        edge[i] = static_cast<u16>((i % 8 < 4 ? 40 : 200) * scale);
      }
      const int mean = 101 * scale;
      for (u16 v : noisy) before += std::abs(v - mean);
      denoise_block(noisy, 8, thresholds, max, SimdTier::Sse2);
      denoise_block(edge, 8, thresholds, max, SimdTier::Sse2);
      for (u16 v : noisy) after += std::abs(v - mean);
      for (int i = 0; i < 64; ++i)
        edge_error = std::max(edge_error, std::abs(edge[i] - (i % 8 < 4 ? 40 : 200) * scale));
    }
    EXPECT_LT(after, before / 2) << depth << " bits";
    EXPECT_LE(edge_error, 6 * scale) << depth << " bits";
  }
}

// The portable tier is the reference for the vectors.
template <class Pel>
void expect_vectors_denoise_as_plain_numbers(int depth) {
  std::mt19937 rng(2);
  const int max = (1 << depth) - 1;
  for (int run = 0; run < 300; ++run) {
    u16 thresholds[64];
    build_denoise_thresholds(thresholds, 1 + run % 100, depth);
    // Eight rows of stride 11 with the block one sample in: columns 0, 9 and 10 don't belong to
    // it, and comparing the whole vector also shows a write into them.
    std::vector<Pel> plain(8 * 11);
    // By turns only the two extremes, the full range, and small values from 0 to 8.
    for (Pel& v : plain)
      v = static_cast<Pel>(run % 3 == 0 ? rng() % 2 * max : rng() % (run % 3 == 1 ? max + 1 : 9));
    std::vector<Pel> vectors = plain;
    denoise_block(plain.data() + 1, 11, thresholds, max, SimdTier::Portable);
    denoise_block(vectors.data() + 1, 11, thresholds, max, SimdTier::Sse2);
    ASSERT_EQ(vectors, plain) << depth << " bits, run " << run;
  }
}

TEST(Denoise, GivesTheSameSamplesInEveryTier) {
  expect_vectors_denoise_as_plain_numbers<u8>(8);
  expect_vectors_denoise_as_plain_numbers<u16>(10);
}

// These run in vectors in every tier.
TEST(Coefficients, AreCountedAsOneByOne) {
  std::mt19937 rng(3);
  for (int run = 0; run < 2000; ++run) {
    i16 levels[64];
    u64 nonzero = 0;
    int bits[4] = {};
    for (int i = 0; i < 64; ++i) {
      // The shift by 0 to 15 brings up small and large magnitudes alike. The low byte of 256 and
      // -256 is zero, and -32768 has no positive counterpart in 16 bits.
      const int edge[] = {0, 256, -256, 32767, -32768}, any = static_cast<i16>(rng()) >> rng() % 16;
      // Run 0 has the largest sums, 16 bits for each level and 1024 for 64 of them. When run % 5
      // is 0 the edge is zero each time, so about half the levels vanish.
      levels[i] = static_cast<i16>(run == 0 ? -32768 : rng() % 2 ? any : edge[rng() % (1 + run % 5)]);
      nonzero |= u64{levels[i] != 0} << i;
      bits[i / 16] += std::bit_width(static_cast<u32>(std::abs(levels[i])));
    }
    ASSERT_EQ(nonzero_levels64(levels), nonzero);
    ASSERT_EQ(magnitude_bits<16>(levels), bits[0]);
    ASSERT_EQ(magnitude_bits<64>(levels), bits[0] + bits[1] + bits[2] + bits[3]);
  }
}

TEST(BlackLevel, TurnsDarkSamplesBlackFromThirtyOnOnlyInCompany) {
  const auto clamped = [](int level, int x, int y) {
    u8 block[256];
    std::fill_n(block, 256, u8{100});
    block[16 * 3 + 3] = 18;                                                      // alone
    for (int i : {0, 1, 2, 16, 17, 18, 32, 33, 34}) block[16 * 8 + 8 + i] = 18;  // three by three
    clamp_dark_samples(block, level, 1);
    return block[16 * y + x];
  };
  // At 20 even the lone sample turns black. At 40 it stays, and of the square the centre turns,
  // with its eight dark neighbours.
  EXPECT_EQ(clamped(16, 3, 3), 18);
  EXPECT_EQ(clamped(20, 3, 3), 16);
  EXPECT_EQ(clamped(40, 3, 3), 18);
  EXPECT_EQ(clamped(40, 9, 9), 16);
  EXPECT_EQ(clamped(40, 8, 8), 18);  // a corner has three dark neighbours
  EXPECT_EQ(clamped(40, 0, 0), 100);
}

TEST(Quantiser, SetsTheWeightsOfTheDecisions) {
  struct Case {
    int qp, fast_sub_block, hadamard;
    i32 me_lambda64[3], skip_threshold0, lambda_mv;
  };
  // Without the Hadamard transform lambda_mv is the first weight divided by 64: 2240 / 64 = 35. A
  // quantiser of 60 gives the same motion weights as 51. The fast sub-block search lowers the
  // weights by about a third per step instead of by half.
  const Case cases[] = {
      {-5, 0, 0, {64, 32, 16}, 64, 1},         {30, 1, 0, {384, 255, 169}, 200, 6},
      {30, 0, 0, {384, 192, 96}, 200, 6},      {60, 0, 0, {2240, 1120, 560}, 200, 35},
      {51, 0, 1, {2240, 1120, 560}, 200, 182},
  };
  for (const Case& c : cases) {
    MotionFixture<u8> f(MotionScene{});
    f.frame.settings.FastSBME = c.fast_sub_block;
    f.frame.settings.HadamardTransform = c.hadamard;
    f.start_slice();
    set_mb_qp(f.ctx(), c.qp);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(f.ctx().me_lambda64[i], c.me_lambda64[i]) << "QP " << c.qp;
    EXPECT_EQ(f.ctx().skip_threshold[0], c.skip_threshold0) << "QP " << c.qp;
    EXPECT_EQ(f.ctx().lambda_mv, c.lambda_mv) << "QP " << c.qp;
  }
}

}  // namespace
}  // namespace h264
