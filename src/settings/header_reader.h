// Sets the encoder up like an existing stream, from its sequence and picture parameter sets.
#pragma once

#include "h264outvideo/settings.h"
#include "settings/parameter_parser.h"

namespace h264 {

using ErrorPrinter = void (*)(const char* format, ...);

// The size as displayed, the frame rate (30 when the stream doesn't say) and the rest that defaults start
// from.
struct BasicParams {
  i32 profile_id;
  i32 width, height;
  double frame_rate;
  i32 interlace_mode;
};
[[nodiscard]] bool derive_basic_params(const SpsValues& sps, BasicParams& params, ErrorPrinter err_printf);

// Write what the parameter sets say into settings that hold the defaults. False, after a message for each,
// when the stream uses what the encoder doesn't offer.
[[nodiscard]] bool apply_sps_to_settings(const SpsValues& sps, OutVideoSettings& settings,
                                         ErrorPrinter err_printf);
[[nodiscard]] bool apply_pps_to_settings(const PpsRecord& pps, OutVideoSettings& settings,
                                         ErrorPrinter err_printf);

}  // namespace h264
