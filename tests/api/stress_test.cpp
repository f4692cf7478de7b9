// Hosts of every speed that flush, abort, restart and end whenever they like, beside 1 to 16 threads and 1 to
// 4 pictures in coding. Short enough for the thread sanitizer.
#include <gtest/gtest.h>

#include <chrono>
#include <random>
#include <thread>

#include "api/host_support.h"
#include "referee/referee.h"

namespace {

using test_host::Clip;
using test_host::Fields;
using test_host::Host;

constexpr int kHigh = 5;
constexpr int kThreads[] = {1, 2, 3, 5, 8, 16};
struct Stream {
  Clip clip;
  // Tells LeavesTheStreamAsItIs whether its runs may differ in pictures in coding (1, 2 and 3) or
  // have to stay at 3.
  bool constant_quantiser;
  Fields fields;

  OutVideoSettings settings(int threads, int in_flight) const {
    Fields all = fields;
    all.push_back({"num_threads", threads});
    all.push_back({"num_parallel_pics", in_flight});
    return test_host::make_settings(kHigh, clip, all);
  }
};
const Stream kStreams[] = {
    {{64, 64}, true, {{"reordering_delay", 4}, {"b_slice_reference", 1}, {"b_slice_pyramid", 1}}},
    {{64, 64},
     true,
     {{"reordering_delay", 1}, {"b_slice_reference", 0}, {"b_slice_pyramid", 0}, {"adaptive_b_frames", 0}}},
    {{352, 300}, true, {{"reordering_delay", 3}, {"interlace_mode", 1}, {"idr_interval", 7}}},
    {{64, 64}, false, {{"slice_arg", 2}, {"bit_rate_mode", 2}, {"bit_rate", 200000}}},
};

class Stress : public testing::TestWithParam<int> {};

// The parameter is the seed and also picks the setup. With 0 to 11 each of the four streams comes
// three times and each of the six thread counts twice.
TEST_P(Stress, LosesNothingAndNeverHangs) {
  std::mt19937 random(GetParam());
  const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
  const Stream& stream = kStreams[GetParam() % std::size(kStreams)];
  const int threads = kThreads[GetParam() % std::size(kThreads)];
  // The quarter of the parameter moves the count on by one for each round through the streams.
  // Without it a stream would meet the same count each time; with it stream 0, at parameters 0, 4
  // and 8, gets 1, 2 and 3 pictures.
  const int in_flight = 1 + (GetParam() + GetParam() / 4) % 4;
  SCOPED_TRACE(std::to_string(threads) + " threads, " + std::to_string(in_flight) + " pictures");
  Host host(stream.settings(threads, in_flight), stream.clip);
  for (int session = 0; session < 2; ++session) {
    ASSERT_EQ(host.init(), 0);
    int safe = host.frames_put();  // from here on nothing was aborted
    // 0, 2 or 4 milliseconds behind each frame, the same for a whole session: a host that outruns
    // the encoder or one that lets it catch up.
    const int pause = below(3) * 2;
    // Frame numbers run on over both sessions of the host, so the check starts at `safe` and not
    // at 0. An abort moves `safe` up, as the frames before it may be lost.
    const auto expect_coded = [&] {
      for (int i = safe; i < host.frames_put(); ++i) EXPECT_TRUE(host.coded(i)) << "frame " << i;
    };
    for (int call = 0; call < 18; ++call) {
      // One call in 12 flushes, one aborts and the other ten put a frame.
      const int action = below(12);
      if (action == 0) {
        EXPECT_EQ(host.flush(), 0);
        expect_coded();
      } else if (action == 1) {
        EXPECT_EQ(host.flush(true), 0);
        safe = host.frames_put();
      } else {
        EXPECT_EQ(host.put(), 0);
        std::this_thread::sleep_for(std::chrono::milliseconds(pause));
      }
    }
    const bool abort = below(3) == 0;
    EXPECT_EQ(host.done(abort), 0);
    // An aborted end may drop frames, so there is nothing to expect of them.
    if (!abort) expect_coded();
  }
  // Every coded picture is in the stream, once.
  EXPECT_EQ(referee::check(host.sink.stream, host.recon()), "");
}

INSTANTIATE_TEST_SUITE_P(Hosts, Stress, testing::Range(0, 12));

// With a constant quantiser neither threads nor pictures in coding change a byte, with rate control the
// pictures do; the host's speed never does.
TEST(Stress, LeavesTheStreamAsItIs) {
  for (const Stream& stream : kStreams) {
    test_host::Bytes expected;
    for (int run = 0; run < 3; ++run) {
      // Runs 0, 1 and 2 have 2, 3 and 5 threads.
      const int threads = kThreads[run + 1], in_flight = stream.constant_quantiser ? 1 + run : 3;
      Host host(stream.settings(threads, in_flight), stream.clip);
      host.with_recon = false;
      ASSERT_EQ(host.init(), 0);
      for (int i = 0; i < 14; ++i) {
        EXPECT_EQ(host.put(), 0);
        // Run 1 alone is a slow host.
        if (run % 2) std::this_thread::sleep_for(std::chrono::milliseconds(3));
        // The flush comes behind the ninth frame in each run. The calls are thus the same, and the
        // runs differ in threads, pictures in coding and timing.
        if (i == 8) {
          EXPECT_EQ(host.flush(), 0);
        }
      }
      EXPECT_EQ(host.done(), 0);
      if (run == 0) expected = host.sink.stream;
      EXPECT_TRUE(host.sink.stream == expected) << threads << " threads, " << in_flight << " pictures";
    }
  }
}

}  // namespace
