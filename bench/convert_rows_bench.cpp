// The row kernels on the encoder's main roads, for a picture of 1920x1080 on one thread. `copies` is their
// time over that of copying the picture's larger side row by row, the best of each in one run; `goal` is the
// most that it should be.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "convert/format_params.h"
#include "convert/table.h"
#include "runtime/cpu.h"

namespace h264 {
namespace {

using namespace format;

// Measures how fast a row kernel turns one picture into another, against a plain copy. Before
// main, a static initialiser registers pair() for each case in each listed tier up to the
// machine's own. A run makes two pictures of noise, looks up one kernel and alternates between
// converting all rows and copying them. Both go through seconds_for_rows(), and the smallest time
// of each gives the ratio.
constexpr int kWidth = 1920, kHeight = 1080;

struct Case {
  const char* name;
  PixelFormat source, destination;
  double goal_avx2, goal_sse2;
};
constexpr Case kCases[] = {
    {"YUY2_I422", kYUY2, kI422, 3, 3},      {"I422_YUY2", kI422, kYUY2, 3, 3},
    {"UYVY_I422", kUYVY, kI422, 3, 3},      {"I422_UYVY", kI422, kUYVY, 3, 3},
    {"Y210_X210", kY210, yuv422(10), 3, 3}, {"v210_X210", kV210, yuv422(10), 3, 7},
    {"BGRA_I444", kBGRA, kI444, 5, 10},     {"ARGB_I444", kARGB, kI444, 5, 10},
    {"RGBA_I444", kRGBA, kI444, 5, 10},     {"BGR4_I444", kBGR4, kI444, 5, 10},
    {"RGB3_I444", kRGB3, kI444, 5, 10},     {"BGR3_I444", kBGR3, kI444, 5, 10},
    {"I444_BGRA", kI444, kBGRA, 4, 6},
};

struct Picture {
  explicit Picture(PixelFormat format) {
    cc_describe_format(description, format, 0, true);
    std::minstd_rand random(1);
    for (int p = 0; p < description.plane_count; ++p) {
      const auto [bytes, pixels] = description.group[p];
      // The product comes before the last division, as a group may hold a broken number of bytes
      // for a pixel: 16 bytes for 6 pixels give 1920 * 16 / 6 = 5120, where 16 / 6 first would
      // give 3840.
      row_bytes[p] = kWidth / description.subsampling[p].horizontal * bytes / pixels;
      planes[p].resize(row_bytes[p] * kHeight);
      std::ranges::generate(planes[p], [&] { return static_cast<u8>(random()); });
    }
  }

  // A plane that the format lacks is empty with row_bytes 0, so convert_row can ask for all three,
  // but such a pointer must not be read.
  u8* row(int plane, int y) { return planes[plane].data() + y * row_bytes[plane]; }
  size_t size() const { return planes[0].size() + planes[1].size() + planes[2].size(); }

  FormatDescription description;
  size_t row_bytes[3] = {};
  std::vector<u8> planes[3];
};

template <class Row>
double seconds_for_rows(Row row) {
  const auto start = std::chrono::steady_clock::now();
  for (int y = 0; y < kHeight; ++y) row(y);
  benchmark::ClobberMemory();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

FormatParams params_between(const Picture& source, const Picture& destination) {
  PictureDescriptor bt709;
  cc_resolve_colour_description(bt709);
  FormatStageArgs args{source.description, destination.description, bt709, bt709, false, {}};
  TransferTables unused;
  FormatParams params;
  cc_fill_format_params(params, args, unused);
  return params;
}

void pair(benchmark::State& state, const Case& c, SimdTier tier) {
  Picture source(c.source), destination(c.destination);
  // Only `larger` is a reference: `copy` is a whole picture with its own memory, so the memcpy
  // below never overlaps. BGRA with 4 bytes a pixel is larger than I444 with 3; at equal sizes the
  // destination is taken.
  Picture &larger = source.size() > destination.size() ? source : destination, copy = larger;
  const FormatParams params = params_between(source, destination);
  const ConverterEntry entry = cc_find_entry(c.source, c.destination, tier);
  const ConverterRecord* records = entry.record[kVectorForm];
  // The fixed-point kernel is the fallback where the neutral record has none. One of the two must
  // exist, since the pointer is called unchecked.
  const RowKernel kernel = records[records[kNeutral].kernel ? kNeutral : kFixedPoint].kernel;

  const auto convert_row = [&](int y) {
    u8* const dst[] = {destination.row(0, y), destination.row(1, y), destination.row(2, y)};
    const u8* const src[] = {source.row(0, y), source.row(1, y), source.row(2, y)};
    kernel(dst, src, kWidth, &params);
  };
  const auto copy_row = [&](int y) {
    for (int p = 0; p < larger.description.plane_count; ++p)
      std::memcpy(copy.row(p, y), larger.row(p, y), larger.row_bytes[p]);
  };
  double best = 1, best_copy = 1;
  for (auto _ : state) {
    const double seconds = seconds_for_rows(convert_row);
    // With UseManualTime this alone counts as the iteration's time, so the copy timed below stays
    // out of it.
    state.SetIterationTime(seconds);
    best = std::min(best, seconds);
    best_copy = std::min(best_copy, seconds_for_rows(copy_row));
  }
  state.counters["copies"] = best / best_copy;
  state.counters["goal"] = tier == SimdTier::Avx2 ? c.goal_avx2 : c.goal_sse2;
}

const bool registered = [] {
  constexpr std::pair<SimdTier, const char*> kTiers[] = {
      {SimdTier::Sse2, "/sse2"}, {SimdTier::Sse41, "/sse41"}, {SimdTier::Avx2, "/avx2"}};
  // The comparison relies on SimdTier being ordered from the least to the most capable.
  for (const Case& c : kCases)
    for (const auto& [tier, suffix] : kTiers)
      if (tier <= simd_tier(0))
        benchmark::RegisterBenchmark((std::string(c.name) + suffix).c_str(), pair, c, tier)
            ->UseManualTime()
            ->Unit(benchmark::kMicrosecond);
  return true;
}();

}  // namespace
}  // namespace h264
