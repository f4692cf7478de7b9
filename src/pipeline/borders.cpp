/*
 * Repeats the outermost samples of a plane beyond its edges. The two picture functions turn each
 * plane's geometry into a BorderArea, and pad_plane chooses the sample type and skips absent or
 * empty planes.
 */
#include "pipeline/borders.h"

#include <algorithm>

namespace h264 {

template <class Pel>
void pad_plane_borders(Pel* origin, int stride, const BorderArea& a) {
  Pel* row = origin;
  // The sides come first: the rows above and below copy the full padded length, which fills the
  // corners too.
  for (int y = 0; y < a.height; ++y, row += stride) {
    std::fill_n(row - a.left, a.left, row[0]);
    std::fill_n(row + a.width, a.right, row[a.width - 1]);
  }
  const int length = a.left + a.width + a.right;
  const Pel* first = origin - a.left;
  // The loop left row one stride behind the last row. Without any rows this would point before the
  // plane, so the height must be positive.
  const Pel* last = row - stride - a.left;
  for (int y = 1; y <= a.above; ++y) std::copy_n(first, length, origin - a.left - i64{y} * stride);
  for (int y = 0; y < a.below; ++y) std::copy_n(last, length, row - a.left + i64{y} * stride);
}

template void pad_plane_borders(u8*, int, const BorderArea&);
template void pad_plane_borders(u16*, int, const BorderArea&);

namespace {

void pad_plane(void* origin, const BorderArea& area, int stride, bool deep) {
  if (!origin || area.width <= 0 || area.height <= 0) return;
  if (deep)
    pad_plane_borders(static_cast<u16*>(origin), stride, area);
  else
    pad_plane_borders(static_cast<u8*>(origin), stride, area);
}

}  // namespace

void pad_picture_borders(const DpbPicture& picture, bool deep, int first_row, int end_row) {
  // A field takes every second line: double the stride, half the height.
  const int field = picture.flags & kPicFrame ? 0 : 1;
  const int rows = (picture.luma->aligned_height >> field) / 16;
  const auto pad = [&](void* origin, const PlaneGeometry& g, bool deep_plane) {
    if (!origin) return;
    // Dividing by the macroblock rows suits each chroma format: with 68 rows, 1088 luma lines give
    // 16 and 544 chroma lines give 8.
    const int p = g.padding, stride = g.stride << field, row_height = (g.aligned_height >> field) / rows;
    const BorderArea area{
        g.aligned_width,        (end_row - first_row) * row_height, p, p, first_row == 0 ? p : 0,
        end_row == rows ? p : 0};
    // The offset counts samples, and the shift doubles it to bytes for deep planes.
    pad_plane(static_cast<u8*>(origin) + (i64{first_row} * row_height * stride << deep_plane), area, stride,
              deep_plane);
  };
  pad(picture.planes.origin[0], *picture.luma, deep);
  pad(picture.aux, *picture.luma, false);
  pad(picture.planes.origin[1], *picture.chroma, deep);
  pad(picture.planes.origin[2], *picture.chroma, deep);
}

void pad_source_borders(const SamplePlanes& planes, const PlaneGeometry& luma, const PlaneGeometry& chroma,
                        bool deep) {
  for (int i = 0; i < 3; ++i) {
    const PlaneGeometry& g = i == 0 ? luma : chroma;
    // The gap up to the aligned size is added to the padding: 1080 lines aligned to 1088 with a
    // padding of 32 need 40 below.
    const int right = g.aligned_width - g.width + g.padding, below = g.aligned_height - g.height + g.padding;
    pad_plane(planes.origin[i], {g.width, g.height, g.padding, right, g.padding, below}, g.stride, deep);
  }
}

}  // namespace h264
