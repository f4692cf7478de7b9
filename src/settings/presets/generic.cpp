// Presets with a free choice of formats: the generic ones by profile, and general-purpose targets that only
// add a few values of their own.
#include <algorithm>

#include "settings/presets/makers.h"

namespace h264 {
namespace {

// What the general defaults of an id start from.
struct PresetParams {
  // The key that ties a row to its catalogue id.
  i32 id;
  i32 rate;  // frames per second x 100
  i32 profile, search_range, references;
  PublicRateMode rate_mode;
  i32 bit_rate, max_bit_rate;
  // The default format, given to the primary check together with the rate.
  i32 width, height, structure;
};

constexpr PublicRateMode kCbr = PublicRateMode::Cbr, kVbr = PublicRateMode::Vbr;
// Needs one row for each id that the catalogue sends to make_generic_preset. Rates such as 2997
// mean 29.97 frames per second. Row 17 has no search range and no references, in keeping with its
// IDR interval of 1 in kIntraHigh10.
constexpr PresetParams kParams[] = {
    {0, 2500, 0, 63, 1, kVbr, 600000, 1150000, 320, 240, 0},
    {1, 2500, 0, 63, 1, kVbr, 600000, 1150000, 352, 288, 0},
    {2, 2500, 1, 127, 4, kVbr, 3000000, 8000000, 704, 576, 0},
    {4, 2500, 1, 127, 4, kVbr, 3000000, 8000000, 720, 576, 1},
    {5, 2500, 3, 255, 4, kVbr, 6000000, 8000000, 1920, 1080, 1},
    {6, 2500, 4, 255, 4, kVbr, 6000000, 8000000, 1920, 1080, 0},
    {7, 2500, 5, 255, 4, kVbr, 6000000, 8000000, 1920, 1080, 0},
    {11, 2500, 3, 255, 4, kVbr, 8000000, 8000000, 1280, 720, 0},
    {12, 2500, 3, 511, 4, kVbr, 10000000, 10000000, 1920, 1080, 1},
    {16, 1499, 0, 63, 3, kCbr, 384000, 384000, 320, 240, 0},
    {17, 2500, 4, 0, 0, kCbr, 54300000, 54300000, 1440, 1080, 1},
    {25, 1500, 0, 63, 1, kVbr, 256000, 384000, 352, 288, 0},
    {27, 2500, 1, 127, 4, kCbr, 2000000, 2000000, 720, 576, 1},
    {28, 2500, 3, 255, 4, kCbr, 10000000, 10000000, 1920, 1080, 1},
    {30, 2997, 1, 127, 4, kVbr, 2000000, 3000000, 720, 480, 2},
    {31, 5994, 3, 144, 4, kVbr, 6000000, 8000000, 1280, 720, 0},
    {32, 2997, 3, 144, 4, kVbr, 10000000, 12000000, 1920, 1080, 2},
    {64, 2500, 3, 511, 4, kVbr, 20000000, 24000000, 1920, 1080, 1},
};

// What a target writes over the general defaults.
constexpr PresetValue kMain[] = {
    {field("reordering_delay"), 4},
    {field("b_slice_reference"), 1},
    {field("b_slice_pyramid"), 1},
};
constexpr PresetValue kHigh[] = {
    {field("reordering_delay"), 3},
};
// Luma and chroma depth are set together, to the same 10 bits.
constexpr PresetValue kHigh10[] = {
    {field("reordering_delay"), 3},
    {field("bit_depth_luma"), 10},
    {field("bit_depth_chroma"), 10},
};
constexpr PresetValue kHigh422[] = {
    {field("reordering_delay"), 3},
    {field("bit_depth_luma"), 10},
    {field("bit_depth_chroma"), 10},
    {field("chroma_format"), 3},
};
// With an IDR picture every time there is nothing to reorder or predict from, so B-frame
// adaptation and weighted prediction are switched off as well.
constexpr PresetValue kIntraHigh10[] = {
    {field("idr_interval"), 1},       {field("reordering_delay"), 1},   {field("adaptive_b_frames"), 0},
    {field("me_weighted_p_mode"), 0}, {field("me_weighted_b_mode"), 0}, {field("bit_depth_luma"), 10},
    {field("bit_depth_chroma"), 10},  {field("hrd_preview"), 0},        {field("buffering"), 0},
    {field("encoding_buffering"), 0},
};
constexpr PresetValue kOneSeg[] = {
    {field("log2_max_frame_num"), 7},
    {field("pic_order_cnt_type"), 2},
    {field("vui_presentation"), kVuiChosen | kVuiTiming | kVuiNalHrd},
    {field("hrd_preview"), 0},
    {field("buffering"), 0},
    {field("encoding_buffering"), 0},
};
constexpr PresetValue kThreeGp[] = {
    {field("reordering_delay"), 1},
};
constexpr PresetValue kDvb[] = {
    {field("min_idr_interval"), 5},
};
constexpr PresetValue kIptv[] = {
    {field("write_seq_par_set"), 1},
    {field("write_pic_par_set"), 2},
    {field("bottom_field_pic_order"), 1},
    {field("constrained_ref_list"), 1},
};
constexpr PresetValue kDvd[] = {
    {field("idr_interval"), 18},    {field("reordering_delay"), 3},  {field("constrained_ref_list"), 1},
    {field("write_single_sei"), 1}, {field("write_pic_par_set"), 2}, {field("bottom_field_pic_order"), 1},
};

// Ids 0, 1 and 4 reach the default case. Their empty span writes nothing, so the general defaults
// stand as they are.
std::span<const PresetValue> values_of(i32 id) {
  switch (id) {
    case 2:
      return kMain;
    case 5:
    case 11:
    case 12:
      return kHigh;
    case 6:
      return kHigh10;
    case 7:
      return kHigh422;
    case 16:
      return kOneSeg;
    case 17:
      return kIntraHigh10;
    case 25:
      return kThreeGp;
    case 27:
    case 28:
      return kDvb;
    case 30:
    case 31:
    case 32:
      return kIptv;
    case 64:
      return kDvd;
    default:
      return {};
  }
}

// One class for all generic ids. The numbers come from the id's row in kParams and the extra
// fields from values_of; only the sample shape is decided in code.
class Valid_Preset : public Presets {
 public:
  // The id must have a row in kParams, because the search result is dereferenced at once.
  Valid_Preset(HostResourceCallback get_rc, i32 id)
      : Presets(get_rc, id),
        params_(*std::find_if(std::begin(kParams), std::end(kParams),
                              [&](const auto& p) { return p.id == id; })) {}

 private:
  int CheckPresetPrimary(FormatRequest& request) override {
    // The order here is width, height, structure, rate, while a kParams row has the rate near its
    // front.
    return CheckPrimaryFormat(request, {params_.width, params_.height, params_.structure, params_.rate});
  }

  CodingDefaults Defaults(const OutVideoSettings&, const FormatRequest&) override {
    // Filled by position, so the order has to follow the members of CodingDefaults: profile,
    // level, search range, references, rate mode and the two rates.
    return {params_.profile,      100,
            params_.search_range, params_.references,
            params_.rate_mode,    params_.bit_rate,
            params_.max_bit_rate};
  }

  void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                            const FormatRequest& request) override {
    Presets::ApplyProfileDefaults(s, d, request);
    // Comes after the general defaults, so that the target's values win.
    Write(s, values_of(id));
    const bool pal = request.width == 720 && request.height == 576;
    const bool ntsc = request.width == 720 && request.height == 480;
    // Sets the 4:3 sample shape for 720-wide pictures of some targets: 12:11 at 576 lines for 27,
    // 28 and 64, and 10:11 at 480 lines for 30 to 32. Id 4 also defaults to 720x576 but is not
    // among them.
    if ((pal && (id == 27 || id == 28 || id == 64)) || (ntsc && id >= 30 && id <= 32)) {
      // Only one of pal and ntsc can be true, so not pal means 480 lines here.
      s.sar_width = pal ? 12 : 10;
      s.sar_height = 11;
    }
  }

  // Points into the constant table, so copying the row is not needed.
  const PresetParams& params_;
};

}  // namespace

HostPtr<Presets> make_generic_preset(CExtAllacator allocator, HostResourceCallback get_rc, i32 id) {
  return make_host<Valid_Preset>(allocator, get_rc, id);
}

}  // namespace h264
