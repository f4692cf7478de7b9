#include "api/settings_state.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <utility>

#include "analysis/denoise.h"
#include "analysis/mv_cost.h"
#include "kernels/intra_pred.h"
#include "ratecontrol/hrd_state.h"
#include "settings/levels.h"
#include "settings/performance.h"
#include "transform/tq.h"

namespace h264 {
namespace {

constexpr int kMaxMvComponent = 8191;

// What a picture can take over by itself: search and decision effort, candidates, the deblocking filter,
// masking, conversion. Words that stand in the parameter sets are left out.
void copy_tools(const EncSettings& from, EncSettings& to) {
  using S = EncSettings;
  copy_members(from, to, &S::MaskingStrengthLuma, &S::MaskingExtra);
  copy_members(from, to, &S::SubPelMode, &S::SubBlockMode);
  copy_members(from, to, &S::WpAllReferences, &S::AdaptiveStrength);
  copy_members(from, to, &S::RDOMode, &S::Lambda);
  for (i32 S::*member : {&S::SearchMode, &S::ConstrainedME, &S::VideoFullRange, &S::PixelRangeConversion,
                         &S::DeinterlaceSource})
    to.*member = from.*member;
}

// Everything but the permission word of the SEI messages, which is derived.
bool differs(EncSettings a, const EncSettings& b) {
  a.SeiMask = b.SeiMask;
  return std::memcmp(&a, &b, sizeof a) != 0;
}

// Weight of a bit against squared error, in 1/16.
void fill_rd_lambda(i32 lambda[52], int bit_depth) {
  for (int qp = 0; qp < 52; ++qp) {
    const double step = qp < 12 ? 100 : std::round(100 * std::exp2((qp - 12) / 3.0));
    lambda[qp] = static_cast<i32>(step * 16 * (bit_depth == 8 ? 68 : 680) / 10000);
  }
}

CpuInfo allowed_cpu(i32 cpu_opt) { return query_cpu_info(SimdLevelMask[std::clamp(cpu_opt, 0, 9)]); }

bool fills_buffer_steadily(const EncSettings& s) { return s.rate_mode() == RateMode::Cbr && s.HrdMaintain; }

bool asks_for_same_buffer(const EncSettings& a, const EncSettings& b) {
  return a.RCMode == b.RCMode && a.HssRate == b.HssRate && a.CpbSize == b.CpbSize;
}

// A buffer size of our own making is told in these steps: the host's scale could round it down.
constexpr i32 kFinestCpbScale = 1;
constexpr i64 kCpbUnit = 1 << (kCpbSizeShift + kFinestCpbScale);  // bits

i64 largest_buffer(const EncSettings& s) {
  const i32 level = s.Level == kAutomaticLevel ? kMaxLevel : s.Level;
  return level_max_cpb(s.WriteVclHRD, profile_factor_index(s.Profile), level) & -kCpbUnit;
}

// The longest time from the last bit of a picture to the removal of the next one.
double seconds_ahead(const EncSettings& s) {
  if (!s.HrdMaintain || s.HssRate <= 0) return 0;
  if (fills_buffer_steadily(s)) return double(std::max<i64>(s.CpbSize - kSafetyBits, 0)) / s.HssRate;
  // A variable rate may pause while that picture lasts: three frames at most (frame tripling).
  return double(s.CpbSize) / s.HssRate + 3.0 * s.NumUnitsInTick / s.TimeScale;
}

// A constant-rate stream can't pause: a buffer that holds fewer seconds than the stream is `ahead` would
// overflow. So it grows with the rate. When the rate falls, it takes no more seconds than the level can hold
// at `fastest`, the highest rate so far: the way back stays open.
void keep_buffer_length(double ahead, i32 fastest, EncSettings& to) {
  if (!fills_buffer_steadily(to)) return;
  i64 size = to.CpbSize;
  if (to.HssRate < fastest) size = std::min(size, (largest_buffer(to) * to.HssRate / fastest) & -kCpbUnit);
  size = std::max(size, kCpbUnit * static_cast<i64>(std::ceil(ahead * to.HssRate / kCpbUnit)));
  if (size == to.CpbSize) return;
  to.CpbSize = static_cast<i32>(std::min<i64>(size, INT32_MAX));
  to.CpbSizeScale = kFinestCpbScale;
}

}  // namespace

const char* simd_tier_name(i32 cpu_opt) {
  const CpuInfo info = allowed_cpu(cpu_opt);
  static constexpr struct {
    u32 flag;
    const char* name;
  } kNames[] = {{CPU_AVX2, "AVX2"},   {CPU_AVX, "AVX"},   {CPU_SSE41_TIER, "SSE4.1"},
                {CPU_SSSE3, "SSSE3"}, {CPU_SSE3, "SSE3"}, {CPU_SSE2, "SSE2"},
                {CPU_SSE, "SSE"},     {CPU_MMX, "MMX"},   {CPU_MMXEXT, "AMD MMX+"}};
  for (const auto& n : kNames)
    if (info.flags & n.flag) return n.name;
  return "Plain-C";
}

bool keep_rate_mode(const EncSettings& from, EncSettings& to) {
  const auto adaptive = [](RateMode mode) { return mode == RateMode::Vbr || mode == RateMode::Cbr; };
  if (to.RCMode == from.RCMode || (adaptive(to.rate_mode()) && adaptive(from.rate_mode()))) return false;
  to.RCMode = from.RCMode;
  to.CpbSizeScale = from.CpbSizeScale;
  copy_members(from, to, &EncSettings::AvgBitrate, &EncSettings::HrdMaintain);
  return true;
}

void SettingsState::Set(const EncSettings& settings, const PictureFormat& format,
                        const SettingsLinks& links) {
  const std::lock_guard lock(mutex_);
  asked_ = current_ = tools_ = settings;
  format_ = format;
  links_ = links;
  changes_.clear();
  sequence_ = 0;
  fastest_rate_ = 0;
  latest_from_ = 0;
  seconds_before_ = seconds_left_ = 0;
}

void SettingsState::Get(EncSettings& settings, PictureFormat& format, SettingsLinks& links) const {
  const std::lock_guard lock(mutex_);
  settings = current_;
  format = format_;
  links = links_;
}

// Whether the change before is in force by now depends on the encoder's speed: it counts either way.
const EncSettings& SettingsState::Latest() const {
  return changes_.empty() ? current_ : changes_.back().settings;
}

// Until an IDR picture takes the latest change, the stream may stay as far ahead as it was: the next change
// replaces it. Only a variable rate uses a lead up.
double SettingsState::SecondsAhead(i64 last_idr) const {
  const double latest = seconds_ahead(Latest());
  const bool used_up = last_idr >= latest_from_ && !fills_buffer_steadily(Latest());
  return used_up ? latest : std::max(latest, seconds_before_);
}

i32 SettingsState::HighestRate(EncSettings settings, i64 last_idr) const {
  const std::lock_guard lock(mutex_);
  const EncSettings& before = Latest();
  if (keep_rate_mode(before, settings)) return INT32_MAX;
  const double seconds = SecondsAhead(last_idr);
  if (!fills_buffer_steadily(settings) || seconds == 0) return INT32_MAX;
  const double least = fills_buffer_steadily(before) ? before.HssRate : 0;
  return static_cast<i32>(std::clamp<double>(double(largest_buffer(settings)) / seconds, least, INT32_MAX));
}

void SettingsState::Schedule(const EncSettings& settings, i64 frame, i64 last_idr) {
  Change change{frame, false, settings, asked_config_};
  const std::lock_guard lock(mutex_);
  changes_.reserve(changes_.size() + 1);  // what finds no memory changes nothing
  const EncSettings asked_before = std::exchange(asked_, settings);
  keep_rate_mode(asked_before, asked_);
  seconds_before_ = SecondsAhead(last_idr);
  latest_from_ = frame;
  const EncSettings& before = Latest();
  keep_rate_mode(before, change.settings);
  if (asks_for_same_buffer(asked_before, asked_)) {
    change.settings.CpbSize = before.CpbSize;  // which may have grown
    change.settings.CpbSizeScale = before.CpbSizeScale;
  }
  if (fills_buffer_steadily(before)) fastest_rate_ = std::max(fastest_rate_, before.HssRate);
  keep_buffer_length(seconds_ahead(before), fastest_rate_, change.settings);
  if (!changes_.empty() && changes_.back().from == frame) changes_.pop_back();
  changes_.push_back(std::move(change));
}

void SettingsState::TakeConfigData(HostVector<u8> block) {
  config_ = std::move(block);
  coding_.settings_info = config_.data();
  coding_.settings_info_size = static_cast<i32>(config_.size());
}

void SettingsState::AdvanceParameterSetIds() {
  ++sequence_;
  DeriveParams();
}

void SettingsState::EndSequence() {
  const std::lock_guard lock(mutex_);
  latest_from_ = 0;
  if (changes_.empty()) {
    seconds_before_ = seconds_left_;
    return;
  }
  changes_.erase(changes_.begin(), changes_.end() - 1);
  changes_[0].from = std::numeric_limits<i64>::min();
}

void SettingsState::DeriveParams() {
  params_ = derive_stream_params(current_, format_, sequence_);
  current_.SeiMask = tools_.SeiMask = params_.sei_mask;
}

int SettingsState::Derive() {
  Release();
  DeriveParams();
  CodingContext& c = coding_;
  c.settings = &current_;
  c.links = &links_;
  c.format = &format_;
  c.sps = &params_.sps;
  c.aux = &params_.aux;
  c.luma = &params_.luma;
  c.chroma = &params_.chroma;
  c.mb_map = &params_.mb_map;
  c.bit_depth = params_.sps.bit_depth_luma_minus8 + 8;
  TakeConfigData(asked_config_);
  if (init_me_tables(c.mv_cost, *c.luma, kMaxMvComponent, current_.SearchMode, allocator_) != 0) return 2;
  fill_rd_lambda(c.rd_lambda, c.bit_depth);
  build_denoise_thresholds(c.denoise_threshold[0], current_.DenoiseStrengthY, c.bit_depth);
  build_denoise_thresholds(c.denoise_threshold[1], current_.DenoiseStrengthC, c.bit_depth);
  c.monitor_open = monitor_.open(format_, current_.InterlaceMode != 0);
  if (c.monitor_open) current_.CalcQuality = tools_.CalcQuality |= 1;
  const i32 rows = params_.mb_map.height >> params_.sps.field_pictures;
  c.refresh = {};
  if (current_.AIRMode == 4) {
    c.refresh.split = current_.AirSplitFrequency ? current_.AirSplitFrequency : rows < 45 ? 4 : 6;
    c.refresh.width = 1;
  } else {
    c.refresh.width = current_.AIRMode * (rows < 45 ? 1 : 2);
  }
  ChooseKernels();
  return 0;
}

void SettingsState::ChooseKernels() {
  CodingContext& c = coding_;
  c.tier = simd_tier(allowed_cpu(current_.CpuOpt));
  c.kernels8 = c.deep() ? nullptr : &kernel_table<u8>(c.tier, 8);
  c.kernels16 = c.deep() ? &kernel_table<u16>(c.tier, c.bit_depth) : nullptr;
  c.intra8 = c.deep() ? nullptr : &kernel_table_intra<u8>(c.tier, 8);
  c.intra16 = c.deep() ? &kernel_table_intra<u16>(c.tier, c.bit_depth) : nullptr;
  c.tq8 = c.deep() ? nullptr : &kernel_table_tq<u8>(c.tier, 8);
  c.tq16 = c.deep() ? &kernel_table_tq<u16>(c.tier, c.bit_depth) : nullptr;
}

void SettingsState::Release() {
  monitor_.close();
  coding_.monitor_open = false;
  free_me_tables(coding_.mv_cost, allocator_);
}

void SettingsState::TakeCodingTools(i64 frame, EncSettings& tools) {
  const std::lock_guard lock(mutex_);
  seconds_left_ = 0;
  if (const size_t due = CountDue(frame)) {
    changes_.erase(changes_.begin(), changes_.begin() + (due - 1));  // the last one replaces them
    if (!std::exchange(changes_[0].tools_taken, true)) copy_tools(changes_[0].settings, tools_);
  }
  tools = tools_;
}

size_t SettingsState::CountDue(i64 frame) const {
  size_t due = 0;
  while (due < changes_.size() && changes_[due].from <= frame) ++due;
  return due;
}

bool SettingsState::HasDueChange(i64 frame) const {
  const std::lock_guard lock(mutex_);
  return CountDue(frame) > 0;
}

bool SettingsState::Adopt(i64 frame) {
  const std::lock_guard lock(mutex_);
  const size_t due = CountDue(frame);
  if (due == 0) return false;
  EncSettings next = changes_[due - 1].settings;
  // The change that it was scheduled behind may never have come into force.
  seconds_left_ = std::max(seconds_left_, seconds_ahead(current_));
  keep_buffer_length(seconds_left_, 0, next);
  TakeConfigData(std::move(changes_[due - 1].config));
  changes_.erase(changes_.begin(), changes_.begin() + due);
  if (!differs(next, current_)) return false;
  current_ = tools_ = next;
  if (coding_.monitor_open) current_.CalcQuality = tools_.CalcQuality |= 1;
  DeriveParams();
  return true;
}

}  // namespace h264
