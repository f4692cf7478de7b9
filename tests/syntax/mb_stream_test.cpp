// Random macroblocks of every kind, written with both entropy codes, must decode to the same pictures. A
// wrong code, context or initial state shows as a message of the decoder or as a difference.
#include <gtest/gtest.h>

#include "referee/referee.h"
#include "syntax/macroblock/mb_writer.h"
#include "syntax/mb_stream_support.h"

namespace h264 {
namespace {

class MacroblockStreams : public testing::TestWithParam<StreamShape> {};

TEST_P(MacroblockStreams, BothEntropyCodesDecodeAlike) {
  const StreamShape& shape = GetParam();
  for (unsigned seed = 0; seed < 6; ++seed) {
    RandomStream stream(shape, seed);
    referee::Video cavlc = referee::decode(write_stream(stream, false));
    referee::Video cabac = referee::decode(write_stream(stream, true));
    ASSERT_EQ(cavlc.error, "") << "CAVLC, seed " << seed;
    ASSERT_EQ(cabac.error, "") << "CABAC, seed " << seed;
    ASSERT_EQ(cavlc.frames, shape.pictures / (shape.structure == Structure::Field ? 2 : 1));
    ASSERT_EQ(referee::difference(cabac, cavlc.samples), "") << "seed " << seed;
  }
}

std::string name_of(const testing::TestParamInfo<StreamShape>& info) {
  static constexpr const char* kStructures[] = {"Frame", "Field", "Mbaff"};
  static constexpr const char* kChroma[] = {"400", "420", "422"};
  return kStructures[static_cast<int>(info.param.structure)] +
         std::string(kChroma[info.param.chroma_format_idc]) + "Depth" + std::to_string(info.param.bit_depth);
}

std::vector<StreamShape> shapes() {
  std::vector<StreamShape> all;
  for (Structure s : {Structure::Frame, Structure::Field, Structure::Mbaff})
    for (int chroma : {1, 2})
      for (int depth : {8, 10}) all.push_back({s, chroma, depth});
  all.push_back({Structure::Frame, 0, 8});
  all.push_back({Structure::Frame, 1, 9});
  return all;
}

INSTANTIATE_TEST_SUITE_P(Shapes, MacroblockStreams, testing::ValuesIn(shapes()), name_of);

}  // namespace
}  // namespace h264
