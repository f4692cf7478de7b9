/*
 * Decides which SEI messages go with a picture and writes them in a set order. Request turns
 * picture type, format traits and settings into bits; WriteMessages masks them with SeiMask and
 * passes the messages to SeiUnits. WriteSequenceSei takes its records from key_list, WriteAuSei
 * from own_list, and the latter leaves its request in sei_mask, which CommitDelivery reads once
 * the picture is out. Init must come first, as it sets the traits, areas and payload buffer that
 * the rest relies on.
 */
#include "syntax/sei/sei_composer.h"

#include <algorithm>
#include <cstring>

#include "h264outvideo/h264outvideo.h"
#include "settings/presets/video_types.h"
#include "settings/sei_bits.h"
#include "syntax/sei/payloads.h"

namespace h264 {
namespace {

using namespace sei_bit;

// These pass without a bit in SeiMask; Request alone decides about them.
constexpr u32 kAlwaysGranted = kDivXMarker | kEncoderId;

// Formats whose records go into the first area, through write_user_data_area.
constexpr u32 kRecordsInAreas = kRp2027Intra | kXavcIntraCbg;
// Formats that get both areas, through write_timecode_and_vanc, with no use of the record list.
constexpr u32 kTimecodeAndVanc = kP2Intra | kAvcIntra422 | kLongP2;

constexpr u32 kRegistered = 1, kUnregistered = 2;  // UserDataRecord::type

constexpr i32 kWriteOnce = 1;  // EncSettings::WriteSettingsInfo

// Identifies the message that names this encoder.
constexpr u8 kEncoderUuid[kUuidSize] = {0x00, 0xf3, 0xd9, 0xb3, 0x8a, 0x25, 0x40, 0xb1,
                                        0xb5, 0x8e, 0xec, 0x84, 0xbd, 0xbf, 0xd5, 0x04};

constexpr u8 kDivXPlus[] = {0xfa, 0x5e, 0xfe, 0x40, 0xa6, 0xaf, 0x11, 0xdd, 0xa6, 0x59, 0x00, 0x02, 0xa5,
                            0xd5, 0xc5, 0x1b, 'D',  'i',  'v',  'X',  ' ',  'P',  'l',  'u',  's',  ' '};

// A record says with which field of its frame it goes; frame pictures count as first fields.
bool is_for_picture(const UserDataRecord& r, const EncFrameContext& c) {
  // A record for both fields matches twice in a field pair and is written with each. One for the
  // second field is not written with a frame picture.
  constexpr u32 kBothFields = 2;
  return r.field == kBothFields || r.field == (c.opens_frame() ? 0 : 1);
}

// An extended country code takes two bytes.
bool is_complete(const UserDataRecord& r) {
  constexpr u8 kExtendedCountryCode = 0xff;
  return r.data && r.size && (r.type != kRegistered || r.size > 1 || r.data[0] != kExtendedCountryCode);
}

void write_unregistered(SeiUnits& units, const u8* data, size_t size) {
  units.Write(kSeiUserDataUnregistered, [&](BitWriter& w) {
    put_bytes(w, data, size);
    // The payload must hold a whole identifier: 10 bytes of data get six bytes 0xFF behind them.
    for (; size < kUuidSize; ++size) w.put(0xff, 8);
  });
}

}  // namespace

int SeiComposer::Init(const CodingContext& coding, CExtAllacator allocator) {
  constexpr size_t kShortPayloads = 256;
  // Only the pointer is kept, so the coding context must outlive the composer.
  coding_ = &coding;
  traits_ = traits_of(coding.settings->VideoType);
  areas_ = sei_areas(traits_, coding.luma->height, coding.sps->chroma_format_idc);
  settings_info_due_ = coding.settings->WriteSettingsInfo != 0;
  const size_t largest = std::max(areas_.first.message_size, areas_.second.message_size);
  // The buffer starts large enough for the biggest area message, and with at least 256 bytes where
  // the format has no areas.
  return payload_.allocate(std::max(largest, kShortPayloads), allocator) ? 0 : 2;
}

void SeiComposer::CommitDelivery(const EncFrameContext& c) {
  // Cleared here and not while writing, so that the message stays due until a picture that asked
  // for it has left. With other nonzero values of WriteSettingsInfo it is repeated at each IDR
  // picture.
  if ((c.sei_mask & kSettingsInfo) && coding_->settings->WriteSettingsInfo == kWriteOnce)
    settings_info_due_ = false;
}

SeiUnits SeiComposer::Units(PictureEncodeSlot& slot) {
  const EncSettings& s = *coding_->settings;
  // Each SeiUnits works on the same payload_, so one must be closed before the next is made.
  return SeiUnits(*slot.header_writer, payload_, *slot.output_writer, s.AnnexB, s.WriteSingleSEI);
}

// ---- What an access unit asks for --------------------------------------------------------------------
// What the settings rule out for the whole stream is missing in SeiMask: see derive_sei_mask.

u32 SeiComposer::UserDataRequest(const UserDataRecord* list, const EncFrameContext& c) const {
  u32 request = 0;
  for (const UserDataRecord* r = list; r; r = r->next)
    if (is_complete(*r) && is_for_picture(*r, c))
      request |= r->type == kRegistered ? kUserDataRegistered : kUserDataUnregistered;
  return request;
}

u32 SeiComposer::Request(const EncFrameContext& c) const {
  // These formats carry the time code and the ancillary packets with each picture and nothing
  // else, whether or not records came along.
  if (is(kP2Intra | kAvcIntra422)) return kUserDataUnregistered;

  const EncSettings& s = *coding_->settings;
  const bool first = c.opens_frame(), intra = c.type == kPictureI;
  u32 request = 0;
  const auto ask = [&](u32 bit, bool condition) { request |= condition ? bit : 0; };
  if (!is(kRecordsInAreas)) {
    ask(kPicTiming, s.WritePicTimingSEI > 0);
    // For kHdDvdBd, WriteSequenceSei has already put the buffering period behind the sequence
    // parameter set; asking here would send it twice.
    ask(kBufferingPeriod, (c.flags & kPicGopStart) && !is(kHdDvdBd));
    ask(kRecoveryPoint, first && intra && c.pps_written && !c.is_idr() && !is(kHdDvdBd | kLongP2));
    // Here each intra picture gets one, second fields and pictures without parameter sets
    // included.
    ask(kRecoveryPoint, intra && is(kLongXavc));
    ask(kFramePacking, intra && c.pps_written);
    ask(kSettingsInfo, c.is_idr() && settings_info_due_);
    ask(kPanScanRect, is(kHdDvdBd));
    ask(kDivXMarker, is(kDivX) && c.pts == 0);
  }
  // Time code and ancillary packets belong to the frame, so they go with its first picture alone.
  // The requests below are left out.
  if (is(kLongP2)) return request | (first ? u32{kUserDataUnregistered} : 0);

  u32 user_data = UserDataRequest(c.frame->user_data.own_list, c);
  // Registered records are dropped for these formats even when the frame has some.
  if (is(kRecordsInAreas | kXavc4kIntraVbr | kXavcHdIntraVbr | kLongXavc)) user_data &= ~kUserDataRegistered;
  ask(user_data, true);
  ask(kEncoderId, s.StreamCreationProductInfo > 0 && !is(kRecordsInAreas));
  // Asked for at each IDR picture; whether the stream has such values at all is settled by
  // SeiMask.
  ask(kMasteringDisplay | kContentLightLevel, c.is_idr());
  return request;
}

// A recovery point brings the buffering period of its picture along.
bool SeiComposer::HasBufferingPeriod(u32 request) const {
  // With SeiMask granting only kRecoveryPoint, a request for both bits still writes the buffering
  // period. Without HRD parameters there is none, as its delays would have no length.
  return hrd_in_force(coding_->sps->vui) && (request & kBufferingPeriod) &&
         (request & coding_->settings->SeiMask & (kBufferingPeriod | kRecoveryPoint));
}

// ---- Messages ----------------------------------------------------------------------------------------

void SeiComposer::WriteSequenceSei(PictureEncodeSlot& slot) {
  // In these formats the user data stands in areas of the access unit, and nothing may shift them.
  if (is(kTimecodeAndVanc | kRecordsInAreas)) return;
  EncFrameContext& c = *slot.context;
  const UserDataRecord* list = c.frame->user_data.key_list;
  const u32 buffering = is(kHdDvdBd) && (c.flags & kPicGopStart) ? u32{kBufferingPeriod} : 0;
  SeiUnits units = Units(slot);
  WriteMessages(units, c, buffering | UserDataRequest(list, c), list);
}

void SeiComposer::WriteAuSei(PictureEncodeSlot& slot) {
  EncFrameContext& c = *slot.context;
  BitWriter& out = *slot.output_writer;
  const UserDataRecord* list = c.frame->user_data.own_list;
  // Noted before any message is written, so that the area can be measured from here even if none
  // follows.
  const i32 start = static_cast<i32>(out.bytes_written());
  // Holds what was asked for, before SeiMask is applied.
  c.sei_mask = Request(c);
  SeiUnits units = Units(slot);
  WriteMessages(units, c, c.sei_mask, list);
  // The area keeps its size where no record was written into it.
  const bool has_records = c.sei_mask & coding_->settings->SeiMask & kUserDataUnregistered;
  // With records, write_user_data_area has padded the area already.
  if (is(kRecordsInAreas) && !has_records) pad_nal_to_size(out, area_start(start), areas_.first.capacity);
}

void SeiComposer::WriteMessages(SeiUnits& units, EncFrameContext& c, u32 request,
                                const UserDataRecord* list) {
  const EncSettings& s = *coding_->settings;
  const u32 granted = request & (s.SeiMask | kAlwaysGranted);
  const auto write_recovery_point = [&] {
    units.Write(kSeiRecoveryPoint, [](BitWriter& w) { write_sei_recovery_point(w); });
  };

  // Takes the request and not the granted bits, because HasBufferingPeriod applies SeiMask itself.
  // The message comes first, as the standard wants it ahead of the others in an access unit.
  if (HasBufferingPeriod(request))
    units.Write(kSeiBufferingPeriod, [&](BitWriter& w) {
      // Only the first schedule is kept by the encoder.
      const InitialRemovalDelay first{c.initial_removal_delay, c.initial_removal_delay_offset};
      write_sei_buffering_period(w, *coding_->sps, {{first}, {first}});
    });
  // One of two places for the recovery point: ahead of the picture timing for kIptv, otherwise
  // behind the user data. The two conditions exclude each other, so it is written once.
  if ((granted & kRecoveryPoint) && is(kIptv)) write_recovery_point();
  if (granted & kPicTiming) WritePicTiming(units, c);
  if (granted & kPanScanRect) WritePanScanRect(units);
  if (granted & kUserDataRegistered) WriteUserData(units, c, kRegistered, list);
  if (granted & kDivXMarker) write_unregistered(units, kDivXPlus, sizeof(kDivXPlus));
  WriteUnregistered(units, c, granted, list);
  if ((granted & kRecoveryPoint) && !is(kIptv)) write_recovery_point();
  if (granted & kFramePacking)
    units.Write(kSeiFramePacking,
                [&](BitWriter& w) { write_sei_frame_packing(w, s.FramePackingArrangementMode - 1); });
  if (granted & kMasteringDisplay)
    units.Write(kSeiMasteringDisplay, [&](BitWriter& w) { write_sei_mastering_display(w, s); });
  if (granted & kContentLightLevel)
    units.Write(kSeiContentLightLevel, [&](BitWriter& w) { write_sei_content_light_level(w, s); });
  units.Close();
}

void SeiComposer::WritePicTiming(SeiUnits& units, EncFrameContext& c) {
  constexpr i32 kTopField = 1, kBottomField = 2, kLastPicStruct = 8, kLongGUnit = 64;
  const EncSettings& s = *coding_->settings;
  const VuiValues& vui = coding_->sps->vui;
  PicTimingValues t;
  t.cpb_removal_delay = c.cpb_removal_delay;
  t.dpb_output_delay = c.dpb_output_delay;
  // A field names its own parity. For a frame, a value outside 0 to 8 leaves the 0 of
  // PicTimingValues, which keeps the table lookup in write_sei_pic_timing within bounds.
  if (c.is_field())
    t.pic_struct = c.flags & kPicTop ? kTopField : kBottomField;
  else if (c.pic_struct >= 0 && c.pic_struct <= kLastPicStruct)
    t.pic_struct = c.pic_struct;
  if (is(kPlainPicStruct)) t.pic_struct = 0;
  if (s.WriteTS) {
    const u64 ticks = time_shown(s, c);
    t.has_clock = true;
    t.clock = s.NonIntegerRate ? clock_timestamp_drop(ticks, vui, s) : clock_timestamp(ticks, vui, s);
  }
  // Keeps in the context what the message says; without WriteTS the clock parts are the defaults
  // of ClockTimestamp.
  c.timing = {t.clock.counting_type, t.clock.n_frames, t.clock.seconds,
              t.clock.minutes,       t.clock.hours,    t.pic_struct};

  const i32 start = c.type == kPictureI ? static_cast<i32>(units.out().bytes_written()) : 0;
  units.Write(kSeiPicTiming, [&](BitWriter& w) { write_sei_pic_timing(w, vui, t); });
  if (!is(kLongP2)) return;
  // The unit has to be in the output before it can be padded.
  units.Close();
  pad_nal_to_size(units.out(), start, kLongGUnit);
}

void SeiComposer::WritePanScanRect(SeiUnits& units) {
  constexpr u32 kDvd2 = 0x44564432;  // "DVD2"
  constexpr i32 kNarrowWidth = 544, kInset = 32;
  // 34 macroblocks make 544 samples. The inset of 32 sixteenths then takes two samples off each
  // side and leaves 540; other widths show the full picture.
  const i32 width = 16 * (coding_->sps->pic_width_in_mbs_minus1 + 1);
  units.Write(kSeiPanScanRect,
              [&](BitWriter& w) { write_sei_pan_scan_rect(w, kDvd2, width == kNarrowWidth ? kInset : 0); });
}

void SeiComposer::WriteUserData(SeiUnits& units, const EncFrameContext& c, u32 type,
                                const UserDataRecord* list) {
  for (const UserDataRecord* r = list; r; r = r->next) {
    // Skips what belongs to the other type or field, so one list can serve both calls and both
    // fields.
    if (r->type != type || !is_complete(*r) || !is_for_picture(*r, c)) continue;
    if (type == kRegistered)
      units.Write(kSeiUserDataRegistered, [&](BitWriter& w) { put_bytes(w, r->data, r->size); });
    else
      write_unregistered(units, r->data, r->size);
  }
}

void SeiComposer::WriteUnregistered(SeiUnits& units, const EncFrameContext& c, u32 granted,
                                    const UserDataRecord* list) {
  const bool asked = granted & kUserDataUnregistered;
  // Both area branches return: neither settings nor encoder id follows the data of an area.
  if (asked && is(kTimecodeAndVanc))
    return write_timecode_and_vanc(units, areas_, traits_, *coding_->settings, c);
  if (asked && is(kRecordsInAreas)) return write_user_data_area(units, areas_.first, traits_, list);
  if (asked) WriteUserData(units, c, kUnregistered, list);
  if ((granted & kSettingsInfo) && coding_->settings_info)
    write_unregistered(units, coding_->settings_info, coding_->settings_info_size);
  if (granted & kEncoderId) WriteEncoderId(units);
}

void SeiComposer::WriteEncoderId(SeiUnits& units) {
  const EncSettings& s = *coding_->settings;
  // The value 1 picks the first name, any other the second; at 0 or below Request does not ask for
  // the message.
  const char* name = s.StreamCreationProductInfo == 1 ? "Tarnwell H.264 Video Encoder v."
                                                      : "Tarnwell H.264 Video Encoder QX v.";
  units.Write(kSeiUserDataUnregistered, [&](BitWriter& w) {
    const auto put_text = [&](const char* text, size_t size) {
      put_bytes(w, reinterpret_cast<const u8*>(text), size);
    };
    put_bytes(w, kEncoderUuid, kUuidSize);
    put_text(name, std::strlen(name));
    // The version may fill its array without a closing zero, so the length is bounded by the
    // array. No zero is written behind either text.
    put_text(s.VersionText, strnlen(s.VersionText, sizeof(s.VersionText)));
  });
}

}  // namespace h264
