/*
 * Derives motion that a B macroblock doesn't send. The constructor prepares the co-located picture
 * and, for temporal prediction, a table of scales by macroblock structure and list 0 index.
 * derive() then goes one of two ways: spatial() predicts references and vectors once from the
 * neighbours, while temporal() scales the co-located vector of each quarter. Both end in
 * fill_quarter(), which writes the record and, if present, its fine motion.
 */
#include "avcdecoder/direct.h"

#include "analysis/mv_pred.h"
#include "avcdecoder/damage.h"
#include "syntax/macroblock/mb_common.h"

namespace h264::avcdecoder {
namespace {

constexpr i32 kUnscaled = 256;  // list 0 takes the co-located vector as it is, and list 1 has none

i16 scale_between(i32 current, const ReencodeRefListEntry& first, const ReencodeRefListEntry& second) {
  // 256 stands for a factor of 1: (256 x 5 + 128) >> 8 is 5 again, and the list 1 vector, the
  // difference, becomes 0.
  const bool unscaled = first.long_term || first.poc() == second.poc();
  return static_cast<i16>(unscaled ? kUnscaled : dist_scale_factor(current, first.poc(), second.poc()));
}

}  // namespace

DirectPredictor::DirectPredictor(const ReencodeSliceHeader& slice, const ReencodeRefLists& lists,
                                 OrderCounts current, const PictureMotion* motion)
    : lists_(lists),
      colocated_(motion, lists.entry[1][0], slice, current),
      structure_(slice.structure()),
      spatial_(slice.direct_spatial_mv_pred_flag),
      inference_(slice.sps->direct_8x8_inference_flag) {
  if (spatial_) return;
  for (int i = 0; i < lists.count[0]; ++i)
    scale_[structure_][i] = scale_between(current.of(structure_), lists.entry[0][i], lists.entry[1][0]);
  // Field macroblocks of an MBAFF frame address single fields, twice as many as there are frames,
  // and measure distances from the field of their own parity.
  if (!slice.mbaff()) return;
  for (PictureStructure own : {kTopField, kBottomField})
    for (int i = 0; i < 2 * lists.count[0]; ++i)
      scale_[own][i] = scale_between(current.of(own), lists.field_entry(0, i, own == kBottomField),
                                     lists.field_entry(1, 0, own == kBottomField));
}

void DirectPredictor::derive(const MbNeighbourhood& around, u32 quarters, FineMotion* fine) const {
  if (spatial_) return spatial(around, quarters, fine);
  for (int q = 0; q < 4; ++q)
    if (quarters >> q & 1) temporal(*around.cur_rec, q, fine);
}

// `rule` makes the motion of a block from the vector of its co-located block.
template <class Rule>
void DirectPredictor::fill_quarter(MbRecord& mb, int quarter, FineMotion* fine, const ColocatedQuarter& col,
                                   Rule rule) const {
  // The corner's motion stands for the quarter in the record, also where the fine vectors differ.
  const Motion whole = rule(col.mb.mv[col.corner]);
  for (int list = 0; list < 2; ++list) mb.motion[4 * list + quarter] = whole.list[list];
  if (!fine) return;
  for (int offset : kSubPartitions[kSub4x4].offset) {
    const int block = first_block_of(quarter) + offset;
    // Without inference each 4x4 block follows the co-located block at its own place. The standard
    // allows that only in streams of frame macroblocks, where both layouts agree.
    const Motion motion = inference_ ? whole : rule(col.mb.mv[block]);
    for (int list = 0; list < 2; ++list) fine->mv[list][block] = motion.list[list].mv;
  }
}

// Clause 8.4.1.2.2.
void DirectPredictor::spatial(const MbNeighbourhood& around, u32 quarters, FineMotion* fine) const {
  MbRecord& mb = *around.cur_rec;
  Motion predicted;
  // The neighbours are those of the whole macroblock, so one prediction serves the four quarters,
  // whichever of them are direct.
  for (int list = 0; list < 2; ++list)
    predicted.list[list] = spatial_direct_predictor(partition_neighbours(around, list, 0, 0, 4));
  // If no neighbour gives a reference in either list, both lists are used with index 0 and zero
  // vectors.
  if (predicted.list[0].ref_idx < 0 && predicted.list[1].ref_idx < 0) predicted = {{{{}, 0}, {{}, 0}}};
  Motion still = predicted;
  // Only a list with index 0 loses its vector, and only while the first entry of list 1 is a
  // short-term one. The other list keeps its prediction.
  for (MotionEntry& entry : still.list)
    if (entry.ref_idx == 0 && !lists_.entry[1][0].long_term) entry.mv = {};

  for (int q = 0; q < 4; ++q) {
    if (!(quarters >> q & 1)) continue;
    const ColocatedQuarter col = colocated_.find(mb, q);
    const i32 ref_idx = col.reference().ref_idx;
    fill_quarter(mb, q, fine, col, [&](Mv mv) { return stands_still({mv, ref_idx}) ? still : predicted; });
  }
}

// The lowest index of what the co-located block refers to; for a frame, of its field of the macroblock's own
// parity. That reference is in the list unless the stream was entered behind it: then the first one stands
// in.
int DirectPredictor::map_col_to_list0(const ColocatedReference& reference, PictureStructure own) const {
  if (reference.ref_idx < 0) return 0;
  // A frame macroblock looks for the whole frame even if the co-located block refers to a field. A
  // field macroblock looks for its own parity if that block refers to a frame, otherwise for the
  // very field.
  const PictureStructure wanted = own == kFrame || reference.structure == kFrame ? own : reference.structure;
  for (int i = 0; i < lists_.count[0]; ++i) {
    const ReencodeRefListEntry& entry = lists_.entry[0][i];
    if (entry.picture != reference.picture) continue;
    // Only field macroblocks of an MBAFF frame get here. Each frame entry gives two indices, the
    // field of the same parity first: entry 1 becomes 2, or 3 for the opposite parity.
    if (own != structure_) return 2 * i + (wanted != own);
    if (entry.structure == wanted) return i;
  }
  return 0;
}

// Clause 8.4.1.2.3.
void DirectPredictor::temporal(MbRecord& mb, int quarter, FineMotion* fine) const {
  const bool field = mb.flags & kMbField;
  const PictureStructure own = !field || structure_ != kFrame ? structure_
                               : mb.mb_addr & 1               ? kBottomField
                                                              : kTopField;
  const ColocatedQuarter col = colocated_.find(mb, quarter);
  const int ref_idx = map_col_to_list0(col.reference(), own);
  const i32 scale = scale_[own][ref_idx];
  fill_quarter(mb, quarter, fine, col, [&](Mv mv) {
    // Vertical vectors count lines of their own structure, so they are halved from frame to field
    // and doubled from field to frame.
    const i32 x = mv.x, y = col.mb.field == field ? mv.y : field ? mv.y / 2 : mv.y * 2;
    // With a scale of 128, an x of 10 gives (1280 + 128) >> 8 = 5 forward and 5 - 10 = -5
    // backward. A result beyond 16 bits throws Damage.
    const Mv forward = {as_16_bits((scale * x + 128) >> 8), as_16_bits((scale * y + 128) >> 8)};
    return Motion{{{forward, ref_idx}, {{as_16_bits(forward.x - x), as_16_bits(forward.y - y)}, 0}}};
  });
}

}  // namespace h264::avcdecoder
