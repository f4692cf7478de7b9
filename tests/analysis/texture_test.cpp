// Conditioning of the source, and what follows from a quantiser.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "analysis/denoise.h"
#include "analysis/motion_support.h"

namespace h264 {
namespace {

TEST(Denoise, KeepsFlatBlocksAndEdgesAndLowersNoise) {
  std::mt19937 rng(1);
  for (int depth : {8, 10}) {
    const int max = (1 << depth) - 1, scale = 1 << (depth - 8);
    u16 thresholds[64];
    build_denoise_thresholds(thresholds, 60, depth);
    for (int value : {0, 1, max / 2, max - 1, max}) {
      u16 flat[64];
      std::fill_n(flat, 64, static_cast<u16>(value));
      denoise_block(flat, 8, thresholds, max);
      EXPECT_EQ(std::count(flat, flat + 64, value), 64) << value << " at " << depth << " bits";
    }

    int before = 0, after = 0, edge_error = 0;
    for (int run = 0; run < 50; ++run) {
      u16 noisy[64], edge[64];
      for (int i = 0; i < 64; ++i) {
        noisy[i] = static_cast<u16>(100 * scale + static_cast<int>(rng() % 5) * scale / 2);
        edge[i] = static_cast<u16>((i % 8 < 4 ? 40 : 200) * scale);
      }
      const int mean = 101 * scale;
      for (u16 v : noisy) before += std::abs(v - mean);
      denoise_block(noisy, 8, thresholds, max);
      denoise_block(edge, 8, thresholds, max);
      for (u16 v : noisy) after += std::abs(v - mean);
      for (int i = 0; i < 64; ++i)
        edge_error = std::max(edge_error, std::abs(edge[i] - (i % 8 < 4 ? 40 : 200) * scale));
    }
    EXPECT_LT(after, before / 2) << depth << " bits";
    EXPECT_LE(edge_error, 6 * scale) << depth << " bits";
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
