// The writer behind every bit of the stream, with the Exp-Golomb codes of clause 9.1.
#pragma once

#include <bit>
#include <cstring>

#include "runtime/host.h"
#include "runtime/types.h"

namespace h264 {

// Packs bits, most significant first, into a buffer that grows. When there is no memory left it stops
// storing and failed() stays true until the next reset: whoever delivers the bytes checks it once.
class BitWriter {
 public:
  // Replaces the buffer. False when there is no memory; the writer is then empty and grows on demand.
  bool allocate(size_t bytes, CExtAllacator allocator) {
    allocator_ = allocator;
    bool ok = buffer_.allocate(bytes < kSlack ? kSlack : bytes, allocator_);
    reset();
    return ok;
  }

  // Starts over in the same buffer.
  void reset() {
    stored_ = 0;
    pending_ = 0;
    accumulator_ = 0;
    failed_ = false;
  }

  void put(u32 value, int n) {  // the low n bits, n 0..32
    accumulator_ = accumulator_ << n | (value & ((u64{1} << n) - 1));
    pending_ += n;
    if (pending_ >= 32) store_word();
  }

  // Pads to a byte boundary with the leading bits of `fill` and moves all bytes into the buffer.
  void align(u32 fill) {
    int pad = -pending_ & 7;
    put(pad ? fill >> (32 - pad) : 0, pad);
    if (u8* at = pending_ ? reserve(4) : nullptr) write_pending(at);
    stored_ += failed_ ? 0 : pending_ / 8;
    pending_ = 0;
  }

  u64 bits_written() const { return u64{stored_} * 8 + pending_; }
  size_t bytes_written() const { return stored_ + pending_ / 8; }  // a partial byte isn't counted
  bool byte_aligned() const { return pending_ % 8 == 0; }
  bool failed() const { return failed_; }
  void fail() { failed_ = true; }

  // The bytes written so far. Valid until the next operation.
  const u8* bytes() {
    if (u8* at = pending_ ? reserve(4) : nullptr) write_pending(at);
    return buffer_.data();
  }

  // For those who write whole bytes themselves, on an aligned writer without pending bits: room for n bytes
  // (null when there is none), and how many of them were used.
  u8* reserve(size_t n) {
    if (stored_ + n + kSlack > buffer_.size() && !grow(n)) return nullptr;
    return buffer_.data() + stored_;
  }
  void advance(size_t n) { stored_ += n; }
  u8* begin() { return buffer_.data(); }

 private:
  static constexpr size_t kSlack = 16;  // always free behind the stored bytes

  void store_word() {
    pending_ -= 32;
    u8* at = reserve(4);
    if (!at) return;
    u32 word = __builtin_bswap32(static_cast<u32>(accumulator_ >> pending_));
    std::memcpy(at, &word, 4);
    stored_ += 4;
  }
  void write_pending(u8* at) const {
    u32 word = __builtin_bswap32(static_cast<u32>(accumulator_ << (32 - pending_)));
    std::memcpy(at, &word, 4);
  }
  bool grow(size_t n);

  AlignedBuffer<u8> buffer_;
  size_t stored_ = 0;    // bytes in the buffer
  u64 accumulator_ = 0;  // its low pending_ bits are still to be stored
  int pending_ = 0;      // 0..31
  bool failed_ = false;
  CExtAllacator allocator_;
};

inline void put_bits(BitWriter& w, u32 value, int n) { w.put(value, n); }

// Lengths of ue(v) and se(v) codes.
inline int ue_bits(u32 value) { return 2 * std::bit_width(value + 1) - 1; }
inline u32 se_code_num(i32 value) { return value > 0 ? 2 * u32(value) - 1 : 2 * (0 - u32(value)); }
inline int se_bits(i32 value) { return ue_bits(se_code_num(value)); }

inline void write_ue(BitWriter& w, u32 value) {  // up to 2^32 - 2
  int zeros = std::bit_width(value + 1) - 1;
  if (zeros < 16) return w.put(value + 1, 2 * zeros + 1);
  w.put(0, zeros);
  w.put(value + 1, zeros + 1);
}
inline void write_se(BitWriter& w, i32 value) { write_ue(w, se_code_num(value)); }

// Fills the last byte: with zeros for pcm_alignment_zero_bit, with ones for cabac_alignment_one_bit.
inline void flush_bits(BitWriter& w, u32 fill = 0) { w.align(fill); }

// The stop bit and the zeros behind it. SEI payloads take them only when they end inside a byte.
inline void write_rbsp_trailing_bits(BitWriter& w, bool only_if_unaligned = false) {
  if (!only_if_unaligned || !w.byte_aligned()) w.put(1, 1);
  w.align(0);
}

}  // namespace h264
