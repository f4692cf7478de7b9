/*
 * Builds, recycles and hands out the queue's frames. A src_frame_c allocates its buffers in Init,
 * and Reset clears the rest for another use. FramePool grows on demand: TakeFree hands out a frame
 * without users and orders spare ones from the workers, or makes one itself when none is free or
 * coming. The mutex guards the list and the counts, but frames are built outside it, so that LetGo
 * needn't wait for an allocation.
 */
#include "pipeline/inque/src_frame.h"

#include <algorithm>

#include "pipeline/inque/user_data.h"

namespace h264 {
namespace {

// The first sample inside the border.
i64 plane_start(const PlaneGeometry& g) { return (i64{g.stride} + 1) * g.padding; }

}  // namespace

int src_frame_c::Init(const SourceQueueConfig& config, CExtAllacator allocator) {
  allocator_ = allocator;
  const size_t mbs = config.mb_count(), bytes = config.deep() ? 2 : 1;
  const PlaneGeometry &luma = config.luma, &chroma = config.chroma;
  // The three planes share one buffer, and the offsets count samples, not bytes. For 4:0:0 the
  // chroma size is 0 and both chroma origins become null.
  const size_t chroma_offset[3] = {0, static_cast<size_t>(luma.buffer_size),
                                   static_cast<size_t>(luma.buffer_size) + chroma.buffer_size};
  if (!samples_.allocate((chroma_offset[2] + chroma.buffer_size) * bytes, allocator)) return 2;
  for (int i = 0; i < 3; ++i) {
    const PlaneGeometry& g = i == 0 ? luma : chroma;
    picture.planes.origin[i] =
        g.buffer_size ? samples_.data() + (chroma_offset[i] + plane_start(g)) * bytes : nullptr;
  }
  if (!activity_.allocate(mbs, allocator) || !tables.cost.allocate(mbs, allocator)) return 2;
  if (config.intra_only && !activity_ratio_.allocate(mbs, allocator)) return 2;
  for (auto& direction : tables.vectors)
    for (auto& table : direction)
      if (!table.allocate(mbs, allocator)) return 2;

  // These point into the configuration, which must therefore stay in place as long as the frame
  // uses them.
  picture.luma = &config.luma;
  picture.chroma = &config.chroma;
  picture.field_pair = config.field_coding;
  picture.activity = activity_.data();
  picture.activity_ratio = activity_ratio_.data();
  Reset();
  return 0;
}

src_frame_c::~src_frame_c() {
  free_user_data_list(user_data.key_list, allocator_);
  free_user_data_list(user_data.own_list, allocator_);
  aligned_free64(user_data.timecode.vanc, allocator_.free);
  aligned_free64(precoded.data, allocator_.free);
}

void src_frame_c::Reset() {
  // Carries over what Init set up. A further field that Init sets in the picture must be copied
  // here too, or Reset loses it.
  SourcePicture clean;
  clean.planes = picture.planes;
  clean.luma = picture.luma;
  clean.chroma = picture.chroma;
  clean.field_pair = picture.field_pair;
  clean.activity = picture.activity;
  clean.activity_ratio = picture.activity_ratio;
  picture = clean;

  info = {};
  record = {};
  analysis = &record;
  free_user_data_list(user_data.key_list, allocator_);
  free_user_data_list(user_data.own_list, allocator_);
  FrameTimecodeRecord& timecode = user_data.timecode;
  std::fill(std::begin(timecode.time), std::end(timecode.time), u8{0});
  std::fill(std::begin(timecode.binary), std::end(timecode.binary), u8{0});
  // Only the size goes to 0; the memory stays for the next use and is freed by the destructor.
  timecode.vanc_size = 0;
  precoded.size = 0;
  time_base = user_info_size = group_end = 0;
  preview[0] = preview[1] = nullptr;
  chapter_distance = -1;
  has_picture = brings_key_list = false;
  InvalidateCosts();
}

void src_frame_c::InvalidateCosts() {
  std::fill(tables.cost.begin(), tables.cost.end(), MbAnalysisCost());
  picture.static_mb_count = 0;  // static macroblocks are found once for each set of costs
}

int FramePool::Init(const SourceQueueConfig& config, int count, SharedThreadPool* threads) try {
  // Comes before the lock, because it takes the same mutex, and before config_ changes, because a
  // worker in MakeFrame reads that.
  CancelOrders();
  spare_ = threads->GetThreadCount();
  std::lock_guard lock(mutex_);
  aborted_ = false;
  config_ = &config;
  threads_ = threads;
  limit_ = count;
  while (frames_.size() > limit_) frames_.pop_back();
  for (auto& frame : frames_) {
    frame->Reset();
    // The count is dropped whoever held the frame, so nobody may still be using one.
    frame->users_ = 0;
  }
  // With room for all frames, push_back in FillOrder needn't allocate, so it can't throw and skip
  // the decrement of ordered_.
  frames_.reserve(limit_);
  return 0;
} catch (const std::bad_alloc&) {
  return 2;
}

HostPtr<src_frame_c> FramePool::MakeFrame() const try {
  auto frame = make_host<src_frame_c>(allocator_);
  if (frame->Init(*config_, allocator_) != 0) frame.reset();
  return frame;
} catch (const std::bad_alloc&) {
  return {};
}

bool FramePool::FillOrder() {
  HostPtr<src_frame_c> frame = MakeFrame();
  const bool made = frame != nullptr;
  const std::lock_guard lock(mutex_);
  if (made) frames_.push_back(std::move(frame));
  // Counted down and signalled after a failure too, or CancelOrders would wait for ever.
  --ordered_;
  freed_.notify_one();
  return made;
}

// To touch new memory can take longer than to code the picture in it, and while the queue fills the workers
// have little else to do. An order that fails is no error yet: the host's thread tries when it needs the
// frame.
void FramePool::OrderSpareFrames(std::unique_lock<std::mutex>& lock) {
  size_t coming = ordered_;
  for (const auto& frame : frames_) coming += frame->users_ == 0;
  // The inner minimum keeps the unsigned difference from wrapping. With spare_ 4, one free frame
  // and one ordered, two are wanted; with limit_ 10 and 8 frames made, there is room for only one
  // more.
  const size_t count = std::min(spare_ - std::min(coming, spare_), limit_ - frames_.size() - ordered_);
  ordered_ += count;
  // ordered_ already counts the new orders, so another caller can't claim their places while the
  // lock is open.
  lock.unlock();
  const auto task = [](void* pool) { return int{!static_cast<FramePool*>(pool)->FillOrder()}; };
  for (size_t i = 0; i < count; ++i) threads_->Submit({task, this});
}

void FramePool::CancelOrders() {
  std::unique_lock lock(mutex_);
  // Orders still in the pool's queue are withdrawn; the wait below is for those already being
  // carried out.
  if (ordered_ > 0) ordered_ -= threads_->Withdraw(this);
  freed_.wait(lock, [this] { return ordered_ == 0; });
}

src_frame_c* FramePool::TakeFree() {
  std::unique_lock lock(mutex_);
  for (;;) {
    if (aborted_) return nullptr;
    const auto free =
        std::find_if(frames_.begin(), frames_.end(), [](const auto& f) { return f->users_ == 0; });
    if (free != frames_.end()) {
      src_frame_c* frame = free->get();
      frame->users_ = 1;
      OrderSpareFrames(lock);
      return frame;
    }
    if (ordered_ > 0 || frames_.size() == limit_) {
      freed_.wait(lock);
      continue;
    }
    // This thread's own order counts like a worker's, which keeps to the limit and balances the
    // decrement in FillOrder.
    ++ordered_;
    lock.unlock();  // the encoding thread gives frames back meanwhile
    if (!FillOrder()) return nullptr;
    lock.lock();
  }
}

void FramePool::Hold(src_frame_c& frame) {
  std::lock_guard lock(mutex_);
  ++frame.users_;
}

void FramePool::LetGo(src_frame_c& frame) {
  std::lock_guard lock(mutex_);
  // The frame's content isn't cleared here, so FindShownAt can still find a frame that is free.
  if (--frame.users_ == 0) freed_.notify_one();
}

const src_frame_c* FramePool::FindShownAt(i64 time) {
  std::lock_guard lock(mutex_);
  for (const auto& frame : frames_)
    if (frame->info.duration && frame->info.presentation_time + frame->time_base == time) return frame.get();
  return nullptr;
}

void FramePool::Abort() {
  std::lock_guard lock(mutex_);
  // TakeFree tests this before it looks for a frame, so even a free one is refused until Init
  // clears the flag.
  aborted_ = true;
  freed_.notify_all();
}

}  // namespace h264
