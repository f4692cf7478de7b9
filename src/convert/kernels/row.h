// What all row kernels of the converter have in common: one signature, and the records that list them.
//
// A family of kernels is a header with internal linkage that ends in a constexpr array of FormatPair.
// all_rows.h joins the arrays, and the rows_*.cpp compile them once for each processor tier.
#pragma once

#include <span>

#include "convert/pixel_format.h"

namespace h264 {

// Makes one row. The lists hold planes (Y, Cr, Cb; R, G, B; X, Y, Z; a packed row in entry 0; the two planes
// of chroma pairs in the pairs' order) or the rows of a window, top first. A format pair counts pixels (luma
// samples for "Y211", pairs for chroma pairs) and gets FormatParams. Rows lie at any address, and no sample
// outside them is touched.
using RowKernel = void (*)(u8* const dst[], const u8* const src[], int count, const void* params);

struct ConverterRecord {
  RowKernel kernel = nullptr;
  int pixels_per_step = 1;  // of a vector record: it gets the whole steps of a row, the portable one the rest
};

enum KernelForm { kPortableForm, kVectorForm };
enum Precision { kFixedPoint, kFloat, kNeutral };  // neutral: only the layout changes, or there is one form

// All implementations of one operation. A neutral record stands in for a missing one of its form.
struct ConverterEntry {
  ConverterRecord record[2][3] = {};  // [KernelForm][Precision]
  bool force_float = false;
};

struct FormatPair {
  PixelFormat source = kNoFormat, destination = kNoFormat;
  ConverterEntry entry;
};

// The entry of an operation with one precision.
constexpr ConverterEntry neutral_entry(RowKernel portable, ConverterRecord vector = {}) {
  ConverterEntry entry;
  entry.record[kPortableForm][kNeutral] = {portable};
  entry.record[kVectorForm][kNeutral] = vector;
  return entry;
}

// The entry of colour arithmetic.
constexpr ConverterEntry colour_entry(RowKernel portable_fixed, RowKernel portable_float,
                                      ConverterRecord vector_fixed, ConverterRecord vector_float,
                                      bool force_float = false) {
  return {{{{portable_fixed}, {portable_float}, {}}, {vector_fixed, vector_float, {}}}, force_float};
}

// What a tier gets of an entry whose kernels are compiled once for all tiers.
constexpr ConverterEntry for_tier(ConverterEntry entry, SimdTier tier) {
  if (tier == SimdTier::Portable)
    for (ConverterRecord& record : entry.record[kVectorForm]) record = {};
  return entry;
}

// What each tier's source hands out, all in the same order: the portable tier the portable records, the
// others the vector records. Only table.cpp asks.
std::span<const FormatPair> format_pairs_portable();
std::span<const FormatPair> format_pairs_sse2();
std::span<const FormatPair> format_pairs_sse41();
std::span<const FormatPair> format_pairs_avx2();

}  // namespace h264
