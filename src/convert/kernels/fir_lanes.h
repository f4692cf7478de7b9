// The filters of fir.h on vectors. Each takes a whole row of any length and gives the portable result.
//
// All of them multiply neighbouring samples by a pair of taps and add the two. A sum may leave its lane, 16
// bits for samples of 8 and 32 for deeper ones, but its distance from the sum of mid-grey samples can't. So
// the lanes hold that distance, and whatever wraps on the way wraps back.
#pragma once

#include "convert/kernels/fir.h"
#include "simd/row_lanes.h"

namespace h264 {
namespace {

// The arithmetic of one sample width. Samples travel in Words, two to a lane where they are bytes.
template <class Pel>
struct FirLanes;

template <>
struct FirLanes<u8> {
  using Sums = Words;
  static constexpr int kStep = 2 * Words::kLanes;

  explicit FirLanes(const FirOutput& o)
      : rounding(Words::splat((1 << (o.shift - 1)) - (128 << o.shift))),
        low(Octets::splat(o.low)),
        high(Octets::splat(o.high)),
        shift(o.shift) {}

  static Words pair(int first, int second) { return Words::splat((second << 8) | (first & 0xFF)); }
  static const PhaseTaps<i8>* taps(const RowFirParams& p) { return p.byte_taps; }
  static Words centred(Words samples) { return samples; }  // `rounding` does it for all taps at once
  static Words zip_low(Words a, Words b) { return {interleave_low(Octets{a.v}, Octets{b.v}).v}; }
  static Words zip_high(Words a, Words b) { return {interleave_high(Octets{a.v}, Octets{b.v}).v}; }
  static Sums products(Words samples, Words taps) { return multiply_add_bytes(samples, taps); }

  Words finish(Sums a, Sums b) const {
    const auto code = [&](Sums s) { return ((s + rounding) >> shift) + Words::splat(128); };
    return {smaller(larger(pack_bytes(code(a), code(b)), low), high).v};
  }

  Sums rounding;
  Octets low, high;
  int shift;
};

template <>
struct FirLanes<u16> {
  using Sums = Words::Wide;
  static constexpr int kStep = Words::kLanes;

  explicit FirLanes(const FirOutput& o)
      : rounding(Sums::splat(1 << (o.shift - 1))),
        low(centred(Words::splat(o.low))),
        high(centred(Words::splat(o.high))),
        shift(o.shift) {}

  static Words pair(int first, int second) { return Words::splat(first, second); }
  static const PhaseTaps<i16>* taps(const RowFirParams& p) { return p.taps; }
  static Words centred(Words samples) { return flip_sign(samples); }
  static Words zip_low(Words a, Words b) { return interleave_low(a, b); }
  static Words zip_high(Words a, Words b) { return interleave_high(a, b); }
  static Sums products(Words samples, Words taps) { return multiply_add(samples, taps); }

  Words finish(Sums a, Sums b) const {
    return flip_sign(smaller(larger(pack((a + rounding) >> shift, (b + rounding) >> shift), low), high));
  }

  Sums rounding;
  Words low, high;
  int shift;
};

// One phase, with its taps spread over the lanes.
template <class Pel, int Taps>
struct PhaseLanes {
  using Fir = FirLanes<Pel>;
  static constexpr int kPairs = (Taps + 1) / 2;

  explicit PhaseLanes(const PhaseTaps<i16>& taps) {
    for (int i = 0; i < kPairs; ++i) pairs[i] = Fir::pair(taps.c[2 * i], taps.c[2 * i + 1]);
  }

  // A step of outputs side by side, where tap k weighs the samples at `address(k)`.
  template <class Address>
  [[gnu::always_inline]] Words across(const Fir& fir, Address address) const {
    auto low = Fir::Sums::splat(0), high = low;
    for (int i = 0; i < kPairs; ++i) {
      const Words a = Fir::centred(load_words(address(2 * i)));
      const Words b = 2 * i + 1 < Taps ? Fir::centred(load_words(address(2 * i + 1))) : a;
      low = low + Fir::products(Fir::zip_low(a, b), pairs[i]);
      high = high + Fir::products(Fir::zip_high(a, b), pairs[i]);
    }
    return fir.finish(low, high);
  }

  // The sums of the windows that begin at every second sample from `first` on.
  [[gnu::always_inline]] auto every_second(const u8* first) const {
    auto sums = Fir::Sums::splat(0);
    for (int i = 0; i < kPairs; ++i)
      sums = sums + Fir::products(Fir::centred(load_words(first + 2 * i * sizeof(Pel))), pairs[i]);
    return sums;
  }

  Words pairs[kPairs];
};

template <class Pel, int Taps>
void filter_rows_lanes(u8* const dst[], const u8* const src[], int count, const void* params) {
  constexpr int kStep = FirLanes<Pel>::kStep;
  if (count < kStep) return filter_rows<Pel, Taps>(dst, src, count, params);
  const auto& p = *static_cast<const FirParams*>(params);
  const FirLanes<Pel> fir(p.output);
  const PhaseLanes<Pel, Taps> phase(p.taps);
  const u8* rows[Taps];
  for (int k = 0; k < Taps; ++k) rows[k] = src[k];
  u8* const out = dst[0];
  cover<kStep>(0, count, [&](i64 x) {
    const i64 at = x * i64{sizeof(Pel)};
    store_words(out + at, phase.across(fir, [&](int k) { return rows[k] + at; }));
  });
}

// The inner loops along a row make the outputs `begin` to `end`, at least two steps of them.

// 2:1, one phase.
template <class Pel, int Taps>
void halve_span(u8* out, const u8* row, int begin, int end, const RowFirParams& p) {
  const FirLanes<Pel> fir(p.output);
  const PhaseLanes<Pel, Taps> phase(p.taps[0]);
  const i64 start = p.start[0];
  cover<FirLanes<Pel>::kStep>(begin, end, [&](i64 j) {
    const u8* first = sample_address<Pel>(row, 2 * j + start);
    store_words(sample_address<Pel>(out, j),
                in_order(fir.finish(phase.every_second(first), phase.every_second(first + sizeof(Words)))));
  });
}

// 1:2, two phases. Both ends are even.
template <class Pel, int Taps>
void double_span(u8* out, const u8* row, int begin, int end, const RowFirParams& p) {
  using Fir = FirLanes<Pel>;
  const Fir fir(p.output);
  const PhaseLanes<Pel, Taps> even_phase(p.taps[0]), odd_phase(p.taps[1]);
  const i64 even_start = p.start[0], odd_start = p.start[1];
  cover<Fir::kStep>(begin / 2, end / 2, [&](i64 i) {
    const Words even =
        even_phase.across(fir, [&](int k) { return sample_address<Pel>(row, i + even_start + k); });
    const Words odd =
        odd_phase.across(fir, [&](int k) { return sample_address<Pel>(row, i + odd_start + k); });
    const Words low = Fir::zip_low(even, odd), high = Fir::zip_high(even, odd);
    store_interleaved(sample_address<Pel>(out, 2 * i), low, high);
  });
}

// A step of outputs of any ratio, each with a window and taps of its own. Every 128 bits work on their own
// run of outputs, so that they come out in order.
template <class Pel, class Tap>
[[gnu::always_inline]] inline Words gathered_step(const FirLanes<Pel>& fir, const u8* row, i64 base,
                                                  const i32* start, const PhaseTaps<Tap>* taps) {
  using Fir = FirLanes<Pel>;
  constexpr int kRun = 16 / sizeof(Pel), kWindows = kRun / kMaxTaps;  // in 128 bits
  const auto products = [&](int j) {
    const auto window = [&](int output) { return sample_address<Pel>(row, base + start[output]); };
    const Words samples = join_blocks([&](int block) {
      const int output = block * kRun + j * kWindows;
      if constexpr (kWindows == 2)
        return I16x8{U8x16::load(window(output), window(output + 1)).v};
      else
        return I16x8{U8x16::load(window(output)).v};
    });
    const Words factors = join_blocks([&](int block) {
      return I16x8{U8x16::load(reinterpret_cast<const u8*>(taps + block * kRun + j * kWindows)).v};
    });
    return Fir::products(Fir::centred(samples), factors);
  };
  const auto sums = [&](int j) {
    return add_neighbours(add_neighbours(products(j), products(j + 1)),
                          add_neighbours(products(j + 2), products(j + 3)));
  };
  return fir.finish(sums(0), sums(4));
}

template <class Pel>
[[gnu::flatten]] void gather_span(u8* out, const u8* row, int begin, int end, const RowFirParams& p) {
  constexpr int kStep = FirLanes<Pel>::kStep;
  static_assert(kStep <= kMaxFirStep);
  const FirLanes<Pel> fir(p.output);
  const i32* const start = p.start;
  const auto* const taps = FirLanes<Pel>::taps(p);
  const int phases = p.phases, phases_per_step = kStep % phases;
  const i64 period = p.period, samples_per_step = kStep / phases * period;
  const auto steps = [&](int from, int to) {
    i64 base = from / phases * period;
    int phase = from % phases;
    for (int j = from; j <= to - kStep; j += kStep) {
      store_words(sample_address<Pel>(out, j), gathered_step(fir, row, base, start + phase, taps + phase));
      base += samples_per_step;
      phase += phases_per_step;
      if (phase >= phases) {
        phase -= phases;
        base += period;
      }
    }
  };
  steps(begin, end);
  if ((end - begin) % kStep != 0) steps(end - kStep, end);
}

template <class Pel, int Taps>
void filter_row_lanes(u8* const dst[], const u8* const src[], int count, const void* params) {
  const auto& p = *static_cast<const RowFirParams*>(params);
  const int begin = (p.inner_begin + 1) & ~1, end = p.inner_end & ~1;
  if (end - begin < 2 * FirLanes<Pel>::kStep) return filter_span<Pel, Taps>(dst[0], src[0], 0, count, p);
  // The ends come first: before a tail call g++ 12 leaves the upper halves of the registers in use, and the
  // thread's SSE code then runs at half its speed.
  filter_span<Pel, Taps>(dst[0], src[0], 0, begin, p);
  filter_span<Pel, Taps>(dst[0], src[0], end, count, p);
  if (p.ratio == RowRatio::Half)
    halve_span<Pel, Taps>(dst[0], src[0], begin, end, p);
  else if (p.ratio == RowRatio::Double)
    double_span<Pel, Taps>(dst[0], src[0], begin, end, p);
  else
    gather_span<Pel>(dst[0], src[0], begin, end, p);
}

}  // namespace
}  // namespace h264
