/*
 * Hands a record of each coded picture to a monitoring process through shared memory. Opening
 * checks the sizes that the monitor wrote into the header before anything is stored. Publishing
 * writes the record and the running totals first and raises the published count last, with release
 * order, so a reader that acquires the count also sees the data. It then signals the semaphore and
 * waits while the monitor holds the pause word.
 */
#include "settings/quality_monitor.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <thread>

namespace h264 {
namespace {

// Words of the block's header.
constexpr int kTotalSize = 0, kCapacity = 1, kPause = 2, kRecordSize = 3;  // written by the monitor
constexpr int kPublished = 16, kTypeCount = 17, kTypeAverage = 20, kWidth = 23, kHeight = 24;
constexpr size_t kHeaderSize = 128;

}  // namespace

bool PsnrMonitorChannel::open(const PictureFormat& format, bool interlaced) {
  close();
  if (!memory_.open(name_.c_str()) || memory_.size() < kHeaderSize) {
    close();
    return false;
  }
  capacity_ = word(kCapacity);
  // Computed in 64 bits, so that a huge capacity from the other process can't wrap around and pass
  // the size test.
  const u64 needed = kHeaderSize + u64{sizeof(MonitorRecord)} * capacity_;
  if (word(kRecordSize) != sizeof(MonitorRecord) || word(kTotalSize) < needed || memory_.size() < needed ||
      !event_.open((name_ + "Event").c_str())) {
    close();
    return false;
  }
  // Interlaced heights round up to 32 rows: 720 becomes 736, but stays 720 when progressive.
  const u32 row = interlaced ? 32 : 16;
  published_ = 0;
  word(kPublished) = 0;
  word(kWidth) = (static_cast<u32>(format.Width) + 15) / 16 * 16;
  word(kHeight) = (static_cast<u32>(format.Height) + row - 1) / row * row;
  return true;
}

void PsnrMonitorChannel::close() {
  event_.close();
  memory_.close();
  capacity_ = 0;
}

bool PsnrMonitorChannel::paused() const {
  return std::atomic_ref<u32>(word(kPause)).load(std::memory_order_acquire) != 0;
}

void PsnrMonitorChannel::publish(const MonitorRecord& record, const std::function<bool()>& stopped) {
  if (!is_open()) return;
  if (published_ == 0)
    for (int type = 0; type < 3; ++type)
      word(kTypeCount + type) = word(kTypeAverage + type) = pictures_[type] = bits_[type] = 0;
  // Records beyond the capacity aren't stored, yet they still count in the totals.
  if (published_ < capacity_)
    std::memcpy(memory_.data() + kHeaderSize + sizeof(record) * published_, &record, sizeof(record));
  if (record.picture_type < 3) {
    // From the sum: a mean of whole bits that follows each picture would sink.
    const int type = record.picture_type;
    bits_[type] += record.bits;
    word(kTypeCount + type) = static_cast<u32>(++pictures_[type]);
    word(kTypeAverage + type) = static_cast<u32>(bits_[type] / pictures_[type]);
  }
  std::atomic_ref<u32>(word(kPublished)).store(++published_, std::memory_order_release);
  event_.signal();

  while (paused() && !stopped()) {
    SharedMemory still_there;
    if (!still_there.open(name_.c_str())) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
}

}  // namespace h264
