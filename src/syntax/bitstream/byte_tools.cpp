/*
 * Reads bits and ue(v) codes from a byte array and overwrites bits in another. The reader's calls
 * all rest on Peek and Skip; a Skip past the end drops the remaining bits, so later reads fail
 * too.
 */
#include "syntax/bitstream/byte_tools.h"

namespace h264 {

void UserNalReader::Init(const u8* data, size_t size) {
  *this = {};
  if (!data) return;
  data_ = data;
  bits_left_ = size * 8;
}

// Up to 32 bits can span five bytes, hence the u64. At position 6 with n = 4, bytes 0 and 1 are
// joined and shifted right by 16 - 6 - 4 = 6.
u32 UserNalReader::Peek(int n) {
  if (static_cast<size_t>(n) > bits_left_) {
    error_ = true;
    return 1;
  }
  u64 bits = 0;
  size_t first = position_ / 8, last = (position_ + n - 1) / 8;
  for (size_t i = first; i <= last; ++i) bits = bits << 8 | data_[i];
  return static_cast<u32>(bits >> ((last + 1) * 8 - position_ - n) & ((u64{1} << n) - 1));
}

void UserNalReader::Skip(int n) {
  if (static_cast<size_t>(n) > bits_left_) {
    bits_left_ = 0;
    error_ = true;
  }
  if (error_) return;
  position_ += n;
  bits_left_ -= n;
}

u32 UserNalReader::Read(int n) {
  u32 value = Peek(n);
  Skip(n);
  return value;
}

// For 00101, two zeros, then Read(2) = 1, give 1 + 4 - 1 = 4.
u32 UserNalReader::ReadUe() {
  int zeros = 0;
  while (!Read(1))
    if (++zeros > 31) {
      error_ = true;
      return 0;
    }
  return zeros ? Read(zeros) + (1u << zeros) - 1 : 0;
}

void ByteBitWriter::Attach(u8* bytes, size_t size) {
  bytes_ = bytes;
  size_ = size;
  Reset();
}

void ByteBitWriter::Reset() { position_ = 0; }

i32 ByteBitWriter::WriteBits(u64 value, u8 n) {
  if (n > 64 || position_ + n > size_ * 8) return -1;
  for (int i = n - 1; i >= 0; --i, ++position_) {
    u8 mask = static_cast<u8>(0x80 >> (position_ % 8));
    u8& byte = bytes_[position_ / 8];
    byte = static_cast<u8>(value >> i & 1 ? byte | mask : byte & ~mask);
  }
  return 0;
}

}  // namespace h264
