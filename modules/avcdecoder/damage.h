// Slice data is untrusted. Whatever makes no sense in it ends the reading of its picture.
#pragma once

#include "runtime/types.h"

namespace h264::avcdecoder {

struct Damage {};

inline void require(bool sound) {
  if (!sound) [[unlikely]]
    throw Damage();
}

inline i16 as_16_bits(i32 value) {
  require(value == static_cast<i16>(value));
  return static_cast<i16>(value);
}

}  // namespace h264::avcdecoder
