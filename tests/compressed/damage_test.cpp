// Input, memory and decoder modules that can't be trusted. Much of this is for the sanitizers to judge.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <random>

#include "compressed/road_support.h"
#include "convert/fourcc.h"
#include "reencode/driver.h"

namespace {

using namespace test_road;
using namespace h264;

// ---- Input ----

void damage(Bytes& stream, std::mt19937& random) {
  const auto any = [&](size_t n) { return random() % n; };
  // Stopping at 50 bytes keeps any(50) inside the stream. Of six changes, on average, one cuts the
  // stream short, one takes out up to 299 bytes and four flip a bit.
  for (int count = 1 + any(3); count > 0 && stream.size() > 50; --count) {
    const size_t at = any(any(3) ? stream.size() : 50);  // the parameter sets get more than their share
    if (const size_t kind = any(6); kind == 0)
      stream.resize(at);
    else if (kind == 1)
      stream.erase(stream.begin() + at, stream.begin() + at + any(std::min<size_t>(stream.size() - at, 300)));
    else
      stream[at] ^= 1 << any(8);
  }
}

// One host lives through all rounds of a mode, so whatever a damaged stream leaves behind in it
// meets the next one. The results for damaged input aren't looked at; the undamaged stream has to
// come through without an error and show its five frames.
void expect_survives_damage(const Fields& fields, const Clip& clip, int preset, int rounds) {
  const Bytes good = with_high_hrd_rate(encode(fields, 5, clip, preset));
  std::mt19937 random(rounds);
  for (int mode : {kPass, kExtract, kTransrate, kTransrate}) {
    RoadHost host(at_rate(50'000, random() % 2), {32, 32});
    ASSERT_EQ(host.start(), 0);
    for (int round = 0; round < rounds; ++round) {
      Bytes stream = good;
      damage(stream, random);
      host.put_chunk(mode, stream);
      host.put_chunk(mode, {});
      host.shown.clear();
      // In three rounds of four the next damaged stream follows at once, and extraction is never
      // given the good one.
      if (mode == kExtract || round % 4) continue;
      EXPECT_EQ(host.put_chunk(mode, good) + host.put_chunk(mode, {}), 0) << "round " << round;
      EXPECT_EQ(host.shown.size(), 5u);
    }
    host.done();
  }
  test_host::take_messages();
}

TEST(Damage, LeavesTheNextStreamWhole) {
  expect_survives_damage({{"slice_arg", 2}}, {64, 48}, kHigh, 40);
  expect_survives_damage({{"entropy_coding_mode", 0}}, {48, 32, 10, true}, 7, 40);
}

TEST(LongDamage, LeavesTheNextStreamWhole) {
  for (int cabac : {0, 1}) {
    expect_survives_damage({{"entropy_coding_mode", cabac}, {"use_scaling_matrix", 1}}, {64, 48}, kHigh,
                           1500);
    for (int structure : {1, 2})
      expect_survives_damage({{"entropy_coding_mode", cabac}, {"interlace_mode", structure}}, {352, 300},
                             kHigh, 100);
  }
}

TEST(Damage, TheHookSeesNothingOfAPictureBeyondAllLevels) {
  // 1023 stands for 1024 macroblocks, or 16384 samples, each way. That makes over a million
  // macroblocks, where the highest level allows 139'264. The units still pass, but the picture is
  // shown with a width of 0.
  const Bytes stream = edit_sps(encode({}, 1), [](SpsValues& sps) {
    sps.pic_width_in_mbs_minus1 = sps.pic_height_in_map_units_minus1 = 1023;
  });
  const Outcome outcome = run(kPass, stream);
  EXPECT_TRUE(outcome.whole && outcome.stream == join(split(stream)));
  ASSERT_EQ(outcome.shown.size(), 1u);
  EXPECT_EQ(outcome.shown[0].info.width, 0);
}

// A preview picture of the host has the chroma format that its record names, whatever the stream says.
TEST(Damage, TheStreamHasNoSayInHowMuchIsReadOfTheHostsPicture) {
  const Clip clip{64, 48};
  const Bytes full_chroma_sps = {0, 0, 0, 1, 0x67, 0xf4, 0, 0x1e, 0x44, 0x65, 0xa7, 0x90, 0, 0, 1};
  constexpr int kLuma = 64 * 48;
  const struct {
    u32 code, shown_as;
    int chroma_columns, chroma_rows;
  } kCases[] = {{0, fourcc("I420"), 32, 24},
                {fourcc("I422"), fourcc("I422"), 32, 48},
                {fourcc("I444"), fourcc("I444"), 64, 48}};
  RoadHost host({}, clip);
  host.with_recon = false;
  ASSERT_EQ(host.start(), 0);
  for (const auto& c : kCases) {
    const int chroma = c.chroma_columns * c.chroma_rows;
    // Buffers of exact size let the address sanitizer catch a read or write beyond what the
    // record's format calls for.
    Bytes picture(kLuma + 2 * chroma), shown(picture.size());
    std::ranges::generate(picture, std::mt19937(chroma));
    DecodedPictureInfo info{clip.width, clip.height, c.code, 0, picture.data(), {}, clip.width, {}};
    PreviewFrame preview{64, 48, c.shown_as, 0, {}, {64, c.chroma_columns, c.chroma_columns}, nullptr};
    for (int i = 0; i < 3; ++i) preview.plane[i] = shown.data() + (i ? kLuma + (i - 1) * chroma : 0);
    // The picture's record stands last, behind two entries of type 0, so the chain has to be
    // followed to its end.
    ReencodeSideInfo chain[4] = {{H264_SIDE_COMPRESSED, kPass, 0, nullptr, &chain[1]},
                                 {0, 0, 0, nullptr, &chain[2]},
                                 {0, 0, 0, nullptr, &chain[3]},
                                 {H264_SIDE_PREVIEW_PICTURE, 0, 0, &info, nullptr}};
    EXPECT_EQ(host.put_chunk(kPass, full_chroma_sps), 0);
    for (int again = 0; again < 2; ++again) {  // the host may keep its record
      std::ranges::fill(shown, 0);
      EXPECT_EQ(host.put(H264_FRAME_SOURCE_PREVIEW | H264_FRAME_SIDE_INFO,
                         {reinterpret_cast<uintptr_t>(&preview), reinterpret_cast<uintptr_t>(chain)}),
                0);
      EXPECT_TRUE(shown == picture) << kLuma + 2 * chroma << " samples";
      // A record with code 0 comes back with I420 filled in, so its second round starts from a
      // named format.
      EXPECT_EQ(info.fourcc, c.shown_as);
    }
  }
}

// ---- Memory ----

std::atomic<int> g_countdown{0}, g_live{0};  // the call that gets nothing; blocks in use

void* failing_resources(const char* name) {
  if (!std::strcmp(name, "malloc"))
    return reinterpret_cast<void*>(+[](size_t size) -> void* {
      // Only the call that brings the countdown to exactly 0 gets nothing. From 0 or below it just
      // keeps falling, so setting it to 0 turns the failures off.
      if (--g_countdown == 0) return nullptr;
      ++g_live;
      return std::memset(std::malloc(size), 0xA5, size);
    });
  if (!std::strcmp(name, "free"))
    return reinterpret_cast<void*>(+[](void* block) {
      // A null block would be counted too, and leave g_live below 0.
      --g_live;
      std::free(block);
    });
  return test_host::resources()(name);
}

TEST(Damage, MemoryMayRunOutAtAnyAllocation) {
  const Bytes stream = with_high_hrd_rate(encode({{"slice_arg", 2}}, 4));
  for (int mode : {kPass, kTransrate}) {
    const Outcome all = run(mode, stream, at_rate(50'000));
    // Goes on for as long as the last round reached its failing call. If a run makes 40
    // allocations, failing = 41 leaves the countdown at 1 and ends the loop.
    for (int failing = 1; failing == 1 || g_countdown <= 0; ++failing) {
      g_countdown = 0;
      {
        RoadHost host(at_rate(50'000), {}, failing_resources);
        ASSERT_EQ(host.start(), 0);
        g_countdown = failing;
        const bool complaint = host.put_chunk(mode, stream) + host.done();
        EXPECT_EQ(complaint, g_countdown <= 0) << "allocation " << failing;
        EXPECT_EQ(test_host::take_messages().empty(), !complaint);
        // The pictures have two slices, so an odd number of them in a unit would be half a frame.
        for (const test_host::Unit& unit : host.sink.units)
          EXPECT_EQ(std::ranges::count_if(split(unit.bytes), is_slice) % 2, 0) << "a frame in part";
        EXPECT_TRUE(complaint || host.sink.stream == all.stream);
      }
      // Stands outside the block because the host has to be gone before its memory can be counted.
      ASSERT_EQ(g_live, 0);
    }
  }
}

// ---- Modules ----

// The real module, with one of its calls or replies changed.
struct Module {
  static inline DecoderModuleStream real;
  static inline std::function<void(DecoderModuleStream&)> change;

  static DecoderModuleStream* open(u32, u32, u32) {
    static ModuleLoader loader;
    if (!loader.loaded()) loader.Load(module_folder() + "tw_avcdecoder");
    DecoderModuleStream* stream =
        reinterpret_cast<OpenDecoderStream>(loader.GetSymbol(kDecoderModuleEntry))(0, 0, 0);
    // Saved before the change, so that a replacement can still call the real function. The driver
    // gets the module's own stream, patched in place.
    real = *stream;
    change(*stream);
    return stream;
  }
};

struct KeptOutput final : ReencodeOutput {
  ReencodeTiming reencode_timing_delays(const ReencodedFrame&, int) const override { return {}; }
  bool reencode_output_access_unit(const ReencodedFrame& frame) override {
    frames.emplace_back(frame.bytes.begin(), frame.bytes.end());
    return true;
  }
  Units frames;
};

HostPtr<ReencodeDriver> make_driver(KeptOutput& output, OpenDecoderStream module) {
  const ReencodeContextParams params{.printers = host_printers(test_host::resources(), CExtAllacator()),
                                     .bit_rate = 50'000};
  return ReencodeDriver::create(params, output, module);
}

Messages transrate_with(const Bytes& stream, std::function<void(DecoderModuleStream&)> change) {
  // Module::open calls this, so it has to be set before the driver is made.
  Module::change = std::move(change);
  KeptOutput output;
  const HostPtr<ReencodeDriver> driver = make_driver(output, Module::open);
  // Drains even when put has failed. Either failure must leave a message, and success none.
  const bool put = driver->put(H264_REENCODE_TRANSRATE, stream, 0), drained = driver->drain();
  const Messages messages = test_host::take_messages();
  EXPECT_EQ(put && drained, messages.empty());
  return messages;
}

TEST(Modules, OneThatOpensNothingIsNamed) {
  KeptOutput output;
  EXPECT_FALSE(make_driver(output, [](u32, u32, u32) -> DecoderModuleStream* { return nullptr; }));
  EXPECT_NE(test_host::take_messages().at(0).find("tw_avcdecoder"), std::string::npos);
}

TEST(Modules, OneThatNeverAnswersIsAnError) {
  const Messages stuck = dropped_for("a decoder module that doesn't answer");
  // This one refuses its input, while the next claims to have taken it. Neither passes anything on
  // to the real module, so no picture can come out.
  const auto takes_nothing = [](auto& m) {
    m.put_data = [](DecoderModuleStream*, const u8*, u32) { return 0u; };
  };
  const auto swallows = [](auto& m) {
    m.put_data = [](DecoderModuleStream*, const u8*, u32 size) { return size; };
  };
  const Bytes stream = encode(kNoB + Fields{{"idr_interval", 200}, {"vcsd_mode", 0}}, 135, {32, 32});
  EXPECT_EQ(transrate_with(stream, takes_nothing), stuck);
  EXPECT_EQ(transrate_with(stream, swallows), stuck);
  EXPECT_EQ(transrate_with(split_frames(stream)[0], swallows), stuck);
}

// Holds the last units back from the real module, until more of them come or a flush.
struct LateModule {
  static constexpr size_t kHeldUnits = 9;
  static inline std::deque<Bytes> held;  // an empty one is a flush

  static u32 put(DecoderModuleStream*, const u8* bytes, u32 size) {
    held.emplace_back(bytes, bytes + size);
    return size;
  }

  // Feeds the real module only when its status is asked for: while it has no answer, and either
  // more than nine units are held or a flush is among them. With nine held and no flush the reply
  // is that input is needed; a tenth unit releases the oldest.
  static u32 control(DecoderModuleStream* stream, u32 value, u32 id, void* buffer, u32 size) {
    const auto ask = [&] { return Module::real.control(stream, value, id, buffer, size); };
    if (id != kDecoderGetStatus) return ask();
    while (!ask() && (held.size() > kHeldUnits || std::ranges::count(held, Bytes()))) {
      const Bytes& unit = held.front();
      // A unit that isn't taken in full stays in front and is offered again after the next look at
      // the status.
      if (Module::real.put_data(stream, unit.empty() ? nullptr : unit.data(), unit.size()) == unit.size())
        held.pop_front();
    }
    return ask() ? ask() : kDecoderNeedsInput;
  }

  static void install(DecoderModuleStream& stream) {
    held.clear();
    stream.put_data = put;
    stream.control = control;
  }
};

TEST(Modules, OneThatAnswersLateGivesTheSameFrames) {
  const Fields sliced = {{"slice_arg", 2}, {"idr_interval", 5}};
  Units with_gap = split_frames(encode(kNoB, 8, {48, 32}));
  // The seventh frame is cut out, and the eighth is then dropped for the gap, so six of the eight
  // are left.
  with_gap.erase(with_gap.begin() + 6);
  const Bytes stream = with_high_hrd_rate(join(
      {encode(sliced, 8), join(with_gap), encode(sliced + Fields{{"interlace_mode", 1}}, 4, {352, 300})}));
  Units frames[2];
  for (bool late : {false, true}) {
    Module::change = late ? LateModule::install : +[](DecoderModuleStream&) {};
    KeptOutput output;
    const HostPtr<ReencodeDriver> driver = make_driver(output, Module::open);
    EXPECT_FALSE(driver->put(H264_REENCODE_TRANSRATE, stream, 0));
    // The real module alone gives at least 17 of the 18 frames during put; the late one keeps some
    // until the drain.
    EXPECT_EQ(output.frames.size() < 8 + 6 + 3, late);
    EXPECT_TRUE(driver->drain());
    EXPECT_EQ(test_host::take_messages(), dropped_for("a gap in frame_num"));
    frames[late] = output.frames;
  }
  EXPECT_EQ(frames[0].size(), 8u + 6 + 4);
  EXPECT_TRUE(frames[0] == frames[1]);
}

size_t element_size(u32 type) {
  if (type == kBlockMbHeaders) return sizeof(DecoderMbHeader);
  if (type == kBlockPartitions || type == kBlockCoefficients) return sizeof(DecoderBlockEntry);
  return type == kBlockVectors ? 4 : type == kBlockLevels ? 2 : 1;
}

// Copies of exact size, in which one block is cut or has a byte changed.
u32 spoil_reply(DecoderModuleStream* stream, u32 value, u32 id, void* buffer, u32 size) {
  // Never reseeded, so the rounds go on drawing new damage, yet a run can be repeated. The blocks
  // and their copies are static because the reply still points to them after the return.
  static std::mt19937 random;
  static std::vector<DecoderDataBlock> blocks;
  static Units data;
  const u32 result = Module::real.control(stream, value, id, buffer, size);
  if (id != kDecoderGetMbData) return result;
  auto& reply = *static_cast<DecoderMbDataReply*>(buffer);
  blocks.assign(reply.blocks, reply.blocks + reply.count);
  data.clear();
  // Two replies in three, on average, have no victim. In the loop data.size() is the index of the
  // block at hand.
  const size_t victim = random() % (3 * blocks.size());
  for (DecoderDataBlock& block : blocks) {
    const bool spoilt = data.size() == victim && block.count, cut = spoilt && random() % 4 == 0;
    if (cut) block.count = random() % block.count;
    const auto* bytes = static_cast<const u8*>(block.data);
    // Copied at its size after the cut, so that the address sanitizer sees a read beyond it. When
    // data grows, the inner vectors move with their buffers, and pointers already handed out stay
    // valid.
    Bytes& copy = data.emplace_back(bytes, bytes + block.count * element_size(block.type));
    if (spoilt && !cut) copy[random() % copy.size()] ^= 1 << random() % 8;
    block.data = copy.data();
  }
  reply.blocks = blocks.data();
  return result;
}

TEST(Modules, RepliesAreChecked) {
  const Bytes stream = with_high_hrd_rate(encode({}, 5, {48, 32}));
  int refused = 0;
  for (int round = 0; round < 400; ++round)
    refused += transrate_with(stream, [](auto& m) { m.control = spoil_reply; }) ==
               dropped_for("an impossible reply of the decoder module");
  // A changed byte doesn't always make a reply impossible, and many replies aren't changed, so
  // only a share of the 400 rounds has to be refused.
  EXPECT_GT(refused, 100);
}

}  // namespace
