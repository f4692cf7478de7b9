// Codes a Y4M clip with the library, as a host would: the public headers and the exported functions alone.
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <mutex>
#include <string>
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
};

// ---- The clip ----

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
  double rate = 25;
  int interlace = 0;  // as in the settings
  bool top_field_first = true;
  bool full_range = false;

  void open(const std::string& name);
  bool read(std::vector<uint8_t>& samples);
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
    int a = 0, b = 0;
    switch (token[0]) {
      case 'W':
        width = read_size(value);
        break;
      case 'H':
        height = read_size(value);
        break;
      case 'F':
        if (std::sscanf(value, "%d:%d", &a, &b) == 2 && a > 0 && b > 0) rate = double(a) / b;
        break;
      case 'I':
        interlace = *value == 't' || *value == 'b' ? 2 : 0;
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
  if (!std::fgets(line, sizeof line, file)) {
    if (std::ferror(file)) throw Failure(std::string("the input can't be read: ") + std::strerror(errno));
    return false;
  }
  if (std::strncmp(line, "FRAME", 5) != 0) throw Failure("the input is damaged: a frame header is missing");
  samples.resize(frame_bytes());
  if (std::fread(samples.data(), 1, samples.size(), file) != samples.size())
    throw Failure("the input ends in the middle of a frame");
  return true;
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

constexpr int kChroma420 = 2, kChroma422 = 3;  // chroma_format
constexpr int kFullToVideoRange = 1;           // convert_pixel_range
constexpr int kMaxStreamDepth = 10;

// The check of the settings will say what is wrong with a value that is no size.
int wanted_size(const Options& options, const std::string& field, int size) {
  for (const auto& [name, value] : options.fields)
    if (const long wanted = std::strtol(value.c_str(), nullptr, 10);
        name == field && wanted > 0 && wanted <= kMaxSize)
      size = static_cast<int>(wanted);
  return size;
}

// The stream comes as near to the clip as a stream can, unless the options say otherwise. The library
// converts.
OutVideoSettings make_settings(const Options& options, const Clip& clip) {
  constexpr int kHigh = 5, kHigh10 = 6, kHigh422 = 7;
  const bool wide_chroma = clip.sampling.down == 1;
  const int preset = options.preset >= 0 ? options.preset
                     : wide_chroma       ? kHigh422
                     : clip.depth > 8    ? kHigh10
                                         : kHigh;
  OutVideoSettings settings;
  std::memset(&settings, 0, sizeof settings);
  const char* name = "";
  // Level and bit rate follow from the size that is coded.
  const int width = wanted_size(options, "def_horizontal_size", clip.width);
  const int height = wanted_size(options, "def_vertical_size", clip.height);
  if (h264OutVideoDefaultSettings(preset, width, height, clip.rate, clip.interlace, resources, &settings,
                                  &name) == 1)
    throw Failure("preset " + std::to_string(preset) + " can't be used for this clip");
  if (settings.video_type != preset)
    throw Failure("there is no preset " + std::to_string(preset) + ", see --list-presets");
  if (!options.quiet) print_line("Preset %d: %s", preset, name);
  // It corrects in silence whatever the preset refuses, so it comes before all changes.
  if (options.performance) h264OutVideoPerformance(&settings, *options.performance, 0, 0);
  settings.bit_depth_luma = settings.bit_depth_chroma = std::min(clip.depth, kMaxStreamDepth);
  settings.chroma_format = wide_chroma ? kChroma422 : kChroma420;
  if (!clip.top_field_first) settings.field_order = 1;
  if (clip.full_range) settings.convert_pixel_range = kFullToVideoRange;
  apply_fields(settings, options.fields);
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

void encode(const Options& options) {
  set_talk(options.quiet ? Talk::Errors : Talk::Everything);
  Clip clip;
  clip.open(options.input);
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
  std::vector<uint8_t> samples;
  long count = 0;
  for (; count != options.frames && clip.read(samples); ++count) {
    const uintptr_t word = recon ? reinterpret_cast<uintptr_t>(recon->next(count)) : 0;
    InputVideoFrame frame = clip.describe(samples.data());
    if (h264OutVideoPutFrameV(encoder.get(), &frame, recon ? H264_FRAME_RECON_PREVIEW : 0, &word) != 0)
      throw Failure(stream.failed ? "the output can't be written"
                                  : "frame " + std::to_string(count) + " was refused");
  }
  if (count == 0 && options.frames != 0) throw Failure("the input has no frames");
  if (h264OutVideoDone(encoder.get(), 0) != 0) throw Failure("the session didn't end well");
  stream.close();
  if (recon && !recon->flush()) throw Failure("the reconstructed pictures can't be written");
}

}  // namespace

int main(int argc, char** argv) {
  return run_program("encode", [&] { encode(parse(argc, argv)); });
}
