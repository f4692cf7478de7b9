// The predict-and-measure search of 8-bit 4x4 blocks on vectors: the processor picks a whole prediction out
// of its taps at once.
#pragma once

#include "kernels/tier/intra.h"
#include "kernels/tier/lanes.h"

#ifdef __SSSE3__

namespace h264 {
namespace {

inline __m128i load_bytes(const u8* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); }
inline void store_bytes(u8* p, __m128i v) { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), v); }

inline void intra4x4_begin_lanes(Intra4x4SadState<u8>& state, const u8* top, const u8* left, const u8* src,
                                 u8* out) {
  state.src = src;
  state.out = out;
  const __m128i below = _mm_shuffle_epi8(
      _mm_loadu_si32(left), _mm_setr_epi8(3, 2, 1, 0, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1));
  const __m128i above = _mm_slli_si128(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(top - 1)), 4);
  const __m128i last = _mm_slli_si128(_mm_cvtsi32_si128(top[7]), 12);
  const __m128i line = _mm_or_si128(_mm_or_si128(below, above), last);
  const __m128i before =
      _mm_shuffle_epi8(line, _mm_setr_epi8(0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14));
  const __m128i after =
      _mm_shuffle_epi8(line, _mm_setr_epi8(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 12, 13, 14, 15));
  // The processor's average rounds up; taking off the odd bit first makes (a + 2b + c + 2) >> 2 of two.
  const __m128i odd = _mm_and_si128(_mm_xor_si128(before, after), _mm_set1_epi8(1));
  const __m128i outer = _mm_sub_epi8(_mm_avg_epu8(before, after), odd);
  store_bytes(state.taps[kTapSample], line);
  store_bytes(state.taps[kTapAverage], _mm_avg_epu8(line, after));
  store_bytes(state.taps[kTapSmooth], _mm_avg_epu8(outer, line));
}

// Which bytes of one row of taps a prediction takes; the top bit leaves a byte out.
template <int Mode, int Row>
struct Intra4x4Selection {
  alignas(16) u8 at[16] = {};
  bool used = false;
  constexpr Intra4x4Selection() {
    const Intra4x4Pattern<Mode> pattern;
    for (int i = 0; i < 16; ++i) {
      const bool here = pattern.tap[i] / 16 == Row;
      at[i] = here ? pattern.tap[i] % 16 : 0x80;
      used = used || here;
    }
  }
};

template <int Mode, int Row>
inline __m128i select_taps(const Intra4x4SadState<u8>& state) {
  static constexpr Intra4x4Selection<Mode, Row> kSelection;
  if constexpr (!kSelection.used) return _mm_setzero_si128();
  return _mm_shuffle_epi8(load_bytes(state.taps[Row]), load_bytes(kSelection.at));
}

template <int Mode>
u32 intra4x4_sad_lanes(Intra4x4SadState<u8>& state) {
  const __m128i pred =
      _mm_or_si128(_mm_or_si128(select_taps<Mode, kTapSample>(state), select_taps<Mode, kTapAverage>(state)),
                   select_taps<Mode, kTapSmooth>(state));
  store_bytes(state.pred, pred);
  return total(I32x4{_mm_sad_epu8(pred, load_bytes(state.src))});
}

}  // namespace
}  // namespace h264

#endif
