#include "runtime/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string>

namespace h264 {

static std::string system_name(const char* name) { return std::string("/").append(name); }

// A page that the system has no room for would end the process at the first access. Not posix_fallocate():
// where a file system can't allocate, that writes into the block while others do.
static bool allocate(int file, off_t size) {
  int result;
  do {
    result = fallocate(file, 0, 0, size);
  } while (result != 0 && errno == EINTR);
  return result == 0 || errno == EOPNOTSUPP;
}

bool SharedMemory::open(const char* name) {
  close();
  // Anybody may make a block of this name, and with it stop this process or end it. A lease on the file would
  // hold up a blocking open.
  const int file = shm_open(system_name(name).c_str(), O_RDWR | O_NONBLOCK, 0);
  if (file < 0) return false;
  struct stat status;
  if (fstat(file, &status) == 0 && (status.st_uid == geteuid() || status.st_uid == 0) && status.st_size > 0 &&
      allocate(file, status.st_size)) {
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
  // sem_open() takes any file, also a stranger's or an empty one. Its name is told in sem_overview(7).
  SharedMemory file;
  if (!file.open(std::string("sem.").append(name).c_str()) || file.size() < sizeof(sem_t)) return false;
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
