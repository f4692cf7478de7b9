// A channel to another process that watches the quality of the coded pictures. That process makes the shared
// memory "PsnrQuality" and the semaphore "PsnrQualityEvent"; without them the channel stays closed.
#pragma once

#include <functional>
#include <string>
#include <utility>

#include "runtime/shared_memory.h"
#include "settings/enc_settings.h"

namespace h264 {

struct MonitorRecord {
  float psnr[3];  // Y, Cb, Cr
  u32 bits;       // of the access unit
  u32 frame_statistic;
  u32 buffer_fullness;  // before the picture
  u32 reserved;
  u8 frame_byte;    // of the frame's analysis
  u8 picture_type;  // 0 I, 1 P, 2 B; 3, a reference B picture, isn't counted
  u8 qp;
  u8 reserved_byte;
};
static_assert(sizeof(MonitorRecord) == 32);

class PsnrMonitorChannel {
 public:
  // Another name is for tests, which run side by side with encoders.
  explicit PsnrMonitorChannel(std::string name = "PsnrQuality") : name_(std::move(name)) {}

  // True when a monitor is there. The encoder then has to compute the PSNR (bit 0 of CalcQuality).
  bool open(const PictureFormat& format, bool interlaced);
  void close();
  bool is_open() const { return event_.is_open(); }

  // Hands over a picture. The monitor may then pause the encoder: until it lets go, goes away, or `stopped`.
  void publish(const MonitorRecord& record, const std::function<bool()>& stopped);

 private:
  u32& word(int n) const { return reinterpret_cast<u32*>(memory_.data())[n]; }
  bool paused() const;

  const std::string name_;  // of the memory; the semaphore's ends in "Event"
  SharedMemory memory_;
  NamedSemaphore event_;
  u32 capacity_ = 0;  // records; the block's own word may change under us
  u32 published_ = 0;
  u64 pictures_[3] = {}, bits_[3] = {};  // by picture type
};

}  // namespace h264
