// NAL units: framing with emulation prevention (clause 7.4.1), the small units without syntax of their own,
// and the padding that brings units and access units to a prescribed size.
#pragma once

#include "runtime/types.h"

namespace h264 {

class BitWriter;

enum NalUnitType : i32 {
  kNalSlice = 1,
  kNalPartitionA = 2,
  kNalPartitionB = 3,
  kNalPartitionC = 4,
  kNalIdrSlice = 5,
  kNalSei = 6,
  kNalSps = 7,
  kNalPps = 8,
  kNalAccessUnitDelimiter = 9,
  kNalEndOfSequence = 10,
  kNalEndOfStream = 11,
  kNalFiller = 12,
  kNalSpsExtension = 13,
  kNalAuxSlice = 19,
};

struct NalUnitHeader {
  i32 nal_ref_idc = 0;
  i32 nal_unit_type = 0;
  i32 start_code = 1;  // 1: 00 00 00 01 goes before the header byte
};

// Appends the bytes of `rbsp`, framed. The failure of one writer passes to the other.
void write_nal_unit(BitWriter& rbsp, BitWriter& out, const NalUnitHeader& header);

// How many emulation prevention bytes write_nal_unit would insert, `zeros` zero bytes going ahead.
i32 count_emulation_bytes(i32 size, const u8* bytes, i32 zeros = 0);

// Units composed in the scratch writer, which they reset.
void write_aud_nal(BitWriter& scratch, BitWriter& out, i32 picture_type, i32 start_code);
// `alone`: the unit becomes the only content of `out`.
void write_end_of_seq_nal(BitWriter& scratch, BitWriter& out, i32 start_code, bool alone);
// A filler unit of `size` bytes (one more without a start code). Returns the bytes of its RBSP, 0 when the
// size is too small for a unit.
i32 write_filler_nal(BitWriter& scratch, BitWriter& out, i32 size, i32 start_code);
// Ends and frames the SEI unit that was composed in the scratch writer, and resets that.
void finish_sei_nal(BitWriter& scratch, BitWriter& out, i32 start_code);

// Zero bytes until `size` bytes stand behind byte `start`.
void pad_nal_to_size(BitWriter& w, i32 start, i32 size);
// cabac_zero_words, as they look inside a NAL unit (00 00 03), until at least `minimum` bytes and a multiple
// of `unit` are written. `unit` is 1 or no multiple of 3.
void pad_au_with_zero_words(BitWriter& w, i32 minimum, i32 unit);
// `count` bytes: zeros, or the pattern 00 00 03 cut at the end.
void write_zero_bytes(BitWriter& w, i32 count, bool escaped);

// The largest SEI payload for a unit of `nal_size` bytes, start code included.
i32 sei_payload_capacity(i32 nal_size);
// The size of the unit that carries one payload and behind it `blank` bytes 0xFF.
i32 sei_nal_size(i32 payload_size, const u8* payload, i32 blank = 0);

}  // namespace h264
