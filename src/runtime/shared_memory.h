// Named memory and a named semaphore that another process has made. Only those of this process's user or of
// root are opened: any other user could harm the process through them.
#pragma once

#include <semaphore.h>

#include "runtime/types.h"

namespace h264 {

class SharedMemory {
 public:
  SharedMemory() = default;
  SharedMemory(const SharedMemory&) = delete;
  SharedMemory& operator=(const SharedMemory&) = delete;
  ~SharedMemory() { close(); }

  // Maps the whole block for reading and writing; `name` has no slash. False when there is none.
  bool open(const char* name);
  void close();

  u8* data() const { return data_; }
  size_t size() const { return size_; }  // what is really there, whatever the block says about itself

 private:
  u8* data_ = nullptr;
  size_t size_ = 0;
};

class NamedSemaphore {
 public:
  NamedSemaphore() = default;
  NamedSemaphore(const NamedSemaphore&) = delete;
  NamedSemaphore& operator=(const NamedSemaphore&) = delete;
  ~NamedSemaphore() { close(); }

  bool open(const char* name);  // false when there is none
  void close();
  bool is_open() const { return semaphore_ != nullptr; }

  // Wakes the other process. Signals that it hasn't taken yet count as one.
  void signal();

 private:
  sem_t* semaphore_ = nullptr;
};

}  // namespace h264
