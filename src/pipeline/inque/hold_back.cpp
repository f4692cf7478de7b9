/*
 * Puts held B frames into coding order and keeps the window of references that the look-ahead
 * chooses from. order_held_frames looks up a fixed pattern by group length and marks levels and
 * references. ReferenceWindow holds its frames in the pool until they are pushed out or cleared,
 * and Nearest uses the roles and levels already set on them, so a frame must be marked before it
 * is looked up.
 */
#include "pipeline/inque/hold_back.h"

#include <algorithm>
#include <cstdlib>

namespace h264 {
namespace {

struct HoldBackTriple {
  i8 source;  // place in display order
  i8 level;
  i8 reference;
};

using HoldBackTable = HoldBackTriple[kMaxHeldFrames][kMaxHeldFrames];  // by number of frames; in coding order

// A reference is coded before the neighbours that may use it: five frames go 1, 0, 3, 2, 4, with 1
// and 3 as references. In each row the last entry is also the last frame shown, which
// order_held_frames relies on.
constexpr HoldBackTable kPyramid = {
    {{0, 0, 0}},
    {{0, 1, 1}, {1, 0, 0}},
    {{1, 1, 1}, {0, 0, 0}, {2, 0, 0}},
    {{1, 1, 1}, {0, 0, 0}, {2, 0, 0}, {3, 0, 0}},
    {{1, 1, 1}, {0, 0, 0}, {3, 1, 1}, {2, 0, 0}, {4, 0, 0}},
    {{1, 1, 1}, {0, 0, 0}, {4, 1, 1}, {2, 0, 0}, {3, 0, 0}, {5, 0, 0}},
    {{3, 2, 1}, {1, 1, 1}, {0, 0, 0}, {2, 0, 0}, {5, 1, 1}, {4, 0, 0}, {6, 0, 0}},
};
constexpr HoldBackTable kFlat = {
    {{0, 0, 0}},
    {{0, 1, 1}, {1, 0, 0}},
    {{1, 1, 1}, {0, 0, 0}, {2, 0, 0}},
    {{1, 1, 1}, {0, 0, 0}, {2, 0, 0}, {3, 0, 0}},
    {{2, 1, 1}, {0, 0, 0}, {1, 0, 0}, {3, 0, 0}, {4, 0, 0}},
    {{2, 1, 1}, {0, 0, 0}, {1, 0, 0}, {3, 0, 0}, {4, 0, 0}, {5, 0, 0}},
    {{2, 1, 1}, {0, 0, 0}, {1, 0, 0}, {4, 1, 1}, {3, 0, 0}, {5, 0, 0}, {6, 0, 0}},
};

// Room for the B references of a group, by b_frames.
constexpr i8 kExtraFlat[kMaxHeldFrames + 1] = {1, 0, 0, 1, 1, 1, 1, 2};
// With b_frames at 7 this gives 3, for the references at places 3, 1 and 5, and the window holds 2
// + 3 = 5 frames.
constexpr i8 kExtraPyramid[kMaxHeldFrames + 1] = {2, 0, 0, 1, 1, 2, 2, 3};

void mark(src_frame_c& frame, const HoldBackTriple& t) {
  frame.info.level = t.level;
  if (t.reference) frame.info.reference = 1;
}

}  // namespace

void order_held_frames(HostVector<src_frame_c*>& held, const SourceQueueConfig& c) {
  const int count = static_cast<int>(held.size());
  if (count == 0 || !(c.b_pyramid || c.b_reference)) return;
  // Without adaptive_b a short group still takes the pattern of the full b_frames. The group may
  // hold no more than kMaxHeldFrames, the size of the copy below.
  const int length = std::clamp(c.adaptive_b ? count : std::max(count, c.b_frames), 1, kMaxHeldFrames);
  const HoldBackTriple* row = (c.b_pyramid ? kPyramid : kFlat)[length - 1];
  // One frame short still works, since just the row's last entry drops out: six frames in the row
  // for seven go 3, 1, 0, 2, 5, 4. With fewer, an entry could name a place that does not exist.
  if (count < length - 1) {
    // Too few for the row's order: they stay as they are shown, each with the role of its place.
    for (int i = 0; i < length; ++i)
      if (row[i].source < count) mark(*held[row[i].source], row[i]);
    return;
  }
  src_frame_c* shown[kMaxHeldFrames];
  std::copy(held.begin(), held.end(), shown);
  for (int i = 0; i < count; ++i) {
    held[i] = shown[row[i].source];
    mark(*held[i], row[i]);
  }
}

void ReferenceWindow::Init(const SourceQueueConfig& config, FramePool& pool) {
  config_ = &config;
  pool_ = &pool;
  const int b = std::clamp(config.b_frames, 0, kMaxHeldFrames);
  const int extra = config.b_pyramid ? kExtraPyramid[b] : config.b_reference ? kExtraFlat[b] : 0;
  capacity_ = std::min(2 + extra, kMaxFrames);
  frames_.clear();
  frames_.reserve(capacity_);
}

void ReferenceWindow::Add(src_frame_c& frame) {
  if (frame.info.number == 0) Clear();
  // Dropping the oldest before adding keeps the list within the capacity that Init reserved.
  if (static_cast<int>(frames_.size()) == capacity_) {
    pool_->LetGo(*frames_.front());
    frames_.erase(frames_.begin());
  }
  pool_->Hold(frame);
  frames_.push_back(&frame);
}

void ReferenceWindow::Clear() {
  for (src_frame_c* frame : frames_) pool_->LetGo(*frame);
  frames_.clear();
}

src_frame_c* ReferenceWindow::Nearest(const src_frame_c& f, bool future) const {
  constexpr i32 kB = static_cast<i32>(CodingDecision::HeldB);
  const bool is_b = f.info.decision == kB;
  src_frame_c* nearest = nullptr;
  i32 nearest_distance = 0;
  for (src_frame_c* w : frames_) {
    if (config_->b_pyramid && !is_b && w->info.decision > f.info.decision) continue;
    // A B frame may use another B frame only from a higher level: level 0 can use level 1, but two
    // frames of level 1 cannot use each other.
    if (is_b && (config_->b_pyramid || config_->b_reference) && w->info.decision == kB &&
        w->info.level <= f.info.level)
      continue;
    const i32 ahead = static_cast<i32>(w->info.frame_counter - f.info.frame_counter);
    // Skips the frame itself and the wrong direction. For frame 10 and a window of 4, 8 and 12,
    // the past gives 8 and the future 12.
    if (ahead == 0 || (ahead > 0) != future || (!future && w->info.frame_counter < 0)) continue;
    const i32 distance = std::abs(ahead);
    if (!nearest || distance < nearest_distance) {
      nearest = w;
      nearest_distance = distance;
    }
  }
  return nearest;
}

}  // namespace h264
