// Pictures that come out too large and are coded again, with others in flight behind them.
#include <gtest/gtest.h>

#include "api/host_support.h"
#include "referee/referee.h"

namespace {

using test_host::Clip;

TEST(Recoding, KeepsTheStreamWhole) {
  // One picture in flight is the plain case; with three, later pictures are already under way when
  // one has to be coded again, first as frames and then as fields.
  for (const auto& [in_flight, structure] : {std::pair{1, 0}, std::pair{3, 0}, std::pair{3, 1}}) {
    SCOPED_TRACE(testing::Message() << in_flight << " in flight, structure " << structure);
    const Clip clip = structure ? Clip{352, 300, 8, false, true} : Clip{128, 96, 8, false, true};
    const int limit = structure ? 6000 : 1000;  // bits, often met
    // 640000 bits a second leave 25600 for a frame at 25 a second, far above the limits of 1000
    // and 6000, so it is max_frame_size that pictures run into.
    const auto settings = test_host::make_settings(5, clip,
                                                   {{"interlace_mode", structure},
                                                    {"num_parallel_pics", in_flight},
                                                    {"num_threads", 2},
                                                    {"bit_rate_mode", 0},
                                                    {"bit_rate", 640000},
                                                    {"max_bit_rate", 640000},
                                                    {"bit_rate_buffer_size", 16000},
                                                    {"hrd_maintain", 1},
                                                    {"reordering_delay", 3},
                                                    {"max_frame_size[1]", limit},
                                                    {"max_frame_size[2]", limit},
                                                    {"max_frame_size[3]", limit}});
    const test_host::Result result = test_host::encode(settings, clip, 60);
    EXPECT_EQ(result.errors, std::vector<std::string>());
    EXPECT_EQ(referee::check(result.stream, result.recon), "");
    // A picture that passes at the first attempt reports 1 pass. Coding and writing are counted
    // apart because each can be repeated for its own reason.
    int coded_again = 0, written_again = 0;
    for (const test_host::Unit& unit : result.units) {
      const auto coding = unit.get<AuxCodingInfo>(H264_AUX_CODING);
      coded_again += coding.coding_passes > 1;
      written_again += coding.write_passes > 1;
    }
    // Without these two counts the test would also pass on a stream in which no picture had been
    // repeated.
    EXPECT_GT(coded_again, 0);
    EXPECT_GT(written_again, 0) << "the limit is too easily kept to show anything";
  }
}

}  // namespace
