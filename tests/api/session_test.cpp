// Sessions as hosts run them: flushed, aborted, restarted, ended and begun again, in any order.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "api/host_support.h"
#include "referee/referee.h"
#include "referee/stream_reader.h"

namespace {

using test_host::Clip;
using test_host::Host;
using test_host::Unit;

constexpr int kHigh = 5;
// One frame at 25 per second in ticks of 27 MHz: 27000000 / 25 = 1080000.
constexpr int64_t kFrame = 27000000 / 25;

struct Case {
  const char* name;
  Clip clip;
  test_host::Fields fields;
};
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

const Case kCases[] = {
    {"Plain",
     Clip{},
     {{"reordering_delay", 1}, {"b_slice_reference", 0}, {"b_slice_pyramid", 0}, {"adaptive_b_frames", 0}}},
    {"B", Clip{}, {{"reordering_delay", 3}, {"b_slice_reference", 0}, {"b_slice_pyramid", 0}}},
    {"Pyramid", Clip{}, {{"reordering_delay", 4}, {"b_slice_reference", 1}, {"b_slice_pyramid", 1}}},
    {"ReferenceBAsSuch",
     Clip{},
     {{"reordering_delay", 4}, {"b_slice_reference", 1}, {"custom_bit_flags", 1}}},
    {"Fields", Clip{352, 300}, {{"interlace_mode", 1}, {"reordering_delay", 3}}},
    {"FourInFlight", Clip{}, {{"num_parallel_pics", 4}, {"num_threads", 3}}},
    {"Rate", Clip{}, {{"bit_rate_mode", 2}, {"bit_rate", 300000}, {"max_bit_rate", 600000}}},
};

class Restarts : public testing::TestWithParam<Case> {};

// Time stamps go strictly on in coding order, and no two pictures are shown at once. Without lost frames none
// is missing either.
void expect_time_goes_on(const Host& host, bool lost_frames) {
  int64_t last_dts = INT64_MIN;
  std::vector<int64_t> shown;
  // The first slice speaks for the whole stream. Field pictures arrive as two units per frame,
  // which the loop below has to know.
  const bool fields = referee::read_stream(host.sink.stream)[0].slices[0].field_pic_flag;
  for (size_t i = 0; i < host.sink.units.size(); ++i) {
    const AuxTimestampInfo t = host.sink.units[i].timestamps();
    if (t.picture_code == 0) continue;
    EXPECT_GE(t.pts, t.dts);
    // Second fields have odd indices as long as units come strictly in pairs. They are held to pts
    // >= dts above, but add no time of their own to `shown`, where they would look like a second
    // frame.
    if (fields && i % 2) continue;  // the second field of a frame
    EXPECT_GT(t.dts, last_dts) << "unit " << i;
    last_dts = t.dts;
    shown.push_back(t.pts);
  }
  std::sort(shown.begin(), shown.end());
  EXPECT_EQ(std::adjacent_find(shown.begin(), shown.end()), shown.end()) << "two pictures at once";
  EXPECT_EQ(shown.front(), 0);
  // Times that differ and begin at 0 have no gap if the last one is (n - 1) frames on. The 19
  // frames of GoOnAfterEveryFlush have to end at 18 * 1080000 = 19440000.
  EXPECT_TRUE(lost_frames || shown.back() == int64_t(shown.size() - 1) * kFrame) << shown.back();
}

TEST_P(Restarts, GoOnAfterEveryFlush) {
  // Takes away what earlier tests left, so that the comparison at the end sees the messages of
  // this session alone.
  test_host::take_messages();
  Host host(test_host::make_settings(kHigh, GetParam().clip, GetParam().fields), GetParam().clip);
  ASSERT_EQ(host.init(), 0);
  for (int frames : {7, 5, 1, 6}) {
    host.put_frames(frames);
    EXPECT_EQ(host.flush(), 0);
    // The last frame put has to be coded once the flush returns, even where reordering would
    // otherwise hold it back for frames to come.
    EXPECT_TRUE(host.coded(host.frames_put() - 1));
  }
  EXPECT_EQ(host.flush(), 0) << "nothing to flush";
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(test_host::take_messages(), std::vector<std::string>());
  EXPECT_EQ(referee::check(host.sink.stream, host.recon()), "");
  expect_time_goes_on(host, false);
}

// An abort restarts the session; what was flushed before it isn't lost.
TEST_P(Restarts, GoOnAfterEveryAbort) {
  test_host::take_messages();
  Host host(test_host::make_settings(kHigh, GetParam().clip, GetParam().fields), GetParam().clip);
  ASSERT_EQ(host.init(), 0);
  // The round without losses must come first: both rounds write to one stream, and once frames are
  // lost its times may have gaps for good.
  for (bool lose_frames : {false, true}) {
    for (int frames : {9, 14, 6}) {
      host.put_frames(frames);
      // With `lose_frames` set the flush isn't even called, so the abort meets frames that are
      // still under way.
      EXPECT_TRUE(lose_frames || host.flush() == 0);
      EXPECT_EQ(host.flush(true), 0);
    }
    expect_time_goes_on(host, lose_frames);
  }
  // Two frames behind the last abort show that the session still codes after it, and `done` brings
  // them out.
  host.put_frames(2);
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(test_host::take_messages(), std::vector<std::string>());
  EXPECT_EQ(referee::check(host.sink.stream, host.recon()), "");
  expect_time_goes_on(host, true);
}

INSTANTIATE_TEST_SUITE_P(Streams, Restarts, testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });

// An abort with no frame put must not use up any time: the first frame behind it still gets pts 0.
TEST(Session, BeginsAtTimeZeroBehindAnEarlyAbort) {
  const Clip clip{64, 48};
  Host host(test_host::make_settings(kHigh, clip, {}), clip);
  ASSERT_EQ(host.init(), 0);
  EXPECT_EQ(host.flush(true), 0);
  host.put_frames(1);
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(host.sink.units[0].timestamps().pts, 0);
}

// Every call has its answer in every state, and whatever happens, what was delivered can be decoded.
TEST(Session, TakesCallsInAnyOrder) {
  const Clip clip{64, 48};
  const OutVideoSettings settings =
      test_host::make_settings(kHigh, clip, {{"num_threads", 2}, {"num_parallel_pics", 2}});
  for (unsigned seed = 0; seed < 10; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    Host host(settings, clip);
    ASSERT_TRUE(host.encoder);
    // A model of the session that gives the expected answers. `init` returns 1 if a session is
    // running already; `put` and `flush` return 1 if none is. The bool is compared with these
    // codes as 0 or 1.
    bool running = false;
    for (int call = 0; call < 60; ++call) {
      switch (random() % 8) {
        case 0:
          EXPECT_EQ(host.init(), running) << "a running session stays as it is";
          running = true;
          break;
        case 1:
          EXPECT_EQ(host.flush(), !running);
          break;
        case 2:
          EXPECT_EQ(host.flush(true), !running);
          break;
        case 3:
          // `continue` belongs to the loop over the calls, not to the switch. Half of these draws
          // therefore do nothing, and a session is ended by one call in 16 instead of one in 8,
          // which leaves it time to get into more states.
          if (random() % 2) continue;
          // Ending is answered with 0 in either state, with or without an abort.
          EXPECT_EQ(host.done(random() % 2), 0);
          running = false;
          break;
        default:
          // Draws 4 to 7 end up here, so half of the calls put frames, 0 to 4 at a time.
          for (int frames = random() % 5; frames > 0; --frames) EXPECT_EQ(host.put(), !running);
      }
    }
    if (seed % 3 == 0) continue;  // the instance goes with its session, wherever that stands
    EXPECT_EQ(host.done(), 0);
    // If aborts took every frame there may be no bytes at all, and then there is nothing for the
    // referee to read.
    EXPECT_EQ(host.sink.stream.empty() ? "" : referee::check(host.sink.stream, host.recon()), "");
  }
}

TEST(Session, EndsWhenTheStreamRefusesBytes) {
  const Clip clip;
  const OutVideoSettings settings = test_host::make_settings(kHigh, clip, {});
  Host host(settings, clip);
  host.sink.accept_bytes = 10000;
  test_host::take_messages();
  ASSERT_EQ(host.init(), 0);
  // Which `put` is the first to fail isn't laid down, just that one does before 200 were accepted.
  // From then on `put`, `flush` and `done` each answer 1, but the message is written once.
  int accepted = 0;
  while (accepted < 200 && host.put() == 0) ++accepted;
  EXPECT_LT(accepted, 200);
  EXPECT_EQ(host.put(), 1);
  EXPECT_EQ(host.flush(), 1);
  EXPECT_EQ(host.done(), 1);
  EXPECT_EQ(test_host::take_messages(),
            std::vector<std::string>{"H.264/AVC Error: Unable to transfer data to the output stream."});

  // The instance can be used again.
  host.sink.accept_bytes = -1;
  ASSERT_EQ(host.init(), 0);
  host.put_frames(3);
  EXPECT_EQ(host.done(), 0);
}

}  // namespace
