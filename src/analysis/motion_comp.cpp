/*
 * Builds motion-compensated predictions from the reference pictures. Luma is fetched for one list
 * at a time, and join_luma merges two such blocks, weighted or averaged. For chroma, a ChromaBlock
 * gathers origins and weights once, then interpolates, weights and joins for whatever vectors it
 * holds at the time. Its add_cost and predict_chroma write to the same part of pred_buf, so a cost
 * measured after predict_chroma overwrites the prediction kept there.
 */
#include "analysis/motion_comp.h"

#include <algorithm>

#include "analysis/analysis.h"

namespace h264 {
namespace {

// The plane's border repeats the frame's last lines. A macroblock of an MBAFF picture may see only one field
// of it, so rows outside are taken from the last one inside. src points into the plane, at the given row.
template <class Pel>
void interpolate_at_edge(const KernelTable<Pel>& kernels, Pel* dst, const Pel* src, int row, int last_row,
                         int w, int h, int stride, int dx, int dy) {
  constexpr int kStride = 48;  // a row, and room for kernels that load more than they use
  Pel rows[17 * kStride] = {};
  // Bilinear interpolation reads one row and one column more than it writes, hence h + 1 rows of 4
  // * w + 1 samples.
  for (int y = 0; y <= h; ++y) {
    const int inside = std::clamp(row + y, 0, last_row);
    // Only rows are clamped: with row -2, the first three copies all take row 0. Columns still
    // rely on the plane's border.
    std::copy_n(src + static_cast<ptrdiff_t>(inside - row) * stride, 4 * w + 1, rows + y * kStride);
  }
  kernels.chroma_mc[w](dst, rows, h, kStride, dx, dy);
}

}  // namespace

template <class Pel>
void predict_luma_block(MbEncoderContext<Pel>& ctx, Pel* dst, const MotionEntry& e, int list, int x, int y,
                        int w, int h) {
  // The mask and the arithmetic shift below agree for negative vectors too: -3 gives fraction 1
  // and whole part -1, together -3/4.
  const int fx = e.mv.x & 3, fy = e.mv.y & 3;
  const int kind = luma_qpel_entry(fx, fy);
  const int stride = ctx.geom_luma->stride << ctx.field_mb;
  const Pel* src = ctx.ref_list[list][e.ref_idx]->planes.template get<Pel>(0) +
                   static_cast<ptrdiff_t>(ctx.mb_y_field + 8 * y + (e.mv.y >> 2)) * stride + ctx.mb_x +
                   8 * x + (e.mv.x >> 2);
  // dst comes in as the start of the macroblock's 16-wide buffer, not of the block.
  dst += 8 * y * 16 + 8 * x;
  if (!fx && !fy) return ctx.kernels->copy_h[w](dst, src, 16, stride, 8 * h);
  // The filters used here are 8 samples wide, so a 16-wide block takes two passes.
  for (int column = 0; column < 8 * w; column += 8)
    ctx.kernels->luma_qpel[1][kind](dst + column, src + column, 8 * h, stride, fx == 3, fy == 3);
}

template <class Pel>
void join_luma(const MbEncoderContext<Pel>& ctx, Pel* dst, const Pel* a, const Pel* b, int ref0, int ref1,
               int w, int h) {
  const Weight w0 = luma_weight(ctx, 0, ref0), w1 = luma_weight(ctx, 1, ref1);
  // One changed weight is enough to need the weighted form. The 32 and 6 round and shift for two
  // weights of denominator 32: weights 40 and 32 on samples 100 and 50 give (4000 + 1600 + 32) >>
  // 6 = 88.
  if (changes_luma(w0) || changes_luma(w1))
    ctx.kernels->weight_bi[w](dst, a, b, 8 * h, 16, w0.w, w0.o, w1.w, w1.o, 32, 6);
  else
    ctx.kernels->avg_h[w](dst, a, b, 16, 16, 8 * h);
}

template <class Pel>
ChromaBlock<Pel>::ChromaBlock(MbEncoderContext<Pel>& ctx, const MotionEntry motion[2], int x, int y, int w,
                              int h)
    : ctx_(ctx),
      w_(w),
      rows_(h * ctx.chroma_height / 2),
      stride_(ctx.geom_chroma->stride << ctx.field_mb),
      row_((ctx.mb_y_field + 8 * y) * ctx.chroma_height / 16),
      source_(ctx.chroma_height / 2 * y * 8 + 4 * x) {
  const ptrdiff_t origin = static_cast<ptrdiff_t>(row_) * stride_ + ctx.mb_x / 2 + 4 * x;
  for (int list = 0; list <= ctx.b_slice; ++list) {
    const int ref_idx = motion[list].ref_idx;
    if (ref_idx < 0) continue;
    const DpbPicture& picture = *ctx.ref_list[list][ref_idx];
    // References are packed: a block predicted from list 1 alone has its vector and reference at
    // index 0. At least one list must be in use, as predict reads index 0 unasked.
    vector[used_] = motion[list].mv;
    Reference& ref = refs_[used_++];
    for (int plane = 0; plane < 2; ++plane) {
      ref.origin[plane] = picture.planes.template get<Pel>(1 + plane) + origin;
      ref.weight[plane] = chroma_weight(ctx, list, ref_idx, plane);
    }
    // Fields of unequal parity, Table 8-9.
    if (ctx.chroma_format == 1) ref.offset = ctx.bottom_field_offset - (picture.flags & kPicBottom ? 2 : 0);
  }
}

template <class Pel>
void ChromaBlock<Pel>::interpolate(Pel* dst, int i, int plane) const {
  const Reference& ref = refs_[i];
  // A quarter luma sample is an eighth of a chroma sample, but 4:2:2 keeps the full height, so its
  // vertical part is doubled: 5 becomes 10, one row and 2/8.
  const int x = vector[i].x, y = (vector[i].y << (ctx_.chroma_format - 1)) + ref.offset;  // eighths
  const Pel* src = ref.origin[plane] + static_cast<ptrdiff_t>(y >> 3) * stride_ + (x >> 3);
  if (ctx_.mbaff) {
    const int row = row_ + (y >> 3), last = (ctx_.geom_chroma->aligned_height >> ctx_.field_mb) - 1;
    // row + rows_ is the extra row that interpolation reads. With last = 543, eight rows from 536
    // would touch 544 and take the edge path.
    if (row < 0 || row + rows_ > last) {
      interpolate_at_edge(*ctx_.kernels, dst, src, row, last, w_, rows_, stride_, x & 7, y & 7);
      return;
    }
  }
  // chroma_mc is indexed by w_ itself, unlike the weighting and cost kernels, which take w_ - 1.
  ctx_.kernels->chroma_mc[w_](dst, src, rows_, stride_, x & 7, y & 7);
}

template <class Pel>
void ChromaBlock<Pel>::predict(Pel* const preds[2], int plane) const {
  const KernelTable<Pel>& k = *ctx_.kernels;
  // b is merely bound here; its weight is set only when two references are in use, so it must not
  // be read before the return below.
  const Weight &a = refs_[0].weight[plane], &b = refs_[1].weight[plane];
  interpolate(preds[0], 0, plane);
  if (used_ == 1) {
    if (changes_chroma(a)) k.weight_uni[w_ - 1](preds[0], rows_, 8, a.w, a.o, 0, 0);
    return;
  }
  interpolate(preds[1], 1, plane);
  if (changes_chroma(a) || changes_chroma(b))
    k.weight_bi[w_ - 1](preds[0], preds[0], preds[1], rows_, 8, a.w, a.o, b.w, b.o, 1, 1);
  else
    k.avg_h[w_ - 1](preds[0], preds[0], preds[1], 8, 8, rows_);
}

template <class Pel>
int ChromaBlock<Pel>::add_cost(int cost, int limit) const {
  Pel* const preds[2] = {ctx_.pred_buf + kPredChroma, ctx_.pred_buf + kPredChroma + 256};
  // Once the limit is reached Cr is left out, so a result at or above it is no full cost.
  for (int plane = 0; plane < 2 && cost < limit; ++plane) {
    predict(preds, plane);
    cost += static_cast<int>(ctx_.cost->h[w_ - 1](ctx_.mb_src[1 + plane] + source_, preds[0], 8, 8, rows_));
  }
  return cost;
}

template <class Pel>
void predict_chroma(MbEncoderContext<Pel>& ctx) {
  // The largest blocks with one motion.
  const MotionEntry* m = ctx.trial_motion().motion;
  // Two 16x8 halves, for example, give w = 2 and h = 1, hence two blocks; four different quarters
  // give four.
  const int w = same_motion(m, 0, 1) && same_motion(m, 2, 3) ? 2 : 1;
  const int h = same_motion(m, 0, 2) && same_motion(m, 1, 3) ? 2 : 1;
  const int size = 8 * ctx.chroma_height;
  Pel* const pred = ctx.pred_buf + kPredChroma;
  for (int y = 0; y < 2; y += h)
    for (int x = 0; x < 2; x += w) {
      const MotionEntry motion[2] = {m[2 * y + x], m[4 + 2 * y + x]};
      const ChromaBlock<Pel> block(ctx, motion, x, y, w, h);
      for (int plane = 0; plane < 2; ++plane) {
        Pel* const at = pred + plane * size + y * size / 2 + 4 * x;
        // Scratch lies behind both planes, so finished blocks survive: in 4:2:0, Cb starts at 0,
        // Cr at 64, and their scratch at 128 and 192.
        Pel* const preds[2] = {at, at + 2 * size};
        block.predict(preds, plane);
      }
    }
  for (int plane = 0; plane < 2; ++plane) ctx.trial_chroma().pred[plane] = pred + plane * size;
}

template void predict_luma_block(MbEncoderContext<u8>&, u8*, const MotionEntry&, int, int, int, int, int);
template void predict_luma_block(MbEncoderContext<u16>&, u16*, const MotionEntry&, int, int, int, int, int);
template void join_luma(const MbEncoderContext<u8>&, u8*, const u8*, const u8*, int, int, int, int);
template void join_luma(const MbEncoderContext<u16>&, u16*, const u16*, const u16*, int, int, int, int);
template class ChromaBlock<u8>;
template class ChromaBlock<u16>;
template void predict_chroma(MbEncoderContext<u8>&);
template void predict_chroma(MbEncoderContext<u16>&);

}  // namespace h264
