// The integer taps of scaling and chroma resampling.
#include "convert/filter_bank.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace h264 {
namespace {

using Numbers = std::vector<int>;

// Pins down the weight functions, compares a few banks tap by tap with known lists, then sweeps
// ratios and positions and holds each bank to the limits of the kernels' arithmetic. The builders
// scaler and resampler feed every bank test; starts and taps flatten the phases into lists that
// can be compared, and expect_sound picks its limits by whether bits exceeds 8.
PolyphaseTable scaler(int from, int to, int bits = 8) {
  return cc_build_scaler_bank(from, to, bits, CExtAllacator());
}

PolyphaseTable resampler(bool up, int factor, int bits, WeightFunction weight = cc_weight_bicubic) {
  return cc_build_resample_bank({up, factor, cc_default_resample_positions(up, factor), weight, false}, bits,
                                CExtAllacator());
}

Numbers starts(const PolyphaseTable& bank) {
  Numbers all;
  for (const FilterPhase& phase : bank.phases) all.push_back(phase.start);
  return all;
}

Numbers taps(const PolyphaseTable& bank) {
  Numbers all;
  for (const FilterPhase& phase : bank.phases)
    all.insert(all.end(), phase.taps.c, phase.taps.c + bank.tap_count);
  return all;
}

// What the kernels rely on.
void expect_sound(const PolyphaseTable& bank, int bits) {
  ASSERT_TRUE(bank.shift >= 1 && bank.shift <= (bits > 8 ? 15 : 7)) << bank.shift;
  for (int p = 0; p < bank.phase_count(); ++p) {
    const i16* c = bank.phases[p].taps.c;
    int sum = 0, magnitudes = 0;
    // Runs over kMaxTaps and not bank.tap_count, so anything left in the unused places would spoil
    // the sum.
    for (int k = 0; k < kMaxTaps; ++k) {
      sum += c[k];
      magnitudes += std::abs(c[k]);
      // A pair sum of 128 times a sample of 255 is 32640 and fits a signed 16-bit lane; 129 would
      // give 32895 and not fit. The index k ^ 1 is the other tap of the pair: 0 with 1, 2 with 3.
      ASSERT_TRUE(bits > 8 || (std::abs(c[k]) < 128 && c[k] + c[k ^ 1] <= 128))
          << "a pair of bytes saturates";
    }
    // An exact sum keeps flat areas unchanged: at shift 6 a level of 200 gives (200 * 64 + 32) >>
    // 6 = 200.
    ASSERT_EQ(sum, 1 << bank.shift);
    // At 8 bits, 255 * 255 = 65025 still fits an unsigned 16-bit lane; at 16 bits, 65535 * 65535
    // fits an unsigned 32-bit one.
    ASSERT_LT(magnitudes, bits > 8 ? 65536 : 256);
    // At the last phase, p + 1 reaches into the next period, so the windows mustn't step back
    // there either.
    ASSERT_LE(bank.first_sample(p), bank.first_sample(p + 1));
  }
}

TEST(FilterBank, WeightFunctions) {
  const struct {
    ScaleFilter filter;
    // A curve needn't be 1 at the centre, as Mitchell and Quadratic show; the bank's taps are made
    // to sum to 1 << shift regardless. The raw values 6 and -1 expect the bicubic curve.
    double at[4];  // 0, 0.5, 1.5, 2
  } kCases[] = {{ScaleFilter::Bicubic, {1, 0.5625, -0.0625, 0}},
                {ScaleFilter::Lanczos2, {1, 0.573159, -0.063684, 0}},
                {ScaleFilter::Mitchell, {0.888889, 0.534722, -0.034722, 0}},
                {ScaleFilter::Quadratic, {0.5, 0.4375, 0.0625, 0}},
                {ScaleFilter::GaussNarrow, {1, 0.707107, 0.044194, 0.003906}},
                {ScaleFilter::GaussWide, {1, 0.907126, 0.415919, 0.210224}},
                {ScaleFilter{6}, {1, 0.5625, -0.0625, 0}},
                {ScaleFilter{-1}, {1, 0.5625, -0.0625, 0}}};
  for (const auto& c : kCases)
    for (int i = 0; const double x : {0.0, 0.5, 1.5, 2.0})
      EXPECT_NEAR(cc_select_scale_filter(c.filter)(x), c.at[i++], 1e-6)
          << static_cast<int>(c.filter) << " at " << x;
}

// The two banks for doubling chroma show what depth changes: the 10-bit taps 3712 and 14208,
// divided by 256, are 14.5 and 55.5, which the 8-bit bank holds as 15 and 56.
TEST(FilterBank, KnownBanks) {
  const struct {
    PolyphaseTable bank;
    int shift;
    Numbers starts, taps;
  } kCases[] = {
      {scaler(720, 720), 4, {-3}, {0, 0, 0, 16, 0, 0, 0, 0}},
      {scaler(2160, 1080), 6, {-2}, {-4, 9, 27, 28, 9, -4, -2, 1}},
      {scaler(720, 1440), 5, {-3, -2}, {0, -2, 9, 28, -4, 1, 0, 0, 1, -4, 28, 9, -2, 0, 0, 0}},
      {scaler(64, 8), 7, {0}, {14, 15, 17, 18, 18, 17, 15, 14}},
      {resampler(true, 2, 8), 6, {-2, -1}, {-2, 15, 56, -5, -5, 56, 15, -2}},
      {resampler(true, 2, 10), 14, {-2, -1}, {-384, 3712, 14208, -1152, -1152, 14208, 3712, -384}},
      {resampler(false, 2, 8), 6, {-1}, {-4, 36, 36, -4}},
      {resampler(false, 4, 8), 6, {0}, {-4, 36, 36, -4}},
      {resampler(true, 1, 8, cc_weight_gauss_wide), 6, {-1}, {16, 32, 16}},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(c.bank.shift, c.shift);
    EXPECT_EQ(starts(c.bank), c.starts);
    EXPECT_EQ(taps(c.bank), c.taps);
  }
  EXPECT_EQ(starts(scaler(5, 4)), (Numbers{-2, -1, 0, 0}));
  EXPECT_EQ(starts(resampler(true, 4, 8)), (Numbers{-2, -2, -1, -1}));
}

TEST(FilterBank, RoundingErrorsGoToTheOutermostTaps) {
  const struct {
    // In the first case the taps sum to 23. Both outermost nonzero taps rise by 1, which
    // overshoots 24, and a 9 in the middle gives 1 back. Zeros stay zero.
    PhaseTaps<i16> taps;
    int target;
    Numbers fixed;
  } kCases[] = {{{{0, 2, 9, 9, 3, 0}}, 24, {0, 3, 8, 9, 4, 0}},  // one short
                {{{0, 2, 9, 9, 3, 0}}, 22, {0, 2, 8, 9, 3, 0}},
                {{{1, 0, 9, 9, 3, 1}}, 19, {0, 0, 8, 9, 2, 0}},
                {{{1, 0, 9, 0, 0, 1}}, 17, {2, 0, 13, 0, 0, 2}}};  // the last one takes the rest
  for (auto c : kCases) {
    cc_fix_tap_sum(c.taps, 6, c.target);
    EXPECT_EQ(Numbers(c.taps.c, c.taps.c + 6), c.fixed);
  }
}

TEST(FilterBank, ScalerBanksOfAnyRatioFitTheLanes) {
  for (const int bits : {8, 16})
    for (int from = 1; from < 400; from += 1 + from / 8)
      for (const int to : {1, 2, 7, 30, 64}) {
        SCOPED_TRACE(testing::Message() << from << " to " << to << " at " << bits);
        expect_sound(scaler(from, to, bits), bits);
      }
}

// The extremes leave some phases no weight at all.
TEST(FilterBank, ResampleBanksAtAnyPositionFitTheLanes) {
  for (const int bits : {8, 16})
    for (int filter = 0; filter <= static_cast<int>(ScaleFilter::GaussWide); ++filter)
      for (const int factor : {-4, -2, 1, 2, 4, 8})
        for (float source = -0.5f; source <= 1.5f; source += 0.25f)
          for (const float destination : {-0.5f, -0.2f, 0.0f, 0.25f, 0.5f}) {
            SCOPED_TRACE(testing::Message()
                         << filter << " by " << factor << " from " << source << " to " << destination);
            // A negative factor in the loop stands for a reduction; the request holds direction
            // and size apart.
            const ResampleFilter request = {factor > 0,
                                            std::abs(factor),
                                            {source, destination},
                                            cc_select_scale_filter(ScaleFilter{filter}),
                                            false};
            expect_sound(cc_build_resample_bank(request, bits, CExtAllacator()), bits);
          }
}

}  // namespace
}  // namespace h264
