#include "referee/referee.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <regex>
#include <sstream>

namespace referee {

namespace {

// A file in memory: programs read and write it without pipes that could fill up.
class File {
 public:
  explicit File(int descriptor) : descriptor_(descriptor) {}
  File() : File(memfd_create("referee", MFD_CLOEXEC)) {}
  explicit File(const Bytes& content) : File() {
    for (size_t done = 0; done < content.size();) {
      const ssize_t written = pwrite(descriptor_, content.data() + done, content.size() - done, done);
      if (written <= 0) break;
      done += written;
    }
  }
  File(const File&) = delete;
  ~File() { close(descriptor_); }

  int descriptor() const { return descriptor_; }

  Bytes content() const {
    struct stat status {};
    fstat(descriptor_, &status);
    Bytes bytes(status.st_size);
    size_t done = 0;
    while (done < bytes.size()) {
      const ssize_t read = pread(descriptor_, bytes.data() + done, bytes.size() - done, done);
      if (read <= 0) break;
      done += read;
    }
    bytes.resize(done);
    return bytes;
  }

  std::string text() const {
    const Bytes bytes = content();
    return std::string(bytes.begin(), bytes.end());
  }

 private:
  int descriptor_;
};

// Runs a command, words between single blanks; its exit status, or -1 when it couldn't be started.
int run(std::string command, const File& input, const File& output, const File& messages) {
  std::vector<char*> arguments = {command.data()};
  for (char& letter : command) {
    if (letter != ' ') continue;
    letter = 0;
    arguments.push_back(&letter + 1);
  }
  arguments.push_back(nullptr);
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, input.descriptor(), 0);
  posix_spawn_file_actions_adddup2(&files, output.descriptor(), 1);
  posix_spawn_file_actions_adddup2(&files, messages.descriptor(), 2);
  pid_t child = 0;
  const int failure = posix_spawnp(&child, arguments[0], &files, nullptr, arguments.data(), environ);
  posix_spawn_file_actions_destroy(&files);
  int status = 0;
  if (failure || waitpid(child, &status, 0) != child) return -1;
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// Reads "YUV4MPEG2 W176 H144 ... C420p10" into the format. False when it is something else.
bool read_format(const std::string& header, Video& video) {
  std::istringstream words(header);
  std::string word, chroma = "420";
  words >> word;
  if (word != "YUV4MPEG2") return false;
  while (words >> word) {
    if (word[0] == 'W') video.width = std::stoi(word.substr(1));
    if (word[0] == 'H') video.height = std::stoi(word.substr(1));
    if (word[0] == 'C') chroma = word.substr(1);
  }
  const std::string sampling = chroma.substr(0, 3);
  video.chroma_rows = sampling == "422" ? video.height : (video.height + 1) / 2;
  if (chroma.size() > 4 && chroma[3] == 'p' && isdigit(chroma[4])) video.depth = std::stoi(chroma.substr(4));
  return (sampling == "420" || sampling == "422") && video.width > 0 && video.height > 0;
}

// Takes the frames out of a YUV4MPEG2 file.
void read_frames(const Bytes& file, Video& video) {
  const auto line_end = std::find(file.begin(), file.end(), '\n');
  if (line_end == file.end() || !read_format(std::string(file.begin(), line_end), video)) {
    video.error = "the decoder shows no picture of a known format";
    return;
  }
  constexpr char kMark[] = "FRAME\n";
  constexpr size_t kMarkSize = sizeof kMark - 1;
  const size_t size = video.frame_size();
  size_t at = line_end - file.begin() + 1;
  video.samples.reserve(file.size() - at);
  for (; at + kMarkSize + size <= file.size(); at += kMarkSize + size, ++video.frames) {
    if (std::memcmp(&file[at], kMark, kMarkSize) != 0) break;
    video.samples.insert(video.samples.end(), &file[at] + kMarkSize, &file[at] + kMarkSize + size);
  }
  if (at != file.size()) video.error = "the frames change their size";
}

// The lines in which the decoder complains. Plain progress notes have no source ("[info] ..."); what the
// decoder itself has to say, even as a note, is about damage.
std::string complaints(const std::string& messages) {
  constexpr const char* kHarmless[] = {
      "[info] video:",                       // the closing statistics, which newer versions give a source
      "Changing video frame properties",     // another line says which
      "[yuv4mpegpipe",                       // the writer's remark on deep samples
      "not enough frames to estimate rate",  // a raw stream with large pictures
      "decoding for stream 0 failed",        // older versions, of what they read ahead and decode again
  };
  // What a change of colours is told with. With another size or sample format it is damage.
  const std::regex same_format("filter context - (w: \\d+ h: \\d+ fmt: \\d+ ).*incoming frame - \\1");
  std::istringstream lines(messages);
  std::string found;
  for (std::string line; std::getline(lines, line);) {
    const auto in_line = [&](const char* text) { return line.find(text) != std::string::npos; };
    if (line.rfind("[info]", 0) == 0 || std::any_of(std::begin(kHarmless), std::end(kHarmless), in_line) ||
        std::regex_search(line, same_format))
      continue;
    found += line + "\n";
  }
  return found;
}

// Shows each frame once, whatever its time. Version 5.1 gave the option a new name.
const std::string& passthrough() {
  static const std::string option = [] {
    const std::string name = "-fps_mode passthrough ";
    const bool known = run("ffmpeg -v quiet " + name + "-version", File(), File(), File()) == 0;
    return known ? name : "-vsync passthrough ";
  }();
  return option;
}

Video decode(const File& stream, const std::string& options = "") {
  const File output, messages;
  // One thread: with more, this decoder shows direct macroblocks of B fields differently from run to run.
  // Strict decoding keeps pictures back until their order is certain, also when the stream doesn't say how
  // far they are reordered. Frames are numbered anew: the stream's timing must not drop or double any,
  // and new filters for colours that change would begin again.
  const std::string command =
      "ffmpeg " + options +
      "-nostdin -hide_banner -nostats -threads 1 -loglevel level+info -xerror -err_detect explode "
      "-flags unaligned -strict strict -reinit_filter 0 -f h264 -i pipe:0 "
      "-vf settb=1,setpts=N " +
      passthrough() + "-strict -1 -f yuv4mpegpipe pipe:1";
  const int status = run(command, stream, output, messages);
  Video video;
  if (status < 0) {
    video.error = "ffmpeg can't be run";
    return video;
  }
  read_frames(output.content(), video);
  video.error += complaints(messages.text());
  if (status > 0) video.error += "ffmpeg ended with status " + std::to_string(status);
  return video;
}

int sample_at(const Bytes& samples, size_t index, int bytes) {
  const uint8_t* at = &samples[index * bytes];
  return bytes == 1 ? at[0] : at[0] | at[1] << 8;
}

}  // namespace

Video decode(const Bytes& stream) { return decode(File(stream)); }

Video decode_plainly(const Bytes& stream) { return decode(File(stream), "-cpuflags 0 "); }

Video decode_file(const std::string& path) {
  const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor >= 0) return decode(File(descriptor));
  Video video;
  video.error = "can't open " + path;
  return video;
}

Bytes unpack(const Bytes& pictures, const std::string& input, const std::string& planar) {
  const File output, messages;
  const std::string command =
      "ffmpeg -nostdin " + input + " -i pipe:0 -pix_fmt " + planar + " -f rawvideo pipe:1";
  return run(command, File(pictures), output, messages) == 0 ? output.content() : Bytes{};
}

std::string difference(const Video& decoded, const Bytes& reconstruction) {
  const Bytes& shown = decoded.samples;
  const auto [ours, theirs] =
      std::mismatch(reconstruction.begin(), reconstruction.end(), shown.begin(), shown.end());
  std::ostringstream text;
  if (ours == reconstruction.end() || theirs == shown.end()) {
    if (reconstruction.size() == shown.size()) return "";
    text << "the decoder shows " << decoded.frames << " frames of " << decoded.frame_size()
         << " bytes, the reconstruction has " << reconstruction.size() << " bytes";
    return text.str();
  }

  const int bytes = decoded.depth > 8 ? 2 : 1;
  const size_t index = (theirs - shown.begin()) / bytes;
  const size_t frame_samples = decoded.frame_size() / bytes;
  const size_t luma = size_t(decoded.width) * decoded.height;
  const int chroma_width = (decoded.width + 1) / 2;
  size_t offset = index % frame_samples;
  int plane = 0, width = decoded.width, mb_width = 16, mb_height = 16;
  if (offset >= luma) {
    const size_t chroma = size_t(chroma_width) * decoded.chroma_rows;
    plane = 1 + (offset - luma) / chroma;
    offset = (offset - luma) % chroma;
    width = chroma_width;
    mb_width = 8;
    mb_height = decoded.chroma_rows == decoded.height ? 16 : 8;
  }
  const int x = offset % width, y = offset / width;
  constexpr const char* kPlanes[] = {"Y", "Cb", "Cr"};
  text << "frame " << index / frame_samples << ", plane " << kPlanes[plane] << ", macroblock ("
       << x / mb_width << ", " << y / mb_height << "), sample (" << x << ", " << y << "): the decoder shows "
       << sample_at(shown, index, bytes) << ", the reconstruction "
       << sample_at(reconstruction, index, bytes);
  return text.str();
}

std::string check(const Bytes& stream, const Bytes& reconstruction) {
  const Video decoded = decode(stream);
  return decoded.error.empty() ? difference(decoded, reconstruction) : decoded.error;
}

std::map<std::string, std::string> probe(const Bytes& stream) {
  const File input(stream), output, messages;
  run("ffprobe -v error -f h264 -show_streams -of default=noprint_wrappers=1 -i pipe:0", input, output,
      messages);
  std::map<std::string, std::string> fields;
  std::istringstream lines(output.text());
  for (std::string line; std::getline(lines, line);) {
    const size_t equals = line.find('=');
    if (equals != std::string::npos) fields[line.substr(0, equals)] = line.substr(equals + 1);
  }
  return fields;
}

std::string first_fields(const Bytes& stream) {
  const File input(stream), output, messages;
  run("ffprobe -v error -f h264 -show_entries frame=top_field_first -of default=noprint_wrappers=1:nokey=1 "
      "-i pipe:0",
      input, output, messages);
  std::istringstream flags(output.text());
  std::string fields;
  for (int top_first; flags >> top_first;) fields += top_first ? 't' : 'b';
  return fields;
}

}  // namespace referee
