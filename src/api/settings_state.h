// The settings in force, what is derived from them, and changes that wait for their picture.
#pragma once

#include <mutex>

#include "runtime/cpu.h"
#include "settings/coding_context.h"
#include "settings/derive.h"
#include "settings/quality_monitor.h"

namespace h264 {

// The name of the best processor tier that `cpu_opt` allows here, such as "AVX2".
const char* simd_tier_name(i32 cpu_opt);

// A session can change between constant and variable bit rate, and to nothing else: otherwise the old mode
// stays, with its rates and its buffer. Returns whether it does.
bool keep_rate_mode(const EncSettings& from, EncSettings& to);

class SettingsState {
 public:
  explicit SettingsState(CExtAllacator allocator)
      : allocator_(allocator), asked_config_(allocator), config_(allocator), changes_(allocator) {
    coding_.alloc = allocator;
  }
  ~SettingsState() { Release(); }

  // ---- Host thread ----

  void Set(const EncSettings& settings, const PictureFormat& format, const SettingsLinks& links);
  void Get(EncSettings& settings, PictureFormat& format, SettingsLinks& links) const;  // those in force
  // What the host asked for last, as far as the session could take it. Its buffer may have had to grow since.
  const EncSettings& Asked() const { return asked_; }
  // Takes effect with the first picture at or after `frame` that can carry it: coding tools at once, what
  // stands in the parameter sets with an IDR picture. `last_idr`: the latest one that the input queue has
  // decided on; how far the encoder has come must make no difference.
  void Schedule(const EncSettings& settings, i64 frame, i64 last_idr);
  // The highest rate that such a change can ask for: the buffer of a constant rate has to grow with it.
  i32 HighestRate(EncSettings settings, i64 last_idr) const;
  // Describes the next change and session.
  const HostVector<u8>& AskedConfig() const { return asked_config_; }
  void SetConfigData(HostVector<u8> block) { asked_config_ = std::move(block); }
  // Between sequences, while nothing is in coding.
  void AdvanceParameterSetIds();
  // All frames have left, and frame numbers begin anew: the last change that waits holds from the next one
  // on.
  void EndSequence();

  // Derives everything and builds the tables of a session. Returns 0, or 2 when memory runs out.
  int Derive();
  void Release();

  // ---- Encoding thread ----

  // The coding tools for a picture, by the number of its frame in display order.
  void TakeCodingTools(i64 frame, EncSettings& tools);
  bool HasDueChange(i64 frame) const;
  // Takes over what is due, while no picture is in coding. True when the parameter sets are new.
  bool Adopt(i64 frame);

  const CodingContext& coding() const { return coding_; }
  CodingContext& coding() { return coding_; }
  const PpsList& pps() const { return params_.pps; }
  const EncSettings& settings() const { return current_; }
  PsnrMonitorChannel& monitor() { return monitor_; }

 private:
  void DeriveParams();
  void ChooseKernels();
  void TakeConfigData(HostVector<u8> block);

  const CExtAllacator allocator_;
  EncSettings asked_{};  // the host thread's, like its description
  HostVector<u8> asked_config_;
  EncSettings current_{};
  PictureFormat format_;
  SettingsLinks links_;
  StreamParams params_;
  CodingContext coding_;
  HostVector<u8> config_;  // describes the settings in force
  i32 sequence_ = 0;       // restarts of the stream so far
  PsnrMonitorChannel monitor_;

  struct Change {
    i64 from;  // the frame
    bool tools_taken;
    EncSettings settings;
    HostVector<u8> config;
  };
  const EncSettings& Latest() const;
  double SecondsAhead(i64 last_idr) const;
  size_t CountDue(i64 frame) const;

  mutable std::mutex mutex_;    // guards the changes, and current_ against a host that reads it
  HostVector<Change> changes_;  // by their frames: a host may be far ahead of the encoder
  i32 fastest_rate_ = 0;        // of the constant rates that were in force
  i64 latest_from_ = 0;         // the frame of the latest change
  double seconds_before_ = 0;   // how far ahead the stream may have been when it came
  double seconds_left_ = 0;     // the same when current_ came into force, until its first picture
  EncSettings tools_{};         // current_ with the coding tools of later changes
};

}  // namespace h264
