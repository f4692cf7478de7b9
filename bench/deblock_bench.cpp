// The speed of the deblocking filter: one edge in each processor tier, and pictures of 1920x1088 samples of
// one kind of macroblock, on one thread.
#include <benchmark/benchmark.h>

#include <random>
#include <string>
#include <vector>

#include "deblock/deblock.h"
#include "deblock/edge_filter.h"
#include "runtime/cpu.h"

namespace h264 {
namespace {

// Times the edge filters alone and deblock_picture() as a whole, both on planes from
// blocky_plane(). A static initialiser calls add_all() for 8 and 10 bits, which registers 4
// pictures and 8 edges for each tier that the machine has. Planes, records and slice are made once
// in a run, outside the timed loop, and the filters then work in place on the same samples.
constexpr int kStride = 2112, kMbWidth = 120, kMbHeight = 68;
// Indexed by the number of a SimdTier, so the order must be that of the enum.
constexpr const char* kTiers[] = {"portable", "sse2", "sse41", "avx2"};

// Flat blocks with small steps between them, which the filter takes for artefacts.
template <class Pel>
std::vector<Pel> blocky_plane(int lines) {
  std::mt19937 random(1);
  std::vector<Pel> plane(size_t(kStride) * lines);
  // The scan must go down and to the right, because samples are copied from above or from the
  // left. At x = 5, y = 6 the value comes from row 5, then row 4, then column 4, where it was
  // drawn. Values run from 100 to 107, so neighbouring blocks differ by 7 at most, less than the
  // 40 and 12 in edge().
  for (int y = 0; y < lines; ++y)
    for (int x = 0; x < kStride; ++x)
      plane[size_t(y) * kStride + x] = y % 4   ? plane[size_t(y - 1) * kStride + x]
                                       : x % 4 ? plane[size_t(y) * kStride + x - 1]
                                               : 100 + random() % 8;
  return plane;
}

template <class Pel>
void edge(benchmark::State& state, SimdTier tier, bool luma, bool vertical, u8 strength) {
  std::vector<Pel> plane = blocky_plane<Pel>(64);
  const EdgeFilters<Pel>& filters = edge_filters<Pel>(tier);
  const EdgeThresholds thresholds = {40, 12, {-1, 2, 3, 4}};
  const u8 strengths[4] = {strength, strength, strength, strength};
  const int depth = sizeof(Pel) == 1 ? 8 : 10;
  // `across` steps over the edge and `along` follows it: 1 and 2112 for a vertical edge, the
  // reverse for a horizontal one.
  const ptrdiff_t across = vertical ? 1 : kStride, along = vertical ? kStride : 1;
  int x = 0;
  for (auto _ : state) {
    // Row 32 of 64 leaves lines on both sides of the edge. The column runs from 16 to 1920 in
    // steps of 16, so even the last edge of 16 samples ends well inside the stride.
    Pel* q0 = &plane[32 * kStride + 16 + x];
    x = (x + 16) % 1920;
    if (luma)
      filters.luma(q0, across, along, strengths, thresholds, depth);
    else
      filters.chroma(q0, across, along, strengths, 2, thresholds, depth);
    benchmark::ClobberMemory();
  }
}

struct Kind {
  const char* name;
  u32 flags, luma_cbf;
};
// 0x1FFFE sets bits 1 to 16, one for each 4x4 block of luma, and leaves bit 0 clear.
constexpr Kind kKinds[] = {{"skip", kMbSkip, 0},
                           {"inter16x16", kMbInter, 0},
                           {"inter16x16_coded", kMbInter, 0x1FFFE},
                           {"intra", kMbIntraNxN, 0x1FFFE}};

template <class Pel>
void picture(benchmark::State& state, SimdTier tier, const Kind& kind) {
  // All three planes have the size of luma, so one stride serves them and any chroma format fits.
  std::vector<Pel> planes[3];
  for (auto& plane : planes) plane = blocky_plane<Pel>(16 * kMbHeight);
  std::vector<MbRecord> records(kMbWidth * kMbHeight);
  for (MbRecord& mb : records) {
    mb.flags = kind.flags;
    mb.luma_cbf = kind.luma_cbf;
    mb.qp_y = 32;
    for (int k = 0; k < 4; ++k) mb.motion[k].ref_idx = kind.flags & kMbIntra ? -1 : 0;
  }
  DeblockSlice slice;
  slice.slice_type = kSliceP;
  slice.set_reference(0, 0, 0, 1);

  DeblockPicture pic;
  // The picture only points to the records, the slice and the planes, which must outlive the loop.
  pic.mbs = records.data();
  pic.mb_width = kMbWidth, pic.mb_height = kMbHeight;
  pic.bit_depth = sizeof(Pel) == 1 ? 8 : 10;
  pic.slices = {&slice, 1};
  for (int p = 0; p < 3; ++p) pic.planes.origin[p] = planes[p].data();
  pic.luma_stride = pic.chroma_stride = kStride;
  pic.tier = tier;
  Wavefront rows;
  if (!rows.init(kMbHeight, CExtAllacator{})) return state.SkipWithError("no memory");
  for (auto _ : state) deblock_picture(pic, rows, nullptr, 1);
}

template <class Pel>
void add_all() {
  for (int t = 0; t <= int(simd_tier(0)); ++t) {
    const SimdTier tier = SimdTier(t);
    const std::string end = std::string(sizeof(Pel) == 1 ? "/8bit/" : "/10bit/") + kTiers[t];
    for (const Kind& kind : kKinds)
      benchmark::RegisterBenchmark(("picture_" + std::string(kind.name) + end).c_str(),
                                   [=](benchmark::State& s) { picture<Pel>(s, tier, kind); })
          ->Unit(benchmark::kMillisecond);
    for (bool luma : {true, false})
      for (bool vertical : {true, false})
        for (u8 strength : {2, 4}) {
          const std::string name = std::string(luma ? "luma" : "chroma") +
                                   (vertical ? "_vertical" : "_horizontal") +
                                   (strength == 4 ? "_strong" : "_normal");
          benchmark::RegisterBenchmark((name + end).c_str(), [=](benchmark::State& s) {
            edge<Pel>(s, tier, luma, vertical, strength);
          });
        }
  }
}

// The comma operator runs both registrations before the flag is set.
const bool registered = (add_all<u8>(), add_all<u16>(), true);

}  // namespace
}  // namespace h264
