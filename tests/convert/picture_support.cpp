/*
 * Builds pictures in which guard bytes surround the rows, fills them with samples and reads them
 * back. The constructor sizes the layout, allocates the planes and publishes their pointers and
 * strides. Later access goes through row, which works from the layout and the gap, so tests may
 * alter the public descriptor. After a conversion, bytes gathers the rows and guards_intact tells
 * whether anything was written between them.
 */
#include "convert/picture_support.h"

#include <algorithm>
#include <cstring>

namespace h264 {
namespace {

constexpr u8 kGuard = 0xA5;

}  // namespace

std::vector<PixelFormat> all_formats() {
  std::vector<PixelFormat> formats;
  FormatDescription d;
  for (PixelFormat format = 0; format < kNoFormat; ++format)
    if (cc_describe_format(d, format, 0, true) == kConverted) formats.push_back(format);
  return formats;
}

TestPicture::TestPicture(PixelFormat pixel_format, u32 columns, u32 rows, int gap) : gap_(gap) {
  format = pixel_format;
  width = columns;
  height = rows;
  flags = kProgressive | kFullRange;
  cc_describe_format(layout, format, 0, true);
  // Must come before the loop, which takes row_bytes and rows from the sized layout.
  layout.set_size(width, height);
  for (int k = 0; k < layout.plane_count; ++k) {
    stride[k] = static_cast<i32>(layout.row_bytes(k)) + gap;
    // Two rows of 8 bytes with a gap of 5 take 5 + 2 * 13 = 31 bytes, with rows at 5 and 18.
    memory_[k].assign(gap + size_t(stride[k]) * layout.rows(k), kGuard);
    plane[k] = row(k, 0);
  }
}

// Not by the descriptor, which a test may have changed.
u8* TestPicture::row(int k, int y) const {
  return const_cast<u8*>(memory_[k].data()) + gap_ + y * (layout.row_bytes(k) + gap_);
}

int TestPicture::sample(int k, int x, int y) const {
  u16 value = 0;
  std::memcpy(&value, row(k, y) + x * sample_size(), sample_size());
  return value;
}

void TestPicture::set_sample(int k, int x, int y, int value) {
  // Copies the low bytes on a little-endian host, so 0x1FF becomes 0xFF in a byte.
  std::memcpy(row(k, y) + x * sample_size(), &value, sample_size());
}

void TestPicture::fill_randomly(std::mt19937& random) {
  fill([&](int, int, int) { return static_cast<int>(random() & layout.maximum[0]); });
  if (format != format::kY32F && format != format::kB32F) return;
  for (u32 y = 0; y < height; ++y)
    for (u32 x = 0; x < 4 * width; ++x) {
      const float value = static_cast<float>(random() % 1024) / 1023;
      std::memcpy(row(0, y) + x * sizeof value, &value, sizeof value);
    }
}

TestPicture::Bytes TestPicture::bytes() const {
  Bytes all;
  for (int k = 0; k < layout.plane_count; ++k)
    for (int y = 0; y < layout.rows(k); ++y)
      all.insert(all.end(), row(k, y), row(k, y) + layout.row_bytes(k));
  return all;
}

bool TestPicture::guards_intact() const {
  // The row after the last is included for the gap that ends the plane.
  for (int k = 0; k < layout.plane_count; ++k)
    for (int y = 0; y <= layout.rows(k); ++y)
      if (std::count(row(k, y) - gap_, row(k, y), kGuard) != gap_) return false;
  return true;
}

}  // namespace h264
