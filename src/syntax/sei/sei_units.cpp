/*
 * Lays each SEI message into the scratch unit: its type and size, then the bytes of the composed
 * payload.
 */
#include "syntax/sei/sei_units.h"

#include <cstring>

namespace h264 {
namespace {

// payloadType and payloadSize: 255 as often as it fits, then the rest.
void write_number(BitWriter& w, size_t value) {
  // 255 itself becomes the bytes 255 and 0, for a last byte below 255 ends the number.
  for (; value >= 255; value -= 255) w.put(255, 8);
  w.put(static_cast<u32>(value), 8);
}

}  // namespace

void put_bytes(BitWriter& w, const u8* bytes, size_t count) {
  flush_bits(w);
  u8* at = count ? w.reserve(count) : nullptr;
  if (!at) return;
  std::memcpy(at, bytes, count);
  w.advance(count);
}

void SeiUnits::WriteSeiMessage(i32 payload_type) {
  const size_t size = payload_.bytes_written();
  write_number(scratch_, payload_type);
  write_number(scratch_, size);
  put_bytes(scratch_, payload_.bytes(), size);
  // Closing the unit sees only the scratch writer, so a failure of the payload must pass to it.
  if (payload_.failed()) scratch_.fail();
  gathered_ = true;
}

}  // namespace h264
