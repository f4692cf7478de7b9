// The portable filters of scaling and chroma resampling: down a window of rows, and along a row.
#pragma once

#include "convert/kernels/layouts.h"
#include "convert/kernels/stage_params.h"
#include "simd/samples.h"

namespace h264 {
namespace {

// `sample(k)` is what tap k weighs. The sum is exact: 16 bits of sample times 15 of tap leave no room in 32.
template <class Pel, int Taps, class Sample>
[[gnu::always_inline]] inline int filtered(const PhaseTaps<i16>& taps, const FirOutput& output,
                                           Sample sample) {
  std::conditional_t<sizeof(Pel) == 1, i32, i64> sum = 1 << (output.shift - 1);
  for (int k = 0; k < Taps; ++k) sum += taps.c[k] * sample(k);
  return smaller(larger(static_cast<int>(sum >> output.shift), output.low), output.high);
}

template <class Pel, int Taps>
void filter_rows(u8* const dst[], const u8* const src[], int count, const void* params) {
  const FirParams p = *static_cast<const FirParams*>(params);
  const u8* rows[Taps];
  for (int k = 0; k < Taps; ++k) rows[k] = src[k];
  u8* __restrict out = dst[0];
  for (int x = 0; x < count; ++x)
    layout::write<Pel>(
        out, x, filtered<Pel, Taps>(p.taps, p.output, [&](int k) { return layout::read<Pel>(rows[k], x); }));
}

// Outputs `begin` to `end` of a row.
template <class Pel, int Taps>
void filter_span(u8* __restrict out, const u8* row, int begin, int end, const RowFirParams& p) {
  const i64 last = p.source_width - 1;
  i64 base = i64{begin / p.phases} * p.period;
  int phase = begin % p.phases;
  for (int j = begin; j < end; ++j) {
    const i64 first = base + p.start[phase];
    const auto inside = [&](int k) { return layout::read<Pel>(row, first + k); };
    const auto nearest = [&](int k) {
      return layout::read<Pel>(row, first + k < 0 ? 0 : first + k > last ? last : first + k);
    };
    const bool inner = j >= p.inner_begin && j < p.inner_end;
    layout::write<Pel>(out, j,
                       inner ? filtered<Pel, Taps>(p.taps[phase], p.output, inside)
                             : filtered<Pel, Taps>(p.taps[phase], p.output, nearest));
    if (++phase == p.phases) {
      phase = 0;
      base += p.period;
    }
  }
}

// A whole row of `count` outputs.
template <class Pel, int Taps>
void filter_row(u8* const dst[], const u8* const src[], int count, const void* params) {
  filter_span<Pel, Taps>(dst[0], src[0], 0, count, *static_cast<const RowFirParams*>(params));
}

}  // namespace
}  // namespace h264
