/*
 * Builds the default settings record and hands it out together with a default picture format. The
 * defaults are assembled in a zeroed local record, the few words that have no default are carried
 * over from the caller's record, and only then is the caller's record replaced as a whole.
 */
#include "settings/enc_settings.h"

#include <algorithm>
#include <iterator>

namespace h264 {
namespace {

// Whatever isn't named here is 0.
EncSettings default_settings() {
  EncSettings s{};
  s.Profile = kProfileMain;
  s.Level = 100;
  s.ChromaFormat = s.EntropyMode = 1;
  s.BitDepthLuma = s.BitDepthChroma = 8;
  s.CropLeft = s.CropRight = s.CropTop = s.CropBottom = -1;
  s.TopFieldFirst = 1;
  s.SliceQPDeltaMin = -65535;
  s.SliceQPDeltaMax = 65535;

  s.MaxIntraPeriod = 300;
  // With IDRPeriod at 1, each intra picture is an IDR picture.
  s.MinIntraPeriod = s.BFramesCount = s.EnableSCD = s.IDRPeriod = 1;

  s.RCMode = static_cast<i32>(RateMode::Vbr);
  s.QuantI = s.QuantP = 25;
  s.QuantB = s.QuantAlt = 28;
  s.QuantMax = 51;
  s.CbOffset = s.CrOffset = -1;
  s.AvgBitrate = 500000;
  s.HssRate = 1500000;
  s.CpbSize = 1000000;
  s.CpbFullness = 500000;
  s.CpbFullnessUnits = 2;
  s.WriteNalHRD = s.HrdMaintain = s.VBVPreview = s.UpdateStatFile = 1;

  s.SubPelMode = s.SubBlockMode = 2;
  s.WeightedPred = s.OutOfPicMVs = 1;
  s.NumRefFrames = 4;
  s.SearchPattern = 8191;
  s.MaxL0ActiveMinus1 = s.MaxL1ActiveMinus1 = -1;
  s.EnableIntra_16x16 = s.EnableIntra_8x8 = s.EnableIntra_4x4 = 1;
  s.EnableInter_16x16 = s.EnableInter_8x8 = s.EnableInter_4x4 = 1;

  s.RDOMode = s.HadamardTransform = 1;
  s.QuantOptimization = 2;
  s.Lambda = 85;

  s.SAR_IDC = 300;
  s.PAR_Width = s.PAR_Height = s.SAR_Width = s.SAR_Height = -1;
  s.ColourPrimaries = s.MatrixCoefficients = s.TransferCharacteristics = 2;
  // 27000000 / 1080000 gives 25 frames per second; the two values have to change together.
  s.TimeScale = 27000000;
  s.NumUnitsInTick = 1080000;
  s.FixedFrameRate = 1;

  s.AuxFormatIdc = -1;
  s.BitDepthAux = 8;
  s.AnnexB = s.WritePicTimingSEI = s.Reserved810 = 1;
  s.Log2MaxPOC = s.Log2MaxFrameNum = 8;
  s.StreamType = s.VideoType = 2;

  // VBVPreview, set above, demands at least 3 here, and EncodingBuffering must not exceed this
  // value.
  s.Buffering = 3;
  s.EncodingBuffering = 2;
  s.PreciseTimeMeasurement = s.DetachThreads = 1;
  s.PerformanceLevel = 9;

  std::fill(std::begin(s.DisplayPrimariesX), std::end(s.DisplayPrimariesX), -1);
  std::fill(std::begin(s.DisplayPrimariesY), std::end(s.DisplayPrimariesY), -1);
  s.WhitePointX = s.WhitePointY = -1;
  s.MaxDisplayMasteringLuminance = s.MinDisplayMasteringLuminance = -1;
  s.MaxContentLightLevel = s.MaxPicAverageLightLevel = -1;
  return s;
}

}  // namespace

int set_default_settings(EncSettings* settings, PictureFormat* format) {
  if (!settings || !format) return -2;
  EncSettings s = default_settings();
  // Copies bytes because some of these members are char arrays, which can't be assigned. It has to
  // run before `*settings = s` overwrites the source, and the caller must have initialised these
  // four members, since their old content survives.
  auto keep = [&](auto member) { std::memcpy(&(s.*member), &(settings->*member), sizeof(s.*member)); };
  keep(&EncSettings::ExtendedSar);
  keep(&EncSettings::WriteSettingsInfo);
  keep(&EncSettings::SimdTierName);
  keep(&EncSettings::VersionText);
  *settings = s;
  *format = {};
  return 0;
}

}  // namespace h264
