/*
 * Fills the lookup tables that take R'G'B' through linear light to X'Y'Z' codes, and those for the
 * way back. Each prepare() allocates the tables of its direction, refills them if the shape has
 * changed and puts their addresses into the kernel's parameter block. In linear light 1 is RGB
 * white, and the luminance relates it to the X'Y'Z' peak.
 */
#include "convert/transfer_tables.h"

#include <algorithm>
#include <cmath>

namespace h264 {
namespace {

// Constants and stored values are single precision, the arithmetic between them is double.
constexpr double kSrgbDecodeThreshold = 0.04045f, kSrgbEncodeThreshold = 0.0031308f;
constexpr double kSrgbSlope = 12.92f, kSrgbOffset = 0.055f, kSrgbScale = 1.055f, kSrgbExponent = 2.4f;
constexpr double kPureGamma = 2.2f;
constexpr double kDciExponent = 2.6f, kDciPeak = 52.37f;  // cd/m² at the highest code

constexpr int kLinearSteps = kLinearWhite + 1;
constexpr double kDciReach = float{kXyzEncodeEntries} / kLinearWhite;

double single(double value) { return static_cast<float>(value); }

double position(int i, int steps) { return single(i / (steps - 1.0)); }

float linear_of_rgb(double x, bool pure_gamma) {
  if (pure_gamma) return static_cast<float>(std::pow(x, kPureGamma));
  if (x <= kSrgbDecodeThreshold) return static_cast<float>(x / kSrgbSlope);
  return static_cast<float>(std::pow((x + kSrgbOffset) / kSrgbScale, kSrgbExponent));
}

double rgb_of_linear(double x, bool pure_gamma) {
  if (pure_gamma) return single(std::pow(x, 1 / kPureGamma));
  if (x <= kSrgbEncodeThreshold) return single(kSrgbSlope * x);
  return single(kSrgbScale * single(std::pow(x, 1 / kSrgbExponent)) - kSrgbOffset);
}

// White may be brighter than the highest code stands for.
float dci_code_of_linear(double x, float luminance, int bits) {
  // White at 48 cd/m² gives (48 / 52.37)^(1 / 2.6), about 0.967, so code 246.6 in 8 bits. The
  // limit of 1 acts once x * luminance exceeds 52.37.
  const double level = std::min(single(std::pow(x * luminance / kDciPeak, 1 / kDciExponent)), 1.0);
  return static_cast<float>(level * ((1 << bits) - 1));
}

void cc_fill_dci_decode_lut(float* table, int steps, float luminance) {
  for (int i = 0; i < steps; ++i) {
    const double power = single(std::pow(position(i, steps), kDciExponent));
    // At a luminance of 48 the highest code becomes 52.37 / 48, about 1.09 times kLinearWhite, so
    // entries can exceed white.
    table[i] = static_cast<float>(power * kDciPeak / luminance) * kLinearWhite;
  }
}

void cc_fill_encode_lut(float* table, const FromXyzShape& shape) {
  const double max_code = (1 << shape.bits) - 1;
  // The clipping limits come as codes and must follow the output's scale: in 8 bits with
  // unit_scale, a low of 16 becomes 16 / 255.
  const double code_value = shape.unit_scale ? 1 / max_code : 1;
  const double scale = shape.unit_scale ? 1 : max_code;
  for (int i = 0; i < kLinearSteps; ++i) {
    const double value = rgb_of_linear(position(i, kLinearSteps), shape.curves.pure_gamma) * scale;
    table[i] = static_cast<float>(std::clamp(value, shape.low * code_value, shape.high * code_value));
  }
}

}  // namespace

template <class T>
bool TransferTables::allocate_once(AlignedBuffer<T>& table, size_t size) {
  // A table is kept once allocated, so pointers given out earlier stay valid, and a call after a
  // failure asks only for what is still missing.
  return table || table.allocate(size, allocator_);
}

void TransferTables::cc_fill_rgb_to_xyz_luts(const ToXyzShape& shape) {
  const int in_steps = 1 << shape.index_bits;
  for (int i = 0; i < in_steps; ++i) {
    const float linear = linear_of_rgb(position(i, in_steps), shape.curves.pure_gamma);
    linearise_[i] = linear * kLinearWhite;
    // Black gives -0.5, which the cast cuts to 0; white gives kLinearSteps - 0.5, which becomes
    // kLinearWhite.
    linearise16_[i] = static_cast<u16>(double{linear} * kLinearSteps - 0.5);
  }
  const int out_steps = shape.fixed_bits ? 1 << shape.fixed_bits : kLinearSteps;
  // The index goes past white, up to kDciReach times it. Entries from count on aren't written, so
  // with fewer steps a part of the table holds nothing for this shape.
  const int count = static_cast<int>((out_steps - 1) * kDciReach + 0.5);
  for (int i = 0; i < count; ++i) {
    dci_encode_[i] = dci_code_of_linear(position(i, out_steps), shape.curves.luminance, shape.bits);
    dci_encode16_[i] = static_cast<u16>(dci_encode_[i] + 0.5);
  }
}

bool TransferTables::prepare(const ToXyzShape& shape, RgbToXyzParams& block) {
  if (!allocate_once(linearise_, kLinearSteps) || !allocate_once(linearise16_, kLinearSteps) ||
      !allocate_once(dci_encode_, kXyzEncodeEntries) || !allocate_once(dci_encode16_, kXyzEncodeEntries))
    return false;
  // An empty to_xyz_ differs from every shape, so the first call fills the tables.
  if (to_xyz_ != shape) cc_fill_rgb_to_xyz_luts(shape);
  to_xyz_ = shape;
  block.decode_table = linearise_.data();
  block.decode_table_fixed = linearise16_.data();
  block.encode_table = dci_encode_.data();
  block.encode_table_fixed = dci_encode16_.data();
  return true;
}

bool TransferTables::prepare(const FromXyzShape& shape, XyzToRgbParams& block) {
  if (!allocate_once(dci_decode_, kLinearSteps) || !allocate_once(encode_, kLinearSteps)) return false;
  if (from_xyz_ != shape) {
    cc_fill_dci_decode_lut(dci_decode_.data(), 1 << shape.bits, shape.curves.luminance);
    cc_fill_encode_lut(encode_.data(), shape);
  }
  from_xyz_ = shape;
  block.input_lut = dci_decode_.data();
  block.output_lut = encode_.data();
  return true;
}

}  // namespace h264
