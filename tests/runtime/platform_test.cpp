#include <dlfcn.h>
#include <fcntl.h>
#include <gnu/libc-version.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <chrono>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <cstring>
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
    // Wide bounds allow for a coarse clock and a busy machine, yet catch a wrong unit: nanoseconds
    // would give about 60000.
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
  // The path is cut at ".so" and Load joins it again: "/lib/libc.so.6" goes in as "/lib/libc" and
  // "so.6".
  EXPECT_TRUE(module.Load(file.substr(0, dot), file.c_str() + dot + 1)) << module.message();
  EXPECT_EQ(module.path(), file);
  EXPECT_NE(module.GetSymbol("puts"), nullptr);
  EXPECT_EQ(module.GetSymbol("no_such_entry"), nullptr);
  EXPECT_NE(module.message().find("no_such_entry"), std::string::npos);

  // A failed Load also lets go of the library loaded before, so even "puts" is no longer found.
  EXPECT_FALSE(module.Load(module_folder() + "no_such_module"));
  EXPECT_FALSE(module.loaded());
  EXPECT_EQ(module.path(), "");
  EXPECT_NE(module.message().find("no_such_module.so"), std::string::npos);
  EXPECT_EQ(module.GetSymbol("puts"), nullptr);
}

// Registered first, so it runs behind all destructors: as those of a host that has opened the library late.
const char* g_folder = nullptr;
__attribute__((constructor(101))) void ask_at_the_end() {
  std::atexit([] {
    // In ordinary runs g_folder is null and nothing is checked. _exit, because calling exit again
    // from a handler is undefined.
    if (g_folder && module_folder() != g_folder) _exit(1);
  });
}
TEST(Modules, FolderIsKnownToTheEnd) {
  // The statement runs in a child process, so g_folder stays null in the parent. The copy from
  // strdup is never freed and outlives all destructors.
  EXPECT_EXIT((g_folder = strdup(module_folder().c_str()), std::exit(0)), testing::ExitedWithCode(0), "");
}

TEST(SharedWithOthers, MemoryAndSignal) {
  const std::string name = "h264_test_" + std::to_string(getpid());
  SharedMemory memory;
  NamedSemaphore signal;
  // Opening must not create anything: both fail until the other side has made the objects.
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
  // Reading the last byte through the file shows that the mapping is shared and reaches its full
  // size.
  EXPECT_EQ(pread(file, &seen, 1, 159), 1);
  EXPECT_EQ(seen, 42);

  ASSERT_TRUE(signal.open(name.c_str()));
  signal.signal();
  // Signals do not add up: the second finds the first still waiting, so the other side gets
  // through just once.
  signal.signal();
  EXPECT_EQ(sem_trywait(other), 0);
  EXPECT_NE(sem_trywait(other), 0);

  close(file);
  shm_unlink(("/" + name).c_str());
  sem_close(other);
  sem_unlink(("/" + name).c_str());
}

// Any user may make the files first.
TEST(SharedWithOthers, ThatCouldHurtStayClosed) {
  const std::string name = "h264_hurt_" + std::to_string(getpid());
  // Where the C library on Linux keeps shared memory and named semaphores.
  const std::string paths[] = {"/dev/shm/" + name, "/dev/shm/sem." + name};
  SharedMemory memory;
  NamedSemaphore signal;
  // One bit for each object: 1 is the memory, 2 the semaphore, 3 both.
  const auto opened = [&] { return memory.open(name.c_str()) + 2 * signal.open(name.c_str()); };
  const auto resize = [&](off_t size) {
    for (const std::string& path : paths) ASSERT_EQ(truncate(path.c_str(), size), 0);
  };

  for (const std::string& path : paths) close(open(path.c_str(), O_WRONLY | O_CREAT, 0600));
  EXPECT_EQ(opened(), 0) << "empty";
  struct statvfs system;
  ASSERT_EQ(statvfs("/dev/shm", &system), 0);
  // A file system without a size limit reports 0 blocks, and then no size is too large.
  if (system.f_blocks > 0) {
    // truncate makes a sparse file, so this takes no room, but touching such a mapping could end
    // in SIGBUS.
    resize((system.f_blocks + 1) * system.f_frsize);
    EXPECT_EQ(opened(), 0) << "more than the system has room for";
  }
  resize(sizeof(sem_t));
  EXPECT_EQ(opened(), 3);
  // A read lease is refused while anyone has the file open for writing, so both must be closed
  // first.
  memory.close();
  signal.close();

  int leases[2];
  for (int i = 0; i < 2; ++i) {
    leases[i] = open(paths[i].c_str(), O_RDONLY);
    ASSERT_EQ(fcntl(leases[i], F_SETSIG, SIGURG), 0);  // ignored, unlike SIGIO
    ASSERT_EQ(fcntl(leases[i], F_SETLEASE, F_RDLCK), 0);
  }
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(opened(), 0) << "held by a lease";
  // A blocking open would wait until the holder gives way or the kernel breaks the lease.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
  for (int lease : leases) close(lease);

  if (chown(paths[0].c_str(), 1, 1) == 0 && chown(paths[1].c_str(), 1, 1) == 0) {  // only root may
    // Root passes the permission bits anyway, so the refusal has to come from a look at the owner.
    EXPECT_EQ(opened(), 0) << "another user's";
  }
  for (const std::string& path : paths) unlink(path.c_str());
}

}  // namespace
}  // namespace h264
