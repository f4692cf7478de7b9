/*
 * Turns colours into rows of pixels in a given layout and back, and converts such rows. Colours
 * are written sample by sample only in the plain format of their model; one portable repacking
 * kernel then carries the row to the layout asked for, and reading goes the same way in reverse.
 * RowConverter hands rows to cc_convert as pictures one pixel high, all in one context. A padding
 * byte stands before each plane's samples, so pointers to them must come from the helpers that
 * step over it.
 */
#include "colour_support.h"

#include <gtest/gtest.h>

#include <random>

#include "convert/kernels/layouts.h"
#include "convert/table.h"

namespace h264 {
namespace {

// Calls `visit` with the layout of a plain format.
template <class Visitor>
void with_layout(const FormatDescription& d, Visitor visit) {
  if (d.format == format::kB32F) return visit(layout::B32f{});
  if (d.format == format::kY32F) return visit(layout::Y32f{});
  return d.bits[0] > 8 ? visit(layout::Planes<u16>{}) : visit(layout::Planes<u8>{});
}

// `first` is in pixels. Entries for planes that the format lacks stay null.
template <class Planes>
auto pointers(Planes& planes, const FormatDescription& d, int first = 0) {
  std::array<decltype(planes[0].data()), 3> rows = {};
  for (int k = 0; k < d.plane_count; ++k) rows[k] = planes[k].data() + 1 + d.bytes_of(k, first);
  return rows;
}

}  // namespace

FormatDescription description_of(PixelFormat format) {
  FormatDescription description;
  EXPECT_EQ(cc_describe_format(description, format, 0, true), kConverted);
  return description;
}

bool holds_floats(PixelFormat format) { return format == format::kB32F || format == format::kY32F; }

PixelFormat plain_format(const FormatDescription& d) {
  if (holds_floats(d.format)) return d.format;
  // Indexed by the value of the colour model, so the order must follow that enumeration.
  constexpr format::ByDepth kPlanar[] = {format::yuv444, format::planar_rgb, format::planar_xyz};
  return kPlanar[static_cast<int>(d.model)](d.bits[0]);
}

Colours sample_colours(int bits, int count) {
  const u32 max = (1u << bits) - 1;
  std::mt19937 random(bits);
  Colours colours(count);
  // The bits of i pick the first eight: i = 5 gives (max, 0, max). After them every fourth colour
  // stays within max >> 4, which is 15 at 8 bits.
  for (int i = 0; i < count; ++i)
    for (int c = 0; c < 3; ++c)
      colours[i][c] = i < 8 ? (i >> c & 1) * max : random() & (i % 4 == 0 ? max >> 4 : max);
  return colours;
}

ColourRow::ColourRow(PixelFormat format, int width, u8 fill)
    : description_(description_of(format)), width_(width) {
  // The padding byte takes `fill` too, and operator== compares it, so rows to be compared need the
  // same `fill`.
  for (int k = 0; k < description_.plane_count; ++k)
    planes_[k] = std::vector<u8>(1 + description_.bytes_of(k, width), fill);
}

// The row is plain at first, and `description_` with it; the last statement replaces the whole
// object by its repacked form.
ColourRow::ColourRow(PixelFormat format, const Colours& colours)
    : ColourRow(plain_format(description_of(format)), static_cast<int>(colours.size())) {
  const auto rows = pointers(planes_, description_);
  with_layout(description_, [&]<class Layout>(Layout) {
    using Unit = decltype(Layout::get(nullptr, 0));
    const auto sample = [](double value) { return static_cast<decltype(Unit::first)>(value); };
    for (int x = 0; x < width_; ++x)
      Layout::put(rows.data(), x, Unit{sample(colours[x][0]), sample(colours[x][1]), sample(colours[x][2])});
  });
  *this = repacked(format);
}

Colours ColourRow::colours() const {
  const ColourRow plain = repacked(plain_format(description_));
  const auto rows = pointers(plain.planes_, plain.description_);
  Colours colours(width_);
  with_layout(plain.description_, [&]<class Layout>(Layout) {
    for (int x = 0; x < width_; ++x) {
      const auto pixel = Layout::get(rows.data(), x);
      colours[x] = {1.0 * pixel.first, 1.0 * pixel.second, 1.0 * pixel.third};
    }
  });
  return colours;
}

ColourRow ColourRow::repacked(PixelFormat format) const {
  if (format == description_.format) return *this;
  // The kernel gets no parameters, so this way is open only to pairs whose kernel needs none.
  const ConverterEntry entry = cc_find_entry(description_.format, format, SimdTier::Portable);
  ColourRow result(format, width_);
  result.run(entry.record[kPortableForm][kNeutral].kernel, *this, 0, width_, nullptr);
  return result;
}

void ColourRow::run(RowKernel kernel, const ColourRow& source, int first, int count, const void* params) {
  kernel(pointers(planes_, description_, first).data(),
         pointers(source.planes_, source.description_, first).data(), count, params);
}

// The picture points into this row and must not outlive it. The flags of `like` are overwritten.
PictureDescriptor ColourRow::picture(PictureDescriptor like, bool full_range) {
  like.format = description_.format;
  like.width = width_;
  like.height = 1;
  like.flags = kProgressive | (full_range ? u32{kFullRange} : 0);
  for (int k = 0; k < description_.plane_count; ++k) {
    like.plane[k] = bytes(k).data();
    like.stride[k] = static_cast<i32>(bytes(k).size());
  }
  return like;
}

int RowConverter::convert(ColourRow& to, ColourRow from) {
  PictureDescriptor to_picture = to.picture(destination, full_range);
  PictureDescriptor from_picture = from.picture(source, full_range);
  return cc_convert(context_, to_picture, from_picture, options);
}

Colours RowConverter::operator()(PixelFormat from, PixelFormat to, const Colours& colours) {
  ColourRow result(to, static_cast<int>(colours.size()));
  EXPECT_EQ(convert(result, ColourRow(from, colours)), kConverted);
  return result.colours();
}

}  // namespace h264
