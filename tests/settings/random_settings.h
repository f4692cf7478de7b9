// Records as a careless host might send them.
#pragma once

#include <cstring>
#include <iterator>
#include <random>
#include <string>

#include "h264outvideo/settings_fields.h"

namespace random_settings {

// Another value for one field, mostly near its usual ones. Returns what it did, for the report.
inline std::string change_field(OutVideoSettings& s, std::mt19937_64& random) {
  // Limits, values just beyond them and the ends of the 32-bit range. All fit in 32 bits, so the
  // narrowing below loses nothing.
  constexpr int64_t kValues[] = {0,  1,  2,       3,         4,         5,        8,    10,
                                 16, 30, 51,      64,        255,       1000,     8191, 16384,
                                 -1, -2, 1000000, 100000000, INT32_MAX, INT32_MIN};
  const OutVideoField& field = kOutVideoFields[random() % kOutVideoFieldCount];
  // The preset stays as it was, and an empty report says that nothing changed.
  if (field.offset == offsetof(OutVideoSettings, video_type)) return "";
  char* const place = reinterpret_cast<char*>(&s) + field.offset;
  // Picks one element of an array; the 8-byte types below ignore it and write at the start of the
  // field.
  const size_t element = random() % field.count;
  const int64_t value =
      random() % 2 ? static_cast<int64_t>(random() % 20) : kValues[random() % std::size(kValues)];
  const int32_t value32 = static_cast<int32_t>(value);
  // Three times in four a rate from 0.00 to 119.99, otherwise the same odd value as for integers.
  const double rate = random() % 4 ? static_cast<double>(random() % 12000) / 100 : static_cast<double>(value);
  switch (field.type) {
    case H264_FIELD_F64:
      std::memcpy(place, &rate, sizeof(rate));
      return std::string(field.name) + "=" + std::to_string(rate) + " ";
    case H264_FIELD_I64:
      std::memcpy(place, &value, sizeof(value));
      break;
    case H264_FIELD_U8:
      place[element] = static_cast<char>(value);
      break;
    default:
      std::memcpy(place + 4 * element, &value32, sizeof(value32));
      break;
  }
  // Reports the value before it is cut to the field: 1000 in a byte field is stored as 232.
  return std::string(field.name) + "=" + std::to_string(value) + " ";
}

}  // namespace random_settings
