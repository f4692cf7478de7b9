// The deblocking of a re-encoded picture. Both reconstructions are filtered alike, with the quantisers and
// the coded blocks of the output.
#pragma once

#include "deblock/deblock.h"
#include "reencode/mb/slice.h"

namespace h264 {

// What the filter needs of a slice, which is gone by the time it runs.
DeblockSlice deblock_slice_of(const PictureState& picture, const ReencodeSliceContext& slice);

// slices: all of the picture, in order.
void reencode_deblock_picture(const PictureState& picture, std::span<const DeblockSlice> slices,
                              Wavefront& rows);

}  // namespace h264
