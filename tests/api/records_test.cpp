// The records that describe each access unit to the host, against what the stream itself says.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>

#include "api/host_support.h"
#include "referee/stream_reader.h"

namespace {

using referee::AccessUnit;
using test_host::Clip;
using test_host::Host;
using test_host::kUnitBytes;
using test_host::Unit;

constexpr int kHigh = 5;
// 1080000 units, a whole number, so the tests can compare times exactly.
constexpr int64_t kFrame = 27000000 / 25;  // a frame's time in 27 MHz units
using Ids = std::vector<uint32_t>;

// Several of these come back in the records in another form: the buffer of 50000 bytes as a
// cpb_size of 400000 bits, idr_interval as max_intra_period.
const test_host::Fields kRate = {
    {"bit_rate_mode", 0}, {"bit_rate", 400000},    {"max_bit_rate", 400000}, {"bit_rate_buffer_size", 50000},
    {"hrd_maintain", 1},  {"reordering_delay", 3}, {"idr_interval", 12},     {"write_timestamps", 1}};

// The stream is parsed by the referee's reader, and each unit's records are held against what the
// reader finds in the same unit: first which records there are and in what order, then their
// contents.
TEST(Records, DescribeEachUnit) {
  const Clip clip;
  constexpr int kOffset = 1000;
  test_host::Fields fields = kRate;
  // The offset counts frames, so 1000 moves the time stamps by 1000 * kFrame.
  fields.emplace_back("timestamp_offset", kOffset);
  const OutVideoSettings settings = test_host::make_settings(kHigh, clip, fields);
  const test_host::Result result = test_host::encode(settings, clip, 30, false);
  const std::vector<AccessUnit> stream = referee::read_stream(result.stream);
  ASSERT_EQ(stream.size(), 30u);
  ASSERT_EQ(result.units.size(), 31u) << "with the end of the sequence";

  // These ids close the list of each picture's unit, after the records that depend on what the
  // unit contains.
  const Ids behind = {kUnitBytes, H264_AUX_STATISTICS, H264_AUX_BUFFER, H264_AUX_CODING, H264_AUX_TIMESTAMPS};
  size_t delivered = 0;
  for (size_t i = 0; i < stream.size(); ++i) {
    SCOPED_TRACE(i);
    const AccessUnit& au = stream[i];
    const Unit& unit = result.units[i];
    const std::string layout = au.layout();
    const referee::SeiMessage* period = au.find_sei(0);
    const referee::SeiMessage* timing = au.find_sei(1);

    // The expected list follows from the stream: a unit with an SPS must have the sequence and
    // group records, one with a PPS the parameter set record, and the two SEI messages bring a
    // record each.
    Ids expected;
    if (layout.find("SPS") != std::string::npos) expected = {H264_AUX_SEQUENCE, H264_AUX_GROUP_OF_PICTURES};
    if (layout.find("PPS") != std::string::npos) expected.push_back(H264_AUX_PARAMETER_SET);
    expected.push_back(H264_AUX_PICTURE);
    if (timing) expected.push_back(H264_AUX_PICTURE_TIMING);
    if (period) expected.push_back(H264_AUX_BUFFERING_PERIOD);
    expected.insert(expected.end(), behind.begin(), behind.end());
    EXPECT_EQ(unit.ids(), expected);

    const auto stamp = unit.timestamps();
    EXPECT_EQ(stamp.size, unit.bytes.size());
    EXPECT_EQ(stamp.sequence, unit.find(H264_AUX_SEQUENCE) ? 3 : 0);
    EXPECT_EQ(stamp.dts, (kOffset + int64_t(i) - 1) * kFrame) << "decoding begins a frame earlier";
    static constexpr int kCodes[] = {2, 3, 1};  // by slice type
    const auto picture = unit.get<AuxPictureInfo>(H264_AUX_PICTURE);
    EXPECT_EQ(int(picture.picture_code), kCodes[au.slices[0].kind()]);
    EXPECT_EQ(picture.picture_code, stamp.picture_code);
    // frame_number counts in display order and includes the offset: the first frame shown is
    // number 1000.
    EXPECT_EQ(picture.frame_number * kFrame, stamp.pts);
    EXPECT_EQ(picture.frame_picture, 1u);

    if (unit.find(H264_AUX_SEQUENCE)) {
      const auto sequence = unit.get<AuxSequenceInfo>(H264_AUX_SEQUENCE);
      EXPECT_EQ(sequence.frame_rate_code, 3u);
      EXPECT_EQ(sequence.max_bit_rate, 400000u);
      EXPECT_EQ(sequence.cpb_bytes, 50000u);
      // delivered doesn't contain this unit yet, so it covers i units. With 24000 bytes in 12
      // units that is 24000 * 8 * 25 / 12 = 400000 bits a second; the first unit has nothing
      // measured and reports the rate that was set.
      EXPECT_NEAR(sequence.bit_rate, i ? delivered * 8 * 25.0 / double(i) : 400000, 1) << "measured so far";
      const auto gop = unit.get<AuxGopInfo>(H264_AUX_GROUP_OF_PICTURES);
      EXPECT_EQ(gop.size_code, 16u);
      EXPECT_EQ(gop.max_intra_period, 12u);
      EXPECT_EQ(gop.reordering_delay, 3u);
      EXPECT_EQ(gop.is_idr, au.slices[0].idr);
    }
    if (unit.find(H264_AUX_PARAMETER_SET)) {
      // The offset points at a start code of four bytes. The byte behind it is the NAL header,
      // whose low five bits are the type; the assertion keeps that read inside the unit.
      const size_t at = unit.get<AuxParameterSetInfo>(H264_AUX_PARAMETER_SET).pps_offset;
      ASSERT_LT(at + 4, unit.bytes.size());
      EXPECT_EQ(unit.bytes[at + 4] & 31, 8) << "the type of a picture parameter set";
    }
    if (timing) {
      const referee::PicTiming t = referee::read_pic_timing(timing->payload, au.sps());
      const auto record = unit.get<AuxPictureTimingInfo>(H264_AUX_PICTURE_TIMING);
      EXPECT_EQ(record.cpb_removal_delay, t.cpb_removal_delay);
      EXPECT_EQ(record.dpb_output_delay, t.dpb_output_delay);
      EXPECT_EQ(int(record.pic_struct), t.pic_struct);
      ASSERT_EQ(t.timestamps.size(), 1u);
      EXPECT_EQ(int(record.counting_type), t.timestamps[0].counting_type);
      EXPECT_EQ(int(record.frames), t.timestamps[0].n_frames);
      // Where the reader gives negative seconds, the record must show 0.
      EXPECT_EQ(int(record.seconds), std::max(t.timestamps[0].seconds, 0));
      // Seconds and frames together make up the frame number: 1007 is 40 seconds and 7 frames.
      EXPECT_EQ(record.frames + record.seconds * 25, picture.frame_number);
    }
    if (period) {
      const referee::BufferingPeriod p = referee::read_buffering_period(period->payload, au.sps());
      const auto record = unit.get<AuxBufferingPeriodInfo>(H264_AUX_BUFFERING_PERIOD);
      // at() throws when the message has no entry, which also covers the plain index on the next
      // line.
      EXPECT_EQ(record.initial_cpb_removal_delay, p.nal.at(0).initial_cpb_removal_delay);
      EXPECT_EQ(record.initial_cpb_removal_delay_offset, p.nal[0].initial_cpb_removal_delay_offset);
    }
    const auto coding = unit.get<AuxCodingInfo>(H264_AUX_CODING);
    EXPECT_GE(coding.coding_passes, 1);
    EXPECT_GE(coding.write_passes, 1);
    EXPECT_EQ(coding.written_margin, coding.written_level - coding.slice_bits);
    // Only NAL units of types 1 and 5, the slices, count, and without the three bytes of each
    // cabac_zero_word: a slice of 1000 bytes with two such words adds 8 * 994 = 7952 bits.
    int64_t slice_bits = 0;
    for (const referee::NalUnit& nal : au.units)
      if (nal.type == 1 || nal.type == 5) slice_bits += 8 * (nal.size - 3 * nal.cabac_zero_words);
    EXPECT_EQ(coding.slice_bits, slice_bits);
    const auto statistics = unit.get<AuxStatisticsInfo>(H264_AUX_STATISTICS);
    // Added here, between the two uses: the sequence record above speaks of the units before this
    // one, while the statistics below include it.
    delivered += unit.bytes.size();
    EXPECT_EQ(statistics.frames_coded, i + 1);
    EXPECT_NEAR(statistics.coded_kbits, delivered * 8 / 1000.0, 1);
    EXPECT_NEAR(statistics.average_kbits_per_second, statistics.coded_kbits * 25 / (i + 1), 1);
    EXPECT_EQ(unit.get<AuxBufferInfo>(H264_AUX_BUFFER).cpb_size, 400000u);
  }
  const Unit& end = result.units.back();
  // The last unit holds no picture, just a start code and a NAL unit of type 10, the end of the
  // sequence. Its picture_code of 0 is what other tests go by to skip it.
  EXPECT_EQ(end.ids(), (Ids{kUnitBytes, H264_AUX_CODING, H264_AUX_TIMESTAMPS}));
  EXPECT_EQ(end.bytes, (test_host::Bytes{0, 0, 0, 1, 10}));
  EXPECT_EQ(end.timestamps().picture_code, 0);
}

TEST(Records, OfTheEndHaveNothingOfThePictureBefore) {
  const Clip clip{64, 48};
  // With a single frame, the end comes directly behind the unit that has the sequence record, so a
  // value carried over from it would show.
  const test_host::Result result =
      test_host::encode(test_host::make_settings(kHigh, clip, {}), clip, 1, false);
  ASSERT_EQ(result.units.size(), 2u);
  EXPECT_EQ(result.units[0].timestamps().sequence, 3);
  EXPECT_EQ(result.units[1].timestamps().sequence, 0);
}

// What came with the frames comes back with their units, and time stamps follow the host's clock.
TEST(Records, BringBackWhatCameWithTheFrame) {
  const Clip clip;
  Host host(test_host::make_settings(kHigh, clip, {{"reordering_delay", 3}}), clip);
  ASSERT_EQ(host.init(), 0);
  constexpr int kFrames = 10;
  FrameUserInfo info[kFrames] = {};
  for (int i = 0; i < kFrames; ++i) {
    // Both forms name the same moment: 400000 units of 100 ns are 40 ms, one frame, so frame i
    // lies at 5000 + i frames in either clock.
    const bool ticks = i % 2;  // of 27 MHz; else of 100 ns
    info[i] = {ticks ? 5000 * kFrame + i * kFrame : (5000 + i) * int64_t{400000},
               {uint32_t(i), 7, 0xffffffff},
               ticks};
    // The library keeps its own copy.
    FrameUserInfo lent = info[i];
    EXPECT_EQ(host.put(H264_FRAME_USER_INFO, {reinterpret_cast<uintptr_t>(&lent)}), 0);
  }
  EXPECT_EQ(host.done(), 0);
  for (size_t i = 0; i < kFrames; ++i) {
    const Unit& unit = host.sink.units[i];
    // Units arrive in decoding order, so the frame number finds the info that belongs to a unit.
    // It still counts from 0 here: the host's clock moves pts but not frame_number.
    const uint32_t frame = unit.get<AuxPictureInfo>(H264_AUX_PICTURE).frame_number;
    const auto back = unit.get<FrameUserInfo>(H264_AUX_USER_BYTES);
    EXPECT_EQ(std::memcmp(&back, &info[frame], sizeof back), 0) << "unit " << i;
    EXPECT_EQ(unit.timestamps().pts, (5000 + frame) * kFrame);
    EXPECT_EQ(unit.timestamps().dts, (5000 + int64_t(i) - 1) * kFrame);
  }
  // The end of the sequence takes no time of its own and repeats the dts of the last picture.
  EXPECT_EQ(host.sink.units.back().timestamps().dts, host.sink.units[kFrames - 1].timestamps().dts);
}

// Words that stay for the following frames are the session's: the host may have freed them since.
TEST(Records, OfAnotherSessionAreForgotten) {
  const Clip clip{64, 48};
  Host host(test_host::make_settings(kHigh, clip, {}), clip);
  host.with_recon = false;
  test_host::Bytes samples(clip.frame(0).size());
  // Both previews may share one buffer of samples, since the test looks at nothing but their
  // flags.
  PreviewFrame source = test_host::preview_frame(clip, samples.data()), coded = source;
  const FrameUserInfo info{5000 * kFrame, {}, 1};
  ASSERT_EQ(host.init(), 0);
  EXPECT_EQ(host.put(H264_FRAME_SOURCE_PREVIEW | H264_FRAME_RECON_PREVIEW | H264_FRAME_USER_INFO,
                     {reinterpret_cast<uintptr_t>(&source), reinterpret_cast<uintptr_t>(&coded),
                      reinterpret_cast<uintptr_t>(&info)}),
            0);
  EXPECT_EQ(host.done(), 0);
  // The three-way AND is nonzero only if the filled bit is set in both previews.
  EXPECT_TRUE(source.flags & coded.flags & H264_PREVIEW_FILLED);
  EXPECT_TRUE(host.sink.units[0].find(H264_AUX_USER_BYTES));

  // Both previews stay alive through the second session with their flags cleared, so a library
  // that still held the old pointers would set a flag again and be noticed.
  source.flags = coded.flags = 0;
  host.sink.units.clear();
  ASSERT_EQ(host.init(), 0);
  // This frame comes without any words, so whatever turned up with it could only stem from the
  // session before.
  EXPECT_EQ(host.put(), 0);
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(source.flags | coded.flags, 0u);
  EXPECT_FALSE(host.sink.units.at(0).find(H264_AUX_USER_BYTES));
  EXPECT_EQ(host.sink.units[0].timestamps().pts, 0);
}

// Field counts pass 32 bits within a few frames; the fields of a frame agree, also before time 0.
TEST(Records, CountTimeFromAnyStart) {
  const Clip clip{352, 300};
  // 2^30 - 4 frames are 2^31 - 8 fields, so the count of fields leaves a signed 32-bit integer at
  // the fifth frame.
  constexpr int64_t kLate = (1 << 30) - 4;
  const struct {
    int64_t offset;
    uint32_t skipped_fields;
    int removal_delay;
  } cases[] = {{0, 0, 0}, {kLate, 0, INT32_MAX}, {kLate, UINT32_MAX - 1, 0}};
  for (const auto& c : cases) {
    Host host(test_host::make_settings(kHigh, clip,
                                       {{"interlace_mode", 1},
                                        {"reordering_delay", 2},
                                        {"b_slice_reference", 0},
                                        {"b_slice_pyramid", 0},
                                        {"timestamp_offset", c.offset},
                                        {"cpb_removal_delay", c.removal_delay}}),
              clip);
    ASSERT_EQ(host.init(), 0);
    // This call codes a frame too. With the five that follow there are six frames, or the twelve
    // fields that the loop below visits.
    EXPECT_EQ(host.put(H264_FRAME_FIELD_OFFSET, {reinterpret_cast<uintptr_t>(&c.skipped_fields)}), 0);
    host.put_frames(5);
    EXPECT_EQ(host.done(), 0);
    // Two skipped fields make a frame. UINT32_MAX - 1 is even, so the third case skips 2^31 - 1
    // whole frames.
    const int64_t first = c.offset + c.skipped_fields / 2;
    int64_t last_shown = 0;
    for (int i = 0; i < 12; ++i) {
      const AuxTimestampInfo t = host.sink.units.at(i).timestamps();
      // i / 2 gives both fields of a frame the same dts. With an offset of 0 the first pair is at
      // -1 frame, so the division into frames must also hold for negative times.
      EXPECT_EQ(t.dts, (first + i / 2 - 1) * kFrame) << "field " << i;
      last_shown = std::max(last_shown, t.pts);
    }
    EXPECT_EQ(last_shown, (first + 5) * kFrame);
  }
}

TEST(Records, KeepTheSignOfAnyHostTime) {
  const Clip clip{64, 48};
  // The first time is in units of 100 ns, and 2.7 times INT64_MAX / 2 doesn't fit into 64 bits as
  // 27 MHz units. The second is already in 27 MHz units, and taking a decoding delay from it would
  // wrap around.
  for (const FrameUserInfo info : {FrameUserInfo{INT64_MAX / 2, {}, 0}, FrameUserInfo{INT64_MIN, {}, 1}}) {
    Host host(test_host::make_settings(kHigh, clip, {}), clip);
    ASSERT_EQ(host.init(), 0);
    EXPECT_EQ(host.put(H264_FRAME_USER_INFO, {reinterpret_cast<uintptr_t>(&info)}), 0);
    EXPECT_EQ(host.done(), 0);
    const AuxTimestampInfo t = host.sink.units.at(0).timestamps();
    EXPECT_LE(t.dts, t.pts);
    EXPECT_EQ(t.pts > 0, info.time > 0);
  }
}

TEST(Records, TellFieldsFromFrames) {
  const Clip clip{352, 300};
  for (const int structure : {0, 1, 2}) {
    const auto result = test_host::encode(
        test_host::make_settings(kHigh, clip, {{"interlace_mode", structure}}), clip, 1, false);
    // Only mode 1 codes fields as separate pictures; modes 0 and 2 both report a whole frame.
    EXPECT_EQ(result.units.at(0).get<AuxPictureInfo>(H264_AUX_PICTURE).frame_picture, structure != 1);
  }
}

// A gap in the host's clock, a clock of another rate, fields that are skipped: a picture that overtakes
// others takes all of that along. A clock that is set back ends the order, once.
TEST(Records, KeepDecodingTimesInOrder) {
  const Clip clip{64, 48};
  for (int pyramid : {0, 1}) {
    const OutVideoSettings settings = test_host::make_settings(kHigh, clip,
                                                               {{"reordering_delay", 4},
                                                                {"b_slice_reference", pyramid},
                                                                {"b_slice_pyramid", pyramid},
                                                                {"idr_interval", 16}});
    for (int way = 0; way < 4; ++way) {
      SCOPED_TRACE(testing::Message() << pyramid << " " << way);
      Host host(settings, clip);
      ASSERT_EQ(host.init(), 0);
      constexpr int kFrames = 24;
      for (int i = 0; i < kFrames; ++i) {
        // Way 0 leaps ahead by 100 frames after frame 6, and way 1 runs at a third of the pace.
        // Way 2 goes back: frame 8 is at 108 and frame 9 at 9. Way 3 sends no time at all but
        // skips 40 fields, or 20 frames, before frames 7 and 13.
        const int64_t time = way == 0   ? i * kFrame + (i > 6) * 100 * kFrame
                             : way == 1 ? i * kFrame / 3
                                        : i * kFrame + (i < 9) * 100 * kFrame;
        const FrameUserInfo info{time, {}, 1};
        const uint32_t skipped_fields = i == 7 || i == 13 ? 40 : 0;
        if (way == 3)
          host.put(H264_FRAME_FIELD_OFFSET, {reinterpret_cast<uintptr_t>(&skipped_fields)});
        else
          host.put(H264_FRAME_USER_INFO, {reinterpret_cast<uintptr_t>(&info)});
      }
      EXPECT_EQ(host.done(), 0);
      int64_t last = INT64_MIN;
      int set_back = 0;
      // Stops short of the unit that ends the sequence, which repeats the last dts and would count
      // as a clock set back.
      for (int i = 0; i < kFrames; ++i) {
        const AuxTimestampInfo t = host.sink.units[i].timestamps();
        set_back += t.dts <= last;
        EXPECT_LE(t.dts, t.pts) << "unit " << i;
        last = t.dts;
      }
      // The comparison serves as a number: exactly one step back for way 2, and none for the
      // others.
      EXPECT_EQ(set_back, way == 2);
    }
  }
}

// 27000000 / 90000 = 300, so two times that are closer than this could fall on the same tick of
// such a clock.
constexpr int64_t kMuxerTick = 300;  // it counts in 90 kHz, and takes no time twice

TEST(Records, KeepTheTimesOfFramesAtAnyPace) {
  const test_host::Fields pyramid = {
      {"reordering_delay", 8}, {"b_slice_reference", 1}, {"b_slice_pyramid", 1}, {"idr_interval", 12}};
  const test_host::Fields pulldown = {
      {"video_pulldown_flag", 2}, {"normalize_dts", 1}, {"adaptive_b_frames", 0}};
  // The pace of the host's times differs from the frame rate in the settings. For the pulldown,
  // steps of two and three fields at 30 Hz alternate, 900000 and 1350000, which averages 24 frames
  // a second.
  const struct {
    const char* name;
    test_host::Fields fields;
    double rate;
    std::vector<int64_t> steps;  // from frame to frame, in turn
  } cases[] = {{"ten times as fast", pyramid, 25, {kFrame / 10}},
               {"half as fast", pyramid, 25, {2 * kFrame}},
               {"uneven", pyramid, 25, {kFrame / 2, kFrame * 3 / 2, kFrame / 5, kFrame}},
               {"pulldown", pulldown, 30, {900000, 1350000}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Clip clip{.width = 64, .height = 48, .rate = c.rate};
    Host host(test_host::make_settings(kHigh, clip, c.fields), clip);
    ASSERT_EQ(host.init(), 0);
    constexpr int kFrames = 40;
    int64_t time = 1000 * kFrame;
    // The loop's last clause both advances the time and counts the frame: the uneven case takes
    // steps of 540000, 1620000, 216000 and 1080000, and then begins again.
    for (int i = 0; i < kFrames; time += c.steps[i++ % c.steps.size()]) {
      const FrameUserInfo info{time, {}, 1};
      EXPECT_EQ(host.put(H264_FRAME_USER_INFO, {reinterpret_cast<uintptr_t>(&info)}), 0);
    }
    EXPECT_EQ(host.done(), 0);
    int64_t last = INT64_MIN / 2;
    for (int i = 0; i < kFrames; ++i) {
      const AuxTimestampInfo t = host.sink.units[i].timestamps();
      // The time that a frame came with must be its pts to the unit. Only dts may be fitted to the
      // pace, within the two bounds below.
      EXPECT_EQ(t.pts, host.sink.units[i].get<FrameUserInfo>(H264_AUX_USER_BYTES).time) << "unit " << i;
      EXPECT_GE(t.dts, last + kMuxerTick) << "unit " << i;
      EXPECT_LE(t.dts, t.pts) << "unit " << i;
      last = t.dts;
    }
  }
}

// Another frame rate begins with the first frame that is shown behind the change, be it a leading B picture.
TEST(Records, KeepDecodingTimesInOrderAtAnotherFrameRate) {
  const Clip clip{64, 48};
  for (const int leading : {0, 1}) {
    SCOPED_TRACE(leading);
    OutVideoSettings settings = test_host::make_settings(kHigh, clip,
                                                         {{"reordering_delay", 4},
                                                          {"adaptive_b_frames", 0},
                                                          {"leading_b_frames", leading},
                                                          {"idr_interval", 8}});
    Host host(settings, clip);
    ASSERT_EQ(host.init(), 0);
    // Each round codes 20 frames before it changes the rate, so the four groups run at 25, 50,
    // 12.5 and 25 frames a second.
    for (const double rate : {50.0, 12.5, 25.0}) {
      host.put_frames(20);
      settings.frame_rate = rate;
      // In the settings, the scale over the units is the frame rate itself: 12500 / 1000 = 12.5.
      settings.time_scale = static_cast<int32_t>(1000 * rate);
      settings.num_units_in_tick = 1000;
      ASSERT_EQ(h264OutVideoUpdateSettings(host.encoder, &settings), 0);
    }
    host.put_frames(20);
    EXPECT_EQ(host.done(), 0);
    std::vector<std::pair<int, int64_t>> shown;
    int64_t last = INT64_MIN / 2;
    for (const Unit& unit : host.sink.units) {
      const AuxTimestampInfo t = unit.timestamps();
      // The unit that ends the sequence has no picture, and its repeated dts would fail the check
      // for a distance of one tick.
      if (!t.picture_code) continue;
      EXPECT_GE(t.dts, last + kMuxerTick);
      EXPECT_LE(t.dts, t.pts);
      last = t.dts;
      shown.push_back({unit.get<AuxPictureInfo>(H264_AUX_PICTURE).frame_number, t.pts});
    }
    // Sorted by frame number the pictures are in display order. Neighbours must be at least kFrame
    // / 2 apart, which is a frame at 50 a second, the fastest rate used here.
    std::sort(shown.begin(), shown.end());
    for (size_t i = 1; i < shown.size(); ++i)
      EXPECT_GE(shown[i].second, shown[i - 1].second + kFrame / 2) << i;
  }
}

TEST(Records, KnowNothingOfARefusedFrame) {
  const Clip clip{64, 48};
  Host host(test_host::make_settings(kHigh, clip, {}), clip);
  ASSERT_EQ(host.init(), 0);
  const FrameUserInfo info{5000 * kFrame, {}, 1};
  const uint32_t skipped_fields = 40;
  // One word for each flag, in the order in which the call names them.
  const uintptr_t words[] = {reinterpret_cast<uintptr_t>(&info),
                             reinterpret_cast<uintptr_t>(&skipped_fields)};
  // The unknown pixel format makes the call return 1, although it carries a time and skipped
  // fields. Had either been kept, the next frame would begin at 5000 frames or at 20 instead of 0.
  EXPECT_EQ(h264OutVideoPutFrame(host.encoder, clip.frame(0).data(), clip.stride(), clip.width, clip.height,
                                 H264_FOURCC('n', 'o', 'n', 'e'),
                                 H264_FRAME_USER_INFO | H264_FRAME_FIELD_OFFSET, words),
            1);
  host.put_frames(1);
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(host.sink.units[0].timestamps().pts, 0);
  EXPECT_FALSE(host.sink.units[0].find(H264_AUX_USER_BYTES));
}

TEST(Records, FollowTheSettingsForTimeStamps) {
  struct Case {
    test_host::Fields fields;
    int64_t first_dts, first_pts;  // in frames
  };
  // With a delay of 1 both times begin at 0. The pyramid needs decoding to start two frames early,
  // hence -2; normalize_dts moves both times by those two frames, to 0 and 2. In the last case an
  // offset of 100 leaves one frame of lead, 99 and 100.
  for (const auto& [fields, first_dts, first_pts] :
       {Case{{{"reordering_delay", 1},
              {"b_slice_reference", 0},
              {"b_slice_pyramid", 0},
              {"adaptive_b_frames", 0}},
             0,
             0},
        Case{{{"reordering_delay", 4}, {"b_slice_reference", 1}, {"b_slice_pyramid", 1}}, -2, 0},
        Case{
            {{"reordering_delay", 4}, {"b_slice_reference", 1}, {"b_slice_pyramid", 1}, {"normalize_dts", 1}},
            0,
            2},
        Case{{{"reordering_delay", 2}, {"b_slice_reference", 0}, {"timestamp_offset", 100}}, 99, 100}}) {
    const Clip clip{64, 48};
    const auto result = test_host::encode(test_host::make_settings(kHigh, clip, fields), clip, 12, false);
    EXPECT_EQ(result.errors, std::vector<std::string>());
    const AuxTimestampInfo first = result.units[0].timestamps();
    EXPECT_EQ(first.dts, first_dts * kFrame);
    EXPECT_EQ(first.pts, first_pts * kFrame);
    for (const Unit& unit : result.units) EXPECT_LE(unit.timestamps().dts, unit.timestamps().pts);
  }
}

// Film at the rate of the display: every other picture stays for three fields.
TEST(Records, SpreadFilmOverTheFieldsOfTheDisplay) {
  Clip clip{64, 48};
  clip.rate = 30;
  const auto result = test_host::encode(
      test_host::make_settings(kHigh, clip, {{"video_pulldown_flag", 1}, {"reordering_delay", 3}}), clip, 9,
      false);
  // Code 5 stands for 30 frames a second, the rate of the display and not that of the film.
  EXPECT_EQ(result.units[0].get<AuxSequenceInfo>(H264_AUX_SEQUENCE).frame_rate_code, 5u);
  EXPECT_EQ(result.units[0].timestamps().dts, -5 * 900000) << "a delay of nine fields";
  std::map<int64_t, uint32_t> repeats;
  for (const Unit& unit : result.units)
    if (const auto t = unit.timestamps(); t.picture_code)
      repeats[t.pts / 900000] = unit.get<AuxPictureInfo>(H264_AUX_PICTURE).repeat_flag;
  // Pictures of two and three fields in turn begin at fields 0, 2, 5, 7, 10, 12, 15, 17 and 20.
  // Halved and rounded down these are the keys; 4 and 9 are missing because no picture begins
  // there. The flag marks the pictures with three fields.
  EXPECT_EQ(repeats, (std::map<int64_t, uint32_t>{
                         {0, 0}, {1, 1}, {2, 0}, {3, 1}, {5, 0}, {6, 1}, {7, 0}, {8, 1}, {10, 0}}));
}

// Every other frame has three fields, and each begins with the field that the one before didn't end with.
TEST(Records, KeepTheCadenceOverAFlush) {
  Clip clip{64, 48};
  clip.rate = 30;
  const OutVideoSettings settings =
      test_host::make_settings(kHigh, clip, {{"video_pulldown_flag", 1}, {"write_pic_timing_sei", 1}});
  // The abort comes on top of a flush, and the same map is expected either way, so it may neither
  // lose a picture nor disturb the cadence.
  for (const bool abort : {false, true}) {
    SCOPED_TRACE(abort);
    Host host(settings, clip);
    ASSERT_EQ(host.init(), 0);
    host.put_frames(3);
    EXPECT_EQ(host.flush(), 0);
    if (abort) {
      EXPECT_EQ(host.flush(true), 0);
    }
    host.put_frames(3);
    EXPECT_EQ(host.done(), 0);
    std::map<int64_t, uint32_t> shown;  // pic_struct by the frame time at which it begins
    for (const Unit& unit : host.sink.units)
      if (const auto t = unit.timestamps(); t.picture_code)
        shown[t.pts / 900000] = unit.get<AuxPictureTimingInfo>(H264_AUX_PICTURE_TIMING).pic_struct;
    // 3 and 4 are two fields, top or bottom first; 5 and 6 are three, again top or bottom first.
    // The fourth picture is the first behind the flush and must be a 6; a cadence that began anew
    // would make it a 3.
    EXPECT_EQ(shown, (std::map<int64_t, uint32_t>{{0, 3}, {1, 5}, {2, 4}, {3, 6}, {5, 3}, {6, 5}}));
  }
}

// An abort goes on behind the last picture's time, whether the update came into force before it or with it.
TEST(Records, CountAnUpdatedOffsetOnce) {
  constexpr int kOffset = 100;
  const Clip clip{64, 48};
  for (const int frames : {3, 0}) {  // with the new offset before the abort
    SCOPED_TRACE(frames);
    // An IDR picture every two frames puts one at frame 2, the first frame behind the update.
    OutVideoSettings settings = test_host::make_settings(kHigh, clip, {{"idr_interval", 2}});
    Host host(settings, clip);
    ASSERT_EQ(host.init(), 0);
    host.put_frames(2);
    settings.timestamp_offset = kOffset;
    EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &settings), 0);
    host.put_frames(frames);
    EXPECT_EQ(host.flush(), 0);
    EXPECT_EQ(host.flush(true), 0);
    host.put_frames(1);
    EXPECT_EQ(host.done(), 0);
    int64_t last = 0;
    for (const Unit& unit : host.sink.units) last = std::max(last, unit.timestamps().pts);
    // With 3 frames before the abort the last picture is the sixth, at 100 + 5; with none it is
    // the third, at 100 + 2. An offset that counted twice would add another 100.
    EXPECT_EQ(last, (kOffset + 2 + frames) * kFrame);
  }
}

// The user data of camera formats, the timing message and the record of it tell the time of display.
TEST(Records, GiveOneTimeCodeEverywhere) {
  constexpr int kLongGop = 81, kOffset = 100, kSkipped = 50;
  OutVideoSettings settings{};
  ASSERT_EQ(h264OutVideoDefaultSettings(kLongGop, 0, 0, 25, 0, test_host::resources(), &settings, nullptr),
            0);
  settings.timestamp_offset = kOffset;
  settings.write_timestamps = 2;
  const Clip clip{settings.def_horizontal_size, settings.def_vertical_size, settings.bit_depth_luma,
                  settings.chroma_format == 3};
  Host host(settings, clip);
  host.with_recon = false;
  ASSERT_EQ(host.init(), 0);
  host.put_frames(4);
  EXPECT_EQ(host.flush(), 0);
  host.put_frames(2);
  EXPECT_EQ(host.flush(), 0);
  EXPECT_EQ(host.flush(true), 0);
  // 100 fields are 50 frames. Six frames have gone before, so this one is shown at 100 + 6 + 50 =
  // 156.
  const uint32_t fields = 2 * kSkipped;
  EXPECT_EQ(host.put(H264_FRAME_FIELD_OFFSET, {reinterpret_cast<uintptr_t>(&fields)}), 0);
  EXPECT_EQ(host.done(), 0);

  std::set<int64_t> frames;
  const std::vector<AccessUnit> stream = referee::read_stream(host.sink.stream);
  // Runs over the parsed access units, which leave out the host's last unit, the one without a
  // picture.
  for (size_t i = 0; i < stream.size(); ++i) {
    const Unit& unit = host.sink.units[i];
    const int64_t frame = unit.timestamps().pts / kFrame;
    frames.insert(frame);
    const auto timing = unit.get<AuxPictureTimingInfo>(H264_AUX_PICTURE_TIMING);
    EXPECT_EQ(25 * timing.seconds + timing.frames, frame);
    const referee::SeiMessage* data = stream[i].find_sei(5);
    ASSERT_TRUE(data);
    // The payload of this message begins with a UUID of 16 bytes, and the data proper comes behind
    // it.
    const uint8_t* umid = &data->payload[16];
    // Each half of the byte is a decimal digit: 0x15 is 10 * 1 + 5 = 15.
    const auto number = [](uint8_t bcd) { return 10 * (bcd >> 4) + (bcd & 15); };
    EXPECT_EQ(umid[10], 0) << "hours";
    // Bytes 9, 7 and 6 hold minutes, seconds and frames: frame 156 reads 0, 6 and 6, which is 25 *
    // 6 + 6.
    EXPECT_EQ(25 * (60 * number(umid[9]) + number(umid[7])) + number(umid[6]), frame);
  }
  EXPECT_EQ(frames, (std::set<int64_t>{100, 101, 102, 103, 104, 105, 156}));
}

// With pulldown mode 6 the host says for each frame how long it is shown.
TEST(Records, GiveFramesTheDurationThatTheHostAsksFor) {
  Clip clip{64, 48};
  clip.rate = 60;
  // No B frames and a delay of 1 keep the coding order equal to the display order, so entry i of
  // kFrames can be compared with unit i.
  Host host(test_host::make_settings(kHigh, clip,
                                     {{"video_pulldown_flag", 6},
                                      {"write_pic_timing_sei", 1},
                                      {"reordering_delay", 1},
                                      {"b_slice_reference", 0},
                                      {"b_slice_pyramid", 0},
                                      {"adaptive_b_frames", 0}}),
            clip);
  ASSERT_EQ(host.init(), 0);
  const std::pair<uint32_t, int> kFrames[] = {{0, 2}, {7, 4}, {5, 3}, {6, 3}, {8, 6}, {0, 2}};  // and fields
  for (const auto& [pic_struct, fields] : kFrames)
    EXPECT_EQ(host.put(H264_FRAME_PIC_STRUCT, {reinterpret_cast<uintptr_t>(&pic_struct)}), 0);
  EXPECT_EQ(host.done(), 0);
  const std::vector<AccessUnit> stream = referee::read_stream(host.sink.stream);
  ASSERT_EQ(stream.size(), std::size(kFrames));
  const int64_t start = host.sink.units[0].timestamps().pts;
  int shown = 0;  // fields
  for (size_t i = 0; i < stream.size(); ++i) {
    SCOPED_TRACE(i);
    const referee::SeiMessage* timing = stream[i].find_sei(1);
    ASSERT_TRUE(timing);
    EXPECT_EQ(referee::read_pic_timing(timing->payload, stream[i].sps()).pic_struct, int(kFrames[i].first));
    // The fields shown before each frame are 0, 2, 6, 9, 12 and 18, and the times 0, 1, 3, 4, 6
    // and 9 frames of 450000 units: the odd field of 9 is rounded away by the integer division.
    EXPECT_EQ(host.sink.units[i].timestamps().pts - start, shown / 2 * (27000000 / 60));
    shown += kFrames[i].second;
  }
}

}  // namespace
