// Both fields of a frame are seen at the same time, and the pictures behind refer to both.
#include <gtest/gtest.h>

#include <cstdlib>

#include "api/host_support.h"
#include "referee/stream_reader.h"

namespace {

// Encodes an interlaced clip at a constant or a variable rate and reads the quantisers back from
// the finished stream. Each field is an access unit of its own, so the unit behind an intra field
// is compared with it.
class FieldQuality : public testing::TestWithParam<bool> {};

TEST_P(FieldQuality, IsTheSameInBothFieldsOfAnIntraFrame) {
  const bool constant = GetParam();
  const test_host::Clip clip{352, 300};
  const test_host::Fields fields = {
      {"interlace_mode", 1}, {"bit_rate_mode", constant ? 0 : 2},
      {"hrd_maintain", 1},   {"bit_rate", 512000},
      {"idr_interval", 12},  {"max_bit_rate", constant ? 512000 : 1024000},
  };
  const test_host::Result result =
      test_host::encode(test_host::make_settings(5, clip, fields), clip, 60, false);
  const std::vector<referee::AccessUnit> units = referee::read_stream(result.stream);
  int intra_frames = 0;
  // Stops one short, as the last unit has none behind it.
  for (size_t i = 0; i + 1 < units.size(); ++i) {
    if (units[i].slices[0].kind() != referee::kSliceKindI) continue;
    ++intra_frames;
    EXPECT_LE(std::abs(units[i + 1].slices[0].qp() - units[i].slices[0].qp()), 2) << "unit " << i;
  }
  // 60 frames with an IDR interval of 12 have at least 5 intra frames.
  EXPECT_GE(intra_frames, 5);
}

INSTANTIATE_TEST_SUITE_P(Rates, FieldQuality, testing::Bool());

}  // namespace
