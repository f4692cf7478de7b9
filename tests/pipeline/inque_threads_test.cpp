// The queue between two threads: what comes out depends on the frames alone, and nobody waits for ever.
#include <gtest/gtest.h>

#include <chrono>
#include <random>

#include "pipeline/inque_support.h"

namespace h264 {
namespace {

void sleep_us(int microseconds) { std::this_thread::sleep_for(std::chrono::microseconds(microseconds)); }

void use_everything(EncSettings& s) {
  s.EnableSCD = s.AdaptiveB = s.BFramesReference = s.PyramidCoding = 1;
  s.BFramesCount = 3;
  s.MaxIntraPeriod = 9;
  s.IDRPeriod = 2;
  s.WeightedPred = 1;
  s.MaskingStrengthLuma = 20;
  s.MaskingStrengthCplx = -50;
  s.RCMode = static_cast<i32>(RateMode::Vbr);
  s.FGOStrength = 50;
}

TEST(InputQueue, IsDeterministic) {
  struct {
    int threads, host_pause, encoder_pause;
  } const cases[] = {{1, 0, 0}, {1, 2000, 0}, {1, 0, 2000}, {4, 0, 0}};
  std::string expected;
  for (const auto& c : cases) {
    InputRun run;
    use_everything(run.coding.settings);
    run.threads = c.threads;
    run.Init(2);
    run.StartEncoder(2, [&](SourceFrameData&) { sleep_us(c.encoder_pause); });
    for (int i = 0; i < 30; ++i) {
      sleep_us(c.host_pause);
      EXPECT_EQ(0, run.Put(i));
    }
    run.queue.Drain();
    run.StopEncoder();
    if (expected.empty()) expected = run.details;
    EXPECT_EQ(expected, run.details);
  }
}

// With every kind of group and any number of pictures in coding the host never runs out of frames that the
// encoder waits for.
TEST(InputQueue, NeverStarves) {
  for (int b = 0; b <= 7; ++b)
    for (const int flags : {0, 1, 3, 4, 8, 12, 15}) {
      for (const int in_flight : {1, 4}) {
        InputRun run;
        EncSettings& s = run.coding.settings;
        s.BFramesCount = b;
        s.BFramesReference = flags & 1;
        s.PyramidCoding = (flags & 2) && b >= 3;
        s.EnableSCD = (flags & 4) != 0;
        s.LeadingBFrames = (flags & 8) != 0;
        s.MaxIntraPeriod = 11;
        run.Init(in_flight);
        int frames = 0;
        run.StartEncoder(in_flight, [&](SourceFrameData&) { ++frames; });
        for (int i = 0; i < 40; ++i) run.Put(i);
        run.queue.Drain();
        run.StopEncoder();
        EXPECT_EQ(40, frames) << b << " B frames, flags " << flags;
      }
    }
}

// A host that flushes, aborts and restarts as it likes, beside encoders of every speed. Every frame that was
// flushed has come out once.
TEST(InputQueue, SurvivesAnyHost) {
  std::minstd_rand random(5);
  const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
  for (int run_number = 0; run_number < 12; ++run_number) {
    InputRun run;
    use_everything(run.coding.settings);
    run.coding.settings.BFramesCount = below(8);
    run.threads = 1 + below(16);
    const int in_flight = 1 + below(4), encoder_pause = below(2) * 300, host_pause = below(2) * 300;
    run.Init(in_flight);
    std::atomic<int> coded = 0;
    const auto work = [&](SourceFrameData&) {
      ++coded;
      sleep_us(encoder_pause);
    };
    run.StartEncoder(in_flight, work);
    int put = 0;
    for (int step = 0; step < 60; ++step) {
      const int action = below(20);
      if (action == 0) {
        run.queue.Drain();
        EXPECT_EQ(put, coded);
        EXPECT_EQ(0, run.queue.PendingCount());
      } else if (action == 1) {
        run.StopEncoder();
        EXPECT_EQ(-1, run.Put(step));
        ASSERT_EQ(0, run.queue.Start(0));
        put = coded = 0;
        run.StartEncoder(in_flight, work);
      } else {
        EXPECT_EQ(0, run.Put(step));
        ++put;
        sleep_us(host_pause);
      }
    }
    if (run_number % 2) run.queue.Drain();
    run.StopEncoder();
  }
}

// A host without threads of its own to spare gets each frame back before put-frame returns; the scene-change
// test holds one back.
TEST(InputQueue, WaitsForSynchronousHosts) {
  for (const int held : {0, 1}) {
    InputRun run;
    EncSettings& s = run.coding.settings;
    s.DetachThreads = 0;
    s.EnableSCD = held;
    s.BFramesReference = 1;
    s.MaxIntraPeriod = 4;
    s.WriteEOS = 2;
    run.Init();
    EXPECT_EQ(0, run.queue.LookaheadDepth());
    std::atomic<int> coded = 0;
    std::vector<i32> marked;
    run.StartEncoder(1, [&](SourceFrameData& f) {
      if (f.picture.end_before) marked.push_back(f.info.frame_counter);
      sleep_us(500);
      ++coded;
    });
    for (int i = 0; i < 10; ++i) {
      run.Put(i);
      EXPECT_EQ(i + 1 - held, coded);
    }
    run.queue.Drain();
    run.StopEncoder();
    EXPECT_EQ((std::vector<i32>{4, 8}), marked);
  }
}

}  // namespace
}  // namespace h264
