#include "analysis/motion_comp.h"

#include <algorithm>

#include "analysis/analysis.h"

namespace h264 {
namespace {

// Part of a reference plane: where its first sample lies, in eighths of a chroma sample, and its size.
struct ChromaArea {
  int x, y, width, height;
};

// The plane's border repeats the frame's last lines. A macroblock of an MBAFF picture may see only one field
// of it, so rows outside are taken from the last one inside.
template <class Pel>
void interpolate_at_edge(const MbEncoderContext<Pel>& ctx, Pel* dst, const Pel* plane, int stride,
                         const ChromaArea& a) {
  constexpr int kStride = 48;  // a row, and room for kernels that load more than they use
  Pel rows[17 * kStride] = {};
  const int last = (ctx.geom_chroma->aligned_height >> ctx.field_mb) - 1;
  for (int y = 0; y <= a.height; ++y) {
    const int row = std::clamp((a.y >> 3) + y, 0, last);
    std::copy_n(plane + static_cast<ptrdiff_t>(row) * stride + (a.x >> 3), a.width + 1, rows + y * kStride);
  }
  ctx.kernels->chroma_mc[a.width / 4](dst, rows, a.height, kStride, a.x & 7, a.y & 7);
}

// Prediction from one list into dst (stride 8), without weighting.
template <class Pel>
void interpolate_chroma(const MbEncoderContext<Pel>& ctx, Pel* dst, const MotionEntry& e, int list, int plane,
                        int x, int y, int w, int h) {
  const DpbPicture& ref = *ctx.ref_list[list][e.ref_idx];
  ChromaArea a{4 * (ctx.mb_x + 8 * x) + e.mv.x, 4 * (ctx.mb_y_field + 8 * y) + e.mv.y, 4 * w,
               h * ctx.chroma_height / 2};
  if (ctx.chroma_format == 1)
    a.y += ctx.bottom_field_offset - (ref.flags & kPicBottom ? 2 : 0);  // fields of unequal parity, Table 8-9
  else
    a.y *= 2;
  const Pel* samples = ref.planes.template get<Pel>(1 + plane);
  const int stride = ctx.geom_chroma->stride << ctx.field_mb, row = a.y >> 3;
  if (ctx.mbaff && (row < 0 || row + a.height >= ctx.geom_chroma->aligned_height >> ctx.field_mb)) {
    interpolate_at_edge(ctx, dst, samples, stride, a);
    return;
  }
  const Pel* src = samples + static_cast<ptrdiff_t>(row) * stride + (a.x >> 3);
  ctx.kernels->chroma_mc[w](dst, src, a.height, stride, a.x & 7, a.y & 7);
}

// Weighted prediction of one plane's share of a block into preds[0] (stride 8); preds[1] is scratch.
// motion[l] is the block's entry of list l.
template <class Pel>
void predict_chroma_block(const MbEncoderContext<Pel>& ctx, Pel* const preds[2], const MotionEntry motion[2],
                          int plane, int x, int y, int w, int h) {
  const KernelTable<Pel>& k = *ctx.kernels;
  const int rows = h * ctx.chroma_height / 2;
  Weight weight[2];
  int used = 0;
  for (int l = 0; l <= ctx.b_slice; ++l) {
    if (motion[l].ref_idx < 0) continue;
    interpolate_chroma(ctx, preds[used], motion[l], l, plane, x, y, w, h);
    weight[used++] = chroma_weight(ctx, l, motion[l].ref_idx, plane);
  }
  const Weight &a = weight[0], &b = weight[1];
  if (used == 1) {
    if (changes_chroma(a)) k.weight_uni[w - 1](preds[0], rows, 8, a.w, a.o, 0, 0);
  } else if (changes_chroma(a) || changes_chroma(b)) {
    k.weight_bi[w - 1](preds[0], preds[0], preds[1], rows, 8, a.w, a.o, b.w, b.o, 1, 1);
  } else {
    k.avg_h[w - 1](preds[0], preds[0], preds[1], 8, 8, rows);
  }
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
  Pel* const preds[2] = {ctx.pred_buf + kPredChroma, ctx.pred_buf + kPredChroma + 256};
  const int quarter = ctx.chroma_height / 2;
  for (int plane = 0; plane < 2 && cost < limit; ++plane) {
    predict_chroma_block(ctx, preds, motion, plane, x, y, w, h);
    const Pel* src = ctx.mb_src[1 + plane] + 8 * quarter * y + 4 * x;
    cost += static_cast<int>(ctx.cost->h[w - 1](src, preds[0], 8, 8, h * quarter));
  }
  return cost;
}

template <class Pel>
void predict_chroma(MbEncoderContext<Pel>& ctx) {
  // The largest blocks with one motion.
  const MotionEntry* m = ctx.trial_motion().motion;
  const int w = same_motion(m, 0, 1) && same_motion(m, 2, 3) ? 2 : 1;
  const int h = same_motion(m, 0, 2) && same_motion(m, 1, 3) ? 2 : 1;
  const int size = 8 * ctx.chroma_height;
  for (int plane = 0; plane < 2; ++plane) {
    Pel* const pred = ctx.pred_buf + kPredChroma + plane * size;
    for (int y = 0; y < 2; y += h)
      for (int x = 0; x < 2; x += w) {
        Pel* const at = pred + y * size / 2 + 4 * x;
        Pel* const preds[2] = {at, at + 2 * size};
        const MotionEntry motion[2] = {m[2 * y + x], m[4 + 2 * y + x]};
        predict_chroma_block(ctx, preds, motion, plane, x, y, w, h);
      }
    ctx.trial_chroma().pred[plane] = pred;
  }
}

template void predict_luma_block(MbEncoderContext<u8>&, u8*, const MotionEntry&, int, int, int, int, int);
template void predict_luma_block(MbEncoderContext<u16>&, u16*, const MotionEntry&, int, int, int, int, int);
template void join_luma(const MbEncoderContext<u8>&, u8*, const u8*, const u8*, int, int, int, int);
template void join_luma(const MbEncoderContext<u16>&, u16*, const u16*, const u16*, int, int, int, int);
template int add_chroma_cost(MbEncoderContext<u8>&, int, int, const MotionEntry*, int, int, int, int);
template int add_chroma_cost(MbEncoderContext<u16>&, int, int, const MotionEntry*, int, int, int, int);
template void predict_chroma(MbEncoderContext<u8>&);
template void predict_chroma(MbEncoderContext<u16>&);

}  // namespace h264
