// Random macroblocks of every kind, written with both entropy codes, must decode to the same pictures. A
// wrong code, context or initial state shows as a message of the decoder or as a difference.
#include <gtest/gtest.h>

#include <algorithm>

#include "referee/referee.h"
#include "syntax/macroblock/mb_common.h"
#include "syntax/macroblock/mb_writer.h"
#include "syntax/mb_stream_support.h"

namespace h264 {
namespace {

class MacroblockStreams : public testing::TestWithParam<StreamShape> {};

TEST_P(MacroblockStreams, BothEntropyCodesDecodeAlike) {
  const StreamShape& shape = GetParam();
  for (unsigned seed = 0; seed < 2; ++seed) {
    RandomStream stream(shape, seed);
    referee::Video cavlc = referee::decode(write_stream(stream, false));
    referee::Video cabac = referee::decode(write_stream(stream, true));
    ASSERT_EQ(cavlc.error, "") << "CAVLC, seed " << seed;
    ASSERT_EQ(cabac.error, "") << "CABAC, seed " << seed;
    ASSERT_EQ(cavlc.frames, shape.pictures / (shape.structure == Structure::Field ? 2 : 1));
    ASSERT_EQ(referee::difference(cabac, cavlc.samples), "") << "seed " << seed;
  }
}

// Estimates every macroblock just before it is written.
struct EstimatorCheck : MacroblockObserver {
  void before(const MbWriterContext& ctx) override {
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
    if (!(flags & kMbPcm)) {
      ASSERT_EQ(ctx.levels, levels_end);
    }
    if (!cabac && !mbaff && !(flags & (kMbSkip | kMbPcm))) {
      ASSERT_EQ(bits, estimate);
    }
    // The lower macroblock of a pair is estimated without knowing whether the upper one was skipped.
    if (cabac && !(mbaff && (ctx.current->mb_addr & 1))) {
      ASSERT_TRUE(std::equal(states, states + kCabacContexts, ctx.contexts));
    }
  }
  void slice_done(const SliceEncoder& slice, i64 bits) override {
    const RcMbStats& stats = slice.write_stats;
    data_bits += bits;
    counted += stats.header_bits + stats.residual_bits;
    macroblocks += stats.intra_mbs + stats.coded_mbs + stats.uncoded_mbs;
  }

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
  for (int offset : {0, 6, 12}) {
    sps.bit_depth_luma_minus8 = offset / 6;
    for (int from = 0; from < 52; ++from)
      for (int to = 0; to < 52; ++to) {
        ctx.previous_qp = from;
        mb.qp = to;
        int delta = next_qp_delta(ctx);
        ASSERT_GE(delta, -(26 + offset / 2));
        ASSERT_LE(delta, 25 + offset / 2);
        ASSERT_EQ((from + delta + 52 + 2 * offset) % (52 + offset) - offset, to);
      }
  }
}

std::string name_of(const testing::TestParamInfo<StreamShape>& info) {
  static constexpr const char* kStructures[] = {"Frame", "Field", "Mbaff"};
  static constexpr const char* kChroma[] = {"400", "420", "422"};
  const StreamShape& shape = info.param;
  return kStructures[static_cast<int>(shape.structure)] + std::string(kChroma[shape.chroma_format_idc]) +
         "Depth" + std::to_string(shape.bit_depth);
}

std::vector<StreamShape> shapes() {
  std::vector<StreamShape> all;
  for (Structure s : {Structure::Frame, Structure::Field, Structure::Mbaff})
    for (int chroma : {1, 2})
      for (int depth : {8, 10}) all.push_back({s, chroma, depth});
  all.push_back({Structure::Frame, 0, 8});
  all.push_back({Structure::Frame, 1, 9, false});
  return all;
}

INSTANTIATE_TEST_SUITE_P(Shapes, MacroblockStreams, testing::ValuesIn(shapes()), name_of);

}  // namespace
}  // namespace h264
