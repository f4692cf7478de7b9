/*
 * Carries out the operations of the conversion model on one plane of integer samples and keeps no
 * state between calls. Resampling and scaling share a path: float weights for each phase, a Bank
 * that turns them into integer taps with one common shift, and filtered(), which asks a function
 * for the window of each output row or column. The levels stored in a plane limit the filtered
 * samples and, by their depth, choose the size of the taps, so remapped() also affects what later
 * operations do. Each operation returns a plane and leaves the caller's own as it was.
 */
#include "convert/model_plane_support.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <utility>

#include "convert/remap.h"

namespace h264::model {
namespace {

// ---- Weights and taps ----

double lanczos(double x, int lobes) {
  // The quotient is 0 / 0 at t = 0, so that case is answered apart. x is a distance and must not
  // be negative.
  const auto sinc = [](double t) { return std::sin(std::numbers::pi * t) / (std::numbers::pi * t); };
  return x == 0 ? 1 : x >= lobes ? 0 : sinc(x) * sinc(x / lobes);
}

// The value at 0 need not be 1 (it is 8/9 for Mitchell and 1/2 for Quadratic), since
// resampling_weights() divides by it.
double weight(ScaleFilter filter, double x) {
  const double x2 = x * x, x3 = x2 * x;
  const auto piecewise = [x](double inner, double outer) { return x < 1 ? inner : x < 2 ? outer : 0; };
  switch (filter) {
    case ScaleFilter::Lanczos2:
      return lanczos(x, 2);
    case ScaleFilter::Mitchell:
      return piecewise(7. / 6 * x3 - 2 * x2 + 8. / 9, -7. / 18 * x3 + 2 * x2 - 10. / 3 * x + 16. / 9);
    case ScaleFilter::Quadratic:
      return piecewise(0.5 - 0.25 * x2, 1 - x + 0.25 * x2);
    case ScaleFilter::GaussNarrow:
      return std::pow(2, -2 * x2);
    case ScaleFilter::GaussWide:
      // At 4/3, the distance of the outer two of three taps, this is 1/2, so a blend with equal
      // factors and centred samples weighs 1/4, 1/2, 1/4.
      return std::pow(2, -0.5625 * x2);
    default:
      // This is Catmull-Rom, 1 at 0 and 0 at 1 and 2.
      return piecewise(1.5 * x3 - 2.5 * x2 + 1, -0.5 * x3 + 2.5 * x2 - 4 * x + 2);
  }
}

using Weights = std::vector<float>;
using Taps = std::vector<int>;

// An odd excess comes off the largest tap, the rest off the outermost pairs.
void fix_sum(Taps& taps, int target) {
  int excess = std::reduce(taps.begin(), taps.end()) - target;
  // This holds for a shortage too: -1 becomes -2, which a pair then makes good by one each.
  if (excess % 2) --*std::ranges::max_element(taps), --excess;
  // Zero taps stay zero, so at least one tap must be nonzero to take the change.
  std::vector<int> eligible;
  for (int k = 0; k < std::ssize(taps); ++k)
    if (taps[k]) eligible.push_back(k);
  // Taps of {10, 23, 23, 10} with a target of 64 have an excess of 2 and become {9, 23, 23, 9}.
  for (int first = 0, last = std::ssize(eligible) - 1; excess;) {
    const int change = excess < 0 ? 1 : -1;
    taps[eligible[first]] += change, taps[eligible[last]] += change, excess += 2 * change;
    if (last - first >= 2) ++first, --last;
  }
}

struct Bank {
  // No tap leaves -limit to limit - 1 before the sums are fixed.
  Bank(std::vector<Weights> phases, int limit) {
    for (Weights& weights : phases) {
      // Accumulating from the left fixes the order of the float additions, and with it their
      // rounding.
      const float sum = std::accumulate(weights.begin(), weights.end(), 0.f);
      for (float& w : weights) w /= sum;
      const auto [least, most] = std::ranges::minmax(weights);
      // One shift serves all phases, so the largest weight of them all decides. With a limit of
      // 64, a weight of 0.5 gets a shift of 6 and a tap of 32, as the next tap, 64, would be
      // outside.
      shift = std::min(shift, fitting_shift(most >= std::abs(least) ? most : least, -limit, limit - 1));
    }
    for (const Weights& weights : phases) {
      Taps& row = taps.emplace_back();
      for (const float w : weights) row.push_back(static_cast<int>(std::lround(std::ldexp(w, shift))));
      // Taps that do not add up to 1 << shift would change the value of a flat area.
      fix_sum(row, 1 << shift);
    }
  }

  int shift = 16;
  std::vector<Taps> taps;
};

// ---- Filters ----

// Tap k of the phase weighs the sample at first + k * step.
struct Window {
  int phase, first, step;
};

// A step of 2 keeps to a field, unless that has no row.
int nearest_inside(int index, int step, int size) {
  while (index < 0) index += step;
  while (index >= size) index -= step;
  // In a plane of one row, index 1 of the lower field steps back to -1 and ends at row 0.
  return std::max(index, 0);
}

Plane filtered(const Plane& in, Direction direction, int size, const Bank& bank, auto window_of) {
  const bool vertical = direction == kVertical;
  Plane out(vertical ? in.width() : size, vertical ? size : in.height(), in.levels);
  for (int y = 0; y < out.height(); ++y)
    for (int x = 0; x < out.width(); ++x) {
      const Window window = window_of(vertical ? y : x);
      i64 sum = (1 << bank.shift) / 2;
      for (int index = window.first; const i64 tap : bank.taps[window.phase]) {
        const int inside = nearest_inside(index, window.step, in.size[direction]);
        sum += tap * (vertical ? in.at(x, inside) : in.at(inside, y));
        index += window.step;
      }
      // Negative taps can overshoot, so the result is held to the plane's own levels, which may be
      // narrower than its codes.
      out.at(x, y) = static_cast<int>(std::clamp<i64>(sum >> bank.shift, in.levels.low, in.levels.high));
    }
  return out;
}

// The window of a filter that knows one field only, in the rows of the frame.
Window in_field(Window window, int field) { return {window.phase, 2 * window.first + field, 2}; }

// What a resampling comes to in the rows that it reads, which may be those of one field.
struct Ratio {
  // This rests on the order of the enum: the methods from TopField on read a single field.
  explicit Ratio(const Resampling& how) : one_field(how.method >= DeinterlaceMethod::TopField) {
    // A field has half the rows of its frame, which counts as twice the subsampling. Equal factors
    // of 1 thus become 2 to 1, and the field is doubled to fill the frame.
    const int from = one_field ? 2 * how.from : how.from;
    up = from >= how.to;
    // The division is exact only where one factor is a multiple of the other.
    n = up ? from / how.to : how.to / from;
    taps = n == 1 ? 3 : 4;
  }
  bool one_field, up;
  int n, taps;
};

Weights resampling_weights(const Resampling& how, const Ratio& ratio, int phase) {
  const auto [one_field, up, n, taps] = ratio;
  float a = up ? (n - 1) / (2.f * n) : 0.5f, b = up ? 0 : 1.f / n;
  if (how.has_positions) a = how.source_position, b = how.destination_position;
  if (one_field) a += how.method == DeinterlaceMethod::TopField ? 0.5f : 1.f;

  const ScaleFilter filter = how.method == DeinterlaceMethod::Blend ? ScaleFilter::GaussWide : how.filter;
  const double step = 4.0 / taps, first = step / 2 - 2;
  const int centre = up && phase < n / 2 ? 2 : 1;
  // In exact arithmetic first cancels, which leaves a - phase / n - centre * step - n * b. Centred
  // samples doubled in number give phase 0 the distances -1.75, -0.75, 0.25 and 1.25, and phase 1
  // the mirror image.
  double x = first - (phase * (1.0 / n) + (first + centre * step) + (n * double{b} - a));
  // This has to be settled before the loop moves x on.
  const size_t nearest = x > 0 ? 0 : taps - 1;
  Weights weights;
  for (int k = 0; k < taps; ++k, x += step)
    weights.push_back(static_cast<float>(weight(filter, std::abs(x))) /
                      static_cast<float>(weight(filter, 0)));
  // Given positions can put all taps outside the filter, and Bank would then divide by a sum of 0.
  if (std::ranges::count(weights, 0.f) == taps) weights[nearest] = 1;
  return weights;
}

int top_code(const Plane& plane) { return (1 << plane.levels.bits) - 1; }

}  // namespace

int fitting_shift(float value, i64 lowest, i64 highest) {
  constexpr int kLargest = 63;
  for (int shift = 0; shift <= kLargest; ++shift) {
    const double scaled = std::trunc(std::ldexp(double{value}, shift) + 0.5);
    // A result of -1 says that the value does not fit even unshifted, while 0 fits at each shift
    // and gets the largest.
    if (scaled < static_cast<double>(lowest) || scaled > static_cast<double>(highest)) return shift - 1;
  }
  return kLargest;
}

Plane resampled(const Plane& plane, const Resampling& how) {
  const Ratio ratio(how);
  const int n = ratio.n;
  std::vector<Weights> phases;
  for (int phase = 0; phase < (ratio.up ? n : 1); ++phase)
    phases.push_back(resampling_weights(how, ratio, phase));

  // The offset matches the distances in resampling_weights(): doubled, output 0 starts at (0 + 1)
  // / 2 - 2 = -2 and output 1 at -1.
  const int offset = how.method != DeinterlaceMethod::Off ? -1 : ratio.up ? -2 : n == 2 ? -1 : 0;
  const auto window = [&](int i) {
    return ratio.up ? Window{i % n, (i + n / 2) / n + offset, 1} : Window{0, i * n + offset, 1};
  };
  // The size goes by the plain factors, not by the doubled one in Ratio: 8 rows from 2 to 1 become
  // 16.
  return filtered(plane, how.direction, plane.size[how.direction] * how.from / how.to,
                  Bank(phases, plane.levels.bits > 8 ? 16384 : 64), [&](int i) {
                    if (ratio.one_field)
                      return in_field(window(i), how.method == DeinterlaceMethod::BottomField);
                    // Rows of either parity are made from rows of the same parity, so i / 2 counts
                    // within the field.
                    return how.fields_apart ? in_field(window(i / 2), i % 2) : window(i);
                  });
}

std::vector<int> scaling_steps(int from, int to, int reduction) {
  std::vector<int> sizes;
  if (to < from) {
    const double ratio = double(to) / from;
    const int halvings = static_cast<int>(std::ceil(std::log2(1 / ratio)));
    // A reduction of 0 keeps all halvings and one of 10 leaves a single step. From 1920 to 480
    // there are two, by way of 960.
    const int steps = halvings + static_cast<int>(reduction * (1 - halvings) / 10.0 - 0.5);
    for (int i = 1; i < steps; ++i)
      sizes.push_back(static_cast<int>(from * std::pow(std::pow(ratio, 1.0 / steps), i) + 0.5) / 4 * 4);
    // Sizes below 4 were rounded down to 0.
    std::erase(sizes, 0);
  }
  if (to != from) sizes.push_back(to);
  return sizes;
}

ScalerWindow scaler_window(int from, int to, int output) {
  const int common = std::gcd(from, to), p = from / common, q = to / common;
  const double centre = output % q * p + (p - q) / 2.0;  // in the period's source samples, times q
  // From 1920 to 960, p is 2, q is 1 and the centre 0.5, so -2.5 is cut to -2, and output 5 starts
  // at 5 * 2 - 2 = 8.
  const int start = static_cast<int>(centre / q - 3);
  ScalerWindow window{output / q * p + start, {}};
  // Dividing by the larger of p and q stretches the filter when the picture shrinks.
  for (int k = 0; k < 8; ++k)
    window.weights.push_back(lanczos(std::abs(((start + k) * q - centre) / std::max(p, q)), 3));
  return window;
}

Plane scaled(const Plane& plane, Direction direction, int size, bool fields_apart) {
  std::vector<Weights> phases;
  std::vector<int> starts;
  for (int i = 0; i < size; ++i) {
    const auto [first, weights] = scaler_window(plane.size[direction], size, i);
    starts.push_back(first);
    phases.emplace_back(weights.begin(), weights.end());
  }
  const auto window = [&](int i) { return Window{i, starts[i], 1}; };
  return filtered(plane, direction, size, Bank(phases, plane.levels.bits > 8 ? 8192 : 32),
                  [&](int i) { return fields_apart ? in_field(window(i / 2), i % 2) : window(i); });
}

Plane remapped(Plane plane, Levels to) {
  const Levels from = std::exchange(plane.levels, to);
  const float ratio = static_cast<float>(double(to.high - to.low + 1) / (from.high - from.low + 1));
  const int limit = from.bits > 8 ? 65535 : to.bits == 16 ? 32767 : 255;
  // From 16-235 to 0-255 the ratio is 256 / 220 = 1.1636. At a shift of 7 it gives 149, and at 8
  // it would pass 255, so the scale is 149.
  const int shift = std::clamp(fitting_shift(ratio, 0, limit), 0, 16);
  const i64 scale = std::lround(std::ldexp(ratio, shift));
  // The roundings are a table that no formula gives.
  const auto range = [](Levels l) { return CodeRange{u32(l.low), u32(l.high), l.bits}; };
  const i64 round = cc_remap_params(range(from), range(to)).round;
  for (int& sample : plane.samples)
    sample = std::min(int((std::max(sample - from.low, 0) * scale + round) >> shift) + to.low, to.high);
  return plane;
}

Plane brightened(Plane plane, int brightness) {
  // At 8 bits a brightness of 100 adds 127 and one of 50 adds 63, because the cast cuts the
  // fraction off.
  const int offset = static_cast<int>(top_code(plane) / 2 * (std::clamp(brightness, -100, 100) / 100.0));
  for (int& sample : plane.samples) sample = std::clamp(sample + offset, 0, top_code(plane));
  return plane;
}

Plane sharpened(const Plane& plane, int sharpness) {
  const int value = std::clamp(sharpness, -100, 100) * (sharpness > 0 ? 3 : 1);
  // A sharpness of 100 gives a gain of 96 and one of -100 gives -31, as the cast cuts towards
  // zero.
  const int gain = static_cast<int>(value * double{0.32f} + 0.5);
  Plane out = plane;
  for (int y = 0; y < out.height(); ++y)
    for (int x = 0; x < out.width(); ++x) {
      // The loop takes the centre away once as well, which leaves eight times the centre less its
      // neighbours. For 110 among 100s that is 80, and a gain of 96 adds 80 * 96 >> 8 = 30.
      int detail = 9 * plane.at(x, y);
      for (const int row : {y - 1, y, y + 1})
        for (const int column : {x - 1, x, x + 1})
          detail -= plane.at(nearest_inside(column, 1, out.width()), nearest_inside(row, 1, out.height()));
      out.at(x, y) = std::clamp(plane.at(x, y) + (detail * gain >> 8), 0, top_code(plane));
    }
  return out;
}

Plane with_swapped_rows(const Plane& plane) {
  Plane out = plane;
  // The last row of an odd height has no partner and stays.
  for (int y = 0; y < out.height() / 2 * 2; ++y)
    for (int x = 0; x < out.width(); ++x) out.at(x, y) = plane.at(x, y ^ 1);
  return out;
}

// When blending at 8 bits, an entry of 128 over a sample of 100 gives 100 * 127 / 255 + 128^3 /
// 255^2 = 49 + 32 = 81, and an entry of 255 hides the sample.
Plane masked(Plane plane, const MaskRect& mask, bool is_luma, const int (&factor)[2]) {
  const int across = factor[kHorizontal], down = factor[kVertical], bits = plane.levels.bits;
  const bool replaces = mask.type == MaskType::Replace;
  for (int y = 0; y < int(mask.height) / down; ++y)
    for (int x = 0; x < int(mask.width) / across; ++x) {
      // The mask has the resolution of luma, so a subsampled plane reads the top left entry of
      // each block.
      const size_t index = y * down * mask.width + x * across;
      // Entries are 16 bits wide only when they replace samples of more than 8 bits.
      const int entry = replaces && bits > 8 ? static_cast<const u16*>(mask.data)[index]
                                             : static_cast<const u8*>(mask.data)[index];
      if (entry == 0) continue;
      int& sample = plane.at(mask.x / across + x, mask.y / down + y);
      if (!is_luma)
        sample = 1 << (bits - 1);
      else if (replaces)
        sample = entry;
      else
        sample = sample * (255 - entry) / 255 + (entry * entry * entry / (255 * 255) << (bits - 8));
    }
  return plane;
}

}  // namespace h264::model
