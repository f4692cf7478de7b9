// Random records through the whole macroblock layer, with the referee as the judge of its reconstructions.
#include <gtest/gtest.h>

#include <random>

#include "reencode/mb_records_support.h"
#include "runtime/cpu.h"
#include "syntax/mb_reader_support.h"

namespace h264 {
namespace {

struct Case {
  const char* name;
  RecordShape shape;
};

const Case kCases[] = {
    {"Main", {.high_profile = false}},
    {"ExplicitWeights", {.scaling_lists = true, .direct_8x8_inference = false, .weighted_bipred_idc = 1}},
    {"ImplicitWeights",
     {.constrained_intra = true, .weighted_bipred_idc = 2, .long_term = true, .all_references = false}},
    {"MbaffLongTerm",
     {.interlace = Interlace::Mbaff, .weighted_bipred_idc = 2, .long_term = true, .full_lists = true}},
    {"Deep422", {.chroma_format_idc = 2, .bit_depth = 10, .scaling_lists = true, .weighted_bipred_idc = 1}},
    {"OneColumn", {.bit_depth = 9, .width = 1}},
    {"Fields", {.interlace = Interlace::Fields, .weighted_bipred_idc = 2}},
    {"Fields422", {.interlace = Interlace::Fields, .chroma_format_idc = 2, .weighted_bipred_idc = 1}},
    {"Mbaff", {.interlace = Interlace::Mbaff, .weighted_bipred_idc = 1}},
    {"MbaffConstrained",
     {.interlace = Interlace::Mbaff, .constrained_intra = true, .weighted_bipred_idc = 2}},
    {"MixedDeep422",
     {.interlace = Interlace::Mixed, .chroma_format_idc = 2, .bit_depth = 10, .weighted_bipred_idc = 2}},
};

// A threshold at which the searches accept many candidates of random macroblocks.
constexpr int kWideThreshold = 20000;

// With no increase nothing is requantised, so three pictures must agree: the referee's, the
// input's reconstruction and the output's. Both entropy coders have to carry the same records.
void check_kept(const RecordShape& shape, unsigned seed) {
  const RandomRecords records(shape, seed);
  for (bool cabac : {false, true}) {
    const Recoded out = recode(records, {.cabac = cabac});
    ASSERT_TRUE(out.taken);
    EXPECT_EQ(difference(referee::decode_plainly(out.stream), out.dec), "")
        << "CABAC " << cabac << ", seed " << seed;
    EXPECT_TRUE(out.dec == out.rec);
  }
}

// Once quantisers rise, the output no longer shows `dec`, so the referee is held against `rec`.
// The output must also be smaller than the same records recoded with their quantisers kept and the
// same entropy coder.
void check_raised(RecordShape shape, unsigned seed) {
  // Seeds divisible by 3 go up to QP 51, where an increase has little or no room left. The parity
  // of the seed picks the entropy coder, so of seeds 1 to 5 only 3 joins the full range with
  // CABAC.
  shape.max_qp = seed % 3 ? 30 : 51;
  const RandomRecords records(shape, seed);
  const bool cabac = seed % 2;
  const Recoded out = recode(records, {.cabac = cabac, .increase = 7, .error_threshold = kWideThreshold});
  ASSERT_TRUE(out.taken);
  EXPECT_EQ(difference(referee::decode_plainly(out.stream), out.rec), "") << "seed " << seed;
  EXPECT_LT(out.stream.size(), recode(records, {.cabac = cabac}).stream.size());
}

class MbLayer : public testing::TestWithParam<Case> {};
// A suite of its own over the same parameters, so that a test filter can run or leave out the many
// seeds separately.
class LongMbLayer : public MbLayer {};

TEST_P(MbLayer, KeptQuantisersShowTheInput) { check_kept(GetParam().shape, 1); }

TEST_P(MbLayer, RaisedQuantisersShowTheSecondReconstruction) { check_raised(GetParam().shape, 1); }

TEST_P(LongMbLayer, ManySeeds) {
  for (unsigned seed = 2; seed < 6; ++seed) {
    check_kept(GetParam().shape, seed);
    check_raised(GetParam().shape, seed);
  }
}

// The portable code sets the standard. Both reconstructions are compared besides the stream, since
// a tier could write equal bytes and still keep a different picture for later prediction.
TEST_P(MbLayer, EveryTierWritesTheSameBytes) {
  const RandomRecords records(GetParam().shape, 3);
  RecodeOptions options = {
      .cabac = true, .increase = 5, .error_threshold = kWideThreshold, .tier = SimdTier::Portable};
  const Recoded plain = recode(records, options);
  for (int tier = 1; tier <= static_cast<int>(simd_tier(0)); ++tier) {
    options.tier = static_cast<SimdTier>(tier);
    const Recoded out = recode(records, options);
    EXPECT_TRUE(out.stream == plain.stream && out.dec == plain.dec && out.rec == plain.rec)
        << "tier " << tier;
  }
}

// For the sanitizers. Extreme levels and vectors are taken; any byte elsewhere may fail the picture.
TEST_P(MbLayer, SurvivesDamagedRecords) {
  RecordShape shape = GetParam().shape;
  shape.frames = 5;
  // One generator serves all the seeds, so the damage of a later seed depends on the rounds before
  // it. Running a single seed alone gives other damage.
  std::mt19937 random(1);
  for (unsigned seed = 0; seed < 8; ++seed) {
    RandomRecords records(shape, seed);
    for (RecordPicture& picture : records.pictures)
      for (ReencodeMbRecord& mb : picture.mbs) {
        // Index 128 is the bound for all three planes because a chroma plane has no more levels
        // than that. Luma is therefore damaged in its first half only.
        for (int i = 0; i < 40 && mb.coded_luma; ++i)
          mb.plane(i % 3)[random() % 128] = static_cast<i16>(random());
        for (auto& list : mb.motion_data)
          if (!mb.transform_8x8)
            list.mv[random() % 16] = {static_cast<i16>(random()), static_cast<i16>(random())};
        // The levels lie at the start of the record, so this hits one of the 48 bytes behind them,
        // in about one macroblock of eight. Odd seeds write any byte; even ones write 0 to 3,
        // which more often passes for a legal value and gets further into the code.
        if (seed >= 2 && random() % 8 == 0)
          reinterpret_cast<u8*>(&mb)[sizeof(MbLevels) + random() % 48] =
              static_cast<u8>(random() % (seed % 2 ? 256 : 4));
      }
    const bool taken =
        recode(records, {.cabac = seed % 2 == 0, .increase = 4, .error_threshold = kWideThreshold}).taken;
    // Seed 0 has no such bytes and must be taken. For the others it is enough that the call
    // returns.
    EXPECT_TRUE(taken || seed > 0);
  }
}

// GoogleTest accepts only letters, digits and underscores here, and each name must be unique, so
// the names in kCases have to keep to that.
const auto kName = [](const auto& info) { return std::string(info.param.name); };
INSTANTIATE_TEST_SUITE_P(Shapes, MbLayer, testing::ValuesIn(kCases), kName);
INSTANTIATE_TEST_SUITE_P(Shapes, LongMbLayer, testing::ValuesIn(kCases), kName);

// Makes a picture all I_PCM of one value.
void paint(RecordPicture& picture, i16 value) {
  // Only the macroblocks are replaced; the slice headers stay, as I_PCM may stand in slices of any
  // type.
  ReencodeMbRecord flat = {};
  flat.mb_kind = kKindPcm;
  for (int plane = 0; plane < 3; ++plane) std::fill_n(flat.plane(plane), plane ? 128 : 256, value);
  std::ranges::fill(picture.mbs, flat);
}

TEST(MbLayerLimits, ThirtyTwoFieldsInAList) {
  for (Interlace interlace : {Interlace::Fields, Interlace::Mbaff}) {
    // The last of 17 frames can have 16 frames before it as references, which makes 32 fields.
    const RandomRecords records(
        {.interlace = interlace, .weighted_bipred_idc = 1, .full_lists = true, .frames = 17}, 1);
    const Recoded out = recode(records, {.cabac = true});
    EXPECT_EQ(difference(referee::decode_plainly(out.stream), out.rec), "");
  }
}

// 18 x 16 macroblocks with one to a slice make 288 slices, more than the 255 that a byte can hold.
TEST(MbLayerLimits, MoreSlicesThanAByteCounts) {
  const Recoded out =
      recode(RandomRecords({.slice_length = 1, .frames = 1, .width = 18, .height = 16}, 1), {});
  // Not `difference`: the referee warns of so many slices.
  EXPECT_TRUE(referee::decode_plainly(out.stream).samples == out.rec[0]);
}

// With the largest denominator, a reference that has no weight of its own has 128. White times that is the
// largest product there is.
TEST(MbLayerLimits, WeightOfNineBits) {
  // Picture 1 is white and picture 2 black, so that B slices meet both ends of the sample range:
  // 255 x 128 = 32640, just within 16 signed bits.
  RandomRecords records({.weighted_bipred_idc = 1, .frames = 5}, 1);
  paint(records.pictures[1], 255);
  paint(records.pictures[2], 0);
  for (RecordPicture& picture : records.pictures)
    for (ReencodeSliceHeader& h : picture.slices) {
      if (h.slice_type != kSliceB) continue;
      h.luma_log2_weight_denom = 7;
      for (int list = 0; list < 2; ++list) {
        // List 0 gets flag 0, so its 128 is the implied weight 1 << 7 and isn't sent. List 1 sends
        // its -1.
        std::ranges::fill(h.luma_weight_flag[list], list);
        // The standard allows a pair of explicit weights a sum of at most 127 at this denominator,
        // and 128 - 1 just meets it.
        std::ranges::fill(h.weights.luma_weight[list], list ? -1 : 128);
        std::ranges::fill(h.weights.luma_offset[list], 0);
      }
    }
  const Recoded out = recode(records, {});
  EXPECT_EQ(difference(referee::decode_plainly(out.stream), out.rec), "");
}

// The first macroblock of this kind.
ReencodeMbRecord& find_kind(RandomRecords& records, int kind) {
  // Searches in coding order of the pictures. The reference points into `records`, so changes
  // through it damage the records themselves. A kind that didn't come up throws, which fails the
  // test instead of passing it unchecked.
  for (RecordPicture& picture : records.pictures)
    for (ReencodeMbRecord& mb : picture.mbs)
      if (mb.mb_kind == kind) return mb;
  throw std::runtime_error("no such macroblock");
}

TEST(MbLayerLimits, RefusesValuesOutOfRange) {
  using Mb = ReencodeMbRecord;
  // Each entry names the kind of macroblock to look for and the one change that makes it illegal.
  // Many are a single step past the range: Intra 4x4 modes end at 8, Intra 16x16 and chroma modes
  // at 3, QP at 51.
  const std::pair<int, void (*)(Mb&)> kDamages[] = {
      {kKindIntra4x4, [](Mb& mb) { mb.intra_modes[15] = 9; }},
      {kKindIntra4x4, [](Mb& mb) { mb.mb_kind = kKindIntra8x8; }},  // the PPS has no 8x8 transform
      {kKindIntra4x4, [](Mb& mb) { mb.mb_kind = kKindP16x16; }},    // in an I slice
      {kKindIntra16x16, [](Mb& mb) { mb.intra_modes[0] = 4; }},
      {kKindIntra16x16, [](Mb& mb) { mb.chroma_pred_mode = 4; }},
      {kKindIntra16x16, [](Mb& mb) { mb.qp = 52; }},
      {kKindPcm, [](Mb& mb) { ++mb.mb_kind; }},
      {kKindP16x16, [](Mb& mb) { mb.mb_kind = kKindB16x16; }},
      {kKindP16x16, [](Mb& mb) { mb.motion_data[0].ref_idx[0] = 1; }},
      {kKindP16x16, [](Mb& mb) { mb.motion_data[0].ref_idx[0] = -1; }},
      {kKindP16x16, [](Mb& mb) { mb.motion_data[1].ref_idx[0] = 0; }},
      {kKindP8x8, [](Mb& mb) { mb.sub_part[3] = kSubPartDirect; }},
      {kKindB8x8, [](Mb& mb) { mb.sub_part[0] = 8; }},
  };
  for (const auto& damage : kDamages) {
    // Made afresh for each case, so that a refusal can only come from that case's damage.
    RandomRecords records({.high_profile = false, .frames = 5, .width = 10}, 1);
    damage.second(find_kind(records, damage.first));
    EXPECT_FALSE(recode(records, {}).taken) << "case " << &damage - kDamages;
  }
}

TEST(MbLayerLimits, MissingReferenceIsTheFallbackPicture) {
  RandomRecords records({.frames = 5}, 1);
  // Later pictures lose a reference they were coded with. The recoder must still take them.
  records.pictures.erase(records.pictures.begin());
  const Recoded without = recode(records, {});
  ASSERT_TRUE(without.taken);

  // The fallback picture of the fixture is black, like a first picture of I_PCM zeros.
  RandomRecords black({.frames = 5}, 1);
  paint(black.pictures[0], 0);
  EXPECT_TRUE(without.rec[1] == recode(black, {}).rec[1]);
}

// In this profile CAVLC can't write a level of 3000, while CABAC can. With CABAC the macroblock
// stays as it is; with CAVLC its QP must rise until the level fits, though no increase was asked
// for.
TEST(MbLayerLimits, LevelBeyondCavlcRaisesTheQuantiser) {
  RandomRecords records({.high_profile = false, .frames = 1}, 1);
  ReencodeMbRecord& mb = records.pictures[0].mbs[0] = {};
  mb.mb_kind = kKindIntra16x16;
  // DC prediction, which needs no neighbours; the first macroblock has none.
  mb.intra_modes[0] = 2;
  mb.coded_luma = 0xffff;
  for (int slot = 0; slot < 16; ++slot) mb.coef_luma[16 * slot] = 3000;
  const Recoded cabac = recode(records, {.cabac = true}), cavlc = recode(records, {.cabac = false});
  EXPECT_TRUE(cabac.rec == cabac.dec);
  EXPECT_EQ(difference(referee::decode(cavlc.stream), cavlc.rec), "");

  const referee::AccessUnit unit = referee::read_stream(cavlc.stream)[0];
  // The slices are the last units of the access unit, so this index is that of the first slice,
  // behind any parameter sets.
  const ReadMacroblock read =
      read_macroblocks(unit.slices[0], unit.units[unit.units.size() - unit.slices.size()].rbsp)[0];
  EXPECT_EQ(read.qp, 4);  // 3000 x 10 / 14 is still too large
  // The DC factor goes from 10 at QP 0 to 16 at QP 4, and 3000 x 10 / 16 = 1875. QP 3 would give
  // 2143.
  EXPECT_EQ(read.levels.luma_dc[0], 1875);
}

}  // namespace
}  // namespace h264
