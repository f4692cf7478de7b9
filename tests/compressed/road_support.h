// A host that hands over compressed input, and the proofs that any stream can be put to.
#pragma once

#include <functional>
#include <span>

#include "api/host_support.h"
#include "referee/referee.h"
#include "referee/stream_reader.h"
#include "settings/stream_params.h"
#include "syntax/bitstream/bit_writer.h"

namespace test_road {

using test_host::Bytes;
using test_host::Clip;
using test_host::Fields;
using Messages = std::vector<std::string>;

constexpr int kPass = H264_REENCODE_PASS_THROUGH, kExtract = H264_REENCODE_EXTRACT_SEI;
constexpr int kTransrate = H264_REENCODE_TRANSRATE;
constexpr int kHigh = 5;             // the preset
constexpr uint32_t kLate = 1 << 30;  // a tag ahead of every DTS
constexpr int kAmpleRate = 200'000'000;

// What the hook saw of a frame.
struct Shown {
  DecodedPictureInfo info;
  int time, bit_depth;
  Bytes samples;
  bool blank() const;
};

// One at a time: the hook knows no host.
class RoadHost : public test_host::Host {
 public:
  // The settings are those of the High preset for the clip, without an end of the stream.
  explicit RoadHost(const Fields& fields = {}, const Clip& clip = {}, HostResourceCallback get_rc = nullptr);

  int start();
  // In mode 2 with the clip's next picture; `words` belong to the options.
  int put_chunk(int mode, std::span<const uint8_t> bytes, uint32_t tag = kLate, uint32_t options = 0,
                std::vector<uintptr_t> words = {});

  std::vector<Shown> shown;
};

struct Outcome {
  bool whole = true;  // every call returned 0
  Messages messages;
  Bytes stream;
  std::vector<test_host::Unit> units;
  std::vector<Shown> shown;
};

constexpr size_t kAtOnce = 0, kByFrames = SIZE_MAX;  // in place of a size

// A session with one stream.
Outcome run(int mode, const Bytes& stream, const Fields& fields = {}, size_t chunk_size = kAtOnce);
Fields at_rate(double bit_rate, bool cabac = true);
Messages dropped_for(const std::string& cause);

// ---- Streams ----

Bytes encode(const Fields& fields, int frames, const Clip& clip = {64, 48}, int preset = kHigh);
inline const Fields kNoB = {
    {"reordering_delay", 1}, {"b_slice_reference", 0}, {"b_slice_pyramid", 0}, {"adaptive_b_frames", 0}};
Fields operator+(Fields a, const Fields& b);

// NAL units behind four-byte start codes, without the zeros between them.
using Units = std::vector<Bytes>;
Units split(const Bytes& stream);
Bytes join(const Units& units);
Bytes bytes_of(h264::BitWriter& writer);
inline int type_of(const Bytes& unit) { return unit[4] & 31; }
inline bool is_slice(const Bytes& unit) { return type_of(unit) == 1 || type_of(unit) == 5; }

// The stream's frames or pairs of fields, as they stand in it.
Units split_frames(const Bytes& stream);

// The stream with other sequence parameter sets, and without SEI units, which might not fit them.
Bytes edit_sps(const Bytes& stream, const std::function<void(h264::SpsValues&)>& edit);
// It claims a rate that makes rate control raise the quantisers from the first picture on.
Bytes with_high_hrd_rate(const Bytes& stream);

// ---- Proofs ----

bool has_frame(const referee::Video& video, const Bytes& samples);

void expect_passes_through(const Bytes& stream, size_t chunk_size);
// At twice the input's peak rate the referee shows the input's pictures.
void expect_same_pictures(const Bytes& stream, const referee::Video& pictures, bool cabac);
// At half the input's rate all pictures are there, and the references are those that the hook saw. Returns
// the output.
Bytes expect_sound_at_half_rate(const Bytes& stream, const referee::Video& pictures, bool cabac);

}  // namespace test_road
