// One session: the input queue, the pictures in flight and the loop that codes and delivers them.
//
// Pictures are coded one after the other. While the slices of the newest one are analysed, the oldest one in
// flight is put together and delivered; the pictures between them are being written by the pool. The order of
// all decisions depends on the number of pictures in flight alone, never on which job ends first.
#pragma once

#include <optional>

#include "api/encoder.h"
#include "api/precoded.h"
#include "api/session_statistics.h"
#include "api/settings_state.h"
#include "convert/converter.h"
#include "pipeline/dpb.h"
#include "pipeline/enc_queue.h"
#include "pipeline/inque/src_queue.h"
#include "ratecontrol/aq_map.h"
#include "ratecontrol/rate_control.h"
#include "reencode/output.h"
#include "syntax/headers/composer.h"

namespace h264 {

// A picture in flight: its slot, and what the loop knows of it.
struct Flight {
  CodingSlot* slot = nullptr;
  EncFrameContext* context = nullptr;
  bool precoded = false;  // the host's own access unit
  bool accepted = false;  // rate control agrees with the coded size; being written and filtered
  bool stored = false;    // a reference for the next pictures
  bool may_lower_qp = true;
  i64 pad_bits = 0;      // to be added behind the slices
  i64 foreign_bits = 0;  // in the output, but of the access unit before
  i32 previous_filler = 0;
  i64 estimated_slice_bits = 0;  // of the last encode
  i32 planned_qp = 0;
  i32 planned_level = 0, written_level = 0;  // buffer fullness of the two controllers, in bits
  i32 attempts = 0;

  i64 unit_bits() const { return slot->output.bits_written() - foreign_bits + pad_bits; }
};

class ReencodeDriver;

class EncodingSession final : private ReencodeOutput {
 public:
  EncodingSession(SettingsState& settings, const PrinterTable& printers, CExtAllacator allocator);
  ~EncodingSession();

  int Init(IVideoCallback* callback, i64 first_time);  // 0, 2 no memory, or a part's failure

  // Host thread.
  int Start(i64 first_time);
  void Finish();  // takes no more frames; what is being coded is still delivered
  void Flush();
  void WriteEndOfStream();
  int PutFrame(const FrameDescriptor& frame);
  bool OpenCompressed(ReencodeMode mode);
  bool PutCompressed(const FrameDescriptor& frame, ReencodeMode mode);
  bool DrainCompressed();
  void ResetQueue();
  void RepeatParameterSets() { repeat_parameter_sets_ = true; }
  i64 NextFrame() { return source_ ? source_->GetFrameCounter() : 0; }
  bool HasBegun() const { return begun_ || compressed_; }
  i64 LastIdrFrame() { return source_ ? source_->GetLastIdr() : 0; }
  void ChangeConversion(const EncSettings& settings, const SpsValues& sps) {
    if (source_) source_->ChangeConversion(settings, sps);
  }
  EncoderStatistics GetStatistics() const { return statistics_.Get(); }
  bool HasLostPicture() const { return lost_picture_; }  // no memory, or a pre-coded unit that can't be used

 private:
  static int RunLoop(void* session);
  void Loop();

  // One picture, from the input queue to the pool.
  void CodePicture(EncFrameContext& context);
  void AdoptSettings(EncFrameContext& context);
  void TakeOverChange(i64 frame);  // of all settings, while nothing is in coding
  void SetUpReferences(Flight& f);
  void ChooseQuantiser(Flight& f);
  void Replay(Flight& f);
  void StartEncoding(Flight& f);
  void FinishEncoding(Flight& f);
  void Store(Flight& f);
  void MoveRefreshWindow(EncFrameContext& context);

  // Size control. True: the picture must be coded again with the QP that its context has now.
  bool DecideRecode(Flight& f, RateControl& controller, i64 bits);
  void CodeAgain(Flight& first);

  // The oldest picture, from its slices to the host.
  void DeliverOldest();
  void DeliverAll();
  bool WriteAccessUnit(Flight& f);  // false: the picture was coded again
  void WriteSlices(Flight& f);
  void WarnOfOverrun(const Flight& f);
  void WriteFiller(Flight& f);
  void Output(Flight& f);
  void PublishQuality(Flight& f);
  void DeliverPreviews(const EncFrameContext& c);
  void DeliverUnit(Flight& f);

  // Compressed input, on the host's thread while the loop has nothing to do.
  ReencodeTiming reencode_timing_delays(const ReencodedFrame& frame, int picture) const override;
  bool reencode_output_access_unit(const ReencodedFrame& frame) override;
  i64 reencode_report_picture(const ReencodedFrame& frame, int picture);  // returns its coding number
  void PreviewCompressed(const FrameDescriptor& frame);
  int QueueWithExtractedSei(FrameDescriptor frame);

  const EncSettings& current() const { return settings_.settings(); }

  SettingsState& settings_;
  const PrinterTable& printers_;
  const CExtAllacator allocator_;
  IVideoCallback* callback_ = nullptr;

  // In the order in which they are made; tasks end before what they use goes.
  HostPtr<SharedThreadPool> loop_pool_, worker_pool_;
  HostPtr<RateControl> writing_, planning_;
  HostPtr<src_queue_c> source_;
  CDPBQueue dpb_;
  CEncQueue queue_;
  CRcCalcQuant quantiser_map_;
  CComposer composer_;
  HostPtr<ForkJoin> loop_;

  Event resume_{Event::AutoReset};  // the host goes on after a flush, or stops
  std::atomic<bool> stop_{false};
  std::atomic<bool> repeat_parameter_sets_{false};

  HostVector<Flight> flights_;  // oldest first; has room for every slot from the start
  int next_slot_ = 0;
  double clock_change_ = 1;  // old clock tick in new ones, until an IDR picture has gone over to them
  u32 last_idr_pic_id_ = 0;  // of the last picture from the input queue
  double size_ratio_[4] = {1, 1, 1, 1};  // written bits for one estimated bit, by picture type

  bool begun_ = false;                  // the host's thread: a frame was accepted
  HostPtr<ReencodeDriver> compressed_;  // from the first frame of compressed input on
  i64 next_dts_ = 0;                    // fields, as the next one: behind the last unit of either road
  std::optional<i64> compressed_end_;   // the latest time of compressed input since our own last picture
  i64 last_compressed_ = 0;             // ReencodedFrame::number, from 1
  bool takes_extracted_sei_ = false;

  SessionStatistics statistics_;
  CodedUnitInfo unit_;
  bool overrun_reported_ = false;
  std::atomic<bool> lost_picture_{false};
  ConverterContext* converter_ = nullptr;  // for previews; null switches them off
  AlignedBuffer<u8> preview_[2];
};

}  // namespace h264
