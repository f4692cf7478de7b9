/*
 * Keeps the motion of decoded macroblocks and finds in it the block that is co-located with a
 * quarter of a later one. keep_motion() stores a macroblock with its references resolved to
 * pictures, as indices mean nothing outside their slice. ColocatedPicture then picks the stored
 * macroblock, by address where the layouts agree and otherwise through pairs of macroblocks, which
 * frames, MBAFF frames and fields have in common.
 */
#include "avcdecoder/colocated.h"

#include <cstdlib>

#include "syntax/macroblock/mb_common.h"

namespace h264::avcdecoder {
namespace {

// Its references keep their default ref_idx of -1. It is static because ColocatedQuarter holds a
// reference to it.
constexpr ColocatedMb kIntraMb;

}  // namespace

void keep_motion(const MbRecord& mb, const ReencodeRefLists& lists, bool mbaff, ColocatedMb& kept) {
  kept.field = mb.flags & kMbField;
  for (int q = 0; q < 4; ++q) {
    const int list = mb.motion[q].ref_idx < 0;
    const i32 ref_idx = mb.motion[4 * list + q].ref_idx;
    for (int offset : kSubPartitions[kSub4x4].offset)
      kept.mv[first_block_of(q) + offset] = mb.block_mv(list, first_block_of(q) + offset);
    if (ref_idx < 0) {
      kept.reference[q] = {};
      continue;
    }
    // In a field macroblock of an MBAFF frame the index counts fields, so the entry depends on the
    // macroblock's parity too.
    const ReencodeRefListEntry entry =
        mbaff && kept.field ? lists.field_entry(list, ref_idx, mb.mb_addr & 1) : lists.entry[list][ref_idx];
    kept.reference[q] = {entry.picture, entry.structure, static_cast<i8>(ref_idx)};
  }
}

ColocatedPicture::ColocatedPicture(const PictureMotion* motion, const ReencodeRefListEntry& entry,
                                   const ReencodeSliceHeader& slice, OrderCounts current)
    : mb_width_(pic_width_in_mbs(*slice.sps)),
      field_size_(frame_size_in_mbs(*slice.sps) / 2),
      structure_(slice.structure()),
      mbaff_sequence_(slice.sps->mb_adaptive_frame_field_flag) {
  // mbs_ stays null if a field that the entry needs wasn't read to its end, and find() then
  // answers with intra.
  if (!motion || (motion->whole & entry.structure) != entry.structure) return;
  field_pair_ = motion->field_pair;
  same_layout_ = field_pair_ ? slice.field_pic_flag : !slice.field_pic_flag && !mbaff_sequence_;
  mbs_ = motion->mbs.data() + (field_pair_ ? motion->start_of(entry.structure) : 0);
  auto distance = [&](i32 count) { return std::abs(i64{count} - current.of(kFrame)); };
  nearer_field_ = distance(entry.counts.top) >= distance(entry.counts.bottom);
}

// Every picture can be seen as pairs of macroblocks that cover 32 lines of the frame: the upper and the lower
// one, or those of the top and of the bottom field.
const ColocatedMb& ColocatedPicture::half_of_pair(int column, int pair_row, int half) const {
  const int pair = pair_row * mb_width_ + column;
  if (field_pair_) return mbs_[half * field_size_ + pair];
  // MBAFF frames store the two of a pair side by side, others a row apart. With 10 macroblocks to
  // a row, column 3, pair row 1 and half 1 give 13 + 20 = 33.
  return mbs_[mbaff_sequence_ ? 2 * pair + half : pair + (pair_row + half) * mb_width_];
}

// Tables 8-6 to 8-8.
ColocatedQuarter ColocatedPicture::find_across_layouts(const MbRecord& mb, int quarter) const {
  if (!mbs_) return {kIntraMb, 0};
  const bool mbaff = mbaff_sequence_ && structure_ == kFrame;
  const int column = (mb.mb_addr >> mbaff) % mb_width_;
  int pair_row = (mb.mb_addr >> mbaff) / mb_width_;
  int half = mbaff ? mb.mb_addr & 1 : structure_ == kBottomField;
  // Here addresses run by rows of the frame, so two rows make one row of pairs.
  if (structure_ == kFrame && !mbaff) {
    half = pair_row & 1;
    pair_row >>= 1;
  }

  const ColocatedMb& beside = half_of_pair(column, pair_row, half);
  const bool field = mb.flags & kMbField;
  if (beside.field == field) return {beside, kCorners[quarter]};
  const int x = kCorners[quarter] & 3, lower = quarter >> 1;
  // A field macroblock spans both frame macroblocks, so its lower quarters lie in the lower one:
  // quarter 3 takes block 11 there.
  if (field) return {half_of_pair(column, pair_row, lower), 8 * lower + x};
  // A frame macroblock covers half the height of a field macroblock: quarter 2 takes block 4 for
  // the upper one and block 12 for the lower.
  return {half_of_pair(column, pair_row, nearer_field_), 4 * (2 * half + lower) + x};
}

}  // namespace h264::avcdecoder
