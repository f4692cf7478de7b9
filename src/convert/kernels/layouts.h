// How the samples of each format lie in a row, and the template that makes a kernel of two layouts and an
// operation:
//
//   row<layout::Bgra, RgbToYuvFixed<u8>, layout::Planes<u8>>
//   repack<layout::Yuy2, layout::Planes422<u8>>
//
// A layout gets and puts its i-th unit, which is kPixels pixels; it has no state. An operation is made from
// the FormatParams, copies what it needs of them, and maps one unit to another. The three are joined at
// compile time, so the compiler sees one loop without calls.
#pragma once

#include <type_traits>

#include "convert/kernels/params.h"
#include "convert/kernels/row.h"

namespace h264 {

// Bits of a word. A field narrower than its sample holds the sample's top bits, and widens with zeros. It has
// linkage, for without it clang 19 can't link what has a field as its template argument. Always inlined, or
// the linker might keep an AVX2 copy for all.
struct BitField {
  int position, width;
  int dropped = 0;     // low bits of the sample
  bool masked = true;  // false: a sample above its depth spills into the next field

  [[gnu::always_inline]] constexpr u32 mask() const { return (1u << width) - 1; }
  [[gnu::always_inline]] constexpr int from(u32 word) const {
    return static_cast<int>((word >> position & mask()) << dropped);
  }
  [[gnu::always_inline]] constexpr u32 of(u32 sample) const {
    return (masked ? sample >> dropped & mask() : sample) << position;
  }
};

namespace {

inline constexpr int kOpaque = 255;

// The components in the order of planes: Y, Cr, Cb; R, G, B; X, Y, Z. Only formats of 8 bits carry alpha.
template <class Sample>
struct Pixel {
  Sample first, second, third;
  int alpha = kOpaque;
};

// Pixels that share their chroma.
template <int Count>
struct PixelRun {
  int luma[Count];
  int cr, cb;
};

namespace layout {

using Field = BitField;

enum Endian { kLittle, kBig };

template <class Word, Endian Order>
constexpr Word in_order(Word word) {
  if constexpr (Order == kLittle)
    return word;
  else if constexpr (sizeof(Word) == 2)
    return __builtin_bswap16(word);
  else
    return __builtin_bswap32(word);
}

// The index-th word of a row that starts at any address.
template <class Word, Endian Order = kLittle>
inline Word read(const u8* row, ptrdiff_t index) {
  Word word;
  __builtin_memcpy(&word, row + index * sizeof(Word), sizeof(Word));
  return in_order<Word, Order>(word);
}

template <class Word, Endian Order = kLittle, class Value>
inline void write(u8* row, ptrdiff_t index, Value value) {
  const Word word = in_order<Word, Order>(static_cast<Word>(value));
  __builtin_memcpy(row + index * sizeof(Word), &word, sizeof(Word));
}

template <int PlaneCount, int Pixels>
struct Shape {
  static constexpr int kPlanes = PlaneCount, kPixels = Pixels;
};

template <class Pel>
struct Planes : Shape<3, 1> {
  static Pixel<int> get(const u8* const row[], ptrdiff_t i) {
    return {read<Pel>(row[0], i), read<Pel>(row[1], i), read<Pel>(row[2], i)};
  }
  static void put(u8* const row[], ptrdiff_t i, Pixel<int> pixel) {
    write<Pel>(row[0], i, pixel.first);
    write<Pel>(row[1], i, pixel.second);
    write<Pel>(row[2], i, pixel.third);
  }
};

// What a pixel has beside its three components. Zeros and ones are written, and ignored in a source.
enum class Fourth { None, Alpha, Zeros, Ones };

// Three or four words a pixel. First, Second and Third are the places of the components.
template <class Word, int First, int Second, int Third, Fourth Rest = Fourth::None, Endian Order = kLittle>
struct Words : Shape<1, 1> {
  static constexpr int kWords = Rest == Fourth::None ? 3 : 4;
  static constexpr int kFourthPlace = (0 + 1 + 2 + 3) - First - Second - Third;
  static constexpr Word kPadding = Rest == Fourth::Ones ? static_cast<Word>(-1) : 0;

  static Pixel<int> get(const u8* const row[], ptrdiff_t i) {
    const auto at = [&](int place) { return read<Word, Order>(row[0], kWords * i + place); };
    return {at(First), at(Second), at(Third), Rest == Fourth::Alpha ? at(kFourthPlace) : kOpaque};
  }
  static void put(u8* const row[], ptrdiff_t i, Pixel<int> pixel) {
    const auto at = [&](int place, int value) { write<Word, Order>(row[0], kWords * i + place, value); };
    at(First, pixel.first);
    at(Second, pixel.second);
    at(Third, pixel.third);
    if constexpr (Rest != Fourth::None) at(kFourthPlace, Rest == Fourth::Alpha ? pixel.alpha : kPadding);
  }
};

// One word a pixel. The bits of Ones are set in every word that is written.
template <class Word, Field First, Field Second, Field Third, u32 Ones = 0, Endian Order = kLittle>
struct Fields : Shape<1, 1> {
  static Pixel<int> get(const u8* const row[], ptrdiff_t i) {
    const u32 word = read<Word, Order>(row[0], i);
    return {First.from(word), Second.from(word), Third.from(word)};
  }
  static void put(u8* const row[], ptrdiff_t i, Pixel<int> pixel) {
    write<Word, Order>(row[0], i,
                       First.of(pixel.first) | Second.of(pixel.second) | Third.of(pixel.third) | Ones);
  }
};

// Four floats a pixel, the last one alpha. Scaling is the operation's business.
template <int First, int Second, int Third>
struct Floats : Shape<1, 1> {
  static Pixel<float> get(const u8* const row[], ptrdiff_t i) {
    const auto at = [&](int place) { return read<float>(row[0], 4 * i + place); };
    return {at(First), at(Second), at(Third)};
  }
  static void put(u8* const row[], ptrdiff_t i, Pixel<float> pixel) {
    write<float>(row[0], 4 * i + First, pixel.first);
    write<float>(row[0], 4 * i + Second, pixel.second);
    write<float>(row[0], 4 * i + Third, pixel.third);
    write<float>(row[0], 4 * i + 3, 1.0f);
  }
};

// Three planes, with one Cr and one Cb sample for Count of luma.
template <class Pel, int Count>
struct SubsampledPlanes : Shape<3, Count> {
  static PixelRun<Count> get(const u8* const row[], ptrdiff_t i) {
    PixelRun<Count> run = {{}, read<Pel>(row[1], i), read<Pel>(row[2], i)};
    for (int k = 0; k < Count; ++k) run.luma[k] = read<Pel>(row[0], Count * i + k);
    return run;
  }
  static void put(u8* const row[], ptrdiff_t i, PixelRun<Count> run) {
    for (int k = 0; k < Count; ++k) write<Pel>(row[0], Count * i + k, run.luma[k]);
    write<Pel>(row[1], i, run.cr);
    write<Pel>(row[2], i, run.cb);
  }
};

// Four words for two pixels, with the left one's luma at place Luma. Samples stand Shift bits up.
template <class Pel, int Luma, int Cr, int Cb, int Shift = 0>
struct Pairs422 : Shape<1, 2> {
  static PixelRun<2> get(const u8* const row[], ptrdiff_t i) {
    const auto at = [&](int place) { return read<Pel>(row[0], 4 * i + place) >> Shift; };
    return {{at(Luma), at(Luma + 2)}, at(Cr), at(Cb)};
  }
  static void put(u8* const row[], ptrdiff_t i, PixelRun<2> run) {
    const auto at = [&](int place, int value) { write<Pel>(row[0], 4 * i + place, value << Shift); };
    at(Luma, run.luma[0]);
    at(Luma + 2, run.luma[1]);
    at(Cr, run.cr);
    at(Cb, run.cb);
  }
};

template <int Position>
inline constexpr Field kTenBits = {Position, 10};
template <int Position>
inline constexpr Field kTenBitsUnmasked = {Position, 10, 0, false};

using Bgra = Words<u8, 2, 1, 0, Fourth::Alpha>;
using Argb = Words<u8, 1, 2, 3, Fourth::Alpha>;
using Bgr4 = Words<u8, 2, 1, 0, Fourth::Zeros>;
using Rgba = Words<u8, 0, 1, 2, Fourth::Zeros>;       // as repacking writes it
using OpaqueRgba = Words<u8, 0, 1, 2, Fourth::Ones>;  // as it is made from YUV
using Rgb3 = Words<u8, 0, 1, 2>;
using Bgr3 = Words<u8, 2, 1, 0>;
using R555 = Fields<u16, Field{10, 5, 3}, Field{5, 5, 3}, Field{0, 5, 3}>;
using R565 = Fields<u16, Field{11, 5, 3}, Field{5, 6, 2}, Field{0, 5, 3}>;
using Ar10 = Fields<u32, kTenBitsUnmasked<2>, kTenBitsUnmasked<12>, kTenBitsUnmasked<22>, 3>;
using Ab10 = Fields<u32, kTenBitsUnmasked<22>, kTenBitsUnmasked<12>, kTenBitsUnmasked<2>, 3>;
using Dpx10 = Fields<u32, kTenBitsUnmasked<2>, kTenBitsUnmasked<12>, kTenBitsUnmasked<22>, 0, kBig>;
using B64a = Words<u16, 2, 1, 0, Fourth::Ones>;
using Rgb64 = Words<u16, 1, 2, 3, Fourth::Ones, kBig>;
using B32f = Floats<2, 1, 0>;

using Xyz8 = Words<u8, 0, 1, 2>;
using Xyz12 = Words<u16, 0, 1, 2>;

using Ayuv = Words<u8, 1, 3, 2, Fourth::Alpha>;
using Vuya = Words<u8, 2, 0, 1, Fourth::Alpha>;
using Y410 = Fields<u32, kTenBits<10>, kTenBits<20>, kTenBits<0>, 3u << 30>;
using Y416 = Words<u16, 1, 2, 0, Fourth::Ones>;
using Y32f = Floats<2, 0, 1>;

template <class Pel>
using Planes422 = SubsampledPlanes<Pel, 2>;
using Yuy2 = Pairs422<u8, 0, 3, 1>;
using Uyvy = Pairs422<u8, 1, 2, 0>;
using Yvyu = Pairs422<u8, 0, 1, 3>;
using Vyuy = Pairs422<u8, 1, 0, 2>;
using Y210 = Pairs422<u16, 0, 3, 1, 6>;
using Y216 = Pairs422<u16, 0, 3, 1>;
using V216 = Pairs422<u16, 1, 2, 0>;

}  // namespace layout

// An operation without members needs no parameters, and the pointer may be null.
template <class Op>
inline Op make_operation(const void* params) {
  if constexpr (std::is_empty_v<Op>)
    return {};
  else
    return Op(*static_cast<const FormatParams*>(params));
}

// The rows come one by one because only parameters can promise the compiler that they don't overlap.
template <class From, class To, class Op>
inline void convert_units(u8* __restrict dst0, u8* __restrict dst1, u8* __restrict dst2,
                          const u8* __restrict src0, const u8* __restrict src1, const u8* __restrict src2,
                          int first, int end, Op op) {
  u8* const dst[] = {dst0, dst1, dst2};
  const u8* const src[] = {src0, src1, src2};
  for (ptrdiff_t i = first; i < end; ++i) To::put(dst, i, op(From::get(src, i)));
}

// The pixels from `first` to the end of the row.
template <class From, class Op, class To>
inline void rest_of_row(u8* const dst[], const u8* const src[], int first, int count, const void* params) {
  static_assert(From::kPixels == To::kPixels);
  const auto plane = [](auto* rows, int k, int planes) { return k < planes ? rows[k] : nullptr; };
  convert_units<From, To>(dst[0], plane(dst, 1, To::kPlanes), plane(dst, 2, To::kPlanes), src[0],
                          plane(src, 1, From::kPlanes), plane(src, 2, From::kPlanes), first / From::kPixels,
                          count / From::kPixels, make_operation<Op>(params));
}

template <class From, class Op, class To>
[[gnu::flatten]] void row(u8* const dst[], const u8* const src[], int count, const void* params) {
  rest_of_row<From, Op, To>(dst, src, 0, count, params);
}

struct Unchanged {
  template <class Unit>
  Unit operator()(Unit unit) const {
    return unit;
  }
};

template <class From, class To>
inline constexpr RowKernel repack = row<From, Unchanged, To>;

}  // namespace
}  // namespace h264
