// Motion-compensated prediction: luma blocks, the chroma of a candidate, and its share of a motion cost.
//
// Blocks are (x, y, w, h) in units of 8 luma samples within the macroblock; kernel arrays count 4, 8 and 16
// samples wide, so that a luma block's entry is [w] and its chroma block's [w - 1].
#pragma once

#include "analysis/mb_context.h"

namespace h264 {

struct Weight {
  int w, o;
};

// Weights belong to frames: both fields that an MBAFF macroblock may refer to share one entry.
inline int weight_index(const MbContext& ctx, int ref_idx) { return ref_idx >> (ctx.mbaff & ctx.field_mb); }

inline Weight luma_weight(const MbContext& ctx, int list, int ref_idx) {
  const WeightTables& t = ctx.slice->header.weights;
  const int i = weight_index(ctx, ref_idx);
  return {t.luma_weight[list][i], t.luma_offset[list][i]};
}

inline Weight chroma_weight(const MbContext& ctx, int list, int ref_idx, int plane) {
  const WeightTables& t = ctx.slice->header.weights;
  const int i = weight_index(ctx, ref_idx);
  return {t.chroma_weight[list][plane][i], t.chroma_offset[list][plane][i]};
}

// The weights' denominators are 32 for luma and 1 for chroma.
inline bool changes_luma(Weight v) { return v.w != 32 || v.o != 0; }
inline bool changes_chroma(Weight v) { return v.w != 1 || v.o != 0; }

// Whether two quarters move alike in both lists.
inline bool same_motion(const MotionEntry motion[8], int a, int b) {
  for (int list = 0; list < 8; list += 4) {
    const MotionEntry &p = motion[list + a], &q = motion[list + b];
    if (p.ref_idx != q.ref_idx || (p.ref_idx >= 0 && p.mv != q.mv)) return false;
  }
  return true;
}

// Applies the weight of a reference to a block of stride 16, if it has one.
template <class Pel>
inline void weight_luma_block(const MbEncoderContext<Pel>& ctx, Pel* block, int list, int ref_idx, int w,
                              int h) {
  const Weight v = luma_weight(ctx, list, ref_idx);
  if (changes_luma(v)) ctx.kernels->weight_uni[w](block, 8 * h, 16, v.w, v.o, 16, 5);
}

// Joins the predictions of both lists, which have no weights applied yet (stride 16). dst may be a.
template <class Pel>
void join_luma(const MbEncoderContext<Pel>& ctx, Pel* dst, const Pel* a, const Pel* b, int ref0, int ref1,
               int w, int h);

// The chroma of a block, as its references predict it. What the vectors don't change is worked out once.
template <class Pel>
class ChromaBlock {
 public:
  // motion[l] is the block's entry of list l.
  ChromaBlock(MbEncoderContext<Pel>& ctx, const MotionEntry motion[2], int x, int y, int w, int h);

  // Weighted prediction of one plane into preds[0] (stride 8); preds[1] is scratch.
  void predict(Pel* const preds[2], int plane) const;
  // Adds the Cb distortion to `cost` and then, while that stays below `limit`, the Cr distortion.
  int add_cost(int cost, int limit) const;

  Mv vector[2];  // of the references in use; free to change

 private:
  struct Reference {
    const Pel* origin[2];  // of the block in each plane
    Weight weight[2];
    int offset = 0;  // vertical, in eighths of a sample
  };
  void interpolate(Pel* dst, int i, int plane) const;

  MbEncoderContext<Pel>& ctx_;
  const int w_, rows_, stride_;
  const int row_;     // the block's first one in the plane
  const int source_;  // the block's place in the packed source copy
  Reference refs_[2];
  int used_ = 0;
};

template <class Pel>
int add_chroma_cost(MbEncoderContext<Pel>& ctx, int cost, int limit, const MotionEntry motion[2], int x,
                    int y, int w, int h) {
  return ChromaBlock<Pel>(ctx, motion, x, y, w, h).add_cost(cost, limit);
}

// Predicts both chroma planes from the trial motion into pred_buf and points the trial chroma record there.
template <class Pel>
void predict_chroma(MbEncoderContext<Pel>& ctx);

}  // namespace h264
