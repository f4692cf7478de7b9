/*
 * Fills picture descriptors from a host's plane pointers or from one buffer with offsets, and
 * turns colour codes into numbers. Both initialisers reset the descriptor, look up the FOURCC,
 * copy the planes and then put Cr before Cb, the order the descriptor promises. When the FOURCC is
 * unknown they fail after the reset, so the old contents are gone. Colour codes are resolved by a
 * separate call, which has to come after the caller has set them, since the reset returns them to
 * 0.
 */
#include "convert/picture.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace h264 {
namespace {

// Indexed by the primaries code; each row holds x and y of red, green, blue and white. The empty
// row keeps the place of kCustomPrimaries, so that the codes after it find their own rows.
constexpr float kPrimaries[9][8] = {
    {0.64f, 0.33f, 0.30f, 0.60f, 0.15f, 0.06f, 0.3127f, 0.3290f},        // BT.709
    {0.67f, 0.33f, 0.21f, 0.71f, 0.14f, 0.08f, 0.3101f, 0.3161f},        // BT.470 System M
    {0.64f, 0.33f, 0.29f, 0.60f, 0.15f, 0.06f, 0.3127f, 0.3290f},        // BT.470 System B, G
    {0.63f, 0.34f, 0.31f, 0.595f, 0.155f, 0.07f, 0.3127f, 0.3290f},      // SMPTE 170M
    {},                                                                  // the caller's
    {0.708f, 0.292f, 0.170f, 0.797f, 0.131f, 0.046f, 0.3127f, 0.3290f},  // BT.2020
    {0.68f, 0.32f, 0.265f, 0.69f, 0.15f, 0.06f, 0.314f, 0.351f},         // DCI-P3
    {0.68f, 0.32f, 0.265f, 0.69f, 0.15f, 0.06f, 0.3127f, 0.3290f},       // P3, white of D65
    {0.63f, 0.34f, 0.295f, 0.605f, 0.155f, 0.077f, 0.3127f, 0.3290f},    // EBU Tech 3213
};

// kr and kb, indexed by the matrix code. The empty row is kCustomMatrix.
constexpr float kCoefficients[7][2] = {{0.2126f, 0.0722f}, {0.2991f, 0.1145f}, {0.2124f, 0.0866f}, {},
                                       {0.2627f, 0.0593f}, {0.2126f, 0.0722f}, {0.30f, 0.11f}};

bool is_video_range(u32 code) {
  constexpr u32 kCodes[] = {fourcc("R32C"), fourcc("argb"), fourcc("UyVy"), fourcc("YuYv"), fourcc("R24C")};
  return std::find(std::begin(kCodes), std::end(kCodes), code) != std::end(kCodes);
}

void clear_picture(PictureDescriptor& picture, u32 width, u32 height, u32 code) {
  picture = {};
  picture.width = width;
  picture.height = height;
  std::fill(std::begin(picture.sample_position), std::end(picture.sample_position), 0.5f);
  // Progressive until the caller says otherwise: the flags are 1 for a code in the list above and
  // 5 for the others.
  picture.flags = kProgressive | (is_video_range(code) ? 0u : u32{kFullRange});
}

void put_cr_first(PictureDescriptor& picture, const FourccLayout& f) {
  if (f.order != PlaneOrder::CbFirst && f.order != PlaneOrder::CbFirstTall &&
      f.order != PlaneOrder::CbFirstBeside)
    return;
  // Pointer and stride move together, as the two chroma planes may have different strides.
  std::swap(picture.plane[1], picture.plane[2]);
  std::swap(picture.stride[1], picture.stride[2]);
}

int plane_count(const FourccLayout& f) {
  return f.order == PlaneOrder::Packed ? 1 : f.order == PlaneOrder::Pairs ? 2 : 3;
}

}  // namespace

PixelFormat cc_fourcc_to_format(u32 code) {
  const FourccLayout* f = find_fourcc(code);
  return f ? f->format : kNoFormat;
}

int cc_init_picture(PictureDescriptor& picture, const PictureInput& input) {
  clear_picture(picture, input.width, input.height, input.fourcc);
  picture.format = cc_fourcc_to_format(input.fourcc);
  if (picture.format == kNoFormat) return kConvertBadArgument;
  // Cannot be null here: an unknown code has already returned through kNoFormat.
  const FourccLayout& f = *find_fourcc(input.fourcc);
  for (int i = 0; i < plane_count(f); ++i) {
    picture.plane[i] = input.plane[i];
    picture.stride[i] = input.stride[i];
  }
  put_cr_first(picture, f);
  return kConverted;
}

int cc_init_picture_at(PictureDescriptor& picture, u8* base, const PlaneLayout& input) {
  // Checked before the reset, so a null base leaves the descriptor as it was.
  if (!base) return kConvertBadArgument;
  clear_picture(picture, input.width, input.height, input.fourcc);
  picture.format = cc_fourcc_to_format(input.fourcc);
  if (picture.format == kNoFormat) return kConvertBadArgument;
  // The descriptor has room for four planes, so a larger count is cut.
  for (int i = 0; i < std::min(input.plane_count, 4); ++i) {
    picture.plane[i] = base + input.offset[i];
    picture.stride[i] = input.stride[i];
  }
  put_cr_first(picture, *find_fourcc(input.fourcc));
  return kConverted;
}

void cc_resolve_colour_description(PictureDescriptor& picture) {
  if (picture.matrix != kCustomMatrix) {
    // A code beyond the table is treated as row 0: matrix 9 gives kr 0.2126 and kb 0.0722. The
    // code itself stays 9, unlike the transfer code below, which is overwritten.
    const u32 row = picture.matrix < std::size(kCoefficients) ? picture.matrix : 0;
    picture.kr = kCoefficients[row][0];
    picture.kb = kCoefficients[row][1];
  }
  if (picture.transfer == 6 || picture.transfer > 9) picture.transfer = 0;
  if (picture.primaries != kCustomPrimaries) {
    const u32 row = picture.primaries < std::size(kPrimaries) ? picture.primaries : 0;
    std::copy(std::begin(kPrimaries[row]), std::end(kPrimaries[row]), picture.chromaticity);
  }
}

}  // namespace h264
