// The converter's colour arithmetic: 3x3 matrices in single precision, the matrices between two pictures'
// colour descriptions, and how a weight becomes a multiplier. Nothing here runs for each pixel.
//
// Descriptions must be resolved (cc_resolve_colour_description). Degenerate ones, such as primaries on a
// line, give matrices that aren't finite: ask cc_is_finite.
#pragma once

#include <array>
#include <initializer_list>

#include "convert/picture.h"

namespace h264 {

using Vector3 = std::array<float, 3>;
using Matrix3 = std::array<Vector3, 3>;  // rows

// X'Y'Z' pictures are always taken to and from BT.709 primaries with D65 white.
inline constexpr Matrix3 kRgbToXyz = {{{0.4124564f, 0.3575761f, 0.1804375f},
                                       {0.2126729f, 0.7151522f, 0.0721750f},
                                       {0.0193339f, 0.1191920f, 0.9503041f}}};
inline constexpr Matrix3 kXyzToRgb = {{{3.2404542f, -1.5371385f, -0.4985314f},
                                       {-0.9692660f, 1.8760108f, 0.0415560f},
                                       {0.0556434f, -0.2040259f, 1.0572252f}}};

bool cc_is_finite(const Vector3& vector);
bool cc_is_finite(const Matrix3& matrix);

// The factor that brings B - Y or R - Y into -0.5..0.5, from the weight of that primary in luma.
float cc_chroma_scale(float weight);

// The weights of the source's R, G and B in the destination's luma.
Vector3 cc_luma_weights(const PictureDescriptor& source, const PictureDescriptor& destination);

// From the source's components to the destination's. YUV is Y, Cb, Cr, with chroma about 0.
Matrix3 cc_yuv_to_rgb_matrix(const PictureDescriptor& source, const PictureDescriptor& destination);
Matrix3 cc_yuv_convert_matrix(const PictureDescriptor& source, const PictureDescriptor& destination);
// Every row sums to 1, so grey stays grey.
Matrix3 cc_rgb_convert_matrix(const PictureDescriptor& source, const PictureDescriptor& destination);

// The largest n for which value * 2^n + 0.5, truncated, lies within min..max: -1 if there is none, 127 for
// a value that no 64-bit factor takes outside.
int cc_fit_fixed_shift(float value, i32 max, i32 min);

// One weight in fixed point: a term is the high half of (input << pre_shift) * multiplier.
struct FixedTerm {
  float weight;
  i32 &multiplier, &pre_shift;
};

// Room is in bits, beyond those of a sample's word.
struct FixedPointRule {
  int input_room;           // in the factor that holds the shifted input
  int result_room;          // in the high half that holds the sum
  bool keeps_tiny_weights;  // one too small for the scale gets a short multiplier; else it gets 0
};

// Puts terms that are added up on one scale, the finest that the words for samples of `bits` allow. The sum
// becomes a sample by adding `rounding` and shifting right by `post_shift`. False for weights so large that
// no bit is left to round by.
[[nodiscard]] bool cc_fit_fixed_sum(std::initializer_list<FixedTerm> terms, int bits, FixedPointRule rule,
                                    i32& post_shift, i32& rounding);

}  // namespace h264
