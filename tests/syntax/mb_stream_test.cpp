// Random macroblocks of every kind, written with both entropy codes, must decode to the same pictures. A
// wrong code, context or initial state shows as a message of the decoder or as a difference. The referee
// doesn't know the 4:4:4 of the first High 4:4:4 profile: that is read back here, and so is all the rest,
// which shows that the reader is right.
#include <gtest/gtest.h>

#include <algorithm>

#include "referee/referee.h"
#include "syntax/macroblock/mb_common.h"
#include "syntax/macroblock/mb_writer.h"
#include "syntax/mb_reader_support.h"

namespace h264 {
namespace {

class MacroblockStreams : public testing::TestWithParam<StreamShape> {};
// A fixture of its own, so that the decoding test can run on fewer shapes than the tests that only
// read the syntax back.
class DecodedStreams : public MacroblockStreams {};

TEST_P(DecodedStreams, BothEntropyCodesDecodeAlike) {
  const StreamShape& shape = GetParam();
  for (unsigned seed = 0; seed < 2; ++seed) {
    RandomStream stream(shape, seed);
    referee::Video cavlc = referee::decode(write_stream(stream, false));
    referee::Video cabac = referee::decode(write_stream(stream, true));
    ASSERT_EQ(cavlc.error, "") << "CAVLC, seed " << seed;
    ASSERT_EQ(cabac.error, "") << "CABAC, seed " << seed;
    // Two field pictures make one frame, so the default of 30 pictures gives 15 frames. Since the
    // second comparison is only between the two outputs, this also catches pictures missing from
    // both.
    ASSERT_EQ(cavlc.frames, shape.pictures / (shape.structure == Structure::Field ? 2 : 1));
    ASSERT_EQ(referee::difference(cabac, cavlc.samples), "") << "seed " << seed;
  }
}

// A failed assertion only leaves this function, so callers have to check HasFatalFailure
// themselves.
void expect_same(const MbRecord& mb, const RandomLevels& levels, const ReadMacroblock& read, bool p_slice) {
  ASSERT_EQ(read.skipped, !!(mb.flags & kMbSkip));
  ASSERT_EQ(read.field, !!(mb.flags & kMbField));
  if (read.skipped) return;
  ASSERT_EQ(read.mb_type, mb.mb_type - p_slice);
  ASSERT_EQ(read.transform_8x8, !!(mb.flags & kMbTransform8x8));
  ASSERT_EQ(read.chroma_pred, mb.chroma_pred);
  ASSERT_EQ(read.cbp, mb.cbp);
  // Without a delta in the stream the reader can't know the QP that was drawn for the record.
  if (has_qp_delta(mb)) {
    ASSERT_EQ(read.qp, mb.qp);
  }
  for (int b = 0; b < 16 && (mb.flags & kMbIntraNxN); ++b) {
    const auto [mode, predicted] = mb.intra_modes[b];
    // With the 8x8 transform one mode is sent for each quarter, at its first block. The remainder
    // leaves out the predicted mode: with 3 predicted, mode 5 is read as 4, mode 2 as 2 and mode 3
    // as -1.
    if (!read.transform_8x8 || b == 0 || b == 2 || b == 8 || b == 10) {
      ASSERT_EQ(read.intra_modes[b], mode == predicted ? -1 : mode - (mode > predicted)) << "block " << b;
    }
  }
  for (int i = 0; i < 8; ++i) {
    ASSERT_EQ(read.ref_idx[i / 4][i % 4], mb.motion[i].ref_idx);
    ASSERT_EQ(read.mvd[i / 4][i % 4], mb.mvd[i]);
  }
  ASSERT_EQ(read.levels, levels);
}

TEST_P(MacroblockStreams, ReadBackAsTheyWereWritten) {
  const RandomStream stream(GetParam(), 7);
  for (bool cabac : {false, true}) {
    const auto units = referee::read_stream(write_stream(stream, cabac));
    ASSERT_EQ(units.size(), stream.pictures.size());
    for (size_t i = 0; i < units.size(); ++i) {
      const RandomPicture& picture = stream.pictures[i];
      ASSERT_EQ(units[i].slices.size(), picture.slices.size());
      for (size_t s = 0; s < picture.slices.size(); ++s) {
        const RandomSlice& slice = picture.slices[s];
        // Counted from the end, because parameter sets can stand before the slices: with four
        // units and two slices, slice 0 is unit 2.
        const auto& unit = units[i].units[units[i].units.size() - picture.slices.size() + s];
        const std::vector<ReadMacroblock> read = read_macroblocks(units[i].slices[s], unit.rbsp);
        ASSERT_EQ(static_cast<int>(read.size()), slice.end_mb - slice.first_mb);
        for (int mb = slice.first_mb; mb < slice.end_mb; ++mb) {
          expect_same(picture.records[mb], picture.levels[mb], read[mb - slice.first_mb],
                      slice.type == kSliceP);
          ASSERT_FALSE(HasFatalFailure())
              << (cabac ? "CABAC" : "CAVLC") << ", picture " << i << ", macroblock " << mb;
        }
      }
    }
  }
}

// Estimates every macroblock just before it is written.
struct EstimatorCheck : MacroblockObserver {
  void before(const MbWriterContext& ctx) override {
    // The estimate runs on a copy without writer, engine or statistics and with its own context
    // states, so that it can't disturb the real writing that follows.
    MbWriterContext trial = ctx;
    trial.writer = nullptr;
    trial.cabac = nullptr;
    trial.stats = nullptr;
    trial.previous = nullptr;
    std::copy_n(ctx.contexts, kCabacContexts, states);
    trial.contexts = states;
    estimate = cabac ? estimate_mb_bits_cabac(trial) : estimate_mb_bits_cavlc(trial);
    levels_end = trial.levels;
  }
  void after(const MbWriterContext& ctx, i32 bits) override {
    written += bits;
    estimated += estimate;
    bool mbaff = ctx.sps->mb_adaptive_frame_field_flag;
    u32 flags = ctx.current->flags;
    // Apart from PCM, estimator and writer must consume the same levels, or the next macroblock
    // would start at the wrong one.
    if (!(flags & kMbPcm)) {
      ASSERT_EQ(ctx.levels, levels_end);
    }
    // Only here must the CAVLC estimate be exact. The other cases are held to the 1% on the sums
    // at the end of the test.
    if (!cabac && !mbaff && !(flags & (kMbSkip | kMbPcm))) {
      ASSERT_EQ(bits, estimate);
    }
    // The lower macroblock of a pair is estimated without knowing whether the upper one was skipped.
    if (cabac && !(mbaff && (ctx.current->mb_addr & 1))) {
      // `states` still holds what the estimate left behind, and the writer must have adapted its
      // contexts in the same way.
      ASSERT_TRUE(std::equal(states, states + kCabacContexts, ctx.contexts));
    }
  }
  void slice_done(const SliceEncoder& slice, i64 bits) override {
    const RcMbStats& stats = slice.write_stats;
    data_bits += bits;
    counted += stats.header_bits + stats.residual_bits;
    macroblocks += stats.intra_mbs + stats.coded_mbs + stats.uncoded_mbs;
  }

  // To be set before write_stream, as it selects the estimator in before() and must match the code
  // being written.
  bool cabac = false;
  i32 estimate = 0;
  const i16* levels_end = nullptr;
  u8 states[kCabacContexts];
  i64 written = 0, estimated = 0, data_bits = 0, counted = 0, macroblocks = 0;
};

TEST_P(MacroblockStreams, EstimatorsFollowTheWriters) {
  RandomStream stream(GetParam(), 100);
  for (bool cabac : {false, true}) {
    EstimatorCheck check;
    check.cabac = cabac;
    write_stream(stream, cabac, &check);
    // The statistics must account for every bit that the writers reported, and count each
    // macroblock once as intra, coded or uncoded. The length of the slice data may differ a
    // little, as it takes in what finish_slice_data adds.
    EXPECT_EQ(check.counted, check.written);
    EXPECT_EQ(check.macroblocks,
              static_cast<i64>(stream.pictures.size() * stream.pictures[0].records.size()));
    EXPECT_NEAR(check.written, check.data_bits, 0.01 * check.data_bits);
    EXPECT_NEAR(check.estimated, check.data_bits, 0.01 * check.data_bits) << (cabac ? "CABAC" : "CAVLC");
  }
}

// Both entropy codes would agree on a wrong delta: clause 7.4.5 says what a decoder makes of it.
TEST(MacroblockQpDelta, IsLegalAndLeadsToTheQuantiser) {
  SpsValues sps{};
  MbRecord mb;
  MbWriterContext ctx;
  ctx.sps = &sps;
  ctx.current = &mb;
  // The QP range grows downwards by 6 for each bit beyond 8, and the legal deltas grow by 3 at
  // either end: -26 to 25 with 8 bits, -32 to 31 with 10.
  for (int offset : {0, 6, 12}) {
    sps.bit_depth_luma_minus8 = offset / 6;
    for (int from = 0; from < 52; ++from)
      for (int to = 0; to < 52; ++to) {
        ctx.previous_qp = from;
        mb.qp = to;
        int delta = next_qp_delta(ctx);
        ASSERT_GE(delta, -(26 + offset / 2));
        ASSERT_LE(delta, 25 + offset / 2);
        // The sum wraps round, so a long way is covered by a short delta: from 50 to 2 with 8
        // bits, a delta of 4 gives (50 + 4 + 52) % 52 = 2, where -48 would be illegal.
        ASSERT_EQ((from + delta + 52 + 2 * offset) % (52 + offset) - offset, to);
      }
  }
}

// Names must be unique within a suite. The transform flag and the number of pictures aren't part
// of them, so shapes that differ in nothing else would clash.
std::string name_of(const testing::TestParamInfo<StreamShape>& info) {
  static constexpr const char* kStructures[] = {"Frame", "Field", "Mbaff"};
  static constexpr const char* kChroma[] = {"400", "420", "422", "444"};
  const StreamShape& shape = info.param;
  return kStructures[static_cast<int>(shape.structure)] + std::string(kChroma[shape.chroma_format_idc]) +
         "Depth" + std::to_string(shape.bit_depth);
}

// Every structure with each format at 8 and 10 bits, then monochrome and a 9-bit shape without the
// 8x8 transform: two formats give 3 * 2 * 2 + 2 = 14 shapes, three give 20.
std::vector<StreamShape> shapes(std::vector<int> formats) {
  std::vector<StreamShape> all;
  for (Structure s : {Structure::Frame, Structure::Field, Structure::Mbaff})
    for (int chroma : formats)
      for (int depth : {8, 10}) all.push_back({s, chroma, depth});
  all.push_back({Structure::Frame, 0, 8});
  all.push_back({Structure::Frame, 1, 9, false});
  return all;
}

INSTANTIATE_TEST_SUITE_P(Shapes, DecodedStreams, testing::ValuesIn(shapes({1, 2})), name_of);
INSTANTIATE_TEST_SUITE_P(Shapes, MacroblockStreams, testing::ValuesIn(shapes({1, 2, 3})), name_of);

}  // namespace
}  // namespace h264
