// What all checks of the host's settings share.
#include "settings/check/checks.h"

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <iterator>

#include "settings/levels.h"

namespace h264 {
namespace {

// Carries the findings of the check stages to the host, and converts the frame rates and buffer
// sizes they compare. A finding enters through one of the SettingsCheck methods, which counts it
// if it is an error and has Print format it for the host's printer, or for this empty function
// where the host names none. Frame rates are compared as whole codes, 100 times the rate.
// SetFrameRate settles the timing fields first and derives the rate, the video format and the
// integer-rate flag from them, so its steps can't be reordered.
void do_nothing(const char*, ...) {}

// Timing that gives a frame rate exactly.
struct RateTiming {
  i32 rate, time_scale, num_units_in_tick;
};
// The fractional rates are listed under more than one code where rounding down and rounding to
// nearest differ: 24000/1001 is 23.976, so both 2397 and 2398 lead to it.
constexpr RateTiming kRateTimings[] = {
    {399, 4000, 1001},     {400, 4, 1},           {499, 5000, 1001},   {500, 5, 1},
    {1198, 12000, 1001},   {1199, 12000, 1001},   {1498, 15000, 1001}, {1499, 15000, 1001},
    {1500, 15, 1},         {2397, 24000, 1001},   {2398, 24000, 1001}, {2400, 24, 1},
    {2500, 25, 1},         {2997, 30000, 1001},   {3000, 30, 1},       {5000, 50, 1},
    {5993, 60000, 1001},   {5994, 60000, 1001},   {6000, 60, 1},       {10000, 100, 1},
    {11987, 120000, 1001}, {11988, 120000, 1001}, {20000, 200, 1},     {23976, 240000, 1001},
};

void set_timing(OutVideoSettings& s, i32 rate) {
  for (const RateTiming& t : kRateTimings) {
    if (t.rate != rate) continue;
    s.time_scale = t.time_scale;
    s.num_units_in_tick = t.num_units_in_tick;
    return;
  }
  // Outside the table the ticks come from the record's own frame_rate, which may be finer than the
  // code: 12.5 gives 27000000 / 12.5 = 2160000. Below one frame per second the code is used, taken
  // as at least 10, so that the quotient stays within 270000000 and fits an i32.
  const double frame_rate = s.frame_rate;
  s.time_scale = 27000000;
  s.num_units_in_tick = frame_rate >= 1.0 ? static_cast<i32>(std::lround(27000000 / frame_rate))
                                          : static_cast<i32>(i64{2700000000} / std::max(rate, 10));
}

// A given format wins; -1 means none was given. The rate decides before the height: 2400 says
// nothing, so a height of 576 gives 1, while 1080 gives 5, unspecified.
i32 derive_video_format(i32 format, i32 rate, i32 height) {
  if (format != -1) return format;
  switch (rate) {
    case 1499:
    case 2397:
    case 2398:
    case 2997:
    case 3000:
    case 5993:
    case 5994:
    case 6000:
    case 11987:
    case 11988:
    case 12000:
      return 2;  // NTSC
    case 2500:
    case 5000:
    case 10000:
      return 1;  // PAL
    default:
      break;
  }
  if (height == 288 || height == 576) return 1;
  return height == 240 || height == 480 ? 2 : 5;
}

}  // namespace

SettingsCheck::SettingsCheck(HostResourceCallback get_rc, i32 preset_id) : id(preset_id) {
  auto ask = [&](const char* name) {
    // Both a missing callback and a null answer end in do_nothing, so the printers can be called
    // without a test.
    const Printer printer = get_rc ? reinterpret_cast<Printer>(get_rc(name)) : nullptr;
    return printer ? printer : do_nothing;
  };
  err_printf_ = ask("err_printf");
  wrn_printf_ = ask("wrn_printf");
  inf_printf_ = ask("inf_printf");
}

void SettingsCheck::Print(Printer printer, const char* format, va_list arguments) const {
  if (muted) return;
  char text[1024];
  std::vsnprintf(text, sizeof text, format, arguments);
  // The finished text goes through "%s", since a percent sign in it would otherwise be read as a
  // format again. Text beyond 1023 characters is cut off.
  printer("%s", text);
}

void SettingsCheck::Error(const char* format, ...) {
  // Counted before Print looks at `muted`: a muted run is silent but still knows its errors.
  ++error_count;
  va_list arguments;
  va_start(arguments, format);
  Print(err_printf_, format, arguments);
  va_end(arguments);
}

void SettingsCheck::Restriction(const char* format, ...) {
  if (defaults_mode) return;
  ++error_count;
  va_list arguments;
  va_start(arguments, format);
  Print(err_printf_, format, arguments);
  va_end(arguments);
}

void SettingsCheck::Complaint(const char* format, ...) {
  if (defaults_mode) return;
  va_list arguments;
  va_start(arguments, format);
  Print(err_printf_, format, arguments);
  va_end(arguments);
}

void SettingsCheck::Warning(const char* format, ...) {
  if (defaults_mode) return;
  va_list arguments;
  va_start(arguments, format);
  Print(wrn_printf_, format, arguments);
  va_end(arguments);
}

void SettingsCheck::Info(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Print(inf_printf_, format, arguments);
  va_end(arguments);
}

bool frame_rate_to_code(double frame_rate, i32& code) {
  // Written as a negation so that NaN fails too. The bound also keeps the code within 100000.
  if (!(std::abs(frame_rate) <= 1000)) return false;
  code = static_cast<i32>(std::floor(frame_rate * 100));
  return true;
}

bool same_frame_rate(i32 a, i32 b) {
  auto timing = [](i32 rate) {
    return std::find_if(std::begin(kRateTimings), std::end(kRateTimings),
                        [&](const RateTiming& t) { return t.rate == rate; });
  };
  if (a == b) return true;
  const RateTiming *x = timing(a), *y = timing(b), *none = std::end(kRateTimings);
  // A rate outside the table equals only itself; the tests against `none` must come before the
  // pointers are read.
  return x != none && y != none && x->time_scale == y->time_scale &&
         x->num_units_in_tick == y->num_units_in_tick;
}

void SetFrameRate(OutVideoSettings& s, i32 rate, bool defaults_mode) {
  auto timed_rate = [&] {
    return s.num_units_in_tick >= 1 ? static_cast<i32>(i64{100} * s.time_scale / s.num_units_in_tick) : 0;
  };
  // Timing that already yields the code is kept as the host wrote it: 60000/2002 also gives 2997.
  // A tick count below 1 makes timed_rate 0, which avoids the division and forces new timing.
  if (timed_rate() < 1 || timed_rate() != rate) set_timing(s, rate);
  s.frame_rate = static_cast<double>(s.time_scale) / s.num_units_in_tick;

  // Rounded to nearest, unlike timed_rate, which cuts off: 24000/1001 is 2398 here and 2397 there.
  const i32 rounded = static_cast<i32>(std::lround(100 * s.frame_rate));
  s.video_format = derive_video_format(defaults_mode ? -1 : s.video_format, rounded, s.def_vertical_size);
  if (defaults_mode) s.non_integer_rate = s.video_format != 1;
  // Runs last because it overrules the default above: 30/1 gives 3000 and clears the flag,
  // 30000/1001 gives 2997 and leaves it.
  if (timed_rate() % 100 == 0) s.non_integer_rate = 0;
}

// Unknown units become 0, bytes, in the course of the check.
static bool counts_bits(const OutVideoSettings& s) {
  return s.vbv_buffer_units == 1 || s.vbv_buffer_units == 2;
}

i32 cpb_bits(const OutVideoSettings& s) {
  // Widened before the multiplication: 300000000 bytes are 2400000000 bits, which the clamp then
  // brings down to INT32_MAX.
  const i64 bits = i64{s.bit_rate_buffer_size} * (counts_bits(s) ? 1 : 8);
  return static_cast<i32>(std::clamp<i64>(bits, 0, INT32_MAX));
}

void set_cpb_bits(OutVideoSettings& s, i32 bits) {
  // Bytes are rounded down, so reading back may give less: 1001 bits are stored as 125 bytes and
  // read as 1000.
  s.bit_rate_buffer_size = counts_bits(s) ? bits : bits / 8;
}

i32 frame_size_in_mbs(const OutVideoSettings& s) {
  return frame_size_in_mbs(s.def_horizontal_size, s.def_vertical_size, s.interlace_mode == 0);
}

const char* profile_name(i32 profile_id) {
  switch (profile_id) {
    case kMainId:
      return "Main";
    case kHighId:
      return "High";
    case kHigh10Id:
      return "High10";
    case kHigh422Id:
      return "High422";
    case kHigh444Id:
      return "High444";
    default:
      return "Baseline";
  }
}

const char* picture_structure_name(i32 structure) {
  switch (structure) {
    case 0:
      return "progressive";
    case 1:
      return "interlaced";
    case 2:
      return " mbaff";
    default:
      return " unrecognized picture structure";
  }
}

const char* picture_structure_suffix(i32 structure) {
  switch (structure) {
    case 0:
      return "p";
    case 1:
      return "i";
    case 2:
      return " mbaff";
    default:
      return " unrecognized picture structure";
  }
}

}  // namespace h264
