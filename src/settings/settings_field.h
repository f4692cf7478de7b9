// Fields of the host's settings by name, for rules that are data: field("idr_interval") is checked when it is
// compiled.
#pragma once

#include <cstring>
#include <string_view>

#include "h264outvideo/settings_fields.h"
#include "runtime/types.h"

namespace h264 {

// A 32-bit field, or one element of an array of them.
struct SettingsField {
  const char* name;  // as messages print it: of a nested field the last part
  u16 offset;

  i32 get(const OutVideoSettings& s) const {
    i32 value;
    std::memcpy(&value, reinterpret_cast<const char*>(&s) + offset, sizeof(value));
    return value;
  }
  void set(OutVideoSettings& s, i32 value) const {
    std::memcpy(reinterpret_cast<char*>(&s) + offset, &value, sizeof(value));
  }
};

consteval SettingsField field(std::string_view name, int index = 0) {
  for (const OutVideoField& f : kOutVideoFields) {
    if (name != f.name) continue;
    if ((f.type != H264_FIELD_I32 && f.type != H264_FIELD_U32) || index >= f.count)
      throw "not a 32-bit field";
    const size_t dot = name.find('.');
    return {f.name + (dot == name.npos ? 0 : dot + 1), static_cast<u16>(f.offset + 4 * index)};
  }
  throw "no such field";
}

}  // namespace h264
