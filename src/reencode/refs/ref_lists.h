// The reference picture lists of a slice (clause 8.2.4).
#pragma once

#include "reencode/refs/marking.h"

namespace h264 {

struct ReencodeRefListEntry {
  i32 picture = kNoPicture;  // none: the stream names a reference that isn't there
  PictureStructure structure = kFrame;
  bool long_term = false;
  OrderCounts counts;  // of the frame that it is, or is part of

  i32 poc() const { return counts.of(structure); }
  bool is(const ReencodeRefListEntry& other) const {
    return picture == other.picture && structure == other.structure;
  }
};

struct ReencodeRefLists {
  static constexpr int kMaxEntries = 2 * kMaxReferenceFrames;

  i32 count[2] = {};  // the header's active counts, whatever is there; 0 for a list that the slice lacks
  ReencodeRefListEntry entry[2][kMaxEntries];

  // In an MBAFF frame: what a field macroblock means by an index below 2 x count (clause 8.4.2.1).
  ReencodeRefListEntry field_entry(int list, int ref_idx, bool bottom_mb) const {
    ReencodeRefListEntry field = entry[list][ref_idx >> 1];
    field.structure = (ref_idx & 1) != bottom_mb ? kBottomField : kTopField;
    return field;
  }
};

// For a slice of the current frame or field.
void reencode_init_ref_lists(const ReencodeRefContext& refs, const ReencodeSliceHeader& slice,
                             ReencodeRefLists& lists);

// DistScaleFactor of temporal direct prediction and of implicit weights (clause 8.4.1.2.3), from the order
// counts of the current picture and of its two references, which must differ.
i32 dist_scale_factor(i32 current, i32 poc0, i32 poc1);

}  // namespace h264
