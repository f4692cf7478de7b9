// The partitions of an inter macroblock, in coding order.
#pragma once

#include "syntax/macroblock/mb_common.h"

namespace h264 {

// In 4x4 blocks.
struct BlockRect {
  int x, y, w, h;

  int block() const { return 4 * y + x; }
  int quarter() const { return quarter_of_block(block()); }
};

// Calls visit(rect) for each partition of an MbPartition.
template <class Visit>
void each_partition(int partition, Visit visit) {
  const int w = partition == kPart16x16 || partition == kPart16x8 ? 4 : 2;
  const int h = partition == kPart16x16 || partition == kPart8x16 ? 4 : 2;
  for (int y = 0; y < 4; y += h)
    for (int x = 0; x < 4; x += w) visit(BlockRect{x, y, w, h});
}

// The same for the parts of a partition; only a quarter has another SubShape than kSub8x8.
template <class Visit>
void each_part(const BlockRect& partition, int shape, Visit visit) {
  if (shape == kSub8x8) return visit(partition);
  const SubPartitions& parts = kSubPartitions[shape];
  for (int i = 0; i < parts.count; ++i)
    visit(BlockRect{partition.x + parts.offset[i] % 4, partition.y + parts.offset[i] / 4, parts.width,
                    parts.height});
}

// Gives every block of the rectangle this value.
template <class T>
void spread(T (&blocks)[16], const BlockRect& rect, T value) {
  for (int y = rect.y; y < rect.y + rect.h; ++y)
    for (int x = rect.x; x < rect.x + rect.w; ++x) blocks[4 * y + x] = value;
}

}  // namespace h264
