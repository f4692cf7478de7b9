/*
 * Plays the other process of the quality monitor: it creates the shared memory block and the named
 * semaphore, fills in the header, and looks at what PsnrMonitorChannel writes there. Both objects
 * must exist before a test opens the channel, which knows them only by the name it was built with.
 * Pictures then go in through publish, and the tests read counters, averages and records straight
 * from the mapped words.
 */
#include "settings/quality_monitor.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <thread>

namespace h264 {
namespace {

// A name of its own for each test process.
const std::string kName = "PsnrQuality" + std::to_string(getpid());
const std::string kMemory = "/" + kName;
const std::string kEvent = kMemory + "Event";

// The other process: a block for two records.
class Monitor : public ::testing::Test {
 protected:
  // A header of 128 bytes and two records of 32 bytes make 192, so the records begin at word 32.
  static constexpr size_t kSize = 128 + 2 * 32;

  void SetUp() override {
    // With O_EXCL a block left under the same name is an error instead of being reused with old
    // counters.
    const int file = shm_open(kMemory.c_str(), O_RDWR | O_CREAT | O_EXCL, 0600);
    ASSERT_GE(file, 0);
    ASSERT_EQ(ftruncate(file, kSize), 0);
    words_ = static_cast<u32*>(mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0));
    // The mapping stays valid after the descriptor is closed.
    close(file);
    ASSERT_NE(words_, MAP_FAILED);
    event_ = sem_open(kEvent.c_str(), O_CREAT, 0600, 0);
    ASSERT_NE(event_, SEM_FAILED);
    words_[0] = kSize;
    words_[1] = 2;
    words_[3] = 32;
    format_.Width = 1920;
    format_.Height = 1080;
  }
  void TearDown() override {
    munmap(words_, kSize);
    sem_close(event_);
    shm_unlink(kMemory.c_str());
    sem_unlink(kEvent.c_str());
  }

  // Asked by publish whether to give up waiting; false means carry on.
  static constexpr auto kRunning = [] { return false; };
  u32* words_ = nullptr;
  sem_t* event_ = nullptr;
  PictureFormat format_;
  PsnrMonitorChannel channel_{kName};
};

TEST_F(Monitor, TakesPicturesAndAverages) {
  ASSERT_TRUE(channel_.open(format_, true));
  EXPECT_EQ(words_[23], 1920u);
  // 1080 is rounded up to whole macroblocks, 68 * 16 = 1088.
  EXPECT_EQ(words_[24], 1088u);
  MonitorRecord record{};
  record.picture_type = 1;
  for (u32 bits : {100u, 200u, 600u}) {
    record.bits = bits;
    channel_.publish(record, kRunning);
  }
  EXPECT_EQ(words_[16], 3u);  // counted, though there was no room for the last
  EXPECT_EQ(words_[18], 3u);
  // (100 + 200 + 600) / 3 = 300, so the third picture enters the average though its record was
  // dropped.
  EXPECT_EQ(words_[21], 300u);
  EXPECT_EQ(words_[32 + 8 + 3], 200u);
  EXPECT_EQ(sem_trywait(event_), 0);
}

TEST_F(Monitor, AveragesHoldForHours) {
  ASSERT_TRUE(channel_.open(format_, true));
  MonitorRecord record{};
  // The sizes add up to 4000000000, more than a signed 32-bit sum can hold.
  for (int i = 0; i < 100000; ++i) {
    record.bits = i % 2 ? 42000 : 38000;
    channel_.publish(record, kRunning);
  }
  EXPECT_EQ(words_[20], 40000u);
}

TEST_F(Monitor, PausesUntilItLetsGoOrGoesAway) {
  ASSERT_TRUE(channel_.open(format_, false));
  // Word 2 is the monitor's request to pause. The first publish waits until the thread clears it,
  // hence the atomic store.
  words_[2] = 1;
  std::thread monitor([&] {
    usleep(20000);
    std::atomic_ref<u32>(words_[2]).store(0);
  });
  channel_.publish({}, kRunning);
  monitor.join();

  words_[2] = 1;
  channel_.publish({}, [] { return true; });
  // Only the name goes away; the fixture's own mapping can still be read below. The pause is still
  // set, so the missing name alone must end the wait.
  shm_unlink(kMemory.c_str());
  channel_.publish({}, kRunning);
  EXPECT_EQ(words_[16], 3u);
}

TEST_F(Monitor, BlockMustHoldWhatItPromises) {
  words_[1] = 0x08000000;  // 32 bits would overflow to 0
  EXPECT_FALSE(channel_.open(format_, false));
  // The false claim of 1000 bytes stays in place up to the last open, which succeeds, so the real
  // 192 bytes decide. Three records would need 128 + 96 = 224, and two of 64 bytes 256.
  words_[1] = 3;
  words_[0] = 1000;
  EXPECT_FALSE(channel_.open(format_, false));
  words_[1] = 2;
  words_[3] = 64;
  EXPECT_FALSE(channel_.open(format_, false));
  words_[3] = 32;
  EXPECT_TRUE(channel_.open(format_, false));
}

}  // namespace
}  // namespace h264
