// Reads sequence and picture parameter sets of existing streams, to set the encoder up like them.
#pragma once

#include <span>
#include <vector>

#include "h264outvideo/settings.h"
#include "settings/stream_params.h"

namespace h264 {

// The bits of a NAL unit without its emulation prevention bytes. Whoever asks for more than there is, or for
// a value out of its range, gets zeroes from then on, and ok() turns false.
class RbspReader {
 public:
  explicit RbspReader(std::span<const u8> nal_unit);

  u32 bits(int count);  // up to 32
  bool flag() { return bits(1); }
  i32 ue(i32 max);           // ue(v), at most `max`
  i32 se(i32 min, i32 max);  // se(v)
  bool more_rbsp_data() const { return position_ < end_; }
  bool ok() const { return ok_; }

 private:
  std::vector<u8> bytes_;
  size_t position_ = 0;  // bits
  size_t end_ = 0;       // where the stop bit stands
  bool ok_ = true;
};

// The next NAL unit of a byte stream, without its start code; `stream` moves behind it. Empty at the end.
std::span<const u8> next_nal_unit(std::span<const u8>& stream);

// What follows the header byte of a unit of type 7 or 8. False when it is damaged or can't be decoded; a
// picture parameter set must belong to `sps` and have one slice group.
[[nodiscard]] bool parse_sps(RbspReader& reader, SpsValues& sps);
[[nodiscard]] bool parse_pps(RbspReader& reader, const SpsValues& sps, PpsRecord& pps);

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
