// Chooses how one macroblock is coded: runs the candidates in a fixed order and leaves out those that can
// hardly win.
#include <algorithm>

#include "analysis/analysis.h"
#include "analysis/candidate_coding.h"
#include "analysis/intra_coding.h"
#include "analysis/mb_neighbours.h"
#include "analysis/rd_cost.h"

namespace h264 {
namespace {

constexpr i32 kNoCost = (1 << 30) - 1;  // above every cost, so that the first candidate wins
constexpr int kEveryPartition = 4;
constexpr int kFewestIntraBits = 6;

template <class Pel>
void reset_decision(MbEncoderContext<Pel>& ctx) {
  ctx.best_cost = kNoCost;
  ctx.best_bits = ctx.best_dist = ctx.best_me_cost = kMaxCost;
  for (LumaCodingRecord<Pel>& r : ctx.luma_rec) r.cbp = -1;
  for (ChromaCodingRecord<Pel>& r : ctx.chroma_rec) r.chroma_cbp = ctx.chroma_format ? -1 : 0;
  for (MotionCandidateRecord& r : ctx.motion_rec) r.partition = kPart16x16;
}

// Vectors may reach half the border beyond the picture's sides, and a quarter above and below where its lines
// are those of the macroblock's kind.
MvWindow motion_window(const MbContext& ctx) {
  const PlaneGeometry& luma = *ctx.geom_luma;
  const int field = ctx.field_mb;
  const int beyond_x = ctx.settings->OutOfPicMVs ? luma.padding / 2 : 0;
  const int beyond_y = ctx.mbaff ? 0 : beyond_x / 2;
  const int range_x = ctx.settings->SearchPattern, range_y = range_x >> field;
  const int right = luma.aligned_width - 16 - ctx.mb_x;
  const int bottom = (luma.aligned_height >> field) - 16 - ctx.mb_y_field;
  MvWindow w;
  w.min_x = std::max(field - ctx.mb_x - beyond_x, -range_x);
  w.max_x = std::min(right - field + beyond_x, range_x);
  w.min_y = std::max(field - ctx.mb_y_field - beyond_y, -range_y);
  w.max_y = std::min(bottom - field + beyond_y, range_y);
  // One macroblock wide or high, and a field: no room at all.
  if (w.min_x > w.max_x) w.min_x = w.max_x = 0;
  if (w.min_y > w.max_y) w.min_y = w.max_y = 0;
  return w;
}

void prepare_motion(MbContext& ctx) {
  ctx.me.window = motion_window(ctx);
  // Neighbours start from these also when this macroblock isn't searched, or only in one list.
  std::fill_n(ctx.cur_rec->mv16, 2, Mv{});
  ctx.cur_rec->mv_cost = kMaxCost;
  if (!ctx.b_slice) std::fill_n(ctx.cur_rec->motion + 4, 4, MotionEntry{});
  set_motion_search_qp(ctx.me, ctx.qp, ctx.field_mb);
  ctx.partitions = {};
  ctx.search_best_cost = kMaxCost;
}

// Whether partitions below 16x16 are worth a search.
bool propose_partition(const MbContext& ctx) {
  if (!ctx.fast_sub_block) return true;
  const PlaneGeometry& luma = *ctx.geom_luma;
  if (ctx.mb_x < 1 || ctx.mb_x > luma.aligned_width - 17 || ctx.mb_y < 2 ||
      ctx.mb_y > luma.aligned_height - 17)
    return true;
  if (ctx.best_cost < i64{ctx.rd_stop_cost} * 16 << ctx.b_slice) return false;
  const PartitionRecords& p = ctx.partitions;
  if (std::min(p.p16x16[0].sad, p.p16x16[1].sad) < ctx.me_lambda64[0] << ctx.b_slice) return false;
  // Quarters that match equally well move together.
  int lowest = kMaxCost, highest = 0;
  for (int q = 0; q < 4; ++q) {
    const int sad = std::min(p.p8x8[0][q].sad, p.p8x8[1][q].sad);
    lowest = std::min(lowest, sad);
    highest = std::max(highest, sad);
  }
  return 28 * highest >= 32 * lowest;
}

template <class Pel>
void decide_inter_fast(MbEncoderContext<Pel>& ctx) {
  const bool skip = eval_inter16x16(ctx);
  code_inter_candidate(ctx, skip);
  if (ctx.subblock_mode > 0 && ctx.kept_luma().cbp && propose_partition(ctx) &&
      eval_proposed_partition(ctx, kEveryPartition))
    code_inter_candidate(ctx, false);
}

template <class Pel>
void decide_inter_full(MbEncoderContext<Pel>& ctx) {
  if (eval_skip_candidate(ctx)) code_inter_candidate(ctx, true);
  if (4 * i64{ctx.rd_stop_cost} > ctx.best_cost || !search_inter16x16_gate(ctx)) return;
  if (eval_inter16x16_list(ctx, 0)) code_inter_candidate(ctx, false);
  if (ctx.b_slice) {
    if (eval_inter16x16_list(ctx, 1)) code_inter_candidate(ctx, false);
    if (eval_inter16x16_bi(ctx)) code_inter_candidate(ctx, false);
  }
  if (ctx.subblock_mode == 0 || ctx.rd_stop_cost > ctx.best_cost || !propose_partition(ctx)) return;
  for (int partition = ctx.subblock_mode == 1 ? kPart8x16 : kPart8x8; partition >= kPart16x8; --partition)
    if (eval_partition(ctx, partition)) code_inter_candidate(ctx, false);
}

template <class Pel>
void decide_inter(MbEncoderContext<Pel>& ctx) {
  if (ctx.fast_inter)
    decide_inter_fast(ctx);
  else
    decide_inter_full(ctx);
  // Neighbours start their searches from it, always at the scale of SAD.
  ctx.cur_rec->mv_cost = ctx.best_me_cost >> (2 * ctx.hadamard);
}

// Size of the macroblock as I_PCM, in bits.
int pcm_bits(const MbContext& ctx) {
  return 2 * ctx.coding->bit_depth * (128 + ctx.chroma_height * 8 * !!ctx.chroma_format);
}

template <class Pel>
bool wants_intra(MbEncoderContext<Pel>& ctx) {
  if (!(ctx.allowed_types & kAllowIntra)) return false;
  if (!ctx.inter_slice || !ctx.fast_intra) return true;
  if (sizeof(Pel) > 1 && ctx.fades()) return true;
  if (pcm_bits(ctx) < ctx.best_bits) return true;
  const int samples = 256 + (ctx.chroma_format ? 2 * 8 * ctx.chroma_height : 0);
  if (!ctx.kept_luma().cbp && !ctx.kept_chroma().chroma_cbp && ctx.best_dist < samples / 2) return false;
  // How uneven the source is: a texture costs intra coding more than it costs the inter candidate.
  const i64 activity = ctx.kernels->mad_16x16[0](ctx.mb_src[0]);
  return (activity - 2048) * 32 < ctx.best_cost;
}

// Intra macroblocks of P and B pictures share the inter rounding of chroma, but never its scaling lists: a
// decoder takes the intra ones.
template <class Pel>
bool code_chroma(MbEncoderContext<Pel>& ctx) {
  if (!ctx.chroma_format) return true;
  const bool intra_rows = ctx.settings->UseScalingMatrix;
  if (intra_rows) ctx.qp_cb.kind = ctx.qp_cr.kind = 0;
  const bool coded = code_chroma_intra(ctx);
  ctx.qp_cb.kind = ctx.qp_cr.kind = ctx.inter_slice;
  return coded;
}

bool is_available_inter(const NeighbourBlock& n) {
  return n.available && (n.rec->flags & (kMbInter | kMbInter8x8 | kMbSkip | kMbDirect));
}

template <class Pel>
void try_intra_luma(MbEncoderContext<Pel>& ctx, u32 types, const ChromaCost& chroma) {
  if (types & kAllow16x16) {
    const bool close = !code_intra16x16(ctx, types) || mode_rd_cost(ctx, kMbIntra16x16, 24, chroma);
    if (ctx.fast_intra && !close && is_available_inter(ctx.nb_left[0]) && is_available_inter(ctx.nb_top[0]))
      return;
  }
  const auto worth_trying = [&] {
    return !ctx.fast_intra || ctx.best_bits == kMaxCost || ctx.kept_luma().cbp;
  };
  if ((types & kAllow8x8) && worth_trying() && code_intra8x8(ctx, types, {ctx, chroma, 8}))
    mode_rd_cost(ctx, kMbIntraNxN | kMbTransform8x8, 32, chroma);
  if ((types & kAllow4x4) && worth_trying() && code_intra4x4(ctx, types, {ctx, chroma, 4}))
    mode_rd_cost(ctx, kMbIntraNxN, 32, chroma);
}

template <class Pel>
void decide_intra(MbEncoderContext<Pel>& ctx, u32 types) {
  if (ctx.fast_intra && ctx.best_bits < kFewestIntraBits) return;
  if (!code_chroma(ctx)) return;
  const ChromaCost chroma = ctx.chroma_format ? chroma_cost(ctx, true) : ChromaCost{};
  if (ctx.fast_intra && ctx.best_bits < 2 * chroma.bits) return;
  try_intra_luma(ctx, types, chroma);
  // Every macroblock has a way to be coded, also where the settings leave it none.
  if (ctx.best_cost == kNoCost && code_intra16x16(ctx, kAllow16x16))
    mode_rd_cost(ctx, kMbIntra16x16, 32, chroma);
  if (ctx.best_cost != kNoCost && (ctx.best_mb_flags & kMbIntra)) ctx.chroma_cur ^= 1;
}

// An intra picture that is skipped as a whole: the first size allowed, at no price.
template <class Pel>
void code_prescribed_intra(MbEncoderContext<Pel>& ctx) {
  const u32 types = ctx.allowed_types;
  if (!code_chroma(ctx)) return;
  if ((types & kAllow16x16) && code_intra16x16(ctx, types))
    keep_unpriced(ctx, kMbIntra16x16);
  else if ((types & kAllow8x8) && code_intra8x8(ctx, types))
    keep_unpriced(ctx, kMbIntraNxN | kMbTransform8x8);
  else if (code_intra4x4(ctx, types))
    keep_unpriced(ctx, kMbIntraNxN);
  ctx.chroma_cur ^= 1;
}

template <class Pel>
void decide(MbEncoderContext<Pel>& ctx) {
  if (ctx.slice->emergency) {
    if (ctx.inter_slice)
      code_prescribed_inter(ctx);
    else
      code_prescribed_intra(ctx);
    return;
  }
  // In 4:2:2 no chroma prediction is left then.
  const bool avoid_intra = ctx.inter_slice && ctx.chroma_format == 2 && intra_neighbours(ctx).half_left();
  if (ctx.inter_slice && (!ctx.air_intra || avoid_intra)) decide_inter(ctx);
  if (ctx.best_cost == kNoCost || (!avoid_intra && wants_intra(ctx))) {
    // P and B pictures may have no intra size of their own; a refreshed macroblock needs one.
    decide_intra(ctx, ctx.allowed_types & kAllowIntra ? ctx.allowed_types : ctx.intra_types);
  }
}

}  // namespace

template <class Pel>
bool decide_mb_mode(MbEncoderContext<Pel>& ctx) {
  reset_decision(ctx);
  if (ctx.inter_slice) prepare_motion(ctx);
  decide(ctx);
  // The steps behind this one read what was kept as they read a trial.
  ctx.luma_cur ^= 1;
  ctx.chroma_cur ^= 1;
  ctx.motion_cur ^= 1;
  return ctx.best_cost != kNoCost;
}

template bool decide_mb_mode(MbEncoderContext<u8>&);
template bool decide_mb_mode(MbEncoderContext<u16>&);

}  // namespace h264
