// Whole streams on the road: every kind that the encoder writes, and conformance streams that it didn't.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>

#include "api/matrix_support.h"
#include "compressed/road_support.h"

namespace {

using namespace test_road;
using test_matrix::Row;

// The short run takes one row for each structure, depth and tool.
std::vector<Row> rows(bool short_run) {
  const std::set<std::string> chosen = {
      "Baseline",   "HighPyramid7",   "High8Slices",   "HighOddSize",      "HighFadeB",     "HighMatrices",
      "HighFields", "HighMbaffCavlc", "High422CavlcB", "HighConstantRate", "HighOpenGroups"};
  std::vector<Row> result = test_matrix::rows();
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
  for (size_t chunk_size : {1, 0}) expect_passes_through(stream, chunk_size);
}

TEST_P(OwnStreams, KeepTheirPicturesAtAHighRate) {
  const referee::Video pictures = referee::decode(stream);
  for (bool to_cabac : {false, true}) expect_same_pictures(stream, pictures, to_cabac);
}

TEST_P(OwnStreams, StaySoundAtALowRate) {
  expect_sound_at_half_rate(with_high_hrd_rate(stream), referee::decode(stream), cabac);
}

const auto kRowName = [](const auto& info) { return std::string(info.param.name); };
INSTANTIATE_TEST_SUITE_P(Matrix, OwnStreams, testing::ValuesIn(rows(true)), kRowName);
INSTANTIATE_TEST_SUITE_P(LongMatrix, OwnStreams, testing::ValuesIn(rows(false)), kRowName);

// ---- Conformance streams (ITU-T H.264.1), from the folder that H264_STREAMS names ----

constexpr char kWithGap[] = "MR3_TANDBERG_B";

class ForeignStreams : public testing::TestWithParam<const char*> {
 protected:
  void SetUp() override {
    const char* folder = std::getenv("H264_STREAMS");
    if (!folder) GTEST_SKIP() << "H264_STREAMS doesn't name a folder of conformance streams";
    std::ifstream file(std::filesystem::path(folder) / (GetParam() + std::string(".264")), std::ios::binary);
    ASSERT_TRUE(file);
    stream.assign(std::istreambuf_iterator<char>(file), {});
  }
  Bytes stream;
};

TEST_P(ForeignStreams, PassThrough) {
  for (size_t chunk_size : {7, 0}) expect_passes_through(stream, chunk_size);
}

TEST_P(ForeignStreams, AreTransrated) {
  if (GetParam() == std::string(kWithGap)) {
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
                                         "CVSE3_Sony_H", "FRExt_MMCO4_Sony_B", "HCAFR2_HHI_A", "HCMP1_HHI_A",
                                         "MR2_TANDBERG_E", "brcm_freh8", "cavlc_mot_frm0_full_B", "freh1_b"),
                         kStreamName);

}  // namespace
