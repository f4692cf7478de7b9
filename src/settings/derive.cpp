/*
 * Turns encoder settings and a picture format into the values of the sequence and picture
 * parameter sets, the plane geometry and the mask of SEI messages. One StreamParams is passed from
 * step to step, and derive_stream_params fixes the order because later steps read what earlier
 * ones stored. Geometry gives the macroblock counts for the sequence parameters, whose scaling
 * lists then go into the picture parameter sets. Identifiers need the number of those sets, and
 * the SEI mask needs the finished VUI flags. Many helpers set a flag only where it applies and
 * otherwise leave the value that StreamParams started with.
 */
#include "settings/derive.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>
#include <numeric>

#include "settings/display_wait.h"
#include "settings/levels.h"
#include "settings/performance.h"
#include "settings/presets/video_types.h"
#include "settings/sei_bits.h"

namespace h264 {
namespace {

// The aspect_ratio_idc that H.264 reserves for a ratio written out as width and height.
constexpr i32 kExtendedSar = 255;
// As SAR_IDC, this and 0 both leave the ratio to derive_aspect_ratio.
constexpr i32 kSarAutomatic = 300;

// The masks are the alignment minus one, and the alignment must be a power of two. A height of
// 1080 with mask 15 becomes (1080 + 15) & ~15 = 1088, while a mask of 0 leaves the size as it is.
PlaneGeometry plane_geometry(i32 width, i32 height, i32 width_mask, i32 height_mask, i32 padding,
                             bool interlaced) {
  PlaneGeometry g;
  g.width = width;
  g.height = height;
  g.aligned_width = (width + width_mask) & ~width_mask;
  g.aligned_height = (height + height_mask) & ~height_mask;
  g.padding = padding;
  g.stride = g.aligned_width + 2 * padding;
  g.plane_size = g.aligned_width * g.aligned_height;
  // Interlaced coding needs the border rows for each of the two fields. For 1920x1088 with a
  // padding of 32 the stride is 1984, and the buffer has 1152 rows, or 1216 when interlaced.
  g.buffer_size = (2 * padding * (interlaced ? 2 : 1) + g.aligned_height) * g.stride;
  return g;
}

// The table entry nearest to the ratio width : height, or 0 when none is within 2 %.
i32 nearest_sar(double width, double height) {
  i32 best = 0;
  double best_error = 0.02;
  for (i32 i = 0; i < static_cast<i32>(std::size(kSarTable)); ++i) {
    // The relative error of the entry. For a wanted 16:15, an entry of 12:11 gives 12 x 15 / (11 x
    // 16) - 1 = 0.023, which is too far off. The comparison is strict, so of two equally near
    // entries the first one wins.
    const double error = std::abs(kSarTable[i][0] * height / (kSarTable[i][1] * width) - 1);
    if (error < best_error) {
      // An aspect_ratio_idc counts from 1, as 0 means unspecified.
      best = i + 1;
      best_error = error;
    }
  }
  return best;
}

// The caller has to rule out an idc of 0, which would index before the table.
AspectRatio sar_entry(i32 idc) { return {idc, kSarTable[idc - 1][0], kSarTable[idc - 1][1]}; }

AspectRatio extended_sar(i64 width, i64 height) {
  // A side below 1 gives no usable ratio and is written as 0:0, which H.264 reads as unspecified.
  if (width < 1 || height < 1) return {kExtendedSar, 0, 0};
  const i64 divisor = std::gcd(width, height);
  width /= divisor;
  height /= divisor;
  // The stream has 16 bits for each side. Halving both keeps the ratio nearly the same:
  // 70001:40000 becomes 35000:20000. The lower bound of 1 keeps a very small side from vanishing.
  while (std::max(width, height) > 65535) {
    width = std::max<i64>(width / 2, 1);
    height = std::max<i64>(height / 2, 1);
  }
  return {kExtendedSar, static_cast<i32>(width), static_cast<i32>(height)};
}

void derive_profile_and_level(const EncSettings& s, const PictureFormat& format, SpsValues& sps) {
  sps.profile_idc = s.Profile;
  sps.profile_index = profile_factor_index(s.Profile);

  const bool baseline = s.Profile == kProfileBaseline;
  const bool main = s.Profile == kProfileMain;
  const bool extended = s.Profile == kProfileExtended;
  // This value lasts only for kIntraFormat; the other branches set the flag themselves.
  sps.constraint_set1_flag = baseline;
  if (video_type_is(s.VideoType, kOneSeg)) {
    sps.constraint_set1_flag = sps.constraint_set2_flag = 1;
  } else if (video_type_is(s.VideoType, kIntraFormat)) {
    sps.constraint_set3_flag = 1;
  } else if (video_type_is(s.VideoType, k3gp)) {
    sps.constraint_set1_flag = 1;
  } else {
    sps.constraint_set0_flag = baseline;
    sps.constraint_set1_flag = baseline || main;
    sps.constraint_set2_flag = extended;
  }

  const i32 level = s.Level == kAutomaticLevel ? required_level(s, format) : s.Level;
  // The row is looked up by the level itself, before level 1b is rewritten below.
  // derive_frame_buffers takes its limit from this row.
  sps.level_row = level_row_index(level);
  sps.level_idc = level;
  // Level 1b has two spellings in H.264: the older profiles write level 1.1 together with
  // constraint_set3_flag, the High profiles write 9.
  if (level == kLevel1b) {
    const bool flagged = baseline || main || extended;
    sps.level_idc = flagged ? 11 : 9;
    if (flagged) sps.constraint_set3_flag = 1;
  }
}

void derive_cropping(const EncSettings& s, const PlaneGeometry& luma, SpsValues& sps) {
  const i32 unit_x = s.ChromaFormat == 1 || s.ChromaFormat == 2 ? 2 : 1;
  // Offsets count chroma samples, and pairs of rows when field coding is possible. The 8 surplus
  // rows of a 1080 line picture in 4:2:0 are thus an offset of 4 when progressive and 2 when
  // interlaced. frame_mbs_only_flag must be set before this runs.
  const i32 unit_y = (s.ChromaFormat == 1 ? 2 : 1) * (sps.frame_mbs_only_flag ? 1 : 2);

  // One given side is enough to use the host's rectangle, with the sides left at -1 counting as 0.
  // It replaces the cropping that would hide the alignment; the two aren't added up.
  if (s.CropLeft != -1 || s.CropRight != -1 || s.CropTop != -1 || s.CropBottom != -1) {
    sps.frame_cropping_flag = 1;
    sps.frame_crop_left_offset = std::max(s.CropLeft, 0) / unit_x;
    sps.frame_crop_right_offset = std::max(s.CropRight, 0) / unit_x;
    sps.frame_crop_top_offset = std::max(s.CropTop, 0) / unit_y;
    sps.frame_crop_bottom_offset = std::max(s.CropBottom, 0) / unit_y;
  } else if (luma.width != luma.aligned_width || luma.height != luma.aligned_height) {
    sps.frame_cropping_flag = 1;
    sps.frame_crop_right_offset = (luma.aligned_width - luma.width) / unit_x;
    sps.frame_crop_bottom_offset = (luma.aligned_height - luma.height) / unit_y;
  }
}

void derive_colours(const EncSettings& s, i32 coded_width, VuiValues& vui) {
  // Unless the host says otherwise: BT.709 for large pictures, BT.601 for PAL and NTSC, else unspecified.
  i32 colours = 2;
  if (coded_width > 720)
    colours = 1;
  else if (s.VideoFormat == 1)
    colours = 5;
  else if (s.VideoFormat == 2)
    colours = 6;

  // Zero, negative numbers and anything above the largest code fall back to the default chosen
  // above.
  auto choose = [&](i32 value, i32 max) { return value >= 1 && value <= max ? value : colours; };
  vui.colour_primaries = choose(s.ColourPrimaries, 22);
  vui.transfer_characteristics = choose(s.TransferCharacteristics, 18);
  vui.matrix_coefficients = choose(s.MatrixCoefficients, 11);
}

void derive_fixed_vui(const EncSettings& s, SpsValues& sps) {
  VuiValues& vui = sps.vui;
  sps.vui_parameters_present_flag = 1;
  vui.overscan_info_present_flag = vui.overscan_appropriate_flag = 1;
  vui.colour_description_present_flag = vui.timing_info_present_flag = 1;
  // The codes are taken from the settings unchanged, without the fallback of derive_colours.
  vui.colour_primaries = s.ColourPrimaries;
  vui.transfer_characteristics = s.TransferCharacteristics;
  vui.matrix_coefficients = s.MatrixCoefficients;
  // Overwrites what derive_vui has stored, which is why this has to run after it.
  vui.video_format = 0;
}

void derive_general_vui(const EncSettings& s, i32 coded_width, SpsValues& sps) {
  VuiValues& vui = sps.vui;
  vui.colour_description_present_flag = vui.timing_info_present_flag = 1;
  vui.pic_struct_present_flag = vui.bitstream_restriction_flag = 1;
  // Once kVuiChosen is set, a missing bit switches its part off, even one that was on by default.
  // The HRD flags below don't come from these bits but from settings of their own.
  if (s.VUIFlags & kVuiChosen) {
    auto chosen = [&](VuiPart part) { return (s.VUIFlags & part) != 0; };
    vui.aspect_ratio_info_present_flag = chosen(kVuiAspectRatio);
    vui.overscan_info_present_flag = chosen(kVuiOverscan);
    vui.video_signal_type_present_flag = chosen(kVuiSignalType);
    vui.colour_description_present_flag = chosen(kVuiColours);
    vui.timing_info_present_flag = chosen(kVuiTiming);
    vui.pic_struct_present_flag = chosen(kVuiPicStruct);
    vui.bitstream_restriction_flag = chosen(kVuiRestriction);
  }
  vui.nal_hrd_parameters_present_flag = s.WriteNalHRD != 0;
  vui.vcl_hrd_parameters_present_flag = s.WriteVclHRD != 0;
  vui.overscan_appropriate_flag = video_type_is(s.VideoType, kIntraXavc) ? 0 : s.OverscanAppropriate;
  derive_colours(s, coded_width, vui);

  // Has to be worked out last: the VUI is written as soon as one of its parts is present.
  sps.vui_parameters_present_flag = vui.pic_struct_present_flag | vui.nal_hrd_parameters_present_flag |
                                    vui.video_signal_type_present_flag | vui.aspect_ratio_info_present_flag |
                                    vui.bitstream_restriction_flag | vui.vcl_hrd_parameters_present_flag |
                                    vui.timing_info_present_flag | vui.colour_description_present_flag |
                                    vui.overscan_info_present_flag;
}

void derive_timing(const EncSettings& s, VuiValues& vui) {
  u32 ticks = static_cast<u32>(std::max(s.NumUnitsInTick, 1));
  // Doubled because a tick of the stream lasts one field: 30000 / 1001 frames a second are written
  // as 60000 / 1001. Unsigned arithmetic has room for twice the largest i32.
  u32 scale = 2 * static_cast<u32>(std::max(s.TimeScale, 1));  // fields a second
  if (!video_type_is(s.VideoType, kOneSeg)) {
    // Common factors are removed, so 25000 / 1000 becomes 50 / 1 after doubling. One type of video
    // keeps its numbers as given.
    const u32 divisor = std::gcd(ticks, scale);
    ticks /= divisor;
    scale /= divisor;
  }
  vui.num_units_in_tick = static_cast<i32>(ticks);
  vui.time_scale = scale;
  vui.fixed_frame_rate_flag = s.FixedFrameRate;
  vui.frame_tick_flag = s.DoubleUnitsInTick;
}

void derive_hrd(const EncSettings& s, VuiValues& vui) {
  HrdParameters hrd{};
  // A scale of 0 means that the host left it open, and it is then derived from the value.
  hrd.bit_rate_scale = s.BitRateScale ? s.BitRateScale : count_scale_shift(s.HssRate, 32, kBitRateShift);
  hrd.cpb_size_scale = s.CpbSizeScale ? s.CpbSizeScale : count_scale_shift(s.CpbSize, 32, kCpbSizeShift);
  // The stream holds this value minus 1, so a tiny rate must not be shifted down to 0.
  hrd.bit_rate_value[0] = std::max(1, s.HssRate >> (hrd.bit_rate_scale + kBitRateShift));
  hrd.cpb_size_value[0] = std::max(1, s.CpbSize >> (hrd.cpb_size_scale + kCpbSizeShift));
  hrd.cbr_flag[0] = s.rate_mode() == RateMode::Cbr;
  // The lengths are those of both kinds: where both are written, they have to agree (clause E.2.2).
  hrd.initial_cpb_removal_delay_length_minus1 = 31;
  hrd.cpb_removal_delay_length_minus1 = 17;
  hrd.dpb_output_delay_length_minus1 = 17;
  hrd.time_offset_length = video_type_is(s.VideoType, kOneSeg) ? 0 : 24;
  // Reads the NAL HRD flag, so derive_hrd has to follow the step that sets it.
  if (video_type_is(s.VideoType, kLongP2) && vui.nal_hrd_parameters_present_flag) {
    // 17 bits hold the delays of these formats' own buffers, but not those of 1.46 seconds and more.
    const i64 longest = i64{s.CpbSize} * 90000 / std::max(s.HssRate, 1);
    if (longest < 1 << 17) hrd.initial_cpb_removal_delay_length_minus1 = 16;
    hrd.cpb_removal_delay_length_minus1 = 23;
    hrd.dpb_output_delay_length_minus1 = 7;
    hrd.time_offset_length = 0;
  }
  vui.nal_hrd = vui.vcl_hrd = hrd;
  vui.vcl_hrd.cbr_flag[0] = 0;  // filler makes up for headers too, which this HRD doesn't count
}

// References and frames that wait for their display share the frame buffers, as many as the level has.
void derive_frame_buffers(const EncSettings& s, const PlaneGeometry& mb_map, SpsValues& sps) {
  const i32 refs = sps.max_num_ref_frames = std::clamp(s.NumRefFrames, 0, 16);
  const i32 room = kLevelLimits[sps.level_row].max_dpb_mbs / std::max(mb_map.plane_size, 1);
  // With room for 32768 macroblocks and frames of 8160, four frames fit, so 2 references leave 2
  // for display. If the references alone exceed the room, they set the total and no frame may
  // wait.
  const i32 most = std::max(refs, std::min(room, 16));
  sps.vui.max_dec_frame_buffering = std::min(refs + display_wait(s, most - refs).buffers, most);
}

void derive_restriction(const EncSettings& s, VuiValues& vui) {
  const bool rate_controlled = s.rate_mode() != RateMode::ConstantQp;
  vui.motion_vectors_over_pic_boundaries_flag = s.OutOfPicMVs != 0;
  vui.max_bytes_per_pic_denom = rate_controlled ? 2 : 0;
  vui.max_bits_per_mb_denom = rate_controlled ? 1 : 0;
  // In quarter samples.
  const int bits = std::bit_width(static_cast<u32>(4 * std::clamp(s.SearchPattern, 0, 8191)));
  vui.log2_max_mv_length_horizontal = vui.log2_max_mv_length_vertical = bits;

  // Plain B-frames hold back one frame. With a pyramid it is half of them plus one, so 4 for 7
  // B-frames, and when B-frames serve as references without a pyramid, all of them count.
  i32 reorder = s.BFramesCount > 0;
  if (s.PyramidCoding)
    reorder = s.BFramesCount / 2 + 1;
  else if (s.BFramesReference)
    reorder = s.BFramesCount;
  // No more frames can be reordered than are buffered, so derive_frame_buffers must have run
  // before.
  vui.max_num_reorder_frames = std::min(reorder, vui.max_dec_frame_buffering);
}

void derive_vui(const EncSettings& s, const PictureFormat& format, i32 coded_width, SpsValues& sps) {
  VuiValues& vui = sps.vui;
  const AspectRatio sar = derive_aspect_ratio(s, format);
  // These come before the branch on purpose, since either variant may override a presence flag or
  // the video format set here.
  vui.aspect_ratio_info_present_flag = sar.idc != 0;
  vui.aspect_ratio_idc = sar.idc;
  vui.sar_width = sar.width;
  vui.sar_height = sar.height;
  vui.video_signal_type_present_flag = 1;
  vui.video_format = s.VideoFormat;
  vui.video_full_range_flag = s.VideoFullRange;

  if (video_type_is(s.VideoType, kFixedVui))
    derive_fixed_vui(s, sps);
  else
    derive_general_vui(s, coded_width, sps);

  vui.chroma_sample_loc_type_top_field = vui.chroma_sample_loc_type_bottom_field = -1;
  derive_timing(s, vui);
  derive_hrd(s, vui);
  derive_restriction(s, vui);
}

void derive_sps(const EncSettings& s, const PictureFormat& format, StreamParams& params) {
  SpsValues& sps = params.sps;
  sps.valid = 1;
  derive_profile_and_level(s, format, sps);

  sps.chroma_format_idc = s.ChromaFormat;
  sps.bit_depth_luma_minus8 = s.BitDepthLuma - 8;
  sps.bit_depth_chroma_minus8 = s.BitDepthChroma - 8;
  sps.qpprime_y_zero_transform_bypass_flag = s.LosslessCompression != 0;
  derive_scaling_lists(s, sps.scaling);

  sps.pic_order_cnt_type = s.PocType;
  sps.log2_max_pic_order_cnt_lsb_minus4 = s.Log2MaxPOC - 4;
  // Needs the level row from derive_profile_and_level and the macroblock count from
  // derive_geometry.
  derive_frame_buffers(s, params.mb_map, sps);
  // With 4 bits, the oldest of 16 references would have the number of the current frame.
  const i32 least = sps.max_num_ref_frames == 16 ? 5 : 0;
  // With 16 references a setting of 4 is raised to 5 and stored as 1, since the field counts from
  // 4.
  sps.log2_max_frame_num_minus4 = std::max(s.Log2MaxFrameNum, least) - 4;
  sps.gaps_in_frame_num_value_allowed_flag = s.AllowedGapsInFrameNum;

  sps.frame_mbs_only_flag = s.InterlaceMode == 0;
  sps.field_pictures = s.InterlaceMode == 1;
  sps.mb_adaptive_frame_field_flag = s.InterlaceMode == 2;
  sps.direct_8x8_inference_flag = 1;
  sps.pic_width_in_mbs_minus1 = params.mb_map.width - 1;
  // When fields are possible, a map unit covers two macroblock rows: 68 rows give 33 here, against
  // 67 for progressive. The alignment to 32 lines makes the number of rows even.
  sps.pic_height_in_map_units_minus1 = params.mb_map.height / (sps.frame_mbs_only_flag ? 1 : 2) - 1;
  derive_cropping(s, params.luma, sps);
  derive_vui(s, format, 16 * params.mb_map.width, sps);
}

void derive_aux(const EncSettings& s, AuxPictureValues& aux) {
  aux.aux_format_idc = s.AuxFormatIdc;
  // Without an auxiliary picture the remaining values keep their defaults.
  if (s.AuxFormatIdc <= 0) return;
  aux.bit_depth_aux_minus8 = s.BitDepthAux - 8;
  aux.alpha_incr_flag = s.AlphaIncrFlag;
  aux.alpha_opaque_value = s.AlphaOpaqueValue;
  aux.alpha_transparent_value = s.AlphaTransparentValue;
}

PpsRecord derive_pps(const EncSettings& s) {
  PpsRecord pps{};
  pps.entropy_coding_mode_flag = s.EntropyMode == 1;
  pps.bottom_field_pic_order_in_frame_present_flag = s.BottomFieldPicOrder != 0;

  // In field pictures each reference frame counts as two fields, which can be referred to
  // separately.
  const i32 refs = s.InterlaceMode == 1 ? 2 * s.NumRefFrames : s.NumRefFrames;
  auto active_minus1 = [](i32 count, i32 limit) {
    const i32 last = std::max(0, count - 1);
    // A negative limit means none. Field pictures with 4 reference frames have 8 entries and give
    // 7, or 3 if the limit is 3.
    return limit >= 0 ? std::min(last, limit) : last;
  };
  pps.num_ref_idx_l0_default_active_minus1 = active_minus1(refs, s.MaxL0ActiveMinus1);
  // Without B-frames the second list is unused, and its count comes out as 0.
  pps.num_ref_idx_l1_default_active_minus1 = active_minus1(s.BFramesCount ? refs : 0, s.MaxL1ActiveMinus1);

  pps.weighted_pred_flag = s.WeightedPred || s.WeightedBiPred;
  pps.weighted_bipred_idc = s.WeightedBiPred != 0;
  pps.pic_init_qp_minus26 = s.PicInitQpMinus26;
  pps.pic_init_qs_minus26 = s.PicInitQsMinus26;
  pps.chroma_qp_index_offset = s.CbOffset;
  // The syntax has a second offset only from High on. For lower profiles a decoder uses the first
  // one for both planes, and the encoder has to do the same.
  pps.second_chroma_qp_index_offset = s.Profile >= kProfileHigh ? s.CrOffset : s.CbOffset;
  pps.deblocking_filter_control_present_flag = 1;
  pps.constrained_intra_pred_flag = s.ConstrainedIntraPred;
  pps.transform_8x8_mode_flag = s.TransformType != 0;
  return pps;
}

void derive_pps_list(const EncSettings& s, StreamParams& params) {
  PpsRecord pps = derive_pps(s);
  pps.scaling = params.sps.scaling;  // a picture without lists of its own uses the sequence's
  if (video_type_is(s.VideoType, kPpsScalingLists)) {
    // Moves the lists from the sequence to the picture parameter sets. The copy above has to be
    // taken first, as this overwrites the lists of the sequence.
    EncSettings without_lists = s;
    without_lists.UseScalingMatrix = 0;
    derive_scaling_lists(without_lists, params.sps.scaling);
  } else {
    // Only the flags are cleared, so nothing is written, while the copied lists stay in the
    // record.
    pps.scaling.matrix_present_flag = 0;
    std::fill(std::begin(pps.scaling.list_present_flag), std::end(pps.scaling.list_present_flag), 0);
    std::fill(std::begin(pps.scaling.use_default_flag), std::end(pps.scaling.use_default_flag), 0);
  }
  params.pps.count = video_type_is(s.VideoType, kLongP2) ? PpsList::kMax : 1;
  // The sets are identical until assign_ids numbers them.
  std::fill_n(params.pps.begin(), params.pps.count, pps);
}

void assign_ids(i32 sequence, StreamParams& params) {
  // H.264 allows 32 sequence and 256 picture parameter sets, so both numbers wrap around. With one
  // picture set each, sequence 33 gets the ids 1 and 33. Successive sequences take successive
  // blocks of picture ids, and a decoder can tell their sets apart.
  const i32 sps_id = sequence % 32;
  params.sps.seq_parameter_set_id = params.aux.seq_parameter_set_id = sps_id;
  for (int i = 0; i < params.pps.count; ++i) {
    params.pps.record[i].seq_parameter_set_id = sps_id;
    params.pps.record[i].pic_parameter_set_id =
        static_cast<i32>((i64{sequence} * params.pps.count + i) % 256);
  }
}

// Which SEI messages the stream may carry.
u32 derive_sei_mask(const EncSettings& s, const VuiValues& vui) {
  using namespace sei_bit;
  u32 mask = kUserDataRegistered | kUserDataUnregistered | kRecoveryPoint;
  const bool has_hrd = vui.nal_hrd_parameters_present_flag || vui.vcl_hrd_parameters_present_flag;
  // Picture timing carries both HRD delays and pic_struct, so either is reason enough for it.
  // Buffering periods have a meaning only with an HRD.
  if (has_hrd || vui.pic_struct_present_flag) mask |= kPicTiming;
  if (has_hrd && !s.LiveMode) mask |= kBufferingPeriod;
  if (video_type_is(s.VideoType, kHdDvdBd)) mask |= kPanScanRect;
  if (s.FramePackingArrangementMode > 0) mask |= kFramePacking;
  if (s.WriteSettingsInfo) mask |= kSettingsInfo;

  // A setting of -1 means not given, while 0 is a valid value. The mastering display message needs
  // all ten of its values, so a single missing one drops it.
  auto given = [](i32 value) { return value != -1; };
  if (std::all_of(s.DisplayPrimariesX, s.DisplayPrimariesX + 3, given) &&
      std::all_of(s.DisplayPrimariesY, s.DisplayPrimariesY + 3, given) && given(s.WhitePointX) &&
      given(s.WhitePointY) && s.MaxDisplayMasteringLuminance != -1 && s.MinDisplayMasteringLuminance != -1)
    mask |= kMasteringDisplay;
  if (given(s.MaxContentLightLevel) && given(s.MaxPicAverageLightLevel)) mask |= kContentLightLevel;
  return mask;
}

}  // namespace

AspectRatio derive_aspect_ratio(const EncSettings& s, const PictureFormat& format) {
  // An explicit idc has priority and is passed on with its width and height as they are. After it
  // comes a given sample ratio, and last the shape of the picture.
  if (s.SAR_IDC != kSarAutomatic && s.SAR_IDC != 0) return {s.SAR_IDC, s.SAR_Width, s.SAR_Height};

  if (s.SAR_Width >= 1 && s.SAR_Height >= 1) {
    const i32 idc = s.ExtendedSar ? 0 : nearest_sar(s.SAR_Width, s.SAR_Height);
    return idc ? sar_entry(idc) : extended_sar(s.SAR_Width, s.SAR_Height);
  }

  // The sample aspect ratio that gives the picture its own: by default square samples.
  const i64 picture_width = s.PAR_Width < 1 ? format.Width : s.PAR_Width;
  const i64 picture_height = s.PAR_Height < 1 ? format.Height : s.PAR_Height;
  // The sample ratio is the picture's ratio divided by that of its dimensions. 720x576 shown at
  // 16:9 gives 576 x 16 : 720 x 9 = 9216 : 6480, or 64:45. Without a given picture ratio both
  // products are equal, which is 1:1.
  const i64 width = format.Height * picture_width;
  const i64 height = format.Width * picture_height;
  const i32 idc = s.ExtendedSar ? 0 : nearest_sar(static_cast<double>(width), static_cast<double>(height));
  if (idc) return sar_entry(idc);
  // When no table entry is used, the exact ratio is written only if a SAR setting is negative.
  // Otherwise the ratio is left unspecified as 0:0.
  if (s.SAR_Width >= 0 && s.SAR_Height >= 0) return {kExtendedSar, 0, 0};
  return extended_sar(width, height);
}

void derive_geometry(const EncSettings& s, const PictureFormat& format, StreamParams& params) {
  constexpr i32 kPadding = 32;
  const bool interlaced = s.InterlaceMode != 0;
  // Odd sizes are rounded down to even ones, so that halved chroma planes come out whole.
  const i32 width = format.Width & ~1, height = format.Height & ~1;
  // Interlaced pictures are aligned to 32 lines, which leaves each field a whole number of
  // macroblock rows.
  const i32 height_mask = interlaced ? 31 : 15;
  params.luma = plane_geometry(width, height, 15, height_mask, kPadding, interlaced);

  params.chroma = {};
  if (s.ChromaFormat != 0) {
    const i32 div_x = s.ChromaFormat <= 2 ? 2 : 1, div_y = s.ChromaFormat == 1 ? 2 : 1;
    // Halving a mask in integers gives the mask of half the alignment: 15 becomes 7, and 31
    // becomes 15. The padding is the same on all sides, so 4:2:2 takes the larger one, 32, and
    // 4:2:0 takes 16.
    params.chroma = plane_geometry(width / div_x, height / div_y, 15 / div_x, height_mask / div_y,
                                   std::max(kPadding / div_x, kPadding / div_y), interlaced);
  }
  // One sample here stands for one macroblock, so 1920x1088 gives 120x68 and a plane_size of 8160,
  // the frame size used against the level limits.
  params.mb_map =
      plane_geometry(params.luma.aligned_width / 16, params.luma.aligned_height / 16, 0, 0, 0, false);
}

StreamParams derive_stream_params(const EncSettings& settings, const PictureFormat& format, i32 sequence) {
  StreamParams params;
  derive_geometry(settings, format, params);
  derive_sps(settings, format, params);
  derive_aux(settings, params.aux);
  derive_pps_list(settings, params);
  assign_ids(sequence, params);
  params.sei_mask = static_cast<i32>(derive_sei_mask(settings, params.sps.vui));
  return params;
}

}  // namespace h264
