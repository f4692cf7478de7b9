// The order in which held B frames are coded, and the window of recent references that the look-ahead
// compares frames with.
#pragma once

#include "pipeline/inque/src_frame.h"

namespace h264 {

inline constexpr int kMaxHeldFrames = 7;

// Brings the B frames held before an anchor from display order into coding order, and marks pyramid levels
// and references.
void order_held_frames(HostVector<src_frame_c*>& held, const SourceQueueConfig& config);

class ReferenceWindow {
 public:
  explicit ReferenceWindow(CExtAllacator allocator) : frames_(allocator) {}

  void Init(const SourceQueueConfig& config, FramePool& pool);
  void Add(src_frame_c& frame);  // an IDR picture empties the window first
  void Clear();
  // The reference that lies nearest to the frame in display order, or null.
  src_frame_c* Nearest(const src_frame_c& frame, bool future) const;

 private:
  static constexpr int kMaxFrames = 16;

  const SourceQueueConfig* config_ = nullptr;
  FramePool* pool_ = nullptr;
  int capacity_ = 0;
  HostVector<src_frame_c*> frames_;  // oldest first; each is held in the pool
};

}  // namespace h264
