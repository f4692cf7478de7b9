// The frames of the input queue: each owns the buffers of one picture and is used again and again.
#pragma once

#include <condition_variable>
#include <mutex>

#include "pipeline/inque/block_estimators.h"
#include "records/source_frame.h"
#include "runtime/thread_pool.h"

namespace h264 {

// What the look-ahead keeps of a picture, by macroblock; the host thread's alone.
struct AnalysisTables {
  AlignedBuffer<MbAnalysisCost> cost;
  AlignedBuffer<Mv> vectors[2][2];  // [reference before, after the picture][plain, weighted]
};

struct src_frame_c : SourceFrameData {
  // With the frame's data these make up a pool frame; the look-ahead record is the frame's own.
  FieldAnalysisRecord record;
  AnalysisTables tables;
  i32 chapter_distance = -1;     // frames to the host's next key point, -1 none
  bool has_picture = false;      // false: a unit that the host coded
  bool brings_key_list = false;  // user_data.key_list is for the next IDR picture, not yet for this one

  // Returns 0 or 2.
  int Init(const SourceQueueConfig& config, CExtAllacator allocator);
  // Forgets everything that the frame's last use left behind, its buffers excepted.
  void Reset();
  void InvalidateCosts();

  src_frame_c() = default;
  src_frame_c(const src_frame_c&) = delete;
  src_frame_c& operator=(const src_frame_c&) = delete;
  ~src_frame_c();

 private:
  friend class FramePool;
  int users_ = 0;  // 0: free

  CExtAllacator allocator_;
  AlignedBuffer<u8> samples_;
  AlignedBuffer<i64> activity_;
  AlignedBuffer<double> activity_ratio_;
};

// A frame belongs to whoever took it and to those who hold it; it is free again when the last one lets go.
class FramePool {
 public:
  explicit FramePool(CExtAllacator allocator) : allocator_(allocator), frames_(allocator) {}
  ~FramePool() { CancelOrders(); }

  // Makes all frames free. There will be `count` of them at most, made shortly before they are needed: a host
  // that hands over few pictures never pays for the rest. Returns 0 or 2.
  int Init(const SourceQueueConfig& config, int count, SharedThreadPool* threads);
  // Afterwards no worker makes a frame or reads the configuration, until the next one is taken.
  void CancelOrders();
  // Waits for a free frame; null after Abort, or without memory for another one.
  src_frame_c* TakeFree();
  void Hold(src_frame_c& frame);
  void LetGo(src_frame_c& frame);
  void Abort();
  // The frame whose time and the host's offset make up this time, as long as nobody has used its place again.
  const src_frame_c* FindShownAt(i64 time);

 private:
  HostPtr<src_frame_c> MakeFrame() const;  // null without memory
  bool FillOrder();
  void OrderSpareFrames(std::unique_lock<std::mutex>& lock);

  const CExtAllacator allocator_;
  std::mutex mutex_;  // guards the frames, their users, the orders and the end
  std::condition_variable freed_;
  HostVector<HostPtr<src_frame_c>> frames_;
  const SourceQueueConfig* config_ = nullptr;
  SharedThreadPool* threads_ = nullptr;
  size_t limit_ = 0;
  size_t spare_ = 0;    // frames to have in advance
  size_t ordered_ = 0;  // frames that are being made, or wait for a worker
  bool aborted_ = false;
};

}  // namespace h264
