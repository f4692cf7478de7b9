/*
 * Translates settings between the host's OutVideoSettings and the encoder's EncSettings, and
 * derives rate and format codes from them. Tables of member pointers carry the plain fields in
 * both directions; fields that differ in unit, offset or meaning are converted one by one after
 * the table loops, and may replace what those wrote. On the way in, a record with an unusable
 * profile, interlace mode or time base is refused before anything is written; on the way out there
 * is no such test. A round trip isn't exact, because values that ask for a default come back
 * resolved.
 */
#include "settings/host_mapping.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "settings/presets/video_types.h"

namespace h264 {
namespace {

// Fields that mean the same in both records.
struct SameField {
  i32 OutVideoSettings::*host;
  i32 EncSettings::*own;
};
// Both conversions walk this table, so a pair added here is copied in and out with no range check
// or change. A field that needs converting belongs in the functions below instead.
constexpr SameField kSame[] = {
    {&OutVideoSettings::entropy_coding_mode, &EncSettings::EntropyMode},
    {&OutVideoSettings::bit_depth_luma, &EncSettings::BitDepthLuma},
    {&OutVideoSettings::bit_depth_chroma, &EncSettings::BitDepthChroma},
    {&OutVideoSettings::frame_crop_left_offset, &EncSettings::CropLeft},
    {&OutVideoSettings::frame_crop_right_offset, &EncSettings::CropRight},
    {&OutVideoSettings::frame_crop_top_offset, &EncSettings::CropTop},
    {&OutVideoSettings::frame_crop_bottom_offset, &EncSettings::CropBottom},
    {&OutVideoSettings::interlace_mode, &EncSettings::InterlaceMode},
    {&OutVideoSettings::slice_arg, &EncSettings::SliceArgument},

    {&OutVideoSettings::idr_interval, &EncSettings::MaxIntraPeriod},
    {&OutVideoSettings::min_idr_interval, &EncSettings::MinIntraPeriod},
    {&OutVideoSettings::b_slice_reference, &EncSettings::BFramesReference},
    {&OutVideoSettings::b_slice_pyramid, &EncSettings::PyramidCoding},
    {&OutVideoSettings::idr_frequency, &EncSettings::IDRPeriod},
    {&OutVideoSettings::gop_flag, &EncSettings::GopFlag},
    {&OutVideoSettings::isolated_gops, &EncSettings::IsolatedGops},
    {&OutVideoSettings::leading_b_frames, &EncSettings::LeadingBFrames},

    {&OutVideoSettings::quant_pI, &EncSettings::QuantI},
    {&OutVideoSettings::quant_pP, &EncSettings::QuantP},
    {&OutVideoSettings::quant_pB, &EncSettings::QuantB},
    {&OutVideoSettings::min_quant, &EncSettings::QuantMin},
    {&OutVideoSettings::max_quant, &EncSettings::QuantMax},
    {&OutVideoSettings::cb_offset, &EncSettings::CbOffset},
    {&OutVideoSettings::cr_offset, &EncSettings::CrOffset},
    {&OutVideoSettings::bit_rate, &EncSettings::AvgBitrate},
    {&OutVideoSettings::max_bit_rate, &EncSettings::HssRate},
    {&OutVideoSettings::max_slice_size, &EncSettings::MaxSliceSize},
    {&OutVideoSettings::pulse_reduction, &EncSettings::PulseReduction},
    {&OutVideoSettings::hrd_preview, &EncSettings::VBVPreview},
    {&OutVideoSettings::vbv_buffer_units, &EncSettings::CpbFullnessUnits},
    {&OutVideoSettings::cpb_removal_delay, &EncSettings::CpbRemovalDelay},
    {&OutVideoSettings::bit_rate_scale, &EncSettings::BitRateScale},
    {&OutVideoSettings::cpb_size_scale, &EncSettings::CpbSizeScale},

    {&OutVideoSettings::me_subpel_mode, &EncSettings::SubPelMode},
    {&OutVideoSettings::num_reference_frames, &EncSettings::NumRefFrames},
    {&OutVideoSettings::search_range, &EncSettings::SearchPattern},
    {&OutVideoSettings::motion_search_pattern, &EncSettings::SearchMode},
    {&OutVideoSettings::constrained_ref_list, &EncSettings::ConstrainedME},
    {&OutVideoSettings::wp_all_references, &EncSettings::WpAllReferences},
    {&OutVideoSettings::enable_intra_pcm, &EncSettings::EnableIntra_PCM},
    {&OutVideoSettings::enable_inter_pcm, &EncSettings::EnableInter_PCM},
    {&OutVideoSettings::deblocking_alphaC0_offset, &EncSettings::AlphaC0Offset},
    {&OutVideoSettings::deblocking_beta_offset, &EncSettings::BetaOffset},
    {&OutVideoSettings::adaptive_deblocking, &EncSettings::AdaptiveStrength},

    {&OutVideoSettings::enable_fast_intra_decisions, &EncSettings::FastIntraDecision},
    {&OutVideoSettings::enable_fast_inter_decisions, &EncSettings::FastInterDecision},
    {&OutVideoSettings::fast_multi_ref_me, &EncSettings::FastMRME},
    {&OutVideoSettings::fast_sub_block_me, &EncSettings::FastSBME},
    {&OutVideoSettings::use_hadamard_transform, &EncSettings::HadamardTransform},
    {&OutVideoSettings::quant_mode, &EncSettings::QuantOptimization},
    {&OutVideoSettings::grain_mode, &EncSettings::GrainOptimization},
    {&OutVideoSettings::grain_opt_strength, &EncSettings::FGOStrength},

    {&OutVideoSettings::pic_ar_x, &EncSettings::PAR_Width},
    {&OutVideoSettings::pic_ar_y, &EncSettings::PAR_Height},
    {&OutVideoSettings::sar_width, &EncSettings::SAR_Width},
    {&OutVideoSettings::sar_height, &EncSettings::SAR_Height},
    {&OutVideoSettings::extended_sar, &EncSettings::ExtendedSar},
    {&OutVideoSettings::overscan_appropriate, &EncSettings::OverscanAppropriate},
    {&OutVideoSettings::colour_primaries, &EncSettings::ColourPrimaries},
    {&OutVideoSettings::matrix_coefficients, &EncSettings::MatrixCoefficients},
    {&OutVideoSettings::transfer_characteristics, &EncSettings::TransferCharacteristics},
    {&OutVideoSettings::time_scale, &EncSettings::TimeScale},
    {&OutVideoSettings::num_units_in_tick, &EncSettings::NumUnitsInTick},
    {&OutVideoSettings::fixed_frame_rate, &EncSettings::FixedFrameRate},
    {&OutVideoSettings::double_units_in_tick, &EncSettings::DoubleUnitsInTick},
    {&OutVideoSettings::convert_pixel_range, &EncSettings::PixelRangeConversion},

    {&OutVideoSettings::denoise_strength_y, &EncSettings::DenoiseStrengthY},
    {&OutVideoSettings::denoise_strength_c, &EncSettings::DenoiseStrengthC},
    {&OutVideoSettings::black_norm_level, &EncSettings::BlackLevel},
    {&OutVideoSettings::deinterlacing_mode, &EncSettings::DeinterlaceSource},
    {&OutVideoSettings::aux_format_idc, &EncSettings::AuxFormatIdc},
    {&OutVideoSettings::bit_depth_aux, &EncSettings::BitDepthAux},
    {&OutVideoSettings::alpha_incr_flag, &EncSettings::AlphaIncrFlag},
    {&OutVideoSettings::alpha_opaque_value, &EncSettings::AlphaOpaqueValue},
    {&OutVideoSettings::alpha_transparent_value, &EncSettings::AlphaTransparentValue},

    {&OutVideoSettings::write_seq_end_code, &EncSettings::WriteEOS},
    {&OutVideoSettings::write_timestamps, &EncSettings::WriteTS},
    {&OutVideoSettings::write_seq_par_set, &EncSettings::WriteSPS},
    {&OutVideoSettings::write_pic_par_set, &EncSettings::WritePPS},
    {&OutVideoSettings::frame_packing_arrangement_mode, &EncSettings::FramePackingArrangementMode},
    {&OutVideoSettings::stream_creation_product_info, &EncSettings::StreamCreationProductInfo},
    {&OutVideoSettings::write_settings_info, &EncSettings::WriteSettingsInfo},
    {&OutVideoSettings::log2_max_poc, &EncSettings::Log2MaxPOC},
    {&OutVideoSettings::log2_max_frame_num, &EncSettings::Log2MaxFrameNum},
    {&OutVideoSettings::pic_order_cnt_type, &EncSettings::PocType},
    {&OutVideoSettings::stream_type, &EncSettings::StreamType},
    {&OutVideoSettings::video_pulldown_flag, &EncSettings::PulldownMode},
    {&OutVideoSettings::video_type, &EncSettings::VideoType},
    {&OutVideoSettings::non_integer_rate, &EncSettings::NonIntegerRate},
    {&OutVideoSettings::frame_num_gaps_allowed_flag, &EncSettings::AllowedGapsInFrameNum},
    {&OutVideoSettings::normalize_dts, &EncSettings::NormalizeDTS},

    {&OutVideoSettings::cpu_opt, &EncSettings::CpuOpt},
    {&OutVideoSettings::num_threads, &EncSettings::NumThreads},
    {&OutVideoSettings::live_mode, &EncSettings::LiveMode},
    {&OutVideoSettings::buffering, &EncSettings::Buffering},
    {&OutVideoSettings::encoding_buffering, &EncSettings::EncodingBuffering},
    {&OutVideoSettings::detach_thread, &EncSettings::DetachThreads},
    {&OutVideoSettings::calc_quality, &EncSettings::CalcQuality},
    {&OutVideoSettings::num_parallel_pics, &EncSettings::NumParallelPics},
    {&OutVideoSettings::air_mode, &EncSettings::AIRMode},
    {&OutVideoSettings::air_split_frequency, &EncSettings::AirSplitFrequency},
    {&OutVideoSettings::constrained_intra_pred, &EncSettings::ConstrainedIntraPred},
    {&OutVideoSettings::air_qp_offset, &EncSettings::AIRQPOffset},
};

// Fields of which only "0 or not" counts.
constexpr SameField kFlags[] = {
    {&OutVideoSettings::vcsd_mode, &EncSettings::EnableSCD},
    {&OutVideoSettings::adaptive_b_frames, &EncSettings::AdaptiveB},
    {&OutVideoSettings::hrd_maintain, &EncSettings::HrdMaintain},
    {&OutVideoSettings::use_min_frame_size, &EncSettings::UseMinFrameSize},
    {&OutVideoSettings::me_weighted_p_mode, &EncSettings::WeightedPred},
    {&OutVideoSettings::me_weighted_b_mode, &EncSettings::WeightedBiPred},
    {&OutVideoSettings::out_of_picture_mvs, &EncSettings::OutOfPicMVs},
    {&OutVideoSettings::write_au_delimiters, &EncSettings::WriteAUD},
    {&OutVideoSettings::write_single_sei, &EncSettings::WriteSingleSEI},
    {&OutVideoSettings::write_pic_timing_sei, &EncSettings::WritePicTimingSEI},
    {&OutVideoSettings::bottom_field_pic_order, &EncSettings::BottomFieldPicOrder},
};

// The host's masks name the intra modes to leave out, the encoder's the modes to use; bit 0 allows the size.
struct IntraMask {
  u32 OutVideoSettings::*host;
  i32 EncSettings::*own;
  u32 modes;
};
// Flipping the mode bits turns "leave out" into "use" and back, so both directions apply the same
// XOR. For the 16x16 size, host value 1 (allowed, nothing left out) becomes 0x1F, and 0x03 (bit 1
// left out) becomes 0x1D. A mask of 0 is passed on as 0, because flipping it would switch on modes
// for a size that isn't allowed.
constexpr IntraMask kIntraMasks[] = {
    {&OutVideoSettings::enable_intra_big, &EncSettings::EnableIntra_16x16, 0x1E},
    {&OutVideoSettings::enable_intra_8x8, &EncSettings::EnableIntra_8x8, 0x3FE},
    {&OutVideoSettings::enable_intra_4x4, &EncSettings::EnableIntra_4x4, 0x3FE},
    {&OutVideoSettings::enable_inter_big, &EncSettings::EnableInter_16x16, 0x1E},
    {&OutVideoSettings::enable_inter_8x8, &EncSettings::EnableInter_8x8, 0x3FE},
    {&OutVideoSettings::enable_inter_4x4, &EncSettings::EnableInter_4x4, 0x3FE},
};

// Arrays of the same size and type in both records.
template <class To, class From>
void copy_bytes(To& to, const From& from) {
  // Stops the build if the two records' arrays drift apart in size. It compares bytes only, so
  // element types have to be kept equal by hand.
  static_assert(sizeof(To) == sizeof(From));
  std::memcpy(&to, &from, sizeof(To));
}

// Host values outside the four named modes fall back to constant QP instead of being refused.
RateMode rate_mode_of(i32 bit_rate_mode) {
  switch (static_cast<PublicRateMode>(bit_rate_mode)) {
    case PublicRateMode::Cbr:
      return RateMode::Cbr;
    case PublicRateMode::Vbr:
      return RateMode::Vbr;
    case PublicRateMode::TargetQuality:
      return RateMode::TargetQuality;
    case PublicRateMode::Intra:
      return RateMode::Intra;
    default:
      return RateMode::ConstantQp;
  }
}

PublicRateMode public_rate_mode_of(RateMode mode) {
  switch (mode) {
    case RateMode::Cbr:
      return PublicRateMode::Cbr;
    case RateMode::Vbr:
      return PublicRateMode::Vbr;
    case RateMode::TargetQuality:
      return PublicRateMode::TargetQuality;
    case RateMode::Intra:
      return PublicRateMode::Intra;
    default:
      return PublicRateMode::ConstantQp;
  }
}

// Callers compute in 64 bits and narrow here, so extreme host values saturate instead of
// overflowing a signed 32-bit integer.
i32 clamp_to_i32(i64 value) { return static_cast<i32>(std::clamp<i64>(value, INT32_MIN, INT32_MAX)); }

// The host counts what is free in the buffer, the encoder what is in it.
void convert_buffer(const OutVideoSettings& p, EncSettings& s) {
  // The unit decides both the size and the fullness. Any other unit leaves the three Cpb fields as
  // they were in `s`, although CpbFullnessUnits has been copied by the table already.
  switch (p.vbv_buffer_units) {
    case 0:
      // Unit 0 gives the size in eighths of the encoder's unit and the fullness out of 100: size
      // 250000 with 10 free becomes CpbSize 2000000 and CpbFullness 90. The size is capped at
      // 1000000000.
      s.CpbSize = static_cast<i32>(std::min<u32>(8 * static_cast<u32>(p.bit_rate_buffer_size), 1000000000));
      s.CpbFullness = clamp_to_i32(i64{100} - p.vbv_buffer_fullness);
      s.CpbFullnessTarget = clamp_to_i32(i64{100} - p.vbv_buffer_fullness_trg);
      break;
    case 1:
      s.CpbSize = p.bit_rate_buffer_size;
      // Unit 1 measures the fullness in the unit of the size itself: 300000 free of 2000000
      // becomes 1700000 filled.
      s.CpbFullness = clamp_to_i32(i64{p.bit_rate_buffer_size} - p.vbv_buffer_fullness);
      s.CpbFullnessTarget = clamp_to_i32(i64{p.bit_rate_buffer_size} - p.vbv_buffer_fullness_trg);
      break;
    case 2:
      s.CpbSize = p.bit_rate_buffer_size;
      // With unit 2 the host already gives the filled part, so nothing is subtracted.
      s.CpbFullness = p.vbv_buffer_fullness;
      s.CpbFullnessTarget = p.vbv_buffer_fullness_trg;
      break;
    default:
      break;
  }
}

// Fields after pulldown for `frames` frames before it.
i32 pulldown_fields(i32 mode, i64 frames) {
  // Modes 1, 2, 4 and 5 alternate between two field counts, so whole pairs are counted first and
  // an odd frame adds the first count of the pattern. Three frames in mode 1 give 5 + 2 = 7
  // fields, in mode 2 they give 5 + 3 = 8. Modes 7 and 8 repeat one count for each frame, and
  // other modes give the plain two fields.
  const i64 pairs = frames / 2, odd = frames & 1;
  switch (mode) {
    case 1:
      return clamp_to_i32(5 * pairs + 2 * odd);
    case 2:
      return clamp_to_i32(5 * pairs + 3 * odd);
    case 4:
      return clamp_to_i32(10 * pairs + 4 * odd);
    case 5:
      return clamp_to_i32(10 * pairs + 6 * odd);
    case 7:
      return clamp_to_i32(4 * frames);
    case 8:
      return clamp_to_i32(6 * frames);
    default:
      return clamp_to_i32(2 * frames);
  }
}

// Guards what the conversion relies on: profile_id indexes kProfileOfId, and a positive time_scale
// and num_units_in_tick keep the frame rate worked out on the way back finite and above zero.
bool convertible(const OutVideoSettings& p) {
  return p.profile_id >= 0 && p.profile_id < static_cast<i32>(std::size(kProfileOfId)) &&
         p.interlace_mode >= 0 && p.interlace_mode <= 2 && p.time_scale > 0 && p.num_units_in_tick > 0;
}

// The conversion takes no two-pass state from the host record, so leftovers in a reused
// EncSettings are cleared here.
void reset_two_pass(EncSettings& s) {
  s.Pass = 0;
  std::memset(s.StatFile, 0, sizeof(s.StatFile));
  s.StatInBufferWord = s.StatInSize = s.StatOutBufferWord = s.StatOutCountWord = 0;
  s.UpdateStatFile = 1;
}

}  // namespace

// Returns false with `s` untouched when the record can't be converted. The table loops have to
// come first: later lines read fields they set, such as HrdMaintain, and replace others, such as
// LeadingBFrames.
bool convert_public_settings(const OutVideoSettings& p, EncSettings& s) {
  if (!convertible(p)) return false;
  for (const SameField& f : kSame) s.*f.own = p.*f.host;
  for (const SameField& f : kFlags) s.*f.own = p.*f.host != 0;
  for (const IntraMask& m : kIntraMasks) {
    const u32 mask = p.*m.host;
    s.*m.own = static_cast<i32>(mask ? mask ^ m.modes : 0);
  }

  s.Profile = kProfileOfId[p.profile_id];
  // Level 0 becomes 100, and the way back returns 100 rather than 0.
  s.Level = p.level_id == 0 ? 100 : p.level_id;
  // Host formats 1, 3 and 4 become 0, 2 and 3; 2 and any unknown value become 1.
  s.ChromaFormat =
      p.chroma_format == 1 || p.chroma_format == 3 || p.chroma_format == 4 ? p.chroma_format - 1 : 1;
  s.TransformType = s.Profile >= kProfileHigh;
  s.LosslessCompression = 0;
  s.TopFieldFirst = p.field_order == 0;
  s.SliceMode = 0;
  // The host's delay is one more than the number of B-frames: 3 gives 2, while 1, 0 and negative
  // values give none.
  s.BFramesCount = std::max(p.reordering_delay, 1) - 1;
  // These types force the value, whatever the table copied from the host.
  if (video_type_is(p.video_type, kLongP2 | kLongXavc)) s.LeadingBFrames = 1;

  s.RCMode = static_cast<i32>(rate_mode_of(p.bit_rate_mode));
  copy_bytes(s.MaxFrameSize, p.max_frame_size);
  copy_bytes(s.MinFrameSize, p.min_frame_size);
  // HrdMaintain is already 0 or 1 from the flag loop. With HRD kept and no presentation bits at
  // all, the NAL parameters are still written; the VCL ones need their own bit.
  s.WriteNalHRD = s.HrdMaintain && ((p.vui_presentation & kVuiNalHrd) || p.vui_presentation == 0);
  s.WriteVclHRD = s.HrdMaintain && (p.vui_presentation & kVuiVclHrd);
  s.MaskingStrengthLuma = p.adaptive_quant_strength[0];
  s.MaskingStrengthContr = p.adaptive_quant_strength[1];
  s.MaskingStrengthCplx = p.adaptive_quant_strength[2];
  // The first three strengths have fields of their own; entries 3 to 7 fill the five elements of
  // MaskingExtra.
  std::copy(p.adaptive_quant_strength + 3, p.adaptive_quant_strength + 8, s.MaskingExtra);
  convert_buffer(p, s);
  reset_two_pass(s);

  s.SubBlockMode = p.inter_search_shape == 1 ? 2 : 0;
  // Zero and negative counts both become -1, and 3 becomes 2. Clamping before the subtraction also
  // keeps the smallest integer from overflowing.
  s.MaxL0ActiveMinus1 = std::max(p.max_l0_active, 0) - 1;
  s.MaxL1ActiveMinus1 = std::max(p.max_l1_active, 0) - 1;
  // The sense is reversed: the host says whether to use the filter, and 1 here stands for the
  // host's 0.
  s.DeblockMode = p.use_deblocking_filter == 0;

  s.PicInitQpMinus26 = clamp_to_i32(i64{p.pic_init_qp} - 26);
  s.PicInitQsMinus26 = clamp_to_i32(i64{p.pic_init_qs} - 26);
  s.UseScalingMatrix = p.use_scaling_matrix == 1;
  copy_bytes(s.ScalingListPresent, p.scaling_list_present);
  // The length comes from the encoder's array, so the host record has to hold that many bytes in
  // the same order from the named list onwards. The 8x8 lists follow the same rule.
  std::memcpy(s.ScalingList4x4, p.intra_y_4x4_scaling_list, sizeof(s.ScalingList4x4));
  std::memcpy(s.ScalingList8x8, p.intra_y_8x8_scaling_list, sizeof(s.ScalingList8x8));

  // Three host settings fold into one mode: off is 0, on with fast value 0 is 3, fast value 2 is
  // 2, and other fast values are 1. The way back undoes this, except that the fast value is lost
  // when optimization is off.
  if (p.use_rd_optimization == 0)
    s.RDOMode = 0;
  else
    s.RDOMode = p.fast_rd_optimization == 0 ? 3 : p.fast_rd_optimization == 2 ? 2 : 1;
  s.Lambda = 85;

  s.VUIFlags = static_cast<i32>(p.vui_presentation);
  s.SAR_IDC = 300;
  s.VideoFormat = video_format_from_rate(p.video_format, p.frame_rate, p.def_vertical_size);
  const bool full_range_input = p.convert_pixel_range == 2 || p.convert_pixel_range == 4;
  // The value 2 leaves the choice to the pixel range conversion: modes 2 and 4 give full range,
  // others don't. Other values are passed on unchanged.
  s.VideoFullRange = p.video_full_range == 2 ? full_range_input : p.video_full_range;

  s.AnnexB = 1;
  // The offset is counted in frames by the host and in fields here, so 10 becomes 20. The pulldown
  // variant counts the fields after pulldown instead: 10 frames in mode 1 give 25.
  s.PicNumOffset = clamp_to_i32(2 * i64{p.timestamp_offset});
  s.PulldownPicNumOffset = pulldown_fields(p.video_pulldown_flag, p.timestamp_offset);
  s.CustomBitFlags = static_cast<i32>(p.custom_bit_flags);
  s.IntraFormatCode = intra_format_code(p);
  s.PrintProgress = 0;

  const auto& display = p.mastering_display_metadata;
  copy_bytes(s.DisplayPrimariesX, display.display_primaries_x);
  copy_bytes(s.DisplayPrimariesY, display.display_primaries_y);
  s.WhitePointX = display.white_point_x;
  s.WhitePointY = display.white_point_y;
  s.MaxDisplayMasteringLuminance = display.max_display_mastering_luminance;
  s.MinDisplayMasteringLuminance = display.min_display_mastering_luminance;
  s.MaxContentLightLevel = p.content_light_level.max_content_light_level;
  s.MaxPicAverageLightLevel = p.content_light_level.max_pic_average_light_level;
  return true;
}

// Fills the host record from the encoder's and can't refuse. Fields without a counterpart, such as
// Lambda and IntraFormatCode, aren't handed back, and host fields not named here or in the tables
// keep their value.
void convert_internal_settings(const EncSettings& s, OutVideoSettings& p) {
  for (const SameField& f : kSame) p.*f.host = s.*f.own;
  for (const SameField& f : kFlags) p.*f.host = s.*f.own;
  for (const IntraMask& m : kIntraMasks) {
    const u32 mask = static_cast<u32>(s.*m.own);
    p.*m.host = mask ? mask ^ m.modes : 0;
  }

  const i32* profile = std::find(std::begin(kProfileOfId), std::end(kProfileOfId), s.Profile);
  // A profile that isn't in the table leaves profile_id as the caller had it.
  if (profile != std::end(kProfileOfId)) p.profile_id = static_cast<i32>(profile - kProfileOfId);
  p.level_id = s.Level;
  // Reverses the mapping on the way in: 0, 2 and 3 become 1, 3 and 4, and the rest become 2.
  p.chroma_format =
      s.ChromaFormat == 0 || s.ChromaFormat == 2 || s.ChromaFormat == 3 ? s.ChromaFormat + 1 : 2;
  p.field_order = s.TopFieldFirst == 0;
  p.reordering_delay = clamp_to_i32(i64{s.BFramesCount} + 1);

  p.bit_rate_mode = static_cast<i32>(public_rate_mode_of(s.rate_mode()));
  copy_bytes(p.max_frame_size, s.MaxFrameSize);
  copy_bytes(p.min_frame_size, s.MinFrameSize);
  p.adaptive_quant_strength[0] = s.MaskingStrengthLuma;
  p.adaptive_quant_strength[1] = s.MaskingStrengthContr;
  p.adaptive_quant_strength[2] = s.MaskingStrengthCplx;
  std::copy(std::begin(s.MaskingExtra), std::end(s.MaskingExtra), p.adaptive_quant_strength + 3);

  // Held in 64 bits so that the subtraction below can't overflow before it is clamped. For unit 0
  // the whole is 100, so 90 filled comes back as 10 free; for unit 1 it is the buffer size; unit 2
  // is handed back unchanged.
  const i64 full = s.CpbFullnessUnits == 0 ? 100 : s.CpbSize;
  auto free_space = [&](i32 fullness) {
    return s.CpbFullnessUnits == 2 ? fullness : clamp_to_i32(full - fullness);
  };
  // Undoes the factor of 8 that only unit 0 applies; a size that isn't a multiple of 8 is rounded
  // down.
  p.bit_rate_buffer_size = s.CpbFullnessUnits == 0 ? s.CpbSize / 8 : s.CpbSize;
  p.vbv_buffer_fullness = free_space(s.CpbFullness);
  p.vbv_buffer_fullness_trg = free_space(s.CpbFullnessTarget);

  p.inter_search_shape = s.SubBlockMode == 2;
  p.max_l0_active = clamp_to_i32(i64{s.MaxL0ActiveMinus1} + 1);
  p.max_l1_active = clamp_to_i32(i64{s.MaxL1ActiveMinus1} + 1);
  p.use_deblocking_filter = s.DeblockMode == 0;
  p.pic_init_qp = clamp_to_i32(i64{s.PicInitQpMinus26} + 26);
  p.pic_init_qs = clamp_to_i32(i64{s.PicInitQsMinus26} + 26);
  p.use_scaling_matrix = s.UseScalingMatrix;
  copy_bytes(p.scaling_list_present, s.ScalingListPresent);
  std::memcpy(p.intra_y_4x4_scaling_list, s.ScalingList4x4, sizeof(s.ScalingList4x4));
  std::memcpy(p.intra_y_8x8_scaling_list, s.ScalingList8x8, sizeof(s.ScalingList8x8));

  p.use_rd_optimization = s.RDOMode != 0;
  p.fast_rd_optimization = s.RDOMode == 0 || s.RDOMode == 3 ? 0 : s.RDOMode == 2 ? 2 : 1;
  p.vui_presentation = static_cast<u32>(s.VUIFlags);
  p.video_format = s.VideoFormat;
  p.video_full_range = s.VideoFullRange;
  // Halves the field count back to frames. An offset whose double was clamped on the way in
  // doesn't return exactly: 1073741824 comes back as 1073741823.
  p.timestamp_offset = s.PicNumOffset >> 1;
  p.custom_bit_flags = static_cast<u32>(s.CustomBitFlags);
  // The rate is worked out from the time base rather than stored, so 30000 over 1001 gives about
  // 29.97.
  p.frame_rate = static_cast<double>(s.TimeScale) / s.NumUnitsInTick;

  auto& display = p.mastering_display_metadata;
  copy_bytes(display.display_primaries_x, s.DisplayPrimariesX);
  copy_bytes(display.display_primaries_y, s.DisplayPrimariesY);
  display.white_point_x = s.WhitePointX;
  display.white_point_y = s.WhitePointY;
  display.max_display_mastering_luminance = s.MaxDisplayMasteringLuminance;
  display.min_display_mastering_luminance = s.MinDisplayMasteringLuminance;
  p.content_light_level.max_content_light_level = s.MaxContentLightLevel;
  p.content_light_level.max_pic_average_light_level = s.MaxPicAverageLightLevel;
}

// Moves the rate of kOneSeg types to the nearest of a fixed set of fractions and rewrites the time
// base to match; other types are left alone. A NaN rate fails each comparison and ends at the
// starting value, 15000/1001.
void snap_frame_rate(OutVideoSettings& p) {
  if (!video_type_is(p.video_type, kOneSeg)) return;
  i32 best_scale = 15000, best_tick = 1001;
  double best_distance = INFINITY;
  // Even k gives 15000 and odd k gives 12000, over k / 2 times 1001: 14.985, 11.988, 7.4925, 5.994
  // and so on downwards. The search ends early once a candidate lies within 0.01. A rate of 7.5
  // stops at k = 4 with 15000/2002, while 12 picks k = 3 and still tries the rest.
  for (i32 k = 2; k <= 20 && best_distance >= 0.01; ++k) {
    const i32 scale = k % 2 ? 12000 : 15000, tick = k / 2 * 1001;
    const double candidate = static_cast<double>(scale) / tick;
    const double distance = std::abs(candidate - p.frame_rate);
    // Drops candidates that are too slow, which here is just 12000/9009 at k = 19. The strict
    // comparison keeps the earlier of two equal fractions, such as 12000/8008 and 15000/10010.
    // Written as a negation, it also rejects NaN.
    if (candidate <= 1.43 || !(distance < best_distance)) continue;
    best_scale = scale;
    best_tick = tick;
    best_distance = distance;
  }
  p.time_scale = best_scale;
  p.num_units_in_tick = best_tick;
  p.frame_rate = static_cast<double>(best_scale) / best_tick;
}

// Returns the 1-based position of the rate in the table, or 0 when it isn't there. The negated
// test sends NaN to 0 as well, and a rate above 1 keeps the duration small enough for the integer
// cast.
int frame_rate_code(double frame_rate) {
  if (!(frame_rate > 1.0)) return 0;
  // The duration of a frame in 27 MHz ticks, without its last digit.
  constexpr i32 kDurations[] = {1126120, 1125000, 1080000, 900900, 900000, 540000, 450450, 450000};
  // Dropping the last digit absorbs small differences in how a rate is written: 24000/1001 lasts
  // 1126125 ticks and 23.976 lasts 1126126, and both become 1126120, code 1.
  const i32 duration = static_cast<i32>(27000000 / frame_rate + 0.5) / 10 * 10;
  const i32* found = std::find(std::begin(kDurations), std::end(kDurations), duration);
  return found == std::end(kDurations) ? 0 : static_cast<int>(found - kDurations) + 1;
}

i32 video_format_from_rate(i32 video_format, double frame_rate, i32 height) {
  constexpr i32 kPal = 1, kNtsc = 2, kUnspecified = 5;
  // Only -1 asks for a derived format; any other value is the host's own choice and is kept.
  if (video_format != -1) return video_format;
  // 25 and 50 frames per second mean PAL; 23.976, 29.97, 30, 59.94 and 60 mean NTSC. Exactly 24,
  // code 2, belongs to neither, so it is decided by the height below, like rates without a code.
  switch (frame_rate_code(frame_rate)) {
    case 3:
    case 6:
      return kPal;
    case 1:
    case 4:
    case 5:
    case 7:
    case 8:
      return kNtsc;
    default:
      break;
  }
  if (height == 576 || height == 288) return kPal;
  return height == 480 || height == 240 ? kNtsc : kUnspecified;
}

// Builds a code from video type, rate, picture size and scan, for three families of types; the
// rest get 0. The families are tested in turn, so the first that matches decides.
i32 intra_format_code(const OutVideoSettings& p) {
  const double frame_rate = p.frame_rate;
  // The rate in hundredths, rounded, so that it can be a case label: 24000/1001 gives 2398 and
  // 23.97 gives 2397, which is why both are listed. Rates outside 0 to 1000, and NaN, become 0 and
  // match no case.
  const i32 rate = frame_rate > 0 && frame_rate < 1000 ? static_cast<i32>(frame_rate * 100 + 0.4999) : 0;
  const bool is_720 = p.def_vertical_size == 720;

  if (video_type_is(p.video_type, kP2Intra)) {
    const bool interlaced = p.interlace_mode == 2;
    i32 code = 0;
    switch (rate) {
      case 2397:
      case 2398:
      case 5993:
      case 5994:
        code = is_720 ? 8 : 3;
        break;
      case 2500:
        code = is_720 ? 9 : interlaced ? 2 : 4;
        break;
      case 2997:
        code = is_720 ? 8 : interlaced ? 1 : 3;
        break;
      case 5000:
        code = is_720 ? 9 : 4;
        break;
      default:
        break;
    }
    if (video_type_is(p.video_type, kIntraClass50)) return code;
    // The class is added on top of the rate code: 1080 lines at 50 frames per second have code 4,
    // which stays 4 for kIntraClass50, becomes 0x44 for kIntraClass200 and 0x24 for the others.
    return code + (video_type_is(p.video_type, kIntraClass200) ? 0x40 : 0x20);
  }
  if (video_type_is(p.video_type, kLongP2)) {
    const bool interlaced = p.interlace_mode == 1;
    i32 code = 0;
    switch (rate) {
      case 2397:
      case 2398:
        code = 3;
        break;
      case 2500:
        code = interlaced ? 2 : 4;
        break;
      case 2997:
        code = interlaced ? 1 : 3;
        break;
      case 5000:
        code = is_720 ? 9 : 6;
        break;
      case 5993:
      case 5994:
        code = is_720 ? 8 : 5;
        break;
      default:
        break;
    }
    // Host chroma format 3 selects the 0x80 range and other formats the 0xA0 range. At 59.94
    // frames per second with 720 lines, code 8 becomes 0x88 or 0xA8.
    return code + (p.chroma_format == 3 ? 0x80 : 0xA0);
  }
  if (video_type_is(p.video_type, kAvcIntra422)) {
    // The width picks an even base, and the comparison below adds 1 for 25 or 50 frames per
    // second: 3840 wide at 50 gives 0x97, and at 59.94 it stays 0x96.
    const i32 size = p.def_horizontal_size == 4096 ? 0x94 : p.def_horizontal_size == 3840 ? 0x96 : 0x90;
    return size + (rate == 2500 || rate == 5000);
  }
  return 0;
}

}  // namespace h264
