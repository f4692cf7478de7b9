#include "reencode/mb/search.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <utility>

namespace h264 {
namespace {

// One unit of size counts as 8 of distance.
constexpr int kLog2SizeWeight = 3;

// coded: as in Residual. The lower half of 4:2:2 chroma doesn't count.
i32 size_of(const MbLevels& levels, const u32 coded[3]) {
  i32 sum = 0;
  for (int plane = 0; plane < 3; ++plane)
    for (u32 slots = coded[plane] & (plane ? 0xf : 0xffff); slots; slots &= slots - 1) {
      const i16* block = levels.plane(plane) + 16 * std::countr_zero(slots);
      for (int i = 0; i < 16; ++i) sum += std::abs(block[i]);
    }
  return sum;
}

// The levels and samples of one quantiser after another. Nearly all candidates fail, most of them within one
// area: so each ends as soon as its distance reaches the limit, and begins where the one before it ended.
template <class Pel>
class Candidate {
 public:
  explicit Candidate(const SearchTask<Pel>& task) : task_(task), mb_(task.mb), format_(task.mb.format) {
    for (u8 plane = task.prediction.luma_edge ? 1 : 0; plane < 3; ++plane)
      for (u8 index = 0; index < format_.blocks(plane) / 4; ++index) areas_[area_count_++] = {plane, index};
  }

  // False when the distance reaches the limit.
  bool code(int qp) {
    qp_ = qp;
    distance_ = 0;
    needs_level_ = false;
    std::ranges::fill(coded_, 0);
    std::ranges::fill(has_dc_, false);
    for (Area* area = areas_; area != areas_ + area_count_; ++area) {
      if (code_area(*area)) continue;
      std::rotate(areas_, area, area + 1);
      return false;
    }
    return !task_.prediction.luma_edge || code_intra_blocks();
  }

  // The highest quantiser below the last one that stands a chance; below `lowest` when none does.
  int next_qp(int lowest) {
    if (!needs_level_) return qp_ - 1;
    // A level that one quantiser gives, every lower one gives too.
    int with = lowest - 1, without = qp_;
    while (without - with > 1) {
      const int qp = (with + without) / 2;
      (quantise_area(areas_[0], qp) ? with : without) = qp;
    }
    return with;
  }

  LevelCost cost() const { return {size_of(levels, coded_), distance_}; }

  MbLevels levels;
  MbSamples<Pel> samples;

 private:
  struct Area {
    u8 plane, index;
  };

  i16* levels_of(Area area) { return levels.plane(area.plane) + 64 * area.index; }
  bool within_limit(i32 more) { return (distance_ += more) < task_.limit; }

  // The coefficients of an area, which no quantiser changes.
  const i32* transformed(int plane, int area) {
    i32* coefs = coefs_[plane] + 64 * area;
    if (std::exchange(is_transformed_[plane][area], true)) return coefs;
    const int first = samples.area_offset(plane, area);
    const bool large = format_.large_blocks(plane);
    for (int block = 0; block < (large ? 1 : 4); ++block) {
      const int at = first + samples.block_offset(plane, block);
      mb_.tools.transforms.fdct[large](coefs + 16 * block, task_.dec.plane(plane) + at,
                                       task_.prediction.samples.plane(plane) + at, samples.stride(plane));
    }
    return coefs;
  }

  // Leaves each block's value in its first level. False when one doesn't fit.
  bool code_dc(int plane) {
    const DcKind kind = format_.dc_kind(plane);
    i32 dc[16];
    for (int slot = 0; slot < format_.blocks(plane); ++slot)
      dc[block_in_slot(plane, slot)] = transformed(plane, slot / 4)[16 * (slot % 4)];
    forward_dc(kind, dc);
    const i32 factor = format_.dc_factor(plane, qp_) >> (kind == DcKind::Chroma420 ? 1 : 2);
    for (int i = 0; i < format_.blocks(plane); ++i) dc[i] = quant_div_dc(dc[i], factor);
    return unpack_dc(dc, plane, format_, levels);
  }

  // Returns a bit for each slot that may hold a value.
  u32 quantise_area(Area area, int qp) {
    const int plane = area.plane;
    i16* out = levels_of(area);
    const auto& quantise = mb_.tools.transforms.quant_div;
    const i32 *coefs = transformed(plane, area.index), *factors = format_.factors_of(plane, qp);
    if (format_.large_blocks(plane)) return quantise[1](out, coefs, factors) ? 15 : 0;
    u32 coded = 0;
    for (int block = 0; block < 4; ++block, out += 16, coefs += 16) {
      const i16 dc = has_dc_[plane] ? out[0] : i16{0};
      coded |= u32{quantise[0](out, coefs, factors) || dc} << block;
      if (has_dc_[plane]) out[0] = dc;
    }
    return coded;
  }

  bool code_area(Area area) {
    const int plane = area.plane, offset = samples.area_offset(plane, area.index),
              stride = samples.stride(plane);
    const bool dc_apart = format_.dc_kind(plane) != DcKind::None;
    if (dc_apart && !std::exchange(has_dc_[plane], true) && !code_dc(plane)) return false;
    const u32 coded = quantise_area(area, qp_);
    mb_.tools.blocks.copy_h[1](samples.plane(plane) + offset, task_.prediction.samples.plane(plane) + offset,
                               stride, stride, 8);
    coded_[plane] |= coded << 4 * area.index;
    mb_.add_area(samples, plane, area.index, levels_of(area), coded, qp_);
    const i32 distance = mb_.area_distance(samples, task_.dec, plane, area.index);
    needs_level_ = !coded && !dc_apart && distance >= task_.limit;
    return within_limit(distance);
  }

  bool code_intra_blocks() {
    const ReencodeKernelSet<Pel>& kernels = mb_.tools.transforms;
    const bool large = format_.transform_8x8;
    const i32* factors = format_.factors_of(0, qp_);
    return mb_.each_predicted_block(samples.luma, *task_.prediction.luma_edge, [&](int offset, int slot) {
      Pel* block = samples.luma + offset;
      const Pel* wanted = task_.dec.luma + offset;
      i16* out = levels.coef_luma + 16 * slot;
      kernels.fdct[large](coefs_[0], wanted, block, 16);
      if (kernels.quant_div[large](out, coefs_[0], factors)) {
        kernels.dequant_idct_add[large](block, 16, out, factors, nullptr);
        coded_[0] |= (large ? 15u : 1u) << slot;
      }
      return within_limit(
          static_cast<i32>(mb_.tools.blocks.sad.h[large](block, wanted, 16, 16, large ? 8 : 4)));
    });
  }

  const SearchTask<Pel>& task_;
  const MbReconstructor<Pel>& mb_;
  const LevelFormat& format_;
  Area areas_[8];
  int area_count_ = 0;
  alignas(32) i32 coefs_[3][256];
  bool is_transformed_[3][4] = {};
  int qp_ = 0;
  i32 distance_ = 0;
  bool needs_level_ = false;  // the area that has failed has no level, and is too far off all by itself
  u32 coded_[3];              // the slots that may hold a value
  bool has_dc_[3];            // the DC values of this quantiser stand in `levels`
};

}  // namespace

bool is_better(const LevelCost& candidate, const LevelCost& best) {
  const i32 growth = candidate.size - best.size, gain = best.distance - candidate.distance;
  return (growth < 0 && growth * (1 << kLog2SizeWeight) <= gain) ||
         (gain > 0 && growth <= gain >> kLog2SizeWeight);
}

template <class Pel>
Residual search_levels(const SearchTask<Pel>& task, const Residual& input, MbLevels& levels,
                       MbSamples<Pel>& rec) {
  const LevelFormat& format = task.mb.format;
  Candidate<Pel> candidate(task);
  Residual best = input;
  LevelCost best_cost = {size_of(*input.levels, input.coded), task.drift};
  const int last_qp = std::min(task.target_qp, std::max(input.qp, 1) + 1);
  for (int qp = task.target_qp; qp >= last_qp; qp = candidate.next_qp(last_qp)) {
    if (!candidate.code(qp)) continue;
    const LevelCost cost = candidate.cost();
    if (!is_better(cost, best_cost)) continue;
    const Residual found = residual_of(candidate.levels, qp, format);
    if (!decoder_takes(found, format) || !writer_takes(found, format)) continue;
    levels = candidate.levels;
    rec = candidate.samples;
    best = found;
    best.levels = &levels;
    best_cost = cost;
  }
  return best;
}

template Residual search_levels(const SearchTask<u8>&, const Residual&, MbLevels&, MbSamples<u8>&);
template Residual search_levels(const SearchTask<u16>&, const Residual&, MbLevels&, MbSamples<u16>&);

}  // namespace h264
