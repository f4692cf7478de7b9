// The tables of a tier with vectors: the plain form, with what vectors do better in place of it.
#pragma once

#include "kernels/tier/blocks_lanes.h"
#include "kernels/tier/distortion_lanes.h"
#include "kernels/tier/interpolation_lanes.h"
#include "kernels/tier/intra_lanes.h"
#include "kernels/tier/statistics_lanes.h"
#include "kernels/tier/tables.h"

namespace h264 {
namespace {

template <class Pel, int Width>
u32 sad_wxh_lanes(const Pel* cur, const Pel* ref, int cs, int rs, int h) {
  return sad_lanes<Width>(cur, ref, cs, rs, h);
}

template <class Pel, int Depth, int Width>
constexpr void set_weights(KernelTable<Pel>& t) {
  t.weight_uni[Width / 8] = weight_uni_lanes<Pel, Depth, Width>;
  t.weight_bi[Width / 8] = weight_bi_lanes<Pel, Depth, Width>;
}

template <class Pel, int Depth>
constexpr KernelTable<Pel> lanes_table() {
  KernelTable<Pel> t = plain_table<Pel, Depth>();
  t.sad = distortion_set<Pel, sad_wxh_lanes<Pel, 4>, sad_wxh_lanes<Pel, 8>, sad_wxh_lanes<Pel, 16>>();
  t.ssd = distortion_set<Pel, ssd_lanes<Pel, 4>, ssd_lanes<Pel, 8>, ssd_lanes<Pel, 16>>();
  t.satd = distortion_set<Pel, satd_4xh_lanes<Pel>, satd_lanes<Pel, 8>, satd_lanes<Pel, 16>>();
  t.sad_s16[0] = sad_s16_lanes<Pel, 8, 8>;
  t.sad_s16[1] = sad_s16_lanes<Pel, 8, 16>;
  t.sad_s16[2] = sad_s16_lanes<Pel, 16, 8>;
  t.sad_s16[3] = sad_16x16_s16_parts_lanes;
  t.mad_16x16[0] = mad_16x16_by4_lanes<Pel>;
  t.fdct_8x8 = fdct_8x8_lanes;
  t.residual_8x8_cost = residual_8x8_cost_lanes<Pel>;
  t.luma_qpel[1][1] = luma_qpel_8_lanes<Pel, Depth, Qpel::AC>;
  t.luma_qpel[1][2] = luma_qpel_8_lanes<Pel, Depth, Qpel::B>;
  t.luma_qpel[1][3] = luma_qpel_8_lanes<Pel, Depth, Qpel::DN>;
  t.luma_qpel[1][4] = luma_qpel_8_lanes<Pel, Depth, Qpel::EGPR>;
  t.luma_qpel[1][5] = luma_qpel_8_lanes<Pel, Depth, Qpel::FQ>;
  t.luma_qpel[1][6] = luma_qpel_8_lanes<Pel, Depth, Qpel::H>;
  t.luma_qpel[1][7] = luma_qpel_8_lanes<Pel, Depth, Qpel::IK>;
  t.luma_qpel[1][8] = luma_qpel_8_lanes<Pel, Depth, Qpel::J>;
  t.chroma_mc[1] = chroma_mc_lanes<Pel, 4>;
  t.chroma_mc[2] = chroma_mc_lanes<Pel, 8>;
  t.halfpel_planes = halfpel_planes_lanes<Pel, Depth>;
  t.row_weighted_pred = row_weighted_pred_lanes<Pel, Depth>;
  set_weights<Pel, Depth, 4>(t);
  set_weights<Pel, Depth, 8>(t);
  set_weights<Pel, Depth, 16>(t);
  return t;
}

template <class Pel, int Depth>
constexpr KernelTableIntra<Pel> lanes_intra_table() {
  KernelTableIntra<Pel> t = plain_intra_table<Pel, Depth>();
#ifdef __SSSE3__
  if constexpr (sizeof(Pel) == 1) {
    t.begin = intra4x4_begin_lanes;
    t.sad[kIntraVertical] = intra4x4_sad_lanes<kIntraVertical>;
    t.sad[kIntraHorizontal] = intra4x4_sad_lanes<kIntraHorizontal>;
    t.sad[kIntraDiagDownLeft] = intra4x4_sad_lanes<kIntraDiagDownLeft>;
    t.sad[kIntraDiagDownRight] = intra4x4_sad_lanes<kIntraDiagDownRight>;
    t.sad[kIntraVerticalRight] = intra4x4_sad_lanes<kIntraVerticalRight>;
    t.sad[kIntraHorizontalDown] = intra4x4_sad_lanes<kIntraHorizontalDown>;
    t.sad[kIntraVerticalLeft] = intra4x4_sad_lanes<kIntraVerticalLeft>;
    t.sad[kIntraHorizontalUp] = intra4x4_sad_lanes<kIntraHorizontalUp>;
  }
#endif
  return t;
}

}  // namespace
}  // namespace h264
