// The motion that reference pictures keep for direct prediction, and the search for a macroblock's co-located
// blocks in it (clause 8.4.1.2.1).
#pragma once

#include "records/mb_record.h"
#include "reencode/refs/ref_lists.h"

namespace h264::avcdecoder {

// What a quarter refers to: by list 0, or by list 1 where it doesn't use that.
struct ColocatedReference {
  i32 picture = kNoPicture;
  PictureStructure structure = kFrame;
  i8 ref_idx = -1;  // intra
};

struct ColocatedMb {
  Mv mv[16];  // raster order
  ColocatedReference reference[4];
  bool field = false;
};

void keep_motion(const MbRecord& mb, const ReencodeRefLists& lists, bool mbaff, ColocatedMb& kept);

// Of a frame or a pair of fields.
struct PictureMotion {
  i32 picture = kNoPicture;
  bool field_pair = false;
  u8 whole = 0;                    // the fields that were read to their end: PictureStructure
  AlignedBuffer<ColocatedMb> mbs;  // by address; a top field in the first half, a bottom field in the second

  size_t start_of(PictureStructure structure) const { return structure == kBottomField ? mbs.size() / 2 : 0; }
};

struct ColocatedQuarter {
  const ColocatedMb& mb;
  int corner;  // the 4x4 block that stands for the quarter under direct_8x8_inference_flag

  const ColocatedReference& reference() const { return mb.reference[quarter_of_block(corner)]; }
};

// The first entry of a slice's list 1, as the macroblocks of that slice see it.
class ColocatedPicture {
 public:
  // motion: null when there is none, and all counts as intra.
  ColocatedPicture(const PictureMotion* motion, const ReencodeRefListEntry& entry,
                   const ReencodeSliceHeader& slice, OrderCounts current);

  ColocatedQuarter find(const MbRecord& mb, int quarter) const {
    if (mbs_ && same_layout_) [[likely]]
      return {mbs_[mb.mb_addr], kCorners[quarter]};
    return find_across_layouts(mb, quarter);
  }

 private:
  static constexpr int kCorners[4] = {0, 3, 12, 15};

  ColocatedQuarter find_across_layouts(const MbRecord& mb, int quarter) const;
  const ColocatedMb& half_of_pair(int column, int pair_row, int half) const;

  const ColocatedMb* mbs_ = nullptr;
  int mb_width_;
  int field_size_;              // macroblocks
  PictureStructure structure_;  // of the current picture
  bool mbaff_sequence_;
  bool field_pair_ = false;
  bool same_layout_ = false;  // macroblocks of the same address are co-located
  int nearer_field_ = 0;      // 1: the bottom field is at least as near to the current frame as the top field
};

}  // namespace h264::avcdecoder
