// Picture order counts (clause 8.2.1), and the check that no frame_num is missing.
#pragma once

#include <algorithm>

#include "reencode/syntax/slice_parser.h"

namespace h264 {

struct OrderCounts {
  i32 top = 0, bottom = 0;  // of a field picture: both its own

  i32 of(PictureStructure structure) const {
    return structure == kFrame ? std::min(top, bottom) : structure == kTopField ? top : bottom;
  }
};

// What the next picture's counts start from. A fresh one begins a stream, also at an I picture that isn't
// IDR.
struct ReencodePocState {
  i32 prev_pic_order_cnt_msb = 0, prev_pic_order_cnt_lsb = 0;
  i32 prev_frame_num = 0, prev_frame_num_offset = 0;
  i32 prev_ref_frame_num = -1;  // none yet
};

// Once for each frame or field, with one of its slices: the counts in force while it is decoded.
OrderCounts reencode_decode_poc(ReencodePocState& state, const ReencodeSliceHeader& slice);

// What marking operation 5 makes of a picture's counts once it is decoded.
OrderCounts rebased_counts(OrderCounts counts);

// Ask before reencode_decode_poc.
bool has_frame_num_gap(const ReencodePocState& state, const ReencodeSliceHeader& slice);

}  // namespace h264
