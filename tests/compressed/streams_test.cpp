// Whole streams on the road: every kind that the encoder writes, and conformance streams that it didn't.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>

#include "api/matrix_support.h"
#include "compressed/road_support.h"
#include "reencode/mb_records_support.h"

namespace {

using namespace test_road;
using test_matrix::Row;

// The short run takes one row for each structure, depth and tool.
std::vector<Row> rows(bool short_run) {
  // These names only filter the table. One that no row bears is passed over in silence, so a
  // renamed row moves from the short run to the long one.
  const std::set<std::string> chosen = {
      "Baseline",   "HighPyramid7",   "High8Slices",   "HighOddSize",      "HighFadeB",     "HighMatrices",
      "HighFields", "HighMbaffCavlc", "High422CavlcB", "HighConstantRate", "HighOpenGroups"};
  std::vector<Row> result = test_matrix::rows();
  // A row goes when its membership in `chosen` differs from the run asked for: the short run drops
  // the names that aren't listed, the long run those that are. The two runs thus share no row and
  // leave none out.
  std::erase_if(result, [&](const Row& row) { return chosen.contains(row.name) != short_run; });
  return result;
}

class OwnStreams : public testing::TestWithParam<Row> {
 protected:
  void SetUp() override {
    const Row& row = GetParam();
    stream = test_host::encode(row.settings(), row.clip, row.frames, false).stream;
    cabac = row.settings().entropy_coding_mode;
  }
  Bytes stream;
  bool cabac = false;
};

TEST_P(OwnStreams, PassThrough) {
  // Chunks of one byte put a cut inside every start code and unit.
  for (size_t chunk_size : {size_t{1}, kByFrames, kAtOnce}) expect_passes_through(stream, chunk_size);
}

TEST_P(OwnStreams, KeepTheirPicturesAtAHighRate) {
  const referee::Video pictures = referee::decode(stream);
  for (bool to_cabac : {false, true}) expect_same_pictures(stream, pictures, to_cabac);
}

TEST_P(OwnStreams, StaySoundAtALowRate) {
  expect_sound_at_half_rate(with_high_hrd_rate(stream), referee::decode(stream), cabac);
}

// googletest takes only letters, digits and underscores in a test's name, and no name twice in a
// suite, so a new row needs such a name.
const auto kRowName = [](const auto& info) { return std::string(info.param.name); };
INSTANTIATE_TEST_SUITE_P(Matrix, OwnStreams, testing::ValuesIn(rows(true)), kRowName);
INSTANTIATE_TEST_SUITE_P(LongMatrix, OwnStreams, testing::ValuesIn(rows(false)), kRowName);

// ---- Random macroblocks, references and structures, which our encoder never chooses ----

using h264::RecordShape;
using enum h264::Interlace;
using enum h264::DirectBlocks;

// Sequences of one size and with the same ids, each with other tools than the one before.
Bytes random_sequences(int chroma_format_idc, int bit_depth, unsigned seed) {
  const RecordShape kShapes[] = {
      {.interlace = Mixed, .any_marking = true, .direct = AnyTemporal, .frames = 13},
      {.scaling_lists = true, .direct_8x8_inference = false, .weighted_bipred_idc = 2, .long_term = true},
      {.interlace = Fields, .any_marking = true, .direct = AnySpatial, .frames = 13},
      {.interlace = Mixed, .weighted_bipred_idc = 1, .order_cycle = true, .direct = AnyTemporal},
      {.interlace = Mbaff, .constrained_intra = true, .all_references = false, .direct = AnySpatial},
  };
  const Bytes end_of_sequence = {0, 0, 1, 10};
  Units parts;
  for (RecordShape shape : kShapes) {
    shape.chroma_format_idc = chroma_format_idc;
    shape.bit_depth = bit_depth;
    // The seed grows before its first use, so from seed 0 the five sequences take 1 to 5. Odd ones
    // are written in CABAC, so the coder changes at each seam, and only the third is followed by
    // an end of sequence. At the other seams the next sequence starts unannounced.
    ++seed;
    parts.push_back(recode(h264::RandomRecords(shape, seed), {.cabac = seed % 2 != 0}).stream);
    if (seed % 3 == 0) parts.push_back(end_of_sequence);
  }
  return join(parts);
}

// Runs one stream twice: at 4,000,000 the pictures must come through unchanged, at 50,000 they
// must change yet stay decodable and complete in number. The ASSERT leaves only this function,
// which has to stay void for it.
void expect_random_sequences_survive(int chroma_format_idc, int bit_depth, unsigned seed) {
  SCOPED_TRACE(seed);
  const Bytes stream = random_sequences(chroma_format_idc, bit_depth, seed);
  const referee::Video pictures = referee::decode_plainly(stream);
  ASSERT_EQ(pictures.error, "");
  const Outcome kept = run(kTransrate, stream, at_rate(4'000'000, seed % 2));
  EXPECT_EQ(kept.messages, Messages());
  EXPECT_TRUE(referee::decode_plainly(kept.stream).samples == pictures.samples);

  const Outcome raised = run(kTransrate, with_high_hrd_rate(stream), at_rate(50'000, seed % 2));
  const referee::Video output = referee::decode_plainly(raised.stream);
  EXPECT_EQ(output.error, "");
  EXPECT_EQ(output.frames, pictures.frames);
  // Without this, a run that merely copied its input would satisfy the checks before it.
  EXPECT_FALSE(output.samples == pictures.samples);
  for (size_t i = 0; i < raised.shown.size(); ++i)
    EXPECT_TRUE(raised.shown[i].blank() || has_frame(output, raised.shown[i].samples)) << "frame " << i;
}

TEST(RandomSequences, AreTransrated) { expect_random_sequences_survive(1, 8, 0); }

TEST(LongRandomSequences, AreTransrated) {
  // The twelve rounds meet each combination of chroma format (4:2:0, 4:2:2), depth (8, 9, 10) and
  // parity of the seed once. `round / 2` frees the parity from the chroma format: 5 * round alone
  // would be odd in every 4:2:2 round. Rounds 1 to 4 pass 5, 11, 16 and 22, and as a round uses
  // the five seeds after its own, no seed serves twice.
  for (unsigned round = 1; round <= 12; ++round)
    expect_random_sequences_survive(1 + round % 2, 8 + round % 3, 5 * round + round / 2);
}

// ---- Conformance streams (ITU-T H.264.1), from the folder that H264_STREAMS names ----

constexpr char kWithGap[] = "MR3_TANDBERG_B";

class ForeignStreams : public testing::TestWithParam<const char*> {
 protected:
  void SetUp() override {
    // Without the variable the tests are skipped; with it, a missing file is a failure. In both
    // cases googletest doesn't go on to the test's body.
    const char* folder = std::getenv("H264_STREAMS");
    if (!folder) GTEST_SKIP() << "H264_STREAMS doesn't name a folder of conformance streams";
    std::ifstream file(std::filesystem::path(folder) / (GetParam() + std::string(".264")), std::ios::binary);
    ASSERT_TRUE(file);
    // `istreambuf_iterator` takes the raw bytes, where `istream_iterator` would skip those that
    // look like white space.
    stream.assign(std::istreambuf_iterator<char>(file), {});
  }
  Bytes stream;
};

TEST_P(ForeignStreams, PassThrough) {
  for (size_t chunk_size : {size_t{7}, kByFrames, kAtOnce}) expect_passes_through(stream, chunk_size);
}

TEST_P(ForeignStreams, AreTransrated) {
  if (GetParam() == std::string(kWithGap)) {
    // This stream stops the run at its gap, with one message, nine units and an output that isn't
    // whole. The test goes on with the first nine frames only. It may overwrite `stream`, because
    // the fixture is made anew for each test.
    const Outcome outcome = run(kTransrate, stream, at_rate(1'000'000));
    EXPECT_EQ(outcome.messages, dropped_for("a gap in frame_num"));
    EXPECT_FALSE(outcome.whole);
    ASSERT_EQ(outcome.units.size(), 9u);
    const Units frames = split_frames(stream);
    stream = join({frames.begin(), frames.begin() + 9});
  }
  const referee::Video pictures = referee::decode(stream);
  ASSERT_EQ(pictures.error, "");
  for (bool cabac : {false, true}) {
    expect_same_pictures(stream, pictures, cabac);
    // The CAVLC round hands over the stream as it is, the CABAC round the one from
    // `with_high_hrd_rate`, so both kinds of input are met.
    expect_sound_at_half_rate(cabac ? with_high_hrd_rate(stream) : stream, pictures, cabac);
  }
}

const auto kStreamName = [](const auto& info) { return std::string(info.param); };
INSTANTIATE_TEST_SUITE_P(Conformance, ForeignStreams,
                         testing::Values("BA3_SVA_C", "BAMQ2_JVC_C", "BASQP1_Sony_C", "CABA3_SVA_B",
                                         "CANL4_SVA_B", "FRExt1_Panasonic_D", "MR1_BT_A", kWithGap,
                                         "SL1_SVA_B", "SVA_Base_B"),
                         kStreamName);
INSTANTIATE_TEST_SUITE_P(LongConformance, ForeignStreams,
                         testing::Values("BA1_FT_C", "BA2_Sony_F", "CABA3_TOSHIBA_E", "CABACI3_Sony_B",
                                         "CABAST3_Sony_E", "CACQP3_Sony_D", "CAQP1_Sony_B", "CVBS3_Sony_C",
                                         "CVSE3_Sony_H", "FRExt4_Panasonic", "FRExt_MMCO4_Sony_B",
                                         "HCAFF1_HHI", "HCAFR2_HHI_A", "HCAMFF1_HHI", "HCMP1_HHI_A",
                                         "MR2_TANDBERG_E", "PPH10I3_Panasonic_A", "brcm_freh8",
                                         "cavlc_mot_frm0_full_B", "freh1_b"),
                         kStreamName);

}  // namespace
