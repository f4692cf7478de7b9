/*
 * Reads hand-made H.264 parameter sets back into host settings. Stream describes a stream by a few
 * fields and writes its sequence and picture parameter sets through Unit, which packs the bits;
 * configure() hands the bytes to the reader. Most tests change a few Stream fields and look at the
 * settings that come out, and settings_for() also demands that those pass the strict check.
 * Messages gather in a listener shared by the tests, so they are taken out before a text is
 * compared and at the end of a test.
 */
#include "settings/header_reader.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

#include "settings/host_calls.h"
#include "settings/messages_support.h"

namespace h264 {
namespace {

using testing::listen;
using testing::take_messages;

// A NAL unit, bit by bit.
struct Unit {
  // Holds the payload alone, one entry per bit; bytes() adds the framing.
  std::vector<bool> bits;

  // Writes the highest of the count bits first. Returning the unit lets the calls be chained in
  // the order of the syntax.
  Unit& u(int count, u32 value) {
    while (count--) bits.push_back(value >> count & 1);
    return *this;
  }
  // Exp-Golomb code: value + 1 in binary after as many zeroes as it has bits beyond the first. 4
  // becomes 5, binary 101, and is written 00101.
  Unit& ue(u32 value) {
    int length = 0;
    while ((value + 1) >> (length + 1)) ++length;
    return u(length, 0).u(length + 1, value + 1);
  }
  // Signed values alternate: 1, -1, 2, -2 become 1, 2, 3, 4.
  Unit& se(i32 value) { return ue(static_cast<u32>(value > 0 ? 2 * value - 1 : -2 * value)); }

  // With start code, stop bit and emulation prevention.
  std::vector<u8> bytes() const {
    // Works on a copy, so the unit itself stays without a stop bit.
    std::vector<bool> all = bits;
    all.push_back(true);
    while (all.size() % 8) all.push_back(false);
    std::vector<u8> out = {0, 0, 0, 1};
    int zeroes = 0;
    for (size_t i = 0; i < all.size(); i += 8) {
      u8 byte = 0;
      for (int b = 0; b < 8; ++b) byte = static_cast<u8>(byte << 1 | all[i + b]);
      // Two zero bytes followed by 0 to 3 could be taken for a start code, so a 3 goes between: 0
      // 0 1 becomes 0 0 3 1. The count starts after the real start code, which must stay as it is.
      if (zeroes == 2 && byte <= 3) {
        out.push_back(3);
        zeroes = 0;
      }
      out.push_back(byte);
      zeroes = byte ? 0 : zeroes + 1;
    }
    return out;
  }
};

// The defaults describe a sound High profile stream: 1920x1080, level 4.0, 59.94 fields per
// second. A test states just what differs.
struct Stream {
  u32 profile = 100, constraints = 0, level = 40, chroma = 1, mbs_high = 68, crop_bottom = 4;
  u32 ticks = 1001, time_scale = 60000, references = 4, reorder = 2, hrd_count = 1, slice_groups = 0;
  u32 l0_active = 4, order_bits = 8;   // the latter of picture order counts
  u32 nal_rate = 62500, vcl_rate = 0;  // x 128 bit/s, and buffers of a second; 0: none
  bool scaling = false, vui = true, restriction = true, frame_mbs_only = true, constant_rate = false;

  // The fields follow the order of the standard's syntax, and the reader has no other way to tell
  // them apart: one bit too many shifts all that comes after.
  std::vector<u8> sps() const {
    Unit s;
    s.u(8, 0x67).u(8, profile).u(8, constraints).u(8, level).ue(0);
    // These fields exist just for the High profiles; Main goes straight on to the frame number.
    if (profile >= 100) {
      s.ue(chroma).ue(0).ue(0).u(1, 0).u(1, scaling);
      if (scaling) {
        // List entries are coded as differences from a start of 8, so 8 gives 16, and +4 and -4
        // make one entry 20 and return to 16.
        s.u(1, 1).se(8);                                                  // every entry 16 but
        for (int i = 1; i < 16; ++i) s.se(i == 2 ? 4 : i == 3 ? -4 : 0);  // the third of the scan
        // 8 - 8 = 0 as the first entry is the sign for the default list. The six zero bits after
        // it mark the remaining lists as absent.
        s.u(1, 1).se(-8);                                                 // default list
        s.u(6, 0);
      }
    }
    // order_bits is written less 4, so it must be at least 4. With frame_mbs_only off, mbs_high
    // counts pairs of macroblock rows.
    s.ue(4).ue(0).ue(order_bits - 4).ue(references).u(1, 0).ue(119).ue(mbs_high - 1).u(1, frame_mbs_only);
    if (!frame_mbs_only) s.u(1, 1);
    s.u(1, 1).u(1, 1).ue(0).ue(0).ue(0).ue(crop_bottom).u(1, vui);
    if (vui) {
      s.u(1, 1).u(8, 2).u(1, 0).u(1, 0).u(1, 0).u(1, 1).u(32, ticks).u(32, time_scale).u(1, 1);
      const auto hrd = [&](u32 rate, bool constant) {
        s.u(1, rate != 0);
        if (!rate) return;
        // The scales 1 and 3 make both units 128, 2^(6+1) bit/s and 2^(4+3) bits. The same number
        // for rate and size therefore gives a buffer of one second.
        s.ue(hrd_count - 1).u(4, 1).u(4, 3);
        for (u32 i = 0; i < std::min(hrd_count, 40u); ++i) s.ue(rate - 1).ue(rate - 1).u(1, constant);
        s.u(20, 0);
      };
      hrd(nal_rate, constant_rate);
      hrd(vcl_rate, false);
      // The first of these bits belongs to the syntax just when an HRD record was written, so at
      // least one of the two rates has to be nonzero.
      s.u(1, 0).u(1, 1).u(1, restriction);
      // The buffer count has to cover both the reordering depth and the references, hence the
      // larger of the two.
      if (restriction) s.u(1, 1).ue(2).ue(1).ue(12).ue(11).ue(reorder).ue(std::max(reorder, references));
    }
    return s.bytes();
  }

  // high_tail adds the 8x8 transform flag, the matrix flag and the second chroma offset, which
  // streams below High profile don't have. For slice_groups above 0 no group map follows, as such
  // a stream is to be refused anyway.
  std::vector<u8> pps(bool high_tail = true) const {
    Unit p;
    p.u(8, 0x68).ue(0).ue(0).u(1, 1).u(1, 0).ue(slice_groups).ue(l0_active - 1).ue(0).u(1, 1).u(2, 0);
    p.se(0).se(0).se(-2).u(1, 0).u(1, 0).u(1, 0);
    if (high_tail) p.u(1, 1).u(1, 0).se(5);
    return p.bytes();
  }

  std::vector<u8> headers() const {
    std::vector<u8> all = sps(), second = pps(profile >= 100);
    all.insert(all.end(), second.begin(), second.end());
    return all;
  }
};

int configure(const std::vector<u8>& bytes, OutVideoSettings& s) {
  return configure_from_headers(listen, bytes.data(), bytes.size(), &s);
}

// The settings for a sound stream, which pass their check as they are.
OutVideoSettings settings_for(const Stream& stream) {
  OutVideoSettings s{};
  EXPECT_EQ(configure(stream.headers(), s), 0) << take_messages();
  take_messages();
  EXPECT_EQ(check_settings(listen, &s, 0), 0) << take_messages();
  take_messages();
  // The struct is returned as the check left it, so values compared afterwards include its quiet
  // corrections.
  return s;
}

TEST(HeaderReader, SettingsFollowTheStream) {
  OutVideoSettings s{};
  ASSERT_EQ(configure(Stream().headers(), s), 0) << take_messages();
  EXPECT_EQ(s.video_type, 5);
  EXPECT_EQ(s.def_horizontal_size, 1920);
  EXPECT_EQ(s.def_vertical_size, 1080);
  EXPECT_EQ(s.interlace_mode, 0);
  // 60000/1001 counts fields, so the frame rate is half of it.
  EXPECT_EQ(s.time_scale, 30000);
  EXPECT_EQ(s.num_units_in_tick, 1001);
  EXPECT_NEAR(s.frame_rate, 29.97, 0.001);
  EXPECT_EQ(s.chroma_format, 2);
  EXPECT_EQ(s.sar_width, 12);
  EXPECT_EQ(s.bit_rate, 62500 << 7);
  EXPECT_EQ(s.bit_rate_buffer_size, (62500 << 7) / 8);
  EXPECT_EQ(s.search_range, 511);
  EXPECT_EQ(s.reordering_delay, 4);
  EXPECT_EQ(s.b_slice_pyramid, 1);
  EXPECT_EQ(s.cb_offset, -2);
  EXPECT_EQ(s.cr_offset, 5);
  EXPECT_EQ(s.use_deblocking_filter, 1);
  take_messages();
  EXPECT_EQ(check_settings(listen, &s, 0), 0) << take_messages();
  take_messages();
}

// At its level's limits a stream has a lower rate without its headers, but the settings have one rate.
TEST(HeaderReader, TwoKindsOfRates) {
  Stream stream;
  // These are the limits of High profile at level 4.0: 30 Mbit/s with headers, 25 without. The
  // single rate has to satisfy the stricter one, so after the check it is 195312 x 128.
  stream.nal_rate = 30000000 / 128;
  stream.vcl_rate = 25000000 / 128;
  stream.constant_rate = true;  // headers included
  OutVideoSettings s{};
  ASSERT_EQ(configure(stream.headers(), s), 0) << take_messages();
  EXPECT_EQ(s.bit_rate_mode, 0);
  take_messages();
  EXPECT_EQ(check_settings(listen, &s, 0), 0) << take_messages();
  EXPECT_EQ(s.bit_rate, stream.vcl_rate * 128);
  take_messages();
}

TEST(HeaderReader, OddTimingAndScalingLists) {
  Stream stream;
  // 25 fields per second are 12.5 frames. Halving 25 would lose the half, so the tick count
  // doubles instead, to 25/2.
  stream.time_scale = 25;
  stream.ticks = 1;
  stream.scaling = true;
  OutVideoSettings s{};
  ASSERT_EQ(configure(stream.headers(), s), 0) << take_messages();
  EXPECT_EQ(s.time_scale, 25);
  EXPECT_EQ(s.num_units_in_tick, 2);
  // The third entry of the scan stands below the first.
  EXPECT_EQ(s.intra_y_4x4_scaling_list[4], 20);
  EXPECT_EQ(s.intra_y_4x4_scaling_list[1], 16);
  EXPECT_EQ(s.scaling_list_present[1], 1);
  // The default list is passed on as present with a first entry of 0, not as the values of the
  // default table.
  EXPECT_EQ(s.intra_cb_4x4_scaling_list[0], 0);
  EXPECT_EQ(s.scaling_list_present[2], 0);
  take_messages();
}

TEST(HeaderReader, StreamsWithoutReferencesAreIntra) {
  Stream stream;
  stream.references = 0;
  const OutVideoSettings s = settings_for(stream);
  EXPECT_EQ(s.idr_interval, 1);
  EXPECT_EQ(s.reordering_delay, 1);
}

// The defaults for what the stream leaves open know nothing of its level.
TEST(HeaderReader, SilentStreamsOfALowLevel) {
  for (u32 references : {1, 4}) {
    Stream stream;
    stream.references = references;
    stream.level = 13;
    // 120 x 3 = 360 macroblocks are within the 396 of level 1.3. Without VUI the frame rate and
    // buffering come from defaults, and those have to fit the level too.
    stream.mbs_high = 3;
    stream.vui = false;
    settings_for(stream);
  }
}

TEST(HeaderReader, AllFieldsOfSixteenFramesAsReferences) {
  Stream stream;
  stream.frame_mbs_only = false;
  // Four pairs of rows make 120 x 8 = 960 macroblocks, small enough for level 4.0 to hold 16
  // frames. Each gives two fields, hence 32 active references.
  stream.mbs_high = 4;
  stream.references = 16;
  stream.l0_active = 32;
  settings_for(stream);
}

TEST(HeaderReader, ReorderingFitsTheReferencesAndOrderCounts) {
  using Edit = void (*)(Stream&);
  const Edit silent = [](Stream& s) { s.restriction = false; };
  const Edit without_vui = [](Stream& s) { s.profile = 77, s.vui = false; };
  const Edit by_2 = [](Stream& s) { s.reorder = 2; };
  const Edit by_5 = [](Stream& s) { s.reorder = 5; };
  const Edit by_10 = [](Stream& s) { s.reorder = 10; };
  // Few order count bits limit what can be reordered: with 4 bits counts wrap at 16 and the B
  // references are given up, while 5 bits keep them at the same delay of 4. For a depth of 5 with
  // 6 bits a third reference raises the delay from 5 to 6.
  const struct {
    Edit edit;
    u32 order_bits, references;
    i32 reordering_delay, b_references;
  } cases[] = {
      {silent, 4, 2, 4, 0}, {silent, 5, 2, 4, 1}, {without_vui, 4, 2, 4, 0}, {by_2, 4, 2, 4, 0},
      {by_2, 5, 2, 4, 1},   {by_5, 5, 4, 5, 1},   {by_5, 6, 2, 5, 1},        {by_5, 6, 3, 6, 1},
      {by_10, 6, 6, 10, 1}, {by_10, 7, 6, 11, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Stream stream;
    // 120 x 10 = 1200 macroblocks leave room for 16 frames at level 4.0, so the references and the
    // order counts decide, not the level.
    stream.mbs_high = 10;
    stream.order_bits = c.order_bits;
    stream.references = c.references;
    c.edit(stream);
    const OutVideoSettings s = settings_for(stream);
    EXPECT_EQ(s.reordering_delay, c.reordering_delay);
    EXPECT_EQ(s.b_slice_reference, c.b_references);
  }
}

TEST(HeaderReader, Level1b) {
  Stream stream;
  stream.profile = 77;
  stream.constraints = 0x10;
  stream.level = 11;
  OutVideoSettings s{};
  ASSERT_EQ(configure(stream.headers(), s), 0) << take_messages();
  EXPECT_EQ(s.level_id, 16);
  take_messages();
}

TEST(HeaderReader, Refusals) {
  struct Case {
    const char* what;
    std::function<void(Stream&)> spoil;
  };
  // The crop of 544 units of two rows would remove all 1088, and the 33 schedules are one more
  // than the standard allows.
  const Case cases[] = {
      {"profile", [](Stream& s) { s.profile = 244; }},
      {"crop", [](Stream& s) { s.crop_bottom = 544; }},
      {"timing", [](Stream& s) { s.ticks = 0; }},
      {"schedules", [](Stream& s) { s.hrd_count = 33; }},
      {"size", [](Stream& s) { s.mbs_high = 1u << 20; }},
      {"slice groups", [](Stream& s) { s.slice_groups = 1; }},
  };
  for (const Case& c : cases) {
    Stream stream;
    c.spoil(stream);
    OutVideoSettings s{};
    EXPECT_EQ(configure(stream.headers(), s), 1) << c.what;
    // After a refusal the height must still be zero: nothing of the bad size may reach the caller.
    EXPECT_EQ(s.def_vertical_size, 0) << c.what;
  }
  take_messages();

  OutVideoSettings s{};
  // A picture parameter set can't be used without its sequence parameter set, so alone it is
  // reported as if neither had been read.
  EXPECT_EQ(configure(Stream().pps(), s), 1);
  EXPECT_EQ(take_messages(), "H.264/AVC Error: SPS and PPS weren't read.\n");
  EXPECT_EQ(configure(Stream().sps(), s), 1);
  EXPECT_EQ(take_messages(), "H.264/AVC Error: PPS wasn't read.\n");
}

TEST(HeaderReader, DamagedHeadersDoNoHarm) {
  // The fixed seed gives the same damage on each run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int run = 0; run < 20000; ++run) {
    Stream stream;
    stream.scaling = run % 2;
    stream.frame_mbs_only = run % 3;
    std::vector<u8> bytes = stream.headers();
    // The first five bytes, start code and unit type, stay intact. Otherwise many runs would end
    // before the reader came to the fields.
    for (int i = 0; i < 3; ++i) bytes[5 + random() % (bytes.size() - 5)] = static_cast<u8>(random());
    bytes.resize(bytes.size() - random() % 8);
    OutVideoSettings s{};
    // Either outcome is fine, but a stream that is accepted must yield a usable size and a tick
    // count that can be divided by.
    if (configure(bytes, s) == 0) {
      EXPECT_GT(s.def_horizontal_size, 0);
      EXPECT_GT(s.num_units_in_tick, 0);
    }
  }
  take_messages();
}

}  // namespace
}  // namespace h264
