// The transforms of the re-encoding, in every tier: against a decoder written after H.264's text, and against
// division in integers.
#include "transform/requant.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

#include "runtime/cpu.h"
#include "transform/plain_decoder.h"

namespace h264 {
namespace {

// Leaves a border of at least one sample on each side of an 8x8 block in the 10 rows, so a write
// outside the block shows when whole arrays are compared.
constexpr int kStride = 11, kOrigin = kStride + 1;

// Runs one random block through forward transform, division and restoration of a tier. Each stage
// is judged by itself, and each takes the checked result of the one before, so the first failing
// assertion names the faulty stage.
template <class Pel, int N>
void check_block(SimdTier tier, int depth, std::mt19937& random) {
  const ReencodeKernelSet<Pel>& kernels = reencode_kernel_set<Pel>(tier, depth);
  const int max = (1 << depth) - 1, qp = random() % 52, weight = 4 + random() % 60;
  const bool extreme = random() % 4 == 0;
  std::array<Pel, 10 * kStride> src, pred;
  for (auto* samples : {&src, &pred})
    for (Pel& sample : *samples)
      sample = static_cast<Pel>(extreme ? random() % 2 * max : random() % (max + 1));
  const auto level_scale = N == 4 ? plain_decoder::level_scale4x4 : plain_decoder::level_scale8x8;
  i32 factors[N * N], coefs[N * N], plain_coefs[N * N];
  for (int i = 0; i < N * N; ++i) factors[i] = level_scale(qp, i % N, i / N, weight) << qp / 6;

  // N / 8 turns the sizes 4 and 8 into the kernel indices 0 and 1.
  kernels.fdct[N / 8](coefs, &src[kOrigin], &pred[kOrigin], kStride);
  reencode_kernel_set<Pel>(SimdTier::Portable, depth)
      .fdct[N / 8](plain_coefs, &src[kOrigin], &pred[kOrigin], kStride);
  ASSERT_TRUE(std::ranges::equal(coefs, plain_coefs));

  // Whole-number forms of 2048 (4x4) or 8192 (8x8) over the combined gain of both transform
  // directions: 2048 / (4 * 5) = 102.4 gives 102.
  constexpr int kGain4x4[] = {128, 102, 102, 82};
  constexpr int kGain8x8[] = {128, 113, 205, 113, 113, 100, 181, 100, 205, 181, 328, 181, 113, 100, 181, 100};
  i16 levels[N * N];
  const bool any = kernels.quant_div[N / 8](levels, coefs, factors);
  int residual[N][N];
  for (int i = 0; i < N * N; ++i) {
    const int x = i % N, y = i / N, gain = N == 4 ? kGain4x4[y % 2 * 2 + x % 2] : kGain8x8[y % 4 * 4 + x % 4];
    // Adding factor - 1 before a division by twice the factor rounds to nearest, with exact halves
    // going towards zero. Gain 128, coefficient 16 and factor 160 give (2048 + 159) / 320 = 6.
    const int exact = (gain * coefs[i] + (coefs[i] < 0 ? -1 : 1) * (factors[i] - 1)) / (2 * factors[i]);
    ASSERT_EQ(levels[i], std::clamp(exact, -32767, 32767));
    residual[y][x] = plain_decoder::scaled(levels[i] * level_scale(qp, x, y, weight), qp, N == 4 ? 4 : 6);
  }
  ASSERT_EQ(any, std::ranges::count(levels, 0) < N * N);

  const i32 dc = static_cast<i32>(random() % 4001) - 2000;
  const bool dc_apart = N == 4 && random() % 2;
  // A DC value handed over apart is already scaled and replaces whatever levels[0] would have
  // given.
  if (dc_apart) residual[0][0] = dc;
  plain_decoder::Range range;
  plain_decoder::inverse(residual, range);
  // Must be copied before the kernel runs, because that adds the residual to pred in place.
  auto expected = pred;
  for (int i = 0; i < N * N; ++i) {
    const int at = kOrigin + i / N * kStride + i % N;
    expected[at] = static_cast<Pel>(std::clamp(pred[at] + residual[i / N][i % N], 0, max));
    // Only a fine quantiser keeps the result this near the source, and a DC value drawn at random
    // has nothing to do with the source.
    if (qp < 6 && weight <= 16 && depth == 8 && !dc_apart) {
      ASSERT_NEAR(expected[at], src[at], 3);  // the forward transform is the right one
    }
  }
  kernels.dequant_idct_add[N / 8](&pred[kOrigin], kStride, levels, factors, dc_apart ? &dc : nullptr);
  ASSERT_EQ(pred, expected);
}

TEST(Requant, EveryTierTransformsDividesAndRestoresExactly) {
  std::mt19937 random(1);
  // An ASSERT inside check_block leaves only that function, so the loop itself has to look for
  // failures.
  for (int t = 0; t <= static_cast<int>(simd_tier(0)); ++t)
    for (int round = 0; round < 400 && !HasFailure(); ++round) {
      const auto tier = static_cast<SimdTier>(t);
      check_block<u8, 4>(tier, 8, random);
      check_block<u8, 8>(tier, 8, random);
      check_block<u16, 4>(tier, 9 + round % 2, random);
      check_block<u16, 8>(tier, 9 + round % 2, random);
    }
}

TEST(Requant, HalfAStepRoundsTowardsZero) {
  // 3 * 64 / 128 is exactly 1.5 and goes to 1; with 127 the quotient is just above 1.5 and goes to
  // 2.
  EXPECT_EQ(quant_div_dc(3, 128), 1);
  EXPECT_EQ(quant_div_dc(-3, 128), -1);
  EXPECT_EQ(quant_div_dc(3, 127), 2);
}

}  // namespace
}  // namespace h264
