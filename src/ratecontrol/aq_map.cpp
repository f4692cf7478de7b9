/*
 * Turns the activity of the source's macroblocks into one QP each. Init picks the mapping and its
 * strength from the settings and keeps a pointer to the coding context, so it has to run before
 * ComputeQpMap, and the context has to outlive the object. ComputeQpMap first fills the map with
 * the picture's QP, then lets the chosen mapping overwrite it where the source carries activity.
 */
#include "ratecontrol/aq_map.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace h264 {
namespace {

constexpr double kQpPerActivity = 16.365999698638916 / 255;

struct QpRange {
  int min, max;
  int clamp(int qp) const { return std::clamp(qp, min, max); }
};

// How far macroblocks may stray from the picture's QP: what mb_qp_delta can carry, and the settings.
QpRange qp_range(const EncSettings& s, int qp, int bit_depth) {
  // Half of what mb_qp_delta can carry goes to each side, so that even a step from the lowest to
  // the highest macroblock fits: at 8 bits -13 to +12, a span of 25; at 10 bits -16 to +15, a span
  // of 31.
  const int half_offset = 3 * (bit_depth - 8);  // of QpBdOffset
  const int low = std::max(-((half_offset + 26) / 2), s.SliceQPDeltaMin);
  const int high = std::min((half_offset + 25) / 2, s.SliceQPDeltaMax);
  const int min = std::max(s.QuantMin, qp + low);
  // The upper bound is raised to qp and to min, so clamp never gets crossed bounds, even when qp
  // lies above QuantMax.
  return {min, std::max({std::min(s.QuantMax, qp + high), qp, min})};
}

// A float outside int's range has no defined conversion, hence the clamp first.
int to_qp(float value) { return static_cast<int>(std::clamp(value, -1000.0f, 1000.0f)); }

void map_direct(const SourcePicture& p, std::vector<i8>& map, int qp, float strength, QpRange range) {
  const float scale = static_cast<float>((strength * 0.75 + 0.25) * kQpPerActivity);
  const float offset = qp - p.mean_activity * scale;
  for (size_t i = 0; i < map.size(); ++i)
    map[i] = static_cast<i8>(range.clamp(to_qp(p.activity[i] * scale + offset + 0.5f)));
}

// Each macroblock under the mean of its neighbourhood, itself counted twice.
void map_smoothed(const SourcePicture& p, std::vector<i8>& map, int columns, int qp, float strength,
                  QpRange range) {
  const float scale = static_cast<float>((strength * 0.5 + 0.5) * kQpPerActivity);
  const int rows = static_cast<int>(map.size()) / columns;
  for (int y = 0; y < rows; ++y)
    for (int x = 0; x < columns; ++x) {
      const i64* a = p.activity + size_t(y) * columns + x;
      i64 sum = 2 * a[0];
      i64 count = 2;
      // Neighbours beyond the border leave both sum and count alone.
      const auto add = [&](bool inside, int step) {
        if (inside) sum += a[step], ++count;
      };
      add(x > 0, -1);
      add(x + 1 < columns, 1);
      add(y > 0, -columns);
      add(y + 1 < rows, columns);
      // Rounds to nearest: a sum of 63 over 6 gives 132 / 12 = 11.
      const i64 mean = (count + 2 * sum) / (2 * count);
      map[size_t(y) * columns + x] =
          static_cast<i8>(range.clamp(to_qp(static_cast<float>(mean - p.mean_activity) * scale + qp)));
    }
}

// Intra formats: the QP follows a power of the activity's ratio to the mean.
void map_power(const SourcePicture& p, std::vector<i8>& map, int qp, float strength) {
  if (qp < 22) strength = std::clamp(strength, -25.0f, 25.0f);
  const int percent = static_cast<int>(strength);
  // One QP for each ten percent, rounded: 25 allows 3, and 55 or more the full 6.
  const int limit = std::min((std::abs(percent) + 5) / 10, 6);
  const QpRange range{qp - limit, std::min(qp + limit, kMaxQp)};
  for (size_t i = 0; i < map.size(); ++i) {
    double ratio = p.activity_ratio[i];
    // Maps 0..1 to 0.5..1, so a ratio of 0 can't make the negative power infinite.
    if (percent <= 0 && ratio <= 1) ratio = 1 / (2 - ratio);
    const double value = std::pow(ratio, percent * 0.004) * qp + 0.5;
    map[i] = static_cast<i8>(range.clamp(static_cast<int>(std::min(value, 1000.0))));
  }
}

}  // namespace

int CRcCalcQuant::Init(const CodingContext& coding, SharedThreadPool*) {
  coding_ = &coding;
  const EncSettings& s = *coding.settings;
  const int luma = std::abs(s.MaskingStrengthLuma), contrast = std::abs(s.MaskingStrengthContr);
  const int complexity = std::abs(s.MaskingStrengthCplx);
  if (s.rate_mode() == RateMode::Intra) {
    kind_ = complexity ? Kind::Power : Kind::Flat;
    strength_ = static_cast<float>(s.MaskingStrengthCplx);
    return 0;
  }
  // From here strength_ is an unsigned fraction; the intra branch keeps percent with its sign,
  // which map_power needs.
  strength_ = std::max({luma, contrast, complexity}) / 100.0f;
  kind_ = strength_ == 0 ? Kind::Flat : complexity > luma + contrast ? Kind::Smoothed : Kind::Direct;
  return 0;
}

void CRcCalcQuant::ComputeQpMap(EncFrameContext& c, int qp) const {
  const int columns = coding_->mb_width();
  const int rows = coding_->mb_height() >> c.is_field();
  c.aq_map.assign(size_t(columns) * rows, static_cast<i8>(qp));
  // The last attempt to make a picture small leaves no macroblock finer than the others.
  if (kind_ == Kind::Flat || !c.frame || c.final_attempt) return;
  const SourcePicture& p = c.frame->picture;
  if (kind_ == Kind::Power) {
    if (p.activity_ratio && qp >= 18) map_power(p, c.aq_map, qp, strength_);
    return;
  }
  if (!p.activity) return;
  const QpRange range = qp_range(c.settings, qp, coding_->bit_depth);
  if (kind_ == Kind::Direct)
    map_direct(p, c.aq_map, qp, strength_, range);
  else
    map_smoothed(p, c.aq_map, columns, qp, strength_, range);
}

}  // namespace h264
