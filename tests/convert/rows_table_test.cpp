// All pairs that repack, or lead between YUV and RGB, taken from the table itself.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <set>

#include "convert/colour_support.h"
#include "convert/params_support.h"
#include "convert/rows_support.h"

namespace h264 {
namespace {

using namespace format;

// Keeps a pair when both sides are XYZ or neither is, and drops it when either side has two
// planes.
std::vector<FormatPair> listed_pairs() {
  std::vector<FormatPair> pairs;
  for (const FormatPair& pair : format_pairs_portable()) {
    const FormatDescription from = description_of(pair.source), to = description_of(pair.destination);
    const bool semi_planar = from.plane_count == 2 || to.plane_count == 2;
    if (!semi_planar && (from.model == ColourModel::Xyz) == (to.model == ColourModel::Xyz))
      pairs.push_back(pair);
  }
  return pairs;
}

// Legal counts are its multiples.
int count_unit(PixelFormat format) {
  // If chroma has half of luma's width this is 2, and an odd count would end in the middle of a
  // chroma sample.
  const FormatDescription d = description_of(format);
  return d.subsampling[1].horizontal / d.subsampling[0].horizontal;
}

enum Samples { kRandom, kExtreme };

// Random bytes make floats of every kind, but hardly one in their usual range.
Row test_row(PixelFormat format, int count, Samples samples) {
  // The count is the seed, so a failure at some count comes back with the same bytes.
  Row row = random_row(format, count, count);
  // Each byte becomes 0 or 255 by its lowest bit. Float formats keep their raw random bits here,
  // and so bring in NaN, infinities and huge values.
  if (samples == kExtreme && !holds_floats(format))
    for (u8& byte : row) byte = byte & 1 ? 0xFF : 0;
  if (samples == kRandom && holds_floats(format)) {
    std::vector<float> values;
    // Maps the whole i32 range to about -1.125 to 1.125, so most values are ordinary and some lie
    // beyond -1 and 1, where clipping matters.
    for (const i32 bits : samples_of<i32>(row)) values.push_back(static_cast<float>(bits) * 0x1.2p-31f);
    return floats(values);
  }
  return row;
}

TEST(RowTable, ListsEachPairOnceWithItsRecords) {
  std::set<std::pair<PixelFormat, PixelFormat>> seen;
  std::map<std::string, int> kinds;
  for (const FormatPair& pair : listed_pairs()) {
    EXPECT_TRUE(seen.insert({pair.source, pair.destination}).second);
    const ConverterEntry entry = cc_find_entry(pair.source, pair.destination, SimdTier::Sse2);
    std::string records;
    // Digit k stands for record[k / 3][k % 3]: "0134" is a pair with the first two precisions in
    // both forms, "25" one with the third precision in both, and "2" one with it in the first form
    // alone.
    for (int k = 0; k < 6; ++k)
      if (entry.record[k / 3][k % 3].kernel) records += std::to_string(k);
    ++kinds[records + (entry.force_float ? " in float" : "")];
    if (entry.record[kVectorForm][kFloat].kernel) {
      EXPECT_EQ(entry.record[kVectorForm][kFloat].pixels_per_step, 4);
    }
    if (pair.source == kY32F) {
      EXPECT_EQ(entry.record[kVectorForm][kNeutral].pixels_per_step, pair.destination == kI444 ? 4 : 8);
    }
  }
  EXPECT_EQ(kinds, (std::map<std::string, int>{{"0134", 44}, {"0134 in float", 2}, {"25", 132}, {"2", 38}}));
}

// The first kernel with this one's arithmetic. In float, vector records have their own: the plain loop of the
// lowest tier.
const PairKernel& reference_of(const PairKernel& kernel, const std::vector<PairKernel>& kernels) {
  // Where floats take part, a vector kernel is held to the first vector kernel of its precision,
  // and the portable one only to itself. Elsewhere all are held to the portable kernel, as
  // kernels_of lists it first.
  const bool in_float = kernel.precision == kFloat || holds_floats(kernel.source) ||
                        (kernel.destination == kB32F && kernel.precision != kNeutral);
  // The search can't fail, since a kernel from the list matches itself at the latest.
  return *std::ranges::find_if(kernels, [&](const PairKernel& other) {
    return other.precision == kernel.precision && (!in_float || other.is_portable() == kernel.is_portable());
  });
}

void expect_equal_tiers(const FormatPair& pair, Samples samples, const PairOptions& options, int slack) {
  constexpr int kLongest = 2 * 48 + 8;  // 48 is the widest step
  const std::vector<PairKernel> kernels = kernels_of(pair.source, pair.destination);
  const PairBlock block(pair.source, pair.destination, options);
  for (int count = 0; count <= kLongest; count += count_unit(pair.source)) {
    const Row input = test_row(pair.source, count, samples);
    // The keys point into kernels, so that vector must not change while the map is in use.
    std::map<const PairKernel*, Row> outputs;
    for (const PairKernel& kernel : kernels) {
      outputs[&kernel] = kernel.run(input, count, block.params, slack);
      // The reference is the kernel itself or an earlier one, so its output is already in the map.
      // In another order, operator[] would quietly supply an empty row.
      ASSERT_EQ(outputs[&kernel], outputs[&reference_of(kernel, kernels)])
          << kernel.name() << ", " << count << " pixels";
    }
  }
}

TEST(RowTable, EveryTierGivesThePlainLoopsBytesAndKeepsToItsRow) {
  // Luma weights add up to 1, so 0.9 and 0.8 leave -0.7 for green. The ASSERT below makes sure
  // that this sign reaches the fixed-point coefficients.
  const PictureDescriptor negative_green = with_luma_weights(0.9f, 0.8f);
  const PairOptions negative_weights = {.source = negative_green, .destination = negative_green};
  ASSERT_LT(PairBlock(kBGRA, kI444, negative_weights).params.rgb_to_yuv.y_mul_g, 0);
  for (const FormatPair& pair : listed_pairs()) {
    // The three slacks 0, 1 and 3 also move the planes to different alignments.
    expect_equal_tiers(pair, kRandom, {.full_range = false}, /*slack=*/0);
    expect_equal_tiers(pair, kExtreme, {}, /*slack=*/1);
    if (pair.entry.record[kPortableForm][kFixedPoint].kernel)
      expect_equal_tiers(pair, kRandom, negative_weights, /*slack=*/3);
  }
}

// A picture of one row.
PictureDescriptor picture_of(Row& row, PixelFormat format, int count) {
  PictureDescriptor picture = {.format = format, .height = 1, .flags = kProgressive | kFullRange};
  // count is in samples of plane 0, the width in pixels: with a factor of 2, a count of 70 is a
  // picture 140 wide.
  picture.width = count * description_of(format).subsampling[0].horizontal;
  u8* plane = row.data();
  // The planes lie in row without gaps, so row must outlive the picture and keep its size.
  for (int p = 0; const size_t size : plane_sizes(format, count)) {
    picture.plane[p] = plane;
    picture.stride[p++] = static_cast<i32>(size);
    plane += size;
  }
  return picture;
}

// Whole steps from the vector record, the rest from the portable one.
Row split_between_records(const FormatPair& pair, const Row& input, int count, bool use_float) {
  std::vector<PairKernel> kernels = kernels_of(pair.source, pair.destination);
  const Precision unwanted = use_float || pair.entry.force_float ? kFixedPoint : kFloat;
  // Neutral kernels stay in either case. After this, front is the portable kernel and back the one
  // of the highest tier; with a single kernel left they are the same, and the splice below changes
  // nothing.
  std::erase_if(kernels, [&](const PairKernel& kernel) { return kernel.precision == unwanted; });
  const PairBlock block(pair.source, pair.destination);
  const Row body = kernels.back().run(input, count, block.params);
  Row row = kernels.front().run(input, count, block.params);

  const std::vector<size_t> sizes = plane_sizes(pair.destination, count);
  // With 71 pixels and a step of 16, the bytes of the first 64 come from the vector kernel and
  // those of the last 7 from the portable one.
  const std::vector<size_t> in_steps =
      plane_sizes(pair.destination, count - count % kernels.back().record.pixels_per_step);
  // start moves on by the full size of each plane, though only the part in whole steps is copied.
  for (size_t p = 0, start = 0; p < sizes.size(); start += sizes[p++])
    std::copy_n(&body[start], in_steps[p], &row[start]);
  return row;
}

TEST(RowTable, TheConverterRunsEachPairAsOneStep) {
  constexpr int kCount = 71;  // leaves a rest after steps of every size
  const std::unique_ptr<ConverterContext, decltype(&cc_destroy)> context(cc_create(nullptr), cc_destroy);
  for (const FormatPair& pair : listed_pairs())
    for (const bool use_float : {false, true}) {
      SCOPED_TRACE(testing::Message()
                   << pair.source << " to " << pair.destination << (use_float ? " in float" : ""));
      // Cut to a legal count: a unit of 2 turns 71 into 70, which still leaves a rest after steps
      // of 4, 8 or 16.
      const int count = kCount - kCount % count_unit(pair.source);
      Row input = test_row(pair.source, count, kRandom), output(row_size(pair.destination, count));
      EXPECT_EQ(
          cc_convert(context.get(), picture_of(output, pair.destination, count),
                     picture_of(input, pair.source, count), {.use_float = use_float, .one_slice = true}),
          kConverted);
      EXPECT_EQ(output, split_between_records(pair, input, count, use_float));
    }
}

}  // namespace
}  // namespace h264
