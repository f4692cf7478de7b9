// Reads the bits of a NAL unit, without its emulation prevention bytes, up to the stop bit. Whoever asks for
// more than there is, or for a value out of its range, gets zeroes from then on, and ok() turns false.
#pragma once

#include <bit>
#include <cstring>
#include <span>

#include "runtime/host.h"

namespace h264 {

// The next NAL unit of a byte stream, without its start code; `stream` moves behind it. Empty at the end.
std::span<const u8> next_nal_unit(std::span<const u8>& stream);

class RbspReader {
 public:
  static constexpr size_t kPadding = 8;  // zero bytes that may be read behind rbsp()

  // Attach a unit before reading.
  explicit RbspReader(CExtAllacator allocator) : bytes_(allocator) {}
  explicit RbspReader(std::span<const u8> payload) { attach(payload); }

  // Starts again on a copy of what follows a unit's header byte. The copy's memory serves the next unit too;
  // throws std::bad_alloc when it can't grow.
  void attach(std::span<const u8> payload);

  u32 bits(int count) {  // up to 32
    const u64 value = u64{peek()} >> (32 - count);
    skip(count);
    return ok_ ? static_cast<u32>(value) : 0;
  }
  bool flag() { return bits(1); }
  i32 ue(i32 max) { return static_cast<i32>(checked(code_num(), 0, max)); }
  i32 se(i32 min, i32 max) {
    const i64 code = code_num();
    return static_cast<i32>(checked(code % 2 ? (code + 1) / 2 : -(code / 2), min, max));
  }

  u32 peek() const {  // the next 32 bits, also those from the stop bit on
    u64 word;
    std::memcpy(&word, bytes_.data() + position_ / 8, sizeof word);
    return static_cast<u32>(__builtin_bswap64(word) << position_ % 8 >> 32);
  }
  void skip(size_t count) {
    position_ += count;
    if (position_ > end_) [[unlikely]]
      fail();
  }
  void fail() {
    position_ = end_;
    ok_ = false;
  }

  bool more_rbsp_data() const { return position_ < end_; }
  bool ok() const { return ok_; }
  size_t position() const { return position_; }  // in bits
  size_t stop_bit() const { return end_; }
  std::span<const u8> rbsp() const { return {bytes_.data(), end_ / 8 + 1}; }  // with the stop bit's byte

 private:
  u32 code_num() {
    const u32 window = peek();
    const int zeroes = std::countl_zero(window);
    if (zeroes < 16) [[likely]] {
      skip(2 * zeroes + 1);
      return (window >> (31 - 2 * zeroes)) - 1;
    }
    if (zeroes == 32) fail();
    skip(zeroes);
    return ok_ ? bits(zeroes + 1) - 1 : 0;
  }
  i64 checked(i64 value, i32 min, i32 max) {
    if (value < min || value > max) [[unlikely]]
      fail();
    return ok_ ? value : 0;
  }

  HostVector<u8> bytes_;
  size_t position_ = 0;
  size_t end_ = 0;
  bool ok_ = true;
};

}  // namespace h264
