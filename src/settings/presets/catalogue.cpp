// Which class of presets serves an id.
#include <algorithm>
#include <iterator>

#include "settings/presets/makers.h"

namespace h264 {
namespace {

// Both ends of the range belong to it.
struct CatalogueRow {
  i32 first, last;  // ids
  PresetMaker make;
};
// Ranges do not overlap, and ids between them, such as 3 or 10, have no preset. The first row has
// to serve id 0, because create_preset falls back to that row without another search.
constexpr CatalogueRow kCatalogue[] = {
    {0, 2, make_generic_preset},      {4, 7, make_generic_preset},     {8, 9, make_device_preset},
    {11, 12, make_generic_preset},    {14, 14, make_device_preset},    {16, 17, make_generic_preset},
    {18, 19, make_intra_preset},      {22, 22, make_device_preset},    {25, 25, make_generic_preset},
    {26, 26, make_streaming_preset},  {27, 28, make_generic_preset},   {30, 32, make_generic_preset},
    {33, 34, make_intra_preset},      {37, 37, make_streaming_preset}, {64, 64, make_generic_preset},
    {72, 72, make_intra_preset},      {75, 75, make_device_preset},    {76, 76, make_streaming_preset},
    {78, 81, make_long_gop_preset},   {82, 82, make_intra_preset},     {83, 85, make_long_gop_preset},
    {86, 95, make_intra_preset},      {104, 106, make_intra_preset},   {107, 127, make_streaming_preset},
    {131, 131, make_long_gop_preset}, {132, 135, make_device_preset},
};

struct LegacyCode {
  i32 code, id;
};
// The ids do not follow the order of the codes: 0x14011 is 124 but 0x14015 is 123. They have to be
// looked up, not computed.
constexpr LegacyCode kLegacyCodes[] = {
    {0x1020, 28},   {0x2800, 14},   {0x2801, 75},   {0x2802, 18},   {0x2803, 19},   {0x2804, 33},
    {0x2805, 34},   {0x2806, 72},   {0x2807, 88},   {0x2809, 83},   {0x280a, 84},   {0x280b, 85},
    {0x280c, 87},   {0x280d, 89},   {0x280e, 86},   {0x280f, 131},  {0x2810, 82},   {0x2811, 104},
    {0x2812, 105},  {0x2813, 106},  {0x2820, 90},   {0x2821, 91},   {0x2822, 92},   {0x2830, 93},
    {0x2831, 94},   {0x2832, 95},   {0x2900, 78},   {0x2901, 79},   {0x2902, 80},   {0x2903, 81},
    {0x3000, 8},    {0x3001, 9},    {0x6000, 25},   {0x6301, 37},   {0x8500, 22},   {0x12000, 26},
    {0x13000, 76},  {0x13001, 107}, {0x13002, 108}, {0x13003, 109}, {0x13004, 110}, {0x13005, 111},
    {0x13006, 112}, {0x13007, 113}, {0x13008, 114}, {0x13009, 115}, {0x13010, 116}, {0x13011, 117},
    {0x13012, 118}, {0x14001, 119}, {0x14002, 120}, {0x14003, 121}, {0x14010, 122}, {0x14011, 124},
    {0x14012, 125}, {0x14013, 126}, {0x14014, 127}, {0x14015, 123}, {0x16000, 132}, {0x16001, 133},
    {0x16002, 134}, {0x16003, 135},
};

}  // namespace

// Finds the row whose range holds the id and lets its maker build the preset. An unknown id gives
// an error and null, or preset 0 in defaults mode.
HostPtr<Presets> create_preset(HostResourceCallback get_rc, i32 id, bool defaults_mode) {
  constexpr const char* kUnknown = "Chosen preset either unknown or not available in this encoder version.";
  auto serves = [&](const CatalogueRow& row) { return id >= row.first && id <= row.last; };
  const CatalogueRow* row = std::find_if(std::begin(kCatalogue), std::end(kCatalogue), serves);
  if (row == std::end(kCatalogue)) {
    // Made before id is replaced, so that the report carries the id that was asked for.
    SettingsCheck report(get_rc, id);
    if (!defaults_mode) {
      report.Error("%s", kUnknown);
      return nullptr;
    }
    id = 0;
    report.Info("%s %s is set.", kUnknown, preset_name(id));
    row = kCatalogue;
  }
  // A failed allocation becomes null, so callers have to test the result even for a known id.
  try {
    HostPtr<Presets> preset = row->make(host_allocator(get_rc), get_rc, id);
    // Set only after construction, so a preset's constructor cannot depend on it.
    preset->defaults_mode = defaults_mode;
    return preset;
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

// A code without a row comes back unchanged, which lets a preset id pass through: 0x1020 gives 28,
// and 28 stays 28.
i32 legacy_video_type_to_preset_id(i32 video_type) {
  auto matches = [&](const LegacyCode& legacy) { return legacy.code == video_type; };
  const LegacyCode* found = std::find_if(std::begin(kLegacyCodes), std::end(kLegacyCodes), matches);
  return found == std::end(kLegacyCodes) ? video_type : found->id;
}

}  // namespace h264
