// Every processor tier against the portable kernels, to the bit.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "kernels/intra_pred.h"
#include "kernels/kernel_table.h"
#include "runtime/cpu.h"

namespace h264 {
namespace {

constexpr int kStride = 61;  // odd, and unlike the 16 of current blocks and predictions
constexpr int kHeights[] = {4, 8, 16};

// Count stands last so that its value, 4, is the number of kinds that run() steps through. Flat
// has no case of its own below and is filled by the default branch.
enum class Content { Random, Extremes, SixTapPeaks, Flat, Count };

// Three unrelated blocks of samples, each at an odd address with room round it.
template <class Pel>
struct Inputs {
  std::vector<Pel> planes[3];
  // These point into planes, so a copied Inputs would still read the original's samples. Tests
  // take it by reference.
  const Pel *a, *b, *c;
  std::mt19937 random;
  int depth;

  Inputs(Content content, int bits, unsigned seed) : random(seed), depth(bits) {
    for (auto& plane : planes) {
      plane.resize(kStride * 64);
      // max has all its low bits set, 1023 at 10 bits, so masking a random number with it gives a
      // value from 0 to max. flat is drawn once for each plane, not for each sample.
      const int max = (1 << bits) - 1, flat = int(random()) & max;
      for (size_t i = 0; i < plane.size(); ++i) {
        // Where taps are positive in both directions, or negative in both, the centre sample peaks.
        const bool x_peak = (0x2D >> (i % kStride % 6)) & 1, y_peak = (0x2D >> (i / kStride % 6)) & 1;
        switch (content) {
          case Content::Random:
            plane[i] = Pel(random() & max);
            break;
          case Content::Extremes:
            // With only 0 and max in both blocks, differences reach max in either direction, which
            // is where intermediate sums that are too narrow overflow.
            plane[i] = Pel((random() & 1) * max);
            break;
          case Content::SixTapPeaks:
            // 0x2D is 101101 in binary: bits 0, 2, 3 and 5 match the positive taps of the filter
            // 1, -5, 20, 20, -5, 1, and bits 1 and 4 the negative ones. Column 1 with row 4 gives
            // max, column 1 with row 0 gives 0.
            plane[i] = Pel(x_peak == y_peak ? max : 0);
            break;
          default:
            plane[i] = Pel(flat);
        }
      }
    }
    a = &planes[0][9 * kStride + 9];
    b = &planes[1][9 * kStride + 11];
    c = &planes[2][9 * kStride + 8];
  }
  // Both ends can be drawn: pick(-8, 8) takes a remainder by 17 and adds it to -8.
  int pick(int low, int high) { return low + int(random() % unsigned(high - low + 1)); }
};

template <class Pel>
struct Pair {
  // plain holds the portable kernels that serve as the reference, fast those of the tier under
  // test, both for the same bit depth.
  const KernelTable<Pel>&plain, &fast;
  const KernelTableIntra<Pel>&plain_intra, &fast_intra;
};

// Runs a kernel of both tables into buffers full of a marker and compares them whole, so that a stray write
// shows as well as a wrong sample.
template <class T, class Table, class Run>
void expect_same_output(const Table& plain, const Table& fast, Run run) {
  // The output starts at element 35, so writes before it are caught too, and 2016 elements remain
  // from there on. Tests that place several results in one buffer must stay within that.
  std::vector<T> want(2048 + 3, T(0x5A)), got = want;
  // run is called once for each table and must do the same work both times. Random parameters
  // therefore have to be drawn before this function is called; a draw inside run would give the
  // two kernels different arguments.
  run(plain, &want[35]);
  run(fast, &got[35]);
  const auto [w, g] = std::mismatch(want.begin(), want.end(), got.begin());
  if (w != want.end()) {
    // The position is counted from the pointer the kernel received, so a negative one means a
    // write ahead of the output. Only the first difference is reported.
    ADD_FAILURE() << "element " << w - want.begin() - 35 << " is " << int(*g) << " instead of " << int(*w);
  }
}

class Tiers : public testing::TestWithParam<std::tuple<SimdTier, int>> {
 protected:
  void SetUp() override {
    // Skipping in SetUp keeps the test body from running, so kernels of a tier above the
    // processor's are not executed. The comparison relies on SimdTier values rising with the tier.
    if (std::get<0>(GetParam()) > simd_tier(0)) GTEST_SKIP() << "not on this processor";
  }

  // test(tables, inputs) for every kind of content, with the sample type of the depth.
  template <class Test>
  void each_input(Test test) {
    const int depth = std::get<1>(GetParam());
    // The test is a generic lambda that deduces Pel from its arguments, so its body must compile
    // for both sample types.
    if (depth == 8) {
      run<u8>(depth, test);
    } else {
      run<u16>(depth, test);
    }
  }

 private:
  template <class Pel, class Test>
  void run(int depth, Test test) {
    // Four kinds of content with six seeds make 24 inputs. HasFailure() ends the loop after the
    // first input that fails, which keeps one broken kernel from flooding the log.
    const SimdTier tier = std::get<0>(GetParam());
    const Pair<Pel> tables{kernel_table<Pel>(SimdTier::Portable, depth), kernel_table<Pel>(tier, depth),
                           kernel_table_intra<Pel>(SimdTier::Portable, depth),
                           kernel_table_intra<Pel>(tier, depth)};
    for (int content = 0; content < int(Content::Count); ++content) {
      for (unsigned seed = 0; seed < 6 && !HasFailure(); ++seed) {
        // The trace names the content and the seed, which together with the depth in the test's
        // name determine how Inputs is filled.
        SCOPED_TRACE("content " + std::to_string(content) + " seed " + std::to_string(seed));
        Inputs<Pel> inputs(Content(content), depth, seed);
        test(tables, inputs);
      }
    }
  }
};

std::string case_name(const testing::TestParamInfo<std::tuple<SimdTier, int>>& info) {
  // Indexed by the number of the tier, so the order must follow SimdTier; "portable" holds its
  // place although it is not instantiated below. Googletest accepts only letters, digits and
  // underscores here, as in avx2_10bit.
  const char* const names[] = {"portable", "sse2", "sse41", "avx2"};
  return std::string(names[int(std::get<0>(info.param))]) + "_" + std::to_string(std::get<1>(info.param)) +
         "bit";
}

// Three tiers by three depths give nine cases for each test. Portable is left out because it is
// what the others are compared with.
INSTANTIATE_TEST_SUITE_P(Kernels, Tiers,
                         testing::Combine(testing::Values(SimdTier::Sse2, SimdTier::Sse41, SimdTier::Avx2),
                                          testing::Values(8, 9, 10)),
                         case_name);

// Offer by offer, with the portable kernels for single places.
template <class Pel>
int best_offer_in_turn(const KernelTable<Pel>& plain, int shape, const Inputs<Pel>& in,
                       const std::vector<SearchOffer>& offers, SearchScore& score) {
  int best = -1;
  // The search goes on while the best sum is not yet below enough. With enough = 0 it reaches the
  // end of the list, since a sum cannot drop below 0.
  for (size_t i = 0; i < offers.size() && score.best >= score.enough; ++i) {
    u16 parts[4];
    const int sum = int(plain.sad_s16[shape](in.a, in.b + offers[i].offset, kStride, parts)) + offers[i].rate;
    // The minima take in each offer that is measured, even one whose sum loses, so this has to
    // come before the continue.
    if (shape == search_shape(16, 16)) plain.track_partition_minima(parts, score.minima);
    // A tie keeps the earlier offer: from a best of 100, sums of 120, 90, 90 return index 1. If no
    // offer beats the starting best, the result is -1.
    if (sum >= score.best) continue;
    score.best = sum;
    best = int(i);
  }
  return best;
}

TEST_P(Tiers, ListsOfOffers) {
  each_input([]<class Pel>(const Pair<Pel>& t, Inputs<Pel>& in) {
    for (int shape = 0; shape < 4; ++shape) {
      std::vector<SearchOffer> offers(in.pick(1, 20));
      // At most 8 rows and 8 columns away from b, which lies at row 9, column 11, so the blocks
      // stay inside the plane.
      for (SearchOffer& o : offers) o = {in.pick(-8, 8) * kStride + in.pick(-8, 8), in.pick(0, 3)};
      // 1 << 28 is above any possible sum; 256 samples at 10 bits give at most 256 * 1023 = 261888
      // plus the rate.
      SearchScore start{1 << 28, 0, {}};
      std::fill_n(start.minima, 8, u16{0xffff});
      SearchScore half = start;
      // The half is rounded up, 3 offers out of 5 and 1 out of 1, so it is not empty. Below,
      // half.best + 1 is the limit because the search stops only when best is less than enough,
      // hence at half.best or lower.
      best_offer_in_turn(t.plain, shape, in, {offers.begin(), offers.end() - offers.size() / 2}, half);
      // To the end; up to a sum that the first half reaches; with that sum to beat.
      for (auto [best, enough] : {std::pair{start.best, 0}, {start.best, half.best + 1}, {half.best, 0}}) {
        // The portable best_offer is checked as well, since the reference here is the loop over
        // single offers and not that kernel.
        for (const KernelTable<Pel>* table : {&t.plain, &t.fast}) {
          SearchScore want = start;
          want.best = best;
          want.enough = enough;
          SearchScore got = want;
          EXPECT_EQ(best_offer_in_turn(t.plain, shape, in, offers, want),
                    table->best_offer[shape](in.a, in.b, kStride, offers.data(), int(offers.size()), got));
          EXPECT_EQ(want.best, got.best);
          EXPECT_TRUE(std::ranges::equal(want.minima, got.minima));
        }
      }
    }
  });
}

TEST_P(Tiers, EightSubSamplePredictions) {
  each_input([]<class Pel>(const Pair<Pel>& t, Inputs<Pel>& in) {
    SamplePair pairs[8];
    // These are offsets in samples from b, so a block may start in any column, not just at aligned
    // ones.
    for (SamplePair& p : pairs) p = {i16(in.pick(-200, 600)), i16(in.pick(-200, 600))};
    for (int w : {8, 16})
      for (int h : {8, 16})
        for (int averaged = 0; averaged < 2; ++averaged)
          for (const KernelTable<Pel>* table : {&t.plain, &t.fast}) {
            u32 sads[8];
            table->sad_of_eight[averaged][search_shape(w, h)](in.a, in.b, pairs, sads);
            for (int i = 0; i < 8; ++i) {
              // Without averaging, both pointers name the same block. Its mean with itself is the
              // block unchanged, so the one avg kernel serves as reference for both cases.
              const Pel *first = in.b + pairs[i].first, *second = averaged ? in.b + pairs[i].second : first;
              EXPECT_EQ(t.plain.sad.avg[w / 8](in.a, first, second, 16, kHalfpelStride, h), sads[i]);
            }
          }
  });
}

TEST_P(Tiers, DistortionMeasures) {
  each_input([]<class Pel>(const Pair<Pel>& t, Inputs<Pel>& in) {
    // The three sets have the same members, so a pointer to member lets one loop body cover them.
    for (auto set : {&KernelTable<Pel>::sad, &KernelTable<Pel>::ssd, &KernelTable<Pel>::satd}) {
      const auto &plain = t.plain.*set, &fast = t.fast.*set;
      for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(plain.packed[i](in.a, in.b), fast.packed[i](in.a, in.b));
        for (int h : kHeights) {
          // Index 2 is the width 16, as w / 8 in the test above shows, and H.264 has no 16x4
          // block.
          if (i == 2 && h < 8) continue;
          // The two strides differ in each call, 16 and 61 here, 61 and 19 below, so a kernel that
          // mixes them up gives another result.
          EXPECT_EQ(plain.h[i](in.a, in.b, 16, kStride, h), fast.h[i](in.a, in.b, 16, kStride, h));
          EXPECT_EQ(plain.avg[i](in.a, in.b, in.c, kStride, 19, h),
                    fast.avg[i](in.a, in.b, in.c, kStride, 19, h));
        }
      }
    }
    // A picture's row measured as one tall block, and a row too short for one.
    EXPECT_EQ(t.plain.ssd.h[1](in.a, in.b, 8, 8, 120), t.fast.ssd.h[1](in.a, in.b, 8, 8, 120));
    // With width 8 and stride 8 the call above covers 8 * 120 = 960 samples in a row. No rows at
    // all must give 0.
    EXPECT_EQ(t.fast.ssd.h[1](in.a, in.b, 8, 8, 0), 0u);
  });
}

TEST_P(Tiers, MotionSearchMeasures) {
  each_input([]<class Pel>(const Pair<Pel>& t, Inputs<Pel>& in) {
    for (int i = 0; i < 4; ++i) {
      expect_same_output<u16>(t.plain, t.fast, [&](const KernelTable<Pel>& k, u16* out) {
        const u32 sum = k.sad_s16[i](in.a, in.b, kStride, out);
        // The returned sum goes into the compared buffer beside the partial sums. It can exceed 16
        // bits, so it is split: 261888 becomes 65280 and 3.
        out[8] = u16(sum);
        out[9] = u16(sum >> 16);
      });
      // The rounding term below, (1 << shift) >> 1, is half the divisor: 16 for shift 5, and 0 for
      // shift 0, where nothing is rounded.
      const int w = in.pick(-20, 30), o = in.pick(-128, 127), shift = in.pick(0, 5);
      expect_same_output<u16>(t.plain, t.fast, [&](const KernelTable<Pel>& k, u16* out) {
        out[8] = u16(k.wsad[i](in.a, in.b, kStride, out, w, o, (1 << shift) >> 1, shift));
      });
    }
  });
}

TEST_P(Tiers, BlockStatistics) {
  each_input([]<class Pel>(const Pair<Pel>& t, Inputs<Pel>& in) {
    for (int i = 0; i < 3; ++i) EXPECT_EQ(t.plain.mad_16x16[i](in.a), t.fast.mad_16x16[i](in.a));
    // Each length is 8 more than a multiple of 64, such as 1928 = 30 * 64 + 8, so a loop over 16
    // or 32 samples leaves a tail.
    for (int n : {8, 72, 264, 1928}) {
      EXPECT_EQ(t.plain.row_sad_value(in.a, 77, n), t.fast.row_sad_value(in.a, 77, n));
    }
    expect_same_output<u32>(t.plain, t.fast, [&](const KernelTable<Pel>& k, u32* out) {
      k.minmax_mean_16x16(in.a, out, out + 1);
    });
    expect_same_output<u16>(t.plain, t.fast, [&](const KernelTable<Pel>& k, u16* out) {
      // The old minima run from 0 to 63000, so new costs can win in some places and lose in
      // others.
      for (int i = 0; i < 8; ++i) out[i] = u16(9000 * i);
      // At 10 bits 1023 * 64 = 65472 still fits into 16 bits, which brings the costs close to the
      // top of the range.
      const u16 costs[4] = {u16(in.a[0] * 64), u16(in.a[1] * 64), u16(in.a[2] * 64), 65000};
      k.track_partition_minima(costs, out);
    });
    // Working space handed to both kernels in turn; the test compares only what they return.
    std::vector<u32> sums(5 * 22);
    for (int w : {8, 15, 22}) {
      EXPECT_EQ(t.plain.ssim_8x8(in.a, in.b, w, 21, kStride, w & 1, sums.data()),
                t.fast.ssim_8x8(in.a, in.b, w, 21, kStride, w & 1, sums.data()));
    }
  });
}

TEST_P(Tiers, Transforms) {
  each_input([]<class Pel>(const Pair<Pel>& t, Inputs<Pel>& in) {
    using Coef = typename KernelTable<Pel>::Coef;
    i16 samples[64], residual[64];
    u16 weights[64];
    Coef coef[64];
    for (int i = 0; i < 64; ++i) {
      samples[i] = i16(in.a[i]);
      // Signed differences from -max to max, whereas samples holds values from 0 up. The forward
      // transform is tried with both.
      residual[i] = i16(in.a[i] - in.b[i]);
      weights[i] = u16(in.random());
    }
    for (const i16* source : {samples, residual}) {
      expect_same_output<Coef>(t.plain, t.fast,
                               [&](const KernelTable<Pel>& k, Coef* out) { k.fdct_8x8(source, out); });
    }
    // The portable coefficients feed both tables from here on, so an error in a fast forward
    // transform does not spread to the checks that follow.
    t.plain.fdct_8x8(samples, coef);
    EXPECT_EQ(t.plain.weighted_coef_sum_8x8(coef), t.fast.weighted_coef_sum_8x8(coef));
    expect_same_output<u32>(t.plain, t.fast, [&](const KernelTable<Pel>& k, u32* out) {
      k.accumulate_coef_energy_16x16(coef, out);
    });
    // The inverse writes 16-bit values, so it gets smaller coefficients. The division drops the
    // remainder toward zero: -7 becomes 0.
    for (Coef& c : coef) c = Coef(c / 8);
    expect_same_output<i16>(t.plain, t.fast,
                            [&](const KernelTable<Pel>& k, i16* out) { k.idct_8x8(out, coef); });
    expect_same_output<i16>(t.plain, t.fast, [&](const KernelTable<Pel>& k, i16* out) {
      k.residual_16x16(in.a, in.b, out, kStride);
    });
    EXPECT_EQ(t.plain.residual_8x8_cost(in.a, in.b, kStride, 8, weights),
              t.fast.residual_8x8_cost(in.a, in.b, kStride, 8, weights));
  });
}

TEST_P(Tiers, Interpolation) {
  each_input([]<class Pel>(const Pair<Pel>& t, Inputs<Pel>& in) {
    for (int kind = 0; kind < 9; ++kind) {
      // The two low bits are the two offset arguments, so 0 to 3 cover each combination of 0 and
      // 1.
      for (int offsets = 0; offsets < 4; ++offsets) {
        for (int h : {4, 8, 16}) {
          for (int wide : {0, 1}) {
            expect_same_output<Pel>(t.plain, t.fast, [&](const KernelTable<Pel>& k, Pel* out) {
              k.luma_qpel[wide][kind](out, in.a, h, kStride, offsets & 1, offsets >> 1);
            });
          }
        }
      }
    }
    // The 64 values are the 8 by 8 eighth-sample positions. The height follows from fraction / 3 %
    // 4, evaluated before the shift: fraction 10 gives 2 << 3 = 16 rows at position 2, 1.
    for (int fraction = 0; fraction < 64; ++fraction) {
      for (int width = 0; width < 3; ++width) {
        expect_same_output<Pel>(t.plain, t.fast, [&](const KernelTable<Pel>& k, Pel* out) {
          k.chroma_mc[width](out, in.a, 2 << fraction / 3 % 4, kStride, fraction & 7, fraction >> 3);
        });
      }
    }
  });
}

TEST_P(Tiers, HalfSamplePlanes) {
  each_input([]<class Pel>(const Pair<Pel>& t, Inputs<Pel>& in) {
    const int sizes[][2] = {{18, 16}, {16, 16}, {16, 8}, {8, 16}, {8, 8}, {22, 2}};
    for (const auto& [w, h] : sizes) {
      // Each row of 128 holds four planes side by side, 32 columns apiece.
      std::vector<Pel> want(128 * (h + 7), Pel(0x5A)), got = want;
      t.plain.halfpel_planes(in.a, want.data(), w, h, kStride);
      t.fast.halfpel_planes(in.a, got.data(), w, h, kStride);
      // Whole vectors may fill columns beyond the defined ones, but no row that stays empty.
      for (int row = 0; row < h + 7; ++row) {
        for (int plane = 0; plane < 4; ++plane) {
          // For w = 16 and h = 8, planes 0 and 1 are compared over 18 columns in rows 0 to 13,
          // planes 2 and 3 in rows 2 to 10. In other rows all 32 columns have to match, the last
          // row included.
          const bool defined = plane < 2 ? row < h + 6 : row >= 2 && row <= h + 2;
          const auto begin = 128 * row + 32 * plane;
          const auto end = begin + (defined ? w + 2 : 32);
          // The end is formed by pointer arithmetic because for the last plane of the last row it
          // is one past the vector, where want[end] would be out of range.
          ASSERT_TRUE(std::equal(&want[begin], &want[0] + end, &got[begin])) << row << " " << plane;
        }
      }
    }
  });
}

TEST_P(Tiers, CopiesAndAverages) {
  each_input([]<class Pel>(const Pair<Pel>& t, Inputs<Pel>& in) {
    for (int i = 0; i < 3; ++i) {
      expect_same_output<Pel>(t.plain, t.fast,
                              [&](const KernelTable<Pel>& k, Pel* out) { k.copy[i](out, in.a); });
      for (int h : kHeights) {
        expect_same_output<Pel>(t.plain, t.fast, [&](const KernelTable<Pel>& k, Pel* out) {
          k.copy_h[i](out, in.a, 21, kStride, h);
          // 600 is beyond the at most 16 rows of 21 written by copy_h. The next call uses this
          // result as source and destination at once, so averaging in place is covered.
          k.avg_h[i](out + 600, in.a, in.b, 21, kStride, h);
          k.avg_h[i](out + 600, out + 600, in.c, 21, 21, h);
        });
      }
    }
  });
}

TEST_P(Tiers, WeightedPrediction) {
  each_input([]<class Pel>(const Pair<Pel>& t, Inputs<Pel>& in) {
    // Offsets grow with the bit depth: at 10 bits -128 to 127 becomes -512 to 508.
    const int scale = 1 << (in.depth - 8);
    const int weights[][2] = {{1, 1},   {1, 0},      {32, 32},   {-128, 127},
                              {127, 1}, {127, -128}, {-64, -64}, {0, 0}};
    for (int shift = 0; shift < 8; ++shift) {
      for (const auto& pair : weights) {
        const int w0 = pair[0], w1 = pair[1];
        // Of the pairs above only {127, 1} adds up to 128.
        if (shift == 7 && w0 + w1 == 128) continue;  // clause 8.4.2.3 rules it out
        const int o0 = in.pick(-128, 127) * scale, o1 = in.pick(-128, 127) * scale;
        const int round = (1 << shift) >> 1;
        for (int i = 0; i < 3; ++i) {
          // Drawn outside the lambda so that both tables get the same height.
          const int h = kHeights[in.random() % 3];
          expect_same_output<Pel>(t.plain, t.fast, [&](const KernelTable<Pel>& k, Pel* out) {
            // weight_uni works in place, so its block must first be filled with samples.
            k.copy_h[i](out, in.a, 16, kStride, h);
            k.weight_uni[i](out, h, 16, w0, o0, round, shift);
            k.copy_h[i](out + 600, in.c, kStride, kStride, h);
            // Two weighted samples are added, so the divisor is twice that of one: for shift 5 the
            // rounding term is 32 and the shift 6, against 16 and 5 for weight_uni.
            k.weight_bi[i](out + 600, out + 600, in.b, h, kStride, w0, o0, w1, o1, 1 << shift, shift + 1);
          });
        }
        // Row lengths are multiples of 8, from 8 to 240.
        const int n = 8 * in.pick(1, 30);
        expect_same_output<Pel>(t.plain, t.fast, [&](const KernelTable<Pel>& k, Pel* out) {
          k.row_weighted_pred(in.a, out, w1, o1, round, shift, n);
        });
      }
    }
  });
}

TEST_P(Tiers, IntraPredictors) {
  each_input([]<class Pel>(const Pair<Pel>& t, Inputs<Pel>& in) {
    using Table = KernelTableIntra<Pel>;
    Pel top[32], left[32];
    std::copy_n(in.a, 32, top);
    std::copy_n(in.b, 32, left);
    // Predictors receive top + 8 and left + 8, so element 7 is the corner sample in both arrays.
    // It has to agree, as a kernel may read it from either.
    left[7] = top[7];
    const auto check = [&](const auto& plain, const auto& fast) {
      for (size_t mode = 0; mode < std::size(plain); ++mode) {
        expect_same_output<Pel>(plain[mode], fast[mode],
                                [&](auto* predict, Pel* out) { predict(out, top + 8, left + 8); });
      }
    };
    // top and left are captured by reference, so the later calls see the borders written in the
    // loop at the end.
    const auto check_all = [&] {
      check(t.plain_intra.i16x16, t.fast_intra.i16x16);
      check(t.plain_intra.i8x8, t.fast_intra.i8x8);
      check(t.plain_intra.i4x4, t.fast_intra.i4x4);
      check(t.plain_intra.chroma420, t.fast_intra.chroma420);
      check(t.plain_intra.chroma422, t.fast_intra.chroma422);
      check(t.plain_intra.chroma444, t.fast_intra.chroma444);
      check(t.plain.pred_i8x8, t.fast.pred_i8x8);
      check(t.plain.pred_i16x16, t.fast.pred_i16x16);
    };
    check_all();

    for (int available = 0; available < 8; ++available) {
      expect_same_output<Pel>(t.plain_intra, t.fast_intra, [&](const Table& k, Pel* out) {
        // The borders are copied afresh for each run because the filter gets pointers into out
        // alone; what it leaves there is compared, along with the marker between the two copies.
        std::copy_n(top, 32, out);
        std::copy_n(left, 32, out + 40);
        k.filter_i8x8_refs(out + 8, out + 48, available & 1, available & 2, available & 4);
      });
    }
    expect_same_output<Pel>(t.plain_intra, t.fast_intra, [&](const Table& k, Pel* out) {
      k.load_src(out, in.c);
      // begin() must come first, since the kernels below receive nothing but this state.
      Intra4x4SadState<Pel> state;
      k.begin(state, top + 8, left + 8, in.c, out + 300);
      for (int mode = 0; mode < kIntraModeCountNxN; ++mode) {
        if (mode == kIntraDc) continue;
        const u32 sad = k.sad[mode](state);
        // Stores the prediction at out + 300, the address given to begin(). It is copied away
        // before the next mode, into slots 20 apart for 16 samples.
        k.store_pred(state);
        std::copy_n(out + 300, 16, out + 400 + 20 * mode);
        // Pel may have 8 bits, so the sum takes two elements: at most 16 * 255 = 4080, stored as
        // 240 and 15.
        out[700 + 2 * mode] = Pel(sad);
        out[701 + 2 * mode] = Pel(sad >> 8);
      }
    });

    // The steepest planes: a step in the middle of either side, up or down.
    for (int step = 0; step < 16; ++step) {
      for (int i = 0; i < 32; ++i) {
        const int max = (1 << in.depth) - 1;
        // Bits 0 and 1 of step shape the top, bits 2 and 3 the left. Index 16 is sample 8 of the
        // border and 12 is sample 4. Step 0 rises from 0 to max at sample 8, step 3 falls from max
        // to 0 at sample 4.
        top[i] = Pel((i < (step & 1 ? 12 : 16)) == bool(step & 2) ? max : 0);
        left[i] = Pel((i < (step & 4 ? 12 : 16)) == bool(step & 8) ? max : 0);
      }
      // The loop has just rewritten left[7], and the two sides may run in opposite directions, so
      // the corner is matched again.
      left[7] = top[7];
      check_all();
    }
  });
}

}  // namespace
}  // namespace h264
