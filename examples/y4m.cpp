/*
 * Turns a Y4M clip into pictures for the encoder: open parses the stream header into the Clip's
 * fields, read fetches one frame at a time, and describe points the encoder's plane records into
 * those samples without copying them. open comes first, since the frame size that read and
 * frames_left need follows from the header. A header that can't be used throws a Failure, while a
 * broken frame makes read return false with the cause in fault.
 */
#include "y4m.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <utility>

#include "host.h"

namespace {

constexpr Sampling kSamplings[] = {
    k420, k422, {"444", 1, 1, "I444", "X4"}, {"411", 4, 1, "411P", nullptr}, {"mono", 0, 0, "GRAY", " Y"}};

// Goes from the fourth character back to the first, so that the first lands in the lowest byte, as
// with H264_FOURCC: "I420" gives 0x30323449.
uint32_t fourcc(const char* text) {
  uint32_t code = 0;
  for (int i = 3; i >= 0; --i) code = code << 8 | static_cast<uint8_t>(text[i]);
  return code;
}

// False for a format that isn't supported.
bool read_colour(Clip& clip, std::string colour) {
  if (colour == "420jpeg" || colour == "420mpeg2" || colour == "420paldv") colour = "420";
  for (const Sampling& sampling : kSamplings)
    for (int depth = 8; depth <= (sampling.deep ? 16 : 8); ++depth) {
      // A depth of 8 adds nothing to the name. Others add p and the number, or for mono the number
      // alone: 420p10, mono12.
      const std::string bits = depth == 8 ? "" : (sampling.across ? "p" : "") + std::to_string(depth);
      if (colour != sampling.name + bits) continue;
      clip.sampling = sampling;
      clip.depth = depth;
      return true;
    }
  return false;
}

// Bad text and negative numbers become 0 and huge ones the largest int, so that the size check in
// open refuses them.
int read_size(const char* text) {
  return static_cast<int>(
      std::clamp<long>(std::strtol(text, nullptr, 10), 0, std::numeric_limits<int>::max()));
}

// 30000:1001 gives both halves; a lone 25 has no colon, gets 0 below and comes back as the unknown
// 0:0.
Ratio read_ratio(const char* text) {
  char* colon = nullptr;
  const int64_t over = std::strtoll(text, &colon, 10);
  const Ratio ratio = {over, *colon == ':' ? std::strtoll(colon + 1, nullptr, 10) : 0};
  return ratio.known() ? ratio : Ratio{};
}

// Makes 4:2:0 of any pixel format, and even sides of any size. The fields of an interlaced film stay apart.
constexpr char kConvert[] = "-vf scale=interl=-1,format=yuv420p,crop";

// A command line that codes a film.
std::string ffmpeg_line(const std::string& name, const char* options) {
  return "\n  ffmpeg -i " + (name == "-" ? "FILM" : quote_for_shell(name)) + " " + options +
         " -f yuv4mpegpipe - | h264encode - OUTPUT.264";
}

}  // namespace

// Builds the convergents of the continued fraction, each from the two before it. 10:4 gives 2:1
// and then 5:2, where the remainder is 0; with a limit of 4 the 5 is too large and 2:1 is
// returned. An unknown 0:0 skips the loop and yields 1:0, which known() rejects as well.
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

uint32_t Planar::format() const {
  if (depth == 8) return fourcc(sampling.code);
  // The depth takes two digits: 9 bits of 4:2:0 give "X009". read_colour gives 4:1:1, which has no
  // code here, 8 bits only.
  return fourcc((sampling.deep + std::to_string(depth / 10) + std::to_string(depth % 10)).c_str());
}

void Clip::open(const std::string& name) {
  file = open_input(name);
  constexpr int kMaxAspect = 65535;
  char line[512];
  const bool has_line = std::fgets(line, sizeof line, file);
  if (std::ferror(file)) throw Failure(std::string("the input can't be read: ") + std::strerror(errno));
  if (!has_line)
    throw Failure(
        "the input is empty. If ffmpeg refused a film's pixel format, have it convert the pictures:" +
        ffmpeg_line("-", kConvert) +
        "\nIf it is RGB and wider than 720 pixels, take -vf "
        "scale=interl=-1:out_color_matrix=bt709,format=yuv420p,crop");
  if (std::strncmp(line, "YUV4MPEG2 ", 10) != 0)
    throw Failure("the input is no Y4M clip. If it is a film, have ffmpeg unpack it:" +
                  ffmpeg_line(name, "-strict -1"));
  // Kept as text until the loop ends, because its default depends on the colour format, which may
  // come later in the line.
  std::string range;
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
        aspect = shorten(read_ratio(value), kMaxAspect);
        break;
      case 'I':
        if (*value == 'm')
          throw Failure("the input mixes interlaced and other frames, which isn't supported");
        interlaced = *value == 't' || *value == 'b';
        top_field_first = *value != 'b';
        break;
      case 'C':
        if (!read_colour(*this, value))
          throw Failure(std::string("the input's colour format C") + value +
                        " isn't supported: 4:2:0, 4:2:2, 4:4:4 and mono with 8 to 16 bits are, and 4:1:1. " +
                        "Have ffmpeg convert it:" + ffmpeg_line(name, kConvert));
        break;
      case 'X':
        if (std::strncmp(value, "COLORRANGE=", 11) == 0) range = value + 11;
        break;
      default:
        break;
    }
  }
  // ffmpeg writes and reads grey pictures in full range, unless told otherwise.
  full_range = sampling.across ? range == "FULL" : range != "LIMITED";
  const std::string size = "the input's size " + std::to_string(width) + "x" + std::to_string(height);
  if (width < 2 || height < 2 || width > kMaxSize || height > kMaxSize)
    throw Failure(size + " isn't supported: sides from 2 to " + std::to_string(kMaxSize) + " are");
  // The 2 covers formats whose `across` is 0 or 1, and avoids a division by zero for mono.
  if (width % std::max(sampling.across, 2) || height % 2)
    throw Failure(size + " isn't supported: sides must be even, and with 4:1:1 the width a multiple of 4. " +
                  "Have ffmpeg cut the rest off:" + ffmpeg_line(name, kConvert));
}

bool Clip::read(std::vector<uint8_t>& samples) {
  char line[256];
  samples.resize(frame_bytes());
  if (!std::fgets(line, sizeof line, file)) {
    // An end of file between two frames is the regular one and leaves fault empty; a read error
    // goes on to the last lines.
    if (!std::ferror(file)) return false;
  } else if (std::strncmp(line, "FRAME", 5) != 0 || !std::strchr(line, '\n')) {
    // A header without its line end is refused too, as its rest would be taken for samples.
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
  // Counts on frame headers without parameters; the division drops a last frame that is cut off.
  return *bytes / (std::strlen("FRAME\n") + frame_bytes());
}

InputVideoFrame Clip::describe(uint8_t* samples) const {
  InputVideoFrame frame{};
  frame.fourcc = format();
  // The planes point into `samples`, which must outlive the frame. Each gets the size of the whole
  // picture, though the encoder reads it from plane 0 only.
  for (int i = 0; i < planes(); ++i) frame.plane[i] = {samples + offset(i), stride(i), width, height};
  if (frame.fourcc == fourcc("411P")) std::swap(frame.plane[1], frame.plane[2]);  // it has Cr first
  return frame;
}
