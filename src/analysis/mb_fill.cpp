#include "analysis/mb_fill.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "analysis/analysis.h"
#include "analysis/coefficients.h"

namespace h264 {
namespace {

// 0 list 0, 1 list 1, 2 both.
int direction(const MotionCandidateRecord& m, int quarter) {
  if (m.motion[quarter].ref_idx < 0) return 1;
  return m.motion[4 + quarter].ref_idx >= 0 ? 2 : 0;
}

void fill_motion(MbRecord& rec, const MotionCandidateRecord& m) {
  if (rec.flags & kMbIntra) {
    std::fill_n(rec.motion, 8, MotionEntry{});
    std::fill_n(rec.mvd, 8, Mv{});
    return;
  }
  std::copy_n(m.motion, 8, rec.motion);
  const bool coded = !(rec.flags & (kMbSkip | kMbDirect));
  for (int i = 0; i < 8; ++i) {
    const Mv v = m.motion[i].mv, p = m.predictor[i].mv;
    rec.mvd[i] = coded && m.motion[i].ref_idx >= 0
                     ? Mv{static_cast<i16>(v.x - p.x), static_cast<i16>(v.y - p.y)}
                     : Mv{};
  }
}

// Appends the levels up to the last one that isn't 0, and counts those that aren't. nonzero: a bit for each.
u8 append_block(MbContext& ctx, const i16* levels, u64 nonzero) {
  const int count = std::bit_width(nonzero);
  std::copy_n(levels, count, ctx.level_cursor);
  ctx.level_cursor += count;
  return static_cast<u8>(std::popcount(nonzero));
}

// The blocks of a macroblock start 16 levels apart; those whose DC is coded elsewhere have 15 of their own.
u8 append_ac(MbContext& ctx, const i16* block) {
  return append_block(ctx, block + 1, nonzero_levels(block) >> 1);
}

// Entry of the total_coeff tables, which run column by column.
constexpr int total_index(int block) { return 4 * (block & 3) + (block >> 2); }

template <class Pel>
void collect_luma(MbEncoderContext<Pel>& ctx, u32 flags) {
  const LumaCodingRecord<Pel>& luma = ctx.trial_luma();
  MbRecord& rec = *ctx.cur_rec;
  const bool intra16x16 = flags & kMbIntra16x16;
  if (intra16x16 && luma.dc_coded) {
    rec.luma_dc_total = append_block(ctx, luma.dc_levels, nonzero_levels(luma.dc_levels));
    rec.luma_cbf |= 1;
  }
  for (int q = 0; q < 4; ++q) {
    if (!(rec.cbp >> q & 1)) continue;
    if (!(flags & kMbTransform8x8)) {
      for (int j = 0; j < 4; ++j) {
        const int block = block_of_quarter(q, j);
        if (!(luma.coded_mask >> (15 - block) & 1)) continue;
        const i16* levels = luma.levels + 16 * block;
        rec.luma_total[total_index(block)] =
            intra16x16 ? append_ac(ctx, levels) : append_block(ctx, levels, nonzero_levels(levels));
        rec.luma_cbf |= 2u << block;
      }
      continue;
    }
    // CABAC codes an 8x8 block as one run, CAVLC as four, which it stores one after another.
    const bool cabac = ctx.pps->entropy_coding_mode_flag;
    for (int j = 0; j < (cabac ? 1 : 4); ++j) {
      const int block = block_of_quarter(q, j);
      if (!(luma.coded_mask >> (15 - block) & 1)) continue;
      const i16* levels = luma.levels + 64 * q + 16 * j;
      rec.luma_total[total_index(block)] =
          append_block(ctx, levels, cabac ? nonzero_levels64(levels) : nonzero_levels(levels));
    }
    rec.luma_cbf |= 2u * 0x33 << block_of_quarter(q, 0);
  }
}

template <class Pel>
void collect_chroma(MbEncoderContext<Pel>& ctx) {
  const ChromaCodingRecord<Pel>& chroma = ctx.trial_chroma();
  MbRecord& rec = *ctx.cur_rec;
  u32* cbf[2] = {&rec.cb_cbf, &rec.cr_cbf};
  u8* dc_total[2] = {&rec.cb_dc_total, &rec.cr_dc_total};
  u8* total[2] = {rec.cb_total, rec.cr_total};
  const int blocks = ctx.chroma_height / 2;

  for (int p = 0; p < 2; ++p) {
    if (!(rec.cbp & 0x30) || !chroma.dc_coded[p]) continue;
    const i16* dc = chroma.dc_levels[p];
    // The 4:2:2 transform leaves its levels column by column; they are coded from low to high frequency.
    const i16 ordered[16] = {dc[0], dc[1], dc[4], dc[2], dc[3], dc[5], dc[6], dc[7]};
    const i16* levels = blocks == 8 ? ordered : dc;
    *dc_total[p] = append_block(ctx, levels, nonzero_levels(levels) & ((1u << blocks) - 1));
    *cbf[p] |= 1;
  }
  for (int p = 0; p < 2; ++p) {
    if (!(rec.cbp & 0x20)) continue;
    for (int k = 0; k < blocks; ++k) {
      if (!(chroma.ac_mask[p] >> (blocks - 1 - k) & 1)) continue;
      total[p][4 * (k & 1) + (k >> 1)] = append_ac(ctx, chroma.ac_levels[p] + 16 * k);
      *cbf[p] |= 2u << k;
    }
  }
}

}  // namespace

int derive_mb_type(int slice_type, int intra16x16_mode, u32 flags, int cbp,
                   const MotionCandidateRecord& motion) {
  if (flags & kMbIntra) {
    constexpr int kIntraNxNType[3] = {6, 23, 0};  // by slice type
    const int base = kIntraNxNType[slice_type];
    if (!(flags & kMbIntra16x16)) return base;
    return base + (cbp >> 2 & 12) + (cbp & 15 ? 13 : 1) + intra16x16_mode;
  }
  if (!(flags & (kMbInter | kMbInter8x8))) return 0;
  const bool quarters = flags & kMbInter8x8;
  if (slice_type == kSliceP) return quarters ? 4 : motion.partition + 1;
  if (quarters) return 22;
  // Table 7-14, by the directions of the two partitions: the type with two 16x8 halves.
  constexpr int kTwoPartitions[3][3] = {{4, 8, 12}, {10, 6, 14}, {16, 18, 20}};
  const int first = direction(motion, 0);
  if (motion.partition == kPart16x16) return first + 1;
  return kTwoPartitions[first][direction(motion, 3)] + motion.partition - 1;
}

template <class Pel>
void fill_syntax(MbEncoderContext<Pel>& ctx, u32 flags) {
  const LumaCodingRecord<Pel>& luma = ctx.trial_luma();
  const MotionCandidateRecord& motion = ctx.trial_motion();
  MbRecord& rec = *ctx.cur_rec;
  rec.flags = flags;
  rec.cbp = static_cast<u8>(luma.cbp | (ctx.chroma_format ? ctx.trial_chroma().chroma_cbp : 0));
  rec.cb_cbf = rec.cr_cbf = rec.luma_cbf = 0;
  rec.qp = static_cast<u8>(ctx.qp);
  rec.partition = static_cast<u8>(motion.partition);
  rec.mb_type = static_cast<u8>(derive_mb_type(ctx.slice_type, ctx.intra16x16_mode, flags, rec.cbp, motion));
  if (flags & kMbIntraNxN)
    std::memcpy(rec.intra_modes, luma.intra_modes, sizeof rec.intra_modes);
  else
    std::memset(rec.intra_modes, 2, sizeof rec.intra_modes);  // counts as DC for its neighbours
  rec.chroma_pred = static_cast<u8>(flags & kMbIntra ? ctx.intra_chroma_mode : 0);
  fill_motion(rec, motion);

  std::fill_n(rec.luma_total, 16, 0);
  std::fill_n(rec.cb_total, 16, 0);
  std::fill_n(rec.cr_total, 16, 0);
  rec.luma_dc_total = rec.cb_dc_total = rec.cr_dc_total = 0;
}

template <class Pel>
void collect_levels(MbEncoderContext<Pel>& ctx, u32 flags) {
  if (flags & kMbSkip) return;
  collect_luma(ctx, flags);
  if (ctx.chroma_format) collect_chroma(ctx);
}

template <class Pel>
void fill_mb_record(MbEncoderContext<Pel>& ctx) {
  fill_syntax(ctx, ctx.best_mb_flags);
  MbMotionRecord& kept = *ctx.cur_motion;
  kept.flags = ctx.cur_rec->flags;
  for (int i = 0; i < 8; ++i) {
    const MotionEntry& entry = ctx.cur_rec->motion[i];
    kept.motion[i] = entry;
    kept.ref_id[i] = entry.ref_idx < 0 ? 0 : ctx.ref_list[i / 4][entry.ref_idx]->id;
  }
}

template <class Pel>
void collect_mb_residual(MbEncoderContext<Pel>& ctx) {
  collect_levels(ctx, ctx.best_mb_flags);
}

#define INSTANTIATE(Pel)                                     \
  template void fill_syntax(MbEncoderContext<Pel>&, u32);    \
  template void collect_levels(MbEncoderContext<Pel>&, u32); \
  template void fill_mb_record(MbEncoderContext<Pel>&);      \
  template void collect_mb_residual(MbEncoderContext<Pel>&)
INSTANTIATE(u8);
INSTANTIATE(u16);
#undef INSTANTIATE

}  // namespace h264
