#include "api/config_module.h"

#include "settings/host_calls.h"
#include "settings/host_mapping.h"
#include "settings/sanitise.h"

namespace h264 {
namespace {

constexpr u32 kParameterSetId = 0x2010;
constexpr int kBlockSize = 4096;

// The module's interface: an id gives a function, this one fills a block for the settings it is shown.
using ModuleEntry = void* (*)(u32 id);
using DescribeSettings = int (*)(const OutVideoSettings* settings, u8* block, i32* size);

}  // namespace

ConfigResult load_settings_info(EncoderHandle& handle, const EncSettings& settings,
                                const PictureFormat& format, OutVideoSettings shown) {
  ModuleLoader& module = handle.config_module;
  if (!module.loaded() && !module.Load(module_folder() + "tw_avcsettings")) return ConfigResult::NoModule;
  const auto entry = reinterpret_cast<ModuleEntry>(module.GetSymbol("AVCConfigGetAPIExt"));
  if (!entry) {
    debug_output_printf("failed to load avc config module.");
    module.Unload();
    return ConfigResult::NoModule;
  }
  const auto describe = reinterpret_cast<DescribeSettings>(entry(kParameterSetId));
  if (!describe) return ConfigResult::NoDescription;
  HostVector<u8> block(kBlockSize, handle.printers.allocator());
  // What the encoder corrects is told as it will be, but rates and the like in the host's round numbers.
  EncSettings told = settings;
  if (prepare_settings(told, format)) merge_settings_update(settings, told);
  convert_internal_settings(told, shown);
  shown.def_horizontal_size = format.Width;
  shown.def_vertical_size = format.Height;
  i32 size = 0;
  describe(&shown, block.data(), &size);
  if (size < 1 || size > kBlockSize) return ConfigResult::Done;
  block.resize(size);
  handle.encoder.SetConfigData(std::move(block));
  return ConfigResult::Done;
}

}  // namespace h264
