// Legal counts fit 32 bits. Sums are wider and then cut, so that those of a damaged stream merely wrap.
#include "reencode/refs/picture_order.h"

#include <numeric>

namespace h264 {
namespace {

// A field's count fills both members, so OrderCounts::of gives it for whichever structure is
// asked.
OrderCounts counts_of(const ReencodeSliceHeader& slice, i64 top, i64 bottom) {
  return {static_cast<i32>(slice.structure() == kBottomField ? bottom : top),
          static_cast<i32>(slice.structure() == kTopField ? top : bottom)};
}

// Clause 8.2.1.1.
OrderCounts counts_from_lsb(ReencodePocState& state, const ReencodeSliceHeader& slice) {
  const i32 max_lsb = 16 << slice.sps->log2_max_pic_order_cnt_lsb_minus4;
  const i32 lsb = slice.pic_order_cnt_lsb;
  const i64 step = i64{lsb} - state.prev_pic_order_cnt_lsb;
  i64 msb = state.prev_pic_order_cnt_msb;
  // The lsb takes the shorter way round: with max_lsb 16, going from 14 to 2 is a step of -12, so
  // msb grows by 16 and the count goes from 14 to 18.
  if (step <= -max_lsb / 2) msb += max_lsb;
  if (step > max_lsb / 2) msb -= max_lsb;
  // Later counts are measured from the last reference, so other pictures leave these two alone.
  if (slice.is_reference()) {
    state.prev_pic_order_cnt_msb = static_cast<i32>(msb);
    state.prev_pic_order_cnt_lsb = lsb;
  }
  return counts_of(slice, msb + lsb, msb + lsb + slice.delta_pic_order_cnt_bottom);
}

// Clause 8.2.1.2. `frame`: FrameNumOffset + frame_num.
OrderCounts counts_from_cycle(const ReencodeSliceHeader& slice, i64 frame) {
  const SpsValues& sps = *slice.sps;
  const i32 length = sps.num_ref_frames_in_pic_order_cnt_cycle;
  auto sum = [&](i64 count) {
    return std::accumulate(sps.offset_for_ref_frame, sps.offset_for_ref_frame + count, i64{0});
  };
  const i64 last = frame - !slice.is_reference() - 1;  // absFrameNum - 1
  i64 expected = slice.is_reference() ? 0 : sps.offset_for_non_ref_pic;
  // With offsets 4 and 6, a reference at frame 5 has last 4: two full cycles of 10 plus the first
  // offset make 24. At frame 0 last is negative and nothing is added.
  if (length && last >= 0) expected += last / length * static_cast<i32>(sum(length)) + sum(last % length + 1);
  const i64 top = expected + slice.delta_pic_order_cnt[0];
  return counts_of(slice, top, top + sps.offset_for_top_to_bottom_field + slice.delta_pic_order_cnt[1]);
}

// Clause 8.2.1.3.
OrderCounts counts_from_frame_num(const ReencodeSliceHeader& slice, i64 frame) {
  // Frame 3 gives 6 for a reference and 5 for another picture.
  const i64 count = slice.idr() ? 0 : 2 * frame - !slice.is_reference();
  return counts_of(slice, count, count);
}

}  // namespace

OrderCounts reencode_decode_poc(ReencodePocState& state, const ReencodeSliceHeader& slice) {
  if (slice.idr()) state = {};
  // A frame_num below the last picture's has wrapped: with a maximum of 16, going from 15 to 0
  // gives frame 16. This needs the old prev_frame_num, so it comes before the update.
  const i32 wrap = state.prev_frame_num > slice.frame_num ? max_frame_num(*slice.sps) : 0;
  state.prev_frame_num_offset = static_cast<i32>(i64{state.prev_frame_num_offset} + wrap);
  state.prev_frame_num = slice.frame_num;
  if (slice.is_reference()) state.prev_ref_frame_num = slice.frame_num;

  const i64 frame = i64{state.prev_frame_num_offset} + slice.frame_num;
  const i32 type = slice.sps->pic_order_cnt_type;
  const OrderCounts counts = type == 0   ? counts_from_lsb(state, slice)
                             : type == 1 ? counts_from_cycle(slice, frame)
                                         : counts_from_frame_num(slice, frame);
  // The caller still gets the counts from before operation 5, but the next picture starts from the
  // rebased ones: top 20 and bottom 19 become 1 and 0.
  if (slice.unmarks_all())
    state = {.prev_pic_order_cnt_lsb = rebased_counts(counts).top, .prev_ref_frame_num = 0};
  return counts;
}

OrderCounts rebased_counts(OrderCounts counts) {
  const i64 base = counts.of(kFrame);
  return {static_cast<i32>(counts.top - base), static_cast<i32>(counts.bottom - base)};
}

bool has_frame_num_gap(const ReencodePocState& state, const ReencodeSliceHeader& slice) {
  // Decoding a reference's count first would store its own frame_num here and hide the gap.
  if (slice.idr() || state.prev_ref_frame_num < 0) return false;
  return slice.frame_num != state.prev_ref_frame_num &&
         slice.frame_num != (state.prev_ref_frame_num + 1) % max_frame_num(*slice.sps);
}

}  // namespace h264
