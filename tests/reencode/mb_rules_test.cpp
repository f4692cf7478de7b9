// The numbers of the rules: factors, steering, requantising in B slices, and the search of I and P slices.
#include <gtest/gtest.h>

#include <memory>

#include "reencode/mb/requantise.h"
#include "reencode/mb/search.h"
#include "reencode/mb/steering.h"

namespace h264 {
namespace {

TEST(QpTables, FollowListsDepthAndOffsets) {
  const auto tables = std::make_unique<QpTables>();
  ScalingWeights lists = flat_scaling();
  tables->build(lists, 8, 12, -12);
  const QpFactors* intra = tables->of(true);
  EXPECT_EQ(intra[0].block4x4[0][0], 160);
  EXPECT_EQ(intra[0].block4x4[0][1], 208);
  EXPECT_EQ(intra[6].block4x4[0][5], 512);
  EXPECT_EQ(intra[0].block8x8[18], 512);
  EXPECT_EQ(intra[51].block4x4[1][0], 16 * 14 << 6);  // chroma QP 39
  EXPECT_EQ(intra[51].dc422[1], 16 * 10 << 7);
  EXPECT_EQ(intra[0].block4x4[2][0], 160);

  tables->build(lists, 10, 12, -12);
  EXPECT_EQ(intra[0].block4x4[0][0], 640);
  EXPECT_EQ(intra[0].block4x4[2][0], 160);
  lists.w4x4[3][1] = 8;
  tables->build(lists, 10, 12, -12);
  EXPECT_EQ(intra[0].block4x4[0][1], 832);
  EXPECT_EQ(tables->of(false)[0].block4x4[0][1], 416);
}

TEST(Steering, MovesTheIncreaseByWhatIsLeft) {
  // Of 100 macroblocks, 10 a row. With 50 done, `left` 1550 leaves 32 bits for each of the others, so that
  // the estimate is the base, 6, and 1 for each bit above 32 that a macroblock has taken.
  const struct {
    int done, used, left, current;
    bool ends_intra_row;
    int expected;
  } kCases[] = {
      {10, 9000, -5, 9, false, 6},  // the first row
      {50, 50 * 32, 1550, 6, false, 6}, {50, 50 * 33, 1550, 6, false, 6},   {50, 50 * 34, 1550, 6, false, 7},
      {50, 50 * 39, 1550, 6, false, 7}, {50, 50 * 40, 1550, 6, false, 8},   {50, 50 * 31, 1550, 6, false, 6},
      {50, 50 * 30, 1550, 6, false, 5}, {50, 50 * 25, 1550, 6, false, 5},   {50, 50 * 24, 1550, 6, false, 4},
      {50, 50 * 34, 1550, 6, true, 5},  {50, 50 * 99, 1550, 19, false, 20}, {50, 0, 1550, 1, false, 0},
      {91, 9000, 0, 3, false, 20},  // nothing left
      {92, 9000, 0, 3, false, 3},   // the last macroblocks
  };
  for (const auto& c : kCases) {
    QpSteering s = {0, c.used + c.left, 70, 100, c.done - 1, 6, 20, 128, c.current, 1000};
    EXPECT_EQ(reencode_mb_qp_control(s, 70 + c.used, 10, c.ends_intra_row), c.expected)
        << "case " << &c - kCases;
    EXPECT_EQ(s.qp_delta_cur, c.expected);
    EXPECT_EQ(s.qp_delta_sum, 1000 + c.expected);
    EXPECT_EQ(s.mb_done, c.done);
  }
  QpSteering one_column = {0, 1000, 0, 4, 3, 6, 20, 128, 9, 0};
  EXPECT_EQ(reencode_mb_qp_control(one_column, 10, 1, true), 9);
}

// One macroblock with flat lists, whose DC factor is 16 x {10, 11, 13, 14, 16, 18}[QP % 6] x 2^(QP / 6).
class Levels : public testing::Test {
 protected:
  Levels() {
    tables_->build(flat_scaling(), 8, 0, 0);
    format_.factors = tables_->of(false);
  }

  // The same first value in the first `blocks` blocks of a plane.
  Residual input(int qp, int plane, int blocks, int value) {
    in_ = {};
    for (int slot = 0; slot < blocks; ++slot) in_.plane(plane)[16 * slot] = static_cast<i16>(value);
    return residual_of(in_, qp, format_);
  }

  const std::unique_ptr<QpTables> tables_ = std::make_unique<QpTables>();
  LevelFormat format_ = {nullptr, false, false, 4, 8, false};
  MbLevels in_, out_;
};

TEST_F(Levels, RequantisingBacksOffWhileTheErrorIsTooLarge) {
  const struct {
    int plane, blocks, value, qp, target, threshold;
    bool transform_8x8;
    int expected_qp, expected_value;
  } kCases[] = {
      {0, 1, 7, 4, 16, 128, false, 16, 2},  // 1.75 goes up
      {0, 1, -11, 4, 22, 128, false, 22, -1},
      {0, 1, 5, 4, 22, 128, false, 22, 0},  // 0.625 doesn't
      {0, 1, 1, 22, 28, 1, false, 24, 1},   // an error of 2048 is the limit; 2048 / 2560 is 0.8
      {0, 1, 1, 22, 28, 2, false, 28, 0},
      {0, 1, 1, 16, 22, 1, true, 22, 0},  // 2048 again, but twice the limit
      {0, 1, 1, 22, 28, 0, false, 22, 1},
      {1, 4, 1, 10, 16, 1, false, 12, 1},  // one DC level: 4 x 512
      {1, 4, 1, 10, 16, 2, false, 16, 0},
  };
  for (const auto& c : kCases) {
    format_.transform_8x8 = c.transform_8x8;
    const Residual out =
        reencode_requantise_mb(input(c.qp, c.plane, c.blocks, c.value), c.target, c.threshold, format_, out_);
    EXPECT_EQ(out.qp, c.expected_qp) << "case " << &c - kCases;
    EXPECT_EQ(out.levels->plane(c.plane)[16 * (c.blocks - 1)], c.expected_value) << "case " << &c - kCases;
  }
}

TEST_F(Levels, RequantisingPassesOverLevelsThatNoDecoderTakes) {
  // The coefficient 36 x 896 would become 16 x 2048 at QP 46, beyond 16 bits.
  const Residual in = input(39, 0, 1, 36);
  ASSERT_TRUE(decoder_takes(in, format_));
  const Residual out = reencode_requantise_mb(in, 46, 1 << 20, format_, out_);
  EXPECT_EQ(out.qp, 45);
  EXPECT_EQ(out.levels->coef_luma[0], 18);
}

TEST(Search, WeighsOneUnitOfSizeAsEightOfDistance) {
  const LevelCost best = {10, 20};
  for (LevelCost better : {LevelCost{9, 28}, {10, 19}, {11, 12}, {12, 4}})
    EXPECT_TRUE(is_better(better, best)) << better.size;
  for (LevelCost worse : {LevelCost{9, 29}, {10, 20}, {11, 13}, {12, 5}})
    EXPECT_FALSE(is_better(worse, best)) << worse.size;
}

TEST(Search, RunsForDriftOrForLumaLevelsAtAnotherQuantiser) {
  const Residual luma = {nullptr, 20, {1, 0, 0}}, chroma = {nullptr, 20, {0, 1, 1}};
  const i32 intra = search_limit(128, true), inter = search_limit(128, false);
  EXPECT_FALSE(needs_search(luma, 20, 64, intra));
  EXPECT_TRUE(needs_search(luma, 20, 65, intra));
  EXPECT_FALSE(needs_search(chroma, 26, 65, inter));
  EXPECT_TRUE(needs_search(chroma, 20, 66, inter));
  EXPECT_TRUE(needs_search(luma, 21, 0, inter));
}

TEST_F(Levels, SearchFindsTheSmallestLevelsThatKeepThePicture) {
  const struct {
    int plane, blocks, value, qp, target, drift, limit;
    int expected_qp, expected_value;
  } kCases[] = {
      {0, 1, 8, 10, 16, 0, 65, 16, 4},  {0, 1, 8, 10, 40, 0, 65, 28, 1},
      {0, 1, 8, 10, 16, 0, 0, 10, 8},    // a distance of 0 is the limit
      {0, 1, 8, 10, 10, 1, 65, 10, 10},  // the one candidate makes up for the drift
      {0, 1, 14, 0, 0, 0, 65, 0, 13},   {0, 16, 32, 10, 16, 0, 65, 16, 16},  // Intra 16x16
      {1, 4, 16, 10, 16, 0, 65, 16, 8}, {2, 8, 32, 7, 13, 0, 65, 13, 16},    // 4:2:2
  };
  for (const auto& c : kCases) {
    format_.intra16x16 = c.blocks == 16;
    format_.chroma_blocks = c.blocks == 8 ? 8 : 4;
    const SampleTools<u8> tools(SimdTier::Sse2, 8, format_.chroma_blocks / 4);
    const MbRecord record;
    const MbReconstructor<u8> mb = {tools, format_, record, {}};
    const Residual in = input(c.qp, c.plane, c.blocks, c.value);
    MbSamples<u8> predicted = {}, dec, rec;
    mb.reconstruct(dec, {predicted, nullptr}, in);
    for (int i = 0; i < 16; ++i) dec.luma[16 * (i / 4) + i % 4] += c.drift;
    const Residual out =
        search_levels<u8>({mb, {predicted, nullptr}, dec, c.target, 16 * c.drift, c.limit}, in, out_, rec);
    EXPECT_EQ(out.qp, c.expected_qp) << "case " << &c - kCases;
    EXPECT_EQ(out.levels->plane(c.plane)[16 * (c.blocks - 1)], c.expected_value) << "case " << &c - kCases;
  }
}

TEST_F(Levels, SearchPassesOverLevelsThatCavlcCantWrite) {
  const SampleTools<u8> tools(SimdTier::Sse2, 8, 1);
  const MbRecord record;
  MbSamples<u8> black = {}, white = {}, rec;
  std::ranges::fill(white.luma, 255);
  format_.intra16x16 = true;
  for (bool short_levels : {false, true}) {
    format_.short_levels = short_levels;
    const Residual in = input(0, 0, 16, 30000);  // dearer than any candidate
    const Residual out =
        search_levels<u8>({{tools, format_, record, {}}, {black, nullptr}, white, 0, 100, 65}, in, out_, rec);
    EXPECT_EQ(out.levels->coef_luma[0], short_levels ? 30000 : 6528);
  }
}

}  // namespace
}  // namespace h264
