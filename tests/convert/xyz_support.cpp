/*
 * Lists the pairs of formats for the X'Y'Z' tests and runs a chosen kernel record on whole rows.
 * The constructor looks up the record, derives the parameter block for the same precision and, for
 * the vector fixed-point record towards R'G'B', fills in integer tables. A call then converts one
 * row with that kernel and block.
 */
#include "xyz_support.h"

#include <gtest/gtest.h>

#include <cmath>

#include "convert/table.h"

namespace h264 {
namespace {

// The block must be derived for the precision of the record that reads it, whatever the caller's
// options say.
PairOptions in_precision(PairOptions options, Precision precision) {
  options.use_float = precision == kFloat;
  return options;
}

}  // namespace

std::vector<XyzPair> xyz_pairs() {
  std::vector<FormatDescription> formats;
  for (PixelFormat format = 0; format < kNoFormat; ++format)
    if (FormatDescription d; cc_describe_format(d, format, 0, true) == kConverted) formats.push_back(d);
  // Comparing the two tests with != keeps pairs with X'Y'Z' on exactly one side.
  std::vector<XyzPair> pairs;
  for (const FormatDescription& from : formats)
    for (const FormatDescription& to : formats)
      if ((from.model == ColourModel::Xyz) != (to.model == ColourModel::Xyz) &&
          has_conversion(from.format, to.format))
        pairs.push_back({from, to});
  return pairs;
}

// The entry comes from the Sse2 tier because the portable one has no vector kernels.
XyzKernel::XyzKernel(PixelFormat from, PixelFormat to, const XyzRecord& which, PairOptions options)
    : record(cc_find_entry(from, to, SimdTier::Sse2).record[which.form][which.precision]),
      block(from, to, in_precision(options, which.precision)),
      from_(from),
      to_(to) {
  EXPECT_EQ(block.result, kConverted);
  if (description_of(to).model == ColourModel::Rgb && which == kVectorFixed) add_integer_tables();
}

// The engine has none for this record. Input entries are at half scale, as the Z of white exceeds 16 bits;
// the sums then come out at a quarter.
void XyzKernel::add_integer_tables() {
  // A u16 holds factors below 4 with 14 fraction bits and below 2 with 15. The row shift, here 1,
  // 0 and 0, makes up for the difference.
  constexpr int kFractionBits[3] = {14, 15, 15}, kMostFractionBits = 15;
  XyzToRgbParams& p = block.params.xyz_to_rgb;
  for (int r = 0; r < 3; ++r) {
    p.row_shift[r] = kMostFractionBits - kFractionBits[r];
    for (int c = 0; c < 3; ++c)
      p.matrix_fixed[r][c] =
          static_cast<u16>(std::lround(std::ldexp(std::abs(p.matrix[r][c]), kFractionBits[r])));
  }
  p.index_max = (1 << kMostFractionBits) - 1;
  for (int code = 0; code < 1 << block.params.bits; ++code)
    input_.push_back(static_cast<u16>(std::lround(p.input_lut[code] / 2)));
  // Index v stands for the linear value 4 * v, capped at the table's last entry.
  for (int v = 0; v <= p.index_max; ++v)
    output_.push_back(static_cast<u16>(std::lround(p.output_lut[std::min(4 * v, kLinearWhite)])));
  // The pointers are taken after the last push_back, since a growing vector moves its data.
  p.input_lut_fixed = input_.data();
  p.output_lut_fixed = output_.data();
}

ColourRow XyzKernel::operator()(const ColourRow& source) const {
  ColourRow result(to_, source.width());
  result.run(record.kernel, source, 0, source.width(), &block.params);
  return result;
}

}  // namespace h264
