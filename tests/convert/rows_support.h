// Calls row kernels directly. A row is the bytes of its planes one after another, in the kernels' order.
#pragma once

#include <cstring>
#include <string>
#include <vector>

#include "convert/kernels/params.h"
#include "convert/table.h"

namespace h264 {

using Row = std::vector<u8>;

template <class Sample>
Row row_of(const std::vector<Sample>& samples) {
  const u8* const bytes = reinterpret_cast<const u8*>(samples.data());
  return Row(bytes, bytes + samples.size() * sizeof(Sample));
}
inline Row words(const std::vector<u16>& samples) { return row_of(samples); }
inline Row floats(const std::vector<float>& samples) { return row_of(samples); }

template <class Sample>
std::vector<Sample> samples_of(const Row& row) {
  std::vector<Sample> samples(row.size() / sizeof(Sample));
  if (!row.empty()) std::memcpy(samples.data(), row.data(), row.size());
  return samples;
}

// What `count` takes of each plane, in whole groups; count is the kernels', luma samples for 2:1:1.
std::vector<size_t> plane_sizes(PixelFormat format, int count);
size_t row_size(PixelFormat format, int count);

Row random_row(PixelFormat format, int count, u32 seed);
Row repeated(const Row& row, PixelFormat format, int count, int times);

// A record of the table that has a kernel.
struct PairKernel {
  PixelFormat source, destination;
  SimdTier tier;
  Precision precision;
  ConverterRecord record;

  bool is_portable() const { return tier == SimdTier::Portable; }
  std::string name() const;

  // Each source plane ends `slack` bytes before a page that can't be read. The test fails when a byte round
  // the result's planes changes.
  Row run(const Row& input, int count, const FormatParams& params, int slack = 0) const;
};

// Those of every tier that this processor has, the portable ones first.
std::vector<PairKernel> kernels_of(PixelFormat source, PixelFormat destination);

}  // namespace h264
