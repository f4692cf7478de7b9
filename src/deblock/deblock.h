// The deblocking filter of clause 8.7: one coded picture, in place, rows of macroblocks in parallel.
//
// It reads the macroblock records while the slices are written from them, and writes nothing into them.
#pragma once

#include <span>

#include "records/picture.h"
#include "runtime/wavefront.h"

namespace h264 {

// disable_deblocking_filter_idc
enum DeblockMode : i32 { kFilterAll, kFilterNothing, kFilterWithinSlices };

// What a slice says of the edges that its macroblocks own: those inside them, left of them and above them.
struct DeblockSlice {
  i32 slice_type = 0;  // SliceType
  i32 mode = kFilterAll;
  i32 filter_offset_a = 0, filter_offset_b = 0;

  // The same number for the same frame or field, in every slice of the picture, and never 0.
  void set_reference(int list_set, int list, int ref_idx, u32 id) { ids_[list_set][list][ref_idx + 1] = id; }
  // 0 for the index -1.
  u32 reference(int list_set, int list, int ref_idx) const { return ids_[list_set][list][ref_idx + 1]; }

 private:
  u32 ids_[3][2][33] = {};
};

struct DeblockPicture {
  const DeblockSlice& slice_of(const MbRecord& mb) const { return slices[slices.size() > 1 ? mb.slice : 0]; }

  std::span<const DeblockSlice> slices;  // by MbRecord::slice, or one that holds for all
  const MbRecord* mbs = nullptr;         // by macroblock address
  i32 mb_width = 0, mb_height = 0;       // of the picture: a field has half the rows of a frame
  bool mbaff = false;
  i32 chroma_format = 1;  // chroma_format_idc
  i32 chroma_qp_offset[2] = {};
  i32 bit_depth = 8;
  SamplePlanes planes;                     // first sample of the picture's own lines
  i32 luma_stride = 0, chroma_stride = 0;  // samples from one of its lines to the next
  SimdTier tier = SimdTier::Sse2;
};

// In MBAFF frames a row is one of pairs. It changes the last lines of the row above, which must be filtered.
void deblock_row(const DeblockPicture& picture, int row);

// All rows from `first_row` on. `rows` has room for mb_height rows. `pool` may be null.
void deblock_picture(const DeblockPicture& picture, Wavefront& rows, SharedThreadPool* pool, int participants,
                     int first_row = 0);

}  // namespace h264
