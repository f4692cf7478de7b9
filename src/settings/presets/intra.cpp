// Presets of camera and studio formats with intra pictures only, every one of a fixed size.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "settings/presets/intra_matrices.h"
#include "settings/presets/makers.h"

namespace h264 {
namespace {

// The same numbers are compared with interlace_mode when the scaling lists are chosen.
enum Structure : i32 { kProgressive, kFields, kMbaff };

// A format whose pictures all have the same number of bytes. It names no bit rate, because
// Intra_Preset::Defaults works that out from the bytes and the frame rate.
constexpr ValidCombination sized(i32 width, i32 height, i32 structure, i32 rate, i32 level, i32 bytes) {
  return {.width = width,
          .height = height,
          .structure = structure,
          .rate = rate,
          .level = level,
          .picture_bytes = bytes};
}
// A format given by its rates in Mbit per second instead. picture_bytes is left out, and its zero
// is what tells the two kinds apart later. The largest rate in the tables, 900, gives 900000000,
// which fits in an i32.
constexpr ValidCombination rated(i32 width, i32 height, i32 rate, i32 level, i32 mbit, i32 max_mbit) {
  return {.width = width,
          .height = height,
          .structure = kProgressive,
          .rate = rate,
          .level = level,
          .bit_rate = mbit * 1000000,
          .max_bit_rate = max_mbit * 1000000};
}

// Pictures at 25 and 50 frames per second are larger, which keeps the rates close: 223232 * 8 *
// 29.97 is about 53.5 Mbit and 271360 * 8 * 25 about 54.3 Mbit.
constexpr ValidCombination kClass50[] = {
    sized(1440, 1080, kProgressive, 2398, 40, 223232), sized(1440, 1080, kProgressive, 2997, 40, 223232),
    sized(1440, 1080, kProgressive, 5994, 42, 223232), sized(1440, 1080, kMbaff, 2997, 40, 223232),
    sized(1440, 1080, kProgressive, 2500, 40, 271360), sized(1440, 1080, kProgressive, 5000, 42, 271360),
    sized(1440, 1080, kMbaff, 2500, 40, 271360),       sized(960, 720, kProgressive, 2398, 32, 111104),
    sized(960, 720, kProgressive, 2997, 32, 111104),   sized(960, 720, kProgressive, 5994, 32, 111104),
    sized(960, 720, kProgressive, 2500, 32, 135168),   sized(960, 720, kProgressive, 5000, 32, 135168),
};
constexpr ValidCombination kClass100[] = {
    sized(1920, 1080, kProgressive, 2398, 41, 462848), sized(1920, 1080, kProgressive, 2997, 41, 462848),
    sized(1920, 1080, kProgressive, 5994, 42, 462848), sized(1920, 1080, kMbaff, 2997, 41, 462848),
    sized(1920, 1080, kProgressive, 2500, 41, 559104), sized(1920, 1080, kProgressive, 5000, 42, 559104),
    sized(1920, 1080, kMbaff, 2500, 41, 559104),       sized(1280, 720, kProgressive, 2398, 41, 230912),
    sized(1280, 720, kProgressive, 2997, 41, 230912),  sized(1280, 720, kProgressive, 5994, 41, 230912),
    sized(1280, 720, kProgressive, 2500, 41, 279040),  sized(1280, 720, kProgressive, 5000, 41, 279040),
};
// The seven rows of 1920x1080 have to stay in front, since kXavcClass200 takes them by count.
constexpr ValidCombination kClass200[] = {
    sized(1920, 1080, kProgressive, 2398, 41, 943104),  sized(1920, 1080, kProgressive, 2997, 41, 943104),
    sized(1920, 1080, kProgressive, 5994, 50, 943104),  sized(1920, 1080, kMbaff, 2997, 41, 943104),
    sized(1920, 1080, kProgressive, 2500, 41, 1134592), sized(1920, 1080, kProgressive, 5000, 50, 1134592),
    sized(1920, 1080, kMbaff, 2500, 41, 1134592),       sized(1280, 720, kProgressive, 2398, 41, 471040),
    sized(1280, 720, kProgressive, 2997, 41, 471040),   sized(1280, 720, kProgressive, 5994, 41, 471040),
    sized(1280, 720, kProgressive, 2500, 41, 566784),   sized(1280, 720, kProgressive, 5000, 41, 566784),
};
// The rows of kClass50 without the 960x720 pictures and without the rates of 50 and 59.94.
constexpr ValidCombination kXavcClass50[] = {
    sized(1440, 1080, kProgressive, 2398, 40, 223232), sized(1440, 1080, kProgressive, 2997, 40, 223232),
    sized(1440, 1080, kMbaff, 2997, 40, 223232),       sized(1440, 1080, kProgressive, 2500, 40, 271360),
    sized(1440, 1080, kMbaff, 2500, 40, 271360),
};
constexpr ValidCombination kXavcClass100[] = {
    sized(1920, 1080, kProgressive, 2398, 41, 462848), sized(1920, 1080, kProgressive, 2997, 41, 462848),
    sized(1920, 1080, kProgressive, 5994, 42, 462848), sized(1920, 1080, kMbaff, 2997, 41, 462848),
    sized(1920, 1080, kProgressive, 2500, 41, 559104), sized(1920, 1080, kProgressive, 5000, 42, 559104),
    sized(1920, 1080, kMbaff, 2500, 41, 559104),       sized(1280, 720, kProgressive, 5994, 41, 230912),
    sized(1280, 720, kProgressive, 5000, 41, 279040),
};
constexpr std::span<const ValidCombination> kXavcClass200(kClass200, 7);  // without 1280x720
// Here the picture size in bytes depends on the resolution only, so the bit rate grows with the
// frame rate: 1080 lines at 25 take 462848 * 8 * 25 = 92569600 bits per second.
constexpr ValidCombination kXavcHd[] = {
    sized(1920, 1080, kProgressive, 2500, 41, 462848), sized(1920, 1080, kProgressive, 2398, 41, 462848),
    sized(1920, 1080, kProgressive, 2997, 41, 462848), sized(1920, 1080, kProgressive, 5000, 42, 462848),
    sized(1920, 1080, kProgressive, 5994, 42, 462848), sized(1280, 720, kProgressive, 2500, 41, 230912),
    sized(1280, 720, kProgressive, 2398, 41, 230912),  sized(1280, 720, kProgressive, 2997, 41, 230912),
    sized(1280, 720, kProgressive, 5000, 41, 230912),  sized(1280, 720, kProgressive, 5994, 41, 230912),
};
constexpr ValidCombination kXavc4kClass100[] = {
    sized(2048, 1080, kProgressive, 2500, 42, 462848), sized(2048, 1080, kProgressive, 2398, 42, 462848),
    sized(2048, 1080, kProgressive, 2400, 42, 462848), sized(2048, 1080, kProgressive, 2997, 42, 462848),
    sized(2048, 1080, kProgressive, 5000, 42, 462848), sized(2048, 1080, kProgressive, 5994, 50, 462848),
};
// At 29.97 the two widths need different levels. 3840x2160 has 32400 macroblocks, about 971000 a
// second, and fits the 983040 of level 5.1. 4096x2160 has 34560, about 1036000 a second, and needs
// level 5.2.
constexpr ValidCombination kXavc4kClass300[] = {
    sized(3840, 2160, kProgressive, 2500, 51, 1250304), sized(3840, 2160, kProgressive, 2398, 51, 1250304),
    sized(3840, 2160, kProgressive, 2997, 51, 1250304), sized(3840, 2160, kProgressive, 5000, 52, 1250304),
    sized(3840, 2160, kProgressive, 5994, 52, 1250304), sized(4096, 2160, kProgressive, 2500, 51, 1250304),
    sized(4096, 2160, kProgressive, 2398, 51, 1250304), sized(4096, 2160, kProgressive, 2400, 51, 1250304),
    sized(4096, 2160, kProgressive, 2997, 52, 1250304), sized(4096, 2160, kProgressive, 5000, 52, 1250304),
    sized(4096, 2160, kProgressive, 5994, 52, 1250304),
};
constexpr ValidCombination kXavc4kClass480[] = {
    sized(4096, 2160, kProgressive, 2500, 51, 1999872), sized(4096, 2160, kProgressive, 2398, 51, 1999872),
    sized(4096, 2160, kProgressive, 2400, 51, 1999872), sized(4096, 2160, kProgressive, 2997, 52, 1999872),
    sized(4096, 2160, kProgressive, 5000, 52, 1999872), sized(4096, 2160, kProgressive, 5994, 52, 1999872),
    sized(3840, 2160, kProgressive, 2500, 51, 1999872), sized(3840, 2160, kProgressive, 2398, 51, 1999872),
    sized(3840, 2160, kProgressive, 2997, 51, 1999872), sized(3840, 2160, kProgressive, 5000, 52, 1999872),
    sized(3840, 2160, kProgressive, 5994, 52, 1999872),
};
constexpr ValidCombination kPanasonicHd[] = {
    sized(1920, 1080, kProgressive, 2398, 41, 462848), sized(1920, 1080, kProgressive, 2500, 41, 559104),
    sized(1920, 1080, kProgressive, 2997, 41, 462848), sized(1920, 1080, kProgressive, 5000, 42, 559104),
    sized(1920, 1080, kProgressive, 5994, 42, 462848),
};
// The two last numbers are the average and the maximum rate in Mbit per second.
constexpr ValidCombination kPanasonic2k[] = {
    rated(2048, 1080, 2398, 42, 90, 98),   rated(2048, 1080, 2400, 42, 90, 98),
    rated(2048, 1080, 2500, 42, 110, 120), rated(2048, 1080, 2997, 42, 110, 120),
    rated(2048, 1080, 5000, 42, 220, 240), rated(2048, 1080, 5994, 42, 220, 240),
};
constexpr ValidCombination kPanasonic4k[] = {
    rated(3840, 2160, 2398, 52, 320, 360), rated(3840, 2160, 2500, 52, 400, 450),
    rated(3840, 2160, 2997, 52, 400, 450), rated(3840, 2160, 5000, 52, 800, 900),
    rated(3840, 2160, 5994, 52, 800, 900), rated(4096, 2160, 2398, 52, 320, 360),
    rated(4096, 2160, 2400, 52, 320, 360), rated(4096, 2160, 2500, 52, 400, 450),
    rated(4096, 2160, 2997, 52, 400, 450), rated(4096, 2160, 5000, 52, 800, 900),
    rated(4096, 2160, 5994, 52, 800, 900),
};

// What the formats of a maker have in common.
enum class Colours { Any, Bt709, Xavc };
// The properties that several classes share. Some members only shape the defaults, while others
// also decide which restrictions are checked, so a change here can refuse settings that were
// accepted before.
struct IntraFamily {
  // Both the default and the one value that the restrictions accept.
  i32 slices;
  i32 full_range;          // video_full_range
  bool pins_range = true;  // else that is only the default
  Colours colours = Colours::Bt709;
  bool has_matrices = false;
  bool has_4x4 = false;  // intra 4x4 blocks
  // Written to the fields for the sequence and the picture parameter sets alike.
  bool repeats_headers = true;
};
constexpr IntraFamily kRp2027{.slices = 10, .full_range = 1, .pins_range = false, .colours = Colours::Any};
constexpr IntraFamily kP2{.slices = 10, .full_range = 1, .has_matrices = true, .repeats_headers = false};
constexpr IntraFamily kXavc{
    .slices = 8, .full_range = 1, .pins_range = false, .colours = Colours::Xavc, .has_matrices = true};
// make_intra_preset recognises this object by its address, to choose XAVC_Intra_Preset. A copy
// with equal members would get the other class.
constexpr IntraFamily kXavcFree{.slices = 8, .full_range = 1, .pins_range = false, .colours = Colours::Xavc};
constexpr IntraFamily kAvcIntraHd{.slices = 10, .full_range = 0, .has_matrices = true};
constexpr IntraFamily kAvcIntra2k{.slices = 8, .full_range = 0, .has_4x4 = true};
constexpr IntraFamily kAvcIntra4k{.slices = 16, .full_range = 0, .has_4x4 = true};

// Joins an id to its family and its formats. Both are references to constants, so the rows own
// nothing.
struct IntraClass {
  i32 id;
  const IntraFamily& family;
  std::span<const ValidCombination> formats;
  bool class_50 = false;  // 4:2:0 with CABAC and wide samples; the others are 4:2:2 with CAVLC
};
// Needs a row for each id that the catalogue sends to make_intra_preset. Several ids may share a
// table: 90 and 93 accept the same formats, as do 91 and 94, and 92 and 95.
constexpr IntraClass kIntraClasses[] = {
    {18, kP2, kClass50, true},        {19, kP2, kClass100},
    {33, kRp2027, kClass50, true},    {34, kRp2027, kClass100},
    {72, kRp2027, kClass200},         {82, kP2, kClass200},
    {86, kXavcFree, kXavcHd},         {87, kXavc, kXavcClass50, true},
    {88, kXavc, kXavcClass100},       {89, kXavc, kXavcClass200},
    {90, kXavcFree, kXavc4kClass100}, {91, kXavcFree, kXavc4kClass300},
    {92, kXavcFree, kXavc4kClass480}, {93, kXavcFree, kXavc4kClass100},
    {94, kXavcFree, kXavc4kClass300}, {95, kXavcFree, kXavc4kClass480},
    {104, kAvcIntra2k, kPanasonic2k}, {105, kAvcIntra4k, kPanasonic4k},
    {106, kAvcIntraHd, kPanasonicHd},
};
// The id has to be in the table, because the result of the search is not tested.
const IntraClass& intra_class(i32 id) {
  return *std::find_if(std::begin(kIntraClasses), std::end(kIntraClasses),
                       [&](const IntraClass& c) { return c.id == id; });
}

// The common ground of all intra presets. What depends on the class or the family is written after
// these values, and in places over them: enable_intra_4x4 is 0 here but becomes 3 for families
// with 4x4 blocks.
constexpr PresetValue kIntraValues[] = {
    {field("idr_interval"), 1},
    {field("reordering_delay"), 1},
    {field("adaptive_b_frames"), 0},
    {field("me_weighted_p_mode"), 0},
    {field("quant_pI"), 10},
    {field("use_deblocking_filter"), 0},
    {field("enable_intra_big"), 0},
    {field("enable_intra_8x8"), 1},
    {field("enable_intra_4x4"), 0},
    {field("enable_intra_pcm"), 1},
    {field("bit_depth_luma"), 10},
    {field("bit_depth_chroma"), 10},
    {field("log2_max_frame_num"), 4},
    {field("log2_max_poc"), 4},
    {field("overscan_appropriate"), 1},
    {field("vui_presentation"),
     kVuiChosen | kVuiAspectRatio | kVuiOverscan | kVuiSignalType | kVuiColours | kVuiTiming},
    {field("colour_primaries"), 1},
    {field("transfer_characteristics"), 1},
    {field("matrix_coefficients"), 1},
    {field("write_single_sei"), 1},
    {field("write_seq_end_code"), 0},
    {field("write_settings_info"), 0},
    {field("hrd_preview"), 0},
    {field("buffering"), 0},
    {field("encoding_buffering"), 0},
};

// Builds defaults and restrictions from the class row and its family. Values travel from the
// chosen format through Defaults into ApplyProfileDefaults, and the restrictions later hold the
// settings to the same class, family and format.
class Intra_Preset : public Presets {
 public:
  // family_ is read from class_, which works because class_ is declared first and members are
  // initialised in order of declaration.
  Intra_Preset(HostResourceCallback get_rc, i32 id)
      : Presets(get_rc, id), class_(intra_class(id)), family_(class_.family) {
    refuse_hdr_sei = family_.colours != Colours::Xavc;
    refuse_settings_info = true;
    falls_back_to_8x8 = true;
  }

 protected:
  // The wide-sample class is 4:2:0 and fits High 10; the others carry 4:2:2 and need High 4:2:2.
  i32 profile() const { return class_.class_50 ? kHigh10Id : kHigh422Id; }

  int CheckPresetPrimary(FormatRequest& request) override {
    // Interlaced pictures are coded as frames with field macroblocks.
    if (request.filling && request.structure == kFields) request.structure = kMbaff;
    // The tables have no row with kFields. A request for fields can match only through the change
    // above, which is made just when defaults are being filled in.
    return CheckValidCombination(request, class_.formats);
  }

  // Needs the format to be chosen and the frame rate to be in the settings already, because the
  // bit rate may be computed from both.
  CodingDefaults Defaults(const OutVideoSettings& s, const FormatRequest&) override {
    const ValidCombination& format = combination();
    CodingDefaults d{.profile = profile(),
                     .level = format.level,
                     .search_range = 0,
                     .references = 0,
                     .rate_mode = PublicRateMode::Intra,
                     .bit_rate = format.bit_rate,
                     .max_bit_rate = format.max_bit_rate};
    // Turns bytes per picture into bits per second, rounded to the nearest: 559104 bytes at 25
    // frames give 559104 * 25 * 8 = 111820800. Average and maximum are equal, as each picture has
    // the same size.
    if (format.picture_bytes)
      d.bit_rate = d.max_bit_rate = static_cast<i32>(format.picture_bytes * s.frame_rate * 8 + 0.5);
    return d;
  }

  void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                            const FormatRequest& request) override {
    ApplyIntraDefaults(s, d, request);
    const bool sized_pictures = combination().picture_bytes != 0;
    // The chroma offset is 3 only for 1080 lines outside class 50. Pictures of 720 or 2160 lines
    // get 4, as does class 50.
    if (sized_pictures) s.cb_offset = s.cr_offset = request.height == 1080 && !class_.class_50 ? 3 : 4;
    // Bytes per picture from the maximum rate. 98 Mbit at 23.98 gives 12250000 / 2398 = 5108, then
    // 510800. Multiplying by 100 before the division would overflow an i32 at the higher rates.
    // request.rate must not be zero.
    if (!sized_pictures) s.max_frame_size[0] = d.max_bit_rate / 8 / request.rate * 100;
    // Samples of 4:3 stretch 1440 columns to 1920 and 960 to 1280, so both sizes are shown as
    // 16:9.
    if (class_.class_50) {
      s.extended_sar = 1;
      s.sar_width = 4;
      s.sar_height = 3;
    }
    // Has to follow ApplyIntraDefaults, which writes 0 to this field.
    if (family_.has_4x4) s.enable_intra_4x4 = 3;  // all but vertical prediction
    if (family_.colours == Colours::Xavc) s.adaptive_quant_strength[2] = 70;
    // Comes after the general defaults because the choice of lists looks at interlace_mode.
    if (family_.has_matrices) SetScalingLists(s);
  }

  // Kept apart from ApplyProfileDefaults so that XAVC_Intra_Preset can take the common values
  // without the chroma offsets, the frame size limit and the scaling lists.
  void ApplyIntraDefaults(OutVideoSettings& s, const CodingDefaults& d, const FormatRequest& request) {
    Presets::ApplyProfileDefaults(s, d, request);
    Write(s, kIntraValues);
    s.slice_arg = family_.slices;
    s.video_full_range = family_.full_range;
    s.write_seq_par_set = s.write_pic_par_set = family_.repeats_headers;
    // 2 stands for 4:2:0 and 3 for 4:2:2, as the same values are demanded again in the
    // restrictions.
    s.chroma_format = class_.class_50 ? 2 : 3;
    s.entropy_coding_mode = class_.class_50;
  }

  void CheckPresetRestrictions(OutVideoSettings& s) override {
    // This field and the two after it are overwritten without a message, unlike the rules below.
    // The range is forced only for families that pin it; for the others the caller's choice stays.
    s.video_format = 0;
    s.bit_rate_mode = static_cast<i32>(PublicRateMode::Intra);
    if (family_.pins_range) s.video_full_range = family_.full_range;
    const bool class_50 = class_.class_50;
    // Built on each call, since several of the required values depend on the class or the family.
    const PresetRule rules[] = {
        {field("profile_id"), profile(), 1},
        {field("chroma_format"), class_50 ? 2 : 3, 56},
        {field("extended_sar"), class_50, 52},
        {field("idr_interval"), 1, 3},
        {field("idr_frequency"), 1, 111},
        {field("fixed_frame_rate"), 1, 72},
        {field("entropy_coding_mode"), class_50, 22},
        {field("bit_depth_luma"), 10, 54},
        {field("bit_depth_chroma"), 10, 55},
        {field("slice_arg"), family_.slices, 81},
        {field("use_deblocking_filter"), 0, 42},
    };
    CheckRules(s, rules);
    CheckColours(s);
    CheckLevelAndBlocks(s);
  }

  // A family with Colours::Any passes through without a check.
  void CheckColours(OutVideoSettings& s) {
    static constexpr PresetRule kBt709[] = {{field("colour_primaries"), 1, 49},
                                            {field("transfer_characteristics"), 1, 50},
                                            {field("matrix_coefficients"), 1, 51}};
    if (family_.colours == Colours::Bt709) CheckRules(s, kBt709);
    if (family_.colours == Colours::Xavc) CheckXavcColours(s, 10);
  }

  // Virtual because the presets with free block sizes replace it: they drop the limits on blocks
  // and the scaling lists, and treat the level differently.
  virtual void CheckLevelAndBlocks(OutVideoSettings& s) {
    PinLevel(s, combination().level, format_name(s).text);
    CheckRule(s, {field("enable_intra_big"), 0, 120});
    if (family_.has_4x4)
      CheckVerticalPrediction(s);
    else
      CheckRule(s, {field("enable_intra_4x4"), 0, 122});
    if (family_.has_matrices) CheckScalingLists(s);
  }

  // Bit 0 of the mask allows the blocks, bit 1 leaves out their vertical prediction.
  void CheckVerticalPrediction(OutVideoSettings& s) {
    // Acts only when the blocks are allowed with vertical prediction left in. Of the values 0 to
    // 3, only 1 is changed, to 3.
    if ((s.enable_intra_4x4 & 3) != 1) return;
    Restriction("Preset restriction: for %s 4x4 vertical prediction mode shall not be used%s", name(),
                ending(". Intra 4x4 vertical prediction mode is switched off."));
    if (keep_going) s.enable_intra_4x4 |= 2;
  }

  // The lists that the formats carry, with their values.
  struct List {
    const char* name;
    // Points into the settings that were passed in, so an entry is valid only as long as they are.
    // values points to a constant table.
    u8* list;
    const u8* values;
    size_t size;
  };
  // A function cannot return a plain array, so the three entries travel inside a struct.
  struct Lists {
    List list[3];
  };
  // The one place that pairs each list with its values, shared by setting and checking so that the
  // two cannot disagree.
  Lists scaling_lists(OutVideoSettings& s) const {
    // Class 50 is tested first, so its 960x720 pictures take the class 50 matrices and not those
    // for 720 lines.
    const IntraMatrices& m = class_.class_50               ? kClass50Matrices
                             : combination().height == 720 ? kMatrices720
                                                           : kMatrices1080;
    // Only the 8x8 luma list depends on interlacing; both chroma lists use the same 4x4 values.
    const u8* luma = s.interlace_mode == kProgressive ? m.progressive_8x8 : m.interlaced_8x8;
    return {{{"intra_cb_4x4_scaling_list", s.intra_cb_4x4_scaling_list, m.list_4x4, 16},
             {"intra_cr_4x4_scaling_list", s.intra_cr_4x4_scaling_list, m.list_4x4, 16},
             {"intra_y_8x8_scaling_list", s.intra_y_8x8_scaling_list, luma, 64}}};
  }

  void SetScalingLists(OutVideoSettings& s) const {
    s.use_scaling_matrix = 1;
    // Positions in the H.264 order of lists: 1 and 2 are intra Cb and Cr 4x4, 6 is intra luma 8x8.
    // They have to match the entries of scaling_lists. The families with matrices do not use 4x4
    // luma blocks, so list 0 is not marked.
    for (int sent : {1, 2, 6}) s.scaling_list_present[sent] = 1;
    // Looping over a member of the returned struct keeps the whole temporary alive until the loop
    // ends.
    for (const List& l : scaling_lists(s).list) std::memcpy(l.list, l.values, l.size);
  }

  void CheckScalingLists(OutVideoSettings& s) {
    // Different values only cause a warning for each list and are left in place.
    for (const List& l : scaling_lists(s).list)
      if (std::memcmp(l.list, l.values, l.size))
        Warning("Warning: %s values does not match defaults for %s %dx%d%s.", l.name, name(),
                s.def_horizontal_size, s.def_vertical_size, picture_structure_suffix(s.interlace_mode));
  }

  // Must stay above family_, which the constructor initialises from it.
  const IntraClass& class_;
  const IntraFamily& family_;
};

// Formats with a free choice of block sizes.
class XAVC_Intra_Preset : public Intra_Preset {
 public:
  using Intra_Preset::Intra_Preset;

 private:
  int CheckPresetPrimary(FormatRequest& request) override {
    return CheckValidCombination(request, class_.formats);  // none is interlaced
  }

  void ApplyProfileDefaults(OutVideoSettings& s, const CodingDefaults& d,
                            const FormatRequest& request) override {
    // Calls the common part directly and not the base class's ApplyProfileDefaults, so what is
    // still wanted from there has to be repeated below.
    ApplyIntraDefaults(s, d, request);
    // Takes back the overscan information that kIntraValues switched on. The flag and its value
    // are cleared together.
    s.vui_presentation &= ~kVuiOverscan;
    s.overscan_appropriate = 0;
    s.adaptive_quant_strength[2] = 70;
  }

  // For 1280 and 1920 columns the level is first compared with a list of its own, with a message
  // that names the choices. Wider pictures go straight to PinLevel.
  void CheckLevelAndBlocks(OutVideoSettings& s) override {
    const i32 width = s.def_horizontal_size, level = s.level_id;
    // An automatic level counts as low, so it raises no error in the tests by width.
    const bool low = level == 40 || level == 41 || level == kAutomaticLevel;
    const char *text = nullptr, *adjusted = ". Adjusted.";
    if (width == 1280 && !low) {
      text = "1280x720 level_id should be equal to 4 or 4.1";
      adjusted = ". Adjusted to 4.1.";
    } else if (width == 1920 && !low && level != 42 && level != 50) {
      text = "1920x1080 level_id should be equal to 4, 4.1, 4.2 or 5";
    }
    if (text) {
      Error("Preset restriction E%d(incorrect value %.1f): for %s %s%s", 2, level / 10.0, name(), text,
            ending(adjusted));
      // Without keep_going the wrong level stays, and returning here skips PinLevel, which would
      // look at the same value.
      if (!keep_going) return;
      s.level_id = combination().level;
    }
    PinLevel(s, combination().level, name());
  }
};

}  // namespace

HostPtr<Presets> make_intra_preset(CExtAllacator allocator, HostResourceCallback get_rc, i32 id) {
  // Compares addresses, not contents, so the rows of kIntraClasses have to refer to the kXavcFree
  // object itself.
  if (&intra_class(id).family == &kXavcFree) return make_host<XAVC_Intra_Preset>(allocator, get_rc, id);
  return make_host<Intra_Preset>(allocator, get_rc, id);
}

}  // namespace h264
