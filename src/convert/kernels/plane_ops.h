// Range and depth, brightness and sharpness of one plane, as plain loops. The compiler makes the vector forms
// of the last two.
#pragma once

#include "convert/kernels/layouts.h"
#include "convert/kernels/stage_params.h"
#include "simd/samples.h"

namespace h264 {
namespace {

template <class In, class Out>
void remap_row(u8* const dst[], const u8* const src[], int count, const void* params) {
  const RangeRemapParams p = *static_cast<const RangeRemapParams*>(params);
  const u8* __restrict in = src[0];
  u8* __restrict out = dst[0];
  for (int x = 0; x < count; ++x) {
    // Codes below in_min are raised to 0 while still signed; as u32 they would wrap to huge values
    // and come out as out_max.
    const auto above_black = static_cast<u32>(larger(layout::read<In>(in, x) - p.in_min, 0));
    // Unsigned 32 bits are just enough: 65535 * 65535 + 65535, unshifted and with 65535 added, is
    // 4294967295.
    const u32 code = ((above_black * p.scale + p.round) >> p.shift) + p.out_min;
    layout::write<Out>(out, x, static_cast<int>(code < p.out_max ? code : p.out_max));
  }
}

template <class Pel>
void brighten_row(u8* const dst[], const u8* const src[], int count, const void* params) {
  const BrightnessParams p = *static_cast<const BrightnessParams*>(params);
  const u8* __restrict in = src[0];
  u8* __restrict out = dst[0];
  for (int x = 0; x < count; ++x)
    layout::write<Pel>(out, x, smaller(larger(layout::read<Pel>(in, x) + p.offset, 0), p.max));
}

// The window has three rows. Beyond their ends the end samples repeat.
template <class Pel>
void sharpen_row(u8* const dst[], const u8* const src[], int count, const void* params) {
  const SharpnessParams p = *static_cast<const SharpnessParams*>(params);
  const u8 *above = src[0], *row = src[1], *below = src[2];
  // The output can't be a row of the window: the next sample still reads the unsharpened one to
  // its left.
  u8* __restrict out = dst[0];
  const auto column = [=](int x) {
    return layout::read<Pel>(above, x) + layout::read<Pel>(row, x) + layout::read<Pel>(below, x);
  };
  const auto sharpened = [=](int left, int x, int right) {
    const int centre = layout::read<Pel>(row, x);
    // Eight times the centre less its eight neighbours, so 0 in a flat area. A centre of 100 among
    // 90s gives 900 - 820 = 80, and a gain of 32 adds 80 * 32 >> 8 = 10.
    const int detail = 9 * centre - column(left) - column(x) - column(right);
    return smaller(larger(centre + ((detail * p.gain) >> kSharpnessShift), 0), p.max);
  };
  const int last = count - 1;
  // An empty row must leave here, since the first and last samples are written outside the loop.
  // In a row of one sample both writes hit sample 0 with the same value.
  if (last < 0) return;
  layout::write<Pel>(out, 0, sharpened(0, 0, smaller(1, last)));
  for (int x = 1; x < last; ++x) layout::write<Pel>(out, x, sharpened(x - 1, x, x + 1));
  layout::write<Pel>(out, last, sharpened(larger(last - 1, 0), last, last));
}

}  // namespace
}  // namespace h264
