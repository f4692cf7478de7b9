#include <gtest/gtest.h>

#include "api/host_support.h"

namespace {

// Mean PSNR of 50 pictures behind others of the same film, with stills between them.
double film_quality(int depth, int before, int stills) {
  constexpr int kRate = 29952, kPictures = 50;
  const test_host::Clip clip{96, 80, depth};
  const test_host::Fields fields = {
      {"profile_id", 4},       {"bit_rate_mode", 0},    {"bit_rate", kRate},
      {"max_bit_rate", kRate}, {"hrd_maintain", 1},     {"bit_rate_buffer_size", kRate / 8},
      {"hrd_preview", 1},      {"reordering_delay", 1}, {"adaptive_b_frames", 0},
      {"calc_quality", 1},
  };
  test_host::Host host(test_host::make_settings(5, clip, fields), clip);
  host.with_recon = false;
  EXPECT_EQ(host.init(), 0);
  host.put_frames(before);
  for (int i = 0; i < stills; ++i, --host.skipped) EXPECT_EQ(host.put(), 0);
  host.put_frames(kPictures);
  EXPECT_EQ(host.done(), 0);
  double sum = 0;
  for (int i = before + stills; i < host.frames_put(); ++i)
    sum += host.sink.units.at(i).get<AuxStatisticsInfo>(H264_AUX_STATISTICS).psnr_picture[0];
  EXPECT_GT(sum, 0);
  return sum / kPictures;
}

// Stills are hardly more than headers: film behind them isn't taken for as hard as they are.
TEST(FilmBehindStills, IsAsFineAsWithoutThem) {
  struct {
    int depth, before, stills;
  } constexpr kCases[] = {{8, 0, 250}, {10, 0, 250}, {8, 300, 5000}};
  for (const auto& c : kCases)
    EXPECT_GT(film_quality(c.depth, c.before, c.stills), film_quality(c.depth, c.before, 0) - 1)
        << c.depth << " bits, " << c.before << " pictures before " << c.stills << " stills";
}

}  // namespace
