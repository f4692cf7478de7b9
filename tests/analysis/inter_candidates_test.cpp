// What an evaluator leaves behind must be what a decoder makes of it: the luma prediction that belongs to the
// candidate's motion (clause 8.4.2), and the vectors that its differences are coded against.
#include <gtest/gtest.h>

#include "analysis/plain_motion.h"

namespace h264 {
namespace {

// Works out one sample at a time directly from the reference picture, as the yardstick for the
// evaluators' prediction blocks. It keeps only a reference to the fixture, which must outlive it.
template <class Pel>
class PlainPrediction {
 public:
  explicit PlainPrediction(const MotionFixture<Pel>& fixture) : f_(fixture) {}

  // Clause 8.4.2.3 with explicit weights and a denominator of 32.
  int luma(const MbContext& ctx, const MotionEntry& e0, const MotionEntry& e1, int x, int y) const {
    const WeightTables& t = ctx.slice->header.weights;
    const MotionEntry* e[2] = {&e0, &e1};
    // Filled only for a list that is in use, so at least one of the two entries must have a
    // reference.
    int sample[2], w[2], o[2];
    for (int l = 0; l < 2; ++l) {
      if (e[l]->ref_idx < 0) continue;
      const DpbPicture& ref = *ctx.ref_list[l][e[l]->ref_idx];
      // Positions are in quarter samples: column 19 with a vector of -5 gives 4 * 19 - 5 = 71,
      // which is sample 17 and fraction 3.
      sample[l] = fraction(ref, 4 * (ctx.mb_x + x) + e[l]->mv.x, 4 * (ctx.mb_y_field + y) + e[l]->mv.y);
      // In a field macroblock of an MBAFF picture the index counts fields, but the weights are
      // stored by frame: indices 4 and 5 both use entry 2.
      const int i = ctx.mbaff && ctx.field_mb ? e[l]->ref_idx / 2 : e[l]->ref_idx;
      w[l] = t.luma_weight[l][i];
      o[l] = t.luma_offset[l][i];
    }
    // Two weights with a denominator of 32 make a sum over 64. With weights of 32 and no offsets,
    // samples 100 and 103 give (3200 + 3296 + 32) >> 6 = 102.
    if (e0.ref_idx >= 0 && e1.ref_idx >= 0)
      return clip(((sample[0] * w[0] + sample[1] * w[1] + 32) >> 6) + ((o[0] + o[1] + 1) >> 1));
    const int l = e0.ref_idx >= 0 ? 0 : 1;
    return clip(((sample[l] * w[l] + 16) >> 5) + o[l]);
  }

 private:
  static int clip(int v) { return std::clamp(v, 0, (1 << MotionFixture<Pel>::kDepth) - 1); }
  // The taps add up to 32, so one pass is scaled back by a shift of 5 and two passes by a shift of
  // 10.
  static int tap(const int v[6]) { return v[0] - 5 * v[1] + 20 * v[2] + 20 * v[3] - 5 * v[4] + v[5]; }

  // Clause 8.4.2.2.1 at a position in quarter samples.
  int fraction(const DpbPicture& ref, int qx, int qy) const {
    // The shift rounds down for negative positions too, in step with the & 3 below: -3 is sample
    // -1 and fraction 1.
    const int x = qx >> 2, y = qy >> 2;
    const auto full = [&](int dx, int dy) { return f_.sample(ref, 0, x + dx, y + dy); };
    // Left unrounded and unclipped, because j filters these sums a second time. The six taps reach
    // from two samples before to three after, centred between samples 0 and 1.
    const auto row_sum = [&](int dy) {
      int v[6];
      for (int i = 0; i < 6; ++i) v[i] = full(i - 2, dy);
      return tap(v);
    };
    const auto b = [&](int dy) { return clip((row_sum(dy) + 16) >> 5); };
    const auto h = [&](int dx) {
      int v[6];
      for (int i = 0; i < 6; ++i) v[i] = full(dx, i - 2);
      return clip((tap(v) + 16) >> 5);
    };
    // Rounds once, after both passes. Rounding the row sums first, as b does, could change the
    // result.
    const auto j = [&] {
      int v[6];
      for (int i = 0; i < 6; ++i) v[i] = row_sum(i - 2);
      return clip((tap(v) + 512) >> 10);
    };
    const auto avg = [](int p, int q) { return (p + q + 1) >> 1; };
    // The vertical fraction picks a group of four cases, the horizontal one the case within it.
    // Fractions 3 across and 1 down give case 7: the mean of b(0), the half sample on this row,
    // and h(1), the one in the column to the right.
    switch (4 * (qy & 3) + (qx & 3)) {
      case 0:
        return full(0, 0);
      case 1:
        return avg(full(0, 0), b(0));
      case 2:
        return b(0);
      case 3:
        return avg(b(0), full(1, 0));
      case 4:
        return avg(full(0, 0), h(0));
      case 5:
        return avg(b(0), h(0));
      case 6:
        return avg(b(0), j());
      case 7:
        return avg(b(0), h(1));
      case 8:
        return h(0);
      case 9:
        return avg(h(0), j());
      case 10:
        return j();
      case 11:
        return avg(j(), h(1));
      case 12:
        return avg(h(0), full(0, 1));
      case 13:
        return avg(h(0), b(1));
      case 14:
        return avg(j(), b(1));
      default:
        return avg(h(1), b(1));
    }
  }

  const MotionFixture<Pel>& f_;
};

struct Case {
  const char* name;
  Structure structure;
  int slice_type;
  int hadamard;
  int weights;
  int fast;
  int chroma_format;
};
// Found by GoogleTest through the argument's namespace, so failures show the case name rather than
// raw bytes.
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

template <class Pel>
class CandidateCheck {
 public:
  explicit CandidateCheck(const Case& c, u32 seed) : f_(scene(c), seed) {
    EncSettings& s = f_.frame.settings;
    s.HadamardTransform = c.hadamard;
    s.FastMRME = s.FastSBME = c.fast;
    f_.randomize_records();
    if (c.weights) f_.randomize_weights();
    f_.start_slice();
  }

  void run() {
    for (int mb = 0; mb < f_.mb_count(); ++mb) {
      // Read before the paths run and merged back after both, so that the flags the macroblock
      // started with, kMbField among them, are in its record when later macroblocks are evaluated.
      const u32 flags = f_.records[mb].flags;
      for (const bool whole_path : {false, true}) {
        f_.begin(mb, (flags & kMbField) != 0);
        whole_path ? full_path() : fast_path();
        // A failed ASSERT in check leaves only that function, so the loop has to stop here itself.
        if (::testing::Test::HasFatalFailure()) return;
      }
      f_.records[mb].flags |= flags;
    }
    // Each evaluator had something to say.
    for (int i = 0; i < 5; ++i) EXPECT_GT(accepted_[i], 0) << "evaluator " << i;
  }

 private:
  static MotionScene scene(const Case& c) {
    MotionScene s;
    s.structure = c.structure;
    s.slice_type = c.slice_type;
    s.references[0] = 3;
    s.references[1] = c.slice_type == kSliceB ? 2 : 0;
    s.chroma_format = c.chroma_format;
    return s;
  }

  void fast_path() {
    MbContext& ctx = f_.ctx();
    // True means that the result is a skip, which sends no vector differences, so only its samples
    // are checked.
    const bool skip = eval_inter16x16(f_.ctx());
    check("fast 16x16", 0, !skip);
    // The next evaluator starts from this figure, not from what the 16x16 step left in best_bits.
    ctx.best_bits = 100000;
    if (eval_proposed_partition(f_.ctx(), 4)) check("proposed partitions", 1, true);
  }

  void full_path() {
    MbContext& ctx = f_.ctx();
    if (eval_skip_candidate(f_.ctx())) check("skip", 2, false);
    if (!search_inter16x16_gate(f_.ctx())) return;
    // The flag doubles as the last list number: a P slice tries list 0 alone, a B slice lists 0
    // and 1.
    for (int list = 0; list <= ctx.b_slice; ++list)
      if (eval_inter16x16_list(f_.ctx(), list)) check("one list", 3, true);
    // Shares counter 3 with the single lists, so the final count does not show whether this
    // evaluator ever accepted.
    if (ctx.b_slice && eval_inter16x16_bi(f_.ctx())) check("both lists", 3, true);
    ctx.best_bits = 100000;
    for (int p = 3; p > 0; --p)
      if (eval_partition(f_.ctx(), p)) check("partition", 4, true);
  }

  void check(const char* what, int evaluator, bool sends_vectors) {
    ++accepted_[evaluator];
    MbContext& ctx = f_.ctx();
    const MotionCandidateRecord& trial = ctx.trial_motion();
    SCOPED_TRACE(::testing::Message()
                 << what << ", macroblock " << ctx.cur_rec->mb_addr << ", partition " << trial.partition);
    const PlainPrediction<Pel> plain(f_);
    const Pel* pred = f_.ctx().luma_rec[0].pred;
    // Both reconstruction records must point at the same prediction, so comparing one block covers
    // both.
    ASSERT_EQ(pred, f_.ctx().luma_rec[1].pred);
    for (int i = 0; i < 256; ++i) {
      // The block has 16 samples to a row, and q is its 8x8 quarter: x = 9, y = 3 lies in quarter
      // 1. Entries 0 to 3 of the motion belong to list 0 and 4 to 7 to list 1.
      const int x = i % 16, y = i / 16, q = 2 * (y / 8) + x / 8;
      ASSERT_EQ(pred[i], plain.luma(ctx, trial.motion[q], trial.motion[4 + q], x, y))
          << "sample " << x << "," << y;
    }
    if (!sends_vectors) return;

    // PlainMotion is given no trial, only the fixture and the address, so the candidate's own
    // motion has to be in the record first.
    std::copy_n(trial.motion, 8, ctx.cur_rec->motion);
    const PlainMotion<Pel> motion{f_, ctx.cur_rec->mb_addr, ctx.field_mb != 0};
    const int w = trial.partition == kPart16x16 || trial.partition == kPart16x8 ? 16 : 8;
    const int h = trial.partition == kPart16x16 || trial.partition == kPart8x16 ? 16 : 8;
    for (int i = 0; i < 8; ++i) {
      // Moves a quarter's corner back to that of its partition. For 16x8, entry 3 starts at (8,
      // 8), and 8 / 16 * 16 makes x = 0 while y stays 8. Quarters of one partition are thus held
      // to the same predictor.
      const int x = 8 * (i & 1) / w * w, y = 8 * (i >> 1 & 1) / h * h;
      const int ref = trial.motion[i].ref_idx;
      if (ref < 0) continue;
      ASSERT_TRUE(trial.predictor[i].mv == motion.predict(x, y, w, h, i / 4, ref)) << "entry " << i;
    }
  }

  MotionFixture<Pel> f_;
  int accepted_[5] = {};
};

class InterCandidates : public ::testing::TestWithParam<Case> {};

TEST_P(InterCandidates, MatchTheDecoder) {
  // Each seed builds a new fixture, and both sample types run on the same case.
  for (u32 seed = 1; seed <= 2; ++seed) {
    CandidateCheck<u8>(GetParam(), seed).run();
    CandidateCheck<u16>(GetParam(), seed).run();
  }
}

// The names become part of the test names, so they must be unique and hold no spaces or
// punctuation.
INSTANTIATE_TEST_SUITE_P(Pictures, InterCandidates,
                         ::testing::Values(Case{"P", Structure::Frame, kSliceP, 0, 0, 0, 1},
                                           Case{"PHadamard", Structure::Frame, kSliceP, 1, 1, 0, 1},
                                           Case{"PFast", Structure::Frame, kSliceP, 0, 1, 1, 1},
                                           Case{"B", Structure::Frame, kSliceB, 0, 0, 0, 1},
                                           Case{"BWeighted", Structure::Frame, kSliceB, 0, 1, 0, 1},
                                           Case{"BHadamard422", Structure::Frame, kSliceB, 1, 1, 0, 2},
                                           Case{"PTopField", Structure::TopField, kSliceP, 0, 0, 0, 1},
                                           Case{"BBottomField", Structure::BottomField, kSliceB, 1, 1, 1, 1},
                                           Case{"PMbaff", Structure::Mbaff, kSliceP, 0, 0, 0, 1},
                                           Case{"BMbaff", Structure::Mbaff, kSliceB, 1, 0, 0, 1}),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace h264
