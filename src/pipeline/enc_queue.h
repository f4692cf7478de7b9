// The pictures between the input queue and the encoding loop: turns queued frames into pictures to code, one
// for a frame and two for a field pair, and owns the slots that they are coded in.
#pragma once

#include "pipeline/coding_slot.h"
#include "pipeline/frame_source.h"
#include "transform/quant_tables.h"

namespace h264 {

class CEncQueue {
 public:
  explicit CEncQueue(CExtAllacator allocator);
  ~CEncQueue();

  // `pool` may be null: then the queue makes its own. Returns 0, -2 without a source, 2 without memory, -1
  // when the pool's workers can't run where they should.
  int Init(const CodingContext& coding, const PpsList& pps, FrameSource* source, SharedThreadPool* pool,
           int slot_count);
  // Before a sequence with another look-ahead: the encoding thread takes no memory for it. 0, or 2 without.
  int ReserveLookahead(i32 frames);

  // The rest is for the encoding thread.

  // The next picture in coding order, or null. With may_block it waits for the input.
  EncFrameContext* GetFrame(bool may_block);
  // The picture is delivered. The last one of a source frame gives that back.
  void ReleaseFrame(EncFrameContext* context);

  // A picture that never was in the queue takes its turn, while the queue is empty. It has its flags and its
  // duration, and gets its coding number and its times.
  void CountForeignPicture(EncFrameContext& context);
  // Of the next picture, in ticks: since the session began, and since the last buffering period did.
  i64 NextStartTime() const { return running_time_; }
  i32 NextRemovalDelay() const { return static_cast<i32>(running_time_ - gop_start_); }

  // A new sequence begins: coding numbers go on from `first_frame`.
  void ResetCounters(i64 first_frame = 0) { fetched_frames_ = first_frame; }
  // After a change of the scaling lists, while no picture is in coding.
  void SetQuantTables(const PpsList& pps);

  int slot_count() const { return static_cast<int>(slots_.size()); }
  CodingSlot& slot(int i) { return *slots_[i]; }
  const QuantTables& quant_tables() const { return *quant_; }

 private:
  bool FetchFromInput(bool may_block);
  void PrepareNext(SourceFrameData& frame, u32 flags, i32 type, const std::vector<LookaheadEntry>& following);
  void AdvanceClock(EncFrameContext& c, bool starts_period);
  void prepare_frame_context(EncFrameContext& c, SourceFrameData& frame, u32 flags, i32 type);

  const CExtAllacator allocator_;
  const CodingContext* coding_ = nullptr;
  FrameSource* source_ = nullptr;
  HostPtr<SharedThreadPool> own_pool_;
  SharedThreadPool* pool_ = nullptr;
  HostPtr<QuantTables> quant_;
  HostVector<HostPtr<EncFrameContext>> contexts_;
  HostVector<HostPtr<CodingSlot>> slots_;
  HostVector<EncFrameContext*> free_,
      ready_;                              // a handful, oldest first; their memory is there from the start
  std::vector<LookaheadEntry> following_;  // of the frame being fetched

  std::atomic<i64> fetched_frames_{0};  // the host thread resets it between sequences
  i64 running_time_ = 0;                // ticks: the durations of all pictures so far
  i64 gop_start_ = 0;                   // when the last buffering period began
  i32 frame_num_ = 0;                   // reference frames since the last IDR picture
  i32 idr_number_ = -1;
  bool behind_precoded_ = false;  // the frame before was a unit that the host coded
};

}  // namespace h264
