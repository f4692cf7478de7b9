// One function for each class of presets, called by the catalogue. They throw std::bad_alloc.
#pragma once

#include "settings/presets/preset.h"

namespace h264 {

using PresetMaker = HostPtr<Presets> (*)(CExtAllacator allocator, HostResourceCallback get_rc, i32 id);

// The class as a maker, for classes whose constructor takes the callback and the id.
template <class Preset>
HostPtr<Presets> make_preset(CExtAllacator allocator, HostResourceCallback get_rc, i32 id) {
  return make_host<Preset>(allocator, get_rc, id);
}

HostPtr<Presets> make_generic_preset(CExtAllacator allocator, HostResourceCallback get_rc, i32 id);

}  // namespace h264
