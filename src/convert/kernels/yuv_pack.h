// YUV from one layout into another of the same sampling and depth; also luma alone, and "Y32F".
#pragma once

#include "convert/kernels/pair_lists.h"
#include "convert/kernels/rounding.h"
#include "convert/kernels/v210.h"

namespace h264 {
namespace {

namespace layout {

using Planes411 = SubsampledPlanes<u8, 4>;

// Two runs in twelve bytes: Cb Y Cr Y cb Y cr Y y y y y, the second one in small letters. The first clears
// the whole group, so that a row may end after it.
struct Y411 : Shape<1, 4> {
  static constexpr int kGroupBytes = 12;
  // Byte places in PixelRun's order of luma, Cr, Cb, though Cb comes first in memory. Run 5 is the
  // second of group 2, which starts at byte 24: its luma is in bytes 32 to 35, Cr in 30 and Cb in
  // 28.
  static constexpr PixelRun<4> kPlaces[2] = {{{1, 3, 5, 7}, 2, 0}, {{8, 9, 10, 11}, 6, 4}};

  static PixelRun<4> get(const u8* const row[], ptrdiff_t i) {
    const u8* const group = row[0] + i / 2 * kGroupBytes;
    const auto& [luma, cr, cb] = kPlaces[i % 2];
    return {{group[luma[0]], group[luma[1]], group[luma[2]], group[luma[3]]}, group[cr], group[cb]};
  }
  static void put(u8* const row[], ptrdiff_t i, PixelRun<4> run) {
    u8* const group = row[0] + i / 2 * kGroupBytes;
    const auto& [luma, cr, cb] = kPlaces[i % 2];
    // Runs must be written in ascending order, since an even run wipes what its odd neighbour
    // stored. Even a lone last run needs room for all twelve bytes.
    if (i % 2 == 0) __builtin_memset(group, 0, kGroupBytes);
    for (int k = 0; k < 4; ++k) write<u8>(group, luma[k], run.luma[k]);
    write<u8>(group, cr, run.cr);
    write<u8>(group, cb, run.cb);
  }
};

// A run in one word: six bits of each chroma sample, five of each luma sample.
struct Cljr : Shape<1, 4> {
  // Position, width, and the low bits that a field lacks of a byte: 6 + 2 or 5 + 3. Chroma fills
  // bits 0 to 11 and the last luma sample starts at 12 + 15 = 27, so the word is used up and no
  // fields overlap.
  static constexpr Field kCr = {0, 6, 2}, kCb = {6, 6, 2};
  static constexpr Field luma(int k) { return {12 + 5 * k, 5, 3}; }

  static PixelRun<4> get(const u8* const row[], ptrdiff_t i) {
    const u32 word = read<u32>(row[0], i);
    PixelRun<4> run = {{}, kCr.from(word), kCb.from(word)};
    for (int k = 0; k < 4; ++k) run.luma[k] = luma(k).from(word);
    return run;
  }
  static void put(u8* const row[], ptrdiff_t i, PixelRun<4> run) {
    u32 word = kCr.of(run.cr) | kCb.of(run.cb);
    for (int k = 0; k < 4; ++k) word |= luma(k).of(run.luma[k]);
    write<u32>(row[0], i, word);
  }
};

}  // namespace layout

template <class Pel>
void copy_luma(u8* const dst[], const u8* const src[], int count, const void*) {
  // A negative count would turn into a huge size here.
  if (count > 0) __builtin_memcpy(dst[0], src[0], count * sizeof(Pel));
}

// Neutral chroma is half the code range: 128 for 8 bits, 512 for 10. The depth is a template
// argument because params isn't read. Eight luma samples get four samples in each chroma row.
template <class Pel, int Bits>
void add_grey_chroma(u8* const dst[], const u8* const src[], int count, const void* params) {
  copy_luma<Pel>(dst, src, count, params);
  for (u8* const chroma : {dst[1], dst[2]})
    for (int i = 0; i < count / 2; ++i) layout::write<Pel>(chroma, i, 1 << (Bits - 1));
}

// Luma as 0.0 to 1.0, chroma as -0.5 to 0.5.
struct CodesToFloatYuv {
  explicit CodesToFloatYuv(const FormatParams& params) : p(params.range) {}

  // Codes outside the nominal range are clamped. With an offset of 16 and a scale of 219, luma 235
  // gives 1.0, and 240 would give 1.02 but ends at 1.0 too.
  Pixel<float> operator()(Pixel<int> yuv) const {
    const auto chroma = [&](int code) {
      return clamped((static_cast<float>(code) - p.chroma_offset) / p.chroma_scale, -0.5f, 0.5f);
    };
    return {clamped((static_cast<float>(yuv.first) - p.luma_offset) / p.luma_scale, 0.0f, 1.0f),
            chroma(yuv.second), chroma(yuv.third)};
  }

  YuvRangeParams p;
};

// Both arithmetics truncate; each has its own bias.
template <class Real>
struct FloatYuvToCodes {
  explicit FloatYuvToCodes(const FormatParams& params) : p(params.range) {}

  // The cast drops the fraction, so any rounding has to come from the bias: with a scale of 219
  // and a bias of 16.5, luma 0.25 makes 71.25 and then 71. The clamp must stay before the cast,
  // since converting a float beyond the range of int is undefined.
  Pixel<int> operator()(Pixel<float> yuv) const {
    constexpr bool kVector = std::is_same_v<Real, float>;
    const Real luma_bias = kVector ? p.vector_luma_bias : p.luma_bias;
    const Real chroma_bias = kVector ? p.vector_chroma_bias : p.chroma_bias;
    const auto luma = [&](Real value) {
      return static_cast<int>(clamped(value * p.luma_scale + luma_bias, p.luma_low, p.luma_high));
    };
    const auto chroma = [&](Real value) {
      return static_cast<int>(clamped(value * p.chroma_scale + chroma_bias, p.chroma_low, p.chroma_high));
    };
    return {luma(yuv.first), chroma(yuv.second), chroma(yuv.third)};
  }

  YuvRangeParams p;
};

// The pairs that exist at every depth.
template <int Bits>
constexpr auto pairs_of_depth() {
  using namespace format;
  using namespace layout;
  using Pel = std::conditional_t<Bits == 8, u8, u16>;
  // CodesToFloatYuv has only single precision, so the portable and vector records share this
  // kernel.
  constexpr RowKernel to_floats = row<Planes<Pel>, CodesToFloatYuv, Y32f>;
  constexpr ConverterEntry from_floats =
      neutral_entry(row<Y32f, FloatYuvToCodes<double>, Planes<Pel>>,
                    {row<Y32f, FloatYuvToCodes<float>, Planes<Pel>>, Bits == 8 ? 4 : 8});
  return joined(FormatPair{luma_only(Bits), yuv422(Bits), neutral_entry(add_grey_chroma<Pel, Bits>)},
                FormatPair{yuv422(Bits), luma_only(Bits), neutral_entry(copy_luma<Pel>)},
                FormatPair{yuv444(Bits), kY32F, neutral_entry(to_floats, {to_floats, 4})},
                FormatPair{kY32F, yuv444(Bits), from_floats});
}

constexpr auto yuv422_pairs() {
  using namespace format;
  using namespace layout;
  // "v210" has kernels of its own because its pairs straddle words: fields 4 to 7, the second
  // pair, lie in words 1 and 2. Packing uses the same plain loop in both records; its step of 48
  // pixels is eight whole groups.
  return joined(
      among<Yuy2, Uyvy, Yvyu, Vyuy, Planes422<u8>>({kYUY2, kUYVY, kYVYU, kVYUY, kI422}, 8),
      both_ways<Y210, Planes422<u16>>(kY210, yuv422(10), 8, 8),
      both_ways<Y216, Planes422<u16>>(kY216, yuv422(16), 8, 8),
      both_ways<V216, Planes422<u16>>(kV216, yuv422(16), 8, 8),
      FormatPair{kV210, yuv422(10), neutral_entry(v210::unpack, {v210::vector_unpack, v210::kPixels})},
      FormatPair{yuv422(10), kV210, neutral_entry(v210::pack, {v210::pack, 48})});
}

constexpr auto yuv_pack_pairs() {
  using namespace format;
  using namespace layout;
  // "Y211" can borrow the layout of "YUY2" because both store two luma samples for each pair of
  // chroma samples. The depths are written out one by one since Bits must be a constant: it
  // selects the sample type and the grey level.
  return joined(yuv422_pairs(),  //
                both_ways<Ayuv, Planes<u8>>(kAYUV, kI444, 8, 4),
                both_ways<Vuya, Planes<u8>>(kVUYA, kI444, 4, 4), both_ways<Ayuv, Vuya>(kAYUV, kVUYA, 4, 4),
                both_ways<Y410, Planes<u16>>(kY410, yuv444(10), 4, 4),
                both_ways<Y416, Planes<u16>>(kY416, yuv444(16), 4, 4),
                among<Y411, Cljr, Planes411>({kY411, kCLJR, k411P}, 16),
                both_ways<Yuy2, Planes422<u8>>(kY211, k211P, 8, 16),  // counted in luma samples
                pairs_of_depth<8>(), pairs_of_depth<9>(), pairs_of_depth<10>(), pairs_of_depth<11>(),
                pairs_of_depth<12>(), pairs_of_depth<13>(), pairs_of_depth<14>(), pairs_of_depth<15>(),
                pairs_of_depth<16>());
}

}  // namespace
}  // namespace h264
