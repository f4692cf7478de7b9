// The constants that the row kernels of a format pair and of the colour matrix read. The engine fills a block
// when it builds a stage (convert/format_params.h); portable and vector kernels share it and never write to
// it.
//
// U is Cb and V is Cr. A fixed-point term is the high half of (x << pre) * mul: 16 of 32 bits for samples of
// 8 bits, 32 of 64 for deeper ones. No shift is negative: a weight too small to count has mul 0.
#pragma once

#include "runtime/types.h"

namespace h264 {

// Y = (sum of three terms + y_bias) >> y_shift; U = ((term of B - Y) + c_bias >> c_shift) + c_offset, V
// alike.
struct RgbToYuvParams {
  float y_coef_r, y_coef_g, y_coef_b;
  float u_scale, v_scale;  // of B - Y and R - Y
  i32 y_mul_r, y_mul_g, y_mul_b, u_mul, v_mul;
  i32 y_pre_r, y_pre_g, y_pre_b, u_pre, v_pre;
  i32 y_shift, y_bias, c_shift, c_bias;
  i32 range_min;  // of all three components
  i32 y_max, c_max;
  i32 c_offset;
};

// R = Y + ((term of V + round_r) >> post_r), B alike with U, G with both; U and V less chroma_mid.
struct YuvToRgbParams {
  float c_vr, c_ug, c_vg, c_ub;
  i32 mul_vr, mul_ug, mul_vg, mul_ub;
  i32 pre_vr, pre_ug, pre_vg, pre_ub;
  i32 post_r, post_g, post_b;
  i32 round_r, round_g, round_b;
  i32 clamp_min, clamp_max;
  i32 chroma_mid;
};

// Between "Y32F" and codes: code = value * scale + bias, value = (code - offset) / scale.
struct YuvRangeParams {
  float luma_scale, chroma_scale;              // the number of legal codes
  float luma_bias, chroma_bias;                // offset + 0.5, for the portable record
  float vector_luma_bias, vector_chroma_bias;  // offset + 0.5 * (scale - 1) / scale, for the vector record
  float luma_offset, chroma_offset;
  float luma_low, luma_high, chroma_low, chroma_high;
};

// The scale of linear light. The Z of white is 1.089, so the table towards X'Y'Z' reaches further.
inline constexpr int kLinearWhite = 65535;
inline constexpr int kXyzEncodeEntries = 71502;

// Table, matrix, table. A matrix has a row for each result. The tables are the context's.
struct RgbToXyzParams {
  const float* decode_table;  // index to linear light
  float matrix[3][3];
  const float* encode_table;  // linear light to code
  const u16* decode_table_fixed;
  u16 matrix_fixed[3][3];
  i32 row_shift[3];  // to the left, of a row's sum: brings it to the scale of encode_table_fixed
  const u16* encode_table_fixed;
};

struct XyzToRgbParams {
  const float* input_lut;  // code to linear light
  float matrix[3][3];
  const float* output_lut;  // linear light up to white to code, or to 0..1 where the kernel goes on in float
  // For the vector fixed-point record. The engine runs these pairs in float and leaves the rest empty.
  const u16* input_lut_fixed;
  u16 matrix_fixed[3][3];  // magnitudes
  i32 row_shift[3];
  i32 index_max;
  const u16* output_lut_fixed;
};

// What every format pair gets; members that its two colour models don't call for are zero. Pairs between YUV
// and X'Y'Z' go through full-range R'G'B' and have two members filled.
struct FormatParams {
  RgbToYuvParams rgb_to_yuv;
  YuvToRgbParams yuv_to_rgb;
  YuvRangeParams range;
  RgbToXyzParams rgb_to_xyz;
  XyzToRgbParams xyz_to_rgb;
  float index_scale;  // YUV to X'Y'Z' in float: from R'G'B' to an index of decode_table
  int bits;           // of the side that has integer samples
};

// One weight of the colour matrix in fixed point: (term + rounding) >> post_shift.
struct FixedWeight {
  i32 coef, pre_shift, post_shift, rounding;
};

// Plane p of the result = offset[p] + the sum over q of (sample of plane q - offset[q]) * weight[p][q],
// clamped.
struct ColourMatrixParams {
  i32 offset[3];
  i32 low[3], high[3];
  float weight[3][3];
  FixedWeight fixed[3][3];
};

}  // namespace h264
