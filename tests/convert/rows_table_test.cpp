// All pairs that repack, or lead between YUV and RGB, taken from the table itself.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>

#include "convert/format_description.h"
#include "convert/params_support.h"
#include "convert/rows_support.h"

namespace h264 {
namespace {

using namespace format;

FormatDescription described(PixelFormat format) {
  FormatDescription d;
  cc_describe_format(d, format, 0, true);
  return d;
}

std::vector<FormatPair> listed_pairs() {
  std::vector<FormatPair> pairs;
  for (const FormatPair& pair : format_pairs_portable()) {
    const FormatDescription from = described(pair.source), to = described(pair.destination);
    const bool semi_planar = from.plane_count == 2 || to.plane_count == 2;
    if (!semi_planar && (from.model == ColourModel::Xyz) == (to.model == ColourModel::Xyz))
      pairs.push_back(pair);
  }
  return pairs;
}

bool has_floats(PixelFormat format) { return format == kB32F || format == kY32F; }

// Legal counts are its multiples.
int count_unit(PixelFormat format) {
  const FormatDescription d = described(format);
  return d.subsampling[1].horizontal / d.subsampling[0].horizontal;
}

enum Samples { kRandom, kExtreme };

// Random bytes make floats of every kind, but hardly one in their usual range.
Row test_row(PixelFormat format, int count, Samples samples) {
  Row row = random_row(format, count, count);
  if (samples == kExtreme && !has_floats(format))
    for (u8& byte : row) byte = byte & 1 ? 0xFF : 0;
  if (samples == kRandom && has_floats(format)) {
    std::vector<float> values;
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
  const bool in_float = kernel.precision == kFloat || has_floats(kernel.source) ||
                        (kernel.destination == kB32F && kernel.precision != kNeutral);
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
    std::map<const PairKernel*, Row> outputs;
    for (const PairKernel& kernel : kernels) {
      outputs[&kernel] = kernel.run(input, count, block.params, slack);
      ASSERT_EQ(outputs[&kernel], outputs[&reference_of(kernel, kernels)])
          << kernel.name() << ", " << count << " pixels";
    }
  }
}

TEST(RowTable, EveryTierGivesThePlainLoopsBytesAndKeepsToItsRow) {
  const PairOptions negative_weights = {.source = {.primaries = 5}, .destination = {.primaries = 1}};
  for (const FormatPair& pair : listed_pairs()) {
    expect_equal_tiers(pair, kRandom, {.full_range = false}, /*slack=*/0);
    expect_equal_tiers(pair, kExtreme, {}, /*slack=*/1);
    if (pair.entry.record[kPortableForm][kFixedPoint].kernel)
      expect_equal_tiers(pair, kRandom, negative_weights, /*slack=*/3);
  }
}

}  // namespace
}  // namespace h264
