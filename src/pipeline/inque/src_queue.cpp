/*
 * Frames cross here, through a ring, from the thread that publishes them to the thread that
 * encodes them. Init or Start sets up a session; then Publish fills the ring, GetFrame takes
 * frames out with a digest of those behind them, and ReturnFrame counts them back in. Drain relies
 * on these counts to know that no frame is still in use. One mutex guards the ring, its counters
 * and the flags that end a wait.
 */
#include "pipeline/inque/src_queue.h"

#include <algorithm>

#include "pipeline/inque/user_data.h"
#include "runtime/cpu.h"
#include "runtime/thread_pool.h"

namespace h264 {
namespace {

LookaheadEntry lookahead_entry(const src_frame_c& f) {
  LookaheadEntry e;
  e.type = f.info.decision == kPictureB && f.info.reference ? i32{kPictureRefB} : f.info.decision;
  e.complexity = f.picture.complexity;
  e.kind = f.record.kind;
  e.duration = f.info.duration;
  e.intra_mb_count = f.picture.intra_mb_count;
  e.inter_mb_count = f.picture.inter_mb_count;
  e.static_mb_count = f.picture.static_mb_count;
  return e;
}

}  // namespace

src_queue_c::src_queue_c(CExtAllacator allocator)
    : allocator_(allocator),
      pool_(allocator),
      masking_(allocator),
      analyser_(allocator),
      references_(allocator),
      held_(allocator),
      group_(allocator),
      ring_(allocator) {}

src_queue_c::~src_queue_c() { free_user_data_list(pending_user_data_, allocator_); }

int src_queue_c::Init(const CodingContext& coding, const SourceQueueConfig& config, i64 first_time,
                      SharedThreadPool* pool, const PrinterTable& printers) try {
  coding_ = &coding;
  config_ = config;
  printers_ = printers;
  threads_ = pool;
  if (!pool) {
    const int threads = config.num_threads == 1 ? -2 : config.num_threads;
    own_pool_ =
        make_host<SharedThreadPool>(allocator_, allocator_, threads, query_cpu_info().logical_processors);
    threads_ = own_pool_.get();
    if (threads_->TakeStatus() != 0) return 2;
  }
  presentation_clock_ = decode_clock_ = first_time;
  cadence_start_ = coding.settings->PulldownPicNumOffset;
  return StartSession();
} catch (const std::bad_alloc&) {
  return 2;
}

int src_queue_c::Start(i64 last_time) try {
  // Both clocks go on where the last picture ended, so that time stamps neither repeat nor jump.
  presentation_clock_ = decode_clock_ = EndOfPicture(last_time);
  pool_.CancelOrders();
  config_ = fill_queue_config(*coding_, config_.pictures_in_flight, config_.analysis_weights);
  return StartSession();
} catch (const std::bad_alloc&) {
  return 2;
}

// The clocks' time at the end of the picture that was shown at `time`, with the host's offset.
i64 src_queue_c::EndOfPicture(i64 time) {
  if (const src_frame_c* frame = pool_.FindShownAt(time))
    return frame->info.presentation_time + frame->info.duration;
  // Without a matching frame, the host's offset is taken off and two fields are added for the
  // picture: time 110 with base 100 gives 12.
  return std::max<i64>(time - last_time_base_ + 2, 0);
}

int src_queue_c::StartSession() {
  const size_t depth = config_.ring_depth();
  if (pending_) AwaitIdr(*pending_);  // the frame is lost, what it brought isn't
  pending_ = previous_ = nullptr;
  held_.clear();
  held_.reserve(kMaxHeldFrames);
  group_.clear();
  group_.reserve(kMaxHeldFrames + 1);
  references_.Init(config_, pool_);
  ResetCounters();
  // Has to follow ResetCounters, which sets the number to 0. With leading pictures and 3 B frames,
  // numbering starts at -3.
  frame_counter_ = config_.leading_pictures ? -config_.b_frames : 0;
  pulldown_delay_ = PulldownDelay();
  {
    std::lock_guard lock(mutex_);
    ring_.assign(depth, nullptr);
    read_ = queued_ = 0;
    accepted_ = taken_ = given_back_ = 0;
    draining_ = aborted_ = false;
  }
  if (const int result = pool_.Init(config_, static_cast<int>(depth), threads_)) return result;
  if (const int result = importer_.Init(config_, threads_, printers_)) return result;
  if (const int result = masking_.Init(config_, threads_)) return result;
  return analyser_.Init(config_, threads_);
}

void src_queue_c::ResetCounters() {
  counters_.Reset(config_);
  frame_counter_ = 0;
}

// Reckons each frame of the wait at the longest duration its mode can give: 3 fields in modes 1
// and 2, 4 in mode 7, 6 in modes 4, 5, 6 and 8. A display_wait of 2 gives 4 fields by default, 6
// in mode 1 and 12 in mode 4, before the cap.
i32 src_queue_c::PulldownDelay() const {
  i32 delay = 2 * config_.display_wait;
  switch (config_.pulldown_mode) {
    case 1:
    case 2:
      delay = (3 * delay + 1) / 2;
      break;
    case 4:
    case 5:
    case 6:
    case 8:
      delay *= 3;
      break;
    case 7:
      delay *= 2;
      break;
    default:
      break;
  }
  return std::min(delay, config_.pulldown_delay_cap);
}

void src_queue_c::Drain() {
  // The newest frame still waits for a successor. It has to be queued before the group is closed,
  // for it may become a held B frame itself.
  if (pending_) QueueFrame(*AdvanceWindow(nullptr));
  CloseGroup(true);
  references_.Clear();
  ResetCounters();
  {
    std::lock_guard lock(mutex_);
    // Lets GetFrame hand out the last frames with fewer than the usual number behind them;
    // otherwise the wait below wouldn't end.
    draining_ = true;
  }
  filled_.notify_all();
  WaitUntilIdle();
  std::lock_guard lock(mutex_);
  draining_ = false;
}

void src_queue_c::WaitUntilIdle() {
  std::unique_lock lock(mutex_);
  // An empty ring isn't enough, as the encoding thread may still be using frames it took.
  returned_.wait(lock, [&] { return aborted_ || (queued_ == 0 && given_back_ == taken_); });
}

void src_queue_c::Abort() {
  {
    std::lock_guard lock(mutex_);
    aborted_ = true;
  }
  pool_.Abort();
  filled_.notify_all();
  returned_.notify_all();
}

void src_queue_c::Publish(src_frame_c* const* frames, size_t count) {
  {
    std::lock_guard lock(mutex_);
    // The ring must have room for the whole group. Slots wrap: with 8 of them, read_ at 6 and 3
    // queued, the next frame goes to slot 1.
    for (size_t i = 0; i < count; ++i) ring_[(read_ + queued_++) % ring_.size()] = frames[i];
  }
  filled_.notify_all();
}

SourceFrameData* src_queue_c::GetFrame(std::vector<LookaheadEntry>& following) {
  following.clear();
  std::unique_lock lock(mutex_);
  const size_t depth = config_.lookahead_depth;
  // With a depth of 3 this waits for 4 frames, so 3 are left to describe. While draining, 2 queued
  // frames leave 1.
  filled_.wait(lock, [&] { return aborted_ || draining_ || queued_ > depth; });
  if (aborted_ || queued_ == 0) return nullptr;

  src_frame_c* frame = ring_[read_];
  read_ = (read_ + 1) % ring_.size();
  --queued_;
  ++taken_;
  const size_t count = std::min(queued_, depth);
  for (size_t i = 0; i < count; ++i) following.push_back(lookahead_entry(*ring_[(read_ + i) % ring_.size()]));
  return frame;
}

void src_queue_c::ReturnFrame(SourceFrameData* frame) {
  // Let go before it is counted, so that the pool has been told of every frame when WaitUntilIdle
  // sees the counts match.
  pool_.LetGo(*static_cast<src_frame_c*>(frame));
  {
    std::lock_guard lock(mutex_);
    ++given_back_;
  }
  returned_.notify_all();
}

int src_queue_c::PendingCount() {
  std::lock_guard lock(mutex_);
  // Counted from acceptance, so frames that haven't reached the ring yet are included.
  return aborted_ ? 0 : static_cast<int>(accepted_ - taken_);
}

}  // namespace h264
