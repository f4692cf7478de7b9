/*
 * Supplies the encodes that the matrix test runs, and the checks that tell whether a coded stream
 * really uses what its row asks for. A row turns itself into encoder settings by adding its
 * structure to its own fields; the test encodes the row's clip with them, parses the stream into
 * access units and hands those to the row's check, if it has one. Some checks search the slices of
 * all units, others read only the parameter sets of the first unit and so need a stream that isn't
 * empty. The table is built once and doesn't change afterwards.
 */
#include "api/matrix_support.h"

#include <algorithm>

namespace test_matrix {
namespace {

using referee::AccessUnit;
using test_host::Clip;

// Numbers of presets, as make_settings takes them. They aren't the values of profile_id, which the
// matrix test looks up in a table of six entries, where 6 and 7 would lie outside.
constexpr int kBaseline = 0, kMain = 2, kHigh = 5, kHigh10 = 6, kHigh422 = 7;

// True as soon as one slice of one unit fits; an empty stream gives false. It takes a plain
// function pointer, so the lambdas passed in can't capture anything.
bool any_slice(const std::vector<AccessUnit>& units, bool (*holds)(const referee::SliceHeader&)) {
  return std::any_of(units.begin(), units.end(), [&](const AccessUnit& u) {
    return std::any_of(u.slices.begin(), u.slices.end(), holds);
  });
}
bool has_b(const std::vector<AccessUnit>& u) {
  return any_slice(u, [](const auto& s) { return s.kind() == referee::kSliceKindB; });
}
// A nal_ref_idc other than zero means that later pictures may predict from this one, which sets
// these B pictures apart from those that has_b accepts.
bool has_reference_b(const std::vector<AccessUnit>& u) {
  return any_slice(u, [](const auto& s) { return s.kind() == referee::kSliceKindB && s.nal_ref_idc; });
}
// The number is a template argument because a row stores a plain function pointer:
// has_references<10> has the right type by itself, while a number bound at run time would need a
// capture.
template <size_t N>
bool has_references(const std::vector<AccessUnit>& u) {
  // Looks at list 0 only, and one slice with that many references is enough. The first pictures of
  // a stream can't have them yet, so asking it of all slices would fail.
  return any_slice(u, [](const auto& s) { return s.num_ref_idx_active[0] >= int(N); });
}
template <size_t N>
bool has_slices(const std::vector<AccessUnit>& u) {
  // Here each unit must have exactly N slices. A stream without units would pass, but the matrix
  // test has counted them before it asks. Each field is a unit of its own, so a row with fields
  // needs N slices in both.
  return std::all_of(u.begin(), u.end(), [](const AccessUnit& a) { return a.slices.size() == N; });
}
bool has_weights(const std::vector<AccessUnit>& u) {
  // One reference with its flag set, in either list, is enough. A stream that allows weights in
  // its parameter sets but sends none gives false.
  return any_slice(u, [](const auto& s) {
    for (const auto& list : s.weights)
      for (const auto& w : list)
        if (w[0].flag) return true;
    return false;
  });
}
// Not every key picture is an IDR picture.
bool has_open_groups(const std::vector<AccessUnit>& u) {
  return any_slice(u, [](const auto& s) { return s.kind() == referee::kSliceKindI && !s.idr; });
}
// Pictures that are shown before the I picture that they follow.
bool has_leading_pictures(const std::vector<AccessUnit>& u) {
  for (size_t i = 1; i < u.size(); ++i)
    if (u[i - 1].slices[0].idr &&
        u[i].slices[0].pic_order_cnt_lsb > 1 << (u[i].sps().log2_max_pic_order_cnt_lsb_minus4 + 3))
      return true;
  return false;
}
// The flag is 1 for CABAC and 0 for CAVLC, hence the negation.
bool cavlc(const std::vector<AccessUnit>& u) { return !u[0].pps().entropy_coding_mode_flag; }
// The flag only permits the 8x8 transform. Whether a macroblock uses it isn't looked at.
bool has_8x8_transform(const std::vector<AccessUnit>& u) { return u[0].pps().transform_8x8_mode_flag; }
// The standard lets matrices stand in either parameter set, so one of the two will do.
bool has_matrices(const std::vector<AccessUnit>& u) {
  return u[0].sps().seq_scaling_matrix_present_flag || u[0].pps().pic_scaling_matrix_present_flag;
}
bool has_constrained_intra(const std::vector<AccessUnit>& u) {
  return u[0].pps().constrained_intra_pred_flag;
}

// 8 by 6 whole macroblocks, so nothing has to be cropped.
constexpr Clip kSmall{128, 96};
// Neither side is a multiple of 16. The coded picture is 160x96, and cropping must bring it back
// to 150x86, the size that the matrix test expects.
constexpr Clip kOdd{150, 86};
// With fields the coded height goes in steps of 32 rows, so 300 becomes 320 and cropping is tested
// here as well.
constexpr Clip kField{352, 300};  // interlaced pictures begin at level 2.1
// The values after the size are the bit depth, the switch from 4:2:0 to 4:2:2 chroma, and the fade
// that the rows with weights need.
constexpr Clip kFade{128, 96, 8, false, true};
constexpr Clip kTen{128, 96, 10};
constexpr Clip kNine{128, 96, 9};
constexpr Clip kWide{128, 96, 8, true};
constexpr Clip kTenWide{128, 96, 10, true};

}  // namespace

// The table is made on the first call and lives until the program ends, so callers may keep the
// reference. Each name becomes part of a test's name, so it must be unique and consist of letters,
// digits and underscores.
const std::vector<Row>& rows() {
  // The columns are name, preset, structure, clip, frames, fields and check. A check needs a clip
  // and a length that let the feature appear: eight slices get 160x160 with ten rows of
  // macroblocks, where the small clip has six, and ten references need at least eleven frames.
  // Rows that do without B pictures change four fields together: a reordering_delay of 1, and no B
  // references, pyramid or adaptive B frames.
  static const std::vector<Row> kRows = {
      {"Baseline", kBaseline, kFrames, kSmall, 12, {}, cavlc},
      {"MainCabac",
       kMain,
       kFrames,
       kSmall,
       12,
       {{"reordering_delay", 1}, {"b_slice_reference", 0}, {"b_slice_pyramid", 0}, {"adaptive_b_frames", 0}}},
      {"MainB",
       kMain,
       kFrames,
       kSmall,
       20,
       {{"reordering_delay", 3}, {"b_slice_reference", 0}, {"b_slice_pyramid", 0}},
       has_b},
      {"MainReferenceB",
       kMain,
       kFrames,
       kSmall,
       20,
       {{"reordering_delay", 3}, {"b_slice_reference", 1}, {"b_slice_pyramid", 0}},
       has_reference_b},
      {"HighPyramid7",
       kHigh,
       kFrames,
       kSmall,
       30,
       {{"reordering_delay", 8},
        {"b_slice_reference", 1},
        {"b_slice_pyramid", 1},
        {"num_reference_frames", 4}},
       has_reference_b},
      {"HighCavlc8x8", kHigh, kFrames, kSmall, 16, {{"entropy_coding_mode", 0}}, has_8x8_transform},
      {"HighCabac8x8", kHigh, kFrames, kSmall, 16, {}, has_8x8_transform},
      {"HighFineQp", kHigh, kFrames, kSmall, 6, {{"quant_pI", 2}, {"quant_pP", 3}, {"quant_pB", 4}}},
      {"HighCoarseQp", kHigh, kFrames, kSmall, 10, {{"quant_pI", 46}, {"quant_pP", 48}, {"quant_pB", 50}}},
      {"High16References",
       kHigh,
       kFrames,
       kSmall,
       30,
       {{"num_reference_frames", 16},
        {"reordering_delay", 1},
        {"b_slice_reference", 0},
        {"b_slice_pyramid", 0},
        {"adaptive_b_frames", 0}},
       has_references<10>},
      {"High8Slices", kHigh, kFrames, Clip{160, 160}, 12, {{"slice_arg", 8}}, has_slices<8>},
      {"HighOddSize", kHigh, kFrames, kOdd, 12, {}},
      {"HighSmallest", kHigh, kFrames, Clip{32, 32}, 12, {}},
      {"HighFade",
       kHigh,
       kFrames,
       kFade,
       30,
       {{"me_weighted_p_mode", 1},
        {"reordering_delay", 1},
        {"b_slice_reference", 0},
        {"b_slice_pyramid", 0},
        {"adaptive_b_frames", 0},
        {"vcsd_mode", 1}},
       has_weights},
      {"HighFadeB",
       kHigh,
       kFrames,
       kFade,
       30,
       {{"me_weighted_p_mode", 1}, {"me_weighted_b_mode", 1}, {"vcsd_mode", 1}},
       has_weights},
      {"HighMatrices", kHigh, kFrames, kSmall, 12, {{"use_scaling_matrix", 1}}, has_matrices},
      {"HighConstrainedIntra",
       kHigh,
       kFrames,
       kSmall,
       12,
       {{"constrained_intra_pred", 1}},
       has_constrained_intra},
      {"HighFields", kHigh, kFieldPictures, kField, 14, {}},
      {"HighFieldsCavlc",
       kHigh,
       kFieldPictures,
       kField,
       14,
       {{"entropy_coding_mode", 0}, {"reordering_delay", 3}},
       has_b},
      {"HighMbaff", kHigh, kMbaff, kField, 14, {}},
      {"HighMbaffCavlc",
       kHigh,
       kMbaff,
       kField,
       14,
       {{"entropy_coding_mode", 0}, {"reordering_delay", 3}},
       has_b},
      {"High9", kHigh10, kFrames, kNine, 12, {}},
      {"High10", kHigh10, kFrames, kTen, 12, {}},
      {"High10Mbaff", kHigh10, kMbaff, Clip{352, 304, 10}, 10, {}},
      {"High422", kHigh422, kFrames, kWide, 12, {}},
      {"High422Ten", kHigh422, kFrames, kTenWide, 12, {}},
      {"High422Fields", kHigh422, kFieldPictures, Clip{352, 304, 10, true}, 10, {}},
      {"High422Mbaff", kHigh422, kMbaff, Clip{352, 304, 8, true}, 10, {}},
      {"High422CavlcB",
       kHigh422,
       kFrames,
       kTenWide,
       14,
       {{"entropy_coding_mode", 0}, {"reordering_delay", 3}},
       has_b},
      {"HighConstantRate",
       kHigh,
       kFrames,
       kSmall,
       30,
       {{"bit_rate_mode", 0},
        {"bit_rate", 320000},
        {"max_bit_rate", 320000},
        {"bit_rate_buffer_size", 20000},
        {"hrd_maintain", 1},
        {"num_parallel_pics", 3},
        {"num_threads", 2}}},
      {"HighVariableRate",
       kHigh,
       kFrames,
       kFade,
       30,
       {{"bit_rate_mode", 2},
        {"bit_rate", 160000},
        {"max_bit_rate", 640000},
        {"num_parallel_pics", 4},
        {"num_threads", 8}}},
      {"HighTargetQuality", kHigh, kFrames, kSmall, 20, {{"bit_rate_mode", 3}}},
      {"HighIntraRate",
       kHigh,
       kFrames,
       kSmall,
       8,
       {{"vcsd_mode", 0},
        {"me_weighted_p_mode", 0},
        {"adaptive_b_frames", 0},
        {"bit_rate_mode", 4},
        {"idr_interval", 1},
        {"reordering_delay", 1}}},
      {"HighFieldsAtARate",
       kHigh,
       kFieldPictures,
       kField,
       20,
       {{"bit_rate_mode", 0},
        {"bit_rate", 640000},
        {"max_bit_rate", 640000},
        {"bit_rate_buffer_size", 40000},
        {"hrd_maintain", 1},
        {"num_parallel_pics", 2},
        {"num_threads", 2}}},
      {"HighIntraRefresh",
       kHigh,
       kFrames,
       kSmall,
       20,
       {{"air_mode", 1},
        {"air_qp_offset", -2},
        {"reordering_delay", 1},
        {"b_slice_reference", 0},
        {"b_slice_pyramid", 0},
        {"adaptive_b_frames", 0}}},
      {"HighSplitRefresh",
       kHigh,
       kFrames,
       Clip{160, 160},
       20,
       {{"air_mode", 4},
        {"air_qp_offset", -2},
        {"air_split_frequency", 3},
        {"reordering_delay", 1},
        {"b_slice_reference", 0},
        {"b_slice_pyramid", 0},
        {"adaptive_b_frames", 0}}},
      {"High7SlicesInFields", kHigh, kFieldPictures, kField, 8, {{"slice_arg", 7}}, has_slices<7>},
      {"High5SlicesInMbaff",
       kHigh,
       kMbaff,
       kField,
       8,
       {{"slice_arg", 5}, {"num_reference_frames", 4}},
       has_slices<5>},
      {"HighFadeInFields",
       kHigh,
       kFieldPictures,
       Clip{352, 300, 8, false, true},
       20,
       {{"me_weighted_p_mode", 1},
        {"vcsd_mode", 1},
        {"reordering_delay", 1},
        {"b_slice_reference", 0},
        {"b_slice_pyramid", 0},
        {"adaptive_b_frames", 0}},
       has_weights},
      {"HighMbaffReferences",
       kHigh,
       kMbaff,
       kField,
       14,
       {{"num_reference_frames", 4},
        {"reordering_delay", 1},
        {"b_slice_reference", 0},
        {"b_slice_pyramid", 0},
        {"adaptive_b_frames", 0}},
       has_references<3>},
      {"HighLeadingPictures",
       kHigh,
       kFrames,
       kSmall,
       30,
       {{"leading_b_frames", 1},
        {"isolated_gops", 0},
        {"reordering_delay", 3},
        {"idr_interval", 9},
        {"min_idr_interval", 1}},
       has_leading_pictures},
      {"HighIsolatedGroups",
       kHigh,
       kFrames,
       kSmall,
       30,
       {{"isolated_gops", 1}, {"reordering_delay", 3}, {"idr_interval", 9}, {"min_idr_interval", 1}}},
      {"HighOpenGroups",
       kHigh,
       kFrames,
       kSmall,
       40,
       {{"idr_frequency", 3},
        {"reordering_delay", 4},
        {"idr_interval", 7},
        {"min_idr_interval", 1},
        {"num_parallel_pics", 2},
        {"num_threads", 2}},
       has_open_groups},
      {"HighFullHd",
       kHigh,
       kFrames,
       Clip{1920, 1080},
       4,
       {{"num_threads", 8}, {"reordering_delay", 3}},
       has_b},
  };

  return kRows;
}

// Works on a copy, because all callers share the rows. The values of Structure are those of
// interlace_mode, so the enum goes in as it is. A row must not name interlace_mode among its own
// fields: the matrix test judges the stream by `structure` alone.
OutVideoSettings Row::settings() const {
  test_host::Fields all = fields;
  all.emplace_back("interlace_mode", structure);
  return test_host::make_settings(preset, clip, all);
}

}  // namespace test_matrix
