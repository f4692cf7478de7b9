// Replicated samples round a plane, which motion vectors may point into.
#pragma once

#include "records/picture.h"

namespace h264 {

// Rows and columns to fill on each side of a picture.
struct BorderArea {
  int width = 0, height = 0;  // of the samples that stay as they are
  int left = 0, right = 0, above = 0, below = 0;
};

template <class Pel>
void pad_plane_borders(Pel* origin, int stride, const BorderArea& area);

// A reconstructed frame or field: whole macroblocks are coded, so the border starts behind the aligned size.
// Pads beside the macroblock rows from `first_row` to before `end_row`, and above and below the outermost
// ones.
void pad_picture_borders(const DpbPicture& picture, bool deep, int first_row, int end_row);

// A source picture: the border starts behind the real size and fills the last macroblocks too.
void pad_source_borders(const SamplePlanes& planes, const PlaneGeometry& luma, const PlaneGeometry& chroma,
                        bool deep);

}  // namespace h264
