#include "convert/filter_bank.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>

#include "convert/colour.h"

namespace h264 {
namespace {

constexpr int kMaxShift = 16;
constexpr double kResampleSupport = 2;

using Weights = std::array<float, kMaxTaps>;  // of one phase, zeros after the last

double sinc(double x) { return std::sin(std::numbers::pi * x) / (std::numbers::pi * x); }

double lanczos(double x, double lobes) { return x == 0 ? 1 : x < lobes ? sinc(x) * sinc(x / lobes) : 0; }

float sum_of(const Weights& weights) { return std::accumulate(weights.begin(), weights.end(), 0.0f); }

Weights normalised(Weights weights) {
  const float sum = sum_of(weights);
  for (float& w : weights) w /= sum;
  return weights;
}

// The weight of the greatest magnitude, with its sign.
float peak_of(const Weights& weights) {
  const auto [smallest, largest] = std::ranges::minmax(weights);
  return largest >= -smallest ? largest : smallest;
}

// Fills the taps of all phases, at the greatest shift that keeps every peak within `peak_bits` and a sign.
template <class PhaseWeights>
void quantise(PolyphaseTable& bank, int peak_bits, PhaseWeights weights_of) {
  const int limit = 1 << peak_bits;
  bank.shift = kMaxShift;
  for (int p = 0; p < bank.phase_count(); ++p)
    bank.shift = std::min(bank.shift, cc_fit_fixed_shift(peak_of(weights_of(p)), limit - 1, -limit));
  for (int p = 0; p < bank.phase_count(); ++p) {
    PhaseTaps<i16>& taps = bank.phases[p].taps;
    std::ranges::transform(weights_of(p), taps.c,
                           [&](float w) { return static_cast<i16>(std::lround(std::ldexp(w, bank.shift))); });
    cc_fix_tap_sum(taps, bank.tap_count, 1 << bank.shift);
  }
}

// Upwards, the window moves on by a sample in the middle of the phases.
bool in_first_half(const ResampleFilter& filter, int phase) { return filter.up && phase < filter.factor / 2; }

int cc_resample_centre_tap(const ResampleFilter& filter, int phase) {
  return in_first_half(filter, phase) ? 2 : 1;
}

// The sample under tap 0; the other taps follow one by one.
int cc_resample_tap_offsets(const ResampleFilter& filter, int phase) {
  if (!filter.up) return filter.factor == 4 && !filter.centred ? 0 : -1;
  if (filter.factor == 1) return -1;
  return (filter.centred ? -1 : -2) + (in_first_half(filter, phase) ? 0 : 1);
}

// The taps sample the weight function at the centres of equal cells of its support.
Weights cc_resample_phase(const ResampleFilter& filter, int tap_count, int phase) {
  const double step = 2 * kResampleSupport / tap_count, first_cell = step / 2 - kResampleSupport;
  const double centre_cell = first_cell + cc_resample_centre_tap(filter, phase) * step;
  const double offset = filter.factor * double{filter.positions.destination} - filter.positions.source;
  const double first = first_cell - (phase * (1.0 / filter.factor) + centre_cell + offset);
  const auto at_zero = static_cast<float>(filter.weight(0));
  Weights weights = {};
  double x = first;
  for (int k = 0; k < tap_count; ++k, x += step)
    weights[k] = static_cast<float>(filter.weight(std::abs(x))) / at_zero;
  // Positions far apart can leave no weight under any tap. The output then takes the sample nearest to it.
  if (sum_of(weights) == 0) weights[first > 0 ? 0 : tap_count - 1] = 1;
  return normalised(weights);
}

}  // namespace

double cc_weight_bicubic(double x) {
  if (x < 1) return 1.5 * x * x * x - 2.5 * x * x + 1;
  return x < 2 ? -0.5 * x * x * x + 2.5 * x * x - 4 * x + 2 : 0;
}

double cc_weight_mitchell(double x) {
  if (x < 1) return 7.0 / 6 * x * x * x - 2 * x * x + 8.0 / 9;
  return x < 2 ? -7.0 / 18 * x * x * x + 2 * x * x - 10.0 / 3 * x + 16.0 / 9 : 0;
}

double cc_weight_quadratic(double x) {
  if (x < 1) return 0.5 - 0.25 * x * x;
  return x < 2 ? 1 - x + 0.25 * x * x : 0;
}

double cc_weight_lanczos2(double x) { return lanczos(x, 2); }
double cc_weight_lanczos3(double x) { return lanczos(x, 3); }
double cc_weight_gauss_narrow(double x) { return std::exp2(-2 * x * x); }
double cc_weight_gauss_wide(double x) { return std::exp2(-0.5625 * x * x); }

WeightFunction cc_select_scale_filter(ScaleFilter filter) {
  static constexpr WeightFunction kFilters[] = {cc_weight_bicubic,      cc_weight_lanczos2,
                                                cc_weight_mitchell,     cc_weight_quadratic,
                                                cc_weight_gauss_narrow, cc_weight_gauss_wide};
  const auto type = static_cast<u32>(filter);
  return type < std::size(kFilters) ? kFilters[type] : cc_weight_bicubic;
}

PolyphaseTable cc_build_scaler_bank(int source_size, int destination_size, int bits,
                                    CExtAllacator allocator) {
  const int common = std::gcd(source_size, destination_size);
  PolyphaseTable bank = {.phases = HostVector<FilterPhase>(destination_size / common, allocator),
                         .period = source_size / common,
                         .tap_count = kMaxTaps};
  // Distances count in 1 / phases of a source sample, where they are exact.
  const double phases = bank.phase_count(), period = bank.period;
  const auto centre = [&](int p) { return p * period + (period - phases) / 2; };
  for (int p = 0; p < bank.phase_count(); ++p)
    bank.phases[p].start = static_cast<i32>(centre(p) / phases - kMaxTaps / 2 + 1);
  quantise(bank, bits > 8 ? 13 : 5, [&](int p) {
    const double first = phases * bank.phases[p].start - centre(p);
    Weights weights;
    for (int k = 0; k < kMaxTaps; ++k)  // a reduction stretches the function
      weights[k] =
          static_cast<float>(cc_weight_lanczos3(std::abs(first + k * phases) / std::max(phases, period)));
    return normalised(weights);
  });
  return bank;
}

SamplePositions cc_default_resample_positions(bool up, int factor) {
  const auto n = static_cast<float>(factor);
  return up ? SamplePositions{(n - 1) / (2 * n), 0} : SamplePositions{0.5f, 1 / n};
}

PolyphaseTable cc_build_resample_bank(const ResampleFilter& filter, int bits, CExtAllacator allocator) {
  PolyphaseTable bank = {.phases = HostVector<FilterPhase>(filter.up ? filter.factor : 1, allocator),
                         .period = filter.up ? 1 : filter.factor,
                         .tap_count = filter.factor == 1 ? 3 : 4};
  for (int p = 0; p < bank.phase_count(); ++p) bank.phases[p].start = cc_resample_tap_offsets(filter, p);
  quantise(bank, bits > 8 ? 14 : 6, [&](int p) { return cc_resample_phase(filter, bank.tap_count, p); });
  return bank;
}

void cc_fix_tap_sum(PhaseTaps<i16>& taps, int tap_count, int target) {
  i16* const c = taps.c;
  int excess = std::accumulate(c, c + tap_count, 0) - target;
  if (excess % 2 != 0) {
    --*std::max_element(c, c + tap_count);
    --excess;
  }
  // Pair by pair from the outside, passing over zeros; the innermost pair takes whatever is left.
  int low = 0, high = tap_count - 1;
  for (int left = low, right = high; excess != 0; ++left, --right) {
    while (left <= right && c[left] == 0) ++left;
    while (left <= right && c[right] == 0) --right;
    if (left <= right) {
      low = left;
      high = right;
    }
    const int change = excess < 0 ? 1 : -1;
    c[low] = static_cast<i16>(c[low] + change);
    c[high] = static_cast<i16>(c[high] + change);
    excess += 2 * change;
  }
}

}  // namespace h264
