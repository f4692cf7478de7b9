/*
 * Models the decoder's buffer through times in seconds: when a picture's bits arrive and when the
 * picture is removed. Configure reads the limits and starts the model through Reset;
 * UpdateAfterPicture then advances it by one picture and records either the bits that were missing
 * or the filler a constant rate needs. AddOverflowFiller may follow, to bring the buffer down to
 * its target. AdjustTargetBits reads the resulting fullness to steer a picture's scale.
 */
#include "ratecontrol/hrd_state.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "settings/levels.h"
#include "settings/presets/video_types.h"

namespace h264 {
namespace {

constexpr i64 kSmallestFiller = 80;  // a filler unit has to hold its own header
constexpr double kClock = 90000;
constexpr double kLongSession = 3600;  // seconds

enum FullnessUnits : i32 { kInPercent = 0, kInBits = 1, kInClockTicks = 2 };

i64 away_from_zero(double bits) { return static_cast<i64>(bits < 0 ? std::floor(bits) : std::ceil(bits)); }

i32 to_i32(double value) { return static_cast<i32>(std::clamp(value, -2147483647.0, 2147483647.0)); }

// The result stays within the buffer: 45000 clock ticks at 2,000,000 bit/s are 1,000,000 bits, cut
// to cpb_size if that is smaller. Unknown units give 0.
i64 fullness_in_bits(i32 value, i32 units, i64 cpb_size, i64 bit_rate) {
  double bits = 0;
  if (units == kInPercent) bits = std::floor(double(cpb_size) * value / 100.0);
  if (units == kInBits) bits = value;
  if (units == kInClockTicks) bits = std::floor(double(bit_rate) * value / kClock);
  return std::clamp<i64>(static_cast<i64>(bits), 0, cpb_size);
}

// Some formats demand more compression than their level.
i32 least_min_cr(const EncSettings& s, i32 height) {
  const i32 type = s.VideoType;
  if (video_type_is(type, kBluRay)) return s.Level == 41 ? 4 : 0;
  if (video_type_is(type, kLongP2)) return long_p2_class(type) <= 12 ? 4 : 0;
  if (video_type_is(type, kLongXavcHdMp4)) return height >= 1080 ? 4 : 2;
  return video_type_is(type, kLongXavc) ? 3 : 0;
}

}  // namespace

i64 filler_bits_for(i64 bits) { return std::max(round_up_to_bytes(bits), kSmallestFiller); }

void HRD_State::Configure(const CodingContext& coding) {
  const EncSettings& s = *coding.settings;
  const VuiValues& vui = coding.sps->vui;
  const HrdParameters& hrd = vui.nal_hrd;
  const bool was_running = enabled_;

  tick_rate_ = double(std::max(vui.time_scale, 1u)) / std::max(vui.num_units_in_tick, 1);
  average_bit_rate_ = s.AvgBitrate;
  cbr_ = hrd.cbr_flag[0];

  const bool long_gop = video_type_is(s.VideoType, kLongXavc);
  min_cr_ = std::max(level_min_cr(s.Level, s.Profile), least_min_cr(s, coding.format->Height));
  preset_min_cr_ = long_gop ? min_cr_ : 0;
  raw_mb_bytes_ = long_gop && !video_type_is(s.VideoType, kLongXavcHdMp4) && s.ChromaFormat == 2
                      ? kRawMbBytes422
                      : kRawMbBytes420;
  max_mbps_ = level_max_mbps(s.Level);
  const int most_frames_a_second = s.Level >= 60 && s.Level != kAutomaticLevel ? kMostFrameRate : 172;
  min_picture_interval_ = 1.0 / (most_frames_a_second * (s.InterlaceMode ? 2 : 1));

  // Widened before the shift, which could overflow 32 bits.
  cpb_size_ = i64{hrd.cpb_size_value[0]} << (hrd.cpb_size_scale + 4);
  bit_rate_ = i64{hrd.bit_rate_value[0]} << (hrd.bit_rate_scale + 6);
  enabled_ = s.HrdMaintain && cpb_size_ > 0 && bit_rate_ > 0;
  if (!enabled_) return;

  maximum_delay_ = to_i32(cpb_size_ * kClock / bit_rate_);
  if (long_gop) maximum_delay_ = std::min(maximum_delay_, to_i32(kClock));
  std::copy_n(s.MaxFrameSize, 4, max_picture_size_);
  initial_fullness_ = fullness_in_bits(s.CpbFullness, s.CpbFullnessUnits, cpb_size_, bit_rate_);
  target_fullness_ = fullness_in_bits(s.CpbFullnessTarget, s.CpbFullnessUnits, cpb_size_, bit_rate_);
  // New settings in mid-stream keep the fullness and times reached so far; only a model that was
  // off starts afresh.
  if (!was_running) Reset();
}

void HRD_State::Reset() {
  filler_bits_ = underflow_bits_ = 0;
  delay_before_ = delay_after_ = initial_arrival_ = final_arrival_ = 0;
  fresh_ = true;
  if (!enabled_) return;
  fullness_ = initial_fullness_;
  // Provisional: CalcInitialCpbRemovalDelay reads origin_, and its result, rounded to clock ticks
  // and capped, then replaces it. 1,500,000 bits at 1,000,000 bit/s give 1.5 s, or 135000 ticks.
  origin_ = double(initial_fullness_) / bit_rate_;
  initial_delay_ = CalcInitialCpbRemovalDelay(0) / kClock;
  delay_offset_ = CalcInitialCpbRemovalDelayOffset(0) / kClock;
  origin_ = removal_ = previous_removal_ = initial_delay_;
}

i32 HRD_State::CalcInitialCpbRemovalDelay(i64 ticks) const {
  if (!enabled_) return 0;
  const double delay = (fresh_ ? 0 : ticks / tick_rate_) + origin_ - final_arrival_;
  return std::min(std::max(to_i32(delay * kClock + 0.499999), 1), maximum_delay_);
}

i32 HRD_State::CalcInitialCpbRemovalDelayOffset(i64 ticks) const {
  return enabled_ ? std::max(maximum_delay_ - CalcInitialCpbRemovalDelay(ticks), 0) : 0;
}

void HRD_State::UpdateAfterPicture(i64 bits, i64 margin, const RcPictureRecord& record) {
  filler_bits_ = underflow_bits_ = 0;
  if (!enabled_) return;
  // Sums over weeks would round more and more of each step away: long sessions count from the last removal.
  // In a short one another base would only move filler by a byte.
  long_session_ |= removal_ > kLongSession;
  // Moving these times by the same amount leaves their differences, and so the fullness,
  // unchanged.
  if (long_session_) {
    origin_ -= removal_;
    final_arrival_ -= removal_;
    removal_ = 0;
  }
  // The first picture's own gop_time cancels out, so its removal falls on the initial delay.
  if (std::exchange(fresh_, false)) origin_ -= record.gop_time / tick_rate_;
  previous_removal_ = removal_;
  removal_ = origin_ + record.gop_time / tick_rate_;
  // Taken before a GOP start moves origin_, so next_gop_time has to count from the same point as
  // gop_time.
  const double next_removal = origin_ + record.next_gop_time / tick_rate_;
  double earliest_arrival = removal_ - initial_delay_ - delay_offset_;
  // The delay is worked out against the old origin_; only then does origin_ move to this removal,
  // from which later pictures count.
  if (record.flags & kPicGopStart) {
    initial_delay_ = CalcInitialCpbRemovalDelay(record.gop_time) / kClock;
    delay_offset_ = CalcInitialCpbRemovalDelayOffset(record.gop_time) / kClock;
    earliest_arrival = removal_ - initial_delay_;
    origin_ = removal_;
  }
  // At a constant rate bits flow without a pause; otherwise arrival may wait until the earliest
  // time allowed.
  initial_arrival_ = cbr_ ? final_arrival_ : std::max(earliest_arrival, final_arrival_);
  const i64 arrived = away_from_zero((removal_ - initial_arrival_) * bit_rate_);

  delay_before_ = removal_ - final_arrival_;
  final_arrival_ = initial_arrival_ + double(bits) / bit_rate_;
  delay_after_ = removal_ - final_arrival_;
  fullness_ = arrived - bits;
  // A shortfall is only reported: fullness_ keeps its low or negative value, and no filler is
  // considered.
  if (fullness_ < margin + kSafetyBits) {
    underflow_bits_ = margin + kSafetyBits - fullness_;
    return;
  }
  if (!cbr_) return;
  // What would have arrived by the next removal without filler.
  const i64 waiting = static_cast<i64>(std::ceil((next_removal - final_arrival_) * bit_rate_));
  const i64 excess = waiting - (cpb_size_ - kSafetyBits);
  if (excess > 0) {
    AddBits(filler_bits_ = filler_bits_for(excess));
    initial_arrival_ = final_arrival_;
  }
}

void HRD_State::AddOverflowFiller() {
  if (!enabled_ || !cbr_ || target_fullness_ <= 0 || fullness_ <= target_fullness_) return;
  // Filler already counted is part of the total, so only the difference is added: with 800 bits of
  // it, fullness 5000 and target 4000, the total is 1800, of which 1000 are new.
  const i64 total = filler_bits_for(filler_bits_ + fullness_ - target_fullness_);
  AddBits(total - filler_bits_);
  filler_bits_ = total;
  initial_arrival_ = final_arrival_;
}

// Grows towards the end of the stream: with a target of 1,000,000 bits it is 0 at 101 pictures
// left, 250,000 at four and the whole target at one.
i64 HRD_State::GetEndMargin(i64 pictures_left) const {
  constexpr i64 kMostPicturesLeft = 100;
  return pictures_left <= kMostPicturesLeft ? target_fullness_ / std::max<i64>(pictures_left, 1) : 0;
}

void HRD_State::AddBits(i64 bits) {
  if (!enabled_) return;
  const double seconds = double(bits) / bit_rate_;
  fullness_ -= bits;
  delay_after_ -= seconds;
  final_arrival_ += seconds;
}

void HRD_State::GetVbvFullness(i32& before, i32& after, i32 units) const {
  before = after = 0;
  if (!enabled_ || units < kInPercent || units > kInClockTicks) return;
  const double unit_rate[3] = {100.0 * bit_rate_ / cpb_size_, double(bit_rate_), kClock};
  const double limit[3] = {100.0, double(cpb_size_), std::floor(cpb_size_ * kClock / bit_rate_)};
  // The value before removal is capped at a full buffer; the one after isn't, and goes negative on
  // underflow.
  before = to_i32(std::min(std::ceil(delay_before_ * unit_rate[units]), limit[units]));
  after = to_i32(std::floor(delay_after_ * unit_rate[units]));
}

// A larger scale means fewer bits. The factors gather in adjusted, while least, lowered only for a
// nearly full buffer at a constant rate, bounds the result from below.
double HRD_State::AdjustTargetBits(double scale, double predicted_bits, int type, int pass, int since_last_i,
                                   bool adjust_intra) const {
  if (!enabled_ || (type == kPictureI && !adjust_intra)) return scale;
  const double size = double(cpb_size_), fullness = double(fullness_), target = double(target_fullness_);
  double least = scale;
  if (cbr_ && fullness > 0.75 * size) least /= std::min(fullness / (0.75 * size), 1.5);
  double adjusted = least;
  const i64 limit = type <= kPictureRefB ? max_picture_size_[type] : 0;
  // The factor starts at 1.125 and reaches 1.5 when the prediction equals the limit; a limit of 0
  // means none.
  if (limit > 0 && predicted_bits > 0.75 * limit) adjusted *= 1.5 * predicted_bits / limit;

  if (pass < kSecondPass) {
    // At a quarter full this doubles the scale, the most it can do.
    if (fullness < 0.5 * size) adjusted /= std::max(0.5, 2 * fullness / size);
    const double spare = std::max(fullness - std::max(target, 0.25 * size), 1.0);
    const double expected = predicted_bits * least / adjusted;
    adjusted *= std::clamp(expected / spare, 1.0, target != 0 ? 4.0 : 1.5);
    const double bits_per_tick = bit_rate_ / tick_rate_;
    // A very small picture needs less restraint: at a quarter of a tick's bits the scale is
    // halved, but the last line still holds it at least.
    if (expected < 0.5 * bits_per_tick) adjusted *= 2 * expected / bits_per_tick;
  }
  double cap = 1.75;
  if (target != 0)
    cap = 5.0;
  else if (type == kPictureP && since_last_i != 0 && pass != kFirstPass)
    cap = 1 + std::min(since_last_i / 10.0, 0.75);
  return std::min(std::max(adjusted, least), least * cap);
}

}  // namespace h264
