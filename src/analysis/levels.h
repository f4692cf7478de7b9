// Quick answers about a block's quantised levels.
#pragma once

#include <emmintrin.h>

#include "runtime/types.h"

namespace h264 {

// Which of 16 levels aren't 0: bit i for level i.
inline u32 nonzero_levels(const i16* levels) {
  const __m128i* from = reinterpret_cast<const __m128i*>(levels);
  // Saturation to bytes never turns a level into 0.
  const __m128i bytes = _mm_packs_epi16(_mm_loadu_si128(from), _mm_loadu_si128(from + 1));
  return 0xffff ^ static_cast<u32>(_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_setzero_si128())));
}

// The same for 64 levels.
inline u64 nonzero_levels64(const i16* levels) {
  u64 mask = 0;
  for (int i = 0; i < 4; ++i) mask |= u64{nonzero_levels(levels + 16 * i)} << 16 * i;
  return mask;
}

}  // namespace h264
