// The host's side of a frame: its picture, its user data, its own coded units.
#include <gtest/gtest.h>

#include <cstdarg>
#include <cstring>

#include "h264outvideo/h264outvideo.h"
#include "pipeline/inque/user_data.h"
#include "pipeline/inque_support.h"

namespace h264 {
namespace {

// The fourcc describes the host's picture, while chroma_format and depth describe the stream. They
// may differ, and the import then has to convert.
struct ImportCase {
  const char* fourcc;
  i32 chroma_format, depth;
};

// GoogleTest finds this overload by the argument's type and uses it to name the case in messages.
void PrintTo(const ImportCase& c, std::ostream* out) {
  *out << c.fourcc << " " << c.chroma_format << " " << c.depth;
}

class Import : public testing::TestWithParam<ImportCase> {};

// Every plane is filled with a value of its own; deep samples lie above what the depth allows.
TEST_P(Import, PutsPlanesWhereTheyBelong) {
  const ImportCase& c = GetParam();
  const bool deep = c.depth > 8;
  InputRun run;
  EncSettings& s = run.coding.settings;
  // Profile 122 is High 4:2:2, which allows the 4:2:2 chroma and the 10 bits that some cases need.
  s.Profile = 122;
  s.ChromaFormat = c.chroma_format;
  s.BitDepthLuma = s.BitDepthChroma = c.depth;
  run.Init();

  const u32 code = fourcc({c.fourcc[0], c.fourcc[1], c.fourcc[2], c.fourcc[3], 0});
  PlaneLayout layout;
  ASSERT_EQ(0, describe_frame_planes(code, kClipWidth, kClipHeight, 0, layout));
  std::vector<u8> picture(layout.size);
  const bool cr_first = c.fourcc[0] == 'Y' || c.fourcc[0] == 'W';
  constexpr int kY = 40, kCb = 90, kCr = 200, kTooMuch = 5000;
  for (int plane = 0; plane < layout.plane_count; ++plane) {
    // Formats whose code begins with Y or W store Cr before Cb. For YV12, plane 1 compares true
    // with true and gets the Cr value; for I420 it gets Cb.
    const int value = plane == 0 ? kY : (plane == 1) != cr_first ? kCb : kCr;
    u8* at = picture.data() + layout.offset[plane];
    const int bytes = layout.stride[plane] * layout.plane_height[plane];
    for (int i = 0; i < bytes; i += deep ? 2 : 1) {
      // With two planes the chroma samples alternate, so odd bytes belong to Cr.
      const u16 sample = static_cast<u16>(layout.plane_count == 2 && plane == 1 && i % 2 ? kCr : value);
      // The first sample of each deep plane is 5000, far above the 1023 that 10 bits can hold.
      const u16 stored = deep && i == 0 ? kTooMuch : sample;
      std::memcpy(at + i, &stored, deep ? 2 : 1);
    }
  }

  run.StartEncoder(1, [&](SourceFrameData& f) {
    const int expected[3] = {kY, kCb, kCr};
    for (int plane = 0; plane < 3; ++plane) {
      const PlaneGeometry& g = plane ? *f.picture.chroma : *f.picture.luma;
      const auto at = [&](i64 offset) -> int {
        return deep ? f.picture.planes.get<u16>(plane)[offset] : f.picture.planes.get<u8>(plane)[offset];
      };
      // Looks at sample 1, since sample 0 of a deep plane holds the excessive value.
      EXPECT_EQ(expected[plane], at(1));
      EXPECT_EQ(expected[plane], at(i64{g.height - 1} * g.stride + g.width - 1));
      // A place in the padding, one column to the right of the picture and on the last line below
      // it.
      EXPECT_EQ(expected[plane], at(i64{g.aligned_height + g.padding - 1} * g.stride + g.width));
      if (deep) {
        // The excessive sample must come out as the largest value that the depth allows, 1023 at
        // 10 bits.
        EXPECT_EQ((1 << c.depth) - 1, at(0));
      }
    }
  });
  // With a single buffer the host gives just the first plane's address and stride, and the others
  // have to be found from the layout. The second round names every plane.
  for (const bool single_buffer : {true, false})
    EXPECT_EQ(0, run.Put(0, [&](FrameDescriptor& d) {
      d.fourcc = code;
      d.single_buffer = single_buffer;
      for (int i = 0; i < (single_buffer ? 1 : layout.plane_count); ++i) {
        d.plane[i] = picture.data() + layout.offset[i];
        d.stride[i] = layout.stride[i];
      }
    }));
  run.queue.Drain();
  run.StopEncoder();
  EXPECT_EQ("I0 P1 ", run.order);
}

// The last three cases pair a host format with a different chroma format in the stream: 4:2:2 to
// 4:2:0, 4:4:4 to 4:2:2 and 4:2:0 to 4:2:2. Flat planes keep their value when resampled, so the
// same expectations hold.
INSTANTIATE_TEST_SUITE_P(InputQueue, Import,
                         testing::Values(ImportCase{"I420", 1, 8}, ImportCase{"YV12", 1, 8},
                                         ImportCase{"NV12", 1, 8}, ImportCase{"I422", 2, 8},
                                         ImportCase{"YV16", 2, 8}, ImportCase{"X009", 1, 9},
                                         ImportCase{"W010", 1, 10}, ImportCase{"X210", 2, 10},
                                         ImportCase{"W209", 2, 9}, ImportCase{"I422", 1, 8},
                                         ImportCase{"YV24", 2, 8}, ImportCase{"NV12", 2, 8}));

// Refused pictures cost neither a number nor time, nor a place in the queue.
TEST(InputQueue, ForgetsRefusedFrames) {
  InputRun run;
  run.coding.settings.MaxIntraPeriod = 3;
  run.Init();
  std::vector<i32> times;
  run.StartEncoder(1, [&](SourceFrameData& f) { times.push_back(f.info.presentation_time); });
  for (int i = 0; i < 4; ++i) {
    // Twenty refusals come before each good frame, so that places lost to them would add up.
    for (int wrong = 0; wrong < 10; ++wrong) {
      EXPECT_EQ(kFrameNotDescribed, run.Put(i, [](FrameDescriptor& d) { d.fourcc = fourcc("PAY\x10"); }));
      // One sample less than the width can't hold a line of the picture. This refusal gives -1,
      // while the unknown fourcc has a code of its own.
      EXPECT_EQ(-1, run.Put(i, [](FrameDescriptor& d) { d.stride[0] = kClipWidth - 1; }));
    }
    EXPECT_EQ(0, run.Put(i));
  }
  run.queue.Drain();
  run.StopEncoder();
  EXPECT_EQ("I0 P1 P2 I3 ", run.order);
  EXPECT_EQ((std::vector<i32>{0, 2, 4, 6}), times);
}

// Where the stream doesn't name a matrix, players take BT.601 up to 720 columns, and BT.709 beyond.
TEST(InputQueue, TakesTheMatrixThatPlayersTake) {
  constexpr i32 kBt709 = 1, kUnspecified = 2, kBt601 = 6;
  struct Case {
    bool has_vui;
    i32 named, width_in_mbs, taken;
  };
  // Widths are 45 * 16 = 720 and 46 * 16 = 736 columns. Without VUI the matrix named in the
  // structure doesn't count, so BT.709 there is treated like an unspecified one.
  for (const Case& c : {Case{true, kUnspecified, 45, kBt601}, Case{true, kUnspecified, 46, kUnspecified},
                        Case{false, kBt709, 45, kBt601}, Case{false, kBt709, 46, kUnspecified},
                        Case{true, kBt709, 45, kBt709}}) {
    SpsValues sps;
    sps.vui_parameters_present_flag = c.has_vui;
    sps.vui.matrix_coefficients = c.named;
    sps.pic_width_in_mbs_minus1 = c.width_in_mbs - 1;
    SourceQueueConfig config;
    fill_conversion(config, EncSettings{}, sps);
    EXPECT_EQ(config.colour_table_index[2], c.taken) << c.has_vui << " " << c.named << " " << c.width_in_mbs;
  }
}

// A unit that the host coded takes its place between the pictures, and no B frame reaches across it.
class PrecodedUnits : public testing::TestWithParam<int> {};

TEST_P(PrecodedUnits, StandBetweenPictures) {
  const int leading = GetParam();
  InputRun run;
  run.coding.settings.EnableSCD = 1;
  run.coding.settings.BFramesCount = 2;
  run.coding.settings.LeadingBFrames = leading;
  run.Init();
  std::string bytes;
  run.StartEncoder(1, [&](SourceFrameData& f) {
    // Ordinary pictures add nothing here, so bytes ends up holding just the host's unit.
    bytes.append(reinterpret_cast<char*>(f.precoded.data), f.precoded.size);
  });
  char unit[] = "unit";
  ReencodeSideInfo info{H264_SIDE_PRECODED, 0, 4, unit, nullptr};
  const auto precoded = [&](FrameDescriptor& d) {
    d.side_info = &info;
    d.precoded = true;
    // A coded unit comes without a picture, so the plane may be null.
    d.plane[0] = nullptr;
  };
  for (int i = 0; i < 3 + 2 * leading; ++i) run.Put(i);
  EXPECT_EQ(0, run.Put(3, precoded));
  // The host may use its memory again as soon as Put returns. The queue must have copied the unit,
  // or the encoder would see "gone".
  std::strcpy(unit, "gone");
  info.size = 0;
  // An empty unit is refused and leaves no trace in the order below.
  EXPECT_EQ(-1, run.Put(4, precoded));
  run.queue.Drain();
  run.StopEncoder();
  // I3 is the unit itself. Two B frames in a row are allowed, but picture 2 has to become a P
  // picture so that picture 1 has its later reference on this side of the unit.
  EXPECT_EQ(leading ? "I0 B-2 B-1 P2 B1 I3 " : "I0 P2 B1 I3 ", run.order);
  EXPECT_EQ("unit", bytes);
}

INSTANTIATE_TEST_SUITE_P(InputQueue, PrecodedUnits, testing::Values(0, 1), [](const auto& info) {
  return std::string(info.param ? "WithLeadingPictures" : "WithoutLeadingPictures");
});

// Global because the printers are plain function pointers and can't carry state. The fixture
// clears it for each test.
std::string printed;
void note(const char* format, ...) {
  // Longer messages are cut to 511 characters.
  char line[512];
  va_list values;
  va_start(values, format);
  std::vsnprintf(line, sizeof line, format, values);
  va_end(values);
  printed += std::string(line) + "\n";
}

// The texts between the record's address and the end of the line.
int count_of(const char* text) {
  int count = 0;
  for (size_t at = printed.find(text); at != std::string::npos; at = printed.find(text, at + 1)) ++count;
  return count;
}

// Sends errors and warnings alike to note, and owns the copied list, which the destructor frees.
struct UserData : testing::Test {
  PrinterTable printers = host_printers(nullptr, CExtAllacator());
  UserDataRecord* list = nullptr;
  u8 payload[6000] = {};

  UserData() {
    printers.err_printf = printers.wrn_printf = note;
    printed.clear();
  }
  ~UserData() override { free_user_data_list(list, CExtAllacator()); }
  // Chains the records and returns how many were kept. The records die with this call, so the copy
  // must not point into them.
  int Copy(std::vector<UserDataRecord> records) {
    for (size_t i = 1; i < records.size(); ++i) records[i - 1].next = &records[i];
    EXPECT_EQ(0, copy_user_data_list(list, records.data(), printers, CExtAllacator()));
    int count = 0;
    for (const UserDataRecord* r = list; r; r = r->next) ++count;
    return count;
  }
};

TEST_F(UserData, SkipsAndReportsInvalidRecords) {
  const UserDataRecord good{2, 16, payload, 0, nullptr, 5, 1};
  // The first record is one byte short for its type. The second has a null pointer, no size and an
  // unknown type, which gives three reasons but a single "was skipped".
  EXPECT_EQ(1, Copy({{2, 15, payload, 0, nullptr, 0, 1}, {3, 0, nullptr, 0, nullptr, 0, 1}, good}));
  EXPECT_EQ(2, count_of("was skipped"));
  EXPECT_EQ(1, count_of("less than minimum required 16 bytes"));
  EXPECT_EQ(1, count_of("with NULL pointer"));
  EXPECT_EQ(1, count_of("with 0 size"));
  EXPECT_EQ(1, count_of("with incorrect type 3"));
  EXPECT_EQ(1, count_of("invalid field number 5"));
  // A wrong field number doesn't cost the record its place: it is reported and replaced by 0.
  EXPECT_EQ(0u, list->field);
  EXPECT_NE(payload, list->data);
  // The list is filled again and again. Counts of 5, 3 and 0 show that nothing remains of the
  // previous one, and that an empty result still counts as success.
  EXPECT_EQ(5, Copy({good, good, good, good, good}));
  EXPECT_EQ(3, Copy({good, good, good}));
  EXPECT_EQ(0, Copy({{1, 0, payload, 0, nullptr, 0, 1}}));
}

TEST_F(UserData, FindsTimeCodesAndAncillaryPackets) {
  FrameTimecodeRecord timecode;
  const auto parse = [&](const char* text, u32 size) {
    // Just the text is written, so the payload keeps older bytes behind it.
    std::memcpy(payload, text, std::strlen(text));
    const UserDataRecord record{2, size, payload, 0, nullptr, 0, 0};
    EXPECT_EQ(0, parse_vanc_packets(timecode, record, printers, CExtAllacator()));
  };
  parse("UMID-TIMEabcd---", 16);
  // The four bytes after the tag are spread out in pairs, with 255 before, between and after them.
  const u8 expected[8] = {19, 255, 'a', 'b', 255, 'c', 'd', 255};
  EXPECT_EQ(0, std::memcmp(expected, timecode.time, 8));
  EXPECT_EQ(0, timecode.binary[0]);
  parse("UMID-BINAefgh---", 16);
  EXPECT_EQ(20, timecode.binary[0]);
  // The binary form has the same layout, so the fourth byte lands at index 6.
  EXPECT_EQ('h', timecode.binary[6]);
  parse("VANC12345678----", 16);
  // The 16 bytes less the four of the tag.
  EXPECT_EQ(12, timecode.vanc_size);
  EXPECT_EQ('1', timecode.vanc[0]);
  EXPECT_EQ("", printed);
  parse("VANC", 6000);
  // Of the 5996 bytes after the tag, 5760 are kept and a warning is printed.
  EXPECT_EQ(5760, timecode.vanc_size);
  EXPECT_EQ(1, count_of("data will be cut"));
  // The parser allocates this buffer, and whoever holds the time code record has to free it.
  aligned_free64(timecode.vanc, CExtAllacator().free);
}

// The first list waits for the next IDR picture, and past a unit that the host coded itself. The second stays
// with its frame, and no frame keeps what an earlier one left in its place.
TEST_F(UserData, TravelsWithItsFrames) {
  // -1 stands for a run without a coded unit. Otherwise the unit takes position 4, where the next
  // IDR picture would have been.
  for (const int unit : {-1, 4}) {
    SCOPED_TRACE(unit);
    InputRun run;
    run.coding.settings.MaxIntraPeriod = 4;
    run.Init();
    std::string seen;
    const auto text = [](const UserDataRecord* r) {
      return r ? std::string(r->data, r->data + r->size) : "-";
    };
    run.StartEncoder(1, [&](SourceFrameData& f) {
      // A time code counts as present when its first byte isn't zero.
      seen += text(f.user_data.key_list) + text(f.user_data.own_list) +
              (f.user_data.timecode.time[0] ? "T " : " ");
    });
    for (int i = 0; i < 20; ++i) {
      // These buffers and records end with each pass of the loop, so the queue has to copy
      // whatever it keeps.
      char key[] = "key", own[] = "UMID-TIMEabcd---";
      UserDataRecord first{1, 3, reinterpret_cast<u8*>(key), 0, nullptr, 0, 1};
      UserDataRecord second{2, 16, reinterpret_cast<u8*>(own), 0, nullptr, 0, 1};
      // The four bytes are "key" and its terminator. The content doesn't matter here, just that a
      // unit stands at this place.
      ReencodeSideInfo info{H264_SIDE_PRECODED, 0, 4, key, nullptr};
      run.Put(i, [&](FrameDescriptor& d) {
        if (i == 2) d.idr_user_data = &first;
        if (i == 1) d.frame_user_data = &second;
        if (i == unit) d.precoded = true, d.side_info = &info;
      });
    }
    run.queue.Drain();
    run.StopEncoder();
    std::string expected = "-- -UMID-TIMEabcd---T ";
    // The key list arrives with frame 2 and waits for the IDR picture at 4, or at 8 when the unit
    // has taken place 4. The frames around it must show neither list.
    for (int i = 2; i < 20; ++i) expected += i == (unit < 0 ? 4 : 8) ? "key- " : "-- ";
    EXPECT_EQ(expected, seen);
  }
}

}  // namespace
}  // namespace h264
