// The layout of every pixel format: planes, depths, subsampling, and the codes of black and white.
#pragma once

#include "convert/fourcc.h"
#include "convert/picture.h"

namespace h264 {

enum class PlaneContent : u8 { Y, Cb, Cr, R, G, B, X, Z, Alpha, CbCr, CrCb, Packed, None };

constexpr u16 component_bit(PlaneContent content) { return static_cast<u16>(1 << static_cast<int>(content)); }

// Slot k stands for the component of plane k in a planar format, Y, Cr, Cb, alpha; interleaved formats have
// the same slots wherever the components sit.
struct FormatDescription {
  PixelFormat format = kNoFormat;
  ColourModel model = ColourModel::Yuv;
  bool interleaved = false;  // some plane holds several components
  PlaneContent content[4] = {PlaneContent::None, PlaneContent::None, PlaneContent::None, PlaneContent::None};
  int plane_count = 0;
  u8 pixel_group = 0;          // pixels of a packing unit of a packed format
  u16 component_mask[4] = {};  // component_bit of what an interleaved plane holds; no conversion asks for it
  bool depth_exempt = false;   // the depth isn't compared with another format's
  struct {
    u8 vertical, horizontal;
  } subsampling[4] = {};              // 0 for an absent slot
  u32 width[4] = {}, height[4] = {};  // of the whole picture, set by the conversion
  u8 bits[4] = {};
  struct {
    u8 bytes, pixels;
  } group[4] = {};      // so many pixels take so many bytes of the plane
  u8 row_mask[4] = {};  // rows begin at multiples of mask + 1 bytes; no conversion asks for it
  u32 minimum[4] = {}, maximum[4] = {};

  bool is_full_range() const { return minimum[0] == 0; }
  // Samples in a row of plane k, and its rows.
  int columns(int k) const { return static_cast<int>(width[k] / subsampling[k].horizontal); }
  int rows(int k) const { return static_cast<int>(height[k] / subsampling[k].vertical); }
  // What so many pixels of the picture take of a row of plane k.
  u64 bytes_of(int k, u64 pixels) const {
    return pixels * group[k].bytes / (u64{group[k].pixels} * subsampling[k].horizontal);
  }
  // A row of plane k, whose last packing unit is whole.
  u64 row_bytes(int k) const {
    const u64 unit = pixel_group ? pixel_group : 1;
    return bytes_of(k, (width[k] + unit - 1) / unit * unit);
  }
  void set_size(u32 new_width, u32 new_height) {
    for (u32& w : width) w = new_width;
    for (u32& h : height) h = new_height;
  }
};

// range_request 0 always gives the full range, 1 and above what full_range says. Returns kConverted or
// kConvertBadArgument.
int cc_describe_format(FormatDescription& d, PixelFormat format, int range_request, bool full_range);

void cc_set_component_range(FormatDescription& d, bool full_range, int slot);

u32 cc_scale_level(u32 value8, int bits);  // an 8-bit level at another depth
u32 cc_range_top(u32 margin, int bits);    // the code that lies `margin` 8-bit levels below the top

bool cc_is_444(const FormatDescription& d);
bool cc_is_422(const FormatDescription& d);
bool cc_is_420(const FormatDescription& d);
bool cc_is_411(const FormatDescription& d);
bool cc_is_410(const FormatDescription& d);
bool cc_is_211(const FormatDescription& d);
bool cc_has_square_subsampling(const FormatDescription& d);
bool cc_subsampling_differs(const FormatDescription& a, const FormatDescription& b);
bool cc_range_differs(const FormatDescription& a, const FormatDescription& b);
bool cc_needs_range_remap(const FormatDescription& a, const FormatDescription& b);

}  // namespace h264
