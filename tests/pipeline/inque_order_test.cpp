// What comes out of the input queue: coding order, roles, numbers and times.
#include <gtest/gtest.h>

#include <cmath>

#include "pipeline/inque_support.h"

namespace h264 {
namespace {

// `tune` runs on top of the plain settings that InputRun sets up, so a case names only what it
// changes. `order` is compared as text with InputRun::order, where each frame adds its type, its
// frame counter and a space, so an expected string ends in a space too.
struct OrderCase {
  const char* name;
  int frames;
  void (*tune)(EncSettings&);
  const char* order;
};

// GoogleTest finds this by its name and prints the case's name on a failure instead of the raw
// bytes of the struct.
void PrintTo(const OrderCase& c, std::ostream* out) { *out << c.name; }

class FrameOrder : public testing::TestWithParam<OrderCase> {};

TEST_P(FrameOrder, IsCodingOrder) {
  InputRun run;
  // The settings must change before Init, which derives the coding parameters and the queue's
  // configuration from them.
  GetParam().tune(run.coding.settings);
  run.Init();
  run.Run(GetParam().frames);
  EXPECT_EQ(GetParam().order, run.order);
}

// In TwoB, frame 3 is coded before 1 and 2, which lie between it and frame 0; of the last group
// only 7 and 8 exist, so 8 becomes the P frame. In KeyFrames the key frames are 0, 2, 4 and 6, and
// each third one is an IDR picture: 0 and 6. With leading B frames the key frame still counts as
// 0, so the eight frames put in run from -2 to 5.
const OrderCase kOrderCases[] = {
    {"OnlyP", 4, [](EncSettings&) {}, "I0 P1 P2 P3 "},
    {"TwoB", 9, [](EncSettings& s) { s.BFramesCount = 2; }, "I0 P3 B1 B2 P6 B4 B5 P8 B7 "},
    {"Pyramid3", 9, [](EncSettings& s) { s.BFramesCount = 3, s.BFramesReference = s.PyramidCoding = 1; },
     "I0 P4 R2 B1 B3 P8 R6 B5 B7 "},
    {"Pyramid7", 9, [](EncSettings& s) { s.BFramesCount = 7, s.BFramesReference = s.PyramidCoding = 1; },
     "I0 P8 R4 R2 B1 B3 R6 B5 B7 "},
    {"Flat5", 7, [](EncSettings& s) { s.BFramesCount = 5, s.BFramesReference = 1; }, "I0 P6 R3 B1 B2 B4 B5 "},
    // Fewer held frames than a whole group keep their order, each with the role of its place.
    {"Flat5CutShort", 4, [](EncSettings& s) { s.BFramesCount = 5, s.BFramesReference = 1; }, "I0 P3 B1 B2 "},
    {"KeyFrames", 7, [](EncSettings& s) { s.MaxIntraPeriod = 2, s.IDRPeriod = 3; }, "I0 P1 K2 P3 K4 P5 I6 "},
    {"OnlyTheFirstKeyIsIdr", 5, [](EncSettings& s) { s.MaxIntraPeriod = 2, s.IDRPeriod = 0; },
     "I0 P1 K2 P3 K4 "},
    {"IdrClosesGroup", 8, [](EncSettings& s) { s.MaxIntraPeriod = 5, s.BFramesCount = 2; },
     "I0 P3 B1 B2 P4 I5 P7 B6 "},
    {"LeadingPictures", 8,
     [](EncSettings& s) { s.MaxIntraPeriod = 5, s.BFramesCount = 2, s.LeadingBFrames = 1; },
     "I0 B-2 B-1 P3 B1 B2 I5 B4 "},
    {"LeadingPicturesAlone", 2, [](EncSettings& s) { s.BFramesCount = 2, s.LeadingBFrames = 1; }, "I-1 B-2 "},
};

// The case names become part of the test names, so they must be unique and free of spaces and
// punctuation.
INSTANTIATE_TEST_SUITE_P(InputQueue, FrameOrder, testing::ValuesIn(kOrderCases),
                         [](const auto& info) { return std::string(info.param.name); });

// A cut makes a key frame, a single odd frame doesn't, and nothing does too soon after the last one.
TEST(InputQueue, FindsCuts) {
  // Wide shapes: flat within a block, and nowhere the same in both scenes.
  const Scene first = [](int frame, int x, int y) {
    return 128 + static_cast<int>(100 * std::sin((x + frame) / 11.0) * std::cos(y / 9.0));
  };
  const Scene second = [](int frame, int x, int y) {
    return 128 + static_cast<int>(100 * std::cos((x - y + frame) / 7.0));
  };
  // Shows the second scene from frame `from` up to, but not including, `to`. In the first call
  // below, the cut at frame 4 comes four frames after the last key frame, which satisfies an
  // interval of 3; with an interval of 5 it comes too early and stays a P frame.
  const auto order = [&](int from, int to, int min_interval) {
    InputRun run;
    run.coding.settings.EnableSCD = 1;
    run.coding.settings.MinIntraPeriod = min_interval;
    run.scene = [=](int frame, int x, int y) {
      return frame >= from && frame < to ? second(frame, x, y) : first(frame, x, y);
    };
    run.Init();
    run.Run(8);
    return run.order;
  };
  EXPECT_EQ("I0 P1 P2 P3 I4 P5 P6 P7 ", order(4, 99, 3));
  EXPECT_EQ("I0 P1 P2 P3 P4 P5 P6 P7 ", order(4, 99, 5));
  // Only frame 4 differs here and frame 5 is back in the first scene, so it takes a look past the
  // change to tell it from a cut.
  EXPECT_EQ("I0 P1 P2 P3 P4 P5 P6 P7 ", order(4, 5, 3));
}

TEST(InputQueue, FollowsTheHostsKeyPoints) {
  InputRun run;
  run.coding.settings.BFramesCount = 2;
  // With ten key frames from one IDR picture to the next, the period can't add an IDR picture in
  // this short run; I5 and I6 come from the forced codes alone.
  run.coding.settings.IDRPeriod = 10;
  run.Init();
  run.StartEncoder();
  for (int i = 0; i < 10; ++i)
    run.Put(i, [i](FrameDescriptor& d) {
      // The chapter at 2 leaves its group open, so B1 is coded after K2 although it is shown
      // before it. The IDR picture at 5 closes the group before it, so frame 4 turns into a P
      // frame.
      d.forced_code = i == 2   ? FrameKind::Chapter
                      : i == 5 ? FrameKind::ChapterIdr
                      : i == 6 ? FrameKind::ForcedIdr
                               : FrameKind::Normal;
    });
  run.queue.Drain();
  run.StopEncoder();
  EXPECT_EQ("I0 K2 B1 P4 B3 I5 I6 P9 B7 B8 ", run.order);
}

// Without IDR pictures for months, one comes before order counts and removal delays leave their 32 bits. A
// frame lasts for up to six fields.
TEST(InputQueue, BeginsAnewBeforeCountsRunOut) {
  const SourceQueueConfig config;
  GroupCounters group;
  group.Reset(config);
  src_frame_c frame;
  // The steps of 2^24 frames lead up to 2^33, far past 32 bits, with the same group counters
  // passed to each call.
  for (i64 number = 0; number < i64{1} << 33; number += 1 << 24) {
    frame.info.frame_counter = number;
    key_decision(frame, group, config);
    ASSERT_GE(frame.info.number, 0);
    // The highest number that passes is 357913941, as six times that is just below 2^31. The
    // product is taken in 64 bits so that the check itself can't overflow.
    ASSERT_LE(i64{6} * frame.info.number, INT32_MAX);
  }
}

TEST(InputQueue, MarksTheEndOfASequence) {
  InputRun run;
  run.coding.settings.WriteEOS = 2;
  run.coding.settings.MaxIntraPeriod = 4;
  run.coding.settings.BFramesCount = 2;
  run.Init();
  // The encoder's thread fills this without a lock; it may be read only after StopEncoder has
  // joined that thread.
  std::vector<i32> last;
  run.StartEncoder(1, [&](SourceFrameData& f) {
    if (f.picture.end_of_sequence) last.push_back(f.info.frame_counter);
  });
  for (int i = 0; i < 10; ++i) run.Put(i);
  run.queue.Drain();
  run.StopEncoder();
  EXPECT_EQ("I0 P3 B1 B2 I4 P7 B5 B6 I8 P9 ", run.order);
  // The mark is on the last frame in coding order before the next IDR picture, not the last one
  // shown: B2 before I4 although P3 is shown later, and B6 before I8.
  EXPECT_EQ((std::vector<i32>{2, 6}), last);
}

TEST(InputQueue, CountsPulldownInFields) {
  struct {
    i32 mode, top_first;
    std::vector<i32> pic_structs, durations;
  } const cases[] = {{0, 1, {0, 0, 0, 0}, {2, 2, 2, 2}},
                     {1, 1, {3, 5, 4, 6}, {2, 3, 2, 3}},
                     {2, 0, {6, 3, 5, 4}, {3, 2, 3, 2}},
                     {4, 1, {7, 8, 7, 8}, {4, 6, 4, 6}}};
  for (const auto& c : cases) {
    InputRun run;
    run.coding.settings.PulldownMode = c.mode;
    run.coding.settings.TopFieldFirst = c.top_first;
    run.Init();
    int frames = 0;
    // Without B frames the coding order is the display order, so the sum of the durations so far
    // is the time of the next frame. In mode 1 the frames start at 0, 2, 5 and 7.
    i32 time = 0;
    run.StartEncoder(1, [&](SourceFrameData& frame) {
      EXPECT_EQ(c.pic_structs[frames], frame.info.pic_struct);
      EXPECT_EQ(c.durations[frames++], frame.info.duration);
      EXPECT_EQ(time, frame.info.presentation_time);
      time += frame.info.duration;
    });
    for (int i = 0; i < 4; ++i) run.Put(i);
    run.queue.Drain();
    run.StopEncoder();
    EXPECT_EQ(4, frames);
  }
}

// The output adds the host's offset to every time. Times go on from session to session, the decoding times
// too.
TEST(InputQueue, TimesGoOnAfterRestarts) {
  constexpr i32 kHostOffset = 6;
  InputRun run;
  run.coding.settings.BFramesCount = 2;
  run.Init();
  // Both counters start one frame, or two fields, too low because the checks below add 2 before
  // they compare; the first expected time is 6.
  i32 shown = kHostOffset - 2, decoded = shown, last_reference = 0;
  for (int session = 0; session < 4; ++session) {
    if (session > 0) {
      // Init has opened the queue for the first session; later ones must reopen it after the abort
      // in StopEncoder. The last reference is frame 4 of five, at time 14 in the first session, so
      // the next session begins at 16.
      ASSERT_EQ(0, run.queue.Start(last_reference));
    }
    std::vector<i32> times;
    run.StartEncoder(1, [&](SourceFrameData& f) {
      times.push_back(f.info.presentation_time + f.time_base);
      if (f.info.reference) last_reference = times.back();
      EXPECT_EQ(decoded += 2, f.analysis->decode_time + f.time_base);
    });
    for (int i = 0; i < 5; ++i) run.Put(i, [&](FrameDescriptor& d) { d.field_offset = kHostOffset; });
    run.queue.Drain();
    run.StopEncoder();
    // Frames arrive in coding order, so their display times need sorting before they can be
    // compared with a steady step of 2. The decoding times already rise by 2 in coding order.
    std::sort(times.begin(), times.end());
    for (const i32 time : times) EXPECT_EQ(shown += 2, time);
  }
}

}  // namespace
}  // namespace h264
