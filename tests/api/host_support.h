// A small host: codes generated clips through the exported functions and keeps all that arrives.
#pragma once

#include <cstring>
#include <deque>
#include <string>
#include <utility>
#include <vector>

#include "h264outvideo/h264outvideo.h"

namespace test_host {

using Bytes = std::vector<uint8_t>;

// A moving picture: shapes and texture over a gradient, different in every frame.
struct Clip {
  int width = 128, height = 96;
  int depth = 8;
  bool wide_chroma = false;  // 4:2:2
  bool fades = false;        // to black and back
  double rate = 25;

  Bytes frame(int number) const;
  uint32_t fourcc() const;
  int stride() const { return width * (depth > 8 ? 2 : 1); }
};

using Fields = std::vector<std::pair<const char*, double>>;

// Defaults of a preset for the clip at constant quantiser, without buffering, with changes. Fails the test
// when the check corrects or refuses them: it would prove something else.
OutVideoSettings make_settings(int preset, const Clip& clip, const Fields& changes);
// The preset's defaults as they are; the clip has to be one of its formats.
OutVideoSettings preset_settings(int preset, const Clip& clip);
void set_field(OutVideoSettings& settings, const char* name, double value);
// The names of the fields that differ.
std::string changed_fields(const OutVideoSettings& a, const OutVideoSettings& b);

constexpr uint32_t kUnitBytes = 0;  // stands for the unit's bytes among its records

struct AuxRecord {
  uint32_t id;
  Bytes data;
};
struct Unit {
  std::vector<AuxRecord> records;
  Bytes bytes;
  const AuxRecord* find(uint32_t id) const;
  std::vector<uint32_t> ids() const;  // in the order in which they came
  template <class Record>
  Record get(uint32_t id) const {  // zeroes when it is missing or has another size
    Record record{};
    const AuxRecord* r = find(id);
    if (r && r->data.size() == sizeof record) std::memcpy(&record, r->data.data(), sizeof record);
    return record;
  }
  AuxTimestampInfo timestamps() const { return get<AuxTimestampInfo>(H264_AUX_TIMESTAMPS); }
};

// The stream as it arrives.
class Sink : public OutputStream {
 public:
  Sink();
  Bytes stream;
  std::vector<Unit> units;  // each ends with its time stamps
  int accept_bytes = -1;    // refuses buffers after so many bytes; -1: takes all

 private:
  static Sink* self(OutputStream* s) { return static_cast<Sink*>(s); }
  Unit open_;
  Bytes buffer_;
};

// One instance with its stream, fed with a clip, and all that it reconstructs.
class Host {
 public:
  explicit Host(const OutVideoSettings& settings, const Clip& clip, HostResourceCallback get_rc = nullptr);
  ~Host() { h264OutVideoFree(encoder); }
  Host(const Host&) = delete;
  Host& operator=(const Host&) = delete;

  int init(uint32_t options = 0, const std::vector<uintptr_t>& words = {});
  // The next frame of the clip; `words` belong to the options.
  int put(uint32_t options = 0, std::vector<uintptr_t> words = {});
  void put_frames(int count);  // fails the test when one is refused
  int flush(bool abort = false) { return h264OutVideoFlush(encoder, abort); }
  int done(bool abort = false) { return h264OutVideoDone(encoder, abort); }

  int frames_put() const { return static_cast<int>(pictures_.size()); }
  bool coded(int frame) const { return pictures_[frame].preview.flags & H264_PREVIEW_FILLED; }
  Bytes recon() const;  // of all coded frames, in display order

  const Clip clip;
  EncoderHandle* const encoder;
  Sink sink;
  bool with_recon = true;  // it costs time: switch it off where nobody looks
  int skipped = 0;         // frames of the clip that are left out

 private:
  struct Picture {
    PreviewFrame preview{};
    Bytes samples;
  };
  std::deque<Picture> pictures_;
};

// What two passes say to each other: keeps the statistics, and the requests in the order in which they came.
struct Statistics : MultipassStream {
  Statistics();
  Bytes stored;
  std::vector<uint32_t> requests;
};

// A frame in the clip's format over tight planes.
PreviewFrame preview_frame(const Clip& clip, uint8_t* samples);

struct Result {
  Bytes stream;
  Bytes recon;  // in display order
  std::vector<Unit> units;
  std::vector<std::string> errors;  // that the library printed
};

// A session from start to end.
Result encode(const OutVideoSettings& settings, const Clip& clip, int frames, bool with_recon = true);

// Keeps errors and warnings, of all instances together, until they are taken.
HostResourceCallback resources();
std::vector<std::string> take_messages();

// The same for a host that lacks memory once.
extern thread_local int failing_allocation;  // of this thread, counted from now on; 0: none
void* scarce_resources(const char* name);

}  // namespace test_host
