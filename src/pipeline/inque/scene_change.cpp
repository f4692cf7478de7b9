/*
 * Decides whether a new frame starts a scene, from how well the two frames before it predict it.
 * scene_change_test measures next against previous and then against current, raises next to a
 * scene change if the tests say so, and takes cuts back that look like a flash. The analyser
 * leaves its results in the new frame, so the order matters: what remains in next must be the
 * comparison with current, which is_cut reads.
 */
#include "pipeline/inque/scene_change.h"

#include <cmath>

#include "pipeline/inque/decisions.h"

namespace h264 {
namespace {

// Divisions by 0 give infinity or a value that no comparison accepts.
double ratio(i32 a, i32 b) { return double(a) / b; }

// How a frame compares with an earlier one.
struct Comparison {
  double intra_share = 0;     // intra macroblocks for each inter one
  double reference_cost = 0;  // against the intra cost
  double weighted_cost = 0;
  bool intra_jump = false;  // far more detail than the earlier frame
};

Comparison compare(avc_frame_analysis_c& analyser, src_frame_c& frame, const src_frame_c& earlier) {
  // The earlier frame must still hold its own intra_cost_sum: a 0 there makes the last ratio
  // infinite and reports a jump.
  analyser.AnalyseFrame(frame, &earlier, true);
  const SourcePicture& p = frame.picture;
  return {ratio(p.intra_mb_count, p.inter_mb_count + 1), ratio(p.ref_cost_sum, p.intra_cost_sum),
          ratio(p.wref_cost_sum, p.intra_cost_sum),
          ratio(p.intra_cost_sum, earlier.picture.intra_cost_sum) > 8.0};
}

bool is_cut(const src_frame_c& next, const src_frame_c& current, const Comparison& c) {
  const SourcePicture &n = next.picture, &p = current.picture;
  const bool first = current.info.frame_counter == 0;
  // What the current frame scored in its own test; next has to score higher, so a run of equally
  // hard frames is no run of cuts.
  const double share = ratio(p.saved_intra_mb_count, p.saved_inter_mb_count + 1);
  // Intra costs of 900 and then 4000 give 3100 / 4000 = 0.775, just above the 0.75 asked for
  // below.
  const double intra_change = std::abs(double(n.intra_cost_sum) - p.intra_cost_sum) / n.intra_cost_sum;
  const double change = (double(n.ref_cost_sum) - p.ref_cost_sum) / n.ref_cost_sum + intra_change;
  return c.intra_share > 0.9 && (first || share < c.intra_share) && c.reference_cost > 1.3 &&
         c.weighted_cost > 1.3 && (c.intra_share > 10.0 || intra_change > 0.75 || change > 0.725) &&
         (first || change > 0.2) && ratio(n.ref_cost_sum, n.wref_cost_sum) < 5.0;
}

// A picture appears out of the dark.
bool leaves_dark(const src_frame_c& next, const src_frame_c& current) {
  const auto cost_per_mb = [](const src_frame_c& f) {
    return ratio(f.picture.ref_cost_sum, static_cast<i32>(f.tables.cost.size()));
  };
  return cost_per_mb(current) < 1.0 && cost_per_mb(next) > 1.0 && current.picture.luma_mean < 20;
}

}  // namespace

void scene_change_test(avc_frame_analysis_c& analyser, src_frame_c& next, src_frame_c& current,
                       const src_frame_c* previous) {
  constexpr i32 kSceneChange = kind(FrameKind::SceneChange);
  SourcePicture& n = next.picture;
  Comparison to_previous;
  if (previous) {
    to_previous = compare(analyser, next, *previous);
    next.InvalidateCosts();
    n.intra_cost_sum = n.ref_cost_sum = n.wref_cost_sum = 0;
  }
  const Comparison to_current = compare(analyser, next, current);
  // clear_analysis zeroes the plain counts but not these, which is_cut reads once this frame is
  // the current one.
  n.saved_intra_mb_count = n.intra_mb_count;
  n.saved_inter_mb_count = n.inter_mb_count;

  if (leaves_dark(next, current) || is_cut(next, current, to_current) || to_current.intra_jump) {
    raise_kind(next, kSceneChange);
    demote_scene_change(current);
  }

  // A flash, or a picture between two of one scene: the frame after it looks like the one before it.
  const auto demote_both = [&] {
    demote_scene_change(current);
    demote_scene_change(next);
  };
  // One sign of likeness is enough. Without a previous frame the zero defaults count as alike.
  const bool similar =
      to_previous.reference_cost < 1.3 || to_previous.weighted_cost < 1.3 || to_previous.intra_share < 0.9;
  if (current.info.frame_counter != 0 &&
      (current.record.kind == kSceneChange || next.record.kind == kSceneChange) && !to_current.intra_jump &&
      !to_previous.intra_jump && similar)
    demote_both();
  // After a real cut, next costs far less from current than from previous: 0.5 against 1.9 gives
  // 0.26. Costs of 1.8 and 1.9 give 0.95, so current is no better a reference and the cut is taken
  // back.
  if (current.record.kind == kSceneChange && !to_previous.intra_jump &&
      (to_current.reference_cost / to_previous.reference_cost > 0.9 ||
       to_current.weighted_cost / to_previous.weighted_cost > 0.9))
    demote_both();
}

void clear_analysis(src_frame_c& frame) {
  SourcePicture& p = frame.picture;
  p.intra_cost_sum = p.ref_cost_sum = p.wref_cost_sum = p.ref_best_sum = p.wref_best_sum = 0;
  p.intra_mb_count = p.inter_mb_count = 0;
}

}  // namespace h264
