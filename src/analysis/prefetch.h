// Asking for memory that the next macroblocks of a row will need.
//
// Callers that do nothing else must be inlined by force, like these: g++ drops calls of functions that only
// prefetch.
#pragma once

#include <cstddef>

namespace h264 {

inline constexpr int kPrefetchBytes = 64;  // a cache line

// kWrite takes a line away from other cores at once; the store would have to wait for that, and all stores
// behind it. Only where has_write_prefetch().
enum class Prefetch { kRead, kWrite };

template <Prefetch For>
[[gnu::always_inline]] inline void prefetch_line(const void* at) {
  if constexpr (For == Prefetch::kWrite)
    asm volatile("prefetchw (%0)" : : "r"(at));
  else
    __builtin_prefetch(at);
}

// Samples to the right of a block, Width wide, in the given column of such blocks: the processor doesn't
// foresee a walk along so many rows at once. The blocks that share a cache line each ask for a part of the
// rows.
template <int Width, Prefetch For = Prefetch::kRead, class Pel>
[[gnu::always_inline]] inline void prefetch_ahead(const Pel* block, ptrdiff_t stride, int rows,
                                                  unsigned column) {
  constexpr int kLine = kPrefetchBytes / sizeof(Pel), kSharing = kLine / Width;
  const int count = rows / kSharing;
  const Pel* at = block + column % kSharing * count * stride + 2 * kLine;
  for (int y = 0; y < count; ++y) prefetch_line<For>(at + y * stride);
}

template <Prefetch For = Prefetch::kRead, class Record>
[[gnu::always_inline]] inline void prefetch_record(const Record* record) {
  for (size_t at = 0; at < sizeof(Record); at += kPrefetchBytes)
    prefetch_line<For>(reinterpret_cast<const char*>(record) + at);
}

}  // namespace h264
