/*
 * Builds the inter prediction of a macroblock for both reconstructions at once, from the same
 * vectors and weights but each from its own reference samples. The macroblock is split into the
 * largest partitions that move alike; each is interpolated from one list or from two, which are
 * then averaged or weighted together. Blocks that reach too far out of a reference plane are read
 * from a padded copy, so the kernels never need to know about edges.
 */
#include "reencode/mb/inter.h"

#include <algorithm>

#include "analysis/motion_comp.h"
#include "reencode/mb/partitions.h"

namespace h264 {
namespace {

// How far beyond a block its interpolation reaches.
struct Reach {
  int before, after;
  int columns;  // that the kernel loads at least, whether it uses them or not
};
// The six-tap luma filter needs 2 samples before and 3 behind, so a block 16 wide reads 21
// columns. Chroma is bilinear and needs 1 behind, but a block 4 wide still needs 16 readable
// columns, not 5.
constexpr Reach kLumaReach = {2, 3, 0}, kChromaReach = {0, 1, 16};

// The samples that a block is interpolated from, on both sides. Where they leave the plane, they are copies
// in which the edge repeats.
template <class Pel>
class ReferenceBlock {
 public:
  // The position is that of the block itself, already moved by the whole part of its vector; the
  // reach is added here.
  ReferenceBlock(const ReencodePlane& plane, PictureStructure structure, int x, int y, int w, int h,
                 const Reach& reach) {
    const PlaneLines<Pel> lines(plane, structure);
    const int left = x - reach.before, top = y - reach.before;
    const int columns = reach.before + w + reach.after, rows = reach.before + h + reach.after;
    // Sideways the plane's border may be read too, but no row above or below the plane: there a
    // copy is made. For a field, the last row is counted in lines of that field.
    const bool inside = left >= -plane.border &&
                        left + std::max(columns, reach.columns) - 1 <= plane.max_x + plane.border &&
                        top >= 0 && top + rows - 1 <= lines.max_y;
    stride = inside ? lines.stride : kCopyStride;
    for (int side : {kDec, kRec}) {
      // In the copy, the block starts as many rows down and columns in as the filter reaches back:
      // for luma 2 * 33 = 66 samples behind the start.
      first[side] = inside ? lines.at(side, x, y) : copy_[side] + reach.before * (kCopyStride + 1);
      // Clamping the row repeats the first or last line for rows outside the plane.
      for (int row = 0; !inside && row < rows; ++row)
        copy_row(copy_[side] + row * kCopyStride, lines.at(side, 0, std::clamp(top + row, 0, lines.max_y)),
                 left, columns, plane.max_x);
    }
  }

  const Pel* first[2];  // by Side
  int stride;

 private:
  // Large enough for the widest luma block with its reach, 21 by 21; chroma blocks need less.
  static constexpr int kCopyStride = 32, kCopyRows = 16 + kLumaReach.before + kLumaReach.after;

  static void copy_row(Pel* to, const Pel* line, int left, int columns, int max_x) {
    // Where 32 samples lie within the line, they are copied whole, more than needed but just one
    // row of the copy.
    if (left >= 0 && left + kCopyStride - 1 <= max_x) {
      std::copy_n(line + left, kCopyStride, to);
      return;
    }
    // With left at -2, the first three samples all come from column 0.
    for (int i = 0; i < columns; ++i) to[i] = line[std::clamp(left + i, 0, max_x)];
  }

  Pel copy_[2][kCopyRows * kCopyStride];
};

// The largest partitions within which all moves alike. Direct prediction seldom needs its quarters.
int partition_to_predict(const MbRecord& mb) {
  // Other shapes, and macroblocks marked as fine, keep their partition.
  if (mb.partition != kPart8x8 || mb.fine) return mb.partition;
  // The quarters are numbered row by row. If 0 moves like 1 and 2 like 3, but the upper pair
  // unlike the lower, two 16x8 partitions do; if the columns agree as well, one 16x16 does.
  const bool wide = same_motion(mb.motion, 0, 1) && same_motion(mb.motion, 2, 3);
  const bool high = same_motion(mb.motion, 0, 2) && same_motion(mb.motion, 1, 3);
  return wide ? (high ? kPart16x16 : kPart16x8) : (high ? kPart8x16 : kPart8x8);
}

template <class Pel>
struct InterPredictor {
  using Samples = MbSamples<Pel>;

  const SampleTools<Pel>& tools;
  const MbRecord& mb;
  const MbPlace& place;
  const MbReferences& references;

  // Samples of a plane that a 4x4 luma block takes.
  int block_width(int plane) const { return plane ? 2 : 4; }
  // Gives 2 rows for chroma that is 8 high and 4 for chroma that is 16 high.
  int block_height(int plane) const { return tools.height(plane) / 4; }
  int offset_of(const BlockRect& rect, int plane) const {
    return rect.y * block_height(plane) * Samples::stride(plane) + rect.x * block_width(plane);
  }

  void interpolate_luma(Samples out[2], const ReencodeRefListEntry& ref, const BlockRect& rect, Mv mv) const {
    // The fraction is never negative, as the shift rounds down: -5 gives a whole part of -2 and a
    // fraction of 3, which is -8 + 3 quarters.
    const int w = 4 * rect.w, h = 4 * rect.h, fx = mv.x & 3, fy = mv.y & 3;
    const ReferenceBlock<Pel> from(references.view(ref).plane[0], ref.structure,
                                   16 * place.column + 4 * rect.x + (mv.x >> 2),
                                   16 * place.row + 4 * rect.y + (mv.y >> 2), w, h, kLumaReach);
    // The kernels cover a width of 4 or 8, so a block 16 wide takes two calls, at columns 0 and 8.
    const auto kernel = tools.blocks.luma_qpel[w > 4][luma_qpel_entry(fx, fy)];
    for (int side : {kDec, kRec}) {
      Pel* to = out[side].luma + offset_of(rect, 0);
      if (fx == 0 && fy == 0)
        tools.blocks.copy_h[w / 8](to, from.first[side], 16, from.stride, h);
      else
        for (int x = 0; x < w; x += 8) kernel(to + x, from.first[side] + x, h, from.stride, fx == 3, fy == 3);
    }
  }

  // In eighths of a chroma row. The rows of fields of unequal parity lie apart (Table 8-9).
  int chroma_vertical(const ReencodeRefListEntry& ref, Mv mv) const {
    // Chroma 16 high has as many rows as luma, so a quarter is two eighths. With half the rows, a
    // quarter of a luma row is already an eighth of a chroma row; a bottom field that refers to a
    // top field then adds 2, and the reverse takes 2 away.
    if (tools.chroma_height == 16) return 2 * mv.y;
    const auto bottom = [](PictureStructure structure) { return structure == kBottomField; };
    return mv.y + 2 * (bottom(place.structure) - bottom(ref.structure));
  }

  void interpolate_chroma(Samples out[2], const ReencodeRefListEntry& ref, const BlockRect& rect,
                          Mv mv) const {
    const int w = 2 * rect.w, h = block_height(1) * rect.h, down = chroma_vertical(ref, mv);
    // Chroma is half as wide as luma in both formats handled here, so horizontal quarters count as
    // eighths.
    const int x = 8 * place.column + 2 * rect.x + (mv.x >> 3);
    const int y = block_height(1) * (4 * place.row + rect.y) + (down >> 3);
    for (int plane = 1; plane < 3; ++plane) {
      const ReferenceBlock<Pel> from(references.view(ref).plane[plane], ref.structure, x, y, w, h,
                                     kChromaReach);
      for (int side : {kDec, kRec})
        tools.blocks.chroma_mc[w / 4](out[side].plane(plane) + offset_of(rect, plane), from.first[side], h,
                                      from.stride, mv.x & 7, down & 7);
    }
  }

  void interpolate(Samples out[2], const BlockRect& partition, int list, int ref_idx) const {
    // The reference is the same for the whole partition; only vectors may differ between the parts
    // of a quarter.
    const ReencodeRefListEntry ref = references.at(list, ref_idx);
    each_part(partition, MotionSyntax<true>{mb}.shape(partition.quarter()), [&](const BlockRect& part) {
      const Mv mv = mb.block_mv(list, part.block());
      interpolate_luma(out, ref, part, mv);
      interpolate_chroma(out, ref, part, mv);
    });
  }

  void weigh(Samples& samples, const BlockRect& rect, int plane, const PredictionWeights& weights,
             int list) const {
    // The rounding term below is half the divisor: 16 for a log2_denom of 5, and 0 for 0, where
    // shifting by one less would be undefined.
    const SampleWeight v = weights.list[list];
    tools.blocks.weight_uni[rect.w * block_width(plane) / 8](
        samples.plane(plane) + offset_of(rect, plane), rect.h * block_height(plane), Samples::stride(plane),
        v.weight, v.offset, (1 << weights.log2_denom) >> 1, weights.log2_denom);
  }

  // weights: null for the plain average.
  void join(Samples& first, const Samples& second, const BlockRect& rect, int plane,
            const PredictionWeights* weights) const {
    // Partitions are at least a quarter of the macroblock, so widths are 4, 8 or 16 and give the
    // indices 0, 1 and 2.
    const int size = rect.w * block_width(plane) / 8, h = rect.h * block_height(plane),
              stride = Samples::stride(plane);
    Pel* a = first.plane(plane) + offset_of(rect, plane);
    const Pel* b = second.plane(plane) + offset_of(rect, plane);
    // If neither weight changes anything, the plain average is used.
    if (!weights || !(weights->changes(0) || weights->changes(1)))
      return tools.blocks.avg_h[size](a, a, b, stride, stride, h);
    const auto [w0, w1] = weights->list;
    // The vector kernels need room in 16 bits. A weight that a header leaves out can be 128, and a damaged
    // header can have any sum.
    const bool small = std::max({w0.weight, w1.weight, std::abs(w0.weight + w1.weight)}) < 128;
    // Two weights of 64 fit by themselves but sum to 128, so they take the portable kernels; two
    // of 32 don't.
    const KernelTable<Pel>& kernels =
        small ? tools.blocks : kernel_table<Pel>(SimdTier::Portable, tools.depth);
    // The sum of both lists has twice the scale, hence the extra bit of shift: for a log2_denom of
    // 5 it adds 32 and shifts by 6.
    kernels.weight_bi[size](a, a, b, h, stride, w0.weight, w0.offset, w1.weight, w1.offset,
                            1 << weights->log2_denom, weights->log2_denom + 1);
  }

  void predict(Samples out[2], const BlockRect& rect) const {
    // The motion of list 1 lies four entries behind that of list 0; a negative index means that
    // the list isn't used.
    const int ref_idx[2] = {mb.motion[rect.quarter()].ref_idx, mb.motion[4 + rect.quarter()].ref_idx};
    // List 1 is taken first only where list 0 is unused, so with two lists the first prediction is
    // always that of list 0.
    const int list = ref_idx[0] < 0;
    interpolate(out, rect, list, ref_idx[list]);
    PredictionWeights weights[3];
    const bool weighted = references.weights(ref_idx, weights);
    if (ref_idx[1 - list] >= 0) {
      Samples second[2];
      interpolate(second, rect, 1, ref_idx[1]);
      for (int plane = 0; plane < 3; ++plane)
        for (int side : {kDec, kRec})
          join(out[side], second[side], rect, plane, weighted ? &weights[plane] : nullptr);
      return;
    }
    // With one list, planes whose weight changes nothing are left as interpolated.
    for (int plane = 0; weighted && plane < 3; ++plane)
      if (weights[plane].changes(list))
        for (int side : {kDec, kRec}) weigh(out[side], rect, plane, weights[plane], list);
  }
};

}  // namespace

template <class Pel>
void predict_inter(const SampleTools<Pel>& tools, const MbRecord& mb, const MbPlace& place,
                   const MbReferences& references, MbSamples<Pel> out[2]) {
  const InterPredictor<Pel> predictor = {tools, mb, place, references};
  each_partition(partition_to_predict(mb), [&](const BlockRect& rect) { predictor.predict(out, rect); });
}

// The template is defined in this source file, so both sample types have to be instantiated here
// for callers elsewhere to link.
template void predict_inter(const SampleTools<u8>&, const MbRecord&, const MbPlace&, const MbReferences&,
                            MbSamples<u8>[2]);
template void predict_inter(const SampleTools<u16>&, const MbRecord&, const MbPlace&, const MbReferences&,
                            MbSamples<u16>[2]);

}  // namespace h264
