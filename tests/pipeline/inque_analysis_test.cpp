// What the look-ahead and the masking measure, on pictures whose answers are known.
#include <gtest/gtest.h>

#include <cmath>

#include "pipeline/borders.h"
#include "pipeline/inque_support.h"

namespace h264 {
namespace {

// Frames without a queue.
struct Analysis {
  TestCoding coding{96, 96};
  SourceQueueConfig config;

  // Settings are tuned before derive, so the derived configuration reflects them. SearchPattern is
  // set after tune and overrides whatever it chose.
  explicit Analysis(void (*tune)(EncSettings&) = nullptr) {
    if (tune) tune(coding.settings);
    coding.settings.SearchPattern = 16;
    coding.derive();
    u16 weights[64];
    std::fill(std::begin(weights), std::end(weights), u16{13107});
    config = fill_queue_config(coding.context, 1, weights);
  }
  // The function gives samples on the 8-bit scale, which are scaled up before rounding: 128
  // becomes 512 at 10 bits. Nothing is clamped, so it has to stay within 0 to 255. Just the luma
  // plane is drawn.
  std::unique_ptr<src_frame_c> Draw(int number, const std::function<double(int x, int y)>& value) {
    auto frame = std::make_unique<src_frame_c>();
    EXPECT_EQ(0, frame->Init(config, CExtAllacator()));
    frame->info.frame_counter = number;
    for (int y = 0; y < 96; ++y)
      for (int x = 0; x < 96; ++x) {
        const i64 at = i64{y} * config.luma.stride + x;
        const int sample = static_cast<int>(std::lround(value(x, y) * (1 << (config.bit_depth - 8))));
        if (config.deep())
          frame->picture.planes.get<u16>(0)[at] = static_cast<u16>(sample);
        else
          frame->picture.planes.get<u8>(0)[at] = static_cast<u8>(sample);
      }
    pad_source_borders(frame->picture.planes, config.luma, config.chroma, config.deep());
    return frame;
  }
};

// Lies between 38 and 218, which leaves room for the grain that a later test adds. It is defined
// for any coordinates, so a moved picture is drawn by adding an offset to them.
double texture(double x, double y) { return 128 + 90 * std::sin(x / 7) * std::cos(y / 8); }

// The parameter is the bit depth.
class LookAhead : public testing::TestWithParam<int> {
 protected:
  static void deep(EncSettings& s) {
    s.Profile = 110;
    s.BitDepthLuma = s.BitDepthChroma = 10;
  }
  Analysis a{GetParam() == 10 ? deep : nullptr};
  avc_frame_analysis_c analyser{CExtAllacator()};
};

TEST_P(LookAhead, MeasuresMotion) {
  ASSERT_EQ(0, analyser.Init(a.config, nullptr));
  // The picture is 6 macroblocks wide and high. Taking every second line leaves 3 rows of 6, which
  // makes 18.
  const int mbs = 3 * 6;  // every second line
  const auto first = a.Draw(0, texture);
  EXPECT_EQ(FrameKind::Normal, analyser.AnalyseFrame(*first, nullptr, true));
  EXPECT_EQ(kNoReferenceCost, first->picture.ref_cost_sum);
  // Complexity adds a fixed 512 for each macroblock measured, 9216 in all here.
  EXPECT_EQ(first->picture.intra_cost + 512 * mbs, first->picture.complexity);
  EXPECT_NEAR(128 << (a.config.bit_depth - 8), first->picture.luma_mean, 20 << (a.config.bit_depth - 8));

  // Moved by 5 samples and 4 lines; only what came in at the edges costs anything.
  const auto moved = a.Draw(1, [](int x, int y) { return texture(x + 5, y + 4); });
  analyser.AnalyseFrame(*moved, first.get(), false);
  // Four lines of the picture are two of the lines measured, hence 2. The index picks the third
  // macroblock of the second row, away from the edges where new content comes in.
  EXPECT_EQ((Mv{5, 2}), moved->tables.vectors[0][0][6 + 2]);
  EXPECT_LT(moved->picture.ref_cost_sum, first->picture.intra_cost / 2);
  EXPECT_GE(moved->picture.static_mb_count, 8);
  // Each macroblock measured counts as either intra or inter.
  EXPECT_EQ(mbs, moved->picture.intra_mb_count + moved->picture.inter_mb_count);

  // Nothing in common: intra coding looks cheaper.
  const auto other = a.Draw(2, [](int x, int y) { return 128 + 110 * std::cos((x - y) / 9.0); });
  EXPECT_EQ(FrameKind::Flash, analyser.AnalyseFrame(*other, first.get(), false));
}

TEST_P(LookAhead, FindsFades) {
  const auto bright = a.Draw(0, texture);
  const auto dark = a.Draw(1, [](int x, int y) { return texture(x, y) / 2; });
  // Each verdict takes a fresh analyser, so nothing learned in one mode reaches the other.
  const auto verdict = [&](int mode) {
    a.config.weighted_pred_mode = mode;
    avc_frame_analysis_c fresh{CExtAllacator()};
    EXPECT_EQ(0, fresh.Init(a.config, nullptr));
    fresh.AnalyseFrame(*bright, nullptr, true);
    // The same drawing is analysed twice, so it is reset in between and given its frame counter
    // again.
    dark->Reset();
    dark->info.frame_counter = 1;
    return fresh.AnalyseFrame(*dark, bright.get(), mode > 0);
  };
  EXPECT_EQ(FrameKind::Fade, verdict(1));
  // A picture at half the brightness can be predicted almost entirely by weighting, so that cost
  // falls below a tenth of the plain one.
  EXPECT_LT(dark->picture.wref_cost_sum, dark->picture.ref_cost_sum / 10);
  // Without weighted prediction the same pair passes for a flash, and the weighted cost is simply
  // the plain one.
  EXPECT_EQ(FrameKind::Flash, verdict(0));
  EXPECT_EQ(dark->picture.wref_cost_sum, dark->picture.ref_cost_sum);
}

INSTANTIATE_TEST_SUITE_P(InputQueue, LookAhead, testing::Values(8, 10), testing::PrintToStringParamName());

TEST(InputQueue, WeighsIntraPictures) {
  Analysis a([](EncSettings& s) { s.RCMode = static_cast<i32>(RateMode::Intra); });
  avc_frame_analysis_c analyser{CExtAllacator()};
  ASSERT_EQ(0, analyser.Init(a.config, nullptr));
  const auto weight = [](const src_frame_c& f, int mb) { return f.picture.activity_ratio[mb]; };

  // One busy macroblock among quiet ones, the last but one of the picture.
  const auto busy = a.Draw(0, [](int x, int y) {
    // Column 4 of row 5 is macroblock 5 * 6 + 4 = 34. The others hold a faint pattern of 100 and
    // 109 in squares of 8.
    return x / 16 == 4 && y / 16 == 5 ? ((x * 7 + y * 13) % 11) * 20 : 100 + (x / 8 + y / 8) % 2 * 9;
  });
  analyser.AnalyseFrame(*busy, nullptr, false);
  // All 36 macroblocks are measured here, not just the 18 of every second line.
  EXPECT_EQ(36, busy->picture.intra_mb_count);
  EXPECT_EQ(2.8, weight(*busy, 34));
  EXPECT_LT(weight(*busy, 35), 1);
  EXPECT_GE(weight(*busy, 35), 0.3);

  // The pattern starts again in each macroblock, so they are all alike and the weight must be
  // exactly 1.
  const auto even = a.Draw(1, [](int x, int y) { return (x % 16 * 7 + y % 16 * 13) % 11 * 20; });
  analyser.AnalyseFrame(*even, nullptr, false);
  EXPECT_EQ(1.0, weight(*even, 7));
}

// 96 x 96 samples: the left half flat, the right half in stripes of 50 and 150.
TEST(InputQueue, MasksByBrightnessContrastAndTexture) {
  struct {
    i32 luma, contrast, complexity;
    // Strengths act as relative weights, and a negative one inverts its measure. Luma -40 alone
    // gives 255 - 128 = 127 and 255 - 120 = 135. With 50 and -50 the flat half gets (128 + 255) /
    // 2 = 191; the striped half gets 120 / 2 = 60, because 255 - 300 counts as 0.
    i64 flat, striped;
  } const cases[] = {
      {100, 0, 0, 128, 120},
      {-40, 0, 0, 127, 135},
      {0, 30, 0, 0, 300},  // contrast may exceed the largest sample
      {50, 50, 0, 64, (120 + 300) / 2},
      {50, -50, 0, (128 + 255) / 2, 120 / 2},
  };
  for (const auto& c : cases) {
    Analysis a;
    a.config.masking_strengths[0] = c.luma;
    a.config.masking_strengths[1] = c.contrast;
    a.config.masking_strengths[2] = c.complexity;
    // Lines of 220 and 20 average 120 and lie 100 away from it. Column 48 is a macroblock edge, so
    // no macroblock mixes the halves.
    const auto frame = a.Draw(0, [](int x, int y) { return x < 48 ? 128 : y % 2 ? 20 : 220; });
    CMasking masking{CExtAllacator()};
    ASSERT_EQ(0, masking.Init(a.config, nullptr));
    masking.ComputeRows(frame->picture);
    EXPECT_EQ(c.flat, frame->picture.activity[0]);
    EXPECT_EQ(c.striped, frame->picture.activity[35]);
    // Each half holds 18 of the 36 macroblocks, so the mean is the rounded average of the two: 128
    // and 120 give 124.
    EXPECT_EQ((c.flat + c.striped + 1) / 2, frame->picture.mean_activity);
  }
}

TEST(InputQueue, TellsTextureAndGrain) {
  const auto measure = [](double grain, bool field) {
    Analysis a;
    a.config.fgo_strength = 50;
    a.config.field_coding = field;
    a.config.masking_strengths[2] = 100;
    // A fixed start makes the noise the same in each call.
    u32 noise = 1;
    const auto frame = a.Draw(0, [&](int x, int y) {
      noise = noise * 1664525 + 1013904223;
      // The noise term runs from -1 to just under 1, so grain is the largest change in sample
      // values, and 0 leaves the pure texture.
      return texture(x, y) + grain * ((noise >> 16) % 64 - 32.0) / 32;
    });
    CMasking masking{CExtAllacator()};
    EXPECT_EQ(0, masking.Init(a.config, nullptr));
    masking.ComputeRows(frame->picture);
    return std::pair(frame->picture.grain_estimate, frame->picture.mean_activity);
  };
  for (const bool field : {false, true}) {
    const auto clean = measure(0, field), grainy = measure(30, field);
    EXPECT_LT(clean.first, 5);
    EXPECT_GT(grainy.first, 50);
    EXPECT_GT(grainy.second, clean.second);
  }
}

}  // namespace
}  // namespace h264
