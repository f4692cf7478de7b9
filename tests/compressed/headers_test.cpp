// What stands round the slices: which units pass in mode 1, and which mode 3 writes.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "compressed/road_support.h"

namespace {

using namespace test_road;
using referee::AccessUnit;

const Bytes kDelimiter = {0, 0, 0, 1, 9, 0xf0}, kFiller = {0, 0, 0, 1, 12, 0xff, 0x80};
const Fields kShortGroups = {{"idr_interval", 3}, {"min_idr_interval", 1}};

// Drops SEI messages (6) and access unit delimiters (9), so that the tests can index parameter
// sets and slices by plain counting.
Units slices_and_sets(const Bytes& stream) {
  Units units = split(stream);
  std::erase_if(units, [](const Bytes& unit) { return type_of(unit) == 6 || type_of(unit) == 9; });
  return units;
}

Units frames_of(const Outcome& outcome) {
  Units all;
  for (const test_host::Unit& unit : outcome.units) all.push_back(unit.bytes);
  return all;
}

TEST(PassThrough, SortsUnitsIntoTheirFrames) {
  const Units u = slices_and_sets(encode(kNoB + Fields{{"slice_arg", 2}}, 3));
  // Counting pictures from 0, the slices of picture n are u[2 + 2n] and u[3 + 2n].
  ASSERT_EQ(u.size(), 8u);  // SPS, PPS, and two slices a picture
  const Bytes junk = {7, 7, 0, 0}, reserved = {0, 0, 1, 21, 5}, end = {0, 0, 1, 11};
  const Bytes damaged = {0, 0, 0, 1, 0x21, 0x88, 0x01};  // at macroblock 0, with a PPS that isn't there
  // Without its first zero the start code has three bytes; the output is expected to have four
  // again.
  const Bytes three_byte_code(u[3].begin() + 1, u[3].end());
  // The second picture has lost its first slice, the third has its slices out of order.
  const Outcome outcome = run(kPass,
                              join({junk,
                                    u[0],
                                    u[1],
                                    kDelimiter,
                                    u[2],
                                    three_byte_code,
                                    {0, 0, 0},
                                    kFiller,
                                    reserved,
                                    u[5],
                                    u[7],
                                    u[6],
                                    damaged,
                                    end,
                                    u[0]}),
                              {}, 1);
  EXPECT_TRUE(outcome.whole);
  // The delimiter moves to the front of its frame and the filler stays. Junk, zero bytes, the
  // reserved unit and the end of the stream are left out. The last SPS comes out alone, without a
  // picture, so five units go with four pictures shown.
  EXPECT_EQ(frames_of(outcome), (Units{join({kDelimiter, u[0], u[1], u[2], u[3], kFiller}), u[5],
                                       join({u[7], u[6]}), damaged, u[0]}));
  EXPECT_EQ(outcome.shown.size(), 4u);
}

TEST(PassThrough, ALoneFieldCountsAsAFrame) {
  const Units u = slices_and_sets(encode(kNoB + Fields{{"interlace_mode", 1}}, 3, {352, 300}));
  ASSERT_EQ(u.size(), 8u);
  const Outcome outcome = run(kPass, join({u[0], u[1], u[2], u[3], u[4], u[6], u[7]}));
  ASSERT_EQ(frames_of(outcome), (Units{join({u[0], u[1], u[2], u[3]}), u[4], join({u[6], u[7]})}));
  // The lone field u[4] still takes the time of a whole frame: 1'080'000 ticks of the 27 MHz clock
  // at 25 frames a second.
  EXPECT_EQ(outcome.units[2].timestamps().dts - outcome.units[1].timestamps().dts, 27'000'000 / 25);
}

std::vector<std::string> layouts(const Bytes& stream) {
  std::vector<std::string> all;
  for (const AccessUnit& unit : referee::read_stream(stream)) all.push_back(unit.layout());
  return all;
}

// The SPS goes with each IDR picture, but the PPS is written only where the SPS is new: at the
// first picture and at the change of size, not at the fourth picture.
TEST(Transrate, WritesParameterSetsWhenTheyAreDue) {
  const auto plain = [](h264::SpsValues& sps) { sps.vui_parameters_present_flag = 0; };
  const Bytes small = edit_sps(encode(kNoB + kShortGroups, 4, {64, 48}, 0), plain);
  const Bytes large = edit_sps(encode(kNoB, 2, {80, 64}), plain);
  const Outcome outcome = run(kTransrate, join({small, large}), at_rate(1'000'000));
  EXPECT_EQ(layouts(outcome.stream), (Messages{"AUD SPS PPS IDR", "AUD SLICE", "AUD SLICE", "AUD SPS IDR",
                                               "AUD SPS PPS IDR", "AUD SLICE"}));
  const referee::Sps sps = referee::read_stream(outcome.stream)[0].sps();
  EXPECT_EQ(sps.profile_idc, 77) << "Baseline has no CABAC";
  EXPECT_EQ(sps.constraint_flags & 0xa0, 0);
  const Units frames = frames_of(outcome);
  ASSERT_EQ(frames.size(), 6u);
  // The two frames of the new size must decode on their own, to the pictures of the second input.
  EXPECT_EQ(referee::check(join({frames[4], frames[5]}), referee::decode(large).samples), "");
  EXPECT_EQ(outcome.shown[4].info.width, 80);
}

TEST(Transrate, ANewAspectRatioRangeOrColourTakesEffectWithItsIdrPicture) {
  const Bytes first = encode(kNoB, 2);
  const Bytes second = edit_sps(first, [](h264::SpsValues& sps) {
    sps.vui.aspect_ratio_info_present_flag = sps.vui.video_signal_type_present_flag = 1;
    sps.vui.aspect_ratio_idc = 4;  // 16:11
    sps.vui.video_full_range_flag = sps.vui.colour_description_present_flag = 1;
    sps.vui.colour_primaries = sps.vui.transfer_characteristics = sps.vui.matrix_coefficients = 9;
  });
  // Both have an SPS, a PPS and two pictures.
  const Units u = slices_and_sets(first), v = slices_and_sets(second);
  // The new set comes early, where it doesn't concern the second picture yet, and then again.
  const Outcome outcome =
      run(kTransrate, join({u[0], u[1], u[2], v[0], u[3], second, second, first}), at_rate(1'000'000));
  EXPECT_TRUE(outcome.whole);
  EXPECT_EQ(outcome.messages, Messages());
  const std::vector<AccessUnit> units = referee::read_stream(outcome.stream);
  ASSERT_EQ(units.size(), 8u);
  // These are the IDR pictures, one for each two-picture stream. The first set holds for pictures
  // 0, 1, 6 and 7, the second for 2 to 5. Picture 4 repeats a set already in force and so goes
  // without a PPS.
  for (int i : {0, 2, 4, 6}) {
    const bool is_second = i == 2 || i == 4;
    const referee::Vui vui = units[i].sps().vui;
    EXPECT_TRUE(units[i].slices[0].idr);
    // Some decoders keep the old set with a picture parameter set that isn't repeated.
    EXPECT_EQ(std::ranges::count(units[i].units, 8, &referee::NalUnit::type), i != 4) << i;
    EXPECT_EQ(vui.aspect_ratio_idc, is_second ? 4 : 1) << i;
    EXPECT_EQ(vui.video_full_range_flag, is_second) << i;
    EXPECT_EQ(vui.colour_primaries == 9 && vui.matrix_coefficients == 9, is_second) << i;
  }
}

TEST(Transrate, ASecondStreamIsShownAndTimedByItsOwnSet) {
  using Edit = void (*)(h264::VuiValues&);
  const Edit kEdits[] = {
      [](h264::VuiValues& vui) { vui.max_num_reorder_frames += 2; },
      [](h264::VuiValues& vui) { vui.time_scale *= 2; },
      [](h264::VuiValues& vui) { vui.timing_info_present_flag = 0; },
  };
  // Keeps only the SPS units (7) of the output; a stream of two pictures has one.
  const auto sets_written_for = [](const Bytes& input) {
    Units units = split(run(kTransrate, input, at_rate(1'000'000)).stream);
    std::erase_if(units, [](const Bytes& unit) { return type_of(unit) != 7; });
    return units;
  };
  const Bytes first = encode(kNoB, 2);
  for (const Edit& edit : kEdits) {
    const Bytes second = edit_sps(first, [&](h264::SpsValues& sps) { edit(sps.vui); });
    const Units expected = {sets_written_for(first).at(0), sets_written_for(second).at(0)};
    // An edit without effect on the output would make the comparison below prove nothing.
    EXPECT_NE(expected[0], expected[1]);
    // Joined, the streams must give the same sets as each does alone, so nothing of the first may
    // be carried over into the second.
    EXPECT_EQ(sets_written_for(join({first, second})), expected) << "edit " << &edit - kEdits;
  }
}

TEST(Transrate, ASecondStreamsFieldOrderIsReadByItsOwnSet) {
  const Fields mbaff = kNoB + Fields{{"interlace_mode", 2}};
  const Fields buffered = {{"bit_rate_mode", 2}, {"hrd_maintain", 1}, {"bit_rate", 640'000}};
  const Clip clip{352, 300};
  // The second stream's set has HRD parameters, with which a picture timing message carries two
  // delays ahead of pic_struct. Read by the first stream's set, pic_struct would come from the
  // wrong bits. The 3 expected below means top field, then bottom field.
  const Bytes stream = join({encode(mbaff, 2, clip), encode(mbaff + buffered, 2, clip)});
  const std::vector<AccessUnit> units =
      referee::read_stream(run(kTransrate, stream, at_rate(1'000'000)).stream);
  ASSERT_EQ(units.size(), 4u);
  for (const AccessUnit& unit : units)
    EXPECT_EQ(read_pic_timing(unit.find_sei(1)->payload, unit.sps()).pic_struct, 3);
}

TEST(Transrate, BeginsWithTheFirstIPictureBehindTheParameterSets) {
  const Bytes stream = encode(kNoB + kShortGroups + Fields{{"idr_frequency", 3}}, 6);
  const Units u = slices_and_sets(stream);
  Units slices = u;
  std::erase_if(slices, [](const Bytes& unit) { return !is_slice(unit); });
  const Outcome outcome =
      run(kTransrate, join({slices[0], u[0], u[1], slices[2], slices[3], slices[4], slices[5]}),
          at_rate(1'000'000));
  EXPECT_TRUE(outcome.whole);
  ASSERT_EQ(outcome.shown.size(), 3u);
  const referee::Video all = referee::decode(stream);
  EXPECT_TRUE(outcome.shown[2].samples == Bytes(all.samples.end() - all.frame_size(), all.samples.end()));
  EXPECT_EQ(run(kTransrate, join({u[0], u[1], slices[1], slices[2]})).messages,
            dropped_for("a stream without an I picture behind its parameter sets"));
}

TEST(Transrate, AStreamEnteredAtAnOpenGroupCanBeShown) {
  const Fields open_groups = {{"idr_interval", 6},     {"idr_frequency", 0},     {"vcsd_mode", 0},
                              {"reordering_delay", 3}, {"adaptive_b_frames", 0}, {"b_slice_reference", 0},
                              {"b_slice_pyramid", 0},  {"write_seq_par_set", 1}, {"write_pic_par_set", 1}};
  Units frames = split_frames(encode(open_groups, 16));
  frames.erase(frames.begin(), frames.begin() + 4);
  const referee::Video input = referee::decode(join(frames));
  ASSERT_EQ(input.frames, 10);
  EXPECT_EQ(referee::check(run(kTransrate, join(frames), at_rate(5'000'000)).stream, input.samples), "");
}

TEST(Transrate, WritesTimingAndItsOwnRate) {
  const Fields settings = {
      {"reordering_delay", 2}, {"b_slice_reference", 0}, {"b_slice_pyramid", 0}, {"adaptive_b_frames", 0}};
  const Bytes input =
      with_high_hrd_rate(encode(settings + kShortGroups + Fields{{"interlace_mode", 1}}, 9, {352, 300}));
  const Fields buffered = {{"bit_rate_mode", 2}, {"hrd_maintain", 1}, {"bit_rate", 640'000}};
  const std::vector<AccessUnit> units =
      referee::read_stream(run(kTransrate, input, settings + buffered).stream);
  // Nine frames of two fields, with an IDR picture every third frame, so a group has six fields.
  ASSERT_EQ(units.size(), 18u);
  EXPECT_EQ(units[0].sps().vui.nal_hrd.bit_rate(), 640'000);
  for (uint32_t field = 0; field < 18; ++field) {
    const AccessUnit& unit = units[field];
    const referee::PicTiming timing = read_pic_timing(unit.find_sei(1)->payload, unit.sps());
    const uint32_t in_group = field % 6;
    // The delay counts fields from the last buffering period. The first field of a later group
    // still counts from the period before its own, hence 6, while the very first field has 0.
    EXPECT_EQ(timing.cpb_removal_delay, field && !in_group ? 6 : in_group);
    // Removal time plus output delay is the output time, which has to follow the picture order
    // count at a constant distance of 2 fields.
    EXPECT_EQ(in_group + timing.dpb_output_delay, 2u + unit.slices[0].pic_order_cnt_lsb);
    ASSERT_EQ(unit.find_sei(0) != nullptr, in_group == 0);
    if (in_group) continue;
    EXPECT_GT(read_buffering_period(unit.find_sei(0)->payload, unit.sps()).nal[0].initial_cpb_removal_delay,
              0u);
  }
}

// The fields of the input are as short as its own delays allow, and it has a second schedule.
TEST(Transrate, InitialDelaysHaveRoomAndAreNever0) {
  const Bytes input = edit_sps(encode(kNoB + kShortGroups, 9), [](h264::SpsValues& sps) {
    sps.vui.nal_hrd_parameters_present_flag = 1;
    // Two schedules, with initial delays in fields of 16 bits, which end at 65'535. At 90 kHz that
    // has room for the 0.7 s here, or 63'000, but not for the delays above 90'000 expected below,
    // so the output needs wider fields.
    sps.vui.nal_hrd = {1, 0, 0, {31250, 31250}, {87500, 87500}, {}, 15, 23, 23, 0};  // 0.7 s
  });
  const Fields buffered = {{"bit_rate_mode", 2}, {"hrd_maintain", 1}, {"bit_rate_buffer_size", 150'000}};
  for (const Fields& model : {Fields(), buffered}) {
    const Fields rate = {{"bit_rate", 320'000}, {"max_bit_rate", 320'000}};
    int periods = 0;
    for (const AccessUnit& unit : referee::read_stream(run(kTransrate, input, kNoB + rate + model).stream)) {
      if (!unit.slices[0].idr) continue;
      const auto delays = read_buffering_period(unit.find_sei(0)->payload, unit.sps()).nal;
      ASSERT_EQ(delays.size(), 2u);
      for (const auto& delay : delays) EXPECT_GT(delay.initial_cpb_removal_delay, 90'000u);
      ++periods;
    }
    // Nine pictures with an IDR picture at every third make three buffering periods.
    EXPECT_EQ(periods, 3);
  }
}

TEST(Transrate, PadsAnInputUpToTheRate) {
  constexpr int kRate = 4'000'000, kFrames = 60;
  const Bytes stream = encode(kNoB, kFrames);
  const auto retimed = [&](bool timing_info, int faster, bool fixed = true) {
    return edit_sps(stream, [&](h264::SpsValues& sps) {
      sps.vui.timing_info_present_flag = timing_info;
      // Scales the frame rate along with time_scale: 25 a second become 100 with faster = 4.
      sps.vui.time_scale *= faster;
      sps.vui.fixed_frame_rate_flag = fixed;
    });
  };
  const Bytes fast = retimed(true, 4);
  // Without timing, or with the ticks of a variable rate, the rate of the settings counts.
  const std::pair<Bytes, int> kInputs[] = {{stream, 25},
                                           {fast, 100},
                                           {retimed(false, 1), 25},
                                           {retimed(true, 10, false), 250},
                                           {retimed(true, 20, false), 25},
                                           {retimed(true, 20), 500},
                                           {retimed(true, 4000), 25}};
  RoadHost host(at_rate(kRate));
  ASSERT_EQ(host.start(), 0);
  // One host takes the inputs in turn, so each frame rate has to replace the one before.
  for (const auto& [input, frame_rate] : kInputs) {
    host.sink.stream.clear();
    EXPECT_EQ(host.put_chunk(kTransrate, input) + host.put_chunk(kTransrate, {}), 0);
    // Unit type 12 is filler. At 100 frames a second a picture's share is 4'000'000 / 100 = 40'000
    // bits, and the 47 shares expected below make 235'000 bytes.
    EXPECT_GT(std::ranges::count(split(host.sink.stream), 12, type_of), 10);
    // Up to 16 frames' worth may be saved up.
    EXPECT_NEAR(8.0 * host.sink.stream.size() / (kRate / frame_rate), kFrames + 2 - 15, 1);
  }
}

// What the line about a missed rate says: the rate of the output, and that of the settings. Zeroes without
// it.
std::pair<double, int> take_missed_rate() {
  std::pair<double, int> rates;
  const Messages messages = test_host::take_messages();
  if (messages.empty()) return rates;
  constexpr char kLine[] =
      "H.264/AVC Warning: transrated input came out at %lf bit/s, above the bit_rate of %d.";
  EXPECT_EQ(messages.size(), 1u);
  // Two conversions prove the wording up to the second number; the full stop behind it doesn't
  // count.
  EXPECT_EQ(std::sscanf(messages[0].c_str(), kLine, &rates.first, &rates.second), 2) << messages[0];
  return rates;
}

TEST(Transrate, AMissedRateGetsOneLineASession) {
  constexpr int kFrames = 30;
  const Bytes stream = encode(kNoB, kFrames);
  const double own_rate = 8.0 * stream.size() * 25 / kFrames;
  // Rounded down because the message prints the rate with %d and the two are compared below.
  const double asked_for = std::floor(own_rate / 3);
  const std::pair<double, int> none;
  {
    RoadHost host(at_rate(asked_for));
    // The second session has to give a line of its own: having warned once mustn't silence it.
    for (int session = 0; session < 2; ++session) {
      ASSERT_EQ(host.start(), 0);
      host.sink.stream.clear();
      // Neither kind of flush ends the session, so the line has to wait for done(). The stream
      // goes in twice, which is why the rate below is taken over 2 * kFrames pictures.
      for (bool abort : {false, true}) {
        EXPECT_EQ(host.put_chunk(kTransrate, stream), 0);
        EXPECT_EQ(host.flush(abort), 0);
        EXPECT_EQ(take_missed_rate(), none) << "the session goes on";
      }
      EXPECT_EQ(host.done(), 0) << "the stream is whole";
      const auto [rate, asked] = take_missed_rate();
      EXPECT_NEAR(rate, 8.0 * host.sink.stream.size() * 25 / (2 * kFrames), 1);
      EXPECT_EQ(asked, asked_for);
    }
  }
  const struct {
    const char* why;
    int mode;
    Bytes stream;
    double rate;
  } kSilent[] = {{"a met rate", kTransrate, stream, own_rate * 0.95},
                 {"another mode", kPass, stream, asked_for},
                 {"too short to have a rate", kTransrate, split_frames(stream)[0], asked_for}};
  for (const auto& c : kSilent)
    EXPECT_EQ(run(c.mode, c.stream, at_rate(c.rate)).messages, Messages()) << c.why;
}

TEST(Transrate, CountsFillerAsInput) {
  // Each picture has to shrink by the same ratio, which its filler alone can meet.
  const Fields fine = {{"quant_pI", 20}, {"quant_pP", 20}, {"quant_pB", 20}, {"reordering_delay", 4}};
  const Bytes input = with_high_hrd_rate(encode(fine, 13, {128, 96}));
  Bytes filler = kFiller;
  // The FF bytes go in before the closing 0x80, which has to stay last.
  filler.insert(filler.end() - 1, 20'000, 0xff);
  Units padded = split_frames(input);
  for (Bytes& frame : padded) frame = join({frame, filler});
  // 13 pictures at 25 a second last 0.52 s, so this asks for about half of the input's own rate,
  // filler not counted.
  const Fields rate = at_rate(8.0 * input.size());
  EXPECT_GT(run(kTransrate, join(padded), rate).stream.size(), run(kTransrate, input, rate).stream.size());
}

TEST(Transrate, ShrinksBPictures) {
  const Fields fine = {{"quant_pI", 20}, {"quant_pP", 20}, {"quant_pB", 20}, {"reordering_delay", 4}};
  const Bytes input = encode(fine, 13, {128, 96});
  const Bytes output = expect_sound_at_half_rate(with_high_hrd_rate(input), referee::decode(input), true);
  // At least 5 % has to go, a loose bound beside the half rate asked for.
  EXPECT_LT(output.size(), 0.95 * input.size());
}

}  // namespace
