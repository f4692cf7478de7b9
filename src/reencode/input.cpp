/*
 * Splits the byte stream at its start codes and gathers one unit at a time in a buffer that is
 * used again for the next. Zeros are only counted at first, and stored once a later byte proves
 * them payload; that count and the state outlive a chunk, so a start code may be split between
 * two.
 */
#include "reencode/input.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace h264 {
namespace {

constexpr size_t kFirstBytes = 1 << 16;  // what is kept of a unit even when memory runs out
constexpr u8 kForbiddenBit = 0x80;

}  // namespace

NalScanner::NalScanner(CExtAllacator allocator) : bytes_(allocator) {
  bytes_.reserve(kFirstBytes);
  bytes_ = {0, 0, 0, 1};
}

bool NalScanner::scan(std::span<const u8>& chunk, u32 tag) {
  while (!chunk.empty()) {
    if (chunk[0] == 0) {
      ++zeros_;
      chunk = chunk.subspan(1);
    } else if (chunk[0] == 1 && zeros_ >= 2) {
      chunk = chunk.subspan(1);
      // This has to come before the new state is set, as it judges by the old one whether a unit
      // was open.
      const bool complete = finish();
      state_ = State::Before;
      if (complete) return true;
    } else {
      const auto* zero = static_cast<const u8*>(std::memchr(chunk.data(), 0, chunk.size()));
      const size_t run = zero ? zero - chunk.data() : chunk.size();
      // Bytes before the first start code belong to no unit and are skipped.
      if (state_ != State::Outside) append(chunk.first(run), tag);
      zeros_ = 0;
      chunk = chunk.subspan(run);
    }
  }
  return false;
}

bool NalScanner::finish() {
  zeros_ = 0;
  if (std::exchange(state_, State::Outside) != State::Inside) return false;
  // The top bit of the header byte is cleared: 0xE5 becomes 0x65.
  bytes_[kStartCodeBytes] &= ~kForbiddenBit;
  return true;
}

void NalScanner::append(std::span<const u8> bytes, u32 tag) {
  if (std::exchange(state_, State::Inside) == State::Before) {
    bytes_.resize(kStartCodeBytes);
    fault_ = nullptr;
  }
  tag_ = tag;
  if (fault_) return;
  const size_t size = bytes_.size() + zeros_ + bytes.size();
  if (size > kMaxInputBytes) {
    fault_ = kFaultTooLarge;
  } else if (size > bytes_.capacity()) {
    try {
      // Doubling keeps the number of copies low while a unit grows.
      bytes_.reserve(2 * size);
    } catch (const std::bad_alloc&) {
      fault_ = kFaultMemory;
    }
  }
  // After a fault, only what still fits is stored, so neither insert below has to allocate.
  const auto room = [this] { return bytes_.capacity() - bytes_.size(); };
  bytes_.insert(bytes_.end(), std::min(zeros_, room()), 0);
  bytes_.insert(bytes_.end(), bytes.begin(), bytes.begin() + std::min(bytes.size(), room()));
}

}  // namespace h264
