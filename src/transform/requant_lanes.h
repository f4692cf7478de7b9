// The transforms behind requant.h on vectors of 32-bit lanes, one for each row of a block.
#pragma once

#include "simd/transpose.h"
#include "transform/requant_kernels.h"

namespace h264 {
namespace {

// Gives requant_set() the same members as PlainTransforms and must match its results to the bit. A
// row of a block fills one vector, so a butterfly over the rows transforms all columns at once.
struct VectorTransforms {
  template <int N>
  using Row = std::conditional_t<N == 4, I32x4, I32x8>;

  template <int N, class T>
  static I16x8 load_row(const T* p) {
    // A 4x4 row loads only its four values, so nothing beyond the row is read.
    if constexpr (N == 4)
      return I16x8::load_half(reinterpret_cast<const std::make_unsigned_t<T>*>(p));
    else
      return I16x8::load(p);
  }

  template <int N, bool Inverse>
  [[gnu::always_inline]] static void transform(Row<N>* rows) {
    // Transposing before each pass makes the first one work on rows and the second on columns, and
    // leaves the block in raster order. The inverse rounds in between, so swapping the passes
    // could change results.
    for (int pass = 0; pass < 2; ++pass) {
      if constexpr (N == 4)
        transpose4x4(rows);
      else
        transpose8x8(rows);
      butterfly<N, Inverse>(rows);
    }
  }

  template <int N>
  static Row<N> widened(I16x8 a) {
    if constexpr (N == 4)
      return widen_low(a);
    else
      return I32x8::widen(a);
  }
  static I16x8 narrowed(I32x4 a) { return pack(a, a); }
  static I16x8 narrowed(I32x8 a) { return pack(low_half(a), high_half(a)); }

  template <class Pel, int Depth, int N>
  static void dequant_idct_add(Pel* block, int stride, const i16* levels, const i32* factors, const i32* dc) {
    constexpr int kShift = kFactorShift<N>;
    Row<N> rows[N];
    for (int y = 0; y < N; ++y) {
      const Row<N> product = widened<N>(load_row<N>(levels + N * y)) * Row<N>::load(factors + N * y);
      // Level 3 with factor 160 gives (480 + 8) >> 4 = 30 in a 4x4 block.
      rows[y] = (product + Row<N>::splat(1 << (kShift - 1))) >> kShift;
    }
    // The DC is scaled already, so it replaces lane 0 after the shift and before the transform.
    if constexpr (N == 4)
      if (dc) rows[0] = choose(I32x4::first_lane(-1), I32x4::first_lane(*dc), rows[0]);
    transform<N, true>(rows);
    for (int y = 0; y < N; ++y, block += stride) {
      const I16x8 residual = narrowed((rows[y] + Row<N>::splat(32)) >> 6);
      // The sum saturates, so a large residual can't wrap around before it is clipped to the
      // sample range.
      const I16x8 sum = clip_lanes<Depth>(add_saturated(load_row<N>(block), residual));
      N == 4 ? sum.store_half(block) : sum.store(block);
    }
  }

  template <class Pel, int N>
  static void fdct(i32* coefs, const Pel* src, const Pel* pred, int stride) {
    Row<N> rows[N];
    // Differences of samples of up to 10 bits fit 16-bit lanes, and are widened before the
    // transform makes them grow.
    for (int y = 0; y < N; ++y)
      rows[y] = widened<N>(load_row<N>(src + y * stride) - load_row<N>(pred + y * stride));
    transform<N, false>(rows);
    for (int y = 0; y < N; ++y) rows[y].store(coefs + N * y);
  }
};

}  // namespace
}  // namespace h264
