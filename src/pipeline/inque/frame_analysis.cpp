/*
 * Estimates a picture's cost by macroblock, alone or against a reference, and derives its
 * complexity and a verdict on its kind. Init must succeed first; AnalyseFrame then picks the
 * sample type, and Analyse prepares a weighted reference and spreads the rows over the pool. Each
 * row leaves its totals in sums_, which Analyse adds to the picture once all rows are done. Costs
 * and vectors stay in the frame's tables, so a later analysis of the same frame builds on the
 * earlier ones.
 */
#include "pipeline/inque/frame_analysis.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "analysis/prefetch.h"
#include "pipeline/weights.h"
#include "runtime/side_by_side.h"

namespace h264 {
namespace {

constexpr i32 kIntraHeader = 512;  // what an intra macroblock costs beside its residual

// Saturates at INT_MAX, so a huge total stays large instead of wrapping to a negative one that
// would win every comparison.
void add(i32& sum, i64 value) { sum = static_cast<i32>(std::min<i64>(sum + value, INT_MAX)); }

// The cap equals the mark for "none yet", so a cost of 0xffff or more reads like one never
// measured.
u16 stored(i64 cost) { return static_cast<u16>(std::min<i64>(cost, 0xffff)); }

}  // namespace

int avc_frame_analysis_c::Init(const SourceQueueConfig& config, SharedThreadPool* pool) {
  config_ = &config;
  pool_ = pool;
  threads_ = pool ? pool->GetThreadCount() + 1 : 1;
  line_shift_ = config.intra_only ? 0 : 1;
  // With a shift of 1, a row takes 16 of every 32 plane lines: 68 macroblock rows become 34
  // analysed ones.
  rows_ = std::max(config.mb_height >> line_shift_, 1);
  const size_t samples = config.luma.buffer_size;
  const bool ready = search_.Init(config.search_mode, allocator_) && wavefront_.init(rows_, allocator_) &&
                     sums_.allocate(rows_, allocator_) &&
                     weighted_reference_.allocate(samples * (config.deep() ? 2 : 1), allocator_);
  return ready ? 0 : 2;
}

FrameKind avc_frame_analysis_c::AnalyseFrame(src_frame_c& frame, const src_frame_c* reference,
                                             bool weighting) {
  return config_->deep() ? Analyse<u16>(frame, reference, weighting)
                         : Analyse<u8>(frame, reference, weighting);
}

// Analyse calls this while luma_mean is negative, so a measured picture keeps its values. A
// reference is not measured there: its mean and deviation must be set before it serves for
// weighting.
template <class Pel>
void avc_frame_analysis_c::MeasureLuma(SourcePicture& picture) {
  constexpr int kLineStep = 4;
  const PlaneStatistics luma = plane_mean_and_deviation<Pel>(picture.planes.get<Pel>(0), config_->luma, 0,
                                                             kLineStep, config_->kernels<Pel>());
  picture.luma_mean = luma.mean;
  picture.luma_deviation = luma.deviation;
}

// The reference under the weight and offset that bring it closest to the picture's brightness and contrast;
// null when it fits as it is.
template <class Pel>
const Pel* avc_frame_analysis_c::BuildWeightedReference(const SourcePicture& picture,
                                                        const SourcePicture& reference) {
  const i32 deviation = reference.luma_deviation;
  // The weight counts in 32nds, 32 being unity. For deviations of 20 in the reference and 15 in
  // the picture it is (10 + 480) / 20 = 24; means of 100 and 80 then leave 2560 - 2400 = 160, an
  // offset of 5. A flat reference has no contrast to scale and keeps 32.
  i32 weight = deviation > 0 ? (deviation / 2 + picture.luma_deviation * 32) / deviation : 32;
  const i32 difference = picture.luma_mean * 32 - reference.luma_mean * weight;
  // Rounds the magnitude, as a shift of a negative difference would round the other way.
  const i32 distance = (std::abs(difference) + 16) >> 5;
  i32 offset = difference < 0 ? -distance : distance;
  weight = std::clamp(weight, -64, 127);
  if (weight == 32 && offset == 0) return nullptr;
  offset = std::clamp(offset, -128, 127);

  const PlaneGeometry& g = config_->luma;
  const auto weigh = config_->kernels<Pel>().row_weighted_pred;
  const Pel* origin = reference.planes.get<Pel>(0);
  // Distance from the start of the buffer to the picture's first sample, past the top and left
  // padding. The copy keeps the same layout, so its rows are addressed like those of the
  // reference.
  const i64 start = (i64{g.stride} + 1) * g.padding;
  Pel* copy = reinterpret_cast<Pel*>(weighted_reference_.data());
  // Only the lines that the analysis reads.
  const int lines = g.buffer_size / g.stride, step = 1 << line_shift_;
  // Starting at padding % step makes the loop hit the picture's first line: with 33 lines of
  // padding and a step of 2 it visits 1, 3 and so on to 33. Padding is weighted too.
  for (int y = g.padding % step; y < lines; y += step)
    weigh(origin - start + i64{y} * g.stride, copy + i64{y} * g.stride, weight, offset, 16, 5, g.stride);
  return copy + start;
}

// Needs the vectors to the left, above and above left from this same analysis, hence the
// wavefront. The pieces of a row must run in order, since each one continues the sums that the
// last one left.
template <class Pel>
void avc_frame_analysis_c::AnalysePiece(const Job& job, const Wavefront::Piece& piece) {
  const int row = piece.row;
  const SourceQueueConfig& c = *config_;
  const KernelTable<Pel>& kernels = c.kernels<Pel>();
  const int columns = c.mb_width, stride = c.luma.stride << line_shift_;
  const Pel* line = job.frame->picture.planes.get<Pel>(0) + i64{16} * row * stride;
  const auto* reference = static_cast<const Pel*>(job.reference);
  const auto* weighted = static_cast<const Pel*>(job.weighted);
  MbAnalysisCost* costs = job.frame->tables.cost.data() + row * columns;
  AnalysisRowSums sums = piece.opens_row ? AnalysisRowSums{} : sums_[row];

  const auto search = [&](int table, int x, const Pel* mb, const Pel* plane, Mv& vector) {
    const Mv* own = job.vectors[table].data() + row * columns;
    const Mv* above = own - columns;
    SearchNeighbours n;
    if (x > 0) n.left = own[x - 1];
    if (row > 0) n.above = above[x];
    if (row > 0 && x > 0) n.above_left = above[x - 1];
    const SearchBlock block{x, row, line_shift_};
    return search_mb_motion(search_, kernels, c.luma, block, search_window(c.luma, c.search_range, block), n,
                            mb, plane, vector);
  };

  for (int x = piece.first; x < piece.end; ++x) {
    alignas(64) Pel mb[256];
    prefetch_ahead<16>(line + 16 * x, stride, 16, x);
    kernels.copy_h[2](mb, line + 16 * x, 16, stride, 16);
    Mv vector, weighted_vector;
    const i64 cost = reference ? search(0, x, mb, reference, vector) : 0xffff;
    weighted_vector = vector;
    // Without a separate weighted copy both pointers are equal, and the plain result serves twice
    // instead of a second search.
    const i64 weighted_cost = weighted != reference ? search(1, x, mb, weighted, weighted_vector) : cost;
    job.vectors[0][row * columns + x] = vector;
    job.vectors[1][row * columns + x] = weighted_vector;

    MbAnalysisCost& best = costs[x];
    if (job.measure_intra) best.intra = stored(kernels.mad_16x16[0](mb));
    // A near-perfect match that no earlier analysis had found.
    const bool is_static = reference && ((cost <= 1 && best.best > cost) ||
                                         (weighted_cost <= 1 && best.weighted_best > weighted_cost));
    // Must come before the updates below, which overwrite the earlier costs. A macroblock that
    // already had a cost of 1, plain or weighted, is not counted again.
    if (is_static && std::min(best.best, best.weighted_best) > 1) ++sums.static_mbs;
    // An earlier result competes with 512 added: after a best of 300, a new cost of 2000 stores
    // 812, while one of 500 stores 500.
    best.best = stored(std::min<i64>(best.best + kIntraHeader, cost));
    best.weighted_best = stored(std::min<i64>(best.weighted_best + kIntraHeader, weighted_cost));

    sums.intra += best.intra;
    // Takes the cheaper way for each macroblock: intra 400 and inter 1000 add 400 + 512 = 912. The
    // sums of cost below leave intra out.
    sums.best += std::min<i32>(best.intra + kIntraHeader, best.best);
    sums.weighted_best += std::min<i32>(best.intra + kIntraHeader, best.weighted_best);
    sums.cost += best.best;
    sums.weighted_cost += best.weighted_best;
    // Inter coding keeps a margin of 32: with intra at 400, an inter cost of 432 still counts as
    // inter and 433 as intra.
    if (std::min(best.best, best.weighted_best) > best.intra + 32) ++sums.intra_mbs;
  }
  sums_[row] = sums;
}

// Rows need nothing from each other, so they run side by side without a wavefront. The table holds
// the capped cost, the sum the full one.
template <class Pel>
void avc_frame_analysis_c::AnalyseIntraRow(const Job& job, int row) {
  const SourceQueueConfig& c = *config_;
  const int stride = c.luma.stride;
  const Pel* line = job.frame->picture.planes.get<Pel>(0) + i64{16} * row * stride;
  AnalysisRowSums sums;
  for (int x = 0; x < c.mb_width; ++x) {
    const int cost = intra_only_mb_cost(c.kernels<Pel>(), x, row, line + 16 * x, stride,
                                        1 << (c.bit_depth - 1), c.analysis_weights);
    job.frame->tables.cost[row * c.mb_width + x].intra = stored(cost);
    sums.intra += cost;
    ++sums.intra_mbs;
  }
  sums_[row] = sums;
}

template <class Pel>
FrameKind avc_frame_analysis_c::Analyse(src_frame_c& frame, const src_frame_c* reference, bool weighting) {
  SourcePicture& p = frame.picture;
  const SourceQueueConfig& c = *config_;
  if (c.intra_only) reference = nullptr;
  if (p.luma_mean < 0 && !c.intra_only) MeasureLuma<Pel>(p);

  Job job{&frame, nullptr, nullptr, frame.tables.vectors[0], true};
  if (reference) {
    const bool later = reference->info.frame_counter > frame.info.frame_counter;
    const Pel* weighted = weighting ? BuildWeightedReference<Pel>(p, reference->picture) : nullptr;
    job.reference = reference->picture.planes.origin[0];
    job.weighted = weighted ? weighted : job.reference;
    job.vectors = frame.tables.vectors[later];
    // A later reference reuses the stored intra costs, so the frame must first have been analysed
    // alone or against an earlier one.
    job.measure_intra = !later;
  }
  const i32 mbs = rows_ * c.mb_width;
  if (c.intra_only)
    run_side_by_side(rows_, pool_, threads_, [&](int row) { AnalyseIntraRow<Pel>(job, row); });
  else
    wavefront_.run({.count = mbs, .width = c.mb_width, .grain = 8, .reach = 0}, pool_, threads_,
                   [&](const Wavefront::Piece& piece) { AnalysePiece<Pel>(job, piece); });

  // Starts afresh for each analysis, while the cost sums and the static count add to what the
  // picture already holds.
  p.intra_mb_count = 0;
  for (const AnalysisRowSums& row : sums_) {
    add(p.intra_cost_sum, row.intra);
    add(p.ref_best_sum, row.best);
    add(p.wref_best_sum, row.weighted_best);
    add(p.ref_cost_sum, row.cost);
    add(p.wref_cost_sum, row.weighted_cost);
    p.intra_mb_count += row.intra_mbs;
    p.static_mb_count += row.static_mbs;
  }
  p.inter_mb_count = mbs - p.intra_mb_count;
  if (c.intra_only)
    intra_only_mb_weights(frame.tables.cost.data(), mbs, p.intra_cost_sum / mbs, p.activity_ratio);
  if (!reference) {
    // Equal values keep the weighted test below from firing, and their size lets the intra total
    // set the complexity.
    p.ref_cost_sum = p.wref_cost_sum = p.ref_best_sum = p.wref_best_sum = kNoReferenceCost;
    p.static_mb_count = 0;
  }

  i32 intra_total = p.intra_cost_sum;
  add(intra_total, i64{kIntraHeader} * mbs);
  p.complexity = std::min(intra_total, p.ref_best_sum);
  p.intra_cost = p.intra_cost_sum;
  FrameKind verdict = FrameKind::Normal;
  // Intra must win by more than 96 per macroblock: with 4080 of them and an intra sum of 1000000,
  // both reference costs must exceed 1391680.
  if (reference && p.intra_cost_sum != 0 &&
      p.intra_cost_sum + i64{96} * mbs < std::min(p.wref_cost_sum, p.ref_cost_sum))
    verdict = FrameKind::Flash;
  // Comes last, so it replaces a Flash found above. If weighting is not allowed, a better weighted
  // match means Flash instead of Fade.
  if (p.wref_best_sum < p.ref_best_sum || p.wref_cost_sum < p.ref_cost_sum) {
    const bool weights_allowed = c.weighted_pred_mode > 0;
    p.complexity = weights_allowed ? p.wref_best_sum : p.ref_best_sum;
    verdict = weights_allowed ? FrameKind::Fade : FrameKind::Flash;
  }
  // From here on the sum includes the headers; the tests above needed it without them, and
  // intra_cost keeps that value.
  if (!c.intra_only) p.intra_cost_sum = intra_total;
  return verdict;
}

}  // namespace h264
