// The model's operations on one whole plane: the converter's integer formulas, sample by sample.
#pragma once

#include <vector>

#include "convert/options.h"

namespace h264::model {

enum Direction { kVertical, kHorizontal };

struct Levels {
  int bits = 8, low = 0, high = 255;
};

struct Plane {
  Plane(int width, int height, Levels levels)
      : size{height, width}, levels(levels), samples(width * height) {}

  int width() const { return size[kHorizontal]; }
  int height() const { return size[kVertical]; }
  int& at(int x, int y) { return samples[y * width() + x]; }
  int at(int x, int y) const { return samples[y * width() + x]; }

  int size[2];  // by Direction
  Levels levels;
  std::vector<int> samples;
};

// A change of a plane's subsampling factor in one direction; with equal factors, deinterlacing alone.
struct Resampling {
  Direction direction;
  int from, to;
  ScaleFilter filter;
  DeinterlaceMethod method;
  bool fields_apart;
  bool has_positions;  // else the samples are centred
  float source_position, destination_position;
};

Plane resampled(const Plane& plane, const Resampling& how);
Plane scaled(const Plane& plane, Direction direction, int size, bool fields_apart);
Plane remapped(Plane plane, Levels to);
Plane brightened(Plane plane, int brightness);
Plane sharpened(const Plane& plane, int sharpness);
Plane with_swapped_rows(const Plane& plane);
// The mask lies inside the picture. `factor` is the plane's subsampling, by Direction.
Plane masked(Plane plane, const MaskRect& mask, bool is_luma, const int (&factor)[2]);

// The sizes that a scaling goes through, the last one included: by about halves, through multiples of 4.
std::vector<int> scaling_steps(int from, int to, int reduction = 0);

struct ScalerWindow {
  int first;                    // sample
  std::vector<double> weights;  // not normalised
};
ScalerWindow scaler_window(int from, int to, int output);

// The largest shift at which the value, rounded, lies within the limits.
int fitting_shift(float value, i64 lowest, i64 highest);

}  // namespace h264::model
