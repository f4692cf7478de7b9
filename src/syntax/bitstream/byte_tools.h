// Tools for bytes that the encoder did not write itself.
#pragma once

#include "runtime/types.h"

namespace h264 {

// Reads bits, most significant first. Past the end every read gives 1 and sets the error flag.
class UserNalReader {
 public:
  void Init(const u8* data, size_t size);
  u32 Peek(int n);  // 1..32 bits
  void Skip(int n);
  u32 Read(int n);
  u32 ReadUe();  // a code longer than 63 bits sets the error flag and gives 0

  size_t bits_left() const { return bits_left_; }
  bool error() const { return error_; }

 private:
  const u8* data_ = nullptr;
  size_t position_ = 0;  // in bits
  size_t bits_left_ = 0;
  bool error_ = false;
};

// Overwrites bits in place; the caller keeps every write inside the attached bytes.
class ByteBitWriter {
 public:
  void Attach(u8* bytes, size_t size);
  void Reset();
  i32 WriteBits(u64 value, u8 n);  // 0, or -1 when the bits don't fit: then nothing is written

 private:
  u8* bytes_ = nullptr;
  size_t size_ = 0;
  size_t position_ = 0;  // in bits
};

}  // namespace h264
