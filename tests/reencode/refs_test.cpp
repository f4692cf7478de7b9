// Order counts, marking and lists on sequences of headers, worked out by hand from clause 8.2.
#include <gtest/gtest.h>

#include "reencode/refs/ref_lists.h"
#include "reencode/syntax/picture_boundary.h"

namespace h264 {
namespace {

using Marking = std::vector<MarkingCommand>;
using Modifications = std::vector<std::pair<ListModification, int>>;

// The order of the members matters: the tests fill them by position, so {3, 20, kFrame, true,
// false, {...}} is a reference picture, not IDR, with marking commands.
struct Picture {
  int frame_num = 0;
  int lsb = 0;
  PictureStructure structure = kFrame;
  bool reference = true, idr = false;
  Marking marking = {};
};

// Holds one decoder state per test. decode() moves `order` and `refs` on by a picture, while
// lists() asks about a next picture and leaves both as they are.
class References : public testing::Test {
 protected:
  // The lsb has 2 + 4 = 6 bits and wraps at 64. frame_num stays at 4 bits and wraps at 16, unless
  // a test says otherwise.
  References() {
    sps.max_num_ref_frames = 4;
    sps.log2_max_pic_order_cnt_lsb_minus4 = 2;
  }

  // The header points to the fixture's sps, so a test has to set its sps values before it decodes.
  // The marking commands must fit into h.marking, since the copy checks no bounds.
  ReencodeSliceHeader header(const Picture& p) const {
    ReencodeSliceHeader h;
    h.sps = &sps;
    h.nal = {p.reference, p.idr ? kNalIdrSlice : kNalSlice};
    h.frame_num = p.frame_num;
    h.pic_order_cnt_lsb = p.lsb;
    h.field_pic_flag = p.structure != kFrame;
    h.bottom_field_flag = p.structure == kBottomField;
    std::ranges::copy(p.marking, h.marking);
    return h;
  }

  // Pictures are known by their frame_num. Returns the order count.
  int decode(const Picture& p) {
    // The order count comes first because the current picture is entered with it, and marking
    // comes last because its commands can turn to that picture. The returned count is the one from
    // before marking: a picture with operation 5 still gives 84 below, not 0.
    const ReencodeSliceHeader h = header(p);
    const OrderCounts counts = reencode_decode_poc(order, h);
    reencode_set_current_picture(refs, h, counts, p.frame_num);
    reencode_mark_references(refs, h);
    return counts.of(p.structure);
  }
  void decode_pair(int frame_num, int lsb) {
    decode({frame_num, lsb, kTopField});
    decode({frame_num, lsb + 1, kBottomField});
  }

  // The lists of a next picture: "7 6t L5b -" names a frame, a top field, a long-term bottom field and
  // nothing.
  std::string lists(const Picture& p, SliceType type, int count, const Modifications& commands = {}) const {
    ReencodeSliceHeader h = header(p);
    h.slice_type = type;
    std::ranges::fill(h.num_ref_idx_active_minus1, count - 1);
    auto& m = h.modification[0];
    m.flag = !commands.empty();
    // Commands go to list 0 alone. The end mark needs one more place than there are commands.
    for (size_t i = 0; i < commands.size(); ++i) std::tie(m.idc[i], m.value[i]) = commands[i];
    m.idc[commands.size()] = kEndOfModifications;
    // Copies take the next picture, so several lists can be asked for in a row without decoding
    // anything.
    ReencodePocState state = order;
    ReencodeRefContext current = refs;
    reencode_set_current_picture(current, h, reencode_decode_poc(state, h), p.frame_num);
    ReencodeRefLists built;
    reencode_init_ref_lists(current, h, built);
    std::string text;
    // A P slice has no entries in list 1, so its text has no bar.
    for (int l = 0; l < 2; ++l)
      for (int i = 0; i < built.count[l]; ++i) text += (i ? " " : l ? " | " : "") + name(built.entry[l][i]);
    return text;
  }

  static std::string name(const ReencodeRefListEntry& e) {
    // Indexed by the structure's value: 1 is a top field, 2 a bottom field and 3 a frame.
    constexpr const char* kFields[] = {"", "t", "b", ""};
    if (e.picture == kNoPicture) return "-";
    return (e.long_term ? "L" : "") + std::to_string(e.picture) + kFields[e.structure];
  }

  SpsValues sps{};
  ReencodePocState order;
  ReencodeRefContext refs;
};

TEST_F(References, CountsFromLsbWrapBothWaysAndRestartAfterOperation5) {
  EXPECT_EQ(decode({.idr = true}), 0);
  EXPECT_EQ(decode({1, 32}), 32);
  // From lsb 32 to 0 is a step back by half of 64, which counts as a wrap forwards: 64 + 0.
  EXPECT_EQ(decode({2, 0}), 64);
  // 40 is more than 32 above the last lsb, so it belongs to the cycle before. As this isn't a
  // reference picture, the next count still starts from 64: 64 + 20 = 84.
  EXPECT_EQ(decode({3, 40, kFrame, false}), 40);
  EXPECT_EQ(decode({3, 20, kFrame, true, false, {{kUnmarkAll}}}), 84);
  // After operation 5 the picture counts as frame_num 0 and order count 0, though its name here
  // stays 3. So frame_num 1 follows without a gap, and lsb 62 lies just before it: 62 - 64 = -2.
  EXPECT_EQ(lists({1, 2}, kSliceP, 2), "3 -");
  EXPECT_FALSE(has_frame_num_gap(order, header({1})));
  EXPECT_TRUE(has_frame_num_gap(order, header({4})));
  EXPECT_EQ(decode({1, 62}), -2);
}

TEST_F(References, CountsFromACycleAndFromFrameNum) {
  sps.num_ref_frames_in_pic_order_cnt_cycle = 2;
  sps.offset_for_ref_frame[0] = 300;
  sps.offset_for_ref_frame[1] = 4;
  sps.offset_for_non_ref_pic = -2;
  sps.offset_for_top_to_bottom_field = 1;
  // In type 1 a cycle adds 300 + 4 = 304. The fourth picture wraps to frame_num 16: seven cycles
  // and both offsets give 7 * 304 + 304 = 2432. The bottom field after it gives 8 * 304 + 300 + 1
  // = 2733. In type 2 the count is twice the frame number, less one for the picture that isn't a
  // reference.
  for (const auto& [type, expected] :
       {std::pair(1, std::array{0, 300, 298, 2432, 2733}), {2, {0, 2, 3, 32, 34}}}) {
    sps.pic_order_cnt_type = type;
    // Braces are evaluated from left to right, so the pictures are decoded in this order. The IDR
    // picture restarts the state that the other type left.
    const std::array counts = {decode({.idr = true}), decode({1}), decode({2, 0, kFrame, false}), decode({0}),
                               decode({1, 0, kBottomField})};
    EXPECT_EQ(counts, expected);
  }
}

TEST_F(References, FramesSlideOutAndAreReorderedAcrossTheWrapOfFrameNum) {
  for (int n : {12, 13, 14, 15, 0}) decode({n});
  EXPECT_FALSE(is_referenced(refs, 12));
  // Seen from frame_num 1, the frames 15, 14 and 13 count as -1, -2 and -3, so 0 comes first.
  EXPECT_EQ(lists({1}, kSliceP, 5), "0 15 14 13 -");
  // The value is the distance less one: 1 - 4 = -3 is frame 13.
  EXPECT_EQ(lists({1}, kSliceP, 2, {{kSubtractPicNum, 3}}), "13 0");
  // Each command goes on from the picture number before it. Adding 16 to 15 comes round to 15
  // again, and adding 1 leads to 0.
  EXPECT_EQ(lists({1}, kSliceP, 5, {{kSubtractPicNum, 1}, {kAddPicNum, 15}, {kAddPicNum, 0}}),
            "15 15 0 14 13");
  // 1 + 5 = 6 stands for 6 - 16 = -10, which no frame has.
  EXPECT_EQ(lists({1}, kSliceP, 3, {{kAddPicNum, 4}}), "- 0 15");
}

TEST_F(References, BListsGoByOrderCountAndNeverBeginAlike) {
  decode({0, 4});
  decode({1, 8});
  // Both lists would be "1 0", so the first two entries of list 1 change places, and that happens
  // before it is cut to one entry.
  EXPECT_EQ(lists({2, 10}, kSliceB, 1), "1 | 0");
  decode({2, 16});
  decode({3, 12});
  EXPECT_EQ(lists({4, 10}, kSliceB, 4), "1 0 3 2 | 3 2 1 0");
}

TEST_F(References, FieldsTakeTurnsAndAreMarkedOneByOne) {
  decode_pair(0, 0);
  decode_pair(1, 8);
  decode({2, 4, kTopField});
  // Frames go from the newest to the oldest, and the fields are picked in turns starting with the
  // current parity. Frame 2 has no bottom field yet, so 1b leads; once the bottom fields run out,
  // the remaining top fields follow.
  EXPECT_EQ(lists({2, 5, kBottomField}, kSliceP, 5), "1b 2t 0b 1t 0t");
  EXPECT_EQ(lists({2, 5, kBottomField}, kSliceB, 5), "0b 2t 1b 0t 1t | 1b 1t 0b 2t 0t");

  // CurrPicNum is 5: the top field of frame 1 goes, both fields of frame 0 become long-term.
  decode({2,
          5,
          kBottomField,
          true,
          false,
          {{kUnmarkShortTerm, 2}, {kMakeLongTerm, 3, 0, 1}, {kMakeLongTerm, 4, 0, 1}}});
  EXPECT_EQ(lists({3, 12, kTopField}, kSliceP, 5), "2t 2b 1b L0t L0b");
  // For a top field, long-term number 2 * 1 + 1 = 3 is the top field at index 1, and 2 is the
  // bottom field.
  EXPECT_EQ(lists({3, 12, kTopField}, kSliceP, 2, {{kTakeLongTerm, 2}}), "L0b 2t");
  // Frame 1 has lost its top field, so a frame can't refer to it.
  EXPECT_EQ(lists({3, 12}, kSliceP, 3), "2 L0 -");

  decode({3, 12, kTopField, true, false, {{kUnmarkLongTerm, 0, 3}, {kMarkCurrentLongTerm, 0, 0, 0}}});
  // Frame 3 took long-term index 0 and frame 0 has index 1, but the turns start with a bottom
  // field, which frame 3 doesn't have yet.
  EXPECT_EQ(lists({3, 13, kBottomField}, kSliceP, 5), "2b 2t 1b L0b L3t");
  // The limit leaves index 0 alone, so frame 0 goes. The second field takes the same index as the
  // first and completes the pair.
  decode({3, 13, kBottomField, true, false, {{kLimitLongTerm, 0, 0, 0, 1}, {kMarkCurrentLongTerm, 0, 0, 0}}});
  EXPECT_EQ(lists({4, 16, kTopField}, kSliceP, 6), "2t 2b 1b L3t L3b -");
}

TEST_F(References, AStreamThatKeepsTooManyFramesLosesTheOldest) {
  sps.max_num_ref_frames = 16;
  sps.log2_max_frame_num_minus4 = 4;
  // A marking command replaces the sliding window, and this one finds no long-term picture to
  // drop. Without a bound of its own the marking would keep all 20 frames; with 16 allowed, 4 to
  // 19 remain.
  for (int n = 0; n < 20; ++n) decode({n, 0, kFrame, true, false, {{kUnmarkLongTerm}}});
  EXPECT_FALSE(is_referenced(refs, 3));
  EXPECT_TRUE(is_referenced(refs, 4));
}

TEST_F(References, PicturesAndPairsBeginByTheirHeaders) {
  using enum SlicePlace;
  // Equal headers are one picture until macroblock 0 comes a second time. Fields pair up when
  // their parities differ, their frame numbers agree and both or neither are references. In the
  // last pair operation 5 turned frame_num 3 into 0, so the second field has 0.
  const struct {
    Picture picture;
    int first_mb;
    SlicePlace place;
  } slices[] = {
      {{0, 0, kTopField, true, true}, 0, kNewPicture},
      {{0, 1, kBottomField}, 0, kSecondField},
      {{0, 1, kBottomField}, 7, kSamePicture},
      {{1, 4, kTopField}, 0, kNewPicture},
      {{2, 8, kBottomField}, 3, kNewPicture},  // the field before stays alone, and the first slice is late
      {{2, 8, kBottomField}, 0, kSamePicture},
      {{2, 9, kTopField, false}, 0, kNewPicture},
      {{2, 9, kTopField, false}, 0, kNewPicture},
      {{2, 10, kBottomField, false}, 0, kSecondField},
      {{2, 11, kTopField, false}, 0, kNewPicture},
      {{3, 12, kTopField, true, false, {{kUnmarkAll}}}, 0, kNewPicture},
      {{0, 1, kBottomField}, 0, kSecondField},
  };
  PictureBoundary boundary;
  for (const auto& slice : slices) {
    ReencodeSliceHeader h = header(slice.picture);
    h.first_mb_in_slice = slice.first_mb;
    EXPECT_EQ(boundary.add(h), slice.place) << "slice " << &slice - slices;
  }
}

}  // namespace
}  // namespace h264
