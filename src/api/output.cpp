/*
 * Carries coded units from the encoder into the host's stream, together with the records that
 * describe them, and fills the host's preview frames. For a picture, the parameter set and picture
 * records go first, then the bytes, then statistics, coding data and time stamps. The session's
 * counters of bytes and time grow with each delivered unit and feed the bit rate in the next
 * sequence record. A picture that brings a sequence parameter set has the settings fetched again
 * before a record is built from them. Once the stream refuses a buffer, the callback is ended and
 * later units are turned away.
 */
#include "api/output.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "convert/fourcc.h"
#include "convert/preview.h"
#include "records/picture.h"
#include "settings/host_mapping.h"
#include "settings/sei_bits.h"

namespace h264 {
namespace {

// The rate of the session so far; what the settings promise before anything is out.
i32 measured_bit_rate(const EncSettings& s, const OutputSession& session) {
  // A time of 0 can't be divided by. Otherwise 1250000 bytes shown for 27000000 units, one second,
  // give 10000000 bits per second. The quotient is a double and is capped at the largest i32, so a
  // very short time can't overflow the cast.
  if (!session.time_delivered) return s.AvgBitrate;
  return static_cast<i32>(
      std::min(session.bytes_delivered * 8 * 27e6 / session.time_delivered, 2147483647.0));
}

// Pulldown shows film at the rate of the display.
i32 pulldown_rate_code(i32 code, i32 mode) {
  // Code 1 with mode 2 becomes 4, code 2 with mode 5 becomes 8; in mode 3, or with another code,
  // the rate stays.
  const bool to_30 = mode == 1 || mode == 2, to_60 = mode == 4 || mode == 5;
  if (code == 1) return to_30 ? 4 : to_60 ? 7 : code;
  if (code == 2) return to_30 ? 5 : to_60 ? 8 : code;
  return code;
}

// False for a unit with neither flag, such as a second field, which shares what was worked out for
// the first, and for negative picture types, which are no pictures.
bool opens_frame(const CodedUnitInfo& unit) {
  return unit.picture_type >= 0 && (unit.picture_flags & (kPicFrame | kPicFirstField));
}

}  // namespace

i32 write_to_output_stream(OutputStream* stream, const u8* data, i32 size) {
  const i32 chunk = stream->functions->chunk_size(stream);
  if (chunk <= 0) return size;
  for (i32 done = 0; done < size;) {
    // A full chunk is requested even for the tail, and the confirmed count says how much of it
    // holds data: 2500 bytes in chunks of 1024 are confirmed as 1024, 1024 and 452. A refusal
    // halfway leaves the earlier chunks with the host.
    void* buffer = stream->functions->request(stream, chunk);
    if (!buffer) return 0;
    const i32 count = std::min(chunk, size - done);
    std::memcpy(buffer, data + done, count);
    stream->functions->confirm(stream, count);
    done += count;
  }
  return size;
}

// They may have changed. Another frame rate holds from here on: time neither jumps nor runs back. The DTS
// count is also the PTS count of the first frame that is still to be shown, which may be a B picture that
// leads this one.
void StdVideoCallback::take_settings(const CodedUnitInfo& unit) {
  // Reads settings_ at each call, so the same count is timed once by the old settings and once by
  // the new. If it stood at 5000 and the new rate puts it at 4000, the shift grows by 1000.
  const auto pts = [&] {
    return compute_timestamps(settings_, unit.dts, unit.dts, session_->display_delay).pts;
  };
  const i64 before = pts();
  settings_ = encoder_.GetSettings().settings;
  time_shift_ += before - pts();
}

template <class Record>
void StdVideoCallback::send(u32 id, Record& record) const {
  // Records such as AuxPictureInfo are locals of the callers, so the pointer holds only during
  // this call.
  OutputStream* stream = session_->stream;
  stream->functions->aux_info(stream, 0, id, &record, sizeof record);
}

void StdVideoCallback::send_parameter_set_records(CodedUnitInfo& unit) const {
  const EncSettings& s = settings_;
  if (unit.has_sps) {
    AuxSequenceInfo sequence{};
    sequence.frame_rate_code =
        pulldown_rate_code(frame_rate_code(double(s.TimeScale) / s.NumUnitsInTick), s.PulldownMode);
    sequence.bit_rate = measured_bit_rate(s, *session_);
    sequence.max_bit_rate = s.HssRate;
    sequence.pulldown_mode = s.PulldownMode;
    // CpbSize counts bits, the record bytes.
    sequence.cpb_bytes = s.CpbSize / 8;
    send(H264_AUX_SEQUENCE, sequence);

    AuxGopInfo gop{};
    gop.size_code = 16;
    gop.max_intra_period = s.MaxIntraPeriod;
    gop.reordering_delay = s.BFramesCount + 1;
    gop.idr_period = s.IDRPeriod;
    gop.is_idr = (unit.picture_flags & kPicIdr) != 0;
    send(H264_AUX_GROUP_OF_PICTURES, gop);
  }
  if (unit.has_pps) send(H264_AUX_PARAMETER_SET, unit.parameter_set);
}

void StdVideoCallback::send_picture_records(CodedUnitInfo& unit) const {
  AuxPictureInfo picture{};
  picture.picture_code = picture_code(settings_, unit.picture_type);
  // The count is in fields: 10 and 11 both belong to frame 5.
  picture.frame_number = static_cast<i32>(unit.pts / 2);
  // In the standard, 5 and 6 repeat a field, 7 and 8 show the frame two or three times.
  picture.repeat_flag = unit.pic_struct >= 5 && unit.pic_struct <= 8;
  picture.top_field_first = settings_.TopFieldFirst;
  picture.frame_picture = settings_.InterlaceMode != 1;
  send(H264_AUX_PICTURE, picture);
  if (unit.sei_mask & sei_bit::kPicTiming) send(H264_AUX_PICTURE_TIMING, unit.picture_timing);
  if (unit.sei_mask & sei_bit::kBufferingPeriod) send(H264_AUX_BUFFERING_PERIOD, unit.buffering_period);
}

void StdVideoCallback::send_statistics() {
  EncoderStatistics s;
  encoder_.GetStatistics(s);
  AuxStatisticsInfo out{};
  out.frames_received = s.frames_received;
  out.frames_coded = s.frames_coded;
  out.encoding_ms = static_cast<u32>(s.total_time);
  out.coded_kbits = s.total_bits / 1000;
  out.average_kbits_per_second = s.average_bit_rate / 1000;
  // Times are in milliseconds: 50 frames in 2000 ms are 25 per second. The minimum of 1 avoids a
  // division by 0 at the start.
  out.frames_per_second = s.frames_coded * 1000.0 / std::max<u64>(s.total_time, 1);
  const auto copy = [](const PlaneFigures& from, double* to) {
    to[0] = from.y, to[1] = from.u, to[2] = from.v, to[3] = from.all;
  };
  copy(s.last_psnr, out.psnr_picture);
  copy(s.overall_psnr, out.psnr_overall);
  out.min_qp = s.min_qp;
  out.max_qp = s.max_qp;
  out.average_qp = s.average_qp;
  // The encoder counts the whole session, so the picture's share is the growth since the last
  // call. The old totals must be used before they are replaced below.
  out.picture_pure_ms = static_cast<u32>(s.encoding_time - last_pure_ms_);
  out.picture_ms = static_cast<u32>(s.total_time - last_total_ms_);
  last_pure_ms_ = s.encoding_time;
  last_total_ms_ = s.total_time;
  send(H264_AUX_STATISTICS, out);

  AuxBufferInfo buffer{};
  buffer.fullness_before = s.fullness_before;
  buffer.fullness_after = s.fullness_after;
  buffer.cpb_removal_delay = s.last_removal_delay;
  buffer.fullness_units = settings_.CpbFullnessUnits;
  buffer.cpb_size = settings_.CpbSize;
  send(H264_AUX_BUFFER, buffer);
  printers_.dbg_printf(instance_, 4, "H.264/AVC: beg fullness = %d, end fullness = %d", s.fullness_before,
                       s.fullness_after);
}

// The DTS never fall, and both fields of a frame have the same correction. What ends the stream has the times
// of the last picture.
AuxTimestampInfo StdVideoCallback::stamp(const CodedUnitInfo& unit) {
  AuxTimestampInfo out = timestamp_info(settings_, printers_, unit, session_->display_delay, time_shift_);
  // The correction is worked out once and kept for the second field: a computed DTS of 9000 that
  // the clock moves to 9100 leaves 100, which the other field adds as well.
  if (opens_frame(unit))
    dts_correction_ = decoding_clock_.Next(settings_, {out.dts, out.pts}, unit.picture_flags & kPicIdr,
                                           unit.compressed, unit.waiting) -
                      out.dts;
  if (unit.picture_type >= 0) last_time_ = {out.dts + dts_correction_, out.pts};
  out.dts = last_time_.dts;
  out.pts = last_time_.pts;
  return out;
}

int StdVideoCallback::DeliverAccessUnit(CodedUnitInfo& unit) {
  OutputSession& session = *session_;
  // The 0 that a delivery leaves in unit.size makes a second delivery of the same unit fail here
  // as well.
  if (ended_ || unit.size <= 0) return 1;
  const bool picture = unit.picture_type >= 0;
  if (picture) {
    const long long frame = unit.display_number / 2;
    const auto kind = static_cast<FrameKind>(unit.kind);
    if (kind == FrameKind::SceneChange)
      printers_.dbg_printf(instance_, 3, "H.264/AVC: New scene detected at frame %lld.", frame);
    else if (kind == FrameKind::Chapter || kind == FrameKind::ChapterIdr)
      printers_.dbg_printf(instance_, 3, "H.264/AVC: New chapter started at frame %lld.", frame);
    // Has to come before the records, which are built from settings_, and before stamp(), which
    // needs the new shift.
    if (unit.has_sps) take_settings(unit);
    send_parameter_set_records(unit);
    send_picture_records(unit);
  }

  // After a refusal nothing below runs, so the session's counters and last_reference stay at the
  // last unit that went out whole.
  if (!write_to_output_stream(session.stream, unit.data, unit.size)) {
    end();
    printers_.err_printf("H.264/AVC Error: Unable to transfer data to the output stream.");
    return 1;
  }

  if (picture) {
    send_statistics();
    // The buffer link is null in a session without a stream pass. That matters because the
    // multipass stream of an earlier session is kept and would otherwise be sent to.
    if (MultipassStream* pass = session.multipass; pass && links_.stat_out_buffer && links_.stat_out_count)
      // Not every picture has a record: none is sent twice.
      pass->functions->aux_info(pass, 0, H264_PASS_WRITE, links_.stat_out_buffer,
                                std::exchange(*links_.stat_out_count, 0));
    if (unit.user_byte_count > 0)
      session.stream->functions->aux_info(session.stream, 0, H264_AUX_USER_BYTES,
                                          const_cast<u8*>(unit.user_bytes), unit.user_byte_count);
  }
  send(H264_AUX_CODING, unit.coding);

  AuxTimestampInfo times = stamp(unit);
  // B pictures and second fields don't move it: after an abort, h264OutVideoFlush starts the new
  // sequence from this count.
  if (opens_frame(unit) && (unit.picture_type == kPictureI || unit.picture_type == kPictureP))
    session.last_reference = unit.pts;
  session.bytes_delivered += unit.size;
  // The duration counts fields and frame_time() is for a frame, hence the half: 2 fields at 25
  // frames per second add 1080000 units.
  session.time_delivered += unit.duration * frame_time(settings_) / 2;
  send(H264_AUX_TIMESTAMPS, times);
  // 27000 units are a millisecond, so the times are printed in milliseconds, with the plain counts
  // in brackets.
  printers_.dbg_printf(instance_, 4, "H.264/AVC: DTS = %lld (%lld), PTS = %lld (%lld)",
                       static_cast<long long>(times.dts / 27000), static_cast<long long>(unit.coding_number),
                       static_cast<long long>(times.pts / 27000),
                       static_cast<long long>(unit.display_number));
  unit.size = 0;
  return 0;
}

int StdVideoCallback::DeliverPreview(const PreviewRequest& request) {
  auto* frame = static_cast<PreviewFrame*>(request.host_frame);
  if (!frame) return -1;
  // Cleared first, so that a host which uses the frame again doesn't take the last picture for a
  // new one when filling fails.
  frame->flags &= ~H264_PREVIEW_FILLED;
  // With previews off, an unfilled frame is the expected outcome and counts as success.
  if (!fill_preview(request, *frame)) return request.enable ? -1 : 0;
  frame->flags |= H264_PREVIEW_FILLED;
  // The flag is set before this call, so the host finds it there. A frame that wasn't filled gets
  // no call.
  if (frame->complete) frame->complete(frame);
  return 0;
}

bool StdVideoCallback::fill_preview(const PreviewRequest& request, PreviewFrame& frame) const {
  PlaneLayout layout;
  // The layout gives the number of planes, so the pointers can be checked only after it. This
  // comes before the test of enable: a bad frame gets its warning even with previews off.
  bool valid = describe_frame_planes(frame.fourcc, frame.width, frame.height, frame.stride[0], layout) == 0;
  for (int i = 0; valid && i < layout.plane_count; ++i) valid = frame.plane[i] != nullptr;
  if (!valid) {
    printers_.wrn_printf("Invalid preview frame.");
    return false;
  }
  if (!request.enable) return false;
  if (!request.picture8 && !request.picture16) {
    printers_.wrn_printf("No encoder preview available.");
    return false;
  }
  if (i64{frame.width} < request.width || i64{frame.height} < request.height) {
    printers_.wrn_printf("Target buffer is bigger than preview buffer. Check the sizes of preview frame.");
    return false;
  }
  if (preview_convert(request, frame) != 0) {
    // The temporary array lives until the call returns, and its fifth character is 0, which ends
    // the string.
    printers_.wrn_printf("No encoder preview possible for %s colorspace.", fourcc_text(frame.fourcc).data());
    return false;
  }
  return true;
}

}  // namespace h264
