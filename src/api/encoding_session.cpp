#include "api/encoding_session.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "reencode/driver.h"

namespace h264 {
namespace {

// How many pictures are in coding at once when the settings leave it open.
int pictures_in_flight(const EncSettings& s) {
  if (s.NumParallelPics > 0) return s.NumParallelPics;
  const int threads = s.NumThreads > 0 ? s.NumThreads : static_cast<int>(logical_processor_count());
  return threads < 3 ? 1 : threads < 16 ? 2 : threads < 32 ? 3 : 4;
}

// Formats with a picture parameter set for each kind of picture.
const PpsRecord& select_picture_pps(const PpsList& list, i32 picture_type) {
  static constexpr int kByType[4] = {0, 3, 2, 1};
  return list.record[list.count == 4 ? kByType[picture_type] : 0];
}

double seconds_in_tick(const CodingContext& coding) {
  const VuiValues& vui = coding.sps->vui;
  return double(vui.num_units_in_tick) / std::max(vui.time_scale, 1u);
}

constexpr i32 kMostAttempts = 60;  // of coding one picture

}  // namespace

EncodingSession::EncodingSession(SettingsState& settings, const PrinterTable& printers,
                                 CExtAllacator allocator)
    : settings_(settings),
      printers_(printers),
      allocator_(allocator),
      dpb_(allocator),
      queue_(allocator),
      flights_(allocator),
      statistics_(settings.coding(), allocator) {}

EncodingSession::~EncodingSession() {
  if (compressed_) compressed_->warn_of_missed_rate();
  if (loop_) Finish();
  loop_.reset();
  cc_destroy(converter_);
}

int EncodingSession::Init(IVideoCallback* callback, i64 first_time) {
  callback_ = callback;
  if (const int result = settings_.Derive()) return result;
  const CodingContext& coding = settings_.coding();
  const EncSettings& s = current();
  const int processors = static_cast<int>(logical_processor_count());

  loop_pool_ = make_host<SharedThreadPool>(allocator_, allocator_, 1, processors);
  if (loop_pool_->TakeStatus()) return -1;
  // Without workers of its own the loop's thread does all the work.
  const int workers = s.NumThreads == 1 ? -2 : s.NumThreads;
  worker_pool_ = make_host<SharedThreadPool>(allocator_, allocator_, workers, processors);
  if (worker_pool_->TakeStatus()) return -1;

  writing_ = create_rate_control(coding);
  if (!writing_) return 2;
  if (const char* reason = writing_->TakeStatisticsError())
    printers_.err_printf("H.264/AVC Error: %s. Starting analyzer pass ...", reason);
  planning_ = clone_rate_control(*writing_, coding);
  if (!planning_) return 2;

  const int in_flight = pictures_in_flight(s);
  flights_.reserve(in_flight);
  source_ = make_host<src_queue_c>(allocator_, allocator_);
  if (const int r = queue_.Init(coding, settings_.pps(), source_.get(), worker_pool_.get(), in_flight))
    return r;
  const u16* weights = queue_.quant_tables().mul8x8[0][0];
  if (const int r = source_->Init(coding, fill_queue_config(coding, in_flight, weights), first_time,
                                  worker_pool_.get(), printers_))
    return r;
  if (const int r = quantiser_map_.Init(coding, worker_pool_.get())) return r;
  if (const int r = composer_.Init(coding, settings_.pps(), allocator_)) return r;
  if (const int r = dpb_.Init(coding, in_flight, worker_pool_.get())) return r;

  next_dts_ = first_time + s.PulldownPicNumOffset;
  converter_ = cc_create(printers_.get_rc);
  statistics_.Begin();
  loop_ = make_host<ForkJoin>(allocator_, *loop_pool_, 1, allocator_);
  return loop_->Fork(RunLoop, this) ? 0 : 2;
}

int EncodingSession::Start(i64 first_time) {
  stop_ = false;
  settings_.EndSequence();
  // The queue counts without the settings' offset, and a change may bring another one.
  first_time = std::max(first_time, compressed_end_.value_or(first_time)) - current().PulldownPicNumOffset;
  if (compressed_end_) {
    writing_->EndForeignInput();
    planning_->Assign(*writing_);
  }
  if (settings_.HasDueChange(0)) TakeOverChange(0);  // the input queue reads the settings now
  int result = source_->Start(first_time);
  if (result == 0) result = queue_.ReserveLookahead(source_->LookaheadDepth());
  if (result == 0 && !loop_->Fork(RunLoop, this)) result = 2;
  if (result != 0) source_->Abort();  // frames are refused, and nobody waits for them
  return result;
}

void EncodingSession::Finish() {
  stop_ = true;
  source_->Abort();
  resume_.set();
  loop_->Join();
  resume_.reset();
}

void EncodingSession::Flush() {
  source_->Drain();
  settings_.EndSequence();
  resume_.set();
}

void EncodingSession::ResetQueue() { queue_.ResetCounters(statistics_.frames_coded()); }

int EncodingSession::PutFrame(const FrameDescriptor& frame) {
  statistics_.CountFrames(1);  // at once: its record may go out before this returns
  const int result =
      frame.side_info && !frame.precoded ? QueueWithExtractedSei(frame) : source_->PutFrame(frame);
  begun_ |= result == 0;
  if (result != 0) statistics_.CountFrames(-1);  // chapters go by this number
  return result;
}

// ---- The loop --------------------------------------------------------------------------------------

int EncodingSession::RunLoop(void* session) {
  static_cast<EncodingSession*>(session)->Loop();
  return 0;
}

void EncodingSession::Loop() {
  for (;;) {
    if (EncFrameContext* context = queue_.GetFrame(true)) {
      CodePicture(*context);
      continue;
    }
    DeliverAll();
    if (stop_) return;
    resume_.wait();  // the host's flush is over, or it stops
  }
}

void EncodingSession::CodePicture(EncFrameContext& c) {
  if (!flights_.empty()) Store(flights_.back());
  AdoptSettings(c);

  CodingSlot& slot = queue_.slot(next_slot_);
  next_slot_ = (next_slot_ + 1) % queue_.slot_count();
  slot.context = &c;
  flights_.push_back({});
  Flight& f = flights_.back();
  f.slot = &slot;
  f.context = &c;
  c.pps = &select_picture_pps(settings_.pps(), c.type);

  const bool full = static_cast<int>(flights_.size()) == queue_.slot_count();
  if (c.frame->precoded.size > 0) {
    f.precoded = f.accepted = f.stored = true;
    c.accounted_bits = 8 * i64{c.frame->precoded.size};
    c.qp = c.min_qp = c.max_qp = 1;
    c.average_qp = 1;
  } else {
    SetUpReferences(f);
    ChooseQuantiser(f);
    StartEncoding(f);
    // Meanwhile the oldest picture leaves. Should it have to be coded again, so is this one.
    if (full && flights_.size() > 1) {
      DeliverOldest();
      if (!flights_.back().accepted) FinishEncoding(flights_.back());
      return;
    }
    FinishEncoding(f);
  }
  if (full) DeliverOldest();
}

// Tools change with any picture. What stands in the parameter sets waits for an IDR picture, and that for all
// pictures before it.
void EncodingSession::AdoptSettings(EncFrameContext& c) {
  const i64 frame = c.frame->info.frame_counter;
  if (c.is_idr() && settings_.HasDueChange(frame)) {
    DeliverAll();
    TakeOverChange(frame);
  }
  // A new clock counts the time since the last buffering period anew.
  if (const double change = c.is_idr() ? std::exchange(clock_change_, 1) : 1; change != 1) {
    const int step = settings_.coding().sps->vui.frame_tick_flag ? 2 : 1;  // as the stream tells it
    c.cpb_removal_delay = step * static_cast<i32>(std::llround(c.cpb_removal_delay * (change / step)));
  }
  settings_.TakeCodingTools(frame, c.settings);
  if (c.is_idr() && repeat_parameter_sets_.exchange(false)) c.repeat_parameter_sets = 1;
}

void EncodingSession::TakeOverChange(i64 frame) {
  const CodingContext& coding = settings_.coding();
  const double old_tick = seconds_in_tick(coding);
  if (!settings_.Adopt(frame)) return;
  if (const double change = old_tick / seconds_in_tick(coding); change != 1) {
    clock_change_ *= change;
    statistics_.ChangeClock(change);
  }
  writing_->Init(coding);
  planning_->Assign(*writing_);
  dpb_.Init(coding, queue_.slot_count());
  queue_.SetQuantTables(settings_.pps());
  repeat_parameter_sets_ = true;
}

void EncodingSession::MoveRefreshWindow(EncFrameContext& c) {
  IntraRefreshWindow& w = settings_.coding().refresh;
  if (c.is_reference()) {
    w.start = c.type == kPictureI ? 0 : w.start + w.width;
    if (w.split && w.start % w.split == 0) w.start = 0;
    if (w.start >= c.mb_map->height >> c.is_field()) w.start = 0;
  }
  c.refresh = w;
}

void EncodingSession::SetUpReferences(Flight& f) {
  EncFrameContext& c = *f.context;
  CodingSlot& slot = *f.slot;
  MoveRefreshWindow(c);
  slot.picture = dpb_.AcquirePicture(c.flags);
  c.picture = slot.picture;
  c.mb_records = slot.mb_records;
  c.slice_count = slot.slice_count;
  dpb_.SetupReferences(*slot.picture, c);
}

void EncodingSession::Replay(Flight& f) {
  EncFrameContext& c = *f.context;
  planning_->BeginPicture(c, true);
  planning_->ResetMbStats();
  if (!f.precoded)
    for (int i = 0; i < f.slot->slice_count; ++i) planning_->AddMbStats(f.slot->slices[i].encode_stats);
  planning_->EndPicture(&c, c.accounted_bits, false);
}

void EncodingSession::ChooseQuantiser(Flight& f) {
  EncFrameContext& c = *f.context;
  // The writing controller stands at the picture before the oldest one in flight: what lies between is known
  // from its estimates.
  if (writing_->IsPictureOpen()) {
    planning_->Assign(*writing_);
    for (Flight& earlier : flights_) {
      if (&earlier == &f) break;
      Replay(earlier);
    }
  }
  c.emergency = 0;
  c.size_ratio = size_ratio_[c.type];
  c.qp = f.planned_qp = planning_->BeginPicture(c, false);
  c.emergency = c.type != kPictureI && planning_->GetUnderflowFlag();
  c.final_attempt = c.recode_count = c.write_count = 0;
  f.planned_level = planning_->GetCpbFullnessBits();
  f.accepted = false;
  f.may_lower_qp = true;
  f.pad_bits = f.previous_filler = f.attempts = 0;
}

void EncodingSession::StartEncoding(Flight& f) {
  EncFrameContext& c = *f.context;
  f.accepted = false;
  ++f.attempts;
  planning_->ResetMbStats();
  planning_->SetHeaderBits(0);
  quantiser_map_.ComputeQpMap(c, c.qp);
  // To meet a budget for each picture takes several attempts as a rule.
  start_slice_encoding(*f.slot, c.qp, f.attempts == 1 && current().rate_mode() != RateMode::Intra);
}

void EncodingSession::FinishEncoding(Flight& f) {
  EncFrameContext& c = *f.context;
  for (;;) {
    f.slot->slice_group->Join();
    ++c.recode_count;
    planning_->ResetMbStats();
    for (int i = 0; i < f.slot->slice_count; ++i) planning_->AddMbStats(f.slot->slices[i].encode_stats);
    f.estimated_slice_bits = c.slice_bits;
    c.slice_bits = static_cast<i64>(c.slice_bits * c.size_ratio);
    c.estimated_bits = c.accounted_bits = c.slice_bits + f.pad_bits;
    if (current().RCMode == static_cast<i32>(RateMode::Intra)) {
      planning_->SetBudgetPadBytes((planning_->GetTargetBits(0) - c.estimated_bits) / 8);
      if (!planning_->IsVbr()) c.accounted_bits += i64{planning_->GetBudgetPadBytes()} * 8;
    }
    if (!DecideRecode(f, *planning_, c.accounted_bits)) break;
    StartEncoding(f);
  }
  planning_->EndPicture(&c, c.accounted_bits, false);
  f.accepted = true;
  start_deblocking(*f.slot);
  start_slice_writing(*f.slot);
}

void EncodingSession::Store(Flight& f) {
  if (f.stored) return;
  if (f.context->is_reference()) f.slot->filter_group->Join();  // nobody predicts from the others
  dpb_.StorePicture(*f.slot->picture, f.context->marking);
  f.stored = true;
}

// ---- Size control ----------------------------------------------------------------------------------

bool EncodingSession::DecideRecode(Flight& f, RateControl& controller, i64 bits) {
  return must_code_again(controller, *f.context, bits,
                         {f.may_lower_qp, f.pad_bits, f.previous_filler, f.attempts >= kMostAttempts});
}

// The first picture in flight came out too large once it was written. It and all after it are coded again:
// their references have changed.
void EncodingSession::CodeAgain(Flight& first) {
  for (Flight& f : flights_) {
    if (f.precoded) continue;
    f.slot->slice_group->Join();
    f.slot->filter_group->Join();
  }
  planning_->Assign(*writing_);
  for (Flight& f : flights_) {
    if (f.precoded) continue;
    if (&f != &first) ChooseQuantiser(f);
    StartEncoding(f);
    FinishEncoding(f);
    f.slot->filter_group->Join();
  }
}

}  // namespace h264
