/*
 * Derives the matrices that take colours from one picture's description to another's, and turns
 * weights into integer multipliers. A full chain undoes the source's YUV, goes through XYZ to the
 * destination's RGB and from there to its YUV; the public functions build the parts they need
 * afresh and share no state. Divisors aren't tested, so a degenerate description shows up as
 * infinities or NaN in the result. The fixed-point functions then find one scale for weights whose
 * products are added.
 */
#include "convert/colour.h"

#include <algorithm>
#include <cmath>

namespace h264 {
namespace {

// The order of the operations in this file decides the last bit of a coefficient, and so some samples.

float dot(const Vector3& a, const Vector3& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

Matrix3 cc_matrix_transpose(const Matrix3& m) {
  return {{{m[0][0], m[1][0], m[2][0]}, {m[0][1], m[1][1], m[2][1]}, {m[0][2], m[1][2], m[2][2]}}};
}

Vector3 cc_matrix_multiply(const Matrix3& m, const Vector3& v) {
  return {dot(m[0], v), dot(m[1], v), dot(m[2], v)};
}

// Element r, c is column c of b times row r of a, so each row of the result is the transposed b
// applied to a row of a.
Matrix3 cc_matrix_multiply(const Matrix3& a, const Matrix3& b) {
  const Matrix3 columns = cc_matrix_transpose(b);
  return {cc_matrix_multiply(columns, a[0]), cc_matrix_multiply(columns, a[1]),
          cc_matrix_multiply(columns, a[2])};
}

// Taking the other rows and columns in cyclic order gives the minor its sign.
float cofactor(const Matrix3& m, int row, int column) {
  // For row 0, column 1 the order is rows 1, 2 and columns 2, 0, which swaps the two products and
  // so negates the plain minor.
  const int r1 = (row + 1) % 3, r2 = (row + 2) % 3, c1 = (column + 1) % 3, c2 = (column + 2) % 3;
  return m[r1][c1] * m[r2][c2] - m[r1][c2] * m[r2][c1];
}

float cc_matrix_determinant(const Matrix3& m) {
  return dot(m[0], {cofactor(m, 0, 0), cofactor(m, 0, 1), cofactor(m, 0, 2)});
}

Matrix3 cc_matrix_inverse(const Matrix3& m) {
  const float determinant = cc_matrix_determinant(m);
  Matrix3 inverse;
  for (int r = 0; r < 3; ++r)
    for (int c = 0; c < 3; ++c) inverse[c][r] = cofactor(m, r, c) / determinant;
  return inverse;
}

Matrix3 cc_matrix_normalise_rows(Matrix3 m) {
  for (Vector3& row : m) {
    const float sum = row[0] + row[1] + row[2];
    for (float& element : row) element /= sum;
  }
  return m;
}

// The normalised primary matrix: the primaries' x, y and z as columns, scaled so that 1, 1, 1 is white.
Matrix3 cc_rgb_to_xyz_matrix(const PictureDescriptor& picture) {
  const auto [xr, yr, xg, yg, xb, yb, xw, yw] = picture.chromaticity;
  Matrix3 primaries = {{{xr, xg, xb}, {yr, yg, yb}, {1 - xr - yr, 1 - xg - yg, 1 - xb - yb}}};
  // White in XYZ with Y = 1: x 0.3127 and y 0.3290 give about 0.950, 1, 1.089. The scale below is
  // how much of each primary adds up to it.
  const Vector3 white = {xw / yw, 1, (1 - xw - yw) / yw};
  const Vector3 scale = cc_matrix_multiply(cc_matrix_inverse(primaries), white);
  for (Vector3& row : primaries)
    for (int c = 0; c < 3; ++c) row[c] *= scale[c];
  return primaries;
}

Matrix3 cc_xyz_to_rgb_matrix(const PictureDescriptor& picture) {
  return cc_matrix_inverse(cc_rgb_to_xyz_matrix(picture));
}

// Nothing here adapts one white to another, so different white points shift grey unless the rows
// are normalised afterwards.
Matrix3 change_of_primaries(const PictureDescriptor& source, const PictureDescriptor& destination) {
  return cc_matrix_multiply(cc_xyz_to_rgb_matrix(destination), cc_rgb_to_xyz_matrix(source));
}

Vector3 luma_row(const PictureDescriptor& picture) {
  // Green takes what the other two leave, so the weights sum to 1.
  return {picture.kr, (1 - picture.kr) - picture.kb, picture.kb};
}

// R, G, B in 0..1 to Y in 0..1 and Cb, Cr in -0.5..0.5.
Matrix3 cc_yuv_matrix(const PictureDescriptor& picture) {
  const auto [kr, kg, kb] = luma_row(picture);
  const float sb = cc_chroma_scale(kb), sr = cc_chroma_scale(kr);
  return {{{kr, kg, kb}, {sb * -kr, sb * -kg, sb * (1 - kb)}, {sr * (1 - kr), sr * -kg, sr * -kb}}};
}

}  // namespace

bool cc_is_finite(const Vector3& vector) {
  return std::ranges::all_of(vector, [](float element) { return std::isfinite(element); });
}

bool cc_is_finite(const Matrix3& matrix) {
  return std::ranges::all_of(matrix, [](const Vector3& row) { return cc_is_finite(row); });
}

float cc_chroma_scale(float weight) { return 0.5f / std::max(std::abs(1 - weight), std::abs(weight)); }

Vector3 cc_luma_weights(const PictureDescriptor& source, const PictureDescriptor& destination) {
  // A row vector times a matrix, computed as the transposed matrix times the vector.
  return cc_matrix_multiply(cc_matrix_transpose(change_of_primaries(source, destination)),
                            luma_row(destination));
}

Matrix3 cc_yuv_to_rgb_matrix(const PictureDescriptor& source, const PictureDescriptor& destination) {
  return cc_matrix_multiply(change_of_primaries(source, destination),
                            cc_matrix_inverse(cc_yuv_matrix(source)));
}

Matrix3 cc_yuv_convert_matrix(const PictureDescriptor& source, const PictureDescriptor& destination) {
  // Multiplied from the left one by one. Using change_of_primaries would group the factors
  // differently and could alter the last bits.
  Matrix3 m = cc_matrix_multiply(cc_yuv_matrix(destination), cc_xyz_to_rgb_matrix(destination));
  m = cc_matrix_multiply(m, cc_rgb_to_xyz_matrix(source));
  return cc_matrix_multiply(m, cc_matrix_inverse(cc_yuv_matrix(source)));
}

Matrix3 cc_rgb_convert_matrix(const PictureDescriptor& source, const PictureDescriptor& destination) {
  return cc_matrix_normalise_rows(change_of_primaries(source, destination));
}

int cc_fit_fixed_shift(float value, i32 max, i32 min) {
  constexpr int kFactorBits = 64, kAnyShift = 127;
  for (int n = 0; n < kFactorBits; ++n) {
    const double scaled = std::trunc(std::ldexp(double{value}, n) + 0.5);
    // Written as a negation so that NaN fails at once and gives -1. For 16-bit limits, 1.0 passes
    // at n = 14 as 16384 and fails at 15 as 32768, so the result is 14.
    if (!(scaled >= min && scaled <= max)) return n - 1;
  }
  return kAnyShift;
}

bool cc_fit_fixed_sum(std::initializer_list<FixedTerm> terms, int bits, FixedPointRule rule, i32& post_shift,
                      i32& rounding) {
  const int sample_bits = bits > 8 ? 16 : 8, factor_bits = 2 * sample_bits;
  const i32 max = bits > 8 ? INT32_MAX : INT16_MAX, min = -max - 1;
  int scale = 2 * factor_bits - sample_bits - rule.result_room;  // fraction bits of a whole product
  // This limit keeps every input's shift within the room its factor has. The term with the least
  // room decides for all.
  for (const FixedTerm& term : terms)
    scale = std::min(scale, cc_fit_fixed_shift(term.weight, max, min) + sample_bits - rule.input_room);
  // Here post_shift would be 0 or less, and the shift that makes the rounding would be negative.
  if (scale <= factor_bits) return false;
  for (const FixedTerm& term : terms) {
    // With 8 bits, input room 0 and result room 1, a weight of 0.5 has shift 15 and scale 23:
    // multiplier 16384, pre_shift 8, post_shift 7, rounding 64. An input of 200 becomes 12800 and
    // then 100.
    const int best_shift = cc_fit_fixed_shift(term.weight, max, min), shift = std::min(best_shift, scale);
    const bool counts = shift == best_shift || rule.keeps_tiny_weights;
    const double scaled = counts ? std::ldexp(double{term.weight}, shift) : 0;
    // The fit adds 0.5 before it truncates, so -32769.2 passes as -32768, but the plain cast would
    // give -32769.
    term.multiplier = static_cast<i32>(std::max<double>(scaled, min));
    term.pre_shift = scale - shift;
  }
  post_shift = scale - factor_bits;
  rounding = 1 << (post_shift - 1);
  return true;
}

}  // namespace h264
