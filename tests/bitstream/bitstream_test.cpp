/*
 * Checks the encoder's bitstream writers in two ways: against byte strings worked out by hand, and
 * by reading back what they wrote. BitWriter gathers the bits, the NAL functions frame its bytes
 * with header, start code and emulation prevention, and CabacEngine writes its bins into it. For
 * CABAC a plain decoder that takes one bit at a time from UserNalReader stands on the other side,
 * while the binarisations run with a logging coder in place of the engine. An engine has to be
 * finished before raw bits go to its writer, and initialised again afterwards.
 */
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "syntax/bitstream/bit_writer.h"
#include "syntax/bitstream/byte_tools.h"
#include "syntax/bitstream/cabac.h"
#include "syntax/bitstream/nal.h"

namespace h264 {
namespace {

using Bytes = std::vector<u8>;

Bytes content(BitWriter& w) {
  const u8* bytes = w.bytes();
  return Bytes(bytes, bytes + w.bytes_written());
}

BitWriter make_writer(size_t size = 64) {
  BitWriter w;
  EXPECT_TRUE(w.allocate(size, CExtAllacator()));
  return w;
}

TEST(BitWriter, ReadsBackWhatWasWrittenWhileTheBufferGrows) {
  std::mt19937 random(1);
  BitWriter w = make_writer(20);
  std::vector<std::pair<u32, int>> fields;
  std::vector<u32> codes;
  for (int i = 0; i < 3000; ++i) {
    int n = 1 + random() % 32;
    u32 value = random();  // bits above n are dropped
    // A shift by 32 would be undefined, so a field of 32 bits is kept as it is.
    fields.push_back({n < 32 ? value & ((1u << n) - 1) : value, n});
    put_bits(w, value, n);
    // The extra shift keeps the codes below 2^31, so that code + 1 fits 32 bits and the longest
    // code has 63.
    codes.push_back(random() >> (random() % 32) >> 1);
    u64 before = w.bits_written();
    write_ue(w, codes.back());
    EXPECT_EQ(w.bits_written() - before, static_cast<u64>(ue_bits(codes.back())));
  }
  write_rbsp_trailing_bits(w);
  Bytes bytes = content(w);
  UserNalReader r;
  r.Init(bytes.data(), bytes.size());
  for (size_t i = 0; i < fields.size(); ++i) {
    ASSERT_EQ(r.Read(fields[i].second), fields[i].first) << i;
    ASSERT_EQ(r.ReadUe(), codes[i]) << i;
  }
  EXPECT_EQ(r.Read(1), 1u);
  EXPECT_LT(r.bits_left(), 8u);
  EXPECT_FALSE(r.error());
}

TEST(BitWriter, SignedCodesAndAlignment) {
  BitWriter w = make_writer();
  for (i32 v : {0, 1, -1, 2, -2}) write_se(w, v);  // 1 010 011 00100 00101
  // The 17 bits make two full bytes; the last bit waits, uncounted, until the trailing bits
  // complete 0xc0.
  EXPECT_EQ(w.bytes_written(), 2u);
  write_rbsp_trailing_bits(w, true);
  EXPECT_EQ(content(w), (Bytes{0xa6, 0x42, 0xc0}));
  // Already aligned: with the flag nothing is added, without it a whole 0x80 follows.
  write_rbsp_trailing_bits(w, true);
  EXPECT_EQ(w.bytes_written(), 3u);
  write_rbsp_trailing_bits(w);
  put_bits(w, 0, 3);
  flush_bits(w, 0xffffffff);
  EXPECT_EQ(content(w), (Bytes{0xa6, 0x42, 0xc0, 0x80, 0x1f}));
}

int g_blocks_left;
void* scarce_alloc(size_t size) { return g_blocks_left-- > 0 ? std::malloc(size) : nullptr; }

TEST(BitWriter, KeepsItsBytesWhenItCannotGrow) {
  g_blocks_left = 1;
  BitWriter w, out = make_writer();
  ASSERT_TRUE(w.allocate(32, CExtAllacator(scarce_alloc, std::free)));
  for (u32 i = 0; i < 100; ++i) put_bits(w, i, 32);
  EXPECT_TRUE(w.failed());
  // The second word ends at byte 7 with its 1, so what was written before the failed growth is
  // still there.
  EXPECT_EQ(content(w)[7], 1);
  write_nal_unit(w, out, {});
  EXPECT_TRUE(out.failed());
  w.reset();
  EXPECT_FALSE(w.failed());
}

TEST(Nal, EmulationPrevention) {
  struct Case {
    Bytes rbsp, framed;
  };
  // A 3 goes in before a byte of 0 to 3 that follows two zeros, and the count of zeros starts anew
  // behind it, hence two of them for five zeros. A 4 needs none.
  const Case cases[] = {
      {{0, 0, 1, 0, 0, 0}, {0, 0, 3, 1, 0, 0, 3, 0}},
      {{0, 0, 4}, {0, 0, 4}},
      {{0, 0, 0, 0, 0}, {0, 0, 3, 0, 0, 3, 0}},
      {{9, 9, 9, 9, 9, 9, 0, 0, 2, 9, 9, 9, 9, 9, 9, 9, 0},
       {9, 9, 9, 9, 9, 9, 0, 0, 3, 2, 9, 9, 9, 9, 9, 9, 9, 0}},
      {{7, 0, 0, 3, 7, 7, 7, 7, 7, 7, 7, 7}, {7, 0, 0, 3, 3, 7, 7, 7, 7, 7, 7, 7, 7}},
  };
  for (const Case& c : cases) {
    BitWriter rbsp = make_writer(), out = make_writer();
    for (u8 b : c.rbsp) put_bits(rbsp, b, 8);
    write_nal_unit(rbsp, out, {3, 5, 1});
    Bytes expected{0, 0, 0, 1, 0x65};
    expected.insert(expected.end(), c.framed.begin(), c.framed.end());
    EXPECT_EQ(content(out), expected);
    EXPECT_EQ(count_emulation_bytes(c.rbsp.size(), c.rbsp.data()), i32(c.framed.size() - c.rbsp.size()));
  }
}

TEST(Nal, SmallUnitsAndPadding) {
  BitWriter scratch = make_writer(), out = make_writer();
  write_aud_nal(scratch, out, 2, 0);
  EXPECT_EQ(content(out), (Bytes{0x09, 0x50}));
  write_end_of_seq_nal(scratch, out, 1, true);
  EXPECT_EQ(content(out), (Bytes{0, 0, 0, 1, 0x0a}));
  out.reset();
  // The smallest unit with a start code has six bytes, so nothing fits into five. The result
  // counts the bytes behind the header: 1 for 0x80 alone, 3 for FF FF 80.
  EXPECT_EQ(write_filler_nal(scratch, out, 5, 1), 0);
  EXPECT_EQ(write_filler_nal(scratch, out, 6, 1), 1);
  EXPECT_EQ(write_filler_nal(scratch, out, 3, 0), 3);
  EXPECT_EQ(content(out), (Bytes{0, 0, 0, 1, 0x0c, 0x80, 0x0c, 0xff, 0xff, 0x80}));
  // Words of 00 00 03 lengthen the ten bytes to 16, the first length in reach that is at least 12
  // and a multiple of 4.
  pad_au_with_zero_words(out, 12, 4);
  EXPECT_EQ(out.bytes_written(), 16u);
  write_zero_bytes(out, 5, true);
  pad_nal_to_size(out, 16, 7);
  Bytes tail = content(out);
  EXPECT_EQ(Bytes(tail.begin() + 10, tail.end()), (Bytes{0, 0, 3, 0, 0, 3, 0, 0, 3, 0, 0, 0, 0}));
  // Nine bytes go to the start code (4), the header, the payload type, two size bytes and the
  // trailing bits. Below 255 one size byte is enough, but 0, 0, 1 takes an emulation byte: 8 + 3 +
  // 1 = 12.
  EXPECT_EQ(sei_payload_capacity(506), 497);
  EXPECT_EQ(sei_payload_capacity(512), 503);
  EXPECT_EQ(sei_nal_size(3, Bytes{0, 0, 1}.data()), 12);
  EXPECT_EQ(sei_nal_size(255, Bytes(255, 7).data()), 264);  // payloadSize FF 00
}

TEST(ByteTools, BoundedReading) {
  const u8 data[] = {0x40};
  UserNalReader r;
  r.Init(data, 1);
  EXPECT_EQ(r.ReadUe(), 1u);
  EXPECT_EQ(r.Read(5), 0u);
  EXPECT_FALSE(r.error());
  // Past the end a read yields 1, for one bit as for eight, and sets the error.
  EXPECT_EQ(r.Read(1), 1u);
  EXPECT_TRUE(r.error());
  const u8 zeros[9] = {};
  r.Init(zeros, 9);
  r.ReadUe();
  EXPECT_TRUE(r.error());
  r.Init(nullptr, 0);
  EXPECT_EQ(r.Read(8), 1u);
}

TEST(ByteTools, OverwritesOnlyTheGivenBits) {
  u8 bytes[2] = {0xfc, 0x7f};
  ByteBitWriter w;
  w.Attach(bytes, 2);
  w.WriteBits(0x3f, 6);
  w.WriteBits(5, 3);
  EXPECT_EQ(bytes[0], 0xfe);
  EXPECT_EQ(bytes[1], 0xff);
  // Seven bits are left, so a write of eight is refused whole.
  EXPECT_EQ(w.WriteBits(0, 8), -1);
  EXPECT_EQ(bytes[1], 0xff);
}

// The arithmetic decoder of clause 9.3.3.2, one bit at a time.
struct ReferenceDecoder {
  UserNalReader& reader;
  u32 range = 510, offset = 0;

  explicit ReferenceDecoder(UserNalReader& r) : reader(r) { offset = r.Read(9); }
  void renormalise() {
    for (; range < 256; range *= 2) offset = offset << 1 | reader.Read(1);
  }
  u32 decision(u8& state) {
    // lps packs four table entries, and bits 6 and 7 of the range choose the byte: 256 shifts by
    // 0, 510 by 24. The low bit of the state is the more probable bin.
    u32 lps = kCabacTables.step[state][0].lps >> (range >> 3 & 24) & 255, bin = state & 1;
    range -= lps;
    if (offset >= range) offset -= range, range = lps, bin ^= 1;
    state = kCabacTables.next_state[state][bin];
    renormalise();
    return bin;
  }
  u32 bypass() {
    offset = offset << 1 | reader.Read(1);
    if (offset < range) return 0;
    offset -= range;
    return 1;
  }
  // A terminating 1 returns without renormalising, so that no bit behind the stop bit is consumed.
  u32 terminate() {
    range -= 2;
    if (offset >= range) return 1;
    renormalise();
    return 0;
  }
};

// Skewed bins make long runs of outstanding bits, and a stop in the middle restarts the coder as after I_PCM.
TEST(Cabac, DecodesToTheSameBins) {
  for (int seed = 0; seed < 300; ++seed) {
    std::mt19937 random(seed);
    BitWriter w = make_writer(16);
    CabacEngine engine;
    engine.writer = &w;
    u8 states[8], decoder_states[8];
    for (int i = 0; i < 8; ++i) states[i] = decoder_states[i] = 1 + random() % 126;

    struct Bin {
      int kind;  // a context, 8 bypass, 9 terminate
      u32 value;
    };
    std::vector<Bin> bins;
    u32 skew = 1 + random() % 40;
    for (int i = random() % 3000; i >= 0; --i) {
      u32 kind = random() % 10;
      // A terminating 1 can fall only on the last bin drawn here; with the one pushed below, the
      // coder then stops twice running.
      bins.push_back({int(kind), kind == 9 ? i == 0 : random() % skew == 0});
    }
    bins.push_back({9, 1});

    cabac_engine_init(engine);
    for (const Bin& b : bins) {
      if (b.kind < 8) engine.decision(states[b.kind], b.value);
      if (b.kind == 8) engine.bypass(b.value, 1);
      if (b.kind == 9) engine.terminate(b.value);
      if (b.kind == 9 && b.value) {
        cabac_engine_finish(engine);
        put_bits(w, 0xabcd, 16);
        cabac_engine_init(engine);
      }
    }
    EXPECT_EQ(engine.bins, bins.size());

    Bytes bytes = content(w);
    UserNalReader reader;
    reader.Init(bytes.data(), bytes.size());
    auto decoder = std::make_unique<ReferenceDecoder>(reader);
    for (const Bin& b : bins) {
      u32 value = b.kind < 8    ? decoder->decision(decoder_states[b.kind])
                  : b.kind == 8 ? decoder->bypass()
                                : decoder->terminate();
      ASSERT_EQ(value, b.value) << "seed " << seed;
      if (b.kind != 9 || !b.value) continue;
      size_t last = bytes.size() * 8 - reader.bits_left() - 1;  // the last bit read is the stop bit
      ASSERT_TRUE(bytes[last / 8] >> (7 - last % 8) & 1);
      reader.Skip(reader.bits_left() % 8);
      ASSERT_EQ(reader.Read(16), 0xabcdu);
      // The constructor reads nine bits at once, so no decoder is made when the data has ended. A
      // new object is needed because the reference member rules out assignment.
      if (reader.bits_left()) decoder = std::make_unique<ReferenceDecoder>(reader);
    }
  }
}

TEST(Cabac, BinStrings) {
  struct Log {
    std::string bins;
    void decision(u8& state, u32 bin) { bins += {char('a' + state), char('0' + bin)}; }
    void bypass(u32 bits, int n) {
      while (n--) bins += char('0' + (bits >> n & 1));
    }
    void bypass_long(u32 bits, int n) { bypass(bits, n); }
  };
  u8 c[4] = {0, 1, 2, 3};
  auto log = [&](auto code) {
    Log l;
    code(l);
    return l.bins;
  };
  EXPECT_EQ(log([&](Log& l) { cabac_encode_unary(l, 0, c); }), "a0");
  EXPECT_EQ(log([&](Log& l) { cabac_encode_unary(l, 3, c); }), "a1b1b1b0");
  EXPECT_EQ(log([&](Log& l) { cabac_encode_level_rest(l, 0, 1, c[0]); }), "a01");
  EXPECT_EQ(log([&](Log& l) { cabac_encode_level_rest(l, 12, 0, c[0]); }), "a1a1a1a1a1a1a1a1a1a1a1a1a00");
  // Thirteen ones use up the prefix, the remaining 2 is 101 in Exp-Golomb code of order 0, and the
  // sign comes last.
  EXPECT_EQ(log([&](Log& l) { cabac_encode_level_rest(l, 15, 1, c[0]); }), "a1a1a1a1a1a1a1a1a1a1a1a1a11011");
  EXPECT_EQ(log([&](Log& l) { cabac_encode_mvd_rest(l, 7, 0, c); }), "a1b1c1d1d1d1d1d00");
  // Eight ones, then 17 - 8 = 9 as 100001 in order 3, and the sign.
  EXPECT_EQ(log([&](Log& l) { cabac_encode_mvd_rest(l, 17, 1, c); }), "a1b1c1d1d1d1d1d11000011");
}

}  // namespace
}  // namespace h264
