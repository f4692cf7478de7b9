// The way out: coded units with their records into the host's stream, previews into the host's frames.
#pragma once

#include <array>
#include <atomic>

#include "api/encoder.h"
#include "api/timestamps.h"

namespace h264 {

// What a session hands from its start to the delivery of every unit.
struct OutputSession {
  OutputStream* stream = nullptr;
  MultipassStream* multipass = nullptr;
  i32 display_delay = 0;    // fields, as the next one
  i64 last_reference = -2;  // PTS count of the last I or P frame: a new sequence goes on behind it
  u64 bytes_delivered = 0;
  i64 time_delivered = 0;  // how long they are shown, in 27 MHz units
  u32 stat_out_count = 0;  // bytes in the statistics buffer, written by rate control
};

class StdVideoCallback final : public IVideoCallback {
 public:
  StdVideoCallback(void* instance, const PrinterTable& printers, const CVideoEncoderAVC& encoder)
      : instance_(instance), printers_(printers), encoder_(encoder) {}

  // The session and what the links point to stay with the instance.
  void attach(const EncSettings& settings, const SettingsLinks& links, OutputSession& session) {
    settings_ = settings;
    links_ = links;
    session_ = &session;
    last_total_ms_ = last_pure_ms_ = 0;
    decoding_clock_ = {};
    time_shift_ = 0;
    ended_ = false;
  }

  // Nothing is written or accepted any more: the stream refused bytes, or the instance goes.
  void end() { ended_ = true; }
  bool ended() const { return ended_; }

  int DeliverAccessUnit(CodedUnitInfo& unit) override;
  int DeliverPreview(const PreviewRequest& request) override;

 private:
  void take_settings(const CodedUnitInfo& unit);
  template <class Record>
  void send(u32 id, Record& record) const;
  void send_parameter_set_records(CodedUnitInfo& unit) const;
  void send_picture_records(CodedUnitInfo& unit) const;
  void send_statistics();
  AuxTimestampInfo stamp(const CodedUnitInfo& unit);
  bool fill_preview(const PreviewRequest& request, PreviewFrame& frame) const;

  void* const instance_;
  const PrinterTable& printers_;
  const CVideoEncoderAVC& encoder_;
  EncSettings settings_{};  // as they are since the last sequence parameter set
  SettingsLinks links_;
  OutputSession* session_ = nullptr;
  u64 last_total_ms_ = 0, last_pure_ms_ = 0;
  DecodingClock decoding_clock_;
  i64 time_shift_ = 0;      // what changes of the frame rate have left
  i64 dts_correction_ = 0;  // of the last frame, for both its fields
  TimePair last_time_{};    // of the last picture
  std::atomic<bool> ended_{false};
};

// The four characters, for messages.
inline std::array<char, 5> fourcc_text(u32 code) {
  return {static_cast<char>(code), static_cast<char>(code >> 8), static_cast<char>(code >> 16),
          static_cast<char>(code >> 24)};
}

// Returns `size`, or 0 when the stream refused a buffer. A stream that asks for chunks of 0 bytes wants none.
i32 write_to_output_stream(OutputStream* stream, const u8* data, i32 size);

}  // namespace h264
