// Where the encoding side takes its frames from: the input queue, as far as CEncQueue needs it. Called by the
// encoding thread while the host thread puts frames in and drains.
#pragma once

#include <vector>

#include "records/picture.h"
#include "records/source_frame.h"

namespace h264 {

class FrameSource {
 public:
  virtual ~FrameSource() = default;

  // The next frame in coding order. Blocks until the look-ahead frames behind it are there; during a drain
  // fewer are enough, and null comes back at once when no frame is left. Null too after an abort.
  // `following` takes a snapshot of exactly the look-ahead depth, in coding order; fewer entries mean that
  // the stream ends with them.
  virtual SourceFrameData* GetFrame(std::vector<LookaheadEntry>& following) = 0;
  virtual i32 LookaheadDepth() const = 0;

  // The frame is coded and delivered. A drain ends, and a synchronous put-frame returns, only now.
  virtual void ReturnFrame(SourceFrameData* frame) = 0;

  // Frames accepted and not handed out yet.
  virtual int PendingCount() = 0;
};

}  // namespace h264
