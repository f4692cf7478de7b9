// Random requests give the model's bytes, in any number of slices and in every tier.
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>

#include "convert/fence_support.h"
#include "convert/model_support.h"
#include "convert/picture_support.h"
#include "runtime/thread_pool.h"

namespace h264 {
namespace {

// Random choices from one seeded sequence. The order of the draws decides what a seed gives, so an
// added or moved call changes the requests after it.
class Dice {
 public:
  explicit Dice(u32 seed) : random_(seed) {}
  // Both ends count: between(2, 12) adds a remainder of 0 to 10. high must not be below low, as
  // high == low - 1 would divide by zero.
  int between(int low, int high) { return low + static_cast<int>(random_() % (high - low + 1)); }
  bool one_in(int n) { return between(1, n) == 1; }
  // At least six calls in seven give 0, so that an option is mostly left alone; a range around 0
  // can draw it as well.
  int sometimes(int low, int high) { return one_in(7) ? between(low, high) : 0; }
  std::mt19937& random() { return random_; }

 private:
  std::mt19937 random_;
};

FormatDescription layout_of(PixelFormat format) {
  FormatDescription layout;
  cc_describe_format(layout, format, 0, true);
  return layout;
}

// Small ones are as likely as large ones, for most goes wrong where the edges are near each other.
u32 random_size(Dice& dice, int unit) {
  const int size = dice.one_in(2) ? dice.between(2, 12) : dice.between(2, dice.one_in(8) ? 250 : 100);
  // Rounds up to whole units: 5 with a unit of 4 becomes 8, and the smallest draw, 2, becomes 4.
  return (size + unit - 1) / unit * unit;
}

// A picture without planes.
PictureDescriptor random_shape(Dice& dice, PixelFormat format) {
  const auto [down, across] = layout_of(format).subsampling[1];
  // Braces evaluate from left to right, so the width is drawn before the height with any compiler.
  PictureDescriptor shape{format, random_size(dice, across), random_size(dice, down)};
  shape.set_flag(kFullRange, dice.one_in(2));
  shape.set_flag(kProgressive, dice.one_in(2));
  // Steps of 1/64 from -0.5 to 0.5, which a float holds exactly.
  for (float& position : shape.sample_position) position = static_cast<float>(dice.between(-32, 32)) / 64;
  return shape;
}

void choose_colours(Dice& dice, PictureDescriptor& picture) {
  constexpr u32 kPrimaries[] = {0, 1, 2, 3, 5, 6, 7, 8}, kMatrices[] = {0, 1, 2, 4, 5, 6};
  picture.primaries = kPrimaries[dice.between(0, 7)];
  picture.matrix = kMatrices[dice.between(0, 5)];
}

// The pool, the slice count and no_sse41 aren't drawn here: Model::check sets them for each run,
// as the expected bytes must not depend on them.
ConvertOptions random_options(Dice& dice) {
  return {.use_float = dice.one_in(4),
          .swap_row_pairs = dice.one_in(7),
          .no_sse2 = dice.one_in(7),
          .use_sample_positions = dice.one_in(7),
          .scale_filter = ScaleFilter(dice.sometimes(1, 6)),
          .deinterlace = DeinterlaceMethod(dice.one_in(4) ? dice.between(1, 3) : 0),
          .brightness = dice.sometimes(-120, 120),
          .sharpness = dice.sometimes(-120, 120),
          .square_subsampling = dice.one_in(9),
          .flip = dice.one_in(7),
          .gamma_flag = dice.sometimes(1, 1),
          .luminance_flag = dice.sometimes(2, 2),
          .luminance = 40,
          .step_reduction = static_cast<u32>(dice.one_in(3) ? dice.between(1, 10) : 0)};
}

// One random conversion with the storage behind it. The source's planes and the masks point into
// this object's deques, so it must outlive the conversions that use them.
class Request {
 public:
  Request(Dice& dice, PixelFormat from, PixelFormat to)
      : source(random_shape(dice, from)), destination(random_shape(dice, to)), options(random_options(dice)) {
    if (source.flags & kProgressive) destination.set_flag(kProgressive, true);
    if (dice.one_in(3)) choose_colours(dice, source), choose_colours(dice, destination);
    // Follows the line above, so a destination that has drawn its own colours can still end with
    // the source's.
    if (dice.one_in(3)) destination.primaries = source.primaries, destination.matrix = source.matrix;
    // A shared size must suit both formats: with units of 2 and 4 it's a multiple of 4.
    const auto a = layout_of(from).subsampling[1], b = layout_of(to).subsampling[1];
    const int kept = dice.between(0, 4);  // 0: neither size; 1: the width; 2: the height; else both
    if (kept != 0 && kept != 2)
      source.width = destination.width = random_size(dice, std::max(a.horizontal, b.horizontal));
    if (kept >= 2) source.height = destination.height = random_size(dice, std::max(a.vertical, b.vertical));
    // The source's size must be final here, for its planes are allocated by it and the masks are
    // placed by it.
    add_samples(dice);
    for (int count = dice.sometimes(1, 2); count > 0; --count) add_mask(dice);
    // The third margin stays 0, as check and window_bytes allow for left, top and bottom only.
    if (to != format::kY411 && dice.one_in(7))
      options.margins = {48u * dice.between(0, 1), 4u * dice.between(0, 2), 0, 4u * dice.between(0, 2)};
  }

  // A source whose extensions make it the whole one again.
  PictureDescriptor narrowed_source(Dice& dice) const {
    constexpr u32 kLeft = 24;  // whole packing units of any format
    PictureDescriptor narrow = source;
    // A width of 27 leaves at least 1 column after 24 on the left and up to 2 on the right;
    // sources up to 26 stay whole.
    if (source.width <= kLeft + 2) return narrow;
    narrow.extend_left = kLeft;
    narrow.extend_right = dice.between(0, 2);
    narrow.width -= narrow.extend_left + narrow.extend_right;
    const FormatDescription layout = layout_of(source.format);
    // The strides stay, so the columns before the new start are still the source's own samples and
    // the expected bytes don't change.
    for (int k = 0; k < layout.plane_count; ++k) narrow.plane[k] += layout.bytes_of(k, kLeft);
    return narrow;
  }

  PictureDescriptor source, destination;  // the destination is the window between the margins
  ConvertOptions options;

 private:
  // Tight rows, downwards or upwards, that begin or end at a page that can't be read.
  void add_samples(Dice& dice) {
    // Without a gap the stride equals the row's bytes, so each plane is one block that a single
    // copy can move.
    TestPicture noise(source.format, source.width, source.height, 0);
    noise.fill_randomly(dice.random());
    // Packings of 10 bits use all bits of their words, and a host may set bits above any depth.
    const bool is_packed_10 = noise.layout.pixel_group && noise.layout.bits[0] == 10;
    // Arbitrary bits could make a NaN or an infinity, so the float formats keep their values from
    // 0 to 1.
    if (source.format != format::kY32F && source.format != format::kB32F && (is_packed_10 || dice.one_in(8)))
      noise.fill([&](int, int, int) { return dice.between(0, 0xFFFF); });
    for (int k = 0; k < noise.layout.plane_count; ++k) {
      const int row = noise.stride[k], size = row * noise.layout.rows(k);
      const FencedBytes& room = rooms_.emplace_back(size);
      u8* const start = dice.one_in(4) ? room.begin() : room.end() - size;
      std::copy_n(noise.plane[k], size, start);
      const bool upwards = dice.one_in(4);
      // Three rows of 8 bytes take 24: upwards, the plane starts at byte 16 with a stride of -8,
      // and its last row is at byte 0. Model and converter read the same descriptor, so the turned
      // picture needs no correction.
      source.plane[k] = upwards ? start + size - row : start;
      source.stride[k] = upwards ? -row : row;
    }
  }

  void add_mask(Dice& dice) {
    const int width = dice.between(0, source.width), height = dice.between(0, source.height);
    // Width or height may be 0; the extra entry keeps the vector from being empty.
    std::vector<u16>& bitmap = bitmaps_.emplace_back(width * height + 1);
    for (u16& entry : bitmap) entry = static_cast<u16>(dice.one_in(3) ? 0 : dice.between(0, 511));
    // The new mask links to the former head and becomes the head itself. Its position may be up to
    // 3 before the picture or just past its end, so it can overhang or miss it.
    options.masks = &masks_.emplace_back(MaskRect{options.masks, MaskType(dice.between(0, 1)), bitmap.data(),
                                                  dice.between(-3, source.width),
                                                  dice.between(-3, source.height), u32(width), u32(height)});
  }

  // Deques, because emplace_back leaves their elements in place: the list of masks holds addresses
  // of earlier ones.
  std::deque<FencedBytes> rooms_;
  std::deque<std::vector<u16>> bitmaps_;
  std::deque<MaskRect> masks_;
};

std::ostream& operator<<(std::ostream& out, const Request& request) {
  for (const PictureDescriptor& p : {request.source, request.destination})
    out << "format " << p.format << " " << p.width << "x" << p.height << " flags " << p.flags << " colours "
        << p.primaries << "/" << p.matrix << "; ";
  const ConvertOptions& o = request.options;
  return out << "float " << o.use_float << " swap " << o.swap_row_pairs << " portable " << o.no_sse2
             << " positions " << o.use_sample_positions << " filter " << int(o.scale_filter) << " method "
             << int(o.deinterlace) << " brightness " << o.brightness << " sharpness " << o.sharpness
             << " square " << o.square_subsampling << " masks " << (o.masks != nullptr) << " reduction "
             << o.step_reduction << " slices " << o.slice_count;
}

TestPicture::Bytes window_bytes(const TestPicture& picture, const Margins& margins) {
  TestPicture::Bytes bytes;
  const FormatDescription& d = picture.layout;
  for (int k = 0; k < d.plane_count; ++k)
    for (u32 y = margins.top; y < picture.height - margins.bottom; y += d.subsampling[k].vertical) {
      // y counts rows of the whole picture. With a top margin of 4 and a vertical subsampling of
      // 2, y = 4 and 6 give rows 2 and 3 of the plane.
      const u8* const row = picture.plane[k] + y / d.subsampling[k].vertical * picture.stride[k];
      bytes.insert(bytes.end(), row + d.bytes_of(k, margins.left), row + d.row_bytes(k));
    }
  return bytes;
}

struct Model : testing::Test {
  // Whether the request could be met.
  bool check(PixelFormat from, PixelFormat to, std::initializer_list<int> slice_counts) {
    Request request(dice, from, to);
    // The model sees the bare window and runs once; all slice counts are held against this one
    // result.
    const auto expected = model::convert(request.destination, request.source, request.options);
    for (const int slices : slice_counts) {
      const Margins& margins = request.options.margins;
      // The converter gets the window enlarged by its margins, with the colours and flags of the
      // request.
      PictureDescriptor whole = request.destination;
      whole.width += margins.left;
      whole.height += margins.top + margins.bottom;
      // A new picture for each run, full of guard bytes, so that a row left unwritten can't pass
      // with the bytes of the run before.
      TestPicture room(to, whole.width, whole.height);
      std::ranges::copy(room.plane, whole.plane);
      std::ranges::copy(room.stride, whole.stride);
      request.options.pool = &pool;
      request.options.slice_count = slices;
      request.options.no_sse41 = dice.one_in(2);
      const int result =
          convert(whole, dice.one_in(4) ? request.narrowed_source(dice) : request.source, request.options);
      EXPECT_EQ(expected.result, result) << request;
      // A refused request has no bytes to compare, but its result must still match and the guards
      // must still hold.
      EXPECT_TRUE(result != kConverted || window_bytes(room, margins) == expected.bytes) << request;
      EXPECT_TRUE(room.guards_intact()) << request;
    }
    return expected.result == kConverted;
  }

  Dice dice{1u + GTEST_FLAG_GET(random_seed)};  // --gtest_random_seed gives other requests
  SharedThreadPool pool{CExtAllacator(), 3, 3};
  // One context serves all conversions of a test, so state left by one request meets the next.
  Converter convert;
};
using LongModel = Model;

// 4:2:0 is frequent here, because it has the most steps, and X'Y'Z' is rare: its tables take long to fill.
TEST_F(Model, EqualsTheConverterOnRandomRequests) {
  constexpr int kRequests = 400;
  const std::vector<PixelFormat> formats = all_formats();
  const auto random_format = [&] {
    if (dice.one_in(3)) return format::yuv420(dice.one_in(2) ? 8 : 10);
    // Draws again in seven of eight cases when an X'Y'Z' format comes up.
    for (;;) {
      const PixelFormat format = formats[dice.between(0, std::ssize(formats) - 1)];
      if (layout_of(format).model != ColourModel::Xyz || dice.one_in(8)) return format;
    }
  };
  int routes = 0;
  for (int request = 0; request < kRequests && !HasFailure(); ++request) {
    const PixelFormat from = random_format();
    // Slice counts go round from 1 to 16: request 15 has 16 and request 16 has 1 again.
    routes += check(from, dice.one_in(8) ? from : random_format(), {1 + request % 16});
  }
  // Agreement on refusals alone would prove little, so more than 320 of the 400 must convert.
  EXPECT_GT(routes, kRequests * 4 / 5);
}

// Sizes beyond 16 bits, from which the smallest picture is many steps away.
TEST_F(LongModel, EqualsTheConverterOnVeryLongPictures) {
  constexpr u32 kLong = 70000;
  // Either side is long in turn, with both pictures long, then 70000 reduced to 4, then 4 enlarged
  // to 70000.
  for (const auto& [width, height] : {std::pair{kLong, 4u}, {4u, kLong}})
    for (const auto& [from_long, to_long] : {std::pair{true, true}, {true, false}, {false, true}}) {
      TestPicture source(format::kYUY2, from_long ? width : 4, from_long ? height : 4);
      TestPicture destination(format::kI420, to_long ? width : 4, to_long ? height : 4);
      source.fill_randomly(dice.random());
      ASSERT_EQ(kConverted, convert(destination, source, {.slice_count = 16, .pool = &pool}));
      EXPECT_TRUE(destination.bytes() == model::convert(destination, source, {}).bytes)
          << source.width << "x" << source.height << " to " << destination.width << "x" << destination.height;
    }
}

TEST_F(LongModel, EqualsTheConverterOnEveryPairOfFormats) {
  for (const PixelFormat from : all_formats())
    for (const PixelFormat to : all_formats()) {
      // One slice shows an error of the conversion itself; the second run adds those of the
      // division into slices.
      check(from, to, {1, dice.between(2, 16)});
      if (HasFailure()) return;
    }
}

}  // namespace
}  // namespace h264
