/*
 * Drives the encoder through its exported functions with generated clips and gathers what comes
 * back, so that tests can compare it. Settings are built and checked first; a Host then opens a
 * session on them, makes each clip frame when it is put and lends a preview buffer for its
 * reconstruction. The sink's callbacks sort the arriving bytes and records into units, and encode
 * runs such a session from start to end. Errors and warnings of all sessions land in one locked
 * list, so a test that looks at messages has to empty it first.
 */
#include "api/host_support.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>

#include "h264outvideo/settings_fields.h"

namespace test_host {
namespace {

std::mutex g_mutex;
std::vector<std::string> g_messages;

void keep_message(const char* format, ...) {
  char text[512];
  va_list args;
  va_start(args, format);
  std::vsnprintf(text, sizeof text, format, args);
  va_end(args);
  const std::lock_guard lock(g_mutex);
  g_messages.emplace_back(text);
}
void drop_message(const char*, ...) {}

void* find_resource(const char* name) {
  if (!std::strcmp(name, "err_printf") || !std::strcmp(name, "wrn_printf"))
    return reinterpret_cast<void*>(&keep_message);
  if (!std::strcmp(name, "inf_printf")) return reinterpret_cast<void*>(&drop_message);
  return nullptr;
}

// Luma 0 to 1 at a place and time: what moves at different speeds gives every kind of prediction work.
double luma_at(double x, double y, int t) {
  // This wave drifts left by 3 samples and down by 1.5 per frame. With the texture added the sum
  // can fall to about -0.07, which the clamp in Clip::frame takes care of.
  double v = 0.35 + 0.3 * std::sin((x + 3 * t) / 23) * std::cos((y - 1.5 * t) / 17);
  v += 0.12 * std::sin(x * 0.9 + y * 0.7 + 0.31 * t);
  // A disc of radius 18 whose pattern travels with it, 2.25 samples to the right per frame, so its
  // motion often falls between whole samples.
  const double cx = 40 + 2.25 * t, cy = 40 + 10 * std::sin(t / 5.0);
  if (std::hypot(x - cx, y - cy) < 18) v = 0.85 - 0.1 * std::sin(x - cx);
  if (std::abs(x - 90 + 3.5 * t) < 9 && std::abs(y - 60) < 22) v = 0.15 + 0.02 * std::fmod(y, 8);
  return v;
}

}  // namespace

// Depends on nothing but the clip and t, so a test can make the same frame again and compare.
// Planes lie without gaps, luma first: 128 by 96 in 4:2:0 gives 12288 + 6144 = 18432 samples, at
// two bytes each above 8 bits.
Bytes Clip::frame(int t) const {
  const int chroma_rows = wide_chroma ? height : height / 2;
  const size_t samples = size_t(width) * height + size_t(width) * chroma_rows;
  Bytes out(samples * (depth > 8 ? 2 : 1));
  size_t at = 0;
  const double maximum = (1 << depth) - 1;
  const double light = fades ? 0.3 + 0.7 * std::abs(std::cos(t / 9.0)) : 1;
  const auto put = [&](double value) {
    // Adding 0.5 rounds to the nearest. The clamp comes first, so at 8 bits 1.0 gives 255.5 and is
    // cut to 255, not past the maximum.
    const int v = static_cast<int>(std::clamp(value, 0.0, 1.0) * maximum + 0.5);
    out[at++] = static_cast<uint8_t>(v);
    if (depth > 8) out[at++] = static_cast<uint8_t>(v >> 8);
  };
  uint32_t noise = 12345u + t;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      noise = noise * 1664525u + 1013904223u;
      // The top four bits give 0 to 15, so the noise adds at most 0.01, about two and a half steps
      // at 8 bits.
      put(light * luma_at(x, y, t) + (noise >> 28) / 1500.0);
    }
  for (int plane = 0; plane < 2; ++plane)
    for (int y = 0; y < chroma_rows; ++y)
      for (int x = 0; x < width / 2; ++x) {
        // With 4:2:0, chroma row 10 takes its value from luma row 20; 4:2:2 keeps all rows.
        const double row = wide_chroma ? y : 2 * y;
        put(0.5 + light * 0.3 * (luma_at(2 * x + 31 * plane, row, t) - 0.4) * (plane ? -1 : 1));
      }
  return out;
}

uint32_t Clip::fourcc() const {
  std::string code = wide_chroma ? "I422" : "I420";
  if (depth > 8) code = std::string(wide_chroma ? "X2" : "X0") + (depth == 9 ? "09" : "10");
  return code[0] | code[1] << 8 | code[2] << 16 | code[3] << 24;
}

HostResourceCallback resources() { return find_resource; }

std::vector<std::string> take_messages() {
  const std::lock_guard lock(g_mutex);
  return std::exchange(g_messages, {});
}

thread_local int failing_allocation = 0;

void* scarce_resources(const char* name) {
  const auto allocate = [](size_t size) {
    // With 3, two allocations succeed, the third returns null and brings the count to 0, after
    // which all go to malloc again.
    return failing_allocation > 0 && --failing_allocation == 0 ? nullptr : std::malloc(size);
  };
  if (!std::strcmp(name, "malloc")) return reinterpret_cast<void*>(+allocate);
  if (!std::strcmp(name, "free")) return reinterpret_cast<void*>(&std::free);
  return find_resource(name);
}

// A name may pick an element, as in name[2]; the index has to stay below the field's count. The
// value is converted to the type of the field, so integers lose a fraction.
void set_field(OutVideoSettings& settings, const char* name, double value) {
  std::string field_name = name;
  size_t element = 0;
  if (const size_t bracket = field_name.find('['); bracket != std::string::npos) {
    element = std::stoul(field_name.substr(bracket + 1));
    field_name.resize(bracket);
  }
  for (const OutVideoField& f : kOutVideoFields) {
    if (field_name != f.name) continue;
    auto* base = reinterpret_cast<uint8_t*>(&settings) + f.offset;
    const auto store = [&](auto v) { std::memcpy(base + element * sizeof v, &v, sizeof v); };
    switch (f.type) {
      case H264_FIELD_F64:
        return store(value);
      case H264_FIELD_I64:
        return store(static_cast<int64_t>(value));
      case H264_FIELD_U8:
        return store(static_cast<uint8_t>(value));
      default:
        return store(static_cast<int32_t>(value));
    }
  }
  ADD_FAILURE() << "no field " << name;
}

std::string changed_fields(const OutVideoSettings& a, const OutVideoSettings& b) {
  // Bytes per element, indexed by the field type, so the order has to follow the type constants.
  static constexpr size_t kSizes[] = {4, 4, 8, 8, 1};
  std::string names;
  for (const OutVideoField& f : kOutVideoFields) {
    const auto at = [&f](const OutVideoSettings& s) {
      return reinterpret_cast<const uint8_t*>(&s) + f.offset;
    };
    if (std::memcmp(at(a), at(b), f.count * kSizes[f.type])) names += std::string(f.name) + " ";
  }
  return names;
}

OutVideoSettings preset_settings(int preset, const Clip& clip) {
  OutVideoSettings s{};
  EXPECT_EQ(
      h264OutVideoDefaultSettings(preset, clip.width, clip.height, clip.rate, 0, find_resource, &s, nullptr),
      0);
  s.write_settings_info = 0;  // needs a module beside the library
  return s;
}

OutVideoSettings make_settings(int preset, const Clip& clip, const Fields& changes) {
  OutVideoSettings s;
  std::memset(&s, 0, sizeof s);
  EXPECT_NE(
      h264OutVideoDefaultSettings(preset, clip.width, clip.height, clip.rate, 0, find_resource, &s, nullptr),
      1);
  const Fields base = {{"bit_rate_mode", 1},
                       {"hrd_preview", 0},
                       {"hrd_maintain", 0},
                       {"buffering", 0},
                       {"encoding_buffering", 0},
                       {"write_settings_info", 0},
                       {"bit_depth_luma", clip.depth},
                       {"bit_depth_chroma", clip.depth}};
  // The caller's changes come second and win over the base for the same field.
  for (const Fields& fields : {base, changes})
    for (const auto& [name, value] : fields) set_field(s, name, value);
  // The check may correct the settings in place; this copy shows which fields it touched.
  const OutVideoSettings asked = s;
  take_messages();
  EXPECT_EQ(h264OutVideoChkSettings(find_resource, &s, H264_CHECK_CORRECT), 0);
  EXPECT_EQ(changed_fields(asked, s), "") << testing::PrintToString(take_messages());
  return s;
}

const AuxRecord* Unit::find(uint32_t id) const {
  for (const AuxRecord& r : records)
    if (r.id == id) return &r;
  return nullptr;
}

std::vector<uint32_t> Unit::ids() const {
  std::vector<uint32_t> ids;
  for (const AuxRecord& r : records) ids.push_back(r.id);
  return ids;
}

Sink::Sink() {
  static constexpr OutputStreamFunctions kFunctions = {
      nullptr,
      [](OutputStream* s, uint32_t size) -> void* {
        Sink& sink = *self(s);
        // The limit is tested before a buffer is handed out, so the stream may end up longer than
        // accept_bytes by the last buffer.
        if (sink.accept_bytes >= 0 && sink.stream.size() >= size_t(sink.accept_bytes)) return nullptr;
        sink.buffer_.resize(size);
        return sink.buffer_.data();
      },
      [](OutputStream* s, uint32_t size) {
        Sink& sink = *self(s);
        // Marks the place of the bytes among the records, once per unit even if they come in
        // several buffers.
        if (sink.open_.bytes.empty()) sink.open_.records.push_back({kUnitBytes, {}});
        sink.stream.insert(sink.stream.end(), sink.buffer_.begin(), sink.buffer_.begin() + size);
        sink.open_.bytes.insert(sink.open_.bytes.end(), sink.buffer_.begin(), sink.buffer_.begin() + size);
      },
      nullptr,
      [](OutputStream*) { return 4096; },
      [](OutputStream* s, uint32_t, uint32_t id, void* data, uint32_t size) {
        Sink& sink = *self(s);
        const auto* bytes = static_cast<const uint8_t*>(data);
        sink.open_.records.push_back({id, Bytes(bytes, bytes + size)});
        // The time stamps close a unit; whatever arrives next goes into a new one.
        if (id == H264_AUX_TIMESTAMPS) sink.units.push_back(std::exchange(sink.open_, {}));
        return 0;
      }};
  functions = &kFunctions;
}

Statistics::Statistics() {
  static constexpr OutputStreamFunctions kFunctions = {
      nullptr,
      nullptr,
      nullptr,
      nullptr,
      nullptr,
      [](OutputStream* s, uint32_t, uint32_t request, void* data, uint32_t size) {
        Statistics& self = *static_cast<Statistics*>(s);
        const auto* bytes = static_cast<const uint8_t*>(data);
        if (request == H264_PASS_WRITE) {
          self.stored.insert(self.stored.end(), bytes, bytes + size);
          return 0;
        }
        self.requests.push_back(request);
        const uint32_t count = self.stored.size();
        // 0 says that there are statistics, 1 that there are none.
        if (request == H264_PASS_HAS_STATISTICS) return int32_t(self.stored.empty());
        if (request == H264_PASS_GET_SIZE) std::memcpy(data, &count, sizeof count);
        // Each read starts at the beginning, and size must not exceed what is stored.
        if (request == H264_PASS_READ) std::memcpy(data, self.stored.data(), size);
        return 0;
      }};
  functions = &kFunctions;
}

// Lends the samples rather than owning them: the buffer must hold a whole clip frame and outlive
// the use of the preview.
PreviewFrame preview_frame(const Clip& clip, uint8_t* samples) {
  PreviewFrame p{};
  p.width = clip.width;
  p.height = clip.height;
  p.fourcc = clip.fourcc();
  const size_t luma = size_t(clip.stride()) * clip.height;
  p.plane[0] = samples;
  p.plane[1] = p.plane[0] + luma;
  p.plane[2] = p.plane[1] + luma / (clip.wide_chroma ? 2 : 4);
  p.stride[0] = clip.stride();
  p.stride[1] = p.stride[2] = clip.stride() / 2;
  return p;
}

Host::Host(const OutVideoSettings& settings, const Clip& clip, HostResourceCallback get_rc)
    : clip(clip), encoder(h264OutVideoNew(get_rc ? get_rc : find_resource, &settings)) {}

int Host::init(uint32_t options, const std::vector<uintptr_t>& words) {
  return h264OutVideoInit(encoder, &sink, options, words.empty() ? nullptr : words.data());
}

int Host::put(uint32_t options, std::vector<uintptr_t> words) {
  // The number is taken before the new entry is added, so the first picture is frame 0 plus those
  // skipped.
  Bytes picture = clip.frame(frames_put() + skipped);
  // Entries of a deque keep their addresses when more are added at the end, which matters because
  // the encoder is given a pointer to the preview. A refused frame gets an entry as well, so the
  // clip moves on.
  Picture& p = pictures_.emplace_back();
  if (with_recon) {
    p.samples.resize(picture.size());
    p.preview = preview_frame(clip, p.samples.data());
    const bool after_source = options & H264_FRAME_SOURCE_PREVIEW;
    // The words follow the order of the options: the source preview, when asked for, stays first.
    words.insert(words.begin() + after_source, reinterpret_cast<uintptr_t>(&p.preview));
    options |= H264_FRAME_RECON_PREVIEW;
  }
  return h264OutVideoPutFrame(encoder, picture.data(), clip.stride(), clip.width, clip.height, clip.fourcc(),
                              options, words.empty() ? nullptr : words.data());
}

void Host::put_frames(int count) {
  for (int i = 0; i < count; ++i) EXPECT_EQ(put(), 0);
}

// Leaves out pictures whose preview was not filled, so without with_recon the result is empty.
Bytes Host::recon() const {
  Bytes all;
  for (int i = 0; i < frames_put(); ++i)
    if (coded(i)) all.insert(all.end(), pictures_[i].samples.begin(), pictures_[i].samples.end());
  return all;
}

Result encode(const OutVideoSettings& settings, const Clip& clip, int frames, bool with_recon) {
  Result result;
  take_messages();
  Host host(settings, clip);
  if (!host.encoder) {
    ADD_FAILURE() << "no encoder";
    return result;
  }
  host.with_recon = with_recon;
  EXPECT_EQ(host.init(), 0);
  host.put_frames(frames);
  EXPECT_EQ(host.done(), 0);
  for (int i = 0; with_recon && i < frames; ++i) EXPECT_TRUE(host.coded(i)) << "frame " << i;
  result.recon = host.recon();
  result.stream = std::move(host.sink.stream);
  result.units = std::move(host.sink.units);
  result.errors = take_messages();
  return result;
}

}  // namespace test_host
