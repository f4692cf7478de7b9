/*
 * Creates the strategy for the settings' rate mode and does the bookkeeping that strategies share.
 * OpenPicture starts a fresh record_, AddMbStats gathers the slices' sums in stats_, and
 * EndPicture moves them into the record. After a coding, must_code_again asks the controller's
 * CheckPictureSize whether the size will do and its AdjustRecodeQp for another QP, then either
 * accepts the picture or leaves the new QP in the context. The buffer questions are answered from
 * hrd_ only if the strategy sets follows_buffer_.
 */
#include "ratecontrol/rate_control.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "ratecontrol/abr_rc.h"
#include "ratecontrol/const_qp.h"
#include "ratecontrol/intra_rc.h"
#include "ratecontrol/tqm_rc.h"
#include "settings/presets/video_types.h"

namespace h264 {
namespace {

constexpr i32 kUnmodelledDelay = 45000;  // half a second, where nobody follows the buffer
constexpr i32 kOpenGopLength = 301;      // stands for groups without an end

// Bits of an uncompressed macroblock (RawMbBits of clause 7.4.2.1.1).
i32 raw_macroblock_bits(const EncSettings& s) {
  static constexpr i32 kChromaSamples[4] = {0, 64, 128, 256};
  // These count as 4:2:0 with 8 bits.
  if (video_type_is(s.VideoType, kLongP2) && long_p2_class(s.VideoType) >= 25) return 8 * kRawMbBytes420;
  // Luma plus two chroma planes: 4:2:0 with 8 bits gives 2048 + 1024 = 3072 bits, or 384 bytes;
  // 4:2:2 with 10 bits gives 5120, or 640 bytes.
  return 256 * s.BitDepthLuma + 2 * kChromaSamples[s.ChromaFormat & 3] * s.BitDepthChroma;
}

HostPtr<RateControl> make_strategy(RateMode mode, CExtAllacator allocator) {
  switch (mode) {
    case RateMode::ConstantQp:
      return make_host<ConstQ_RC>(allocator);
    case RateMode::Vbr:
    case RateMode::Cbr:
      return make_host<ABR_RC>(allocator);
    case RateMode::TargetQuality:
      return make_host<TQM_RC>(allocator);
    case RateMode::Intra:
      return make_host<Intra_RC>(allocator);
  }
  // Reached with a mode that has no case above; both callers test for null before they use the
  // controller.
  return nullptr;
}

}  // namespace

HostPtr<RateControl> create_rate_control(const CodingContext& coding) {
  HostPtr<RateControl> control = make_strategy(coding.settings->rate_mode(), coding.alloc);
  if (control) control->Init(coding);
  return control;
}

// Skips Init, as Assign brings the whole state along. The settings must still name the source's
// rate mode, because AssignAll casts the source to the new controller's type without a check.
HostPtr<RateControl> clone_rate_control(const RateControl& source, const CodingContext& coding) {
  HostPtr<RateControl> control = make_strategy(coding.settings->rate_mode(), coding.alloc);
  if (control) control->Assign(source);
  return control;
}

void RateControl::Init(const CodingContext& coding) {
  // Kept as a pointer that settings() goes through, so the context has to outlive the controller.
  coding_ = &coding;
  const EncSettings& s = *coding.settings;
  record_ = {};
  stats_ = {};
  hrd_.Configure(coding);
  frame_mbs_ = coding.mb_width() * coding.mb_height();
  raw_mb_bits_ = raw_macroblock_bits(s);
  const i32 divisor = coding.sps->vui.max_bytes_per_pic_denom;
  // 8160 macroblocks of 384 bytes with a divisor of 2 allow 1,566,720 bytes. Widened to 64 bits
  // before the product.
  max_picture_bytes_ = divisor ? i64{raw_mb_bits_ / 8} * frame_mbs_ / divisor : 0;
  picture_open_ = false;
}

void RateControl::OpenPicture(EncFrameContext& c) {
  record_ = {};
  record_.type = c.type;
  record_.frame_kind = c.source_mode;
  record_.pyramid_level = c.frame ? c.frame->info.level : 0;
  record_.flags = static_cast<i32>(c.flags);
  // A frame's display number is halved, a field's is taken whole: 10 becomes 5 for a frame and
  // stays 10 for a field.
  record_.number = static_cast<i32>(c.flags & kPicFrame ? c.display_number >> 1 : c.display_number);
  record_.coding_number = static_cast<i32>(c.coding_number);
  record_.duration = c.duration;
  // At a GOP start since the one before; for the first picture that is whatever the host says.
  record_.gop_time = std::min(c.cpb_removal_delay, INT32_MAX - c.duration);
  // Can't overflow, since gop_time was capped at INT32_MAX less the duration.
  record_.next_gop_time = record_.gop_time + c.duration;
  record_.grain_percent = c.grain_estimate;
  picture_open_ = true;
}

i32 RateControl::gop_length() const {
  return settings().MaxIntraPeriod < 1 ? kOpenGopLength : settings().MaxIntraPeriod;
}

void RateControl::set_target_sizes(double bits_per_tick, i32 gop_length, double cpb_size) {
  const double a = bits_per_tick;
  const double i = std::max(std::clamp(gop_length, 2, 12) * a + 0.5, 0.15 * cpb_size);
  const double p = std::max(std::clamp(gop_length - 2, 2, 6) * a + 0.5, 0.1 * cpb_size);
  const double sizes[5] = {i, p, std::max(1.5 * a, 0.4 * p + 0.5), std::max(1.5 * a, 0.7 * p + 0.5), p};
  for (int t = 0; t < 5; ++t) target_sizes_[t] = static_cast<i32>(std::min(sizes[t], 2147483647.0));
}

int RateControl::InitMbStats(RcMbStats& slice) const {
  slice = {};
  return record_.qp;
}

// Adds to what is there, and OpenPicture doesn't clear it: without ResetMbStats before another
// coding, the slices would count twice.
void RateControl::AddMbStats(const RcMbStats& slice) {
  stats_.residual_bits += slice.residual_bits;
  stats_.header_bits += slice.header_bits;
  stats_.intra_mbs += slice.intra_mbs;
  stats_.coded_mbs += slice.coded_mbs;
  stats_.uncoded_mbs += slice.uncoded_mbs;
  stats_.qp_sum += slice.qp_sum;
}

i32 RateControl::mean_mb_qp() const {
  const i32 mbs = std::max(picture_mbs(), 1);
  // Half the count is added first to round: 100 macroblocks with a sum of 2650 give 2700 / 100 =
  // 27.
  return std::clamp((mbs / 2 + stats_.qp_sum) / mbs, 0, kMaxQp);
}

RateControl::SizeCheck RateControl::CheckPictureSize(const EncFrameContext& c, i64 access_unit_bits,
                                                     i64 slice_bits) {
  const EncSettings& s = settings();
  SizeCheck check;
  // `over` ends up as the largest excess over the limits that are set, each measured against its
  // own size: all slices, the largest slice, the access unit.
  if (max_picture_bytes_) check.over = std::max<i64>(slice_bits - 8 * max_picture_bytes_, 0);
  if (s.MaxSliceSize > 0) check.over = std::max<i64>(check.over, c.largest_slice_bits - s.MaxSliceSize);
  const i32 most = s.MaxFrameSize[record_.type], least = s.MinFrameSize[record_.type];
  if (most > 0) check.over = std::max(check.over, access_unit_bits - most);
  // Negative only while no limit is broken: 42,000 bits with a minimum of 50,000 give -8000.
  if (least > 0 && check.over == 0) check.over = std::min<i64>(access_unit_bits - least, 0);
  return check;
}

int RateControl::qp_step(i64 bits, i64 over, double bits_per_qp) {
  if (over >= bits) return 0;
  // Losing 300,000 of 1,000,000 bits takes 1.96 steps at 1.2 a step; 0.9 is added and the fraction
  // cut, which gives 2. At 1.12 it is 4.
  return static_cast<int>(std::log(double(bits) / double(bits - over)) / std::log(bits_per_qp) + 0.9);
}

int RateControl::AdjustRecodeQp(const EncFrameContext& c, const SizeCheck& check, i64 slice_bits, i32,
                                bool may_lower, i64& pad_bits) {
  const bool live = settings().LiveMode;
  if (check.over > 0) {
    const int step = std::max(qp_step(slice_bits, check.over, live ? kLiveBitsPerQp : kBitsPerQp), 2);
    // The largest QP is tried itself before kBeyondMaxQp reports that nothing is left.
    return c.qp < kMaxQp ? std::min(c.qp + step, kMaxQp) : kBeyondMaxQp;
  }
  if (check.over == 0) return c.qp;
  if (c.qp > 0 && may_lower && !live) return c.qp - 1;
  // Padding adds up over the codings of a picture, as pad_bits comes in with what was planned
  // before.
  pad_bits += filler_bits_for(-check.over);
  return c.qp;
}

void RateControl::EndPicture(const EncFrameContext*, i64 access_unit_bits, bool) {
  record_.residual_bits = stats_.residual_bits;
  record_.header_bits = stats_.header_bits;
  // What the macroblock sums don't cover; clamped, so a total below them counts as 0.
  const i64 other = access_unit_bits - stats_.residual_bits - stats_.header_bits;
  record_.other_bits = static_cast<i32>(std::clamp<i64>(other, 0, 0x7fffffff));
  record_.intra_mbs = stats_.intra_mbs;
  record_.coded_mbs = stats_.coded_mbs;
  record_.uncoded_mbs = stats_.uncoded_mbs;
}

void RateControl::EndForeignInput() {
  picture_open_ = false;
  if (hrd_.GetUnderflowBits() > 0 || hrd_.GetFillerBits() > 0) hrd_.Reset();
}

void RateControl::AddSpentBits(i64 bits) {
  spent_bits_ += double(bits);
  hrd_.AddBits(bits);
}

i32 RateControl::GetInitialCpbRemovalDelay(const EncFrameContext& c) const {
  return follows_buffer_ ? hrd_.CalcInitialCpbRemovalDelay(c.cpb_removal_delay) : kUnmodelledDelay;
}

i32 RateControl::GetInitialCpbRemovalDelayOffset(const EncFrameContext& c) const {
  return follows_buffer_ ? hrd_.CalcInitialCpbRemovalDelayOffset(c.cpb_removal_delay) : 0;
}

void RateControl::GetVbvFullness(i32& before, i32& after) const {
  if (follows_buffer_)
    hrd_.GetVbvFullness(before, after, settings().CpbFullnessUnits);
  else
    before = after = settings().CpbFullness;
}

int ConstQ_RC::BeginPicture(EncFrameContext& context, bool) {
  OpenPicture(context);
  const EncSettings& s = settings();
  return record_.qp = record_.type == kPictureI ? s.QuantI : record_.type == kPictureB ? s.QuantB : s.QuantP;
}

// `history` is passed by value, but its references write through to the caller; last_attempt alone
// is a copy.
bool must_code_again(RateControl& controller, EncFrameContext& c, i64 bits, RecodeHistory history) {
  RateControl::SizeCheck check = controller.CheckPictureSize(c, bits, c.slice_bits);
  const auto pad = [&](i64 pad_bits) {
    // Books just the difference, so padding that replaces earlier padding isn't counted twice:
    // from 800 to 1200 adds 400.
    c.accounted_bits += pad_bits - history.pad_bits;
    history.pad_bits = pad_bits;
  };
  if (check.over > 0 && history.pad_bits > 0) {  // planned padding goes before picture quality
    // 100 bits too many take 104 from the padding, in whole bytes; the check is then repeated with
    // the smaller total.
    const i64 fewer = std::min(history.pad_bits, round_up_to_bytes(check.over));
    pad(history.pad_bits - fewer);
    check = controller.CheckPictureSize(c, bits - fewer, c.slice_bits);
  }
  const i32 previous_filler = std::exchange(history.previous_filler, check.filler);
  if (check.over == 0 && check.filler == 0) return false;

  const bool last = history.last_attempt || c.emergency;
  if (check.over > 0 && last) return false;
  i64 pad_bits = history.pad_bits;
  // On the last attempt the QP may not fall, so the base strategy makes up a shortage with
  // padding.
  const int qp = controller.AdjustRecodeQp(c, check, c.slice_bits, previous_filler,
                                           history.may_lower_qp && !last, pad_bits);
  pad(pad_bits);
  if (qp == c.qp) return false;
  // Keeps the QP from swinging between too large and too small without end.
  if (qp > c.qp) history.may_lower_qp = false;
  if (const int possible = std::min(qp, kMaxQp); possible != c.qp) {
    c.qp = possible;
    return true;
  }
  const bool has_finer_mbs =
      std::any_of(c.aq_map.begin(), c.aq_map.end(), [](int mb_qp) { return mb_qp < kMaxQp; });
  // At the largest QP one more coding is worth it if the map still holds finer macroblocks. The
  // flag is set either way, and Intra_RC::EndPicture reads it.
  if (!std::exchange(c.final_attempt, 1) && has_finer_mbs) return true;
  // Skipped macroblocks save the decoder's buffer; where none is at stake the picture stays as it is.
  if (c.type == kPictureI || !controller.IsHrdEnabled()) return false;
  // Ends the loop: on the next call `last` is true, and a picture still too large is accepted.
  c.emergency = 1;
  return true;
}

}  // namespace h264
