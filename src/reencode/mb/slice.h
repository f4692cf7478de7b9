// The loop over the macroblocks of a slice.
#pragma once

#include "reencode/mb/qp_tables.h"
#include "reencode/mb/records.h"

namespace h264 {

// What the slices of a picture and its filter share.
struct PictureState : ReencodePictureContext {
  SimdTier tier = SimdTier::Portable;
  int mb_width = 0, mb_height = 0;  // a field has half the rows of a frame
  MbRecord* records = nullptr;      // as the output has them; by address, like the next
  FineMotion* fine = nullptr;
  QpTables qp_tables;

  bool is_field() const { return structure != kFrame; }
  bool mbaff() const { return sps->mb_adaptive_frame_field_flag && !is_field(); }
  int depth() const { return 8 + sps->bit_depth_luma_minus8; }
};

// number: of the slice in its picture. False when a record is out of range.
[[nodiscard]] bool reencode_slice(const PictureState& picture, ReencodeSliceContext& slice, u32 number,
                                  BitWriter& writer);

}  // namespace h264
