/*
 * Runs random coding orders through the decoded picture buffer and compares the result with a
 * separate model of a decoder. Session acquires a picture, sets up its references, prepares a
 * slice header from the same context and hands that header to DecoderReferences; both reference
 * lists must agree before the picture is stored. The last test leaves Session aside and drives the
 * buffer directly, checking that a newly acquired frame is neither still in flight nor still
 * referred to. The loop index seeds the generator, so the seed printed with a failure is enough to
 * replay it.
 */
#include "pipeline/dpb.h"

#include <gtest/gtest.h>

#include <deque>
#include <numeric>
#include <random>

#include "pipeline/decoder_references.h"
#include "pipeline/pipeline_support.h"
#include "pipeline/slice_header_setup.h"

namespace h264 {
namespace {

// One frame in coding order. The display number counts frames, not fields; code_picture doubles it
// to get an order count.
struct CodedFrame {
  int type;
  int display;  // since the IDR picture
  bool reference = true;
  bool idr = false;
};

// Runs pictures through the buffer as the encoding loop does, with a decoder beside it.
struct Session {
  TestCoding coding{32, 64};
  CDPBQueue dpb{CExtAllacator()};
  DecoderReferences decoder;
  EncFrameContext context;
  SliceEncoder slice;
  int frame_num = 0, idr_number = -1;
  std::vector<int> group_starts;  // order counts of the I frames since the last IDR picture

  // The argument second is 1 for the second field of a pair and 0 otherwise. It is added to the
  // order count, so the fields of the frame at display 3 get 6 and 7.
  void code_picture(const CodedFrame& frame, u32 structure, int second) {
    EncFrameContext& c = context;
    c.settings = coding.settings;
    c.pps = &coding.params.pps.record[0];
    c.type = second && frame.type == kPictureI ? i32{kPictureP} : frame.type;
    c.flags = structure;
    if (frame.reference) c.flags |= kPicReference;
    if (frame.idr && !second) c.flags |= kPicIdr;
    c.poc = 2 * frame.display + second;
    if (c.is_idr()) frame_num = 0, ++idr_number;
    c.frame_num = frame_num;
    c.idr_number = idr_number;
    // The number moves on once a reference frame is complete, so both fields of a pair share one.
    // A picture that isn't a reference takes the next number without using it up: I, P, B, P get
    // 0, 1, 2, 2.
    if (frame.reference && !(structure & kPicFirstField)) ++frame_num;

    // Clearing comes before the push, so the IDR picture's own order count becomes the first
    // entry.
    if (c.is_idr()) group_starts.clear();
    if (c.type == kPictureI) group_starts.push_back(c.poc);

    DpbPicture* picture = dpb.AcquirePicture(c.flags);
    ASSERT_NE(picture, nullptr);
    dpb.SetupReferences(*picture, c);
    slice.context = &c;
    slice.coding = &coding.context;
    prepare_slice_header(slice);

    // The decoder sees the slice header and two flags, not the lists in the context. Equal lists
    // therefore show that the header carries enough to rebuild them.
    decoder.start_picture(slice.header, c.is_idr(), frame.reference);
    for (int x = 0; x < 2; ++x) {
      const RefPicLists& refs = c.refs;
      const int set = c.is_field();
      const DecoderReferences::List mine(refs.list[set][x], refs.list[set][x] + refs.active[set][x]);
      ASSERT_EQ(mine, decoder.list[x]) << "list " << x;
      const bool used = slice.slice_type == kSliceB || (slice.slice_type == kSliceP && x == 0);
      ASSERT_EQ(mine.size() > 0, used);
    }
    ASSERT_NO_FATAL_FAILURE(expect_isolation());
    // The buffer's own pointer is handed over here, so that the lists of later pictures can be
    // compared by identity.
    decoder.finish_picture(slice.header, c.is_idr(), frame.reference, picture);
    ASSERT_EQ(decoder.error, "");
    dpb.StorePicture(*picture, c.marking);
  }

  // In isolated groups, a picture refers to nothing before the latest I picture that isn't shown behind it.
  void expect_isolation() const {
    if (!coding.settings.IsolatedGops) return;
    int start = 0;
    for (int poc : group_starts)
      if (poc <= context.poc) start = std::max(start, poc);
    if (!decoder.has_reference_from(start)) return;  // too few references for so many B pictures
    const RefPicLists& refs = context.refs;
    const int set = context.is_field();
    for (int x = 0; x < 2; ++x)
      for (int i = 0; i < refs.active[set][x]; ++i)
        ASSERT_GE(refs.list[set][x][i]->poc, start) << "list " << x << ", entry " << i;
  }

  void code_frame(const CodedFrame& frame) {
    if (coding.settings.InterlaceMode != 1) return code_picture(frame, kPicFrame, 0);
    const u32 first = coding.settings.TopFieldFirst ? kPicTop : kPicBottom;
    code_picture(frame, first | kPicFirstField, 0);
    // The exclusive or swaps the parity, top for bottom or the reverse. Without kPicFirstField the
    // second field is the one that advances frame_num. A fatal assertion leaves just the function
    // it stands in, so the failure has to be asked for before going on.
    if (!::testing::Test::HasFatalFailure()) code_picture(frame, first ^ (kPicTop | kPicBottom), 1);
  }
};

// Groups of every shape: any number of B frames, in any order, some of them references.
TEST(ReferenceLists, ADecoderReachesTheSameLists) {
  for (int seed = 0; seed < 3000; ++seed) {
    std::mt19937 random(seed);
    const auto below = [&](int n) { return static_cast<int>(random() % n); };
    Session session;
    EncSettings& s = session.coding.settings;
    s.InterlaceMode = below(3);
    s.TopFieldFirst = below(2);
    s.BottomFieldPicOrder = below(2);
    s.BFramesCount = below(8);
    s.BFramesReference = below(2);
    s.ConstrainedME = below(3);
    s.IsolatedGops = below(2);
    s.NumRefFrames = 1 + below(16);
    s.MaxL0ActiveMinus1 = below(5) - 1;
    s.MaxL1ActiveMinus1 = below(5) - 1;
    s.WpAllReferences = below(2);
    // Order counts can run past 256 here: without a further IDR picture, 39 groups of eight frames
    // reach display 312, which is 624.
    s.Log2MaxFrameNum = s.Log2MaxPOC = 8;
    const bool spare_buffers = below(2);
    const auto begin = [&] {
      session.coding.derive();
      SpsValues& sps = session.coding.params.sps;
      // This has to stand between derive, which fills in the sequence parameters, and Init, which
      // reads the coding context. It leaves the decoder no more frames than the references need.
      if (!spare_buffers) sps.vui.max_dec_frame_buffering = sps.max_num_ref_frames;
      ASSERT_EQ(session.dpb.Init(session.coding.context, 1), 0);
    };
    begin();

    std::vector<CodedFrame> frames;
    for (int group = 0, last = 0; group < 40; ++group) {
      if (group == 0 || below(15) == 0) {
        frames.push_back({kPictureI, 0, true, true});
        last = 0;
        continue;
      }
      // Display numbers of the B frames before the next anchor. If last is 3 and there are two,
      // they are 4 and 5 in random order, and the anchor at 6 is pushed ahead of them because it
      // is coded first.
      std::vector<int> between(below(s.BFramesCount + 1));
      std::iota(between.begin(), between.end(), last + 1);
      std::shuffle(between.begin(), between.end(), random);
      last += static_cast<int>(between.size()) + 1;
      frames.push_back({below(5) ? kPictureP : kPictureI, last});
      for (int display : between) {
        const bool reference = s.BFramesReference && below(2);
        frames.push_back({reference ? kPictureRefB : kPictureB, display, reference});
      }
    }
    for (size_t i = 0; i < frames.size(); ++i) {
      // Settings change just before an IDR picture, where neither side needs earlier references
      // any more. The buffer is then initialised again while the decoder model carries on.
      if (frames[i].idr && i > 0 && below(2)) {  // the settings have changed
        s.NumRefFrames = 1 + below(16);
        begin();
      }
      // The look-ahead holds just the next frame's type, and is empty for the last frame.
      session.context.lookahead.clear();
      if (i + 1 < frames.size()) session.context.lookahead.push_back({.type = frames[i + 1].type});
      session.code_frame(frames[i]);
      ASSERT_FALSE(HasFatalFailure()) << "seed " << seed << ", frame " << i << ", type " << frames[i].type;
    }
  }
}

TEST(ReferenceLists, EachOfSixteenReferencesHasANumber) {
  for (const int structure : {0, 1, 2}) {
    Session session;
    EncSettings& s = session.coding.settings;
    s.InterlaceMode = structure;
    s.NumRefFrames = 16;
    // Four bits are asked for, which gives 16 values for 16 references. The 40 frames run through
    // them more than twice, so numbers wrap while the window is full.
    s.Log2MaxFrameNum = 4;
    session.coding.derive();
    ASSERT_EQ(session.dpb.Init(session.coding.context, 1), 0);
    for (int i = 0; i < 40; ++i) {
      session.code_frame({i ? i32{kPictureP} : i32{kPictureI}, i, true, i == 0});
      ASSERT_FALSE(HasFatalFailure()) << "structure " << structure << ", frame " << i;
    }
  }
}

// With several pictures in flight, nobody may draw into one that is still to be delivered or referred to.
TEST(DecodedPictureBuffer, PicturesKeepTheirPlanesUntilTheyAreDelivered) {
  for (int seed = 0; seed < 200; ++seed) {
    std::mt19937 random(seed);
    const int in_flight = 1 + seed % 4;
    TestCoding coding(32, 32);
    coding.settings.NumRefFrames = 1 + seed % 3;
    coding.settings.InterlaceMode = seed % 2;
    coding.derive();
    CDPBQueue dpb{CExtAllacator()};
    ASSERT_EQ(dpb.Init(coding.context, in_flight), 0);

    // Pictures acquired but not yet delivered, and the test's own sliding window of reference
    // frames.
    std::deque<DpbPicture*> flying, references;
    const DpbPicture* last = nullptr;
    // How many pictures at the front of flying have been stored already.
    size_t stored = 0;
    u32 structure = 0, reference = 0;
    for (int picture = 0; picture < 200;) {
      while (static_cast<int>(flying.size()) < in_flight) {
        // Until the next line but one, structure still describes the previous picture, so a first
        // field there makes this one the second.
        const bool second = structure & kPicFirstField;
        const u32 field = second ? u32{kPicBottom} : kPicTop | kPicFirstField;
        structure = coding.settings.InterlaceMode ? field : u32{kPicFrame};
        // Drawn once per frame, so that both fields agree on being a reference.
        if (!second) reference = random() % 2 * kPicReference;
        DpbPicture* fresh = dpb.AcquirePicture(structure | reference);
        ASSERT_NE(fresh, nullptr);
        if (second) {
          ASSERT_EQ(fresh->frame, last->frame);
        } else {
          for (const auto& list : {flying, references})
            for (const DpbPicture* p : list) ASSERT_NE(p->frame, fresh->frame) << "seed " << seed;
        }
        flying.push_back(fresh);
        last = fresh;
        ++picture;
      }
      // At least one picture is stored in each round, so the one delivered below has been stored.
      // Chance decides how many more follow, but they are stored in the order in which they were
      // acquired.
      while (stored < flying.size() && (stored == 0 || random() % 2)) {
        DpbPicture* p = flying[stored++];
        // A field pair enters the window once, with its first field, since the limit counts
        // frames.
        const bool opens = p->flags & (kPicFrame | kPicFirstField);
        if ((p->flags & kPicReference) && opens) references.push_back(p);
        if (static_cast<int>(references.size()) > coding.settings.NumRefFrames) references.pop_front();
        dpb.StorePicture(*p, nullptr);
      }
      // The buffer isn't told about the delivery. It has to keep planes untouched long enough from
      // the in_flight count that Init received.
      flying.pop_front();
      --stored;
    }
  }
}

}  // namespace
}  // namespace h264
