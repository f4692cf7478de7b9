/*
 * Corrects an encoder settings record in place until its values suit each other and the picture
 * format. validate_settings runs the check functions in a fixed order, since later ones build on
 * fields that earlier ones settled, such as the number of B pictures or the bit rate; rules of
 * particular formats come late and overwrite general choices. One Correction object passes through
 * the steps and notes changes. check_settings_copy does the same on a copy to give a verdict only,
 * while prepare_settings repeats the run, because late corrections can upset early ones.
 */
#include "settings/sanitise.h"

#include <algorithm>

#include "settings/levels.h"
#include "settings/performance.h"
#include "settings/presets/video_types.h"

namespace h264 {
namespace {

// In these masks bit 0 switches the block size on and each higher bit allows one prediction mode:
// four modes for 16x16, nine for the smaller sizes. DC prediction is mode 2 for all sizes, hence
// bit 3.
constexpr i32 kAllBigModes = 0x1F;     // intra 16x16, every prediction mode
constexpr i32 kAllSmallModes = 0x3FF;  // intra 8x8 and 4x4
constexpr i32 kDcMode = 1 << 3;        // of all sizes

// Remembers whether anything was corrected.
struct Correction {
  // Stays true even when a later step restores the old value, so it can't alone prove a
  // difference.
  bool any = false;

  void set(i32& word, i32 value) {
    any |= word != value;
    word = value;
  }
  // std::clamp is undefined when the upper bound is below the lower one. Raising the upper bound
  // makes min win in that case.
  void clamp(i32& word, i32 min, i32 max) { set(word, std::clamp(word, min, std::max(min, max))); }
  // Out of range, also below it: the maximum.
  void limit_unsigned(i32& word, i32 max) {
    // The cast turns negative numbers into very large ones, so with a maximum of 4 both -1 and 9
    // become 4.
    if (static_cast<u32>(word) > static_cast<u32>(max)) set(word, max);
  }
};

bool is_profile(i32 profile) { return profile != kProfileHigh444 && profile_factor_index(profile) >= 0; }

void check_profile(EncSettings& s, Correction& c) {
  // An unknown profile, or High 4:4:4, becomes 77, the Main profile. This comes first because all
  // that follows compares against the profile.
  if (!is_profile(s.Profile)) c.set(s.Profile, 77);
  if (s.Profile == kProfileBaseline) {
    c.set(s.BFramesCount, 0);
    c.set(s.InterlaceMode, 0);
    c.set(s.WeightedPred, 0);
    c.set(s.WeightedBiPred, 0);
  }
  // Neither profile has CABAC, so only entropy mode 0 is left.
  if (s.Profile == kProfileBaseline || s.Profile == kProfileExtended) c.set(s.EntropyMode, 0);
  if (s.Profile < kProfileHigh422 && s.ChromaFormat >= 2) c.set(s.ChromaFormat, 1);
  c.set(s.LosslessCompression, 0);  // would need profile 144

  // Luma and chroma are coded with one depth.
  const i32 depth =
      s.Profile <= kProfileHigh ? 8 : std::clamp(std::max(s.BitDepthLuma, s.BitDepthChroma), 8, 10);
  // Up to High the depth is 8. Above it the larger of the two wins, within 8 to 10: luma 8 with
  // chroma 10 gives 10 for both.
  c.set(s.BitDepthLuma, depth);
  c.set(s.BitDepthChroma, depth);

  // Too high a level falls to the maximum, while any other unknown code goes to automatic on the
  // next line. The automatic code itself is exempt from the comparison.
  if (s.Level != kAutomaticLevel && s.Level > kMaxLevel) c.set(s.Level, kMaxLevel);
  if (!is_valid_level_code(s.Level)) c.set(s.Level, kAutomaticLevel);
}

void check_picture(EncSettings& s, const PictureFormat& format, Correction& c) {
  const bool high = s.Profile >= kProfileHigh;
  // Below High only 4:2:0 is possible; from High on, monochrome and 4:2:2 are let through too.
  // check_profile has already removed 4:2:2 where the profile lacks it.
  c.clamp(s.ChromaFormat, high ? 0 : 1, high ? 2 : 1);
  c.clamp(s.EntropyMode, 0, 1);
  c.clamp(s.TransformType, 0, high ? 2 : 0);
  c.clamp(s.InterlaceMode, 0, 2);
  c.set(s.SliceMode, 0);
  // At most one slice per macroblock row, or per pair of rows when interlaced: a height of 1080
  // allows 68 slices, or 34.
  const i32 row = s.InterlaceMode ? 32 : 16;
  c.clamp(s.SliceArgument, 0, (format.Height + row - 1) / row);
  // The defaults amount to 25 pictures per second. Later steps divide by both words, so neither
  // may stay at zero.
  if (s.TimeScale < 1 || s.NumUnitsInTick < 1) {
    c.set(s.TimeScale, 27000000);
    c.set(s.NumUnitsInTick, 1080000);
  }
}

void check_gop(EncSettings& s, Correction& c) {
  c.clamp(s.MaxIntraPeriod, 0, 300);
  // A MaxIntraPeriod of 0 sets no maximum, so the limits below use 301, one more than the largest
  // period that can be set.
  const i32 period = s.MaxIntraPeriod ? s.MaxIntraPeriod : 301;
  c.clamp(s.MinIntraPeriod, 1, period);
  // An intra period of n leaves room for n - 1 B pictures at most; a period of 1 leaves none. The
  // reference and pyramid flags depend on this count and so come after it.
  c.clamp(s.BFramesCount, 0, std::min(7, period - 1));
  c.clamp(s.BFramesReference, 0, s.BFramesCount != 0);
  c.clamp(s.PyramidCoding, 0, s.BFramesCount >= 3 && s.BFramesReference);
  if (s.MaxIntraPeriod == 1) c.set(s.EnableSCD, 0);
  c.set(s.IDRPeriod, std::max(s.IDRPeriod, 0));
  c.clamp(s.GopFlag, 0, 1);
  c.clamp(s.IsolatedGops, 0, 1);
  c.clamp(s.LeadingBFrames, 0, !s.IsolatedGops);

  // Finds the smallest width in which half the range covers the largest step of the picture order
  // count, since decoders resolve wrap-around by half the range. A step of 16 needs 5 bits; 8 or
  // less needs the minimum of 4.
  i32 bits = 4;
  while ((1 << (bits - 1)) < largest_poc_step(s.BFramesCount + 1, s.BFramesReference)) ++bits;
  c.clamp(s.Log2MaxPOC, bits, 16);
  c.clamp(s.Log2MaxFrameNum, 4, 16);
  if (s.PocType != 0 && s.PocType != 2) c.set(s.PocType, video_type_is(s.VideoType, kOneSeg) ? 2 : 0);
  // Type 2 derives output order from coding order, which B pictures break. It has to follow the
  // line above, which may have just chosen type 2.
  if (s.PocType == 2 && s.BFramesCount > 0) c.set(s.PocType, 0);
}

// A host that waits for every picture can't bring those that others would wait for.
void check_own_thread(EncSettings& s, Correction& c) {
  // Keeps the B pictures and gives up the host's wish instead, so their number must already be
  // settled by check_gop.
  if (s.BFramesCount > 0) c.set(s.DetachThreads, 1);
  if (s.DetachThreads) return;
  c.set(s.NumParallelPics, 1);
  for (auto word : {&EncSettings::EnableSCD, &EncSettings::Buffering, &EncSettings::EncodingBuffering,
                    &EncSettings::VBVPreview})
    c.set(s.*word, 0);
}

void check_rate_mode(EncSettings& s, Correction& c) {
  c.clamp(s.RCMode, 0, 4);
  // The format decides on intra rate control, whatever the record says: no correction to speak of.
  if (video_type_is(s.VideoType, kIntraFormat)) {
    // Assigned directly, not through the Correction, so this change alone doesn't make
    // validate_settings return 1.
    s.RCMode = static_cast<i32>(RateMode::Intra);
    s.HrdMaintain = 0;
  } else if (s.rate_mode() == RateMode::Intra) {
    s.RCMode = static_cast<i32>(RateMode::ConstantQp);
  }
  if (s.rate_mode() == RateMode::ConstantQp) c.set(s.HrdMaintain, 0);

  c.clamp(s.QuantMax, 0, 51);
  // The upper limit is settled first because it bounds the lower one.
  c.clamp(s.QuantMin, 0, s.QuantMax);
  for (i32* quant : {&s.QuantI, &s.QuantP, &s.QuantB, &s.QuantAlt}) c.clamp(*quant, 0, 51);
  c.clamp(s.CbOffset, -12, 12);
  c.clamp(s.CrOffset, -12, 12);
  c.clamp(s.CpbFullnessUnits, 0, 2);
  for (i32* strength : {&s.MaskingStrengthLuma, &s.MaskingStrengthContr, &s.MaskingStrengthCplx})
    c.clamp(*strength, -100, 100);
  for (i32& strength : s.MaskingExtra) c.clamp(strength, -100, 100);

  // Only the two bit rate modes can run in passes. The planned record count is cleared in a second
  // pass, and the other two statistics words are cleared outside one.
  const bool two_pass = s.rate_mode() == RateMode::Vbr || s.rate_mode() == RateMode::Cbr;
  c.clamp(s.Pass, 0, two_pass ? 2 : 0);
  const bool second = s.Pass > 1;
  c.clamp(s.StatPlannedRecords, 0, second ? 0 : INT32_MAX);
  c.clamp(s.StatFirstRecord, 0, second ? INT32_MAX : 0);
  c.clamp(s.StatRecordCount, 0, second ? INT32_MAX : 0);
}

// HrdMaintain alone isn't enough: constant QP and intra rate control have no buffer model even
// when the flag is set.
bool has_buffer_model(const EncSettings& s) {
  return s.HrdMaintain && s.rate_mode() != RateMode::ConstantQp && s.rate_mode() != RateMode::Intra;
}

// The buffer holds four pictures at the peak rate.
void check_cpb_size(EncSettings& s, Correction& c) {
  constexpr i32 kLargestPicture = INT32_MAX / 4;  // bits
  const i64 bits = i64{std::max(s.HssRate, s.AvgBitrate)} * s.NumUnitsInTick;
  // A picture may take at most a quarter of the i32 range, so that four of them still fit into
  // CpbSize. If the rate is too high, only the rates are lowered here; the buffer size is left for
  // another pass.
  if (bits / s.TimeScale > kLargestPicture) {
    const i64 most = i64{s.TimeScale} * kLargestPicture / s.NumUnitsInTick;
    const i32 rate = static_cast<i32>(std::clamp<i64>(most, 1, INT32_MAX));
    c.set(s.AvgBitrate, std::min(s.AvgBitrate, rate));
    c.set(s.HssRate, std::min(s.HssRate, rate));
    return;
  }
  const i64 need = 4 * bits / s.TimeScale;
  // A shortfall under 1/32 is tolerated. At 8000000 bit/s and 25 fps the need is 1280000 bits: a
  // buffer of 1240001 stays, one of 1240000 is raised.
  if (need - s.CpbSize >= need / 32) c.set(s.CpbSize, std::max(s.CpbSize, static_cast<i32>(need)));
}

// Bit rate and buffer size as the HRD parameters carry them.
void round_hrd_values(EncSettings& s, Correction& c) {
  // Clears the low bits that the HRD fields can't carry, but keeps at least one unit. With 6 bits
  // to drop, 1000001 becomes 1000000. A scale of 0 means that the shift is worked out from the
  // value.
  auto rounded = [](i32 value, int shift, i32 scale) {
    const i32 bits = shift + (scale ? scale : count_scale_shift(value, 32, shift));
    return std::max(1, value >> bits) << bits;
  };
  const bool cbr = s.rate_mode() == RateMode::Cbr;
  const i32 rate = cbr ? s.AvgBitrate : s.HssRate;
  const i32 new_rate = rounded(rate, kBitRateShift, s.BitRateScale);
  const i32 new_size = rounded(s.CpbSize, kCpbSizeShift, s.CpbSizeScale);
  if (new_rate == rate && new_size == s.CpbSize) return;
  // In the other modes the average is held at or below the rounded peak, which may just have
  // dropped under it.
  c.set(s.AvgBitrate, cbr ? new_rate : std::min(s.AvgBitrate, new_rate));
  c.set(s.HssRate, new_rate);
  c.set(s.CpbSize, new_size);
}

void check_bit_rate(EncSettings& s, Correction& c) {
  c.clamp(s.BitRateScale, 0, 15);
  c.clamp(s.CpbSizeScale, 0, 15);
  if (s.rate_mode() == RateMode::Cbr) c.set(s.HrdMaintain, 1);
  if (has_buffer_model(s)) {
    constexpr i32 kMinRate = 1024;
    c.set(s.AvgBitrate, std::max(s.AvgBitrate, kMinRate));
    // A peak slightly below the average pulls the average down: 1000000 against 999900 gives
    // 999900 for both. With a gap over 256, or a peak under the minimum, the peak is raised
    // instead.
    if (s.HssRate < s.AvgBitrate) {
      if (i64{s.AvgBitrate} - s.HssRate > 256 || s.HssRate < kMinRate)
        c.set(s.HssRate, s.AvgBitrate);
      else
        c.set(s.AvgBitrate, s.HssRate);
    }
    check_cpb_size(s, c);
    round_hrd_values(s, c);
  }
  // round_hrd_values returns early when average and size need no rounding, and a higher HssRate
  // would otherwise survive that.
  if (s.rate_mode() == RateMode::Cbr) c.set(s.HssRate, s.AvgBitrate);

  if (has_buffer_model(s)) {
    // The full buffer in the unit chosen: percent, bits, or ticks of a 90 kHz clock. 2000000 bits
    // at 1000000 bit/s are 180000 ticks, two seconds.
    i64 full = 100;
    if (s.CpbFullnessUnits == 1) full = s.CpbSize;
    if (s.CpbFullnessUnits == 2) full = i64{s.CpbSize} * 90000 / std::max(s.HssRate, 1);
    const i32 max = static_cast<i32>(std::min<i64>(full, INT32_MAX));
    c.clamp(s.CpbFullness, 1, max);
    c.clamp(s.CpbFullnessTarget, 0, max);
  }
}

void check_picture_bits(EncSettings& s, Correction& c) {
  // Average bits per picture, then per slice; the slice limit must be at least 5/4 of that.
  // 8000000 bit/s at 25 fps in 8 slices is 40000 bits each, so the limit is at least 50000. A
  // limit of 0 stays 0.
  i64 bits = i64{s.NumUnitsInTick} * std::max(s.AvgBitrate, 0) / s.TimeScale;
  if (s.InterlaceMode == 1) bits /= 2;
  if (s.SliceArgument > 1) bits /= s.SliceArgument;
  const i32 min_slice = static_cast<i32>(std::min<i64>(5 * bits / 4, INT32_MAX));
  if (s.MaxSliceSize) c.set(s.MaxSliceSize, std::max(s.MaxSliceSize, min_slice));
  // Needs the final CpbSize, so check_bit_rate must have run.
  for (i32& size : s.MaxFrameSize) c.clamp(size, 0, s.CpbSize);
}

void check_references(EncSettings& s, Correction& c) {
  // The minimum grows with the B picture structure: 7 B pictures need 2 references plainly, 4 when
  // B pictures serve as references and 5 with a pyramid. Intra-only coding has none.
  i32 min = s.BFramesCount > 0 ? 2 : 1, max = 16;
  if (s.PyramidCoding)
    min = s.BFramesCount / 2 + 2;
  else if (s.BFramesReference)
    min = s.BFramesCount / 6 + 3;
  if (s.MaxIntraPeriod == 1) min = max = 0;
  c.clamp(s.NumRefFrames, min, max);
}

void check_motion(EncSettings& s, Correction& c) {
  c.clamp(s.SubPelMode, 0, 3);
  c.clamp(s.SubBlockMode, 0, 2);
  c.clamp(s.WeightedPred, 0, s.InterlaceMode != 2);
  c.clamp(s.WeightedBiPred, 0, 1);
  c.clamp(s.SearchPattern, 0, 8191);
  c.clamp(s.SearchMode, 0, 4);
  if (s.SearchPattern < 1) {
    c.set(s.SubPelMode, 0);
    c.set(s.SubBlockMode, 0);
  }
}

// A mask with bit 0 set keeps its own choice of modes; only one that is switched off is replaced.
void turn_on(i32& mask, i32 all_modes, Correction& c) {
  if (!(mask & 1)) c.set(mask, all_modes);
}

void check_intra_sizes(EncSettings& s, Correction& c) {
  if (s.TransformType == 0) {
    c.set(s.EnableIntra_8x8, 0);
    c.set(s.EnableInter_8x8, 0);
  } else if (s.TransformType == 2) {
    for (i32* mask : {&s.EnableIntra_16x16, &s.EnableIntra_4x4, &s.EnableInter_16x16, &s.EnableInter_4x4})
      c.set(*mask, 0);
  }
  // At least one intra size must remain, and it must be one that the transform type permits. The
  // inter masks may all be off.
  if (!((s.EnableIntra_16x16 | s.EnableIntra_8x8 | s.EnableIntra_4x4) & 1)) {
    if (s.TransformType == 2)
      turn_on(s.EnableIntra_8x8, kAllSmallModes, c);
    else
      turn_on(s.EnableIntra_16x16, kAllBigModes, c);
  }
  // A settings file says 1 for "on": that means every mode. Without neighbours only DC prediction is left.
  auto settle = [&](i32& mask, i32 all_modes) {
    // Expanding 1 is not counted as a correction. Other masks lose unknown bits and gain DC: 0x403
    // becomes 0x00B, while 6, with bit 0 clear, becomes 0.
    if (mask == 1)
      mask = all_modes;
    else
      c.set(mask, mask & 1 ? (mask & all_modes) | kDcMode : 0);
  };
  for (i32* mask : {&s.EnableIntra_16x16, &s.EnableInter_16x16}) settle(*mask, kAllBigModes);
  for (i32* mask : {&s.EnableIntra_8x8, &s.EnableIntra_4x4, &s.EnableInter_8x8, &s.EnableInter_4x4})
    settle(*mask, kAllSmallModes);
}

// Words that only have a range.
struct WordRange {
  i32 EncSettings::*word;
  i32 min, max;
};
// These limits are constants and independent of each other. Limits that depend on another word
// belong in check_other_ranges, after the loop over this table.
constexpr WordRange kRanges[] = {
    {&EncSettings::DeblockMode, 0, 2},
    {&EncSettings::AlphaC0Offset, -6, 6},
    {&EncSettings::BetaOffset, -6, 6},
    {&EncSettings::PicInitQpMinus26, -26, 25},
    {&EncSettings::PicInitQsMinus26, -26, 25},
    {&EncSettings::PAR_Width, -1, 1048576},
    {&EncSettings::PAR_Height, -1, 1048576},
    {&EncSettings::SAR_Width, -1, 65535},
    {&EncSettings::SAR_Height, -1, 65535},
    {&EncSettings::VideoFormat, 0, 5},
    {&EncSettings::VideoFullRange, 0, 1},
    {&EncSettings::StreamType, 0, 3},
    {&EncSettings::RDOMode, 0, 3},
    {&EncSettings::FastIntraDecision, 0, 2},
    {&EncSettings::FastInterDecision, 0, 2},
    {&EncSettings::FastMRME, 0, 2},
    {&EncSettings::FastSBME, 0, 2},
    {&EncSettings::HadamardTransform, 0, 2},
    {&EncSettings::QuantOptimization, 0, 2},
    {&EncSettings::GrainOptimization, 0, 2},
    {&EncSettings::FGOStrength, 0, 100},
    {&EncSettings::Lambda, 10, 150},
    {&EncSettings::DenoiseStrengthY, 0, 100},
    {&EncSettings::DenoiseStrengthC, 0, 100},
    {&EncSettings::PulseReduction, 0, 10},
    {&EncSettings::CalcQuality, 0, 3},
    {&EncSettings::CpuOpt, 0, 9},
    {&EncSettings::DetachThreads, 0, 1},
    {&EncSettings::NumThreads, 0, 256},
    {&EncSettings::NumParallelPics, 0, 8},
    {&EncSettings::Buffering, 0, 30},
    {&EncSettings::AirSplitFrequency, 0, 64},
    {&EncSettings::AIRQPOffset, -10, 10},
    {&EncSettings::ConstrainedIntraPred, 0, 1},
};

void check_other_ranges(EncSettings& s, Correction& c) {
  for (const WordRange& range : kRanges) c.clamp(s.*range.word, range.min, range.max);
  // Follows the loop, which has just limited Buffering. The black level likewise depends on the
  // settled depth: up to 255 for 8 bits, 1023 for 10.
  c.clamp(s.EncodingBuffering, 0, s.Buffering);
  c.clamp(s.BlackLevel, 0, (1 << s.BitDepthLuma) - 1);
  c.set(s.PulldownMode, std::min(s.PulldownMode, s.InterlaceMode == 1 ? 0 : 8));
  if (s.AIRMode < 0 || s.AIRMode > 4) c.set(s.AIRMode, 0);
  c.limit_unsigned(s.PixelRangeConversion, 4);
  c.limit_unsigned(s.DeinterlaceSource, 4);
  if (s.Profile < kProfileHigh) c.set(s.UseScalingMatrix, 0);
  if (s.AuxFormatIdc > 0) c.clamp(s.BitDepthAux, 8, 10);

  if ((s.VUIFlags & kVuiChosen) && s.BFramesReference == 1 && !video_type_is(s.VideoType, kLongP2))
    c.set(s.VUIFlags, s.VUIFlags | kVuiRestriction);
}

// Overrides the general checks with the fixed values of these formats: 4:2:2 with 10 bits, or
// 4:2:0 with 8 bits and progressive only.
void check_long_xavc(EncSettings& s, Correction& c) {
  const bool high422 = video_type_is(s.VideoType, kLongXavc422);
  c.set(s.Profile, high422 ? 122 : 100);
  c.set(s.ChromaFormat, high422 ? 2 : 1);
  c.set(s.BitDepthLuma, high422 ? 10 : 8);
  c.set(s.BitDepthChroma, s.BitDepthLuma);
  if (!high422) c.set(s.InterlaceMode, 0);
  c.set(s.WriteAUD, 1);
  c.set(s.RCMode, static_cast<i32>(RateMode::Vbr));
  c.set(s.IsolatedGops, 0);
  c.set(s.LeadingBFrames, 1);
  c.set(s.PyramidCoding, 0);
  c.set(s.BFramesReference, 0);
  c.set(s.AdaptiveB, 0);
}

void check_intra_format(EncSettings& s, Correction& c) {
  const bool class_50 = video_type_is(s.VideoType, kIntraClass50);
  const i32 type = s.VideoType;
  c.set(s.WriteAUD, 1);
  c.set(s.Pass, std::min(s.Pass, 1));
  c.set(s.Profile, class_50 ? 110 : 122);
  c.set(s.ChromaFormat, class_50 ? 1 : 2);
  c.set(s.EntropyMode, class_50);
  const i32 more_slices = video_type_is(type, kAvcIntra4k) ? 16 : 10;
  // 8 slices for the XAVC formats and the 2048-column one, 16 for kAvcIntra4k, 10 for the rest.
  c.set(s.SliceArgument, video_type_is(type, kXavcIntra | kAvcIntra2k) ? 8 : more_slices);
  c.set(s.SliceQPDeltaMin, -38);
  c.set(s.SliceQPDeltaMax, 25);
  if (video_type_is(type, kAvcIntra422)) c.set(s.VideoFullRange, 0);
  c.set(s.Log2MaxFrameNum, 4);
  c.set(s.Log2MaxPOC, 4);
  c.set(s.LiveMode, 0);
  if (s.InterlaceMode == 1) c.set(s.InterlaceMode, 0);
  c.set(s.DeblockMode, 1);
  // Formats without a free choice lose 16x16 blocks, and most of them 4x4 too. When 4x4 is off,
  // 8x8 must be on, which in turn needs a transform type of at least 1.
  if (!video_type_is(type, kIntraXavc)) {
    c.set(s.EnableIntra_16x16, 0);
    if (!video_type_is(type, kAvcIntra2k | kAvcIntra4k)) c.set(s.EnableIntra_4x4, 0);
    if (!(s.EnableIntra_4x4 & 1)) {
      c.set(s.TransformType, std::max(s.TransformType, 1));
      turn_on(s.EnableIntra_8x8, kAllSmallModes, c);
    }
  }
  c.set(s.IDRPeriod, 1);
  c.set(s.MaxIntraPeriod, 1);
  c.set(s.MinIntraPeriod, 1);
  c.set(s.BitDepthLuma, 10);
  c.set(s.BitDepthChroma, 10);
}

void check_long_p2(EncSettings& s, Correction& c) {
  c.set(s.TransformType, 1);
  c.set(s.EnableIntra_16x16, 0);
  c.set(s.EnableInter_16x16, 0);
  // Masks that are already on keep their selection of modes.
  for (i32* mask : {&s.EnableIntra_8x8, &s.EnableIntra_4x4, &s.EnableInter_8x8, &s.EnableInter_4x4})
    turn_on(*mask, kAllSmallModes, c);
  c.set(s.EnableIntra_PCM, 1);
  c.set(s.EnableInter_PCM, 1);
  c.set(s.EnableSCD, 0);
}

// Large pictures at a high rate fill the memory: no look-ahead.
void check_memory(EncSettings& s, const PictureFormat& format, Correction& c) {
  // The frame rate is an integer quotient: 30000/1001 gives 29 and keeps the look-ahead, while
  // exactly 30 loses it.
  if (format.Width < 2048 || format.Height < 1080 || s.TimeScale / s.NumUnitsInTick < 30) return;
  if (!s.Buffering && !s.VBVPreview) return;
  c.set(s.Buffering, 0);
  c.set(s.EncodingBuffering, 0);
  c.set(s.VBVPreview, 0);
}

}  // namespace

// Returns 1 when the record was changed by corrections, 0 when it wasn't, and a negative number
// when it is refused. A refusal by the level check comes after earlier steps may already have
// altered the record.
int validate_settings(EncSettings* settings, const PictureFormat* format) {
  if (!settings || !format) return -2;
  if (format->Width < 2 || format->Height < 2) return -3;
  const EncSettings before = *settings;
  EncSettings& s = *settings;
  Correction c;
  check_profile(s, c);
  check_picture(s, *format, c);
  check_gop(s, c);
  check_own_thread(s, c);
  check_rate_mode(s, c);
  check_bit_rate(s, c);
  check_picture_bits(s, c);
  if (s.VBVPreview) {
    // Raises both before check_other_ranges, which limits EncodingBuffering to Buffering.
    c.set(s.Buffering, std::max(s.Buffering, 3));
    c.set(s.EncodingBuffering, std::max(s.EncodingBuffering, 2));
  }
  check_references(s, c);
  check_motion(s, c);
  check_intra_sizes(s, c);
  check_other_ranges(s, c);
  if (video_type_is(s.VideoType, kLongXavc)) check_long_xavc(s, c);
  if (video_type_is(s.VideoType, kLongP2)) check_long_p2(s, c);
  if (!s.HrdMaintain) s.WriteNalHRD = s.WriteVclHRD = 0;
  if (video_type_is(s.VideoType, kIntraFormat)) {
    check_intra_format(s, c);
  } else {
    check_memory(s, *format, c);
    const int fitted = check_level_fit(s, *format);
    if (fitted < 0) return fitted;
    c.any |= fitted > 0;
  }
  // One step may have taken back what another one had corrected.
  return c.any && std::memcmp(&before, &s, sizeof(s)) != 0;
}

// Gives -3 both for settings that would need a correction and for those that are refused; the
// caller's record stays untouched.
int check_settings_copy(const EncSettings* settings, const PictureFormat* format) {
  if (!settings || !format) return -2;
  EncSettings copy = *settings;
  return validate_settings(&copy, format) ? -3 : 0;
}

bool prepare_settings(EncSettings& settings, const PictureFormat& format) {
  // What the last steps correct can give the first ones something to do.
  constexpr int kMostPasses = 4;
  // Starting at 1 forces the first pass. The loop ends at the first pass that changes nothing or
  // fails; a result still at 1 after the fourth pass counts as success.
  int result = 1;
  for (int pass = 0; pass < kMostPasses && result > 0; ++pass) result = validate_settings(&settings, &format);
  return result >= 0;
}

}  // namespace h264
