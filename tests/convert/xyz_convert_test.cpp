// X'Y'Z' through cc_convert: which record gets which pixel, and the context's transfer tables.
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>

#include "convert/table.h"
#include "xyz_support.h"

namespace h264 {
namespace {

using namespace format;

// Codes, or for a float format the same from -0.25 to 0.75.
ColourRow source_row(const FormatDescription& d, int width) {
  Colours colours = sample_colours(d.bits[0], width);
  for (Colour& colour : colours)
    for (double& value : colour)
      if (holds_floats(d.format)) value = value / d.maximum[0] - 0.25;
  return ColourRow(d.format, colours);
}

// What the records of the pair make of a row, with a block of their own.
ColourRow by_records(const ColourRow& source, PixelFormat from, PixelFormat to, const ConvertOptions& options,
                     PairOptions pair = {}) {
  const ConverterEntry entry = cc_find_entry(from, to, SimdTier::Sse2);
  // The entry can demand float by itself, whatever the options ask for.
  pair.use_float = options.use_float || entry.force_float;
  pair.curves = {options.gamma_flag != 0, options.luminance_flag ? options.luminance : kReferenceWhite};
  const PairBlock block(from, to, pair);
  // Read back from the block and not from the options, so that the records match the parameters it
  // has settled on.
  const Precision precision = block.use_float ? kFloat : kFixedPoint;
  const ConverterRecord& vector = entry.record[kVectorForm][precision];
  // Vector steps cover the front and the portable record the rest: 95 pixels in steps of 16 split
  // into 80 and 15. With no_sse2 the body is empty and the portable record does it all.
  const int width = source.width(), body = options.no_sse2 ? 0 : width - width % vector.pixels_per_step;
  ColourRow result(to, width);
  result.run(vector.kernel, source, 0, body, &block.params);
  result.run(entry.record[kPortableForm][precision].kernel, source, body, width - body, &block.params);
  return result;
}

void expect_records(RowConverter& converter, PixelFormat from, PixelFormat to) {
  // 95 leaves the largest possible rest for steps of 4, 8 and 16: 3, 7 and 15 pixels.
  constexpr int kWidth = 5 * 16 + 15;
  const ColourRow source = source_row(description_of(from), kWidth);
  ColourRow result(to, kWidth);
  ASSERT_EQ(converter.convert(result, source), kConverted) << from << " to " << to;
  EXPECT_TRUE(result == by_records(source, from, to, converter.options, {.full_range = converter.full_range}))
      << from << " to " << to;
}

class XyzConversion : public testing::TestWithParam<std::tuple<bool, bool>> {};
INSTANTIATE_TEST_SUITE_P(FloatAndPortable, XyzConversion, testing::Combine(testing::Bool(), testing::Bool()));

// In one context, whose tables must follow every change of depth, kind of source and kind of destination.
TEST_P(XyzConversion, RunsEveryPair) {
  RowConverter converter;
  // The two Bools give four runs, each with a context of its own that then serves every pair.
  std::tie(converter.options.use_float, converter.options.no_sse2) = GetParam();
  for (const XyzPair& pair : xyz_pairs()) expect_records(converter, pair.from.format, pair.to.format);
}

TEST(XyzConvert, RefillsTheTablesForEachChange) {
  for (const auto& [from, to] : {std::pair{kR24P, kPXY8}, {kPXY8, kR24P}, {kPXY8, kI444}}) {
    RowConverter converter;
    ConvertOptions& options = converter.options;
    // The changes add up: float stays on from the second step, and the fifth alters only the
    // luminance while its flag is already set. Since by_records builds a fresh block each time, a
    // table left stale in the context shows up as a difference.
    const std::function<void()> kChanges[] = {[] {},
                                              [&] { options.use_float = true; },
                                              [&] { options.gamma_flag = 1; },
                                              [&] { options.luminance_flag = 2, options.luminance = 30; },
                                              [&] { options.luminance = 40; },
                                              [&] { converter.full_range = false; }};
    for (const auto& change : kChanges) {
      change();
      expect_records(converter, from, to);
    }
  }
}

TEST(XyzConvert, LeavesTablesAloneThatAreRight) {
  PairBlock block(kR24P, kPXY8);
  // A wrong entry serves as a marker: if a later derive filled the table again, 12345 would be
  // gone. The marker has to outlast a conversion the other way and then a derive for different
  // formats that needs the same table. The const_cast is needed because the parameters show the
  // tables as read-only.
  const_cast<u16*>(block.params.rgb_to_xyz.decode_table_fixed)[1] = 12345;
  block.derive(kPXY8, kR24P, {.use_float = true});
  const_cast<float*>(block.params.xyz_to_rgb.input_lut)[1] = 12345;
  block.derive(kI444, kXYZ8, {});
  EXPECT_EQ(block.params.rgb_to_xyz.decode_table_fixed[1], 12345);
  block.derive(kXYZ8, kBGRA, {.use_float = true});
  EXPECT_EQ(block.params.xyz_to_rgb.input_lut[1], 12345);
}

TEST(XyzConvert, KeepsColoursInADeeperPictureOfVideoRange) {
  RowConverter converter;
  converter.full_range = false;
  const Colours colours = {{242, 247, 255}, {0, 0, 0}, {130, 120, 90}, {60, 90, 180}, {255, 0, 0}};
  // The two sources are compared only with each other; no absolute codes are expected here.
  for (const PixelFormat to : {yuv444(10), yuv444(16), planar_rgb(12)})
    EXPECT_EQ(converter(kPXY8, to, colours), converter(kXYZ8, to, colours)) << to;
}

TEST(XyzConvert, SplitsSevenWhitePixelsBetweenTheRoundings) {
  RowConverter converter;
  converter.options.use_float = true;
  Colours expected(7, {242, 247, 255});
  // A step of 4 fits once into 7 pixels, so the first four come from the vector record, one code
  // lower in each component, and the last three from the portable one.
  std::fill_n(expected.begin(), 4, Colour{241, 246, 254});
  EXPECT_EQ(converter(kI444, kPXY8, Colours(7, {255, 128, 128})), expected);
}

TEST(XyzConvert, RefusesALuminanceOfNothing) {
  RowConverter converter;
  // Only the flag is set; luminance keeps its default, and the call must report that as a bad
  // argument.
  converter.options.luminance_flag = 2;
  ColourRow result(kPXY8, 4);
  EXPECT_EQ(converter.convert(result, ColourRow(kBGRA, 4)), kConvertBadArgument);
}

TEST(XyzConvert, GoesToFloatWhereChromaWouldWrap) {
  RowConverter converter;
  converter.source.primaries = 6;
  converter.destination.primaries = 1;
  converter.destination.matrix = 4;
  // 17 pixels leave one over after steps of 4, 8 or 16, so the vector and the portable record both
  // have to clip. A V that wrapped below 0 would come out near 255.
  const Colours yellow(17, {240, 250, 0});  // so far out that it clips to 255, 255, 0
  for (const Colour& yuv : converter(kPXY8, kI444, yellow)) EXPECT_EQ(yuv[2], 0);
}

// Lives outside the test so that scarce needs no capture and can serve as a plain function.
int allocations_left;

TEST(XyzConvert, SurvivesEveryFailedAllocationOfTables) {
  const auto scarce = [](size_t size) { return allocations_left-- > 0 ? std::malloc(size) : nullptr; };
  for (const auto& [from, to, tables] : {std::tuple{kR24P, kPXY8, 4}, {kPXY8, kR24P, 2}}) {
    PairBlock block(kI444, kI444);
    // Replaced after the block is built, so that only the derive calls below draw on the scarce
    // allocator.
    block.tables = TransferTables(CExtAllacator(scarce, std::free));
    for (int granted = 0; granted <= tables; ++granted) {
      // The first derive gets no allocation and each later one a single one. With 4 tables,
      // success on the fifth call is possible only if the tables gained before each failure are
      // kept.
      allocations_left = granted > 0;
      block.derive(from, to, {.use_float = true});
      EXPECT_EQ(block.result, granted < tables ? kConvertNoMemory : kConverted);
    }
  }
}

}  // namespace
}  // namespace h264
