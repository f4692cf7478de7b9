/*
 * Allocates, hands out, pads and exports the sample buffers of rebuilt pictures. Setting up for an
 * SPS fixes one shape for all pictures and allocates just the grey one; the others get their
 * memory when a free number is first taken, and keep it for later pictures with that number. Sizes
 * and strides count samples, so byte offsets are scaled by sample_bytes, which follows the luma
 * bit depth.
 */
#include "reencode/refs/picture_store.h"

#include <algorithm>
#include <cstring>

namespace h264 {
namespace {

constexpr int kLumaBorder = 32, kChromaBorder = 16;

ReencodePlane plane_shape(int width, int height, int border) {
  return {.stride = width + 2 * border, .max_x = width - 1, .max_y = height - 1, .border = border};
}

// With a row above and one below, into which vector loads may reach.
size_t plane_samples(const ReencodePlane& plane) { return size_t(plane.stride) * (plane.max_y + 3); }

template <class Pel>
void extend_rows(const ReencodePlane& plane, PictureStructure structure) {
  // A field touches just its own rows, every second one from 0 or 1, so the other field's borders
  // stay as they are.
  for (void* origin : {plane.dec, plane.rec})
    for (int y = structure == kBottomField; y <= plane.max_y; y += structure == kFrame ? 1 : 2) {
      Pel* row = static_cast<Pel*>(origin) + y * plane.stride;
      std::fill_n(row - plane.border, plane.border, row[0]);
      std::fill_n(row + plane.max_x + 1, plane.border, row[plane.max_x]);
    }
}

}  // namespace

bool ReencodePictureStore::reencode_alloc_picture_buffers(const SpsValues& sps) {
  const int width = 16 * pic_width_in_mbs(sps), height = 16 * frame_height_in_mbs(sps);
  shape_.plane[0] = plane_shape(width, height, kLumaBorder);
  // Chroma format 1 halves the height and 2 keeps it; the width is halved in both.
  shape_.plane[1] = shape_.plane[2] =
      plane_shape(width / 2, height / 2 * sps.chroma_format_idc, kChromaBorder);
  bit_depth_ = 8 + sps.bit_depth_luma_minus8;
  pictures_ = {};
  if (!allocate(grey_, 1)) return false;
  AlignedBuffer<u8>& samples = grey_.samples;
  // Mid-grey is 512 at 10 bits. The fill covers the borders too, so this picture needs no
  // extending.
  if (bit_depth_ > 8)
    std::fill_n(reinterpret_cast<u16*>(samples.data()), samples.size() / 2, u16(1 << (bit_depth_ - 1)));
  else
    std::ranges::fill(samples, u8{128});
  return true;
}

bool ReencodePictureStore::allocate(Picture& picture, int copies) const {
  size_t samples = 0;
  for (const ReencodePlane& plane : shape_.plane) samples += plane_samples(plane);
  if (!picture.samples.allocate(copies * samples * sample_bytes(), allocator_)) return false;
  picture.view = shape_;
  u8* start = picture.samples.data();
  for (ReencodePlane& plane : picture.view.plane) {
    // The origin skips the spare row above and the left border. All dec planes come first and the
    // rec planes follow in the second copy; with a single copy both pointers meet.
    u8* origin = start + (plane.stride + plane.border) * sample_bytes();
    plane.dec = origin;
    plane.rec = origin + (copies - 1) * samples * sample_bytes();
    start += plane_samples(plane) * sample_bytes();
  }
  return true;
}

i32 ReencodePictureStore::reencode_take_picture(const ReencodeRefContext& refs) {
  // There is one picture more than reference stores, so a number is free. Until the picture is
  // marked, asking again gives the same number.
  i32 number = 0;
  while (is_referenced(refs, number)) ++number;
  Picture& picture = pictures_[number];
  return picture.samples || allocate(picture, 2) ? number : kNoPicture;
}

void ReencodePictureStore::reencode_extend_borders(i32 number, PictureStructure structure) {
  for (const ReencodePlane& plane : pictures_[number].view.plane)
    (bit_depth_ > 8 ? extend_rows<u16> : extend_rows<u8>)(plane, structure);
}

const void* ReencodePictureStore::reencode_export_picture(i32 number, int width, int height) {
  // Two samples per pixel suffice for 4:2:2, where both chroma planes together are as large as
  // luma.
  const size_t most = size_t{2} * width * height * sample_bytes();
  if (export_.size() < most && !export_.allocate(most, allocator_)) throw std::bad_alloc();
  const ReencodePlane& luma = shape_.plane[0];
  u8* to = export_.data();
  for (const ReencodePlane& plane : pictures_[number].view.plane) {
    const size_t row_bytes = (plane.max_x == luma.max_x ? width : width / 2) * sample_bytes();
    const int rows = plane.max_y == luma.max_y ? height : height / 2;
    const u8* from = static_cast<const u8*>(plane.rec);
    for (int y = 0; y < rows; ++y, from += plane.stride * sample_bytes(), to += row_bytes)
      std::memcpy(to, from, row_bytes);
  }
  return export_.data();
}

}  // namespace h264
