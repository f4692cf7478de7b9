// Codes a Y4M clip with the library, as a host would: the public headers and the exported functions alone.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "host.h"
#include "y4m.h"

namespace {

constexpr char kUsage[] =
    "usage: h264encode [options] INPUT.y4m|- OUTPUT.264|-\n"
    "Codes a clip as a bare H.264 stream, without times and sound: mkvmerge makes a film of it.\n"
    "To scale the clip, set def_horizontal_size and def_vertical_size: it keeps its shape.\n"
    "  --preset ID         settings to start from\n"
    "  --list-presets      list the presets and end\n"
    "  --frames N          code only the first N pictures\n"
    "  --recon FILE        write the reconstructed pictures, planar, in display order\n";

constexpr int kPresets = 136;

struct Options : CommonOptions {
  int preset = -1;
  int frames = std::numeric_limits<int>::max();
  std::string recon;

  bool sets(const std::string& field) const {
    return std::any_of(fields.begin(), fields.end(), [&](const FieldValue& f) { return f.field == field; });
  }
};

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

constexpr int kProgressive = 0, kFieldPictures = 1, kMbaff = 2;              // interlace_mode
constexpr int kChroma420 = 2, kChroma422 = 3;                                // chroma_format
constexpr int kFullToVideoRange = 1, kVideoToFullRange = 2, kFullRange = 4;  // convert_pixel_range
constexpr int kRangeOfSamples = 2;                                           // video_full_range
constexpr int kPal = 1, kNtsc = 2;                                           // video_format
constexpr int kBt709 = 1, kBt601Pal = 5, kBt601Ntsc = 6;                     // matrix_coefficients
constexpr uint32_t kVuiChosen = 1, kVuiAspectRatio = 2, kVuiSignalType = 8, kVuiColours = 16;
constexpr int kMaxStreamDepth = 10;
constexpr int kHighProfile = 3;                                // profile_id
constexpr int kHighestWithFields = 41, kAutomaticLevel = 100;  // level_id

bool accepted(OutVideoSettings settings) { return h264OutVideoChkSettings(silence, &settings, 0) != 1; }

// The change is only made where the preset allows it.
template <class Change>
void try_change(OutVideoSettings& settings, Change change) {
  OutVideoSettings changed = settings;
  change(changed);
  if (accepted(changed)) settings = changed;
}

// A preset, and what it is filled in for: level, bit rate and more follow from these.
struct Request {
  Request(const Options& options, const Clip& clip);
  std::optional<OutVideoSettings> fill(HostResourceCallback printers, const char** name = nullptr) const;
  std::string preset_name() const { return "preset " + std::to_string(preset); }
  void make_room(OutVideoSettings& settings) const;
  bool keeps_fields() const { return interlace_mode != kProgressive && !options.sets("interlace_mode"); }

  Options options;
  const Clip& clip;
  int preset = options.preset;
  int width = clip.width, height = clip.height;
  Ratio exact_rate = clip.rate;
  double rate;  // the same, unless frame_rate is set
  int interlace_mode = clip.interlaced ? kMbaff : kProgressive;
};

Request::Request(const Options& o, const Clip& c) : options(o), clip(c) {
  constexpr int kHigh = 5, kHigh10 = 6, kHigh422 = 7;
  if (preset < 0) preset = clip.wide_chroma() ? kHigh422 : clip.depth > 8 ? kHigh10 : kHigh;

  OutVideoSettings wanted = {};
  set_fields(wanted, options.fields);
  // The check of the settings will say what is wrong with a value that is no size.
  const auto is_size = [](int size) { return size > 0 && size <= kMaxSize; };
  if (is_size(wanted.def_horizontal_size)) width = wanted.def_horizontal_size;
  if (is_size(wanted.def_vertical_size)) height = wanted.def_vertical_size;
  if (wanted.time_scale > 0 && wanted.num_units_in_tick > 0)
    exact_rate = {wanted.time_scale, wanted.num_units_in_tick};
  rate = wanted.frame_rate > 0 ? double(wanted.frame_rate) : exact_rate.value();
  if (wanted.deinterlacing_mode >= 1 && wanted.deinterlacing_mode <= 3) interlace_mode = kProgressive;
  if (options.sets("interlace_mode")) interlace_mode = wanted.interlace_mode;
}

// To the last digit: `frame_rate` alone is read to two decimals.
void set_rate(OutVideoSettings& settings, Ratio rate) {
  constexpr int kMostUnits = 27000000;
  rate = shorten(rate, kMostUnits);
  settings.frame_rate = rate.value();
  settings.time_scale = static_cast<int32_t>(rate.over);
  settings.num_units_in_tick = static_cast<int32_t>(rate.under);
}

// Peak, buffer and level grow with a bit rate that they would refuse. What is accepted without that stays as
// it is, so this asks with the frame rate that the stream will have.
void Request::make_room(OutVideoSettings& settings) const {
  constexpr double kPeak = 4.0 / 3, kLeastPictures = 5;
  OutVideoSettings asked = settings;
  if (rate == exact_rate.value()) set_rate(asked, exact_rate);
  set_fields(asked, options.fields);
  if (std::max(asked.bit_rate, asked.max_bit_rate) <= settings.max_bit_rate || accepted(asked)) return;
  const double peak = options.sets("max_bit_rate") ? asked.max_bit_rate : kPeak * asked.bit_rate;
  settings.vbv_buffer_units = asked.vbv_buffer_units;
  make_room_for(peak, std::max(double(settings.frame_rate), kLeastPictures), settings);  // a second
  settings.level_id = kAutomaticLevel;

  OutVideoSettings checked = settings;
  set_fields(checked, options.fields);
  h264OutVideoChkSettings(silence, &checked, 0);
  if (checked.interlace_mode != settings.interlace_mode) settings.level_id = kHighestWithFields;
  settings.max_bit_rate = checked.max_bit_rate;  // rounded already, or the library remarks on it
  settings.bit_rate_buffer_size = checked.bit_rate_buffer_size;
}

// Nothing when the preset refuses the request. It may change the size and the interlace_mode.
std::optional<OutVideoSettings> Request::fill(HostResourceCallback printers, const char** name) const {
  OutVideoSettings settings;
  std::memset(&settings, 0, sizeof settings);
  if (h264OutVideoDefaultSettings(preset, width, height, rate, interlace_mode, printers, &settings, name) ==
      1)
    return std::nullopt;
  // It corrects in silence whatever the preset refuses, so it comes before all changes.
  if (options.performance) h264OutVideoPerformance(&settings, *options.performance, 0, 0);

  // The clip's samples, where the preset doesn't demand others. The library converts.
  try_change(settings, [&](OutVideoSettings& s) {
    s.bit_depth_luma = s.bit_depth_chroma = std::min(clip.depth, kMaxStreamDepth);
  });
  try_change(settings,
             [&](OutVideoSettings& s) { s.chroma_format = clip.wide_chroma() ? kChroma422 : kChroma420; });
  // Presets for a device or a service have limits of their own.
  const bool is_generic = preset == 0 || preset == 2 || (preset >= 5 && preset <= 7);
  if (is_generic) make_room(settings);
  set_fields(settings, options.fields);
  return settings;
}

// Where the height or the rows of chroma change, only field pictures keep the fields apart.
bool mixes_fields(const OutVideoSettings& s, const Clip& clip) {
  const bool same_chroma = !clip.sampling.down || clip.wide_chroma() == (s.chroma_format == kChroma422);
  return s.interlace_mode != kFieldPictures && (s.def_vertical_size != clip.height || !same_chroma);
}

// MBAFF where it serves. Some presets only have field pictures.
int choose_interlace_mode(Request request) {
  for (const int mode : {kMbaff, kFieldPictures}) {
    request.interlace_mode = mode;
    const auto settings = request.fill(silence);
    if (settings && settings->interlace_mode == mode && !mixes_fields(*settings, request.clip)) return mode;
  }
  return kMbaff;
}

void keep_rate(OutVideoSettings& settings, Request request) {
  request.rate = 1;
  if (!request.fill(silence)) return;  // the preset has its own rates, and has chosen one
  try_change(settings, [&](OutVideoSettings& s) { set_rate(s, request.exact_rate); });
}

OutVideoSettings with_pixel_aspect(OutVideoSettings settings, Ratio aspect) {
  constexpr int kMost = 65535;
  aspect = shorten(aspect, kMost);
  settings.sar_width = static_cast<int32_t>(aspect.over);
  settings.sar_height = static_cast<int32_t>(aspect.under);
  if (settings.vui_presentation & kVuiChosen) settings.vui_presentation |= kVuiAspectRatio;
  return settings;
}

// The aspects that have a code in a stream. The library takes one that is up to 2 % off, unless told not to.
bool has_code(const OutVideoSettings& s) {
  constexpr int kCoded[][2] = {{1, 1},    {12, 11}, {10, 11}, {16, 11}, {40, 33}, {24, 11},
                               {20, 11},  {32, 11}, {80, 33}, {18, 11}, {15, 11}, {64, 33},
                               {160, 99}, {4, 3},   {3, 2},   {2, 1}};
  return std::any_of(std::begin(kCoded), std::end(kCoded),
                     [&](const int(&a)[2]) { return a[0] == s.sar_width && a[1] == s.sar_height; });
}

// The picture keeps its shape at any size.
void keep_shape(OutVideoSettings& settings, const Request& request) {
  if (request.options.sets("sar_width") || request.options.sets("sar_height")) return;
  const Clip& clip = request.clip;
  const bool scaled = settings.def_horizontal_size != clip.width || settings.def_vertical_size != clip.height;
  if (!clip.aspect.known() && !scaled) return;  // the preset's guess is the best
  const Ratio pixel = clip.aspect.known() ? clip.aspect : Ratio{1, 1};
  const Ratio aspect = {pixel.over * clip.width * settings.def_vertical_size,
                        pixel.under * clip.height * settings.def_horizontal_size};
  // Sides are even numbers, so one may be a pixel off.
  const double rounding = 1.0 / std::min(settings.def_horizontal_size, settings.def_vertical_size);
  if (std::abs(aspect.value() * settings.sar_height / settings.sar_width - 1) < rounding) return;

  // Formats for discs and television take 704 of 720 pixels for the whole width: 12:11 is their 16:15.
  const OutVideoSettings counted = with_pixel_aspect(settings, {aspect.over * 720, aspect.under * 704});
  settings = with_pixel_aspect(settings, aspect);
  OutVideoSettings exact = settings;
  exact.extended_sar |= !has_code(exact);
  if (accepted(exact))
    settings = exact;
  else if (!accepted(settings) && accepted(counted))
    settings = counted;
}

double rate_of(const OutVideoSettings& s) { return double(s.time_scale) / s.num_units_in_tick; }

// Whether the preset takes the clip at the rate of the request.
bool fits(Request request) {
  if (request.keeps_fields()) request.interlace_mode = choose_interlace_mode(request);
  auto settings = request.fill(silence);
  if (!settings) return false;
  keep_shape(*settings, request);
  return !(request.keeps_fields() && mixes_fields(*settings, request.clip)) && accepted(*settings);
}

// The nearest rate with which the preset takes the clip. Where it never does, its own one; 0 for none.
double find_rate(Request request) {
  std::erase_if(request.options.fields, [](const FieldValue& f) {
    return f.field == "frame_rate" || f.field == "time_scale" || f.field == "num_units_in_tick";
  });
  constexpr double kPresetsOwn = 0, kFar = std::numeric_limits<double>::max();
  const double wanted = request.rate;
  double nearest = 0, least = kFar;
  for (const double rate : {kPresetsOwn, 12.0, 15.0, 23.976, 24.0, 25.0, 29.97, 30.0, 50.0, 59.94, 60.0}) {
    request.rate = rate;
    const auto settings = request.fill(silence);
    if (!settings) continue;
    const double distance = fits(request) ? std::abs(rate_of(*settings) - wanted) : kFar;
    if (nearest != 0 && distance >= least) continue;
    nearest = rate_of(*settings);
    least = distance;
  }
  return nearest;
}

Failure wrong_rate(Request request, double taken) {
  char text[100], way_out[100] = "";
  std::snprintf(text, sizeof text, " takes %g frames a second, not %g", taken, request.rate);
  const bool asked = request.rate != request.clip.rate.value();  // by an option
  request.rate = taken;
  const bool deinterlaces = request.keeps_fields() && !fits(request);
  if (deinterlaces) request.interlace_mode = kProgressive;
  if (!asked && fits(request))  // else the converted clip would be refused too
    std::snprintf(way_out, sizeof way_out, ": have ffmpeg convert the clip, with %s-r %g",
                  deinterlaces ? "-vf yadif " : "", taken);
  return Failure(request.preset_name() + text + way_out);
}

// The way out for a picture that is too large at any rate.
std::string advise_size(Request request) {
  for (int halvings = 0; halvings < 3; ++halvings) {
    request.width = request.width / 4 * 2;
    request.height = request.height / 4 * 2;
    if (find_rate(request) != 0)
      return ": the picture is too large. Have it scaled, with --set def_horizontal_size=" +
             std::to_string(request.width) + " --set def_vertical_size=" + std::to_string(request.height);
  }
  return "";
}

OutVideoSettings fill_preset(const Request& request) {
  const char* name = "";
  const auto settings = request.fill(resources, &name);
  if (!settings) {
    if (const double rate = find_rate(request)) throw wrong_rate(request, rate);
    throw Failure(request.preset_name() + " can't be used for this clip" + advise_size(request));
  }
  if (settings->video_type != request.preset)
    throw Failure("there is no " + request.preset_name() + ", see --list-presets");
  if (!request.options.quiet) {
    print_line("Preset %d: %s", request.preset, name);
    if (request.options.preset < 0 && settings->profile_id > kHighProfile)
      print_line("Many players can't show this profile: --preset 5 makes 8 bits and 4:2:0");
  }
  return *settings;
}

// The library names the colours that are usual for the stream's size, but scaling keeps the clip's. And it
// names none for small pictures that are neither PAL nor NTSC. Returns the clip's where the stream lacks
// them, else 0.
int colours_to_name(const OutVideoSettings& settings, const Clip& clip) {
  constexpr int kLargestSd = 720;
  const bool is_hd = clip.width > kLargestSd, becomes_hd = settings.def_horizontal_size > kLargestSd;
  const bool is_named = becomes_hd || settings.video_format == kPal || settings.video_format == kNtsc;
  if (is_named && is_hd == becomes_hd) return 0;
  return is_hd ? kBt709 : clip.height % 288 == 0 ? kBt601Pal : kBt601Ntsc;
}

void name_colours(OutVideoSettings& settings, int colours) {
  try_change(settings, [&](OutVideoSettings& s) {
    s.colour_primaries = s.transfer_characteristics = s.matrix_coefficients = colours;
    if (s.vui_presentation & kVuiChosen) s.vui_presentation |= kVuiSignalType | kVuiColours;
  });
}

// A preset may pin what the stream says of its samples.
void tell_false_claims(const OutVideoSettings& s, int colours) {
  if (colours && s.matrix_coefficients != colours) {
    const bool is_hd = colours == kBt709;
    print_line(
        "The clip has the colours of %s, and the stream claims others. Have ffmpeg convert them first:\n"
        "  -vf scale=%d:%d:interl=-1:in_color_matrix=%s:out_color_matrix=%s",
        is_hd ? "BT.709" : "BT.601", s.def_horizontal_size, s.def_vertical_size, is_hd ? "bt709" : "bt601",
        is_hd ? "bt601" : "bt709");
  }
  const bool is_full = s.convert_pixel_range == kVideoToFullRange || s.convert_pixel_range == kFullRange;
  if (s.video_full_range != kRangeOfSamples && s.video_full_range != is_full)
    print_line("The stream claims %s range, and its samples have %s range: see convert_pixel_range",
               is_full ? "video" : "full", is_full ? "full" : "video");
}

// Players cut interlaced 4:2:0 by multiples of 4 lines alone.
void tell_added_lines(const OutVideoSettings& s) {
  if (s.interlace_mode == kProgressive || s.chroma_format != kChroma420 || s.def_vertical_size % 4 == 0)
    return;
  print_line("The stream shows %d lines, the last one repeated: interlaced 4:2:0 takes a multiple of 4",
             s.def_vertical_size + 2);
}

// The stream comes as near to the clip as the preset allows, unless the options say otherwise.
OutVideoSettings make_settings(const Options& options, const Clip& clip) {
  Request request(options, clip);
  const bool has_fields = request.keeps_fields();
  if (has_fields) request.interlace_mode = choose_interlace_mode(request);
  OutVideoSettings settings = fill_preset(request);
  if (has_fields && mixes_fields(settings, clip))
    throw Failure(request.preset_name() +
                  " has no field pictures for this clip, and would mix its fields: "
                  "set deinterlacing_mode=1 to take the top fields alone, or interlace_mode to mix them");
  if (has_fields && settings.interlace_mode == kProgressive && !options.quiet)
    print_line("The clip is interlaced, and the stream can't say so: see deinterlacing_mode");

  if (!clip.top_field_first) settings.field_order = 1;
  // Some presets write nothing else that tells players.
  if (settings.field_order == 1 && settings.interlace_mode == kMbaff)
    try_change(settings, [](OutVideoSettings& s) { s.bottom_field_pic_order = 1; });
  if (clip.full_range) settings.convert_pixel_range = kFullToVideoRange;
  if (!options.sets("frame_rate")) keep_rate(settings, request);
  keep_shape(settings, request);
  try_change(settings, [](OutVideoSettings& s) { s.video_full_range = kRangeOfSamples; });
  const int colours = options.sets("matrix_coefficients") ? 0 : colours_to_name(settings, clip);
  if (colours) name_colours(settings, colours);
  apply_fields(settings, options.fields);
  if (!options.quiet) {
    tell_false_claims(settings, colours);
    tell_added_lines(settings);
  }
  // Some presets change the rate in silence. A frame_rate is only read to two decimals.
  const double tolerance = options.sets("frame_rate") ? 0.01 : 1e-5 * request.rate;
  if (std::abs(rate_of(settings) - request.rate) > tolerance) throw wrong_rate(request, rate_of(settings));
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
  end_on_signal(clip.file);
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
  if (was_stopped()) throw Failure("stopped after " + std::to_string(count) + " frames");
  if (!clip.fault.empty()) throw Failure(clip.fault + ", after " + std::to_string(count) + " whole frames");
  if (count == 0 && options.frames != 0) throw Failure("the input has no frames");
}

}  // namespace

int main(int argc, char** argv) {
  return run_program("h264encode", [&] { encode(parse(argc, argv)); });
}
