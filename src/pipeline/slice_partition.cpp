/*
 * Cuts a picture into consecutive slices without gap or overlap, each of whole rows unless
 * kEqualSlices asks for equal macroblock counts, which may start a slice within a row.
 */
#include "pipeline/slice_partition.h"

#include <algorithm>

#include "settings/presets/video_types.h"

namespace h264 {
namespace {

// Rows of each slice. When they don't divide evenly some slices are one row taller; these are spread out.
std::vector<int> slice_heights(int slices, int rows, int video_type) {
  const int shorter_height = rows / slices;
  int taller = rows % slices, shorter = slices - taller;
  const double exact = static_cast<double>(rows) / slices;
  const bool in_turn = 2 * taller == slices || video_type_is(video_type, kAvcIntra2k | kAvcIntra4k);
  double behind = 0;
  std::vector<int> heights(slices);
  for (int i = 0; i < slices; ++i) {
    // 17 rows in 5 slices are 3.4 each: before each slice `behind` is 0, 0.4, 0.8, 0.2 and 0.6,
    // which gives heights of 3, 3, 4, 3 and 4.
    const bool wants_taller = in_turn ? i % 2 == 1 : behind > 0.5;
    const bool is_taller = taller > 0 && (wants_taller || shorter == 0);
    --(is_taller ? taller : shorter);
    heights[i] = shorter_height + is_taller;
    behind += exact - heights[i];
  }
  return heights;
}

}  // namespace

std::vector<SliceSpan> partition_picture(int slices, int width, int height, int interlace_mode,
                                         int video_type) {
  // Everything counts pairs in MBAFF frames until the addresses are made.
  const int mbaff = interlace_mode == 2;
  const int rows = interlace_mode ? height / 2 : height;
  const int total = rows * width;
  slices = std::clamp(slices, 1, rows);

  std::vector<int> counts(slices, total / slices);
  if (!video_type_is(video_type, kEqualSlices)) {
    counts = slice_heights(slices, rows, video_type);
    for (int& count : counts) count *= width;
  }
  std::vector<SliceSpan> spans(slices);
  int first = 0;
  for (int i = 0; i < slices; ++i) {
    // The last slice takes the remainder: 8160 macroblocks in 7 slices make six of 1165 and one of
    // 1170.
    const int count = i + 1 < slices ? counts[i] : total - first;
    // Counts every row touched, so neighbours may share one: at width 120, 1165 macroblocks from
    // 1165 on reach over 11 rows.
    spans[i] = {first << mbaff, count << mbaff, first / width, (first % width + count + width - 1) / width};
    first += count;
  }
  return spans;
}

}  // namespace h264
