// The place of compressed frames in display order, as their order counts tell it.
#include "reencode/frames.h"

#include <gtest/gtest.h>

namespace h264 {
namespace {

struct Sequence {
  i32 width;        // another one makes another stream
  bool idr;         // or an I picture at which a stream is entered
  i32 first, step;  // order counts: with a step of 1, the fields of a frame share theirs
  bool fields = false;
};

// In decoding order; two B pictures go before each reference.
constexpr i32 kPlaces[] = {0, 3, 1, 2, 6, 4, 5};

void expect_places(FrameDescriber& describer, const Sequence& sequence) {
  SpsValues sps{};
  sps.frame_mbs_only_flag = 1;
  sps.log2_max_pic_order_cnt_lsb_minus4 = 12;
  sps.pic_width_in_mbs_minus1 = sequence.width - 1;
  const PpsRecord pps{};
  for (i32 i = 0; i < std::ssize(kPlaces); ++i) {
    ReencodedFrame frame;
    for (i32 second = 0; second <= sequence.fields; ++second) {
      ReencodeSliceHeader header{};
      header.sps = &sps;
      header.pps = &pps;
      header.nal = {kPlaces[i] % 3 == 0, i || second || !sequence.idr ? kNalSlice : kNalIdrSlice};
      header.field_pic_flag = sequence.fields;
      header.bottom_field_flag = second;
      header.pic_order_cnt_lsb = sequence.first + sequence.step * kPlaces[i] + (second && sequence.step == 2);
      const SlicePlace place = second ? SlicePlace::kSecondField : SlicePlace::kNewPicture;
      describer.add_picture({{}, header, nullptr, place, i, 0}, frame);
    }
    EXPECT_EQ(frame.display_lead, 2 * (kPlaces[i] - i)) << "picture " << i;
    if (i > 0) {
      EXPECT_EQ(frame.waiting, i % 3 != 0) << "picture " << i;
    }
  }
}

TEST(FramesInDisplayOrder, CountsMayRiseBy1Or2) {
  const std::vector<Sequence> kStreams[] = {
      {{4, true, 0, 2}, {4, true, 0, 2}},
      {{4, true, 0, 1}, {4, true, 0, 1}, {5, true, 0, 2}, {4, true, 0, 1}},
      {{4, false, 100, 1}},
      {{4, false, 100, 2}, {4, true, 0, 2}},
      {{4, true, 0, 1, true}, {5, true, 0, 2, true}},
      {{4, false, 101, 1, true}},
      {{4, false, 101, 2, true}},
  };
  for (const std::vector<Sequence>& stream : kStreams) {
    FrameDescriber describer;
    for (const Sequence& sequence : stream) {
      SCOPED_TRACE(testing::Message()
                   << "stream " << &stream - kStreams << ", sequence " << &sequence - stream.data());
      expect_places(describer, sequence);
    }
  }
}

i32 waiting_at(FrameDescriber& describer, i32 i, i32 order_count, u32 tag, i32 level = 30) {
  SpsValues sps{};
  sps.level_idc = level;
  sps.log2_max_pic_order_cnt_lsb_minus4 = 4;
  sps.frame_mbs_only_flag = 1;
  static constexpr PpsRecord kPps{};
  ReencodeSliceHeader header{};
  header.sps = &sps;
  header.pps = &kPps;
  header.nal = {true, i ? kNalSlice : kNalIdrSlice};
  header.pic_order_cnt_lsb = order_count;
  InputUnit unit{};
  unit.tag = tag;
  ReencodedFrame frame;
  describer.add_picture({unit, header, nullptr, SlicePlace::kNewPicture, i, 0}, frame);
  return frame.waiting;
}

// Counts that are all even at first may still rise by 1. Whether frames are to lead an IDR picture is learned
// from the sequence before it.
TEST(FramesInDisplayOrder, TellHowManyWaitForOneToCome) {
  struct {
    i32 step;
    std::vector<i32> places, waiting;
    i32 first_waiting;  // in the second sequence
  } const streams[] = {{1, {0, 4, 2, 1, 3}, {1, 1, 2, 1, 0}, 0},
                       {2, {0, 4, 2, 1, 3}, {1, 1, 2, 1, 0}, 0},
                       {2, {2, 0, 1, 3}, {1, 2, 0, 0}, 1}};
  for (const auto& stream : streams)
    for (const u32 pause : {0, 100}) {  // behind the first picture
      FrameDescriber describer;
      for (const i32 sequence : {0, 1})
        for (i32 i = 0; i < std::ssize(stream.places); ++i)
          EXPECT_EQ(waiting_at(describer, i, stream.step * stream.places[i],
                               2 * stream.places[i] + (i ? pause : 0)),
                    sequence && i == 0 ? stream.first_waiting : stream.waiting[i])
              << "stream " << &stream - streams << ", pause " << pause << ", sequence " << sequence
              << ", picture " << i;
    }
}

// That the sequence before had no B pictures that lead it tells nothing of another stream.
TEST(FramesInDisplayOrder, AnotherStreamMayBeLed) {
  FrameDescriber describer;
  for (i32 i = 0; i < 3; ++i) waiting_at(describer, i, 2 * i, 2 * i);
  EXPECT_EQ(waiting_at(describer, 0, 0, 6), 0);
  EXPECT_EQ(waiting_at(describer, 0, 0, 8, 31), 1);
}

// The host may take twice the time for each: an odd count would have come by now.
TEST(FramesInDisplayOrder, NoneWaitsInASlowStream) {
  FrameDescriber describer;
  i32 waiting = 0;
  for (i32 i = 0; i < 20; ++i) waiting = waiting_at(describer, i, 2 * i, 4 * i);
  EXPECT_EQ(waiting, 0);
}

// Those that nothing refers to take the frame_num of the next reference: their counts lie closer together.
TEST(FramesInDisplayOrder, CountsByFrameNumNeedNotRiseEvenly) {
  SpsValues sps{};
  sps.frame_mbs_only_flag = 1;
  sps.pic_order_cnt_type = 2;
  const PpsRecord pps{};
  FrameDescriber describer;
  i32 frame_num = 0;
  for (i32 i = 0; i < 9; ++i) {
    const bool reference = i % 3 != 2;
    ReencodeSliceHeader header{};
    header.sps = &sps;
    header.pps = &pps;
    header.nal = {reference, i ? kNalSlice : kNalIdrSlice};
    header.frame_num = frame_num;
    frame_num += reference;
    ReencodedFrame frame;
    describer.add_picture({{}, header, nullptr, SlicePlace::kNewPicture, i, 0}, frame);
    EXPECT_EQ(frame.display_lead, 0) << "picture " << i;
  }
}

}  // namespace
}  // namespace h264
