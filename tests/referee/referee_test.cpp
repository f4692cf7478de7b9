/*
 * Tests the referee on streams whose pictures are known without an encoder. PcmStream writes
 * samples uncompressed through BitWriter and lays out the same samples in display order, so both
 * sides of a comparison come from one formula. The tests choose the format before write(), then
 * expect equal pictures or, after planting a difference or damage, a complaint. write() appends to
 * both buffers and goes on counting pictures, so each stream is written once.
 */
#include "referee/referee.h"

#include <gtest/gtest.h>

#include <numeric>

namespace referee {
namespace {

// Writes the highest bit first. The unused bits of the last byte are zero.
class BitWriter {
 public:
  void u(int bits, unsigned value) {
    while (bits-- > 0) {
      if (used_ % 8 == 0) bytes.push_back(0);
      bytes.back() |= (value >> bits & 1) << (7 - used_++ % 8);
    }
  }
  // Exp-Golomb code: value + 1 in binary, after as many zeros as it has bits behind its first one.
  // 4 becomes 5 = 101 and is written 00101.
  void ue(unsigned value) {
    int bits = 0;
    while ((value + 1) >> (bits + 1)) ++bits;
    u(bits, 0);
    u(bits + 1, value + 1);
  }
  // Adds nothing when the position is already at a byte, hence the second % 8.
  void align() { u((8 - used_ % 8) % 8, 0); }

  Bytes bytes;

 private:
  int used_ = 0;
};

// A stream of uncompressed macroblocks, simple enough to be right by inspection.
struct PcmStream {
  int width_mbs = 3, height_mbs = 4;
  int depth = 8;
  int chroma_format = 1;
  bool fields = false;
  // Has to hold each number from 0 up once, since show() lays out the frames 0, 1, 2, ... Frame 0
  // must come first, as the IDR picture starts the order counts.
  std::vector<int> shown_as = {0, 1};  // for every frame in coding order, its place in display order
  int missing_mbs = 0;                 // left out at the end of each picture

  Bytes stream, shown;

  int sample(int frame, int plane, int x, int y) const {
    // Cut to the bit depth, so deep samples also use the bits above the eighth.
    return (frame * 37 + plane * 71 + x * 3 + y * 5 + x * y) & ((1 << depth) - 1);
  }

  void write() {
    write_parameter_sets();
    for (int frame : shown_as) {
      for (int field = 0; field <= int{fields}; ++field) write_picture(frame, field);
    }
    for (size_t frame = 0; frame < shown_as.size(); ++frame) show(frame);
  }

 private:
  int pictures_ = 0;

  int chroma_height(int rows) const { return chroma_format == 2 ? rows : rows / 2; }

  // Ends the writer's bits with a one and zeros up to the byte, so a writer can be used for one
  // unit.
  void unit(int header, BitWriter& writer) {
    writer.u(1, 1);
    writer.align();
    stream.insert(stream.end(), {0, 0, 0, 1, static_cast<uint8_t>(header)});
    int zeros = 0;
    for (uint8_t byte : writer.bytes) {
      // Two zeros and a byte up to 3 could pass for a start code, so a 3 goes between: 0 0 1
      // becomes 0 0 3 1.
      if (zeros >= 2 && byte <= 3) {
        stream.push_back(3);
        zeros = 0;
      }
      stream.push_back(byte);
      zeros = byte ? 0 : zeros + 1;
    }
  }

  void write_parameter_sets() {
    BitWriter sps;
    // High 4:2:2 for all cases, as it allows both chroma formats and up to 10 bits.
    sps.u(8, 122);
    sps.u(8, 0);
    sps.u(8, 30);
    sps.ue(0);
    sps.ue(chroma_format);
    sps.ue(depth - 8);
    sps.ue(depth - 8);
    sps.u(2, 0);
    sps.ue(4);  // frame_num has 8 bits
    sps.ue(0);  // display order is written, in 8 bits
    sps.ue(4);
    sps.ue(4);
    sps.u(1, 0);
    sps.ue(width_mbs - 1);
    // With fields the height counts pairs of macroblock rows, so height_mbs must be even then.
    sps.ue((fields ? height_mbs / 2 : height_mbs) - 1);
    sps.u(1, !fields);
    if (fields) sps.u(1, 0);
    // Direct 8x8 inference, which the standard demands as soon as fields are allowed.
    sps.u(1, 1);
    sps.u(2, 0);
    unit(0x67, sps);

    BitWriter pps;
    pps.ue(0);
    pps.ue(0);
    pps.u(2, 0);
    for (int i = 0; i < 3; ++i) pps.ue(0);
    pps.u(3, 0);
    for (int i = 0; i < 3; ++i) pps.ue(0);
    pps.u(3, 4);  // the slices switch the deblocking filter off
    unit(0x68, pps);
  }

  void write_picture(int frame, int field) {
    BitWriter slice;
    // Just the first picture is IDR: with fields, its second field is already an ordinary picture.
    const bool idr = pictures_ == 0;
    slice.ue(0);
    slice.ue(7);
    slice.ue(0);
    // All pictures are references, so frame_num grows by one per frame, and two fields share
    // theirs.
    slice.u(8, pictures_ >> int{fields});
    if (fields) slice.u(2, 2 + field);
    if (idr) slice.ue(0);
    // Two counts per frame leave room for the bottom field: frame 3 has 6 and 7.
    slice.u(8, 2 * frame + field);
    // An IDR picture has two marking flags here, others have one.
    slice.u(idr ? 2 : 1, 0);
    slice.ue(0);
    slice.ue(1);
    const int rows = fields ? height_mbs / 2 : height_mbs;
    for (int mb = 0; mb < width_mbs * rows - missing_mbs; ++mb) {
      slice.ue(25);
      slice.align();
      for (int plane = 0; plane < 3; ++plane) {
        const int width = plane ? 8 : 16, height = plane ? chroma_height(16) : 16;
        for (int i = 0; i < width * height; ++i) {
          const int x = mb % width_mbs * width + i % width;
          const int y = mb / width_mbs * height + i / width;
          // Row y of a field is row 2 * y of the frame, or the one below it for the bottom field.
          slice.u(depth, sample(frame, plane, x, fields ? 2 * y + field : y));
        }
      }
    }
    unit(idr ? 0x65 : 0x61, slice);
    ++pictures_;
  }

  void show(int frame) {
    for (int plane = 0; plane < 3; ++plane) {
      const int width = width_mbs * (plane ? 8 : 16);
      const int height = plane ? chroma_height(height_mbs * 16) : height_mbs * 16;
      std::vector<uint16_t> deep;
      for (int i = 0; i < width * height; ++i) deep.push_back(sample(frame, plane, i % width, i / width));
      // append_plane copies the memory of its samples, so 8-bit video has to be narrowed to bytes
      // first.
      if (depth > 8) {
        append_plane(shown, deep.data(), width, width, height);
      } else {
        append_plane(shown, Bytes(deep.begin(), deep.end()).data(), width, width, height);
      }
    }
  }
};

TEST(Referee, ShowsEveryFormatExactly) {
  struct {
    int depth, chroma_format;
    bool fields;
  } constexpr kCases[] = {{8, 1, false}, {8, 2, true}, {9, 1, true}, {10, 1, true}, {10, 2, false}};
  for (const auto& c : kCases) {
    PcmStream pcm;
    pcm.depth = c.depth;
    pcm.chroma_format = c.chroma_format;
    pcm.fields = c.fields;
    pcm.write();
    EXPECT_EQ(check(pcm.stream, pcm.shown), "") << c.depth << " bits, chroma format " << c.chroma_format;
  }
}

// Pictures that are reordered only when the decoder has long got used to a stream without.
TEST(Referee, WaitsForTheDisplayOrder) {
  PcmStream pcm;
  pcm.width_mbs = pcm.height_mbs = 20;
  pcm.shown_as.resize(40);
  std::iota(pcm.shown_as.begin(), pcm.shown_as.end(), 0);
  // The places 40 to 47, each once. 47, 43 and 41 are decoded before 40, so the decoder has to
  // hold back three frames after 40 that came in order.
  for (int place : {8, 4, 2, 1, 3, 6, 5, 7}) pcm.shown_as.push_back(39 + place);
  pcm.write();
  EXPECT_EQ(check(pcm.stream, pcm.shown), "");
}

TEST(Referee, NamesThePlantedDifference) {
  PcmStream pcm;
  pcm.depth = 10;
  pcm.write();
  const Video decoded = decode(pcm.stream);
  const size_t luma = 48 * 64, chroma = 24 * 32;
  Bytes wrong = pcm.shown;
  // Second frame, Cr, column 17 of row 9: third macroblock of the second row.
  wrong[2 * (luma + 2 * chroma + luma + chroma + 9 * 24 + 17)] ^= 1;
  const std::string found = difference(decoded, wrong);
  EXPECT_NE(found.find("frame 1, plane Cr, macroblock (2, 1)"), std::string::npos) << found;

  wrong = pcm.shown;
  // One frame of two is left and it is equal, so just the size can give the difference away.
  wrong.resize(decoded.frame_size());
  EXPECT_NE(difference(decoded, wrong), "");
}

TEST(Referee, ComplainsAboutBrokenStreams) {
  PcmStream whole;
  whole.write();
  // No pictures on either side would compare as equal; the complaint has to come from the decoder.
  EXPECT_NE(check({}, {}), "");

  Bytes cut = whole.stream;
  // The last picture has 12 macroblocks of 384 bytes, so the cut falls inside its slice.
  cut.resize(cut.size() - 1000);
  EXPECT_NE(decode(cut).error, "");

  PcmStream holes;
  holes.missing_mbs = 1;
  holes.write();
  EXPECT_NE(decode(holes.stream).error, "");

  PcmStream wider, deeper, taller_chroma;
  wider.width_mbs = 4;
  deeper.depth = 10;
  taller_chroma.chroma_format = 2;
  // Each part is whole in itself, with its own parameter sets and IDR picture. What must be
  // noticed is the change of width, depth or chroma format between them.
  for (PcmStream* other : {&wider, &deeper, &taller_chroma}) {
    other->write();
    Bytes changing = whole.stream;
    changing.insert(changing.end(), other->stream.begin(), other->stream.end());
    EXPECT_NE(decode(changing).error, "");
  }
}

TEST(Referee, ProbesTheStream) {
  PcmStream pcm;
  pcm.fields = true;
  pcm.write();
  auto info = probe(pcm.stream);
  EXPECT_EQ(info["profile"], "High 4:2:2");
  EXPECT_EQ(info["level"], "30");
  EXPECT_EQ(info["width"], "48");
  EXPECT_EQ(info["height"], "64");
  // The profile allows 4:2:2, but the pixel format follows what the stream really holds.
  EXPECT_EQ(info["pix_fmt"], "yuv420p");
  EXPECT_EQ(info["field_order"], "tt");
}

}  // namespace
}  // namespace referee
