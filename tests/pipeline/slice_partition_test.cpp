/*
 * Checks how a picture is cut into slices: first the exact heights for a few sizes, then, over
 * many combinations, that the spans follow each other without gap or overlap.
 */
#include "pipeline/slice_partition.h"

#include <gtest/gtest.h>

namespace h264 {
namespace {

std::vector<int> heights(const std::vector<SliceSpan>& spans) {
  std::vector<int> rows;
  for (const SliceSpan& s : spans) rows.push_back(s.row_count);
  return rows;
}

// Three slices of 68 rows end at 68/3, 136/3 and 68, rounded down to 22, 45 and 68, hence 22, 23,
// 23. Mode 1 has only 34 rows to share out, and 50 slices of 6 rows shrink to one a row.
TEST(SlicePartition, SpreadsTheTallerSlices) {
  EXPECT_EQ(heights(partition_picture(3, 120, 68, 0, 0)), (std::vector{22, 23, 23}));
  EXPECT_EQ(heights(partition_picture(8, 120, 68, 0, 0)), (std::vector{8, 9, 8, 9, 8, 9, 8, 9}));
  EXPECT_EQ(heights(partition_picture(8, 120, 68, 1, 104)), (std::vector{4, 5, 4, 5, 4, 4, 4, 4}));
  EXPECT_EQ(heights(partition_picture(50, 4, 6, 0, 0)), (std::vector{1, 1, 1, 1, 1, 1}));
}

TEST(SlicePartition, CoversThePictureOnce) {
  for (int video_type : {0, 18, 104, 106})
    for (int mode = 0; mode < 3; ++mode)
      for (int slices = 0; slices < 12; ++slices)
        for (int height : {2, 6, 36, 68}) {
          constexpr int kWidth = 11;
          const int mbaff = mode == 2;
          int next = 0;
          for (const SliceSpan& s : partition_picture(slices, kWidth, height, mode, video_type)) {
            ASSERT_EQ(s.first_mb, next);
            ASSERT_GT(s.mb_count, 0);
            // In mode 2 addresses count macroblocks but rows count pairs, so both are halved
            // first.
            ASSERT_EQ(s.first_row, (s.first_mb >> mbaff) / kWidth);
            next += s.mb_count;
            // Rounded up, as a slice that ends inside a row still touches it: an end at 15 with a
            // width of 11 gives row 2.
            ASSERT_EQ(s.first_row + s.row_count, ((next >> mbaff) + kWidth - 1) / kWidth);
          }
          // In mode 1 half the height is covered: 11 * 6 >> 1 = 33.
          ASSERT_EQ(next, kWidth * height >> (mode == 1));
        }
}

}  // namespace
}  // namespace h264
