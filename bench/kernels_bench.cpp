// The speed of each kernel family in each processor tier: one call on one block, as the encoder makes it.
#include <benchmark/benchmark.h>

#include <random>
#include <string>
#include <vector>

#include "kernels/intra_pred.h"
#include "kernels/kernel_table.h"
#include "runtime/cpu.h"

namespace h264 {
namespace {

// Registers one benchmark for each kernel, sample depth and tier that the machine has. add_all()
// pairs a name with a lambda that makes the call, and add() wraps it in a timed loop over a Bench,
// which holds the kernel tables and every buffer that the calls use. The Bench is made anew for
// each run but not for each iteration. Its generator has a fixed seed, so all tiers work on the
// same random inputs.
constexpr int kStride = 1984;

template <class Pel>
struct Bench {
  const KernelTable<Pel>& k;
  const KernelTableIntra<Pel>& intra;
  alignas(64) Pel cur[256], pred[256], out[256];
  alignas(64) Pel planes[128 * 22];
  alignas(64) i16 residual[256];
  alignas(64) typename KernelTable<Pel>::Coef coef[64];
  u16 parts[4], weights[64];
  u32 sums[64], ssim[5 * 64];
  std::vector<Pel> plane = std::vector<Pel>(kStride * 80);
  // Declared after `plane`, since members are initialised in that order. Row 8 and column 19 leave
  // room above and to the left for filters that read around a block, and the odd column makes the
  // address unaligned.
  const Pel* ref = &plane[8 * kStride + 19];

  Bench(SimdTier tier, int depth)
      : k(kernel_table<Pel>(tier, depth)), intra(kernel_table_intra<Pel>(tier, depth)) {
    std::mt19937 random(1);
    // At 10 bits the mask is 1023, so that samples stay within the depth although they are stored
    // in 16 bits.
    const int mask = (1 << depth) - 1;
    for (Pel& s : plane) s = Pel(random() & mask);
    for (Pel& s : cur) s = Pel(random() & mask);
    for (Pel& s : pred) s = Pel(random() & mask);
    for (i16& r : residual) r = i16(random() & mask);
    // From -1000 to 999: the subtraction comes after the cast, so both signs occur.
    for (auto& c : coef) c = i16(random() % 2000) - 1000;
    for (u16& w : weights) w = u16(random());
  }
};

template <class Pel, class Call>
void add(const std::string& name, Call call) {
  // Indexed by tier, in the order of SimdTier.
  const char* const tiers[] = {"portable", "sse2", "sse41", "avx2"};
  const int depth = sizeof(Pel) == 1 ? 8 : 10;
  for (int tier = 0; tier <= int(simd_tier(0)); ++tier) {
    const std::string full = name + "/" + std::to_string(depth) + "bit/" + tiers[tier];
    benchmark::RegisterBenchmark(full.c_str(), [=](benchmark::State& state) {
      Bench<Pel> b(SimdTier(tier), depth);
      for (auto _ : state) {
        call(b);
        // Kernels that return nothing leave their result in the Bench. This makes the compiler
        // treat that memory as read, so the writes can't be dropped; returned values go through
        // DoNotOptimize instead.
        benchmark::ClobberMemory();
      }
    });
  }
}

template <class Pel>
void add_all() {
  using B = Bench<Pel>;
  const char* const widths[] = {"4", "8", "16"};
  for (int i = 0; i < 3; ++i) {
    const std::string w = widths[i];
    // Only the width of 16 gets 16 lines: the calls with a height work on 4x8, 8x8 and 16x16.
    const int h = i == 2 ? 16 : 8;
    using benchmark::DoNotOptimize;
    add<Pel>("sad_packed" + w, [=](B& b) { DoNotOptimize(b.k.sad.packed[i](b.cur, b.pred)); });
    add<Pel>("sad_h" + w, [=](B& b) { DoNotOptimize(b.k.sad.h[i](b.cur, b.ref, 16, kStride, h)); });
    // The two predictions lie side by side in `planes`, 32 samples apart in rows of 128.
    add<Pel>("sad_avg" + w,
             [=](B& b) { DoNotOptimize(b.k.sad.avg[i](b.cur, b.planes, b.planes + 32, 16, 128, h)); });
    add<Pel>("ssd_packed" + w, [=](B& b) { DoNotOptimize(b.k.ssd.packed[i](b.cur, b.pred)); });
    add<Pel>("satd_packed" + w, [=](B& b) { DoNotOptimize(b.k.satd.packed[i](b.cur, b.pred)); });
    add<Pel>("satd_h" + w, [=](B& b) { DoNotOptimize(b.k.satd.h[i](b.cur, b.ref, 16, kStride, h)); });
    add<Pel>("copy_h" + w, [=](B& b) { b.k.copy_h[i](b.out, b.ref, 16, kStride, h); });
    add<Pel>("avg_h" + w, [=](B& b) { b.k.avg_h[i](b.out, b.planes, b.planes + 32, 16, 128, h); });
    add<Pel>("weight_uni" + w, [=](B& b) { b.k.weight_uni[i](b.out, h, 16, 30, 3, 16, 5); });
    add<Pel>("weight_bi" + w,
             [=](B& b) { b.k.weight_bi[i](b.out, b.cur, b.pred, h, 16, 30, 3, 34, -2, 32, 6); });
  }
  using benchmark::DoNotOptimize;
  // With both strides equal to the width of 8, the 240 lines join up into one run of 8 * 240 =
  // 1920 samples. From column 19 it ends at 1939, inside the row of 1984.
  add<Pel>("ssd_row", [](B& b) { DoNotOptimize(b.k.ssd.h[1](b.ref, b.ref + kStride, 8, 8, 240)); });
  const char* const shapes[] = {"8x8", "8x16", "16x8", "16x16"};
  for (int i = 0; i < 4; ++i) {
    add<Pel>(std::string("sad_s16_") + shapes[i],
             [=](B& b) { DoNotOptimize(b.k.sad_s16[i](b.cur, b.ref, kStride, b.parts)); });
  }
  add<Pel>("partition_minima", [](B& b) { b.k.track_partition_minima(b.parts, b.weights); });
  // The names are matched to the table by position alone, so they must keep its order.
  const char* const kinds[] = {"full", "ac", "b", "dn", "egpr", "fq", "h", "ik", "j"};
  for (int i = 0; i < 9; ++i) {
    add<Pel>(std::string("luma_qpel_8_") + kinds[i],
             [=](B& b) { b.k.luma_qpel[1][i](b.out, b.ref, 16, kStride, 1, 1); });
  }
  // The index counts differently from luma_qpel, where 1 is the width of 8: here 1 is 4 and 2 is
  // 8.
  add<Pel>("chroma_mc4", [](B& b) { b.k.chroma_mc[1](b.out, b.ref, 4, kStride, 3, 5); });
  add<Pel>("chroma_mc8", [](B& b) { b.k.chroma_mc[2](b.out, b.ref, 8, kStride, 3, 5); });
  add<Pel>("halfpel_planes", [](B& b) { b.k.halfpel_planes(b.ref, b.planes, 18, 16, kStride); });
  add<Pel>("mad_16x16_by4", [](B& b) { DoNotOptimize(b.k.mad_16x16[0](b.cur)); });
  add<Pel>("minmax_mean", [](B& b) { b.k.minmax_mean_16x16(b.cur, b.sums, b.sums + 1); });
  add<Pel>("coef_sum", [](B& b) { DoNotOptimize(b.k.weighted_coef_sum_8x8(b.coef)); });
  add<Pel>("coef_energy", [](B& b) { b.k.accumulate_coef_energy_16x16(b.coef, b.sums); });
  add<Pel>("fdct_8x8", [](B& b) { b.k.fdct_8x8(b.residual, b.coef); });
  add<Pel>("residual_8x8_cost",
           [](B& b) { DoNotOptimize(b.k.residual_8x8_cost(b.ref, b.pred, kStride, 8, b.weights)); });
  add<Pel>("row_sad_value", [](B& b) { DoNotOptimize(b.k.row_sad_value(b.ref, 100, 1920)); });
  // The result goes to row 40, away from the source in row 8, so every iteration reads the same
  // samples.
  add<Pel>("row_weighted_pred",
           [](B& b) { b.k.row_weighted_pred(b.ref, b.plane.data() + 40 * kStride, 30, 3, 16, 5, 1920); });
  // Compares the plane with itself moved by 3 columns. The 64 lines from row 8 end at row 71 of
  // 80, and 64x64 samples make 64 blocks of 8x8, with five words for each in `ssim`.
  add<Pel>("ssim_64x64",
           [](B& b) { DoNotOptimize(b.k.ssim_8x8(b.ref, b.ref + 3, 64, 64, kStride, 0, b.ssim)); });
  add<Pel>("intra_4x4_predict", [](B& b) {
    // The time is that of all modes together. Starting at the fifth sample leaves four before each
    // pointer for a predictor that reaches back.
    for (int mode = 0; mode < kIntraModeCountNxN; ++mode) b.intra.i4x4[mode](b.out, b.cur + 4, b.pred + 4);
  });
  add<Pel>("intra_8x8_predict", [](B& b) {
    for (int mode = 0; mode < kIntraModeCountNxN; ++mode) b.intra.i8x8[mode](b.out, b.cur + 4, b.pred + 4);
  });
  add<Pel>("intra_16x16_predict", [](B& b) {
    for (auto predict : b.intra.i16x16) predict(b.out, b.cur + 4, b.pred + 4);
  });
  add<Pel>("intra_4x4_sad_search", [](B& b) {
    Intra4x4SadState<Pel> state;
    // begin() prepares the state that the kernels below read, so it comes first and is part of the
    // time. The entry for DC is not called.
    b.intra.begin(state, b.cur + 4, b.pred + 4, b.pred + 64, b.out);
    for (int mode = 0; mode < kIntraModeCountNxN; ++mode) {
      if (mode != kIntraDc) DoNotOptimize(b.intra.sad[mode](state));
    }
  });
}

const bool registered = [] {
  add_all<u8>();
  add_all<u16>();
  return true;
}();

}  // namespace
}  // namespace h264
