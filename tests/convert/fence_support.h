// Memory between two pages that can't be read, so that a reader who strays ends the test.
#pragma once

#include <sys/mman.h>

#include <cstdlib>

#include "runtime/types.h"

namespace h264 {

class FencedBytes {
 public:
  explicit FencedBytes(size_t at_least) : room_((at_least + kPage - 1) / kPage * kPage) {
    void* const pages = mmap(nullptr, room_ + 2 * kPage, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (pages == MAP_FAILED) std::abort();
    begin_ = static_cast<u8*>(pages) + kPage;
    if (mprotect(begin_, room_, PROT_READ | PROT_WRITE) != 0) std::abort();
  }
  FencedBytes(const FencedBytes&) = delete;
  FencedBytes& operator=(const FencedBytes&) = delete;
  ~FencedBytes() { munmap(begin_ - kPage, room_ + 2 * kPage); }

  u8* begin() const { return begin_; }
  u8* end() const { return begin_ + room_; }

 private:
  static constexpr size_t kPage = 4096;
  const size_t room_;
  u8* begin_;
};

}  // namespace h264
