// Codes a Y4M clip with the library, as a host would: the public headers and the exported functions alone.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "host.h"

namespace {

constexpr char kUsage[] =
    "usage: encode [options] INPUT.y4m|- OUTPUT.264|-\n"
    "Codes a clip as H.264. To scale it, set def_horizontal_size and def_vertical_size.\n"
    "  --preset ID         settings to start from\n"
    "  --list-presets      list the presets and end\n"
    "  --frames N          code only the first N pictures\n"
    "  --recon FILE        write the reconstructed pictures, planar, in display order\n";

constexpr int kPresets = 136;
constexpr int kMaxSize = 16384;

uint32_t fourcc(const char* text) {
  uint32_t code = 0;
  for (int i = 3; i >= 0; --i) code = code << 8 | static_cast<uint8_t>(text[i]);
  return code;
}

struct Options : CommonOptions {
  int preset = -1;
  int frames = std::numeric_limits<int>::max();
  std::string recon;

  bool sets(const std::string& field) const {
    return std::any_of(fields.begin(), fields.end(), [&](const FieldValue& f) { return f.field == field; });
  }
};

// ---- The clip ----

struct Ratio {
  int64_t over = 0, under = 0;  // 0 under 0: unknown

  double value() const { return double(over) / under; }
  bool known() const { return over > 0 && under > 0; }
};

Ratio read_ratio(const char* text) {
  char* colon = nullptr;
  const int64_t over = std::strtoll(text, &colon, 10);
  const Ratio ratio{over, *colon == ':' ? std::strtoll(colon + 1, nullptr, 10) : 0};
  return ratio.known() ? ratio : Ratio{};
}

// In lowest terms. Where one is beyond `most`, the nearest ratio on the way there (by continued fractions).
Ratio shorten(Ratio ratio, int64_t most) {
  Ratio last{0, 1}, best{1, 0};
  while (ratio.under != 0) {
    const int64_t whole = ratio.over / ratio.under;
    const Ratio next{whole * best.over + last.over, whole * best.under + last.under};
    if (std::max(next.over, next.under) > most) break;
    last = std::exchange(best, next);
    ratio = {ratio.under, ratio.over % ratio.under};
  }
  return best;
}

struct Sampling {
  const char* name;  // in a Y4M header
  int across, down;  // pixels that share their chroma; 0 without chroma
  const char* code;  // FOURCC at 8 bits
  const char* deep;  // its first half above; the depth is the second
};
constexpr Sampling k420 = {"420", 2, 2, "I420", "X0"}, k422 = {"422", 2, 1, "I422", "X2"};
constexpr Sampling kSamplings[] = {
    k420, k422, {"444", 1, 1, "I444", "X4"}, {"411", 4, 1, "411P", nullptr}, {"mono", 0, 0, "GRAY", " Y"}};

// Pictures whose planes follow each other without gaps: Y, Cb, Cr.
struct Planar {
  int width = 0, height = 0;
  Sampling sampling = k420;
  int depth = 8;

  int planes() const { return sampling.across ? 3 : 1; }
  bool wide_chroma() const { return sampling.down == 1; }
  int32_t stride(int plane) const { return width / (plane ? sampling.across : 1) * (depth > 8 ? 2 : 1); }
  size_t offset(int plane) const {
    size_t bytes = 0;
    for (int i = 0; i < plane; ++i) bytes += size_t(stride(i)) * (height / (i ? sampling.down : 1));
    return bytes;
  }
  size_t frame_bytes() const { return offset(planes()); }
  uint32_t format() const {
    if (depth == 8) return fourcc(sampling.code);
    return fourcc((sampling.deep + std::to_string(depth / 10) + std::to_string(depth % 10)).c_str());
  }
};

struct Clip : Planar {
  std::FILE* file = nullptr;
  Ratio rate;    // frames a second
  Ratio aspect;  // of a pixel, as wide as high
  bool interlaced = false;
  bool top_field_first = true;
  bool full_range = false;
  std::string fault;  // why the clip ended too early

  void open(const std::string& name);
  bool read(std::vector<uint8_t>& samples);  // false at the end
  std::optional<uint64_t> frames_left() const;
  InputVideoFrame describe(uint8_t* samples) const;
};

void read_colour(Clip& clip, std::string colour) {
  if (colour == "420jpeg" || colour == "420mpeg2" || colour == "420paldv") colour = "420";
  for (const Sampling& sampling : kSamplings)
    for (int depth = 8; depth <= (sampling.deep ? 16 : 8); ++depth) {
      const std::string bits = depth == 8 ? "" : (sampling.across ? "p" : "") + std::to_string(depth);
      if (colour != sampling.name + bits) continue;
      clip.sampling = sampling;
      clip.depth = depth;
      return;
    }
  throw Failure("the input's colour format C" + colour +
                " isn't supported: 4:2:0, 4:2:2, 4:4:4 and mono with 8 to 16 bits are, and 4:1:1");
}

int read_size(const char* text) {
  return static_cast<int>(
      std::clamp<long>(std::strtol(text, nullptr, 10), 0, std::numeric_limits<int>::max()));
}

void Clip::open(const std::string& name) {
  file = open_input(name);
  char line[512];
  if (!std::fgets(line, sizeof line, file) || std::strncmp(line, "YUV4MPEG2 ", 10) != 0)
    throw Failure(name + " is not a Y4M clip");
  for (char* token = std::strtok(line + 10, " \n"); token; token = std::strtok(nullptr, " \n")) {
    const char* value = token + 1;
    switch (token[0]) {
      case 'W':
        width = read_size(value);
        break;
      case 'H':
        height = read_size(value);
        break;
      case 'F':
        rate = read_ratio(value);
        break;
      case 'A':
        aspect = read_ratio(value);
        break;
      case 'I':
        if (*value == 'm')
          throw Failure("the input mixes interlaced and other frames, which isn't supported");
        interlaced = *value == 't' || *value == 'b';
        top_field_first = *value != 'b';
        break;
      case 'C':
        read_colour(*this, value);
        break;
      case 'X':
        full_range |= std::strcmp(value, "COLORRANGE=FULL") == 0;
        break;
      default:
        break;
    }
  }
  if (width < 2 || height < 2 || width > kMaxSize || height > kMaxSize ||
      width % std::max(sampling.across, 2) || height % 2)
    throw Failure("the input's size " + std::to_string(width) + "x" + std::to_string(height) +
                  " isn't supported");
}

bool Clip::read(std::vector<uint8_t>& samples) {
  char line[256];
  samples.resize(frame_bytes());
  if (!std::fgets(line, sizeof line, file)) {
    if (!std::ferror(file)) return false;
  } else if (std::strncmp(line, "FRAME", 5) != 0 || !std::strchr(line, '\n')) {
    fault = "the input is damaged: a frame header is missing";
    return false;
  } else if (std::fread(samples.data(), 1, samples.size(), file) == samples.size()) {
    return true;
  }
  fault = std::ferror(file) ? std::string("the input can't be read: ") + std::strerror(errno)
                            : "the input ends in the middle of a frame";
  return false;
}

std::optional<uint64_t> Clip::frames_left() const {
  const std::optional<uint64_t> bytes = bytes_left(file);
  if (!bytes) return std::nullopt;
  return *bytes / (std::strlen("FRAME\n") + frame_bytes());
}

InputVideoFrame Clip::describe(uint8_t* samples) const {
  InputVideoFrame frame{};
  frame.fourcc = format();
  for (int i = 0; i < planes(); ++i) frame.plane[i] = {samples + offset(i), stride(i), width, height};
  if (frame.fourcc == fourcc("411P")) std::swap(frame.plane[1], frame.plane[2]);  // it has Cr first
  return frame;
}

// ---- Reconstructed pictures ----

// Reconstructed pictures arrive in coding order; each has its place in the file.
class ReconWriter {
 public:
  ReconWriter(std::FILE* file, const Planar& shape) : shape_(shape), file_(file) {}
  ~ReconWriter() { std::fclose(file_); }

  // A frame for the library to fill.
  PreviewFrame* next(long number) {
    const std::lock_guard lock(mutex_);
    auto it = std::find_if(pictures_.begin(), pictures_.end(), [](const auto& p) { return !p->busy; });
    if (it == pictures_.end()) it = pictures_.insert(it, std::make_unique<Picture>());
    Picture& p = **it;
    p.busy = true;
    p.number = number;
    p.owner = this;
    p.samples.resize(shape_.frame_bytes());
    PreviewFrame& f = p.frame;
    f = {};
    f.width = shape_.width;
    f.height = shape_.height;
    f.fourcc = shape_.format();
    for (int i = 0; i < shape_.planes(); ++i) {
      f.plane[i] = p.samples.data() + shape_.offset(i);
      f.stride[i] = shape_.stride(i);
    }
    f.complete = [](PreviewFrame* frame) { reinterpret_cast<Picture*>(frame)->owner->write(frame); };
    return &f;
  }
  bool flush() { return std::fflush(file_) == 0 && !failed_; }

 private:
  struct Picture {
    PreviewFrame frame;  // first: the library hands back its address
    std::vector<uint8_t> samples;
    long number = 0;
    ReconWriter* owner = nullptr;
    bool busy = false;
  };
  void write(PreviewFrame* frame) {
    Picture& p = *reinterpret_cast<Picture*>(frame);
    const std::lock_guard lock(mutex_);
    failed_ |= std::fseek(file_, p.number * static_cast<long>(p.samples.size()), SEEK_SET) != 0 ||
               std::fwrite(p.samples.data(), 1, p.samples.size(), file_) != p.samples.size();
    p.busy = false;
  }

  const Planar shape_;
  std::FILE* file_;
  std::mutex mutex_;
  std::vector<std::unique_ptr<Picture>> pictures_;
  bool failed_ = false;
};

// ---- Settings ----

constexpr int kProgressive = 0, kFieldPictures = 1, kMbaff = 2;  // interlace_mode
constexpr int kChroma420 = 2, kChroma422 = 3;                    // chroma_format
constexpr int kFullToVideoRange = 1;                             // convert_pixel_range
constexpr int kMaxStreamDepth = 10;

// What a preset is asked for. Level, bit rate and more follow from it.
struct Request {
  int preset;
  int width, height;
  double rate;
  int interlace_mode;
};

Request make_request(const Options& options, const Clip& clip) {
  constexpr int kHigh = 5, kHigh10 = 6, kHigh422 = 7;
  OutVideoSettings wanted = {};
  set_fields(wanted, options.fields);
  // The check of the settings will say what is wrong with a value that is no size.
  const auto size = [](int wish, int own) { return wish > 0 && wish <= kMaxSize ? wish : own; };
  const bool deinterlaced = wanted.deinterlacing_mode >= 1 && wanted.deinterlacing_mode <= 3;

  Request r;
  r.preset = options.preset >= 0  ? options.preset
             : clip.wide_chroma() ? kHigh422
             : clip.depth > 8     ? kHigh10
                                  : kHigh;
  r.width = size(wanted.def_horizontal_size, clip.width);
  r.height = size(wanted.def_vertical_size, clip.height);
  r.rate = wanted.frame_rate > 0 ? wanted.frame_rate : clip.rate.value();
  r.interlace_mode = options.sets("interlace_mode")     ? wanted.interlace_mode
                     : clip.interlaced && !deinterlaced ? kMbaff
                                                        : kProgressive;
  return r;
}

// The stream gets the clip's depth and chroma where the preset allows them. Else the library converts.
void take_samples(OutVideoSettings& settings, const Clip& clip) {
  const auto change = [&](auto apply) {
    OutVideoSettings changed = settings;
    apply(changed);
    if (h264OutVideoChkSettings(silence, &changed, 0) != 1) apply(settings);
  };
  change([&](OutVideoSettings& s) {
    s.bit_depth_luma = s.bit_depth_chroma = std::min(clip.depth, kMaxStreamDepth);
  });
  change([&](OutVideoSettings& s) { s.chroma_format = clip.wide_chroma() ? kChroma422 : kChroma420; });
}

// Nothing when the preset refuses the request. It may change the size and the interlace_mode.
std::optional<OutVideoSettings> fill(const Request& r, const Options& options, const Clip& clip,
                                     HostResourceCallback printers, const char** name = nullptr) {
  OutVideoSettings settings;
  std::memset(&settings, 0, sizeof settings);
  if (h264OutVideoDefaultSettings(r.preset, r.width, r.height, r.rate, r.interlace_mode, printers, &settings,
                                  name) == 1)
    return std::nullopt;
  // It corrects in silence whatever the preset refuses, so it comes before all changes.
  if (options.performance) h264OutVideoPerformance(&settings, *options.performance, 0, 0);
  take_samples(settings, clip);
  set_fields(settings, options.fields);
  return settings;
}

// Where the height or the rows of chroma change, only field pictures keep the fields apart.
bool mixes_fields(const OutVideoSettings& s, const Clip& clip) {
  const bool same_chroma = !clip.sampling.down || clip.wide_chroma() == (s.chroma_format == kChroma422);
  return s.interlace_mode != kFieldPictures && (s.def_vertical_size != clip.height || !same_chroma);
}

// MBAFF where it serves: some presets only have field pictures.
int choose_interlace_mode(Request r, const Options& options, const Clip& clip) {
  for (const int mode : {kMbaff, kFieldPictures}) {
    r.interlace_mode = mode;
    const auto settings = fill(r, options, clip, silence);
    if (settings && settings->interlace_mode == mode && !mixes_fields(*settings, clip)) return mode;
  }
  return kMbaff;
}

Failure wrong_rate(const Request& r, const OutVideoSettings& s) {
  char text[100];
  std::snprintf(text, sizeof text, "preset %d takes %g frames a second, not %g", r.preset,
                double(s.time_scale) / s.num_units_in_tick, r.rate);
  return Failure(text);
}

// The rate to the last digit: `frame_rate` alone is read to two decimals.
void keep_rate(OutVideoSettings& settings, Request r, const Options& options, const Clip& clip) {
  constexpr int kMostUnits = 27000000;
  r.rate = 1;
  if (!fill(r, options, clip, silence)) return;  // the preset has rates of its own, and has set one
  const Ratio rate = shorten(clip.rate, kMostUnits);
  settings.frame_rate = rate.value();
  settings.time_scale = static_cast<int32_t>(rate.over);
  settings.num_units_in_tick = static_cast<int32_t>(rate.under);
}

// The picture keeps its shape at any size.
void keep_shape(OutVideoSettings& settings, const Clip& clip) {
  constexpr int kMostAspect = 65535;
  constexpr double kRounding = 0.005;  // of a size in whole pixels
  constexpr uint32_t kVuiChosen = 1, kVuiAspectRatio = 2;
  const bool scaled = settings.def_horizontal_size != clip.width || settings.def_vertical_size != clip.height;
  if (!clip.aspect.known() && !scaled) return;  // what the preset says is the best guess
  const Ratio pixel = clip.aspect.known() ? shorten(clip.aspect, kMostAspect) : Ratio{1, 1};
  const Ratio aspect = shorten({pixel.over * clip.width * settings.def_vertical_size,
                                pixel.under * clip.height * settings.def_horizontal_size},
                               kMostAspect);
  if (std::abs(aspect.value() * settings.sar_height / settings.sar_width - 1) < kRounding) return;
  settings.sar_width = static_cast<int32_t>(aspect.over);
  settings.sar_height = static_cast<int32_t>(aspect.under);
  if (settings.vui_presentation & kVuiChosen) settings.vui_presentation |= kVuiAspectRatio;
}

// The stream comes as near to the clip as the preset allows, unless the options say otherwise.
OutVideoSettings make_settings(const Options& options, const Clip& clip) {
  Request request = make_request(options, clip);
  const bool has_fields = request.interlace_mode != kProgressive && !options.sets("interlace_mode");
  if (has_fields) request.interlace_mode = choose_interlace_mode(request, options, clip);
  const char* name = "";
  auto filled = fill(request, options, clip, resources, &name);
  if (!filled) {
    Request any_rate = request;
    any_rate.rate = 0;
    if ((filled = fill(any_rate, options, clip, silence))) throw wrong_rate(request, *filled);
    throw Failure("preset " + std::to_string(request.preset) + " can't be used for this clip");
  }
  OutVideoSettings& settings = *filled;
  if (settings.video_type != request.preset)
    throw Failure("there is no preset " + std::to_string(request.preset) + ", see --list-presets");
  if (!options.quiet) print_line("Preset %d: %s", request.preset, name);
  if (has_fields && mixes_fields(settings, clip))
    throw Failure(
        "the clip's fields would be mixed, since the preset has no field pictures of this size: "
        "set interlace_mode to mix them, or deinterlacing_mode");

  if (!clip.top_field_first) settings.field_order = 1;
  if (clip.full_range) settings.convert_pixel_range = kFullToVideoRange;
  const bool own_rate = !options.sets("frame_rate") && !options.sets("time_scale");
  if (own_rate) keep_rate(settings, request, options, clip);
  if (!options.sets("sar_width") && !options.sets("sar_height")) keep_shape(settings, clip);
  apply_fields(settings, options.fields);
  constexpr double kSameRate = 1e-5;
  if (own_rate &&
      std::abs(settings.time_scale / clip.rate.value() / settings.num_units_in_tick - 1) > kSameRate)
    throw wrong_rate(request, settings);
  return settings;
}

Planar coded_shape(const OutVideoSettings& s) {
  return {s.def_horizontal_size, s.def_vertical_size, s.chroma_format == kChroma422 ? k422 : k420,
          std::max({s.bit_depth_luma, s.bit_depth_chroma, 8})};
}

void list_presets() {
  for (int id = 0; id < kPresets; ++id) {
    // Presets fit the size to their own, but not every one takes every rate.
    for (double rate : {25.0, 50.0, 29.97, 59.94, 23.976}) {
      OutVideoSettings settings;
      const char* name = "";
      if (h264OutVideoDefaultSettings(id, 1920, 1080, rate, 0, silence, &settings, &name) == 1) continue;
      if (settings.video_type == id) std::printf("%3d  %s\n", id, name);  // else the id isn't in use
      break;
    }
  }
}

// ---- The work ----

Options parse(int argc, char** argv) {
  Options o;
  CommandLine line(argc, argv, kUsage);
  line.parse(o, [&](const std::string& option) {
    if (option == "--preset") {
      o.preset = line.number(kPresets - 1);
    } else if (option == "--frames") {
      o.frames = line.number(std::numeric_limits<int>::max());
    } else if (option == "--recon") {
      o.recon = line.value();
    } else if (option == "--list-presets") {
      list_presets();
      std::exit(0);
    } else {
      return false;
    }
    return true;
  });
  return o;
}

// The library takes seconds of pictures before it codes the first: progress is what has come out.
void follow_progress(FileStream& stream, const Options& options, const Clip& clip) {
  const std::optional<uint64_t> frames = clip.frames_left();
  const std::string total =
      frames ? " of " + std::to_string(std::min<uint64_t>(*frames, options.frames)) : "";
  stream.on_picture = [&stream, total] { show_progress(std::to_string(stream.frames) + total + " frames"); };
}

volatile std::sig_atomic_t g_stopped = 0;
int g_input = -1, g_end_of_file = -1;

// The first signal ends the clip, also where the program waits for more of it. The second ends the program.
void end_clip(int) {
  g_stopped = 1;
  std::signal(SIGINT, SIG_DFL);
  std::signal(SIGTERM, SIG_DFL);
  dup2(g_end_of_file, g_input);
}

void end_clip_on_signal(const Clip& clip) {
  g_input = fileno(clip.file);
  g_end_of_file = open("/dev/null", O_RDONLY | O_CLOEXEC);
  for (const int signal : {SIGINT, SIGTERM})
    if (std::signal(signal, end_clip) == SIG_IGN) std::signal(signal, SIG_IGN);
}

void encode(const Options& options) {
  set_talk(options.quiet ? Talk::Errors : Talk::Everything);
  Clip clip;
  clip.open(options.input);
  if (!clip.rate.known()) {
    clip.rate = {25, 1};
    if (!options.quiet)
      print_line("The clip doesn't tell its frame rate: it is coded with 25 frames a second");
  }
  const OutVideoSettings settings = make_settings(options, clip);
  refuse_same_file(options.recon, clip.file, "the input");  // before the output is emptied
  FileStream stream(options.output, clip.file);
  follow_progress(stream, options, clip);
  std::unique_ptr<ReconWriter> recon;
  if (!options.recon.empty()) {
    refuse_same_file(options.recon, stream.file, "the output");
    recon = std::make_unique<ReconWriter>(open_output(options.recon, clip.file), coded_shape(settings));
  }

  const Encoder encoder = start_encoder(settings, stream);
  end_clip_on_signal(clip);
  std::vector<uint8_t> samples;
  long count = 0;
  for (; count != options.frames && clip.read(samples); ++count) {
    const uintptr_t word = recon ? reinterpret_cast<uintptr_t>(recon->next(count)) : 0;
    InputVideoFrame frame = clip.describe(samples.data());
    if (h264OutVideoPutFrameV(encoder.get(), &frame, recon ? H264_FRAME_RECON_PREVIEW : 0, &word) != 0) {
      stream.check();
      throw Failure("frame " + std::to_string(count) + " was refused");
    }
  }
  // What was read of a clip that broke off is a stream too.
  const bool done = h264OutVideoDone(encoder.get(), 0) == 0;
  stream.close();
  if (!done) throw Failure("the session didn't end well");
  if (recon && !recon->flush()) throw Failure("the reconstructed pictures can't be written");
  if (g_stopped) throw Failure("stopped after " + std::to_string(count) + " frames");
  if (!clip.fault.empty()) throw Failure(clip.fault + ", after " + std::to_string(count) + " whole frames");
  if (count == 0 && options.frames != 0) throw Failure("the input has no frames");
}

}  // namespace

int main(int argc, char** argv) {
  return run_program("encode", [&] { encode(parse(argc, argv)); });
}
