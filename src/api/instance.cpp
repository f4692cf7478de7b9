/*
 * Makes and destroys the handle that the host holds, and answers questions about the product.
 * Creation takes allocator and printers from the host's resource callback, builds the handle in
 * that memory and puts the given settings through check, conversion and hand-over to the encoder.
 * If a step fails, the function that the host itself calls to free a handle clears up, and the
 * host gets null. On the way out the callbacks end first, then the encoder finishes and closes,
 * and the memory goes last.
 */
#include "api/instance.h"

#include <cstring>
#include <string_view>

#include "api/config_module.h"
#include "settings/host_mapping.h"

using namespace h264;

namespace {

// The first lines come before the parts that they announce.
const PrinterTable& announce(const PrinterTable& printers, EncoderHandle* handle) {
  printers.inf_printf("Creating %s H.264/AVC video encoder ...", kProductName);
  printers.inf_printf("  Version:  %s", kVersion);
  printers.dbg_printf(handle, 1, "H.264/AVC: Creating new encoder instance ...");
  // Handed back so that the call can stand in the initialiser of printers, ahead of the encoder.
  return printers;
}

int32_t get_product_info(uint32_t id, void* out) {
  if (!out) return 1;
  const auto text = [out](const char* s) { std::memcpy(out, s, std::strlen(s)); };
  // Copied as bytes, so out needn't be aligned for an int32_t.
  const auto number = [out](int32_t value) { std::memcpy(out, &value, sizeof value); };
  switch (id) {
    case 1:
      text("Tarnwell (Keystone) AVC/H.264 Encoder");
      return 0;
    case 2:
      number(4);
      return 0;
    case 3:
      number(1);
      return 0;
    case 4:
      text(kVersion);
      return 0;
    case 5:
      text(kPlatform);
      return 0;
    default:
      return 1;
  }
}

// Settings, conversion and the identification block. False when the instance can't be made.
bool prepare_settings(EncoderHandle& handle, HostResourceCallback get_rc, const OutVideoSettings& given) {
  // The checks work on a copy, which leaves the host's own settings untouched.
  OutVideoSettings checked = given;
  snap_frame_rate(checked);
  handle.encoder.GetDefaultSettings(handle.settings, handle.format);
  if (h264OutVideoChkSettings(get_rc, &checked, 0) == 1) {
    handle.printers.dbg_printf(&handle, 1, "H.264/AVC: \t \t check settings failed.");
    return false;
  }
  handle.format.Width = checked.def_horizontal_size;
  handle.format.Height = checked.def_vertical_size;
  if (!convert_public_settings(checked, handle.settings)) return false;

  if (handle.settings.WriteSettingsInfo) {
    const ConfigResult result = load_settings_info(handle, handle.settings, handle.format, checked);
    if (result == ConfigResult::NoModule) handle.printers.wrn_printf("Failed to load config library.");
    if (result == ConfigResult::NoDescription) handle.printers.wrn_printf("TWAPI_GetParamSet failed.");
    // The identification block is optional: without it the instance is still made.
    if (result != ConfigResult::Done) handle.settings.WriteSettingsInfo = 0;
  }
  if (handle.encoder.SetSettings(handle.settings, handle.format, handle.links) != 0) {
    handle.printers.dbg_printf(&handle, 1, "H.264/AVC: \t \t set settings failed.");
    return false;
  }
  // set_buffer_level reads this to tell percent from bits.
  handle.fullness_units = checked.vbv_buffer_units;
  return true;
}

}  // namespace

// A constructor's catch block throws the exception on by itself, so h264OutVideoNew still sees it.
// The members are gone by then, hence the message through table and not printers.
EncoderHandle::EncoderHandle(const PrinterTable& table) try
    : printers(announce(table, this)), encoder(printers), callback(this, printers, encoder) {
} catch (const std::bad_alloc&) {
  table.dbg_printf(this, 1, "H.264/AVC: \t \t failed to create encoder engine.");
}

extern "C" {

EncoderHandle* h264OutVideoNew(HostResourceCallback get_rc, const OutVideoSettings* settings) {
  if (!settings) return nullptr;
  const CExtAllacator allocator = host_allocator(get_rc);
  const PrinterTable printers = host_printers(get_rc, allocator);
  EncoderHandle* handle = nullptr;
  try {
    // Released from its owner because h264OutVideoFree does the clearing up. If the constructor
    // throws, handle is still null, which that function accepts.
    handle = make_host<EncoderHandle>(allocator, printers).release();
    if (prepare_settings(*handle, get_rc, *settings)) {
      const std::string_view tier = handle->settings.SimdTierName;
      const bool named = tier.size() >= 3 && tier.size() <= 13;
      printers.inf_printf("  Platform: Linux 64bit%s%s%s", named ? " (" : "", named ? tier.data() : "",
                          named ? ")" : "");
      return handle;
    }
  } catch (const std::bad_alloc&) {
  }
  h264OutVideoFree(handle);
  return nullptr;
}

void h264OutVideoFree(EncoderHandle* handle) {
  if (!handle) return;
  handle->printers.dbg_printf(handle, 1, "H.264/AVC: Destroying encoder instance ...");
  // This must precede Finish, which still completes the pictures in coding.
  handle->callback.end();  // a session that still runs delivers nothing more
  if (handle->encoder.GetState() == EncoderState::Ready) handle->encoder.Finish();
  handle->encoder.Close();
  // The deleter takes the free function out of the handle before it destroys the handle.
  HostDelete{handle->printers.free}(handle);
}

int32_t h264OutVideoGetMaxBitrate(void) { return 0; }

// The host must cast the pointer back to ProductInfoFunction before the call.
void* h264OutVideoGetAPIExt(uint32_t id) {
  return id == 1 ? reinterpret_cast<void*>(static_cast<ProductInfoFunction>(get_product_info)) : nullptr;
}

}  // extern "C"
