// What the kernel families do with single samples.
//
// Whatever includes this folder is compiled once for each processor tier, with that tier's instructions. It
// all lives in unnamed namespaces: were one of these functions shared between the sources, the linker might
// keep the AVX2 copy for every processor. For the same reason nothing here comes from the standard library.
#pragma once

#include <type_traits>

#include "runtime/types.h"

namespace h264 {
namespace {

template <int Depth>
inline constexpr int kMaxPel = (1 << Depth) - 1;

constexpr int smaller(int a, int b) { return a < b ? a : b; }
constexpr int larger(int a, int b) { return a > b ? a : b; }
constexpr int magnitude(int a) { return a < 0 ? -a : a; }

template <int Depth>
constexpr int clip_pel(int v) {
  return smaller(larger(v, 0), kMaxPel<Depth>);
}

constexpr int rounded_average(int a, int b) { return (a + b + 1) >> 1; }

// Heights are multiples of 4. Where a row costs an instruction or two, counting each would double that.
template <class Row>
[[gnu::always_inline]] inline void each_row(int h, Row row) {
  for (; h > 0; h -= 4) {
    row();
    row();
    row();
    row();
  }
}

template <int Count, class T>
inline void copy_row(T* dst, const T* src) {
  __builtin_memcpy(dst, src, Count * sizeof(T));
}

}  // namespace
}  // namespace h264
