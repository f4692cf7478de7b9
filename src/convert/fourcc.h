// The colour formats that a host may name by a FOURCC, and how their planes lie in one buffer.
#pragma once

#include "runtime/types.h"

namespace h264 {

enum class ColourModel : u8 { Yuv, Rgb, Xyz };

enum class ChromaLayout : u8 { Luma, C420, C422, C444, C211, C410Pair, C411, C410 };

enum class PlaneOrder : u8 {
  Packed,   // one plane
  Pairs,    // luma, then Cb and Cr samples in turn
  CrFirst,  // three planes; RGB and XYZ formats count here too, for their order is their own
  CbFirst,
  CrFirstTall,  // chroma planes as wide as the luma plane, starting at multiples of 16 rows
  CbFirstTall,
  CrFirstBeside,  // chroma planes side by side, with the stride of the luma plane
  CbFirstBeside,
  WithAlpha,  // four planes of one size
};

struct FourccLayout {
  u32 fourcc;
  ColourModel model;
  u8 depth;  // bits a sample
  ChromaLayout chroma;
  u8 bits_per_pixel;
  u8 pixel_group;  // the width is a multiple of it
  PlaneOrder order;
  u8 format;  // PixelFormat of the converter
};

inline constexpr int kFourccCount = 139;
extern const FourccLayout FourccLayoutTable[kFourccCount];

// The characters' code, the first one in the lowest byte.
constexpr u32 fourcc(const char (&text)[5]) {
  u32 code = 0;
  for (int i = 3; i >= 0; --i) code = code << 8 | static_cast<u8>(text[i]);
  return code;
}

const FourccLayout* find_fourcc(u32 code);  // null: not in the table

// A picture of this size and format can be described: 0, else 1.
int check_input_fourcc(u32 width, u32 height, u32 code);

// Planes of a picture in one buffer. Sizes and offsets in bytes.
struct PlaneLayout {
  i32 width = 0, height = 0;
  u32 fourcc = 0;
  i32 plane_count = 0;
  i32 stride[4] = {};
  i64 offset[4] = {};
  i64 size = 0;
  i32 plane_height[4] = {};  // rows; the converter has its own
};

// stride: of plane 0, 0 for the format's own. Returns 0, or 1 for a format or size without a layout.
int describe_frame_planes(u32 code, i32 width, i32 height, i32 stride, PlaneLayout& layout);

}  // namespace h264
