// Brings the encoder's own settings into range and into agreement with each other, without a word. The host's
// settings have been checked, with messages, before they were converted; this is the last line of defence.
#pragma once

#include "settings/enc_settings.h"

namespace h264 {

// Corrects the record in place. Returns 0 when it was fine, 1 when something was corrected, -2 for a null
// pointer, -3 when the picture doesn't fit the level. Another pass may still correct a little: see
// prepare_settings.
int validate_settings(EncSettings* settings, const PictureFormat* format);

// Returns 0 when validate_settings would change nothing, -3 when it would, -2 for a null pointer.
int check_settings_copy(const EncSettings* settings, const PictureFormat* format);

// Makes settings fit to start or to change a session with. False when they can't be used.
[[nodiscard]] bool prepare_settings(EncSettings& settings, const PictureFormat& format);

}  // namespace h264
