// What the reference indices of a macroblock stand for: frames or fields, and their weights (clause 8.4.2.3).
#pragma once

#include "reencode/mb/records.h"

namespace h264 {

struct SampleWeight {
  int weight, offset;
};

// Of one plane of a partition.
struct PredictionWeights {
  int log2_denom;
  SampleWeight list[2];

  bool changes(int l) const { return list[l].weight != 1 << log2_denom || list[l].offset != 0; }
};

class MbReferences {
 public:
  // structure: the macroblock's own.
  MbReferences(const ReencodePictureContext& picture, const ReencodeSliceContext& slice,
               PictureStructure structure);

  // The index is below the slice's count; in a field macroblock of an MBAFF frame below twice that.
  ReencodeRefListEntry at(int list, int ref_idx) const {
    const ReencodeRefLists& lists = slice_.ref_lists;
    return fields_of_frames_ ? lists.field_entry(list, ref_idx, structure_ == kBottomField)
                             : lists.entry[list][ref_idx];
  }
  const ReencodePictureView& view(const ReencodeRefListEntry& entry) const {
    return *(entry.picture == kNoPicture ? picture_.fallback : picture_.stored[entry.picture]);
  }

  // For the three planes of a partition with these indices, -1 for a list not in use. False, and nothing
  // filled, where the slice has no weights for it.
  bool weights(const int ref_idx[2], PredictionWeights out[3]) const;

 private:
  int implicit_weight(const int ref_idx[2]) const;

  const ReencodePictureContext& picture_;
  const ReencodeSliceContext& slice_;
  const PictureStructure structure_;
  const int fields_of_frames_;  // 1: each entry of a list is a frame and stands for its two fields
};

}  // namespace h264
