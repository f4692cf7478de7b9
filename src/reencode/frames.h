// From slices to frames: what pass-through and transrating both learn from the headers.
#pragma once

#include <array>

#include "reencode/input.h"
#include "reencode/output.h"
#include "reencode/refs/picture_order.h"
#include "reencode/syntax/picture_boundary.h"

namespace h264 {

struct InputSlice {
  const InputUnit& unit;
  const ReencodeSliceHeader& header;
  Fault header_fault;  // only the NAL header, the first macroblock and the type are known then
  SlicePlace place;
  i64 frame_number;  // in decoding order, dropped frames counted
  i32 field_order;   // what FieldOrderReader told
};

// Describes the pictures of one stream, in decoding order.
class FrameDescriber {
 public:
  // With the first slice of a frame or field: adds the picture to `frame` and returns its order counts.
  OrderCounts add_picture(const InputSlice& slice, ReencodedFrame& frame);

  bool has_gap_before(const ReencodeSliceHeader& slice) const { return has_frame_num_gap(poc_, slice); }

 private:
  void place_in_display_order(const ReencodeSliceHeader& slice, i32 order_count, ReencodedFrame& frame);
  i32 count_waiting(i32 order_count, i32 leading_fields);

  ReencodePocState poc_;
  SpsValues sps_{};                       // of the last IDR picture
  bool counts_frames_ = false;            // order counts rise by 1 a frame, not by 2: a frame's was odd
  bool counts_fields_ = false;            // they rise by 2: the times rose no faster, or no odd one came
  bool fields_share_count_ = false;       // as the last pair did: an odd one is then a frame's
  i32 last_count_ = 0;                    // of the last frame or first field
  u32 last_tag_ = 0;                      // that one's
  std::optional<i64> fields_since_base_;  // in decoding order, since the sequence's first picture
  i32 start_ = 0, first_shown_ = 0;       // the order counts of that picture, and the lowest
  // The sequence's highest order counts, falling; that of its first picture fills the rest.
  std::array<i32, kMaxReferenceFrames + 1> latest_{};
  i32 reordering_ = 0;
  i32 poc_offset_ = 0;
};

// Of a slice of any type: SP counts as P, and SI as I.
i32 picture_type_of(const SliceHeaderValues& slice);

}  // namespace h264
