/*
 * Checks the tables that fill_quant_tables derives from scaling weights and the rows of them that
 * set_chroma_quant selects. One test quantises and restores sample coefficients in plain
 * arithmetic at each QP and position, and holds the error against the step. The others compare
 * single multipliers, scales and rounding offsets with known numbers, and compare selected rows by
 * address, so the tables have to outlive the parameters that point into them.
 */
#include "transform/quant_tables.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>

namespace h264 {
namespace {

std::unique_ptr<QuantTables> tables_for(const ScalingWeights& w, int optimization = 0) {
  auto t = std::make_unique<QuantTables>();
  fill_quant_tables(*t, w, optimization);
  return t;
}

// What a transform and its inverse make of a coefficient: the product of both directions' gains.
double gain(int n, int x, int y) {
  static const double of4[4] = {4, 5, 4, 5};
  static const double odd = 289.0 / 32, of8[8] = {8, odd, 5, odd, 8, odd, 5, odd};
  return n == 4 ? of4[x] * of4[y] : of8[x] * of8[y];
}

// A decoder proves the scales; only this proves the multipliers that go with them.
TEST(QuantTables, RestoreEveryCoefficientWithinAStep) {
  ScalingWeights weights = flat_scaling();
  for (int i = 0; i < 16; ++i) weights.w4x4[3][i] = static_cast<u8>(10 + i);  // inter: uneven in x and y
  for (int i = 0; i < 64; ++i) weights.w8x8[1][i] = static_cast<u8>(10 + i);
  const auto t = tables_for(weights);
  for (int qp = 0; qp < 52; ++qp) {
    // Walks 80 positions for intra and then 80 for inter, the 16 of a 4x4 block before the 64 of
    // an 8x8 one: at = 100 is inter, n = 8, i = 4.
    for (int at = 0; at < 2 * 80; ++at) {
      const int inter = at / 80, n = at % 80 < 16 ? 4 : 8, i = n == 4 ? at % 80 : at % 80 - 16;
      const int x = i % n, y = i / n, m = qp % 6;
      // The 4x4 tables stand column by column with eight entries to a column, the 8x8 tables row
      // by row.
      const int entry = n == 4 ? 8 * x + y : 8 * y + x;
      const i64 mul = n == 4 ? t->mul4x4[0][inter][m][entry] : t->mul8x8[inter][m][entry];
      const i64 scale = n == 4 ? t->scale4x4[0][inter][m][entry] : t->scale8x8[inter][m][entry];
      const i64 offset = n == 4 ? t->round4x4[0][qp][0] : t->round8x8[0][qp][0];
      const int shift = qp / 6 + (n == 4 ? 15 : 16);
      // Restored values are 64 times the residual, since the inverse transform ends in a shift by
      // 6; hence 64 * c / gain below. A weight of 16 at QP 0, position 0, has scale 160 and step
      // 10.
      const double step = std::ldexp(static_cast<double>(scale), qp / 6 - (n == 4 ? 4 : 6));
      for (int c : {0, 1, 7, 60, 333, 2048, 9000}) {
        const double restored = static_cast<double>((c * mul + offset) >> shift) * step;
        ASSERT_LE(std::abs(restored - 64 * c / gain(n, x, y)), step)
            << n << "x" << n << " at " << x << ", " << y << " QP " << qp << " coefficient " << c;
      }
    }
  }
}

TEST(QuantTables, FollowTheScalingLists) {
  ScalingWeights w = flat_scaling();
  w.w4x4[0][0] = 32;
  w.w4x4[0][1] = 1;  // column 1, row 0
  const auto t = tables_for(w);
  // Twice the flat weight of 16 halves the multiplier, 13107 to 6553, and doubles the scale, 160
  // to 320.
  EXPECT_EQ(t->mul4x4[0][0][0][0], 6553);
  EXPECT_EQ(t->scale4x4[0][0][0][0], 320);
  EXPECT_EQ(t->mul4x4[0][0][0][8], 65500) << "a multiplier stays within 16 bits";
  EXPECT_EQ(t->mul4x4[0][1][0][0], 13107);
  EXPECT_EQ(t->scale4x4[1][0][0][4], 160) << "each column is held twice";
}

TEST(QuantTables, RoundAsQuantOptimizationAsks) {
  const auto plain = tables_for(flat_scaling()), tuned = tables_for(flat_scaling(), 2);
  EXPECT_EQ(plain->round4x4[kRoundIntraInI][0][5], 10912u);
  EXPECT_EQ(plain->round4x4[kRoundIntraInPB][0][5], 5456u);
  // At QP 51 the shift is 15 + 8 = 23, and 341 << 13 is about a third of 1 << 23. The cap tested
  // below, 1 << 19, is a sixteenth.
  const int third = (341 << 13) / 2 * 89 / 146;  // QP 51, position 3, 3
  EXPECT_EQ(tuned->round4x4[kRoundInterInP][51][15], static_cast<u32>(third));
  EXPECT_EQ(tuned->round4x4[kRoundInterInB][51][15], 1u << (13 + 10 - 4)) << "capped";
}

TEST(QuantTables, ChromaRowsFollowTheChromaQp) {
  const auto t = tables_for(flat_scaling());
  QuantParams p{};
  // An offset of -12 and the 6 * 2 that ten-bit depth adds cancel out, which leaves QP 0.
  set_chroma_quant(p, *t, {10, true, false, false}, 0, 0, -12);
  EXPECT_EQ(p.qp_div6, 0);
  EXPECT_EQ(p.quant_mul[0], t->mul4x4[1][0][0]);
  // 51 + 12 is held at 51, which maps to chroma QP 39. The DC rows work at 39 + 3 = 42, hence
  // remainder 0.
  set_chroma_quant(p, *t, {8, true, true, true}, 1, 51, 12);
  EXPECT_EQ(p.qp_div6, 39 / 6);
  EXPECT_EQ(p.dc_qp_div6, 42 / 6);
  EXPECT_EQ(p.quant_mul[1], t->mul4x4[2][1][39 % 6]);
  EXPECT_EQ(p.dc_quant_mul[1], t->mul4x4[2][1][0]);
  EXPECT_EQ(p.round_offset[1], t->round4x4[kRoundInterInB][39]);
}

}  // namespace
}  // namespace h264
