// The host thread's way into the queue, from the host's picture to frames in coding order.
#include <algorithm>
#include <cstring>
#include <utility>

#include "h264outvideo/h264outvideo.h"
#include "pipeline/borders.h"
#include "pipeline/inque/scene_change.h"
#include "pipeline/inque/src_queue.h"
#include "pipeline/inque/user_data.h"

namespace h264 {
namespace {

// By pic_struct (Table D-1 of H.264), in fields.
constexpr i32 kDuration[9] = {2, 1, 1, 2, 2, 3, 3, 4, 6};

// 3:2 pulldown: pic_struct by phase, for pulldown modes 1 and 2 and a bottom or top field first.
constexpr u8 kPulldown[2][2][4] = {{{4, 6, 3, 5}, {3, 5, 4, 6}}, {{6, 3, 5, 4}, {5, 4, 6, 3}}};

constexpr i32 kDoubled = 7, kTripled = 8;

bool prefers_weights(const SourcePicture& p) {
  return p.wref_cost_sum < p.ref_cost_sum || p.wref_best_sum < p.ref_best_sum;
}

// What the analysis found may mean something else for a P picture.
void settle_anchor_kind(src_frame_c& f, const SourceQueueConfig& config) {
  SourcePicture& p = f.picture;
  if (f.record.kind == kind(FrameKind::Fade) && config.weighted_pred_mode == 2) {
    clear_weak_kind(f);
    p.complexity = std::min(p.ref_cost_sum, p.intra_cost_sum);
  } else if (f.record.kind == kind(FrameKind::Flash) && prefers_weights(p)) {
    clear_weak_kind(f);
    raise_kind(f, kind(FrameKind::Fade));
  }
}

}  // namespace

int src_queue_c::PutFrame(const FrameDescriptor& d) {
  src_frame_c* frame = pool_.TakeFree();
  if (!frame) return -1;
  frame->Reset();
  int result = d.precoded ? TakePrecodedUnit(*frame, d) : importer_.Import(frame->picture, d);
  if (result == 0 && !TakeUserData(*frame, d)) result = -1;
  if (result != 0) {
    pool_.LetGo(*frame);  // no number and no time was given to it
    return result;
  }
  Fill(*frame, d);
  {
    std::lock_guard lock(mutex_);
    ++accepted_;
  }

  if (d.precoded) {
    if (pending_) QueueFrame(*AdvanceWindow(nullptr));
    QueueFrame(*frame);
    return 0;
  }
  frame->has_picture = true;
  pad_source_borders(frame->picture.planes, config_.luma, config_.chroma, config_.deep());
  masking_.ComputeRows(frame->picture);
  if (config_.scene_detection) frame = AdvanceWindow(frame);
  if (frame) QueueFrame(*frame);
  return 0;
}

i32 src_queue_c::PicStructForFrame(i32 host_pic_struct) const {
  // By the clock, for frames are numbered anew behind a flush.
  const i64 two_frames = config_.pulldown_mode < 4 ? 5 : 10;  // in fields
  const i64 time = cadence_start_ + presentation_clock_;
  const i64 phase =
      (2 * time + two_frames / 2) / two_frames - (config_.leading_pictures ? config_.b_frames : 0);
  switch (config_.pulldown_mode) {
    case 1:
    case 2:
      return kPulldown[config_.pulldown_mode - 1][config_.top_field_first][phase & 3];
    case 4:
      return phase & 1 ? kTripled : kDoubled;
    case 5:
      return phase & 1 ? kDoubled : kTripled;
    case 6:
      return std::clamp(host_pic_struct, 0, 8);
    case 7:
      return kDoubled;
    case 8:
      return kTripled;
    default:
      return config_.interlace_mode == 0 ? 0 : config_.top_field_first ? 3 : 4;
  }
}

void src_queue_c::Fill(src_frame_c& f, const FrameDescriptor& d) {
  f.info.frame_counter = frame_counter_;
  f.info.pic_struct = PicStructForFrame(d.pic_struct);
  f.info.duration = kDuration[f.info.pic_struct];
  f.info.presentation_time = presentation_clock_;
  ++frame_counter_;
  presentation_clock_ += f.info.duration;

  f.record.kind = kind(d.forced_code);
  f.record.near_key_point = d.near_chapter;
  f.chapter_distance = d.chapter_distance;
  f.time_base = last_time_base_ = d.field_offset;
  f.preview[0] = d.preview_source;
  f.preview[1] = d.preview_recon;
  if (d.user_info && d.user_info_size > 0) {
    f.user_info_size = std::min<i32>(d.user_info_size, sizeof f.user_info);
    std::memcpy(f.user_info, d.user_info, f.user_info_size);
  }
}

// False without memory. What is for the next IDR picture stays with the frame until its turn comes: the one
// before may still become such a picture.
bool src_queue_c::TakeUserData(src_frame_c& f, const FrameDescriptor& d) {
  if (d.frame_user_data) {
    if (copy_user_data_list(f.user_data.own_list, d.frame_user_data, printers_, allocator_) != 0)
      return false;
    d.frame_user_data->state = 0;
    for (const UserDataRecord* r = f.user_data.own_list; r; r = r->next)
      if (parse_vanc_packets(f.user_data.timecode, *r, printers_, allocator_) != 0) return false;
  }
  if (!d.idr_user_data) return true;
  if (copy_user_data_list(f.user_data.key_list, d.idr_user_data, printers_, allocator_) != 0) return false;
  f.brings_key_list = true;
  d.idr_user_data->state = 0;
  return true;
}

// The list that the frame brings takes the place of the one that waits for an IDR picture.
void src_queue_c::AwaitIdr(src_frame_c& f) {
  if (!std::exchange(f.brings_key_list, false)) return;
  free_user_data_list(pending_user_data_, allocator_);
  pending_user_data_ = std::exchange(f.user_data.key_list, nullptr);
}

int src_queue_c::TakePrecodedUnit(src_frame_c& f, const FrameDescriptor& d) {
  const ReencodeSideInfo* info = d.side_info;
  if (!info || !info->data || !info->size || info->size > 0x7fffffff) return -1;
  PrecodedUnit& unit = f.precoded;
  const i32 size = static_cast<i32>(info->size);
  if (unit.capacity < size) {
    aligned_free64(unit.data, allocator_.free);
    unit.data = static_cast<u8*>(aligned_alloc64(size, allocator_.alloc));
    unit.capacity = unit.data ? size : 0;
    if (!unit.data) return -1;
  }
  std::memcpy(unit.data, info->data, size);
  unit.size = size;
  return 0;
}

// Every frame waits for its successor and is compared with it. Takes the new one in, or null at the end, and
// returns the one whose turn it is, if any.
src_frame_c* src_queue_c::AdvanceWindow(src_frame_c* next) {
  src_frame_c* current = pending_;
  pending_ = next;
  if (!current) {
    SourcePicture& p = next->picture;
    analyser_.AnalyseFrame(*next, nullptr, false);
    p.saved_intra_mb_count = p.intra_mb_count;
    p.saved_inter_mb_count = p.inter_mb_count;
    return nullptr;
  }
  if (next) scene_change_test(analyser_, *next, *current, previous_);
  if (previous_) pool_.LetGo(*previous_);
  previous_ = next ? current : nullptr;
  if (previous_) pool_.Hold(*previous_);
  clear_analysis(*current);
  return current;
}

// Gives the frame its role. It waits as a B frame, or it goes out with those that waited for it.
void src_queue_c::QueueFrame(src_frame_c& f) {
  if (f.has_picture) {
    f.InvalidateCosts();
    set_decision(f, CodingDecision::HeldB, false);  // what it is compared with, until its role is known
    raise_kind(
        f, kind(analyser_.AnalyseFrame(f, references_.Nearest(f, false), config_.weighted_pred_mode > 0)));
  } else {
    // A finished unit is an intra picture. Nothing can be predicted from it, so B frames end before it, those
    // too that would lead a key frame of our own.
    CloseGroup(true);
    raise_kind(f, kind(config_.b_frames ? FrameKind::ChapterIdr : FrameKind::Chapter));
  }
  AwaitIdr(f);

  const CodingDecision decision = key_decision(f, counters_, config_);
  if (decision == CodingDecision::HeldB) {
    held_.push_back(&f);
    return;
  }
  if (decision == CodingDecision::Anchor) settle_anchor_kind(f, config_);
  if (f.info.idr) CloseGroup(false);
  InsertFrame(f);
  if (config_.synchronous) WaitUntilIdle();
}

// Deals with the B frames that a new IDR picture or the end of the stream leaves without an anchor.
void src_queue_c::CloseGroup(bool end_of_stream) {
  if (held_.empty()) return;
  const int count = static_cast<int>(held_.size());
  if (config_.leading_pictures && !end_of_stream) {
    for (int i = 0; i < count; ++i) held_[i]->info.number = i - count;
    return;
  }
  src_frame_c& last = *held_.back();
  held_.pop_back();
  // A stream of leading pictures alone: the last one becomes its start.
  const bool key = config_.leading_pictures && last.info.frame_counter - counters_.last_key + 1 >=
                                                   config_.idr_interval - config_.b_frames + 1;
  set_decision(last, key ? CodingDecision::Key : CodingDecision::Anchor,
               key && counters_.keys_since_idr == config_.idr_frequency);
  last.group_end = 1;
  for (int i = 0; i < count - 1; ++i) held_[i]->info.number = last.info.number - (count - 1 - i);
  InsertFrame(last);
}

void src_queue_c::BeginSequence(src_frame_c& idr) {
  if (config_.mark_end_of_sequence) {
    std::lock_guard lock(mutex_);
    if (queued_ > 0)
      ring_[(read_ + queued_ - 1) % ring_.size()]->picture.end_of_sequence = 1;
    else if (taken_ > 0)  // a synchronous host, or a flush
      idr.picture.end_before = 1;
  }
  // A finished unit has no room for it.
  if (idr.has_picture) idr.user_data.key_list = std::exchange(pending_user_data_, nullptr);
}

// Sends an anchor or key frame out, and behind it the B frames that waited for it.
void src_queue_c::InsertFrame(src_frame_c& f) {
  if (f.info.idr) BeginSequence(f);
  f.info.reference = 1;
  SetTiming(f);
  if (f.has_picture)
    references_.Add(f);
  else
    references_.Clear();
  group_.assign(1, &f);

  order_held_frames(held_, config_);
  const bool has_b_references = (config_.b_reference || config_.b_pyramid) && config_.b_frames > 2;
  for (src_frame_c* b : held_) {
    // The references have changed since the frame was measured.
    const bool behind_reference =
        (group_.size() > 1 && b->info.level == 0) || (config_.b_frames == 7 && b->info.level == 1);
    if (has_b_references && behind_reference) AnalyseHeldFrame(*b, false);
    AnalyseHeldFrame(*b, true);
    SetTiming(*b);
    if (b->info.reference) references_.Add(*b);
    group_.push_back(b);
  }
  held_.clear();
  Publish(group_.data(), group_.size());
}

// Measures a B frame against another reference and keeps the better costs.
void src_queue_c::AnalyseHeldFrame(src_frame_c& f, bool future) {
  SourcePicture& p = f.picture;
  if (f.record.kind == kind(FrameKind::Fade) && config_.weighted_pred_mode < 2) {
    clear_weak_kind(f);
    p.complexity = std::min(p.intra_cost_sum, p.ref_cost_sum);
  }
  constexpr i32 SourcePicture::*kKept[] = {&SourcePicture::complexity, &SourcePicture::ref_cost_sum,
                                           &SourcePicture::wref_cost_sum, &SourcePicture::ref_best_sum,
                                           &SourcePicture::wref_best_sum};
  const SourcePicture old = p;
  p.intra_cost_sum = p.ref_cost_sum = p.wref_cost_sum = p.ref_best_sum = p.wref_best_sum = 0;

  const bool weighted = config_.weighted_pred_mode > 1;
  FrameKind verdict = analyser_.AnalyseFrame(f, references_.Nearest(f, future), weighted);
  if (verdict == FrameKind::Flash) verdict = FrameKind::Normal;
  if (f.record.kind == kind(FrameKind::Flash)) clear_weak_kind(f);
  if (f.record.kind != kind(verdict) && p.complexity < old.complexity) {
    clear_weak_kind(f);
    raise_kind(f, kind(verdict));
  }
  for (const auto member : kKept) p.*member = std::min(p.*member, old.*member);
  if (weighted && prefers_weights(p)) {
    clear_weak_kind(f);
    raise_kind(f, kind(FrameKind::Fade));
  }
}

// To be called in coding order.
void src_queue_c::SetTiming(src_frame_c& f) {
  f.record.decode_time = decode_clock_;
  f.record.output_delay =
      std::max(static_cast<i32>(f.info.presentation_time - decode_clock_) + pulldown_delay_, 0);
  decode_clock_ += f.info.duration;
}

}  // namespace h264
