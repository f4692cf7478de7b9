// The engine: its checks, where it reads and writes, its slices and threads, and the plan that it keeps.
#include <gtest/gtest.h>
#include <xmmintrin.h>

#include <cfenv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <functional>

#include "convert/picture_support.h"
#include "runtime/thread_pool.h"

namespace h264 {
namespace {

using namespace format;

// The digits tell where a sample came from: 123 is plane 1, row 2, column 3. Rows and columns must
// stay below 10 for that. In a 4 x 5 picture the largest value is 243, which still fits 8 bits.
int numbered(int k, int x, int y) { return 100 * k + 10 * y + x; }

std::vector<int> column(const TestPicture& picture, int k, int x) {
  std::vector<int> samples;
  for (int y = 0; y < picture.layout.rows(k); ++y) samples.push_back(picture.sample(k, x, y));
  return samples;
}

// ---- Arguments ----

TEST(Converter, DemandsWholeRows) {
  // `bytes` is the length of a whole row with its last packing unit filled up: 8 pixels of `kV210`
  // take two units of 16 bytes, 12 of `kY411` two units of 12.
  constexpr struct {
    PixelFormat format;
    u32 width;
    int plane, bytes;
  } kCases[] = {{kBGRA, 10, 0, 40}, {kV210, 8, 0, 32},       {kY411, 12, 0, 24}, {kY211, 12, 0, 12},
                {kI420, 10, 2, 5},  {yuv422(10), 10, 1, 10}, {kNV12, 10, 1, 10}, {kNV24, 10, 1, 20},
                {kP010, 10, 0, 20}, {k211P, 12, 0, 6}};
  Converter convert;
  std::mt19937 random(1);
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.format);
    TestPicture tight(c.format, c.width, 2, 0), loose(c.format, c.width, 2);
    tight.fill_randomly(random);
    ASSERT_EQ(c.bytes, tight.stride[c.plane]);
    EXPECT_EQ(kConverted, convert(loose, tight));
    EXPECT_EQ(tight.bytes(), loose.bytes());
    EXPECT_TRUE(loose.guards_intact());
    // One byte too few is refused in a stride of either sign, and so is zero, whether the plane is
    // read or written.
    for (const int stride : {c.bytes - 1, 1 - c.bytes, 0}) {
      tight.stride[c.plane] = stride;
      EXPECT_EQ(kConvertBadArgument, convert(loose, tight));
      EXPECT_EQ(kConvertBadArgument, convert(tight, loose));
    }
  }
}

TEST(Converter, RefusesBadArgumentsAndGoesOn) {
  TestPicture source(kI420, 16, 8), destination(kYUY2, 16, 8);
  const u8 bitmap[1] = {};
  // The last two masks are one wider and one higher than the 16 x 8 picture. The bitmap is a
  // single byte, so the refusal must come before it is read.
  MaskRect masks[] = {{.data = nullptr},
                      {.type = MaskType{2}, .data = bitmap},
                      {.data = bitmap, .width = 17},
                      {.data = bitmap, .height = 9}};
  PictureDescriptor from, to;
  ConvertOptions options;
  // Each damage is done to fresh copies of valid arguments, so a refusal can be put down to that
  // damage. Some sizes fail because chroma can't be halved, such as 7 rows of 4:2:0. An
  // `extend_right` of 0xFFFFFFFE added to 16 would wrap to 14 and must not pass for a narrower
  // picture.
  const std::function<void()> kDamages[] = {
      [&] { from.format = 52; },
      [&] { to.format = kNoFormat; },
      [&] { from.width = 0; },
      [&] { to.height = 0; },
      [&] { from.height = 7; },
      [&] { to.width = 15; },
      [&] { from.height = 0x80000000; },
      [&] { from.plane[2] = nullptr; },
      [&] { to.plane[0] = nullptr; },
      [&] { to.set_flag(kProgressive, false); },
      [&] { from.primaries = kCustomPrimaries, from.chromaticity[3] = 1.5f; },
      [&] { to.matrix = kCustomMatrix, to.kb = NAN; },
      [&] { to.sample_position[7] = -0.6f; },
      [&] { from.extend_right = 0xFFFFFFFE; },
      [&] { from.extend_right = 8; },  // beyond the stride
      [&] { from.width = 8, from.extend_left = from.extend_right = 1; },
      [&] { options.luminance_flag = 1; },
      [&] { options.step_reduction = 11; },
      [&] { options.margins.left = 16; },
      [&] { options.masks = &masks[0]; },
      [&] { options.masks = &masks[1]; },
      [&] { options.masks = &masks[2]; },
      [&] { options.masks = &masks[3]; },
  };
  Converter convert;
  for (const auto& damage : kDamages) {
    from = source, to = destination, options = {.one_slice = true};
    damage();
    EXPECT_EQ(kConvertBadArgument, convert(to, from, options)) << &damage - kDamages;
    EXPECT_EQ(kConverted, convert(destination, source));
  }
  EXPECT_EQ(kConvertBadArgument, cc_convert(nullptr, destination, source, {}));
}

// ---- Where samples go ----

TEST(Converter, SplitsAndMergesChromaPairs) {
  constexpr struct {
    PixelFormat pairs, planes;
  } kCases[] = {{kNV12, kI420},      {kNV21, kI420},      {kNV24, kI444},
                {k010P, yuv420(10)}, {kP010, yuv420(16)}, {kP016, yuv420(16)},
                {k210P, yuv422(10)}, {kP210, yuv422(16)}, {kP216, yuv422(16)}};
  Converter convert;
  std::mt19937 random(2);
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.pairs);
    TestPicture planes(c.planes, 150, 4), pairs(c.pairs, 150, 4), expected(c.pairs, 150, 4),
        back(c.planes, 150, 4);
    planes.fill_randomly(random);
    const int first = c.pairs == kNV21 ? 1 : 2;  // Cr is plane 1
    // The expected picture is built without the converter. In the plane of pairs x counts single
    // samples, so in `kNV12` x = 5 is the Cr of pair 2, taken from plane 1.
    expected.fill([&](int k, int x, int y) {
      return k == 0 ? planes.sample(0, x, y) : planes.sample(x % 2 ? 3 - first : first, x / 2, y);
    });
    ASSERT_EQ(kConverted, convert(pairs, planes));
    ASSERT_EQ(kConverted, convert(back, pairs));
    EXPECT_EQ(expected.bytes(), pairs.bytes());
    EXPECT_EQ(planes.bytes(), back.bytes());
    EXPECT_TRUE(pairs.guards_intact() && back.guards_intact());
  }
}

TEST(Converter, ReordersRows) {
  using Rows = std::vector<int>;
  TestPicture source(kI444, 4, 5), destination(kI444, 4, 5), framed(kI444, 4, 8);
  source.fill(numbered);
  Converter convert;
  // With five rows the last has no partner and stays where it is.
  ASSERT_EQ(kConverted, convert(destination, source, {.swap_row_pairs = true}));
  EXPECT_EQ((Rows{110, 100, 130, 120, 140}), column(destination, 1, 0));

  // Margins stay where they are, and are painted for every picture.
  for (int picture = 0; picture < 2; ++picture) {
    // Refilled with numbers, so that a margin which the second picture leaves unpainted shows 3,
    // 63 or 73 in the column checked instead of black.
    framed.fill(numbered);
    ASSERT_EQ(kConverted, convert(framed, source, {.flip = true, .margins = {.top = 1, .bottom = 2}}));
    EXPECT_EQ((Rows{0, 43, 33, 23, 13, 3, 0, 0}), column(framed, 0, 3));
  }

  // Only plane 2 is turned over, as each plane goes by its own pointer and stride.
  source.plane[2] += 4 * source.stride[2];
  source.stride[2] *= -1;
  ASSERT_EQ(kConverted, convert(destination, source));
  EXPECT_EQ((Rows{240, 230, 220, 210, 200}), column(destination, 2, 0));
}

TEST(Converter, WidensTheSourceByItsExtensions) {
  std::mt19937 random(3);
  for (const PixelFormat format : {kI420, kNV12, kV210}) {
    TestPicture source(format, 36, 4), whole(kI444, 20, 4), widened(kI444, 20, 4);
    source.fill_randomly(random);
    // A picture of 14 pixels that starts 12 into the source, with extensions that give back the
    // rest: 12 + 14 + 10 = 36. Its conversion must equal that of the whole source.
    PictureDescriptor middle = source;
    middle.width = 14;
    middle.extend_left = 12;
    middle.extend_right = 10;
    // Twelve pixels in bytes: two units of 16 in `kV210`, 6 samples in a chroma plane of `kI420`,
    // and 12 elsewhere, since `kNV12` holds 6 pairs there.
    for (int k = 0; k < source.layout.plane_count; ++k)
      middle.plane[k] += format == kV210 ? 32 : format == kI420 && k ? 6 : 12;
    Converter convert;
    ASSERT_EQ(kConverted, convert(whole, source));
    ASSERT_EQ(kConverted, Converter()(widened, middle));
    EXPECT_EQ(whole.bytes(), widened.bytes());
  }
}

TEST(Converter, MovesMasksIntoThePicture) {
  TestPicture source(kI444, 4, 4), destination(kI444, 4, 4);
  source.fill(numbered);
  const u8 bitmap[] = {1, 2, 3, 4};
  // A 2 x 2 mask that lies beyond the edges of a 4 x 4 picture. It is moved, not cut, and the new
  // place is written back into the caller's struct: x goes from 3 to 2, y from -7 to 0.
  MaskRect mask{nullptr, MaskType::Replace, bitmap, 3, -7, 2, 2};
  const ConvertOptions options{.masks = &mask};
  Converter convert;
  ASSERT_EQ(kConverted, convert(destination, source, options));
  EXPECT_EQ(2, mask.x);
  EXPECT_EQ(0, mask.y);
  EXPECT_EQ((std::vector{2, 4, 23, 33}), column(destination, 0, 3));
  // The position has to be taken anew for this picture: 100 becomes 2, and the mask now covers the
  // last two rows.
  mask.y = 100;  // the same options, so the same plan
  ASSERT_EQ(kConverted, convert(destination, source, options));
  EXPECT_EQ((std::vector{3, 13, 2, 4}), column(destination, 0, 3));
}

// Each field is flat, so a filter that takes a row of the other one shows, at the edges too.
TEST(Converter, KeepsFieldsApart) {
  using enum DeinterlaceMethod;
  constexpr int kTop = 50, kBottom = 200;
  Converter convert;
  // Chroma gains rows, loses rows or keeps its subsampling, and 20 rows shrink, grow or stay, so
  // both kinds of vertical filter are met. With `Off` the output still alternates between the two
  // values; a chosen field fills all rows with its own.
  for (const auto& [from, to] : {std::pair{kI420, kI422}, {kI422, kI420}, {kI444, kI444}})
    for (const u32 height : {8, 12, 20, 64})
      for (const DeinterlaceMethod method : {Off, TopField, BottomField}) {
        TestPicture source(from, 4, 20), destination(to, 4, height);
        source.fill([](int, int, int y) { return y % 2 ? kBottom : kTop; });
        source.set_flag(kProgressive, false);
        ASSERT_EQ(kConverted, convert(destination, source, {.deinterlace = method, .slice_count = 3}));
        for (int k = 0; k < 3; ++k)
          for (int y = 0; y < destination.layout.rows(k); ++y)
            ASSERT_EQ((method == Off ? y % 2 : method == BottomField) ? kBottom : kTop,
                      destination.sample(k, 1, y))
                << from << " to " << height << " rows, method " << int(method) << ", plane " << k << ", row "
                << y;
      }
}

// ---- Slices and threads ----

TEST(Converter, LimitsItsSlices) {
  // The two heights limit the count independently: 2 rows on either side allow one slice, however
  // many the other side has. A request for 256 gives 128 even with 4320 rows.
  EXPECT_EQ(8, cc_slice_count(8, 1080, 1080));
  EXPECT_EQ(1, cc_slice_count(8, 6, 6));
  EXPECT_EQ(1, cc_slice_count(8, 2, 100));
  EXPECT_EQ(3, cc_slice_count(8, 1080, 16));
  EXPECT_EQ(1, cc_slice_count(8, 1080, 2));
  EXPECT_EQ(128, cc_slice_count(256, 4320, 4320));
}

// The members of a braced list are evaluated in order, so one state of `random` leads to the same
// options with any compiler. A draw added here shifts all the requests that follow.
ConvertOptions random_options(std::mt19937& random) {
  const auto sometimes = [&] { return random() % 5 == 0; };
  return {.use_float = sometimes(),
          .swap_row_pairs = sometimes(),
          .deinterlace = DeinterlaceMethod(sometimes() ? 1 + random() % 3 : 0),
          .square_subsampling = sometimes(),
          .flip = sometimes(),
          .step_reduction = static_cast<u32>(random() % 11)};
}

void expect_same_samples_in_any_slices(int requests, bool with_xyz) {
  std::mt19937 random(4);
  std::vector<PixelFormat> formats = all_formats();
  if (!with_xyz)
    std::erase_if(formats,
                  [](PixelFormat f) { return TestPicture(f, 4, 4).layout.model == ColourModel::Xyz; });
  SharedThreadPool pool(CExtAllacator(), 3, 3);
  Converter convert;
  for (int request = 0; request < requests; ++request) {
    // A multiple of 4 from 4 up to `most`: for 40, a remainder of 39 gives 4 + 36 = 40.
    const auto size = [&](u32 most) { return 4 + static_cast<u32>(random() % most) / 4 * 4; };
    const auto format = [&] { return formats[random() % formats.size()]; };
    const u32 width = size(40), height = size(100);
    TestPicture source(format(), width, height);
    source.fill_randomly(random);
    source.flags = random() & (kProgressive | kFullRange);
    source.matrix = random() % 8 == 0;
    const PixelFormat to = format();
    // At least half of the requests keep the width and half the height; left to chance, equal
    // sizes would be rare and conversions without scaling hardly tried.
    const u32 to_width = random() % 2 ? width : size(40), to_height = random() % 2 ? height : size(100);
    const u32 to_flags = kProgressive | (random() & kFullRange);
    ConvertOptions options = random_options(random);
    options.pool = &pool;

    TestPicture::Bytes expected;
    // One slice comes first, because its output is the reference for the other count, which runs
    // from 2 to 16 with the request.
    for (const int slices : {1, 2 + request % 15}) {
      TestPicture destination(to, to_width, to_height);
      destination.flags = to_flags;
      destination.fill([&](int, int, int) { return slices; });  // a row that nobody writes shows
      options.slice_count = slices;
      // Even counts do without SSE4.1 while the reference may use it, so the comparison also holds
      // both choices of kernels to the same samples.
      options.no_sse41 = slices % 2 == 0;
      ASSERT_EQ(kConverted, convert(destination, source, options)) << request;
      if (slices == 1) expected = destination.bytes();
      ASSERT_TRUE(destination.bytes() == expected && destination.guards_intact())
          << "request " << request << ": " << source.format << " to " << to << " in " << slices << " slices";
    }
  }
}

TEST(Converter, GivesTheSameSamplesInAnySlices) { expect_same_samples_in_any_slices(400, false); }
TEST(LongConverter, GivesTheSameSamplesInAnySlices) { expect_same_samples_in_any_slices(10000, true); }

TEST(Converter, NeedsNoFreeWorker) {
  SharedThreadPool pool(CExtAllacator(), 1, 1);
  Event converted(Event::ManualReset), ended(Event::ManualReset);
  // The pool's only worker is kept busy until `converted` is set, which happens after the
  // conversion. A conversion that waited for a worker would never return, so the calling thread
  // has to work through the slices itself.
  pool.Submit({[](void* event) { return static_cast<Event*>(event)->wait(), 0; }, &converted, &ended});
  TestPicture source(kI420, 8, 64), destination(kNV12, 8, 64);
  source.fill(numbered);
  EXPECT_EQ(kConverted, Converter()(destination, source, {.slice_count = 8, .pool = &pool}));
  EXPECT_EQ(column(source, 2, 0), column(destination, 1, 0));
  converted.set();
  // The job uses both events, and they are destroyed before the pool, so it must have ended before
  // the test returns.
  ended.wait();
}

// The workers are started under the host's mode, and inherit it.
TEST(Converter, RoundsToNearestOnEveryThread) {
  std::mt19937 random(5);
  TestPicture source(kBGRA, 256, 512), expected(kI444, 256, 512), destination(kI444, 256, 512);
  source.fill_randomly(random);
  // The reference is made before the mode changes. Float kernels are asked for because the mode
  // has no effect on integer arithmetic.
  ASSERT_EQ(kConverted, Converter()(expected, source, {.use_float = true, .one_slice = true}));
  std::fesetround(FE_DOWNWARD);
  SharedThreadPool pool(CExtAllacator(), 7, 7);
  Converter convert;
  for (int picture = 0; picture < 8; ++picture) {
    // The checks from here to the reset are EXPECTs: an ASSERT would return at once and leave the
    // changed mode to the tests that follow.
    EXPECT_EQ(kConverted, convert(destination, source, {.use_float = true, .slice_count = 8, .pool = &pool}));
    EXPECT_TRUE(expected.bytes() == destination.bytes());
  }
  EXPECT_EQ(unsigned{_MM_ROUND_DOWN}, _MM_GET_ROUNDING_MODE());
  std::fesetround(FE_TONEAREST);
}

// ---- Memory ----

struct ConverterMemory : testing::Test {
  // Static, because the callbacks are plain functions without a context, and therefore set back by
  // the constructor for each test. With -1 nothing fails, as the numbers start from 0.
  static inline int allocations, blocks, failing;  // the number of the allocation that fails

  ConverterMemory() { allocations = blocks = 0, failing = -1; }

  static void* allocate(size_t size) {
    if (allocations++ == failing) return nullptr;
    ++blocks;
    // Filled with nonzero bytes, so that code which counts on cleared memory shows.
    return std::memset(std::malloc(size), 0xCD, size);
  }
  static void release(void* block) {
    // Null may be released too and leaves the count alone.
    blocks -= block != nullptr;
    std::free(block);
  }
  static void* resources(const char* name) {
    if (std::strcmp(name, "malloc") == 0) return reinterpret_cast<void*>(allocate);
    return std::strcmp(name, "free") == 0 ? reinterpret_cast<void*>(release) : nullptr;
  }
};

TEST_F(ConverterMemory, ReusesThePlanForOneShape) {
  std::mt19937 random(6);
  Converter convert(resources);
  ConvertOptions options{.slice_count = 3};
  u32 width = 32, flags = kProgressive, matrix = 0;
  int gap = 0;
  // Whether a picture at a new address and stride took memory.
  const auto plans = [&] {
    // A new gap changes the strides on each call, which must not cost a new plan. The pictures are
    // made before the count is taken, and the converter of the expected picture isn't given
    // `resources`, so neither disturbs it.
    ++gap;
    TestPicture source(kYUY2, width, 24, gap), destination(kI420, 16, 16, gap), expected(kI420, 16, 16);
    source.fill_randomly(random);
    source.flags = flags;
    source.matrix = matrix;
    const int before = allocations;
    EXPECT_EQ(kConverted, convert(destination, source, options));
    EXPECT_EQ(kConverted, Converter()(expected, source, options));
    EXPECT_EQ(expected.bytes(), destination.bytes());
    return allocations != before;
  };
  // The changes pile up, as none is undone. The first does nothing, because the first picture
  // needs a plan in any case.
  const std::function<void()> kChanges[] = {[] {},
                                            [&] { width = 40; },
                                            [&] { flags = 0; },
                                            [&] { flags = kFullRange; },
                                            [&] { matrix = 1; },
                                            [&] { options.flip = true; },
                                            [&] { options.slice_count = 2; }};
  for (const auto& change : kChanges) {
    change();
    EXPECT_TRUE(plans()) << &change - kChanges;
    EXPECT_FALSE(plans()) << &change - kChanges;
  }
}

TEST_F(ConverterMemory, SurvivesEveryFailingAllocation) {
  std::mt19937 random(7);
  TestPicture source(kBGRA, 24, 24), expected(yuv420(10), 8, 16);
  source.fill_randomly(random);
  const ConvertOptions options{.sharpness = 50, .slice_count = 2};
  // This run has all its memory. It counts the allocations, the context's included, and makes the
  // picture to expect.
  ASSERT_EQ(kConverted, Converter(resources)(expected, source, options));
  // Each round fails one allocation, from the last down to number 0, the context's own. By the
  // second call the counter has passed `failing`, so that call succeeds and shows that the context
  // outlived the failure. `blocks` at zero on top of a round means that what came before, with its
  // converter, gave everything back.
  for (failing = allocations - 1; failing >= 0; --failing) {
    ASSERT_EQ(0, blocks);
    allocations = 0;
    Converter convert(resources);
    ASSERT_EQ(failing == 0, !convert.context());
    if (!convert.context()) continue;
    TestPicture destination(yuv420(10), 8, 16);
    ASSERT_EQ(kConvertNoMemory, convert(destination, source, options)) << failing;
    ASSERT_EQ(kConverted, convert(destination, source, options));
    ASSERT_EQ(expected.bytes(), destination.bytes());
  }
}

}  // namespace
}  // namespace h264
