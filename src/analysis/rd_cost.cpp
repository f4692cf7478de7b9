#include "analysis/rd_cost.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "analysis/coefficients.h"
#include "analysis/mb_fill.h"
#include "analysis/mv_cost.h"
#include "syntax/macroblock/mb_writer.h"

namespace h264 {
namespace {

// Film grain: a prediction from two pictures averages the grain away, an intra one smears it, so both count
// as worse than their error says.
template <class Pel>
i64 grain_biased(const MbEncoderContext<Pel>& ctx, u32 kind, i64 dist) {
  const i64 strength = ctx.settings->FGOStrength;
  if (strength <= 0 || !ctx.inter_slice) return dist;
  if (kind & kMbIntra) return dist + strength * dist / (sizeof(Pel) == 1 ? 64 : 32);
  if (!ctx.b_slice || ctx.fades()) return dist;
  const MotionEntry* m = ctx.motion_rec[ctx.motion_cur].motion;
  int averaged = 0;
  for (int i = 0; i < 4; ++i) averaged += m[i].ref_idx >= 0 && m[4 + i].ref_idx >= 0;
  return averaged ? dist + (averaged + 1) * strength * dist / 1024 : dist;
}

// Estimates below count half bits. A level costs 3 and another 4 for each bit of its magnitude; those behind
// the last one that isn't 0 cost nothing.
int levels_cost(int count, int magnitude_bits) { return 3 * count + 4 * magnitude_bits; }

int magnitude_bits_of(int level) { return std::bit_width(static_cast<unsigned>(std::abs(level))); }

int block_cost(const i16* block) {
  return levels_cost(std::bit_width(nonzero_levels(block)), magnitude_bits<16>(block));
}

int block8x8_cost(const i16* block) {
  return levels_cost(std::bit_width(nonzero_levels64(block)), magnitude_bits<64>(block));
}

// Of a block whose DC is coded elsewhere.
int ac_cost(const i16* block) {
  const int bits = magnitude_bits<16>(block) - magnitude_bits_of(block[0]);
  return levels_cost(std::bit_width(nonzero_levels(block) >> 1), bits);
}

// What stands behind the 4 or 8 levels doesn't count.
int chroma_dc_cost(const i16* levels, int count) {
  const I16x8 zero = I16x8::splat(0), eight = I16x8::load(levels);
  i16 own[16];
  (count == 8 ? eight : first_halves(eight, zero)).store(own);
  zero.store(own + 8);
  return block_cost(own);
}

int motion_cost(const MbContext& ctx, const MotionCandidateRecord& m) {
  constexpr u8 kUsed[4] = {0b0001, 0b0101, 0b0011, 0b1111};  // quarters that stand for a partition
  int bits = 0;
  for (int list = 0; list <= ctx.b_slice; ++list)
    for (int q = 0; q < 4; ++q) {
      const MotionEntry& e = m.motion[4 * list + q];
      if (!(kUsed[m.partition] >> q & 1) || e.ref_idx < 0) continue;
      const Mv p = m.predictor[4 * list + q].mv;
      bits += se_bits(e.mv.x - p.x) + se_bits(e.mv.y - p.y) + 2 * ref_bits(e.ref_idx);
    }
  return 2 * bits;
}

constexpr int kHeaderCost = 14, kMissedModeCost = 6, kCodedBlockCost = 2;

int mode_flags_cost(bool transform8x8) { return transform8x8 ? 8 : 32; }

int intra_modes_cost(const u8 modes[16][2], bool transform8x8) {
  int missed = 0;
  for (int i = 0; i < 16; ++i) {
    const bool first = !(i & 5);  // of its 8x8 block
    if (!transform8x8 || first) missed += modes[i][0] != modes[i][1];
  }
  return kMissedModeCost * missed + mode_flags_cost(transform8x8);
}

template <class Pel>
int header_cost(MbEncoderContext<Pel>& ctx, u32 flags) {
  const LumaCodingRecord<Pel>& luma = ctx.trial_luma();
  int cost = kHeaderCost;
  if (flags & kMbIntra16x16) cost = 4 + (luma.dc_coded ? block_cost(luma.dc_levels) : 0);
  if (ctx.inter_slice)
    cost += (flags & kMbIntra ? 6 << ctx.b_slice : 0) + (flags & kMbInter8x8 ? 12 << ctx.b_slice : 2);
  else
    cost += flags & kMbIntra16x16 ? 8 : 2;
  if (flags & kMbIntraNxN) cost += intra_modes_cost(luma.intra_modes, flags & kMbTransform8x8);
  if (flags & (kMbInter | kMbInter8x8)) cost += motion_cost(ctx, ctx.trial_motion());
  return cost;
}

template <class Pel>
int luma_cost(MbEncoderContext<Pel>& ctx, u32 flags) {
  const LumaCodingRecord<Pel>& luma = ctx.trial_luma();
  const bool transform8x8 = flags & kMbTransform8x8, ac_only = flags & kMbIntra16x16;
  int cost = 0;
  for (int q = 0; q < 4; ++q) {
    if (!(luma.cbp >> q & 1)) continue;
    if (transform8x8 && ctx.pps->entropy_coding_mode_flag) {
      cost += kCodedBlockCost + block8x8_cost(luma.levels + 64 * q);
      continue;
    }
    for (int j = 0; j < 4; ++j) {
      const int block = block_of_quarter(q, j);
      cost += kCodedBlockCost;
      if (!(luma.coded_mask >> (15 - block) & 1)) continue;
      const i16* levels = luma.levels + (transform8x8 ? 64 * q + 16 * j : 16 * block);
      cost += ac_only ? ac_cost(levels) : block_cost(levels);
    }
  }
  return cost;
}

// cost_lower: what the candidate costs without its luma bits. Once it has lost, the count is cut short.
template <class Pel>
int estimate_mb_bits_fast(MbEncoderContext<Pel>& ctx, u32 flags, i64 cost_lower) {
  if (flags & kMbSkip) return 1;
  const int header = header_cost(ctx, flags);
  if (ctx.best_cost < i64{header >> 1} * ctx.rd_lambda + cost_lower) return header;
  return (header + luma_cost(ctx, flags)) >> 1;
}

// Runs the entropy coder over the candidate without writing.
template <class Pel>
int estimate_mb_bits(MbEncoderContext<Pel>& ctx, u32 flags) {
  i16 levels[kLevelsPerMb];
  i16* const cursor = std::exchange(ctx.level_cursor, levels);
  fill_syntax(ctx, flags);
  collect_levels(ctx, flags);
  ctx.level_cursor = cursor;

  MbWriterContext& writer = ctx.trial_writer;
  writer.levels = levels;
  int bits;
  if (ctx.pps->entropy_coding_mode_flag) {
    std::memcpy(ctx.trial_contexts, ctx.start_contexts, kCabacContexts);
    bits = estimate_mb_bits_cabac(writer);
  } else {
    writer.skip_run = ctx.trial_skip_run;
    bits = estimate_mb_bits_cavlc(writer);
  }
  writer.levels = nullptr;
  return std::max(bits, 1);
}

template <class Pel>
int chroma_bits_estimate(const MbEncoderContext<Pel>& ctx, bool with_mode) {
  const ChromaCodingRecord<Pel>& chroma = ctx.chroma_rec[ctx.chroma_cur];
  const int blocks = ctx.chroma_height / 2;
  int cost = 0;
  if (chroma.chroma_cbp >= 0x10)
    for (int p = 0; p < 2; ++p)
      cost += 2 + (chroma.dc_coded[p] ? chroma_dc_cost(chroma.dc_levels[p], blocks) : 0);
  if (chroma.chroma_cbp >= 0x20) {
    cost += 2;
    for (int p = 0; p < 2; ++p)
      for (int k = 0; k < blocks; ++k) {
        const bool coded = chroma.ac_mask[p] >> (blocks - 1 - k) & 1;
        cost += 2 + (coded ? ac_cost(chroma.ac_levels[p] + 16 * k) : 0);
      }
  }
  if (with_mode) cost += 4 * ref_bits(ctx.intra_chroma_mode + 1);
  return cost >> 1;
}

template <class Pel>
void keep(MbEncoderContext<Pel>& ctx, u32 kind, i32 cost, int bits, i64 dist) {
  ctx.luma_cur ^= 1;
  ctx.best_cost = cost;
  ctx.best_bits = bits;
  ctx.best_dist = capped(dist);
  ctx.best_mb_flags = (ctx.best_mb_flags & ~kMbKindMask) | kind;
}

// An MBAFF pair of two skipped macroblocks sends no field flag: it takes that of the pair to the left or
// above.
u32 inferred_field_flag(const MbContext& ctx) {
  const int top = ctx.cur_rec->mb_addr & ~1;
  if (ctx.cur_rec->flags & kMbAvailLeft) return ctx.mb_records[top - 2].flags & kMbField;
  if (ctx.cur_rec->flags & kMbAvailTop) return ctx.mb_records[top - 2 * ctx.geom_mb->width].flags & kMbField;
  return 0;
}

bool may_skip(const MbContext& ctx) {
  const MbRecord& rec = *ctx.cur_rec;
  const bool after_skip = ctx.mbaff && (rec.mb_addr & 1) && (ctx.mb_records[rec.mb_addr - 1].flags & kMbSkip);
  return !after_skip || (ctx.best_mb_flags & kMbField) == inferred_field_flag(ctx);
}

}  // namespace

IntraBudget::IntraBudget(const MbContext& ctx, const ChromaCost& chroma, int block_size) {
  if (ctx.best_cost > kMaxCost) return;  // nothing is kept yet
  left_ = ctx.best_cost - 16 * i64{chroma.dist} - i64{ctx.rd_lambda} * chroma.bits;
  if (ctx.rdo) return;
  lambda_ = ctx.rd_lambda;
  half_bits_ = kHeaderCost + mode_flags_cost(block_size == 8);
  if (block_size == 4)
    levels_cost_ = block_cost;
  else if (ctx.pps->entropy_coding_mode_flag)
    levels_cost_ = block8x8_cost;
}

void IntraBudget::spend(u32 squared_error, bool probable_mode, const i16* levels) {
  left_ -= 16 * i64{squared_error};
  half_bits_ += probable_mode ? 0 : kMissedModeCost;
  if (levels && levels_cost_) half_bits_ += kCodedBlockCost + levels_cost_(levels);
}

template <class Pel>
ChromaCost chroma_cost(const MbEncoderContext<Pel>& ctx, bool with_mode) {
  const ChromaCodingRecord<Pel>& chroma = ctx.chroma_rec[ctx.chroma_cur];
  u32 dist = 0;
  for (int p = 0; p < 2; ++p)
    for (int y = 0; y < ctx.chroma_height; y += 8)
      dist += ctx.kernels->ssd.packed[1](ctx.mb_src[1 + p] + 8 * y, chroma.recon[p] + 8 * y);
  return {ctx.rdo ? 0 : chroma_bits_estimate(ctx, with_mode), static_cast<int>(dist)};
}

template <class Pel>
bool mode_rd_cost(MbEncoderContext<Pel>& ctx, u32 kind, int ratio, const ChromaCost& chroma) {
  const u32 flags = (ctx.best_mb_flags & ~kMbKindMask) | kind;
  const LumaCodingRecord<Pel>& luma = ctx.trial_luma();
  const i64 dist = grain_biased(ctx, kind, ctx.kernels->ssd.packed[2](luma.src, luma.recon)) + chroma.dist;

  // Even six bits for the luma layer would be too many.
  const i64 lower = 16 * dist + i64{ctx.rd_lambda} * chroma.bits;
  if (ctx.best_cost <= capped(lower + ctx.rd_stop_cost)) return false;

  const int bits =
      chroma.bits + (ctx.rdo ? estimate_mb_bits(ctx, flags) : estimate_mb_bits_fast(ctx, flags, lower));
  const i32 cost = capped(i64{ctx.rd_lambda} * bits + 16 * dist);
  if (cost >= ctx.best_cost) return (i64{cost} * ratio >> 5) < ctx.best_cost;
  keep(ctx, kind, cost, bits, dist);
  if (ctx.rdo) std::memcpy(ctx.kept_contexts, ctx.trial_contexts, kCabacContexts);
  return true;
}

template <class Pel>
void keep_unpriced(MbEncoderContext<Pel>& ctx, u32 kind) {
  keep(ctx, kind, 0, 0, 0);
  if (ctx.rdo) std::memcpy(ctx.kept_contexts, ctx.start_contexts, kCabacContexts);
}

template <class Pel>
u32 inter_mb_flags(MbEncoderContext<Pel>& ctx, bool skip_candidate) {
  if (!skip_candidate) return ctx.trial_motion().partition == kPart8x8 ? kMbInter8x8 : kMbInter;
  const bool coded = ctx.trial_luma().cbp || (ctx.chroma_format && ctx.trial_chroma().chroma_cbp);
  if (!coded && may_skip(ctx)) return kMbSkip;
  return ctx.b_slice ? kMbDirect : kMbInter;
}

#define INSTANTIATE(Pel)                                                           \
  template ChromaCost chroma_cost(const MbEncoderContext<Pel>&, bool);             \
  template bool mode_rd_cost(MbEncoderContext<Pel>&, u32, int, const ChromaCost&); \
  template void keep_unpriced(MbEncoderContext<Pel>&, u32);                        \
  template u32 inter_mb_flags(MbEncoderContext<Pel>&, bool)
INSTANTIATE(u8);
INSTANTIATE(u16);
#undef INSTANTIATE

}  // namespace h264
