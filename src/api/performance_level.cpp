// Speed against quality in the encoder's own settings, for hosts of the encoder object: no exported function
// reaches it. Theirs is settings/performance.h.
#include <algorithm>

#include "api/encoder.h"
#include "settings/sanitise.h"

namespace h264 {
namespace {

// Takes the larger side, shifts it by the level, and goes up to a power of two less one. For
// 1920x1080 frames, level 8 gives 1920 >> 4 = 120, then 128, then 127. Level 2 gives 1920 >> 6 =
// 30, then 31, which the cap for levels below 4 cuts to 7.
i32 search_range(const EncSettings& s, const PictureFormat& format, int level) {
  if (level == 0) return 0;
  const i32 height = s.InterlaceMode == 1 ? format.Height / 2 : format.Height;
  const i32 size = std::max(format.Width, height) >> (7 - (level + 1) / 3);
  i32 range = 4;
  while (range < size) range *= 2;
  range = std::min(range - 1, 8191);
  return level < 4 ? std::min(range, (1 << (level + 1)) - 1) : range;
}

}  // namespace

int CVideoEncoderAVC::ApplyPerformanceLevel(EncSettings& s, const PictureFormat& format) const {
  static constexpr i32 kReferences[16] = {1, 1, 2, 2, 3, 3, 3, 3, 3, 3, 3, 4, 4, 4, 5, 7};
  const int level = s.PerformanceLevel;
  // Nothing in s is changed yet, so a caller that gets 1 keeps its settings.
  if (s.PerformanceOff || level < 0 || level > 15) return 1;
  s.EntropyMode = level >= 8 && s.Profile != kProfileBaseline && s.Profile != kProfileExtended;
  s.SubPelMode = level <= 6 ? 0 : 2;
  s.SubBlockMode = level <= 8 ? 0 : 2;
  s.FastSBME = level < 11;
  s.FastMRME = level < 10;
  s.NumRefFrames = kReferences[level];
  // Levels 0 and 1 have a single reference, so they go without B pictures.
  if (s.NumRefFrames < 2) s.BFramesCount = 0;
  s.FastInterDecision = level < 13;
  s.FastIntraDecision = level < 15;
  s.HadamardTransform = level == 12 || level > 13;
  s.EnableIntra_16x16 = 1;
  s.RDOMode = level >= 10 ? 3 : 1;
  s.EnableIntra_8x8 = level > 2;
  s.EnableIntra_4x4 = level > 8;
  s.EnableInter_16x16 = level > 6;
  s.EnableInter_8x8 = level > 5;
  s.EnableInter_4x4 = s.WeightedPred = level > 7;
  s.DeblockMode = level <= 8;
  s.SearchPattern = search_range(s, format, level);
  s.LiveMode = level < 3;
  if (level < 12) s.MaskingStrengthCplx = 0;
  // Comes last, so that the values set above are checked together with those that the host chose
  // itself.
  validate_settings(&s, &format);
  return 0;
}

}  // namespace h264
