// The layouts of bytes for a vector of pixels at a time, and the kernel that row<> becomes with them.
//
// Each 128 bits of a vector hold eight pixels that follow each other, one component in 16 bits a lane.
#pragma once

#include "convert/kernels/layouts.h"
#include "simd/lanes.h"

namespace h264 {
namespace {

using PixelWords = Lanes<16>;
using PixelBytes = Bytes<16>;

// All from 0 to 255.
struct PixelLanes {
  PixelWords first, second, third;
  PixelWords alpha = PixelWords::splat(kOpaque);
};

namespace layout {

template <class Layout>
struct InLanes;  // gets and puts the pixels from the i-th on

template <class Layout>
concept HasLanes = requires {
  &InLanes<Layout>::get;
};

template <>
struct InLanes<Planes<u8>> {
  static PixelLanes get(const u8* const row[], ptrdiff_t i) {
    return {PixelWords::load(row[0] + i), PixelWords::load(row[1] + i), PixelWords::load(row[2] + i)};
  }
  static void put(u8* const row[], ptrdiff_t i, PixelLanes pixels) {
    store_both(pixels.first, pixels.second, row[0] + i, row[1] + i);
    pixels.third.store(row[2] + i);
  }
};

// Sixteen bytes for each eight pixels, whose own bytes are `pitch` long.
#ifdef __AVX2__
inline PixelBytes load_eights(const u8* p, int pitch) { return U8x32::load(p, p + pitch); }
inline void store_eights(PixelBytes bytes, u8* p, int pitch) { bytes.store(p, p + pitch); }
#else
inline PixelBytes load_eights(const u8* p, int) { return U8x16::load(p); }
inline void store_eights(PixelBytes bytes, u8* p, int) { bytes.store(p); }
#endif

// The lanes of two vectors at even and at odd places.
inline PixelWords even_lanes(PixelWords a, PixelWords b) {
  const PixelWords first_only = PixelWords::splat(1, 0);
  return pack(multiply_add(a, first_only), multiply_add(b, first_only));
}
inline PixelWords odd_lanes(PixelWords a, PixelWords b) {
  return pack(PixelWords::Wide{a.v} >> 16, PixelWords::Wide{b.v} >> 16);
}

// Eight pixels of `Count` bytes, as a vector for each place in a pixel.
template <int Count>
struct Places;

template <>
struct Places<4> {
  static constexpr int kPitch = 32;
  PixelWords at[4];

  static Places load(const u8* p) {
    const PixelWords a = {load_eights(p, kPitch).v}, b = {load_eights(p + 16, kPitch).v};
    const PixelWords front = even_lanes(a, b), back = odd_lanes(a, b);
    const PixelWords low_byte = PixelWords::splat(0xFF);
    return {{front & low_byte, shift_unsigned(front, 8), back & low_byte, shift_unsigned(back, 8)}};
  }
  void store(u8* p) const {
    const PixelWords front = at[0] | at[1] << 8, back = at[2] | at[3] << 8;
    store_eights({interleave_low(front, back).v}, p, kPitch);
    store_eights({interleave_high(front, back).v}, p + 16, kPitch);
  }
};

// Eight pixels are read and written as their first 16 bytes and their last 16.
//
// Interleaving the two halves of 24 samples takes sample k to place 2k modulo 23. Done three times, it takes
// component c of pixel n from 3n + c to 8c + n; parting even and odd places undoes it.
template <>
struct Places<3> {
  static constexpr int kPitch = 24, kBackStart = kPitch - 16, kRounds = 3;
  PixelWords at[3];

#ifdef __SSSE3__
  // For a shuffle of the 16 bytes from `start` on: those of one place, widened; zeros for all beyond them.
  struct Picks {
    static constexpr u8 kZero = 0x80;
    u8 bytes[16] = {};

    constexpr Picks(int place, int start) {
      for (int n = 0; n < 8; ++n) {
        const int index = 3 * n + place - start;
        bytes[2 * n] = index >= 0 && index < 16 ? static_cast<u8>(index) : kZero;
        bytes[2 * n + 1] = kZero;
      }
    }
  };

  template <int Place>
  static PixelWords pick(PixelBytes front, PixelBytes back) {
    static constexpr Picks kFront(Place, 0), kBack(Place, kBackStart);
    return PixelWords{shuffle(front, U8x16::load(kFront.bytes)).v} |
           PixelWords{shuffle(back, U8x16::load(kBack.bytes)).v};
  }

  static Places apart(PixelBytes front, PixelBytes back) {
    return {{ pick<0>(front, back), pick<1>(front, back), pick<2>(front, back) }};
  }
#else
  static Places apart(PixelBytes front, PixelBytes back) {
    const PixelBytes zero = PixelBytes::splat(0);
    const auto upper = [](PixelWords words) { return interleave_high64(words, words); };
    Places places = {
        {{interleave_low(front, zero).v}, {interleave_high(front, zero).v}, {interleave_high(back, zero).v}}};
    for (int k = 0; k < kRounds; ++k) {
      const auto [a, b, c] = places.at;
      places = {{interleave_low(a, upper(b)), interleave_low(upper(a), c), interleave_low(b, upper(c))}};
    }
    return places;
  }
#endif

  static Places load(const u8* p) {
    return apart(load_eights(p, kPitch), load_eights(p + kBackStart, kPitch));
  }
  void store(u8* p) const {
    Places samples = *this;
    for (int k = 0; k < kRounds; ++k) {
      const auto [a, b, c] = samples.at;
      samples = {{even_lanes(a, b), even_lanes(c, next_lane(a)), odd_lanes(b, c)}};
    }
    store_eights(pack_bytes(samples.at[0], samples.at[1]), p, kPitch);
    store_eights(pack_bytes(samples.at[1], samples.at[2]), p + kBackStart, kPitch);
  }
};

template <int First, int Second, int Third, Fourth Rest>
struct InLanes<Words<u8, First, Second, Third, Rest>> {
  using Layout = Words<u8, First, Second, Third, Rest>;

  static PixelLanes get(const u8* const row[], ptrdiff_t i) {
    const auto places = Places<Layout::kWords>::load(row[0] + Layout::kWords * i);
    PixelLanes pixels = {places.at[First], places.at[Second], places.at[Third]};
    if constexpr (Rest == Fourth::Alpha) pixels.alpha = places.at[Layout::kFourthPlace];
    return pixels;
  }
  static void put(u8* const row[], ptrdiff_t i, PixelLanes pixels) {
    Places<Layout::kWords> places;
    places.at[First] = pixels.first;
    places.at[Second] = pixels.second;
    places.at[Third] = pixels.third;
    if constexpr (Rest != Fourth::None)
      places.at[Layout::kFourthPlace] =
          Rest == Fourth::Alpha ? pixels.alpha : PixelWords::splat(Layout::kPadding);
    places.store(row[0] + Layout::kWords * i);
  }
};

}  // namespace layout

// The engine hands over whole vectors, so this is compiled for size.
template <class From, class Op, class To>
[[gnu::cold, gnu::noinline]] void last_pixels(u8* const dst[], const u8* const src[], int first, int count,
                                              const void* params) {
  rest_of_row<From, Op, To>(dst, src, first, count, params);
}

// Op maps PixelLanes as its Op::Plain maps a pixel; that one takes the pixels that fill no vector.
template <class From, class Op, class To>
[[gnu::flatten]] void lanes_row(u8* const dst[], const u8* const src[], int count, const void* params) {
  const int whole = count - count % PixelWords::kLanes;
  // First: as a tail call, g++ 12 would leave the upper halves of the registers in use.
  if (whole < count) last_pixels<From, typename Op::Plain, To>(dst, src, whole, count, params);

  u8* to[3] = {};
  const u8* from[3] = {};
  for (int k = 0; k < To::kPlanes; ++k) to[k] = dst[k];
  for (int k = 0; k < From::kPlanes; ++k) from[k] = src[k];
  const Op op = make_operation<Op>(params);
  for (int i = 0; i < whole; i += PixelWords::kLanes)
    layout::InLanes<To>::put(to, i, op(layout::InLanes<From>::get(from, i)));
}

}  // namespace
}  // namespace h264
