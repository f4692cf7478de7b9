// The module's description of a stream against what the tests' own reader finds in it.
#include <gtest/gtest.h>

#include <algorithm>

#include "api/matrix_support.h"
#include "avcdecoder/module_support.h"
#include "syntax/mb_reader_support.h"
#include "transform/quant_tables.h"

namespace h264 {
namespace {

// Levels at the places of their samples, by component.
using LevelPlanes = std::array<std::array<int, 256>, 3>;

// Paints the levels of the described blocks into three planes with a stride of 16, chroma
// included, so that the two planes_of overloads give arrays to compare sample by sample. The
// block's flags choose the plane.
LevelPlanes planes_of(const DescribedMb& mb) {
  LevelPlanes planes{};
  for (const Part& b : mb.blocks) {
    // A described block has to hold a level other than 0. Without partitions, as with PCM, the
    // bound rises by one and a block of zeros passes.
    EXPECT_LT(std::ranges::count(b.values, 0), b.width * b.height + mb.partitions.empty());
    for (int i = 0; i < b.width * b.height; ++i)
      planes.at(b.flags).at(16 * (b.y + i / b.width) + b.x + i % b.width) = b.values[i];
  }
  return planes;
}

// The inverse transform of DC levels in raster order, as the products of matrices in clause 8.5.
void put_dc(const int* c, int columns, int rows, std::array<int, 256>& plane) {
  constexpr int kSigns[4][4] = {{1, 1, 1, 1}, {1, 1, -1, -1}, {1, -1, -1, 1}, {1, -1, 1, -1}};
  auto sign = [&](int size, int i, int k) { return size == 4 ? kSigns[i][k] : i && k ? -1 : 1; };
  // Result (x, y) is the DC of the 4x4 block at that place and lands in the block's top left
  // corner: x = 1, y = 2 gives 64 * 2 + 4 = 132, row 8, column 4. Adding keeps what the plane
  // already holds.
  for (int y = 0; y < rows; ++y)
    for (int x = 0; x < columns; ++x)
      for (int k = 0; k < columns * rows; ++k)
        plane[64 * y + 4 * x] += sign(rows, y, k / columns) * c[k] * sign(columns, x, k % columns);
}

// Levels are added, not assigned, so 4x4, 8x8 and DC levels go in without a look at the transform
// in use. That relies on the arrays of the unused kinds holding zeros.
LevelPlanes planes_of(const ReadMacroblock& mb, int chroma_blocks) {
  LevelPlanes planes{};
  const RandomLevels& in = mb.levels;
  auto put = [&](int plane, int x, int y, int size, int position, int level) {
    planes[plane][16 * (y + position / size) + x + position % size] += level;
  };
  if (mb.pcm()) {
    std::copy_n(in.pcm, 256, planes[0].begin());
    // Chroma rows are 8 samples wide and get unfolded to the stride of 16. In 4:2:0 a plane has 64
    // samples, so i = 70 is position 6 of plane 2. Without chroma the loop ends before it would
    // divide by 0.
    for (int i = 0, samples = 16 * chroma_blocks; i < 2 * samples; ++i)
      put(1 + i / samples, 0, 0, 8, i % samples, in.pcm[256 + i]);
    return planes;
  }
  const u8* scan = Scan4x4[mb.field];
  int dc[16];
  for (int i = 0; i < 16; ++i) dc[scan[i]] = in.luma_dc[i];
  put_dc(dc, 4, 4, planes[0]);
  for (int i = 0; i < 256; ++i) {
    put(0, i / 16 % 4 * 4, i / 64 * 4, 4, scan[i % 16], in.luma[i / 16][i % 16]);
    put(0, i / 64 % 2 * 8, i / 128 * 8, 8, Scan8x8[mb.field][i % 64], in.luma8[i / 64][i % 64]);
  }
  for (int p = 0; p < 2; ++p) {
    // From raster place to place in the 4:2:2 DC scan: b = 3, the right block of the second row,
    // takes level 5.
    constexpr int kOf422[8] = {0, 2, 1, 5, 3, 6, 4, 7};
    for (int b = 0; b < chroma_blocks; ++b) {
      dc[b] = in.chroma_dc[p][chroma_blocks == 8 ? kOf422[b] : b];
      for (int i = 0; i < 15; ++i) put(1 + p, b % 2 * 4, b / 2 * 4, 4, scan[1 + i], in.chroma[p][b][i]);
    }
    put_dc(dc, 2, chroma_blocks / 2, planes[1 + p]);
  }
  return planes;
}

void expect_same_intra(const DescribedMb& mb, const ReadMacroblock& read) {
  const size_t luma = read.intra16x16() ? 1 : read.transform_8x8 ? 4 : 16;
  ASSERT_EQ(mb.partitions.size(), read.pcm() ? 0 : luma + 1);
  if (read.pcm()) return;
  EXPECT_EQ(mb.partitions.back().flags, kEntryCb);
  EXPECT_EQ(mb.partitions.back().values[0], read.chroma_pred);
  if (read.intra16x16()) {
    // The Intra 16x16 types cycle through four prediction modes, so type 7 means mode 2. For
    // smaller blocks just the number of partitions is compared.
    EXPECT_EQ(mb.partitions[0].values[0], (read.intra_type - 1) % 4);
  }
}

void expect_same_inter(const DescribedMb& mb, const ReadMacroblock& read, bool b_slice) {
  const bool derived = read.skipped || (b_slice && read.mb_type == 0);
  const int type = read.mb_type;
  const int shape = !b_slice ? type : type < 4 ? 0 : type < 22 ? 1 + type % 2 : 3;  // MbPartition
  // A derived macroblock is expected as four 8x8 parts in a B slice and as one 16x16 part
  // elsewhere. Otherwise B type 4 gives shape 1, 16x8, and type 5 gives shape 2, 8x16.
  const int expected = !derived ? shape : b_slice ? 3 : 0;
  ASSERT_EQ(mb.partitions.size(), expected == 0 ? 1u : expected == 3 ? 4u : 2u);
  for (const Part& part : mb.partitions) {
    EXPECT_EQ(part.width, expected < 2 ? 16 : 8);
    EXPECT_EQ(part.height, expected % 2 ? 8 : 16);
    EXPECT_EQ(!!(part.flags & kEntryDirect), derived);
    if (derived) continue;
    const int quarter = part.y / 8 * 2 + part.x / 8;
    EXPECT_EQ(part.flags & kEntryList0 ? part.values[0] : -1, read.ref_idx[0][quarter]);
    // Counted from the end, the list 1 reference is found whether or not values for list 0 stand
    // before it.
    EXPECT_EQ(part.flags & kEntryList1 ? part.values.end()[-3] : -1, read.ref_idx[1][quarter]);
  }
}

void expect_same(const DescribedMb& mb, const ReadMacroblock& read, const referee::SliceHeader& slice) {
  EXPECT_EQ(mb.qp, read.qp);
  // In a field picture the module has to leave its flag clear, while read.field goes on choosing
  // the scan in planes_of.
  EXPECT_EQ(mb.field, read.field && !slice.field_pic_flag);
  EXPECT_EQ(planes_of(mb), planes_of(read, 4 * slice.sps->chroma_format_idc));
  if (read.intra_type >= 0) return expect_same_intra(mb, read);
  expect_same_inter(mb, read, slice.kind() == referee::kSliceKindB);
}

// Walks the module's macroblocks and the reader's in step, so both must come in the same order.
// at() throws if the module described too few; the last check finds too many.
void expect_second_opinion(const Bytes& stream) {
  DescribedPicture all;
  for (const DescribedPicture& picture : ModuleStream().read(stream)) {
    ASSERT_FALSE(picture.empty());
    all.insert(all.end(), picture.begin(), picture.end());
  }
  size_t next = 0;
  for (const referee::AccessUnit& access_unit : referee::read_stream(stream)) {
    u32 number = 0;
    for (const referee::NalUnit& unit : access_unit.units) {
      if (unit.type != kNalSlice && unit.type != kNalIdrSlice) continue;
      const referee::SliceHeader& slice = access_unit.slices[number];
      for (const ReadMacroblock& read : read_macroblocks(slice, unit.rbsp)) {
        EXPECT_EQ(all.at(next).slice, number);
        expect_same(all.at(next), read, slice);
        // An ASSERT in a helper returns from that helper only, so the failure flag is asked here,
        // before one bad macroblock brings a report for each one behind it.
        ASSERT_FALSE(testing::Test::HasFailure()) << "macroblock " << next << " of the stream";
        ++next;
      }
      ++number;
    }
  }
  EXPECT_EQ(next, all.size());
}

TEST(SecondOpinion, OnRandomStreams) {
  for (Structure structure : {Structure::Frame, Structure::Field, Structure::Mbaff})
    for (const auto& [chroma, depth] : {std::pair(1, 8), {2, 10}, {1, 9}}) {
      const RandomStream stream({structure, chroma, depth, depth != 9, 12}, 3);
      for (bool cabac : {false, true}) {
        expect_second_opinion(write_stream(stream, cabac));
        ASSERT_FALSE(HasFailure()) << "structure " << int(structure) << ", " << depth << " bits, CABAC "
                                   << cabac;
      }
    }
}

class LongSecondOpinion : public testing::TestWithParam<test_matrix::Row> {};

TEST_P(LongSecondOpinion, OnTheEncodersStreams) {
  const test_matrix::Row& row = GetParam();
  expect_second_opinion(test_host::encode(row.settings(), row.clip, row.frames, false).stream);
}

INSTANTIATE_TEST_SUITE_P(Matrix, LongSecondOpinion, testing::ValuesIn(test_matrix::rows()),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace h264
