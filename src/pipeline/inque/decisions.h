// Which frames become key frames and anchors, and which wait as B frames.
#pragma once

#include "pipeline/inque/src_frame.h"

namespace h264 {

constexpr i32 kind(FrameKind k) { return static_cast<i32>(k); }

// The frame's kind becomes the new one when that ranks higher.
void raise_kind(src_frame_c& frame, i32 new_kind);
void clear_weak_kind(src_frame_c& frame);      // a fade or a flash becomes nothing special
void demote_scene_change(src_frame_c& frame);  // a scene change becomes a flash

// Where the last frames of each sort stood, by frame counter.
struct GroupCounters {
  i64 last_key = 0, last_anchor = 0, last_idr = 0;
  i32 keys_since_idr = 0;
  i32 keys = 0;  // since the session began or was drained

  void Reset(const SourceQueueConfig& config) {
    *this = {-config.idr_interval, 0, 0, config.idr_frequency, 0};
  }
};

enum class KeyTest { No, Key, Idr };
KeyTest key_frame_test(const src_frame_c& frame, i64 last_key, const SourceQueueConfig& config);
bool anchor_test(const src_frame_c& frame, const GroupCounters& group, const SourceQueueConfig& config);

// Decides the frame's role, stores it and moves the counters.
CodingDecision key_decision(src_frame_c& frame, GroupCounters& group, const SourceQueueConfig& config);

// Stores a role. A key frame's statistics become those of an intra picture.
void set_decision(src_frame_c& frame, CodingDecision decision, bool idr);

}  // namespace h264
