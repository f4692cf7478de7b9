// Lowers the bit rate of an H.264 byte stream, or passes it through, on the library's road for compressed
// input.
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "host.h"

namespace {

constexpr char kUsage[] =
    "usage: transrate [options] INPUT.264|- OUTPUT.264|-\n"
    "  --pass              pass the stream through as it is\n"
    "  --set FIELD=VALUE   change a field of the settings; bit_rate and entropy_coding_mode shape the "
    "output\n";

constexpr size_t kChunkBytes =
    1 << 20;                        // any size will do, but the first chunk should hold the parameter sets
constexpr uint32_t kTag = 1 << 30;  // no times are written: it only has to lie ahead of every DTS

struct Options {
  ReencodeMode mode = H264_REENCODE_TRANSRATE;
  FieldValues fields;
  std::string input, output;
};

Options parse(int argc, char** argv) {
  Options o;
  std::vector<std::string> files;
  for (int i = 1; i < argc; ++i) {
    const std::string a = argv[i];
    if (a == "--pass")
      o.mode = H264_REENCODE_PASS_THROUGH;
    else if (a == "--set")
      o.fields.push_back(parse_field_value(option_value(argc, argv, i)));
    else if (a.size() > 1 && a[0] == '-')
      throw Failure("unknown option " + a + "\n" + kUsage);
    else
      files.push_back(a);
  }
  if (files.size() != 2) throw Failure(std::string("an input and an output are needed\n") + kUsage);
  o.input = files[0];
  o.output = files[1];
  return o;
}

std::vector<uint8_t> read_chunk(std::FILE* file) {
  std::vector<uint8_t> chunk(kChunkBytes);
  chunk.resize(std::fread(chunk.data(), 1, chunk.size(), file));
  if (std::ferror(file)) throw Failure(std::string("the input can't be read: ") + std::strerror(errno));
  return chunk;
}

void make_room_for(double bit_rate, OutVideoSettings& settings) {
  constexpr double kFramesInBuffer = 5;
  const auto raise = [](int32_t& field, double least) {
    if (least > field && least <= INT32_MAX) field = static_cast<int32_t>(least);
  };
  raise(settings.max_bit_rate, bit_rate);
  raise(settings.bit_rate_buffer_size,
        kFramesInBuffer * bit_rate / settings.frame_rate / (settings.vbv_buffer_units ? 1 : 8));
}

// The output keeps the input's size, profile and level, whatever the settings say. So these only have to be
// valid with any bit rate and entropy code that the user may ask for.
OutVideoSettings make_settings(const Options& options, const std::vector<uint8_t>& start) {
  constexpr int kBaseline = 0, kMain = 2, kHigh = 5, kMainProfile = 1, kAutomaticLevel = 100;
  OutVideoSettings settings = {};
  if (h264OutVideoConfigureFromHeaders(silence, start.data(), static_cast<uint32_t>(start.size()),
                                       &settings) != 0)
    h264OutVideoDefaultSettings(kHigh, 352, 288, 25, 0, silence, &settings, nullptr);
  if (settings.video_type == kBaseline) {  // it wouldn't allow CABAC
    settings.video_type = kMain;
    settings.profile_id = kMainProfile;
  }
  settings.level_id = kAutomaticLevel;
  settings.write_seq_end_code = settings.write_settings_info = 0;
  for (const auto& [field, value] : options.fields)
    if (field == "bit_rate") make_room_for(std::atof(value.c_str()), settings);
  apply_fields(settings, options.fields);
  return settings;
}

bool put_chunk(EncoderHandle* encoder, ReencodeMode mode, const std::vector<uint8_t>& bytes) {
  ReencodeInputChunk chunk = {kTag, static_cast<int32_t>(bytes.size()), bytes.data()};
  ReencodeSideInfo info = {H264_SIDE_COMPRESSED, static_cast<uint16_t>(mode), 0, &chunk, nullptr};
  const uintptr_t word = reinterpret_cast<uintptr_t>(&info);
  return h264OutVideoPutFrame(encoder, nullptr, 0, 0, 0, 0, H264_FRAME_SIDE_INFO, &word) == 0;
}

void transrate(const Options& options) {
  std::FILE* input = open_input(options.input);
  std::vector<uint8_t> chunk = read_chunk(input);
  const OutVideoSettings settings = make_settings(options, chunk);
  FileStream stream(options.output);
  const Encoder encoder = start_encoder(settings, stream);

  // The library says what it drops, and goes on with the next IDR picture.
  bool whole = true;
  uint64_t input_bytes = 0;
  for (; !chunk.empty() && !stream.failed; chunk = read_chunk(input)) {
    whole &= put_chunk(encoder.get(), options.mode, chunk);
    input_bytes += chunk.size();
  }
  whole &= h264OutVideoDone(encoder.get(), 0) == 0;
  stream.close();
  if (stream.frames == 0) throw Failure("the input has no picture that can be used");
  if (!whole) throw Failure("the output lacks some of the input's pictures");
  const double kilobits_a_byte = 8 * settings.frame_rate / stream.frames / 1000;
  std::fprintf(stderr, "%u frames at %.2f a second: input %.1f kbit/s, output %.1f kbit/s\n", stream.frames,
               settings.frame_rate, input_bytes * kilobits_a_byte, stream.bytes * kilobits_a_byte);
}

}  // namespace

int main(int argc, char** argv) {
  try {
    set_quiet(true);
    transrate(parse(argc, argv));
    return 0;
  } catch (const std::exception& e) {
    std::fprintf(stderr, "transrate: %s\n", e.what());
    return 1;
  }
}
