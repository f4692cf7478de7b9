// The coded picture buffer of the hypothetical reference decoder (annex C of ITU-T H.264), as the encoder
// follows it: bits arrive at the bit rate of the HRD parameters, each access unit leaves at its removal time.
// Plain data: rate control looks ahead on copies.
#pragma once

#include "records/picture.h"
#include "settings/coding_context.h"

namespace h264 {

// EncSettings::Pass.
enum RatePass : i32 { kOnlyPass = 0, kFirstPass = 1, kSecondPass = 2 };

inline constexpr i64 kSafetyBits = 160;  // kept free at both ends of the buffer

// Of an uncompressed macroblock: 4:2:0 with 8 bits, 4:2:2 with 10.
inline constexpr i32 kRawMbBytes420 = 384, kRawMbBytes422 = 640;

inline i64 round_up_to_bytes(i64 bits) { return (bits + 7) & ~i64{7}; }

// The smallest filler unit of at least so many bits.
i64 filler_bits_for(i64 bits);

class HRD_State {
 public:
  // Takes rates, sizes and limits from the stream parameters. A model that runs already keeps its times.
  void Configure(const CodingContext& coding);

  // Empties the history: the first removal happens once the initial fullness has arrived.
  void Reset();

  // Moves on by one access unit. `margin`: bits that shall stay behind in the buffer.
  void UpdateAfterPicture(i64 bits, i64 margin, const RcPictureRecord& record);

  // Constant bit rate, at the end of the stream: more filler, down to the target fullness.
  void AddOverflowFiller();

  // The margin of a picture near the end of the stream, which shall leave the target fullness behind.
  i64 GetEndMargin(i64 pictures_left) const;

  // Bits that were sent beside the pictures.
  void AddBits(i64 bits);

  // The values of a buffering period that begins `ticks` after the one before, in units of 1/90000 s.
  i32 CalcInitialCpbRemovalDelay(i64 ticks) const;
  i32 CalcInitialCpbRemovalDelayOffset(i64 ticks) const;

  // Fullness round the last removal, in the settings' units (EncSettings::CpbFullnessUnits).
  void GetVbvFullness(i32& before, i32& after, i32 units) const;

  // Raises a planned quantiser scale when the buffer runs low.
  double AdjustTargetBits(double scale, double predicted_bits, int type, int pass, int since_last_i,
                          bool adjust_intra) const;

  bool IsEnabled() const { return enabled_; }
  bool IsCbr() const { return cbr_; }
  bool IsFresh() const { return fresh_; }        // no access unit since the start or a reset
  i64 GetFullness() const { return fullness_; }  // just after the last removal; below 0: it came too late
  double GetFullnessRatio() const { return enabled_ ? double(fullness_) / cpb_size_ : 0; }
  i64 GetTargetFullness() const { return target_fullness_; }  // no exported function reaches it
  i64 GetCpbSize() const { return cpb_size_; }
  i64 GetBitRate() const { return bit_rate_; }
  i64 GetAverageBitRate() const { return average_bit_rate_; }
  double GetTickRate() const { return tick_rate_; }  // ticks (fields) a second
  i64 GetFillerBits() const { return filler_bits_; }
  i64 GetUnderflowBits() const { return underflow_bits_; }
  double GetInitialArrivalTime() const { return initial_arrival_; }
  double GetRemovalTime() const { return removal_; }
  double GetPrevRemovalTime() const { return previous_removal_; }

  // The compression that the level demands of a picture (clause A.3.1).
  i32 GetMinCr() const { return min_cr_; }
  i32 GetPresetMinCr() const { return preset_min_cr_; }  // 0, or the preset holds every slice to its share
  i32 GetMaxMbps() const { return max_mbps_; }
  i32 GetRawMbBytes() const { return raw_mb_bytes_; }
  double GetMinPictureInterval() const { return min_picture_interval_; }

 private:
  bool enabled_ = false, cbr_ = false;
  i64 cpb_size_ = 0, bit_rate_ = 0, average_bit_rate_ = 0;
  i64 initial_fullness_ = 0, target_fullness_ = 0;
  i32 maximum_delay_ = 0;  // 1/90000 s
  double tick_rate_ = 50;
  i64 max_picture_size_[4] = {};  // bits by picture type, 0 without a limit

  i32 min_cr_ = 0, preset_min_cr_ = 0, max_mbps_ = 0, raw_mb_bytes_ = kRawMbBytes420;
  double min_picture_interval_ = 0;

  // The last access unit; times in seconds.
  i64 fullness_ = 0, filler_bits_ = 0, underflow_bits_ = 0;
  bool long_session_ = false;  // times no longer count from its start
  double initial_arrival_ = 0, final_arrival_ = 0;
  double removal_ = 0, previous_removal_ = 0;
  double origin_ = 0;  // removal time of the picture that began the buffering period
  bool fresh_ = true;  // no access unit yet: the first one leaves when the initial delay is over
  double initial_delay_ = 0, delay_offset_ = 0;
  double delay_before_ = 0, delay_after_ = 0;  // from the end of arrival to the removal
};

}  // namespace h264
