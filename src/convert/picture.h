// One picture of a conversion, and what the converter knows about its format.
#pragma once

#include "convert/fourcc.h"
#include "convert/pixel_format.h"

namespace h264 {

// Results of every operation of the converter.
enum ConvertResult : int {
  kConverted = 0,
  kConvertNoMemory = 1,
  kConvertBadArgument = 2,
  kConvertNoRoute = 3
};

enum PictureDescriptorFlag : u32 { kProgressive = 1, kFullRange = 4 };

// The codes with which the chromaticities, or kr and kb, are the caller's own.
inline constexpr u32 kCustomPrimaries = 4, kCustomMatrix = 3;

struct PictureDescriptor {
  PixelFormat format = kNoFormat;
  u32 width = 0, height = 0;
  i32 stride[4] = {};                     // bytes
  u8* plane[4] = {};                      // YUV: Y, Cr, Cb; RGB and XYZ in the order of their names
  u32 extend_left = 0, extend_right = 0;  // columns of a source outside its own that are converted too
  u32 primaries = 0;
  float chromaticity[8] = {};  // x and y of red, green, blue and white
  u32 transfer = 0;
  u32 matrix = 0;
  float kr = 0, kb = 0;
  // Luma vertical, horizontal, two more; the same for chroma. -0.5 to 0.5.
  float sample_position[8] = {};
  u32 flags = 0;

  void set_flag(PictureDescriptorFlag flag, bool on) { flags = on ? flags | flag : flags & ~flag; }
};

// A picture as the host hands it over, planes in the order of its FOURCC.
struct PictureInput {
  u32 width = 0, height = 0;
  u32 fourcc = 0;
  u8* plane[3] = {};
  i32 stride[3] = {};
};

PixelFormat cc_fourcc_to_format(u32 code);
int cc_init_picture(PictureDescriptor& picture, const PictureInput& input);
// The same for a picture in one buffer.
int cc_init_picture_at(PictureDescriptor& picture, u8* base, const PlaneLayout& input);
// Sets chromaticities and coefficients from their codes.
void cc_resolve_colour_description(PictureDescriptor& picture);

}  // namespace h264
