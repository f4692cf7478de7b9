/*
 * Sorts slices into pictures by comparing each header with the last one added. The place method
 * only answers, while add also stores the slice, so slices must be added in stream order. An
 * unreadable slice can be judged only by its first macroblock.
 */
#include "reencode/syntax/picture_boundary.h"

namespace h264 {
namespace {

// Redundant slices and those of other colour planes start at macroblock 0 again within the same
// picture.
bool covers_first_mb(const ReencodeSliceHeader& slice) {
  return slice.first_mb_in_slice == 0 && slice.colour_plane_id == 0 && slice.redundant_pic_cnt == 0;
}

}  // namespace

PictureBoundary::Identity::Identity(const ReencodeSliceHeader& s)
    : frame_num(s.frame_num),
      structure(s.structure()),
      reference(s.is_reference()),
      idr(s.idr()),
      idr_pic_id(s.idr_pic_id),
      order{s.pic_order_cnt_lsb, s.delta_pic_order_cnt_bottom, s.delta_pic_order_cnt[0],
            s.delta_pic_order_cnt[1]} {}

// Clauses 3.29 and 3.30. Marking operation 5 leaves the first field with frame_num 0.
bool PictureBoundary::completes_pair(const ReencodeSliceHeader& slice) const {
  // Opposite parities combine to kFrame; equal ones give 0.
  if (!in_first_field() || (last_->structure ^ slice.structure()) != kFrame) return false;
  if (slice.is_reference() != last_->reference || slice.idr() || slice.unmarks_all()) return false;
  return slice.frame_num == (unmarked_all_ ? 0 : last_->frame_num);
}

SlicePlace PictureBoundary::place(const ReencodeSliceHeader& slice) const {
  // After an unreadable start there is nothing to compare with, so the next slice joins that
  // picture unless it covers macroblock 0 itself.
  const bool alike = last_ ? *last_ == Identity(slice) : has_first_mb_;
  if (alike && !(has_first_mb_ && covers_first_mb(slice))) return SlicePlace::kSamePicture;
  return completes_pair(slice) ? SlicePlace::kSecondField : SlicePlace::kNewPicture;
}

SlicePlace PictureBoundary::add(const ReencodeSliceHeader& slice) {
  const SlicePlace found = place(slice);
  if (found != SlicePlace::kSamePicture) {
    has_first_mb_ = false;
    in_second_field_ = found == SlicePlace::kSecondField;
  }
  last_ = Identity(slice);
  unmarked_all_ = slice.unmarks_all();
  has_first_mb_ |= covers_first_mb(slice);
  return found;
}

SlicePlace PictureBoundary::add_unreadable(i32 first_mb_in_slice) {
  if (first_mb_in_slice) return SlicePlace::kSamePicture;
  // Forgetting the last field also keeps a later one from pairing with it.
  reset();
  has_first_mb_ = true;
  return SlicePlace::kNewPicture;
}

}  // namespace h264
