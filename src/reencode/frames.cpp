#include "reencode/frames.h"

#include <algorithm>
#include <cstdlib>

namespace h264 {
namespace {

constexpr i64 kFarthest = 1 << 24;  // fields: keeps the sums of a damaged stream in range

u32 flags_of(const ReencodeSliceHeader& slice, bool first) {
  u32 flags = !slice.field_pic_flag ? kPicFrame : slice.bottom_field_flag ? kPicBottom : kPicTop;
  if (slice.field_pic_flag && first) flags |= kPicFirstField;
  if (slice.is_reference()) flags |= kPicReference;
  if (slice.idr()) flags |= kPicIdr;
  return flags;
}

}  // namespace

i32 picture_type_of(const SliceHeaderValues& slice) {
  constexpr i32 kBySliceType[] = {kPictureP, kPictureB, kPictureI, kPictureP, kPictureI};
  return kBySliceType[slice.slice_type];
}

OrderCounts FrameDescriber::add_picture(const InputSlice& slice, ReencodedFrame& frame) {
  const ReencodeSliceHeader& header = slice.header;
  const bool first = frame.picture_count == 0;
  ReencodeAccessUnitInfo& picture = frame.picture[frame.picture_count++];
  picture = {picture_type_of(header), flags_of(header, first)};
  if (first) {
    frame.number = slice.frame_number;
    frame.tag = slice.unit.tag;
  }
  OrderCounts counts;
  if (!slice.header_fault) {
    picture.qp = header.slice_qp();
    counts = reencode_decode_poc(poc_, header);
    const i32 order_count = header.unmarks_all() ? 0 : counts.of(header.structure());
    if (!first) fields_share_count_ = order_count == last_count_;
    if (order_count % 2 && (!header.field_pic_flag || fields_share_count_)) counts_frames_ = true;
    if (first) {
      place_in_display_order(header, order_count, frame);
      last_count_ = order_count;
      last_tag_ = frame.tag;
    }
  }
  if (first && fields_since_base_) *fields_since_base_ += 2;
  return counts;
}

void FrameDescriber::place_in_display_order(const ReencodeSliceHeader& slice, i32 order_count,
                                            ReencodedFrame& frame) {
  if (slice.idr() && sps_ != *slice.sps) {
    sps_ = *slice.sps;
    counts_frames_ = counts_fields_ = false;
    fields_since_base_.reset();  // another stream: what was before tells nothing of this one
  }
  const bool starts = !fields_since_base_ || slice.idr() || slice.unmarks_all();
  // What is shown before the first picture comes behind it: the sequence before tells whether to expect any.
  const bool may_be_led = !fields_since_base_ || first_shown_ < start_;
  if (starts) {
    latest_.fill(order_count);
    fields_since_base_ = 0;
    start_ = first_shown_ = order_count;
  }
  first_shown_ = std::min(first_shown_, order_count);
  const auto fields_from_start = [&](i32 count) { return (i64{count} - start_) << counts_frames_; };
  frame.leads = order_count < start_;
  frame.leading_fields = static_cast<i32>(std::min(-fields_from_start(first_shown_), kFarthest));
  if (order_count < 0 && poc_offset_ == 0)
    poc_offset_ = static_cast<i32>(std::min(-i64{order_count}, kFarthest));
  frame.poc_offset = poc_offset_;
  // Those of type 2 are shown as they come, though their counts may rise unevenly.
  frame.waiting = 0;
  if (slice.sps->pic_order_cnt_type != 2) {
    frame.display_lead = static_cast<i32>(
        std::clamp(fields_from_start(order_count) - *fields_since_base_, -kFarthest, kFarthest));
    counts_fields_ |=
        *fields_since_base_ > 2 * kMaxReferenceFrames ||
        (!starts && std::abs(i64{frame.tag} - last_tag_) <= std::abs(i64{order_count} - last_count_));
    frame.waiting = starts ? may_be_led : count_waiting(order_count, frame.leading_fields);
  }
  frame.reordering = reordering_ = std::max(reordering_, -frame.display_lead - frame.leading_fields);
}

// All of the sequence while more are to lead it; then those behind the first gap in the order counts. Until
// it is clear by how much these rise, any step may be a gap.
i32 FrameDescriber::count_waiting(i32 order_count, i32 leading_fields) {
  if (order_count > latest_.back()) {
    latest_.back() = order_count;
    std::sort(latest_.rbegin(), latest_.rend());
  }
  i32 waiting = kMaxReferenceFrames;
  if (leading_fields > *fields_since_base_) return std::min(leading_fields / 2, waiting);
  const i32 step = counts_fields_ && !counts_frames_ ? 2 : 1;
  while (waiting > 0 && i64{latest_[waiting - 1]} - latest_[waiting] <= step) --waiting;
  return waiting;
}

}  // namespace h264
