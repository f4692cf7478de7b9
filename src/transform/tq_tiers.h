// The tables of each processor tier, one for each depth.
#pragma once

#include "transform/tq.h"

namespace h264 {

struct TqTier {
  const KernelTableTq<u8>* depth8;
  const KernelTableTq<u16>* depth9;
  const KernelTableTq<u16>* depth10;
};

// Built by the compiler: at load, no code of a tier may run before the processor is known.
extern const TqTier kTqPortable, kTqSse2, kTqSse41, kTqAvx2;

}  // namespace h264
