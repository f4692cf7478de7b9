/*
 * Multiplies the three components of each pixel by a 3x3 matrix, from planes to planes of the same
 * sample width. The row loop takes the offsets off the input, and an arithmetic policy,
 * fixed-point or floating, then works out each output component, adds its offset and clamps it.
 */
#include "convert/kernels/colour_matrix.h"

#include "convert/kernels/yuv_rgb.h"

namespace h264 {
namespace {

// Each term is rounded by itself.
template <class Pel>
struct FixedMatrix {
  static int result(const ColourMatrixParams& m, int p, const int (&centred)[3]) {
    typename FixedPoint<Pel>::Product sum = m.offset[p];
    for (int q = 0; q < 3; ++q) {
      const FixedWeight& w = m.fixed[p][q];
      // With a rounding of 2 and a post_shift of 2, three terms of 5 give 1 + 1 + 1 = 3, where
      // rounding their sum would give 17 >> 2 = 4.
      sum += (FixedPoint<Pel>::term(centred[q], w.pre_shift, w.coef) + w.rounding) >> w.post_shift;
    }
    return FixedPoint<Pel>::code(sum, m.low[p], m.high[p]);
  }
};

// Halves go up in both precisions.
template <class Real>
struct FloatMatrix {
  static int result(const ColourMatrixParams& m, int p, const int (&centred)[3]) {
    Real sum = 0.5;
    for (int q = 0; q < 3; ++q) sum += static_cast<Real>(centred[q]) * m.weight[p][q];
    // The cast drops the fraction, so the 0.5 in `sum` takes 99.5 to 100. Clamping comes first, to
    // keep the value within the range of int.
    return static_cast<int>(clamped(sum + m.offset[p], m.low[p], m.high[p]));
  }
};

template <class Pel, class Arithmetic>
[[gnu::flatten]] void matrix_row(u8* const dst[], const u8* const src[], int count, const void* params) {
  // The parameters are copied, since a store through a byte pointer could otherwise change them
  // and force a reload for each pixel.
  const auto apply = [m = *static_cast<const ColourMatrixParams*>(params)](Pixel<int> in) {
    const int centred[3] = {in.first - m.offset[0], in.second - m.offset[1], in.third - m.offset[2]};
    return Pixel<int>{Arithmetic::result(m, 0, centred), Arithmetic::result(m, 1, centred),
                      Arithmetic::result(m, 2, centred)};
  };
  using Planes = layout::Planes<Pel>;
  convert_units<Planes, Planes>(dst[0], dst[1], dst[2], src[0], src[1], src[2], 0, count, apply);
}

template <class Pel>
constexpr ConverterEntry matrix_entry() {
  constexpr int kFixedStep = 16 / sizeof(Pel), kFloatStep = 8;
  constexpr RowKernel fixed = matrix_row<Pel, FixedMatrix<Pel>>;
  return colour_entry(fixed, matrix_row<Pel, FloatMatrix<double>>, {fixed, kFixedStep},
                      {matrix_row<Pel, FloatMatrix<float>>, kFloatStep});
}

}  // namespace

ConverterEntry colour_matrix_entry(int bits, SimdTier tier) {
  return for_tier(bits > 8 ? matrix_entry<u16>() : matrix_entry<u8>(), tier);
}

}  // namespace h264
