/*
 * Lays user data into the stream so that it takes a fixed number of bytes. sei_areas picks the
 * sizes from the traits of the format; then write_timecode_and_vanc writes two units of set
 * layout, or write_user_data_area writes the records of the frame, each in its own unit or all in
 * one. Places are measured by bytes_written of the output, so units are closed before the last
 * padding brings the area to its size.
 */
#include "syntax/sei/sei_areas.h"

#include <algorithm>
#include <cstring>

#include "h264outvideo/h264outvideo.h"
#include "settings/presets/video_types.h"
#include "syntax/sei/payloads.h"
#include "syntax/sei/timecode.h"

namespace h264 {
namespace {

constexpr u8 kAreaUuid[kUuidSize] = {0xf7, 0x49, 0x3e, 0xb3, 0xd4, 0x00, 0x47, 0x96,
                                     0x86, 0x86, 0xc9, 0x70, 0x7b, 0x64, 0x37, 0x2a};
constexpr i32 kSector = 512;  // units of some formats end on a multiple of this

// Appends `count` bytes 0xFF for the caller to fill; null without memory.
u8* append_blank(BitWriter& w, i32 count) {
  // Bits still held by the writer must reach the buffer first, as the caller fills the reserved
  // bytes through the pointer.
  flush_bits(w);
  u8* at = w.reserve(count);
  if (!at) return nullptr;
  std::memset(at, 0xff, count);
  w.advance(count);
  return at;
}

// The time code packet: tag, two time codes of 8 bytes each, and what kind of stream this is.
void fill_timecode(u8* at, u32 traits, const EncSettings& settings, const EncFrameContext& c) {
  const FrameTimecodeRecord& given = c.frame->user_data.timecode;
  std::memcpy(at, "UMID", 4);
  // A first byte of zero means that no time code came with the frame, and one is computed. Bytes
  // 5, 8 and 11 are then left at the 0xFF of append_blank.
  if (given.time[0]) {
    std::memcpy(at + 4, given.time, 8);
  } else {
    constexpr u8 kDropFrame = 0x40;
    const TimeCode t = picture_timecode(settings, c);
    at[4] = 0x13;
    // Frames are BCD with the drop flag on top: frame 12 gives 0x12, or 0x52 with drop frame.
    at[6] = bcd(t.frames) | (t.drop ? kDropFrame : 0);
    at[7] = bcd(t.seconds);
    at[9] = bcd(t.minutes);
    at[10] = bcd(t.hours);
  }
  at[12] = 0x14;
  // Replaces all of bytes 12 to 19, the tag just set included; without it the seven bytes behind
  // the tag stay 0xFF.
  if (given.binary[0]) std::memcpy(at + 12, given.binary, 8);
  at[20] = 0x60;
  if (traits & kLongP2) at[23] = long_p2_class(settings.VideoType);
  at[25] = static_cast<u8>(settings.IntraFormatCode);
  at[26] = traits & kAvcIntra422 ? 0x11 : 0x10;
}

void fill_vanc(u8* at, i32 size, const FrameTimecodeRecord& given) {
  std::memcpy(at, "VANC", 4);
  // Packets that are too long are cut behind the four bytes of the tag; short ones leave 0xFF
  // behind them.
  if (given.vanc) std::memcpy(at + 4, given.vanc, std::min(given.vanc_size, size - 4));
}

i32 round_up(i32 value, i32 unit) { return (value + unit - 1) / unit * unit; }

// A record is of use when its identifier is whole.
const UserDataRecord* next_usable(const UserDataRecord* r) {
  while (r && (!r->data || r->size < kUuidSize)) r = r->next;
  return r;
}

void write_cut_record(SeiUnits& units, const UserDataRecord& r, i32 size, i32 blank) {
  units.Write(kSeiUserDataUnregistered, [&](BitWriter& w) {
    put_bytes(w, r.data, size);
    write_sei_filler(w, blank);
  });
}

// How much of a record a unit of `room` bytes carries.
i32 fitting_size(const UserDataRecord& r, i32 room) {
  // The clamp keeps a negative room from turning into a huge unsigned number.
  i32 size = static_cast<i32>(std::min<u32>(r.size, std::max(room, 0)));
  // Dropping a byte can save more than one, as size bytes and emulation prevention bytes go too,
  // so each step takes half the excess, rounded up to at least 1. For a room of 512 and a long
  // record without such prevention bytes the size runs 512, 507, 505, 504, 503.
  for (i32 excess; (excess = sei_nal_size(size, r.data) - room) > 0;) size -= (excess + 1) / 2;
  return size;
}

// How many blank bytes behind `size` bytes of a record fill a unit of `room` bytes.
i32 filling_bytes(const UserDataRecord& r, i32 size, i32 room) {
  // A payload of 250 bytes with 10 to spare takes 9 blanks, since payloadSize needs a second byte
  // from 255 on. Where no count fits exactly, the unit stays short and the padding of the area
  // covers the rest.
  i32 count = room - sei_nal_size(size, r.data);
  while (count > 0 && sei_nal_size(size, r.data, count) > room) --count;  // payloadSize grows too
  return count;
}

void write_separate_units(SeiUnits& units, i32 start, i32 capacity, bool in_sectors,
                          const UserDataRecord* list) {
  i32 left = capacity;
  for (const UserDataRecord* r = next_usable(list); r && left > 0; r = next_usable(r->next)) {
    const i32 size = fitting_size(*r, left);
    // Usable records hold at least kUuidSize bytes, so a smaller size means the room is used up,
    // not that the record is short.
    if (size < kUuidSize) return;
    const i32 whole = sei_nal_size(size, r->data);
    // A unit of 700 bytes is stretched to 1024, but never past the end of the area.
    const i32 unit = in_sectors ? std::min(round_up(whole, kSector), left) : whole;
    write_cut_record(units, *r, size, 0);
    pad_nal_to_size(units.out(), start + capacity - left, unit);
    left -= unit;
  }
}

void write_common_unit(SeiUnits& units, i32 capacity, bool in_sectors, const UserDataRecord* list) {
  constexpr i32 kFrameBytes = 6;  // start code, header byte and stop bit, once for all messages
  i32 used = 0;                   // by the messages before
  const UserDataRecord* next;
  for (const UserDataRecord* r = next_usable(list); r; r = next) {
    next = next_usable(r->next);
    const i32 size = fitting_size(*r, capacity - used);
    if (size < kUuidSize) break;
    const bool cut = size < static_cast<i64>(r->size);
    const i32 end = used + sei_nal_size(size, r->data);
    // A cut record fills the area to its end, the last whole one its sector; others get no blanks,
    // as more messages follow in the same unit.
    const i32 wanted = cut                   ? capacity
                       : in_sectors && !next ? std::min(round_up(end, kSector), capacity)
                                             : end;
    write_cut_record(units, *r, size, filling_bytes(*r, size, wanted - used));
    if (cut) break;
    // sei_nal_size counts the frame each time. Messages that alone make 106 and 206 bytes end at
    // 100 + 206 = 306.
    used = end - kFrameBytes;
  }
  units.Close();
}

}  // namespace

SeiAreas sei_areas(u32 traits, i32 luma_height, i32 chroma_format_idc) {
  const bool small = luma_height == 720;
  const SeiAreaRecord vanc = small ? SeiAreaRecord{4608, 2900} : SeiAreaRecord{8704, 5780};
  // The payload is sized so that its unit fills the capacity; the vanc areas have a smaller
  // payload and rely on padding.
  const auto filled = [](i32 capacity) { return SeiAreaRecord{capacity, sei_payload_capacity(capacity)}; };
  if (traits & kP2Intra) return {filled(506), vanc};
  if (traits & (kLongP2 | kAvcIntra422)) return {filled(512), chroma_format_idc == 1 ? filled(512) : vanc};
  if (traits & (kRp2027Intra | kXavcIntraCbg)) {
    const i32 capacity = small ? 5120 : 9216;
    return {{capacity, capacity - 6}, {}};
  }
  return {};
}

void write_timecode_and_vanc(SeiUnits& units, const SeiAreas& areas, u32 traits, const EncSettings& settings,
                             const EncFrameContext& c) {
  const i32 start = static_cast<i32>(units.out().bytes_written());
  const auto write = [&](i32 message_size, auto fill) {
    units.Write(kSeiUserDataUnregistered, [&](BitWriter& w) {
      put_bytes(w, kAreaUuid, kUuidSize);
      if (u8* at = append_blank(w, message_size - kUuidSize)) fill(at);
    });
    // Closed after each message, so that the two never share a unit, even where a single SEI unit
    // is set.
    units.Close();
  };
  write(areas.first.message_size, [&](u8* at) { fill_timecode(at, traits, settings, c); });
  write(areas.second.message_size,
        [&](u8* at) { fill_vanc(at, areas.second.message_size - kUuidSize, c.frame->user_data.timecode); });
  pad_nal_to_size(units.out(), start, areas.first.capacity + areas.second.capacity);
}

void write_user_data_area(SeiUnits& units, const SeiAreaRecord& area, u32 traits,
                          const UserDataRecord* list) {
  const i32 start = area_start(static_cast<i32>(units.out().bytes_written()));
  const bool in_sectors = traits & kRp2027Intra;
  if (units.separate())
    write_separate_units(units, start, area.capacity, in_sectors, list);
  else
    write_common_unit(units, area.capacity, in_sectors, list);
  // Also holds the size when the records were few or none was usable.
  pad_nal_to_size(units.out(), start, area.capacity);
}

}  // namespace h264
