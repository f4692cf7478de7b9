/*
 * Turns the candidate in the trial records into the macroblock's record and then into its part of
 * the level stream. The syntax step fills the record, from which the macroblock type is derived,
 * and the level step writes at the context's cursor. Bit estimates can run both steps with flags
 * of their own, while the last two functions run them with the flags of the decision.
 */
#include "analysis/mb_fill.h"

#include <algorithm>
#include <cstring>

#include "analysis/analysis.h"
#include "analysis/level_stream.h"

namespace h264 {
namespace {

// 0 list 0, 1 list 1, 2 both.
int direction(const MotionEntry motion[8], int quarter) {
  // A negative list 0 index is enough to mean list 1, since an inter quarter uses at least one
  // list.
  if (motion[quarter].ref_idx < 0) return 1;
  return motion[4 + quarter].ref_idx >= 0 ? 2 : 0;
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
    // Skip, direct and unused lists carry no coded vector, so their difference is zero.
    rec.mvd[i] = coded && m.motion[i].ref_idx >= 0
                     ? Mv{static_cast<i16>(v.x - p.x), static_cast<i16>(v.y - p.y)}
                     : Mv{};
  }
}

}  // namespace

int derive_mb_type(int slice_type, int intra16x16_mode, const MbRecord& rec) {
  const u32 flags = rec.flags;
  if (flags & kMbIntra) {
    constexpr int kIntraNxNType[3] = {6, 23, 0};  // by slice type
    const int base = kIntraNxNType[slice_type];
    if (flags & kMbPcm) return base + 25;
    if (!(flags & kMbIntra16x16)) return base;
    // Bits 4 and 5 of cbp hold the chroma part, which counts in steps of 4. In a P slice, cbp 0x2f
    // with mode 2 gives 6 + 8 + 13 + 2 = 29.
    return base + (rec.cbp >> 2 & 12) + (rec.cbp & 15 ? 13 : 1) + intra16x16_mode;
  }
  if (!(flags & (kMbInter | kMbInter8x8))) return 0;
  const bool quarters = flags & kMbInter8x8;
  if (slice_type == kSliceP) return quarters ? 4 : rec.partition + 1;
  if (quarters) return 22;
  // Table 7-14, by the directions of the two partitions: the type with two 16x8 halves.
  constexpr int kTwoPartitions[3][3] = {{4, 8, 12}, {10, 6, 14}, {16, 18, 20}};
  const int first = direction(rec.motion, 0);
  if (rec.partition == kPart16x16) return first + 1;
  // Quarter 3 lies in the second partition of both shapes. List 0 followed by both lists gives 12
  // as 16x8 and 13 as 8x16.
  return kTwoPartitions[first][direction(rec.motion, 3)] + rec.partition - 1;
}

template <class Pel>
void fill_syntax(MbEncoderContext<Pel>& ctx, u32 flags) {
  const LumaCodingRecord<Pel>& luma = ctx.trial_luma();
  const MotionCandidateRecord& motion = ctx.trial_motion();
  MbRecord& rec = *ctx.cur_rec;
  // Replaces the whole word, so the argument must already include the availability bits set by
  // setup_mb_neighbours.
  rec.flags = flags;
  rec.cbp = static_cast<u8>(luma.cbp | (ctx.chroma_format ? ctx.trial_chroma().chroma_cbp : 0));
  rec.qp = static_cast<u8>(ctx.qp);
  rec.partition = static_cast<u8>(motion.partition);
  if (flags & kMbIntraNxN)
    std::memcpy(rec.intra_modes, luma.intra_modes, sizeof rec.intra_modes);
  else
    std::memset(rec.intra_modes, 2, sizeof rec.intra_modes);  // counts as DC for its neighbours
  rec.chroma_pred = static_cast<u8>(flags & kMbIntra ? ctx.intra_chroma_mode : 0);
  fill_motion(rec, motion);
  // Reads flags, cbp, partition and motion back from the record, so it has to follow them.
  rec.mb_type = static_cast<u8>(derive_mb_type(ctx.slice_type, ctx.intra16x16_mode, rec));
  reset_level_counts(rec, 0);
}

template <class Pel>
void collect_levels(MbEncoderContext<Pel>& ctx, u32 flags) {
  if (flags & kMbSkip) return;
  collect_luma(*ctx.cur_rec, flags, ctx.trial_luma(), ctx.pps->entropy_coding_mode_flag, ctx.level_cursor);
  if (ctx.chroma_format)
    collect_chroma(*ctx.cur_rec, ctx.trial_chroma(), ctx.chroma_height / 2, ctx.level_cursor);
}

template <class Pel>
void fill_mb_record(MbEncoderContext<Pel>& ctx) {
  // After the decision the trial index names the kept candidate, so this reads the winner.
  fill_syntax(ctx, ctx.best_mb_flags);
  MbMotionRecord& kept = *ctx.cur_motion;
  kept.flags = ctx.cur_rec->flags;
  std::copy_n(ctx.cur_rec->motion, 8, kept.motion);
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
