/*
 * Turns a frame's kind and its distance from earlier key frames and anchors into a role: key,
 * anchor or held B. key_decision asks key_frame_test first and anchor_test when that says no, then
 * moves the GroupCounters and stores the role through set_decision. The counters steer the
 * decisions that follow, so frames must come in counter order, with their kind and cost statistics
 * already settled.
 */
#include "pipeline/inque/decisions.h"

namespace h264 {
namespace {

constexpr i32 kNormal = kind(FrameKind::Normal), kSceneChange = kind(FrameKind::SceneChange),
              kFade = kind(FrameKind::Fade), kFlash = kind(FrameKind::Flash),
              kChapter = kind(FrameKind::Chapter), kChapterIdr = kind(FrameKind::ChapterIdr),
              kAnchor = kind(FrameKind::Anchor), kForcedIdr = kind(FrameKind::ForcedIdr);

// Then an IDR picture comes unasked: order counts and the time since the last buffering period have 32 bits,
// and a frame may last for six fields.
constexpr i64 kLongestSequence = 1 << 28;  // frames

constexpr int kRank[8] = {0, 3, 2, 1, 4, 5, 6, 7};  // by kind

}  // namespace

// Both kinds index the rank table, so they must lie within 0 to 7.
void raise_kind(src_frame_c& frame, i32 new_kind) {
  if (kRank[new_kind] > kRank[frame.record.kind]) frame.record.kind = new_kind;
}

void clear_weak_kind(src_frame_c& frame) {
  i32& k = frame.record.kind;
  if (k == kFade || k == kFlash) k = kNormal;
}

// key_frame_test then no longer sees a cut, yet with adaptive_b anchor_test can still end the run
// of B frames here.
void demote_scene_change(src_frame_c& frame) {
  if (frame.record.kind == kSceneChange) frame.record.kind = kFlash;
}

KeyTest key_frame_test(const src_frame_c& f, i64 last_key, const SourceQueueConfig& c) {
  const i64 counter = f.info.frame_counter, since = counter - last_key;
  const i32 k = f.record.kind;
  if (k == kChapterIdr || k == kForcedIdr) return KeyTest::Idr;
  // Reset puts last_key at minus the interval, so frame 0 already counts as regular.
  const bool regular =
      since == c.idr_interval || (c.idr_on_multiples && c.idr_interval != 0 && counter % c.idr_interval == 0);
  const bool cut =
      c.scene_detection && k == kSceneChange && !f.record.near_key_point && since >= c.min_idr_interval;
  // The host's next key point lies beyond the regular key frame, but no farther than the group is long.
  const bool makes_room =
      c.idr_interval > 0 && c.idr_interval - since < f.chapter_distance && f.chapter_distance <= since;
  // With an interval of 250 and 200 frames since the last key, a key point 100 ahead gives 50 <
  // 100 <= 200 and makes this a key frame; one 30 ahead does not.
  return k == kChapter || regular || cut || makes_room ? KeyTest::Key : KeyTest::No;
}

bool anchor_test(const src_frame_c& f, const GroupCounters& group, const SourceQueueConfig& c) {
  const i64 since = f.info.frame_counter - group.last_anchor;
  const i32 k = f.record.kind;
  // With b_frames at 2, the third frame after an anchor gives 2 - 3 < 0 and becomes the next one.
  if (c.b_frames - since < 0) return true;
  // Leading pictures wait for the first key frame: nothing before it could be referred to.
  if (!c.adaptive_b || group.keys == 0) return false;
  if (k == kAnchor || k == kFlash) return true;
  const i64 distance = c.b_frames > 0 ? f.info.frame_counter - group.last_key : since;
  return k == kFade && c.weighted_pred_mode == 1 && since > 1 && distance > 1;
}

CodingDecision key_decision(src_frame_c& f, GroupCounters& group, const SourceQueueConfig& c) {
  const i64 counter = f.info.frame_counter;
  f.info.number = static_cast<i32>(counter - group.last_idr);
  const bool full = counter - group.last_idr >= kLongestSequence;
  const KeyTest key = full ? KeyTest::Idr : key_frame_test(f, group.last_key, c);
  if (key == KeyTest::No) {
    const bool anchor = anchor_test(f, group, c);
    if (anchor) group.last_anchor = counter;
    set_decision(f, anchor ? CodingDecision::Anchor : CodingDecision::HeldB, false);
  } else {
    // The count includes the IDR itself: at a frequency of 3, two plain key frames follow before
    // the next IDR. Reset starts it at the frequency, which makes the first key frame an IDR.
    const bool idr = key == KeyTest::Idr || group.keys_since_idr == c.idr_frequency;
    group.last_anchor = group.last_key = counter;
    group.keys_since_idr = idr ? 1 : group.keys_since_idr + 1;
    if (idr) group.last_idr = counter;
    ++group.keys;
    set_decision(f, CodingDecision::Key, idr);
  }
  return static_cast<CodingDecision>(f.info.decision);
}

void set_decision(src_frame_c& f, CodingDecision decision, bool idr) {
  f.info.decision = static_cast<i32>(decision);
  f.info.idr = idr;
  if (idr) f.info.number = 0;
  if (decision != CodingDecision::Key) return;
  SourcePicture& p = f.picture;
  p.complexity = p.intra_cost_sum;
  p.intra_mb_count += p.inter_mb_count;
  p.inter_mb_count = p.static_mb_count = 0;
}

}  // namespace h264
