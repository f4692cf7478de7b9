/*
 * Turns a prediction and its levels into samples, and measures how far two results are apart.
 * reconstruct adds the residual area by area through add_area, an area being 8x8 samples with four
 * slots of 16 levels. Luma of Intra 4x4 and 8x8 goes through each_predicted_block instead, where
 * prediction and residual take turns.
 */
#include "reencode/mb/reconstruct.h"

namespace h264 {

template <class Pel>
void MbReconstructor<Pel>::add_area(MbSamples<Pel>& out, int plane, int area, const i16* levels, u32 coded,
                                    int qp) const {
  if (!coded) return;
  Pel* first = out.plane(plane) + out.area_offset(plane, area);
  const i32* factors = format.factors_of(plane, qp);
  const auto& add = tools.transforms.dequant_idct_add;
  // One 8x8 transform covers all four slots, so a single bit in `coded` is enough to run it on the
  // whole area.
  if (format.large_blocks(plane)) return add[1](first, out.stride(plane), levels, factors, nullptr);
  // Where DC levels have a transform of their own, the DC is scaled here and handed over; null
  // leaves levels[0] to the ordinary factors.
  const bool dc_apart = format.dc_kind(plane) != DcKind::None;
  // `levels` moves on for skipped blocks too: with coded = 5, blocks 0 and 2 are added, from
  // levels 0 and 32.
  for (int block = 0; block < 4; ++block, levels += 16) {
    if (!(coded >> block & 1)) continue;
    const i32 dc = dc_apart ? scale_dc(levels[0], plane, qp, format) : 0;
    add[0](first + out.block_offset(plane, block), out.stride(plane), levels, factors,
           dc_apart ? &dc : nullptr);
  }
}

template <class Pel>
void MbReconstructor<Pel>::reconstruct(MbSamples<Pel>& out, const MbPrediction<Pel>& prediction,
                                       const Residual& residual) const {
  // `out` may be the prediction itself, and the copy is left out then.
  if (&out != &prediction.samples) out = prediction.samples;
  if (prediction.luma_edge) {
    const bool large = format.transform_8x8;
    // The residual goes in before the next block is predicted, because that block may use these
    // samples as its edge.
    each_predicted_block(out.luma, *prediction.luma_edge, [&](int offset, int slot) {
      if (residual.has_block(0, slot, large))
        tools.transforms.dequant_idct_add[large](out.luma + offset, 16,
                                                 residual.levels->coef_luma + 16 * slot,
                                                 format.factors_of(0, residual.qp), nullptr);
      return true;
    });
  }
  // Ends when no higher bit is left: coded = 0x30 gives area 0 no bits, area 1 the bits 3, and
  // stops at area 2.
  for (int plane = prediction.luma_edge ? 1 : 0; plane < 3; ++plane)
    for (int area = 0; residual.coded[plane] >> 4 * area; ++area)
      add_area(out, plane, area, residual.levels->plane(plane) + 64 * area,
               residual.coded[plane] >> 4 * area & 15, residual.qp);
}

template <class Pel>
i32 MbReconstructor<Pel>::distance(const MbSamples<Pel>& a, const MbSamples<Pel>& b) const {
  const auto& sad = tools.blocks.sad;
  u32 chroma = 0;
  // Chroma rows are 8 wide without gaps, so 4:2:0 is compared as 4 rows of 16.
  for (int p = 0; p < 2; ++p)
    chroma += sad.h[2](a.chroma[p], b.chroma[p], 16, 16, tools.chroma_height / 2);  // two rows as one
  return static_cast<i32>(sad.packed[2](a.luma, b.luma) + format.error_weight(1) * chroma);
}

template <class Pel>
i32 MbReconstructor<Pel>::area_distance(const MbSamples<Pel>& a, const MbSamples<Pel>& b, int plane,
                                        int area) const {
  const int offset = a.area_offset(plane, area), stride = a.stride(plane);
  return format.error_weight(plane) *
         static_cast<i32>(
             tools.blocks.sad.h[1](a.plane(plane) + offset, b.plane(plane) + offset, stride, stride, 8));
}

template struct MbReconstructor<u8>;
template struct MbReconstructor<u16>;

}  // namespace h264
