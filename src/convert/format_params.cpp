/*
 * Turns the descriptions of two pixel formats and their pictures into the numbers that the row
 * kernels work with. A step within one colour model needs range scales if it is YUV, and otherwise
 * just the depth. A change of model is put together from halves that lead to or from R'G'B', and
 * each half fills its own part of the block. Float coefficients are stored first and fixed-point
 * ones are fitted from them; where the fit fails, `args.use_float` is switched on for the later
 * half and for the caller.
 */
#include "convert/format_params.h"

#include <algorithm>
#include <cmath>

#include "convert/colour.h"
#include "convert/kernels/yuv_rgb.h"

namespace h264 {
namespace {

constexpr int kFineIndexBits = 16;  // of the first table, where R'G'B' come as floats

// The depth and range of a step. Range enters no matrix: it only clamps.
struct Levels {
  int bits;
  i32 low, high, chroma_low, chroma_high;

  // The top code of the depth whatever the range: 255 at 8 bits, even where `high` is 235.
  i32 max() const { return (1 << bits) - 1; }
  // The code of zero chroma: 128 at 8 bits, 512 at 10.
  i32 mid() const { return 1 << (bits - 1); }
  Levels full_range() const { return {bits, 0, max(), 0, max()}; }
};

// The destination sets depth and range, unless its depth is exempt from comparison; then the
// source does. Slot 1 speaks for both chroma components.
Levels levels_of(const FormatStageArgs& args) {
  const FormatDescription& d = args.destination.depth_exempt ? args.source : args.destination;
  return {d.bits[0], static_cast<i32>(d.minimum[0]), static_cast<i32>(d.maximum[0]),
          static_cast<i32>(d.minimum[1]), static_cast<i32>(d.maximum[1])};
}

constexpr FixedPointRule kLumaRule = {.input_room = 2, .result_room = 0, .keeps_tiny_weights = false};
constexpr FixedPointRule kChromaRule = {.input_room = 0, .result_room = 2, .keeps_tiny_weights = false};
constexpr FixedPointRule kRgbRule = {.input_room = 1, .result_room = 1, .keeps_tiny_weights = false};

// The terms of one call share a shift and a bias, so the three luma weights are fitted together,
// and so are the two chroma scales. False at the first sum that doesn't fit, which leaves the
// later fields unfitted.
bool cc_rgb_to_yuv_fixed(RgbToYuvParams& p, int bits) {
  const FixedTerm r = {p.y_coef_r, p.y_mul_r, p.y_pre_r}, g = {p.y_coef_g, p.y_mul_g, p.y_pre_g},
                  b = {p.y_coef_b, p.y_mul_b, p.y_pre_b};
  const FixedTerm u = {p.u_scale, p.u_mul, p.u_pre}, v = {p.v_scale, p.v_mul, p.v_pre};
  return cc_fit_fixed_sum({r, g, b}, bits, kLumaRule, p.y_shift, p.y_bias) &&
         cc_fit_fixed_sum({u, v}, bits, kChromaRule, p.c_shift, p.c_bias);
}

// Red and blue are sums of one chroma term and green of two, so each output has a shift and
// rounding of its own.
bool cc_yuv_to_rgb_fixed(YuvToRgbParams& p, int bits) {
  const FixedTerm vr = {p.c_vr, p.mul_vr, p.pre_vr}, ub = {p.c_ub, p.mul_ub, p.pre_ub};
  const FixedTerm ug = {p.c_ug, p.mul_ug, p.pre_ug}, vg = {p.c_vg, p.mul_vg, p.pre_vg};
  return cc_fit_fixed_sum({vr}, bits, kRgbRule, p.post_r, p.round_r) &&
         cc_fit_fixed_sum({ug, vg}, bits, kRgbRule, p.post_g, p.round_g) &&
         cc_fit_fixed_sum({ub}, bits, kRgbRule, p.post_b, p.round_b);
}

// With unusual weights B - Y or R - Y can outgrow its word, and does so first at a corner of the colour cube.
template <class Pel>
bool fixed_point_holds(const FormatParams& params, int max) {
  // Both converters read the same block, so its weights, clamps, offset and fitted multipliers
  // must be in place before this call.
  const RgbToYuvFixed<Pel> in_fixed_point(params);
  const RgbToYuvFloat<double> in_float(params);
  for (int corner = 0; corner < 8; ++corner) {
    // Bits 0, 1 and 2 of the corner number switch red, green and blue: corner 5 is (max, 0, max),
    // magenta.
    const Pixel<int> rgb = {corner & 1 ? max : 0, corner & 2 ? max : 0, corner & 4 ? max : 0};
    const Pixel<int> a = in_fixed_point(rgb), b = in_float(rgb);
    // A difference of one code is ordinary rounding; an outgrown word is off by far more.
    if (std::abs(a.first - b.first) > 1 || std::abs(a.second - b.second) > 1 ||
        std::abs(a.third - b.third) > 1)
      return false;
  }
  return true;
}

// Takes the whole block, not just its own part, because the trial conversion at the end reads it.
int cc_params_rgb_to_yuv(FormatParams& params, FormatStageArgs& args, const Levels& levels) {
  RgbToYuvParams& p = params.rgb_to_yuv;
  const Vector3 weights = cc_luma_weights(args.source_picture, args.destination_picture);
  if (!cc_is_finite(weights)) return kConvertBadArgument;
  p.y_coef_r = weights[0];
  p.y_coef_g = weights[1];
  p.y_coef_b = weights[2];
  p.u_scale = cc_chroma_scale(p.y_coef_b);
  p.v_scale = cc_chroma_scale(p.y_coef_r);
  p.range_min = levels.low;
  p.y_max = levels.high;
  p.c_max = levels.chroma_high;
  p.c_offset = levels.mid();
  const auto holds = levels.bits > 8 ? fixed_point_holds<u16> : fixed_point_holds<u8>;
  // The trial runs only after a successful fit, as it needs the multipliers. The flag is set but
  // never cleared, so the caller's own wish for float survives.
  if (!cc_rgb_to_yuv_fixed(p, levels.bits) || !holds(params, levels.max())) args.use_float = true;
  return kConverted;
}

int cc_params_yuv_to_rgb(YuvToRgbParams& p, FormatStageArgs& args, const Levels& levels) {
  const Matrix3 m = cc_yuv_to_rgb_matrix(args.source_picture, args.destination_picture);
  if (!cc_is_finite(m)) return kConvertBadArgument;
  // The other five entries count as 1 and 0, which they are between equal primaries.
  p.c_vr = m[0][2];
  // Rows are R, G, B and columns Y, Cb, Cr, so green alone takes both chroma entries.
  p.c_ug = m[1][1];
  p.c_vg = m[1][2];
  p.c_ub = m[2][1];
  p.clamp_min = levels.low;
  p.clamp_max = levels.high;
  p.chroma_mid = levels.mid();
  if (!cc_yuv_to_rgb_fixed(p, levels.bits)) args.use_float = true;
  return kConverted;
}

void cc_params_yuv_to_yuv(YuvRangeParams& p, const Levels& levels) {
  p.luma_low = static_cast<float>(levels.low);
  p.luma_high = static_cast<float>(levels.high);
  p.chroma_low = static_cast<float>(levels.chroma_low);
  p.chroma_high = static_cast<float>(levels.chroma_high);
  // Scales count codes, both ends included: 16 to 235 gives 220, and chroma from 16 to 240 gives
  // 225.
  p.luma_scale = p.luma_high - p.luma_low + 1;
  p.chroma_scale = p.chroma_high - p.chroma_low + 1;
  p.luma_offset = p.luma_low;
  p.chroma_offset = static_cast<float>(levels.mid());
  p.luma_bias = p.luma_offset + 0.5f;
  p.chroma_bias = p.chroma_offset + 0.5f;
  // Half a code, shortened by one part in `luma_scale`: for 16 to 235 it is 16 + 0.5 * 219 / 220,
  // about 16.498, against 16.5 in `luma_bias`.
  p.vector_luma_bias = p.luma_offset + 0.5f * ((p.luma_scale - 1) / p.luma_scale);
  p.vector_chroma_bias = p.chroma_offset + 0.5f * ((p.chroma_scale - 1) / p.chroma_scale);
}

void copy_matrix(float (&to)[3][3], const Matrix3& from) {
  for (int r = 0; r < 3; ++r) std::ranges::copy(from[r], to[r]);
}

// Gives each row as many fraction bits as its sum, all of it positive, leaves in 16. Returns the most of
// them.
int cc_rgb_to_xyz_fixed(RgbToXyzParams& p) {
  int shift[3];
  for (int r = 0; r < 3; ++r) {
    const Vector3& row = kRgbToXyz[r];
    shift[r] = cc_fit_fixed_shift(row[0] + row[1] + row[2], INT16_MAX, INT16_MIN);
    for (int c = 0; c < 3; ++c)
      p.matrix_fixed[r][c] = static_cast<u16>(std::lround(std::ldexp(row[c], shift[r])));
  }
  const int largest = std::ranges::max(shift);
  // What a row lacks to the common number of fraction bits. Shifts of 15, 14 and 15 give 0, 1 and
  // 0, never a negative number.
  for (int r = 0; r < 3; ++r) p.row_shift[r] = largest - shift[r];
  return largest;
}

// Refuses zero, negative, infinite and NaN luminance before any table is built from it.
bool is_usable(const TransferCurves& curves) {
  return std::isfinite(curves.luminance) && curves.luminance > 0;
}

int cc_params_to_xyz(FormatParams& params, const FormatStageArgs& args, const Levels& levels,
                     TransferTables& tables) {
  if (!is_usable(args.curves)) return kConvertBadArgument;
  RgbToXyzParams& p = params.rgb_to_xyz;
  copy_matrix(p.matrix, kRgbToXyz);
  ToXyzShape shape{.curves = args.curves, .bits = levels.bits, .index_bits = levels.bits};
  const bool from_yuv = args.source.model == ColourModel::Yuv;
  // Fixed point looks up the source code itself, so the index stays as wide as the depth. In
  // float, R'G'B' from YUV or kB32F isn't a whole code and needs the finer index; other sources
  // keep their codes.
  if (!args.use_float)
    shape.fixed_bits = cc_rgb_to_xyz_fixed(p);
  else if (from_yuv || args.source.format == format::kB32F)
    shape.index_bits = kFineIndexBits;
  if (from_yuv) {
    // The YUV half leaves full-range R'G'B', so white is the top code. At 8 bits the scale is
    // 65535 / 255 = 257, and for kY32F, whose white is 1, it is 65535.
    const int white = args.source.format == format::kY32F ? 1 : levels.max();
    params.index_scale = float{(1 << kFineIndexBits) - 1} / static_cast<float>(white);
  }
  return tables.prepare(shape, p) ? kConverted : kConvertNoMemory;
}

int cc_params_from_xyz(XyzToRgbParams& p, const FormatStageArgs& args, const Levels& levels,
                       TransferTables& tables) {
  if (!is_usable(args.curves)) return kConvertBadArgument;
  copy_matrix(p.matrix, kXyzToRgb);
  // R'G'B' stays in float if it is still to become YUV or is stored as kB32F; other destinations
  // want codes between `low` and `high`.
  const bool goes_on_in_float =
      args.destination.model == ColourModel::Yuv || args.destination.format == format::kB32F;
  const FromXyzShape shape{.curves = args.curves,
                           .bits = levels.bits,
                           .low = static_cast<u32>(levels.low),
                           .high = static_cast<u32>(levels.high),
                           .unit_scale = args.use_float && goes_on_in_float};
  return tables.prepare(shape, p) ? kConverted : kConvertNoMemory;
}

}  // namespace

int cc_fill_format_params(FormatParams& params, FormatStageArgs& args, TransferTables& tables) {
  using enum ColourModel;
  const ColourModel from = args.source.model, to = args.destination.model;
  const Levels levels = levels_of(args);
  // Clears what an earlier step left, so the parts this step doesn't use hold their defaults.
  params = {};
  params.bits = levels.bits;
  if (from == to) {
    if (from == Yuv) cc_params_yuv_to_yuv(params.range, levels);
    return kConverted;
  }
  // Every change of model passes through R'G'B'. The YUV half comes first: it may call for float, and the
  // tables depend on that.
  const Levels rgb_levels = from == Rgb || to == Rgb ? levels : levels.full_range();
  int result = kConverted;
  // The models differ here, so at most one of these two lines runs and neither overwrites the
  // other's error.
  if (from == Yuv) result = cc_params_yuv_to_rgb(params.yuv_to_rgb, args, rgb_levels);
  if (to == Yuv) result = cc_params_rgb_to_yuv(params, args, levels);
  if (result != kConverted) return result;
  if (from == Xyz) return cc_params_from_xyz(params.xyz_to_rgb, args, rgb_levels, tables);
  if (to == Xyz) return cc_params_to_xyz(params, args, levels, tables);
  return kConverted;
}

}  // namespace h264
