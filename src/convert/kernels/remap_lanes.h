// Range and depth on vectors: a whole row of any length, with the portable result.
#pragma once

#include "convert/kernels/plane_ops.h"
#include "simd/row_lanes.h"

namespace h264 {
namespace {

// `scaled` takes the samples' height above black to that of the output, and saturates at 65535.
template <class In, class Out, class Scaled>
inline void remap_steps(u8* out, const u8* in, int count, const RangeRemapParams& p, Scaled scaled) {
  // A saturating sum finds the minimum, which SSE2 has only with a sign.
  const int headroom = 0xFFFF - p.out_max;
  const Words black = Words::splat(p.in_min), raise = Words::splat(p.out_min + headroom),
              lower = Words::splat(headroom);
  const auto codes = [&](i64 x) {
    const Words samples = sizeof(In) == 1 ? Words::load(in + x) : load_words(sample_address<In>(in, x));
    return add_saturated_unsigned(scaled(subtract_saturated_unsigned(samples, black)), raise) - lower;
  };
  cover<2 * Words::kLanes>(0, count, [&](i64 x) {
    const Words first = codes(x), second = codes(x + Words::kLanes);
    u8* const at = sample_address<Out>(out, x);
    if constexpr (sizeof(Out) == 1) {
      store_words(at, in_order({pack_bytes(first, second).v}));
    } else {
      store_words(at, first);
      store_words(at + sizeof(Words), second);
    }
  });
}

template <class In, class Out>
void remap_row_lanes(u8* const dst[], const u8* const src[], int count, const void* params) {
  using Wide = Words::Wide;
  if (count < 2 * Words::kLanes) return remap_row<In, Out>(dst, src, count, params);
  const RangeRemapParams p = *static_cast<const RangeRemapParams*>(params);
  const Words scale = Words::splat(p.scale), round = Words::splat(p.round);
  if (sizeof(In) == 1 && 0xFF * p.scale + p.round <= 0xFFFF)
    return remap_steps<In, Out>(dst[0], src[0], count, p,
                                [&](Words d) { return shift_unsigned(d * scale + round, p.shift); });
  // Such a scale comes with a shift, which leaves room for the sign that packing wants.
  const Wide wide_round = Wide::splat(p.round), middle = Wide::splat(0x8000);
  const auto shifted = [&](Words products) {
    return shift_unsigned(as_pairs(products) + wide_round, p.shift) - middle;
  };
  remap_steps<In, Out>(dst[0], src[0], count, p, [&](Words d) {
    const Words low = d * scale, high = multiply_high(d, scale);
    return flip_sign(pack(shifted(interleave_low(low, high)), shifted(interleave_high(low, high))));
  });
}

}  // namespace
}  // namespace h264
