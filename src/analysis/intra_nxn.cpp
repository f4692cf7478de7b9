// Intra 4x4 and Intra 8x8. Blocks are coded one by one, since each predicts from those before it.
#include <algorithm>
#include <cstring>

#include "analysis/cheapest.h"
#include "analysis/coefficients.h"
#include "analysis/intra_coding.h"
#include "analysis/intra_search.h"
#include "analysis/mb_neighbours.h"

namespace h264 {
namespace {

// After DC and the most probable mode.
constexpr u8 kModeOrder[] = {kIntraVertical,      kIntraDiagDownLeft,  kIntraVerticalLeft,
                             kIntraHorizontal,    kIntraHorizontalUp,  kIntraDiagDownRight,
                             kIntraVerticalRight, kIntraHorizontalDown};

// The distortion above which one block of the macroblock makes intra coding hopeless.
i32 give_up_cost(const MbContext& ctx, int part) {
  // Without an inter cost to compare with, kMaxCost stands for no limit.
  if (!ctx.fast_intra || ctx.best_me_cost >= kMaxCost) return kMaxCost;
  // Half the inter cost, divided by part and rounded: a cost of 1000 gives 500 for part 1 and 125
  // for part 4.
  return (ctx.best_me_cost + part) / (2 * part);
}

// Fills the entry of each 4x4 block covered, so the record reads alike after both paths: an 8x8
// block at index 2 sets 2, 3, 6 and 7.
void store_modes(MbRecord& rec, int block, int size, int mode, int probable) {
  for (int y = 0; y < size / 4; ++y)
    for (int x = 0; x < size / 4; ++x) {
      u8* pair = rec.intra_modes[block + 4 * y + x];
      pair[0] = static_cast<u8>(mode);
      pair[1] = static_cast<u8>(probable);
    }
}

// What the mode search of a block found.
template <class Pel>
struct ModeChoice {
  int mode;
  // Less the bonus if the most probable mode won, so it may lie below the real distortion.
  i32 cost;
  // Points into pred_buf, which the search for the next block overwrites: the block must be
  // transformed before that.
  const Pel* pred;
};

// enable: the modes allowed. The most probable one gets a bonus.
template <class Pel, int Size>
ModeChoice<Pel> search_modes(MbEncoderContext<Pel>& ctx, const Pel* src, BlockEdge<Pel, Size>& edge,
                             const BlockNeighbours& have, u32 enable, int probable, i32 bonus) {
  constexpr int kPlace = Size * Size;  // of a prediction in pred_buf
  const auto& predictors = Size == 4 ? ctx.intra->i4x4 : ctx.intra->i8x8;
  const bool by_sad = Size == 4 && !ctx.hadamard;
  // possible_modes has no bit for DC, so a most probable DC leaves modes equal to others and is
  // predicted just once, below. The same holds if the most probable mode is not allowed or lacks
  // its samples.
  const u32 modes = enable & possible_modes(have), others = modes & ~(1u << probable);
  Pel *const top = edge.top(), *const left = edge.left();

  // All are predicted before the first is measured: a wide load from what short stores have just written
  // would wait for them. The most probable mode and DC go first; the others pay for naming themselves.
  u8 order[kIntraModeCountNxN];
  // Candidate i has its mode in order[i] and its samples at place i of pred_buf. Each step that
  // adds a candidate must advance count and the output together.
  int count = 0;
  Pel* next = ctx.pred_buf;
  const auto predict = [&](int mode, const Pel* above, const Pel* beside) {
    predictors[mode](next, above, beside);
    next += kPlace;
    order[count++] = static_cast<u8>(mode);
  };
  if (modes != others) predict(probable, top, left);
  // DC is tried even if enable lacks its bit, so there is at least one candidate.
  if (have.top || have.left) {
    predict(kIntraDc, have.top ? top : left, have.left ? left : top);
  } else {
    next = std::fill_n(next, kPlace, ctx.middle);
    order[count++] = kIntraDc;
  }
  if (!by_sad)
    for (int mode : kModeOrder)
      if (others >> mode & 1) predict(mode, top, left);

  Cheapest cheapest(kMaxCost);
  // Entry 0 measures 4x4 blocks, entry 1 8x8 blocks.
  const auto measure = ctx.cost->packed[Size / 8];
  for (int i = 0; i < count; ++i)
    cheapest.offer(
        i, static_cast<i32>(measure(src, ctx.pred_buf + i * kPlace)) - (order[i] == probable ? bonus : 0));
  if constexpr (Size == 4) {
    // The most probable mode is not among others, so no bonus is due here.
    if (by_sad) {  // goes on with kernels that predict and measure at once
      Intra4x4SadState<Pel> state;
      ctx.intra->begin(state, top, left, src, next);
#pragma GCC unroll 8
      for (int mode : kModeOrder) {
        if (!(others >> mode & 1)) continue;
        cheapest.offer(count, static_cast<i32>(ctx.intra->sad[mode](state)));
        ctx.intra->store_pred(state);
        // Keeps the place of the next prediction in step with count, on which the pointer returned
        // below relies.
        state.out += kPlace;
        order[count++] = static_cast<u8>(mode);
      }
    }
  }
  return {order[cheapest.number()], cheapest.cost(), ctx.pred_buf + cheapest.number() * kPlace};
}

template <class Pel>
TqLumaBlock<Pel> block_record(const LumaCodingRecord<Pel>& luma, const Pel* src, const Pel* pred, int x,
                              int y, int level_offset) {
  TqLumaBlock<Pel> block{};
  block.src = src;
  block.pred = pred;
  // The block is reconstructed straight into the macroblock, 16 samples a line, where the
  // BlockEdge of later blocks finds it.
  block.recon = luma.recon + 16 * y + x;
  block.levels = luma.levels + level_offset;
  return block;
}

template <class Pel>
void finish_record(LumaCodingRecord<Pel>& luma, const MbRecord& rec, int cbp, u32 coded_mask) {
  luma.cbp = cbp;
  // Only Intra 16x16 codes its luma DC apart.
  luma.dc_coded = 0;
  luma.coded_mask = coded_mask;
  // Both paths write their modes into the current record, so the trial record needs a copy that
  // outlasts the next attempt.
  std::memcpy(luma.intra_modes, rec.intra_modes, sizeof luma.intra_modes);
}

}  // namespace

template <class Pel>
bool code_intra8x8(MbEncoderContext<Pel>& ctx, u32 types, IntraBudget budget) {
  const IntraNeighbours mb = intra_neighbours(ctx);
  // Refuses before the trial record or the modes are touched.
  if (mb.split_corner()) return false;
  const MbEdge<Pel> mb_samples = mb_edge(ctx, 0);
  LumaCodingRecord<Pel>& luma = ctx.trial_luma();
  const i32 bonus = 2 * ctx.lambda_mv, limit = give_up_cost(ctx, 1);
  int cbp = 0;
  u32 coded_mask = 0;
  for (int k = 0; k < 4; ++k) {
    // first is the raster index of the 4x4 block in the upper left corner: k = 3 gives x = 1, y =
    // 1 and 10.
    const int x = k & 1, y = k >> 1, first = 8 * y + 2 * x;
    alignas(64) Pel src[64];
    // Packs the block from lines of 16 samples into lines of 8, as the cost kernel takes it.
    ctx.kernels->copy_h[1](src, ctx.mb_src[0] + 128 * y + 8 * x, 8, 16, 8);
    const BlockNeighbours have = block_neighbours(mb, 8, x, y);
    BlockEdge<Pel, 8> edge(mb_samples, luma.recon, x, y, have.top_right);
    // Filters the edge in place, so this must come before the search: every 8x8 mode, DC included,
    // predicts from filtered samples.
    ctx.intra->filter_i8x8_refs(edge.top(), edge.left(), have.top_left, have.top, have.left);

    const int probable = most_probable_mode(ctx, first);
    // The shift brings the 8x8 modes down to bit 0, so that bit m stands for mode m as in
    // possible_modes.
    const ModeChoice<Pel> best = search_modes(ctx, src, edge, have, types >> 6, probable, bonus);
    // Checked before the transform, to spare its cost for a block that rules the macroblock out.
    if (best.cost > limit) return false;

    store_modes(*ctx.cur_rec, first, 8, best.mode, probable);
    TqLumaBlock<Pel> block = block_record(luma, src, best.pred, 8 * x, 8 * y, 64 * k);
    const bool coded = ctx.tq->intra8x8(block, ctx.qp_luma8x8);
    // The budget is charged with the squared error after reconstruction, not with the cost from
    // the search. It came by value, so the caller's copy stays as it was.
    budget.spend(ctx.kernels->ssd.h[1](block.recon, src, 16, 8, 8), best.mode == probable,
                 coded ? block.levels : nullptr);
    if (budget.exhausted()) return false;
    if (!coded) continue;
    cbp |= 1 << k;
    // Block 0 has the highest of 16 bits: first = 10 sets 0x0020.
    coded_mask |= 0x8000u >> first;
  }
  const bool cabac = ctx.pps->entropy_coding_mode_flag;
  // mark_cavlc_blocks only adds bits, so for CAVLC the mask starts at 0. Otherwise the first
  // quarter of a coded 8x8 block would count as coded even with no levels in it. It also reads
  // cbp, so it must follow finish_record.
  finish_record(luma, *ctx.cur_rec, cbp, cabac ? coded_mask : 0);
  if (!cabac) mark_cavlc_blocks(luma);
  return true;
}

template <class Pel>
bool code_intra4x4(MbEncoderContext<Pel>& ctx, u32 types, IntraBudget budget) {
  const IntraNeighbours mb = intra_neighbours(ctx);
  const MbEdge<Pel> mb_samples = mb_edge(ctx, 0);
  LumaCodingRecord<Pel>& luma = ctx.trial_luma();
  const i32 bonus = 8 * ctx.lambda_mv, limit = give_up_cost(ctx, 4);
  int cbp = 0;
  u32 coded_mask = 0;
  alignas(64) Pel src[256];
  ctx.intra->load_src(src, ctx.mb_src[0]);
  // Raster order works here: the blocks to the left, above and above-right that a prediction may
  // read come earlier in it.
  for (int i = 0; i < 16; ++i) {
    const int x = i & 3, y = i >> 2;
    const BlockNeighbours have = block_neighbours(mb, 4, x, y);
    BlockEdge<Pel, 4> edge(mb_samples, luma.recon, x, y, have.top_right);

    const int probable = most_probable_mode(ctx, i);
    const ModeChoice<Pel> best = search_modes(ctx, src + 16 * i, edge, have, types >> 16, probable, bonus);
    if (best.cost > limit) return false;

    store_modes(*ctx.cur_rec, i, 4, best.mode, probable);
    TqLumaBlock<Pel> block = block_record(luma, src + 16 * i, best.pred, 4 * x, 4 * y, 16 * i);
    const bool coded = ctx.tq->intra4x4(block, ctx.qp_luma4x4);
    budget.spend(ctx.kernels->ssd.h[0](block.recon, block.src, 16, 4, 4), best.mode == probable,
                 coded ? block.levels : nullptr);
    if (budget.exhausted()) return false;
    if (!coded) continue;
    // The bit of the 8x8 quarter that holds the block: i = 13 has x = 1, y = 3 and sets bit 2.
    cbp |= 1 << ((x >> 1) + 2 * (y >> 1));
    coded_mask |= 0x8000u >> i;
  }
  finish_record(luma, *ctx.cur_rec, cbp, coded_mask);
  return true;
}

template <class Pel>
void mark_cavlc_blocks(LumaCodingRecord<Pel>& luma) {
  // Expects the layout in which the 8x8 path leaves its levels: 64 for each quarter, split into
  // four runs of 16. Quarters without a cbp bit are skipped, so their levels needn't be valid.
  for (int q = 0; q < 4; ++q) {
    if (!(luma.cbp >> q & 1)) continue;
    for (int j = 0; j < 4; ++j) {
      const i16* levels = luma.levels + 64 * q + 16 * j;
      if (nonzero_levels(levels)) luma.coded_mask |= 0x8000u >> block_of_quarter(q, j);
    }
  }
}

#define INSTANTIATE(Pel)                                                 \
  template bool code_intra8x8(MbEncoderContext<Pel>&, u32, IntraBudget); \
  template bool code_intra4x4(MbEncoderContext<Pel>&, u32, IntraBudget); \
  template void mark_cavlc_blocks(LumaCodingRecord<Pel>&)
INSTANTIATE(u8);
INSTANTIATE(u16);
#undef INSTANTIATE

}  // namespace h264
