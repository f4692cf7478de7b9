// Resampling of 8-bit samples without a filter. Along a row, `count` is that of the source samples.
#pragma once

#include "convert/kernels/stage_kernels.h"

namespace h264 {
namespace {

// With Factor 2 the samples a, b become a, a, b, b; with Factor 1 the row is copied. The index is
// 64 bits wide, so that count * Factor can't overflow.
template <int Factor>
void replicate_samples(u8* const dst[], const u8* const src[], int count, const void*) {
  for (i64 x = 0; x < i64{count} * Factor; ++x) dst[0][x] = src[0][x / Factor];
}

// The first of each group's two middle samples.
template <int Factor>
void pick_samples(u8* const dst[], const u8* const src[], int count, const void*) {
  // Factor 4 takes samples 1, 5, 9 and Factor 2 takes 0, 2, 4. Samples after the last whole group
  // are dropped.
  for (int x = 0; x < count / Factor; ++x) dst[0][x] = src[0][x * Factor + Factor / 2 - 1];
}

template <int Factor, int Rounding>
void average_samples(u8* const dst[], const u8* const src[], int count, const void*) {
  for (int x = 0; x < count / Factor; ++x) {
    // Points at the second of the two middle samples: with Factor 4, samples 1 and 2 of the group
    // are averaged.
    const u8* middle = src[0] + x * Factor + Factor / 2;
    // The sum is an int, so 255 + 255 + 1 doesn't wrap. 10 and 11 give 10 with Rounding 0 and 11
    // with Rounding 1.
    dst[0][x] = static_cast<u8>((middle[-1] + middle[0] + Rounding) >> 1);
  }
}

template <int Rounding>
void average_rows(u8* const dst[], const u8* const src[], int count, const void*) {
  for (int x = 0; x < count; ++x) dst[0][x] = static_cast<u8>((src[0][x] + src[1][x] + Rounding) >> 1);
}

template <int Rounding>
constexpr NearestKernels kNearestKernels = {.dup2 = replicate_samples<2>,
                                            .dup4 = replicate_samples<4>,
                                            .pick2 = pick_samples<2>,
                                            .pick4 = pick_samples<4>,
                                            .avg2 = average_samples<2, Rounding>,
                                            .avg4 = average_samples<4, Rounding>,
                                            .copy_row = replicate_samples<1>,
                                            .avg_rows = average_rows<Rounding>};

}  // namespace
}  // namespace h264
