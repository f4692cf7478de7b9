/*
 * Keeps the settings and at most one encoding session, and passes the host's calls on to them. The
 * settings object lives as long as the encoder, while a session lasts from Init to Close and works
 * on those same settings. Records from the host are corrected before they are stored; during a
 * session an update is scheduled for a coming frame instead of replacing them at once. Frames are
 * accepted only after Init has succeeded, whereas most other calls without a session do nothing or
 * return a fixed answer. Statistics outlive the session in a copy that Close takes.
 */
#include "api/encoder.h"

#include <cstring>

#include "api/encoding_session.h"
#include "api/quality.h"
#include "api/settings_state.h"
#include "settings/levels.h"
#include "settings/sanitise.h"
#include "syntax/headers/parameter_sets.h"

namespace h264 {
namespace {

// 0: the settings don't tell.
double frame_rate(const EncSettings& s) {
  // A plain quotient: 30000 over 1001 gives 29.97. The test also keeps a zero divisor out.
  return s.NumUnitsInTick > 0 ? double(s.TimeScale) / s.NumUnitsInTick : 0;
}

}  // namespace

CVideoEncoderAVC::CVideoEncoderAVC(const PrinterTable& printers)
    : printers_(printers),
      allocator_(printers.allocator()),
      settings_(make_host<SettingsState>(allocator_, allocator_)) {
  // Stores the defaults at once, so that GetSettings and GetParameterSets have a full record
  // before the host sets anything.
  EncSettings settings{};
  PictureFormat format;
  GetDefaultSettings(settings, format);
  settings_->Set(settings, format, {});
}

CVideoEncoderAVC::~CVideoEncoderAVC() { Close(); }

void CVideoEncoderAVC::GetDefaultSettings(EncSettings& settings, PictureFormat& format) const {
  set_default_settings(&settings, &format);
}

int CVideoEncoderAVC::ReadSettingsFile(const char* name, const SettingsRecords& records) const {
  return read_settings_file(name, records);
}

int CVideoEncoderAVC::ReadSettingsArgs(const char* const* arguments, const SettingsRecords& records) const {
  return read_settings_args(arguments, records);
}

int CVideoEncoderAVC::WriteSettingsFile(const char* name, const SettingsRecords& records) const {
  return write_settings_file(name, records);
}

int CVideoEncoderAVC::CheckSettings(EncSettings& settings, const PictureFormat& format) const {
  validate_settings(&settings, &format);
  return check_settings_copy(&settings, &format);
}

int CVideoEncoderAVC::SetSettings(EncSettings& settings, PictureFormat& format, const SettingsLinks& links) {
  // On failure the stored settings stay as they were, though the caller's records may already have
  // been corrected.
  if (!prepare_settings(settings, format)) return -1;
  // Comes after the correction, so that the name matches the `CpuOpt` that is stored.
  std::strcpy(settings.SimdTierName, simd_tier_name(settings.CpuOpt));
  settings_->Set(settings, format, links);
  return 0;
}

int CVideoEncoderAVC::UpdateSettings(EncSettings& settings, PictureFormat& format) {
  if (!prepare_settings(settings, format)) return -1;
  if (session_) {
    // The session may still be coding earlier frames, so the change is tied to the next frame
    // rather than made at once.
    settings_->Schedule(settings, session_->NextFrame(), session_->LastIdrFrame());
    session_->ChangeConversion(settings, derive_stream_params(settings, format, 0).sps);
  } else {
    // Only the settings are replaced. The caller's format served the check; the stored format and
    // links stay.
    const SettingsCopy old = GetSettings();
    settings_->Set(settings, old.format, old.links);
  }
  return 0;
}

bool CVideoEncoderAVC::HasBegun() const { return session_ && session_->HasBegun(); }

bool CVideoEncoderAVC::CanReachRate(EncSettings settings, const PictureFormat& format) const {
  // Read before the correction, which may lower the rate to what the level permits. The comparison
  // below detects just that, and since `settings` is a copy, the caller's record isn't touched.
  const double asked = frame_rate(settings);
  if (!prepare_settings(settings, format)) return false;
  if (frame_rate(settings) < asked) {
    const i32 size = frame_size_in_mbs(format.Width, format.Height, settings.InterlaceMode == 0);
    // The integer division cuts the limit to hundredths: 245760 macroblocks per second at 8160 per
    // frame give 3011, printed as 30.11.
    printers_.err_printf(
        "H.264/AVC Error: the frame rate can't rise to %.2f: the instance's level allows %.2f at this size.",
        asked, i64{100} * level_max_mbps(settings.Level) / size / 100.0);
    return false;
  }
  // The limit on the constant bit rate applies only once the session has taken a frame.
  if (!HasBegun()) return true;
  const i32 highest = settings_->HighestRate(settings, session_->LastIdrFrame());
  if (settings.HssRate <= highest) return true;
  printers_.err_printf(
      "H.264/AVC Error: the constant bit rate can't rise above %d in this session: its buffer has to grow "
      "with it, and the level allows no larger one.",
      highest);
  return false;
}

SettingsCopy CVideoEncoderAVC::GetSettings() const {
  SettingsCopy copy;
  settings_->Get(copy.settings, copy.format, copy.links);
  return copy;
}

SettingsCopy CVideoEncoderAVC::GetAskedSettings() const {
  SettingsCopy copy = GetSettings();
  // Only the settings are the requested ones; format and links are still those in force.
  copy.settings = settings_->Asked();
  return copy;
}

HostVector<u8> CVideoEncoderAVC::GetConfigData() const { return settings_->AskedConfig(); }

void CVideoEncoderAVC::SetConfigData(HostVector<u8> block) { settings_->SetConfigData(std::move(block)); }

int CVideoEncoderAVC::Init(IVideoCallback* callback, i64 first_time) {
  last_statistics_ = {};
  try {
    session_ = make_host<EncodingSession>(allocator_, *settings_, printers_, allocator_);
    // A failed start leaves the session in place and doesn't set Ready, so Close has to clear it
    // away.
    if (const int result = session_->Init(callback, first_time)) return result;
  } catch (const std::bad_alloc&) {
    return 2;
  }
  state_ = EncoderState::Ready;
  return 0;
}

int CVideoEncoderAVC::Start(i64 first_time) { return session_ ? session_->Start(first_time) : 1; }

void CVideoEncoderAVC::Finish() {
  if (session_) session_->Finish();
}

void CVideoEncoderAVC::WriteEndOfStream() {
  if (session_) session_->WriteEndOfStream();
}

int CVideoEncoderAVC::Close() {
  // Loss and statistics are read while the session exists. It is destroyed before the settings are
  // released, because it was built on a reference to them. A second call finds no session, returns
  // 0 and keeps the saved statistics.
  const bool incomplete = session_ && session_->HasLostPicture();
  if (session_) last_statistics_ = session_->GetStatistics();
  session_.reset();
  settings_->Release();
  state_ = EncoderState::Closed;
  return incomplete ? 2 : 0;
}

int CVideoEncoderAVC::PutFrame(const FrameDescriptor& frame) {
  // Ready is set only with a session in place and Close withdraws both, so the pointer needs no
  // test of its own.
  return state_ == EncoderState::Ready ? session_->PutFrame(frame) : 4;
}

bool CVideoEncoderAVC::OpenCompressed(ReencodeMode mode) {
  return session_ && session_->OpenCompressed(mode);
}

bool CVideoEncoderAVC::PutCompressed(const FrameDescriptor& frame, ReencodeMode mode) {
  return session_ && session_->PutCompressed(frame, mode);
}

// Without a session there is nothing to drain, which counts as success, unlike in the two calls
// above.
bool CVideoEncoderAVC::DrainCompressed() { return !session_ || session_->DrainCompressed(); }

void CVideoEncoderAVC::Flush() {
  if (session_) session_->Flush();
}

void CVideoEncoderAVC::ResetQueue() {
  if (session_) session_->ResetQueue();
}

int CVideoEncoderAVC::GetParameterSets(u8* buffer, i32& size) {
  constexpr size_t kFirstBytes = 1000;  // the writers grow
  // `size` is both input and output, so the capacity is saved before it is overwritten.
  const i32 capacity = size;
  const SettingsCopy current = GetSettings();
  const StreamParams params = derive_stream_params(current.settings, current.format);
  BitWriter scratch, out;
  if (!scratch.allocate(kFirstBytes, allocator_) || !out.allocate(kFirstBytes, allocator_)) {
    size = -1;
    return -1;
  }
  write_sps_nal(scratch, out, params.sps, 1);
  for (const PpsRecord& pps : params.pps) write_pps_nal(scratch, out, params.sps, pps, 1);
  const u8* bytes = out.bytes();
  if (out.failed()) {
    size = -1;
    return -1;
  }
  // Set before the buffer is examined, so a first call can ask for the size. If 45 bytes are
  // needed, a null buffer returns -2, a capacity of 40 returns 2 and one of 64 returns 0, each
  // with `size` 45.
  size = static_cast<i32>(out.bytes_written());
  if (!buffer) return -2;
  if (capacity < size) return 2;
  std::memcpy(buffer, bytes, size);
  return 0;
}

void CVideoEncoderAVC::AdvanceParameterSetIds() {
  settings_->AdvanceParameterSetIds();
  // A running session has to send the sets again under their new ids.
  if (session_) session_->RepeatParameterSets();
}

void CVideoEncoderAVC::GetStatistics(EncoderStatistics& out) const {
  if (session_)
    out = session_->GetStatistics();
  else
    out = last_statistics_;
}

int CVideoEncoderAVC::PrintSummary(std::FILE* file) const {
  if (!file) return 1;
  EncoderStatistics statistics;
  GetStatistics(statistics);
  print_encoding_summary(file, statistics, GetSettings().settings.PrintProgress, 0);
  return 0;
}

}  // namespace h264
