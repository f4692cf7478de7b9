// The inner loops of the motion search: many places for one block. A tier brings its own measures, which are
// inlined here, so that the current block and the running minima stay in registers.
#pragma once

#include "kernels/kernel_table.h"
#include "simd/samples.h"

namespace h264 {
namespace {

template <class Pel, int Width, int Height, auto Sad, auto Track>
[[gnu::flatten]] int best_offer(const Pel* cur, const Pel* ref, int rs, const SearchOffer* offers, int count,
                                SearchScore& score) {
  u16 minima[8];
  copy_row<8>(minima, score.minima);
  // The sum above the offer's number: one comparison without a branch keeps both, and the earlier on a tie.
  i64 best = i64{score.best} << 32;
  const i64 enough = i64{score.enough} << 32;
  for (int i = 0; i < count && best >= enough; ++i) {
    u16 parts[4];
    const i64 sum = Sad(cur, ref + offers[i].offset, rs, parts) + offers[i].rate;
    if constexpr (Width + Height == 32) Track(parts, minima);
    const i64 offer = sum << 32 | (i + 1);
    best = offer < best ? offer : best;
  }
  copy_row<8>(score.minima, minima);
  score.best = static_cast<i32>(best >> 32);
  return static_cast<i32>(best) - 1;
}

template <class Pel, int Height, auto Sad>
[[gnu::flatten]] void sad_of_eight(const Pel* cur, const Pel* planes, const SamplePair pairs[8],
                                   u32* __restrict sads) {
  for (int i = 0; i < 8; ++i) sads[i] = Sad(cur, planes + pairs[i].first, 16, kHalfpelStride, Height);
}

template <class Pel, int Height, auto Sad>
[[gnu::flatten]] void sad_of_eight_averages(const Pel* cur, const Pel* planes, const SamplePair pairs[8],
                                            u32* __restrict sads) {
  for (int i = 0; i < 8; ++i)
    sads[i] = Sad(cur, planes + pairs[i].first, planes + pairs[i].second, 16, kHalfpelStride, Height);
}

// The search kernels of one shape, from a tier's sad_s16, track_partition_minima, sad.h and sad.avg.
template <int Width, int Height, auto Sad16, auto Track, auto Sad, auto SadOfAverage, class Pel>
constexpr void set_search_kernels(KernelTable<Pel>& t) {
  constexpr int kShape = search_shape(Width, Height);
  t.sad_s16[kShape] = Sad16;
  t.best_offer[kShape] = best_offer<Pel, Width, Height, Sad16, Track>;
  t.sad_of_eight[0][kShape] = sad_of_eight<Pel, Height, Sad>;
  t.sad_of_eight[1][kShape] = sad_of_eight_averages<Pel, Height, SadOfAverage>;
}

}  // namespace
}  // namespace h264
