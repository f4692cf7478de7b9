// The tables of one tier in their plain form: what the compiler makes of the loops for this processor.
#pragma once

#include "kernels/intra_pred.h"
#include "kernels/kernel_table.h"
#include "kernels/tier/blocks.h"
#include "kernels/tier/distortion.h"
#include "kernels/tier/interpolation.h"
#include "kernels/tier/intra.h"
#include "kernels/tier/search.h"
#include "kernels/tier/statistics.h"
#include "kernels/tier/transform8x8.h"

namespace h264 {
namespace {

// Makes the three lists of one measure from its functions for widths 4, 8 and 16: square packed
// blocks, the bare measure with free strides and height, and the measure against an average. The
// braces fill Dist by position, so their order must follow its declaration.
template <class Pel, u32 (*Wxh4)(const Pel*, const Pel*, int, int, int),
          u32 (*Wxh8)(const Pel*, const Pel*, int, int, int),
          u32 (*Wxh16)(const Pel*, const Pel*, int, int, int)>
constexpr typename KernelTable<Pel>::Dist distortion_set() {
  return {
      {measure_packed<Pel, 4, 4, Wxh4>, measure_packed<Pel, 8, 8, Wxh8>, measure_packed<Pel, 16, 16, Wxh16>},
      {Wxh4, Wxh8, Wxh16},
      {measure_average<Pel, 4, Wxh4>, measure_average<Pel, 8, Wxh8>, measure_average<Pel, 16, Wxh16>}};
}

// The same for a measure that takes each sample by itself: packed blocks may pass as wider and lower ones.
template <class Pel, u32 (*Wxh4)(const Pel*, const Pel*, int, int, int),
          u32 (*Wxh8)(const Pel*, const Pel*, int, int, int),
          u32 (*Wxh16)(const Pel*, const Pel*, int, int, int)>
constexpr typename KernelTable<Pel>::Dist sample_distortion_set() {
  auto set = distortion_set<Pel, Wxh4, Wxh8, Wxh16>();
  // 4x4 and 8x2 are both 16 samples, and 8x8 and 16x4 both 64, so a plain sum over them is the
  // same with fewer and wider rows.
  set.packed[0] = measure_packed<Pel, 8, 2, Wxh8>;
  set.packed[1] = measure_packed<Pel, 16, 4, Wxh16>;
  return set;
}

// Fills the nine interpolators of one width. Width / 8 maps 4, 8 and 16 to the slots 0, 1 and 2.
template <class Pel, int Depth, int Width>
constexpr void set_luma_qpel(KernelTable<Pel>& t) {
  auto& set = t.luma_qpel[Width / 8];
  // The full-sample position takes no Depth, unlike the eight that follow.
  set[0] = luma_full<Pel, Width>;
  set[1] = luma_qpel<Pel, Depth, Width, Qpel::AC>;
  set[2] = luma_qpel<Pel, Depth, Width, Qpel::B>;
  set[3] = luma_qpel<Pel, Depth, Width, Qpel::DN>;
  set[4] = luma_qpel<Pel, Depth, Width, Qpel::EGPR>;
  set[5] = luma_qpel<Pel, Depth, Width, Qpel::FQ>;
  set[6] = luma_qpel<Pel, Depth, Width, Qpel::H>;
  set[7] = luma_qpel<Pel, Depth, Width, Qpel::IK>;
  set[8] = luma_qpel<Pel, Depth, Width, Qpel::J>;
}

// The members of the three widths 4, 8 and 16.
template <class Pel, int Depth, int Width>
constexpr void set_block_members(KernelTable<Pel>& t) {
  // The same slot rule as in set_luma_qpel; it holds for these three widths only, as 2 would fall
  // on the slot of 4.
  constexpr int kIndex = Width / 8;
  t.copy[kIndex] = copy_packed<Pel, Width>;
  t.copy_h[kIndex] = copy_wxh<Pel, Width>;
  t.avg_h[kIndex] = avg_wxh<Pel, Width>;
  t.weight_uni[kIndex] = weight_uni<Pel, Depth, Width>;
  t.weight_bi[kIndex] = weight_bi<Pel, Depth, Width>;
}

template <int Width, int Height, class Pel>
constexpr void set_plain_search(KernelTable<Pel>& t) {
  // Only 16x16 has a width and height that add up to 32; 8x16 and 16x8 give 24. best_offer makes
  // the same test before it reads the parts of the quarters, so the two conditions must change
  // together.
  constexpr auto kSad16 = Width + Height == 32 ? sad_16x16_s16_parts<Pel> : sad_s16<Pel, Width, Height>;
  set_search_kernels<Width, Height, kSad16, track_partition_minima, sad_wxh<Pel, Width>,
                     measure_average<Pel, Width, sad_wxh<Pel, Width>>>(t);
}

// Fills a whole table from the portable templates. It is constexpr, so a tier can hold the result
// as a constant that needs no set-up at run time.
template <class Pel, int Depth>
constexpr KernelTable<Pel> plain_table() {
  using Coef = typename KernelTable<Pel>::Coef;
  // The braces initialize the members before the assignments, so that the constant expression
  // never copies an unset one.
  KernelTable<Pel> t{};
  t.sad = sample_distortion_set<Pel, sad_wxh<Pel, 4>, sad_wxh<Pel, 8>, sad_wxh<Pel, 16>>();
  t.ssd = sample_distortion_set<Pel, ssd_wxh<Pel, 4>, ssd_wxh<Pel, 8>, ssd_wxh<Pel, 16>>();
  // SATD transforms neighbouring samples together, so its blocks must keep their real shape; the
  // reshaped packed entries would change the result.
  t.satd = distortion_set<Pel, satd_wxh<Pel, 4>, satd_wxh<Pel, 8>, satd_wxh<Pel, 16>>();
  // Each call finds its slot through search_shape, so the order of these four doesn't matter.
  set_plain_search<8, 8>(t);
  set_plain_search<8, 16>(t);
  set_plain_search<16, 8>(t);
  set_plain_search<16, 16>(t);
  // These slots are numbered by hand: 8x8, 8x16, 16x8, 16x16. The last one uses the variant with
  // parts.
  t.wsad[0] = wsad<Pel, Depth, 8, 8>;
  t.wsad[1] = wsad<Pel, Depth, 8, 16>;
  t.wsad[2] = wsad<Pel, Depth, 16, 8>;
  t.wsad[3] = wsad_16x16_parts<Pel, Depth>;
  // Part sizes 4, 8 and 16: the smaller the part, the more local the mean that the deviations are
  // taken from.
  t.mad_16x16[0] = mad_16x16<Pel, 4>;
  t.mad_16x16[1] = mad_16x16<Pel, 8>;
  t.mad_16x16[2] = mad_16x16<Pel, 16>;
  // Coef comes from the table's own type, so the transforms and the coefficient measures agree on
  // the width of a coefficient.
  t.weighted_coef_sum_8x8 = weighted_coef_sum_8x8<Pel, Coef>;
  t.fdct_8x8 = fdct_8x8<Coef>;
  t.idct_8x8 = idct_8x8<Coef>;
  t.row_sad_value = row_sad_value<Pel>;
  t.row_weighted_pred = row_weighted_pred<Pel, Depth>;
  t.track_partition_minima = track_partition_minima;
  t.accumulate_coef_energy_16x16 = accumulate_coef_energy_16x16<Pel, Coef>;
  set_luma_qpel<Pel, Depth, 4>(t);
  set_luma_qpel<Pel, Depth, 8>(t);
  // Chroma blocks are 2, 4 or 8 wide. Width / 8 would give 0, 0 and 1, so the slots are written
  // out.
  t.chroma_mc[0] = chroma_mc<Pel, 2>;
  t.chroma_mc[1] = chroma_mc<Pel, 4>;
  t.chroma_mc[2] = chroma_mc<Pel, 8>;
  t.minmax_mean_16x16 = minmax_mean_16x16<Pel>;
  set_block_members<Pel, Depth, 4>(t);
  set_block_members<Pel, Depth, 8>(t);
  set_block_members<Pel, Depth, 16>(t);
  t.halfpel_planes = halfpel_planes<Pel, Depth>;
  t.ssim_8x8 = ssim_8x8<Pel>;
  t.residual_16x16 = residual_16x16<Pel>;
  t.residual_8x8_cost = residual_8x8_cost<Pel>;
  // Vertical, horizontal and DC stand in the order of the standard's modes 0, 1 and 2, for both
  // block sizes.
  t.pred_i8x8[0] = pred_vertical<Pel, 8, 8>;
  t.pred_i8x8[1] = pred_horizontal<Pel, 8, 8>;
  t.pred_i8x8[2] = pred_dc<Pel, 8>;
  t.pred_i16x16[0] = pred_vertical<Pel, 16, 16>;
  t.pred_i16x16[1] = pred_horizontal<Pel, 16, 16>;
  t.pred_i16x16[2] = pred_dc<Pel, 16>;
  return t;
}

// Serves 8x8 and 4x4 alike, as both have the same nine modes. The array is taken by reference, so
// one of another length doesn't compile.
template <class Pel, int Size>
constexpr void set_directional(typename KernelTableIntra<Pel>::Predict (&set)[kIntraModeCountNxN]) {
  set[kIntraVertical] = pred_vertical<Pel, Size, Size>;
  set[kIntraHorizontal] = pred_horizontal<Pel, Size, Size>;
  set[kIntraDc] = pred_dc<Pel, Size>;
  set[kIntraDiagDownLeft] = pred_diag_down_left<Pel, Size>;
  set[kIntraDiagDownRight] = pred_diag_down_right<Pel, Size>;
  set[kIntraVerticalRight] = pred_vertical_right<Pel, Size>;
  set[kIntraHorizontalDown] = pred_horizontal_down<Pel, Size>;
  set[kIntraVerticalLeft] = pred_vertical_left<Pel, Size>;
  set[kIntraHorizontalUp] = pred_horizontal_up<Pel, Size>;
}

// The named constants matter here, because the standard numbers the chroma modes from DC, unlike
// the 16x16 luma modes. DC has a chroma predictor of its own, since the standard averages chroma
// by 4x4 blocks.
template <class Pel, int Depth, int Width, int Height>
constexpr void set_chroma(typename KernelTableIntra<Pel>::Predict (&set)[4]) {
  set[kIChromaDc] = pred_chroma_dc<Pel, Width, Height>;
  set[kIChromaHorizontal] = pred_horizontal<Pel, Width, Height>;
  set[kIChromaVertical] = pred_vertical<Pel, Width, Height>;
  set[kIChromaPlane] = pred_plane<Pel, Depth, Width, Height>;
}

// Fills the intra table in the same way as plain_table: one entry for each mode constant, then the
// helpers of the 8x8 and 4x4 predictions.
template <class Pel, int Depth>
constexpr KernelTableIntra<Pel> plain_intra_table() {
  KernelTableIntra<Pel> t{};
  t.i16x16[kI16Vertical] = pred_vertical<Pel, 16, 16>;
  t.i16x16[kI16Horizontal] = pred_horizontal<Pel, 16, 16>;
  t.i16x16[kI16Dc] = pred_dc<Pel, 16>;
  t.i16x16[kI16Plane] = pred_plane<Pel, Depth, 16, 16>;
  set_directional<Pel, 8>(t.i8x8);
  set_directional<Pel, 4>(t.i4x4);
  // A macroblock's chroma is 8x8 in 4:2:0, 8x16 in 4:2:2 and 16x16 in 4:4:4.
  set_chroma<Pel, Depth, 8, 8>(t.chroma420);
  set_chroma<Pel, Depth, 8, 16>(t.chroma422);
  set_chroma<Pel, Depth, 16, 16>(t.chroma444);
  t.filter_i8x8_refs = filter_i8x8_refs<Pel>;
  t.load_src = intra4x4_load_src<Pel>;
  t.begin = intra4x4_begin<Pel>;
  // The modes get their costs one by one, without kIntraDc: that entry stays as the braces left
  // it, so a loop over the modes must pass it by.
  t.sad[kIntraVertical] = intra4x4_sad<Pel, kIntraVertical>;
  t.sad[kIntraHorizontal] = intra4x4_sad<Pel, kIntraHorizontal>;
  t.sad[kIntraDiagDownLeft] = intra4x4_sad<Pel, kIntraDiagDownLeft>;
  t.sad[kIntraDiagDownRight] = intra4x4_sad<Pel, kIntraDiagDownRight>;
  t.sad[kIntraVerticalRight] = intra4x4_sad<Pel, kIntraVerticalRight>;
  t.sad[kIntraHorizontalDown] = intra4x4_sad<Pel, kIntraHorizontalDown>;
  t.sad[kIntraVerticalLeft] = intra4x4_sad<Pel, kIntraVerticalLeft>;
  t.sad[kIntraHorizontalUp] = intra4x4_sad<Pel, kIntraHorizontalUp>;
  t.store_pred = intra4x4_store_pred<Pel>;
  return t;
}

}  // namespace
}  // namespace h264
