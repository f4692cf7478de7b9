// What the slice loop decides for a macroblock, on pictures made by hand.
#include <gtest/gtest.h>

#include <algorithm>

#include "reencode/mb_records_support.h"

namespace h264 {
namespace {

// One unfiltered slice of equal macroblocks, without motion or levels. All its references are missing.
struct OneSlice : RandomRecords {
  // The second picture coded is also display frame 1, so kFrameNumber serves here as an index into
  // pictures and in the tests as a frame number in dec and rec. A slice_length of the whole
  // picture guarantees that slices[0] is its only slice.
  OneSlice(SliceType type, MbKind kind, int width, int height)
      : RandomRecords({.slice_length = width * height, .frames = 5, .width = width, .height = height}, 1) {
    pictures = {pictures[kFrameNumber]};
    pictures[0].slices[0].slice_type = type;
    pictures[0].slices[0].disable_deblocking_filter_idc = 1;
    ReencodeMbRecord mb = {};
    mb.mb_kind = kind;
    mb.qp = 16;
    std::ranges::fill(mb.motion_data[1].ref_idx, -1);
    std::ranges::fill(mbs(), mb);
  }
  std::vector<ReencodeMbRecord>& mbs() { return pictures[0].mbs; }

  static constexpr int kFrameNumber = 1;
};

TEST(MbLoop, OnlyCodedMacroblocksOfPSlicesMakeUpForDrift) {
  const struct {
    SliceType type;
    MbKind kind;
    int drift;
    bool corrected;
  } kCases[] = {{kSliceP, kKindP16x16, 66, true},
                {kSliceP, kKindP16x16, 65, false},
                {kSliceP, kKindPSkip, 66, false},
                {kSliceB, kKindB16x16, 66, false}};
  // Prediction copies the fallback: its dec starts with 66 or 65 ones, its rec is all 0. So dec[0]
  // is 1 in each case, and rec[0] becomes 1 only if a correction is coded. The two counts lie on
  // either side of what the default error_threshold of 128 lets pass.
  for (const auto& c : kCases) {
    const Recoded out = recode(OneSlice(c.type, c.kind, 1, 1), {.fallback_drift = c.drift});
    ASSERT_TRUE(out.taken);
    EXPECT_EQ(out.dec[OneSlice::kFrameNumber][0], 1);
    EXPECT_EQ(out.rec[OneSlice::kFrameNumber][0], c.corrected) << "case " << &c - kCases;
  }
}

TEST(MbLoop, FirstMacroblockOfASliceKeepsItsQuantiser) {
  OneSlice records(kSliceB, kKindB16x16, 2, 1);
  for (ReencodeMbRecord& mb : records.mbs()) mb.coded_luma = mb.coef_luma[0] = 1;
  // Twelve more on the quantiser makes its step four times as large, so the level of 1 rounds away
  // in the second macroblock, which starts at sample 16.
  const Recoded out = recode(records, {.increase = 12});
  EXPECT_EQ(out.rec[OneSlice::kFrameNumber][0], 1);
  EXPECT_EQ(out.dec[OneSlice::kFrameNumber][16], 1);
  EXPECT_EQ(out.rec[OneSlice::kFrameNumber][16], 0);
}

TEST(MbLoop, IncreaseDropsFurtherBehindEachRowOfAnISlice) {
  // The kind is the same in both slices, so only the slice type makes the sums differ: 120 against
  // 104.
  const RecodeOptions bits_to_spare = {.increase = 20, .bit_budget = 1 << 30};
  EXPECT_EQ(recode(OneSlice(kSliceP, kKindIntra16x16, 2, 4), bits_to_spare).increase_sum,
            20 + 20 + 18 + 16 + 14 + 12 + 10 + 10);
  EXPECT_EQ(recode(OneSlice(kSliceI, kKindIntra16x16, 2, 4), bits_to_spare).increase_sum,
            20 + 20 + 18 + 14 + 12 + 8 + 6 + 6);
}

TEST(MbLoop, MissingIntraNeighboursCountAsTheMidValue) {
  for (MbKind kind : {kKindIntra4x4, kKindIntra8x8, kKindIntra16x16})
    for (u8 mode = 0; mode < (kind == kKindIntra16x16 ? 4 : 9); ++mode) {
      OneSlice records(kSliceI, kind, 1, 1);
      std::ranges::fill(records.mbs()[0].intra_modes, mode);
      records.mbs()[0].chroma_pred_mode = mode % 4;
      // 384 is 256 luma samples and twice 64 for chroma.
      EXPECT_EQ(recode(records, {}).rec[OneSlice::kFrameNumber], referee::Bytes(384, 128))
          << "kind " << int{kind} << ", mode " << int{mode};
    }
}

}  // namespace
}  // namespace h264
