// The integer filters of scaling and chroma resampling, sampled from weight functions.
//
// Where a weight is rounded to single precision decides single taps, and with them the converter's samples.
// The builders throw std::bad_alloc.
#pragma once

#include "convert/kernels/stage_params.h"
#include "convert/options.h"
#include "runtime/host.h"

namespace h264 {

// The weight at a distance, which is never negative.
using WeightFunction = double (*)(double distance);

double cc_weight_bicubic(double x);
double cc_weight_lanczos2(double x);
double cc_weight_mitchell(double x);
double cc_weight_quadratic(double x);
double cc_weight_gauss_narrow(double x);
double cc_weight_gauss_wide(double x);
double cc_weight_lanczos3(double x);

WeightFunction cc_select_scale_filter(ScaleFilter filter);  // bicubic for an unknown one

struct FilterPhase {
  i32 start;  // the sample under tap 0, counted from the first of the period
  PhaseTaps<i16> taps;
};

// Every `period` samples become as many outputs as there are phases.
struct PolyphaseTable {
  HostVector<FilterPhase> phases;
  int period = 0;
  int tap_count = 0;
  int shift = 0;  // the taps of each phase add up to 1 << shift

  int phase_count() const { return static_cast<int>(phases.size()); }
  // The sample under tap 0 of an output. It never falls from one output to the next.
  i64 first_sample(i64 output) const {
    return output / phase_count() * period + phases[output % phase_count()].start;
  }
};

// Eight taps of Lanczos-3 from one size to another.
PolyphaseTable cc_build_scaler_bank(int source_size, int destination_size, int bits, CExtAllacator allocator);

struct SamplePositions {
  float source, destination;
};

struct ResampleFilter {
  bool up;
  int factor;  // 2 or 4, with four taps; upwards also 8, and 1 with three taps
  SamplePositions positions;
  WeightFunction weight;
  bool centred;  // the first window begins one sample before the plane, whatever the factor
};

// The positions that put the outputs symmetrically among the samples.
SamplePositions cc_default_resample_positions(bool up, int factor);

PolyphaseTable cc_build_resample_bank(const ResampleFilter& filter, int bits, CExtAllacator allocator);

// Brings the sum of rounded taps to `target`, at the cost of the outermost ones.
void cc_fix_tap_sum(PhaseTaps<i16>& taps, int tap_count, int target);

}  // namespace h264
