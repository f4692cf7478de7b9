/*
 * Runs a coding session for each row of a table of encoder settings and judges the stream in two
 * ways. The referee compares it with the pictures that the encoder reconstructed, and further runs
 * with more threads have to give the same bytes. The rows vary slices, field and frame modes, B
 * pictures, weighting and sample format, and leave the rest to the defaults of SessionCase.
 */
#include <gtest/gtest.h>

#include "pipeline/session_support.h"
#include "referee/referee.h"

namespace h264 {
namespace {

// The fade member is an expectation as well as an input: the test wants weighted pictures in the
// rows that set it and none in the others. Turning on WeightedPred in a row therefore calls for a
// fade.
const SessionCase kCases[] = {
    {.name = "progressive"},
    {.name = "cavlc", .tune = [](EncSettings& s) { s.EntropyMode = 0; }},
    {.name = "cropped", .tune = [](EncSettings& s) { s.DeblockMode = 1; }, .width = 90, .height = 82},
    {.name = "slices",
     .tune = [](EncSettings& s) { s.SliceArgument = 4, s.DeblockMode = 2, s.AdaptiveStrength = 1; },
     .vary_qp = true},
    {.name = "slices_inside_rows",
     .types = "III",
     .tune = [](EncSettings& s) { s.SliceArgument = 5, s.VideoType = 19, s.MaxIntraPeriod = 1; }},
    {.name = "b_frames", .types = "IPBBPBBKBBPIPB", .tune = [](EncSettings& s) { s.BFramesCount = 2; }},
    {.name = "reference_b",
     .types = "IPRBBPRBBKRBBP",
     .tune = [](EncSettings& s) { s.BFramesCount = 3, s.BFramesReference = 1, s.ConstrainedME = 2; }},
    {.name = "fields",
     .types = "IPPBPBI",
     .tune = [](EncSettings& s) { s.InterlaceMode = 1, s.BFramesCount = 1; }},
    {.name = "bottom_field_first",
     .types = "IPP",
     .tune = [](EncSettings& s) { s.InterlaceMode = 1, s.TopFieldFirst = 0, s.SliceArgument = 2; }},
    {.name = "mbaff",
     .types = "IPPBP",
     .tune = [](EncSettings& s) { s.InterlaceMode = 2, s.BFramesCount = 1, s.SliceArgument = 2; },
     .vary_qp = true},
    {.name = "fade",
     .types = "IPPBPB",
     .tune = [](EncSettings& s) { s.WeightedPred = s.WeightedBiPred = 1, s.BFramesCount = 1; },
     .fade = true},
    {.name = "fade_in_fields",
     .types = "IPP",
     .tune = [](EncSettings& s) { s.WeightedPred = 1, s.InterlaceMode = 1; },
     .fade = true},
    {.name = "ten_bit_422",
     .types = "IPBP",
     .tune =
         [](EncSettings& s) {
           s.Profile = 122, s.ChromaFormat = 2, s.BitDepthLuma = s.BitDepthChroma = 10, s.BFramesCount = 1;
           s.WeightedPred = 1;
         },
     .fade = true},
    {.name = "coarse_to_fine", .types = "IP", .qp = 2, .vary_qp = true},
};

class CodingSession : public ::testing::TestWithParam<SessionCase> {};

// What a decoder shows is what the encoder reconstructed, and threads don't change a byte.
TEST_P(CodingSession, DecodesToTheReconstruction) {
  // A copy, because the loop below changes the number of threads.
  SessionCase c = GetParam();
  const SessionResult single = run_session(c);
  // Stops here on an error, since the later checks would only compare the remains of a failed
  // session.
  ASSERT_EQ(single.error, "");
  EXPECT_EQ(referee::check(single.stream, single.reconstruction), "");
  EXPECT_EQ(single.weighted_pictures > 0, c.fade);
  // Equal bytes are enough here: the referee has already matched this stream with its
  // reconstruction.
  for (int threads : {2, 5}) {
    c.threads = threads;
    EXPECT_EQ(run_session(c).stream, single.stream) << threads << " threads";
  }
}

// The row's name ends the test's name, so it has to be unique and made of letters, digits and
// underscores, as GoogleTest demands.
INSTANTIATE_TEST_SUITE_P(All, CodingSession, ::testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace h264
