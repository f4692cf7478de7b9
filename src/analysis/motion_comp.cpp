#include "analysis/motion_comp.h"

#include "analysis/analysis.h"

namespace h264 {
namespace {

// Chroma prediction of one list into dst (stride 8), without weighting.
template <class Pel>
void predict_chroma_block(const MbEncoderContext<Pel>& ctx, Pel* dst, const MotionEntry& e, int list,
                          int plane, int x, int y, int w, int h) {
  const DpbPicture& ref = *ctx.ref_list[list][e.ref_idx];
  const bool half_height = ctx.chroma_format == 1;
  // In eighths of a chroma sample.
  const int cx = 4 * (ctx.mb_x + 8 * x) + e.mv.x;
  int cy = 4 * (ctx.mb_y_field + 8 * y) + e.mv.y;
  if (half_height)
    cy += ctx.bottom_field_offset - (ref.flags & kPicBottom ? 2 : 0);  // fields of unequal parity, Table 8-9
  else
    cy *= 2;
  const int stride = ctx.geom_chroma->stride << ctx.field_mb;
  const Pel* src = ref.planes.get<Pel>(1 + plane) + static_cast<ptrdiff_t>(cy >> 3) * stride + (cx >> 3);
  ctx.kernels->chroma_mc[w](dst, src, half_height ? 4 * h : 8 * h, stride, cx & 7, cy & 7);
}

template <class Pel>
int chroma_plane_cost(MbEncoderContext<Pel>& ctx, const MotionEntry motion[2], int plane, int x, int y, int w,
                      int h) {
  const KernelTable<Pel>& k = *ctx.kernels;
  const int row_unit = ctx.chroma_format == 1 ? 4 : 8;
  const int rows = row_unit * h;
  Pel* preds[2] = {ctx.pred_buf + kPredChroma, ctx.pred_buf + kPredChroma + 256};
  Weight weight[2];
  int used = 0;
  for (int l = 0; l < 2; ++l) {
    if (motion[l].ref_idx < 0) continue;
    predict_chroma_block(ctx, preds[used], motion[l], l, plane, x, y, w, h);
    weight[used++] = chroma_weight(ctx, l, motion[l].ref_idx, plane);
  }
  Pel* pred = preds[0];
  if (used == 2) {
    if (changes_chroma(weight[0]) || changes_chroma(weight[1]))
      k.weight_bi[w - 1](pred, pred, preds[1], rows, 8, weight[0].w, weight[0].o, weight[1].w, weight[1].o, 1,
                         1);
    else
      k.avg_h[w - 1](pred, pred, preds[1], 8, 8, rows);
  } else if (changes_chroma(weight[0])) {
    k.weight_uni[w - 1](pred, rows, 8, weight[0].w, weight[0].o, 0, 0);
  }
  const Pel* src = ctx.mb_src[1 + plane] + 8 * row_unit * y + 4 * x;
  return static_cast<int>(ctx.cost->h[w - 1](src, pred, 8, 8, rows));
}

}  // namespace

template <class Pel>
void predict_luma_block(MbEncoderContext<Pel>& ctx, Pel* dst, const MotionEntry& e, int list, int x, int y,
                        int w, int h) {
  const int fx = e.mv.x & 3, fy = e.mv.y & 3;
  // The kernels for fractions 1 and 3 are one, told apart by the last two arguments.
  const int kind = 3 * (fy == 3 ? 1 : fy) + (fx == 3 ? 1 : fx);
  const int stride = ctx.geom_luma->stride << ctx.field_mb;
  const Pel* src = ctx.ref_list[list][e.ref_idx]->planes.template get<Pel>(0) +
                   static_cast<ptrdiff_t>(ctx.mb_y_field + 8 * y + (e.mv.y >> 2)) * stride + ctx.mb_x +
                   8 * x + (e.mv.x >> 2);
  dst += 8 * y * 16 + 8 * x;
  for (int column = 0; column < 8 * w; column += 8)
    ctx.kernels->luma_qpel[1][kind](dst + column, src + column, 8 * h, stride, fx == 3, fy == 3);
}

template <class Pel>
void join_luma(const MbEncoderContext<Pel>& ctx, Pel* dst, const Pel* a, const Pel* b, int ref0, int ref1,
               int w, int h) {
  const Weight w0 = luma_weight(ctx, 0, ref0), w1 = luma_weight(ctx, 1, ref1);
  if (changes_luma(w0) || changes_luma(w1))
    ctx.kernels->weight_bi[w](dst, a, b, 8 * h, 16, w0.w, w0.o, w1.w, w1.o, 32, 6);
  else
    ctx.kernels->avg_h[w](dst, a, b, 16, 16, 8 * h);
}

template <class Pel>
int add_chroma_cost(MbEncoderContext<Pel>& ctx, int cost, int limit, const MotionEntry motion[2], int x,
                    int y, int w, int h) {
  for (int plane = 0; plane < 2 && cost < limit; ++plane)
    cost += chroma_plane_cost(ctx, motion, plane, x, y, w, h);
  return cost;
}

template void predict_luma_block(MbEncoderContext<u8>&, u8*, const MotionEntry&, int, int, int, int, int);
template void predict_luma_block(MbEncoderContext<u16>&, u16*, const MotionEntry&, int, int, int, int, int);
template void join_luma(const MbEncoderContext<u8>&, u8*, const u8*, const u8*, int, int, int, int);
template void join_luma(const MbEncoderContext<u16>&, u16*, const u16*, const u16*, int, int, int, int);
template int add_chroma_cost(MbEncoderContext<u8>&, int, int, const MotionEntry*, int, int, int, int);
template int add_chroma_cost(MbEncoderContext<u16>&, int, int, const MotionEntry*, int, int, int, int);

}  // namespace h264
