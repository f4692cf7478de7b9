/*
 * Derives weights for fades from how the brightness and contrast of the picture being coded differ
 * from those of its references. Planes are first sampled for their mean and deviation, and a
 * reference keeps its result for later pictures. estimate_weights turns these into a luma weight
 * and offset and into chroma offsets for the list entries. build_weighted_references reads the
 * luma pairs to write weighted copies, so it has to run second.
 */
#include "pipeline/weights.h"

#include <algorithm>
#include <cstdlib>

namespace h264 {

// The distance of the rows from 0 is the sum of their samples, so one helper yields the mean and,
// run again with that mean, the deviation. `plane` must point to the field's own first line, for
// here only the stride is doubled.
template <class Pel>
PlaneStatistics plane_mean_and_deviation(const Pel* plane, const PlaneGeometry& g, int field, int step,
                                         const KernelTable<Pel>& kernels) {
  const int rows = (g.aligned_height >> field) / step;
  const i64 count = i64{rows} * g.aligned_width;
  if (count == 0) return {};
  const i64 line = i64{g.stride} << field;
  const auto mean_distance = [&](int value) {
    u64 sum = 0;
    for (int y = 0; y < rows; ++y)
      sum += kernels.row_sad_value(plane + y * step * line, value, g.aligned_width);
    return static_cast<i32>((sum + count / 2) / count);
  };
  const i32 mean = mean_distance(0);
  return {mean, mean_distance(mean)};
}

template PlaneStatistics plane_mean_and_deviation(const u8*, const PlaneGeometry&, int, int,
                                                  const KernelTable<u8>&);
template PlaneStatistics plane_mean_and_deviation(const u16*, const PlaneGeometry&, int, int,
                                                  const KernelTable<u16>&);

namespace {

constexpr int kLumaStep = 4, kChromaStep = 2;

PlaneStatistics measure(const SamplePlanes& planes, int plane, int field, const CodingContext& coding) {
  const PlaneGeometry& g = plane == 0 ? *coding.luma : *coding.chroma;
  const int step = plane == 0 ? kLumaStep : kChromaStep;
  if (coding.deep())
    return plane_mean_and_deviation(planes.get<u16>(plane), g, field, step, coding.kernels<u16>());
  return plane_mean_and_deviation(planes.get<u8>(plane), g, field, step, coding.kernels<u8>());
}

// The look-ahead has measured 8-bit luma already.
PlaneStatistics source_luma(const EncFrameContext& c, const CodingContext& coding) {
  // A negative luma_mean means not measured yet. A field gets the stored values too, without a
  // look at its own lines.
  const SourcePicture* source = c.frame ? &c.frame->picture : nullptr;
  if (source && !coding.deep() && source->luma_mean >= 0) return {source->luma_mean, source->luma_deviation};
  return measure(c.source, 0, c.is_field(), coding);
}

struct Weight {
  i32 weight, offset;
};

// 32 is a weight of 1. Two weights of a bi-predicted block may add up to 128 at most (clause 7.4.3.2).
Weight luma_weight(PlaneStatistics now, PlaneStatistics reference, bool b_slice, int extra_bits) {
  // Contrast sets the weight, then the offset makes up for the brightness still missing. From mean
  // 100, deviation 20 to mean 60, deviation 10: the weight is 330 / 20 = 16, the distance 1920 -
  // 1600 = 320 and the offset 336 >> 5 = 10. A flat reference gives no ratio and keeps 32.
  const i32 w =
      reference.deviation ? (reference.deviation / 2 + 32 * now.deviation) / reference.deviation : 32;
  const i32 weight = std::clamp(w, -64, b_slice ? 64 : 127);
  const i32 distance = 32 * now.mean - reference.mean * weight;
  // Offsets are clamped in 8-bit units and then scaled back: at 10 bits a distance of 1280 gives
  // 1296 >> 7 = 10, returned as 40. Rounding the absolute value treats both signs alike.
  const i32 offset = (std::abs(distance) + 16) >> (5 + extra_bits);
  return {weight, std::clamp(distance < 0 ? -offset : offset, -128, 127) * (1 << extra_bits)};
}

// At 8 bits a mean of 120 with a deviation of 10 lies within its scatter round the neutral 128 and
// yields 0; higher depths skip this test.
i32 chroma_offset(PlaneStatistics now, i32 reference_mean, int extra_bits) {
  const i32 difference = now.mean - reference_mean;
  // A colour cast that the samples scatter round isn't worth an offset.
  if (extra_bits == 0)
    return std::abs(now.mean - 128) > now.deviation ? std::clamp(difference, -128, 127) : 0;
  const i32 offset = (std::abs(difference) + (1 << extra_bits >> 1)) >> extra_bits;
  return std::clamp(difference < 0 ? -offset : offset, -128, 127) * (1 << extra_bits);
}

// A weighted_bipred_idc of 1 is explicit weighting; with 2 the decoder derives the weights itself.
bool weighting_asked_for(const EncFrameContext& c) {
  const SliceType type = slice_type_of(c.type);
  return c.source_mode == static_cast<i32>(FrameKind::Fade) &&
         (type == kSliceP ? c.pps->weighted_pred_flag : type == kSliceB && c.pps->weighted_bipred_idc == 1);
}

template <class Pel>
void weight_luma_plane(const DpbPicture& p, int weight, int offset, const KernelTable<Pel>& kernels) {
  const PlaneGeometry& g = *p.luma;
  const int field = p.flags & kPicFrame ? 0 : 1;  // only the field's own lines: the other has other weights
  const i64 stride = i64{g.stride} << field;
  // The top left corner of the padding. Rows are a full stride long, so a search beyond the
  // picture's edges finds weighted samples too.
  const i64 start = -g.padding * stride - g.padding;
  const int rows = (g.aligned_height >> field) + 2 * g.padding;
  const Pel* from = p.planes.get<Pel>(0) + start;
  Pel* to = static_cast<Pel*>(p.weighted_luma) + start;
  for (int y = 0; y < rows; ++y, from += stride, to += stride)
    kernels.row_weighted_pred(from, to, weight, offset, 16, 5, g.stride);
}

}  // namespace

void compute_picture_weight_stats(DpbPicture& p, const CodingContext& coding) {
  const int field = p.flags & kPicFrame ? 0 : 1;
  const PlaneStatistics luma = measure(p.planes, 0, field, coding);
  p.luma_mean = luma.mean;
  p.luma_deviation = luma.deviation;
  if (!coding.chroma->buffer_size) return;
  for (int i = 0; i < 2; ++i) {
    const PlaneStatistics chroma = measure(p.planes, i + 1, field, coding);
    p.chroma_mean[i] = chroma.mean;
    p.chroma_deviation[i] = chroma.deviation;
  }
}

void estimate_weights(EncFrameContext& c, const CodingContext& coding) {
  // Comes before the early return, or the weights of an earlier picture could stay in force.
  c.weights.reset();
  if (!weighting_asked_for(c) || coding.mbaff()) return;

  const int extra_bits = coding.bit_depth - 8;
  const bool chroma = coding.chroma->buffer_size > 0;
  const PlaneStatistics luma_now = source_luma(c, coding);
  PlaneStatistics chroma_now[2];
  for (int i = 0; i < 2 && chroma; ++i) chroma_now[i] = measure(c.source, i + 1, c.is_field(), coding);

  const int set = c.is_field();
  for (int x = 0; x < 2; ++x)
    for (int i = 0; i < c.refs.active[set][x]; ++i) {
      DpbPicture& reference = *c.refs.list[set][x][i];
      if (!reference.weighted_luma) continue;
      // Measuring leaves luma_mean at 0 or more, so later pictures don't repeat it for this
      // reference.
      if (reference.luma_mean < 0) compute_picture_weight_stats(reference, coding);
      const Weight luma = luma_weight(luma_now, {reference.luma_mean, reference.luma_deviation},
                                      slice_type_of(c.type) == kSliceB, extra_bits);
      c.weights.luma_weight[x][i] = luma.weight;
      c.weights.luma_offset[x][i] = luma.offset;
      c.weights.used |= luma.weight != 32 || luma.offset != 0;
      for (int plane = 0; plane < 2 && chroma; ++plane) {
        const i32 offset = chroma_offset(chroma_now[plane], reference.chroma_mean[plane], extra_bits);
        c.weights.chroma_offset[x][plane][i] = offset;
        // Chroma alone can set this; build_weighted_references then finds no luma to write.
        c.weights.used |= offset != 0;
      }
    }
}

void build_weighted_references(const EncFrameContext& c, const CodingContext& coding) {
  if (!c.weights.used) return;
  const int set = c.is_field();
  // Room for two lists of 32 fields, the most that H.264 allows.
  const DpbPicture* done[64];
  int count = 0;
  for (int x = 0; x < 2; ++x)
    for (int i = 0; i < c.refs.active[set][x]; ++i) {
      const DpbPicture* p = c.refs.list[set][x][i];
      const int weight = c.weights.luma_weight[x][i], offset = c.weights.luma_offset[x][i];
      // With weight 32 and offset 0 the weighted plane isn't written and keeps what an earlier
      // picture left there.
      if ((weight == 32 && offset == 0) || std::find(done, done + count, p) != done + count) continue;
      done[count++] = p;  // both lists give a picture the same weights
      if (coding.deep())
        weight_luma_plane(*p, weight, offset, coding.kernels<u16>());
      else
        weight_luma_plane(*p, weight, offset, coding.kernels<u8>());
    }
}

}  // namespace h264
