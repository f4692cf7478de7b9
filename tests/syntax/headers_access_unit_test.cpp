// What opens an access unit: which units, in which order, with which padding and which SEI messages.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <functional>
#include <random>

#include "h264outvideo/h264outvideo.h"
#include "referee/stream_reader.h"
#include "settings/derive.h"
#include "syntax/headers/composer.h"
#include "syntax/headers/slice_header.h"
#include "syntax/sei/payloads.h"
#include "syntax/sei/timecode.h"

namespace h264 {
namespace {

using referee::AccessUnit;
using referee::Bytes;

constexpr u32 kIdrFrame = kPicFrame | kPicIdr | kPicReference | kPicGopStart;
constexpr u32 kPlainFrame = kPicFrame | kPicReference;
constexpr u32 kFirstTop = kPicTop | kPicFirstField | kPicReference;
constexpr u32 kSecondBottom = kPicBottom | kPicReference;

// Codes the headers of pictures, each followed by the header of one slice, and reads the stream back.
class HeaderStream {
 public:
  using Change = std::function<void(EncSettings&)>;

  // Settings are filled, changed, turned into stream parameters and handed to the composer in that
  // order. coding and slot point at members of this object, so it must stay where it was built; a
  // copy would still point at the old one.
  explicit HeaderStream(i32 video_type, const Change& change = {}, i32 height = 1080) {
    set_default_settings(&settings, &format);
    format.Width = height == 1080 ? 1920 : 1280;
    format.Height = height;
    settings.Profile = 100;
    settings.VideoType = video_type;
    settings.AnnexB = settings.WriteAUD = 1;
    settings.StreamType = 2;
    settings.WriteSPS = settings.WritePPS = settings.WritePicTimingSEI = 1;
    settings.WriteSingleSEI = settings.StreamCreationProductInfo = 0;
    settings.HrdMaintain = 1;
    // After the common values, so that a test can override them, and before the derivation, so
    // that the parameter sets follow the change.
    if (change) change(settings);
    params = derive_stream_params(settings, format);
    settings.SeiMask = params.sei_mask;
    coding.settings = &settings;
    coding.format = &format;
    coding.sps = &params.sps;
    coding.aux = &params.aux;
    coding.luma = &params.luma;
    scratch.allocate(1024, CExtAllacator());
    out.allocate(1024, CExtAllacator());
    slot.header_writer = &scratch;
    slot.output_writer = &out;
    slot.context = &context;
    context.frame = &frame;
    EXPECT_EQ(composer.Init(coding, params.pps, CExtAllacator()), 0);
  }

  // `delivered` false: the picture is coded again.
  void Code(i32 type, u32 flags, bool delivered = true) {
    // Headers go to out, followed by one slice, and the whole is appended to stream. A picture
    // that is not delivered stops after its headers: nothing reaches stream, CommitDelivery is not
    // called and coding_number stays, so the next call codes the same picture again.
    context.type = type;
    context.flags = flags;
    out.reset();
    composer.WriteAuHeaders(slot);
    if (!delivered) return;
    WriteSlice(type);
    stream.insert(stream.end(), out.bytes(), out.bytes() + out.bytes_written());
    composer.CommitDelivery(context);
    ++context.coding_number;
  }
  // Reads the stream from its first picture, since a later one may depend on parameter sets sent
  // earlier, and returns the last access unit. The first picture must therefore bring an SPS and a
  // PPS.
  AccessUnit CodeOne(i32 type, u32 flags) {
    Code(type, flags);
    return referee::read_stream(stream).back();
  }

  // The frame's own user data.
  void Add(u32 type, Bytes data, u32 field = 0) { Link(frame.user_data.own_list, type, data, field); }
  void AddForSequence(u32 type, Bytes data) { Link(frame.user_data.key_list, type, data, 0); }

  EncSettings settings{};
  PictureFormat format;
  StreamParams params;
  CodingContext coding;
  EncFrameContext context;
  SourceFrameData frame;
  Bytes stream;

 private:
  // A header and the trailing bits are enough for these tests, so no macroblock data follows. The
  // header uses the first PPS even where the stream has several.
  void WriteSlice(i32 type) {
    SliceHeaderValues h;
    h.sps = &params.sps;
    h.pps = &params.pps.record[0];
    h.slice_type = slice_type_of(type);
    h.num_ref_idx_active_override_flag = 1;
    // Modulo 16 fits the shortest frame_num field, four bits, so the value is right for any length
    // the SPS announces.
    h.frame_num = context.coding_number % 16;
    h.field_pic_flag = params.sps.field_pictures;
    h.bottom_field_flag = (context.flags & kPicBottom) != 0;
    const NalUnitHeader nal = {1, context.is_idr() ? kNalIdrSlice : kNalSlice, 1};
    write_slice_header(scratch, h, nal);
    write_rbsp_trailing_bits(scratch);
    write_nal_unit(scratch, out, nal);
  }

  // Appends through a pointer to the last link, which makes an empty list no special case and
  // keeps records in the order they were added. The payload is copied first, because the record
  // points to the copy.
  void Link(UserDataRecord*& list, u32 type, const Bytes& data, u32 field) {
    payloads_.push_back(data);
    records_.push_back({type, static_cast<u32>(data.size()), payloads_.back().data(), 2, nullptr, field, 0});
    UserDataRecord** end = &list;
    while (*end) end = &(*end)->next;
    *end = &records_.back();
  }

  BitWriter scratch, out;
  PictureEncodeSlot slot;
  CComposer composer;
  // Deques, not vectors: push_back leaves existing elements in place, and the linked records point
  // at one another and at their payloads.
  std::deque<Bytes> payloads_;
  std::deque<UserDataRecord> records_;
};

// "AUD SPS PPS@256 SEI[0 1]@512 IDR": the payload types of SEI units, and the offset in the access unit of
// every unit that follows zero bytes.
std::string describe(const AccessUnit& au) {
  // padded remembers whether the unit just handled had zero bytes behind it, so the mark lands on
  // its successor. In the example SPS and PPS are padded, which places PPS at 256 and SEI at 512,
  // while IDR follows directly and gets no number.
  std::string text;
  bool padded = false;
  for (const referee::NalUnit& u : au.units) {
    AccessUnit one;
    one.units = {u};
    text += (text.empty() ? "" : " ") + one.layout();
    if (u.type == kNalSei) {
      std::string types;
      for (const referee::SeiMessage& m : referee::read_sei(u.rbsp))
        types += (types.empty() ? "" : " ") + std::to_string(m.type);
      text += "[" + types + "]";
    }
    if (padded) text += "@" + std::to_string(u.offset - au.offset);
    padded = u.zeros_behind > 0;
  }
  return text;
}

TEST(AccessUnit, UnitsByKindOfStream) {
  struct Case {
    i32 video_type;
    i32 height;
    const char* idr;
    const char* intra;  // not IDR
    const char* inter;
  };
  // Payload types: 0 buffering period, 1 picture timing, 2 pan-scan rectangle, 5 unregistered user
  // data, 6 recovery point. The offsets are sums of padded blocks: type 18 at 1080 lines has 512
  // bytes up to the FILLER unit and 9216 from there to the slice, hence 9728; its later pictures
  // have no parameter sets and reach the slice at 9216. At 720 lines the same sum is 512 + 5120 =
  // 5632.
  const Case cases[] = {
      {0, 1080, "AUD SPS PPS SEI[0 1] IDR", "AUD SPS PPS SEI[0 1 6] SLICE", "AUD SEI[1] SLICE"},
      {64, 1080, "AUD SPS SEI[0] PPS SEI[1 2] IDR", "AUD SPS SEI[0] PPS SEI[1 2] SLICE",
       "AUD SEI[1 2] SLICE"},
      {30, 1080, "AUD SPS PPS SEI[0 1] IDR", "AUD SPS PPS SEI[0 6 1] SLICE", "AUD SEI[1] SLICE"},
      {22, 1080, "AUD SPS PPS SEI[0 1 5] IDR", "AUD SPS PPS SEI[0 1 6] SLICE", "AUD SEI[1] SLICE"},
      {83, 1080, "AUD SPS PPS SEI[0 1 6] IDR", "AUD SPS PPS SEI[0 1 6] SLICE", "AUD SEI[1] SLICE"},
      {86, 1080, "AUD SPS PPS SEI[0 1] IDR", "AUD SEI[0 1] SLICE", "AUD SEI[1] SLICE"},
      {93, 1080, "AUD SPS PPS@256 SEI[0 1]@512 IDR", "AUD SEI[0 1] SLICE", "AUD SEI[1] SLICE"},
      {18, 1080, "AUD SPS PPS@256 FILLER@512 SEI[5] SEI[5] IDR@9728", "AUD SEI[5] SEI[5] SLICE@9216",
       "AUD SEI[5] SEI[5] SLICE@9216"},
      {18, 720, "AUD SPS PPS@256 FILLER@512 SEI[5] SEI[5] IDR@5632", "AUD SEI[5] SEI[5] SLICE@5120",
       "AUD SEI[5] SEI[5] SLICE@5120"},
      {104, 1080, "AUD SPS PPS SEI[5]@512 SEI[5] IDR@9728", "AUD SEI[5] SEI[5] SLICE@9222",
       "AUD SEI[5] SEI[5] SLICE@9222"},
      {33, 1080, "AUD SPS PPS IDR@9728", "AUD SLICE@9216", "AUD SLICE@9216"},
      {87, 720, "AUD SPS PPS@256 IDR@5632", "AUD SLICE@5120", "AUD SLICE@5120"},
      {78, 1080, "AUD SPS PPS PPS PPS PPS SEI[0 1]@2048 SEI[5]@2112 SEI[5] IDR",
       "AUD SPS PPS PPS PPS PPS SEI[0 1]@2048 SEI[5]@2112 SEI[5] SLICE", "AUD SEI[1] SEI[5]@64 SEI[5] SLICE"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << "video type " << c.video_type << ", " << c.height << " lines");
    const auto chroma = [&](EncSettings& settings) {
      if (c.video_type == 104) settings.Profile = 122, settings.ChromaFormat = 2;
    };
    // The three pictures share one stream and depend on their order: the IDR picture brings the
    // parameter sets with which the other two can be read.
    HeaderStream s(c.video_type, chroma, c.height);
    EXPECT_EQ(describe(s.CodeOne(kPictureI, kIdrFrame)), c.idr);
    s.context.pts = 2;
    EXPECT_EQ(describe(s.CodeOne(kPictureI, kPlainFrame | kPicGopStart)), c.intra);
    EXPECT_EQ(describe(s.CodeOne(kPictureP, kPlainFrame)), c.inter);
  }
}

TEST(AccessUnit, UnitsBySettings) {
  struct Case {
    const char* what;
    HeaderStream::Change change;
    const char* pictures[3];  // IDR, I, P
  };
  // Each change states its difference from the constructor's settings. StreamType 0 leaves bare
  // slices, 1 adds SEI alone, 3 has all but SEI; the constructor's 2 writes both. WriteSPS and
  // WritePPS at 0 still give both sets at the IDR picture, and WritePPS at 2 gives a PPS with P
  // pictures too.
  const Case cases[] = {
      {"nothing", [](EncSettings& s) { s.StreamType = 0; }, {"IDR", "SLICE", "SLICE"}},
      {"SEI alone",
       [](EncSettings& s) { s.StreamType = 1; },
       {"SEI[0 1] IDR", "SEI[0 1] SLICE", "SEI[1] SLICE"}},
      {"no SEI",
       [](EncSettings& s) { s.StreamType = 3; },
       {"AUD SPS PPS IDR", "AUD SPS PPS SLICE", "AUD SLICE"}},
      {"parameter sets at IDR pictures",
       [](EncSettings& s) { s.WriteSPS = s.WritePPS = s.WriteAUD = 0; },
       {"SPS PPS SEI[0 1] IDR", "SEI[0 1] SLICE", "SEI[1] SLICE"}},
      {"picture parameter sets everywhere",
       [](EncSettings& s) { s.WriteSPS = 0, s.WritePPS = 2; },
       {"AUD SPS PPS SEI[0 1] IDR", "AUD PPS SEI[0 1 6] SLICE", "AUD PPS SEI[1] SLICE"}},
      {"a unit for each message",
       [](EncSettings& s) { s.WriteSingleSEI = 1; },
       {"AUD SPS PPS SEI[0] SEI[1] IDR", "AUD SPS PPS SEI[0] SEI[1] SEI[6] SLICE", "AUD SEI[1] SLICE"}},
      {"no HRD parameters",
       [](EncSettings& s) { s.WriteNalHRD = 0; },
       {"AUD SPS PPS SEI[1] IDR", "AUD SPS PPS SEI[1 6] SLICE", "AUD SEI[1] SLICE"}},
      {"static metadata",
       [](EncSettings& s) {
         s.FramePackingArrangementMode = 4, s.MaxContentLightLevel = 1000, s.MaxPicAverageLightLevel = 400;
         std::fill_n(s.DisplayPrimariesX, 8, 1);  // the white point included
         s.MaxDisplayMasteringLuminance = s.MinDisplayMasteringLuminance = 1;
       },
       {"AUD SPS PPS SEI[0 1 45 137 144] IDR", "AUD SPS PPS SEI[0 1 6 45] SLICE", "AUD SEI[1] SLICE"}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    HeaderStream s(0, c.change);
    const bool readable = s.settings.StreamType >= 2;
    const u32 flags[3] = {kIdrFrame, kPlainFrame | kPicGopStart, kPlainFrame};
    for (int i = 0; i < 3; ++i) {
      // Cleared for each picture, so that split_units sees just this one; CodeOne is no use here
      // because it needs parameter sets in the stream.
      s.stream.clear();
      s.Code(i < 2 ? kPictureI : kPictureP, flags[i]);
      // Slices without parameter sets can't be read, their units can.
      AccessUnit au;
      au.units = referee::split_units(s.stream);
      EXPECT_EQ(describe(au), c.pictures[i]) << "picture " << i << (readable ? "" : ", no parameter sets");
    }
  }
}

// Changed settings repeat the parameter sets at the next I picture; a second field never brings an SPS.
TEST(AccessUnit, RepeatedParameterSetsAndFields) {
  // WriteSPS 0 leaves the SPS to IDR pictures, and WritePPS 2 adds a PPS to each field, so an SPS
  // later on can only come from the request made below.
  HeaderStream s(0, [](EncSettings& s) { s.InterlaceMode = 1, s.WriteSPS = 0, s.WritePPS = 2; });
  EXPECT_EQ(describe(s.CodeOne(kPictureI, kFirstTop | kPicIdr | kPicGopStart)), "AUD SPS PPS SEI[0 1] IDR");
  // The request is made ahead of a second field, which must not answer it with an SPS; it has to
  // hold until the first field that follows.
  s.context.repeat_parameter_sets = 1;
  EXPECT_EQ(describe(s.CodeOne(kPictureP, kSecondBottom)), "AUD PPS SEI[1] SLICE");
  const AccessUnit au = s.CodeOne(kPictureI, kFirstTop);
  EXPECT_EQ(describe(au), "AUD SPS PPS SEI[1 6] SLICE");
  EXPECT_EQ(s.context.sps_written, 1);
  // Unit 2 is the PPS, behind AUD and SPS; pps_offset counts from the start of the access unit,
  // not of the stream.
  EXPECT_EQ(s.context.pps_offset, static_cast<i32>(au.units[2].offset - au.offset));
}

// ---- Payloads ----------------------------------------------------------------------------------------

TEST(SeiMessages, HoldWhatWasAsked) {
  HeaderStream s(64, [](EncSettings& s) {
    s.FramePackingArrangementMode = 4, s.MaxContentLightLevel = 1000, s.MaxPicAverageLightLevel = 400;
    for (int i = 0; i < 3; ++i) s.DisplayPrimariesX[i] = 100 + i, s.DisplayPrimariesY[i] = 200 + i;
    s.WhitePointX = 15635, s.WhitePointY = 16450;
    // 4000000000 is above 2147483647, so it comes back whole only if nothing on the way holds it
    // in a signed 32-bit value.
    s.MaxDisplayMasteringLuminance = 4000000000, s.MinDisplayMasteringLuminance = 50;
  });
  s.context.initial_removal_delay = 45000;
  s.context.initial_removal_delay_offset = 123;
  const AccessUnit au = s.CodeOne(kPictureI, kIdrFrame);
  const auto payload = [&](int type) { return au.find_sei(type)->payload; };

  const referee::BufferingPeriod b = referee::read_buffering_period(payload(0), au.sps());
  ASSERT_EQ(b.nal.size(), 1u);
  EXPECT_EQ(b.nal[0].initial_cpb_removal_delay, 45000u);
  EXPECT_EQ(b.nal[0].initial_cpb_removal_delay_offset, 123u);
  const referee::PanScanRect p = referee::read_pan_scan_rect(payload(2));
  EXPECT_EQ(p.id, 0x44564432u);
  ASSERT_EQ(p.rectangles.size(), 1u);
  EXPECT_EQ(p.rectangles[0].left, 0);
  const referee::FramePacking f = referee::read_frame_packing(payload(45));
  EXPECT_EQ(f.type, 3);  // side by side
  EXPECT_EQ(f.content_interpretation_type, 1);
  EXPECT_EQ(f.repetition_period, 1);
  const referee::MasteringDisplay m = referee::read_mastering_display(payload(137));
  EXPECT_EQ(m.primaries_x[2], 102);
  EXPECT_EQ(m.primaries_y[0], 200);
  EXPECT_EQ(m.white_point_y, 16450);
  EXPECT_EQ(m.max_luminance, 4000000000u);
  EXPECT_EQ(m.min_luminance, 50u);
  const referee::ContentLightLevel l = referee::read_content_light_level(payload(144));
  EXPECT_EQ(l.max_content_light_level, 1000);
  EXPECT_EQ(l.max_pic_average_light_level, 400);
}

// payloadType and payloadSize go on in further bytes from 255 on.
TEST(SeiMessages, LongNumbers) {
  BitWriter scratch, payload, out;
  SeiUnits units(scratch, payload, out, 0, false);
  units.Write(kSeiFiller, [](BitWriter& w) { write_sei_filler(w, 600); });
  units.Write(300, [](BitWriter& w) { write_sei_filler(w, 255); });
  units.Close();
  const u8* bytes = out.bytes();
  const Bytes start(bytes, bytes + 6), middle(bytes + 605, bytes + 610);
  // NAL header 6, type 3, then the size 600 as 255 + 255 + 90, and the first filler byte. The
  // message ends at 1 + 1 + 3 + 600 = 605.
  EXPECT_EQ(start, (Bytes{6, 3, 255, 255, 90, 255}));
  // Type 300 is 255 + 45. A size of exactly 255 needs a closing 0, since 255 alone means that more
  // follows.
  EXPECT_EQ(middle, (Bytes{255, 45, 255, 0, 255}));
  // Behind the first message: four bytes of type and size, 255 of payload, one of trailing bits.
  EXPECT_EQ(out.bytes_written(), 605u + 4 + 255 + 1);
}

TEST(SeiMessages, PictureTiming) {
  HeaderStream s(0, [](EncSettings& s) {
    s.TimeScale = 30000, s.NumUnitsInTick = 1001;
    s.WriteTS = 1, s.NonIntegerRate = 1;
    s.InterlaceMode = 1, s.DoubleUnitsInTick = 1;
  });
  ASSERT_TRUE(s.params.sps.vui.pic_struct_present_flag);
  // With frame_tick_flag set a tick lasts a frame instead of a field, which halves the delays
  // counted in ticks.
  const int divisor = s.params.sps.vui.frame_tick_flag ? 2 : 1;
  s.context.cpb_removal_delay = (1 << 30) + 7;  // longer than its field: the remainder counts
  s.context.dpb_output_delay = 4;
  // Counted in fields: 3601 / 2 is frame 1800, the first of minute 1. Drop-frame counting skips
  // numbers 0 and 1 there, so the frame is called 2.
  s.context.pts = 3601;
  s.Code(kPictureI, kFirstTop | kPicIdr | kPicGopStart);
  const AccessUnit au = s.CodeOne(kPictureP, kSecondBottom);
  const referee::PicTiming t = referee::read_pic_timing(au.find_sei(1)->payload, au.sps());
  const u32 length = au.sps().vui.hrd()->cpb_removal_delay_length_minus1 + 1;
  // Halved, the delay is 2^29 + 3, undivided it is 2^30 + 7; a 24-bit field, for example, keeps 3
  // or 7.
  EXPECT_EQ(t.cpb_removal_delay, ((1u << 30) + 7) / divisor % (1u << length));
  EXPECT_EQ(t.dpb_output_delay, 4u / divisor);
  EXPECT_EQ(t.pic_struct, 2);
  ASSERT_EQ(t.timestamps.size(), 1u);
  EXPECT_EQ(t.timestamps[0].nuit_field_based_flag, 2 - divisor);
  EXPECT_EQ(t.timestamps[0].counting_type, 4);
  EXPECT_EQ(t.timestamps[0].hours, 0);  // written: left out, it would be that of the picture before
  EXPECT_EQ(t.timestamps[0].minutes, 1);
  EXPECT_EQ(t.timestamps[0].seconds, 0);
  EXPECT_EQ(t.timestamps[0].n_frames, 2);
  EXPECT_EQ(t.timestamps[0].cnt_dropped_flag, 1);
  EXPECT_EQ(s.context.timing.pic_struct, 2);
  EXPECT_EQ(s.context.timing.minutes, 1);
}

TEST(TimeCodes, CountedFrames) {
  const auto text = [](u32 hours, u32 minutes, u32 seconds, u32 frames) {
    return ((hours * 100 + minutes) * 100 + seconds) * 100 + frames;
  };
  const auto code = [&](const TimeCode& t) { return text(t.hours, t.minutes, t.seconds, t.frames); };
  EXPECT_EQ(code(frames_to_timecode(90000, 25)), 1000000u);
  // 3001 frames at a nominal 60 are 50 seconds and one frame over, which is still number 0: at
  // this rate two frames share a number.
  EXPECT_EQ(code(frames_to_timecode(3001, 59.94)), 5000u);
  EXPECT_EQ(code(frames_to_timecode_drop(1799, 29.97)), 5929u);
  EXPECT_EQ(code(frames_to_timecode_drop(1800, 29.97)), 10002u);
  // Two numbers are skipped each minute: 3597 + 2 is 1:59 and 29 frames, and 3598 + 4 is 2:00 and
  // 2 frames. Each tenth minute skips none, so ten minutes hold 18000 - 9 * 2 = 17982 frames.
  EXPECT_EQ(code(frames_to_timecode_drop(3597, 29.97)), 15929u);
  EXPECT_EQ(code(frames_to_timecode_drop(3598, 29.97)), 20002u);
  EXPECT_EQ(code(frames_to_timecode_drop(17982, 29.97)), 100000u);
  EXPECT_EQ(code(frames_to_timecode_drop(3600, 59.94)), 10002u);

  // The clock timestamps count the same way, in fields.
  VuiValues vui{};
  vui.time_scale = 60000, vui.num_units_in_tick = 1001;
  EncSettings settings{};
  for (u32 frame = 0; frame < 200000; frame += 37) {
    const ClockTimestamp t = clock_timestamp_drop(2 * frame, vui, settings);
    ASSERT_EQ(text(t.hours, t.minutes, t.seconds, t.n_frames), code(frames_to_timecode_drop(frame, 29.97)))
        << frame;
  }
  vui.time_scale = 50, vui.num_units_in_tick = 1;
  // 180000 fields at 50 a second are one hour; the odd one left over goes into time_offset.
  const ClockTimestamp t = clock_timestamp_drop(2 * 90000 + 1, vui, settings);
  EXPECT_EQ(t.counting_type, 1);
  EXPECT_EQ(text(t.hours, t.minutes, t.seconds, t.n_frames), 1000000u);
  EXPECT_EQ(t.time_offset, 1);
}

// ---- User data ---------------------------------------------------------------------------------------

TEST(UserData, GoesOutWithItsField) {
  HeaderStream s(0, [](EncSettings& s) { s.InterlaceMode = 1, s.WritePicTimingSEI = 0; });
  // Type 1 is sent as payload 4 and type 2 as payload 5. The last argument of Add picks the field:
  // 0 the first, 1 the second, 2 both. The 16 bytes of both are an identifier and nothing else.
  const Bytes captions = {0xb5, 0x00, 0x31, 0x47, 0x41}, note(20, 7), both(16, 9);
  s.Add(1, captions, 1);
  s.Add(2, note, 0);
  s.Add(2, both, 2);
  s.Add(1, {0xff});  // a country code without its second byte
  s.AddForSequence(2, Bytes(300, 1));
  const AccessUnit first = s.CodeOne(kPictureI, kFirstTop | kPicIdr | kPicGopStart);
  EXPECT_EQ(describe(first), "AUD SPS PPS SEI[0 5 5] SEI[5] IDR") << "a buffering period comes first";
  EXPECT_EQ(first.sei[1].payload, note);
  EXPECT_EQ(first.sei[2].payload, both);
  EXPECT_EQ(first.sei[3].payload, Bytes(300, 1));
  const AccessUnit second = s.CodeOne(kPictureP, kSecondBottom);
  EXPECT_EQ(describe(second), "AUD SEI[4 5] SLICE");
  EXPECT_EQ(second.sei[0].payload, captions);
  EXPECT_EQ(second.sei[1].payload, both);
}

TEST(UserData, SettingsBlockAndEncoderNameStayWithTheStream) {
  HeaderStream s(0, [](EncSettings& s) {
    s.WriteSettingsInfo = 1, s.StreamCreationProductInfo = 1, s.WritePicTimingSEI = 0;
    std::strcpy(s.VersionText, "1.2");
  });
  const Bytes block(10, 3);
  s.coding.settings_info = block.data();
  s.coding.settings_info_size = 10;
  s.Code(kPictureI, kIdrFrame, false);  // coded again: the block must not be lost
  const AccessUnit first = s.CodeOne(kPictureI, kIdrFrame);
  ASSERT_EQ(describe(first), "AUD SPS PPS SEI[0 5 5] IDR");
  Bytes padded = block;
  // An unregistered payload begins with a 16-byte identifier, so a block of 10 bytes is filled up
  // to that length.
  padded.resize(16, 0xff);
  EXPECT_EQ(first.sei[1].payload, padded);
  const Bytes& name = first.sei[2].payload;
  EXPECT_EQ(std::string(name.begin() + 16, name.end()), "Tarnwell H.264 Video Encoder v.1.2");
  EXPECT_EQ(s.frame.user_data.own_list, nullptr);
  EXPECT_EQ(describe(s.CodeOne(kPictureI, kIdrFrame)), "AUD SPS PPS SEI[0 5] IDR");
  EXPECT_EQ(describe(s.CodeOne(kPictureP, kPlainFrame)), "AUD SEI[5] SLICE");
}

TEST(UserDataAreas, TimeCodeAndAncillaryPackets) {
  HeaderStream s(18, [](EncSettings& s) {
    s.TimeScale = 30000, s.NumUnitsInTick = 1001, s.NonIntegerRate = 1, s.IntraFormatCode = 0x1ab;
  });
  Bytes vanc(5760, 0x55);
  s.frame.user_data.timecode.vanc = vanc.data();
  s.frame.user_data.timecode.vanc_size = 5760;
  s.context.pts = 3600;
  const AccessUnit full = s.CodeOne(kPictureI, kIdrFrame);
  ASSERT_EQ(full.sei.size(), 2u);
  const Bytes& umid = full.sei[0].payload;
  ASSERT_EQ(umid.size(), 497u);
  const Bytes expected = {'U',  'M',  'I',  'D',  0x13, 0xff, 0x42, 0x00, 0xff, 0x01, 0x00, 0xff, 0x14, 0xff,
                          0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0x60, 0xff, 0xff, 0xff, 0xff, 0xab, 0x10, 0xff};
  EXPECT_EQ(Bytes(umid.begin() + 16, umid.begin() + 44), expected);
  ASSERT_EQ(full.sei[1].payload.size(), 5780u);
  EXPECT_EQ(Bytes(full.sei[1].payload.begin() + 20, full.sei[1].payload.end()), vanc);

  s.context.pts = -2;  // an offset that nobody has checked
  const Bytes early = s.CodeOne(kPictureI, kIdrFrame).sei[0].payload;
  // A negative time stamp must come out as time zero and not wrap round to a large one.
  EXPECT_EQ(Bytes(early.begin() + 22, early.begin() + 27), (Bytes{0x40, 0x00, 0xff, 0x00, 0x00}));

  // Nothing of this frame may show in the next.
  s.frame.user_data.timecode.vanc_size = 100;
  s.frame.user_data.timecode.time[0] = 0x13;
  const Bytes next = s.CodeOne(kPictureI, kIdrFrame).sei[1].payload;
  // The area keeps its size: 100 bytes of data and 5660 of 0xff make up the same 5760, with none
  // of the last frame's 0x55 from byte 120 on.
  EXPECT_EQ(std::count(next.begin() + 20, next.end(), 0x55), 100);
  EXPECT_EQ(std::count(next.begin() + 120, next.end(), 0xff), 5660);
}

// Whatever the records hold, they fill their area and never leave it.
TEST(UserDataAreas, RecordsKeepToTheirArea) {
  constexpr size_t kArea = 9216, kHeaders = 512;
  for (const i32 video_type : {33, 87})
    for (const int separate : {0, 1})
      for (const size_t size : {100u, 238u, 239u, 755u, 2000u, 9163u, 9173u, 9174u, 20000u})
        for (const u8 fill : {0, 7}) {  // zeros need emulation prevention
          // Sizes from 9163 to 9174 lie close to the limit of the area, where type, size and
          // trailing bytes decide what still fits; 20000 cannot fit at all. Zero records grow by
          // about half, one byte 3 after each two zeros.
          SCOPED_TRACE(testing::Message() << video_type << (separate ? " separate " : " common ") << size
                                          << " bytes of " << int{fill});
          HeaderStream s(video_type, [&](EncSettings& s) { s.WriteSingleSEI = separate; });
          const Bytes record(size, fill);
          s.Add(2, record);
          s.Add(2, {1, 2, 3});  // no whole identifier: dropped
          s.Add(2, record);
          const AccessUnit au = s.CodeOne(kPictureI, kIdrFrame);
          EXPECT_EQ(au.units.back().offset, kHeaders + kArea);
          ASSERT_FALSE(au.sei.empty());
          for (const referee::SeiMessage& m : au.sei) {
            // A message may be shorter than its record, cut to the area, or longer, filled up; the
            // part they share has to match.
            const size_t whole = std::min(size, m.payload.size());
            EXPECT_TRUE(std::equal(m.payload.begin(), m.payload.begin() + whole, record.begin()));
          }
          if (size <= 2000) {
            EXPECT_EQ(au.sei.size(), 2u);
          }
          if (video_type != 33 || size > 1000) continue;
          // The unit ahead of the slice must end a 512-byte sector: by itself in the common case,
          // with the zero bytes behind it counted when units are separate.
          const referee::NalUnit& last = au.units[au.units.size() - 2];
          EXPECT_EQ((last.offset + last.size + (separate ? last.zeros_behind : 0)) % 512, 0u);
        }
}

TEST(UserDataAreas, RandomRecordsKeepToTheirArea) {
  constexpr size_t kArea = 9216, kHeaders = 512;
  std::mt19937 random(1);
  for (int round = 0; round < 400; ++round) {
    SCOPED_TRACE(round);
    HeaderStream s(round % 2 ? 33 : 87, [&](EncSettings& s) { s.WriteSingleSEI = round / 2 % 2; });
    for (int i = random() % 6; i >= 0; --i) {
      // About half the records have a multiple of 255 bytes, where the coded size takes one more
      // byte: 254 is one byte, 255 is 255 and 0. The rest start at 16, the length of an
      // identifier.
      Bytes record(random() % 2 ? 16 + random() % 4000 : 255 * (1 + random() % 30));
      for (u8& byte : record) byte = random() % 3 ? 0 : random() % 5;  // many emulation prevention bytes
      s.Add(2, record);
    }
    ASSERT_EQ(s.CodeOne(kPictureI, kIdrFrame).units.back().offset, kHeaders + kArea);
  }
}

TEST(UserDataAreas, LastUnitEndsWithASector) {
  HeaderStream s(33);
  s.Add(2, Bytes(100, 7));
  const AccessUnit au = s.CodeOne(kPictureI, kIdrFrame);
  ASSERT_EQ(au.sei.size(), 1u);
  // 503 bytes of payload, one of NAL header, one of type, two of size (255 + 248) and one of
  // trailing bits make 508; a four-byte start code completes the 512.
  EXPECT_EQ(au.sei[0].payload.size(), 503u);
  EXPECT_EQ(au.units[3].size, 512u);
}

}  // namespace
}  // namespace h264
