// From floats to codes. There are two arithmetics, which are not processor tiers: vector records compute in
// float and take ties to even, portable ones compute in double and take halves up. An operation is written
// once, for a type Real, and the overloads here do the rest.
//
// Values are clamped before they become integers, so the largest give the highest code; a NaN gives the
// lowest.
#pragma once

#include "convert/kernels/layouts.h"

namespace h264 {
namespace {

inline constexpr int kMaxByte = 255;  // what 1.0 stands for in "B32F"

template <class T>
constexpr T clamped(T value, std::type_identity_t<T> low, std::type_identity_t<T> high) {
  const T raised = value > low ? value : low;
  return raised < high ? raised : high;
}

// The code nearest to value + offset, from low to high. The thread must round to nearest.
inline int nearest_code(float value, int low, int high, int offset = 0) {
  constexpr float kNoFraction = 1.5f * (1 << 23);  // floats of this size are whole numbers
  const float bounded = clamped(value, static_cast<float>(low - offset), static_cast<float>(high - offset));
  return static_cast<int>((bounded + kNoFraction) - kNoFraction) + offset;
}

inline int nearest_code(double value, int low, int high, int offset = 0) {
  return static_cast<int>(clamped((value + offset) + 0.5, low, high));
}

// The same function of each component.
template <class Sample, class Function>
inline auto each_component(Pixel<Sample> pixel, Function f) -> Pixel<decltype(f(pixel.first))> {
  return {f(pixel.first), f(pixel.second), f(pixel.third), pixel.alpha};
}

// Components of 0.0 to 1.0 as bytes.
template <class Real>
struct FloatsToBytes {
  Pixel<int> operator()(Pixel<float> pixel) const {
    return each_component(pixel, [](Real value) { return nearest_code(value * kMaxByte, 0, kMaxByte); });
  }
};

// One operation after another.
template <class First, class Second>
struct Chain {
  explicit Chain(const FormatParams& params)
      : first(make_operation<First>(&params)), second(make_operation<Second>(&params)) {}

  template <class Unit>
  auto operator()(Unit unit) const {
    return second(first(unit));
  }

  First first;
  Second second;
};

}  // namespace
}  // namespace h264
