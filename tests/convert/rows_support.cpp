/*
 * Runs single row kernels on buffers whose edges show stray reads and writes. kernels_of lists the
 * table's records for a pair of formats, and PairKernel::run lays the input planes against the end
 * of fenced memory, calls the kernel and joins the output planes once the guard bytes round them
 * are checked. Input and output both take their layout from plane_sizes, so a row must be built
 * for the same format and count as the call. The fenced rooms are static, so calls must not
 * overlap in time.
 */
#include "convert/rows_support.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

#include "convert/fence_support.h"
#include "convert/format_description.h"
#include "runtime/cpu.h"

namespace h264 {
namespace {

constexpr size_t kLongestPlane = 1 << 20, kGuardBytes = 64;
constexpr u8 kGuard = 0xA5;

bool is_guard(const u8* bytes) {
  return std::all_of(bytes, bytes + kGuardBytes, [](u8 byte) { return byte == kGuard; });
}

}  // namespace

std::vector<size_t> plane_sizes(PixelFormat format, int count) {
  // Rounds up, so a partial group takes all its bytes: 7 pixels of V210 are (7 + 5) / 6 = 2 groups
  // or 32 bytes, and a count of 0 gives 0.
  const auto groups = [&](size_t pixels) { return (count + pixels - 1) / pixels; };
  if (format == format::kV210) return {groups(6) * 16};
  if (format == format::kY411) return {groups(8) * 12};
  FormatDescription d;
  cc_describe_format(d, format, 0, true);
  std::vector<size_t> sizes;
  // Widths are relative to plane 0, in whose samples count is given: a plane with twice its factor
  // gets 3 groups for a count of 5.
  for (int p = 0; p < d.plane_count; ++p)
    sizes.push_back(groups(d.subsampling[p].horizontal / d.subsampling[0].horizontal) * d.group[p].bytes);
  return sizes;
}

size_t row_size(PixelFormat format, int count) {
  const std::vector<size_t> sizes = plane_sizes(format, count);
  return std::reduce(sizes.begin(), sizes.end());
}

Row random_row(PixelFormat format, int count, u32 seed) {
  // The engine treats seed 0 as 1, so without the offset seeds 0 and 1 would give the same row.
  std::minstd_rand random(seed + 1);
  Row row(row_size(format, count));
  for (u8& byte : row) byte = static_cast<u8>(random() >> 8);
  return row;
}

// Repeats each plane by itself, so planes A and B twice become A A B B. That is a row of count *
// times only if count fills whole groups.
Row repeated(const Row& row, PixelFormat format, int count, int times) {
  EXPECT_EQ(row.size(), row_size(format, count));
  Row result;
  auto plane = row.begin();
  for (const size_t size : plane_sizes(format, count)) {
    for (int k = 0; k < times; ++k) result.insert(result.end(), plane, plane + size);
    plane += size;
  }
  return result;
}

std::string PairKernel::name() const {
  constexpr const char* kTiers[] = {"portable", "SSE2", "SSE4.1", "AVX2"};
  constexpr const char* kPrecisions[] = {", fixed point", ", float", ""};
  return "format " + std::to_string(source) + " to " + std::to_string(destination) + ", " +
         kTiers[static_cast<int>(tier)] + kPrecisions[precision];
}

Row PairKernel::run(const Row& input, int count, const FormatParams& params, int slack) const {
  static const FencedBytes rooms[] = {FencedBytes(kLongestPlane), FencedBytes(kLongestPlane),
                                      FencedBytes(kLongestPlane)};
  std::vector<const u8*> src;
  const u8* plane = input.data();
  for (const size_t size : plane_sizes(source, count)) {
    u8* const start = rooms[src.size()].end() - slack - size;
    std::copy_n(plane, size, start);
    src.push_back(start);
    plane += size;
  }

  const std::vector<size_t> sizes = plane_sizes(destination, count);
  // Neighbouring planes share a guard, so two planes need three. The slack in front shifts the
  // destination too, which varies its alignment.
  Row guarded(slack + row_size(destination, count) + (sizes.size() + 1) * kGuardBytes, kGuard);
  std::vector<u8*> dst = {guarded.data() + slack + kGuardBytes};
  for (size_t p = 1; p < sizes.size(); ++p) dst.push_back(dst.back() + sizes[p - 1] + kGuardBytes);

  record.kernel(dst.data(), src.data(), count, &params);

  Row output;
  for (size_t p = 0; p < sizes.size(); ++p) {
    EXPECT_TRUE(is_guard(dst[p] - kGuardBytes) && is_guard(dst[p] + sizes[p]))
        << name() << " writes outside " << count << " pixels";
    output.insert(output.end(), dst[p], dst[p] + sizes[p]);
  }
  return output;
}

std::vector<PairKernel> kernels_of(PixelFormat source, PixelFormat destination) {
  std::vector<PairKernel> kernels;
  static const SimdTier best = simd_tier(0);
  for (const SimdTier tier : {SimdTier::Portable, SimdTier::Sse2, SimdTier::Sse41, SimdTier::Avx2}) {
    // Stopping here relies on the tiers being listed in ascending order.
    if (tier > best) break;
    const ConverterEntry entry = cc_find_entry(source, destination, tier);
    for (const Precision precision : {kFixedPoint, kFloat, kNeutral}) {
      const ConverterRecord record =
          entry.record[tier == SimdTier::Portable ? kPortableForm : kVectorForm][precision];
      if (record.kernel) kernels.push_back({source, destination, tier, precision, record});
    }
  }
  return kernels;
}

}  // namespace h264
