// Streams of random macroblocks are read by the module and rebuilt from its description alone. Every picture
// is a reference, so a wrong mode, level or vector shows against the referee.
#include <gtest/gtest.h>

#include <cstring>

#include "avcdecoder/module_support.h"
#include "reencode/mb_import.h"
#include "reencode/mb_records_support.h"

namespace h264 {
namespace {

void replace_by_description(RandomRecords& records, const Bytes& stream) {
  auto picture = records.pictures.begin();
  // The records hold one picture per frame or field, but a reply covers a frame or both fields of
  // a pair. With field_pic_flag set, one reply therefore fills two records and moves the iterator
  // by two.
  ModuleStream().read(stream, [&](const DecoderMbDataReply& reply) {
    ASSERT_NE(picture, records.pictures.end());
    for (int field = 0, fields = 1 + picture->slices[0].field_pic_flag; field < fields; ++field, ++picture) {
      // Clears the original macroblocks, so that nothing but the description can reach the rebuilt
      // stream.
      std::ranges::fill(picture->mbs, ReencodeMbRecord{});
      ASSERT_STREQ(reencode_copy_decoder_mbs(reply, field, picture->slices, picture->mbs.data()), nullptr);
    }
  });
  // Too few replies would leave original records in place and let the comparison pass for the
  // wrong reason.
  ASSERT_EQ(picture, records.pictures.end());
}

void expect_referees_pictures(const RecordShape& shape, unsigned seed) {
  RandomRecords records(shape, seed);
  // Odd seeds use CABAC, even ones don't.
  const Bytes stream = recode(records, {.cabac = seed % 2 != 0}).stream;
  // A failed assertion only leaves the function or lambda it stands in, so it is caught here
  // before half-replaced records are encoded.
  ASSERT_NO_FATAL_FAILURE(replace_by_description(records, stream));
  const Recoded rebuilt = recode(records, {});
  ASSERT_TRUE(rebuilt.taken);
  // The referee decodes the original stream, and the result is compared with the pictures of the
  // rebuilt one. An empty text means no difference.
  EXPECT_EQ(difference(referee::decode_plainly(stream), rebuilt.dec), "") << "seed " << seed;
}

struct Row {
  const char* name;
  RecordShape shape;
};
// GoogleTest finds this by its name and prints the row's name instead of its raw bytes.
void PrintTo(const Row& row, std::ostream* out) { *out << row.name; }

using enum Interlace;
using enum DirectBlocks;
// Members not named in a row keep the defaults of RecordShape.
const Row kRows[] = {
    {"FramesSpatial", {.direct = AnySpatial}},
    {"FramesTemporal", {.chroma_format_idc = 2, .bit_depth = 10, .direct = AnyTemporal}},
    {"SmallSpatial", {.constrained_intra = true, .direct_8x8_inference = false, .direct = AnySpatial}},
    {"SmallTemporal", {.direct_8x8_inference = false, .direct = AnyTemporal}},
    {"TemporalFromLongTerm", {.long_term = true, .direct = AnyTemporal}},
    {"FieldsSpatial", {.interlace = Fields, .chroma_format_idc = 2, .direct = AnySpatial}},
    {"FieldsTemporal", {.interlace = Fields, .direct = AnyTemporal}},
    {"MbaffSpatial", {.interlace = Mbaff, .constrained_intra = true, .direct = AnySpatial}},
    {"MbaffTemporal", {.interlace = Mbaff, .chroma_format_idc = 2, .bit_depth = 9, .direct = AnyTemporal}},
    {"MixedSpatial", {.interlace = Mixed, .direct = AnySpatial}},
    {"MixedTemporal", {.interlace = Mixed, .direct = AnyTemporal}},
    {"OrderCycle", {.interlace = Mixed, .order_cycle = true, .direct = AnyTemporal}},
    {"MarkedFrames", {.any_marking = true, .direct = AnySpatial, .frames = 13}},
    {"MarkedFields", {.interlace = Fields, .any_marking = true, .direct = AnySpatial, .frames = 13}},
    {"MarkedMixedSpatial", {.interlace = Mixed, .any_marking = true, .direct = AnySpatial, .frames = 13}},
    {"MarkedMixedTemporal", {.interlace = Mixed, .any_marking = true, .direct = AnyTemporal, .frames = 13}},
};

class RebuiltPictures : public testing::TestWithParam<Row> {};
// A suite of its own over the same rows, so that the long runs can be filtered by name.
class LongRebuiltPictures : public RebuiltPictures {};

TEST_P(RebuiltPictures, AreTheReferees) {
  // The length of the name is the seed: "FramesSpatial" gives 13 and so CABAC, "FramesTemporal"
  // gives 14 and so none. Renaming a row can change its stream.
  expect_referees_pictures(GetParam().shape, std::strlen(GetParam().name));
}
TEST_P(LongRebuiltPictures, AreTheReferees) {
  // Twelve seeds, half of them odd, so each row runs six times with CABAC and six without.
  for (unsigned seed = 100; seed < 112; ++seed) expect_referees_pictures(GetParam().shape, seed);
}

// These become parts of test names, so they must be unique and free of spaces and punctuation.
const auto kName = [](const auto& info) { return std::string(info.param.name); };
INSTANTIATE_TEST_SUITE_P(Direct, RebuiltPictures, testing::ValuesIn(kRows), kName);
INSTANTIATE_TEST_SUITE_P(Direct, LongRebuiltPictures, testing::ValuesIn(kRows), kName);

}  // namespace
}  // namespace h264
