/*
 * Wraps payloads into NAL units and produces the padding around them. The functions that write a
 * whole unit fill or finish a scratch writer, then write_nal_unit adds the header and copies the
 * bytes, with emulation prevention, to the output. A failure in scratch is passed on to the output
 * writer, so checking that one is enough.
 */
#include "syntax/bitstream/nal.h"

#include <cstring>

#include "syntax/bitstream/bit_writer.h"

namespace h264 {
namespace {

bool has_zero_byte(u64 bytes) { return (bytes - 0x0101010101010101u) & ~bytes & 0x8080808080808080u; }

// Returns the end of what it wrote; `to` has room for half as many bytes again.
u8* copy_escaped(const u8* from, size_t size, u8* to) {
  const u8* end = from + size;
  int zeros = 0;
  while (from != end) {
    // Eight bytes without a zero need no escape unless two zeros stand right before them.
    if (zeros < 2 && end - from >= 8) {
      u64 eight;
      std::memcpy(&eight, from, 8);
      if (!has_zero_byte(eight)) {
        std::memcpy(to, &eight, 8);
        from += 8, to += 8, zeros = 0;
        continue;
      }
    }
    // The count restarts after the inserted 3, so there is at most one extra byte for every two
    // read.
    if (zeros == 2 && *from <= 3) *to++ = 3, zeros = 0;
    zeros = *from ? 0 : zeros + 1;
    *to++ = *from++;
  }
  return to;
}

void put_byte(BitWriter& w, u32 byte) { put_bits(w, byte, 8); }

}  // namespace

void write_nal_unit(BitWriter& rbsp, BitWriter& out, const NalUnitHeader& header) {
  flush_bits(out);
  size_t size = rbsp.bytes_written();
  // bytes() may have to grow the buffer, so failed() is asked after it. Only whole bytes are
  // copied: rbsp must be aligned.
  const u8* from = rbsp.bytes();
  u8* start = rbsp.failed() ? nullptr : out.reserve(size + size / 2 + 8);
  if (!start) return out.fail();
  u8* to = start;
  if (header.start_code) *to++ = 0, *to++ = 0, *to++ = 0, *to++ = 1;
  *to++ = static_cast<u8>((header.nal_ref_idc & 3) << 5 | (header.nal_unit_type & 31));
  to = copy_escaped(from, size, to);
  out.advance(to - start);
}

// Must count as copy_escaped inserts. `zeros` is how many zero bytes stand right before the first;
// null bytes count as none.
i32 count_emulation_bytes(i32 size, const u8* bytes, i32 zeros) {
  i32 count = 0;
  for (i32 i = 0; bytes && i < size; ++i) {
    if (zeros == 2 && bytes[i] <= 3) ++count, zeros = 0;
    zeros = bytes[i] ? 0 : zeros + 1;
  }
  return count;
}

void write_aud_nal(BitWriter& scratch, BitWriter& out, i32 picture_type, i32 start_code) {
  static constexpr u32 kPrimaryPicType[4] = {0, 1, 2, 2};  // I; I and P; I, P and B
  scratch.reset();
  put_bits(scratch, kPrimaryPicType[picture_type], 3);
  write_rbsp_trailing_bits(scratch);
  write_nal_unit(scratch, out, {0, kNalAccessUnitDelimiter, start_code});
}

void write_end_of_seq_nal(BitWriter& scratch, BitWriter& out, i32 start_code, bool alone) {
  scratch.reset();
  if (alone) out.reset();
  write_nal_unit(scratch, out, {0, kNalEndOfSequence, start_code});
}

i32 write_filler_nal(BitWriter& scratch, BitWriter& out, i32 size, i32 start_code) {
  // With a start code and size 10, 6 bytes go to start code, header and stop byte, leaving 4 of
  // 0xff; the result is 5.
  i32 header_cost = start_code ? 6 : 1;
  if (size < header_cost) return 0;
  i32 count = size - header_cost;
  scratch.reset();
  u8* bytes = scratch.reserve(count);
  if (bytes) {
    std::memset(bytes, 0xff, count);
    scratch.advance(count);
  }
  write_rbsp_trailing_bits(scratch);
  write_nal_unit(scratch, out, {0, kNalFiller, start_code});
  return count + 1;
}

void finish_sei_nal(BitWriter& scratch, BitWriter& out, i32 start_code) {
  write_rbsp_trailing_bits(scratch);
  write_nal_unit(scratch, out, {0, kNalSei, start_code});
  scratch.reset();
}

void pad_nal_to_size(BitWriter& w, i32 start, i32 size) {
  for (i32 used = static_cast<i32>(w.bytes_written()) - start; used < size; ++used) put_byte(w, 0);
}

void pad_au_with_zero_words(BitWriter& w, i32 minimum, i32 unit) {
  // Each step adds 3 bytes: from 100 with a unit of 16, four words reach 112.
  for (i32 size = static_cast<i32>(w.bytes_written()); size < minimum || size % unit; size += 3)
    put_bits(w, 0x000003, 24);
  flush_bits(w);
}

void write_zero_bytes(BitWriter& w, i32 count, bool escaped) {
  for (i32 i = 0; i < count; ++i) put_byte(w, escaped && i % 3 == 2 ? 3 : 0);
  flush_bits(w);
}

i32 sei_payload_capacity(i32 nal_size) { return (nal_size - 7) * 255 / 256; }

i32 sei_nal_size(i32 payload_size, const u8* payload, i32 blank) {
  // Start code, header byte, payloadType and stop bit; payloadSize, whose last byte may be 0; the payload.
  const i32 carried = payload_size + blank;
  // Sizes of 510 take three bytes, ff ff 00, so the payload starts after one zero. Blank bytes add
  // to the size but aren't searched for escapes.
  return 7 + carried / 255 + 1 + carried + count_emulation_bytes(payload_size, payload, carried % 255 == 0);
}

}  // namespace h264
