/*
 * Decides which units go ahead of a picture's slices and appends them to the slot's output writer.
 * Init comes first, since the other methods read the settings, PPS list and format traits it
 * stores. WriteAuHeaders asks SpsDue and PpsDue, records their answers in the context and then
 * writes the units in stream order. Some padding counts from byte 0 of the output, so the writer
 * should hold only this access unit.
 */
#include "syntax/headers/composer.h"

#include "settings/presets/video_types.h"
#include "syntax/bitstream/nal.h"
#include "syntax/headers/parameter_sets.h"

namespace h264 {
namespace {

// The headers of some formats fill blocks of fixed size: the parameter sets one each, or all of them one.
constexpr i32 parameter_set_block(u32 traits) {
  return traits & (kP2Intra | kXavcIntraCbg | kXavc4kIntraVbr) ? 256 : 0;
}
constexpr i32 header_block(u32 traits) {
  return traits & kLongP2 ? 2048 : traits & (kRp2027Intra | kAvcIntra422) ? 512 : 0;
}

enum class Repeat { FirstPicture, IdrPictures, IPictures, Always };

// An I picture after a change of settings brings the parameter sets in any case.
bool is_due(Repeat repeat, const EncFrameContext& c) {
  if (repeat == Repeat::Always) return true;
  if (c.type != kPictureI) return false;
  if (c.repeat_parameter_sets) return true;
  switch (repeat) {
    case Repeat::FirstPicture:
      return c.coding_number == 0;
    case Repeat::IdrPictures:
      return c.is_idr();
    default:
      return true;
  }
}

}  // namespace

int CComposer::Init(const CodingContext& coding, const PpsList& pps, CExtAllacator allocator) {
  coding_ = &coding;
  pps_ = &pps;
  traits_ = traits_of(coding.settings->VideoType);
  return sei_.Init(coding, allocator);
}

bool CComposer::SpsDue(const EncFrameContext& c) const {
  const EncSettings& s = *coding_->settings;
  if (!c.opens_frame()) return false;
  if (is(kIntraFormat)) return is_due(s.WriteSPS ? Repeat::IdrPictures : Repeat::FirstPicture, c);
  return is_due(s.WriteSPS ? Repeat::IPictures : Repeat::IdrPictures, c);
}

bool CComposer::PpsDue(const EncFrameContext& c) const {
  const EncSettings& s = *coding_->settings;
  if (is(kIntraFormat)) return is_due(s.WritePPS ? Repeat::IdrPictures : Repeat::FirstPicture, c);
  // Values other than 0 and 1 put the PPS before every picture, even one that doesn't open a
  // frame.
  return is_due(s.WritePPS == 0   ? Repeat::IdrPictures
                : s.WritePPS == 1 ? Repeat::IPictures
                                  : Repeat::Always,
                c);
}

void CComposer::WriteSpsUnits(PictureEncodeSlot& slot) {
  const EncSettings& s = *coding_->settings;
  BitWriter& out = *slot.output_writer;
  write_sps_nal(*slot.header_writer, out, *coding_->sps, s.AnnexB);
  write_sps_extension_nal(*slot.header_writer, out, *coding_->aux, s.AnnexB);
  // Counts from byte 0, so a delimiter written earlier is part of the block.
  pad_nal_to_size(out, 0, parameter_set_block(traits_));
}

void CComposer::WritePpsUnits(PictureEncodeSlot& slot) {
  const EncSettings& s = *coding_->settings;
  BitWriter& out = *slot.output_writer;
  // Must be taken before the loop, because the PPS block is measured from here.
  slot.context->pps_offset = static_cast<i32>(out.bytes_written());
  for (const PpsRecord& pps : *pps_) write_pps_nal(*slot.header_writer, out, *coding_->sps, pps, s.AnnexB);
  pad_nal_to_size(out, slot.context->pps_offset, parameter_set_block(traits_));
  pad_nal_to_size(out, 0, header_block(traits_));
}

void CComposer::WriteAuHeaders(PictureEncodeSlot& slot) {
  const EncSettings& s = *coding_->settings;
  EncFrameContext& c = *slot.context;
  BitWriter& out = *slot.output_writer;
  // StreamType 0 gets neither kind, 1 only messages, 2 both, 3 and above only parameter sets.
  const bool parameter_sets = s.StreamType >= 2;
  const bool sei = s.StreamType == 1 || s.StreamType == 2;
  c.sps_written = parameter_sets && SpsDue(c);
  c.pps_written = parameter_sets && PpsDue(c);
  c.sei_mask = 0;

  if (parameter_sets && s.WriteAUD) write_aud_nal(*slot.header_writer, out, c.type, s.AnnexB);
  if (c.sps_written) WriteSpsUnits(slot);
  // No message may come before a buffering period (clause 7.4.1.2.3).
  const bool sequence_sei = sei && c.sps_written, sequence_last = sei_.BeginsBufferingPeriod(c);
  // Stands between SPS and PPS, unless a buffering period begins; then it waits until WriteAuSei
  // has run.
  if (sequence_sei && !sequence_last) sei_.WriteSequenceSei(slot);
  if (c.pps_written) WritePpsUnits(slot);
  constexpr i32 kShortFiller = 6;
  if (is(kP2Intra) && c.sps_written && c.pps_written)
    write_filler_nal(*slot.header_writer, out, kShortFiller, s.AnnexB);
  if (sei) sei_.WriteAuSei(slot);
  if (sequence_sei && sequence_last) sei_.WriteSequenceSei(slot);
  flush_bits(out);
}

void CComposer::CommitDelivery(const EncFrameContext& context) { sei_.CommitDelivery(context); }

}  // namespace h264
