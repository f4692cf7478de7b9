#include "api/config_module.h"

namespace h264 {
namespace {

constexpr u32 kParameterSetId = 0x2010;
constexpr int kBlockSize = 4096;

// The module's interface: an id gives a function, this one fills a block for the settings it is shown.
using ModuleEntry = void* (*)(u32 id);
using DescribeSettings = int (*)(const OutVideoSettings* settings, u8* block, i32* size);

}  // namespace

bool load_settings_info(EncoderHandle& handle, const OutVideoSettings& settings) {
  handle.settings.WriteSettingsInfo = 0;  // until there is a block
  if (!handle.config_module.Load(module_folder() + "tw_avcsettings")) {
    handle.printers.wrn_printf("Failed to load config library.");
    return true;
  }
  const auto entry = reinterpret_cast<ModuleEntry>(handle.config_module.GetSymbol("AVCConfigGetAPIExt"));
  if (!entry) {
    debug_output_printf("failed to load avc config module.");
    handle.printers.wrn_printf("Failed to load config library.");
    handle.config_module.Unload();
    return true;
  }
  const auto describe = reinterpret_cast<DescribeSettings>(entry(kParameterSetId));
  if (!describe) {
    handle.printers.wrn_printf("TWAPI_GetParamSet failed.");
    return true;
  }
  AlignedBuffer<u8> block;
  if (!block.allocate(kBlockSize, handle.printers.allocator())) return false;
  OutVideoSettings shown = settings;
  i32 size = 0;
  describe(&shown, block.data(), &size);
  handle.settings.WriteSettingsInfo = settings.write_settings_info;
  return handle.encoder.SetConfigData(block.data(), size) != 2;
}

}  // namespace h264
