#include "analysis/chroma_prediction.h"

#include <algorithm>

#include "analysis/motion_comp.h"

namespace h264 {
namespace {

bool same_motion(const MotionEntry* motion, int a, int b) {
  for (int list = 0; list < 8; list += 4) {
    const MotionEntry &p = motion[list + a], &q = motion[list + b];
    if (p.ref_idx != q.ref_idx || (p.ref_idx >= 0 && p.mv != q.mv)) return false;
  }
  return true;
}

// One reference block: where its first sample lies, in eighths of a chroma sample, and its size.
struct ChromaBlock {
  int x, y, width, height;
};

// The plane's border repeats the frame's last lines. A macroblock of an MBAFF picture may see only one field
// of it, so rows outside are taken from the last one inside.
template <class Pel>
void interpolate_at_edge(const MbEncoderContext<Pel>& ctx, Pel* dst, const Pel* plane, int stride,
                         const ChromaBlock& b) {
  constexpr int kStride = 48;  // a row, and room for kernels that load more than they use
  Pel rows[17 * kStride] = {};
  const int last = (ctx.geom_chroma->aligned_height >> ctx.field_mb) - 1;
  for (int y = 0; y <= b.height; ++y) {
    const int row = std::clamp((b.y >> 3) + y, 0, last);
    std::copy_n(plane + static_cast<ptrdiff_t>(row) * stride + (b.x >> 3), b.width + 1, rows + y * kStride);
  }
  ctx.kernels->chroma_mc[b.width / 4](dst, rows, b.height, kStride, b.x & 7, b.y & 7);
}

template <class Pel>
void interpolate(const MbEncoderContext<Pel>& ctx, Pel* dst, const Pel* plane, const ChromaBlock& b) {
  const int stride = ctx.geom_chroma->stride << ctx.field_mb;
  const int row = b.y >> 3;
  if (ctx.mbaff && (row < 0 || row + b.height >= ctx.geom_chroma->aligned_height >> ctx.field_mb)) {
    interpolate_at_edge(ctx, dst, plane, stride, b);
    return;
  }
  const Pel* src = plane + static_cast<ptrdiff_t>(row) * stride + (b.x >> 3);
  ctx.kernels->chroma_mc[b.width / 4](dst, src, b.height, stride, b.x & 7, b.y & 7);
}

// Predicts one block of w x h quarters, at quarter (qx, qy), of both planes.
template <class Pel>
void predict_block(MbEncoderContext<Pel>& ctx, int qx, int qy, int w, int h) {
  const KernelTable<Pel>& k = *ctx.kernels;
  const int quarter_height = ctx.chroma_height / 2, size = 8 * ctx.chroma_height;
  const int height = h * quarter_height;
  const MotionEntry* motion = ctx.trial_motion().motion;
  for (int plane = 0; plane < 2; ++plane) {
    Pel* const first = ctx.pred_buf + kPredChroma + plane * size + 8 * qy * quarter_height + 4 * qx;
    Pel* const preds[2] = {first, first + 2 * size};
    Weight weight[2];
    int used = 0;
    for (int list = 0; list <= ctx.b_slice; ++list) {
      const MotionEntry& e = motion[4 * list + 2 * qy + qx];
      if (e.ref_idx < 0) continue;
      const DpbPicture& ref = *ctx.ref_list[list][e.ref_idx];
      ChromaBlock b{4 * (ctx.mb_x + 8 * qx) + e.mv.x, 4 * (ctx.mb_y_field + 8 * qy) + e.mv.y, 4 * w, height};
      if (ctx.chroma_format == 1)
        b.y += ctx.bottom_field_offset - (ref.flags & kPicBottom ? 2 : 0);  // Table 8-9
      else
        b.y *= 2;
      interpolate(ctx, preds[used], ref.planes.template get<Pel>(1 + plane), b);
      weight[used++] = chroma_weight(ctx, list, e.ref_idx, plane);
    }
    if (used == 1) {
      if (changes_chroma(weight[0])) k.weight_uni[w - 1](first, height, 8, weight[0].w, weight[0].o, 0, 0);
    } else if (changes_chroma(weight[0]) || changes_chroma(weight[1])) {
      k.weight_bi[w - 1](first, first, preds[1], height, 8, weight[0].w, weight[0].o, weight[1].w,
                         weight[1].o, 1, 1);
    } else {
      k.avg_h[w - 1](first, first, preds[1], 8, 8, height);
    }
  }
}

}  // namespace

template <class Pel>
void predict_chroma(MbEncoderContext<Pel>& ctx) {
  // The largest blocks with one motion.
  const MotionEntry* m = ctx.trial_motion().motion;
  const int w = same_motion(m, 0, 1) && same_motion(m, 2, 3) ? 2 : 1;
  const int h = same_motion(m, 0, 2) && same_motion(m, 1, 3) ? 2 : 1;
  for (int y = 0; y < 2; y += h)
    for (int x = 0; x < 2; x += w) predict_block(ctx, x, y, w, h);
  for (int plane = 0; plane < 2; ++plane)
    ctx.trial_chroma().pred[plane] = ctx.pred_buf + kPredChroma + plane * 8 * ctx.chroma_height;
}

template void predict_chroma(MbEncoderContext<u8>&);
template void predict_chroma(MbEncoderContext<u16>&);

}  // namespace h264
