// The samples of one plane's row, which may lie at any address, also an odd one.
#pragma once

#include "simd/samples.h"

namespace h264 {
namespace {

template <class Pel, class Byte>
inline Byte* sample_address(Byte* row, i64 x) {
  return row + x * i64{sizeof(Pel)};
}

template <class Pel>
inline Pel sample_at(const u8* row, i64 x) {
  Pel value;
  __builtin_memcpy(&value, sample_address<Pel>(row, x), sizeof value);
  return value;
}

template <class Pel>
inline void put_sample(u8* row, i64 x, int value) {
  const auto sample = static_cast<Pel>(value);
  __builtin_memcpy(sample_address<Pel>(row, x), &sample, sizeof sample);
}

}  // namespace
}  // namespace h264
