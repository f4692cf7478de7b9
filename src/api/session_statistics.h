// The figures of a session: the loop counts them, and any thread of the host reads them.
#pragma once

#include <mutex>

#include "records/coded_unit.h"
#include "records/picture.h"
#include "runtime/host.h"
#include "settings/coding_context.h"

namespace h264 {

class SessionStatistics {
 public:
  SessionStatistics(const CodingContext& coding, CExtAllacator allocator)
      : coding_(coding), allocator_(allocator) {}

  void Begin();
  void CountFrames(i64 change);  // that the host has put; -1 for one that was refused after all
  void CountPicture(const EncFrameContext& c, int pictures_at_once);
  void MeasureQuality(const EncFrameContext& c);  // of the picture counted last
  void ChangeClock(double change);                // an old tick in new ones

  EncoderStatistics Get() const;  // times in milliseconds
  u32 frames_coded() const {
    const std::lock_guard lock(mutex_);
    return figures_.frames_coded;
  }
  const PlaneFigures& last_psnr() const { return figures_.last_psnr; }  // for the thread that measures

 private:
  template <class Pel>
  void Measure(const EncFrameContext& c);

  const CodingContext& coding_;
  const CExtAllacator allocator_;
  mutable std::mutex mutex_;
  EncoderStatistics figures_;
  u32 pictures_measured_ = 0;  // fields counted singly; nobody measures pre-coded and compressed pictures
  u64 start_time_ = 0;
  AlignedBuffer<u32> ssim_sums_;
};

}  // namespace h264
