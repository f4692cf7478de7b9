/*
 * Moves the stored bytes into a buffer at least twice as large, or sets failed_ and keeps the old.
 */
#include "syntax/bitstream/bit_writer.h"

#include <algorithm>

namespace h264 {

bool BitWriter::grow(size_t n) {
  AlignedBuffer<u8> larger;
  if (failed_ || !larger.allocate(std::max(2 * buffer_.size(), stored_ + n + 2 * kSlack), allocator_)) {
    failed_ = true;
    return false;
  }
  std::copy_n(buffer_.data(), stored_, larger.data());
  buffer_.swap(larger);
  return true;
}

}  // namespace h264
