#include "analysis/subpel.h"

#include <array>
#include <optional>

#include "analysis/cheapest.h"
#include "analysis/motion_comp.h"
#include "analysis/mv_cost.h"

namespace h264 {
namespace {

// Four strips side by side: full samples and the half samples to the right of them (b), below them (h) and
// both (j). Row 3 holds the first row of the block that they were built for.
constexpr int kPlaneStride = kHalfpelStride;
constexpr int kOriginRow = 3 * kPlaneStride;
constexpr int kPlaneSize = 22 * kPlaneStride;

enum StripPosition { G = 0, B = 32, H = 64, J = 96, kRight = 1, kBelow = kPlaneStride };

// The samples whose average makes each fraction, by 4 x vertical + horizontal (clause 8.4.2.2.1). Full and
// half positions have only one.
constexpr SamplePair kFraction[16] = {
    {G, G},          {G, B},          {B, B},          {G + kRight, B},           // G a b c
    {G, H},          {B, H},          {B, J},          {B, H + kRight},           // d e f g
    {H, H},          {H, J},          {J, J},          {J, H + kRight},           // h i j k
    {G + kBelow, H}, {H, B + kBelow}, {J, B + kBelow}, {H + kRight, B + kBelow},  // n p q r
};

// A position up to three quarter samples from the full one that the search found.
struct Position {
  i16 x, y;
  SamplePair samples;  // from the block's full sample (0, 0)
};

constexpr int kRow = 7;
constexpr int kRing[8] = {-kRow - 1, -kRow, -kRow + 1, -1, 1, kRow - 1, kRow, kRow + 1};  // neighbours

// Row by row.
constexpr auto kPositions = [] {
  std::array<Position, kRow * kRow> positions;
  for (int i = 0; i < kRow * kRow; ++i) {
    const int x = i % kRow - 3, y = i / kRow - 3;
    const SamplePair pair = kFraction[4 * (y & 3) + (x & 3)];
    const int full = (y >> 2) * kPlaneStride + (x >> 2);
    positions[i] = {static_cast<i16>(x),
                    static_cast<i16>(y),
                    {static_cast<i16>(full + pair.first), static_cast<i16>(full + pair.second)}};
  }
  return positions;
}();
constexpr const Position* kStart = &kPositions[3 * kRow + 3];

template <class Pel, bool kHadamard>
class SubpelRefinement {
 public:
  SubpelRefinement(MbEncoderContext<Pel>& ctx, int list, int x, int y, int w, int h)
      : ctx_(ctx),
        kernels_(*ctx.kernels),
        list_(list),
        x_(x),
        y_(y),
        w_(w),
        h_(h),
        ref_idx_(ctx.search.best[list].ref_idx),
        predictor_(ctx.mvp_table[list][ref_idx_]),
        weighted_(changes_luma(luma_weight(ctx, list, ref_idx_))),
        stride_(ctx.geom_luma->stride << ctx.field_mb),
        grain_(sizeof(Pel) == 1 ? ctx.settings->FGOStrength : 0),
        screen_(ctx.rdo ? 61 : 63),
        source_(ctx.mb_src[0] + place()) {
    const Mv full = ctx.search.best[list].mv;
    start_ = {static_cast<i16>(4 * full.x), static_cast<i16>(4 * full.y)};
    offset_ = static_cast<ptrdiff_t>(ctx.mb_y_field + 8 * y + full.y) * stride_ + ctx.mb_x + 8 * x + full.x;
    reference_ = ctx.ref_list[list][ref_idx_]->planes.template get<Pel>(0) + offset_;
  }

  int run() {
    distortion_ = lowest_sad_ = ctx_.search.cost[list_].distortion;
    rate_ = rate(*kStart);
    if constexpr (kHadamard) measure_start();
    if (is_worthwhile()) {
      prepare_planes();
      refine<2>();
      if (ctx_.sub_pel_mode >= 2) refine<1>();
    }
    ctx_.search.best[list_].mv = vector(*best_);
    ctx_.search.cost[list_] = {distortion_, rate_};
    store_prediction();
    return distortion_ + rate_;
  }

 private:
  int place() const { return 8 * y_ * 16 + 8 * x_; }
  int rows() const { return 8 * h_; }
  Mv vector(const Position& p) const {
    return {static_cast<i16>(start_.x + p.x), static_cast<i16>(start_.y + p.y)};
  }

  int rate(const Position& position) const {
    const Mv mv = vector(position);
    return (se_bits(mv.x - predictor_.x) + se_bits(mv.y - predictor_.y) + 2 * ref_bits(ref_idx_)) *
           ctx_.lambda_mv;
  }

  int add_chroma(int distortion, int limit, Mv vector) {
    chroma_->vector[0] = vector;
    return chroma_->add_cost(distortion, limit);
  }

  // The search compared by SAD; from here on the start is measured like the others.
  void measure_start() {
    const Pel* block = reference_;
    if (weighted_) block = static_cast<const Pel*>(ctx_.ref_list[list_][ref_idx_]->weighted_luma) + offset_;
    distortion_ = static_cast<int>(ctx_.cost->h[w_](source_, block, 16, stride_, rows()));
    if (!ctx_.chroma_hadamard) return;
    MotionEntry motion[2];
    motion[list_] = {start_, ref_idx_};
    chroma_.emplace(ctx_, motion, x_, y_, w_, h_);
    distortion_ = chroma_->add_cost(distortion_, kMaxCost);
  }

  // The margin keeps every sample that the filters read inside the padded plane.
  bool is_worthwhile() const {
    const MvWindow& win = ctx_.me.window;
    const int x = start_.x / 4, y = start_.y / 4;
    return ctx_.sub_pel_mode > 0 && x > win.min_x + 4 && x < win.max_x - 4 && y > win.min_y + 4 &&
           y < win.max_y - 4 && ctx_.skip_threshold[4 - w_ - h_] < distortion_ + rate_;
  }

  // The planes of the list's 16x16 block also serve the smaller partitions that still lie within them.
  void prepare_planes() {
    MotionEntry& key = ctx_.partitions.p16x16[list_].motion;
    Pel* shared = ctx_.halfpel_buf[list_];
    if (w_ + h_ == 4) {
      kernels_.halfpel_planes(reference_ - 1, shared, 18, 16, stride_);
      planes_ = shared + kOriginRow + 2;
      key = {start_, ref_idx_};
      return;
    }
    const int column = 8 * x_ - (key.mv.x - start_.x) / 4, row = 8 * y_ - (key.mv.y - start_.y) / 4;
    if (key.ref_idx == ref_idx_ && row >= 0 && row + 8 * h_ <= 16 && column >= -1 && column + 8 * w_ <= 17) {
      planes_ = shared + kOriginRow + 2 + row * kPlaneStride + column;
      return;
    }
    kernels_.halfpel_planes(reference_, own_planes_, 8 * w_, 8 * h_, stride_);
    planes_ = own_planes_ + kOriginRow + 1;
  }

  // Tries the eight positions kStep quarter samples round the best one so far.
  template <int kStep>
  void refine() {
    const Position* const centre = best_;
    u32 sads[8];
    measure_ring<kStep>(sads);
    if constexpr (kHadamard) {
      for (int i = 0; i < 8; ++i)
        try_position<kStep == 1>(centre[kStep * kRing[i]], static_cast<int>(sads[i]));
    } else {
      choose_by_sad<kStep>(sads);
    }
  }

  template <int kStep>
  void measure_ring(u32 sads[8]) {
    if (weighted_) {
      for (int i = 0; i < 8; ++i) sads[i] = measure<kStep == 1>(kernels_.sad, best_[kStep * kRing[i]]);
      return;
    }
    SamplePair pairs[8];
    for (int i = 0; i < 8; ++i) pairs[i] = best_[kStep * kRing[i]].samples;
    kernels_.sad_of_eight[kStep == 1][search_shape(8 * w_, rows())](source_, planes_, pairs, sads);
  }

  template <int kStep>
  void choose_by_sad(const u32 sads[8]) {
    const Mv centre = vector(*best_);
    int rate_x[3], rate_y[3];
    for (int i = 0; i < 3; ++i) {
      rate_x[i] =
          (se_bits(centre.x + kStep * (i - 1) - predictor_.x) + 2 * ref_bits(ref_idx_)) * ctx_.lambda_mv;
      rate_y[i] = se_bits(centre.y + kStep * (i - 1) - predictor_.y) * ctx_.lambda_mv;
    }
    const Position* tried[9] = {best_};
    int rates[9] = {rate_};
    Cheapest cheapest(distortion_ + rate_);
#pragma GCC unroll 8
    for (int n = 1; n <= 8; ++n) {
      const int place = n <= 4 ? n - 1 : n;  // of three by three
      tried[n] = best_ + kStep * kRing[n - 1];
      rates[n] = rate_x[place % 3] + rate_y[place / 3];
      cheapest.offer(n, with_grain_bias<kStep == 1>(static_cast<int>(sads[n - 1])) + rates[n]);
    }
    best_ = tried[cheapest.number()];
    rate_ = rates[cheapest.number()];
    distortion_ = cheapest.cost() - rate_;
  }

  // The SAD decides whether the dearer measures are taken.
  template <bool kQuarter>
  void try_position(const Position& position, int sad) {
    if (lowest_sad_ <= sad * screen_ >> 6) return;
    lowest_sad_ = std::min(lowest_sad_, sad);
    int distortion = with_grain_bias<kQuarter>(measure<kQuarter>(*ctx_.cost, position));
    const int best = distortion_ + rate_;
    if (distortion >= best) return;  // whatever the vector costs

    const int vector_rate = rate(position), limit = best - vector_rate;
    if (chroma_) distortion = add_chroma(distortion, limit, vector(position));
    if (distortion >= limit) return;
    distortion_ = distortion;
    rate_ = vector_rate;
    best_ = &position;
  }

  // Averages lose grain: with a strength set they must be better by more.
  template <bool kQuarter>
  int with_grain_bias(int distortion) const {
    return kQuarter && grain_ ? distortion + distortion * grain_ / 64 : distortion;
  }

  // The samples whose average is the prediction; the same ones twice where it needs no average.
  struct Samples {
    const Pel *a, *b;
  };
  Samples samples_at(const Position& p) const {
    return {planes_ + p.samples.first, planes_ + p.samples.second};
  }

  // Only quarter positions are averages. Only a weighted prediction is built before it is measured.
  template <bool kQuarter>
  int measure(const typename KernelTable<Pel>::Dist& by, const Position& position) {
    const Samples s = samples_at(position);
    if (weighted_) {
      fetch(block_, s);
      weight_luma_block(ctx_, block_, list_, ref_idx_, w_, h_);
      return static_cast<int>(by.h[w_](source_, block_, 16, 16, rows()));
    }
    if (kQuarter) return static_cast<int>(by.avg[w_](source_, s.a, s.b, 16, kPlaneStride, rows()));
    return static_cast<int>(by.h[w_](source_, s.a, 16, kPlaneStride, rows()));
  }

  void fetch(Pel* dst, Samples s) const { kernels_.avg_h[w_](dst, s.a, s.b, 16, kPlaneStride, rows()); }

  void store_prediction() {
    Pel* dst = ctx_.pred_buf + kPredList0 + 256 * list_ + place();
    if (best_ == kStart)
      kernels_.copy_h[w_](dst, reference_, 16, stride_, rows());
    else
      fetch(dst, samples_at(*best_));
    if (!weighted_) return;
    kernels_.copy_h[w_](ctx_.pred_buf + kPredPlain0 + 256 * list_ + place(), dst, 16, 16, rows());
    weight_luma_block(ctx_, dst, list_, ref_idx_, w_, h_);
  }

  MbEncoderContext<Pel>& ctx_;
  const KernelTable<Pel>& kernels_;
  const int list_, x_, y_, w_, h_;
  const int ref_idx_;
  const Mv predictor_;
  const bool weighted_;
  const int stride_;
  const int grain_;   // film-grain strength
  const int screen_;  // share of a SAD, in 64ths, that must undercut the lowest one
  const Pel* const source_;
  Mv start_;          // the integer search's vector, in quarter samples
  ptrdiff_t offset_;  // of the block at that vector, from the origin of a plane
  const Pel* reference_;
  const Pel* planes_ = nullptr;  // full sample (0, 0) of the block

  const Position* best_ = kStart;
  int distortion_ = 0, rate_ = 0;  // there
  int lowest_sad_ = 0;
  std::optional<ChromaBlock<Pel>> chroma_;  // where chroma counts

  alignas(64) Pel block_[256];
  alignas(64) Pel own_planes_[kPlaneSize];
};

}  // namespace

template <class Pel>
int refine_subpel(MbEncoderContext<Pel>& ctx, int list, int x, int y, int w, int h) {
  if (ctx.search.best[list].ref_idx < 0) return kMaxCost;
  return ctx.hadamard ? SubpelRefinement<Pel, true>(ctx, list, x, y, w, h).run()
                      : SubpelRefinement<Pel, false>(ctx, list, x, y, w, h).run();
}

template int refine_subpel(MbEncoderContext<u8>&, int, int, int, int, int);
template int refine_subpel(MbEncoderContext<u16>&, int, int, int, int, int);

}  // namespace h264
