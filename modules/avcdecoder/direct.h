// The motion of B_Skip, B_Direct_16x16 and direct quarters (clause 8.4.1.2).
#pragma once

#include "analysis/mb_neighbours.h"
#include "avcdecoder/colocated.h"

namespace h264::avcdecoder {

// For one slice.
class DirectPredictor {
 public:
  // motion: that of the first entry of list 1, if there is any.
  DirectPredictor(const ReencodeSliceHeader& slice, const ReencodeRefLists& lists, OrderCounts current,
                  const PictureMotion* motion);

  // Fills the quarters of the current macroblock whose bits are set. `fine` is the record's; only with
  // direct_8x8_inference_flag may it have none. Throws Damage.
  void derive(const MbNeighbourhood& around, u32 quarters, FineMotion* fine) const;

 private:
  struct Motion {
    MotionEntry list[2];
  };
  template <class Rule>
  void fill_quarter(MbRecord& mb, int quarter, FineMotion* fine, const ColocatedQuarter& col,
                    Rule rule) const;
  void spatial(const MbNeighbourhood& around, u32 quarters, FineMotion* fine) const;
  void temporal(MbRecord& mb, int quarter, FineMotion* fine) const;
  int map_col_to_list0(const ColocatedReference& reference, PictureStructure own) const;

  const ReencodeRefLists& lists_;
  const ColocatedPicture colocated_;
  const PictureStructure structure_;
  const bool spatial_, inference_;
  // DistScaleFactor by the PictureStructure of the macroblock and its index in list 0.
  i16 scale_[kFrame + 1][ReencodeRefLists::kMaxEntries] = {};
};

}  // namespace h264::avcdecoder
