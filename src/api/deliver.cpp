// From written slices to the host: the access unit, its place in the buffer model, statistics, previews.
#include <algorithm>
#include <cstring>
#include <utility>

#include "api/encoding_session.h"
#include "api/precoded.h"
#include "settings/presets/video_types.h"
#include "settings/sei_bits.h"
#include "syntax/bitstream/nal.h"
#include "syntax/sei/timecode.h"

namespace h264 {
namespace {

// Formats whose access units are whole words.
bool pads_to_words(i32 video_type) { return video_type_is(video_type, kLongP2 | kAvcIntra422); }

// The number that messages give a picture: that of AuxPictureInfo.
long long frame_number(const EncSettings& s, const EncFrameContext& c) {
  // The division drops the remainder, so two successive values share a number: 6 and 7 both give
  // 3.
  return static_cast<long long>(time_shown(s, c) / 2);
}

// The standard limits the bins of an arithmetic coder by the bytes of the access unit (clause 7.4.2.10).
i64 bytes_for_bins(i64 bins, i64 raw_bits) { return (96 * bins - 3 * raw_bits + 1023) / 1024; }

// Packs the rows without gaps: the source advances by its stride, the destination only by the
// row's own bytes. Both lengths are in bytes, so callers multiply by the sample size, and `to`
// needs room for `row_bytes * rows`.
void copy_rows(u8* to, const void* from, size_t row_bytes, int rows, size_t stride_bytes) {
  const u8* line = static_cast<const u8*>(from);
  for (int y = 0; y < rows; ++y, line += stride_bytes, to += row_bytes) std::memcpy(to, line, row_bytes);
}

// The samples of a preview. Grey, for pictures without colour never write theirs.
bool allocate_preview(AlignedBuffer<u8>& buffer, size_t samples, int bit_depth, CExtAllacator allocator) {
  // Above 8 bits a sample takes two bytes, so the allocation doubles, while the fill below still
  // counts samples. Mid-grey is half the range: 1 << 9 = 512 at 10 bits, 128 at 8.
  const bool deep = bit_depth > 8;
  if (!buffer.allocate(deep ? 2 * samples : samples, allocator)) return false;
  if (deep)
    std::fill_n(reinterpret_cast<u16*>(buffer.data()), samples, static_cast<u16>(1 << (bit_depth - 1)));
  else
    std::fill_n(buffer.data(), samples, u8{128});
  return true;
}

}  // namespace

// Ends because DeliverOldest erases the flight that it handled, also when the picture was dropped
// or lost.
void EncodingSession::DeliverAll() {
  while (!flights_.empty()) DeliverOldest();
}

// Takes the picture at the front through writing, buffer accounting, filler and output, then gives
// up its slot and frame. A pre-coded unit skips the writing and only has its identifiers adapted.
// The order matters: EndPicture has to book the unit before the overrun test and the filler look
// at the buffer.
void EncodingSession::DeliverOldest() {
  Flight& f = flights_.front();
  EncFrameContext& c = *f.context;
  if (f.precoded) {
    if (!restamp_precoded_unit(*f.slot, settings_.coding(), settings_.pps(), last_idr_pic_id_)) {
      printers_.err_printf(
          "H.264/AVC Error: the pre-coded access unit %lld has another layout and was dropped.",
          frame_number(current(), c));
      f.slot->output.reset();
      lost_picture_ = true;
    }
    // The level is read before BeginPicture, as WriteAccessUnit does too, so that it describes the
    // buffer without this picture.
    f.written_level = writing_->GetCpbFullnessBits();
    writing_->BeginPicture(c, true);
    writing_->ResetMbStats();
  } else {
    last_idr_pic_id_ = c.idr_number;
    // Each false means that the slices were sent off to be coded again, and the next turn waits
    // for them and writes the unit afresh.
    while (!WriteAccessUnit(f)) {
    }
    Store(f);
    f.slot->filter_group->Join();  // the host may look at the picture, and its planes are used again
  }
  writing_->EndPicture(&c, f.unit_bits(), true);
  WarnOfOverrun(f);
  if (const char* reason = writing_->TakeStatisticsError())
    printers_.err_printf("H.264/AVC Error: %s.", reason);
  WriteFiller(f);
  if (!f.precoded && f.estimated_slice_bits > 0) {
    double& ratio = size_ratio_[c.type];
    const double measured = double(c.slice_bits) / f.estimated_slice_bits;
    ratio = std::clamp((ratio + measured) / 2, 0.8, c.type == kPictureI ? 2.0 : 1.2);
  }
  Output(f);
  // `f` and `c` are references into the flight and its frame, so the erasure comes last and
  // neither may be used after it.
  f.slot->context = nullptr;
  queue_.ReleaseFrame(&c);
  flights_.erase(flights_.begin());
}

// Writes the whole unit from the finished slices. True means that it stands; false means that
// CodeAgain was called and the caller must come back. Whatever must happen once per picture is
// therefore tied to `write_count` being 0.
bool EncodingSession::WriteAccessUnit(Flight& f) {
  EncFrameContext& c = *f.context;
  BitWriter& out = f.slot->output;
  // The slice writers may only be read once their jobs are done. Resetting the output then
  // discards what an earlier pass wrote.
  f.slot->slice_group->Join();
  out.reset();
  if (c.frame->picture.end_before && c.opens_frame()) {
    // Too late for the access unit that it belongs to.
    write_end_of_seq_nal(f.slot->headers, out, c.settings.AnnexB, false);
    // These bits belong to the previous sequence but sit in this unit's buffer, so their number is
    // kept apart. Every pass writes them again, yet only the first charges them to the rate
    // control.
    f.foreign_bits = out.bits_written();
    if (c.write_count == 0) writing_->AddSpentBits(f.foreign_bits);
  }
  f.written_level = writing_->GetCpbFullnessBits();
  // Computed on the first pass only, so a picture that is coded again keeps the same delays.
  // DeliverUnit later hands them to the host.
  if (c.write_count == 0 && (c.flags & kPicGopStart)) {
    c.initial_removal_delay = writing_->GetInitialCpbRemovalDelay(c);
    c.initial_removal_delay_offset = writing_->GetInitialCpbRemovalDelayOffset(c);
  }
  composer_.WriteAuHeaders(*f.slot);
  // The increment happens on every pass and BeginPicture only on the first. After two passes the
  // count is 2, which the host sees as `write_passes`.
  if (c.write_count++ == 0) writing_->BeginPicture(c, false);
  WriteSlices(f);
  // The size of a unit that found no memory says nothing; its loss is reported on delivery.
  if (out.failed() || !DecideRecode(f, *writing_, f.unit_bits())) return true;
  CodeAgain(f);
  return false;
}

// Appends the slices to the headers already in the output and gathers the picture's figures from
// them, then adds padding and, where due, the end of the sequence. The caller's recode decision
// follows, so all figures have to be complete here.
void EncodingSession::WriteSlices(Flight& f) {
  EncFrameContext& c = *f.context;
  CodingSlot& slot = *f.slot;
  BitWriter& out = slot.output;
  // Counts everything in the output so far, including an end-of-sequence unit placed before the
  // headers.
  const i64 header_bits = out.bits_written();
  // Statistics of a rejected pass must not be added to those of the new one, so the sums, here and
  // below, start over.
  writing_->ResetMbStats();
  writing_->SetHeaderBits(header_bits);
  // The limits start at the wrong ends, 51 being the largest QP of 8-bit H.264, so that the first
  // slice replaces both.
  c.min_qp = 51;
  c.max_qp = 0;
  c.qp_sum = c.slice_bits = c.largest_slice_bits = 0;
  c.densest_slice = 0;

  i64 bins = 0;
  i32 macroblocks = 0;
  for (int i = 0; i < slot.slice_count; ++i) {
    SliceEncoder& slice = slot.slices[i];
    // Measured in the output rather than in the slice's writer, so what the NAL packaging adds is
    // included.
    const i64 before = out.bits_written();
    write_nal_unit(*slice.writer, out, slice.nal);
    const i64 bits = out.bits_written() - before;
    bins += slice.bin_count;
    macroblocks += slice.mb_count;
    c.slice_bits += bits;
    c.largest_slice_bits = std::max<i32>(c.largest_slice_bits, static_cast<i32>(bits));
    // Bits per macroblock, which makes slices of different lengths comparable: 24000 bits over
    // 1200 macroblocks give 20.
    c.densest_slice = std::max(c.densest_slice, double(bits) / slice.mb_count);
    c.min_qp = std::min(c.min_qp, slice.write_stats.min_qp);
    c.max_qp = std::max(c.max_qp, slice.write_stats.max_qp);
    c.qp_sum += slice.write_stats.qp_sum;
    writing_->AddMbStats(slice.write_stats);
  }
  c.average_qp = double(c.qp_sum) / macroblocks;

  const bool budget = current().RCMode == static_cast<i32>(RateMode::Intra);
  const i64 raw_bits = i64{writing_->GetRawMbBits()} * macroblocks;
  // The smallest size in bytes that the bins allow. The standard's limit concerns the slice units,
  // so headers and four bytes per slice in Annex B streams come on top. With 100000 bins and
  // 1000000 raw bits the term is (9600000 - 3000000 + 1023) / 1024 = 6446 bytes. CAVLC has no such
  // limit, and the intra budget mode leaves it out.
  const i64 minimum = header_bits / 8 +
                      (c.pps->entropy_coding_mode_flag && !budget ? bytes_for_bins(bins, raw_bits) : 0) +
                      (c.settings.AnnexB ? 4 * slot.slice_count : 0);
  const i64 unpadded_bits = out.bits_written();
  // Few bins make the sum negative: 10000 bins with the same raw bits give about -1991 bytes.
  // Hence the floor at zero.
  pad_au_with_zero_words(out, static_cast<i32>(std::max<i64>(minimum, 0)),
                         pads_to_words(c.settings.VideoType) ? 4 : 1);
  if (budget) {
    const i64 padding_bits = out.bits_written() - unpadded_bits;  // counts: every unit has the same size
    // What is left of the fixed picture size after slices and padding. A target of 800000 bits
    // with 760000 in slices and 160 of padding leaves 39840 bits, or 4980 bytes. The number is
    // recorded in VBR too, but the zeros are written only without it.
    writing_->SetBudgetPadBytes((writing_->GetTargetBits(0) - c.slice_bits - padding_bits) / 8);
    if (!writing_->IsVbr())
      write_zero_bytes(out, writing_->GetBudgetPadBytes(), c.pps->entropy_coding_mode_flag);
  }
  // Follows all padding. After a first field it would separate the two fields of one frame, so it
  // waits for the second.
  if (c.frame->picture.end_of_sequence && !(c.flags & kPicFirstField))
    write_end_of_seq_nal(slot.headers, out, c.settings.AnnexB, false);
}

// What doesn't fit its class or the decoder's buffer at the largest QP leaves as it is.
void EncodingSession::WarnOfOverrun(const Flight& f) {
  const EncFrameContext& c = *f.context;
  const i32 budget = writing_->GetTargetBits(kPictureI);
  const HRD_State& buffer = writing_->GetHrdState();
  // Compares the slices alone with the budget; headers and filler don't count.
  const bool over_budget = current().rate_mode() == RateMode::Intra && c.slice_bits > budget;
  const bool late = buffer.IsEnabled() && buffer.GetFullness() < 0;
  // The exchange is reached only when there is something to report, so a harmless picture doesn't
  // use up the single warning of the session. If both conditions hold, the budget message wins.
  if (!(over_budget || late) || std::exchange(overrun_reported_, true)) return;
  const long long number = frame_number(current(), c);
  if (over_budget)
    printers_.wrn_printf(
        "H.264/AVC Warning: picture %lld takes %lld bytes at the largest quantiser, but its format allows "
        "%d. Later ones aren't reported.",
        number, static_cast<long long>(c.slice_bits / 8), budget / 8);
  else
    printers_.wrn_printf(
        "H.264/AVC Warning: picture %lld is too large for the decoder's buffer and arrives late. Later ones "
        "aren't reported.",
        number);
}

void EncodingSession::WriteFiller(Flight& f) {
  EncFrameContext& c = *f.context;
  // Two demands are met by one filler unit: the bytes that the rate control asks for and the
  // padding set for this flight.
  const i64 filler = writing_->GetFillerBytes() + f.pad_bits / 8;
  if (filler > 0) {
    const i64 before = f.slot->output.bits_written();
    c.filler_bytes =
        write_filler_nal(f.slot->headers, f.slot->output, static_cast<i32>(filler), c.settings.AnnexB);
    // Charges only what the unit took beyond the request. If 3 bytes were asked for and the unit
    // came to 6, 48 - 24 = 24 bits are added.
    writing_->AddSpentBits(f.slot->output.bits_written() - before - 8 * filler);  // no unit is that small
  }
  // Runs with or without filler, and before Output, since the monitor record takes the fullness
  // and the final size from here.
  writing_->GetVbvFullness(c.fullness_before, c.fullness_after);
  c.access_unit_bits = f.slot->output.bits_written();
}

// Previews come before the coded unit, and CommitDelivery comes last, once the unit has been
// handed over. Pre-coded units have neither quality figures nor previews.
void EncodingSession::Output(Flight& f) {
  EncFrameContext& c = *f.context;
  statistics_.CountPicture(c, queue_.slot_count());
  if (current().CalcQuality && !f.precoded) PublishQuality(f);
  // Waits for the second field, since the preview shows the whole frame.
  if (callback_ && !f.precoded && !(c.flags & kPicFirstField)) DeliverPreviews(c);
  DeliverUnit(f);
  composer_.CommitDelivery(c);
}

void EncodingSession::PublishQuality(Flight& f) {
  const EncFrameContext& c = *f.context;
  // Measured even when no monitor is open, because the statistics use it as well; `last_psnr`
  // below reads its result.
  statistics_.MeasureQuality(c);
  if (!settings_.monitor().is_open()) return;
  const PlaneFigures& psnr = statistics_.last_psnr();
  MonitorRecord record{};
  record.psnr[0] = static_cast<float>(psnr.y);
  record.psnr[1] = static_cast<float>(psnr.u);
  record.psnr[2] = static_cast<float>(psnr.v);
  record.bits = static_cast<u32>(c.access_unit_bits);
  record.frame_statistic = c.complexity;
  record.buffer_fullness = c.fullness_before;
  record.frame_byte = static_cast<u8>(c.source_mode);
  record.picture_type = static_cast<u8>(c.type);
  // The cast drops the fraction: an average of 27.9 is shown as 27.
  record.qp = static_cast<u8>(c.average_qp);
  settings_.monitor().publish(record, [this] { return stop_.load(); });
}

// ---- Previews --------------------------------------------------------------------------------------

void EncodingSession::DeliverPreviews(const EncFrameContext& c) {
  static constexpr const char* kErrors[2] = {
      "H.264 Encoder Error: No memory available for original frame preview",
      "H.264 Encoder Error: No memory available for reconstructed frame preview"};
  const CodingContext& coding = settings_.coding();
  const PlaneGeometry *luma = c.luma, *chroma = c.chroma;
  const size_t sample = coding.deep() ? 2 : 1;
  for (int kind = 0; kind < 2; ++kind) {
    if (!c.frame->preview[kind]) continue;
    // A second field's planes start inside the frame that both make.
    const SamplePlanes& planes = kind ? c.picture->frame->planes : c.frame->picture.planes;
    AlignedBuffer<u8>& buffer = preview_[kind];
    PreviewRequest request;
    request.host_frame = c.frame->preview[kind];
    // Allocated on first use and kept for later pictures. Three planes of luma size are enough
    // even for 4:4:4: 1920x1080 takes 6220800 samples.
    if (!buffer &&
        !allocate_preview(buffer, size_t{3} * luma->width * luma->height, coding.bit_depth, allocator_)) {
      printers_.err_printf("%s", kErrors[kind]);
      callback_->DeliverPreview(request);  // not enabled: the frame mustn't stay marked as filled
      continue;
    }
    u8* to = buffer.data();
    copy_rows(to, planes.origin[0], luma->width * sample, luma->height, luma->stride * sample);
    to += size_t(luma->width) * luma->height * sample;
    // Chroma follows luma directly, Cb then Cr. Without colour the width is 0, and the grey from
    // the allocation stays in place.
    for (int i = 1; i < 3 && chroma->width; ++i) {
      copy_rows(to, planes.origin[i], chroma->width * sample, chroma->height, chroma->stride * sample);
      to += size_t(chroma->width) * chroma->height * sample;
    }
    request.enable = 1;
    if (coding.deep())
      request.picture16 = reinterpret_cast<const u16*>(buffer.data());
    else
      request.picture8 = buffer.data();
    request.width = luma->width;
    request.height = luma->height;
    // A monochrome stream is announced as 4:2:0, whose chroma planes then fall on the grey samples
    // behind luma.
    request.chroma_format = std::max(coding.sps->chroma_format_idc, 1);
    request.bit_depth = coding.bit_depth;
    request.matrix_coefficients = coding.sps->vui.matrix_coefficients;
    request.full_range = kind ? coding.sps->vui.video_full_range_flag : 0;
    request.progressive = current().InterlaceMode == 0;
    request.converter = converter_;
    callback_->DeliverPreview(request);
  }
}

// ---- The unit itself -------------------------------------------------------------------------------

void EncodingSession::DeliverUnit(Flight& f) {
  const EncFrameContext& c = *f.context;
  BitWriter& out = f.slot->output;
  // Tested before the callback, so that a lost picture is recorded even if nobody receives units.
  if (out.failed()) {
    printers_.err_printf("H.264/AVC Error: no memory for the coded picture %lld.",
                         frame_number(current(), c));
    lost_picture_ = true;
    return;
  }
  if (!callback_) return;
  const EncSettings& s = current();
  CodedUnitInfo& u = unit_;
  // Cleared first, so that fields set only under a condition read as zero. The record is a member
  // because WriteEndOfStream builds on the last one.
  u = {};
  // Lent, not copied: the bytes lie in the slot's output, which is reset when the slot is written
  // again.
  u.data = out.bytes();
  u.size = static_cast<i32>(out.bytes_written());
  u.user_bytes = c.frame->user_info;
  u.user_byte_count = c.frame->user_info_size;
  u.picture_type = c.type;
  u.picture_flags = c.flags;
  u.display_number = c.display_number + s.PicNumOffset;
  u.coding_number = c.coding_number + s.PicNumOffset;
  u.duration = c.duration;
  const i64 time_base = c.frame->time_base + s.PulldownPicNumOffset;
  u.pts = time_base + c.pts;
  u.dts = time_base + c.dts;
  next_dts_ = u.dts + u.duration;
  compressed_end_.reset();
  u.kind = c.source_mode;
  u.pic_struct = c.pic_struct;
  u.has_sps = c.sps_written;
  u.has_pps = c.pps_written;
  u.sei_mask = c.sei_mask;
  if (u.has_pps) u.parameter_set.pps_offset = c.pps_offset;
  // Filled only if the unit really carries this message, which the mask tells the host.
  if (u.sei_mask & sei_bit::kPicTiming) {
    AuxPictureTimingInfo& t = u.picture_timing;
    t.cpb_removal_delay = c.cpb_removal_delay;
    t.dpb_output_delay = c.dpb_output_delay;
    t.pic_struct = c.timing.pic_struct;
    t.counting_type = c.timing.counting_type;
    t.frames = c.timing.n_frames;
    t.seconds = c.timing.seconds;
    t.minutes = c.timing.minutes;
    t.hours = c.timing.hours;
  }
  if (u.sei_mask & sei_bit::kBufferingPeriod) {
    u.buffering_period.seq_parameter_set_id = settings_.coding().sps->seq_parameter_set_id;
    u.buffering_period.initial_cpb_removal_delay = c.initial_removal_delay;
    u.buffering_period.initial_cpb_removal_delay_offset = c.initial_removal_delay_offset;
  }
  // The margins below are the buffer level before the picture minus its slice bits, once as
  // planned and once as written: a level of 900000 and 400000 bits leave 500000.
  const i32 planned_bits = static_cast<i32>(c.estimated_bits), slice_bits = static_cast<i32>(c.slice_bits);
  u.coding = {.planned_qp = f.planned_qp,
              .coding_passes = c.recode_count,
              .write_passes = c.write_count,
              .planned_bits = planned_bits,
              .slice_bits = slice_bits,
              .planned_level = f.planned_level,
              .written_level = f.written_level,
              .planned_margin = f.planned_level - planned_bits,
              .written_margin = f.written_level - slice_bits};
  callback_->DeliverAccessUnit(u);
}

// A stream that was only compressed input may go on in the next session.
void EncodingSession::WriteEndOfStream() {
  if (!begun_ || !statistics_.frames_coded() || current().WriteEOS != 1 || !callback_) return;
  // Borrows the buffers of slot 0, so every picture must have been delivered by now.
  CodingSlot& slot = queue_.slot(0);
  write_end_of_seq_nal(slot.headers, slot.output, current().AnnexB, true);
  unit_.data = slot.output.bytes();
  unit_.size = static_cast<i32>(slot.output.bytes_written());
  // Marks a unit without a picture. Fields not set here keep the values of the last unit
  // delivered.
  unit_.picture_type = -1;
  unit_.has_sps = 0;
  unit_.user_byte_count = 0;
  callback_->DeliverAccessUnit(unit_);
}

}  // namespace h264
