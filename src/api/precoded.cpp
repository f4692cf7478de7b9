/*
 * Fits an intra access unit that arrives ready coded into the running stream. The front is settled
 * first: a delimiter, and parameter sets that are added or cut away according to the format and
 * the position in the stream. A scan over the start codes then changes slice ids and the time code
 * within the frame's own buffer, without moving a byte, and what is left is copied behind the new
 * front. The caller's last id is replaced only on success, while the buffer may already be changed
 * when false is returned.
 */
#include "api/precoded.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "settings/presets/video_types.h"
#include "syntax/bitstream/bit_writer.h"
#include "syntax/bitstream/byte_tools.h"
#include "syntax/bitstream/nal.h"
#include "syntax/headers/parameter_sets.h"
#include "syntax/sei/timecode.h"

namespace h264 {
namespace {

constexpr size_t kStartCodeBytes = 4;
constexpr size_t kDelimiter = 6;         // start code included
constexpr i32 kParameterSetBlock = 256;  // each of the two
constexpr i32 kShortFiller = 6;
// The first block of 256 bytes begins with the delimiter, so the front takes 518 bytes, or 512 in
// a unit that comes without one.
constexpr size_t kHeaderBlock = 2 * kParameterSetBlock + kShortFiller;  // the delimiter included

// Asks for a fifth byte as well, since callers go on to read the NAL header behind the code.
bool is_start_code(std::span<const u8> bytes) {
  static constexpr u8 kCode[kStartCodeBytes] = {0, 0, 0, 1};
  return bytes.size() > kStartCodeBytes && std::memcmp(bytes.data(), kCode, kStartCodeBytes) == 0;
}
// Needs a unit that passed is_start_code(). The low five bits are the type: 0x67 gives 7, a
// sequence parameter set.
int nal_type(std::span<const u8> unit) { return unit[kStartCodeBytes] & 31; }

// These formats bring their parameter sets with every picture.
bool repeats_parameter_sets(const EncSettings& s) {
  return video_type_is(s.VideoType, kXavcIntra) ||
         (video_type_is(s.VideoType, kRp2027Intra) && s.WriteSPS && s.WritePPS);
}

void write_parameter_sets(PictureEncodeSlot& slot, const CodingContext& coding, const PpsRecord& pps) {
  BitWriter &scratch = *slot.header_writer, &out = *slot.output_writer;
  const i32 start_code = coding.settings->AnnexB;
  write_sps_nal(scratch, out, *coding.sps, start_code);
  // Counts from 0, so the delimiter must be in the output already and is part of this block.
  pad_nal_to_size(out, 0, kParameterSetBlock);
  const i32 pps_start = static_cast<i32>(out.bytes_written());
  write_pps_nal(scratch, out, *coding.sps, pps, start_code);
  pad_nal_to_size(out, pps_start, kParameterSetBlock);
  write_filler_nal(scratch, out, kShortFiller, start_code);
  slot.context->sps_written = slot.context->pps_written = 1;
  slot.context->pps_offset = pps_start;
}

// ---- idr_pic_id ----

// The ids of these formats run 3, 4, 5; each has five bits.
u32 other_idr_pic_id(u32 id) { return id == 3 ? 5 : id == 4 ? 3 : id == 5 ? 4 : id; }

// Two IDR pictures in a row must differ: changes the id of a slice that would repeat the last picture's.
// Returns the id that the slice has now.
u32 restamp_slice(std::span<u8> unit, const SpsValues& sps, u32 last_id) {
  // The ue(v) codes of 3, 4 and 5 are 00100, 00101 and 00110. Their equal length lets one replace
  // another with no later bit moving.
  constexpr int kIdBits = 5;
  // The caller's start code test has made sure of five bytes, so the subtraction can't wrap.
  const std::span<u8> header =
      unit.subspan(kStartCodeBytes + 1, std::min<size_t>(unit.size() - kStartCodeBytes - 1, 8));
  UserNalReader reader;
  reader.Init(header.data(), header.size());
  for (int i = 0; i < 3; ++i) reader.ReadUe();  // first_mb_in_slice, slice_type, pic_parameter_set_id
  reader.Skip(sps.log2_max_frame_num_minus4 + 4);
  // A field flag is there only without frame_mbs_only_flag, and the bottom flag follows only if it
  // is set. The widths come from our parameter set, so the unit must have been coded with equal
  // values.
  if (!sps.frame_mbs_only_flag && reader.Read(1)) reader.Skip(1);
  const size_t position = header.size() * 8 - reader.bits_left();
  const u32 id = reader.ReadUe();
  const u32 other = other_idr_pic_id(id);
  // An id outside 3 to 5 has no replacement and stays as it is.
  if (reader.error() || id != last_id || other == id) return id;

  ByteBitWriter writer;
  writer.Attach(header.data(), header.size());
  UserNalReader before;
  before.Init(header.data(), header.size());
  // The writer starts at bit 0, so the bits before the id are written back as they were.
  for (size_t i = 0; i < position; ++i) writer.WriteBits(before.Read(1), 1);
  writer.WriteBits(other + 1, kIdBits);  // ue(v)
  return other;
}

// ---- Time code ----

// An element of eight bytes: the tag, then digits with flags of the format in their upper bits.
void patch_timecode(u8* element, const EncSettings& settings, const EncFrameContext& c) {
  const TimeCode t = picture_timecode(settings, c);
  // Whole frames per second, at least 1: 30000 / 1001 gives 29. The inner max avoids a division by
  // 0.
  const int rate = std::max(settings.TimeScale / std::max(settings.NumUnitsInTick, 1), 1);
  // Bits in flags stay, the others come from the digits: 0xC5 with digits 0x12 and flags 0xC0
  // becomes 0xD2.
  const auto keep = [](u8& byte, u8 digits, u8 flags) {
    byte = static_cast<u8>((byte & flags) | (digits & ~flags));
  };
  const auto move_bit = [](u8 byte, int from, int to) { return (byte >> from & 1) << to; };
  u8 &frames = element[2], &seconds = element[3], &minutes = element[5], &hours = element[6];
  const u8 old_minutes = minutes, old_hours = hours;
  keep(frames, bcd(t.frames), 0xC0);
  keep(seconds, bcd(t.seconds), 0x80);
  if (rate == 25 || rate == 50 || rate == 100) {
    minutes = static_cast<u8>((bcd(t.minutes) & 0x7F) | move_bit(old_minutes, 6, 7));
    keep(hours, bcd(t.hours), 0xC0);
  } else {
    keep(minutes, bcd(t.minutes), 0x80);
    hours = static_cast<u8>((bcd(t.hours) & 0x3F) | move_bit(old_hours, 6, 7) | move_bit(old_hours, 7, 6));
  }
}

// The user-data message that every such unit carries: a time code and six more elements, of which those with
// times and dates of the original recording are blanked.
bool restamp_metadata(std::span<u8> unit, const EncSettings& settings, const EncFrameContext& c) {
  static constexpr u8 kHeader[] = {5,    0xFF, 497 - 255, 0xF7, 0x49, 0x3E, 0xB3, 0xD4,
                                   0x00, 0x47, 0x96,      0x86, 0x86, 0xC9, 0x70, 0x7B,
                                   0x64, 0x37, 0x2A,      'U',  'M',  'I',  'D'};
  constexpr size_t kElement = 8, kElements = 7;
  const std::span<u8> payload = unit.subspan(kStartCodeBytes + 1);
  // 23 bytes of header and 7 elements of 8 make 79, so the loop below stays inside the unit.
  if (payload.size() < sizeof kHeader + kElement * kElements ||
      std::memcmp(payload.data(), kHeader, sizeof kHeader))
    return false;
  u8* element = payload.data() + sizeof kHeader;
  // The message still counts as found when its first element has another tag, but then nothing in
  // it is changed or blanked.
  if (*element != 0x13) return true;
  patch_timecode(element, settings, c);
  for (size_t i = 1; i < kElements; ++i) {
    u8* e = element + i * kElement;
    // Seven of the eight bytes are overwritten, the tag among them.
    if (*e == 0x14 || (*e >= 'b' && *e <= 'd')) std::memset(e, 0xFF, kElement - 1);
  }
  return true;
}

}  // namespace

bool restamp_precoded_unit(PictureEncodeSlot& slot, const CodingContext& coding, const PpsList& pps,
                           u32& last_id) {
  const EncFrameContext& c = *slot.context;
  const EncSettings& settings = *coding.settings;
  BitWriter& out = *slot.output_writer;
  out.reset();
  PrecodedUnit& unit = c.frame->precoded;
  std::span<u8> rest(unit.data, unit.size);
  const auto write_delimiter = [&] { write_aud_nal(*slot.header_writer, out, c.type, settings.AnnexB); };

  const bool delimited =
      is_start_code(rest) && nal_type(rest) == kNalAccessUnitDelimiter && rest.size() > kDelimiter;
  // A delimiter that the unit has stays part of rest. It is replaced below only when the front is
  // rebuilt.
  if (!delimited) write_delimiter();
  size_t next = delimited ? kDelimiter : 0;  // the unit behind the delimiter
  if (!is_start_code(rest.subspan(next))) return false;

  const bool with_headers = c.coding_number == 0 || repeats_parameter_sets(settings);
  const bool has_headers = nal_type(rest.subspan(next)) == kNalSps;
  if (with_headers && !has_headers) {
    if (delimited) write_delimiter();
    rest = rest.subspan(next);
    next = 0;
    write_parameter_sets(slot, coding, pps.record[0]);
  } else if (!with_headers && has_headers) {
    if (delimited) write_delimiter();
    // The min keeps a unit that is shorter than its headers from being cut past its end.
    rest = rest.subspan(std::min(rest.size(), kHeaderBlock - (delimited ? 0 : kDelimiter)));
    next = 0;
  }

  // Kept apart from last_id, so that every slice of this picture is compared with the id of the
  // picture before, and all change alike.
  u32 idr_pic_id = last_id;
  bool has_messages = false, has_metadata = false;
  for (size_t at = next; at + kStartCodeBytes < rest.size(); ++at) {
    const std::span<u8> nal = rest.subspan(at);
    if (!is_start_code(nal)) continue;
    switch (nal_type(nal)) {
      case kNalIdrSlice:
        idr_pic_id = restamp_slice(nal, *coding.sps, last_id);
        break;
      case kNalSei:
        has_messages = true;
        has_metadata |= restamp_metadata(nal, settings, c);
        break;
      case kNalAccessUnitDelimiter:
        // A second delimiter would begin another access unit, and only one is taken.
        return false;
      default:
        break;
    }
    // Together with the loop's own step this passes the start code and the NAL header.
    at += kStartCodeBytes;
  }
  if (has_messages && !has_metadata) return false;
  u8* to = out.reserve(rest.size());
  if (!to) return false;
  std::memcpy(to, rest.data(), rest.size());
  out.advance(rest.size());
  last_id = idr_pic_id;
  return true;
}

}  // namespace h264
