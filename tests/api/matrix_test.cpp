// Every kind of stream against the referee: what the decoder shows is what the encoder reconstructed.
#include <gtest/gtest.h>

#include "api/matrix_support.h"
#include "referee/referee.h"
#include "referee/stream_reader.h"

namespace {

using referee::AccessUnit;
using namespace test_matrix;

class Matrix : public testing::TestWithParam<Row> {};

TEST_P(Matrix, DecoderShowsTheReconstruction) {
  const Row& row = GetParam();
  const OutVideoSettings settings = row.settings();
  const test_host::Result result = test_host::encode(settings, row.clip, row.frames);
  EXPECT_EQ(result.errors, std::vector<std::string>());
  // The referee answers with a text that tells the first trouble, so an empty one means agreement.
  EXPECT_EQ(referee::check(result.stream, result.recon), "");

  const std::vector<AccessUnit> units = referee::read_stream(result.stream);
  // Each field is a unit of its own: 14 frames give 14 units, or 28 as field pictures. It must
  // stop here if the count is wrong, since all that follows reads units[0].
  ASSERT_EQ(units.size(), size_t(row.frames) << (row.structure == kFieldPictures));
  const referee::Sps& sps = units[0].sps();
  // The profile_idc of the standard for each profile_id, from 0 to 5.
  static constexpr int kProfiles[] = {66, 77, 88, 100, 110, 122};
  EXPECT_EQ(sps.profile_idc, kProfiles[settings.profile_id]);
  EXPECT_EQ(sps.width(), row.clip.width);
  EXPECT_EQ(sps.height(), row.clip.height);
  EXPECT_EQ(sps.bit_depth_luma_minus8, row.clip.depth - 8);
  EXPECT_EQ(sps.chroma_format_idc, row.clip.wide_chroma ? 2 : 1);
  EXPECT_EQ(sps.mb_adaptive_frame_field_flag, row.structure == kMbaff);
  EXPECT_EQ(units[0].slices[0].field_pic_flag, row.structure == kFieldPictures);
  EXPECT_EQ(units[0].pps().entropy_coding_mode_flag, settings.entropy_coding_mode);
  // A row without a check passes at once, and the null pointer isn't called.
  EXPECT_TRUE(!row.expect || row.expect(units)) << "the stream doesn't use what it was asked for";
}

// Names each test after its row instead of a number, so one row can be picked with a filter and
// keeps its name when others are added.
INSTANTIATE_TEST_SUITE_P(Streams, Matrix, testing::ValuesIn(rows()),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
