// The payloads of SEI messages that the encoder makes itself (Annex D.1), without the alignment at their end.
#pragma once

#include "settings/enc_settings.h"
#include "settings/stream_params.h"
#include "syntax/bitstream/bit_writer.h"
#include "syntax/sei/timecode.h"

namespace h264 {

enum SeiPayloadType : i32 {
  kSeiBufferingPeriod = 0,
  kSeiPicTiming = 1,
  kSeiPanScanRect = 2,
  kSeiFiller = 3,
  kSeiUserDataRegistered = 4,
  kSeiUserDataUnregistered = 5,
  kSeiRecoveryPoint = 6,
  kSeiFramePacking = 45,
  kSeiMasteringDisplay = 137,
  kSeiContentLightLevel = 144,
};

inline constexpr i32 kUuidSize = 16;  // in front of unregistered user data

// Of one schedule, in 1/90000 s.
struct InitialRemovalDelay {
  i32 delay = 0, offset = 0;
};

struct BufferingPeriodValues {
  InitialRemovalDelay nal[HrdParameters::kMaxSchedules], vcl[HrdParameters::kMaxSchedules];
};

struct PicTimingValues {
  i32 cpb_removal_delay = 0, dpb_output_delay = 0;  // ticks
  i32 pic_struct = 0;
  bool has_clock = false;
  ClockTimestamp clock;  // the same for each clock timestamp of the picture
};

struct RecoveryPointValues {
  u32 recovery_frame_cnt = 0, exact_match_flag = 0, broken_link_flag = 0, changing_slice_group_idc = 0;
};

// The HRD parameters that give the lengths of the delays; null without any.
const HrdParameters* hrd_in_force(const VuiValues& vui);

// Without HRD parameters a buffering period holds nothing but the id of the sequence.
void write_sei_buffering_period(BitWriter& w, const SpsValues& sps, const BufferingPeriodValues& period);
void write_sei_pic_timing(BitWriter& w, const VuiValues& vui, const PicTimingValues& timing);
// One rectangle, `inset` sixteenths of a luma sample in from the left and the right.
void write_sei_pan_scan_rect(BitWriter& w, u32 id, i32 inset);
void write_sei_filler(BitWriter& w, i32 size);  // filler_payload(): bytes 0xFF
void write_sei_recovery_point(BitWriter& w, const RecoveryPointValues& point = {});
void write_sei_frame_packing(BitWriter& w, i32 arrangement_type);
void write_sei_mastering_display(BitWriter& w, const EncSettings& settings);
void write_sei_content_light_level(BitWriter& w, const EncSettings& settings);

}  // namespace h264
