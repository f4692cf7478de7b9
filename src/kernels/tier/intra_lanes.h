// Intra prediction on vectors. A row of 8 samples is one vector, whatever the width of a sample.
#pragma once

#include "kernels/tier/intra.h"
#include "simd/lanes.h"

namespace h264 {
namespace {

// Works lane by lane beside the scalar overload, which calls with plain ints still reach. The sum
// fits 16 bits for the sample depths in use: with 10-bit samples it is at most 4 * 1023 + 2 =
// 4094.
inline I16x8 smooth3(I16x8 a, I16x8 b, I16x8 c) { return (a + b + b + c + I16x8::splat(2)) >> 2; }

template <class Pel>
inline void store_rows(Pel* dst, const I16x8 (&rows)[8]) {
  // Rows of the block lie 8 samples apart without a gap, so two neighbouring rows go out as one
  // run of 16 samples.
  for (int y = 0; y < 8; y += 2) store_both(rows[y], rows[y + 1], dst + 8 * y, dst + 8 * y + 8);
}

template <class Pel>
void pred_8x8_diag_down_left_lanes(Pel* dst, const Pel* top, const Pel*) {
  // The last sample repeats beyond the row, so lane 6 of s1 becomes smooth3(top[14], top[15],
  // top[15]), the special last value of the plain form. Row 7 ends there, at position 14 of s0 and
  // s1 together.
  const I16x8 a = I16x8::load(top), b = I16x8::load(top + 8), last = I16x8::splat(top[15]);
  const I16x8 s0 = smooth3(a, window<1>(a, b), window<2>(a, b));
  const I16x8 s1 = smooth3(b, window<1>(b, last), window<2>(b, last));
  store_rows(dst, {s0, window<1>(s0, s1), window<2>(s0, s1), window<3>(s0, s1), window<4>(s0, s1),
                   window<5>(s0, s1), window<6>(s0, s1), window<7>(s0, s1)});
}

template <class Pel>
void pred_8x8_vertical_left_lanes(Pel* dst, const Pel* top, const Pel*) {
  const I16x8 a = I16x8::load(top), b = I16x8::load(top + 8);
  // b shifts into itself, which leaves wrong values in the top lanes of b1 and b2. They never
  // reach a row: the largest shift below is 3, so only lanes 0 to 2 of even1 and odd1 are used.
  const I16x8 a1 = window<1>(a, b), a2 = window<2>(a, b), b1 = window<1>(b, b), b2 = window<2>(b, b);
  const I16x8 even0 = rounded_average(a, a1), even1 = rounded_average(b, b1);
  const I16x8 odd0 = smooth3(a, a1, a2), odd1 = smooth3(b, b1, b2);
  store_rows(dst, {even0, odd0, window<1>(even0, even1), window<1>(odd0, odd1), window<2>(even0, even1),
                   window<2>(odd0, odd1), window<3>(even0, even1), window<3>(odd0, odd1)});
}

template <class Pel>
void pred_8x8_horizontal_up_lanes(Pel* dst, const Pel*, const Pel* left) {
  // With left[7] shifted in from `last`, the average in lane 7 and the smoothed sample in lane 7
  // are both left[7].
  const I16x8 a = I16x8::load(left), last = I16x8::splat(left[7]);
  const I16x8 a1 = window<1>(a, last), average = rounded_average(a, a1),
              smooth = smooth3(a, a1, window<2>(a, last));
  // Averages and smoothed samples alternate over l0 and l1, and row y starts at position 2 * y.
  // Row 5 thus starts at lane 2 of l1 and fills up with left[7]; row 7 consists of nothing else.
  const I16x8 l0 = interleave_low(average, smooth), l1 = interleave_high(average, smooth);
  store_rows(dst, {l0, window<2>(l0, l1), window<4>(l0, l1), window<6>(l0, l1), l1, window<2>(l1, last),
                   window<4>(l1, last), window<6>(l1, last)});
}

// The line of neighbours that Edge describes, in two halves.
struct EdgeLanes {
  // Half 0 holds positions 0 to 7, half 1 positions 8 to 15. Lane 0 of smooth0 has no valid value,
  // just as Edge leaves smooth[0] unused, so no predictor may take it.
  I16x8 average0, average1, smooth0, smooth1;

  template <class Pel>
  EdgeLanes(const Pel* top, const Pel* left) {
    // a runs from left[7] up to left[0]; b starts with the corner, so top[-1] has to be filled in.
    const I16x8 a = reverse(I16x8::load(left)), b = I16x8::load(top - 1);
    const I16x8 a_next = window<1>(a, b), b_next = I16x8::load(top);
    average0 = rounded_average(a, a_next);
    average1 = rounded_average(b, b_next);
    // Shifting a into itself only serves to bring positions 0 to 6 next to 1 to 7; lane 0 receives
    // left[0], which isn't its neighbour.
    smooth0 = smooth3(window<7>(a, a), a, a_next);
    smooth1 = smooth3(window<7>(a, b), b, b_next);
  }
};

template <class Pel>
void pred_8x8_diag_down_right_lanes(Pel* dst, const Pel* top, const Pel* left) {
  const EdgeLanes e(top, left);
  const I16x8 a = e.smooth0, b = e.smooth1;
  // Row y starts at position 8 - y of the smoothed line. Row 7 starts at position 1 and so just
  // avoids the invalid lane.
  store_rows(dst, {b, window<7>(a, b), window<6>(a, b), window<5>(a, b), window<4>(a, b), window<3>(a, b),
                   window<2>(a, b), window<1>(a, b)});
}

template <class Pel>
void pred_8x8_vertical_right_lanes(Pel* dst, const Pel* top, const Pel* left) {
  const EdgeLanes e(top, left);
  // Every second smoothed sample of the left column, in the upper lanes.
  const I32x4 pairs{e.smooth0.v};
  // Each 32-bit lane holds an even position in its low half and the next odd one in its high half.
  // Packing the same vector twice puts positions 1, 3, 5, 7 into the upper lanes of `odd`, and 0,
  // 2, 4, 6 into those of `even`.
  const I16x8 odd = pack(pairs >> 16, pairs >> 16), even = pack((pairs << 16) >> 16, (pairs << 16) >> 16);
  const I16x8 a = e.average1, b = e.smooth1;
  // The names tell positions, not rows: rows 0, 2, 4 and 6 draw in `odd`, the others `even`. The
  // largest shift, 5, takes the last three lanes, so position 0 in `even` stays out.
  store_rows(dst, {a, b, window<7>(odd, a), window<7>(even, b), window<6>(odd, a), window<6>(even, b),
                   window<5>(odd, a), window<5>(even, b)});
}

template <class Pel>
void pred_8x8_horizontal_down_lanes(Pel* dst, const Pel* top, const Pel* left) {
  const EdgeLanes e(top, left);
  // `beyond` continues the line with smoothed positions 9 to 15. Its lane 7 wraps round to
  // position 8, but row 0, which reaches furthest, needs only lanes 0 to 5.
  const I16x8 next = window<1>(e.smooth0, e.smooth1), beyond = window<1>(e.smooth1, e.smooth1);
  const I16x8 a = interleave_low(e.average0, next), b = interleave_high(e.average0, next);
  store_rows(dst, {window<6>(b, beyond), window<4>(b, beyond), window<2>(b, beyond), b, window<6>(a, b),
                   window<4>(a, b), window<2>(a, b), a});
}

// The sums of 8-bit samples stay within 16 bits; those of wider samples take 32.
template <class Pel, int Depth, int Width, int Height>
void pred_plane_lanes(Pel* dst, const Pel* top, const Pel* left) {
  // The slopes read down to index -1, so both top[-1] and left[-1] must hold the corner.
  const int b = plane_slope<Width>(top), c = plane_slope<Height>(left);
  // The value for the top left sample, scaled by 32, with the rounding term 16 included. With all
  // neighbours at 100 both slopes are 0, start is 16 * 200 + 16 = 3216, and 3216 >> 5 gives 100
  // again.
  int start = 16 * (left[Height - 1] + top[Width - 1]) - b * (Width / 2 - 1) - c * (Height / 2 - 1) + 16;
  static constexpr i16 kColumns[8] = {0, 1, 2, 3, 4, 5, 6, 7};
  const I16x8 columns = I16x8::load(kColumns), slope = I16x8::splat(b), zero = I16x8::splat(0);
  // Pairing each column with a zero turns the multiply-and-add into a plain 32-bit product: x * b
  // for columns 0 to 3 here, 4 to 7 in `high`.
  const I32x4 low = multiply_add(interleave_low(columns, zero), slope);
  const I32x4 high = multiply_add(interleave_high(columns, zero), slope);
  for (int y = 0; y < Height; ++y, start += c) {
    for (int x = 0; x < Width; x += 8, dst += 8) {
      // For 16x16 blocks of 8-bit samples a slope is at most 717, so a sum is at most 8176 + 2 * 8
      // * 717 = 19648. Ten-bit samples make that about four times as large. The 8-bit branch
      // leaves clipping to the store.
      if constexpr (Depth == 8) {
        ((columns * slope + I16x8::splat(start + b * x)) >> 5).store(dst);
      } else {
        const I32x4 first = I32x4::splat(start + b * x);
        clip_lanes<Depth>(pack((low + first) >> 5, (high + first) >> 5)).store(dst);
      }
    }
  }
}

template <class Pel>
void filter_i8x8_refs_lanes(Pel* top, Pel* left, bool corner_available, bool top_available,
                            bool left_available) {
  const int corner = top[-1];
  // Read before the lines are smoothed in place, because the corner at the end needs the
  // unfiltered neighbours. A missing side is replaced by the corner itself.
  const int above = top_available ? top[0] : corner, beside = left_available ? left[0] : corner;
  if (top_available) {
    // Both halves are loaded before either is stored, as each needs an unfiltered sample of the
    // other.
    const I16x8 a = I16x8::load(top), b = I16x8::load(top + 8);
    // Without a corner the first sample stands in for its own predecessor: 10, 20 begins with (10
    // + 2 * 10 + 20 + 2) >> 2 = 13.
    const I16x8 first = I16x8::splat(corner_available ? corner : above), last = I16x8::splat(top[15]);
    smooth3(window<7>(first, a), a, window<1>(a, b)).store(top);
    smooth3(window<7>(a, b), b, window<1>(b, last)).store(top + 8);
  }
  if (left_available) {
    const I16x8 a = I16x8::load(left);
    const I16x8 first = I16x8::splat(corner_available ? corner : beside), last = I16x8::splat(left[7]);
    smooth3(window<7>(first, a), a, window<1>(a, last)).store(left);
  }
  // Both lines carry a copy of the corner, and both must be updated, since predictors read it
  // through either pointer.
  if (corner_available) top[-1] = left[-1] = static_cast<Pel>(smooth3(above, corner, beside));
}

// Sixteen samples in as few stores as can be: a load that spans several has to wait for them.
inline void store_line(u8* p, I16x8 low, I16x8 high) { pack_bytes(low, high).store(p); }
inline void store_line(u16* p, I16x8 low, I16x8 high) { store_both(low, high, p, p + 8); }

template <class Pel>
inline void intra4x4_begin_lanes(Intra4x4SadState<Pel>& state, const Pel* top, const Pel* left,
                                 const Pel* src, Pel* out) {
  state.src = src;
  state.out = out;
  const I16x8 above = I16x8::load(top, top + 4);  // in the pieces that the caller has just written
  // Gives left[3] to left[0], the corner and top[0] to top[2], so that the corner stands at
  // kTapCorner and top[0] at kTapTop.
  const I16x8 a = window<4>(reverse(I16x8::load_half(left)), window<7>(I16x8::splat(top[-1]), above));
  // Continues with top[3] to top[7] and repeats top[7] to the end. Patterns reach position 12 at
  // most, so the wrapped lane 7 of after_b is never picked.
  const I16x8 b = window<3>(above, I16x8::splat(top[7]));
  const I16x8 after_a = window<1>(a, b), after_b = window<1>(b, b);
  store_line(state.taps[kTapSample], a, b);
  store_line(state.taps[kTapAverage], rounded_average(a, after_a), rounded_average(b, after_b));
  store_line(state.taps[kTapSmooth], smooth3(window<7>(I16x8::splat(left[3]), a), a, after_a),
             smooth3(window<7>(a, b), b, after_b));
}

#ifdef __SSSE3__

// 4x4 blocks: the processor picks a prediction out of its taps, sixteen bytes at once.

// Which bytes of vector From of the taps go into vector To of a prediction; the top bit leaves a byte out.
template <class Pel, int Mode, int To, int From>
struct Intra4x4Selection {
  // Aligned and computed at compile time, as a ready operand for the byte shuffle.
  alignas(16) u8 at[16] = {};
  bool used = false;
  constexpr Intra4x4Selection() {
    constexpr int kSize = sizeof(Pel);
    const Intra4x4Pattern<Mode> pattern;
    for (int i = 0; i < 16; ++i) {
      // Taps count as one flat run of bytes, which requires rows of exactly 16 samples. For 16-bit
      // samples in the vertical mode, byte 3 of vector 1 belongs to sample 9, that is x = 1, y =
      // 2; its tap is 6, so the byte is 2 * 6 + 1 = 13, from vector 0.
      const int byte = pattern.tap[(16 * To + i) / kSize] * kSize + i % kSize;
      const bool here = byte / 16 == From;
      at[i] = static_cast<u8>(here ? byte % 16 : 0x80);
      used = used || here;
    }
  }
};

// Recurses over the vectors of the taps and merges what each contributes. Every byte has one
// source and is zero elsewhere, so OR is enough.
template <int Mode, int To, int From = 0, class Pel>
inline I16x8 select_taps(const Intra4x4SadState<Pel>& state) {
  // The recursion ends only on an exact match, so the size of the taps has to be a multiple of 16
  // bytes.
  if constexpr (16 * From == sizeof state.taps) {
    return I16x8::splat(0);
  } else {
    static constexpr Intra4x4Selection<Pel, Mode, To, From> kSelection;
    const I16x8 others = select_taps<Mode, To, From + 1>(state);
    // Vectors that give nothing to this part of the prediction cost neither a load nor a shuffle.
    if constexpr (!kSelection.used) return others;
    const I16x8 taps{U8x16::load(reinterpret_cast<const u8*>(&state.taps) + 16 * From).v};
    return others | shuffle(taps, U8x16::load(kSelection.at));
  }
}

template <int Mode, class Pel>
inline void store_prediction(Pel* dst, const Intra4x4SadState<Pel>& state) {
  if constexpr (sizeof(Pel) == 1) {
    U8x16{select_taps<Mode, 0>(state).v}.store(dst);
  } else {
    store_line(dst, select_taps<Mode, 0>(state), select_taps<Mode, 1>(state));
  }
}

template <class Pel, int Mode>
void pred_4x4_lanes(Pel* dst, const Pel* top, const Pel* left) {
  Intra4x4SadState<Pel> state;
  // Only the taps are needed here; the source is merely stored in the state, so null will do.
  intra4x4_begin_lanes<Pel>(state, top, left, nullptr, dst);
  store_prediction<Mode>(dst, state);
}

template <class Pel, int Mode>
u32 intra4x4_sad_lanes(Intra4x4SadState<Pel>& state) {
  const Pel *const src = state.src, *const pred = state.pred;
  // The prediction stays in the state for intra4x4_store_pred. The next mode measured on the same
  // state overwrites it, while the taps remain valid for all modes.
  store_prediction<Mode>(state.pred, state);
  if constexpr (sizeof(Pel) == 1) {
    return total_of_pairs(distances(U8x16::load(pred), U8x16::load(src)));
  } else {
    const auto half = [&](int at) { return magnitude(I16x8::load(pred + at) - I16x8::load(src + at)); };
    // Two magnitudes of 10-bit samples add up to at most 2046, which fits a lane; multiplying by 1
    // then adds neighbouring lanes into 32 bits.
    return total(multiply_add(half(0) + half(8), I16x8::splat(1)));
  }
}

#endif

}  // namespace
}  // namespace h264
