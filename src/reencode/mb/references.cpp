/*
 * Turns the reference indices of a partition into its prediction weights. The slice type picks
 * which field of the picture parameter set decides the mode. Implicit weights are worked out on
 * each call from order counts, explicit ones are copied from the slice header's tables. An object
 * holds for macroblocks of one structure, since that decides whether a list entry is taken whole
 * or as two fields.
 */
#include "reencode/mb/references.h"

#include <algorithm>

namespace h264 {
namespace {

// The one-bit flag of the other slices fits the first two values, so both can share one variable.
enum WeightedPrediction { kUnweighted, kExplicit, kImplicit };  // as weighted_bipred_idc

constexpr int kImplicitLog2Denom = 5, kImplicitSum = 64;

}  // namespace

MbReferences::MbReferences(const ReencodePictureContext& picture, const ReencodeSliceContext& slice,
                           PictureStructure structure)
    : picture_(picture),
      slice_(slice),
      structure_(structure),
      fields_of_frames_(structure != picture.structure) {}

// That of list 1 (clause 8.4.2.3.1).
int MbReferences::implicit_weight(const int ref_idx[2]) const {
  const ReencodeRefListEntry a = at(0, ref_idx[0]), b = at(1, ref_idx[1]);
  // Equal order counts would leave a distance of zero to divide by.
  if (a.poc() == b.poc() || a.long_term || b.long_term) return kImplicitSum / 2;
  const int weight = dist_scale_factor(picture_.counts.of(structure_), a.poc(), b.poc()) >> 2;
  // With order counts 0 and 8 around a current 2, the scale factor is 64 and the weight 16, which
  // leaves 48 for list 0.
  return weight < -kImplicitSum || weight > 2 * kImplicitSum ? kImplicitSum / 2 : weight;
}

bool MbReferences::weights(const int ref_idx[2], PredictionWeights out[3]) const {
  const ReencodeSliceHeader& header = *slice_.header;
  const int mode =
      header.slice_type == kSliceB ? picture_.pps->weighted_bipred_idc : picture_.pps->weighted_pred_flag;
  if (mode == kImplicit && ref_idx[0] >= 0 && ref_idx[1] >= 0) {
    const int second = implicit_weight(ref_idx);
    std::fill_n(out, 3, PredictionWeights{kImplicitLog2Denom, {{kImplicitSum - second, 0}, {second, 0}}});
    return true;
  }
  // Implicit mode with a single list ends here too and gets plain prediction.
  if (mode != kExplicit) return false;
  const WeightTables& table = header.weights;
  out[0].log2_denom = header.luma_log2_weight_denom;
  out[1].log2_denom = out[2].log2_denom = header.chroma_log2_weight_denom;
  for (int list = 0; list < 2; ++list) {
    if (ref_idx[list] < 0) continue;
    // In a field macroblock of an MBAFF frame, indices 4 and 5 both take the weights of entry 2.
    const int i = ref_idx[list] >> fields_of_frames_;
    out[0].list[list] = {table.luma_weight[list][i], table.luma_offset[list][i]};
    for (int c = 0; c < 2; ++c)
      out[1 + c].list[list] = {table.chroma_weight[list][c][i], table.chroma_offset[list][c][i]};
  }
  return true;
}

}  // namespace h264
