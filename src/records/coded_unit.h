// What leaves the encoder with each access unit, and the statistics it keeps.
#pragma once

#include "h264outvideo/h264outvideo.h"
#include "runtime/types.h"

namespace h264 {

// One access unit, or a bare NAL unit, as the output callback receives it.
struct CodedUnitInfo {
  const u8* data = nullptr;
  i32 size = 0;
  const u8* user_bytes = nullptr;
  i32 user_byte_count = 0;
  i32 picture_type = -1;                      // PictureType; -1 a bare NAL unit
  u32 picture_flags = 0;                      // PictureFlag
  i64 display_number = 0, coding_number = 0;  // fields
  i32 duration = 0;
  i64 pts = 0, dts = 0;     // fields
  bool compressed = false;  // it came in so: the settings may not tell how far it is reordered
  i32 waiting = 0;          // of compressed input: how many frames one to come may overtake, at most
  i32 kind = 0;             // FrameKind
  i32 pic_struct = 0;
  u8 has_sps = 0, has_pps = 0;
  u32 sei_mask = 0;  // EncFrameContext::sei_mask

  // The host's records, as they go out.
  AuxParameterSetInfo parameter_set = {};
  AuxPictureTimingInfo picture_timing = {};
  AuxBufferingPeriodInfo buffering_period = {};
  AuxCodingInfo coding = {};
};

// A picture on its way into a preview frame of the host.
struct PreviewRequest {
  i32 enable = 0;
  const u8* picture8 = nullptr;  // planar, tight
  const u16* picture16 = nullptr;
  void* host_frame = nullptr;
  i32 width = 0, height = 0;
  i32 chroma_format = 1;  // 1 4:2:0, 2 4:2:2, 3 4:4:4
  i32 bit_depth = 8;
  i32 matrix_coefficients = 0;  // of the stream; no conversion asks for it
  i32 full_range = 0;
  i32 progressive = 1;
  void* converter = nullptr;  // ConverterContext
};

// Y, U, V, all planes. No source picture has an alpha plane, so there is nothing to measure of one.
struct PlaneFigures {
  double y = 0, u = 0, v = 0, all = 0;
};

struct EncoderStatistics {
  double frame_rate = 0;
  u32 frames_received = 0;
  u32 frames_coded = 0;
  u64 duration_sum = 0;   // clock ticks
  u64 total_time = 0;     // counter values; milliseconds in a copy from GetStatistics
  u64 encoding_time = 0;  // the same, waiting left out
  double total_bits = 0;
  double average_bit_rate = 0;                  // bit/s
  i32 fullness_before = 0, fullness_after = 0;  // of the last picture
  i32 last_removal_delay = 0;
  u64 filler_bytes = 0;
  PlaneFigures last_psnr, sse_sum, overall_psnr, psnr_sum, average_psnr;
  PlaneFigures last_ssim, ssim_sum, average_ssim;
  u32 min_qp = 0, max_qp = 0;  // of the last picture
  double average_qp = 0, qp_sum = 0;
  struct QpRecord {
    u32 minimum = 0, maximum = 0;
    u64 sum = 0, count = 0;
  } qp_by_type[4];  // I, P, B, reference B
};

}  // namespace h264
