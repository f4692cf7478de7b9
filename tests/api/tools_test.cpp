// The decision tools earn their keep. A stream decodes just as well without them, so only its size and its
// quality can tell. Each clip is made for one tool: with that tool switched off it misses its bounds.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "api/host_support.h"

namespace {

using test_host::Bytes;
using test_host::Clip;
using test_host::Fields;

constexpr int kHigh = 5;
constexpr Clip kSize{352, 64};

// -1 to 1, unrelated from place to place and from seed to seed.
double noise(int x, int y, int seed) {
  uint32_t h = uint32_t(x) * 0x9e3779b1u + uint32_t(y) * 0x85ebca6bu + uint32_t(seed) * 0xc2b2ae35u;
  // The shift binds tighter than the xor, so each round is (h ^ (h >> 15)) times the constant,
  // wrapping at 32 bits.
  for (int round = 0; round < 2; ++round) h = (h ^ h >> 15) * 0x2c1b3c6du;
  // The top eight bits give 0 to 255, which become -1 to 1: 0 / 127.5 - 1 = -1 and 255 / 127.5 - 1
  // = 1.
  return (h >> 24) / 127.5 - 1;
}

double waves(double x, double y) {
  return 45 * std::sin(0.9 * x + 0.3 * y) + 45 * std::sin(0.5 * x - 0.8 * y);
}

// Luma at a place and time, round mid-grey.
double slow_pan(int x, int y, int t) { return waves(x + 0.25 * t, y + 0.25 * t); }
// Picture 0 shows one texture at twice the strength and picture 8 another. Those between are the
// mean of the two, all moving by a sample per picture, so one reference alone can't predict them
// but the two ends together can.
double moving_blend(int x, int y, int t) {
  const double first = noise(x + t, y, 1), last = noise(x + t, y, 2);
  return 40 * (t == 0 ? 2 * first : t == 8 ? 2 * last : first + last);
}
// Pictures 0 and 8 are noise that says nothing about the ramps between them. The ramps get steeper
// with time, from 3/16 per sample at t = 1 to 9/16 at t = 7, so they don't match each other
// either.
double texture_then_ramps(int x, int y, int t) {
  return t % 8 == 0 ? 30 * noise(x, y, 1) : (x * (t + 2) / 16 + y) % 256 * 0.7 - 90;
}
// The left half depends on x alone and the right half on y alone, which gives upright and level
// stripes. The time is the seed, so no picture resembles another.
double stripes(int x, int y, int t) { return 80 * (x < kSize.width / 2 ? noise(x, 0, t) : noise(0, y, t)); }
double grain(int x, int y, int t) { return 0.3 * waves(x / 4.0, y / 4.0) + 14 * noise(x, y, t); }
double faint_grain(int x, int y, int t) { return 0.3 * waves(x / 4.0, y / 4.0) + 11 * noise(x, y, t); }
// Odd pictures are shifted by 18 samples against even ones, a jump back and forth instead of a
// steady motion.
double jumps(int x, int y, int t) { return 60 * noise(x + t % 2 * 18, y, 1); }
// A picture is the same as the one two before it and unrelated to its neighbour, so a single
// reference is of no use.
double alternation(int x, int y, int t) { return 60 * noise(x, y, t % 2); }

const Fields kSevenB = {{"reordering_delay", 8}};

struct Tool {
  const char* name;
  double (*luma)(int x, int y, int t);
  Fields fields;
  size_t most_bytes;  // behind the first picture
  double least_psnr;
};
void PrintTo(const Tool& tool, std::ostream* out) { *out << tool.name; }

const Tool kTools[] = {
    {"QuarterSamples", slow_pan, {}, 4200, 35.6},
    {"BiPrediction", moving_blend, kSevenB, 54500, 31.7},
    {"IntraInP", texture_then_ramps, {}, 8000, 38.9},
    {"IntraInB", texture_then_ramps, kSevenB, 2000, 39.7},
    {"IntraDirections", stripes, {{"idr_interval", 1}}, 4000, 40.1},
    {"BitCount", grain, {{"use_rd_optimization", 1}, {"fast_rd_optimization", 0}}, 22200, 32.6},
    {"BitEstimate", grain, {{"use_rd_optimization", 0}}, 21800, 32.3},
    {"NoResidual", faint_grain, {}, 6500, 31.5},
    {"CoarseGrid", jumps, {{"num_reference_frames", 1}}, 8000, 33.4},
    {"FurtherReferences", alternation, {{"num_reference_frames", 3}}, 12000, 32.6},
    {"Denoiser", grain, {{"denoise_strength_y", 100}}, 8000, 29.9},
};

// Of the whole session.
double luma_psnr(const std::vector<test_host::Unit>& units) {
  // The record is read from the last unit but one. With fewer than two units the index wraps round
  // and `at` throws.
  return units.at(units.size() - 2).get<AuxStatisticsInfo>(H264_AUX_STATISTICS).psnr_overall[0];
}

class Tools : public testing::TestWithParam<Tool> {};

TEST_P(Tools, ShowTheirUse) {
  const Tool& tool = GetParam();
  Fields fields = {{"reordering_delay", 1},   {"b_slice_reference", 0}, {"b_slice_pyramid", 0},
                   {"adaptive_b_frames", 0},  {"vcsd_mode", 0},         {"me_weighted_p_mode", 0},
                   {"me_weighted_b_mode", 0}, {"calc_quality", 1},      {"quant_pI", 28},
                   {"quant_pP", 28},          {"quant_pB", 28},         {"num_threads", 1}};
  // The fields of the tool must stay behind the common ones: kSevenB names `reordering_delay`
  // again, 8 after 1, and counts on the later value.
  fields.insert(fields.end(), tool.fields.begin(), tool.fields.end());
  test_host::Host host(test_host::make_settings(kHigh, kSize, fields), kSize);
  ASSERT_EQ(host.init(), 0);
  // 4:2:0 samples, 22528 of luma and 11264 of chroma. The loop below writes luma alone, so chroma
  // stays at mid-grey and adds next to nothing to the size.
  Bytes picture(kSize.width * kSize.height * 3 / 2, 128);
  for (int t = 0; t <= 8; ++t) {
    // The cast cuts off, so the half in 128.5 rounds. Nothing is clipped: a clip has to stay
    // within about 127 of mid-grey, and the widest here reaches 90.
    for (int i = 0; i < kSize.width * kSize.height; ++i)
      picture[i] = static_cast<uint8_t>(128.5 + tool.luma(i % kSize.width, i / kSize.width, t));
    ASSERT_EQ(h264OutVideoPutFrame(host.encoder, picture.data(), kSize.stride(), kSize.width, kSize.height,
                                   kSize.fourcc(), 0, nullptr),
              0);
  }
  ASSERT_EQ(host.done(), 0);
  EXPECT_LE(host.sink.stream.size() - host.sink.units[0].bytes.size(), tool.most_bytes);
  EXPECT_GE(luma_psnr(host.sink.units), tool.least_psnr);
}

INSTANTIATE_TEST_SUITE_P(Clips, Tools, testing::ValuesIn(kTools),
                         [](const auto& info) { return std::string(info.param.name); });

// All tools together, as the preset has them.
TEST(Compression, HoldsItsGround) {
  const Clip clip{176, 144};
  const test_host::Result r =
      test_host::encode(test_host::make_settings(kHigh, clip, {{"calc_quality", 1}}), clip, 20, false);
  EXPECT_LE(r.stream.size(), 33000u);
  EXPECT_GE(luma_psnr(r.units), 39.25);
}

}  // namespace
