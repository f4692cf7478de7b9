#include "analysis/partition_search.h"

#include <algorithm>

#include "analysis/motion_comp.h"
#include "analysis/motion_search.h"
#include "analysis/mv_cost.h"

namespace h264 {
namespace {

struct Found {
  MotionEntry motion;
  MotionCost cost;
  int total() const { return cost.distortion + cost.rate; }
};

struct Partition {
  int x, y, w, h;  // units of 8 samples
  bool whole() const { return w + h == 4; }
  int index() const { return 4 - w - h; }  // of the thresholds for 16x16, halves, quarters
};

int full_samples(int quarter) { return (quarter + (quarter >= 0 ? 2 : -2)) / 4; }

Mv full_predictor(Mv mv, const MvWindow& w) {
  return {static_cast<i16>(std::clamp(full_samples(mv.x), w.min_x, w.max_x)),
          static_cast<i16>(std::clamp(full_samples(mv.y), w.min_y, w.max_y))};
}

void keep_lower(PartitionRecord& record, int sad, int ref_idx) {
  if (sad >= record.sad) return;
  record.sad = static_cast<u16>(sad);
  record.motion.ref_idx = ref_idx;
}

// Remembers in which reference each smaller partition matched best while the whole block was searched.
void update_records(MbContext& ctx, int list, int ref_idx, int sad) {
  PartitionRecords& r = ctx.partitions;
  const u16* minima = ctx.me.score.minima;
  r.p16x16[list].sad = static_cast<u16>(std::min<int>(r.p16x16[list].sad, sad));
  for (int i = 0; i < 2; ++i) {
    keep_lower(r.p8x16[list][i], minima[4 + i], ref_idx);
    keep_lower(r.p16x8[list][i], minima[6 + i], ref_idx);
  }
  if (ctx.subblock_mode > 1)
    for (int i = 0; i < 4; ++i) keep_lower(r.p8x8[list][i], minima[i], ref_idx);
}

const PartitionRecord& record_of(const PartitionRecords& r, int list, const Partition& p) {
  if (p.w == 2) return r.p16x8[list][p.y];
  if (p.h == 2) return r.p8x16[list][p.x];
  return r.p8x8[list][2 * p.y + p.x];
}

// The last reference worth a search, of the `count` that the list offers.
int last_reference(const MbContext& ctx, int list, const Partition& p, int count) {
  const int last = count - 1;
  if (!ctx.fast_multi_ref) return last;
  if (p.whole()) return !ctx.ref_picture && ctx.field_mb < last ? last - 1 : last;
  const int best = record_of(ctx.partitions, list, p).motion.ref_idx;
  return best >= 0 ? best : last;
}

// Where list 1 holds the picture that list 0 has at ref_idx; -1 when it doesn't.
int reference_in_list1(const MbContext& ctx, int ref_idx) {
  if (ref_idx < 0) return -1;
  const int mapped = !ctx.frame->refs.l1_swapped ? ctx.list_aux[1] + ref_idx
                     : ref_idx <= 1              ? ref_idx ^ 1
                                                 : ref_idx;
  return mapped < ctx.num_ref_active[1] ? mapped : -1;
}

template <class Pel>
class PartitionSearch {
 public:
  PartitionSearch(MbEncoderContext<Pel>& ctx, const Partition& part) : ctx_(ctx), me_(ctx.me), part_(part) {}

  void run() {
    const i64 scale =
        (static_cast<i64>((8 >> ctx_.hadamard) - ctx_.chroma_hadamard) * ctx_.best_me_cost) >> 3;
    set_search_block(me_, ctx_.mb_x + 8 * part_.x, ctx_.mb_y_field + 8 * part_.y, 8 * part_.w, 8 * part_.h,
                     scale);
    search_list(0, last_reference(ctx_, 0, part_, ctx_.num_ref_active[0]));
    if (ctx_.b_slice && ctx_.num_ref_active[1] > 0) {
      seed_list1();
      // The other entries of list 1 were searched as entries of list 0.
      const int own = std::max(ctx_.num_ref_active[1] - ctx_.list_aux[0], 1);
      search_list(1, last_reference(ctx_, 1, part_, own));
    } else {
      best_[1] = {};
    }
    for (int list = 0; list < 2; ++list) {
      ctx_.search.best[list] = best_[list].motion;
      ctx_.search.cost[list] = best_[list].cost;
    }
  }

 private:
  void seed_list1() {
    const int ref_idx = reference_in_list1(ctx_, runner_up_.motion.ref_idx);
    best_[1] = {{runner_up_.motion.mv, ref_idx}, {}};
    if (ref_idx >= 0) best_[1].cost = {runner_up_.cost.distortion, 2 * ref_bits(ref_idx) * ctx_.lambda_me};
  }

  void search_list(int list, int last) {
    for (int ref_idx = 0; ref_idx <= last; ++ref_idx)
      if (search_reference(list, ref_idx)) return;
  }

  bool coarse_stage(int ref_idx) const {
    if (!ctx_.ref_picture) return false;
    if (!ctx_.nb_left[0].available || !ctx_.nb_top[0].available || !ctx_.nb_topright.available) return true;
    return ref_idx == 0 && part_.whole() && ctx_.me_lambda64[0] < ctx_.search_best_cost;
  }

  // True when the result is good enough to leave the list's other references out.
  bool search_reference(int list, int ref_idx) {
    const DpbPicture& ref = *ctx_.ref_list[list][ref_idx];
    if (!ctx_.b_slice && ctx_.settings->ConstrainedME && ref.type == kPictureRefB) return false;

    const int slot = std::min(ref_idx, kSearchSlots - 1);
    me_.predictor = full_predictor(ctx_.mvp_table[list][ref_idx], me_.window);
    me_.candidates = ctx_.search_starts[list][slot];
    me_.candidate_count = ctx_.search_start_count[list][slot];
    me_.stop_threshold =
        std::min(static_cast<int>((static_cast<i64>(part_.w + part_.h) * ctx_.search_best_cost) >> 2),
                 ctx_.me_lambda64[part_.index()]);
    me_.coarse = coarse_stage(ref_idx);

    const Pel* plane = changes_luma(luma_weight(ctx_, list, ref_idx))
                           ? static_cast<const Pel*>(ref.weighted_luma)
                           : ref.planes.get<Pel>(0);
    const Pel* cur = ctx_.mb_src[0] + 8 * part_.y * 16 + 8 * part_.x;
    Found found;
    found.motion.ref_idx = ref_idx;
    found.cost.distortion = search_integer_mv(me_, *ctx_.kernels, cur, plane, found.motion.mv);
    if (part_.whole() && ctx_.subblock_mode > 0) update_records(ctx_, list, ref_idx, found.cost.distortion);

    Found& best = best_[list];
    if (best.motion.ref_idx >= 0 && found.cost.distortion >= runner_up_.total()) return false;
    const Mv mv = found.motion.mv;
    found.cost.rate =
        (se_bits(mv.x - me_.predictor.x) + se_bits(mv.y - me_.predictor.y) + 2 * ref_bits(ref_idx)) *
        ctx_.lambda_me;
    if (found.total() < best.total()) {
      runner_up_ = best;
      best = found;
    } else if (found.total() < runner_up_.total()) {
      runner_up_ = found;
    }
    return ctx_.fast_multi_ref && found.total() < me_.stop_threshold;
  }

  MbEncoderContext<Pel>& ctx_;
  MotionSearchContext& me_;
  const Partition part_;
  Found best_[2];
  Found runner_up_{{{}, 0}, {}};
};

}  // namespace

template <class Pel>
void search_partition(MbEncoderContext<Pel>& ctx, int x, int y, int w, int h) {
  PartitionSearch<Pel>(ctx, {x, y, w, h}).run();
}

template void search_partition(MbEncoderContext<u8>&, int, int, int, int);
template void search_partition(MbEncoderContext<u16>&, int, int, int, int);

}  // namespace h264
