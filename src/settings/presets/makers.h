// One function for each file of preset classes: makes the class that serves an id. They throw std::bad_alloc.
#pragma once

#include "settings/presets/preset.h"

namespace h264 {

using PresetMaker = HostPtr<Presets> (*)(CExtAllacator allocator, HostResourceCallback get_rc, i32 id);

HostPtr<Presets> make_generic_preset(CExtAllacator allocator, HostResourceCallback get_rc, i32 id);
HostPtr<Presets> make_streaming_preset(CExtAllacator allocator, HostResourceCallback get_rc, i32 id);
HostPtr<Presets> make_device_preset(CExtAllacator allocator, HostResourceCallback get_rc, i32 id);
HostPtr<Presets> make_long_gop_preset(CExtAllacator allocator, HostResourceCallback get_rc, i32 id);
HostPtr<Presets> make_intra_preset(CExtAllacator allocator, HostResourceCallback get_rc, i32 id);

}  // namespace h264
