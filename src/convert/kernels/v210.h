// "v210": groups of six pixels in four words of three 10-bit fields. Field by field they run Cb, Y, Cr, Y, as
// the bytes of "UYVY" do. The last group of a row may be short of one or two pairs.
#pragma once

#include "convert/kernels/layouts.h"
#include "simd/lanes.h"

namespace h264 {
namespace {
namespace v210 {

inline constexpr int kWords = 4, kBytes = 16, kPairs = 3, kPixels = 6;  // of a group
inline constexpr int kFieldsPerWord = 3, kFieldBits = 10;

// The numbers of a pair's fields in its group.
constexpr int cb_field(int pair) { return 4 * pair; }
constexpr int cr_field(int pair) { return 4 * pair + 2; }
constexpr int luma_field(int pixel) { return 2 * pixel + 1; }

constexpr int word_of(int field) { return field / kFieldsPerWord; }
constexpr layout::Field bits_of(int field) {
  return {field % kFieldsPerWord * kFieldBits, kFieldBits, 0, false};
}

using Planar = layout::Planes422<u16>;

inline void unpack_group(u8* const dst[], const u8* src, ptrdiff_t group, int pairs) {
  const auto at = [&](int field) {
    return bits_of(field).from(layout::read<u32>(src, kWords * group + word_of(field)));
  };
  for (int k = 0; k < pairs; ++k)
    Planar::put(dst, kPairs * group + k,
                {{at(luma_field(2 * k)), at(luma_field(2 * k + 1))}, at(cr_field(k)), at(cb_field(k))});
}

// Writes the whole group, with zeros for the pairs that it lacks.
inline void pack_group(u8* dst, const u8* const src[], ptrdiff_t group, int pairs) {
  u32 words[kWords] = {};
  const auto at = [&](int field, int sample) { words[word_of(field)] |= bits_of(field).of(sample); };
  for (int k = 0; k < pairs; ++k) {
    const PixelRun<2> run = Planar::get(src, kPairs * group + k);
    at(luma_field(2 * k), run.luma[0]);
    at(luma_field(2 * k + 1), run.luma[1]);
    at(cr_field(k), run.cr);
    at(cb_field(k), run.cb);
  }
  for (int k = 0; k < kWords; ++k) layout::write<u32>(dst, kWords * group + k, words[k]);
}

// Calls `convert(group, pairs)` from the group `first` to the end of the row.
template <class Convert>
inline void each_group(int first, int count, Convert convert) {
  const int whole = count / kPixels, last_pairs = count % kPixels / 2;
  for (int group = first; group < whole; ++group) convert(group, kPairs);
  if (last_pairs > 0) convert(whole, last_pairs);
}

inline void unpack_from(int first, u8* const dst[], const u8* packed, int count) {
  u8* const planes[] = {dst[0], dst[1], dst[2]};
  each_group(first, count, [&](int group, int pairs) { unpack_group(planes, packed, group, pairs); });
}

[[gnu::flatten]] inline void unpack(u8* const dst[], const u8* const src[], int count, const void*) {
  unpack_from(0, dst, src[0], count);
}

[[gnu::flatten]] inline void pack(u8* const dst[], const u8* const src[], int count, const void*) {
  u8* const packed = dst[0];
  const u8* const planes[] = {src[0], src[1], src[2]};
  each_group(0, count, [&](int group, int pairs) { pack_group(packed, planes, group, pairs); });
}

#ifdef __SSSE3__

// Takes a field of a group into each lane: the two bytes that hold it, raised until the field is at their
// top, and lowered again.
struct FieldPicker {
  static constexpr int kSpareBits = 16 - kFieldBits;
  u8 places[16] = {};
  i16 factors[8] = {};

  constexpr void pick(int lane, int field) {
    const int position = bits_of(field).position;
    for (int k = 0; k < 2; ++k) places[2 * lane + k] = static_cast<u8>(4 * word_of(field) + position / 8 + k);
    factors[lane] = static_cast<i16>(1 << (kSpareBits - position % 8));
  }
  I16x8 operator()(U8x16 group) const {
    return shift_unsigned(I16x8{shuffle(group, U8x16::load(places)).v} * I16x8::load(factors), kSpareBits);
  }
};

constexpr FieldPicker luma_picker() {
  FieldPicker picker;
  for (int k = 0; k < kPixels; ++k) picker.pick(k, luma_field(k));
  return picker;
}

// Cr in the first half, Cb in the second.
constexpr FieldPicker chroma_picker() {
  FieldPicker picker;
  for (int k = 0; k < kPairs; ++k) {
    picker.pick(k, cr_field(k));
    picker.pick(4 + k, cb_field(k));
  }
  return picker;
}

// A step stores one pair too many, which the next one overwrites: so the last group is the plain loop's.
[[gnu::flatten]] inline void unpack_lanes(u8* const dst[], const u8* const src[], int count, const void*) {
  static constexpr FieldPicker kLuma = luma_picker(), kChroma = chroma_picker();
  const u8* const packed = src[0];
  u8 *const luma = dst[0], *const cr = dst[1], *const cb = dst[2];
  const auto sample = [](u8* row, ptrdiff_t i) { return reinterpret_cast<u16*>(row + i * sizeof(u16)); };
  const int groups = larger(count - 2, 0) / kPixels;
  for (ptrdiff_t group = 0; group < groups; ++group) {
    const U8x16 bytes = U8x16::load(packed + kBytes * group);
    kLuma(bytes).store(sample(luma, kPixels * group));
    kChroma(bytes).store(sample(cr, kPairs * group), sample(cb, kPairs * group));
  }
  unpack_from(groups, dst, packed, count);
}

inline constexpr RowKernel vector_unpack = unpack_lanes;
#else
inline constexpr RowKernel vector_unpack = unpack;
#endif

}  // namespace v210
}  // namespace
}  // namespace h264
