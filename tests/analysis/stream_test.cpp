/*
 * Drives the encoder through a table of stream configurations and demands an exact match from the
 * decoder. A StreamCase sets the picture pattern and coding tools, and its optional tune function
 * overrides individual EncSettings fields. The parameterised suites hand each case to
 * expect_exact, which codes it with two seeds, as u8 or u16 samples, and judges the returned
 * error, quality and macroblock kinds. The last test instead codes the same input twice, with
 * fresh and with used records, and compares the two results.
 */
#include <gtest/gtest.h>

#include "analysis/stream_support.h"

namespace h264 {

// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of
// StreamCase; inside the unnamed namespace below it would not be found, and failures would show
// the raw bytes of the struct.
void PrintTo(const StreamCase& c, std::ostream* out) { *out << c.name; }

namespace {

// The result becomes part of the test name, so a case name may hold only letters, digits and
// underscores and must be unique within its suite.
std::string name_of(const testing::TestParamInfo<StreamCase>& info) { return info.param.name; }

// The careful settings: every tool of the analysis at its best.
void best(EncSettings& s) {
  s.RDOMode = 3;
  s.HadamardTransform = 1;
  s.QuantOptimization = 2;
}

// The value 2: careful in reference pictures only.
void best_references(EncSettings& s) {
  s.RDOMode = s.HadamardTransform = 2;
  s.SubPelMode = 3;
  s.FastIntraDecision = s.FastInterDecision = s.FastSBME = s.FastMRME = 2;
}

void fast(EncSettings& s) { s.FastIntraDecision = s.FastInterDecision = s.FastSBME = s.FastMRME = 1; }

// As the fastest performance levels have it.
void no_intra_in_inter(EncSettings& s) {
  fast(s);
  s.EnableInter_16x16 = s.EnableInter_8x8 = s.EnableInter_4x4 = 0;
}

// Both cases that use this also set refresh, which puts intra macroblocks among inter ones in P
// pictures; only there does the ban on predicting from inter neighbours matter.
void constrained(EncSettings& s) {
  best(s);
  s.ConstrainedIntraPred = 1;
}

void conditioned(EncSettings& s) {
  s.DenoiseStrengthY = s.DenoiseStrengthC = 40;
  s.BlackLevel = 40;
  s.FGOStrength = 50;
  s.CbOffset = -9;
  s.CrOffset = 7;
  s.TransformType = 2;
}

void poc_of_both_fields(EncSettings& s) { s.BottomFieldPicOrder = 1; }

// In needs, each of these asks for both of its flags, not for either one, because expect_exact
// compares against the full mask.
constexpr u32 kAnyIntra = kMbIntraNxN | kMbIntra16x16, kAnyInter = kMbInter | kMbInter8x8;

template <class Pel>
void expect_exact(const StreamCase& c) {
  // Collected over both seeds, so a required kind may turn up in just one of the two streams.
  u32 kinds = 0;
  for (u32 seed = 1; seed <= 2; ++seed) {
    const StreamResult r = code_and_check<Pel>(c, seed);
    EXPECT_EQ(r.error, "") << "seed " << seed;
    // The conditional covers the whole || chain: 33 dB is asked only of structured sources that
    // are coded normally below QP 30. HugeLevels has QP 0 but noise, so it merely has to exceed 0.
    EXPECT_GT(r.psnr, c.emergency || c.noise || c.qp >= 30 ? 0 : 33);
    kinds |= r.kinds;
  }
  // With needs left at 0 this holds trivially.
  EXPECT_EQ(kinds & c.needs, c.needs) << "the stream doesn't hold what it should";
}

// The fixtures are empty; having one per sample type gives each its own list of cases.
class Streams8 : public testing::TestWithParam<StreamCase> {};
class Streams10 : public testing::TestWithParam<StreamCase> {};

TEST_P(Streams8, AreDecodedExactly) { expect_exact<u8>(GetParam()); }
TEST_P(Streams10, AreDecodedExactly) { expect_exact<u16>(GetParam()); }

// Designated initialisers must follow the declaration order of StreamCase, and fields left out
// keep their defaults, such as 5x4 macroblocks and profile 100. MBAFF codes macroblocks in
// vertical pairs, so mb_height must be even there: 4, 6 and 2 are used.
INSTANTIATE_TEST_SUITE_P(
    Analysis, Streams8,
    testing::Values(
        StreamCase{.name = "Frames",
                   .types = "IPPRBB",
                   .needs = kAnyIntra | kAnyInter | kMbDirect | kMbTransform8x8},
        StreamCase{.name = "FramesBest", .types = "IPBBP", .slices = 3, .qp_spread = 9, .tune = best},
        StreamCase{
            .name = "FramesMainCavlc", .types = "IPPBB", .cabac = false, .profile = 77, .weights = true},
        // Below the High profile CAVLC can't write the levels of such pictures at low quantisers.
        StreamCase{
            .name = "HugeLevels", .types = "IP", .cabac = false, .profile = 77, .qp = 0, .noise = true},
        StreamCase{.name = "FastWithRefresh",
                   .types = "IPPBB",
                   .refresh = 30,
                   .needs = kAnyIntra,
                   .tune = no_intra_in_inter},
        StreamCase{.name = "Constrained", .types = "IPP", .cabac = false, .refresh = 30, .tune = constrained},
        StreamCase{.name = "Conditioned",
                   .types = "IPBB",
                   .cabac = false,
                   .qp = 24,
                   .scaling_lists = true,
                   .tune = conditioned},
        StreamCase{
            .name = "Fields", .types = "IPRBB", .fields = true, .slices = 2, .weights = true, .tune = fast},
        StreamCase{.name = "Mbaff",
                   .types = "IPPRBB",
                   .mb_height = 6,
                   .mbaff = true,
                   .slices = 2,
                   .weights = true,
                   .tune = best},
        StreamCase{.name = "MbaffCavlc",
                   .types = "IPBBP",
                   .mbaff = true,
                   .cabac = false,
                   .qp_spread = 5,
                   .tune = poc_of_both_fields},
        StreamCase{.name = "MbaffConstrained",
                   .types = "IPPP",
                   .mbaff = true,
                   .cabac = false,
                   .refresh = 40,
                   .tune = constrained},
        StreamCase{.name = "MbaffOnePair", .types = "IPB", .mb_width = 1, .mb_height = 2, .mbaff = true},
        StreamCase{.name = "Mbaff422",
                   .types = "IPRBB",
                   .mbaff = true,
                   .profile = 122,
                   .chroma_format = 2,
                   .weights = true,
                   .tune = best_references},
        StreamCase{.name = "Skipped",
                   .types = "IPBB",
                   .mbaff = true,
                   .weights = true,
                   .emergency = true,
                   .needs = kMbSkip}),
    name_of);

// Every case sets the profile, since the default of 100 allows only 8-bit samples; 4:2:2 chroma
// needs 122.
INSTANTIATE_TEST_SUITE_P(
    Analysis, Streams10,
    testing::Values(
        StreamCase{.name = "Frames", .types = "IPPBB", .profile = 110, .weights = true, .tune = best},
        StreamCase{.name = "Fields422",
                   .types = "IPRBB",
                   .fields = true,
                   .cabac = false,
                   .profile = 122,
                   .chroma_format = 2,
                   .tune = best_references},
        StreamCase{.name = "Mbaff422",
                   .types = "IPPB",
                   .mbaff = true,
                   .profile = 122,
                   .chroma_format = 2,
                   .qp = 10,
                   .noise = true}),
    name_of);

// Records are used again for later pictures, and which one gets which depends on how many are in flight.
TEST(Streams, DontDependOnWhatRecordsHeld) {
  // Taken by value because the loop toggles used_records, and the elements of the list are const.
  for (StreamCase c : {StreamCase{.name = "refreshed", .types = "IPPP", .refresh = 40},
                       StreamCase{.name = "B references", .types = "IPRBBPRBB", .qp_spread = 9},
                       StreamCase{.name = "MBAFF", .types = "IPRB", .mbaff = true, .refresh = 20}}) {
    for (u32 seed = 1; seed <= 3; ++seed) {
      c.used_records = false;
      const StreamResult fresh = code_and_check<u8>(c, seed);
      c.used_records = true;
      const StreamResult used = code_and_check<u8>(c, seed);
      EXPECT_EQ(fresh.bytes, used.bytes) << c.name;
      // Exact equality of doubles is meant: identical decisions yield identical pictures and thus
      // the same PSNR.
      EXPECT_EQ(fresh.psnr, used.psnr) << c.name;
    }
  }
}

}  // namespace
}  // namespace h264
