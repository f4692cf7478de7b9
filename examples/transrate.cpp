// Lowers the bit rate of an H.264 byte stream, or passes it through, on the library's road for compressed
// input.
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "host.h"

namespace {

constexpr char kUsage[] =
    "usage: h264transrate --set bit_rate=BITS_PER_SECOND [options] INPUT.264|- OUTPUT.264|-\n"
    "       h264transrate --pass [options] INPUT.264|- OUTPUT.264|-\n"
    "Codes an H.264 byte stream again, towards the field bit_rate and with the entropy_coding_mode. Expect\n"
    "little: hardly anything but B pictures shrinks, and a stream below the rate is padded up to it.\n"
    "  --pass              pass the stream through as it is\n";

// Any size will do, but the first chunk should hold the parameter sets.
constexpr size_t kChunkBytes = 1 << 20;
constexpr uint32_t kTag = 1 << 30;  // no times are written: it only has to lie ahead of every DTS

struct Options : CommonOptions {
  ReencodeMode mode = H264_REENCODE_TRANSRATE;
};

Options parse(int argc, char** argv) {
  Options o;
  CommandLine(argc, argv, kUsage).parse(o, [&](const std::string& option) {
    if (option != "--pass") return false;
    o.mode = H264_REENCODE_PASS_THROUGH;
    return true;
  });
  const auto is_rate = [](const FieldValue& f) { return f.field == "bit_rate"; };
  if (o.mode == H264_REENCODE_TRANSRATE && std::none_of(o.fields.begin(), o.fields.end(), is_rate))
    throw Failure("a rate is needed: --set bit_rate=BITS_PER_SECOND. Or --pass, to keep the stream as it is");
  return o;
}

std::vector<uint8_t> read_chunk(std::FILE* file) {
  std::vector<uint8_t> chunk(kChunkBytes);
  chunk.resize(std::fread(chunk.data(), 1, chunk.size(), file));
  if (std::ferror(file)) throw Failure(std::string("the input can't be read: ") + std::strerror(errno));
  return chunk;
}

// It begins with a start code, zeros before it allowed, and a NAL unit of a type that H.264 has.
bool is_byte_stream(const std::vector<uint8_t>& start) {
  constexpr int kForbiddenBit = 0x80, kTypeMask = 0x1F, kLastType = 23;
  const auto one = std::find_if(start.begin(), start.end(), [](uint8_t byte) { return byte != 0; });
  if (one - start.begin() < 2 || start.end() - one < 2 || *one != 1) return false;
  const int header = one[1], type = header & kTypeMask;
  return !(header & kForbiddenBit) && type != 0 && type <= kLastType;
}

void refuse_containers(const std::string& name, const std::vector<uint8_t>& start) {
  if (is_byte_stream(start)) return;
  const std::string unpacked = name == "-" ? name : name + ".264";
  const std::string command =
      "ffmpeg -i " + quote_for_shell(name) + " -c copy -f h264 " + quote_for_shell(unpacked);
  throw Failure(
      "the input is no H.264 byte stream. If it holds one, as MP4, MKV and TS do, unpack it first:\n  " +
      command);
}

// The output keeps the input's size, profile and level, whatever the settings say. So these only have to be
// valid with any bit rate and entropy code that the user may ask for.
OutVideoSettings make_settings(const Options& options, const std::vector<uint8_t>& start) {
  constexpr int kBaseline = 0, kMain = 2, kHigh = 5, kMainProfile = 1, kHighestLevel = 52,
                kAutomaticLevel = 100, kPicturesInBuffer = 5;
  OutVideoSettings settings = {};
  if (h264OutVideoConfigureFromHeaders(silence, start.data(), static_cast<uint32_t>(start.size()),
                                       &settings) != 0)
    h264OutVideoDefaultSettings(kHigh, 352, 288, 25, 0, silence, &settings, nullptr);
  if (settings.video_type == kBaseline) {  // it wouldn't allow CABAC
    settings.video_type = kMain;
    settings.profile_id = kMainProfile;
  }
  if (options.performance) h264OutVideoPerformance(&settings, *options.performance, 0, 0);
  settings.write_settings_info = 0;
  // A stream of low delay has less buffer than the encoder accepts.
  make_room_for(settings.bit_rate, kPicturesInBuffer, settings);
  // Or it says what the encoder never would, as HLG with 8 bits. The check lowers rates only for a fixed
  // level.
  settings.level_id = kHighestLevel;
  h264OutVideoChkSettings(silence, &settings, H264_CHECK_CORRECT);
  settings.level_id = kAutomaticLevel;
  for (const auto& [field, value] : options.fields)
    if (field == "bit_rate") make_room_for(std::atof(value.c_str()), kPicturesInBuffer, settings);
  apply_fields(settings, options.fields);
  return settings;
}

bool put_chunk(EncoderHandle* encoder, ReencodeMode mode, const std::vector<uint8_t>& bytes) {
  ReencodeInputChunk chunk = {kTag, static_cast<int32_t>(bytes.size()), bytes.data()};
  ReencodeSideInfo info = {H264_SIDE_COMPRESSED, static_cast<uint16_t>(mode), 0, &chunk, nullptr};
  const uintptr_t word = reinterpret_cast<uintptr_t>(&info);
  return h264OutVideoPutFrame(encoder, nullptr, 0, 0, 0, 0, H264_FRAME_SIDE_INFO, &word) == 0;
}

// How many frames a stream has is known only at its end: the total is in bytes.
std::string progress_text(uint32_t frames, uint64_t bytes, std::optional<uint64_t> size) {
  const std::string text = std::to_string(frames) + " frames";
  return size && *size ? text + ", " + std::to_string(100 * bytes / *size) + " % of the input" : text;
}

void transrate(const Options& options) {
  set_talk(options.quiet ? Talk::Errors : Talk::Progress);
  std::FILE* input = open_input(options.input);
  const std::optional<uint64_t> input_size = bytes_left(input);
  std::vector<uint8_t> chunk = read_chunk(input);
  refuse_containers(options.input, chunk);
  const OutVideoSettings settings = make_settings(options, chunk);
  uint64_t input_bytes = 0;  // handed over so far
  FileStream stream(options.output, input);
  stream.on_picture = [&] { show_progress(progress_text(stream.frames, input_bytes, input_size)); };
  const Encoder encoder = start_encoder(settings, stream);
  end_on_signal(input);

  // The library says what it drops, and goes on with the next IDR picture.
  bool whole = true;
  for (; !chunk.empty() && !stream.failed && !was_stopped(); chunk = read_chunk(input)) {
    input_bytes += chunk.size();
    whole &= put_chunk(encoder.get(), options.mode, chunk);
  }
  // What is left when it was stopped is a part of a picture.
  if (!was_stopped()) whole &= h264OutVideoDone(encoder.get(), 0) == 0;
  stream.close();
  if (was_stopped()) throw Failure("stopped after " + std::to_string(stream.frames) + " frames");
  if (stream.frames == 0) throw Failure("the input has no picture that can be used");
  if (!whole) throw Failure("the output lacks some of the input's pictures");
  if (options.quiet) return;
  const double kilobits_a_byte = 8 * settings.frame_rate / stream.frames / 1000;
  print_line("%u frames at %.2f a second: input %.1f kbit/s, output %.1f kbit/s", stream.frames,
             settings.frame_rate, input_bytes * kilobits_a_byte, stream.bytes * kilobits_a_byte);
}

}  // namespace

int main(int argc, char** argv) {
  return run_program("h264transrate", [&] { transrate(parse(argc, argv)); });
}
