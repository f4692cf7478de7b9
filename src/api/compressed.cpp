// The session's end of the road for compressed input. Its frames pass neither the input queue nor the loop,
// but they take their turns in the queue's clock, in the buffer model and in the statistics.
#include <algorithm>

#include "api/encoding_session.h"
#include "api/timestamps.h"
#include "pipeline/inque/user_data.h"
#include "reencode/driver.h"

namespace h264 {
namespace {

constexpr i32 kFrameFields = 2;

// By how many fields display lags behind decoding: as the settings say, or more where the stream needs it.
// What begins a sequence also waits for the B pictures that lead it: up to their end, for as many as there
// may be.
i32 display_lag(const EncSettings& s, const ReencodedFrame& frame) {
  const u32 flags = frame.picture[0].flags;
  const bool may_be_led = (flags & kPicGopStart) && (s.LeadingBFrames || !(flags & kPicIdr));
  const i32 expected = frame.leads || may_be_led ? kFrameFields * s.BFramesCount : 0;
  return std::max(kFrameFields * reordering_depth(s), frame.reordering) +
         std::max(frame.leading_fields, expected);
}

}  // namespace

// ---- In --------------------------------------------------------------------------------------------

bool EncodingSession::OpenCompressed(ReencodeMode mode) {
  if (compressed_) return true;
  const EncSettings& s = current();
  const ReencodeContextParams params{
      .printers = printers_,
      .first_mode = mode,
      .tier = settings_.coding().tier,
      .bit_rate = s.AvgBitrate,
      .frame_rate = s.NumUnitsInTick ? double(s.TimeScale) / s.NumUnitsInTick : 0,
      .cabac = s.EntropyMode % 2 != 0,
      .precise_time = s.PreciseTimeMeasurement != 0,
      .hook = callback_ ? callback_->preview_hook : nullptr};
  takes_extracted_sei_ = writes_user_data(s);  // later the loop may be changing the settings
  compressed_ = ReencodeDriver::create(params, *this);
  return compressed_ != nullptr;
}

bool EncodingSession::PutCompressed(const FrameDescriptor& frame, ReencodeMode mode) {
  if (mode != H264_REENCODE_EXTRACT_SEI) PreviewCompressed(frame);
  const auto* given = static_cast<const ReencodeInputChunk*>(frame.side_info->data);
  const ReencodeInputChunk chunk = given ? *given : ReencodeInputChunk{};
  return compressed_->put(mode, {chunk.data, static_cast<size_t>(chunk.length)}, chunk.tag);
}

bool EncodingSession::DrainCompressed() { return !compressed_ || compressed_->drain(); }

// The previews show a picture that the host brought along.
void EncodingSession::PreviewCompressed(const FrameDescriptor& frame) {
  DecodedPictureInfo* picture = frame.preview_picture;
  if (!picture || !callback_) return;
  PreviewRequest request;
  // The record alone tells how large the host's picture is: the stream is outside input.
  request.chroma_format = picture->fourcc == fourcc("I444") ? 3 : picture->fourcc == fourcc("I422") ? 2 : 1;
  if (request.chroma_format == 1) picture->fourcc = fourcc("I420");
  request.enable = 1;
  request.picture8 = static_cast<const u8*>(picture->picture);
  request.width = picture->width;
  request.height = picture->height;
  request.converter = converter_;
  for (void* target : {frame.preview_source, frame.preview_recon}) {
    request.host_frame = target;
    if (target && request.picture8) callback_->DeliverPreview(request);
  }
}

// The input queue copies a list: this one has the host's records, and behind them those of the stream.
int EncodingSession::QueueWithExtractedSei(FrameDescriptor frame) try {
  HostVector<UserDataRecord> list(allocator_);
  for (const UserDataRecord* record = frame.frame_user_data; record; record = record->next)
    list.push_back(*record);
  if (frame.frame_user_data) frame.frame_user_data->state = 0;
  if (takes_extracted_sei_)
    for (auto& [registered, payload] : compressed_->user_data())
      list.push_back({registered ? kUserDataRegistered : kUserDataUnregistered,
                      static_cast<u32>(payload.size()), payload.data(), 0, nullptr, 0, 0});
  for (size_t i = 1; i < list.size(); ++i) list[i - 1].next = &list[i];
  frame.frame_user_data = list.empty() ? nullptr : list.data();
  return source_->PutFrame(frame);
} catch (const std::bad_alloc&) {
  return -1;
}

// ---- Out -------------------------------------------------------------------------------------------

ReencodeTiming EncodingSession::reencode_timing_delays(const ReencodedFrame& frame, int picture) const {
  const bool starts_period = frame.picture[0].flags & kPicGopStart;
  ReencodeTiming timing;
  timing.cpb_removal_delay = (starts_period && picture ? 0 : queue_.NextRemovalDelay()) + picture;
  timing.dpb_output_delay = display_lag(current(), frame) + frame.display_lead;
  timing.display_time = current().PicNumOffset + queue_.NextStartTime() + frame.display_lead + picture;
  if (starts_period && !picture)
    timing.initial_cpb_removal_delay =
        writing_->GetHrdState().CalcInitialCpbRemovalDelay(timing.cpb_removal_delay);
  return timing;
}

i64 EncodingSession::reencode_report_picture(const ReencodedFrame& frame, int picture) {
  const ReencodeAccessUnitInfo& info = frame.picture[picture];
  EncFrameContext c;
  c.type = info.picture_type;
  c.flags = info.flags;
  c.duration = kFrameFields / frame.picture_count;
  c.average_qp = c.qp = c.min_qp = c.max_qp = std::clamp(info.qp, 0, kMaxQp);
  c.access_unit_bits = 8 * info.bytes;
  c.start_stamp = frame.start_stamp;
  queue_.CountForeignPicture(c);
  c.display_number = c.coding_number + frame.display_lead;

  writing_->BeginPicture(c, false);
  writing_->ResetMbStats();
  writing_->SetHeaderBits(0);
  writing_->EndPicture(nullptr, c.access_unit_bits, true);
  writing_->GetVbvFullness(c.fullness_before, c.fullness_after);
  statistics_.CountPicture(c, frame.picture_count);  // two fields share the time of their frame
  return c.coding_number;
}

bool EncodingSession::reencode_output_access_unit(const ReencodedFrame& frame) {
  CodedUnitInfo& u = unit_;
  u = {};
  u.data = frame.bytes.data();
  u.size = static_cast<i32>(frame.bytes.size());
  if (frame.picture_count) {
    u.coding_number = reencode_report_picture(frame, 0) + current().PicNumOffset;
    if (frame.picture_count == 2) reencode_report_picture(frame, 1);
    u.display_number = u.coding_number + frame.display_lead + frame.poc_offset;
    u.picture_type = frame.picture[0].picture_type;
    u.picture_flags = frame.picture[0].flags;
    u.duration = kFrameFields;
    u.pts = frame.tag;
    u.compressed = true;
    u.waiting = frame.waiting;
    // A piece of a frame whose beginning is missing has no number of its own.
    const i64 dropped = std::max<i64>(frame.number - std::exchange(last_compressed_, frame.number) - 1, 0);
    statistics_.CountFrames(1 + dropped);
    // Fields without parameter sets were counted as frames: no more time has passed than the tag tells.
    u.dts = next_dts_ + std::clamp<i64>(u.pts - next_dts_, 0, kFrameFields * dropped);
    next_dts_ = u.dts + kFrameFields;
    compressed_end_ = std::max({u.pts, u.dts, compressed_end_.value_or(u.dts)});
  }
  return !callback_ || callback_->DeliverAccessUnit(u) == 0;
}

}  // namespace h264
