/*
 * Builds the queue's own copy of the coding settings. fill_queue_config runs the helpers for
 * pictures and groups, then derives the depths, waits and analysis values that depend on several
 * settings at once. fill_conversion can also be called alone, to renew range, deinterlacing and
 * colours without touching the rest. Most values are copied, but the kernel tables stay pointers
 * and must outlive the configuration.
 */
#include "pipeline/inque/queue_config.h"

#include <algorithm>
#include <climits>

#include "settings/display_wait.h"
#include "settings/presets/video_types.h"

namespace h264 {
namespace {

// The product is formed in 64 bits and the division truncates: 2 seconds at 30000 / 1001 give 59
// frames. The lower bound of 1 avoids a division by zero.
i32 frames_in(i32 seconds, const EncSettings& s) {
  return static_cast<i32>(i64{seconds} * s.TimeScale / std::max(s.NumUnitsInTick, 1));
}

// A frame that waits for later ones can't hold up the host that brings them.
bool is_synchronous(const EncSettings& s, i32 pictures_in_flight) {
  return !s.DetachThreads && s.BFramesCount == 0 && pictures_in_flight <= 1;
}

void fill_pictures(SourceQueueConfig& c, const CodingContext& coding) {
  const EncSettings& s = *coding.settings;
  c.luma = *coding.luma;
  c.chroma = *coding.chroma;
  c.mb_width = coding.luma->aligned_width / 16;
  c.mb_height = coding.luma->aligned_height / 16;
  c.bit_depth = coding.bit_depth;
  c.chroma_format = s.ChromaFormat;
  c.field_coding = s.InterlaceMode == 1;
  c.interlace_mode = s.InterlaceMode;
  c.top_field_first = s.TopFieldFirst;
  fill_conversion(c, s, *coding.sps);
  c.kernels8 = coding.kernels8;
  c.kernels16 = coding.kernels16;
}

void fill_groups(SourceQueueConfig& c, const EncSettings& s) {
  c.idr_interval = s.MaxIntraPeriod;
  c.min_idr_interval = s.MinIntraPeriod;
  c.idr_on_multiples = s.GopFlag;
  c.idr_frequency = s.IDRPeriod;
  c.scene_detection = s.EnableSCD;
  c.mark_end_of_sequence = s.WriteEOS == 2;
  c.b_frames = s.BFramesCount;
  // Without B frames there is nothing to refer to, and the flat and the pyramid form exclude each
  // other.
  const bool references = s.BFramesReference && s.BFramesCount > 0;
  c.b_reference = references && !s.PyramidCoding;
  c.b_pyramid = references && s.PyramidCoding;
  c.adaptive_b = s.AdaptiveB;
  c.leading_pictures = s.LeadingBFrames;
  c.weighted_pred_mode = (s.WeightedBiPred ? 2 : 0) + (s.WeightedPred ? 1 : 0);
}

}  // namespace

i32 lookahead_depth(const EncSettings& s, i32 pictures_in_flight) {
  if (is_synchronous(s, pictures_in_flight)) return 0;
  // Room for the B frames and the frame that closes their group, and one more for scene detection:
  // 3 B frames with detection give 5. A longer EncodingBuffering takes precedence.
  return std::max(s.BFramesCount + 1 + (s.EnableSCD ? 1 : 0), frames_in(s.EncodingBuffering, s));
}

void fill_conversion(SourceQueueConfig& c, const EncSettings& s, const SpsValues& sps) {
  constexpr i32 kUnspecified = 2, kBt601 = 6, kLargestSdWidth = 720;
  const bool described = sps.vui_parameters_present_flag;
  c.pixel_range_conversion = s.PixelRangeConversion;
  c.deinterlace_mode = s.DeinterlaceSource;
  c.colour_table_index[0] = described ? sps.vui.colour_primaries : kUnspecified;
  c.colour_table_index[1] = described ? sps.vui.transfer_characteristics : kUnspecified;
  i32& matrix = c.colour_table_index[2];
  matrix = described ? sps.vui.matrix_coefficients : kUnspecified;
  // Players then go by the size; the converter would take BT.709.
  if (matrix == kUnspecified && 16 * (sps.pic_width_in_mbs_minus1 + 1) <= kLargestSdWidth) matrix = kBt601;
}

SourceQueueConfig fill_queue_config(const CodingContext& coding, i32 pictures_in_flight,
                                    const u16* analysis_weights) {
  const EncSettings& s = *coding.settings;
  SourceQueueConfig c;
  fill_pictures(c, coding);
  fill_groups(c, s);

  c.lookahead_depth = lookahead_depth(s, pictures_in_flight);
  // Never less than the look-ahead, because ring_depth() adds buffering_frames but not
  // lookahead_depth.
  c.buffering_frames = std::max(c.lookahead_depth, frames_in(s.Buffering, s));
  c.pictures_in_flight = pictures_in_flight;
  c.synchronous = is_synchronous(s, pictures_in_flight);
  c.num_threads = s.NumThreads;

  const SpsValues& sps = *coding.sps;
  c.display_wait = display_wait(s, sps.vui.max_dec_frame_buffering - sps.max_num_ref_frames).frames;
  c.pulldown_mode = s.PulldownMode;
  c.pulldown_delay_cap = video_type_is(s.VideoType, kBluRay) && s.PulldownMode == 6 ? 4 : INT_MAX;

  c.intra_only = s.rate_mode() == RateMode::Intra;
  c.search_range = s.SearchPattern;
  c.search_mode = s.SearchMode;
  // Without a table the weights stay 0.
  if (analysis_weights) std::copy_n(analysis_weights, 64, c.analysis_weights);
  c.masking_strengths[0] = s.MaskingStrengthLuma;
  c.masking_strengths[1] = s.MaskingStrengthContr;
  c.masking_strengths[2] = s.MaskingStrengthCplx;
  // Relies on intra_only being set above. A strength of 0 makes CMasking leave out the grain
  // measurement.
  const bool no_rate_control = s.rate_mode() == RateMode::ConstantQp || c.intra_only;
  c.fgo_strength = no_rate_control ? 0 : s.FGOStrength;
  return c;
}

}  // namespace h264
