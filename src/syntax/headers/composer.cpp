#include "syntax/headers/composer.h"

#include "settings/video_types.h"
#include "syntax/bitstream/nal.h"
#include "syntax/headers/parameter_sets.h"

namespace h264 {
namespace {

// Formats whose headers fill areas of fixed size.
constexpr bool is_p2_intra(i32 type) { return type == 18 || type == 19 || type == 82; }
constexpr bool is_avc_intra_422(i32 type) { return type >= 104 && type <= 106; }
constexpr bool is_rp2027_intra(i32 type) { return type == 33 || type == 34 || type == 72; }
constexpr bool is_xavc_intra(i32 type) { return type >= 87 && type <= 95; }
constexpr bool is_long_g(i32 type) { return type >= 78 && type <= 81; }

constexpr i32 parameter_set_block(i32 type) { return is_p2_intra(type) || is_xavc_intra(type) ? 256 : 0; }
constexpr i32 header_block(i32 type) {
  return is_long_g(type) ? 2048 : is_rp2027_intra(type) || is_avc_intra_422(type) ? 512 : 0;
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

int CComposer::Init(const CodingContext& coding, const PpsList& pps, CExtAllacator) {
  coding_ = &coding;
  pps_ = &pps;
  return 0;
}

bool CComposer::SpsDue(const EncFrameContext& c) const {
  const EncSettings& s = *coding_->settings;
  if (!c.opens_frame()) return false;
  if (video_type_is(s.VideoType, kIntraFormat))
    return is_due(s.WriteSPS ? Repeat::IdrPictures : Repeat::FirstPicture, c);
  return is_due(s.WriteSPS ? Repeat::IPictures : Repeat::IdrPictures, c);
}

bool CComposer::PpsDue(const EncFrameContext& c) const {
  const EncSettings& s = *coding_->settings;
  if (video_type_is(s.VideoType, kIntraFormat))
    return is_due(s.WritePPS ? Repeat::IdrPictures : Repeat::FirstPicture, c);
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
  slot.context->sps_written = 1;
  pad_nal_to_size(out, 0, parameter_set_block(s.VideoType));
}

void CComposer::WritePpsUnits(PictureEncodeSlot& slot) {
  const EncSettings& s = *coding_->settings;
  BitWriter& out = *slot.output_writer;
  slot.context->pps_written = 1;
  slot.context->pps_offset = static_cast<i32>(out.bytes_written());
  for (const PpsRecord& pps : *pps_) write_pps_nal(*slot.header_writer, out, *coding_->sps, pps, s.AnnexB);
  pad_nal_to_size(out, slot.context->pps_offset, parameter_set_block(s.VideoType));
  pad_nal_to_size(out, 0, header_block(s.VideoType));
}

void CComposer::WriteAuHeaders(PictureEncodeSlot& slot) {
  if (slot.skip_headers) return;
  const EncSettings& s = *coding_->settings;
  EncFrameContext& c = *slot.context;
  if (s.StreamType >= 2) {
    if (s.WriteAUD) write_aud_nal(*slot.header_writer, *slot.output_writer, c.type, s.AnnexB);
    if (SpsDue(c)) WriteSpsUnits(slot);
    if (PpsDue(c)) WritePpsUnits(slot);
    constexpr i32 kShortFiller = 6;
    if (is_p2_intra(s.VideoType) && c.sps_written && c.pps_written)
      write_filler_nal(*slot.header_writer, *slot.output_writer, kShortFiller, s.AnnexB);
  }
}

void CComposer::CommitDelivery(const EncFrameContext&) {}

}  // namespace h264
