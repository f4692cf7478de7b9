// Settings that change while a session runs: the stream stays whole, and shows the change in time.
#include <gtest/gtest.h>

#include <cmath>

#include "api/host_support.h"
#include "referee/referee.h"
#include "referee/stream_reader.h"

namespace {

using referee::AccessUnit;
using test_host::Clip;
using test_host::Host;

struct Change {
  const char* name;
  // `before` is added to the settings that the session starts with. `after` goes on top of both
  // for the update, so it lists just what changes.
  test_host::Fields before, after;
  // Null where the stream has no single field that would tell; such a change is still checked for
  // decoding and for messages.
  bool (*shows)(const AccessUnit&);  // in IDR pictures after the change and not before
};
void PrintTo(const Change& c, std::ostream* out) { *out << c.name; }

constexpr int kHigh = 5;

const Change kChanges[] = {
    {"Quantiser",
     {},
     {{"quant_pI", 44}, {"quant_pP", 45}, {"quant_pB", 46}},
     [](const AccessUnit& u) { return u.slices[0].qp() > 40; }},
    {"Rate",
     {{"bit_rate_mode", 0},
      {"bit_rate", 320000},
      {"max_bit_rate", 320000},
      {"bit_rate_buffer_size", 40000},
      {"hrd_maintain", 1}},
     {{"bit_rate", 640000}, {"max_bit_rate", 640000}, {"bit_rate_buffer_size", 60000}},
     [](const AccessUnit& u) { return u.sps().vui.hrd() && u.sps().vui.hrd()->bit_rate() == 640000; }},
    {"VariableRate",
     {{"bit_rate_mode", 2}, {"bit_rate", 320000}, {"max_bit_rate", 960000}, {"hrd_maintain", 1}},
     {{"bit_rate", 128000}, {"max_bit_rate", 512000}},
     [](const AccessUnit& u) { return u.sps().vui.hrd() && u.sps().vui.hrd()->bit_rate() == 512000; }},
    {"EntropyCoder",
     {},
     {{"entropy_coding_mode", 0}},
     [](const AccessUnit& u) { return !u.pps().entropy_coding_mode_flag; }},
    {"Weights",
     {{"me_weighted_p_mode", 0}, {"me_weighted_b_mode", 0}, {"vcsd_mode", 1}},
     {{"me_weighted_p_mode", 1}, {"me_weighted_b_mode", 1}},
     [](const AccessUnit& u) { return u.pps().weighted_pred_flag == 1; }},
    {"LoopFilter",
     {},
     {{"use_deblocking_filter", 0}},
     [](const AccessUnit& u) { return u.slices[0].disable_deblocking_filter_idc == 1; }},
    {"ChromaQuantiser",
     {},
     {{"cb_offset", 5}, {"cr_offset", -5}},
     [](const AccessUnit& u) { return u.pps().chroma_qp_index_offset == 5; }},
    {"Colours",
     {},
     {{"colour_primaries", 1}, {"transfer_characteristics", 1}, {"matrix_coefficients", 1}},
     [](const AccessUnit& u) { return u.sps().vui.colour_primaries == 1; }},
    {"Search",
     {{"search_range", 31}, {"me_subpel_mode", 0}, {"motion_search_pattern", 0}},
     {{"search_range", 255}, {"me_subpel_mode", 2}, {"motion_search_pattern", 3}},
     nullptr},
    {"Masking",
     {},
     {{"adaptive_quant_strength[0]", 50},
      {"adaptive_quant_strength[1]", -50},
      {"adaptive_quant_strength[2]", 80}},
     nullptr},
};

class Updates : public testing::TestWithParam<Change> {};

// IDR pictures are expected at frames 0, 12 and 24, and at 35, the first one behind the flush and
// the abort. The update comes behind frame 14, so the first two must show the old settings and the
// last two the new ones.
TEST_P(Updates, TakeEffectWithTheNextIdrPicture) {
  const Change& change = GetParam();
  const Clip clip{128, 96, 8, false, true};
  test_host::Fields fields = {
      {"idr_interval", 12}, {"min_idr_interval", 1}, {"reordering_delay", 3}, {"num_parallel_pics", 2}};
  fields.insert(fields.end(), change.before.begin(), change.before.end());
  Host host(test_host::make_settings(kHigh, clip, fields), clip);
  // These go behind the `before` fields, which stay in the list: the update is the full record of
  // the session with the change laid over it.
  fields.insert(fields.end(), change.after.begin(), change.after.end());
  const OutVideoSettings later = test_host::make_settings(kHigh, clip, fields);
  test_host::take_messages();
  ASSERT_EQ(host.init(), 0);
  host.put_frames(15);
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &later), 0);
  host.put_frames(20);
  EXPECT_EQ(host.flush(), 0);
  EXPECT_EQ(host.flush(true), 0);  // what looks ahead takes the change over when it restarts
  host.put_frames(12);
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(test_host::take_messages(), std::vector<std::string>());
  EXPECT_EQ(referee::check(host.sink.stream, host.recon()), "");

  int idr = 0;
  const std::vector<AccessUnit> units = referee::read_stream(host.sink.stream);
  for (size_t i = 0; i < units.size(); ++i)
    if (units[i].slices[0].idr) {
      // False for IDR pictures 0 and 1, true from the third on. The increment also makes the
      // number in the message count from 1.
      const bool changed = idr++ >= 2;
      EXPECT_TRUE(!change.shows || change.shows(units[i]) == changed) << "IDR picture " << idr;
      // Access units read from the stream and units delivered to the host share an index here, as
      // the clip isn't coded in fields.
      const auto record = host.sink.units[i].get<AuxSequenceInfo>(H264_AUX_SEQUENCE);
      const auto* hrd = units[i].sps().vui.hrd();
      // The record beside the picture has to switch at the same IDR picture as the header. Streams
      // without buffer parameters have nothing to compare.
      EXPECT_TRUE(!hrd || record.max_bit_rate == hrd->bit_rate()) << record.max_bit_rate;
    }
  EXPECT_EQ(idr, 4);
}

// The pictures soon get all of a new rate, and no more.
TEST(Update, GivesPicturesTheNewRate) {
  const Clip clip;
  // The buffer size is in bytes and the rates are in bits, so peak / 8 holds one second at the
  // peak rate.
  const auto with_rate = [&](int mode, int rate, int peak) {
    return test_host::make_settings(kHigh, clip,
                                    {{"bit_rate_mode", mode},
                                     {"bit_rate", rate},
                                     {"max_bit_rate", peak},
                                     {"bit_rate_buffer_size", peak / 8},
                                     {"hrd_maintain", 1},
                                     {"reordering_delay", 1},
                                     {"b_slice_reference", 0},
                                     {"b_slice_pyramid", 0},
                                     {"adaptive_b_frames", 0}});
  };
  constexpr int kRate = 128000;
  const OutVideoSettings cases[][2] = {
      {with_rate(2, 768000, 1536000), with_rate(0, kRate, kRate)},        // leaves a debt
      {with_rate(2, 3072000, 3840000), with_rate(2, kRate, 2 * kRate)}};  // can't be spent
  for (const auto& [before, after] : cases) {
    Host host(before, clip);
    host.with_recon = false;
    ASSERT_EQ(host.init(), 0);
    host.put_frames(50);
    EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &after), 0);
    // The forced key picture gives the change a place to take effect at frame 50, whatever the IDR
    // interval is. With the 149 frames behind it that makes 200 units.
    EXPECT_EQ(host.put(H264_FRAME_FORCE_KEY_PICTURE), 0);
    host.put_frames(149);
    EXPECT_EQ(host.done(), 0);
    const auto units = referee::read_stream(host.sink.stream);
    ASSERT_EQ(units.size(), 200u);
    // Filler data, NAL unit type 12, would bring a constant rate up to its value even if the
    // pictures got too little. It is left out to measure the pictures alone.
    constexpr int kFiller = 12;
    double bits = 0;  // of the last three seconds
    // 75 frames at 25 per second, the first of them 75 frames behind the change. They have to come
    // to 3 * 128000 = 384000 bits, give or take a tenth, so a debt or a reserve of the old rate
    // must be settled by then.
    for (size_t i = 125; i < 200; ++i)
      for (const referee::NalUnit& unit : units[i].units) bits += unit.type == kFiller ? 0 : 8.0 * unit.size;
    EXPECT_NEAR(bits / 3 / kRate, 1, 0.1);
  }
}

// Hosts that follow their network change the rate all the time. What was taken too much is still paid, though
// a large buffer would have room for it, and what was saved is still spent.
TEST(Update, KeepsTheRateWhereItChangesOften) {
  const Clip clip;
  constexpr int kRate = 128000, kFrames = 500, kGroup = 25;
  // `peak` is a factor on the rate and `buffer_seconds` a length at kRate: 20 seconds are 320000
  // bytes.
  struct {
    int mode, peak, buffer_seconds, other_rate;
  } const cases[] = {{2, 2, 2, kRate + 1000}, {0, 1, 20, kRate + 1000}, {0, 1, 20, kRate / 4}};
  for (const auto& [mode, peak, buffer_seconds, other_rate] : cases) {
    OutVideoSettings settings =
        test_host::make_settings(kHigh, clip,
                                 {{"bit_rate_mode", mode},
                                  {"bit_rate", kRate},
                                  {"max_bit_rate", peak * kRate},
                                  {"bit_rate_buffer_size", buffer_seconds * kRate / 8},
                                  {"hrd_maintain", 1},
                                  {"idr_interval", kGroup}});
    Host host(settings, clip);
    host.with_recon = false;
    ASSERT_EQ(host.init(), 0);
    // Each pass codes a group of 25 and then sets the rate for the next one. Group 0 has kRate,
    // group 1 the other rate, and so on, ten groups of each. The last update is followed by no
    // frame.
    for (int frame = 0; frame < kFrames; frame += kGroup) {
      host.put_frames(kGroup);
      settings.bit_rate = frame / kGroup % 2 ? kRate : other_rate;
      // The peak moves with the rate, but the buffer size in `settings` stays as it was.
      settings.max_bit_rate = peak * settings.bit_rate;
      EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &settings), 0);
    }
    EXPECT_EQ(host.done(), 0);
    // Both rates apply to the same number of frames, so their mean is what the stream should have.
    // For kRate / 4 that is (128000 + 32000) / 2 = 80000 bits per second, or 200000 bytes in 20
    // seconds.
    const double asked = (kRate + other_rate) / 2.0;
    EXPECT_NEAR(8.0 * host.sink.stream.size() * 25 / kFrames / asked, 1, 0.1)
        << "mode " << mode << ", " << other_rate;
  }
}

// After a flush frame numbers begin anew; a change from before it must not wait for them to come round.
TEST(Update, IsDueAfterAFlush) {
  const Clip clip;
  const test_host::Fields fields = {{"reordering_delay", 3}};
  Host host(test_host::make_settings(kHigh, clip, fields), clip);
  const OutVideoSettings later =
      test_host::make_settings(kHigh, clip, {{"reordering_delay", 3}, {"entropy_coding_mode", 0}});
  ASSERT_EQ(host.init(), 0);
  host.put_frames(10);
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &later), 0);
  // The flush ends the run of frames that the update could have waited in; the next frame has to
  // begin with the new settings.
  EXPECT_EQ(host.flush(), 0);
  host.put_frames(3);
  EXPECT_EQ(host.done(), 0);
  const auto units = referee::read_stream(host.sink.stream);
  ASSERT_EQ(units.size(), 13u);
  // Unit 9 is the last one from before the flush and unit 10 the first behind it. The frames
  // before the flush keep the old entropy coder, although the update was given first.
  EXPECT_TRUE(units[9].pps().entropy_coding_mode_flag);
  EXPECT_FALSE(units[10].pps().entropy_coding_mode_flag);
  EXPECT_EQ(referee::check(host.sink.stream, host.recon()), "");
}

// A stream without rate control claims no buffer that it would have to keep to.
TEST(Update, KeepsAConstantQuantiserWithoutABuffer) {
  const Clip clip;
  const test_host::Fields constant_rate = {{"bit_rate_mode", 0},
                                           {"hrd_maintain", 1},
                                           {"bit_rate", 256000},
                                           {"max_bit_rate", 256000},
                                           {"bit_rate_buffer_size", 32000}};
  Host host(test_host::make_settings(kHigh, clip, {{"quant_pI", 30}}), clip);
  const OutVideoSettings later = test_host::make_settings(kHigh, clip, constant_rate);
  ASSERT_EQ(host.init(), 0);
  host.put_frames(1);
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &later), 0);
  EXPECT_EQ(host.put(H264_FRAME_FORCE_KEY_PICTURE), 0);
  EXPECT_EQ(host.done(), 0);
  // The first picture and the forced one alike: the session goes on with its constant quantiser
  // though `later` asks for a constant rate, so neither header may promise a buffer.
  for (const AccessUnit& unit : referee::read_stream(host.sink.stream)) EXPECT_FALSE(unit.sps().vui.hrd());
}

// However far the host is ahead, a change doesn't wait for the one after it.
TEST(Update, KeepsItsPlaceBeforeTheNext) {
  const Clip clip;
  const auto with_quantiser = [&](int qp) {
    // The IDR interval equals the number of frames put between two updates, which gives each
    // change exactly one IDR picture to show itself in.
    return test_host::make_settings(kHigh, clip, {{"quant_pI", qp}, {"idr_interval", 5}, {"buffering", 2}});
  };
  const OutVideoSettings settings[] = {with_quantiser(20), with_quantiser(30), with_quantiser(40)};
  Host host(settings[0], clip);
  ASSERT_EQ(host.init(), 0);
  // The first update repeats what the host was made with. No flush separates the rounds, so
  // several changes can be under way at once.
  for (const OutVideoSettings& s : settings) {
    EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &s), 0);
    host.put_frames(5);
  }
  EXPECT_EQ(host.done(), 0);
  std::vector<int> quantisers;
  for (const AccessUnit& unit : referee::read_stream(host.sink.stream))
    if (unit.slices[0].idr) quantisers.push_back(unit.slices[0].qp());
  // A change that was held back or overtaken by the next would show as a quantiser missing or
  // repeated in this list.
  EXPECT_EQ(quantisers, (std::vector<int>{20, 30, 40}));
}

// All that arrives, but for what the wall clock says.
test_host::Bytes delivered(const Host& host) {
  // The stream comes first and the records behind it, in the order of their units, so one
  // comparison finds a difference in either.
  test_host::Bytes all = host.sink.stream;
  for (const test_host::Unit& unit : host.sink.units)
    for (const test_host::AuxRecord& record : unit.records)
      if (record.id != H264_AUX_STATISTICS) all.insert(all.end(), record.data.begin(), record.data.end());
  return all;
}

// Until the first frame nothing binds a session to the settings that it began with.
TEST(Update, BeforeTheFirstFrameMakesANewSession) {
  const Clip clip{176, 144, 8, false, true};
  const test_host::Fields plain = {{"level_id", 11}, {"search_range", 31}, {"reordering_delay", 3}};
  const auto with = [&](test_host::Fields fields) {
    // The plain fields go in front, so that a case can override them: the search case gives
    // `search_range` 63 after 31.
    fields.insert(fields.begin(), plain.begin(), plain.end());
    return test_host::make_settings(kHigh, clip, fields);
  };
  // `buffer` is in bytes. The first case has 4 * 64000 / 8 = 32000, four seconds at its rate; the
  // second has 256000 / 16 = 16000, half a second.
  const auto at_rate = [](int mode, int rate, int buffer) {
    return test_host::Fields{{"bit_rate_mode", mode},
                             {"hrd_maintain", mode != 3},
                             {"bit_rate", rate},
                             {"max_bit_rate", rate},
                             {"bit_rate_buffer_size", buffer}};
  };
  constexpr int kSlow = 64000, kFast = 256000;
  const struct {
    const char* name;
    OutVideoSettings settings;
  } cases[] = {
      {"constant rate, long buffer", with(at_rate(0, kSlow, 4 * kSlow / 8))},
      {"constant rate beyond what such a buffer can grow to", with(at_rate(0, kFast, kFast / 16))},
      {"constant quantiser", with({{"quant_pI", 40}})},
      {"variable rate", with(at_rate(2, kSlow, kSlow / 8))},
      {"constant quality", with(at_rate(3, kSlow, kSlow / 8))},
      {"frame rate", with({{"frame_rate", 12.5}, {"time_scale", 25}, {"num_units_in_tick", 2}})},
      {"times", with({{"timestamp_offset", 100}})},
      {"weights", with({{"me_weighted_p_mode", 1}, {"vcsd_mode", 1}})},
      {"search", with({{"motion_search_pattern", 3}, {"search_range", 63}})},
  };
  test_host::take_messages();
  // Starting from the last case closes the ring: each case is once the old settings and once the
  // new ones, so a change is tried both into and out of each mode.
  const auto* before = std::end(cases) - 1;
  for (const auto& after : cases) {
    // `changed` begins with the old settings and is updated, `fresh` is made with the new ones.
    // Apart from the updates both get the same calls, so any trace of the old settings shows as a
    // difference.
    Host changed(before->settings, clip), fresh(after.settings, clip);
    for (Host* host : {&changed, &fresh}) {
      host->with_recon = false;
      ASSERT_EQ(host->init(), 0);
      if (host == &changed) {
        // An update with the settings already in force must not tie the session to them: the real
        // change follows at once.
        EXPECT_EQ(h264OutVideoUpdateSettings(host->encoder, &before->settings), 0);
        EXPECT_EQ(h264OutVideoUpdateSettings(host->encoder, &after.settings), 0);
      }
      // The abort restarts both hosts while no frame has been put, so the new settings have to
      // survive a restart as well.
      EXPECT_EQ(host->flush(true), 0);
      host->put_frames(7);
      EXPECT_EQ(host->done(), 0);
    }
    EXPECT_TRUE(delivered(changed) == delivered(fresh)) << before->name << ", then " << after.name;
    before = &after;
  }
  // None of the changes may be refused or complained about.
  EXPECT_EQ(test_host::take_messages(), std::vector<std::string>());
}

// The level stays that of the instance. A rate that it can't carry is refused, and the highest one named.
TEST(Update, NamesTheHighestFrameRate) {
  // `rate` is what the session starts with and the level can carry; `refused` is beyond what the
  // level can carry for that size.
  const struct {
    int level, width, height, interlace_mode;
    double rate, refused;
  } cases[] = {{21, 352, 288, 0, 25, 60},
               {30, 720, 576, 0, 12.5, 30000 / 1001.0},
               {30, 720, 576, 1, 20, 50},
               {21, 352, 300, 2, 25, 50},
               {12, 320, 240, 0, 15, 24}};
  for (const auto& c : cases) {
    const Clip clip{c.width, c.height, 8, false, false, c.rate};
    // Just the three timing fields follow `rate`; the clip stays as it is. The rate is kept to a
    // thousandth: 30000 / 1001 becomes 29970 / 1000.
    const auto at = [&](double rate) {
      OutVideoSettings s = test_host::make_settings(kHigh, clip,
                                                    {{"level_id", c.level},
                                                     {"interlace_mode", c.interlace_mode},
                                                     {"num_reference_frames", 2},
                                                     {"search_range", 63}});
      s.frame_rate = rate;
      s.time_scale = static_cast<int>(std::lround(rate * 1000));
      s.num_units_in_tick = 1000;
      return s;
    };
    Host host(at(c.rate), clip);
    double highest = 0;
    // Leaves the rate named by the message in `highest` for the steps below. A failed ASSERT
    // returns from the lambda alone, so the test goes on with the value from before.
    const auto is_refused = [&] {
      test_host::take_messages();
      const OutVideoSettings refused = at(c.refused);
      EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &refused), 1);
      const std::vector<std::string> messages = test_host::take_messages();
      ASSERT_EQ(messages.size(), 1u);
      const size_t number = messages[0].find("allows ");
      ASSERT_NE(number, std::string::npos) << messages[0];
      // "allows " has seven characters; the number begins behind them, and `stod` stops where it
      // ends.
      highest = std::stod(messages[0].substr(number + 7));
      // The named rate has to be the limit itself and not a cautious guess: a hundredth of a frame
      // more is refused too.
      const OutVideoSettings above = at(highest + 0.01);
      EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &above), 1) << highest;
      test_host::take_messages();
    };
    // Asked three times: before the session, in a session without frames, and behind two frames.
    // The answer must not depend on that state.
    is_refused();
    ASSERT_EQ(host.init(), 0);
    is_refused();
    host.put_frames(2);
    is_refused();
    EXPECT_EQ(host.put(H264_FRAME_FORCE_KEY_PICTURE), 0);
    // What the message names must be usable as it stands, both for the settings check and for the
    // running session.
    OutVideoSettings taken = at(highest);
    EXPECT_EQ(h264OutVideoChkSettings(test_host::resources(), &taken, 0), 0);
    EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &taken), 0) << highest;
    EXPECT_EQ(host.put(H264_FRAME_FORCE_KEY_PICTURE), 0);
    EXPECT_EQ(host.done(), 0);
    EXPECT_EQ(test_host::take_messages(), std::vector<std::string>());
    std::vector<double> rates;
    // A frame lasts two ticks in H.264 timing, hence the 2: a time scale of 50000 with 1000 units
    // in a tick means 25 frames per second.
    for (const AccessUnit& unit : referee::read_stream(host.sink.stream))
      if (unit.slices[0].idr)
        rates.push_back(unit.sps().vui.time_scale / 2.0 / unit.sps().vui.num_units_in_tick);
    EXPECT_NEAR(rates.front(), c.rate, 1e-6);
    EXPECT_NEAR(rates.back(), highest, 1e-6);
  }
}

// Pulldown can't change in a session, and one-segment streams have their own frame rates.
TEST(Update, LeavesTimesAsTheyAre) {
  constexpr int kOneSegment = 16;
  const struct {
    int preset;
    Clip clip;
    test_host::Fields fields;
  } cases[] = {{kHigh, {}, {{"video_pulldown_flag", 8}}},
               {kOneSegment,
                {.width = 320, .height = 180, .rate = 15000 / 1001.0},
                {{"frame_rate", 15}, {"time_scale", 15}, {"num_units_in_tick", 1}}}};
  // The host is made before the fields are set, so it knows nothing of them until the update in
  // the middle of the session.
  for (const auto& [preset, clip, fields] : cases) {
    SCOPED_TRACE(fields[0].first);
    OutVideoSettings settings = test_host::preset_settings(preset, clip);
    settings.timestamp_offset = 100;
    Host host(settings, clip);
    for (const auto& [name, value] : fields) test_host::set_field(settings, name, value);
    ASSERT_EQ(host.init(), 0);
    host.put_frames(3);
    EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &settings), 0);
    EXPECT_EQ(host.put(H264_FRAME_FORCE_KEY_PICTURE), 0);
    host.put_frames(1);
    EXPECT_EQ(host.done(), 0);
    // The fifth frame is number 4, and the offset of 100 makes it 104. At 15000 / 1001 frames per
    // second that is 104 * 1801800 = 187387200; had the rate of 15 been taken, it would be
    // 187200000.
    EXPECT_NEAR(double(host.sink.units.back().timestamps().pts), 104 * 27e6 / clip.rate, 1);
  }
}

TEST(Update, ReachesTheNextSession) {
  const Clip clip;
  const auto with_cabac = [&](int cabac) {
    return test_host::make_settings(kHigh, clip, {{"reordering_delay", 3}, {"entropy_coding_mode", cabac}});
  };
  const OutVideoSettings settings[] = {with_cabac(0), with_cabac(1)};
  Host host(settings[1], clip);
  // Round one changes the instance from CABAC before its first session. Round two goes back and
  // then gets an update behind its last frame. Round three gives none of its own and must find
  // that late one in force.
  for (int cabac : {0, 1, 0}) {
    // Six frames are put when round three begins, so it is the one that skips the update.
    if (host.frames_put() != 6) h264OutVideoUpdateSettings(host.encoder, &settings[cabac]);
    // Each session is read by itself; a stream with the earlier ones still in it would mix both
    // entropy coders.
    host.sink.stream.clear();
    ASSERT_EQ(host.init(), 0);
    host.put_frames(3);
    if (cabac) h264OutVideoUpdateSettings(host.encoder, &settings[0]);  // too late for this one
    EXPECT_EQ(host.done(), 0);
    for (const AccessUnit& unit : referee::read_stream(host.sink.stream))
      EXPECT_EQ(unit.pps().entropy_coding_mode_flag, cabac);
  }
}

// A checked record with a constant quantiser has no buffer. A session that can't take that mode keeps its
// own, and all that is written of it.
TEST(Update, LeavesTheBufferOfTheModeThatStays) {
  const Clip clip;
  OutVideoSettings settings = test_host::make_settings(
      kHigh, clip, {{"bit_rate_mode", 2}, {"hrd_maintain", 1}, {"vui_presentation", 0x81}});
  Host host(settings, clip);
  ASSERT_EQ(host.init(), 0);
  host.put_frames(3);
  // The check is given the record to correct for a constant quantiser, and the corrected record
  // then goes to a session that runs with rate control.
  settings.bit_rate_mode = 1;
  ASSERT_EQ(h264OutVideoChkSettings(test_host::resources(), &settings, H264_CHECK_CORRECT), 0);
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &settings), 0);
  EXPECT_EQ(host.put(H264_FRAME_FORCE_KEY_PICTURE), 0);
  EXPECT_EQ(host.done(), 0);
  for (const AccessUnit& unit : referee::read_stream(host.sink.stream))
    if (unit.slices[0].idr) {
      // SEI message 0 is the buffering period, which needs the buffer parameters of the header.
      // Both have to be there in the forced key picture just as in the first one.
      EXPECT_TRUE(unit.sps().vui.hrd() && unit.find_sei(0));
    }
}

// A constant rate that rises makes its buffer grow, but not that of the next session. A mode that the session
// can't take leaves both alone.
TEST(Update, LeavesTheNextSessionItsBuffer) {
  const Clip clip;
  const auto with_rate = [&](int rate, int buffer, int mode = 0) {
    return test_host::make_settings(kHigh, clip,
                                    {{"bit_rate_mode", mode},
                                     {"hrd_maintain", 1},
                                     {"bit_rate", rate},
                                     {"max_bit_rate", rate},
                                     {"bit_rate_buffer_size", buffer}});
  };
  Host host(with_rate(256000, 128000), clip);
  // `later` doubles the rate but names a quarter of the buffer; `other_mode` has a size of its
  // own, so it can be told which of them reached a header.
  const OutVideoSettings later = with_rate(512000, 32000), other_mode = with_rate(8000000, 160000, 3);
  ASSERT_EQ(host.init(), 0);
  host.put_frames(3);
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &later), 0);
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &other_mode), 0);
  EXPECT_EQ(host.put(H264_FRAME_FORCE_KEY_PICTURE), 0);
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &later), 0);  // nothing new
  EXPECT_EQ(host.put(H264_FRAME_FORCE_KEY_PICTURE), 0);
  EXPECT_EQ(host.done(), 0);
  ASSERT_EQ(host.init(), 0);
  host.put_frames(1);
  EXPECT_EQ(host.done(), 0);
  const auto units = referee::read_stream(host.sink.stream);
  // Units 0 to 2 are the first frames, 3 and 4 the forced key pictures, and 5 belongs to the
  // second session.
  ASSERT_EQ(units.size(), 6u);
  // The running session doesn't shrink to the 32000 bytes of `later`: unit 3 still has more than
  // 120000.
  EXPECT_GT(units[3].sps().vui.nal_hrd.cpb_size(), 8 * 120000);
  // An update with nothing new must not make the buffer grow a second time.
  EXPECT_EQ(units[4].sps().vui.nal_hrd.cpb_size(), units[3].sps().vui.nal_hrd.cpb_size());
  // The next session takes the size that `later` asked for, neither the grown one nor the 160000
  // bytes of `other_mode`.
  EXPECT_EQ(units[5].sps().vui.nal_hrd.cpb_size(), 8 * 32000);
}

// Fades are looked for from the restart on.
TEST(Update, BringsWeightedPrediction) {
  const Clip clip{128, 96, 8, false, true};
  test_host::Fields fields = {{"me_weighted_p_mode", 0}, {"reordering_delay", 1},  {"b_slice_reference", 0},
                              {"b_slice_pyramid", 0},    {"adaptive_b_frames", 0}, {"vcsd_mode", 1}};
  Host host(test_host::make_settings(kHigh, clip, fields), clip);
  // The first field is `me_weighted_p_mode`, so the list above must keep it in front.
  fields[0].second = 1;
  const OutVideoSettings later = test_host::make_settings(kHigh, clip, fields);
  ASSERT_EQ(host.init(), 0);
  host.put_frames(3);
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &later), 0);
  EXPECT_EQ(host.flush(), 0);
  EXPECT_EQ(host.flush(true), 0);
  host.put_frames(27);
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(referee::check(host.sink.stream, host.recon()), "");
  // One reference with a weight is enough, since the session began with weighting switched off and
  // can have got it from the update alone.
  int weighted = 0;
  for (const AccessUnit& unit : referee::read_stream(host.sink.stream))
    for (const auto& weights : unit.slices[0].weights[0]) weighted += weights[0].flag;
  EXPECT_GT(weighted, 0);
}

INSTANTIATE_TEST_SUITE_P(Running, Updates, testing::ValuesIn(kChanges),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
