// What the exported settings functions do, for `api/` to wrap. Results are the host's: 0, 1 for a refusal, 4
// when values were corrected.
#pragma once

#include "h264outvideo/settings.h"
#include "runtime/host.h"
#include "settings/enc_settings.h"

namespace h264 {

int default_settings(i32 video_type, i32 width, i32 height, double frame_rate, i32 interlace_mode,
                     HostResourceCallback get_rc, OutVideoSettings* settings, const char** name);

int check_settings(HostResourceCallback get_rc, OutVideoSettings* settings, u32 options);

void set_performance(OutVideoSettings* settings, i32 level);

// The settings that belong to the parameter sets in a byte stream.
int configure_from_headers(HostResourceCallback get_rc, const u8* headers, size_t size,
                           OutVideoSettings* settings);

// Takes over from `update` what can change while a session runs; the rest stays.
void merge_settings_update(const EncSettings& update, EncSettings& current);

}  // namespace h264
