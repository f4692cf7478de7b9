// The encoder behind an instance: settings, one session at a time, and the encoding loop.
#pragma once

#include <cstdio>

#include "h264outvideo/h264outvideo.h"
#include "records/coded_unit.h"
#include "records/source_frame.h"
#include "runtime/cpu.h"
#include "runtime/host.h"
#include "settings/coding_context.h"
#include "settings/settings_file.h"

namespace h264 {

// Where coded units and previews go.
class IVideoCallback {
 public:
  virtual ~IVideoCallback() = default;
  virtual int DeliverAccessUnit(CodedUnitInfo& unit) = 0;         // 0 written, 1 refused
  virtual int DeliverPreview(const PreviewRequest& request) = 0;  // 0, or -1

  DecodedPictureHook preview_hook = nullptr;  // sees the frames of compressed input
};

enum class EncoderState : int { Constructed = 0, Ready = 1, Closed = 2 };

// All that the encoder is set up with.
struct SettingsCopy {
  EncSettings settings;
  PictureFormat format;
  SettingsLinks links;
};

class EncodingSession;
class SettingsState;

// One host thread calls these, one at a time.
class CVideoEncoderAVC {
 public:
  // Throws std::bad_alloc.
  explicit CVideoEncoderAVC(const PrinterTable& printers);
  ~CVideoEncoderAVC();

  EncoderState GetState() const { return state_; }

  void GetDefaultSettings(EncSettings& settings, PictureFormat& format) const;
  // Both correct the records in place; 0, or -1 when they can't be used.
  int SetSettings(EncSettings& settings, PictureFormat& format, const SettingsLinks& links);
  int UpdateSettings(EncSettings& settings, PictureFormat& format);
  bool HasBegun() const;  // the session: it has taken a frame
  // Whether the level, and a session that has begun, can go over to their rates. Says why when they can't.
  bool CanReachRate(EncSettings settings, const PictureFormat& format) const;
  SettingsCopy GetSettings() const;       // in force
  SettingsCopy GetAskedSettings() const;  // for an update and for the next session
  // The settings-information block that goes with them.
  HostVector<u8> GetConfigData() const;
  void SetConfigData(HostVector<u8> block);

  // 0; 2 when memory ran out; another value when a part couldn't start. Close after a failure.
  int Init(IVideoCallback* callback, i64 first_time);
  int Start(i64 first_time);  // a new sequence in the same session, after Finish
  void Finish();              // drops what waits for its turn, delivers what is being coded
  void WriteEndOfStream();
  int Close();  // 0, or 2 when the stream lacks a picture

  int PutFrame(const FrameDescriptor& frame);  // 0, 4 not ready, or the input queue's refusal
  void Flush();                                // returns when everything has been delivered
  // Compressed input, while no picture is in the queue. False comes after an error line: there is no
  // decoder module, or input was dropped. Extracted user data goes with the frame's PutFrame.
  bool OpenCompressed(ReencodeMode mode);
  bool PutCompressed(const FrameDescriptor& frame, ReencodeMode mode);
  bool DrainCompressed();
  void ResetQueue();
  // Writes the parameter sets: 0, -1 no memory, -2 no buffer, 2 too small. `size` takes the bytes needed.
  int GetParameterSets(u8* buffer, i32& size);
  void AdvanceParameterSetIds();

  void GetStatistics(EncoderStatistics& out) const;  // times in milliseconds

  // ---- No exported function reaches these, nor what they alone call ----

  // Settings as text: 0, or -1 for a file or an entry that can't be used.
  int ReadSettingsFile(const char* name, const SettingsRecords& records) const;
  int ReadSettingsArgs(const char* const* arguments, const SettingsRecords& records) const;
  int WriteSettingsFile(const char* name, const SettingsRecords& records) const;
  // Corrects the record once. 0, or -3 when another check would still change it.
  int CheckSettings(EncSettings& settings, const PictureFormat& format) const;
  // Trades speed for quality as settings.PerformanceLevel says (0 fastest, 15). 1: switched off, nothing
  // done.
  int ApplyPerformanceLevel(EncSettings& settings, const PictureFormat& format) const;
  // A summary, or one line of progress when the settings say so. 1: no file.
  int PrintSummary(std::FILE* file) const;

 private:
  const PrinterTable printers_;
  const CExtAllacator allocator_;
  EncoderState state_ = EncoderState::Constructed;
  HostPtr<SettingsState> settings_;
  HostPtr<EncodingSession> session_;
  EncoderStatistics last_statistics_;  // of the session that was closed
};

}  // namespace h264
