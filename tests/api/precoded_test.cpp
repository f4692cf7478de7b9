// Intra access units that the host coded itself, in the middle of a session's own pictures.
#include "api/precoded.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <random>

#include "api/host_support.h"
#include "referee/referee.h"
#include "referee/stream_reader.h"
#include "settings/derive.h"
#include "syntax/bitstream/bit_writer.h"

namespace {

using referee::AccessUnit;
using test_host::Bytes;
using test_host::Clip;
using test_host::Host;

// The preset's own format, in which such units come.
OutVideoSettings intra_settings(int preset, Clip& clip) {
  OutVideoSettings s;
  std::memset(&s, 0, sizeof s);
  EXPECT_EQ(h264OutVideoDefaultSettings(preset, 0, 0, 0, -1, test_host::resources(), &s, nullptr), 0);
  s.write_settings_info = 0;
  // The clip is filled from the preset's settings, so the frames made for it fit the session
  // without conversion.
  clip = {s.def_horizontal_size, s.def_vertical_size, s.bit_depth_luma, s.chroma_format == 3, false,
          s.frame_rate};
  return s;
}

// Hands over a coded unit as side information with an otherwise empty frame. The unit is a copy
// that lives only until this function returns. The result is that of the put call, 0 for success.
int put_unit(Host& host, Bytes unit, int mode) {
  ReencodeSideInfo info{H264_SIDE_PRECODED, uint16_t(mode), uint32_t(unit.size()), unit.data(), nullptr};
  const uintptr_t word = reinterpret_cast<uintptr_t>(&info);
  InputVideoFrame frame{};
  return h264OutVideoPutFrameV(host.encoder, &frame, H264_FRAME_SIDE_INFO, &word);
}

// Mixes units from one encode into a second session with the same settings, then checks the joined
// stream against the pictures expected from both, along with its IDR numbers, decoding times and
// quality figures.
void expect_units_between_pictures(int preset) {
  Clip clip;
  OutVideoSettings settings = intra_settings(preset, clip);
  settings.calc_quality = 1;
  const test_host::Result other = test_host::encode(settings, clip, 3);
  // The order below uses units 0, 1 and 2.
  ASSERT_GE(other.units.size(), 3u);

  Host host(settings, clip);
  test_host::take_messages();
  ASSERT_EQ(host.init(), 0);
  constexpr int kOwn = -1;
  // Covers a foreign unit after an own picture, own pictures in a row, unit 0 used twice with
  // others between, and unit 2 twice running, where both copies carry the same bytes.
  const int order[] = {kOwn, 0, kOwn, kOwn, 0, 1, 2, 2, kOwn};
  for (const int unit : order)
    if (unit == kOwn)
      host.put_frames(1);
    else
      EXPECT_EQ(put_unit(host, other.units[unit].bytes, unit), 0);
  EXPECT_EQ(test_host::take_messages(), std::vector<std::string>());
  // An empty unit is refused with a message, yet the session goes on and ends normally. It must
  // leave no picture behind, as the expected output has only the nine from the order.
  EXPECT_EQ(put_unit(host, {}, 0), 1);
  EXPECT_EQ(test_host::take_messages(),
            std::vector<std::string>{"H.264/AVC Error: a pre-coded access unit has no data."});
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(test_host::take_messages(), std::vector<std::string>());

  Bytes expected;
  // The session's reconstruction holds only its own pictures, taken one after another, while the
  // foreign ones are looked up by unit number. The result is own 0, other 0, own 1, own 2, other
  // 0, 1, 2, 2, own 3.
  const Bytes own = host.recon();
  const size_t frame_bytes = clip.frame(0).size();
  size_t next_own = 0;
  for (const int unit : order) {
    const auto picture =
        unit == kOwn ? own.begin() + frame_bytes * next_own++ : other.recon.begin() + frame_bytes * unit;
    expected.insert(expected.end(), picture, picture + frame_bytes);
  }
  EXPECT_EQ(referee::check(host.sink.stream, expected), "");
  int previous = -1;
  // H.264 demands different idr_pic_id values in IDR pictures that follow each other. The two
  // copies of unit 2 would break this if their numbers went through unchanged.
  for (const AccessUnit& unit : referee::read_stream(host.sink.stream)) {
    EXPECT_NE(unit.slices[0].idr_pic_id, previous);
    previous = unit.slices[0].idr_pic_id;
  }
  for (size_t i = 1; i < host.sink.units.size(); ++i)
    EXPECT_GT(host.sink.units[i].timestamps().dts, host.sink.units[i - 1].timestamps().dts);

  // The overall figure is a running one, so the value kept is from the last own picture. It must
  // agree with the mean over the four own pictures, which shows that foreign units do not count.
  double sum = 0, overall = 0;  // PSNR of the session's own pictures
  for (size_t i = 0; i < std::size(order); ++i) {
    if (order[i] != kOwn) continue;
    const auto statistics = host.sink.units[i].get<AuxStatisticsInfo>(H264_AUX_STATISTICS);
    sum += statistics.psnr_picture[0];
    overall = statistics.psnr_overall[0];
  }
  EXPECT_NEAR(overall, sum / next_own, 0.1);
}

TEST(Precoded, StandBetweenOwnPictures) {
  for (const int preset : {19, 86}) {  // ten slices, and eight
    SCOPED_TRACE(preset);
    expect_units_between_pictures(preset);
  }
}

// Whatever the bytes are, nothing outside of them is read or written.
TEST(Precoded, MayBeDamaged) {
  // Calls the restamping function directly, without a session, so only the parts it needs are set
  // up. They point at one another and at locals, which must outlive each call.
  h264::EncSettings settings{};
  h264::PictureFormat format;
  h264::set_default_settings(&settings, &format);
  settings.VideoType = 19;
  const h264::StreamParams params = h264::derive_stream_params(settings, format);
  h264::CodingContext coding;
  coding.settings = &settings;
  coding.sps = &params.sps;

  const auto start = [](int header) { return Bytes{0, 0, 0, 1, uint8_t(header)}; };
  Bytes whole;
  const auto add = [&](const Bytes& bytes) {
    std::copy(bytes.begin(), bytes.end(), std::back_inserter(whole));
  };
  add(start(9)), add({0x10});
  add(start(6)), add({5,    255,  242,  0xF7, 0x49, 0x3E, 0xB3, 0xD4, 0,   0x47, 0x96, 0x86,
                      0x86, 0xC9, 0x70, 0x7B, 0x64, 0x37, 0x2A, 'U',  'M', 'I',  'D',  0x13});
  add(Bytes(497 - 21, 0x20));
  // Ten slices, as many as this preset's units have.
  for (int i = 0; i < 10; ++i) add(start(0x65)), add({0x88, 0x82, 0x19, 0x40, 0x33, 0x71, 0x88});

  h264::BitWriter scratch, out;
  h264::EncFrameContext context;
  h264::SourceFrameData frame;
  h264::PictureEncodeSlot slot;
  context.frame = &frame;
  slot.context = &context;
  slot.header_writer = &scratch;
  slot.output_writer = &out;
  h264::u32 last_id = 0;
  const auto restamp = [&](Bytes bytes) {
    // The copy has no spare capacity, so a read even one byte past the unit leaves the allocation
    // and is reported. With spare room behind the data it could go unnoticed.
    Bytes exact(bytes);  // for the address sanitizer
    exact.shrink_to_fit();
    frame.precoded.data = exact.data();
    frame.precoded.size = static_cast<int>(exact.size());
    return h264::restamp_precoded_unit(slot, coding, params.pps, last_id);
  };
  for (int coding_number : {0, 2}) {
    context.coding_number = coding_number;
    EXPECT_TRUE(restamp(whole));
    EXPECT_GE(out.bytes_written(), whole.size());
    // Cuts the unit at each possible length. Results are ignored here and below, since a damaged
    // unit may be taken or refused as long as memory is respected.
    for (size_t size = 1; size < whole.size(); ++size) restamp(Bytes(whole.begin(), whole.begin() + size));
    // The fixed seed gives the same damage in each run, so a failure can be repeated.
    std::mt19937 random(7);
    for (int i = 0; i < 3000; ++i) {
      // Changes one to eight bytes, as n starts at 0 to 7 and counts down through 0. Two in three
      // new values lie between 0 and 11, which makes zeros and ones, and with them false or broken
      // start codes, far more likely than evenly spread bytes would.
      Bytes damaged = whole;
      for (int n = random() % 8; n >= 0; --n)
        damaged[random() % damaged.size()] = random() % 3 ? random() % 12 : random();
      restamp(damaged);
    }
  }
}

}  // namespace
