/*
 * Cuts a byte stream into NAL units and prepares a payload for bitwise reading. Both jobs use one
 * search for two zero bytes with a given third behind them: 1 ends a start code, 3 is an emulation
 * prevention byte. next_nal_unit returns a view into the stream, while attach makes a copy.
 */
#include "syntax/bitstream/rbsp_reader.h"

#include <algorithm>

namespace h264 {
namespace {

// Where the first 00 00 `last` has its third byte; the size when there is none.
size_t find_behind_two_zeroes(std::span<const u8> bytes, u8 last) {
  for (size_t at = 2; at < bytes.size(); ++at) {
    const void* found = std::memchr(&bytes[at], last, bytes.size() - at);
    if (!found) break;
    at = static_cast<size_t>(static_cast<const u8*>(found) - bytes.data());
    if (bytes[at - 1] == 0 && bytes[at - 2] == 0) return at;
  }
  return bytes.size();
}

}  // namespace

std::span<const u8> next_nal_unit(std::span<const u8>& stream) {
  const size_t start = find_behind_two_zeroes(stream, 1);
  if (start == stream.size()) return stream = {};
  const std::span<const u8> rest = stream.subspan(start + 1);
  const size_t next = find_behind_two_zeroes(rest, 1);
  // The next start code's 00 00 stays in the stream for the next call.
  const size_t size = next == rest.size() ? next : next - 2;
  stream = rest.subspan(size);
  return rest.first(size);
}

void RbspReader::attach(std::span<const u8> payload) {
  if (const size_t room = payload.size() + 1 + kPadding; bytes_.size() < room) bytes_.resize(room);
  size_t size = 0;
  while (!payload.empty()) {
    const size_t run = find_behind_two_zeroes(payload, 3);
    std::memcpy(&bytes_[size], payload.data(), run);
    size += run;
    payload = payload.subspan(std::min(run + 1, payload.size()));
  }
  std::memset(&bytes_[size], 0, 1 + kPadding);
  while (size && bytes_[size - 1] == 0) --size;
  // Bit position of the stop bit: 3 bytes ending in 0x90 give 24 - 1 - 4 = 19.
  end_ = size ? 8 * size - 1 - static_cast<size_t>(std::countr_zero(bytes_[size - 1])) : 0;
  position_ = 0;
  ok_ = true;
}

}  // namespace h264
