// The module's calls: one answer for every picture, whatever is wrong with it or with the memory.
#include <gtest/gtest.h>

#include <random>

#include "avcdecoder/module_support.h"
#include "compressed/road_support.h"
#include "reencode/mb_records_support.h"
#include "runtime/module.h"
#include "syntax/mb_stream_support.h"

namespace h264 {
namespace {

using test_road::join;
using test_road::split;
using test_road::Units;

// "+" for each picture that was read, "-" for each answer of count 0.
std::string answers(const Bytes& stream) {
  std::string text;
  ModuleStream().read(stream, [&](const DecoderMbDataReply& reply) { text += reply.count ? '+' : '-'; });
  return text;
}

// SPS, PPS, and three frames or pairs of fields. Every frame or field has two slices.
Units three_pictures(bool fields) {
  const StreamShape shape = {.structure = fields ? Structure::Field : Structure::Frame,
                             .pictures = fields ? 6 : 3};
  // After the split, units 0 and 1 are the parameter sets and slice s is unit 2 + s. Frame p
  // therefore owns units 2 + 2p and 3 + 2p, while a pair of fields owns four units in a row.
  return split(write_stream(RandomStream(shape, 1), true));
}

TEST(ModuleCalls, TheFileOpensAStreamThatStopsAtEveryPicture) {
  ModuleLoader loader;
  ASSERT_TRUE(loader.Load(module_folder() + "../tw_avcdecoder")) << loader.message();
  ModuleStream stream(reinterpret_cast<OpenDecoderStream>(loader.GetSymbol(kDecoderModuleEntry))(0, 0, 0));
  const Units u = three_pictures(false);
  EXPECT_EQ(stream.take().count, 0u);

  // The first slice of the second picture ends the first one, so put stops in front of u[4] and
  // counts only the bytes before it. While that picture waits, put takes nothing more, and neither
  // a flush nor an unknown control id may drop it.
  EXPECT_EQ(stream.put(join(u)), join({u[0], u[1], u[2], u[3]}).size());
  EXPECT_EQ(stream.put(u[4]), 0u);
  stream.flush();
  EXPECT_EQ(stream.control(0x10000), 0u);
  ASSERT_TRUE(stream.ready());
  EXPECT_EQ(describe(stream.take()).size(), 36u);
  // The picture is gone once taken and no slice has come since, so this flush has nothing to
  // finish.
  stream.flush();
  EXPECT_EQ(stream.control(kDecoderGetStatus), 0u);

  // The second picture gets one of its two slices and is ended by the first slice of the third. It
  // still has to be reported as ready, and kDecoderTakePicture removes it without asking for a
  // description.
  EXPECT_EQ(stream.put(join({u[4], u[6]})), u[4].size());
  ASSERT_TRUE(stream.ready());
  stream.control(kDecoderTakePicture);
  EXPECT_FALSE(stream.ready());

  // Zero words that CABAC streams may carry behind a slice, each with its emulation prevention
  // byte. The third picture must come out as it does from a fresh stream that read everything,
  // despite the incomplete picture before it.
  Bytes with_zero_words = u[7];
  with_zero_words.insert(with_zero_words.end(), {0, 0, 3, 0, 0, 3});
  EXPECT_EQ(stream.read(join({u[6], with_zero_words})).at(0), ModuleStream().read(join(u)).at(2));
}

TEST(ModuleCalls, SlicesMustCoverTheirPictureOnceAndInOrder) {
  const Bytes unknown_pps = {0, 0, 0, 1, 0x41, 0b1'1'0001'00, 0xff}, partition = {0, 0, 0, 1, 0x43, 0xff};
  const struct {
    bool fields;
    std::vector<int> slices;  // -1: one that can't be read, -2: a unit to skip
    const char* answers;
  } cases[] = {
      {false, {0, -2, 1, 2, 3, 4, 5}, "+++"},
      {false, {0, 2, 3, 4}, "-+-"},
      {false, {0, 1, 3, 4, 5}, "+-+"},
      {false, {0, 1, 3, 2, 4, 5}, "+-+"},
      {false, {0, 1, 1, 2, 2, 3}, "+-+"},
      {false, {0, 1, -1, 3, 4, 5}, "+-+"},
      {false, {0, -1, -1, 4, 5}, "---+"},
      {true, {0, 1, 2, 3, 4, 5, 8, 9, 10, 11}, "+-+"},
      {true, {0, 2, 3, 4, 5, 6, 7, 8, 9}, "-+-"},
      {true, {0, 1, -1, 3, 4, 5, 6, 7}, "-+"},
      {true, {0, 1, 2, 3, -1, 5, 6, 7, 8, 9, 10, 11}, "+-+"},
  };
  // Frames are answered one by one, fields by the pair. In {0, 2, 3, 4} the first frame lacks
  // slice 1, the second has both and the third lacks slice 5, which gives "-+-". With fields,
  // leaving out slices 6 and 7 removes one whole field, and its pair gets a single "-". Two
  // unreadable slices in a row are answered apart: {0, -1, -1, 4, 5} gives four answers, and the
  // last is the intact third frame.
  const Units streams[] = {three_pictures(false), three_pictures(true)};
  for (const auto& c : cases) {
    const Units& all = streams[c.fields];
    Units units = {all[0], all[1]};
    for (int slice : c.slices)
      units.push_back(slice == -1 ? unknown_pps : slice == -2 ? partition : all[2 + slice]);
    EXPECT_EQ(answers(join(units)), c.answers) << "case " << &c - cases;
  }
}

// As phones leave them.
TEST(ModuleCalls, StrayBytesBehindAPicturesLastMacroblockAreNoDamage) {
  for (Structure structure : {Structure::Frame, Structure::Field, Structure::Mbaff})
    for (bool cabac : {false, true}) {
      const StreamShape shape = {.structure = structure, .pictures = 12};
      Units units = split(write_stream(RandomStream(shape, 1), cabac));
      const std::vector<DescribedPicture> expected = ModuleStream().read(join(units));
      // Unit 3 is the second slice of the first picture, and every other unit from there ends a
      // picture. The added bytes hold no zero, so they can't be taken for a start code.
      for (size_t last_slice = 3; last_slice < units.size(); last_slice += 2)
        units[last_slice].insert(units[last_slice].end(), {0x20, 0x2b, 0x7c, 0x34});
      EXPECT_TRUE(ModuleStream().read(join(units)) == expected)
          << "structure " << int(structure) << ", CABAC " << cabac;
    }
}

TEST(ModuleCalls, OtherBitsInPlaceOfTheStopBitAreDamage) {
  for (Structure structure : {Structure::Frame, Structure::Field, Structure::Mbaff}) {
    Units units = split(write_stream(RandomStream({.structure = structure, .pictures = 12}, 1), false));
    // The stop bit is the lowest bit set in a slice's last byte, and end & (end - 1) clears just
    // that one: 0b10110000 becomes 0b10100000. The 0x80 behind it supplies a new stop bit further
    // on, so the slice seems to go on after its last macroblock.
    for (size_t last_slice = 3; last_slice < units.size(); last_slice += 2) {
      u8& end = units[last_slice].back();
      end &= end - 1;  // without its stop bit
      units[last_slice].push_back(0x80);
    }
    // Twelve fields make six pairs, and each pair has one answer.
    EXPECT_EQ(answers(join(units)), std::string(structure == Structure::Field ? 6 : 12, '-'));
  }
}

TEST(ModuleCalls, AMissingColocatedPictureCountsAsIntra) {
  RandomRecords records({.direct = DirectBlocks::AnyTemporal, .frames = 5}, 1);
  const Units frames = test_road::split_frames(recode(records, {}).stream);
  const Units first = split(frames[0]);
  // Frame 3 follows the parameter sets directly, so the frames it refers to were never read.
  // Temporal direct prediction treats an intra colocated block as index 0 with a zero vector,
  // hence six zeros: index, x and y for each of two lists.
  const std::vector<DescribedPicture> pictures = ModuleStream().read(join({first[0], first[1], frames[3]}));
  int derived = 0;
  for (const DescribedMb& mb : pictures.at(0))
    for (const Part& part : mb.partitions) {
      if (!(part.flags & kEntryDirect) || part.width == 16) continue;
      EXPECT_EQ(part.values, std::vector(6, 0));
      ++derived;
    }
  // Without this the test would also pass if the picture had no direct partition to look at.
  EXPECT_GT(derived, 0);
}

TEST(ModuleCalls, OtherFormatsAreAnsweredWithoutADescription) {
  // Monochrome, 4:4:4 and 11-bit samples. Both pictures of each stream must still be answered,
  // with a count of 0.
  for (const auto& [chroma, depth] : {std::pair(0, 8), {3, 8}, {1, 11}})
    EXPECT_EQ(answers(write_stream(RandomStream({Structure::Frame, chroma, depth, true, 2}, 1), true)), "--");
}

TEST(ModuleCalls, ValuesThatNoDecoderCouldUseAreDamage) {
  using Edit = void (*)(MbRecord&, RandomLevels&);
  // Each edit spoils one kind of value: a prediction mode, a vector difference, a reference index
  // or a level. Chroma mode 2 needs a macroblock above, which the top row doesn't have.
  const Edit edits[] = {
      [](MbRecord& mb, RandomLevels&) { mb.chroma_pred = 2 * !!(mb.flags & kMbIntra); },  // from above
      [](MbRecord& mb, RandomLevels&) {
        // In quarter samples, this puts a block 5000 samples to the side of its predicted
        // position.
        std::ranges::fill(mb.mvd, Mv{20000, 0});
      },
      [](MbRecord& mb, RandomLevels&) {
        // Indices 0 and 1 and negative ones stay as they are, while 2 becomes 18.
        for (MotionEntry& entry : mb.motion) entry.ref_idx += entry.ref_idx > 1 ? 16 : 0;
      },
      [](MbRecord&, RandomLevels& levels) {
        // Zeros stay zero, so the same coefficients are present as before and only their size is
        // wrong.
        for (i16& level : levels.chroma_dc[0]) level = level ? 20000 : 0;
      },
  };
  for (const Edit& edit : edits) {
    // Made anew from the same seed for each edit, because edits change the records in place and
    // would otherwise add up.
    RandomStream stream({.pictures = 12}, 1);
    for (RandomPicture& picture : stream.pictures)
      for (size_t i = 0; i < picture.records.size(); ++i) edit(picture.records[i], picture.levels[i]);
    for (bool cabac : {false, true}) {
      const std::string text = answers(write_stream(stream, cabac));
      EXPECT_EQ(text.size(), 12u);
      // A picture may happen to hold nothing the edit changes, so one damaged answer is enough,
      // but the number of answers must stay at 12.
      EXPECT_NE(text.find('-'), text.npos) << "edit " << &edit - edits;
    }
  }
}

void mutate(Bytes& stream, std::mt19937& random) {
  Units units = split(stream);
  for (int n = 1 + random() % 6; n > 0; --n) {
    Bytes& unit = units[random() % units.size()];
    // The first four bytes are the start code and are left alone, so units stay separable. Half of
    // the positions fall within the next 12 bytes, where the headers are. Cutting at a position
    // keeps its byte, so payload never reaches 0 and the remainder below stays defined.
    const size_t payload = unit.size() - 4;
    const size_t at = 4 + random() % (random() % 2 ? payload : std::min<size_t>(payload, 12));
    switch (random() % 5) {
      case 0:
        unit.resize(at + 1);
        break;
      case 1:
        std::fill(unit.begin() + at, unit.end(), random() % 2 ? 0xff : 1);
        break;
      case 2:
        // A copy of another unit, or of itself, takes this one's place: one unit is lost and
        // another may come twice.
        unit = Bytes(units[random() % units.size()]);
        break;
      default:
        // Two of five draws end here and flip a single bit.
        unit[at] ^= 1 << random() % 8;
    }
  }
  stream = join(units);
}

void expect_recovery_from_mutations(int rounds) {
  std::mt19937 random(rounds);
  for (Interlace interlace : {Interlace::None, Interlace::Fields, Interlace::Mixed})
    for (bool cabac : {false, true}) {
      // H.264 demands direct_8x8_inference wherever fields are allowed, so only the pure frame
      // streams go without it.
      const RecordShape shape = {.interlace = interlace,
                                 .chroma_format_idc = 1 + cabac,
                                 .direct_8x8_inference = interlace != Interlace::None,
                                 .direct = cabac ? DirectBlocks::AnyTemporal : DirectBlocks::AnySpatial,
                                 .frames = 5};
      const Bytes sound = recode(RandomRecords(shape, rounds), {.cabac = cabac}).stream;
      const std::vector<DescribedPicture> expected = ModuleStream().read(sound);
      for (int round = 0; round < rounds; ++round) {
        Bytes damaged = sound;
        mutate(damaged, random);
        // A new stream each round, so a failure comes from this round's damage alone. What the
        // damaged bytes are answered with doesn't matter, only that the sound stream behind them
        // reads as if nothing had happened.
        ModuleStream stream;
        stream.read(damaged);
        ASSERT_TRUE(stream.read(sound) == expected) << "round " << round;
      }
    }
}

TEST(ModuleDamage, TheNextIdrPictureIsReadAgain) { expect_recovery_from_mutations(15); }
TEST(LongModuleDamage, TheNextIdrPictureIsReadAgain) { expect_recovery_from_mutations(1500); }

// The first counts the allocations that still succeed before one fails, the second the blocks not
// yet freed.
int g_allocations_left, g_live_blocks;

void* failing_once(size_t size) {
  // The counter goes on below zero, so exactly one call fails: from 2, two calls succeed, the
  // third returns null and later ones succeed again.
  if (g_allocations_left-- == 0) return nullptr;
  ++g_live_blocks;
  return std::malloc(size);
}
void counted_free(void* block) {
  --g_live_blocks;
  std::free(block);
}

TEST(ModuleDamage, AnyAllocationMayFail) {
  const Bytes sound = join(three_pictures(true));
  // Each round lets a later allocation fail. The loop ends when a whole read leaves the counter at
  // 0 or more, since then no allocation failed. Opening may itself fail, and then only the balance
  // of blocks is checked.
  for (int failing = 0;; ++failing) {
    g_allocations_left = failing;
    if (DecoderModuleStream* opened = avcdecoder::open_stream(CExtAllacator(failing_once, counted_free))) {
      ModuleStream stream(opened);
      const std::vector<DescribedPicture> pictures = stream.read(sound);
      if (g_allocations_left >= 0) break;
      // The failed allocation must cost at least one picture, answered with count 0, and the same
      // stream must then read everything correctly.
      EXPECT_GT(std::ranges::count(pictures, DescribedPicture()), 0) << "allocation " << failing;
      EXPECT_TRUE(stream.read(sound) == ModuleStream().read(sound)) << "allocation " << failing;
    }
    // The stream has been closed at the end of the block above, so any block still live was
    // leaked.
    ASSERT_EQ(g_live_blocks, 0);
  }
}

}  // namespace
}  // namespace h264
