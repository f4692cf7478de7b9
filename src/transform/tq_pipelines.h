// The pipelines of one processor tier, put together from the two functions that the tier writes: coding
// an area of 4x4 blocks and coding an area of 8x8 blocks.
#pragma once

#include "transform/tq_math.h"
#include "transform/tq_tiers.h"

namespace h264 {
namespace {

// Blocks side by side, in raster order. The stride of source and prediction is the width of the area.
template <class Pel>
struct TqArea {
  const Pel* src;
  const Pel* pred;
  Pel* recon;
  int recon_stride;
  i16* levels;
  i16* dc_levels;
};

template <class Pel>
TqArea<Pel> area_of(const TqLumaBlock<Pel>& b) {
  return {b.src, b.pred, b.recon, 16, b.levels, b.dc_levels};
}

// Core is the tier's:
//   blocks4x4<Across, Down, DcKind>(area, params, rows, dc_coded): the mask of the coded blocks, the last
//   block in bit 0; blocks8x8<Across, Down>(area, params, rows): the same with the first block in bit 0.
// rows: 0 takes the intra rows of the parameters, 1 the inter rows.
template <class Pel, class Core>
struct TqPipelines {
  using Luma = TqLumaBlock<Pel>;
  using Chroma = TqChromaBlock<Pel>;

  static u32 intra4x4(Luma& b, const QuantParams& q) {
    i32 dc_coded;
    return Core::template blocks4x4<1, 1, DcKind::None>(area_of(b), q, 0, dc_coded);
  }

  static u32 intra8x8(Luma& b, const QuantParams& q) {
    return Core::template blocks8x8<1, 1>(area_of(b), q, 0);
  }

  static u32 intra16x16(Luma& b, const QuantParams& q) {
    b.coded_mask = Core::template blocks4x4<4, 4, DcKind::Luma>(area_of(b), q, 0, b.dc_coded);
    return b.coded_mask ? 15 : 0;
  }

  static u32 inter16x16_4x4(Luma& b, const QuantParams& q) {
    b.coded_mask = Core::template blocks4x4<4, 4, DcKind::None>(area_of(b), q, 1, b.dc_coded);
    return quarters_of(b.coded_mask);
  }

  static u32 inter16x16_8x8(Luma& b, const QuantParams& q) {
    const u32 quarters = Core::template blocks8x8<2, 2>(area_of(b), q, 1);
    b.dc_coded = 0;
    b.coded_mask = q.cabac ? quarter_marks(quarters) : 0;
    return quarters;
  }

  template <int Across, int Down, DcKind Dc>
  static u32 chroma(Chroma& b, const QuantParams& q, int plane) {
    const TqArea<Pel> area = {b.src[plane], b.pred[plane],      b.recon[plane],
                              4 * Across,   b.ac_levels[plane], b.dc_levels[plane]};
    b.ac_mask[plane] = Core::template blocks4x4<Across, Down, Dc>(area, q, q.kind, b.dc_coded[plane]);
    return (b.ac_mask[plane] ? 2 : 0) + (b.dc_coded[plane] ? 1 : 0);
  }

  static constexpr KernelTableTq<Pel> kTable = {
      .intra4x4 = intra4x4,
      .intra8x8 = intra8x8,
      .intra16x16 = intra16x16,
      .inter16x16_4x4 = inter16x16_4x4,
      .inter16x16_8x8 = inter16x16_8x8,
      .chroma420 = chroma<2, 2, DcKind::Chroma420>,
      .chroma422 = chroma<2, 4, DcKind::Chroma422>,
      .chroma444 = chroma<4, 4, DcKind::Luma>,
  };
};

template <template <class Pel, int Depth> class Core>
constexpr TqTier tier_of() {
  return {&TqPipelines<u8, Core<u8, 8>>::kTable, &TqPipelines<u16, Core<u16, 9>>::kTable,
          &TqPipelines<u16, Core<u16, 10>>::kTable};
}

}  // namespace
}  // namespace h264
