// The arithmetic decoder of clause 9.3.3.2, on the encoder's tables and state bytes.
#pragma once

#include "avcdecoder/damage.h"
#include "syntax/bitstream/cabac.h"
#include "syntax/bitstream/rbsp_reader.h"

namespace h264::avcdecoder {

// Behind the end of its bytes it reads zeroes: position() tells. Copy it into a local variable to read a run
// of bins: it then lives in registers.
class CabacDecoder {
 public:
  // At the reader's position, a byte boundary.
  void start(const RbspReader& bits) {
    bytes_ = bits.rbsp().data();
    size_ = bits.rbsp().size();
    next_ = bits.position() / 8;
    range_ = 510;
    value_ = 0;
    ahead_ = -9;
    refill();
    require(value_ >> ahead_ < range_);
  }

  size_t position() const { return 8 * next_ - static_cast<size_t>(ahead_); }  // behind the last bit used

  // Which value comes can't be foreseen: masks select, nothing branches.
  [[gnu::always_inline]] u32 decision(u8& state) {
    const u32 before = state;
    const u32 lps = kCabacTables.step[before][0].lps >> (range_ >> 3 & 24) & 255;
    const u32 mps = range_ - lps;
    const u64 is_lps = take(mps);
    const u32 range = mps ^ ((mps ^ lps) & static_cast<u32>(is_lps));
    const u32 bin = (before ^ static_cast<u32>(is_lps)) & 1;
    state = kCabacTables.next_state[before][bin];
    const int shift = __builtin_clz(range) - 23;
    range_ = range << shift;
    use_bits(shift);
    return bin;
  }

  [[gnu::always_inline]] u32 bypass() {
    use_bits(1);
    return take(range_) & 1;
  }

  // After a 1 the decoder has used the last bit that the encoder wrote.
  bool terminate() {
    range_ -= 2;
    if (value_ >= u64{range_} << ahead_) return true;
    const int shift = range_ < 256;
    range_ <<= shift;
    use_bits(shift);
    return false;
  }

  // The k-th order Exp-Golomb suffix of UEGk binarisations, as far as 16 bits need it.
  [[gnu::always_inline]] i32 suffix(int k) {
    u32 value = 0;
    for (; bypass(); ++k) {
      require(k < 16);
      value += 1u << k;
    }
    while (k--) value += bypass() << k;
    return static_cast<i32>(value);
  }

  [[gnu::always_inline]] i16 with_sign(i32 magnitude) {
    const i32 negative = -static_cast<i32>(bypass());
    return as_16_bits((magnitude ^ negative) - negative);
  }

 private:
  // All ones, and the offset less `part`, when the offset reaches that.
  [[gnu::always_inline]] u64 take(u32 part) {
    const u64 scaled = u64{part} << ahead_;
    const u64 reached = static_cast<u64>(static_cast<i64>(scaled - 1 - value_) >> 63);
    value_ -= scaled & reached;
    return reached;
  }

  [[gnu::always_inline]] void use_bits(int count) {
    ahead_ -= count;
    if (ahead_ < 0) [[unlikely]]
      refill();
  }

  [[gnu::always_inline]] void refill() {
    u32 word = 0;
    static_assert(sizeof word <= RbspReader::kPadding);
    if (next_ < size_) std::memcpy(&word, bytes_ + next_, sizeof word);
    next_ += sizeof word;
    value_ = value_ << 32 | __builtin_bswap32(word);
    ahead_ += 32;
  }

  u64 value_ = 0;  // codIOffset, and below it `ahead_` bits that are read already
  u32 range_ = 0;  // codIRange
  int ahead_ = 0;
  const u8* bytes_ = nullptr;
  size_t size_ = 0, next_ = 0;
};

}  // namespace h264::avcdecoder
