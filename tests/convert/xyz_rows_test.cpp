// The X'Y'Z' row kernels: their table, known answers, layouts, row ends and samples out of range.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <optional>
#include <random>

#include "convert/table.h"
#include "xyz_support.h"

namespace h264 {
namespace {

using namespace format;
using enum ColourModel;

constexpr double kInfinity = std::numeric_limits<double>::infinity();
// Full-range 8-bit white does not reach 255 in X'Y'Z': the known answers below expect these three
// codes for R'G'B' grey(255).
constexpr Colour kXyzWhite = {242, 247, 255}, kBlack = {0, 0, 0};

Colour grey(double value) { return {value, value, value}; }

// Any bytes: alpha, spare bits, samples above the depth, floats that are no numbers.
ColourRow noise(PixelFormat format, int width) {
  // Seeding from the arguments gives the same bytes for the same format and width on each run, so
  // a failure can be repeated.
  std::mt19937 random(format + width);
  ColourRow row(format, width);
  for (int k = 0; k < description_of(format).plane_count; ++k)
    for (u8& byte : row.bytes(k)) byte = static_cast<u8>(random());
  return row;
}

// The counts per direction add up to 67 pairs, so a format that drops out of xyz_pairs() or joins
// it fails here, before the other tests loop over fewer or more pairs.
TEST(XyzTable, ListsEveryPairWithFourRecordsInEveryTier) {
  std::map<std::pair<ColourModel, ColourModel>, int> counts;
  for (const XyzPair& pair : xyz_pairs()) {
    SCOPED_TRACE(pair.name());
    ++counts[{pair.from.model, pair.to.model}];
    const bool has_yuv = pair.from.model == Yuv || pair.to.model == Yuv;
    const ConverterEntry entry = cc_find_entry(pair.from.format, pair.to.format, SimdTier::Avx2);
    // Float is forced towards R'G'B' at any depth, and with YUV on either side once the samples
    // have more than 8 bits. From 8-bit R'G'B' to X'Y'Z', for example, it is not.
    EXPECT_EQ(entry.force_float, pair.to.model == Rgb || (has_yuv && pair.bits() > 8));
    EXPECT_EQ(entry.record[kVectorForm][kFloat].pixels_per_step, 4);
    EXPECT_EQ(entry.record[kVectorForm][kFixedPoint].pixels_per_step, has_yuv && pair.bits() == 8 ? 16 : 8);
    for (const SimdTier tier : {SimdTier::Portable, SimdTier::Sse2, SimdTier::Sse41})
      for (const auto& [form, precision, name] : kXyzRecords) {
        // The kernels of the Avx2 entry serve as the reference: each lower tier must hold the very
        // same pointers, except that the portable tier has no vector kernels.
        const RowKernel kernel = entry.record[form][precision].kernel;
        EXPECT_NE(kernel, nullptr) << name;
        EXPECT_EQ(cc_find_entry(pair.from.format, pair.to.format, tier).record[form][precision].kernel,
                  tier == SimdTier::Portable && form == kVectorForm ? nullptr : kernel);
      }
  }
  EXPECT_EQ(counts,
            (decltype(counts){{{Xyz, Rgb}, 21}, {{Rgb, Xyz}, 19}, {{Xyz, Yuv}, 13}, {{Yuv, Xyz}, 14}}));
}

// Source and result are codes at the given depth. The records are those that must give exactly
// this result; a row that names none holds for all four.
struct KnownAnswer {
  ColourModel from, to;
  int bits;
  Colour source, result;
  std::vector<XyzRecord> records = {std::begin(kXyzRecords), std::end(kXyzRecords)};
};

// Where fixed point and float round apart, a source has a row for each result: grey(1) becomes 10
// in the fixed records and 11 in the float ones.
const KnownAnswer kKnownAnswers[] = {
    {Rgb, Xyz, 8, kBlack, kBlack},
    {Rgb, Xyz, 8, grey(255), kXyzWhite},
    {Rgb, Xyz, 8, grey(128), {134, 137, 141}},
    {Rgb, Xyz, 8, {255, 0, 0}, {175, 136, 54}},
    {Rgb, Xyz, 8, {0, 255, 0}, {166, 217, 109}},
    {Rgb, Xyz, 8, {0, 0, 255}, {128, 90, 242}},
    {Rgb, Xyz, 8, grey(1), grey(10), {kPortableFixed, kVectorFixed}},
    {Rgb, Xyz, 8, grey(1), grey(11), {kPortableFloat, kVectorFloat}},
    {Rgb, Xyz, 8, grey(248), {236, 241, 249}},        // all that "R555" has for white
    {Rgb, Xyz, 8, {248, 252, 248}, {237, 243, 249}},  // and "R565"
    {Rgb, Xyz, 10, grey(1023), {970, 989, 1022}},
    {Rgb, Xyz, 12, grey(4095), {3883, 3960, 4092}},
    {Yuv, Xyz, 8, {76, 255, 85}, {176, 138, 55}},
    {Yuv, Xyz, 8, {128, 128, 128}, {134, 137, 141}, {kPortableFixed, kPortableFloat, kVectorFixed}},
    {Yuv, Xyz, 8, {255, 128, 128}, kXyzWhite, {kPortableFixed, kPortableFloat, kVectorFixed}},
    {Yuv, Xyz, 8, {255, 128, 128}, {241, 246, 254}, {kVectorFloat}},
    {Yuv, Xyz, 10, {1023, 512, 512}, {970, 989, 1022}},
    {Yuv, Xyz, 12, {4095, 2048, 2048}, {3883, 3960, 4092}},
    {Xyz, Rgb, 8, grey(255), {255, 255, 254}},
    {Xyz, Rgb, 8, {0, 255, 0}, {0, 255, 0}},
    {Xyz, Yuv, 8, kBlack, {0, 128, 128}},
    {Xyz, Yuv, 8, grey(255), {255, 128, 127}, {kPortableFixed, kVectorFixed}},
    {Xyz, Yuv, 10, kBlack, {0, 512, 512}},
    // A code moves with the order of the matrix's sums, or when its result, R'G'B' or chroma stay double.
    {Rgb, Xyz, 16, {56976, 54296, 49962}, {53113, 54052, 52304}, {kVectorFloat}},
    {Rgb, Xyz, 16, {51891, 28605, 2145}, {39936, 36605, 17039}, {kPortableFloat}},
    {Yuv, Xyz, 16, {49343, 62362, 25687}, {50673, 45770, 40130}, {kPortableFloat}},
    {Xyz, Yuv, 16, {7374, 6453, 31796}, {6276, 28783, 45492}, {kPortableFloat}},
};

// The colour as a format holds it, where it can; "Y32F" has answers of its own.
std::optional<Colour> held_by(PixelFormat format, Colour colour) {
  if (format == kY32F) return {};
  // Floats hold a code as its share of 255, so 51 becomes 0.2.
  if (format == kB32F) return Colour{colour[0] / 255, colour[1] / 255, colour[2] / 255};
  // Writing the colour and reading it back shows whether the format has the bits for it. A format
  // with 5 bits a sample changes 255, so that answer is left out and the row for 248 takes its
  // place.
  return ColourRow(format, Colours{colour}).colours()[0] == colour ? std::optional(colour) : std::nullopt;
}

class EachXyzRecord : public testing::TestWithParam<XyzRecord> {};
INSTANTIATE_TEST_SUITE_P(Records, EachXyzRecord, testing::ValuesIn(kXyzRecords));

// Runs each known answer through each pair of its models and depth, so one row of the table covers
// planar, packed and float layouts alike.
TEST_P(EachXyzRecord, GivesTheKnownAnswersInEveryLayout) {
  for (const XyzPair& pair : xyz_pairs()) {
    const XyzKernel kernel(pair.from.format, pair.to.format, GetParam());
    for (const KnownAnswer& known : kKnownAnswers) {
      if (pair.from.model != known.from || pair.to.model != known.to || pair.bits() != known.bits ||
          std::ranges::count(known.records, GetParam()) == 0)
        continue;
      const auto source = held_by(pair.from.format, known.source);
      const auto result = held_by(pair.to.format, known.result);
      // The tolerance serves two scales. Integer codes differ by at least 1, so for them it
      // demands equality; floats from 0 to 1 may be off by half an 8-bit step. The loop does
      // nothing if either format cannot hold its colour.
      for (int c = 0; source && result && c < 3; ++c)
        EXPECT_NEAR(kernel.one(*source)[c], (*result)[c], 0.5 / 255)
            << pair.name() << ", " << testing::PrintToString(known.source);
    }
  }
}

// Read with the first byte highest, the words are 0x003FF000 for green, 0x00000FFC for red and
// 0xFFC00000 for blue: blue fills bits 22 to 31, green 12 to 21, red 2 to 11, and the lowest two
// stay zero.
TEST(XyzRows, PutBlueOnTopInDpx) {
  // Colours so far outside the gamut that they give a pure primary.
  const std::pair<Colour, std::vector<u8>> kCases[] = {{{0, 1023, 0}, {0x00, 0x3F, 0xF0, 0x00}},
                                                       {{1023, 752, 0}, {0x00, 0x00, 0x0F, 0xFC}},
                                                       {{493, 266, 1023}, {0xFF, 0xC0, 0x00, 0x00}}};
  for (const XyzRecord& record : kXyzRecords) {
    const XyzKernel kernel(planar_xyz(10), kDPX10, record);
    for (const auto& [xyz, bytes] : kCases) {
      ColourRow row = kernel(ColourRow(planar_xyz(10), Colours{xyz}));
      EXPECT_EQ(std::vector(row.bytes(0).begin(), row.bytes(0).end()), bytes) << record.name;
    }
  }
}

// Chroma code 128 becomes 128 / 255 - 0.5, about 0.00196, and 127 its negative. The vector results
// are multiples of 2^-24, as a subtraction near 0.5 leaves them in single precision, while the
// portable one is the float nearest to 0.5 / 255. The comparisons are exact to keep the two apart.
TEST(XyzRows, MakeFloatYuvOfBytesInTheRecordsRounding) {
  const Colours sources = {kBlack, grey(255)};
  EXPECT_EQ(XyzKernel(kPXY8, kY32F, kVectorFixed)(sources),
            (Colours{{0, 0.0019608139991760254, 0.0019608139991760254},
                     {1, 0.0019608139991760254, -0.00196075439453125}}));
  EXPECT_EQ(XyzKernel(kPXY8, kY32F, kPortableFixed).one(kBlack)[1], 0.0019607844296842813);
  // Video range clips the bytes; the float records have none.
  EXPECT_EQ(XyzKernel(kPXY8, kY32F, kVectorFixed, {.full_range = false}).one(grey(255))[0],
            0.9215686917304993);
  EXPECT_EQ(XyzKernel(kPXY8, kY32F, kPortableFixed, {.full_range = false}).one(grey(255))[0],
            0.9215686321258545);
  // A clip would have raised this luma to 16 / 255.
  for (const XyzRecord& record : {kPortableFloat, kVectorFloat})
    EXPECT_EQ(XyzKernel(kPXY8, kY32F, record, {.full_range = false}).one(kBlack), kBlack);
}

// Codes 0, 1 and 2 look up 2.5, 3.5 and 0, which the unit matrix passes on as indices. Rounding up
// gives 3, 4 and 0, hence 30, 40 and 126.5, which becomes 127. Rounding to even gives 2, 4 and 0,
// hence 20, 40 and 126.
TEST(XyzRows, TakeHalvesUpOrToEven) {
  // The first table gives halves as indices, the second as codes.
  const float first[] = {2.5, 3.5, 0}, second[] = {126.5, 0, 20, 30, 40};
  for (const auto& [record, result] :
       {std::pair{kPortableFloat, Colour{30, 40, 127}}, {kVectorFloat, {20, 40, 126}}})
    for (const auto& [from, to] : {std::pair{kPXY8, kR24P}, {kR24P, kPXY8}}) {
      XyzKernel kernel(from, to, record);
      FormatParams& params = kernel.block.params;
      // These tables have three and five entries, so the samples must stay within 0 to 2 and the
      // rounded sums within 0 to 4.
      params.xyz_to_rgb = {first, {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, second, {}, {}, {}, {}, {}};
      params.rgb_to_xyz = {first, {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, second, {}, {}, {}, {}};
      EXPECT_EQ(kernel.one({0, 1, 2}), result) << record.name;
    }

  // Floats on the way in: these are halves in single precision, and a little more in double.
  EXPECT_EQ(XyzKernel(kB32F, kPXY8, kVectorFixed).one(grey(0.5 / 255)), kBlack);
  // In double the product with 255 stays just above 0.5 and rounds to code 1, whose known answer
  // is 10; in single it is exactly 0.5 and goes to the even 0.
  EXPECT_EQ(XyzKernel(kB32F, kPXY8, kPortableFixed).one(grey(0.5 / 255)), grey(10));
  // Both records are held against the portable kernel for bytes, so only the rounding of the
  // floats can make a difference. Luma 0.2 is code 51; chroma 0.2 is 0.2 * 255 + 127.5 = 178.5,
  // which goes to 178 or 179; chroma 0 is 127.5, which goes to 128 either way.
  const XyzKernel from_bytes(kI444, kPXY8, kPortableFixed);
  EXPECT_EQ(XyzKernel(kY32F, kPXY8, kVectorFixed).one({0.2, 0.2, 0}), from_bytes.one({51, 178, 128}));
  EXPECT_EQ(XyzKernel(kY32F, kPXY8, kPortableFixed).one({0.2, 0.2, 0}), from_bytes.one({51, 179, 128}));
}

// Rounding to nearest lies half a code above flooring on average, so over many colours the mean
// difference shows which one a record uses: about 0.5 for chroma, and about 0 for luma, where both
// round alike.
TEST(XyzRows, RoundDeepChromaInSingleAndFloorItInDouble) {
  const Colours xyz = sample_colours(10, 4000);
  const Colours rounded = XyzKernel(planar_xyz(10), yuv444(10), kVectorFloat)(xyz);
  const Colours floored = XyzKernel(planar_xyz(10), yuv444(10), kPortableFloat)(xyz);
  Colour mean = {};
  for (size_t i = 0; i < xyz.size(); ++i)
    for (int c = 0; c < 3; ++c) mean[c] += (rounded[i][c] - floored[i][c]) / xyz.size();
  EXPECT_NEAR(mean[0], 0, 0.01);
  EXPECT_NEAR(mean[1], 0.5, 0.2);
  EXPECT_NEAR(mean[2], 0.5, 0.2);
}

// Video range must not rescale: the expected colours are the full-range results, clamped
// afterwards. The limits are 16 and 235 at 8 bits, 64 and 940 at 10 bits, with 240 or 960 as the
// upper one for chroma only.
TEST(XyzRows, OnlyClipInVideoRange) {
  for (const int bits : {8, 10})
    for (const PixelFormat to : {planar_rgb(bits), yuv444(bits)})
      for (const XyzRecord& record : kXyzRecords) {
        const Colours xyz = sample_colours(bits, 200);
        Colours clipped = XyzKernel(planar_xyz(bits), to, record)(xyz);
        for (Colour& colour : clipped)
          for (int c = 0; c < 3; ++c)
            colour[c] = std::clamp<double>(colour[c], 16 << (bits - 8),
                                           (c && to == yuv444(bits) ? 240 : 235) << (bits - 8));
        EXPECT_EQ(XyzKernel(planar_xyz(bits), to, record, {.full_range = false})(xyz), clipped)
            << "to " << to << ", " << record.name;
      }
}

// Byte for byte, so with opaque alpha and an empty fourth byte, whatever the source has there.
TEST_P(EachXyzRecord, PackedLayoutsEqualThePlanarPair) {
  for (const XyzPair& pair : xyz_pairs()) {
    const PixelFormat from = pair.from.format, to = pair.to.format;
    // Pairs with floats are left out, and so are those with no interleaved side, which would be
    // compared with planar kernels like themselves.
    if (holds_floats(from) || holds_floats(to) || !(pair.from.interleaved || pair.to.interleaved)) continue;
    // 500 pixels are no multiple of 8 or 16, so the widest vector steps leave 4 pixels over.
    const ColourRow source = noise(from, 500);
    const XyzKernel planar(plain_format(pair.from), plain_format(pair.to), GetParam());
    EXPECT_TRUE(XyzKernel(from, to, GetParam())(source) == ColourRow(to, planar(source.colours())))
        << pair.name();
  }
}

// Widths up to 35 cover each remainder of a 16-pixel step, with no full step before it and with
// one. Converting the same row pixel by pixel must give the same bytes, so a result may not depend
// on whether a pixel falls into a full step or the row's end.
TEST_P(EachXyzRecord, StaysInsideRowsOfEveryWidth) {
  constexpr int kGuardPixels = 4;
  constexpr u8 kGuard = 0xA5;
  for (const XyzPair& pair : xyz_pairs()) {
    const XyzKernel kernel(pair.from.format, pair.to.format, GetParam());
    for (int width = 0; width <= 35; ++width) {
      const ColourRow source = noise(pair.from.format, width);
      // Both rows start out filled with the guard byte, and the copy is made before the first run,
      // so the comparison also covers bytes that a kernel leaves alone.
      ColourRow whole(pair.to.format, width + kGuardPixels, kGuard), by_pixels = whole;
      whole.run(kernel.record.kernel, source, 0, width, &kernel.block.params);
      for (int x = 0; x < width; ++x) by_pixels.run(kernel.record.kernel, source, x, 1, &kernel.block.params);
      ASSERT_TRUE(whole == by_pixels) << pair.name() << ", width " << width;
      for (int k = 0; k < pair.to.plane_count; ++k) {
        const std::span<u8> bytes = whole.bytes(k), after = bytes.subspan(pair.to.bytes_of(k, width));
        // This reads the byte just before the row, so ColourRow must keep a guard byte there.
        ASSERT_EQ(bytes.data()[-1], kGuard) << pair.name();
        ASSERT_EQ(std::ranges::count(after, kGuard), std::ssize(after)) << pair.name() << ", width " << width;
      }
    }
  }
}

// The mild values matter as much as the wild ones: 1.002 * 255 is 255.51 and would round to 256,
// one past the highest code, and -0.002 * 255 would round to -1. 1e10 and the infinities do not
// fit a 32-bit integer at all.
TEST(XyzRows, ClipFloatsAndTakeNanForTheLowest) {
  const Colours wild = {grey(1.002), grey(1e10), grey(kInfinity), grey(-0.002), grey(-kInfinity), grey(NAN)};
  const Colours tame = {kXyzWhite, kXyzWhite, kXyzWhite, kBlack, kBlack, kBlack};
  Colours wild_luma = wild;
  // Zero chroma makes these greys in YUV, so the same results are expected from luma alone.
  for (Colour& colour : wild_luma) colour[1] = colour[2] = 0;
  for (const XyzRecord& record : kXyzRecords) {
    SCOPED_TRACE(record.name);
    EXPECT_EQ(XyzKernel(kB32F, kPXY8, record)(wild), tame);
    const XyzKernel from_yuv(kY32F, kPXY8, record);
    EXPECT_EQ(from_yuv(wild_luma), tame);
    if (record.precision == kFixedPoint) {
      // Chroma is clipped to -0.5 and 0.5 in the fixed-point records only. NaN goes to -0.5 here
      // as well, so both sources must equal the one at the limits.
      EXPECT_EQ(from_yuv({{0.5, 0.51, -0.51}, {0.5, 3e9, NAN}}), Colours(2, from_yuv.one({0.5, 0.5, -0.5})));
    }
  }
}

// A 10-bit sample sits in a 16-bit word that can hold more. Masking the spare bits would turn 1024
// into 0; the expected result is that of 1023.
TEST(XyzRows, TakeSamplesAboveTheDepthForTheHighest) {
  const PixelFormat xyz = planar_xyz(10);
  for (const XyzRecord& record : kXyzRecords) {
    for (const auto& [from, to] :
         {std::pair{planar_rgb(10), xyz}, {xyz, planar_rgb(10)}, {xyz, yuv444(10)}}) {
      const XyzKernel kernel(from, to, record);
      EXPECT_EQ(kernel.one({1024, 700, 65535}), kernel.one({1023, 700, 1023})) << from << ", " << record.name;
    }
    // YUV words enter whole: this luma outweighs the chroma.
    EXPECT_EQ(XyzKernel(yuv444(10), xyz, record).one({65535, 0, 0}), (Colour{970, 989, 1022})) << record.name;
  }
}

// Full white at luminance 100 comes to (100 / 52.37)^(1 / 2.6), about 1.28 times the highest code,
// so all three samples must stop there and not wrap. The mid grey stays below the limit and shows
// that the luminance really enters the curve.
TEST(XyzRows, ClipBrightWhiteToTheDepth) {
  for (const XyzRecord& record : kXyzRecords)
    for (const int bits : {8, 10, 16}) {
      const XyzKernel kernel(planar_rgb(bits), planar_xyz(bits), record, {.curves = {.luminance = 100}});
      const double max = (1 << bits) - 1;
      EXPECT_EQ(kernel.one(grey(max)), grey(max)) << record.name;
      // Y' of linear 0.214: (0.214 * 100 / 52.37)^(1 / 2.6).
      EXPECT_NEAR(kernel.one(grey(std::floor(max / 2)))[1] / max, 0.709, 0.004) << record.name;
    }
}

// Full green gives 0 and 255 in full range. In floats the limits are the byte limits over 255, so
// the scale stays that of the full range; the tolerance leaves room for single precision only.
TEST(XyzRows, ClipVideoRangeFloatsOnTheirOwnScale) {
  for (const XyzRecord& record : kXyzRecords) {
    const Colour green = XyzKernel(kPXY8, kB32F, record, {.full_range = false}).one({0, 255, 0});
    EXPECT_NEAR(green[0], 16 / 255.0, 1e-7) << record.name;
    EXPECT_NEAR(green[1], 235 / 255.0, 1e-7) << record.name;
  }
}

}  // namespace
}  // namespace h264
