// The exported functions that work on settings, without a session or beside one.
#include <algorithm>

#include "api/config_module.h"
#include "api/settings_state.h"
#include "settings/host_calls.h"
#include "settings/host_mapping.h"
#include "settings/presets/preset.h"

using namespace h264;

namespace {

// Parameter sets are made of unchecked settings too; this much has to hold for their arithmetic.
bool has_possible_size(const OutVideoSettings& s) {
  // A crop of -1 isn't given, and an odd side is rounded down.
  const auto fits = [](i32 side, i32 first_crop, i32 second_crop) {
    side &= ~1;
    // The crops are added in 64 bits, as two large ones would overflow an i32, and must leave
    // something: 540 and 539 fit a side of 1080, 540 and 540 don't.
    return side > 0 && side <= kMaxSide && first_crop >= -1 && second_crop >= -1 &&
           i64{std::max(first_crop, 0)} + std::max(second_crop, 0) < side;
  };
  return fits(s.def_horizontal_size, s.frame_crop_left_offset, s.frame_crop_right_offset) &&
         fits(s.def_vertical_size, s.frame_crop_top_offset, s.frame_crop_bottom_offset);
}

// No frame has come yet: the session owes nothing to the settings that it had.
bool start_anew(EncoderHandle& handle, const EncSettings& settings) {
  handle.encoder.Close();
  handle.settings = settings;
  // start_encoder gets only the handle, so the settings have to be in it by now. After a failure
  // the old session is gone, and h264OutVideoUpdateSettings starts one with the old settings.
  if (start_encoder(handle) != 0) return false;
  if (handle.flushed) handle.encoder.Flush();  // as it was: no B pictures lead the first one
  return true;
}

// Works on copies of what the host asked for last, merges the new settings into them and hands
// over the result at the end. False means refused or out of memory; the caller then puts the
// config data and the session back.
bool update_settings(EncoderHandle& handle, const SettingsCopy& before,
                     const OutVideoSettings& settings) try {
  EncSettings current = before.settings, update = current;
  PictureFormat format = before.format;
  OutVideoSettings asked = settings;
  snap_frame_rate(asked);
  asked.video_pulldown_flag = current.PulldownMode;  // can't change, and the offset is counted by it
  if (!convert_public_settings(asked, update)) return false;
  merge_settings_update(update, current);
  if (!handle.encoder.CanReachRate(current, format)) return false;
  if (current.WriteSettingsInfo) {
    EncSettings taken = current;
    // The description has to tell the rate mode that a running session will keep, so only this
    // copy is changed here.
    if (handle.encoder.HasBegun()) keep_rate_mode(before.settings, taken);
    if (load_settings_info(handle, taken, format, settings) == ConfigResult::NoModule) {
      handle.printers.dbg_printf(&handle, 1, "Config library failed.");
      // A missing module costs only the settings info; the update itself goes on.
      current.WriteSettingsInfo = 0;
    }
  }
  // Before the first frame a restart applies the settings at once; later they go to the session as
  // it runs.
  if (handle.encoder.GetState() == EncoderState::Ready && !handle.encoder.HasBegun())
    return start_anew(handle, current);
  return handle.encoder.UpdateSettings(current, format) == 0;
} catch (const std::bad_alloc&) {
  return false;
}

}  // namespace

extern "C" {

int32_t h264OutVideoDefaultSettings(int32_t video_type, int32_t width, int32_t height, double frame_rate,
                                    int32_t interlace_mode, HostResourceCallback get_rc,
                                    OutVideoSettings* settings, const char** name) {
  return default_settings(video_type, width, height, frame_rate, interlace_mode, get_rc, settings, name);
}

int32_t h264OutVideoChkSettings(HostResourceCallback get_rc, OutVideoSettings* settings, uint32_t options) {
  return check_settings(get_rc, settings, options);
}

void h264OutVideoPerformance(OutVideoSettings* settings, int32_t level, uint32_t, uint32_t) {
  set_performance(settings, level);
}

// The caller may be C code, which can't catch an exception, so running out of memory becomes the
// return value 1.
int32_t h264OutVideoConfigureFromHeaders(HostResourceCallback get_rc, const uint8_t* headers, uint32_t size,
                                         OutVideoSettings* settings) {
  try {
    return configure_from_headers(get_rc, headers, size, settings);
  } catch (const std::bad_alloc&) {
    return 1;
  }
}

int32_t h264OutVideoUpdateSettings(EncoderHandle* handle, const OutVideoSettings* settings) try {
  if (!handle || !settings) return 1;
  // Copies, since the update may replace the config data and close the encoder before it fails.
  const SettingsCopy before = handle->encoder.GetAskedSettings();
  HostVector<u8> config_before = handle->encoder.GetConfigData();
  const bool ready = handle->encoder.GetState() == EncoderState::Ready, flushed = handle->flushed;
  if (update_settings(*handle, before, *settings)) return 0;
  // This session and the next one go on as they were.
  handle->encoder.SetConfigData(std::move(config_before));
  // Only a session that was ready and no longer is has to be restarted. The flush mark is put back
  // first, because start_anew reads it.
  if (ready && handle->encoder.GetState() != EncoderState::Ready) {
    handle->flushed = flushed;
    start_anew(*handle, before.settings);
  }
  return 1;
} catch (const std::bad_alloc&) {
  return 1;
}

// Needs no session: an encoder that lives only for this call makes the parameter sets. `size`
// gives the room in the buffer and returns the count that GetParameterSets leaves. The video type
// and frame rate in `settings` may change too.
int32_t h264OutVideoGetParSets(void*, OutVideoSettings* settings, uint8_t* buffer, uint32_t* size) {
  if (!settings || !size || !has_possible_size(*settings)) return 1;
  try {
    settings->video_type = legacy_video_type_to_preset_id(settings->video_type);
    const PrinterTable printers = host_printers(nullptr, CExtAllacator());
    CVideoEncoderAVC encoder(printers);
    EncSettings record{};
    PictureFormat format;
    encoder.GetDefaultSettings(record, format);
    format.Width = settings->def_horizontal_size;
    format.Height = settings->def_vertical_size;
    snap_frame_rate(*settings);
    if (!convert_public_settings(*settings, record)) return 1;
    if (encoder.SetSettings(record, format, {}) != 0) return 1;
    // The encoder takes the size as an i32, where 0x80000000 would turn negative.
    i32 bytes = *size > 0x7fffffff ? 0x7fffffff : static_cast<i32>(*size);
    const int result = encoder.GetParameterSets(buffer, bytes);
    *size = bytes;
    return result != 0;
  } catch (const std::bad_alloc&) {
    return 1;
  }
}

}  // extern "C"
