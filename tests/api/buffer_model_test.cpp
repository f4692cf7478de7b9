// Finished streams against the decoder's buffer, by what they say of their own schedule.
#include <gtest/gtest.h>

#include "api/host_support.h"
#include "ratecontrol/annex_c_stream.h"
#include "referee/referee.h"

namespace {

using test_host::Clip;
using test_host::Fields;
using test_host::Host;

// Encodes clips under a declared decoder buffer, reads the finished stream back and has its own
// schedule checked, where an empty string means no fault. Settings are built from lists of named
// fields: common ones first, those of a case behind them. The sessions differ in rate mode,
// picture structure, and changes of rate or buffer while pictures are under way. Messages gather
// outside the host until they are taken, so a test that counts them relies on earlier ones having
// been fetched.
constexpr int kHigh = 5;

struct BufferCase {
  const char* name;
  Fields fields;
  Fields later;  // changes halfway
};

// The bool chooses a constant rate when true and a variable one when false.
class BufferModel : public testing::TestWithParam<std::tuple<BufferCase, bool>> {};

// The buffer is given as a time and turned into bytes: 256000 bits a second for 0.5 seconds make
// 16000 bytes. A variable rate may peak at one and a half times its mean, here 384000.
Fields rates(bool constant, int rate, double seconds) {
  return {{"bit_rate_mode", constant ? 0 : 2},
          {"hrd_maintain", 1},
          {"bit_rate", rate},
          {"max_bit_rate", constant ? rate : rate * 3 / 2},
          {"bit_rate_buffer_size", rate * seconds / 8}};
}

// Cuts at places that no group of pictures expects, and a still scene.
TEST_P(BufferModel, Holds) {
  const auto& [c, constant] = GetParam();
  const bool fields_coded = std::string(c.name) == "Fields";  // smaller pictures are always progressive
  const Clip clip{fields_coded ? 352 : 176, fields_coded ? 300 : 144, 8, false, true};
  Fields fields = rates(constant, 256000, 0.5);
  fields.insert(fields.end(), {{"idr_interval", 25}, {"min_idr_interval", 1}, {"num_parallel_pics", 3}});
  fields.insert(fields.end(), c.fields.begin(), c.fields.end());
  Host host(test_host::make_settings(kHigh, clip, fields), clip);
  ASSERT_EQ(host.init(), 0);
  for (const int frames : {40, 17, 33, 60}) {
    host.put_frames(frames);
    // Moves on in the clip, which makes the cut before the next run of pictures.
    host.skipped += 1000;
    if (std::string(c.name) == "Flushed") {
      EXPECT_EQ(host.flush(), 0);  // the end of the sequence comes after its last picture has left
    }
    // The change comes once, behind 40 + 17 + 33 = 90 pictures, and 60 more follow it.
    if (frames != 33 || c.later.empty()) continue;
    // An update takes complete settings, not a difference, so the changed fields go behind the
    // ones used so far. The order matters where a name comes twice, as bit_rate does in LowerRate.
    fields.insert(fields.end(), c.later.begin(), c.later.end());
    const OutVideoSettings later = test_host::make_settings(kHigh, clip, fields);
    EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &later), 0);
  }
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(annex_c::faults(annex_c::read_schedule(host.sink.stream)), "");
  EXPECT_EQ(referee::check(host.sink.stream, host.recon()), "");

  // The lowest start value lets the first decoding time be negative. The latest presentation time
  // is searched for, since with reordering the last unit needn't have it.
  int64_t dts = INT64_MIN, seconds = 0;
  for (const test_host::Unit& unit : host.sink.units) {
    const AuxTimestampInfo t = unit.timestamps();
    EXPECT_GE(t.dts, dts);
    dts = t.dts;
    seconds = std::max(seconds, t.pts / 27000000);
  }
  // The sink holds one unit more than there were pictures, so the last picture is the one before
  // the end.
  const auto& last = host.sink.units[host.sink.units.size() - 2];
  // The factor 8e-3 turns bytes into kilobits. Times are in ticks of 27 MHz and were cut to whole
  // seconds, hence the 1: at 25 pictures a second the last of 150 is at 5.96 s, which counts as 5
  // and gives 6.
  EXPECT_NEAR(last.get<AuxStatisticsInfo>(H264_AUX_STATISTICS).average_kbits_per_second,
              8e-3 * host.sink.stream.size() / (seconds + 1), 60);
}

// The second model counts slices and filler alone.
TEST(ConstantRate, HoldsForBothModels) {
  constexpr int kBothWithTiming = 0x1c1;  // vui_presentation
  const Clip clip{176, 144, 8, false, true};
  Fields fields = rates(true, 256000, 0.5);
  // The floor under the quantiser keeps pictures small, so that the constant rate isn't used up by
  // slices alone.
  fields.insert(fields.end(), {{"min_quant", 30}, {"vui_presentation", kBothWithTiming}});
  const auto result = test_host::encode(test_host::make_settings(kHigh, clip, fields), clip, 100, false);
  for (const bool vcl : {false, true})
    EXPECT_EQ(annex_c::faults(annex_c::read_schedule(result.stream, vcl)), "") << vcl;
}

struct OverrunCase {
  const char* name;
  int mode;
  Fields fields;
};

class Overrun : public testing::TestWithParam<OverrunCase> {};

// What can be made small enough is, whatever the mode; what can't be is told once.
TEST_P(Overrun, IsAvoidedOrTold) {
  const OverrunCase& p = GetParam();
  const Clip clip{352, 300, 8, false, true};
  for (const bool fits : {true, false}) {
    // The buffer holds half a second in both cases: 64000 bytes at the high rate, only 256 at the
    // low one.
    const int rate = fits ? 1024000 : 4096;
    // A quantiser of 10 asks for large pictures, so a mode that follows it has to go above it to
    // stay within the buffer.
    Fields fields{{"bit_rate_mode", p.mode},
                  {"hrd_maintain", 1},
                  {"bit_rate", rate},
                  {"max_bit_rate", rate},
                  {"bit_rate_buffer_size", rate / 16.0},
                  {"quant_pI", 10},
                  {"quant_pP", 10},
                  {"quant_pB", 10},
                  {"idr_interval", 10}};
    fields.insert(fields.end(), p.fields.begin(), p.fields.end());
    Host host(test_host::make_settings(kHigh, clip, fields), clip);
    ASSERT_EQ(host.init(), 0);
    host.put_frames(30);
    EXPECT_EQ(host.done(), 0);
    EXPECT_EQ(annex_c::faults(annex_c::read_schedule(host.sink.stream)).empty(), fits);
    const std::vector<std::string> messages = test_host::take_messages();
    // One message for the session, though 30 pictures went in.
    ASSERT_EQ(messages.size(), fits ? 0u : 1u) << testing::PrintToString(messages);
    if (fits) continue;
    EXPECT_NE(messages[0].find("arrives late"), std::string::npos) << messages[0];
    const auto first = host.sink.units[0].get<AuxPictureInfo>(H264_AUX_PICTURE);
    // The blank behind the number keeps picture 1 from being found in picture 10.
    EXPECT_NE(messages[0].find("picture " + std::to_string(first.frame_number) + " "), std::string::npos)
        << messages[0];
  }
}

const OverrunCase kOverruns[] = {
    {"Constant", 0, {}},
    {"Variable", 2, {{"timestamp_offset", 1000}}},
    {"TargetQuality", 3, {}},
    {"TargetQualityFields", 3, {{"interlace_mode", 1}, {"reordering_delay", 3}, {"leading_b_frames", 1}}}};

INSTANTIATE_TEST_SUITE_P(Modes, Overrun, testing::ValuesIn(kOverruns),
                         [](const auto& info) { return std::string(info.param.name); });

// A change that no IDR picture takes before the next one leaves the stream as far ahead as it was.
TEST(ConstantRate, KeepsItsBufferWhenAChangeIsPassedOver) {
  const Clip clip{176, 144, 8, false, true};
  const auto with_rates = [&](bool constant, int rate, double seconds) {
    Fields fields = rates(constant, rate, seconds);
    fields.insert(fields.end(), {{"idr_interval", 50},
                                 {"vcsd_mode", 0},
                                 {"min_quant", 30},  // the buffer stays full
                                 {"search_range", 31},
                                 {"level_id", 13}});
    return test_host::make_settings(kHigh, clip, fields);
  };
  // The second is to be refused. The first buffer lasts 4 s at 256000 bits a second, 128000 bytes;
  // the same lead at 768000 would take 384000 bytes.
  const OutVideoSettings updates[] = {with_rates(false, 256000, 0.5), with_rates(true, 768000, 0.5),
                                      with_rates(true, 256000, 0.5)};
  Host host(with_rates(true, 256000, 4), clip);
  ASSERT_EQ(host.init(), 0);
  host.put_frames(20);
  std::vector<int> results;
  // The updates come after 20, 25 and 30 pictures, before the IDR picture due at 50, so the third
  // replaces the first while that is still waiting.
  for (const OutVideoSettings& update : updates) {
    results.push_back(h264OutVideoUpdateSettings(host.encoder, &update));
    host.put_frames(5);
  }
  EXPECT_EQ(results, (std::vector<int>{0, 1, 0}));
  host.put_frames(65);
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(annex_c::faults(annex_c::read_schedule(host.sink.stream)), "");
  const std::vector<std::string> messages = test_host::take_messages();
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_NE(messages[0].find("can't rise above"), std::string::npos) << messages[0];

  // With an IDR picture for it the variable rate uses the lead up, also while the encoder is still behind.
  Host second(with_rates(true, 256000, 4), clip);
  ASSERT_EQ(second.init(), 0);
  second.put_frames(20);
  EXPECT_EQ(h264OutVideoUpdateSettings(second.encoder, &updates[0]), 0);
  // The forced key picture is number 20 and takes the waiting change at once; its unit is looked
  // up again below.
  EXPECT_EQ(second.put(H264_FRAME_FORCE_KEY_PICTURE), 0);
  second.put_frames(2);
  // 0.3 s at 768000 bits a second are 28800 bytes, less than the lead the stream still has from
  // its first 4 s.
  const OutVideoSettings short_buffer = with_rates(true, 768000, 0.3);  // it has to grow
  EXPECT_EQ(h264OutVideoUpdateSettings(second.encoder, &short_buffer), 0);
  second.put_frames(77);
  EXPECT_EQ(h264OutVideoUpdateSettings(second.encoder, &updates[0]), 0);
  EXPECT_EQ(second.put(H264_FRAME_FORCE_KEY_PICTURE), 0);
  EXPECT_EQ(second.done(), 0);
  EXPECT_EQ(annex_c::faults(annex_c::read_schedule(second.sink.stream)), "");
  const std::vector<referee::AccessUnit> units = referee::read_stream(second.sink.stream);
  // Unit 20 and the last one are both forced pictures under updates[0], so the same settings have
  // to give the same scale.
  EXPECT_EQ(units.back().sps().vui.nal_hrd.cpb_size_scale, units[20].sps().vui.nal_hrd.cpb_size_scale)
      << "the grown buffer between them had another one";
}

// After an abort a waiting change is in force at once, but the stream is still as far ahead as it was.
TEST(ConstantRate, KeepsItsBufferWhenAChangeIsAborted) {
  const Clip clip{176, 144, 8, false, true};
  const auto with_rates = [&](bool constant, int rate, double seconds) {
    Fields fields = rates(constant, rate, seconds);
    fields.insert(fields.end(), {{"min_quant", 30}, {"search_range", 31}, {"level_id", 13}});
    return test_host::make_settings(kHigh, clip, fields);
  };
  Host host(with_rates(true, 256000, 4), clip);
  ASSERT_EQ(host.init(), 0);
  host.put_frames(20);
  // Lets the first 20 pictures out, so that the next change waits with no picture behind it.
  EXPECT_EQ(host.flush(), 0);
  const OutVideoSettings updates[] = {with_rates(false, 256000, 0.5), with_rates(true, 768000, 0.5),
                                      with_rates(true, 256000, 0.5)};
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &updates[0]), 0);
  // The second abort finds nothing left to drop and has to succeed as well.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(host.flush(true), 0);
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &updates[1]), 1) << "the level allows no such buffer";
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &updates[2]), 0);
  host.put_frames(40);
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(annex_c::faults(annex_c::read_schedule(host.sink.stream)), "");
  // Drops the message of the refused update, which would otherwise be counted by a later test.
  test_host::take_messages();
}

const Fields kNoBPictures = {
    {"reordering_delay", 1}, {"b_slice_reference", 0}, {"b_slice_pyramid", 0}, {"adaptive_b_frames", 0}};
const Fields kPyramid = {
    {"reordering_delay", 8}, {"b_slice_reference", 1}, {"b_slice_pyramid", 1}, {"num_reference_frames", 4}};

// Ten cases in two rate modes make 20 sessions. HigherRate has 40000 bytes for 512000 bits a
// second, 0.625 s, while HigherRateSameBuffer keeps 16000 bytes, which then last only 0.25 s. In
// FewerFrames the time scale agrees with the rate: 27000000 / 2160000 = 12.5.
INSTANTIATE_TEST_SUITE_P(
    Streams, BufferModel,
    testing::Combine(
        testing::Values(
            BufferCase{"Plain", kNoBPictures, {}}, BufferCase{"Pyramid", kPyramid, {}},
            BufferCase{"Fields", {{"interlace_mode", 1}, {"reordering_delay", 3}}, {}},
            BufferCase{"Preview", {{"hrd_preview", 1}, {"buffering", 1}}, {}},
            BufferCase{"Flushed", {{"write_seq_end_code", 2}}, {}},
            BufferCase{"SpareRate", {{"min_quant", 30}}, {}},
            BufferCase{"LowerRate", {}, {{"bit_rate", 128000}, {"max_bit_rate", 128000}}},
            BufferCase{"HigherRate",
                       {},
                       {{"bit_rate", 512000}, {"max_bit_rate", 512000}, {"bit_rate_buffer_size", 40000}}},
            BufferCase{"FewerFrames",
                       {},
                       {{"frame_rate", 12.5}, {"time_scale", 27000000}, {"num_units_in_tick", 2160000}}},
            BufferCase{"HigherRateSameBuffer", {}, {{"bit_rate", 512000}, {"max_bit_rate", 512000}}}),
        testing::Bool()),
    [](const auto& info) {
      return std::string(std::get<0>(info.param).name) + (std::get<1>(info.param) ? "Constant" : "Variable");
    });

}  // namespace
