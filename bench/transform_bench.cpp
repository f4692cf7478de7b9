// Every transform and quantisation pipeline in every processor tier, on residuals as motion search leaves
// them.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <memory>
#include <random>
#include <string>

#include "transform/quant_tables.h"

namespace h264 {
namespace {

// Times each transform and quantisation kernel on one block of noise over a flat prediction.
// main() calls add_tier() for the tiers that the processor supports, and that registers luma() and
// chroma() for each kernel at two values of qp. Each run builds a Scene, whose constructor fills
// the tables and the samples, and passes it to the kernel in a loop. The block descriptions in a
// Scene refer to its own arrays, so it has to stay where it was made.
template <class Pel>
struct Scene {
  alignas(64) Pel src[256], pred[256], recon[256];
  alignas(64) i16 levels[256], dc_levels[16];
  std::unique_ptr<QuantTables> tables = std::make_unique<QuantTables>();
  QuantParams p4x4{}, p8x8{}, chroma{};
  TqLumaBlock<Pel> luma{src, pred, recon, dc_levels, levels, 0, 0, 0, {}};
  // Both planes share their input and output arrays, so the second overwrites what the first has
  // left.
  TqChromaBlock<Pel> planes{
      {src, src}, {pred, pred}, {recon, recon}, {dc_levels, dc_levels}, {levels, levels}, 0, {}, {}};

  Scene(int depth, int qp) {
    // The tables come first, as the quantisers for luma and chroma are set from them.
    fill_quant_tables(*tables, flat_scaling(), 2);
    const QuantSlice slice = {depth, true, true, false};
    set_luma_quant(p4x4, p8x8, *tables, slice, qp);
    set_chroma_quant(chroma, *tables, slice, 0, qp, 0);
    std::mt19937 rng(1);
    // The deviation follows the depth: 6 at 8 bits, 24 at 10. The prediction grows alike, from 100
    // to 400, and lies more than 16 deviations above 0, which keeps the cast to an unsigned sample
    // in range.
    std::normal_distribution<float> noise(0, static_cast<float>(6 << (depth - 8)));
    for (int i = 0; i < 256; ++i) {
      pred[i] = static_cast<Pel>(100 << (depth - 8));
      src[i] = static_cast<Pel>(static_cast<float>(pred[i]) + noise(rng));
    }
  }
};

template <class Pel>
void luma(benchmark::State& state, typename KernelTableTq<Pel>::Luma* f, int depth, int qp, bool t8x8) {
  Scene<Pel> s(depth, qp);
  for (auto _ : state) {
    // The flag must suit the kernel, since 4x4 and 8x8 transforms have parameters of their own.
    benchmark::DoNotOptimize(f(s.luma, t8x8 ? s.p8x8 : s.p4x4));
    benchmark::ClobberMemory();
  }
}

template <class Pel>
void chroma(benchmark::State& state, typename KernelTableTq<Pel>::Chroma* f, int depth, int qp) {
  Scene<Pel> s(depth, qp);
  for (auto _ : state) {
    benchmark::DoNotOptimize(f(s.planes, s.chroma, 0));
    benchmark::ClobberMemory();
  }
}

template <class Pel>
void add_tier(SimdTier tier, const char* tier_name, int depth) {
  const KernelTableTq<Pel>& t = kernel_table_tq<Pel>(tier, depth);
  for (int qp : {22, 37}) {
    char suffix[40];
    // Gives names such as "/10bit/qp22/avx2"; the longest has 20 characters.
    std::snprintf(suffix, sizeof suffix, "/%dbit/qp%d/%s", depth, qp, tier_name);
    const auto add_luma = [&](const char* name, auto* f, bool t8x8) {
      benchmark::RegisterBenchmark((std::string(name) + suffix).c_str(), luma<Pel>, f, depth, qp, t8x8);
    };
    const auto add_chroma = [&](const char* name, auto* f) {
      benchmark::RegisterBenchmark((std::string(name) + suffix).c_str(), chroma<Pel>, f, depth, qp);
    };
    add_luma("intra4x4", t.intra4x4, false);
    add_luma("intra8x8", t.intra8x8, true);
    add_luma("intra16x16", t.intra16x16, false);
    add_luma("inter16x16_4x4", t.inter16x16_4x4, false);
    add_luma("inter16x16_8x8", t.inter16x16_8x8, true);
    add_chroma("chroma420", t.chroma420);
    add_chroma("chroma422", t.chroma422);
    add_chroma("chroma444", t.chroma444);
  }
}

}  // namespace
}  // namespace h264

int main(int argc, char** argv) {
  using h264::SimdTier;
  const struct {
    SimdTier tier;
    const char* name;
    bool here;
  } tiers[] = {{SimdTier::Portable, "portable", true},
               {SimdTier::Sse2, "sse2", true},
               {SimdTier::Sse41, "sse41", __builtin_cpu_supports("sse4.1") != 0},
               {SimdTier::Avx2, "avx2", __builtin_cpu_supports("avx2") != 0}};
  for (const auto& t : tiers) {
    // Kernels of a tier that the processor lacks would end the program with an illegal
    // instruction.
    if (!t.here) continue;
    h264::add_tier<h264::u8>(t.tier, t.name, 8);
    h264::add_tier<h264::u16>(t.tier, t.name, 10);
  }
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
