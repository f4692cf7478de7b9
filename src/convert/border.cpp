/*
 * Checks the margins around a destination picture and paints them black, leaving a window for the
 * converted picture. The check has to come first, because painting divides the margins by the
 * subsampling and turns them into byte offsets without looking at remainders. For each plane, a
 * short byte pattern for black is chosen by format and repeated over the areas around the window,
 * and the plane's pointer is moved to the window's first byte. The picture's size is narrowed
 * last, while its strides stay as they were.
 */
#include "convert/border.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>

namespace h264 {
namespace {

constexpr u32 kV210Block = 48;  // pixels in 128 bytes

// Black, in bytes that repeat along a row.
struct FillPattern {
  // Twelve bytes hold the longest pattern here, the one for kY411. A longer one needs a larger
  // array.
  u8 bytes[12] = {};
  size_t size = 0;
};

// Little-endian words of `Size` bytes.
template <int Size>
FillPattern words(std::initializer_list<u32> values) {
  FillPattern pattern;
  for (const u32 value : values)
    for (int i = 0; i < Size; ++i) pattern.bytes[pattern.size++] = static_cast<u8>(value >> (8 * i));
  return pattern;
}

// Each value must be below 1024, or it spills into its neighbour. The top two bits stay free for
// alpha.
u32 three_of_10_bits(u32 first, u32 second, u32 third) { return first | second << 10 | third << 20; }

// For a plane in which all samples are alike.
FillPattern uniform_fill_value(const FormatDescription& d, int plane) {
  using enum PlaneContent;
  // Chroma without colour lies at mid-scale, 128 for 8 bits and 512 for 10, while other planes
  // take their lowest code.
  const PlaneContent content = d.content[plane];
  const bool chroma = content == Cb || content == Cr || content == CbCr || content == CrCb;
  const u32 code = chroma ? 1u << (d.bits[plane] - 1) : d.minimum[plane];
  return d.bits[plane] > 8 ? words<2>({code}) : words<1>({code});
}

FillPattern cc_format_fill_value(const FormatDescription& d, int plane) {
  using namespace format;
  const u32 black = d.minimum[0], grey = 1u << (d.bits[0] - 1);
  // words() writes the low byte first, so samples stored high byte first are swapped beforehand.
  const u32 black5 = black >> 3, black_swapped = __builtin_bswap16(static_cast<u16>(black));
  const u32 black_rgb10 = three_of_10_bits(black, black, black) << 2;
  // Words of one byte keep only the low 8 bits of kOpaque, 255, so one constant serves both sizes.
  constexpr u32 kOpaque = 0xFFFF, kOpaque2 = 3;
  switch (d.format) {
    case kVUYA:
      return words<1>({grey, grey, black, kOpaque});
    case kAYUV:
      return words<1>({kOpaque, black, grey, grey});
    case kY410:
      return words<4>({three_of_10_bits(grey, black, grey) | kOpaque2 << 30});
    case kY416:
      return words<2>({grey, black, grey, kOpaque});
    case kUYVY:
    case kVYUY:
      return words<1>({grey, black});
    case kYUY2:
    case kYVYU:
    case kY211:
      return words<1>({black, grey});
    case kY210:
      return words<2>({black << 6, grey << 6});
    case kY216:
      return words<2>({black, grey});
    case kV216:
      return words<2>({grey, black});
    case kV210:
      // The layout repeats after four words, but with Cb and Cr both grey the last two equal the
      // first two.
      return words<4>({three_of_10_bits(grey, black, grey), three_of_10_bits(black, grey, black)});
    case kY411:
      return words<1>({grey, black, grey, black, grey, black, grey, black, black, black, black, black});
    case kCLJR:
      return words<4>(
          {grey >> 2 | grey >> 2 << 6 | black5 << 12 | black5 << 17 | black5 << 22 | black5 << 27});
    case kR555:
      return words<2>({black5 | black5 << 5 | black5 << 10});
    case kR565:
      return words<2>({black5 | black >> 2 << 5 | black5 << 11});
    case kAR10:
    case kAB10:
      return words<4>({black_rgb10 | kOpaque2});
    case kDPX10:
      return words<4>({__builtin_bswap32(black_rgb10)});
    case kRgb64:
      return words<2>({kOpaque, black_swapped, black_swapped, black_swapped});
    case kB64a:
      return words<2>({black, black, black, kOpaque});
    default:
      return uniform_fill_value(d, plane);
  }
}

struct Span {
  i64 begin, end;
};

// The pattern starts afresh at bytes.begin, which therefore has to lie on a packing unit. The
// first row is built from the pattern and then copied to the others.
void paint(u8* plane, i64 stride, Span rows, Span bytes, const FillPattern& pattern) {
  // Needed because the first row is written before any rows are counted.
  if (rows.begin == rows.end) return;
  u8* const first = plane + rows.begin * stride + bytes.begin;
  const auto size = static_cast<size_t>(bytes.end - bytes.begin);
  // The last repeat is cut to what is left: 12 bytes over 16 are copied as 12 and 4.
  for (size_t at = 0; at < size; at += pattern.size)
    std::memcpy(first + at, pattern.bytes, std::min(pattern.size, size - at));
  for (i64 row = 1; row < rows.end - rows.begin; ++row) std::memcpy(first + row * stride, first, size);
}

// Returns the window's first byte. A margin at the right takes the row's last packing unit whole.
u8* paint_plane(const Margins& margins, const FormatDescription& d, int k, u8* plane, i64 stride) {
  const FillPattern pattern = cc_format_fill_value(d, k);
  const u32 vertical = d.subsampling[k].vertical;
  // With a height of 1080, margins of 140 and a vertical factor of 2, the window takes rows 70 up
  // to, but not including, 470.
  const Span rows = {margins.top / vertical, (d.height[k] - margins.bottom) / vertical};
  const auto left = static_cast<i64>(d.bytes_of(k, margins.left));
  const auto right = static_cast<i64>(d.bytes_of(k, d.width[k] - margins.right));
  const auto row_end = static_cast<i64>(d.row_bytes(k));
  // The top and bottom areas span whole rows and the sides only the window's rows, so no corner is
  // painted twice.
  paint(plane, stride, {0, rows.begin}, {0, row_end}, pattern);
  paint(plane, stride, {rows.end, d.rows(k)}, {0, row_end}, pattern);
  if (margins.left) paint(plane, stride, rows, {0, left}, pattern);
  if (margins.right) paint(plane, stride, rows, {right, row_end}, pattern);
  return plane + rows.begin * stride + left;
}

// A unit of 0 is none, and fits anywhere.
bool on_grid(u32 a, u32 b, u32 unit) { return unit == 0 || (a % unit == 0 && b % unit == 0); }

}  // namespace

int cc_check_geometry(const FormatDescription& d, const Margins& margins) {
  // Added in 64 bits, as the sum of two large margins could wrap. An empty window is refused too,
  // so the subtractions below can't go under 0.
  if (u64{margins.left} + margins.right >= d.width[0] || u64{margins.top} + margins.bottom >= d.height[0])
    return kConvertBadArgument;
  const u32 right = d.width[0] - margins.right, bottom = d.height[0] - margins.bottom;
  // Only a row of "v210" may end inside a packing unit.
  bool fits = d.format == format::kV210 ? on_grid(margins.left, margins.right ? right : 0, kV210Block)
                                        : on_grid(margins.left, right, d.pixel_group);
  // In 4:2:0 a top margin of 3 is refused, since 3 % 2 leaves half a chroma row.
  for (const auto& factors : d.subsampling)
    fits = fits && on_grid(margins.left, right, factors.horizontal) &&
           on_grid(margins.top, bottom, factors.vertical);
  return fits ? kConverted : kConvertBadArgument;
}

void cc_apply_margins(const Margins& margins, const FormatDescription& description,
                      PictureDescriptor& picture) {
  // A copy takes the picture's full size, so this must happen before the picture is narrowed
  // below.
  FormatDescription whole = description;
  whole.set_size(picture.width, picture.height);
  for (int k = 0; k < whole.plane_count; ++k)
    picture.plane[k] = paint_plane(margins, whole, k, picture.plane[k], picture.stride[k]);
  picture.width -= margins.left + margins.right;
  picture.height -= margins.top + margins.bottom;
}

}  // namespace h264
