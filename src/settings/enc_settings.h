// The encoder's own settings: one flat record of 942 words that every subsystem reads. The public record is
// converted into it, and the settings file, comparisons and scheduled changes address its words by number.
#pragma once

#include <cstddef>
#include <cstring>

#include "runtime/types.h"
#include "settings/codes.h"

namespace h264 {

inline constexpr i32 kMaxSide = 16384;  // of a picture, in samples

// Rate control as the encoder codes it (EncSettings::RCMode).
enum class RateMode : i32 { ConstantQp = 0, Vbr = 1, Cbr = 2, TargetQuality = 3, Intra = 4 };

// The same choice as the host codes it (OutVideoSettings::bit_rate_mode).
enum class PublicRateMode : i32 { Cbr = 0, ConstantQp = 1, Vbr = 2, TargetQuality = 3, Intra = 4 };

// -1 means "not set" or "automatic" where a comment or a default says so. The comment after a member gives
// its range after validation.
struct EncSettings {
  static constexpr int kWords = 942;

  // Coding format.
  i32 Profile;              // ProfileIdc
  i32 Level;                // 10 x level, 16 = 1b, 100 = automatic; at most 52
  i32 ChromaFormat;         // chroma_format_idc: 0 4:0:0, 1 4:2:0, 2 4:2:2, 3 4:4:4
  i32 EntropyMode;          // 0 CAVLC, 1 CABAC
  i32 TransformType;        // 0 4x4 only, 1 4x4 and 8x8, 2 8x8 only
  i32 LosslessCompression;  // qpprime_y_zero_transform_bypass (profile 144 only)
  i32 BitDepthLuma;         // luma sample bit depth
  i32 BitDepthChroma;       // chroma sample bit depth

  // Cropping.
  i32 CropLeft;    // left crop in pixels, -1 automatic
  i32 CropRight;   // right crop in pixels, -1 automatic
  i32 CropTop;     // top crop in pixels, -1 automatic
  i32 CropBottom;  // bottom crop in pixels, -1 automatic

  // Picture structure and slices.
  i32 InterlaceMode;    // 0 progressive, 1 field pictures, 2 MBAFF
  i32 TopFieldFirst;    // field order: 1 top field first
  i32 SliceMode;        // always 0 after validation
  i32 SliceArgument;    // number of slices per picture (0..macroblock rows)
  i32 SliceQPDeltaMin;  // slice QP delta, lower bound
  i32 SliceQPDeltaMax;  // slice QP delta, upper bound

  // Group of pictures.
  i32 MaxIntraPeriod;    // GOP length: distance between intra pictures, 0..300 (0 only the first)
  i32 MinIntraPeriod;    // minimum intra distance, 1..MaxIntraPeriod
  i32 BFramesCount;      // B pictures between reference pictures, 0..7
  i32 BFramesReference;  // B pictures may serve as references
  i32 PyramidCoding;     // hierarchical B pictures
  i32 EnableSCD;         // scene-change detection
  i32 AdaptiveB;         // adaptive number of B pictures
  i32 IDRPeriod;         // every n-th intra picture is an IDR picture
  i32 GopFlag;           // picture-group flag, 0..1, beside IsolatedGops
  i32 IsolatedGops;      // closed GOPs, 0..1
  i32 LeadingBFrames;    // leading B pictures allowed, 0..1; 0 when IsolatedGops is set

  // Rate control and HRD.
  i32 RCMode;                // a RateMode (bit_rate_mode of the rate control)
  i32 QuantI;                // QP of I pictures, 0..51
  i32 QuantP;                // QP of P pictures, 0..51
  i32 QuantB;                // QP of B pictures, 0..51
  i32 QuantAlt;              // QP that rate control uses for pictures it flags, 0..51
  i32 QuantMin;              // lowest QP, 0..QuantMax
  i32 QuantMax;              // highest QP, QuantMin..51
  i32 CbOffset;              // chroma_qp_index_offset, -12..12
  i32 CrOffset;              // second_chroma_qp_index_offset, -12..12
  i32 AvgBitrate;            // average bit rate, bit/s
  i32 HssRate;               // peak bit rate (HRD), bit/s
  i32 CpbSize;               // CPB size, bits
  i32 UseMinFrameSize;       // apply MinFrameSize
  i32 WriteNalHRD;           // write NAL HRD parameters
  i32 WriteVclHRD;           // write VCL HRD parameters
  i32 HrdMaintain;           // keep the HRD buffer model
  i32 MaxSliceSize;          // maximum slice size in bits, 0 none
  i32 CpbFullness;           // initial CPB fullness, in CpbFullnessUnits
  i32 CpbFullnessTarget;     // target CPB fullness at the end
  i32 CpbFullnessUnits;      // 0 percent, 1 bits, 2 90 kHz ticks
  i32 CpbRemovalDelay;       // initial CPB removal delay
  i32 MaxFrameSize[4];       // maximum coded size per picture type, 0 none
  i32 MinFrameSize[4];       // minimum coded size per picture type
  i32 PulseReduction;        // 0..10; the bias of intra quality in rate control
  i32 VBVPreview;            // HRD preview (forces Buffering >= 3)
  i32 FirstQP;               // QP of the first picture, 0 automatic
  i32 MaskingStrengthLuma;   // adaptive-quantisation strength, -100..100
  i32 MaskingStrengthContr;  // adaptive-quantisation strength, -100..100
  i32 MaskingStrengthCplx;   // adaptive-quantisation strength, -100..100
  i32 MaskingExtra[5];       // five further strengths, -100..100

  // Two-pass.
  i32 Pass;                // multipass: 0 single pass, 1 first pass, 2 second pass
  char StatFile[1024];     // statistics file name
  i32 StatInBufferWord;    // always 0: see SettingsLinks
  i32 StatInSize;          // bytes of first-pass statistics from the host
  i32 StatOutBufferWord;   // always 0: see SettingsLinks
  i32 StatOutCountWord;    // always 0: see SettingsLinks
  i32 StatPlannedRecords;  // records planned in the first pass; 0 in pass 2
  i32 StatFirstRecord;     // first record of the first-pass statistics in use; pass 2 only
  i32 StatRecordCount;     // records of the first-pass statistics in use; pass 2 only
  i32 UpdateStatFile;      // update the statistics file

  // Motion search and partitions.
  i32 SubPelMode;         // sub-pixel motion search, 0..3
  i32 SubBlockMode;       // sub-block partition search mode, 0..2
  i32 WeightedPred;       // weighted prediction of P slices
  i32 WeightedBiPred;     // explicit weighted bi-prediction
  i32 NumRefFrames;       // reference frames, 0..16
  i32 SearchPattern;      // motion search range, 0..8191
  i32 SearchMode;         // motion search pattern, 0..4
  i32 OutOfPicMVs;        // motion vectors may point outside the picture
  i32 ConstrainedME;      // constrained reference list
  i32 MaxL0ActiveMinus1;  // limit of the list-0 default reference count, -1 none
  i32 MaxL1ActiveMinus1;  // limit of the list-1 default reference count, -1 none
  i32 WpAllReferences;    // weighting tables for every reference frame instead of the active ones
  i32 EnableIntra_16x16;  // intra 16x16: bit 0 allowed, above it one bit for each mode allowed
  i32 EnableIntra_8x8;    // intra 8x8: bit 0 allowed, above it one bit for each mode allowed
  i32 EnableIntra_4x4;    // intra 4x4: bit 0 allowed, above it one bit for each mode allowed
  i32 EnableIntra_PCM;    // I_PCM allowed
  i32 EnableInter_16x16;  // the same for intra macroblocks of inter pictures
  i32 EnableInter_8x8;    // the same for intra macroblocks of inter pictures
  i32 EnableInter_4x4;    // the same for intra macroblocks of inter pictures
  i32 EnableInter_PCM;    // I_PCM in inter pictures allowed
  i32 DeblockMode;        // deblocking: 0 on, 1 off (0..2)
  i32 AlphaC0Offset;      // deblocking alpha/C0 offset, -6..6
  i32 BetaOffset;         // deblocking beta offset, -6..6
  i32 AdaptiveStrength;   // adaptive deblocking

  // PPS values and scaling lists.
  i32 PicInitQpMinus26;       // PPS pic_init_qp_minus26, -26..25
  i32 PicInitQsMinus26;       // PPS pic_init_qs_minus26, -26..25
  i32 UseScalingMatrix;       // use the scaling lists (profile 100 and above)
  i32 ScalingListPresent[8];  // scaling_list_present_flag of lists 0 to 7
  u8 ScalingList4x4[6][16];   // in raster order; a 0 in front means "default list"
  u8 ScalingList8x8[2][64];
  i32 Unused425[336];

  // Decisions.
  i32 RDOMode;            // rate-distortion optimisation, 0..3
  i32 FastIntraDecision;  // 0..2
  i32 FastInterDecision;  // 0..2
  i32 FastMRME;           // fast multi-reference search, 0..2
  i32 FastSBME;           // fast sub-block search, 0..2
  i32 HadamardTransform;  // Hadamard cost, 0..2
  i32 QuantOptimization;  // 0..2
  i32 GrainOptimization;  // 0..2
  i32 FGOStrength;        // grain optimisation strength, 0..100
  i32 Lambda;             // lambda scale, 10..150

  // VUI, colour and timing.
  i32 VUIFlags;                 // VuiPart
  i32 SAR_IDC;                  // aspect_ratio_idc, 300 automatic
  i32 PAR_Width;                // picture aspect ratio width, -1 none
  i32 PAR_Height;               // picture aspect ratio height, -1 none
  i32 SAR_Width;                // sample aspect ratio width, -1 none
  i32 SAR_Height;               // sample aspect ratio height, -1 none
  i32 ExtendedSar;              // always write Extended_SAR
  i32 OverscanAppropriate;      // overscan_appropriate_flag
  i32 ColourPrimaries;          // colour_primaries, 2 unspecified
  i32 MatrixCoefficients;       // matrix_coefficients
  i32 TransferCharacteristics;  // transfer_characteristics
  i32 TimeScale;                // frame rate = TimeScale / NumUnitsInTick
  i32 NumUnitsInTick;           // frame duration in TimeScale units
  i32 FixedFrameRate;           // fixed_frame_rate_flag
  i32 DoubleUnitsInTick;        // write num_units_in_tick doubled
  i32 VideoFormat;              // video_format, 0..5
  i32 VideoFullRange;           // video_full_range_flag

  // Pre-processing.
  i32 DenoiseStrengthY;      // 0..100
  i32 DenoiseStrengthC;      // 0..100
  i32 BlackLevel;            // 0..2^BitDepthLuma - 1
  i32 PixelRangeConversion;  // 0..4
  i32 DeinterlaceSource;     // deinterlacing of the source, 0..4

  // Alpha pictures.
  i32 AuxFormatIdc;           // aux_format_idc, -1 none
  i32 BitDepthAux;            // alpha bit depth
  i32 AlphaIncrFlag;          // alpha_incr_flag
  i32 AlphaOpaqueValue;       // alpha_opaque_value
  i32 AlphaTransparentValue;  // alpha_transparent_value

  // Stream and headers.
  i32 Reserved798;
  i32 AnnexB;                       // byte-stream format with start codes
  i32 WriteAUD;                     // write access unit delimiters
  i32 WriteEOS;                     // write end of sequence
  i32 WriteTS;                      // write time stamps
  i32 WriteSingleSEI;               // every SEI message in a NAL unit of its own
  i32 FramePackingArrangementMode;  // frame packing arrangement SEI mode
  i32 StreamCreationProductInfo;    // encoder identification message
  i32 WriteSPS;                     // SPS writing mode
  i32 WritePPS;                     // PPS writing mode
  i32 WritePicTimingSEI;            // write picture timing SEI
  i32 WriteSettingsInfo;            // write the settings-information message
  i32 Reserved810;                  // always 1
  i32 Log2MaxPOC;                   // log2 of MaxPicOrderCntLsb, 4..16
  i32 Log2MaxFrameNum;              // log2 of MaxFrameNum, 4..16
  i32 PocType;                      // pic_order_cnt_type, 0 or 2
  i32 BottomFieldPicOrder;          // bottom_field_pic_order_in_frame_present_flag
  i32 StreamType;                   // 0..3
  i32 SeiMask;                      // SEI messages to write, one bit each; derived, never compared
  i32 PicNumOffset;                 // time-stamp offset in fields (twice the public value)
  i32 PulldownPicNumOffset;         // PicNumOffset in fields after pulldown
  i32 PulldownMode;                 // 0..8
  i32 VideoType;                    // preset id
  i32 IntraFormatCode;  // code of the professional formats; its low byte goes into their user data
  i32 NonIntegerRate;   // the frame rate is not a whole number
  char HostText[256];
  char SimdTierName[16];  // name of the processor tier in use, for example "AVX2"
  i32 Unused891;

  // Threads, buffering and runtime.
  i32 CpuOpt;                  // processor tier cap, 0..9
  i32 NumThreads;              // worker threads, 0..256
  i32 LiveMode;                // live operation
  i32 Buffering;               // input buffering, in seconds, 0..30
  i32 EncodingBuffering;       // look-ahead, in seconds, 0..Buffering
  i32 CalcQuality;             // quality measurement (bit 0 PSNR), 0..3
  i32 PrintProgress;           // progress lines
  i32 PreciseTimeMeasurement;  // high-resolution timing
  i32 DetachThreads;           // 0..1
  i32 BitRateScale;            // HRD bit_rate_scale, 0 automatic
  i32 CpbSizeScale;            // HRD cpb_size_scale, 0 automatic
  i32 AIRMode;                 // intra refresh mode, 0..4
  i32 AirSplitFrequency;       // 0..64
  i32 ConstrainedIntraPred;    // constrained_intra_pred_flag
  i32 AIRQPOffset;             // intra refresh QP offset, -10..10
  i32 PerformanceOff;          // performance levels not applied
  i32 PerformanceLevel;        // 0..15

  // Quality monitor.
  i32 Unused909[7];
  i32 MonitorHandles[3];  // always 0: the quality monitor is an object of its own
  char VersionText[16];   // version of the library, for the identification message

  // Stream options.
  i32 AllowedGapsInFrameNum;  // gaps_in_frame_num_value_allowed_flag
  i32 CustomBitFlags;         // bit flags of the host
  i32 NumParallelPics;        // pictures coded in parallel, 0..8
  i32 NormalizeDTS;           // normalise decoding time stamps
  i32 Unused927;

  // Mastering display and content light.
  i32 DisplayPrimariesX[3];  // mastering display primaries x, -1 not set
  i32 DisplayPrimariesY[3];  // mastering display primaries y
  i32 WhitePointX;           // mastering display white point x
  i32 WhitePointY;           // mastering display white point y
  i64 MaxDisplayMasteringLuminance;
  i64 MinDisplayMasteringLuminance;
  i32 MaxContentLightLevel;     // content light level
  i32 MaxPicAverageLightLevel;  // content light level

  RateMode rate_mode() const { return static_cast<RateMode>(RCMode); }

  // By how much the order count of a frame's bottom field exceeds that of its top field. Players believe
  // these counts before pic_struct; with pulldown, whose field order changes, the counts are the same.
  i32 bottom_field_delay() const {
    if (!BottomFieldPicOrder || (PulldownMode != 0 && PulldownMode != 3)) return 0;
    return InterlaceMode == 0 || TopFieldFirst ? 1 : -1;
  }
};

static_assert(sizeof(EncSettings) == 4 * EncSettings::kWords);
static_assert(offsetof(EncSettings, Profile) == 4 * 0);
static_assert(offsetof(EncSettings, CropLeft) == 4 * 8);
static_assert(offsetof(EncSettings, MaxIntraPeriod) == 4 * 18);
static_assert(offsetof(EncSettings, RCMode) == 4 * 29);
static_assert(offsetof(EncSettings, StatFile) == 4 * 70);
static_assert(offsetof(EncSettings, UpdateStatFile) == 4 * 333);
static_assert(offsetof(EncSettings, UseScalingMatrix) == 4 * 360);
static_assert(offsetof(EncSettings, RDOMode) == 4 * 761);
static_assert(offsetof(EncSettings, VUIFlags) == 4 * 771);
static_assert(offsetof(EncSettings, DenoiseStrengthY) == 4 * 788);
static_assert(offsetof(EncSettings, AuxFormatIdc) == 4 * 793);
static_assert(offsetof(EncSettings, WriteAUD) == 4 * 800);
static_assert(offsetof(EncSettings, SeiMask) == 4 * 816);
static_assert(offsetof(EncSettings, CpuOpt) == 4 * 892);
static_assert(offsetof(EncSettings, PerformanceLevel) == 4 * 908);
static_assert(offsetof(EncSettings, AllowedGapsInFrameNum) == 4 * 923);
static_assert(offsetof(EncSettings, DisplayPrimariesX) == 4 * 928);
static_assert(offsetof(EncSettings, MaxDisplayMasteringLuminance) == 4 * 936);
static_assert(offsetof(EncSettings, MaxPicAverageLightLevel) == 4 * 941);

// Copies the members from `first` to `last`, which may be the same.
template <class First, class Last>
void copy_members(const EncSettings& from, EncSettings& to, First EncSettings::*first,
                  Last EncSettings::*last) {
  const char* begin = reinterpret_cast<const char*>(&(from.*first));
  const char* end = reinterpret_cast<const char*>(&(from.*last)) + sizeof(Last);
  std::memcpy(reinterpret_cast<char*>(&(to.*first)), begin, static_cast<size_t>(end - begin));
}

// What the settings point to. Copied with them, never compared, never stored.
struct SettingsLinks {
  const u8* stat_in_buffer = nullptr;  // first-pass statistics from the host, EncSettings::StatInSize bytes
  u8* stat_out_buffer = nullptr;       // 1024 bytes for the record of the last coded picture
  u32* stat_out_count = nullptr;       // takes the number of bytes written there
};

struct PictureFormat {
  i32 Width = 352;
  i32 Height = 288;
  i32 Reserved2 = 0;
  i32 Reserved3 = 0;             // takes part in the comparison of a scheduled change
  u32 ColorSpace = 0x32315659u;  // FOURCC, "YV12"
};

static_assert(sizeof(PictureFormat) == 20);

// Writes the defaults into both records and leaves the words without a default alone.
// Returns 0, or -2 when a pointer is null.
int set_default_settings(EncSettings* settings, PictureFormat* format);

}  // namespace h264
