#include <dlfcn.h>
#include <fcntl.h>
#include <gnu/libc-version.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <chrono>
#include <cmath>
#include <filesystem>
#include <thread>

#include "runtime/clock.h"
#include "runtime/module.h"
#include "runtime/shared_memory.h"

namespace h264 {
namespace {

TEST(Clock, CountsMicroseconds) {
  for (bool precise : {false, true}) {
    const i64 start = read_time_counter(precise);
    std::this_thread::sleep_for(std::chrono::milliseconds(60));
    const i64 ms = counter_to_ms(read_time_counter(precise) - start);
    EXPECT_GE(ms, 40);
    EXPECT_LT(ms, 5000);
  }
  EXPECT_EQ(counter_to_ms(2999), 2);
}

TEST(Modules, LoadFindAndFail) {
  EXPECT_EQ(module_folder(), std::filesystem::canonical("/proc/self/exe").parent_path().string() + "/");

  // Any shared library will do: the C library, found by a function that no sanitizer replaces.
  Dl_info info{};
  ASSERT_NE(dladdr(reinterpret_cast<void*>(&gnu_get_libc_version), &info), 0);
  const std::string file = info.dli_fname;
  const size_t dot = file.find(".so");
  ModuleLoader module;
  EXPECT_TRUE(module.Load(file.substr(0, dot), file.c_str() + dot + 1)) << module.message();
  EXPECT_EQ(module.path(), file);
  EXPECT_NE(module.GetSymbol("puts"), nullptr);
  EXPECT_EQ(module.GetSymbol("no_such_entry"), nullptr);
  EXPECT_NE(module.message().find("no_such_entry"), std::string::npos);

  EXPECT_FALSE(module.Load(module_folder() + "no_such_module"));
  EXPECT_FALSE(module.loaded());
  EXPECT_EQ(module.path(), "");
  EXPECT_NE(module.message().find("no_such_module.so"), std::string::npos);
  EXPECT_EQ(module.GetSymbol("puts"), nullptr);
}

TEST(SharedWithOthers, MemoryAndSignal) {
  const std::string name = "h264_test_" + std::to_string(getpid());
  SharedMemory memory;
  NamedSemaphore signal;
  EXPECT_FALSE(memory.open(name.c_str()));
  EXPECT_FALSE(signal.open(name.c_str()));

  const int file = shm_open(("/" + name).c_str(), O_RDWR | O_CREAT | O_EXCL, 0600);
  ASSERT_GE(file, 0);
  ASSERT_EQ(ftruncate(file, 160), 0);
  sem_t* other = sem_open(("/" + name).c_str(), O_CREAT | O_EXCL, 0600, 0);
  ASSERT_NE(other, SEM_FAILED);

  ASSERT_TRUE(memory.open(name.c_str()));
  ASSERT_EQ(memory.size(), 160u);
  memory.data()[159] = 42;
  u8 seen = 0;
  EXPECT_EQ(pread(file, &seen, 1, 159), 1);
  EXPECT_EQ(seen, 42);

  ASSERT_TRUE(signal.open(name.c_str()));
  signal.signal();
  signal.signal();
  EXPECT_EQ(sem_trywait(other), 0);
  EXPECT_NE(sem_trywait(other), 0);

  close(file);
  shm_unlink(("/" + name).c_str());
  sem_close(other);
  sem_unlink(("/" + name).c_str());
}

}  // namespace
}  // namespace h264
