// Rows of 4:4:4 pixels in any layout, made from colours and read back as colours.
#pragma once

#include <array>
#include <vector>

#include "convert/converter.h"
#include "convert/format_description.h"
#include "convert/kernels/row.h"

namespace h264 {

// In the order of planes: Y, Cr, Cb; R, G, B; X, Y, Z. Codes, or the values of a float format.
using Colour = std::array<double, 3>;
using Colours = std::vector<Colour>;

inline Colour times(const Colour (&matrix)[3], const Colour& c) {
  const auto dot = [&](const Colour& row) { return row[0] * c[0] + row[1] * c[1] + row[2] * c[2]; };
  return {dot(matrix[0]), dot(matrix[1]), dot(matrix[2])};
}

// The standards' formulas between R'G'B' and Y, Cr, Cb, with chroma about `mid`. Nothing is clipped.
struct LumaWeights {
  double kr, kb;

  Colour rgb_of(const Colour& yuv, double mid) const {
    const double r = yuv[0] + 2 * (1 - kr) * (yuv[1] - mid), b = yuv[0] + 2 * (1 - kb) * (yuv[2] - mid);
    return {r, (yuv[0] - kr * r - kb * b) / (1 - kr - kb), b};
  }
  Colour yuv_of(const Colour& rgb, double mid) const {
    const double y = kr * rgb[0] + (1 - kr - kb) * rgb[1] + kb * rgb[2];
    return {y, mid + (rgb[0] - y) / (2 * (1 - kr)), mid + (rgb[2] - y) / (2 * (1 - kb))};
  }
};
inline constexpr LumaWeights kBt709Weights = {0.2126, 0.0722};

FormatDescription description_of(PixelFormat format);
bool holds_floats(PixelFormat format);
// The planar format of the same model and depth, or a float format itself. Other layouts are reached from it
// by the repacking kernels, which have their own tests.
PixelFormat plain_format(const FormatDescription& description);

// The cube's corners, colours near black, then any. The same for equal arguments.
Colours sample_colours(int bits, int count);

// Every plane begins at an odd address, and its allocation ends with the row.
class ColourRow {
 public:
  ColourRow(PixelFormat format, int width, u8 fill = 0);
  ColourRow(PixelFormat format, const Colours& colours);

  Colours colours() const;
  // `count` pixels from `first` on, out of the same place of `source`.
  void run(RowKernel kernel, const ColourRow& source, int first, int count, const void* params);
  // A picture of one row, with the colour description of `like`.
  PictureDescriptor picture(PictureDescriptor like, bool full_range);

  int width() const { return width_; }
  std::span<u8> bytes(int plane) { return std::span(planes_[plane]).subspan(1); }
  bool operator==(const ColourRow& other) const { return planes_ == other.planes_; }

 private:
  ColourRow repacked(PixelFormat format) const;

  FormatDescription description_;
  int width_;
  std::array<std::vector<u8>, 3> planes_;
};

// Converts rows as pictures, in one context.
class RowConverter {
 public:
  RowConverter() { options.one_slice = true; }
  RowConverter(const RowConverter&) = delete;
  ~RowConverter() { cc_destroy(context_); }

  int convert(ColourRow& to, ColourRow from);
  Colours operator()(PixelFormat from, PixelFormat to, const Colours& colours);  // expects success

  ConvertOptions options;
  PictureDescriptor source, destination;  // their colour descriptions
  bool full_range = true;

 private:
  ConverterContext* const context_ = cc_create(nullptr);
};

}  // namespace h264
