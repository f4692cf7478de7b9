// The tables of a tier with vectors: the plain form, with what vectors do better in place of it.
#pragma once

#include "kernels/tier/blocks_lanes.h"
#include "kernels/tier/distortion_lanes.h"
#include "kernels/tier/interpolation_bytes.h"
#include "kernels/tier/interpolation_lanes.h"
#include "kernels/tier/intra_lanes.h"
#include "kernels/tier/statistics_lanes.h"
#include "kernels/tier/tables.h"
#include "kernels/tier_tables.h"

namespace h264 {
namespace {

template <class Measure, class Pel>
constexpr typename KernelTable<Pel>::Dist lanes_distortion_set() {
  // Each group is ordered by size: index 0 is for 4, 1 for 8 and 2 for 16 samples. The lists are
  // positional and have to follow the member order of Dist.
  return {{measure_packed_lanes<Measure, Pel, 4, 4>, measure_packed_lanes<Measure, Pel, 8, 8>,
           measure_packed_lanes<Measure, Pel, 16, 16>},
          {measure_lanes<Measure, Pel, 4>, measure_lanes<Measure, Pel, 8>, measure_lanes<Measure, Pel, 16>},
          {measure_average_lanes<Measure, Pel, 4>, measure_average_lanes<Measure, Pel, 8>,
           measure_average_lanes<Measure, Pel, 16>}};
}

template <class Pel, int Depth, int Width>
constexpr void set_weights(KernelTable<Pel>& t) {
  // Width / 8 maps the widths 4, 8 and 16 to the indices 0, 1 and 2.
  t.weight_uni[Width / 8] = weight_uni_lanes<Pel, Depth, Width>;
  t.weight_bi[Width / 8] = weight_bi_lanes<Pel, Depth, Width>;
}

template <int Width, int Height, class Pel>
constexpr void set_lanes_search(KernelTable<Pel>& t) {
  // The spelled-out pointer type gives both branches of the choice below one type, with the
  // samples of this table.
  constexpr u32 (*kWithParts)(const Pel*, const Pel*, int, u16*) = sad_16x16_s16_parts_lanes;
  // Of the four shapes set up below, only 16x16 has sides that add up to 32; 8x16 and 16x8 give 24
  // and use the general kernel.
  constexpr auto kSad16 = Width + Height == 32 ? kWithParts : sad_s16_lanes<Pel, Width, Height>;
  set_search_kernels<Width, Height, kSad16, track_partition_minima_lanes, measure_lanes<Sad, Pel, Width>,
                     measure_average_lanes<Sad, Pel, Width>>(t);
}

template <class Pel, int Depth>
constexpr KernelTable<Pel> lanes_table() {
  // Starts from a complete table, so an entry that isn't replaced below keeps its plain function.
  // Later assignments win, which makes their order matter.
  KernelTable<Pel> t = plain_table<Pel, Depth>();
  t.sad = lanes_distortion_set<Sad, Pel>();
  // Both shapes hold 64 samples, and 16x4 fills whole rows of 16. This must come after the line
  // above, which sets the entire group. Satd gets no such swap and keeps its 8x8 shape.
  t.sad.packed[1] = measure_packed_lanes<Sad, Pel, 16, 4>;  // sample by sample the shape doesn't matter
  t.ssd = lanes_distortion_set<Ssd, Pel>();
  t.ssd.packed[1] = measure_packed_lanes<Ssd, Pel, 16, 4>;
  t.satd = lanes_distortion_set<Satd, Pel>();
#ifdef __AVX2__
  // Replaces the entry for width 4 that the set above has just filled in.
  t.satd.h[0] = satd_4xh_lanes<Pel>;
#endif
  // The branch is chosen at compile time, because these kernels are not templates over the sample
  // type and would not fit the other table.
  if constexpr (sizeof(Pel) == 1) {
    t.row_sad_value = row_sad_value_lanes;
  } else {
    t.copy_h[2] = copy_16xh_lanes;
    t.avg_h[1] = avg_wxh_lanes<8>;
    t.avg_h[2] = avg_wxh_lanes<16>;
  }
  set_lanes_search<8, 8>(t);
  set_lanes_search<8, 16>(t);
  set_lanes_search<16, 8>(t);
  set_lanes_search<16, 16>(t);
  t.mad_16x16[0] = mad_16x16_by4_lanes<Pel>;
  t.track_partition_minima = track_partition_minima_lanes;
  t.fdct_8x8 = fdct_8x8_lanes;
  t.residual_8x8_cost = residual_8x8_cost_lanes<Pel>;
  // The first index, 1, stands for blocks 8 wide; the other widths and entry [1][0] stay plain.
  // The number and the Qpel kind of each line are tied together only here, so they must be changed
  // together.
  t.luma_qpel[1][1] = luma_qpel_8_lanes<Pel, Depth, Qpel::AC>;
  t.luma_qpel[1][2] = luma_qpel_8_lanes<Pel, Depth, Qpel::B>;
  t.luma_qpel[1][3] = luma_qpel_8_lanes<Pel, Depth, Qpel::DN>;
  t.luma_qpel[1][4] = luma_qpel_8_lanes<Pel, Depth, Qpel::EGPR>;
  t.luma_qpel[1][5] = luma_qpel_8_lanes<Pel, Depth, Qpel::FQ>;
  t.luma_qpel[1][6] = luma_qpel_8_lanes<Pel, Depth, Qpel::H>;
  t.luma_qpel[1][7] = luma_qpel_8_lanes<Pel, Depth, Qpel::IK>;
  t.luma_qpel[1][8] = luma_qpel_8_lanes<Pel, Depth, Qpel::J>;
  // The form for width 4 makes two rows per step, so it counts on an even height.
  t.chroma_mc[1] = chroma_mc_lanes<Pel, 4>;
  t.chroma_mc[2] = chroma_mc_lanes<Pel, 8>;
  t.halfpel_planes = halfpel_planes_lanes<Pel, Depth>;
#ifdef __SSSE3__
  // The byte kernels take the place of the vector ones set above, hence the position after them.
  // They exist for 8-bit samples only; 16-bit tables keep the vector forms.
  if constexpr (sizeof(Pel) == 1) {
    t.chroma_mc[1] = chroma_mc_4_bytes;
    t.chroma_mc[2] = chroma_mc_8_bytes;
    t.halfpel_planes = halfpel_planes_bytes;
    t.mad_16x16[0] = mad_16x16_by4_bytes;
  }
#endif
  t.row_weighted_pred = row_weighted_pred_lanes<Pel, Depth>;
  set_weights<Pel, Depth, 4>(t);
  set_weights<Pel, Depth, 8>(t);
  set_weights<Pel, Depth, 16>(t);
  return t;
}

#ifdef __SSSE3__
template <int Mode, class Pel>
constexpr void set_4x4_mode(KernelTableIntra<Pel>& t) {
  // Instantiated per mode, so that the selection of taps is fixed at compile time.
  t.sad[Mode] = intra4x4_sad_lanes<Pel, Mode>;
  // Plain copies serve the two simplest modes as well.
  if (Mode != kIntraVertical && Mode != kIntraHorizontal) t.i4x4[Mode] = pred_4x4_lanes<Pel, Mode>;
}
#endif

template <class Pel, int Depth>
constexpr KernelTableIntra<Pel> lanes_intra_table() {
  // The modes not named below, such as vertical and horizontal 8x8 prediction, stay plain.
  KernelTableIntra<Pel> t = plain_intra_table<Pel, Depth>();
  t.i16x16[kI16Plane] = pred_plane_lanes<Pel, Depth, 16, 16>;
  t.i8x8[kIntraDiagDownLeft] = pred_8x8_diag_down_left_lanes<Pel>;
  t.i8x8[kIntraDiagDownRight] = pred_8x8_diag_down_right_lanes<Pel>;
  t.i8x8[kIntraVerticalRight] = pred_8x8_vertical_right_lanes<Pel>;
  t.i8x8[kIntraHorizontalDown] = pred_8x8_horizontal_down_lanes<Pel>;
  t.i8x8[kIntraVerticalLeft] = pred_8x8_vertical_left_lanes<Pel>;
  t.i8x8[kIntraHorizontalUp] = pred_8x8_horizontal_up_lanes<Pel>;
  // Chroma planes differ only in block size: 8x8 for 4:2:0, 8x16 for 4:2:2 and 16x16 for 4:4:4.
  t.chroma420[kIChromaPlane] = pred_plane_lanes<Pel, Depth, 8, 8>;
  t.chroma422[kIChromaPlane] = pred_plane_lanes<Pel, Depth, 8, 16>;
  t.chroma444[kIChromaPlane] = pred_plane_lanes<Pel, Depth, 16, 16>;
  t.filter_i8x8_refs = filter_i8x8_refs_lanes<Pel>;
#ifdef __SSSE3__
  // Fills the taps in the layout of the plain form, positions 0 to 12 of each row being equal, so
  // the patterns hold for both.
  t.begin = intra4x4_begin_lanes<Pel>;
  set_4x4_mode<kIntraVertical>(t);
  set_4x4_mode<kIntraHorizontal>(t);
  set_4x4_mode<kIntraDiagDownLeft>(t);
  set_4x4_mode<kIntraDiagDownRight>(t);
  set_4x4_mode<kIntraVerticalRight>(t);
  set_4x4_mode<kIntraHorizontalDown>(t);
  set_4x4_mode<kIntraVerticalLeft>(t);
  set_4x4_mode<kIntraHorizontalUp>(t);
#endif
  return t;
}

constexpr TierTables lanes_tier() {
  // The order is positional. The tables for 9 and 10 bits have the same type, so exchanging them
  // would still compile but clip to the wrong maximum.
  return {lanes_table<u8, 8>(),       lanes_table<u16, 9>(),       lanes_table<u16, 10>(),
          lanes_intra_table<u8, 8>(), lanes_intra_table<u16, 9>(), lanes_intra_table<u16, 10>()};
}

}  // namespace
}  // namespace h264
