// Scaling and resampling of one plane, in every tier, against the plain formula.
#include <gtest/gtest.h>

#include <algorithm>

#include "convert/filter_bank.h"
#include "convert/kernels/stage_kernels.h"
#include "convert/stage_support.h"
#include "runtime/cpu.h"

namespace h264 {
namespace {

using Numbers = std::vector<int>;

// Runs one stage at a time and compares its output with a result worked out by other means. The
// FirStage tests, repeated for each depth and range, feed the same harsh rows to a StageCase and
// to filtered_along, which sums taps times samples directly; vertical stages use that formula with
// rows and columns swapped. The reference bank is built apart from the stage, so its ratio and
// filter must match the stage's settings. The Deinterlacing and Resampling tests use ramps, tables
// of row windows and hand-computed bytes instead.
constexpr int kWidths[] = {1, 3, 8, 15, 16, 17, 31, 32, 33, 64, 75};  // round the steps of all tiers

SampleRows transposed(const SampleRows& rows) {
  SampleRows columns(rows[0].size());
  for (const auto& row : rows)
    for (size_t x = 0; x < row.size(); ++x) columns[x].push_back(row[x]);
  return columns;
}

// Output j takes phase j modulo the phase count and moves on by one period per full round. In a
// doubling bank with starts -3, -2 and a period of 1, output 5 uses phase 1 and begins at sample 2
// * 1 - 2 = 0.
SampleRows filtered_along(const SampleRows& rows, const PolyphaseTable& bank, int count,
                          const FormatDescription& range) {
  SampleRows result;
  for (const auto& row : rows) {
    result.emplace_back();
    for (int j = 0; j < count; ++j) {
      const FilterPhase& phase = bank.phases[j % bank.phase_count()];
      const int first = j / bank.phase_count() * bank.period + phase.start;
      // Half of the divisor, so that the shift rounds to nearest. The sum has 64 bits because
      // 16-bit samples times 16-bit taps can outgrow 32.
      i64 sum = 1 << (bank.shift - 1);
      // Positions beyond either end repeat the edge sample, which also covers rows shorter than
      // the filter.
      for (int k = 0; k < bank.tap_count; ++k)
        sum += i64{phase.taps.c[k]} * row[std::clamp<i64>(first + k, 0, std::ssize(row) - 1)];
      result.back().push_back(
          static_cast<int>(std::clamp<i64>(sum >> bank.shift, range.minimum[0], range.maximum[0])));
    }
  }
  return result;
}

class FirStage : public testing::TestWithParam<std::tuple<int, bool>> {
 protected:
  // Both sides begin at the same size; each test then alters the dimension or subsampling it wants
  // converted.
  RouteStep step(int width, int height) const {
    RouteStep step = plane_step(width, height, bits);
    cc_describe_format(step.after, step.before.format, 1, std::get<1>(GetParam()));
    step.after.set_size(width, height);
    return step;
  }

  void expect_along(const StageCase& stage, const PolyphaseTable& bank) {
    const SampleRows input =
        harsh_rows(stage.step.before.columns(0), stage.step.before.rows(0), bits, random);
    EXPECT_EQ(stage.run(input), filtered_along(input, bank, stage.step.after.columns(0), stage.step.after));
  }

  void expect_down(const StageCase& stage, const PolyphaseTable& bank) {
    const SampleRows input =
        harsh_rows(stage.step.before.columns(0), stage.step.before.rows(0), bits, random);
    EXPECT_EQ(transposed(stage.run(input)),
              filtered_along(transposed(input), bank, stage.step.after.rows(0), stage.step.after));
  }

  // The arguments are subsampling factors, not sizes, so a larger from means that more samples
  // come out: 4 to 1 is up by 4, 2 to 4 down by 2. Equal factors count as up by 1, which the blend
  // test uses.
  PolyphaseTable resample_bank(int from, int to, WeightFunction weight) const {
    const bool up = from >= to;
    const int factor = up ? from / to : to / from;
    return cc_build_resample_bank({up, factor, cc_default_resample_positions(up, factor), weight, false},
                                  bits, CExtAllacator());
  }

  const int bits = std::get<0>(GetParam());
  // Google Test makes a new fixture for each test, so each starts from seed 1 and a failure can be
  // repeated.
  std::mt19937 random{1};
};

INSTANTIATE_TEST_SUITE_P(DepthAndRange, FirStage,
                         testing::Combine(testing::Values(8, 10, 16), testing::Bool()));

// Reductions near 4:1 have sums that leave a signed lane.
TEST_P(FirStage, ScalesRowsOfAnyLength) {
  const std::pair<int, int> kSizes[] = {{1, 1},     {1, 9},     {9, 1},     {8, 32},    {7, 100},
                                        {144, 72},  {146, 73},  {400, 200}, {36, 72},   {101, 202},
                                        {300, 200}, {200, 300}, {401, 100}, {400, 100}, {380, 101},
                                        {997, 211}, {211, 997}, {2000, 90}, {250, 249}, {48, 192}};
  for (const auto& [from, to] : kSizes) {
    SCOPED_TRACE(testing::Message() << from << " to " << to);
    StageCase stage{cc_build_hscale_stage, step(from, 3)};
    stage.step.after.width[0] = to;
    expect_along(stage, cc_build_scaler_bank(from, to, bits, CExtAllacator()));
  }
}

TEST_P(FirStage, ScalesColumnsOfAnyWidth) {
  for (const auto& [from, to] : {std::pair{1, 5}, {6, 12}, {12, 6}, {40, 10}, {39, 10}, {11, 17}})
    for (const int width : kWidths) {
      SCOPED_TRACE(testing::Message() << from << " to " << to << ", width " << width);
      StageCase stage{cc_build_vscale_stage, step(width, from)};
      stage.step.after.height[0] = to;
      expect_down(stage, cc_build_scaler_bank(from, to, bits, CExtAllacator()));
    }
}

TEST_P(FirStage, ResamplesInBothDirections) {
  for (const auto& [from, to] : {std::pair<u8, u8>{2, 1}, {4, 1}, {1, 2}, {1, 4}, {2, 4}})
    for (const ScaleFilter filter : {ScaleFilter::Bicubic, ScaleFilter::GaussWide})
      for (const int width : kWidths) {
        SCOPED_TRACE(testing::Message() << +from << " to " << +to << ", width " << width);
        const PolyphaseTable bank = resample_bank(from, to, cc_select_scale_filter(filter));
        // The width 4 * width, like the 8 rows below, divides by every factor tried, so
        // subsampling leaves no fraction.
        StageCase along{cc_build_hresample_stage, step(4 * width, 3), {.scale_filter = filter}};
        along.step.before.subsampling[0].horizontal = from;
        along.step.after.subsampling[0].horizontal = to;
        expect_along(along, bank);
        StageCase down{cc_build_vresample_stage, step(width, 8), {.scale_filter = filter}};
        down.step.before.subsampling[0].vertical = from;
        down.step.after.subsampling[0].vertical = to;
        expect_down(down, bank);
      }
}

TEST_P(FirStage, BlendsNeighbouringRows) {
  // Blending at unchanged height amounts to a 1:1 bank of the wide Gaussian; at 8 bits its taps
  // 16, 32, 16 weigh the row above, the row itself and the row below as 1:2:1.
  for (const int width : kWidths)
    expect_down({cc_build_vresample_stage, step(width, 5), {.deinterlace = DeinterlaceMethod::Blend}},
                resample_bank(1, 1, cc_weight_gauss_wide));
}

TEST_P(FirStage, FiltersEachFieldAsAPlaneOfItsOwn) {
  const auto field = [](const SampleRows& frame, size_t parity) {
    SampleRows rows;
    for (size_t y = parity; y < frame.size(); y += 2) rows.push_back(frame[y]);
    return rows;
  };
  const SampleRows input = harsh_rows(20, 24, bits, random);
  // All three take in the same 24 rows: scale makes 36 of them, halve 12, and twice starts from 48
  // rows subsampled by 2.
  StageCase scale{cc_build_vscale_stage, step(20, 24)}, halve{cc_build_vresample_stage, step(20, 24)},
      twice{cc_build_vresample_stage, step(20, 48)};
  scale.step.after.height[0] = 36;
  halve.step.after.subsampling[0].vertical = twice.step.before.subsampling[0].vertical = 2;
  for (StageCase frame : {scale, halve, twice}) {
    StageCase alone = frame;
    alone.step.before.height[0] /= 2;
    alone.step.after.height[0] /= 2;
    frame.fields_apart = true;
    for (const size_t parity : {0, 1})
      EXPECT_EQ(field(frame.run(input), parity), alone.run(field(input, parity)));
  }
}

StageCase vertical_resampling(u8 from, u8 to, DeinterlaceMethod method) {
  StageCase stage{cc_build_vresample_stage, plane_step(1, 32, 8), {.deinterlace = method}};
  stage.step.before.subsampling[0].vertical = from;
  stage.step.after.subsampling[0].vertical = to;
  return stage;
}

TEST(Deinterlacing, TakesTheRowsOfItsMethod) {
  using enum DeinterlaceMethod;
  const struct {
    DeinterlaceMethod method;
    u8 from, to;
    int taps, step;
    // A step of 2 stays within one field, even rows for TopField and odd ones for BottomField:
    // output row 1 of the first TopField case reads rows 0, 2, 4 and 6. Negative rows lie above
    // the picture.
    Numbers first_rows;
  } kCases[] = {{Blend, 1, 1, 3, 1, {-1, 0, 1, 2}},        {Blend, 1, 2, 4, 1, {-1, 1, 3, 5}},
                {Blend, 1, 4, 4, 1, {-1, 3, 7, 11}},       {Blend, 2, 1, 4, 1, {-1, 0, 0, 1}},
                {TopField, 1, 1, 4, 2, {-2, 0, 0, 2}},     {BottomField, 1, 1, 4, 2, {-1, 1, 1, 3}},
                {TopField, 2, 1, 4, 2, {-2, -2, 0, 0, 0}}, {TopField, 4, 1, 4, 2, {-2, -2, -2, -2, 0}},
                {TopField, 1, 2, 3, 2, {-2, 0, 2, 4}},     {BottomField, 1, 2, 3, 2, {-1, 1, 3, 5}},
                {BottomField, 1, 4, 4, 2, {-1, 3, 7, 11}}};
  for (const auto& c : kCases) {
    const StagePtr stage = vertical_resampling(c.from, c.to, c.method).build(SimdTier::Portable);
    for (int row = 0; row < std::ssize(c.first_rows); ++row) {
      const RowWindow window = stage->window(row);
      EXPECT_EQ((Numbers{window.first, window.rows, window.step}),
                (Numbers{c.first_rows[row], c.taps, c.step}))
          << "case " << &c - kCases << ", row " << row;
    }
  }
}

TEST(Deinterlacing, EitherFieldOfARampGivesTheRampHalfARowOn) {
  SampleRows ramp;
  for (int y = 0; y < 32; ++y) ramp.push_back({8 * y});
  for (const DeinterlaceMethod method : {DeinterlaceMethod::TopField, DeinterlaceMethod::BottomField}) {
    const SampleRows rows = vertical_resampling(1, 1, method).run(ramp);
    // At 8 per row, half a row is 4, so row 10 should come to 84. Rows near the top and bottom are
    // left out because edge rows repeated in their windows can bend the ramp.
    for (int y = 4; y < 27; ++y) EXPECT_NEAR(rows[y][0], 8 * y + 4, 1);
  }
}

TEST(Resampling, TakesTheDescriptorsPositionsOnlyWhenAsked) {
  const SampleRows ramp = {{0, 16, 32, 48, 64, 80, 96, 112}};
  StageCase stage{cc_build_hresample_stage, plane_step(8, 1, 8)};
  stage.step.after.subsampling[0].horizontal = 2;
  // Output 1 covers columns 2 and 3 and by default lies midway, at 40. With positions in use,
  // luma's 0.5 moves it onto column 3, which holds 48, and chroma's 0 onto column 2, which holds
  // 32. The three runs share one stage, so their order matters.
  stage.destination.sample_position[1] = 0.5f;  // luma; chroma stays at 0
  EXPECT_EQ(stage.run(ramp)[0][1], 40);
  stage.options.use_sample_positions = true;
  EXPECT_EQ(stage.run(ramp)[0][1], 48);
  stage.step.before.content[0] = PlaneContent::Cb;
  EXPECT_EQ(stage.run(ramp)[0][1], 32);
}

TEST(Resampling, KernelsWithoutAFilter) {
  using Bytes = std::vector<u8>;
  const u8 first[] = {1, 2, 5, 7, 9, 9, 3}, second[] = {2, 2, 8};
  const auto run = [&](RowKernel kernel, int count) {
    Bytes out(16);
    u8* const dst[] = {out.data()};
    const u8* const src[] = {first, second};
    kernel(dst, src, count, nullptr);
    // Bytes the kernel didn't write are still 0 and get dropped, so the length of the result is
    // checked too; the inputs therefore contain no 0.
    std::erase(out, 0);
    return out;
  };
  for (const SimdTier tier : {SimdTier::Portable, simd_tier(0)}) {
    const NearestKernels& k = stage_kernels(tier).nearest;
    // Portable averages round down, the others up: 1 and 2 give 1 or 2. The tier decides and not
    // the loop position, so the expectations hold even if simd_tier(0) is Portable as well.
    const bool up = tier != SimdTier::Portable;
    EXPECT_EQ(run(k.dup2, 2), (Bytes{1, 1, 2, 2}));
    EXPECT_EQ(run(k.dup4, 2), (Bytes{1, 1, 1, 1, 2, 2, 2, 2}));
    EXPECT_EQ(run(k.pick2, 5), (Bytes{1, 5}));
    EXPECT_EQ(run(k.pick4, 7), Bytes{2});
    EXPECT_EQ(run(k.copy_row, 3), (Bytes{1, 2, 5}));
    // Only whole groups count: 7 samples make three pairs, or one group of four, where 15 / 4
    // gives 3 or 4.
    EXPECT_EQ(run(k.avg2, 7), (up ? Bytes{2, 6, 9} : Bytes{1, 6, 9}));
    EXPECT_EQ(run(k.avg4, 7), (up ? Bytes{4} : Bytes{3}));
    EXPECT_EQ(run(k.avg_rows, 3), (up ? Bytes{2, 2, 7} : Bytes{1, 2, 6}));
  }
}

}  // namespace
}  // namespace h264
