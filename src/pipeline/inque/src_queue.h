// The hand-over from the host thread to the encoding thread. The host thread puts frames in, in display
// order; they are measured, get their roles, wait as B frames for their anchor, and leave in coding order.
//
// What frames the encoding thread gets, and what it learns about those behind them, depends on the frames
// alone, never on which side is faster.
#pragma once

#include <condition_variable>
#include <mutex>

#include "pipeline/frame_source.h"
#include "pipeline/inque/decisions.h"
#include "pipeline/inque/frame_analysis.h"
#include "pipeline/inque/hold_back.h"
#include "pipeline/inque/masking.h"
#include "pipeline/inque/picture_importer.h"

namespace h264 {

class src_queue_c final : public FrameSource {
 public:
  explicit src_queue_c(CExtAllacator allocator);
  ~src_queue_c() override;

  // For the host thread. `pool` may be null: then the queue makes its own. Returns 0, or 2 without memory.
  int Init(const CodingContext& coding, const SourceQueueConfig& config, i64 first_time,
           SharedThreadPool* pool, const PrinterTable& printers);
  // A new session with the settings as they are now, after the encoding thread has stopped. `last_time`: when
  // the last reference picture was shown, in fields with the host's offset.
  int Start(i64 last_time);
  // 0: accepted. -1: refused. kFrameNotDescribed: refused for its format.
  int PutFrame(const FrameDescriptor& frame);
  // For the frames that are put from now on.
  void ChangeConversion(const EncSettings& s, const SpsValues& sps) { fill_conversion(config_, s, sps); }
  // Sends all frames on their way and returns when the last one has been given back.
  void Drain();
  // Nothing comes out any more, and nobody waits; for any thread.
  void Abort();
  i64 GetFrameCounter() const { return frame_counter_; }  // the number of the next frame
  // The number of the latest frame that became an IDR picture, or less than any: none since the last drain.
  i64 GetLastIdr() const { return counters_.keys ? counters_.last_idr : INT64_MIN; }

  // For the encoding thread.
  SourceFrameData* GetFrame(std::vector<LookaheadEntry>& following) override;
  i32 LookaheadDepth() const override { return config_.lookahead_depth; }
  void ReturnFrame(SourceFrameData* frame) override;
  int PendingCount() override;

 private:
  int StartSession();
  void ResetCounters();
  i32 PulldownDelay() const;
  i32 PicStructForFrame(i32 host_pic_struct) const;
  i64 EndOfPicture(i64 time);

  void Fill(src_frame_c& frame, const FrameDescriptor& d);
  bool TakeUserData(src_frame_c& frame, const FrameDescriptor& d);
  void AwaitIdr(src_frame_c& frame);
  int TakePrecodedUnit(src_frame_c& frame, const FrameDescriptor& d);
  src_frame_c* AdvanceWindow(src_frame_c* next);
  void QueueFrame(src_frame_c& frame);
  void CloseGroup(bool end_of_stream);
  void BeginSequence(src_frame_c& idr);
  void InsertFrame(src_frame_c& frame);
  void AnalyseHeldFrame(src_frame_c& frame, bool future);
  void SetTiming(src_frame_c& frame);
  void Publish(src_frame_c* const* frames, size_t count);
  void WaitUntilIdle();

  const CExtAllacator allocator_;
  const CodingContext* coding_ = nullptr;
  SourceQueueConfig config_;
  PrinterTable printers_{};
  HostPtr<SharedThreadPool> own_pool_;
  SharedThreadPool* threads_ = nullptr;
  FramePool pool_;
  PictureImporter importer_;
  CMasking masking_;
  avc_frame_analysis_c analyser_;

  // The host thread's own.
  ReferenceWindow references_;
  HostVector<src_frame_c*> held_;    // B frames without their anchor, in display order
  HostVector<src_frame_c*> group_;   // an anchor and its B frames, in coding order
  src_frame_c* pending_ = nullptr;   // newest frame: waits one call for the scene-change test
  src_frame_c* previous_ = nullptr;  // the one queued last, for the same test
  GroupCounters counters_;
  i64 frame_counter_ = 0;
  i64 presentation_clock_ = 0;  // fields, as the two below: when the next input frame is shown
  i64 cadence_start_ = 0;       // the pulldown's, in fields before time 0
  i64 decode_clock_ = 0;        // when the next frame in coding order is decoded
  i32 pulldown_delay_ = 0;
  i64 last_time_base_ = 0;                       // of the frame put last
  UserDataRecord* pending_user_data_ = nullptr;  // for the next IDR picture

  // Between the two threads.
  std::mutex mutex_;
  std::condition_variable filled_;    // the encoding thread waits for frames
  std::condition_variable returned_;  // the host thread waits until they are given back
  HostVector<src_frame_c*> ring_;     // in coding order; their data is final
  size_t read_ = 0, queued_ = 0;
  i64 accepted_ = 0, taken_ = 0, given_back_ = 0;
  bool draining_ = false, aborted_ = false;
};

}  // namespace h264
