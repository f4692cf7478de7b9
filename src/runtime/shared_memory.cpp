#include "runtime/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

namespace h264 {

static std::string system_name(const char* name) { return std::string("/").append(name); }

bool SharedMemory::open(const char* name) {
  close();
  const int file = shm_open(system_name(name).c_str(), O_RDWR, 0);
  if (file < 0) return false;
  struct stat status;
  if (fstat(file, &status) == 0 && status.st_size > 0) {
    void* view = mmap(nullptr, status.st_size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (view != MAP_FAILED) {
      data_ = static_cast<u8*>(view);
      size_ = status.st_size;
    }
  }
  ::close(file);
  return data_ != nullptr;
}

void SharedMemory::close() {
  if (data_) munmap(data_, size_);
  data_ = nullptr;
  size_ = 0;
}

bool NamedSemaphore::open(const char* name) {
  close();
  sem_t* opened = sem_open(system_name(name).c_str(), 0);
  if (opened != SEM_FAILED) semaphore_ = opened;
  return is_open();
}

void NamedSemaphore::close() {
  if (semaphore_) sem_close(semaphore_);
  semaphore_ = nullptr;
}

void NamedSemaphore::signal() {
  int waiting = 0;
  if (semaphore_ && sem_getvalue(semaphore_, &waiting) == 0 && waiting <= 0) sem_post(semaphore_);
}

}  // namespace h264
