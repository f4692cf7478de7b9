// Square blocks in vectors, one for each row, turned so that there is one for each column.
#pragma once

#include "simd/lanes.h"

namespace h264 {
namespace {

// Four rows of 16-bit lanes, with a block in every four lanes.
template <class W>
inline void transpose4x4(W* r) {
  const W a = interleave_low(r[0], r[1]), b = interleave_low(r[2], r[3]);
  const W c = interleave_high(r[0], r[1]), d = interleave_high(r[2], r[3]);
  const W first01 = interleave_low32(a, b), first23 = interleave_high32(a, b);
  const W second01 = interleave_low32(c, d), second23 = interleave_high32(c, d);
  r[0] = interleave_low64(first01, second01);
  r[1] = interleave_high64(first01, second01);
  r[2] = interleave_low64(first23, second23);
  r[3] = interleave_high64(first23, second23);
}

// Four rows of 32-bit lanes; an I32x8 holds two blocks.
template <class W>
requires std::is_same_v<W, I32x4> || std::is_same_v<W, I32x8>
inline void transpose4x4(W* r) {
  const W a = interleave_low32(r[0], r[1]), b = interleave_low32(r[2], r[3]);
  const W c = interleave_high32(r[0], r[1]), d = interleave_high32(r[2], r[3]);
  r[0] = interleave_low64(a, b);
  r[1] = interleave_high64(a, b);
  r[2] = interleave_low64(c, d);
  r[3] = interleave_high64(c, d);
}

// Eight rows; an I16x16 holds two blocks.
template <class W>
[[gnu::always_inline]] inline void transpose8x8(W* r) {
  W a[8], b[8];
  for (int i = 0; i < 4; ++i) {
    a[2 * i] = interleave_low(r[2 * i], r[2 * i + 1]);
    a[2 * i + 1] = interleave_high(r[2 * i], r[2 * i + 1]);
  }
  for (int i = 0; i < 2; ++i) {
    for (int j = 0; j < 2; ++j) {
      b[4 * i + 2 * j] = interleave_low32(a[4 * i + j], a[4 * i + 2 + j]);
      b[4 * i + 2 * j + 1] = interleave_high32(a[4 * i + j], a[4 * i + 2 + j]);
    }
  }
  for (int i = 0; i < 4; ++i) {
    r[2 * i] = interleave_low64(b[i], b[4 + i]);
    r[2 * i + 1] = interleave_high64(b[i], b[4 + i]);
  }
}

[[gnu::always_inline]] inline void transpose8x8(I32x8* r) {
  transpose4x4(r);
  transpose4x4(r + 4);
  for (int i = 0; i < 4; ++i) {
    const I32x8 top = r[i], bottom = r[4 + i];
    r[i] = first_halves(top, bottom);
    r[4 + i] = second_halves(top, bottom);
  }
}

}  // namespace
}  // namespace h264
