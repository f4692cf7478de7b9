/*
 * Feeds hand-made SEI bytes to the parsers and checks what they keep, then builds timing messages
 * and reads them back with the referee's own reader. A ReencodeSeiRecord carries what was parsed
 * into the build. The build changes it as well, so a second build from the same record can give
 * fewer messages.
 */
#include "reencode/syntax/sei.h"

#include <gtest/gtest.h>

#include "referee/stream_reader.h"

namespace h264 {
namespace {

using referee::Bytes;

// One tick lasts units / scale seconds, and a frame takes two ticks.
SpsValues sps_with_clock(i32 units, u32 scale) {
  SpsValues sps{};
  sps.vui_parameters_present_flag = sps.vui.pic_struct_present_flag = 1;
  sps.vui.num_units_in_tick = units;
  sps.vui.time_scale = scale;
  return sps;
}

// Builds for a bottom field. A delay other than 0 also asks for the buffering message. The result
// is empty when nothing was written.
std::vector<referee::SeiMessage> build(const SpsValues& sps, i32 time, ReencodeSeiRecord& record,
                                       i32 initial_delay = 0) {
  BitWriter scratch, payload, out;
  SeiUnits units(scratch, payload, out, 1, false);
  reencode_build_timing_sei(units, sps, {.display_time = time, .initial_cpb_removal_delay = initial_delay},
                            kBottomField, initial_delay != 0, record);
  const u8* bytes = out.bytes();
  if (!out.bytes_written()) return {};
  return referee::read_sei(referee::split_units({bytes, bytes + out.bytes_written()}).at(0).rbsp);
}

TEST(ReencodeSei, StopsAtAMessageThatIsCut) {
  ReencodeSeiRecord record;
  // Type 0xff + 1 = 256 is skipped, and type 4 with two bytes is found. The last message claims 40
  // bytes where three are left, which must not cost the earlier find.
  const Bytes rbsp = {0xff, 0x01, 1, 9, 4, 2, 0xb5, 7, 5, 40, 1, 2, 0x80};
  const UserDataPayload found = reencode_parse_sei(rbsp, nullptr, record);
  EXPECT_TRUE(found.registered);
  EXPECT_EQ(Bytes(found.bytes.begin(), found.bytes.end()), (Bytes{0xb5, 7}));
  // A size of 0xff needs another byte, and there is none.
  EXPECT_TRUE(reencode_parse_sei(Bytes{4, 0xff}, nullptr, record).bytes.empty());
}

TEST(ReencodeSei, GoesOnWithTheClockAndTheRecoveryPointThatItRead) {
  // 3600 ticks are 1800 frames. At 30000/1001 frames per second, the numbers 0 and 1 are left out
  // at the start of minute 1, so the frame is number 2. At 50 ticks a second, 51 ticks are one
  // second and an offset of one tick. A scale of 0 or a negative time gives zeros.
  const struct {
    i32 units, scale, time;
    int counting_type, minutes, seconds, frames, dropped, offset;
  } kCases[] = {{1001, 60000, 3600, 4, 1, 0, 2, 1, 0},
                {1001, 60000, 3598, 4, 0, 59, 29, 0, 0},
                {1, 50, 51, 1, 0, 1, 0, 0, 1},
                {1, 0, -4, 1, 0, 0, 0, 0, 0}};
  for (const auto& c : kCases) {
    const SpsValues sps = sps_with_clock(c.units, c.scale);
    ReencodeSeiRecord record;
    reencode_parse_sei(Bytes{1, 1, 0x08, 6, 1, 0b01110001, 0x80}, &sps, record);
    // This build must also leave the record alone, since the next one still finds the recovery
    // point in it.
    EXPECT_TRUE(build({}, c.time, record).empty()) << "without a VUI";
    const std::vector<referee::SeiMessage> messages = build(sps, c.time, record);
    ASSERT_EQ(messages.size(), 2u);
    EXPECT_EQ(messages[1].payload, Bytes{0b01110001});
    referee::Sps as_read;
    as_read.vui_parameters_present_flag = as_read.vui.pic_struct_present_flag = 1;
    const referee::PicTiming timing = read_pic_timing(messages[0].payload, as_read);
    EXPECT_EQ(timing.pic_struct, 2);
    const referee::ClockTimestamp t = timing.timestamps.at(0);
    EXPECT_EQ(
        std::tuple(t.counting_type, t.minutes, t.seconds, t.n_frames, t.cnt_dropped_flag, t.time_offset),
        std::tuple(c.counting_type, c.minutes, c.seconds, c.frames, c.dropped, c.offset));
    // The recovery point was written once and is used up; the clock goes on.
    EXPECT_EQ(build(sps, c.time, record).size(), 1u);
  }
}

TEST(ReencodeSei, TakesTheFieldOrderAndNothingElse) {
  SpsValues sps = sps_with_clock(1, 50);
  const auto order = [&](const Bytes& rbsp, const SpsValues* of) {
    FieldOrderReader reader;
    reader.keep(rbsp);
    const i32 found = reader.take(of);
    EXPECT_EQ(reader.take(of), 0) << "it belongs to one picture";
    return found;
  };
  // Of the 16 values that four bits hold, 3 and 4 tell the order of two fields in a frame.
  for (u8 pic_struct = 0; pic_struct < 16; ++pic_struct) {
    const Bytes rbsp = {5, 1, 0x33, 1, 1, u8(pic_struct << 4), 0x80};
    EXPECT_EQ(order(rbsp, &sps), pic_struct == 3 || pic_struct == 4 ? pic_struct : 0);
    EXPECT_EQ(order(rbsp, nullptr), 0);
  }
  sps.vui.vcl_hrd_parameters_present_flag = 1;
  // Two delays of 32 bits now fill eight bytes before pic_struct. With a size of 8 nothing is left
  // for it, and a message that is cut gives nothing either.
  sps.vui.vcl_hrd.cpb_removal_delay_length_minus1 = sps.vui.vcl_hrd.dpb_output_delay_length_minus1 = 31;
  EXPECT_EQ(order({1, 10, 9, 9, 9, 9, 9, 9, 9, 9, 0x40, 0, 0x80}, &sps), 4);
  EXPECT_EQ(order({1, 8, 9, 9, 9, 9, 9, 9, 9, 9, 0x80}, &sps), 0);
  EXPECT_EQ(order({1, 10, 9, 9, 0x80}, &sps), 0);
}

TEST(ReencodeSei, KeepsTheSchedulesThatItReadButForTheFirstDelays) {
  SpsValues sps = sps_with_clock(1, 50);
  sps.vui.nal_hrd_parameters_present_flag = sps.vui.vcl_hrd_parameters_present_flag = 1;
  for (HrdParameters* hrd : {&sps.vui.nal_hrd, &sps.vui.vcl_hrd}) {
    // Two schedules with a delay and an offset of 8 bits each, for both sets of parameters, make
    // eight values.
    hrd->cpb_cnt_minus1 = 1;
    hrd->initial_cpb_removal_delay_length_minus1 = 7;
  }
  ReencodeSeiRecord record;
  // The id takes one bit, so each value stands halved in its byte.
  reencode_parse_sei(Bytes{0, 9, 0x81, 2, 3, 4, 5, 6, 7, 8, 0x40, 0x80}, &sps, record);
  // The new delay of 100 stands as 50 in the first and the fifth byte, where the first schedule of
  // each set begins. The offsets and the second schedules come back as they were read.
  EXPECT_EQ(build(sps, 0, record, 2 * 50).at(0).payload, (Bytes{0x80 + 50, 2, 3, 4, 50, 6, 7, 8, 0x40}));
}

}  // namespace
}  // namespace h264
