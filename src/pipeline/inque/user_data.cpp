/*
 * Turns the host's records into a linked list of copies with their own memory, and picks time
 * codes and ancillary data out of single records. A record is checked before it is copied, and
 * parse_vanc_packets depends on that check, so it should be given records from a copied list. A
 * bad record only causes messages, while a failed allocation ends the work and is returned as 2.
 * Lists have to be freed with the allocator that made them.
 */
#include "pipeline/inque/user_data.h"

#include <algorithm>
#include <cstring>

#include "h264outvideo/h264outvideo.h"
#include "syntax/sei/payloads.h"

namespace h264 {
namespace {

constexpr i32 kMaxVancBytes = 5760;

// How the messages name a record.
u32 short_address(const UserDataRecord& record) {
  // Keeps the low 32 bits, enough for a message but not for finding the record again.
  return static_cast<u32>(reinterpret_cast<uintptr_t>(&record));
}

// The tests don't stop at the first fault, so a record with several gets a message for each. The
// minimum size of unregistered data also covers what parse_vanc_packets reads, up to byte 12, and
// keeps its `size - 4` from wrapping.
bool is_valid(const UserDataRecord& r, const PrinterTable& printers) {
  const u32 address = short_address(r);
  bool valid = true;
  const auto refuse = [&](const char* format, auto... values) {
    printers.err_printf(format, address, values...);
    valid = false;
  };
  if (!r.data) refuse("H.264/AVC Error: invalid user data 0x%x with NULL pointer");
  if (!r.size) refuse("H.264/AVC Error: invalid user data 0x%x with 0 size");
  if (r.type != kUserDataRegistered && r.type != kUserDataUnregistered)
    refuse("H.264/AVC Error: invalid user data 0x%x with incorrect type %d", r.type);
  if (r.type == kUserDataUnregistered && r.size < kUuidSize)
    refuse(
        "H.264/AVC Error: invalid unregistered user data 0x%x with payload size less than minimum required "
        "16 "
        "bytes");
  if (!valid) printers.err_printf("H.264/AVC Error: invalid user data 0x%x was skipped", address);
  return valid;
}

UserDataRecord* copy_record(const UserDataRecord& source, const PrinterTable& printers,
                            CExtAllacator allocator) {
  auto* record = static_cast<UserDataRecord*>(aligned_alloc64(sizeof(UserDataRecord), allocator.alloc));
  u8* data = static_cast<u8*>(aligned_alloc64(source.size, allocator.alloc));
  if (!record || !data) {
    aligned_free64(record, allocator.free);
    aligned_free64(data, allocator.free);
    printers.err_printf(
        "H.264/AVC Error: Unable to allocate memory buffer for user data copy due to lack of free memory");
    return nullptr;
  }
  std::memcpy(data, source.data, source.size);
  *record = source;
  // The assignment took over the host's pointers as well. `data` and `next` are replaced, or the
  // copy would lead back into the host's list.
  record->data = data;
  record->state = 2;
  record->next = nullptr;
  if (record->field > 2) {
    printers.wrn_printf(
        "H.264/AVC Warning: invalid field number %ud for user_data->field. Field number has been reset to "
        "default "
        "(ud_first_field(0))",
        record->field);
    record->field = 0;
  }
  return record;
}

// Bytes 1, 4 and 7 stay 0xff. With kind 19 and payload bytes 9 to 12 holding 1, 2, 3, 4, the
// result is 19, ff, 1, 2, ff, 3, 4, ff.
void set_time(u8 (&out)[8], u8 kind, const u8* payload) {
  std::fill(std::begin(out), std::end(out), u8{0xff});
  out[0] = kind;
  out[2] = payload[9];
  out[3] = payload[10];
  out[5] = payload[11];
  out[6] = payload[12];
}

}  // namespace

void free_user_data_list(UserDataRecord*& list, CExtAllacator allocator) {
  while (list) {
    // Has to be read before the record that holds it is freed.
    UserDataRecord* next = list->next;
    aligned_free64(list->data, allocator.free);
    aligned_free64(list, allocator.free);
    list = next;
  }
}

int copy_user_data_list(UserDataRecord*& list, const UserDataRecord* source, const PrinterTable& printers,
                        CExtAllacator allocator) {
  free_user_data_list(list, allocator);
  // Points at the link to fill next: the list head at first, then the `next` of the latest copy.
  // That link is null until filled, so the list is properly ended even when a copy fails.
  UserDataRecord** end = &list;
  for (; source; source = source->next) {
    if (!is_valid(*source, printers)) continue;
    *end = copy_record(*source, printers, allocator);
    if (!*end) return 2;
    end = &(*end)->next;
  }
  return 0;
}

int parse_vanc_packets(FrameTimecodeRecord& timecode, const UserDataRecord& record,
                       const PrinterTable& printers, CExtAllacator allocator) {
  if (record.type != kUserDataUnregistered) return 0;
  const auto has = [&](int offset, const char* tag) {
    return std::memcmp(record.data + offset, tag, 4) == 0;
  };
  if (has(0, "UMID") && has(5, "TIME")) set_time(timecode.time, 19, record.data);
  if (has(0, "UMID") && has(5, "BINA")) set_time(timecode.binary, 20, record.data);
  if (!has(0, "VANC")) return 0;

  if (record.size - 4 > kMaxVancBytes)
    printers.wrn_printf(
        "H.264/AVC Warning: User data packet size exceeds the maximum capacity for SEI message type-2 for "
        "Panasonic "
        "presets, data will be cut");
  // The 4 bytes of the tag aren't stored. A record of 104 bytes leaves 100; one of 6000 leaves
  // 5996, which is cut to 5760.
  const i32 size = static_cast<i32>(std::min<u32>(record.size - 4, kMaxVancBytes));
  // A buffer that is large enough is used again. If a larger one can't be had, capacity and size
  // both end as 0, so no old packet seems present.
  if (timecode.vanc_capacity < size) {
    aligned_free64(timecode.vanc, allocator.free);
    timecode.vanc = static_cast<u8*>(aligned_alloc64(size, allocator.alloc));
    timecode.vanc_capacity = timecode.vanc ? size : 0;
    timecode.vanc_size = 0;
    if (!timecode.vanc) {
      printers.err_printf(
          "H.264/AVC Error: Unable to allocate memory buffer for VANC packets copy due to lack of free "
          "memory");
      return 2;
    }
  }
  std::memcpy(timecode.vanc, record.data + 4, size);
  timecode.vanc_size = size;
  return 0;
}

}  // namespace h264
