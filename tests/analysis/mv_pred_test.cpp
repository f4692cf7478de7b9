// Motion that is derived, not searched: predicted vectors, P_Skip and spatial direct. An error here stays
// silent in the encoder and makes a decoder drift, so everything is compared with a plain form of
// clauses 6.4.12 and 8.4.1 on random neighbourhoods.
#include <gtest/gtest.h>

#include "analysis/plain_motion.h"
#include "analysis/skip_direct.h"

namespace h264 {
namespace {

// One picture structure to test, with the address where its slice starts.
struct Case {
  const char* name;
  Structure structure;
  int first_mb;
  int bottom_delay;  // delta_pic_order_cnt_bottom
};
// GoogleTest finds this by name and prints the case's name in messages instead of its raw bytes.
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class DerivedMotion : public ::testing::TestWithParam<Case> {
 protected:
  static constexpr int kRounds = 40;

  // Calls check(fixture, plain form) for every macroblock of random pictures.
  template <class Check>
  void for_each_mb(int slice_type, Check check) {
    // The round seeds the fixture, so a failure reported for a round can be repeated exactly.
    for (int round = 0; round < kRounds; ++round) {
      MotionScene scene;
      scene.structure = GetParam().structure;
      scene.first_mb = GetParam().first_mb;
      scene.slice_type = slice_type;
      scene.references[0] = 3;
      scene.references[1] = slice_type == kSliceB ? 2 : 0;
      MotionFixture<u8> f(scene, round + 1);
      const int bottom_delay = GetParam().bottom_delay;
      f.frame.settings.BottomFieldPicOrder = bottom_delay != 0;
      f.frame.settings.InterlaceMode = scene.structure == Structure::Mbaff ? 2 : 0;
      f.frame.settings.TopFieldFirst = bottom_delay > 0;
      // List 1 starts with the picture of order count 6.
      f.frame.poc = round % 2 ? 2 : 20;
      // Records, settings and order count must be in place before the slice starts.
      f.randomize_records();
      f.start_slice();
      for (int mb = scene.first_mb; mb < f.mb_count(); ++mb) {
        // Saved because later macroblocks read this record as a neighbour; whatever begin and the
        // check do to it, its kind and field bits are put back afterwards.
        const u32 flags = f.records[mb].flags;
        const bool field = flags & kMbField;
        f.begin(mb, field);
        // Wide enough that no derived vector is refused for leaving the window, since only the
        // derivation is compared here.
        f.ctx().me.window = {-4000, 4000, -4000, 4000};
        // An ASSERT inside check leaves just the lambda. The macro notices it and ends the loops
        // too, before thousands of follow-up failures.
        ASSERT_NO_FATAL_FAILURE(check(f, PlainMotion<u8>{f, mb, field, bottom_delay}))
            << "round " << round << ", macroblock " << mb;
        f.records[mb].flags |= flags;
      }
    }
  }
};

TEST_P(DerivedMotion, PredictedVectors) {
  // Column, row, width and height in units of 8 samples: the whole macroblock, both halves each
  // way, and the four quarters.
  static constexpr int kPartitions[][4] = {{0, 0, 2, 2}, {0, 0, 2, 1}, {0, 1, 2, 1},
                                           {0, 0, 1, 2}, {1, 0, 1, 2}, {0, 0, 1, 1},
                                           {1, 0, 1, 1}, {0, 1, 1, 1}, {1, 1, 1, 1}};
  for_each_mb(kSliceB, [](MotionFixture<u8>& f, const PlainMotion<u8>& plain) {
    for (const auto& [x, y, w, h] : kPartitions) {
      // One call has to fill mvp_table for both lists and all active references, as the loops
      // below read it.
      predict_motion_vector(f.ctx(), x, y, w, h);
      for (int list = 0; list < 2; ++list)
        for (int ref = 0; ref < f.ctx().num_ref_active[list]; ++ref) {
          const Mv want = plain.predict(8 * x, 8 * y, 8 * w, 8 * h, list, ref),
                   got = f.ctx().mvp_table[list][ref];
          ASSERT_TRUE(got == want) << "partition " << x << y << w << h << " list " << list << " reference "
                                   << ref << ": " << got.x << "," << got.y << " for " << want.x << ","
                                   << want.y;
        }
    }
  });
}

TEST_P(DerivedMotion, PSkip) {
  for_each_mb(kSliceP, [](MotionFixture<u8>& f, const PlainMotion<u8>& plain) {
    ASSERT_TRUE(p_skip_motion(f.ctx()));
    for (int q = 0; q < 4; ++q) {
      ASSERT_TRUE(f.ctx().direct_motion[q].mv == plain.skip());
      ASSERT_EQ(f.ctx().direct_motion[q].ref_idx, 0);
      // P_Skip uses list 0 alone, so the list 1 half must be marked as unused.
      ASSERT_EQ(f.ctx().direct_motion[4 + q].ref_idx, -1);
    }
  });
}

TEST_P(DerivedMotion, SpatialDirect) {
  for_each_mb(kSliceB, [](MotionFixture<u8>& f, const PlainMotion<u8>& plain) {
    MotionEntry want[8];
    plain.direct(want);
    ASSERT_TRUE(b_direct_spatial_motion(f.ctx()));
    for (int i = 0; i < 8; ++i) {
      ASSERT_EQ(f.ctx().direct_motion[i].ref_idx, want[i].ref_idx) << "entry " << i;
      ASSERT_TRUE(f.ctx().direct_motion[i].mv == want[i].mv) << "entry " << i;
    }
  });
}

// Address 9 starts a slice in the middle of the second row, where some neighbours belong to
// another slice. Address 12 is the first pair of the second pair row. The delays of 1 and -1 make
// either field the earlier one.
INSTANTIATE_TEST_SUITE_P(Pictures, DerivedMotion,
                         ::testing::Values(Case{"Frame", Structure::Frame, 0, 0},
                                           Case{"SecondSlice", Structure::Frame, 9, 0},
                                           Case{"Field", Structure::BottomField, 0, 0},
                                           Case{"Mbaff", Structure::Mbaff, 0, 0},
                                           Case{"MbaffSecondSlice", Structure::Mbaff, 12, 1},
                                           Case{"MbaffBottomFirst", Structure::Mbaff, 0, -1}),
                         [](const auto& info) { return std::string(info.param.name); });

// A vector that comes closer than five full samples to the window's edge would read beyond the border.
TEST(SkipMotion, StaysInsideTheWindow) {
  MotionFixture<u8> f({});
  // 40 quarter samples are 10 whole ones. With the margin of five, the window must reach at least
  // to 15.
  for (MbRecord& r : f.records) std::fill_n(r.motion, 4, MotionEntry{{40, 0}, 0});
  f.begin(8);
  f.ctx().me.window = {-20, 15, -20, 20};
  EXPECT_TRUE(p_skip_motion(f.ctx()));
  // 10 + 5 is now beyond the edge, so skipping has to be refused although the motion is the same.
  f.ctx().me.window.max_x = 14;
  EXPECT_FALSE(p_skip_motion(f.ctx()));
}

}  // namespace
}  // namespace h264
