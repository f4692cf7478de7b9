// Which pictures are references (clause 8.2.5, without gaps in frame_num). For each frame or field:
//
//   reencode_set_current_picture, reencode_init_ref_lists for each slice, reencode_mark_references.
//
// A picture is known by a number that its owner chooses, the same for both fields of a pair. The number is
// free again once is_referenced says no. A fresh context has no references.
#pragma once

#include "reencode/refs/picture_order.h"

namespace h264 {

inline constexpr i32 kNoPicture = -1;

// A frame or a pair of fields; free while none of its fields is marked.
struct ReencodeFrameStore {
  i32 picture = kNoPicture;
  i32 frame_num = 0;
  i32 long_term_frame_idx = 0;
  OrderCounts counts;                // both the first field's until the second one is marked
  u8 short_term = 0, long_term = 0;  // the marked fields: PictureStructure

  bool used() const { return short_term | long_term; }
  u8 marked(bool as_long_term) const { return as_long_term ? long_term : short_term; }
};

struct ReencodeRefContext {
  std::array<ReencodeFrameStore, kMaxReferenceFrames> stores;

  // The current frame or field.
  i32 picture = kNoPicture;
  i32 frame_num = 0;
  i32 max_frame_num = 0;
  PictureStructure structure = kFrame;
  OrderCounts counts;

  i32 frame_num_wrap(const ReencodeFrameStore& store) const {
    return store.frame_num - (store.frame_num > frame_num ? max_frame_num : 0);
  }
  i32 curr_pic_num() const { return structure == kFrame ? frame_num : 2 * frame_num + 1; }
};

void reencode_set_current_picture(ReencodeRefContext& refs, const ReencodeSliceHeader& slice,
                                  OrderCounts counts, i32 picture);

// Marks with any slice of the current frame or field. Returns whether that had operation 5. Operations on
// pictures that aren't there do nothing; a stream that keeps more frames than it declares loses the oldest.
bool reencode_mark_references(ReencodeRefContext& refs, const ReencodeSliceHeader& slice);

bool is_referenced(const ReencodeRefContext& refs, i32 picture);

// The reference with a PicNum or LongTermPicNum (clause 8.2.4.1): the index of its store, -1 for none.
struct NumberedReference {
  int store;
  PictureStructure fields;
};
NumberedReference find_reference(const ReencodeRefContext& refs, i32 number, bool long_term);

}  // namespace h264
