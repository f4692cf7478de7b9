// Inter candidates of a whole macroblock and of its partitions.
#include <algorithm>

#include "analysis/analysis.h"
#include "analysis/motion_comp.h"
#include "analysis/motion_search_starts.h"
#include "analysis/partition_search.h"
#include "analysis/skip_direct.h"
#include "analysis/subpel.h"

namespace h264 {
namespace {

// Width and height in units of 8 samples, by MbPartition.
constexpr int kPartitionWidth[4] = {2, 2, 1, 1};
constexpr int kPartitionHeight[4] = {2, 1, 2, 1};

// Averages lose grain: with a strength set, candidates of B slices that average must be better by more.
int with_grain_bias(const MbContext& ctx, int cost) {
  if (ctx.fades()) return cost;
  return capped(cost + static_cast<i64>(cost) * ctx.settings->FGOStrength / 512);
}

// The lists that serve a block best.
struct ListChoice {
  int cost;
  bool use[2];
};

// The list's prediction before weighting.
template <class Pel>
const Pel* plain_prediction(const MbEncoderContext<Pel>& ctx, int list) {
  const bool weighted = changes_luma(luma_weight(ctx, list, ctx.search.best[list].ref_idx));
  return ctx.pred_buf + (weighted ? kPredPlain0 : kPredList0) + 256 * list;
}

// Cost of predicting a block from both lists' refined results; the prediction goes to its place in dst.
template <class Pel>
int bi_pred_cost(MbEncoderContext<Pel>& ctx, Pel* dst, int x, int y, int w, int h) {
  const MotionEntry* best = ctx.search.best;
  if (best[0].ref_idx < 0 || best[1].ref_idx < 0) return kMaxCost;
  const int at = 8 * y * 16 + 8 * x;
  join_luma(ctx, dst + at, plain_prediction(ctx, 0) + at, plain_prediction(ctx, 1) + at, best[0].ref_idx,
            best[1].ref_idx, w, h);
  int cost = static_cast<int>(ctx.cost->h[w](ctx.mb_src[0] + at, dst + at, 16, 16, 8 * h));
  if (ctx.chroma_hadamard) cost = add_chroma_cost(ctx, cost, kMaxCost, best, x, y, w, h);
  return cost + ctx.search.cost[0].rate + ctx.search.cost[1].rate;
}

// Refines both lists' search results and chooses. On a tie list 0 goes before list 1, one list before both.
template <class Pel>
ListChoice choose_lists(MbEncoderContext<Pel>& ctx, int x, int y, int w, int h, bool grain_bias) {
  ListChoice best{refine_subpel(ctx, 0, x, y, w, h), {true, false}};
  if (!ctx.b_slice) return best;
  const int cost1 = refine_subpel(ctx, 1, x, y, w, h);
  if (cost1 < best.cost) best = {cost1, {false, true}};
  int both = bi_pred_cost(ctx, ctx.pred_buf + kPredBi, x, y, w, h);
  if (grain_bias) both = with_grain_bias(ctx, both);
  if (both < best.cost) best = {both, {true, true}};
  return best;
}

template <class Pel>
const Pel* prediction_of(const MbEncoderContext<Pel>& ctx, const bool use[2]) {
  return ctx.pred_buf + (!use[0] ? kPredList1 : !use[1] ? kPredList0 : kPredBi);
}

// Makes the 16x16 search results of the lists in use the trial motion.
void take_search_result(MbContext& ctx, const bool use[2]) {
  MotionCandidateRecord& trial = ctx.trial_motion();
  trial.partition = kPart16x16;
  for (int list = 0; list < 2; ++list) {
    MotionEntry motion, predictor;
    if (use[list]) {
      motion = ctx.search.best[list];
      predictor = {ctx.mvp_table[list][motion.ref_idx], motion.ref_idx};
    }
    std::fill_n(trial.motion + 4 * list, 4, motion);
    std::fill_n(trial.predictor + 4 * list, 4, predictor);
  }
}

// Writes an entry into the quarters of one list that the block covers.
void store_partition_motion(MotionEntry* quarters, const MotionEntry& entry, int x, int y, int w, int h) {
  for (int qy = y; qy < y + h; ++qy)
    for (int qx = x; qx < x + w; ++qx) quarters[2 * qy + qx] = entry;
}

// Searches one partition and returns its cost. Its motion goes into the macroblock's record, from which the
// next partitions predict theirs.
template <class Pel>
int search_one_partition(MbEncoderContext<Pel>& ctx, MotionCandidateRecord& candidate, int x, int y, int w,
                         int h) {
  predict_motion_vector(ctx, x, y, w, h);
  search_partition(ctx, x, y, w, h);
  const ListChoice choice = choose_lists(ctx, x, y, w, h, sizeof(Pel) == 1);
  for (int list = 0; list <= ctx.b_slice; ++list) {
    MotionEntry motion, predictor;
    if (choice.use[list] && ctx.search.best[list].ref_idx >= 0) {
      motion = ctx.search.best[list];
      predictor = {ctx.mvp_table[list][motion.ref_idx], motion.ref_idx};
    }
    store_partition_motion(ctx.cur_rec->motion + 4 * list, motion, x, y, w, h);
    store_partition_motion(candidate.predictor + 4 * list, predictor, x, y, w, h);
  }
  return choice.cost;
}

// Gathers the blocks' predictions, each from the lists that it uses.
template <class Pel>
void assemble_prediction(MbEncoderContext<Pel>& ctx, const MotionEntry motion[8], int w, int h) {
  for (int y = 0; y < 2; y += h)
    for (int x = 0; x < 2; x += w) {
      const bool use[2] = {motion[2 * y + x].ref_idx >= 0, motion[4 + 2 * y + x].ref_idx >= 0};
      const int at = 8 * y * 16 + 8 * x;
      ctx.kernels->copy_h[w](ctx.pred_buf + kPredSkip + at, prediction_of(ctx, use) + at, 16, 16, 8 * h);
    }
}

// Searches a whole partitioning on top of `cost`, or gives up once it reaches the limit.
template <class Pel>
int search_partitioning(MbEncoderContext<Pel>& ctx, MotionCandidateRecord& candidate, int partition, int cost,
                        int limit) {
  const int w = kPartitionWidth[partition], h = kPartitionHeight[partition];
  candidate.partition = partition;
  for (int y = 0; y < 2; y += h)
    for (int x = 0; x < 2 && cost < limit; x += w) cost += search_one_partition(ctx, candidate, x, y, w, h);
  return cost;
}

// Makes the partitioning that was searched last the trial candidate.
template <class Pel>
void take_partitioning(MbEncoderContext<Pel>& ctx, const MotionCandidateRecord& candidate) {
  MotionCandidateRecord& trial = ctx.trial_motion();
  trial = candidate;
  std::copy_n(ctx.cur_rec->motion, 8, trial.motion);
  assemble_prediction(ctx, trial.motion, kPartitionWidth[trial.partition], kPartitionHeight[trial.partition]);
  ctx.set_luma_prediction(ctx.pred_buf + kPredSkip);
}

// What the types of the four quarters cost.
int sub_type_cost(const MbContext& ctx) { return (4 * ctx.lambda_mv) << ctx.b_slice; }

// A partitioning must stay below a share, in sixteenths, of the rate that the best candidate costs.
int rate_limit(const MbContext& ctx, int sixteenths) {
  return capped(((static_cast<i64>(ctx.rd_lambda) * ctx.best_bits << ctx.hadamard) * sixteenths) / 16);
}

}  // namespace

template <class Pel>
bool eval_inter16x16(MbEncoderContext<Pel>& ctx) {
  predict_motion_vector(ctx, 0, 0, 2, 2);
  Pel* const bufs[2] = {ctx.pred_buf + kPredSkip, ctx.pred_buf + kPredList0};
  int best = skip_direct_cost(ctx, bufs);
  if (sizeof(Pel) == 1 && ctx.b_slice) best = with_grain_bias(ctx, best);
  init_search_starts(ctx);

  bool is_skip = true;
  if (best > ctx.skip_threshold[0]) {
    search_partition(ctx, 0, 0, 2, 2);
    const ListChoice choice = choose_lists(ctx, 0, 0, 2, 2, true);
    if (choice.cost < best) {
      best = choice.cost;
      is_skip = false;
      take_search_result(ctx, choice.use);
      ctx.set_luma_prediction(prediction_of(ctx, choice.use));
    }
  }
  if (is_skip) take_direct_motion(ctx);
  ctx.best_me_cost = std::min(ctx.best_me_cost, best);
  for (int list = 0; list < 2; ++list) ctx.cur_rec->mv16[list] = ctx.trial_motion().motion[4 * list].mv;
  return is_skip;
}

template <class Pel>
bool search_inter16x16_gate(MbEncoderContext<Pel>& ctx) {
  init_search_starts(ctx);
  if (ctx.skip_threshold[0] >= ctx.best_me_cost) return false;
  search_partition(ctx, 0, 0, 2, 2);
  return true;
}

template <class Pel>
bool eval_inter16x16_list(MbEncoderContext<Pel>& ctx, int list) {
  if (ctx.skip_threshold[0] >= ctx.best_me_cost) return false;
  const int cost = refine_subpel(ctx, list, 0, 0, 2, 2);
  if (cost >= kMaxCost) return false;
  if (cost < ctx.best_me_cost) {
    ctx.best_me_cost = cost;
    ctx.cur_rec->mv16[list] = ctx.search.best[list].mv;
  }
  const bool use[2] = {list == 0, list == 1};
  take_search_result(ctx, use);
  ctx.set_luma_prediction(prediction_of(ctx, use));
  return true;
}

template <class Pel>
bool eval_inter16x16_bi(MbEncoderContext<Pel>& ctx) {
  if (ctx.skip_threshold[0] >= ctx.best_me_cost) return false;
  const int cost = bi_pred_cost(ctx, ctx.pred_buf + kPredSkip, 0, 0, 2, 2);
  if (cost >= kMaxCost) return false;
  const bool use[2] = {true, true};
  take_search_result(ctx, use);
  ctx.best_me_cost = std::min(ctx.best_me_cost, cost);
  ctx.set_luma_prediction(ctx.pred_buf + kPredSkip);
  return true;
}

template <class Pel>
bool eval_partition(MbEncoderContext<Pel>& ctx, int partition) {
  int limit = kMaxCost;
  if (ctx.fast_sub_block) limit = std::min(capped(i64{17} * ctx.best_me_cost / 16), rate_limit(ctx, 5));
  init_partition_search_starts(ctx);
  MotionCandidateRecord candidate;
  const int start = partition == kPart8x8 ? sub_type_cost(ctx) : 0;
  const int cost = search_partitioning(ctx, candidate, partition, start, limit);
  if (cost >= limit) return false;
  take_partitioning(ctx, candidate);
  ctx.best_me_cost = std::min(ctx.best_me_cost, cost);
  return true;
}

template <class Pel>
bool eval_proposed_partition(MbEncoderContext<Pel>& ctx, int partition) {
  const int limit = ctx.fast_sub_block ? std::min(ctx.best_me_cost, rate_limit(ctx, 4)) : kMaxCost;
  const bool all = partition > kPart8x8;
  const int first = !all ? partition : ctx.subblock_mode > 1 ? kPart8x8 : kPart8x16;
  const int last = all ? kPart16x8 : partition;
  init_partition_search_starts(ctx);

  int kept = kMaxCost;
  for (int p = first; p >= last; --p) {
    MotionCandidateRecord candidate;
    int cost = search_partitioning(ctx, candidate, p, 0, limit);
    if (p == kPart8x8) {
      if (cost >= limit) return false;  // larger partitions would do no better
      cost += sub_type_cost(ctx);
    }
    // All are held against the same limit, so that of those below it the largest partitions win.
    if (cost >= limit) continue;
    take_partitioning(ctx, candidate);
    kept = cost;
  }
  if (kept == kMaxCost) return false;
  ctx.best_me_cost = std::min(ctx.best_me_cost, kept);
  return true;
}

template bool eval_inter16x16(MbEncoderContext<u8>&);
template bool eval_inter16x16(MbEncoderContext<u16>&);
template bool search_inter16x16_gate(MbEncoderContext<u8>&);
template bool search_inter16x16_gate(MbEncoderContext<u16>&);
template bool eval_inter16x16_list(MbEncoderContext<u8>&, int);
template bool eval_inter16x16_list(MbEncoderContext<u16>&, int);
template bool eval_inter16x16_bi(MbEncoderContext<u8>&);
template bool eval_inter16x16_bi(MbEncoderContext<u16>&);
template bool eval_partition(MbEncoderContext<u8>&, int);
template bool eval_partition(MbEncoderContext<u16>&, int);
template bool eval_proposed_partition(MbEncoderContext<u8>&, int);
template bool eval_proposed_partition(MbEncoderContext<u16>&, int);

}  // namespace h264
