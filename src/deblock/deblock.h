// The deblocking filter of clause 8.7: one coded picture, in place, rows of macroblocks in parallel.
//
// It reads the macroblock records while the slices are written from them, and writes nothing into them.
#pragma once

#include "records/picture.h"
#include "runtime/wavefront.h"

namespace h264 {

struct DeblockPicture {
  const MbRecord* mbs = nullptr;    // by macroblock address
  i32 mb_width = 0, mb_height = 0;  // of the picture: a field has half the rows of a frame
  i32 slice_type = 0;               // SliceType, that of every slice
  bool mbaff = false;
  bool field_picture = false;
  bool slice_edges = true;  // false: edges between slices stay (disable_deblocking_filter_idc 2)
  i32 filter_offset_a = 0, filter_offset_b = 0;
  i32 chroma_format = 1;  // chroma_format_idc
  i32 chroma_qp_offset[2] = {};
  i32 bit_depth = 8;
  const RefPicLists* refs = nullptr;
  SamplePlanes planes;                     // first sample of the picture's own lines
  i32 luma_stride = 0, chroma_stride = 0;  // samples from one of its lines to the next
  SimdTier tier = SimdTier::Sse2;
};

// `rows` has room for mb_height rows. `pool` may be null.
void deblock_picture(const DeblockPicture& picture, Wavefront& rows, SharedThreadPool* pool,
                     int participants);

}  // namespace h264
