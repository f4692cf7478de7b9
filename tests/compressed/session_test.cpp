// Compressed input as a host meets it: when units arrive and with which times, user data, previews, and
// sessions that change their roads.
#include <gtest/gtest.h>

#include <algorithm>

#include "compressed/road_support.h"
#include "ratecontrol/annex_c_pictures.h"

namespace {

using namespace test_road;

// A second holds 27,000,000 units and 50 fields, so a field takes 540,000 and a frame 1,080,000.
// The tags of the chunks count fields, hence the factor 2 wherever a frame number meets a time.
constexpr int64_t kFieldTime = 27'000'000 / 50;
const Clip kClip{64, 48};
// Adaptive B pictures are off, so the order of coding is fixed. Seven frames are coded as 0, 3, 1,
// 2, 6, 4, 5, and several tests rely on that pattern.
const Fields kTwoB = {
    {"reordering_delay", 3}, {"b_slice_reference", 0}, {"b_slice_pyramid", 0}, {"adaptive_b_frames", 0}};

// A stream with the time of each frame, in fields.
struct TimedStream {
  // In the order of coding, each with both of its fields if it has two.
  Units frames;
  // Parallel to `frames`, so whoever erases a frame must erase its time as well.
  std::vector<uint32_t> times;
  // The encoder's own reconstruction, against which the referee compares what a session puts out.
  Bytes pictures;
};

// Encodes the clip, cuts the stream into frames and takes the times from the encoder's own picture
// records. The end code is switched off so that none sticks to the last frame.
TimedStream timed_stream(const Fields& fields, int count, const Clip& clip = kClip) {
  const test_host::Result coded = test_host::encode(
      test_host::make_settings(kHigh, clip, fields + Fields{{"write_seq_end_code", 0}}), clip, count);
  TimedStream stream{split_frames(coded.stream), {}, coded.recon};
  // A frame coded as two fields may have two units. With 14 units for 7 frames the step is 2, and
  // the loop reads the record of each frame's first unit.
  const size_t step = coded.units.size() / count;
  for (int i = 0; i < count; ++i)
    stream.times.push_back(2 * coded.units[i * step].get<AuxPictureInfo>(H264_AUX_PICTURE).frame_number);
  return stream;
}

// Hands over one frame per chunk. `start` is in fields too: a stream that follows four frames
// begins at 8.
void put_stream(RoadHost& host, int mode, const TimedStream& stream, uint32_t start = 0) {
  for (size_t i = 0; i < stream.frames.size(); ++i)
    EXPECT_EQ(host.put_chunk(mode, stream.frames[i], start + stream.times[i]), 0);
}

TEST(CompressedSession, UnitsCarryTheTagsOfTheirChunks) {
  const Fields in_fields = kTwoB + Fields{{"interlace_mode", 1}, {"slice_arg", 2}};
  for (const TimedStream& stream : {timed_stream(kTwoB, 7), timed_stream(in_fields, 7, {352, 300})})
    for (int mode : {kPass, kTransrate}) {
      // The host's settings have the same reordering as the input, so the decoding times below can
      // be given exactly.
      RoadHost host(kTwoB + at_rate(400'000));
      ASSERT_EQ(host.start(), 0);
      put_stream(host, mode, stream);
      EXPECT_EQ(host.flush(), 0);
      // A chunk may still bring more of the last frame, so a plain flush holds that frame back and
      // only the end of the session releases it.
      EXPECT_LT(host.sink.units.size(), 7u) << "the last one waits";
      EXPECT_EQ(host.done(), 0);
      ASSERT_EQ(host.sink.units.size(), 7u);
      for (size_t i = 0; i < 7; ++i) {
        const test_host::Unit& unit = host.sink.units[i];
        const int code = i == 0 ? 1 : i % 3 == 1 ? 2 : 3;
        EXPECT_EQ(unit.ids(),
                  (std::vector<uint32_t>{H264_AUX_PICTURE, test_host::kUnitBytes, H264_AUX_STATISTICS,
                                         H264_AUX_BUFFER, H264_AUX_CODING, H264_AUX_TIMESTAMPS}));
        EXPECT_EQ(unit.timestamps().picture_code, code);
        // Decoding runs one frame ahead of the output, at 2 * i - 2 fields. The P picture at i = 1
        // is shown at field 6 and gets 2 + 6 - 2 = 6 fields; the B picture at i = 3 is shown at
        // field 4 and gets 2 + 4 - 6 = 0.
        EXPECT_EQ(unit.timestamps().pts - unit.timestamps().dts,
                  (2 + stream.times[i] - 2 * int64_t(i)) * kFieldTime);
        EXPECT_EQ(unit.get<AuxPictureInfo>(H264_AUX_PICTURE).frame_number, stream.times[i] / 2);
        EXPECT_EQ(unit.get<AuxStatisticsInfo>(H264_AUX_STATISTICS).frames_coded, i + 1);
        // The hook is called in the order of coding, like the sink, but is told the output
        // position in frames.
        EXPECT_EQ(host.shown[i].time, int(stream.times[i] / 2));
      }
      // The total covers every byte that reached the sink, in units of 1000 bits.
      EXPECT_EQ(host.sink.units.back().get<AuxStatisticsInfo>(H264_AUX_STATISTICS).coded_kbits,
                8.0 * host.sink.stream.size() / 1000);
    }
}

// ---- Times in the stream ---------------------------------------------------------------------------

struct GroupCase {
  const char* name;
  Fields fields;
  bool entered = false;  // the first stream begins with its second I picture
};

// The delay is one more than the number of B pictures in a row, so a count of 0 gives 1, which
// means no reordering.
Fields b_pictures(int count, bool references, bool pyramid) {
  return {{"reordering_delay", count + 1}, {"b_slice_reference", references}, {"b_slice_pyramid", pyramid}};
}

// One picture after the other leaves the buffer, which no initial delay overfills.
void expect_possible_schedule(const Bytes& stream) {
  const std::vector<annex_c::AccessUnit> units = annex_c::read_schedule(stream);
  const std::vector<annex_c::Timing> times = annex_c::times(units);
  // An access unit is a field or a frame, and a clock tick lasts one field. The first slice
  // decides for the whole stream, so the input mustn't mix field and frame pictures.
  const int ticks = referee::read_stream(stream).at(0).slices[0].field_pic_flag ? 1 : 2;
  // Without a buffering period at its start the stream has no point from which removal times could
  // be counted.
  EXPECT_TRUE(units[0].buffering_period);
  for (size_t i = 0; i < units.size(); ++i) {
    const annex_c::Schedule& s = units[i].schedule;
    if (i) {
      // Removal times must advance by exactly one picture, also where one input stream ends and
      // the next begins.
      ASSERT_NEAR(times[i].removal - times[i - 1].removal, ticks * s.clock_tick, 1e-6) << "unit " << i;
    }
    if (!units[i].buffering_period) continue;
    EXPECT_GT(units[i].initial_cpb_removal_delay, 0);
    // The delay counts a 90 kHz clock, and the buffer can't hold more than cpb_size / bit_rate
    // seconds. At 64,000 bits per second, 32,000 bits last half a second, so the limit would be
    // 45,000.
    EXPECT_LE(units[i].initial_cpb_removal_delay, 90000 * s.cpb_size / s.bit_rate);
  }
}

const Fields kBuffered = {{"bit_rate_mode", 2},
                          {"hrd_maintain", 1},
                          {"bit_rate", 50000},
                          {"max_bit_rate", 64000},
                          {"bit_rate_buffer_size", 4000}};
// A new sequence begins every 12 frames and the B pictures don't adapt, so 30 frames contain
// several changes of sequence at known places.
const Fields kShortSequences = {{"idr_interval", 12},
                                {"min_idr_interval", 1},
                                {"vcsd_mode", 0},
                                {"adaptive_b_frames", 0},
                                {"num_reference_frames", 5}};

// The second parameter is the interlace_mode of both the input and the host.
class TransratedGroups : public testing::TestWithParam<std::tuple<GroupCase, int>> {};

// Transrates a stream, aborts it, and transrates the whole stream behind it in the same session.
// The removal times must stay possible over the seam between the two.
TEST_P(TransratedGroups, KeepPossibleTimes) {
  const auto& [c, structure] = GetParam();
  const Clip clip{structure ? 352 : 64, structure ? 300 : 48};  // smaller pictures are always progressive
  const Fields interlaced = {{"interlace_mode", structure}};
  const Fields coded = kBuffered + kShortSequences + interlaced + c.fields;
  const Units frames = split_frames(encode(coded, 30, clip));
  const auto has_sps = [](const Bytes& frame) { return std::ranges::count(split(frame), 7, type_of) > 0; };
  // The search starts behind the first frame, which has a parameter set itself. The next frame
  // with one is where a receiver could tune in.
  const auto entry = c.entered ? std::find_if(frames.begin() + 1, frames.end(), has_sps) : frames.begin();
  ASSERT_TRUE(entry != frames.end());

  // In the second round the host expects no B pictures, so the session has to cope with a
  // reordering that its settings don't announce.
  for (const bool knows_groups : {true, false}) {
    const Fields larger_buffer = {{"bit_rate_buffer_size", 8000}};
    RoadHost host(knows_groups ? coded : kBuffered + interlaced + kNoB + larger_buffer, clip);
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(host.put_chunk(kTransrate, join({entry, frames.end()})), 0);
    // The abort closes the first stream, so the next chunk counts as the beginning of another one
    // and not as a continuation.
    EXPECT_EQ(host.flush(true), 0);
    EXPECT_EQ(host.put_chunk(kTransrate, join(frames)), 0);
    EXPECT_EQ(host.done(), 0);
    expect_possible_schedule(host.sink.stream);
    // With settings that don't match the input only the removal times are checked; the output
    // times of the pictures are judged just where the host knows the groups.
    if (knows_groups) {
      EXPECT_EQ(annex_c::picture_faults(host.sink.stream), "");
    }
  }
}

const Fields kLeading = {{"leading_b_frames", 1}, {"isolated_gops", 0}};
const Fields kOpen = {{"idr_frequency", 0}, {"write_seq_par_set", 1}, {"write_pic_par_set", 1}};
const auto kGroups = testing::Values(
    GroupCase{"WithoutB", b_pictures(0, false, false)}, GroupCase{"TwoB", b_pictures(2, false, false)},
    GroupCase{"ThreeReferenceB", b_pictures(3, true, false)},
    GroupCase{"Pyramid3", b_pictures(3, true, true)}, GroupCase{"Pyramid7", b_pictures(7, true, true)},
    GroupCase{"LeadingB", b_pictures(2, false, false) + kLeading},
    GroupCase{"LeadingPyramid", b_pictures(3, true, true) + kLeading},
    GroupCase{"EnteredWithoutB", b_pictures(0, false, false) + kOpen, true},
    GroupCase{"EnteredB", b_pictures(2, false, false) + kOpen, true},
    GroupCase{"EnteredPyramid", b_pictures(3, true, true) + kOpen, true});
// Makes names such as TwoBInFields or Pyramid3InMbaff; progressive cases keep the bare name.
const auto kGroupName = [](const auto& info) {
  constexpr const char* kStructures[] = {"", "InFields", "InMbaff"};  // by interlace_mode
  return std::string(std::get<0>(info.param).name) + kStructures[std::get<1>(info.param)];
};
INSTANTIATE_TEST_SUITE_P(Groups, TransratedGroups, testing::Combine(kGroups, testing::Values(0)), kGroupName);
// The interlaced cases use 352x300 pictures and take longer, so they have a prefix of their own
// that a filter can select.
INSTANTIATE_TEST_SUITE_P(LongGroups, TransratedGroups, testing::Combine(kGroups, testing::Values(1, 2)),
                         kGroupName);

// The input has seven B pictures in a pyramid while the settings say there are none. From the
// second IDR picture on, the output must carry times that fit the real reordering.
TEST(CompressedSession, OutputTimesLearnTheReorderingFromTheStream) {
  const Fields pyramid = kBuffered + kShortSequences + b_pictures(7, true, true);
  Units frames = split_frames(run(kTransrate, encode(pyramid, 30), kBuffered + kNoB).stream);
  ASSERT_EQ(frames.size(), 30u);
  Units second_idr = split(frames[12]);
  // The checked part starts at frame 12 and must be readable alone, so it gets the set from the
  // first frame, in the same place as there.
  second_idr.insert(second_idr.begin() + 2, split(frames[0])[2]);  // the picture parameter set isn't repeated
  frames[12] = join(second_idr);
  EXPECT_EQ(annex_c::picture_faults(join({frames.begin() + 12, frames.end()})), "");
}

TEST(CompressedSession, FieldOrderStays) {
  for (const int bottom_first : {0, 1}) {
    const Fields mbaff = {{"interlace_mode", 2}, {"field_order", bottom_first}};
    Units input = split(encode(kNoB + mbaff, 3, {352, 300}));
    // An SEI size is a run of 255s and a last byte below 255, so 20 * 255 + 0 gives 5100 bytes.
    // The long message stands in front of the picture timing, which the session must still find
    // behind it.
    Bytes user_data(1 + 20, 255);  // its type, and the size: 20 times 255 and 0
    user_data[0] = 5;
    user_data.push_back(0);
    user_data.resize(user_data.size() + 20 * 255, 'x');
    for (Bytes& unit : input)
      if (type_of(unit) == 6) unit.insert(unit.begin() + 5, user_data.begin(), user_data.end());
    const Bytes output = run(kTransrate, join(input), at_rate(400'000)).stream;
    const std::vector<referee::AccessUnit> units = referee::read_stream(output);
    EXPECT_EQ(units.size(), 3u);
    for (const referee::AccessUnit& unit : units)
      EXPECT_EQ(referee::read_pic_timing(unit.find_sei(1)->payload, unit.sps()).pic_struct, 3 + bottom_first);
  }
}

TEST(CompressedSession, DecodingTimesGoOnBehindALoss) {
  const Fields groups = kNoB + Fields{{"idr_interval", 4}, {"min_idr_interval", 1}, {"vcsd_mode", 0}};
  TimedStream stream = timed_stream(groups, 12);
  // Half a frame can't be decoded, and the pictures that refer to it are lost as well, up to the
  // next IDR picture at a multiple of 4.
  for (const int damaged : {1, 6}) stream.frames[damaged].resize(stream.frames[damaged].size() / 2);
  RoadHost host(kNoB + at_rate(400'000));
  ASSERT_EQ(host.start(), 0);
  for (size_t i = 0; i < 12; ++i) host.put_chunk(kTransrate, stream.frames[i], stream.times[i]);
  EXPECT_EQ(host.done(), 0);
  // One message for each damaged frame; the intact frames dropped behind it cause none.
  EXPECT_EQ(test_host::take_messages().size(), 2u);
  std::vector<int64_t> frames;
  for (const test_host::Unit& unit : host.sink.units) {
    // Without B pictures each picture is shown as soon as it is decoded, so both times are equal.
    EXPECT_EQ(unit.timestamps().dts, unit.timestamps().pts);
    frames.push_back(unit.timestamps().dts / (2 * kFieldTime));
  }
  // Damage to frame 1 costs 1 to 3, and damage to frame 6 costs 6 and 7. The survivors keep the
  // times of their own frames instead of closing the gap.
  EXPECT_EQ(frames, (std::vector<int64_t>{0, 4, 5, 8, 9, 10, 11}));
  // Lost frames count as received, though only seven units were put out.
  EXPECT_EQ(host.sink.units.back().get<AuxStatisticsInfo>(H264_AUX_STATISTICS).frames_received, 12u);
}

TEST(CompressedSession, DecodingTimesBeginAtZeroInsideAPicture) {
  Units units = split(encode(kNoB + Fields{{"slice_arg", 3}}, 4));
  // Only slices remain, so the session can't read the type, size or order of the pictures and has
  // to tell them apart by the bare units.
  std::erase_if(units, [](const Bytes& unit) { return !is_slice(unit); });
  units.erase(units.begin());  // the rest of its picture can't be read without parameter sets either
  const Outcome outcome = run(kPass, join(units), kNoB);
  // The first picture lacks its first slice and still makes a unit of its own, which is why there
  // are four and the first has time 0.
  ASSERT_EQ(outcome.units.size(), 4u);
  for (int64_t i = 0; i < 4; ++i) EXPECT_EQ(outcome.units[i].timestamps().dts, 2 * i * kFieldTime);
}

// Checks that each unit from `first` on is decoded exactly one frame after the one before it.
// `first` must be at least 1, as the unit in front of it is read too.
void expect_even_decoding_times(int mode, const TimedStream& stream, const Fields& reordering, size_t first) {
  RoadHost host(reordering + at_rate(400'000), kClip);
  ASSERT_EQ(host.start(), 0);
  put_stream(host, mode, stream);
  EXPECT_EQ(host.done(), 0);
  ASSERT_EQ(host.sink.units.size(), stream.frames.size());
  for (size_t i = first; i < stream.frames.size(); ++i)
    EXPECT_EQ(host.sink.units[i].timestamps().dts - host.sink.units[i - 1].timestamps().dts, 2 * kFieldTime)
        << "mode " << mode << ", frame " << i;
}

TEST(CompressedSession, APauseMovesNoDecodingTime) {
  TimedStream stream = timed_stream(kTwoB + Fields{{"idr_interval", 12}, {"min_idr_interval", 1}}, 30);
  // Output frame 9 keeps its time of 18 fields, while frame 10 moves from 20 to 46. The tags leap
  // by 13 frames, but decoding must go on at an even pace.
  for (uint32_t& time : stream.times) time += time >= 2 * 10 ? 2 * 13 : 0;  // between two B pictures
  for (const int mode : {kPass, kTransrate}) expect_even_decoding_times(mode, stream, kTwoB, 1);
}

// The settings know of no B pictures, and each later IDR picture would find less room for the reordering.
TEST(CompressedSession, ALostFrameMovesNoDecodingTimeBehindTheNextIdrPicture) {
  const Fields pyramid = {{"reordering_delay", 4}, {"b_slice_reference", 1}, {"b_slice_pyramid", 1}};
  TimedStream stream = timed_stream(pyramid + Fields{{"idr_interval", 12}, {"min_idr_interval", 1}}, 48);
  // Frame and time go together, else all later frames would carry the tags of their predecessors.
  stream.frames.erase(stream.frames.begin() + 6);
  stream.times.erase(stream.times.begin() + 6);
  // One frame is missing, so the second IDR picture is unit 11. The check begins with the step
  // from it to unit 12 and runs over the later IDR pictures at 23 and 35.
  expect_even_decoding_times(kPass, stream, kNoB, 12);
}

// Without parameter sets each of them looks like a frame.
TEST(CompressedSession, FieldsThatAreEnteredInTheMiddleTakeNoMoreTime) {
  const Fields groups = kNoB + Fields{{"idr_interval", 8}, {"min_idr_interval", 1}, {"interlace_mode", 1}};
  TimedStream stream = timed_stream(groups, 12, {352, 300});
  // Without the first frame, frames 1 to 7 have no parameter sets to be read with, and the output
  // can only begin at the IDR picture 8.
  stream.frames.erase(stream.frames.begin());
  stream.times.erase(stream.times.begin());
  RoadHost host(kNoB + at_rate(400'000), kClip);
  ASSERT_EQ(host.start(), 0);
  put_stream(host, kTransrate, stream);
  host.put_frames(1);
  EXPECT_EQ(host.done(), 0);
  // Frames 8 to 11 survive, and the host's own picture follows them.
  ASSERT_EQ(host.sink.units.size(), 4u + 1);
  for (size_t i = 0; i < 5; ++i)
    EXPECT_EQ(host.sink.units[i].timestamps().pts, 2 * int64_t(8 + i) * kFieldTime) << "frame " << i;
}

// The settings know of no B pictures, and there may be a picture before the stream that took all the time.
TEST(CompressedSession, DecodingTimesRiseInADeeperStream) {
  const Fields pyramid = {{"reordering_delay", 8}, {"b_slice_reference", 1}, {"b_slice_pyramid", 1}};
  const Fields leading = kTwoB + Fields{{"leading_b_frames", 1}, {"isolated_gops", 0}};
  for (const Fields& fields : {kTwoB, pyramid, leading}) {
    const TimedStream stream =
        timed_stream(fields + Fields{{"idr_interval", 12}, {"min_idr_interval", 1}}, 30);
    for (const int own_frames : {0, 2})
      for (const int mode : {kPass, kTransrate}) {
        RoadHost host(kNoB + at_rate(400'000), kClip);
        ASSERT_EQ(host.start(), 0);
        host.put_frames(own_frames);
        // The tags continue behind the host's own pictures: two frames take four fields.
        put_stream(host, mode, stream, 2 * own_frames);
        EXPECT_EQ(host.done(), 0);
        ASSERT_EQ(host.sink.units.size(), own_frames + stream.frames.size());
        // Decoding may begin before time zero to make room for the reordering, so no ordinary
        // start value would do.
        int64_t last = INT64_MIN;
        for (const test_host::Unit& unit : host.sink.units) {
          EXPECT_GT(unit.timestamps().dts, last);
          // A picture can't be shown before it is decoded. Even steps aren't asked for here, since
          // the missing room has to be made up somewhere.
          EXPECT_LE(unit.timestamps().dts, unit.timestamps().pts);
          last = unit.timestamps().dts;
        }
      }
  }
}

// ---- Chunks ----------------------------------------------------------------------------------------

TEST(CompressedSession, AnEmptyChunkDeliversTheFrameBeforeIt) {
  const TimedStream stream = timed_stream(kTwoB, 4);
  // The modes 0 and 0xffff are expected to behave like transrating.
  for (int mode : {kPass, kTransrate, 0, 0xffff}) {
    RoadHost host(at_rate(2'000'000));
    ASSERT_EQ(host.start(), 0);
    for (size_t i = 0; i < 4; ++i) {
      EXPECT_EQ(host.put_chunk(mode, stream.frames[i]), 0);
      // A frame is complete only when something follows it, so after chunk i only the i earlier
      // frames are out. The empty chunk then stands for the end of the frame.
      EXPECT_EQ(host.sink.units.size(), i);
      EXPECT_EQ(host.put_chunk(mode, {}), 0);
      EXPECT_EQ(host.sink.units.size(), i + 1);
    }
    EXPECT_EQ(host.done(), 0);
    EXPECT_EQ(referee::check(host.sink.stream, stream.pictures), "");
    // When the input is passed through, the hook gets a blank picture; in the other modes it gets
    // decoded samples.
    EXPECT_EQ(host.shown[0].blank(), mode == kPass);
  }
}

TEST(CompressedSession, AnAbortDeliversTheRestAndAnotherStreamMayFollow) {
  const TimedStream stream = timed_stream(kTwoB, 4);
  for (int mode : {kPass, kTransrate}) {
    RoadHost host(kTwoB + at_rate(2'000'000));
    ASSERT_EQ(host.start(), 0);
    put_stream(host, mode, stream);
    EXPECT_EQ(host.flush(true), 0);
    // Unlike a plain flush, the abort also delivers the last frame.
    EXPECT_EQ(host.sink.units.size(), 4u);
    // Four frames took eight fields, so the second stream starts at tag 8.
    put_stream(host, mode, stream, 8);
    EXPECT_EQ(host.done(), 0);
    ASSERT_EQ(host.sink.units.size(), 8u);
    // The unit is decoded alone, which works only if the sets stand in it and not just at the
    // start of the output.
    EXPECT_EQ(referee::decode(host.sink.units[4].bytes).frames, 1) << "it has its parameter sets";
    EXPECT_EQ(host.sink.units[4].timestamps().dts - host.sink.units[3].timestamps().dts, 2 * kFieldTime);
  }
}

TEST(CompressedSession, RefusesChunksThatCantBe) {
  RoadHost host;
  ASSERT_EQ(host.start(), 0);
  const uint8_t byte = 0;
  // A negative size, and a size without bytes behind it. Both are refused with one message each
  // and leave the session usable.
  for (ReencodeInputChunk chunk : {ReencodeInputChunk{0, -1, &byte}, {0, 1, nullptr}}) {
    ReencodeSideInfo info{H264_SIDE_COMPRESSED, kPass, 0, &chunk, nullptr};
    EXPECT_EQ(host.put(H264_FRAME_SIDE_INFO, {reinterpret_cast<uintptr_t>(&info)}), 1);
    EXPECT_EQ(test_host::take_messages().size(), 1u);
  }
  // A record without a chunk is valid and simply brings no input.
  ReencodeSideInfo without_chunk{H264_SIDE_COMPRESSED, kPass, 0, nullptr, nullptr};
  EXPECT_EQ(host.put(H264_FRAME_SIDE_INFO, {reinterpret_cast<uintptr_t>(&without_chunk)}), 0);
  EXPECT_EQ(host.done(), 0);
  EXPECT_TRUE(host.sink.units.empty());
}

TEST(CompressedSession, EndsWhenTheHostRefusesBytes) {
  const Bytes stream = encode({}, 6);
  for (int mode : {kPass, kTransrate}) {
    RoadHost host;
    host.sink.accept_bytes = 1;
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(host.put_chunk(mode, stream), 1);
    // The second call fails as well but adds no message, and the hook sees no picture beyond the
    // first.
    EXPECT_EQ(host.put_chunk(mode, stream), 1);
    host.done();
    EXPECT_EQ(test_host::take_messages(),
              Messages{"H.264/AVC Error: Unable to transfer data to the output stream."});
    EXPECT_EQ(host.shown.size(), 1u);
  }
}

// Builds one SEI unit with a start code. Types must be below 255, as they take a single byte, and
// payloads must not contain zeros that would need an emulation prevention byte. A size of 9000
// becomes 35 bytes of 255 and one of 75.
Bytes sei_unit(const std::vector<std::pair<int, Bytes>>& messages) {
  Bytes unit = {0, 0, 0, 1, 6};
  for (const auto& [type, payload] : messages) {
    unit.push_back(type);
    unit.insert(unit.end(), payload.size() / 255, 255);
    unit.push_back(payload.size() % 255);
    unit.insert(unit.end(), payload.begin(), payload.end());
  }
  unit.push_back(0x80);
  return unit;
}

TEST(CompressedSession, ExtractedUserDataJoinsItsPicture) {
  const Units frames = split_frames(encode(kNoB, 4));
  for (int stream_type : {2, 0}) {
    RoadHost host(kNoB + Fields{{"stream_type", stream_type}}, kClip);
    ASSERT_EQ(host.start(), 0);
    std::vector<std::vector<Bytes>> expected;
    for (uint8_t i = 0; i < 4; ++i) {
      // Each payload is filled with a value that depends on the frame, except for those that must
      // not arrive, so data attached to the wrong picture would show.
      Bytes own(20, 'a' + i), overridden(18, 'k'), registered(3, 0xb0 + i), filler(1, 255),
          huge(9000, 'A' + i);
      // The host's own record competes with the first unregistered message in the chunk and wins.
      UserDataRecord record{2, uint32_t(own.size()), own.data(), 0, nullptr, 0, 0};
      const Bytes chunk = join({sei_unit({{5, overridden}, {4, registered}}), sei_unit({{3, filler}}),
                                sei_unit({{5, huge}}), frames[i]});
      EXPECT_EQ(
          host.put_chunk(kExtract, chunk, 0, H264_FRAME_USER_DATA, {reinterpret_cast<uintptr_t>(&record)}),
          0);
      // The extracted messages must not be left hanging on the host's chain, whose memory belongs
      // to the host.
      EXPECT_EQ(record.next, nullptr);
      // Longer messages are cut: of 9000 bytes, 8188 arrive.
      huge.resize(8188);
      expected.push_back(Units{registered, own, huge});  // they are written type by type
      if (stream_type == 0) expected.back().clear();
    }
    EXPECT_EQ(host.done(), 0);
    EXPECT_EQ(test_host::take_messages(), Messages());
    std::vector<std::vector<Bytes>> found;
    // With stream_type 0 the output can't be read alone, so the first input frame is put in front
    // to supply its parameter sets.
    for (const referee::AccessUnit& unit :
         referee::read_stream(stream_type ? host.sink.stream : join({frames[0], host.sink.stream}))) {
      found.emplace_back();
      for (const referee::SeiMessage& message : unit.sei)
        if (message.type == 4 || message.type == 5) found.back().push_back(message.payload);
    }
    // Keeps the last four pictures and thereby drops the frame that was put in front.
    found.erase(found.begin(), found.end() - 4);
    EXPECT_TRUE(found == expected) << "stream_type " << stream_type;
    // In this mode the pictures in the chunk are not decoded, so the hook has nothing to show.
    EXPECT_TRUE(host.shown.empty());
  }
}

TEST(CompressedSession, PreviewsShowThePictureOfTheFourthRecord) {
  const Bytes picture = kClip.frame(3);
  DecodedPictureInfo info{kClip.width, kClip.height, 0, 0, picture.data(), {}, kClip.width, {}};
  // The picture is in the last record, behind two of type 0, so the whole chain has to be
  // followed. The compressed record has no chunk and brings no input of its own.
  ReencodeSideInfo chain[4] = {{H264_SIDE_COMPRESSED, kPass, 0, nullptr, &chain[1]},
                               {0, 0, 0, nullptr, &chain[2]},
                               {0, 0, 0, nullptr, &chain[3]},
                               {H264_SIDE_PREVIEW_PICTURE, 0, 0, &info, nullptr}};
  Bytes source(picture.size()), recon(picture.size());
  PreviewFrame frames[2] = {preview_frame(kClip, source.data()), preview_frame(kClip, recon.data())};
  RoadHost host({}, kClip);
  host.with_recon = false;
  ASSERT_EQ(host.start(), 0);
  // The words follow in a fixed order: source preview, reconstruction preview, side information.
  EXPECT_EQ(host.put(H264_FRAME_SOURCE_PREVIEW | H264_FRAME_RECON_PREVIEW | H264_FRAME_SIDE_INFO,
                     {reinterpret_cast<uintptr_t>(&frames[0]), reinterpret_cast<uintptr_t>(&frames[1]),
                      reinterpret_cast<uintptr_t>(chain)}),
            0);
  EXPECT_TRUE(source == picture && recon == picture);
  // The call also writes the format of the picture into the host's record.
  EXPECT_EQ(info.fourcc, kClip.fourcc());
}

TEST(LongCompressedSession, TakesTurnsWithPrecodedUnits) {
  // kPrecoded only marks a turn in the list below and is never handed over as a mode.
  constexpr int kIntraClass50 = 19, kPrecoded = 0;
  OutVideoSettings s = {};
  ASSERT_EQ(h264OutVideoDefaultSettings(kIntraClass50, 0, 0, 0, -1, test_host::resources(), &s, nullptr), 0);
  s.write_settings_info = 0;
  const Clip clip{s.def_horizontal_size, s.def_vertical_size, s.bit_depth_luma, s.chroma_format == 3, false,
                  s.frame_rate};
  test_host::Result coded = test_host::encode(s, clip, 1);
  Bytes& unit = coded.units.at(0).bytes;
  test_host::Host host(s, clip);
  ASSERT_EQ(host.init(), 0);
  test_host::take_messages();
  uint32_t frames = 0;
  // The same intra picture goes in each time, so any order of roads can be decoded and every
  // output picture must equal the one reconstruction.
  for (int road : {kPrecoded, kPass, kPrecoded, kTransrate, kPrecoded, kTransrate}) {
    ReencodeInputChunk chunk{2 * frames++, int32_t(unit.size()), unit.data()};
    ReencodeSideInfo info{H264_SIDE_COMPRESSED, uint16_t(road), 0, &chunk, nullptr};
    // A precoded unit goes directly into the record, with its size and bytes, and has no tag.
    if (road == kPrecoded) info = {H264_SIDE_PRECODED, 0, uint32_t(unit.size()), unit.data(), nullptr};
    EXPECT_EQ(host.put(H264_FRAME_SIDE_INFO, {reinterpret_cast<uintptr_t>(&info)}), 0);
  }
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(test_host::take_messages(), Messages());
  EXPECT_EQ(referee::check(host.sink.stream, join(Units(frames, coded.recon))), "");
  // The end of the session may add units, so there can be more of them than pictures.
  ASSERT_GE(host.sink.units.size(), frames);
  for (size_t i = 1; i < frames; ++i)
    EXPECT_GT(host.sink.units[i].timestamps().dts, host.sink.units[i - 1].timestamps().dts) << i;
}

TEST(CompressedSession, BeginsAtTheRateOfTheLastUpdate) {
  const TimedStream stream = timed_stream(kNoB, 25);
  const Fields slow = kNoB + at_rate(20'000), fast = kNoB + at_rate(400'000);
  const OutVideoSettings later = test_host::make_settings(kHigh, kClip, slow);
  Bytes first;
  // The first round sets the reference with slow settings. The second starts fast and switches to
  // slow before any input, and must give the same bytes.
  for (const bool updated : {false, true}) {
    RoadHost host(updated ? fast : slow, kClip);
    ASSERT_EQ(host.start(), 0);
    if (updated) {
      EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &later), 0);
    }
    put_stream(host, kTransrate, stream);
    EXPECT_EQ(host.done(), 0);
    if (!updated) first = host.sink.stream;
    EXPECT_TRUE(host.sink.stream == first);
  }
}

// Finer or coarser input leaves the pictures behind it neither debts nor savings, nor an empty buffer.
TEST(CompressedSession, LeavesTheNextPicturesTheirQuality) {
  constexpr int kCount = 25;
  const Clip clip{176, 144, 8, false, true};
  // Indexed by bit_rate_mode, which is why there are four places for three modes.
  double expected[4] = {};  // mean quantisers by bit_rate_mode, without the input
  // The round with 0 has no input and must come first, as it fills `expected` for the two others.
  // A quantiser of 5 makes input far larger than the rate allows, 45 far smaller.
  for (const int quantiser : {0, 5, 45}) {
    const Fields quantisers = {{"quant_pI", quantiser}, {"quant_pP", quantiser}};
    const TimedStream stream = quantiser ? timed_stream(kNoB + quantisers, kCount, clip) : TimedStream{};
    for (const int mode : {0, 2, 3}) {
      SCOPED_TRACE(testing::Message() << "quantiser " << quantiser << ", bit_rate_mode " << mode);
      RoadHost host(kNoB + Fields{{"bit_rate_mode", mode},
                                  {"hrd_maintain", 1},
                                  {"bit_rate", 192'000},
                                  {"max_bit_rate", mode ? 384'000 : 192'000},
                                  {"bit_rate_buffer_size", 24'000}},
                    clip);
      host.with_recon = false;
      ASSERT_EQ(host.start(), 0);
      host.put_frames(kCount);
      // Without input a flush still separates the two halves, so both kinds of round break the
      // sequence at the same place.
      quantiser ? put_stream(host, kPass, stream, 2 * kCount) : void(host.flush());
      host.put_frames(kCount);
      EXPECT_EQ(host.done(), 0);
      EXPECT_EQ(test_host::take_messages(), Messages()) << "nor are they too large for the buffer";
      double sum = 0;
      // Counts back from the end and so covers just the 25 pictures behind the input.
      for (int i = 1; i <= kCount; ++i)
        sum += host.sink.units.end()[-i].get<AuxStatisticsInfo>(H264_AUX_STATISTICS).average_qp;
      if (!quantiser) expected[mode] = sum / kCount;
      EXPECT_NEAR(sum / kCount, expected[mode], 1.5);
    }
  }
}

// In both passes, or only in one: the plan is for the pictures that the first one coded itself.
TEST(CompressedSession, TakesNoPartOfThePlannedRate) {
  constexpr int kCount = 25, kInput = 15;
  const Clip clip{176, 144, 8, false, true};
  const TimedStream stream = timed_stream(kNoB + Fields{{"quant_pI", 5}, {"quant_pP", 5}}, kInput, clip);
  const Fields fields = kNoB + Fields{{"bit_rate_mode", 2},
                                      {"hrd_maintain", 1},
                                      {"bit_rate", 192'000},
                                      {"max_bit_rate", 384'000},
                                      {"bit_rate_buffer_size", 24'000}};
  double expected = 0;  // bytes before and behind the input, without it
  // The pair without input has to stay first, because it sets `expected`.
  for (const auto& [first, second] : {std::pair{false, false}, {true, true}, {true, false}, {false, true}}) {
    SCOPED_TRACE(testing::Message() << "input in the first pass " << first << ", in the second " << second);
    // Written by the first pass and read by the second, so it must outlive both hosts.
    test_host::Statistics statistics;
    for (const bool last : {false, true}) {
      RoadHost host(fields, clip);
      host.with_recon = false;
      ASSERT_EQ(host.init(last ? H264_INIT_STREAM_PASS2 : H264_INIT_STREAM_PASS1,
                          {reinterpret_cast<uintptr_t>(&statistics)}),
                0);
      host.put_frames(kCount);
      const bool mixed = last ? second : first;
      mixed ? put_stream(host, kPass, stream, 2 * kCount) : void(host.flush());
      host.put_frames(kCount);
      EXPECT_EQ(host.done(), 0);
      if (!last) continue;
      const auto& units = host.sink.units;
      double bytes = 0;
      // Takes the first 25 and the last 25 units, which leaves out the 15 of the input wherever
      // they are present.
      for (int i = 0; i < kCount; ++i)
        bytes += double(units[i].bytes.size() + units.end()[-1 - i].bytes.size());
      if (!first && !second) expected = bytes;
      // If the input used up part of the plan, or an unplanned picture shifted it, the host's own
      // pictures would get a clearly different number of bytes.
      EXPECT_NEAR(bytes / expected, 1, 0.2);
    }
  }
}

TEST(CompressedSession, LeavesTheNextOneItsParameterSets) {
  RoadHost host(kNoB, kClip);
  Bytes first;
  // One host runs three sessions. The input of the second must leave nothing behind, so the third
  // has to repeat the first byte for byte.
  for (const bool mixed : {false, true, false}) {
    ASSERT_EQ(host.start(), 0);
    host.sink.stream.clear();
    host.skipped = -host.frames_put();  // the same picture
    if (mixed) put_stream(host, kPass, timed_stream(kNoB, 1), 0);
    host.put_frames(1);
    EXPECT_EQ(host.done(), 0);
    if (first.empty()) first = host.sink.stream;
    EXPECT_EQ(host.sink.stream == first, !mixed);
  }
}

TEST(CompressedSession, ExtractedUserDataNeedsNoneOfTheHost) {
  RoadHost host(kNoB + Fields{{"stream_type", 2}}, kClip);
  ASSERT_EQ(host.start(), 0);
  const Bytes payload(20, 'p');
  // The host passes neither options nor a user data record, and the message in the chunk must
  // still reach the output.
  EXPECT_EQ(host.put_chunk(kExtract, join({sei_unit({{5, payload}}), encode(kNoB, 1)})), 0);
  EXPECT_EQ(host.done(), 0);
  const Bytes& stream = host.sink.stream;
  EXPECT_TRUE(std::search(stream.begin(), stream.end(), payload.begin(), payload.end()) != stream.end());
}

// Else the first picture would get parameter sets with another id than h264OutVideoGetParSets tells.
TEST(CompressedSession, ARefusedPictureBeginsNone) {
  Bytes streams[2];
  for (const bool refused : {false, true}) {
    RoadHost host(kNoB, kClip);
    ASSERT_EQ(host.start(), 0);
    if (refused) {
      // Ten bytes can't hold a row of 64 samples, so the call fails before a picture begins.
      constexpr int kShortStride = 10;
      Bytes samples = kClip.frame(0);
      EXPECT_EQ(h264OutVideoPutFrame(host.encoder, samples.data(), kShortStride, kClip.width, kClip.height,
                                     kClip.fourcc(), 0, nullptr),
                1);
      test_host::take_messages();
    }
    EXPECT_EQ(host.put_chunk(kExtract, encode(kNoB, 1)), 0);
    EXPECT_EQ(host.done(), 0);
    streams[refused] = host.sink.stream;
  }
  // Any trace of the refused call, such as another parameter set id, would make the streams
  // differ.
  EXPECT_TRUE(streams[0] == streams[1]);
}

// Else a film that is passed through in several sessions would break off behind each.
TEST(CompressedSession, OnlyASessionWithPicturesOfItsOwnEndsTheSequence) {
  constexpr int kOrdinary = 0;
  const Bytes end_of_sequence = {0, 0, 0, 1, 10}, stream = encode(kNoB, 2);
  // Extracting counts as a session's own pictures, since it encodes them itself. Passing through
  // and transrating don't, but one ordinary stretch in a session is enough.
  const std::vector<std::pair<std::vector<int>, bool>> sessions = {{{kOrdinary, kPass}, true},
                                                                   {{kPass}, false},
                                                                   {{kExtract}, true},
                                                                   {{kTransrate, kPass}, false},
                                                                   {{kTransrate, kOrdinary}, true}};
  RoadHost host(kNoB + at_rate(400'000) + Fields{{"write_seq_end_code", 1}}, kClip);
  for (const auto& [roads, ends] : sessions) {
    ASSERT_EQ(host.start(), 0);
    host.sink.stream.clear();
    for (const int road : roads) road == kOrdinary ? host.put_frames(2) : void(host.put_chunk(road, stream));
    EXPECT_EQ(host.done(), 0);
    // The end code must be the last unit of the output or not be there.
    EXPECT_EQ(split(host.sink.stream).back() == end_of_sequence, ends) << testing::PrintToString(roads);
  }
}

class MixedSession : public testing::TestWithParam<int> {};  // by the rate control of the host's own pictures

TEST_P(MixedSession, DecodesWhole) {
  constexpr int kOrdinary = 0, kFrames = 7;
  const TimedStream stream = timed_stream(kTwoB, kFrames);
  const Fields rate = {{"bit_rate_mode", GetParam()},
                       {"bit_rate", 640'000},
                       {"max_bit_rate", 640'000},
                       {"hrd_maintain", GetParam() != 1},
                       {"num_threads", 3}};
  RoadHost host(kTwoB + rate, kClip);
  ASSERT_EQ(host.start(), 0);
  // Ordinary pictures, transrating, passing through and extracting alternate, so the session
  // changes between encoding and taking over input in both directions.
  const std::vector<int> roads = {kOrdinary,  kTransrate, kOrdinary, kPass,
                                  kTransrate, kExtract,   kPass,     kOrdinary};
  for (size_t i = 0; i < roads.size(); ++i)
    roads[i] == kOrdinary ? host.put_frames(kFrames) : put_stream(host, roads[i], stream, 2 * kFrames * i);
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(test_host::take_messages(), Messages());

  // The host's reconstruction holds only what the session encoded itself: the ordinary stretches
  // and the extracted one.
  const Bytes own = host.recon();
  Units expected;
  auto next_own = own.begin();
  for (int road : roads) {
    expected.push_back(stream.pictures);
    if (road != kOrdinary && road != kExtract) continue;
    // For these roads the expected pictures are the next stretch of the reconstruction, of the
    // same size as the stream's. For the others they stay those of the input.
    expected.back().assign(next_own, next_own + stream.pictures.size());
    next_own += stream.pictures.size();
  }
  EXPECT_EQ(referee::check(host.sink.stream, join(expected)), "");

  const std::vector<referee::AccessUnit> units = referee::read_stream(host.sink.stream);
  ASSERT_EQ(units.size(), kFrames * roads.size());
  ASSERT_EQ(host.sink.units.size(), units.size());
  // Nothing may refer across a change of roads, so each one begins with an IDR picture.
  for (size_t i = 0; i < roads.size(); ++i) EXPECT_TRUE(units[i * kFrames].slices[0].idr);
  // When the host's own pictures return after the first input, their sequence parameter set has
  // another id than at the start.
  EXPECT_NE(units[2 * kFrames].sps().seq_parameter_set_id, units[0].sps().seq_parameter_set_id);
  // The pace of decoding must hold over all 56 units, including the seven changes between roads.
  for (size_t i = 1; i < units.size(); ++i)
    EXPECT_EQ(host.sink.units[i].timestamps().dts - host.sink.units[i - 1].timestamps().dts, 2 * kFieldTime)
        << i;
  EXPECT_EQ(host.sink.units.back().get<AuxStatisticsInfo>(H264_AUX_STATISTICS).frames_coded, units.size());
}

INSTANTIATE_TEST_SUITE_P(RateModes, MixedSession, testing::Values(0, 1, 2, 3));

}  // namespace
