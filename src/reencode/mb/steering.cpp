#include "reencode/mb/steering.h"

#include <algorithm>
#include <cstdlib>

namespace h264 {
namespace {

// One more in the increase is asked for by spending this part more on a macroblock than is left for each.
constexpr i64 kStepsPerShare = 32;
// How far the estimate must be off for a step of 1, and of 2.
constexpr i64 kSmallGap = 2, kLargeGap = 8;
constexpr int kIntraRowDrop = 2;

int step_towards(i64 estimate, int current) {
  const i64 gap = std::abs(estimate - current);
  const int step = (gap >= kSmallGap) + (gap >= kLargeGap);
  return estimate > current ? current + step : current - step;
}

int next_increase(const QpSteering& s, i64 used, int mb_width, bool ends_intra_row) {
  const i64 left = s.bit_budget - used, remaining = s.mb_total - s.mb_done;
  if (s.mb_done <= mb_width) return s.qp_delta_base;
  if (remaining < std::max(mb_width - 1, 1)) return s.qp_delta_cur;
  if (left <= 0) return s.qp_delta_max;
  const i64 share = (left + remaining) / remaining;
  const i64 estimate = used / s.mb_done * kStepsPerShare / share + s.qp_delta_base - kStepsPerShare;
  const int increase = step_towards(estimate, s.qp_delta_cur) - kIntraRowDrop * ends_intra_row;
  return std::max(std::min(increase, s.qp_delta_max), 0);
}

}  // namespace

int reencode_mb_qp_control(QpSteering& steering, i64 position, int mb_width, bool ends_intra_row) {
  ++steering.mb_done;
  steering.qp_delta_cur = next_increase(steering, position - steering.bit_start, mb_width, ends_intra_row);
  steering.qp_delta_sum += steering.qp_delta_cur;
  return steering.qp_delta_cur;
}

}  // namespace h264
