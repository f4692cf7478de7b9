// Two passes over a clip: what the first learns reaches the second through the host's stream or a file.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>

#include "api/host_support.h"
#include "referee/referee.h"

namespace {

using test_host::Bytes;
using test_host::Clip;
using test_host::Host;
using test_host::Statistics;

constexpr int kFrames = 40;
const test_host::Fields kFields = {{"bit_rate_mode", 2},      {"bit_rate", 200000},
                                   {"max_bit_rate", 2000000}, {"reordering_delay", 3},
                                   {"b_slice_reference", 0},  {"idr_interval", 20}};

// How far the stream is off its average rate, as a share.
double rate_error(const Host& host, int frames = kFrames) {
  return std::abs(8.0 * host.sink.stream.size() * 25 / frames / 200000 - 1);
}

void run(Host& host, uint32_t options, const std::vector<uintptr_t>& words = {}, int frames = kFrames) {
  host.sink.stream.clear();
  ASSERT_EQ(host.init(options, words), 0);
  host.put_frames(frames);
  EXPECT_EQ(host.done(), 0);
}

TEST(Passes, MeetInTheHostsStream) {
  const Clip clip{176, 144, 8, false, true};
  const OutVideoSettings settings = test_host::make_settings(5, clip, kFields);
  Statistics statistics;
  const std::vector<uintptr_t> words{reinterpret_cast<uintptr_t>(&statistics)};
  test_host::take_messages();
  {
    Host first(settings, clip);
    run(first, H264_INIT_STREAM_PASS1, words);
    run(first, 0);  // adds nothing to the statistics
  }
  using Requests = std::vector<uint32_t>;
  EXPECT_EQ(std::exchange(statistics.requests, {}),
            (Requests{H264_PASS_PREPARE, H264_PASS_BEGIN, H264_PASS_END, H264_PASS_END}));
  EXPECT_EQ(statistics.stored.size(), 8u + kFrames * 68u);
  EXPECT_EQ(std::memcmp(statistics.stored.data(), "AVCS", 4), 0);

  Host second(settings, clip);
  run(second, H264_INIT_STREAM_PASS2, words);
  EXPECT_EQ(statistics.requests,
            (Requests{H264_PASS_HAS_STATISTICS, H264_PASS_GET_SIZE, H264_PASS_READ, H264_PASS_END,
                      H264_PASS_PREPARE, H264_PASS_BEGIN, H264_PASS_END}));
  EXPECT_EQ(test_host::take_messages(), std::vector<std::string>());
  EXPECT_LT(rate_error(second), 0.05);
  EXPECT_EQ(referee::check(second.sink.stream, second.recon()), "");

  // A part of the clip coded again, with its share of the statistics.
  const StatisticsRange range{kFrames / 2, kFrames / 2};
  second.with_recon = false;
  second.skipped = kFrames / 2 - second.frames_put();
  const Bytes stored = statistics.stored;
  run(second, H264_INIT_RANGE_PASS, {reinterpret_cast<uintptr_t>(&range)}, kFrames / 2);
  EXPECT_LT(rate_error(second, kFrames / 2), 0.05);
  EXPECT_EQ(statistics.stored, stored) << "a part has nothing to say about the whole";

  // A second pass without statistics is a first one.
  Statistics empty;
  Host third(settings, clip);
  run(third, H264_INIT_STREAM_PASS2, {reinterpret_cast<uintptr_t>(&empty)});
  EXPECT_EQ(test_host::take_messages(),
            std::vector<std::string>{
                "H.264/AVC Error: No meta data found for multipass. Starting analyzer pass ..."});
  EXPECT_GT(empty.stored.size(), 0u);
}

TEST(Passes, MeetInAFile) {
  char folder[] = "/tmp/passesXXXXXX";
  ASSERT_TRUE(mkdtemp(folder));
  ASSERT_EQ(chdir(folder), 0);
  const Clip clip{176, 144, 8, false, true};
  test_host::Fields fields = kFields;
  fields.push_back({"leading_b_frames", 1});  // their numbers are below 0
  const OutVideoSettings settings = test_host::make_settings(5, clip, fields);
  Statistics other;  // of an earlier session: the file's count
  const std::vector<uintptr_t> words{reinterpret_cast<uintptr_t>(&other)};
  Host host(settings, clip);
  test_host::take_messages();
  run(host, H264_INIT_STREAM_PASS1, words, 5);
  run(host, H264_INIT_STREAM_PASS2, words, 5);
  host.skipped = -host.frames_put();  // the same clip again, as from now on
  run(host, H264_INIT_FILE_PASS);
  run(host, 0);  // has nothing to do with the file
  EXPECT_EQ(test_host::take_messages(), std::vector<std::string>());

  // A full disk may have cut it off: the first pass is run again, and stays.
  ASSERT_EQ(truncate("avcstat.log", 100), 0);
  host.skipped = -host.frames_put();
  run(host, H264_INIT_FILE_PASS);
  EXPECT_EQ(test_host::take_messages(),
            std::vector<std::string>{
                "H.264/AVC Error: the statistics file is damaged. Starting analyzer pass ..."});
  Host poor_host(settings, clip, test_host::scarce_resources);
  test_host::failing_allocation = 20;
  EXPECT_NE(poor_host.init(H264_INIT_FILE_PASS), 0);
  poor_host.done();
  EXPECT_EQ(access("avcstat.log", F_OK), 0) << "nobody has used it";

  host.skipped = -host.frames_put();
  run(host, H264_INIT_FILE_PASS);
  EXPECT_NE(access("avcstat.log", F_OK), 0) << "used up";
  EXPECT_LT(rate_error(host), 0.05);
  run(host, 0);
  EXPECT_EQ(test_host::take_messages(), std::vector<std::string>());
  ASSERT_EQ(chdir("/"), 0);
  EXPECT_EQ(rmdir(folder), 0);
}

}  // namespace
