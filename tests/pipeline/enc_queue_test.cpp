/*
 * Checks how the encoder's queue turns frames with a decided type into numbered pictures.
 * FakeSource serves its frames in the order they were added and records those that come back,
 * while the fixture's next() fetches a context, copies the values of interest and releases it at
 * once. Tests change settings and add frames first and call Init afterwards, because Init derives
 * the coding parameters and marks the frames present at that time as field pairs or not.
 */
#include "pipeline/enc_queue.h"

#include <gtest/gtest.h>

#include <deque>

#include "pipeline/pipeline_support.h"

namespace h264 {
namespace {

struct FakeSource : FrameSource {
  // A deque keeps its elements in place when more are appended, so the pointers handed to the
  // queue stay valid.
  std::deque<SourceFrameData> frames;
  size_t next = 0;
  int depth = 0;
  std::vector<const SourceFrameData*> returned;

  // Frames last two fields each.
  void add(i32 decision, int number, bool idr = false) {
    SourceFrameData& frame = frames.emplace_back();
    frame.info.decision = decision;
    frame.info.number = number;
    frame.info.idr = idr;
    frame.info.reference = decision != kPictureB;
    frame.info.duration = 2;
    frame.info.frame_counter = static_cast<i32>(frames.size()) - 1;
  }

  SourceFrameData* GetFrame(std::vector<LookaheadEntry>& following) override {
    if (next == frames.size()) return nullptr;
    SourceFrameData* frame = &frames[next++];
    // As many empty entries as the look-ahead would hold, fewer near the end: with a depth of 2
    // and one frame left, following gets one.
    following.assign(std::min<size_t>(depth, frames.size() - next), {});
    return frame;
  }
  void ReturnFrame(SourceFrameData* frame) override { returned.push_back(frame); }
  i32 LookaheadDepth() const override { return depth; }
  int PendingCount() override { return static_cast<int>(frames.size() - next); }
};

class EncQueue : public ::testing::Test {
 protected:
  TestCoding coding{32, 32};
  FakeSource source;
  CEncQueue queue{CExtAllacator()};

  void Init(int slots = 1) {
    coding.settings.BFramesCount = 0;
    coding.settings.EncodingBuffering = 0;
    coding.settings.EnableSCD = 1;
    coding.settings.NumThreads = 1;
    coding.derive();
    source.depth = 2;
    // Frames added after this point would miss the setting.
    for (SourceFrameData& frame : source.frames) frame.picture.field_pair = coding.context.field_pictures();
    ASSERT_EQ(queue.Init(coding.context, coding.params.pps, &source, nullptr, slots), 0);
  }

  struct Prepared {
    i32 type;
    u32 flags;
    i32 poc, frame_num, idr_number, removal_delay, pictures_left;
    bool operator==(const Prepared&) const = default;
  };
  Prepared next() {
    EncFrameContext* c = queue.GetFrame(true);
    if (!c) return {-1, 0, 0, 0, 0, 0, 0};
    // The values are copied before the release, after which the queue may use the context again.
    const Prepared p{c->type,         c->flags, c->poc, c->frame_num, c->idr_number, c->cpb_removal_delay,
                     c->pictures_left};
    queue.ReleaseFrame(c);
    return p;
  }
};

TEST_F(EncQueue, NumbersFramesAndBufferingPeriods) {
  coding.settings.CpbRemovalDelay = 7;
  source.add(kPictureI, 0, true);
  source.add(kPictureP, 2);
  source.add(kPictureB, 1);
  source.add(kPictureI, 3);  // without parameter sets: no new buffering period
  source.add(kPictureI, 0, true);
  source.add(kPictureP, 1);
  Init();
  const u32 reference = kPicFrame | kPicReference, idr = reference | kPicIdr | kPicGopStart;
  // The last value counts the picture itself and those in the look-ahead: 3 at a depth of 2, then
  // 2 and 1 as the source runs out. The delay of 7 is the one set above.
  EXPECT_EQ(next(), (Prepared{kPictureI, idr, 0, 0, 0, 7, 3}));
  EXPECT_EQ(next(), (Prepared{kPictureP, reference, 4, 1, 0, 2, 3}));
  EXPECT_EQ(next(), (Prepared{kPictureB, kPicFrame, 2, 2, 0, 4, 3}));
  EXPECT_EQ(next(), (Prepared{kPictureI, reference, 6, 2, 0, 6, 3}));
  // The delay of a new period still counts from the one before.
  EXPECT_EQ(next(), (Prepared{kPictureI, idr, 0, 0, 1, 8, 2}));
  EXPECT_EQ(next(), (Prepared{kPictureP, reference, 2, 1, 1, 2, 1}));
  EXPECT_EQ(next().type, -1);
  EXPECT_EQ(source.returned.size(), source.frames.size());
}

TEST_F(EncQueue, MakesTwoPicturesOfAFieldPair) {
  coding.settings.InterlaceMode = 1;
  coding.settings.TopFieldFirst = 0;
  source.add(kPictureI, 0, true);
  source.add(kPictureP, 1);
  Init();
  const u32 first = kPicBottom | kPicFirstField | kPicReference;
  // Two frames make four pictures, so the last value runs from 4 to 1. Each field adds one to the
  // order count and to the delay, while a pair shares its frame number.
  EXPECT_EQ(next(), (Prepared{kPictureI, first | kPicIdr | kPicGopStart, 0, 0, 0, 0, 4}));
  // Both fields read the same source frame, so it must not go back after the first.
  EXPECT_TRUE(source.returned.empty());
  EXPECT_EQ(next(), (Prepared{kPictureP, kPicTop | kPicReference, 1, 0, 0, 1, 3}));
  EXPECT_EQ(source.returned.size(), 1u);
  EXPECT_EQ(next(), (Prepared{kPictureP, first, 2, 1, 0, 2, 2}));
  EXPECT_EQ(next(), (Prepared{kPictureP, kPicTop | kPicReference, 3, 1, 0, 3, 1}));
}

TEST_F(EncQueue, CodesBothFieldsAsIntraInIntraStreamsAndCyclesTheirIdrNumbers) {
  coding.settings.InterlaceMode = 1;
  coding.settings.MaxIntraPeriod = 1;
  coding.settings.VideoType = 18;
  for (int i = 0; i < 4; ++i) source.add(kPictureI, 0, true);
  Init();
  // The numbers run through 3, 4 and 5 and then start over. Both fields carry their frame's
  // number.
  for (int idr_number : {3, 4, 5, 3})
    for (int field = 0; field < 2; ++field) {
      const Prepared p = next();
      EXPECT_EQ(p.type, kPictureI);
      EXPECT_EQ(p.idr_number, idr_number);
      // Both fields are intra, yet just the first is an IDR picture.
      EXPECT_EQ((p.flags & kPicIdr) != 0, field == 0);
    }
}

TEST_F(EncQueue, FetchesAPairOnlyWithRoomForBothFields) {
  coding.settings.InterlaceMode = 1;
  source.add(kPictureI, 0, true);
  source.add(kPictureP, 1);
  Init(2);  // three contexts
  EncFrameContext* first = queue.GetFrame(true);
  EncFrameContext* second = queue.GetFrame(true);
  ASSERT_TRUE(first && second);
  // The first pair holds two of the three contexts. One is left, too few for the next pair, so the
  // queue returns nothing and leaves the frame with the source.
  EXPECT_EQ(queue.GetFrame(true), nullptr);
  EXPECT_EQ(source.PendingCount(), 1);
  // Now two contexts are free, and the second pair can be fetched.
  queue.ReleaseFrame(first);
  EXPECT_NE(queue.GetFrame(true), nullptr);
}

}  // namespace
}  // namespace h264
