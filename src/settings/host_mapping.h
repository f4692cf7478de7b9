// Between the host's settings and the encoder's own.
#pragma once

#include "h264outvideo/settings.h"
#include "settings/enc_settings.h"

namespace h264 {

// Writes every word that the host's settings determine and leaves the others alone; the picture size is the
// caller's business. False, and nothing written, when a value is outside its table or the timing is zero:
// such settings never passed a check.
[[nodiscard]] bool convert_public_settings(const OutVideoSettings& from, EncSettings& to);

// The way back, for the module that describes the settings in the stream. Fields without a counterpart keep
// their values.
void convert_internal_settings(const EncSettings& from, OutVideoSettings& to);

// The 1seg preset (16) allows only a few frame rates: takes the nearest.
void snap_frame_rate(OutVideoSettings& settings);

// 1 23.976, 2 24, 3 25, 4 29.97, 5 30, 6 50, 7 59.94, 8 60 frames a second; 0 for another rate.
int frame_rate_code(double frame_rate);

// VUI video_format: as given, or for -1 the one that goes with the frame rate and the height.
i32 video_format_from_rate(i32 video_format, double frame_rate, i32 height);

// The format code that the professional intra and long-GOP presets carry in their user data; 0 for others.
i32 intra_format_code(const OutVideoSettings& settings);

}  // namespace h264
